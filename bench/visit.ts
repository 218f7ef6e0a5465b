/*
 * Measures a visit to a large herd in three parts, which `run` joins into one list. `scoring` and
 * `mobility` each create a task for the client with the most animals, change the animals in the
 * device's store while the app is closed, and then time taps in the app. `merging` needs no app:
 * it sends 1,000 tasks twice to the store page. Functions handed to `evaluate` or `inStore` run in
 * the browser, so they can use only their argument and what the page itself has, such as the
 * global `page` of the store.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { dayjs, localText } from '../src/core/dates'
import type { TaskFields, TaskRecord } from '../src/data/contract/tasks'
import { Task } from '../src/models/tasks/Task'
import { demoLogins } from '../practice/settings'
import { screens } from '../test/browser'
import { inStore, openPage, openProfile, serveStorePage } from '../test/fixtures/storeServer'
import { logIn, median, oldPhoneRate, phoneRate, withApp, scoreCows } from './app'
import type { Figure } from './print'

/** Opens a task from the list of today; gives the milliseconds until its menu shows how much it holds. */
async function openTask(title: string): Promise<number> {
  const start = performance.now()
  ;[...document.querySelectorAll<HTMLElement>('.task')].find((one) => one.textContent.includes(title))!.click()
  // `scoring` scores 270 cows, then 15 at each of the two phone rates, which makes the 300
  // expected here. If those counts change, this number must too, or the loop doesn't end.
  while (!/View Data\s*300/.test(document.querySelector('.task-menu')?.textContent ?? '')) await new Promise(requestAnimationFrame)
  return performance.now() - start
}

/** Gives nine other clients a herd like the largest one. Gives how many animals the device has then. */
async function copyHerds(): Promise<number> {
  const { name, columns } = page.tables.Animals
  // Each row is joined with the numbers 1 to 9, and the number is appended to the three columns
  // that tell copies apart: an ID of `A` becomes `A1` to `A9`. The other columns are copied as
  // they are, so the table ends with ten times its rows.
  const copied = columns.map((column) => `herd.${column}${['ClientID', 'HoldingID', 'ID'].includes(column) ? ' || copy.value' : ''}`)
  await page.write([{
    sql: `INSERT INTO ${name} (${columns.join(', ')}) SELECT ${copied.join(', ')} FROM ${name} AS herd, json_each('[1,2,3,4,5,6,7,8,9]') AS copy`,
    params: [],
  }], '')
  return (await page.read<{ count: number }>(`SELECT count(*) AS count FROM ${name}`))[0]!.count
}

const scoring = (): Promise<Figure[]> => withApp({ large: true }, async (page, practice, slowDown) => {
  const client = practice.held('client').toSorted((one, other) => other.Animals - one.Animals)[0]!
  await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Whole herd', ScheduledStartDate: localText(dayjs().startOf('day')) })
  await logIn(page, practice)
  // The app is left before its store is changed, and loaded anew afterwards, so that it starts
  // with the copied herds.
  await page.goto('about:blank')
  const animals = await inStore(page.context(), practice, copyHerds, undefined)
  await page.goto(`${practice.url}/vet/`)
  await page.locator('.task', { hasText: 'Whole herd' }).click()
  await page.locator('.task-menu').getByRole('button', { name: 'Enter Data' }).click()
  await page.getByRole('button', { name: 'Body Condition Scoring', exact: true }).click()
  await page.locator('.tile').first().waitFor()
  const times = await page.evaluate(scoreCows, { count: 270, score: '3.00' })
  await slowDown(phoneRate)
  const onPhone = await page.evaluate(scoreCows, { count: 15, score: '3.00' })
  await slowDown(oldPhoneRate)
  const onOldPhone = await page.evaluate(scoreCows, { count: 15, score: '3.00' })
  // Ends the slowing, so that the openings below are timed without it.
  await slowDown(1)
  await page.getByRole('button', { name: 'Done', exact: true }).click()
  const opened: number[] = []
  for (let round = 0; round < 5; round++) {
    // Another page closes the task; the way back begins without one.
    for (const hash of ['#Clients', '#Home']) {
      await page.evaluate((to) => void (location.hash = to), hash)
      await page.locator(hash === '#Home' ? '.task' : '.client').first().waitFor()
    }
    // An old menu that still shows its 300 would end the wait in `openTask` at once.
    await page.locator('.task-menu').waitFor({ state: 'detached' })
    opened.push(await page.evaluate(openTask, 'Whole herd'))
  }
  // Of the 270 times the first 200 count. Sorted, index 190 leaves nine slower ones, hence about
  // one of twenty; `slice` makes a copy, so `times` keeps the order in which the cows were scored.
  return [
    { name: `From one cow to the next, ${animals} animals on the device`, figure: median(times.slice(0, 20)), unit: 'ms', limit: 100, beside: 'aim' },
    { name: 'The same after 200 cows', figure: median(times.slice(180, 200)), unit: 'ms', limit: 100, beside: 'aim' },
    { name: 'One of twenty takes longer than', figure: times.slice(0, 200).sort((one, other) => one - other)[190]!, unit: 'ms', limit: 100, beside: 'aim' },
    { name: 'From one cow to the next with the processor of a phone', figure: median(onPhone), unit: 'ms', limit: 50, beside: 'aim' },
    { name: 'The same on an old phone', figure: median(onOldPhone), unit: 'ms', limit: 100, beside: 'aim' },
    { name: 'Opening a task with 300 entries', figure: median(opened), unit: 'ms', limit: 200, beside: 'aim' },
  ]
})

