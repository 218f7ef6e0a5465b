/*
 * Plays a vet's day through the app's screens against a practice server whose faults the test
 * controls, then compares three accounts of it: what was entered, what the practice holds and what
 * the device has stored. The list of forms works in both directions, telling how a value is
 * entered and how it is read back, so its order is also the order of the expected records. The
 * long test cuts and mends the connection between its steps and restarts the browser on the same
 * profile. A second test empties a device in the middle of a visit and then continues that visit.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import type { Action } from '@/data/contract/actions'
import type { ClientRecord } from '@/data/contract/clients'
import type { DataEntryRecord, NoteLine, TaskRecord } from '@/data/contract/tasks'
import type { Mobility_Form } from '@/models/entries/feet/mobility'
import type { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import type { Udder_Examination } from '@/models/entries/udder/examination'
import { DataEntryFormTypes } from '@/static/forms'
import type { Practice } from '../practice/server'
import { demoLogins } from '../practice/settings'
import { bodyCondition, complete, enteredOn, record, recordAndCorrect, tap, tapInMenu, type Entered, type Form } from './entries'
import { kill } from './fixtures/storeServer'
import { atHome, folder, inStore, logIn, openDevice, openPractice } from './harness'

/** In place of what was found before, with a dose of its own. */
async function treat(app: Page, name: string): Promise<void> {
  // Serves new records and corrections alike. A new record has no quantity field yet, so product
  // and route come first; a corrected one shows the field, and then diagnosis and quantity alone
  // change.
  const diagnosis = app.getByRole('combobox', { name: 'Add Diagnosis' })
  // `count` below answers at once without waiting, so the form has to be there before it is asked.
  await diagnosis.waitFor()
  const before = app.locator('.diagnoses .chip')
  if (await before.count()) await before.click()
  await diagnosis.fill(name)
  await app.keyboard.press('Enter')
  const quantity = app.getByRole('textbox', { name: 'Quantity' })
  if (!(await quantity.isVisible())) {
    await app.getByRole('combobox', { name: 'Product', exact: true }).fill('Meloxicam')
    await app.getByRole('option').first().click()
    await app.getByLabel('Route', { exact: true }).first().click()
    await app.getByRole('option').first().click()
  }
  // The length of the name is the dose, so correcting the diagnosis changes the dose with it:
  // "Mastitis" gives 8, "Milk fever" 10 and the name with the quotes 18.
  await quantity.fill(String(name.length))
}

/** One for each way of storing; all other forms are in `forms.test.ts`. */
const forms: readonly Form[] = [
  {
    name: 'Udder Health Management',
    type: DataEntryFormTypes.Udder,
    list: 'Udder.Examinations',
    // Runs once per pass of `enterAll`, before the first animal. A correction comes in through
    // View Data and does without it.
    begin: (app) => tap(app, 'Examination & Diagnosis'),
    values: ['Mastitis', 'E. coli', 'Gangrene'],
    enter: tap,
    // Turns the practice's spelling back into that of the button; otherwise the stored value
    // wouldn't equal the entered one.
    held: ({ Diagnosis }) => Diagnosis.replace('Ecoli', 'E. coli'),
  } satisfies Form<Udder_Examination>,
  bodyCondition,
  {
    name: 'Mobility Scoring',
    type: DataEntryFormTypes.Mobility,
    values: ['2', '0', '3'],
    enter: (app, score) => tap(app, `Score ${score}`),
    held: ({ Score }) => Score,
    atOnce: true,
  } satisfies Form<Mobility_Form>,
  {
    name: 'Diagnosis and Treatments',
    type: DataEntryFormTypes.DiagnosisTreatments,
    values: ['Mastitis', 'Größe "XL" & 100 %', 'Milk fever'],
    enter: treat,
    // The diagnosis as typed comes back from this field, quotes, umlauts and percent sign
    // included.
    held: ({ CaseID }) => CaseID,
  } satisfies Form<DiagnosisTreatment>,
]

