/*
 * Tests that devices and the practice agree on a visit after changes were made apart, after an
 * answer was lost and after rows on a device became unreadable. A Device keeps an in-memory
 * database and runs the worker's own code on it: receive merges what the practice offers for
 * download, record and complete change the local copy, and send encodes the visit and hands it
 * straight to syncEnvelope. The tests share one office, so each plans a new visit and its devices
 * take in that one alone. A device has to receive before it can record, complete or send.
 */
import { beforeAll, expect, test } from 'vitest'
import { localText } from '@/core/dates'
import { upper } from '@/core/ids'
import type { TaskFields, TaskRecord } from '@/data/contract/tasks'
import { deletionWithOwned } from '@/data/owned'
import { Tasks } from '@/data/tables'
import { isRecord } from '@/data/worker/changes'
import { Database, loadEngine } from '@/data/worker/database'
import { readRecorded, recordedKinds, storeRecorded, type Recorded } from '@/data/worker/recorded'
import { applySchema } from '@/data/worker/schema'
import { dropUnreadable } from '@/data/worker/unreadable'
import { mergeTasks } from '@/data/worker/visits'
import { encodeTasks } from '@/data/worker/wholeTask'
import { Task } from '@/models/tasks/Task'
import { Accounts, type User } from './accounts'
import { makeDemo } from './demo'
import { tasksFor } from './downloads'
import { readFields } from './http'
import { openPlanner, type Office } from './office'
import { demoLogins } from './settings'
import { Store } from './store'
import { syncEnvelope } from './uploads'

// Two devices of a vet go on with one visit without a signal. Each is a database with what its worker does; between them stands the practice.

let engine: Awaited<ReturnType<typeof loadEngine>>
/**
 * Filled once and then shared. What a test sends stays in the store for those after it.
 */
let office: Office

beforeAll(async () => {
  engine = await loadEngine()
  const store = new Store()
  office = { store, accounts: new Accounts(store, 1), demo: makeDemo(false), dataDir: undefined }
  await office.demo.fill(store, office.accounts, demoLogins)
})

/**
 * Drives a job to its end in one go and gives back what it returns. The steps it yields on the way
 * are ignored and get no answer.
 */
function run<T>(job: Generator<unknown, T>): T {
  for (;;) {
    const step = job.next()
    if (step.done) return step.value
  }
}

/**
 * The visit is given by its ID in capitals, the form in which receive compares it and the queries
 * look for it.
 */
class Device {
  private readonly database = new Database(new engine.oo1.DB(':memory:') as never)

  constructor(private readonly user: User, private readonly visit: string) {
    applySchema(this.database, { edition: 'vet', base: '', live: '', culture: 'en', takeOver: false })
  }

  /**
   * Read from the database at each access, so it shows what was really stored and throws on rows
   * that can't be parsed.
   */
  get recorded(): Recorded {
    return readRecorded(this.database, this.visit)
  }

  /** What it holds is this from now on. */
  record(recorded: Recorded): void {
    // The row has to be read before the deletion, which takes it away together with the rows it
    // owns. It then goes back unchanged, and storeRecorded writes the new records, so nothing of
    // the former ones is left beside them.
    const [row] = this.database.query('SELECT * FROM Tasks WHERE ID = ?', [this.visit])
    for (const { sql, params } of deletionWithOwned(Tasks, this.visit)) this.database.run(sql, params)
    this.database.run(Tasks.insertion(Tasks.columns).sql, Tasks.columns.map((column) => row![column]))
    storeRecorded(this.database, this.visit, recorded, localText())
  }

  complete(): void {
    const time = localText()
    // The column and the JSON in Data say the same and have to change together: send takes the
    // task from Data alone.
    this.database.run(
      `UPDATE Tasks SET Complete = 'true', DateModified = ?1, Data = json_set(Data, '$.Complete', json('true'), '$.DateTimeComplete', ?1, '$.DateModified', ?1) WHERE ID = ?2`,
      [time, this.visit],
    )
  }

