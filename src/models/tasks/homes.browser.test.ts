/*
 * Runs the handling of records that lie in tables of their own against a real store in the
 * browser, with two kinds registered just for these tests. Entries go in through `changeEntries`
 * and are looked at both on the task in memory and as read back from the device, so that counts,
 * order and names must agree on either path. One database, one session and the registered homes
 * are shared by all tests, which therefore depend on what `beforeAll` has set up. The last test
 * also plays the practice by replacing `fetch`, empties the device and expects the same records
 * from a download.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { milkings } from '../../../test/fixtures/milkings'
import milkingsWorker from '../../../test/fixtures/milkingsWorker?worker&url'
import { localText } from '@/core/dates'
import { session } from '@/core/session'
import type { CopyName } from '@/data/contract/actions'
import type { TaskRecord } from '@/data/contract/tasks'
import { download } from '@/data/exchange'
import { openStore } from '@/data/opening'
import { write } from '@/data/store'
import { Udder_Data } from '@/data/tables'
import { taskOverview, tasksBetween } from '@/data/tasks'
import { _getPermissions } from '@/data/user/permissions'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { unite, type Copy } from '../../../practice/recorded'
import { dataEntry, payloadOf } from './DataEntry'
import { entriesWaiting, waitingElsewhere } from './elsewhere'
import { changeEntries } from './entries'
import { tasksDownload } from './exchange'
import { registerHome } from './homes'
import { openTask } from './open'
import { emptyDevice } from './reset'
import { _getTaskModel, addTask, deleteTask, saveTask } from './store'
import { Task } from './Task'

const milking = 901
/** Counts as protocols' steps do there: not at all. */
const step = 8

/** Loads the database's worker with the test's own kind of record. */
const PlainWorker = globalThis.Worker
// This has to be in place before the store is opened, since whatever creates a `Worker` afterwards
// gets this class.
vi.stubGlobal(
  'Worker',
  class extends PlainWorker {
    constructor(_: string | URL, options?: WorkerOptions) {
      // The requested address is dropped: whichever script is asked for, the fixture's worker is
      // loaded, with the options unchanged.
      super(milkingsWorker, options)
    }
  },
)

const open = () => openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await open()
  Object.assign(session, { currentPractice: 'P', currentUser: 'VET', isBrisvo: true })
  registerHome(milking, {
    table: Udder_Data,
    owner: (task) => task.getID(),
    // These payloads name their animal as `Cow`. Without this mapping, an entry read back from its
    // row would have an empty `UID` and `Name`, and `Known` would be false.
    animal: (payload) => ({ UID: (payload as { Cow: string }).Cow, ID: 'UK 1' }),
  })
})

test('records with a table of their own are saved, corrected, deleted and found again like all others', async () => {
  const task = new Task()
  await addTask(task)
  const record = (litres: number, Row: number) => ({ UID: 'A1', ID: 'UK 1', Row, toPayload: () => JSON.stringify({ Cow: 'A1', litres }) })
  const [first, second, hidden] = [dataEntry(milking, record(20, 1)), dataEntry(milking, record(30, 2)), dataEntry(milking, record(0, step))]
  // The last entry, of type 0, has no home and goes to the general table, so that both counts have
  // something to show.
  await changeEntries(task, [{ after: first }, { after: second }, { after: hidden }, { after: dataEntry(0, record(1, 0)) }])
  // Passing the first ID again makes this a correction: its row is updated in place and stays
  // ahead of the hidden one. The second entry has no `after` and is deleted.
  await changeEntries(task, [{ before: first, after: dataEntry(milking, record(25, 1), first.ID) }, { before: second }])

  const again = (await _getTaskModel(task.getID()))!
  for (const one of [task, again]) {
    expect(
      one.DataEntries.filter(({ DataEntryType }) => DataEntryType === milking).map((
        entry,
      ) => [entry.UID, entry.Name, entry.Known, entry.Row, payloadOf<{ litres: number }>(entry).litres]),
    ).toEqual([['A1', 'UK 1', true, 1, 25], ['A1', 'UK 1', true, step, 0]])
    // Two milkings are left, with 25 litres in row 1 and 0 litres in row 8. Only the first counts,
    // which gives 1 beside the 1 entry of type 0.
    expect([one.counts._Udder, one.counts._DataEntries]).toEqual([1, 1])
  }
  const line = (await tasksBetween('2000', '3000')).find(({ key }) => key === task.getID())
  expect([line!.counts._Udder, line!.counts._DataEntries]).toEqual([1, 1])
})

test('a visit with such records alone knows when the last one was made, and so is none that was forgotten', async () => {
  const task = new Task()
  await addTask(task)
  await changeEntries(task, [{ after: dataEntry(milking, { UID: 'A1', ID: 'UK 1', toPayload: () => '{"Cow":"A1"}' }) }])
  const line = (await tasksBetween('2000', '3000')).find(({ key }) => key === task.getID())
  expect(line!.lastRecorded).toBeTruthy()
})