/** Leaves the client as many animals; the others are as if they had left the herd, until this is asked for all. */
async function keepAnimals([client, count]: [string, number]): Promise<void> {
  const { name } = page.tables.Animals
  // Asks for the status in the data and not for `Historic`, so a later call with a larger count
  // can bring animals back. The order by rowid makes the smaller choice a part of the larger: the
  // 1,000 kept first are among the 2,000 kept next.
  const live = `SELECT rowid FROM ${name} WHERE ClientID = ?1 AND json_extract(Data, '$.Status') = 'Live' ORDER BY rowid`
  // `NOT IN` gives 0 for the animals that stay and 1 for the client's others. Other clients' rows
  // aren't touched.
  await page.write([{ sql: `UPDATE ${name} SET Historic = rowid NOT IN (${live} LIMIT ?2) WHERE ClientID = ?1`, params: [client, count] }], '')
}

/** Gives the milliseconds until the whole herd has the same score. */
async function scoreHerd(): Promise<number> {
  // Looks at once and then in each frame, with no time limit of its own. `find` must give
  // something falsy until the element is there.
  const until = async <T>(find: () => T | null | undefined): Promise<T> => {
    for (let found = find();; found = find()) {
      if (found) return found
      await new Promise(requestAnimationFrame)
    }
  }
  const button = (text: string) => () => [...document.querySelectorAll('button')].find((one) => one.textContent.trim() === text && !one.disabled)
  ;(await until(button('Bulk Score'))).click()
  ;(await until(() => document.querySelector<HTMLElement>('[role=dialog] [aria-label="Score 1"]'))).click()
  // The button counts only once it is enabled, and the clock starts after that, so opening the
  // dialog and choosing the score aren't part of the figure.
  const add = await until(() => document.querySelector<HTMLElement>('[role=dialog] footer .bg-primary:not([disabled])'))
  const start = performance.now()
  add.click()
  // Matches the beginning of the total, so 1,000 fits however its digits are grouped. `mobility`
  // waits for the full count afterwards, outside the measured time.
  await until(() => document.body.textContent.includes('animals scored: 1'))
  return performance.now() - start
}

/** Scores a row of cows. Gives the milliseconds from each tap until the next one's number stands there. */
async function scoreRow(count: number): Promise<number[]> {
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  // First lines up all the cows, unmeasured, so that the taps timed below have a next cow to go
  // to.
  for (let cow = 0; cow < count; cow++) {
    document.querySelector<HTMLElement>('.next .tile')!.click()
    // She keeps her place for a moment.
    await new Promise((resolve) => setTimeout(resolve, 350))
  }
  const number = () => document.querySelector('strong.big-number')!.textContent
  const times: number[] = []
  for (let cow = 0; cow < count; cow++) {
    // Read before the tap, since a changed number is the sign that the next cow stands there.
    const before = number()
    const start = performance.now()
    // The same score at once would be a double tap.
    document.querySelector<HTMLElement>(`.footer-bar [aria-label="Score ${cow % 2}"]`)!.click()
    do await painted()
    while (number() === before)
    times.push(performance.now() - start)
  }
  return times
}

