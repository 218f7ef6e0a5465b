/*
 * Takes one visit's delivery note through its whole life: consent and signatures, sending, a draft
 * completed over a failing line, reopening and finalising, and sending once more. The records
 * behind it are put straight into the device's tables while the app is away, and the app then
 * builds the note from them. Between the steps the test looks at what the practice holds, and at
 * the end it compares the note's line IDs there with those on the device.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { DeliveryNoteRecord, NoteLine } from '@/data/contract/tasks'
import { DataEntryFormTypes } from '@/static/forms'
import { demoLogins } from '../practice/settings'
import { atHome, inStore, logIn, openDevice, openPractice, openVisit } from './harness'

/**
 * A record with a service that needs consent and a product whose name looks like markup, which has
 * to come through as plain text. The payload is JSON inside the entry, which is itself stored as
 * JSON.
 */
const operated = (ID: string) => ({
  ID,
  DataEntryType: DataEntryFormTypes.DiagnosisTreatments,
  DateTimeStamp: '2027-01-05T10:00:00.0000000',
  Known: false,
  Name: ID,
  UID: '',
  Payload: JSON.stringify({
    UID: '',
    ID,
    EventDate: '2027-01-05T10:00:00.0000000',
    Services: [{ value: 'LDA surgery', Quantity: 1, IsConsentRequired: true }],
    MultiTreatments: [{ Product: '<b>Iodine</b>', Quantity: 2.2, BatchNo: 'B7', Dispensed: 'Administered' }],
  }),
})

/** A stroke across the sheet. */
async function signOn(app: Page, name: string): Promise<void> {
  // Positions count from the canvas's corner. The first hover puts the mouse in place before the
  // button goes down, and the second draws the line.
  const sheet = app.getByRole('group', { name }).locator('canvas')
  await sheet.hover({ position: { x: 20, y: 20 } })
  await app.mouse.down()
  await sheet.hover({ position: { x: 120, y: 60 } })
  await app.mouse.up()
}

/** The lines of a note on the device, by their tables. */
const storedLines = async (key: string) => {
  // Pairs the note's field with the end of the table's name, so that the result has the same shape
  // as the expected object of the last check.
  const names = { Products: 'Product', Services: 'Service' }
  const linesOf = (table: string) => page.read<{ ID: string }>(`SELECT ID FROM NewDeliveryNote_${table} WHERE DeliveryNoteID = ? ORDER BY rowid`, [key])
  return Object.fromEntries(await Promise.all(Object.entries(names).map(async ([name, table]) => [name, (await linesOf(table)).map(({ ID }) => ID)])))
}

test('the client signs in the yard and gets both documents; the practice has the note as the device has it, once', async () => {
  const practice = await openPractice()
  // Two keys of one task: `ID` finds it with the practice and opens it in the app, while `Brisvo`
  // in capitals is its key in the device's tables.
  const { Brisvo, ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID, { Title: 'Herd visit' })
  const { context, page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  // The reload without a network further down needs the worker.
  await app.evaluate(() => navigator.serviceWorker.ready)
  await app.goto('about:blank')
  await inStore(context, practice, async ({ key, entries }) => {
    for (const entry of entries) await page.tables.DataEntries.put([key, entry.ID, JSON.stringify(entry), ''])
  }, { key: Brisvo.toUpperCase(), entries: [operated('UK 1'), operated('UK 2')] })
  await app.goto(`${practice.url}/vet/`)
  await atHome(app)

  const menu = app.locator('.task-menu')
  const answer = (name: string) => app.getByRole('alertdialog').getByRole('button', { name }).click()
  const tap = (name: string) => app.getByRole('button', { name, exact: true }).click()
  // Starts from the visit's own page each time, wherever the app was before. The dialogs that
  // follow differ, so the caller answers them.
  const complete = async () => {
    await openVisit(app, ID)
    await menu.getByRole('button', { name: 'Complete Task' }).click()
  }
  const held = () => practice.held('task').find((task) => task.ID === ID)!
  const note = () => held().DeliveryNotes as DeliveryNoteRecord

  // Completing leads to what is missing.
  await complete()
  await answer('Now')
  await app.getByText('UK 1, UK 2').waitFor()
  await tap('Tick All')
  await tap('Save')
  await signOn(app, 'Client Signature')
  await signOn(app, 'Vet Signature')
  await app.getByRole('dialog').getByRole('button', { name: 'Done' }).click()
  await app.getByRole('button', { name: /^Send Documents/ }).click()
  await app.getByRole('checkbox', { name: 'Client Consent' }).click()
  await tap('Send')
  // One email with both documents, not one for each.
  await expect.poll(() => practice.held('email').map(({ reportType }) => reportType)).toEqual([['NewDeliveryNote', 'ConsentForm']])

  // A draft is discarded, and the line goes dead with the answer.
  let isDead = false
  // From the first completion on, all answers are lost: the practice has stored the visit, but the
  // device still takes it for unsent.
  practice.faults.dropAnswers = (action) => Number(isDead ||= action === 'SyncAllCompleted')
  await complete()
  await answer('Discard Delivery Note')
  await answer('Complete')
  await app.getByText('Syncing Task: ').first().waitFor()
  await expect.poll(() => held().SyncDate).toBeTruthy()
  expect(note().IsFinalised).toBe(false)
  await context.setOffline(true)

  // The app has been closed since, and the vet thinks better of it.
  await app.reload()
  await atHome(app)
  await app.locator('.task').filter({ hasText: 'Herd visit' }).first().click()
  await menu.getByRole('button', { name: 'Reopen Task' }).click()
  await app.evaluate(() => void (location.hash = '#DeliveryNote'))
  await app.getByRole('switch', { name: 'Finalised' }).click()
  await complete()
  await answer('Complete')
  // `isDead` is still true, so the fault has to go before the network returns, or the next answers
  // would be lost too.
  practice.faults.dropAnswers = 0
  await context.setOffline(false)
  await expect.poll(() => note().IsFinalised).toBe(true)
  // Both animals' iodine is on one line: 2 × 2.2 = 4.4.
  expect(note()).toMatchObject({
    Products: [{ Product: '<b>Iodine</b>', GroupDeliveredQuantity: 4.4 }],
    ConsentResponse: { HasServiceConsent: true },
    IsConsentFormSent: true,
  })
  // Completing twice and sending again over the bad line has not sent the documents a second time.
  expect(practice.held('email').length).toBe(1)

  // The practice has the visit, and then the client wants the note once more.
  const { DeliveryNoteReportPdf: first } = note()
  await app.locator('.task').filter({ hasText: 'Herd visit' }).first().click()
  await menu.waitFor()
  await app.evaluate(() => void (location.hash = '#DeliveryNote'))
  await app.getByRole('button', { name: /^Send Documents/ }).click()
  await tap('Send')
  // A different PDF is the sign that the second sending has reached the practice.
  await expect.poll(() => note().DeliveryNoteReportPdf).not.toBe(first)
  await app.goto('about:blank')
  const idsOf = (lines: readonly NoteLine[]) => lines.map((line) => line.ID)
  expect(await inStore(context, practice, storedLines, Brisvo.toUpperCase())).toEqual({ Products: idsOf(note().Products), Services: idsOf(note().Services) })
}, 180_000)
