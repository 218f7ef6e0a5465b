import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { atHome, follow, logIn, openDevice, openPractice } from './harness'

async function askForUpload(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Send a copy of all data' }).click()
  await page.getByRole('button', { name: 'OK', exact: true }).click()
}

test('on a line that carries nothing a known user gets in by the right password', async () => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  await page.evaluate(() => navigator.serviceWorker.ready)
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'Log out' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Log out' }).click()
  await page.waitForEvent('load')
  practice.faults.slow = 3_600_000
  // Sooner than a request counts as lost.
  await logIn(page)
})

test('a database counts as sent only when the practice says so, and nobody has to wait for it', async () => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('button', { name: 'Settings' }).click()
  practice.faults.hotel = true
  await askForUpload(page)
  await page.getByText(/^Error uploading database\. .*open a web page/i).waitFor()
  expect(await page.getByText('Would you like to reset').count()).toBe(0)

  Object.assign(practice.faults, { hotel: false, slow: 3_600_000 })
  await askForUpload(page)
  await page.getByRole('dialog', { name: 'Uploading Database' }).getByRole('button', { name: 'Cancel' }).click()
  practice.faults.slow = 0
  await askForUpload(page)
  await page.getByText('Would you like to reset the application?').waitFor()
  expect(practice.received('upload')).toHaveLength(1)
  await page.getByRole('button', { name: 'No', exact: true }).click()
  await atHome(page)
})

test('what the practice doesn’t accept is named, with what to do', async () => {
  const practice = await openPractice()
  const { context, page } = await openDevice(`${practice.url}/vet/`)
  await context.route('**/practice/SyncClients', (route) => route.fulfill({ status: 400, json: { practice: 1, refused: 'request', message: '' } }))
  await logIn(page)
  await follow(page, 'Clients')
  await page.locator('.client').first().getByRole('link').first().click()
  await page.getByRole('button', { name: 'Favourite' }).click()
  await page.getByRole('button', { name: '1 not accepted' }).click()
  const name = await page.locator('header h1').first().innerText()
  const told = page.getByRole('alertdialog')
  await told.getByText(`The practice doesn’t accept this: ${name}. Open it, correct it`).waitFor()
  await told.getByRole('button', { name: 'OK' }).click()

  await context.unrouteAll()
  await page.getByRole('button', { name: '1 not accepted' }).click()
  await page.getByText('1 not accepted').waitFor({ state: 'detached' })
})
