/*
 * Times the Treatment Tracker and its search with 5,000 planned treatments. `run` puts `plan`
 * between the page and the practice, so the answer to the log-in arrives with the treatments
 * already in it. Each of five rounds opens the task, evaluates `shown` in the page for the tap and
 * then for each search text, and cancels; the report is made of medians.
 */
import type { Route } from 'playwright'
import { demoLogins } from '../practice/settings'
import { dayjs, localText } from '../src/core/dates'
import type { ActionAnswer } from '../src/data/contract/actions'
import type { ScheduledTreatment } from '../src/data/contract/animals'
import { logIn, median, withApp } from './app'
import type { Figure } from './print'

const planned = 5000

/** A herd for which the practice has planned much more than usual. */
async function plan(route: Route, client: string): Promise<void> {
  const response = await route.fetch()
  const answer = (await response.json()) as ActionAnswer<'LogMeIn'>
  const animals = answer.payload.MyAnimals.AnimalsList.filter(({ ClientID }) => ClientID === client).flatMap(({ Animals }) => Animals)
  // The first treatment found is the pattern for the fields that aren't set below. It must be
  // taken before the lists are emptied.
  const [sample] = animals.flatMap(({ TrackedTreatments = [] }) => TrackedTreatments)
  for (const animal of animals) animal.TrackedTreatments = []
  for (let index = 0; index < planned; index++) {
    const animal = animals[index % animals.length]!
    // Spreads the beginnings over 60 days around today: index 0 began 30 days ago, 30 begins
    // today, 59 in 29 days, and 60 is like 0 again.
    const StartDate = dayjs().add((index % 60) - 30, 'day').format('DD/MM/YYYY')
    animal.TrackedTreatments!.push({ ...sample!, AnimalID: animal.ID, TreatmentID: `T${index}`, StartDate } satisfies ScheduledTreatment)
  }
  await route.fulfill({ response, json: answer })
}

/** Milliseconds from a tap, or a typed letter, until the treatments are painted. */
async function shown(typed: string | null): Promise<number> {
  const start = performance.now()
  const count = () => document.querySelectorAll('.due').length
  if (typed === null) [...document.querySelectorAll<HTMLElement>('.task-menu button')].find((one) => one.textContent.includes('Treatment Tracker'))!.click()
  else {
    const field = document.querySelector<HTMLInputElement>('.search input')!
    field.value = typed
    // Setting the value from a script fires no event, so it is sent by hand.
    field.dispatchEvent(new Event('input'))
  }
  // A timer set in a frame's callback runs after that callback, which leaves the browser room to
  // paint first. One such wait happens even if treatments stand there already.
  do await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  while (!count())
  return performance.now() - start
}

export const run = (): Promise<Figure[]> => withApp({}, async (page, practice) => {
  const client = practice.held('client').toSorted((one, other) => other.Animals - one.Animals)[0]!
  const { ID } = await practice.tasks.create(demoLogins.vet.username, client.ID, { ScheduledStartDate: localText() })
  // Must stand before `logIn`, whose answer it changes.
  await page.route('**/practice/LogMeIn', (route) => plan(route, client.ID))
  await logIn(page, practice)
  const opened: number[] = []
  const typed = ['2', '25', ''].map((text) => ({ text, times: [] as number[] }))
  for (let round = 0; round < 5; round++) {
    await page.evaluate((id) => void (location.hash = `#TaskActions/${id}`), ID)
    await page.locator('.task-menu').getByRole('button', { name: 'Enter Data' }).click()
    await page.locator('.task-menu').getByRole('button', { name: 'Treatment Tracker' }).waitFor()
    opened.push(await page.evaluate(shown, null))
    for (const { text, times } of typed) times.push(await page.evaluate(shown, text))
    await page.getByRole('button', { name: 'Cancel' }).click()
  }
  return [
    { name: '5,000 planned treatments shown', figure: median(opened), unit: 'ms', limit: 300, beside: 'aim' },
    { name: 'Search over them, the slowest key', figure: Math.max(...typed.map(({ times }) => median(times))), unit: 'ms', limit: 100, beside: 'aim' },
  ]
})
