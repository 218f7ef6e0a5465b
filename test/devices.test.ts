/*
 * Lets two devices of the same vet work on the same visits while one or both have no network, and
 * checks what the practice makes of it when they return. Devices log in while online, so that they
 * have the visit, and go offline before their work diverges. The checks list the visits by title
 * and not by ID, so a visit that was filed twice would show as an extra row.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { DataEntryFormTypes } from '@/static/forms'
import { demoLogins } from '../practice/settings'
import { bodyCondition, complete, enteredOn, record, tap, tapInMenu as tapInOpenMenu } from './entries'
import { atHome, inStore, logIn, openDevice, openPractice, openVisit, screens } from './harness'

/**
 * Opens the visit by its ID, taps a menu entry and answers the dialogs in the order given. Unlike
 * the helper of the same name in `entries`, imported under another name, it doesn't need the visit
 * to be open.
 */
async function tapInMenu(page: Page, task: string | number, name: string, ...answers: string[]): Promise<void> {
  await openVisit(page, task)
  await page.locator('.task-menu').getByRole('button', { name }).click()
  for (const answer of answers) await page.getByRole('alertdialog').getByRole('button', { name: answer }).click()
}

test('a tablet that missed the phone’s work deletes none of it, and files no visit twice', async () => {
  const practice = await openPractice()
  const client = practice.held('client')[0]!
  // Created one after the other, so that the practice lists them in the order that the checks
  // expect.
  const [herd, scan] = [
    await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Herd visit' }),
    await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Scanning' }),
  ]
  const [phone, tablet] = [await openDevice(`${practice.url}/vet/`), await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })]
  for (const { page } of [phone, tablet]) await logIn(page)
  await tablet.page.evaluate(() => navigator.serviceWorker.ready)
  // From here on the tablet knows both visits as open, and nothing that the phone does reaches it.
  await tablet.context.setOffline(true)

  const visits = () => practice.held('task').filter(({ Title }) => /Herd visit|Scanning/.test(Title)).map(({ Title, Complete }) => [Title, Complete])
  for (const { ID } of [herd, scan]) await tapInMenu(phone.page, ID, 'Complete Task', 'Complete')
  await expect.poll(visits).toEqual([['Herd visit', true], ['Scanning', true]])

  // The tablet repeats one completion and deletes the other visit, both on outdated knowledge.
  await tapInMenu(tablet.page, scan.ID, 'Complete Task', 'Complete')
  await tapInMenu(tablet.page, herd.ID, 'Delete', 'Delete')
  await tablet.context.setOffline(false)
  await tablet.page.getByText('Herd visit was not deleted').waitFor()
  await tablet.page.getByText('Scanning was completed on another device').waitFor()
  // The same list as before the tablet returned: the deletion had no effect and the second
  // completion added no row.
  expect(visits()).toEqual([['Herd visit', true], ['Scanning', true]])
})

test('a record that is open on the tablet while the phone completes the visit is corrected there, and nowhere else', async () => {
  const practice = await openPractice()
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID, { Title: 'Herd visit' })
  // One row per visit: whether it is complete, then its scores. A visit without entries gives just
  // the first.
  const scores = () =>
    practice.held('task').filter(({ Title }) => Title.includes('Herd visit')).map((
      task,
    ) => [task.Complete, ...(task.DataEntries ? enteredOn(task, [bodyCondition]).map(([, , score]) => score) : [])])
  const open = (app: Page) => openVisit(app, ID)
  const { page: phone } = await openDevice(`${practice.url}/vet/`)
  await logIn(phone)
  await open(phone)
  await record(phone, bodyCondition, bodyCondition.values.slice(0, 2))
  await tapInOpenMenu(phone, 'Back')
  // A reset leaves the records with the practice, and every device of the vet gets them.
  for (const name of ['Menu', 'Settings', 'Reset Application']) await tap(phone, name)
  // The page reloads at the end of the reset, so both have to log in afterwards.
  await Promise.all([phone.waitForEvent('load'), phone.getByRole('alertdialog').getByRole('button', { name: 'Reset' }).click()])
  const { context, page: tablet } = await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })
  for (const page of [phone, tablet]) await logIn(page)

  await open(tablet)
  for (const name of ['View Data', bodyCondition.name]) await tapInOpenMenu(tablet, name)
  await tablet.getByRole('dialog', { name: bodyCondition.name }).getByRole('button', { name: 'Edit' }).first().click()
  // Picks the new score but doesn't save it yet: the dialog stays open while the visit changes
  // underneath.
  await tap(tablet, '3.50')
  await context.setOffline(true)
  await open(phone)
  await complete(phone)
  // The phone's completion arrives with the old scores, before the tablet knows of it.
  await expect.poll(scores).toEqual([[true, '2.75', '3.25']])
  await context.setOffline(false)
  await tablet.getByText('Herd visit was completed on another device').waitFor()
  await tap(tablet, 'Save')
  // 3.50 has replaced 2.75 in the one completed visit. Sorted as text, the scores come before
  // "true", so the order of the records doesn't matter.
  await expect.poll(() => scores().map((all) => all.sort())).toEqual([['3.25', '3.50', true]])
})

