/*
 * Measures work with large herds in three places: the lookup in this process, the built app on a
 * tablet-sized screen, and the database of a store page while it merges. One herd of at most 3,000
 * animals is made first and feeds the lookup and the merge. The screen part starts a practice of
 * its own and picks the client with the most animals by the same sorting. The parts run one after
 * the other, so none slows down another.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright'
import type { AnimalRecord } from '../src/data/contract/animals'
import type { ClientRecord } from '../src/data/contract/clients'
import { localText } from '../src/core/dates'
import { _getAnimal, animalsLookup, emptyLookup, getFilteredAnimals, updateLookup } from '../src/models/clients/animals'
import { fits, ruleOn } from '../src/models/clients/rules'
import { conditionFields } from '../src/static/conditions'
import { makeDemo } from '../practice/demo'
import { startPractice, type Practice } from '../practice/server'
import { openPage, openProfile, serveStorePage } from '../test/fixtures/storeServer'
import { screens } from '../test/browser'
import { logIn, median, withApp } from './app'
import type { Figure } from './print'

/** Does something on the page; gives the milliseconds until what fits the selector is painted. */
async function painted({ action, selector }: { action: string; selector: string }): Promise<number> {
  const start = performance.now()
  // The action packs three parts into one string: "type|.search input|25" types 25 into the search
  // field. With nothing after the last bar the text is empty, which clears the search.
  const [kind, target, text] = action.split('|') as [string, string, string]
  const element = document.querySelector<HTMLInputElement>(target)!
  if (kind === 'type') {
    element.value = text
    // A value set by script raises no event, so the page learns of it only through this one.
    element.dispatchEvent(new Event('input'))
  } else [...document.querySelectorAll<HTMLElement>(target)].find((one) => one.textContent.includes(text))!.click()
  const frame = () => new Promise((resolve) => requestAnimationFrame(() => {
    // A message sent from the last callback before the frame arrives right after it.
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = resolve
    port2.postMessage(null)
  }))
  // At least one frame passes before the selector is checked. With results of the previous key
  // still on screen, the time is therefore that of the first frame after the new key.
  do await frame()
  while (!document.querySelector(selector))
  return performance.now() - start
}

async function openHerd(page: Page, practice: Practice): Promise<void> {
  // Sorted from most to fewest animals, in a copy that leaves the practice's own order alone.
  const client = practice.held('client').toSorted((one, other) => other.Animals - one.Animals)[0]!
  await logIn(page, practice)
  await page.evaluate(() => void (location.hash = '#Clients'))
  // Name and address together narrow the list down, and the link with the client's ID then settles
  // which one is opened.
  await page.getByLabel('Search', { exact: true }).fill(`${client.Forename} ${client.Surname} ${client.Address.Line1}`)
  await page.locator(`a[href="#ClientActions/${client.ID}"]`).click()
  await page.getByRole('button', { name: /^Animals/ }).click()
  // The list starts with 20 animals, whatever the size of the herd, and this text shows that it is
  // ready.
  await page.getByText(/^20 of \d+ animals/).waitFor({ timeout: 60_000 })
}

function onScreen(): Promise<Figure[]> {
  return withApp({ large: true, screen: screens.tablet }, async (page, practice) => {
    await openHerd(page, practice)
    const keys: number[] = []
    // The keys narrow a search step by step, start a new one three times and finally clear it.
    for (const typed of ['2', '25', '251', '7', '70', '700', '7001', '9', '98', '987', '']) {
      const times: number[] = []
      for (let round = 0; round < 5; round++) times.push(await page.evaluate(painted, { action: 'type|.search input|' + typed, selector: '.animal' }))
      // Each key counts with its median, so the slowest key reported below is not just one unlucky
      // round.
      keys.push(median(times))
    }
    // The first animal of the herd is weighed by a robot every day.
    await page.locator('.animal .open').first().click()
    const opened: number[] = []
    const milk: number[] = []
    for (let round = 0; round < 5; round++) {
      opened.push(await page.evaluate(painted, { action: 'click|.buttons .q-btn|History', selector: '.animal-history .rows' }))
      milk.push(await page.evaluate(painted, { action: 'click|.animal-history .tabs button|Milk', selector: '.animal-history tbody .text-right' }))
      await page.getByRole('button', { name: 'Close' }).click()
      // History that is still on the page would satisfy the selectors of the next round at once.
      await page.locator('.animal-history').waitFor({ state: 'detached' })
    }
    return [
      { name: 'Search over a herd of 3,000, the slowest key on screen', figure: Math.max(...keys), unit: 'ms', limit: 30, beside: 'aim' },
      { name: 'History of an animal with 2,000 records', figure: median(opened), unit: 'ms', limit: 200, beside: 'aim' },
      { name: 'Its 2,000 milk recordings with their chart', figure: median(milk), unit: 'ms', limit: 200, beside: 'aim' },
    ]
  })
}

