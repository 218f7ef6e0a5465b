/*
 * Checks that treatments recorded on a phone reduce the farm's cupboard by the right amount and
 * are remembered for the animal. The first test treats cows on two offline phones, kills the
 * browser of one, starts it again from the same profile folder and follows what survived to the
 * practice. The second test stays on one phone and looks for a treatment on the next event and on
 * the animal's own page, without sending anything.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { dayjs } from '@/core/dates'
import type { DataEntryRecord } from '@/data/contract/tasks'
import type { FarmTreatments } from '@/models/entries/farmTreatments'
import { DataEntryFormTypes } from '@/static/forms'
import { demoLogins } from '../practice/settings'
import { tap, tapInMenu } from './entries'
import { kill } from './fixtures/storeServer'
import { atHome, folder, follow, logIn, openDevice, openPractice } from './harness'

/**
 * Expects the home page with its list of events, and ends in the treatment form of the first one.
 */
const openForm = async (page: Page): Promise<void> => {
  await page.locator('.task').first().click()
  await tapInMenu(page, 'Enter Data')
  await tapInMenu(page, 'Treatments')
}

async function choose(page: Page, medicine: string): Promise<void> {
  await tap(page, 'Choose a medicine')
  await page.getByRole('dialog').getByRole('button', { name: medicine }).click()
}

/**
 * Next is what records the treatment. The medicine has to be chosen before, and it stays chosen
 * for the cows that follow.
 */
const give = async (page: Page, cow: string): Promise<void> => {
  await page.locator('.big-number').fill(cow)
  await tap(page, 'Next')
}

/** "38 of 40 tubes" */
async function inCupboard(page: Page): Promise<string> {
  await follow(page, 'Medicine Cupboard')
  await page.getByRole('tab', { name: 'In the cupboard' }).click()
  return page.locator('.menu-row').filter({ hasText: 'B77012' }).locator('.quantity').innerText()
}

test('what two phones of a farm give without a signal leaves the cupboard once, also when one of them dies on the way', async () => {
  const practice = await openPractice()
  // The profile folder outlives the browser process, so the second start finds what the first one
  // had stored.
  const profile = folder()
  const [first, second] = [await openDevice(`${practice.url}/farm/`, { profile }), await openDevice(`${practice.url}/farm/`)]
  for (const { context, page } of [first, second]) {
    await logIn(page, demoLogins.farmer)
    await page.evaluate(() => navigator.serviceWorker.ready)
    await context.setOffline(true)
    await openForm(page)
    await choose(page, 'Penethamate')
  }
  await give(second.page, '7')
  await give(first.page, '1')
  await give(first.page, '2')
  // Listening starts before the kill, or the close could pass unnoticed. The folder is opened
  // again only after it.
  const closed = first.context.waitForEvent('close')
  kill(profile)
  await closed

  // Starts on an empty page so that the signal can be cut before the app loads: it has to come up
  // from what the phone itself keeps, still logged in.
  const { context, page } = await openDevice('about:blank', { profile })
  await context.setOffline(true)
  await page.goto(`${practice.url}/farm/`)
  await atHome(page)
  const left = await inCupboard(page)
  // The kill may come before the second cow is stored, so one or two are accepted and the rest of
  // the test reckons with that number. "38 of 40 tubes" gives 40 - 38 = 2.
  const given = 40 - parseInt(left)
  expect(left).toMatch(/^3[89] of 40 tubes$/)

  for (const device of [context, second.context]) await device.setOffline(false)
  // The records of several lists lie together, and not each has a batch number, hence the check
  // with "in".
  const stock = () => practice.held('farmRecord').find(({ record }) => 'BatchNo' in record && record.BatchNo === 'B77012')!.record
  // One more tube is gone for cow 7 of the second phone: with two given on the first, 39 - 2
  // leaves 37.
  await expect.poll(stock).toMatchObject({ Quantity: 39 - given })

  await page.evaluate(() => (location.hash = '#Home'))
  await tap(page, 'Send now')
  const entries = () => practice.held('task').flatMap(({ DataEntries }) => (DataEntries ?? []) as DataEntryRecord[])
  const cows = () =>
    entries().filter(({ DataEntryType }) => DataEntryType === DataEntryFormTypes.Treatments).flatMap(({ Payload }) =>
      (JSON.parse(Payload) as FarmTreatments).TreatedAnimalResults.map(({ ManagementID }) => ManagementID)
    )
  // Cow 7 is missing here because her phone has not sent its event. With one surviving treatment,
  // the slice leaves just cow 1.
  await expect.poll(cows).toEqual(['1', '2'].slice(0, given))
})

test('who was treated on one event is known as treated on the next, before the practice has heard of it', async () => {
  const practice = await openPractice()
  const { username } = demoLogins.farmer
  const client = practice.held('client').find(({ Username }) => Username === username)!
  for (const Title of ['Morning', 'Evening'])
    await practice.tasks.create(username, client.ID, { Title, ScheduledStartDate: `${dayjs().format('YYYY-MM-DD')}T00:00:00.0000000` })
  const { page } = await openDevice(`${practice.url}/farm/`)
  const open = async (title: string): Promise<void> => {
    await page.evaluate(() => void (location.hash = '#Home'))
    await page.locator('.task').filter({ hasText: title }).first().click()
    await tapInMenu(page, 'Enter Data')
    await tapInMenu(page, 'Treatments')
  }

  await logIn(page, demoLogins.farmer)
  await open('Morning')
  await choose(page, 'Penethamate')
  await give(page, '44')
  await tap(page, 'Done')
  await open('Evening')
  // Her number is typed without Next, so this event shows what is known of her and records
  // nothing.
  await page.locator('.big-number').fill('44')
  await page.locator('.animal').getByText('Penethamate').waitFor()

  await tap(page, 'Done')
  // The form has to be closed before the address changes to another page.
  await page.locator('.task-menu').waitFor()
  await page.evaluate(() => void (location.hash = '#Animals'))
  await page.getByPlaceholder('Animal ID').fill('44')
  await page.locator('.animal').first().click()
  await page.locator('.treatment').getByText('Penethamate').waitFor()
})