/**
 * Picked by position: index 1 is body condition, index 2 mobility. Whoever reorders `forms` has to
 * adapt this line.
 */
const [, scoring, walking] = forms as readonly [Form, Form, Form]

/** Two animals with each form, the first of them corrected. */
async function work(app: Page, choose?: (place: number) => Promise<void>): Promise<Entered[]> {
  // The forms share one page, so they run one after another. With four forms and two animals this
  // gives eight entries, and a corrected one carries its new value, because `correct` changes the
  // entry in place.
  const all: Entered[] = []
  for (const form of forms) all.push(...(await recordAndCorrect(app, form, choose)))
  return all
}

/** A visit of the day, all day long, so that it is next whenever this runs. */
const plan = (practice: Practice, { ID }: ClientRecord) =>
  practice.tasks.create(demoLogins.vet.username, ID, {
    Title: 'Herd visit',
    ScheduledStartDate: localText(dayjs().startOf('day')),
    DurationType: 1,
    DurationValue: 1439,
  })

/**
 * What `given` reads of an entry. The payload is JSON text inside the record and needs parsing of
 * its own.
 */
interface Treated {
  Payload: string
  ID: string
}
/**
 * Quantity by record ID in capitals. There is one number per ID, so a second treatment under the
 * same ID would replace the first.
 */
type Doses = Record<string, number>

/** What each record says was given. */
const given = (entries: unknown): Doses => Object.fromEntries((entries as Treated[]).flatMap(({ ID, Payload }) => {
  // Records of other forms have no treatments in their payload; the empty default lets them drop
  // out of the result.
  const { MultiTreatments = [] } = JSON.parse(Payload) as { MultiTreatments?: { Quantity: number }[] }
  return MultiTreatments.map(({ Quantity }) => [ID.toUpperCase(), Number(Quantity)])
}))

/** What the delivery note has of each record. */
const charged = (lines: readonly Record<string, unknown>[]): Doses =>
  Object.fromEntries(
    lines.flatMap(({ AnimalTreatMap }) =>
      Object.entries(AnimalTreatMap as Record<string, { treatment: { treatment: { quantity: number } } }>).map((
        [ID, { treatment }],
      ) => [ID.toUpperCase(), treatment.treatment.quantity])
    ),
  )

/**
 * Has to be spelled as `ClientName` is on a task, since the two are compared to find a client
 * without a visit today.
 */
const nameOf = ({ Forename, Surname }: ClientRecord): string => `${Forename} ${Surname}`

/** The user's tasks from a day on with their entries, as the device has them. */
const storedTasks = async ([user, day]: [string, string]) => {
  // This `page` isn't Playwright's: nothing in the module defines it, and the function gets its
  // values through its one argument. The cast sorts by number, as the test does with the
  // practice's tasks; as text, "10" would come before "9".
  const rows = await page.read<{ ID: string; Data: string }>(
    'SELECT ID, Data FROM Tasks WHERE TaskManagerID = ? AND Scheduled >= ? ORDER BY CAST(TaskID AS INTEGER)',
    [user, day],
  )
  // Names of tables and columns can't be bound as SQL parameters, so they stand in the text, while
  // the key is bound.
  const listOf = async <Line>(table: string, owner: string, key: string) =>
    (await page.read<{ Data: string }>(`SELECT Data FROM ${table} WHERE ${owner} = ? ORDER BY rowid`, [key])).map((row) => JSON.parse(row.Data) as Line)
  // The lists follow the spread, so they win over fields of the same name in the task's own data.
  return Promise.all(rows.map(async ({ ID, Data }) => ({
    ...(JSON.parse(Data) as TaskRecord),
    DataEntries: await listOf<DataEntryRecord>('DataEntries', 'TaskID', ID),
    examined: await listOf<Udder_Examination>('Udder_Data', 'TaskID', ID),
    charged: await listOf<NoteLine>('NewDeliveryNote_Product', 'DeliveryNoteID', ID),
  })))
}