/** Ten herds of 3,000, one after the other, while somebody keeps asking the database for something. */
async function mergeHerds(): Promise<{ total: number; waits: number[] }> {
  // Served by the route that merging sets up before it calls this function.
  const template = await (await fetch('/herd.json')).text()
  const result = { total: 0, waits: [] as number[] }
  for (let herd = 0; herd < 10; herd++) {
    // The herd's number goes in front of every client and animal ID, so "ID":"A7" becomes
    // "ID":"3A7" in herd 3. Ten merges thus bring distinct animals instead of the same ones again.
    // The first replacement does not touch the second, because "ID" is matched with its opening
    // quote.
    const answer = new TextEncoder().encode(template.replaceAll('"ClientID":"', `"ClientID":"${herd}`).replaceAll('"ID":"', `"ID":"${herd}`)).buffer
    let goesOn = true
    // Runs beside the merge on purpose: each small read is timed from its request to its answer,
    // which shows how long the merge holds up others.
    const tapping = (async () => {
      while (goesOn) {
        const start = performance.now()
        await page.read('SELECT * FROM Animals LIMIT 20')
        result.waits.push(performance.now() - start)
        await new Promise((resolve) => setTimeout(resolve, 5))
      }
    })()
    const start = performance.now()
    await page.work('mergeAnimals', answer, { clients: [`HERD${herd}`], full: true, user: 'VET', saveDate: `${herd}`, now: '' })
    // Only the merge itself is added up, not the preparation of its answer.
    result.total += performance.now() - start
    goesOn = false
    // The last read finishes and is recorded before the next herd begins.
    await tapping
  }
  return result
}

/** The large practice's largest herd. */
async function largestHerd(): Promise<{ client: ClientRecord; Animals: AnimalRecord[] }> {
  // Port 0 lets the system choose a free port. The practice is needed only to find the client and
  // closes before anything is measured.
  const practice = await startPractice({ port: 0, large: true })
  const client = practice.held('client').toSorted((one, other) => other.Animals - one.Animals)[0]!
  await practice.close()
  return { client, Animals: makeDemo(true).herd(client, 'en').slice(0, 3000) }
}

function inLookup(herd: AnimalRecord[]): Figure[] {
  // Kept as text so that each load parses fresh objects, and the parsing is part of the time.
  const rows = herd.map((animal) => JSON.stringify(animal))
  const timed = (work: () => void): number => {
    const start = performance.now()
    work()
    return performance.now() - start
  }
  const loads = Array.from({ length: 7 }, () => timed(() => {
    emptyLookup()
    updateLookup(rows.map((row) => JSON.parse(row) as AnimalRecord))
    // Makes sure that the load really filled the lookup, as an empty one would look very fast.
    if (_getAnimal(herd[0]!.ID)?.ID !== herd[0]!.ID) throw new Error('An animal is missing')
  }))
  // Ten copies of the loaded herd, told apart by a digit in front: 129 becomes 0129 up to 9129. A
  // herd of 3,000 gives 30,000 animals.
  const many = Array.from({ length: 10 }, (_, copy) => animalsLookup.value.map((animal) => ({ ...animal, ManagementID: `${copy}${animal.ManagementID}` })))
    .flat()
  // One search outside the timing, so that what only a first call costs is not charged to the
  // first key.
  getFilteredAnimals('', false, false, many)
  const keys = ['1', '12', '129', '98', '987', 'uk', '7000', '70001'].map((typed) =>
    median(Array.from({ length: 7 }, () => timed(() => void getFilteredAnimals(typed, false, true, many))))
  )
  const herd5000 = many.slice(0, 5000)
  // The rule below compares with a number, so only conditions that have a count are used.
  const counted = conditionFields.filter(({ count }) => count)
  // The 60 groups go through these conditions in turn and start again when they run out. Making
  // the test from the rules is timed along with applying it.
  const groups = Array.from({ length: 60 }, (_, place) => timed(() => {
    const rules = { children: [ruleOn(counted[place % counted.length]!, '>', 3)] }
    herd5000.filter(fits(rules, localText())!)
  }))
  return [
    { name: 'The members of 60 groups among 5,000 animals', figure: groups.reduce((sum, one) => sum + one, 0), unit: 'ms', limit: 1000, beside: 'aim' },
    { name: 'Of the slowest of these groups', figure: Math.max(...groups), unit: 'ms', limit: 100, beside: 'aim' },
    { name: 'A herd of 3,000 from its rows into the lookup', figure: median(loads), unit: 'ms', limit: 300, beside: 'aim' },
    { name: 'Search over 30,000 animals of the lookup, slowest key', figure: Math.max(...keys), unit: 'ms', limit: 30, beside: 'aim' },
  ]
}

async function merging({ client, Animals }: Awaited<ReturnType<typeof largestHerd>>): Promise<Figure[]> {
  // Both historic lists stay empty, so the merge deals with the animals alone. The client must
  // have at least one holding.
  const answer = {
    practice: 1,
    time: '',
    AnimalsList: [{ ClientID: client.ID, HoldingID: client.Holdings[0]!.ID, Animals, Summary: null, Groups: [] }],
    HistoricList: [],
    PreviousHistoricAnimals: [],
    Culture: 'en',
  }
  const server = await serveStorePage()
  const profile = mkdtempSync(join(tmpdir(), 'profile-'))
  const context = await openProfile(profile)
  try {
    const tab = await openPage(context, server.address)
    // Has to be in place before mergeHerds asks for the file.
    await tab.route('**/herd.json', (route) => route.fulfill({ body: JSON.stringify(answer), contentType: 'application/json' }))
    await tab.evaluate(() => page.open())
    const { total, waits } = await tab.evaluate(mergeHerds)
    return [
      { name: '30,000 animals merged', figure: total / 1000, unit: 's', limit: 10, beside: 'aim' },
      { name: 'The longest that a tap waited meanwhile', figure: Math.max(...waits), unit: 'ms', limit: 100, beside: 'aim' },
      { name: 'A tap in the middle', figure: median(waits), unit: 'ms', limit: 100, beside: 'aim' },
    ]
  } finally {
    // The browser closes first, since it uses the profile folder that is removed last.
    await context.close()
    await server.close()
    rmSync(profile, { recursive: true, force: true })
  }
}

export async function run(): Promise<Figure[]> {
  const herd = await largestHerd()
  return [...inLookup(herd.Animals), ...(await onScreen()), ...(await merging(herd))]
}
