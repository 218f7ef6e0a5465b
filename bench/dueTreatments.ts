/*
 * Times how long a farm user waits for the list of due treatments when the herd is far larger than
 * usual. The answer to the login is intercepted and its herd swapped for 5,000 animals with ten
 * treatments each, so the route has to be in place before logIn runs. Each of five rounds opens
 * the same task, goes through its menu to the last button, and lets shown click that button and
 * take the time inside the page. The median goes back as one figure with a limit of 200 ms.
 */
import type { Route } from 'playwright'
import { demoLogins } from '../practice/settings'
import { localText, minusDays } from '../src/core/dates'
import type { ActionAnswer } from '../src/data/contract/actions'
import type { AnimalRecord, AnimalTreatment } from '../src/data/contract/animals'
import { screens } from '../test/browser'
import { logIn, median, withApp } from './app'
import type { Figure } from './print'

const animals = 5000

/** Ten treatments for each animal, as a long history has them: for one in three there is something to say. */
function treatmentsOf(animal: number, sample: AnimalTreatment): AnimalTreatment[] {
  // Start dates lie 90 days apart, shifted by the animal's number: animal 100 has its place 2 at 2
  // * 90 + 10 = 190 days ago. The newest of an animal is thus 0 to 89 days old.
  return Array.from({ length: 10 }, (_, place) => {
    const StartDate = minusDays(localText(), place * 90 + (animal % 90))!
    return { ...sample, ID: `T${animal}-${place}`, StartDate, EndDate: StartDate, Confirmed: null, Success: null }
  })
}

/** A farm with a herd much larger than usual. */
async function enlarge(route: Route): Promise<void> {
  const response = await route.fetch()
  const answer = (await response.json()) as ActionAnswer<'LogMeIn'>
  const [holding] = answer.payload.MyAnimals.AnimalsList
  const herd = holding!.Animals
  const sample = herd.flatMap(({ Treatments }) => Treatments)[0]!
  holding!.Animals = Array.from({ length: animals }, (_, index): AnimalRecord => {
    // The known animals are repeated in turn, and the index in the ID keeps the copies apart. The
    // herd must hold at least one animal: with none, the remainder is NaN and reading known.ID
    // throws.
    const known = herd[index % herd.length]!
    return { ...known, ID: `${known.ID}-${index}`, ManagementID: String(index + 1), Treatments: treatmentsOf(index, sample) }
  })
  await route.fulfill({ response, json: answer })
}

/** Milliseconds from the tap that opens the form until what is due is painted. The first time, the herd comes from the disk. */
async function shown(): Promise<number> {
  const start = performance.now()
  ;[...document.querySelectorAll<HTMLElement>('.task-menu button')].find((one) => one.textContent.includes('Udder Health'))!.click()
  // A timer set within a frame's callback fires after that frame, so the time includes the
  // painting. The body runs before the first check, so at least one frame is counted.
  do await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  while (!document.querySelector('tr.record'))
  return performance.now() - start
}

export const run = (): Promise<Figure[]> => withApp({ screen: screens.tablet }, async (page, practice) => {
  const client = practice.held('client').find(({ Username }) => Username === demoLogins.farmer.username)!
  const { ID } = await practice.tasks.create(demoLogins.farmer.username, client.ID, { ScheduledStartDate: localText() })
  await page.route('**/practice/LogMeIn', enlarge)
  await logIn(page, practice, 'farm')
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    await page.evaluate((id) => void (location.hash = `#TaskActions/${id}`), ID)
    await page.locator('.task-menu').getByRole('button', { name: 'Enter Data' }).click()
    await page.locator('.task-menu').getByRole('button', { name: 'Udder Health Management' }).waitFor()
    times.push(await page.evaluate(shown))
    await page.getByRole('button', { name: 'Cancel' }).click()
  }
  return [{ name: 'What is due in a herd of 5,000 listed', figure: median(times), unit: 'ms', limit: 200, beside: 'aim' }]
})
