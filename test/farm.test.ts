/*
 * Drives the farm app in a browser against a practice started for the test, and compares what the
 * screen shows with what the practice holds. The first test sends the scores of one event and then
 * expects a second event of the same client to show an animal's last score. The second test
 * changes the same cupboard on two offline phones, reconnects them and waits until both show the
 * same amounts.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { dayjs } from '@/core/dates'
import type { DataEntryRecord } from '@/data/contract/tasks'
import { demoLogins } from '../practice/settings'
import { follow, logIn, openDevice, openPractice } from './harness'

const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
/**
 * Without exact, a name also matches a longer label that contains it, so the search stays inside
 * the menu.
 */
const tapInMenu = (page: Page, name: string) => page.locator('.task-menu').getByRole('button', { name }).click()

/**
 * Needs an open event. The scores go in by their order in the list, each for the tile that is
 * first at that moment.
 */
async function score(page: Page, scores: readonly string[]): Promise<void> {
  await tapInMenu(page, 'Enter Data')
  await tapInMenu(page, 'Body Condition Scoring')
  for (const each of scores) {
    await page.locator('.tiles .tile').first().click()
    await tap(page, each)
    await tap(page, 'Next')
  }
  await tap(page, 'Done')
}

test('what a farmer has recorded goes when they send, and the next event’s animals know of it', async () => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/farm/`)
  const client = practice.held('client').find(({ Username }) => Username === demoLogins.farmer.username)!
  const titles = ['Scoring', 'Scoring again']
  for (const Title of titles)
    await practice.tasks.create(demoLogins.farmer.username, client.ID, { Title, ScheduledStartDate: `${dayjs().format('YYYY-MM-DD')}T00:00:00.0000000` })
  // Functions instead of records, so that a look after sending reads what the practice holds by
  // then.
  const [first, second] = titles.map((title) => () => practice.held('task').find(({ Title }) => Title === title)!)
  // Exact, because "Scoring" is also a part of "Scoring again".
  const open = (title: string) => page.locator('.task').filter({ has: page.getByText(title, { exact: true }) }).first().click()

  await logIn(page, demoLogins.farmer)
  await open(titles[0]!)
  await score(page, ['3.00', '2.25'])
  await page.evaluate(() => (location.hash = '#Home'))
  await page.getByText('2 recorded').waitFor()
  await tap(page, 'Send now')
  await page.getByText('Nothing to send').first().waitFor()
  const scored = (first!().DataEntries as DataEntryRecord[]).map(({ Payload }) => JSON.parse(Payload) as { ManagementID: string; Score: string })
  // Sending the first event must leave the second one incomplete.
  expect([scored.map(({ Score }) => Score), second!().Complete]).toEqual([['3.00', '2.25'], false])

  await open(titles[1]!)
  await tapInMenu(page, 'Enter Data')
  await tapInMenu(page, 'Body Condition Scoring')
  // Index 1 is the animal that got 2.25, the score awaited below.
  await page.locator('.big-number').fill(scored[1]!.ManagementID)
  await page.getByText('Last 2.25').waitFor()
})

test('two phones of a farm agree on its cupboard, whatever was done on them without a signal', async () => {
  const practice = await openPractice()
  const phones = [await openDevice(`${practice.url}/farm/`), await openDevice(`${practice.url}/farm/`)]
  const row = (page: Page, batch: string) => page.locator('.menu-row').filter({ hasText: batch })
  for (const { context, page } of phones) {
    await logIn(page, demoLogins.farmer)
    // Resolves once a service worker is active. The signal is cut after that.
    await page.evaluate(() => navigator.serviceWorker.ready)
    await follow(page, 'Medicine Cupboard')
    await context.setOffline(true)
    // A purchase of 12 ml, for a bottle with 7 of 50 ml.
    await row(page, 'A55310').click()
    await tap(page, 'Confirm')
    await page.getByRole('tab', { name: 'In the cupboard' }).click()
    await row(page, 'A55310').getByText('19 of 62 ml').waitFor()
    await row(page, 'B77012').click()
    await page.getByLabel('Remaining Quantity').fill('25')
    await tap(page, 'Save')
    await row(page, 'B77012').getByText('25 of 40 tubes').waitFor()
  }

  let lost = 0
  // The counter moves only for this action, as && stops before it for others: the first sync of
  // either phone yields 1, later ones 0.
  practice.faults.dropAnswers = (action) => (action === 'SyncMedicineCupboard' && !lost++ ? 1 : 0)
  for (const { context } of phones) await context.setOffline(false)
  const seen = (page: Page) => Promise.all(['A55310', 'B77012'].map((batch) => row(page, batch).locator('.quantity').innerText()))
  // Both phones confirmed the same purchase, which counts once: 19 ml, not 31. Both also took
  // tubes out, which counts twice: 40 to 25 is 15 less on each phone, so 40 - 15 - 15 leaves 10.
  for (const { context, page } of phones)
    await expect.poll(async () => {
      // Whoever comes back into the signal hears what is new.
      for (const away of [true, false]) await context.setOffline(away)
      await page.waitForTimeout(500)
      return seen(page)
    }).toEqual(['19 of 62 ml', '10 of 40 tubes'])

  const { page } = phones[0]!
  for (const name of ['Menu', 'Settings', 'Reset Application']) await tap(page, name)
  // The wait for the load starts before the click, or a quick reload could be missed.
  await Promise.all([page.waitForEvent('load'), page.getByRole('alertdialog').getByRole('button', { name: 'Reset' }).click()])
  await logIn(page, demoLogins.farmer)
  await follow(page, 'Medicine Cupboard')
  await page.getByRole('tab', { name: 'In the cupboard' }).click()
  expect(await seen(page)).toEqual(['19 of 62 ml', '10 of 40 tubes'])
})