test('the next visit knows of what another one has recorded until the herd has come with it', async () => {
  const task = Object.assign(new Task(), { ClientID: 'FARM', ScheduledStartDate: localText() })
  await addTask(task)
  await changeEntries(task, [{ after: dataEntry(milking, { UID: 'A1', ID: 'UK 1', toPayload: () => '{"Cow":"A1"}' }) }])
  // Saves the visit's fields and the time at which the herd was last fetched, then gives the
  // animals still waiting. The client is stored as FARM and asked for as farm, so case must not
  // matter.
  const known = async (fields: object, herd = '2027-01-05T10:00:00.0000000'): Promise<string[]> => {
    await saveTask(task, fields)
    await write([{ sql: "INSERT OR REPLACE INTO Clients (ID, Data) VALUES ('FARM', ?)", params: [JSON.stringify({ LastGetAnimals: herd })] }], '')
    return (await entriesWaiting('farm')).map(({ UID }) => UID)
  }
  // A visit's own records are left out when its key is given; without the key, as in the next
  // check, A1 shows up.
  expect(await entriesWaiting('farm', task.getID())).toEqual([])
  expect(await known({})).toEqual(['A1'])
  const next = Object.assign(new Task(), { ClientID: 'FARM', ScheduledStartDate: localText() })
  await addTask(next)
  const tells = async (animals: string[]): Promise<void> => {
    await openTask(next.getID())
    // `openTask` doesn't wait for this list, hence the polling. From the second call on, the visit
    // is already open and only the list is loaded again.
    await expect.poll(() => waitingElsewhere.value.map(({ UID }) => UID)).toEqual(animals)
  }
  const wrong = Object.assign(new Task(), { ClientID: 'FARM', ScheduledStartDate: localText() })
  await addTask(wrong)
  await changeEntries(wrong, [{ after: dataEntry(milking, { UID: 'A2', ID: 'UK 2', toPayload: () => '{"Cow":"A2"}' }) }])
  await tells(['A1', 'A2'])
  await deleteTask(wrong)
  await tells(['A1'])
  // Completed and sent after 11:00: a herd fetched at 10:00 can't contain the record yet, so A1
  // still waits. One fetched at 12:00 ends the waiting.
  const sent = { Complete: true, DateTimeComplete: '2027-01-05T11:00:00.0000000', SyncDate: '2027-01-05T11:01:00.0000000' }
  expect(await known(sent)).toEqual(['A1'])
  expect(await known(sent, '2027-01-05T12:00:00.0000000')).toEqual([])
})

/** A practice that gives back what it gets. */
function playPractice(): void {
  // Both outlive a single request. A later one that brings no tasks leaves `held` alone, so an
  // emptied device can get back what it sent earlier.
  let held: Copy[] = []
  const Copies: Record<string, string[]> = {}
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, request) => {
    const body = new URLSearchParams(await new Response(request!.body).text())
    const read = (field: string): unknown => JSON.parse(decodeURIComponent(body.get(field) || 'null'))
    const { Tasks = [] } = (read('taskList') ?? {}) as { Tasks?: TaskRecord[] }
    // Of what was recorded, it has what it unites.
    if (Tasks.length) held = Tasks.map((task) => ({ ...task, Milkings: undefined, ...unite({}, task) }))
    for (const [key, { name }] of Object.entries((read('copies') ?? {}) as Record<string, CopyName>)) Copies[key] = [name]
    return Response.json({ practice: 1, accepted: true, time: '2027-02-01T00:00:00.000Z', Tasks: held, DeletedTasks: [], ReassignedTasks: [], Copies })
  })
}

test('a new kind of record needs a line in the list of kinds: it counts, goes to the practice, and is back after a reset', async () => {
  const type = 902
  // No `animal` is needed here, because the payload itself carries `UID` and `ID`.
  registerHome(type, { table: milkings.table, owner: (task) => task.getID() })
  useSettings(new SettingsModel())
  await _getPermissions()
  // Tasks of the earlier tests would otherwise appear in the overview, and `shown` takes the first
  // line it finds.
  await write([{ sql: 'DELETE FROM Tasks', params: [] }], '')
  const task = new Task()
  await addTask(task)
  const milked = (litres: number, Row: number) =>
    dataEntry(type, { UID: 'A1', ID: 'UK 1', Row, toPayload: () => JSON.stringify({ UID: 'A1', ID: 'UK 1', litres }) })
  await changeEntries(task, [milked(20, 0), milked(30, 0), milked(1, 1)].map((after) => ({ after })))
  const shown = async () => {
    const [line] = await tasksBetween('2000', '3000')
    const { DataEntries, counts } = (await _getTaskModel(task.getID()))!
    return {
      counts: [line!.counts, counts].map((all: Record<string, number>) => all._Milkings),
      unfinished: (await taskOverview()).unfinished.map(({ count }) => count),
      entries: DataEntries.map((entry) => [payloadOf<{ litres: number }>(entry).litres, entry.Row, entry.Name, entry.DateTimeStamp]),
    }
  }
  const before = await shown()
  // Three entries are stored but 2 are counted: the one with `Row` 1 is kept and shown without
  // adding to the number.
  expect(before).toEqual({ counts: [2, 2], unfinished: [2], entries: [[20, 0], [30, 0], [1, 1]].map((one) => [...one, 'UK 1', expect.any(String)]) })

  playPractice()
  await emptyDevice()
  await open()
  // With nothing left on the device, whatever the download brings must have reached the practice
  // before.
  expect(await tasksBetween('2000', '3000')).toEqual([])
  await download(tasksDownload)
  // `before` holds the actual time stamps, so these must survive the round trip too, along with
  // order, rows and names.
  expect(await shown()).toEqual(before)
})