test('a whole day with a bad line and a dying battery: the practice has all that the vet recorded, once and as it was entered', async () => {
  const practice = await openPractice({ large: true })
  const clients = practice.held('client')
  // The tasks from before the test. `visits` leaves them out by ID, so it gives just what was
  // added since: the herd visit first, the calf visit second.
  const before = practice.held('task')
  const today = localText(dayjs().startOf('day'))
  const visited = new Set(before.filter(({ ScheduledStartDate }) => ScheduledStartDate?.startsWith(today.slice(0, 10))).map(({ ClientName }) => ClientName))
  // Its herd isn't on the device: nobody planned to go there.
  const second = nameOf(clients.find((client) => client.Animals > 0 && !visited.has(nameOf(client)))!)
  const { UserID } = await plan(practice, clients[0]!)
  const visits = () => practice.held('task').filter((task) => !before.some(({ ID }) => ID === task.ID))
  const completions = () => practice.received('SyncAllCompleted').length
  /** The line goes dead with the answer to this, which the practice has stored by then. */
  const line = { last: null as Action | null, isDead: false }
  // `||=` keeps the line dead once the awaited action has come: that answer and all later ones are
  // dropped, until `mendLine`. With `last` at null no action matches.
  practice.faults.dropAnswers = (action) => Number(line.isDead ||= action === line.last)
  const mendLine = () => void Object.assign(line, { last: null, isDead: false })

  const profile = folder()
  let { context, page: app } = await openDevice(`${practice.url}/vet/`, { profile })
  const restart = async (offline: boolean): Promise<void> => {
    // Waiting starts before the kill, as an event that fires earlier would be missed.
    const closed = context.waitForEvent('close')
    kill(profile)
    await closed
    ;({ context, page: app } = await openDevice('about:blank', { profile }))
    // The new browser starts on an empty page, so that the network is set before the app loads.
    await context.setOffline(offline)
    await app.goto(`${practice.url}/vet/`)
    await atHome(app)
  }
  const open = (title: string) => app.locator('.task').filter({ hasText: title }).first().click()
  await logIn(app)
  // Later restarts load the app without a network, which takes a service worker that is ready.
  await app.evaluate(() => navigator.serviceWorker.ready)

  // The farm has no signal.
  line.last = 'AutoSyncTasks'
  await app.getByRole('region', { name: 'Next' }).getByRole('button', { name: 'Arrive' }).click()
  await expect.poll(() => visits()[0]!.ActualStartDate).not.toBe('')
  await context.setOffline(true)
  // Mended only after going offline, so no answer slips through in between. The device is left not
  // knowing that its arrival was stored.
  mendLine()
  await open('Herd visit')
  const morning = await work(app)
  await restart(true)
  await open('Herd visit')
  await tapInMenu(app, 'Depart')
  await complete(app)

  line.last = 'SyncAllCompleted'
  await context.setOffline(false)
  await expect.poll(completions).toBeGreaterThan(0)
  await restart(true)
  mendLine()
  // One more cow on the way out.
  await open('Herd visit')
  await tapInMenu(app, 'Reopen Task')
  // Goes to the end of `morning`, because a later record also stands last among the entries that
  // the practice holds.
  morning.push(...(await record(app, scoring, ['4.00'])))
  await complete(app)

  await app.getByRole('main').getByRole('button', { name: 'Add Task' }).click()
  await app.getByRole('combobox', { name: 'Client' }).fill(second)
  await app.getByRole('option', { name: second }).first().click()
  await app.getByLabel('Task Title').fill('Calf scour')
  await tap(app, 'Save')
  await open('Calf scour')
  await tapInMenu(app, 'Arrive')
  const afternoon = await work(app, async (place) => {
    // Taps the number in digit by digit: place 0 gives 4 and 1, place 1 gives 8 and 7.
    for (const digit of ['41', '87'][place]!) await app.getByRole('group', { name: 'Next animal' }).getByRole('button', { name: digit }).click()
  })
  await complete(app)

  // The phone finds its network in the evening, and loses it once more.
  line.last = 'SyncAllCompleted'
  // Counted before the restart, so that the poll waits for a new completion and not for the
  // morning's.
  const sent = completions()
  await restart(false)
  await expect.poll(completions).toBeGreaterThan(sent)
  mendLine()
  await expect.poll(() => app.getByText('Complete, with the practice').count(), { timeout: 60_000 }).toBe(2)
  await app.getByText('Nothing to send').first().waitFor()
  expect(visits().map((visit) => enteredOn(visit, forms))).toEqual([morning, afternoon])
  const doses = visits().map(({ DataEntries }) => given(DataEntries))
  // In each visit the first animal was corrected from "Mastitis" (8) to "Milk fever" (10), and the
  // second kept its 18. An 8 here would mean that the correction was lost.
  expect(doses.map((visit) => Object.values(visit))).toEqual([[10, 18], [10, 18]])
  expect(visits().map(({ DeliveryNotes }) => charged(DeliveryNotes!.Products))).toEqual(doses)

  await app.goto('about:blank')
  const device = await inStore(context, practice, storedTasks, [UserID, today])
  // The same choice and order as in `storedTasks`. A task without a date counts as '', which sorts
  // before any date and so drops out.
  const held = practice.held('task').filter((task) => task.UserID === UserID && (task.ScheduledStartDate ?? '') >= today).sort((one, other) =>
    Number(one.ID) - Number(other.ID)
  )
  expect(device.map(({ ID }) => ID)).toEqual(held.map(({ ID }) => ID))
  // Tasks without entries have no doses to compare; the two visits remain, in the order of
  // `doses`.
  expect(device.filter(({ DataEntries }) => (DataEntries as unknown[]).length).map((own) => charged(own.charged))).toEqual(doses)
  expect(device.map(({ examined }) => examined.map(({ DataID }) => DataID))).toEqual(
    held.map(({ Udder }) => ((Udder as { Examinations: Udder_Examination[] } | null)?.Examinations ?? []).map(({ DataID }) => DataID)),
  )
  // Where the practice knows nothing, the device has what is usual.
  const known = (task: TaskRecord, own: TaskRecord) =>
    Object.fromEntries(Object.entries(task).filter(([name, value]) => name in own && value !== null && value !== undefined))
  device.forEach((own, index) => expect(own).toMatchObject(known(held[index]!, own)))
}, 300_000)

