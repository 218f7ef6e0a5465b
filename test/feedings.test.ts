/*
 * Follows the stock of hay through the life of one feeding, planned on one phone, shortened on
 * another and deleted on the first. The amount held by the practice is polled after each step and
 * compared with the amount at the start. The steps build on each other, so their order matters.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { dayjs } from '@/core/dates'
import type { FeedingRecord, FeedRecord } from '@/data/contract/farm'
import { demoLogins } from '../practice/settings'
import { follow, logIn, openDevice, openPractice } from './harness'

async function openSchedule(page: Page): Promise<void> {
  await follow(page, 'Feed Store')
  await page.getByRole('tab', { name: 'Feeding Schedule' }).click()
}

const fedHay = (page: Page) => page.locator('.calendar').getByText(/Hay/)

test('a feeding takes hay for three weeks, ends early on the farm’s other phone, and goes on the first', async () => {
  const practice = await openPractice()
  // Reads the practice anew with each call, which lets the polls below see a change arrive.
  const hay = (): number | undefined =>
    practice.held('farmRecord').filter(({ list }) => list === 'Feeds').map(({ record }) => record as FeedRecord).find(({ Name }) => Name === 'Hay')?.Quantity
  const [one, other] = [await openDevice(`${practice.url}/farm/`), await openDevice(`${practice.url}/farm/`)]
  // Taken before anything is planned. Later amounts are differences from it, so the test doesn't
  // depend on the stock it starts with.
  const before = hay()!

  await logIn(one.page, demoLogins.farmer)
  await openSchedule(one.page)
  await one.page.getByRole('button', { name: 'Add Feed to Schedule' }).click()
  const dialog = one.page.getByRole('dialog', { name: 'Add Feed to Schedule' })
  await dialog.getByLabel('Feed', { exact: true }).click()
  await one.page.getByRole('option', { name: /Hay/ }).click()
  await dialog.getByLabel('Quantity each time').fill('20')
  await dialog.getByRole('textbox', { name: 'Every' }).fill('3')
  // Nobody is to be fed yet, and a third of a feeding would leave the store.
  await dialog.getByRole('button', { name: 'Save' }).click()
  for (const problem of ['At least one animal is required', 'This is too short for a single feeding.']) await dialog.getByText(problem).waitFor()
  await dialog.getByRole('textbox', { name: 'for' }).fill('3')
  await dialog.getByRole('button', { name: 'week(s)' }).click()
  await dialog.getByLabel('Animal ID').fill('Bought-in heifer')
  await dialog.getByRole('button', { name: 'Unknown ID' }).click()
  // Whoever was typed last is fed, too.
  await dialog.getByLabel('Animal ID').fill('12')
  await dialog.getByRole('button', { name: 'Save' }).click()
  // Three weeks are 21 days, and every third day makes 7 feedings of 20 kg: 140 kg leave at once,
  // not day by day. The 20 kg are for both animals together.
  await expect.poll(hay).toBe(before - 140)
  const fed = () => practice.held('farmRecord').flatMap(({ list, record }) => (list === 'FeedingSchedule' ? (record as FeedingRecord).Animals : []))
  // An animal with an unknown ID has no management number, so her typed name is compared instead.
  // The slice skips feedings that were there before.
  await expect.poll(() => fed().slice(-2).map(({ AnimalID, ManagementID }) => ManagementID || AnimalID)).toEqual(['Bought-in heifer', '12'])

  await logIn(other.page, demoLogins.farmer)
  await openSchedule(other.page)
  await fedHay(other.page).first().click()
  await other.page.getByRole('button', { name: 'End Early' }).click()
  await other.page.getByLabel('New End Date').click()
  // Today is the first day, so nine days later is the tenth.
  const tenth = dayjs().add(9, 'day')
  // The calendar has to be turned when the tenth day falls into the next month, as from the 25th
  // on.
  if (tenth.month() !== dayjs().month()) await other.page.getByLabel('Next month').click()
  // Exact, or a day such as 1 would also match 10 and 21.
  await other.page.locator('.q-date__calendar-item button').getByText(tenth.format('D'), { exact: true }).click()
  // Feedings on days 1, 4, 7 and 10 remain. The other three return 3 x 20 = 60 kg, and 4 x 20 = 80
  // kg stay taken.
  await other.page.getByText('Back in stock: 60 kg').waitFor()
  await other.page.getByRole('button', { name: 'Save' }).click()
  await expect.poll(hay).toBe(before - 80)

  // It doesn't know of that yet.
  await fedHay(one.page).first().click()
  await one.page.getByRole('button', { name: 'Delete' }).click()
  await one.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await expect.poll(() => fedHay(one.page).count()).toBe(0)
  // Only the 80 kg still taken may come back. Returning the 140 kg this phone knew of would leave
  // 60 kg too many.
  await expect.poll(hay).toBe(before)
})