  async send(): Promise<void> {
    const [row] = this.database.query<{ Data: string }>('SELECT Data FROM Tasks WHERE ID = ?', [this.visit])
    // The bytes are what would travel as the body of a request. They are read back into form
    // fields below, so encoding and parsing are tested without a server.
    const body = run(encodeTasks(this.database, {} as never, [{ key: this.visit, task: JSON.parse(row!.Data) as TaskRecord }], {}))
    await syncEnvelope(office, this.user, readFields(new URLSearchParams(new TextDecoder().decode(body))))
  }

  receive(): void {
    // The trip through JSON drops undefined fields, as a download would, and keeps the device from
    // sharing objects with the store.
    const { Tasks: tasks, ...rest } = JSON.parse(JSON.stringify(tasksFor(office, this.user, -Infinity))) as ReturnType<typeof tasksFor>
    const blank = new Task({}).stored() as TaskFields
    // The user has other tasks in the demo. Without this filter the count of visits could not be
    // 1.
    const own = tasks.filter(({ Brisvo }) => upper(Brisvo) === this.visit)
    // Another practice may write IDs in other letters than the device that made them, and a visit's time without the digits that are zero.
    const Copies = Object.fromEntries(Object.entries(rest.Copies ?? {}).map(([key, names]) => [key, names.map(upper)]))
    // Only a fraction made up of zeros goes: '10:00:00.0000000' becomes '10:00:00', while
    // '10:00:00.1230000' stays.
    const payload = { ...rest, Copies, Tasks: new TextEncoder().encode(JSON.stringify(own).replace(/("ScheduledStartDate":"[^"]+)\.0+"/g, '$1"')).buffer }
    run(mergeTasks(this.database, payload as never, { user: this.user.id, deleted: [], blank, marks: { reassigned: '', completed: '' }, now: localText() }))
  }

  /** A wrong byte in these rows, over which somebody stumbles. */
  damage(table: string, text: string): void {
    // A bare control character is not allowed in JSON, so each row of the table that contains the
    // text can no longer be parsed.
    this.database.run(`UPDATE ${table} SET Data = replace(Data, ?, char(1))`, [text])
    this.database.run("UPDATE Tasks SET Withdrawn = '['")
    // Makes sure that the damage is felt before the clean-up; otherwise the test would pass
    // without testing anything.
    expect(() => this.recorded).toThrow(SyntaxError)
    this.database.transaction(() => dropUnreadable(this.database))
  }

  get visits(): number {
    return this.database.query('SELECT ID FROM Tasks').length
  }

  /**
   * Compares times as text, so it depends on how the merge writes Scheduled.
   */
  visitsFrom(day: string): number {
    return this.database.query('SELECT ID FROM Tasks WHERE Scheduled >= ?', [day]).length
  }
}

/**
 * Gets what a device holds and returns a new value. It must carry over what it doesn't mean to
 * delete, because record replaces everything.
 */
type Change = (recorded: Recorded) => Recorded
const nothing: Change = (recorded) => recorded

const entry = (ID: string, text: string) => ({
  ID,
  DataEntryType: 0,
  DateTimeStamp: localText(),
  Known: false,
  Name: ID,
  UID: '',
  Payload: JSON.stringify({ text }),
})
/**
 * Shows up in textsOf as the ID and 'new', for instance 'note new'.
 */
const adds = (ID: string): Change => (recorded) => ({ ...recorded, DataEntries: [...(recorded.DataEntries as object[]), entry(ID, 'new')] })

const line = (DataID: string, fields: object = {}) => ({ DataID, UdderDateModified: '2027-01-05T10:00:00.0000000', ...fields })
/**
 * Without examinations the whole slot is null, so examines() without lines deletes the udder
 * record.
 */
const udder = (...Examinations: object[]): Recorded['Udder'] =>
  Examinations.length ? { Examinations, ICSCCs: [], CMTs: [], Treatments: [], DryOffs: [], Lab: null, Protocols: [] } as never : null
/**
 * Replaces the examinations as a whole: to add B, a change has to name A again.
 */
const examines = (...lines: object[]): Change => (recorded) => ({ ...recorded, Udder: udder(...lines) })

const book = (...AllCases: object[]): Recorded['ExDxTxPx'] => (AllCases.length ? { EventDate: '2027-01-05', AllCases } as never : null)
const cow = { ID: 'F', EventDate: '2027-01-05', Animals: [] }

/** What is left of the visit, in the order in which the devices come online. */
const textsOf = ({ DataEntries, Udder, ExDxTxPx }: Recorded): string =>
  [
    ...(DataEntries as { ID: string; Payload: string }[]).map(({ ID, Payload }) => `${ID} ${(JSON.parse(Payload) as { text: string }).text}`),
    ...((Udder as { Examinations?: { DataID: string; FL?: string }[] } | null)?.Examinations ?? []).map(({ DataID, FL = '' }) => `${DataID} ${FL}`.trim()),
    ...((ExDxTxPx as { AllCases?: { ID: string }[] } | null)?.AllCases ?? []).map(({ ID }) => ID),
  ].sort().join()

/** A device stores nothing for a list without records. */
function said(value: unknown): unknown {
  // Strips whatever is empty at any depth, so that both sides compare equal: { Examinations: [{
  // DataID: 'A' }], CMTs: [], Lab: null } keeps only its Examinations. False, 0 and an empty text
  // count as missing too.
  if (Array.isArray(value)) return value.length ? value.map(said) : undefined
  if (!isRecord(value)) return value || undefined
  const fields = Object.entries(value).flatMap(([name, field]) => (said(field) === undefined ? [] : [[name, said(field)] as const]))
  return fields.length ? Object.fromEntries(fields) : undefined
}

interface Row {
  before: Recorded
  phone: Change
  tablet: Change
  /** With the phone online first, and with the tablet. */
  left: readonly [string, string]
}

/**
 * Where both touch the same record, the one that sends last wins. If the phone deletes A and the
 * tablet corrects it, 'A tablet' is left with the phone first, and nothing with the tablet first.
 * Records that only one side touched survive in either order: A, which the tablet merely repeats,
 * stays deleted, while its new B is kept.
 */
const rows: Record<string, Row> = {
  'one deletes the only udder record, which the other never touches': {
    before: { Udder: udder(line('A')) },
    phone: examines(),
    tablet: adds('note'),
    left: ['note new', 'note new'],
  },
  'one deletes the only case of the book, which the other never touches': {
    before: { ExDxTxPx: book(cow) },
    phone: (recorded) => ({ ...recorded, ExDxTxPx: null }),
    tablet: adds('note'),
    left: ['note new', 'note new'],
  },
  'one deletes the only udder record, and the other adds one': {
    before: { Udder: udder(line('A')) },
    phone: examines(),
    tablet: examines(line('A'), line('B')),
    left: ['B', 'B'],
  },
  'both correct the same record': {
    before: { Udder: udder(line('A')) },
    phone: examines(line('A', { FL: 'phone' })),
    tablet: examines(line('A', { FL: 'tablet' })),
    left: ['A tablet', 'A phone'],
  },
  'one deletes a record, and the other corrects it': {
    before: { Udder: udder(line('A')) },
    phone: examines(),
    tablet: examines(line('A', { FL: 'tablet' })),
    left: ['A tablet', ''],
  },
  'each adds a record of its own': { before: {}, phone: adds('phone'), tablet: adds('tablet'), left: ['phone new,tablet new', 'phone new,tablet new'] },
  'one only completes it': {
    before: { DataEntries: [entry('old', 'old')] as never },
    phone: nothing,
    tablet: adds('tablet'),
    left: ['old old,tablet new', 'old old,tablet new'],
  },
}

// Each row runs four times: with either device online first, and with the answer to its first
// upload received or lost.
test.each(Object.entries(rows).flatMap(([name, row]) => [0, 1].flatMap((first) => [false, true].map((isLost) => ({ name, row, first, isLost })))))(
  '$name (first: $first, answer lost: $isLost): both devices and the practice end with the same',
  async ({ row, first, isLost }) => {
    const { store } = office
    const user = office.accounts.byName(demoLogins.vet.username)!
    const { Brisvo } = await openPlanner(office).create(user.username, [...store.all('client')][0]!.value.ID)
    const visit = upper(Brisvo)
    const open = (): Device => new Device(user, visit)

    // A reset has left what was recorded so far with the practice.
    const former = open()
    former.receive()
    former.record({ ...former.recorded, ...row.before })
    await former.send()
    // Both start from the same state of the practice, so each later difference comes from the
    // changes below.
    const devices = [open(), open()] as const
    for (const device of devices) device.receive()
    // Place 0 is the phone and 1 the tablet, which is also how first and left count. Both changes
    // are made before either device sends.
    for (const [place, change] of [row.phone, row.tablet].entries()) {
      devices[place]!.record(change(devices[place]!.recorded))
      devices[place]!.complete()
    }

    const [one, other] = [devices[first]!, devices[1 - first]!]
    await one.send()
    // Without this the device doesn't learn that its upload arrived, and its next one carries the
    // same changes again.
    if (!isLost) one.receive()
    other.receive()
    await other.send()
    // What comes again after a lost answer undoes nothing.
    if (isLost) await one.send()
    // The first device has not yet seen what the other sent after it, so both fetch once more
    // before they are compared.
    for (const device of devices) device.receive()

    const held = store.get('task', visit)!.value
    expect(textsOf(held)).toBe(row.left[first])
    for (const device of devices) {
      expect(device.visits).toBe(1)
      // Goes through every kind of record, not just those that textsOf prints. The slot is passed
      // along to name the one that differs.
      for (const { slot } of recordedKinds) expect(said(device.recorded[slot]), slot).toEqual(said(held[slot]))
    }
  },
)

test('a visit that is planned for midnight belongs to the day that begins then', async () => {
  const user = office.accounts.byName(demoLogins.vet.username)!
  const ScheduledStartDate = '2027-01-05T00:00:00.0000000'
  const { Brisvo } = await openPlanner(office).create(user.username, [...office.store.all('client')][0]!.value.ID, { ScheduledStartDate })
  const device = new Device(user, upper(Brisvo))
  device.receive()
  // The download says '2027-01-05T00:00:00', which as text sorts before the same time with its
  // zeros. Stored like that, the visit would fall out of its own day.
  expect(device.visitsFrom(ScheduledStartDate)).toBe(1)
})

// The state decides whether the visit is completed before the first upload or only after the
// damage.
test.each(['open', 'finished'])('a wrong byte on a visit that is %s deletes nothing at the practice', async (state) => {
  const user = office.accounts.byName(demoLogins.vet.username)!
  const { Brisvo } = await openPlanner(office).create(user.username, [...office.store.all('client')][0]!.value.ID)
  const device = new Device(user, upper(Brisvo))
  device.receive()
  const Products = [{ ID: 'P', Quantity: 5 }, { ID: 'Q', Quantity: 7 }]
  const DeliveryNotes = { IsFinalised: true, Vet: { Name: 'Jo' }, Products, Services: [], ClinicalNotes: [] } as never
  device.record({ ...device.recorded, Udder: udder(line('A')), DeliveryNotes, DataEntries: [entry('calf', 'lame'), entry('cow', 'well')] as never })
  if (state === 'finished') device.complete()
  await device.send()
  device.receive()

  // One of two entries, the head of the delivery note and one of its two products are hit in turn,
  // each followed by a clean-up that removes what can't be read.
  device.damage('DataEntries', 'lame')
  device.damage('NewDeliveryNote', 'Jo')
  device.damage('NewDeliveryNote_Product', '"Q"')
  if (state === 'open') device.complete()
  // The device now holds less than the practice. This upload must not pass for a deletion, and the
  // download after it brings the lost rows back.
  await device.send()
  device.receive()
  // A real change after the recovery: the udder record is deleted on purpose and has to go, while
  // the entry that was damaged has to stay beside the new one.
  device.record({ ...device.recorded, Udder: null, DataEntries: [...(device.recorded.DataEntries as object[]), entry('bull', 'calm')] as never })
  device.complete()
  await device.send()
  device.receive()
  for (const recorded of [office.store.get('task', Brisvo)!.value, device.recorded]) {
    expect(textsOf(recorded)).toBe('bull calm,calf lame,cow well')
    expect(recorded.DeliveryNotes).toMatchObject({ IsFinalised: true, Vet: { Name: 'Jo' }, Products })
  }

  // The counterpart: after the recovery an emptied list is meant as a deletion again, also for the
  // entry that had been lost.
  device.record({ ...device.recorded, DataEntries: [] as never })
  device.complete()
  await device.send()
  expect(textsOf(office.store.get('task', Brisvo)!.value), 'what has come back can be deleted').toBe('')
})
