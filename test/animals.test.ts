import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { ClientRecord } from '@/data/contract/clients'
import { Calendar } from '../practice/demo/days'
import { makeHerd } from '../practice/demo/herds'
import { demoLogins } from '../practice/settings'
import { tap, tapInMenu } from './entries'
import { atHome, folder, follow, logIn, openClient, openDevice, openPractice, screens } from './harness'

async function openHerd(page: Page, client: ClientRecord): Promise<void> {
  await openClient(page, client)
  await page.getByRole('button', { name: /^Animals/ }).click()
  await page.getByText(/^20 of \d+ animals/).waitFor()
}

const find = (page: Page, digits: string) => page.getByRole('textbox', { name: 'Search' }).fill(digits)
const lines = (page: Page) => page.locator('.animal .number > :first-child')

test('an animal is found by two digits and corrected without a network; the practice hears of it once, and tells the other vet', async () => {
  const practice = await openPractice()
  const client = practice.held('client').toSorted((one, other) => other.Animals - one.Animals)[0]!
  const profile = folder()
  const { context, page } = await openDevice(`${practice.url}/vet/`, { profile })
  await logIn(page)
  await openHerd(page, client)
  await page.evaluate(() => navigator.serviceWorker.ready)

  await context.setOffline(true)
  await find(page, '36')
  await expect.poll(() => lines(page).first().textContent()).toBe('36')
  await lines(page).first().click()
  await page.getByText(/^In milk/).waitFor()
  await page.getByRole('button', { name: 'Correct' }).click()
  await page.getByLabel('Management ID', { exact: true }).fill('9036')
  await page.getByLabel('Colour').fill('<b>x</b>')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.locator('.big-number', { hasText: '9036' }).waitFor()
  await page.getByRole('button', { name: 'Close' }).click()
  // Until it is gone, the dialog keeps the keyboard to itself.
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await find(page, '903')
  await expect.poll(() => lines(page).first().textContent()).toBe('9036')
  await page.reload()
  await atHome(page)
  expect(practice.received('AutoSyncAnimal')).toHaveLength(0)

  await context.setOffline(false)
  await expect.poll(() => practice.received('AutoSyncAnimal').length, { timeout: 30_000 }).toBe(1)
  const { animal } = practice.received('AutoSyncAnimal')[0]!.fields as { animal: { RFID: string; Colour: string } }
  expect(animal).toMatchObject({ ManagementID: '9036', Colour: '<b>x</b>', RFID: expect.stringMatching(/^826/) })

  const other = await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })
  await logIn(other.page, demoLogins.vet2)
  await openHerd(other.page, client)
  await find(other.page, '9036')
  await lines(other.page).first().click()
  await other.page.getByText('<b>x</b>').waitFor()
  expect(practice.received('AutoSyncAnimal')).toHaveLength(1)
})

test('on a visit to one farm, a cow of the other one that may be pregnant isn’t treated unasked, and stays known after a restart', async () => {
  const practice = await openPractice()
  const client = practice.held('client').find(({ Holdings }) => Holdings[1]?.Animals)!
  const farm = client.Holdings[1]!
  const herd = makeHerd(client, 'en', new Calendar(new Date()), false).filter(({ HoldingID, Status }) => HoldingID === farm.ID && Status === 'Live')
  const cow = herd.find(({ FertilityStats: stats }) => !!stats?.LastScan && (stats.LastService ?? '') > stats.LastScan)!
  const { context, page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  await openHerd(page, client)
  await page.evaluate(() => navigator.serviceWorker.ready)
  await context.setOffline(true)

  await page.getByRole('button', { name: 'Back' }).click()
  await lines(page).first().waitFor({ state: 'detached' })
  await tap(page, 'Enter Data')
  const holdings = page.getByRole('dialog', { name: 'Holdings' })
  await holdings.getByRole('checkbox', { name: farm.Name }).click()
  await holdings.getByRole('button', { name: 'OK' }).click()
  await page.locator('.task-menu').waitFor()
  // Like the back button: to the menu's first page, then out of it.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.locator('.task-menu > nav').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: /^Animals/ }).click()
  await find(page, cow.ManagementID)
  await lines(page).first().click()
  await page.getByRole('dialog').getByRole('button', { name: 'Enter Data' }).click()
  await tapInMenu(page, 'Scanning & PD')
  await page.locator('.animal').getByText(cow.AnimalID).waitFor()
  await tap(page, 'Not pregnant')
  await page.getByRole('combobox', { name: 'Protocols' }).click()
  await page.getByRole('option').first().click()
  await page.getByRole('alertdialog').getByText('may be pregnant').waitFor()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await page.keyboard.press('Escape')
  await tap(page, 'Next')
  await page.getByLabel('1 recorded').waitFor()
  const another = herd.find(({ ID, AnimalID }) => ID !== cow.ID && AnimalID)!
  await page.locator('.animal input').fill(another.ManagementID)
  await page.locator('.tile').filter({ hasText: farm.Name }).click()
  await page.locator('.animal').getByText(another.AnimalID).waitFor()

  await page.reload()
  await atHome(page)
  await page.locator('.task').filter({ hasText: 'Data Entry' }).first().click()
  await tapInMenu(page, 'View Data')
  await tapInMenu(page, 'Scanning & PD')
  await page.getByRole('dialog').getByRole('row').filter({ hasText: cow.AnimalID }).getByText(cow.ManagementID, { exact: true }).waitFor()
})

test('a farmer sees how a cow stands beside the herd, reads her history, and finds the next one by large keys', async () => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/farm/`, { screen: screens.tablet })
  await logIn(page, demoLogins.farmer)
  await follow(page, 'Animals')
  await page.getByText(/^20 of \d+ animals/).waitFor()

  // The first animal is open already.
  const number = page.locator('.big-number')
  await expect.poll(() => number.textContent()).toBe('1')
  await page.getByRole('button', { name: /History/ }).click()
  const dialog = page.getByRole('dialog').last()
  await dialog.getByRole('tab', { name: 'Fertility' }).click()
  await dialog.getByRole('cell', { name: 'Calved' }).first().waitFor()
  await dialog.getByRole('tab', { name: 'Milk' }).click()
  await dialog.getByRole('img', { name: 'Milk Yield' }).waitFor()
  await dialog.getByRole('button', { name: 'Close' }).click()
  await dialog.waitFor({ state: 'hidden' })

  // Large digits stand below the list, in reach at any time. The cow with that number shows at once; after a tap on her line they begin the next one.
  const keys = page.getByRole('group', { name: 'Search' })
  const place = (await keys.boundingBox())!
  expect(place.y + place.height).toBeLessThan(800)
  for (const wanted of ['77', '105']) {
    for (const digit of wanted) await keys.getByRole('button', { name: digit }).click()
    await expect.poll(() => number.textContent()).toBe(wanted)
    await expect.poll(() => lines(page).first().textContent()).toBe(wanted)
    await lines(page).first().click()
  }
  await keys.getByRole('button', { name: 'Keyboard' }).click()
  await page.keyboard.type('uk')
  await expect.poll(() => page.getByRole('textbox', { name: 'Search' }).inputValue()).toBe('uk')
})
