/*
 * Times how fast the feeding calendar shows its week and its month when the farm has 300 feedings
 * of 200 animals each. The answer with the feed store is replaced on its way to the page by plan,
 * so the route is set before logging in. The week is timed first, and the month is then reached
 * from that open calendar.
 */
import type { Route } from 'playwright'
import { dayjs, utcText } from '../src/core/dates'
import type { ActionAnswer } from '../src/data/contract/actions'
import type { FeedingRecord } from '../src/data/contract/farm'
import { logIn, until, withApp } from './app'
import type { Figure } from './print'

const today = dayjs().startOf('day')

/** As devices store them: with all of the animal that a list knows. */
const Animals = Array.from({ length: 200 }, (_, cow) => ({
  ID: crypto.randomUUID(),
  AnimalID: `UK 300123 ${70000 + cow}`,
  ManagementID: `${cow}`,
  Comment: 'x'.repeat(400),
}))

/** A farm that has planned much more than usual: a third of it is fed on any day. */
async function plan(route: Route): Promise<void> {
  const response = await route.fetch()
  const answer = (await response.json()) as ActionAnswer<'GetFeedStore'>
  const [sample] = answer.FeedingSchedule
  // Dates go back 0 to 14 days, 20 feedings on each: index 17 starts 17 % 15 = 2 days ago. All
  // share one array of animals, but the JSON writes it out for each, which makes 24 million
  // characters of comments alone.
  answer.FeedingSchedule = Array.from({ length: 300 }, (_, index): FeedingRecord => ({
    ...sample!,
    Tamsel: crypto.randomUUID(),
    Animals,
    Date: utcText(today.subtract(index % 15, 'day')),
    Course_Every: 3,
    Course_For: 3,
    Course_For_Duration: 'w',
  }))
  await route.fulfill({ response, json: answer })
}

export const run = (): Promise<Figure[]> => withApp({}, async (page, practice) => {
  await page.route('**/practice/GetFeedStore', plan)
  // Waiting starts before the login, since an answer that came earlier would be missed.
  const came = page.waitForResponse('**/practice/GetFeedStore')
  await logIn(page, practice, 'farm')
  await came
  // The answer's arrival doesn't tell when the page has worked through it, so five seconds pass
  // before anything is timed.
  await page.waitForTimeout(5000)
  await page.evaluate(() => void (location.hash = '#Feed'))
  await page.getByRole('tab', { name: 'Feeding Schedule' }).waitFor()
  const week = await page.evaluate(until, { tapped: 'Feeding Schedule', shown: '.calendar .event-lines' })
  const month = await page.evaluate(until, { tapped: 'Month', shown: '.calendar .month .more' })
  return [
    { name: '300 feedings of 200 animals each, the week', figure: week, unit: 'ms', limit: 1000, beside: 'aim' },
    { name: 'Their month', figure: month, unit: 'ms', limit: 1000, beside: 'aim' },
  ]
})
