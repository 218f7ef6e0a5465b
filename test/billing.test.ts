import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { BillingRecord } from '@/data/contract/billing'
import { demoLogins } from '../practice/settings'
import { nextCow, tap, tapInMenu } from './entries'
import { logIn, openDevice, openPractice, openVisit, screens } from './harness'

const older = { notes: { level: 0 } }

async function openForm(app: Page, visit: number | string): Promise<void> {
  await openVisit(app, visit)
  await app.locator('.task-menu').getByRole('button', { name: /^Delivery Note/ }).click()
}

async function supply(app: Page, name: string, quantity: string): Promise<void> {
  await app.getByLabel('Find product/service').fill(name)
  await app.getByRole('option').first().click()
  await app.getByLabel('Quantity').fill(quantity)
  await tap(app, 'Save')
}

/** The next cow without advice. The dose stands there once it was given to somebody. */
async function advise(app: Page, dose?: string): Promise<void> {
  await tap(app, 'Add Advice')
  await nextCow(app)()
  if (dose) await app.getByLabel('Dose').fill(dose)
  await tap(app, 'Save Animal')
  await app.getByRole('dialog').locator('.tile.recorded').first().waitFor()
  await tap(app, 'Close')
}

/** A stroke across the sheet. */
async function signOn(app: Page, name: string): Promise<void> {
  const sheet = app.getByRole('group', { name }).locator('canvas')
  await sheet.hover({ position: { x: 20, y: 20 } })
  await app.mouse.down()
  await sheet.hover({ position: { x: 120, y: 60 } })
  await app.mouse.up()
}

test('what was supplied outlives a reset with its number, and the client gets what they are ticked for, once it is signed', async () => {
  const practice = await openPractice(older)
  const { ID } = await practice.tasks.create(demoLogins.vet2.username, practice.held('client')[0]!.ID, { Title: 'Herd visit' })
  const { page: app } = await openDevice(`${practice.url}/vet/`, { screen: { ...screens.phone, viewport: { width: 360, height: 740 } } })
  await logIn(app, demoLogins.vet2)
  await openForm(app, ID)
  await supply(app, 'Fenbendazole', '500')
  await advise(app, '15')
  const number = (): Promise<string> => app.getByRole('region', { name: 'Prescription' }).locator('h2').innerText()
  const before = await number()
  expect(before).toMatch(/\d{6}-\d+/)

  await tap(app, 'Done')
  await app.evaluate(() => void (location.hash = '#Home'))
  for (const name of ['Menu', 'Settings', 'Reset Application']) await tap(app, name)
  await Promise.all([app.waitForEvent('load'), app.getByRole('alertdialog').getByRole('button', { name: 'Reset' }).click()])
  await logIn(app, demoLogins.vet2)
  await openForm(app, ID)
  expect(await number()).toBe(before)

  // Unsigned, the prescription can only be looked at.
  const prescription = app.getByRole('button', { name: /^Prescription Signed/ })
  await prescription.click()
  await app.getByText("Can't Send Email without Signature.").waitFor()
  await app.getByRole('button', { name: 'Close', exact: true }).click()
  await app.getByRole('button', { name: /^Sign Documents/ }).click()
  await signOn(app, 'Vet Signature')
  await app.getByRole('dialog').getByRole('button', { name: 'Done' }).click()
  await prescription.click()
  await tap(app, 'Send')
  await app.getByRole('button', { name: /^Delivery Note Sent/ }).click()
  await app.getByRole('dialog').getByRole('checkbox', { name: 'Client' }).click()
  await app.getByRole('dialog').getByLabel('Office', { exact: true }).last().fill('office@practice.example')
  await tap(app, 'Send')
  const sent = () =>
    practice.held('email').map(({ emails, sendToClient, sendDeliveryNote }) => [emails === 'office@practice.example', sendToClient, sendDeliveryNote])
  await expect.poll(sent).toEqual([[false, true, false], [true, false, true]])
}, 120_000)

test('phone and tablet each supply a product and write advice on it without a signal: the practice has all of both', async () => {
  const practice = await openPractice(older)
  const { ID } = await practice.tasks.create(demoLogins.vet2.username, practice.held('client')[0]!.ID, { Title: 'Herd visit' })
  const devices = [await openDevice(`${practice.url}/vet/`), await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })]
  for (const [place, { context, page: app }] of devices.entries()) {
    await logIn(app, demoLogins.vet2)
    await app.evaluate(() => navigator.serviceWorker.ready)
    await openForm(app, ID)
    await context.setOffline(true)
    await supply(app, ['Fenbendazole', 'Meloxicam'][place]!, '500')
    await advise(app, '15')
    await tap(app, 'Done')
    await tapInMenu(app, 'Complete Task')
    await app.getByRole('alertdialog').getByRole('button', { name: 'Complete' }).click()
  }
  for (const { context } of devices) await context.setOffline(false)
  const forms = () =>
    practice.held('task').filter(({ Title }) => Title.includes('Herd visit')).map(({ Billing }) => {
      const { DeliveryNoteProducts = [], BillingAdvice = [] } = (Billing ?? {}) as Partial<BillingRecord>
      return [DeliveryNoteProducts.map(({ Description, Animals }) => `${Description.split(' ')[0]} ${Animals.length}`).sort(), BillingAdvice.length]
    })
  await expect.poll(forms, { timeout: 60_000 }).toEqual([[['Fenbendazole 1', 'Meloxicam 1'], 2]])
}, 180_000)
