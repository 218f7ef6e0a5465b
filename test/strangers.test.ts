/*
 * Real browser pages run against a practice server started for each test. The first journey spoils
 * one file while the worker installs, waits until nothing is installing, then lets a reload
 * install it properly and ends with the server closed. The second tries a vet's and then a
 * farmer's login at the farm address.
 */
import { expect, test } from 'vitest'
import { demoLogins } from '../practice/settings'
import { logIn, openDevice, openPractice } from './harness'

test('a hotel’s page that comes during the installation never takes the app’s place', async () => {
  const practice = await openPractice()
  let met = 0
  // The page itself has come through; what the device wants to keep of it has not.
  practice.faults.hotel = (path) => path === '/vet/index.html' && ++met > 0
  const { page } = await openDevice(`${practice.url}/vet/`)
  const login = page.getByRole('button', { name: 'Login', exact: true })
  await login.waitFor()
  await expect.poll(() => met).toBeGreaterThan(0)
  // No registration at all counts as finished too. The fault stays on until then, so this
  // installation can't fetch the real page.
  await page.waitForFunction(async () => !(await navigator.serviceWorker.getRegistration())?.installing)
  practice.faults.hotel = false

  await page.reload()
  await login.waitFor()
  await page.evaluate(() => navigator.serviceWorker.ready)
  // An active worker has to be there first, or the last reload has nothing to load from.
  await practice.close()
  await page.reload()
  await login.waitFor()
})

test('a vet doesn’t get into the farm edition, and a farmer there gets no list of clients, whatever address they type', async () => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/farm/`)
  await page.getByLabel('Username').fill(demoLogins.vet.username)
  await page.getByLabel('Password', { exact: true }).fill(demoLogins.vet.password)
  await page.keyboard.press('Enter')
  await page.getByText('Vets log in to Brisvo, farmers to Tamsel.').waitFor()
  await logIn(page, demoLogins.farmer)
  await page.evaluate(() => (location.hash = '#Clients'))
  // A count of 0 would also hold before a list had time to appear.
  await page.waitForTimeout(1000)
  expect(await page.locator('a[href^="#ClientActions/"]').count()).toBe(0)
})