test('a device is emptied only once the practice has everything, and then goes on with the open visit', async () => {
  const practice = await openPractice()
  const { ID } = await plan(practice, practice.held('client')[0]!)
  const { page: app } = await openDevice(`${practice.url}/vet/`)
  const visit = app.locator('.task').filter({ hasText: 'Herd visit' }).first()
  await logIn(app)
  await visit.click()
  await tapInMenu(app, 'Arrive')
  const entered = await record(app, scoring, ['2.75', '3.25'])
  await tapInMenu(app, 'Back')

  async function reset(): Promise<void> {
    await tap(app, 'Menu')
    await tap(app, 'Settings')
    await tap(app, 'Reset Application')
    await app.getByRole('alertdialog').getByRole('button', { name: 'Reset' }).click()
  }
  // While the practice refuses, the reset has to stop with a message and leave the records on the
  // device.
  practice.faults.refuse = 503
  await reset()
  await app.getByText('The practice has a problem').waitFor()
  practice.faults.refuse = 0
  await app.reload()
  await atHome(app)
  // The reset ends in a reload. Waiting for it begins together with the taps, so that it can't be
  // missed.
  await Promise.all([app.waitForEvent('load'), reset()])
  await logIn(app)
  await visit.click()
  entered.push(...(await record(app, walking, walking.values.slice(0, 1))))
  await complete(app)
  const held = () => practice.held('task').find((task) => task.ID === ID)!
  await expect.poll(() => held().SyncDate).toBeTruthy()
  // Two scores from before the reset and one from after it, which shows that the emptied device
  // got the visit back and added to it.
  expect(enteredOn(held(), forms)).toEqual(entered)
})
