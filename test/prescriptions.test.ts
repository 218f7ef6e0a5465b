/*
 * Takes a vet through finalising a prescription offline, restarts the app and checks that the
 * result has held. Three treatments are written straight into the device's storage, and the app is
 * started on them before the network goes. After the restart the finalised prescription must still
 * block new treatments, and its e-mail must reach the practice once the network is back.
 */
import { expect, test } from 'vitest'
import { DataEntryFormTypes } from '@/static/forms'
import { demoLogins } from '../practice/settings'
import { atHome, inStore, logIn, openDevice, openPractice, openVisit, screens } from './harness'

/**
 * Builds a stored entry for one animal. The payload is a JSON string inside the entry, which is
 * itself turned into JSON when it is put into the table.
 */
const treated = (ID: string, Quantity: number) => ({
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
    MultiTreatments: [{ Product: 'Oxytetracycline', Quantity, Dispensed: 'Dispensed', WithdrawalMeat: 31, WithdrawalMilk: 240 }],
  }),
})

test('a French vet without a signal finalises a prescription with five taps: it holds the treatments, and its e-mail waits', async () => {
  const practice = await openPractice({ notes: { france: true } })
  const { Brisvo, ID } = await practice.tasks.create(demoLogins.vet2.username, practice.held('client')[0]!.ID, { Title: 'Herd visit' })
  const { context, page: app } = await openDevice(`${practice.url}/vet/`, { screen: { ...screens.phone, viewport: { width: 360, height: 740 } } })
  await logIn(app, demoLogins.vet2)
  await app.evaluate(() => navigator.serviceWorker.ready)
  // The app's page is left before its tables are written, so the app reads the new entries when it
  // starts again.
  await app.goto('about:blank')
  // Inside this function `page` is not the Playwright page, which the test calls `app`. The key
  // and the entries come in through the last argument.
  await inStore(context, practice, async ({ key, entries }) => {
    for (const entry of entries) await page.tables.DataEntries.put([key, entry.ID, JSON.stringify(entry), ''])
  }, { key: Brisvo.toUpperCase(), entries: [treated('FR 1', 10), treated('FR 2', 10), treated('FR 3', 12)] })
  await app.goto(`${practice.url}/vet/`)
  await atHome(app)
  await context.setOffline(true)
  await openVisit(app, ID)
  await app.locator('.task-menu').waitFor()
  await app.evaluate(() => void (location.hash = '#DeliveryNote'))

  const tap = (name: string) => app.getByRole('button', { name, exact: true }).click()
  // These are the five taps of the title. FR 1 and FR 2 have the same quantity, 10, and share a
  // prescription; FR 3 with 12 has its own. Finalising the first therefore leaves one unfinalised.
  await tap('Prescriptions')
  await app.getByText('FR 1, FR 2').click()
  await tap('Self-signed')
  await tap('Send & Finalise')
  await tap('OK')
  await app.getByText('1 prescription unfinalised').waitFor()

  // The app dies at that moment.
  await app.reload()
  await atHome(app)
  await openVisit(app, ID)
  await app.locator('.task-menu').waitFor()
  await app.evaluate(() => void (location.hash = '#DiagnosisTreatments'))
  // The refusal shows that the finalised state was stored before the reload, not just held in
  // memory.
  await app.getByText('Cannot add data while the delivery note has finalised prescriptions').waitFor()
  await app.evaluate(() => void (location.hash = '#DeliveryNotePrescriptions'))
  await app.getByText('1 prescription unfinalised').waitFor()
  // Still offline here, so the practice must not have an e-mail. The poll after the reconnect
  // expects exactly one.
  expect(practice.held('email')).toEqual([])
  await context.setOffline(false)
  await expect.poll(() => practice.held('email').map(({ reportType }) => reportType)).toEqual(['NewPrescription'])
}, 120_000)