// The numbers are places in `devices`, phone 0 and tablet 1, in the order in which they get their
// network back.
test.each([[0, 1], [1, 0]])(
  'phone and tablet complete a visit without a signal: it is one, with the score that came last (%i before %i)',
  async (first, second) => {
    const practice = await openPractice()
    const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID, { Title: 'Herd visit' })
    const devices = [await openDevice(`${practice.url}/vet/`), await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })]
    for (const [place, { context, page }] of devices.entries()) {
      await logIn(page)
      // Waits for the worker inside the page, then opens the visit by its address.
      await page.evaluate(async (id) => {
        await navigator.serviceWorker.ready
        location.hash = `#TaskActions/${id}`
      }, ID)
      await page.locator('.task-menu').waitFor()
      await context.setOffline(true)
      // What is recorded leaves the list: both have the second cow.
      await record(page, bodyCondition, [bodyCondition.values[place * 2]!, bodyCondition.values[1]], () => page.locator('.tiles .tile').nth(place).click())
      await tapInMenu(page, ID, 'Complete Task', 'Discard Delivery Note', 'Complete')
    }
    const visits = () =>
      practice.held('task').filter(({ Title }) => Title.includes('Herd visit')).map((
        task,
      ) => (task.DataEntries ? enteredOn(task, [bodyCondition]).map(([, , score]) => score).sort() : []))
    await devices[first]!.context.setOffline(false)
    // Both records of the first device have to be in before the second comes online; otherwise it
    // would be open which score came last.
    await expect.poll(() => visits()[0]!.length, { timeout: 60_000 }).toBe(2)
    await devices[second]!.context.setOffline(false)
    // The phone gives the first cow 2.75 and the second 3.25; the tablet gives the second 3.50 and
    // the third 3.25. Four records thus become three. If the tablet comes last, the second cow has
    // 3.50; if the phone does, it has 3.25, and that score appears twice.
    await expect.poll(visits, { timeout: 60_000 }).toEqual([['2.75', '3.25', second ? '3.50' : '3.25'].sort()])
  },
)

/**
 * The smallest record that holds a treatment. Its ID shows up again in the prescription, which
 * tells whose it is.
 */
const treated = (ID: string) => ({
  ID,
  DataEntryType: DataEntryFormTypes.DiagnosisTreatments,
  DateTimeStamp: '2027-01-05T10:00:00.0000000',
  Known: false,
  Name: ID,
  UID: '',
  Payload: JSON.stringify({ UID: '', ID, EventDate: '2027-01-05T10:00:00.0000000', MultiTreatments: [{ Product: 'Iodine', Quantity: 10 }] }),
})

test('in France, phone and tablet treat a cow each without a signal: both have their prescription, with a number of its own', async () => {
  const practice = await openPractice({ notes: { france: true } })
  const { Brisvo, ID } = await practice.tasks.create(demoLogins.vet2.username, practice.held('client')[0]!.ID, { Title: 'Herd visit' })
  const devices = [await openDevice(`${practice.url}/vet/`), await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })]
  for (const [place, { context, page: app }] of devices.entries()) {
    await logIn(app, demoLogins.vet2)
    await app.evaluate(() => navigator.serviceWorker.ready)
    await app.goto('about:blank')
    await inStore(context, practice, async ({ key, entry }) => {
      await page.tables.DataEntries.put([key, entry.ID, JSON.stringify(entry), ''])
    }, { key: Brisvo.toUpperCase(), entry: treated(`UK ${place}`) })
    // Offline before the app loads again, so the record that was put into its tables can't reach
    // the practice before the visit is completed.
    await context.setOffline(true)
    await app.goto(`${practice.url}/vet/`)
    await atHome(app)
    await tapInMenu(app, ID, 'Complete Task', 'Never', 'Complete')
  }
  // Reduces a prescription to the part of its number after the first dash and the record it is
  // for.
  const prescriptions = () =>
    practice.held('task').filter(({ Title }) => Title.includes('Herd visit')).map(({ DeliveryNotes }) =>
      (DeliveryNotes?.Prescriptions ?? []).map(({ PrescriptionNo, DataEntries }) => `${String(PrescriptionNo).split('-')[1]} ${String(DataEntries)}`).sort()
    )
  for (const { context } of devices) await context.setOffline(false)
  // One visit with two prescriptions whose numbers don't collide, though neither device knew of
  // the other's. As text, "1 " sorts before "1001".
  await expect.poll(prescriptions, { timeout: 60_000 }).toEqual([['1 UK 0', '1001 UK 1']])
})