const mobility = (): Promise<Figure[]> => withApp({ large: true, screen: screens.tablet }, async (page, practice, slowDown) => {
  const client = practice.held('client').toSorted((one, other) => other.Animals - one.Animals)[0]!
  await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Whole herd', ScheduledStartDate: localText(dayjs().startOf('day')) })
  await logIn(page, practice)
  // Starts the app with just so many animals in the herd. The steps can't be swapped: the store is
  // changed while the app is closed, and the practice must refuse requests before the page loads
  // again.
  const openWith = async (animals: number): Promise<void> => {
    await page.goto('about:blank')
    await inStore(page.context(), practice, keepAnimals, [client.ID, animals] as [string, number])
    // Its animals would bring the whole herd back.
    practice.faults.refuse = 503
    await page.goto(`${practice.url}/vet/`)
    await page.locator('.task', { hasText: 'Whole herd' }).click()
    await page.locator('.task-menu').getByRole('button', { name: 'Enter Data' }).click()
    await page.locator('.task-menu').getByRole('button', { name: 'Mobility Scoring' }).click()
    await page.locator('.next .tile').first().waitFor()
  }
  await openWith(1000)
  const herd = await page.evaluate(scoreHerd)
  await page.getByText('1000 / 1000').waitFor()
  // The 1,000 cows scored in bulk are among these 2,000, which leaves 1,000 others for the three
  // rows of 50 below.
  await openWith(2000)
  const times = await page.evaluate(scoreRow, 50)
  await slowDown(phoneRate)
  const onPhone = await page.evaluate(scoreRow, 50)
  await slowDown(oldPhoneRate)
  const onOldPhone = await page.evaluate(scoreRow, 50)
  // The median is taken before `times` is sorted in place. Index 44 of 50 leaves five slower ones,
  // which is one of ten.
  return [
    { name: 'Mobility of 1,000 cows scored in bulk', figure: herd, unit: 'ms', limit: 2000, beside: 'aim' },
    { name: 'From a tap on a score to the next cow, 1,000 scored', figure: median(times), unit: 'ms', limit: 100, beside: 'aim' },
    { name: 'One of ten takes longer than', figure: times.sort((one, other) => one - other)[44]!, unit: 'ms', limit: 100, beside: 'aim' },
    { name: 'From a score to the next cow with the processor of a phone', figure: median(onPhone), unit: 'ms', limit: 50, beside: 'aim' },
    { name: 'The same on an old phone', figure: median(onOldPhone), unit: 'ms', limit: 100, beside: 'aim' },
  ]
})

/** Merges what the practice sends; the second time everything is there already. */
async function mergeTwice({ tasks, blank }: { tasks: TaskRecord[]; blank: TaskFields }): Promise<number[]> {
  const times: number[] = []
  for (let round = 0; round < 2; round++) {
    // Encoded anew in each round and before the clock starts, so the figure covers the merge and
    // not the making of its input.
    const Tasks = new TextEncoder().encode(JSON.stringify(tasks)).buffer
    const start = performance.now()
    await page.work(
      'mergeTasks',
      { Tasks, DeletedTasks: [], ReassignedTasks: [] },
      { user: 'VET', deleted: [], blank, marks: { reassigned: '', completed: '' }, now: '' },
    )
    times.push((performance.now() - start) / 1000)
  }
  return times
}

async function merging(): Promise<Figure[]> {
  // The IDs 1 to 1,000 are the same in both rounds, which is why the second finds each task
  // already there.
  const tasks = Array.from({ length: 1000 }, (_, index): TaskRecord => ({
    ...(new Task().stored() as TaskRecord),
    ID: index + 1,
    UserID: 'VET',
    Title: `Visit ${index}`,
  }))
  const server = await serveStorePage()
  // A directory of its own, so the first round meets a store without tasks from earlier runs.
  const profile = mkdtempSync(join(tmpdir(), 'profile-'))
  const context = await openProfile(profile)
  try {
    const tab = await openPage(context, server.address)
    await tab.evaluate(() => page.open())
    const [first, again] = await tab.evaluate(mergeTwice, { tasks, blank: new Task({}).stored() })
    return [
      { name: '1,000 new tasks merged', figure: first!, unit: 's', limit: 2, beside: 'aim' },
      { name: 'The same once more, into those that are there', figure: again!, unit: 's', limit: 2, beside: 'aim' },
    ]
  } finally {
    // The browser is closed before its directory is removed, since it keeps files open there. All
    // three steps also run when a measurement fails.
    await context.close()
    await server.close()
    rmSync(profile, { recursive: true, force: true })
  }
}

/**
 * One after the other, so that the parts don't compete for the processor while they are timed.
 */
export const run = async (): Promise<Figure[]> => [...(await merging()), ...(await scoring()), ...(await mobility())]
