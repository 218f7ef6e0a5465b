/*
 * Runs the device's task store against a scripted practice and checks what stays on the device,
 * what goes up and what the vet is told. Data comes in through receive, which hands a download
 * straight to the store, or through the replaced fetch, which answers from news. It goes out when
 * a test drains an outbox, and fetch notes each upload in uploads. The switches online,
 * isAnswerLost and last decide how far a request gets, so a test sets them before it drains. The
 * database is opened once and shared, so state is reset before each test, and a test that alters
 * settings or the schema puts them back itself.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import type { Edits } from '@/core/edits'
import { session } from '@/core/session'
import { pause } from '@/core/values'
import { _archiveDB } from '@/data/archive'
import type { CopyName } from '@/data/contract/actions'
import { userType } from '@/data/contract/login'
import type { TaskFields, TaskRecord } from '@/data/contract/tasks'
import { loadUserData } from '@/data/exchange'
import { openStore } from '@/data/opening'
import { drain, sendAfter } from '@/data/outbox'
import { refusals } from '@/data/refusals'
import { read, work, write } from '@/data/store'
import {
  DataEntries,
  DeliveryNote,
  DeliveryNote_Products,
  NewDeliveryNote_Product,
  SyndromicCases,
  tables,
  Tasks as taskTable,
  VetTechs,
  type Table,
} from '@/data/tables'
import { taskKey } from '@/data/taskRow'
import { taskOverview, tasksBetween } from '@/data/tasks'
import { _getPermissions } from '@/data/user/permissions'
import { settings, SettingsModel, useSettings } from '@/data/user/settings'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { lookupOwner } from '../clients/animalStore'
import { newNote } from '../notes/note'
import { headerInsertion } from '../notes/store'
import { listBackups } from './backups'
import { taskModel } from './current'
import { dataEntry } from './DataEntry'
import { changeEntries } from './entries'
import { completedTasks } from './completion'
import { corrections } from './corrections'
import { changedTasks, deletedTasks, letGo, tasksDownload } from './exchange'
import { colourOf, taskColours } from './state'
import { _getTaskModel, addTask, deleteTask, restoreBackup, saveTask } from './store'
import { Task } from './Task'
import { viewModel } from '../user/TaskManager'

/**
 * One request that changed something at the practice, already decoded. The types are those of a
 * request that carries every field: edits, copies and known are null at run time when the request
 * left them out, which is why some tests read copies with a question mark.
 */
interface Upload {
  action: string
  tasks: TaskRecord[]
  deleted: (string | number)[]
  edits: Record<string, Edits>
  copies: Record<string, CopyName>
  known: Record<string, string[]>
}

/**
 * In the order of sending, so at(-1) is the latest request. Some tests empty it halfway to look at
 * nothing but what goes up from then on.
 */
let uploads: Upload[] = []
/**
 * While this is false, fetch fails before it notes anything: the practice has not heard of the
 * request. That differs from a lost answer, where it has.
 */
let online = false
/**
 * The request arrives and is noted, then fetch fails. The device can't tell this from being
 * offline, while the practice already holds the data. Downloads with GetTasks still work, so the
 * device can learn of it later.
 */
let isAnswerLost = false
/** The line breaks once this action is answered. */
let last = ''
/** What the practice answers to a download. */
let news: Partial<Record<'Tasks' | 'DeletedTasks' | 'ReassignedTasks' | 'KeptTasks', unknown[]>> & { Copies?: Record<string, string[]> } = {}

/** Of the completed tasks that went up, by their time of completion. */
const copyNames = new Map<unknown, string>()
/**
 * Builds the Copies part of a download, from the key of a task to the names of the copies it
 * contains. A task is matched by its time of completion and not by its ID: with a completion at
 * 10:10 uploaded under some name, a download of that visit with 10:10 names this copy, and one
 * with 10:20 does not. A task without a match gets no entry at all, rather than an empty list.
 */
const copiesOf = (tasks: readonly unknown[] = []) =>
  Object.fromEntries(
    (tasks as TaskRecord[]).flatMap((task) => (copyNames.has(task.DateTimeComplete) ? [[taskKey(task), [copyNames.get(task.DateTimeComplete)]]] : [])),
  )

/**
 * URLSearchParams has taken off one layer of percent-encoding, and this takes off a second one. An
 * absent or empty field becomes null instead of failing in JSON.parse. The return type never lets
 * each caller give the value its own type.
 */
const decoded = (body: URLSearchParams, field: string) => JSON.parse(decodeURIComponent(body.get(field) || 'null')) as never

// Done once for all tests, so the session, the settings and the database outlive each of them. The
// user is VET in capitals while the visits below carry vet, as a practice may write it differently
// from the device.
beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentPractice: 'P', currentUser: 'VET', isBrisvo: true })
  useSettings(new SettingsModel())
  await _getPermissions()
})

// Tables are emptied by name, so a test that fills another one, such as SyndromicCases, has to
// mind the rows it leaves. The names in copyNames and the values in settings also pass from one
// test to the next.
beforeEach(async () => {
  await write(
    ['Tasks', 'DataEntries', 'DeliveryNote', 'DeliveryNote_Products', 'NewDeliveryNote_Product'].map((table) => ({ sql: `DELETE FROM ${table}`, params: [] })),
    '',
  )
  viewModel.DeletedTasks = []
  taskModel.value = null
  uploads = []
  news = {}
  online = isAnswerLost = false
  last = ''
  // The order of the steps makes the kinds of failure differ: offline fails before anything is
  // noted, a lost answer fails after the upload and its copy names are noted, and a line that
  // breaks after the last action still delivers this one answer. The spy is set anew here because
  // afterEach restores the real fetch.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, request) => {
    const action = String(address).split('/').at(-1)!
    // Close to the day of these visits, the device also asks for their animals.
    if (!online || action === 'GetAnimals') throw new TypeError('offline')
    // Going through Response gives the text whatever kind of body the request was made with. A
    // request without a body yields an empty text, and every field is then decoded as null.
    const body = new URLSearchParams(await new Response(request!.body).text())
    // Tasks go up either in a taskList, together with deletions, or in a plain tasks field. Both
    // end in the same shape below, so the tests needn't know which outbox uses which.
    const list = decoded(body, 'taskList') as { Tasks: TaskRecord[]; DeletedTasks: [] } | null
    // Downloads are left out, so that the length of uploads counts what the device has sent and
    // not how often it has asked.
    if (!action.startsWith('Get'))
      uploads.push({
        action,
        tasks: list?.Tasks ?? decoded(body, 'tasks') ?? [],
        deleted: list?.DeletedTasks ?? [],
        edits: decoded(body, 'edits'),
        copies: decoded(body, 'copies'),
        known: decoded(body, 'known'),
      })
    const copies = decoded(body, 'copies') as Record<string, CopyName> | null
    // Kept even if the answer gets lost afterwards: the practice has the copy by now, and a later
    // download of the task with the same completion time has to name it.
    for (const task of list?.Tasks ?? []) if (copies) copyNames.set(task.DateTimeComplete, copies[taskKey(task)]!.name)
    // Has to come after the upload was noted, since the practice has received it. If it stood
    // before, a lost answer would be the same as no network.
    if (isAnswerLost && action !== 'GetTasks') throw new TypeError('lost')
    // Takes effect from the next request on. This one is still answered, so the device knows that
    // its upload was accepted but can't download afterwards.
    if (action === last) online = false
    // Since news is spread last, its lists replace the empty ones, and its own Copies, if a test
    // gives them, replace those worked out from the completion times.
    return Response.json({
      practice: 1,
      accepted: true,
      time: '2027-02-01T00:00:00.000Z',
      Tasks: [],
      DeletedTasks: [],
      ReassignedTasks: [],
      Copies: copiesOf(news.Tasks),
      ...news,
    })
  })
})
afterEach(() => void vi.restoreAllMocks())

/**
 * An open visit on 5 January 2027 at nine. Its key is the Brisvo value in capitals: visit(7)
 * carries g7 and is stored as G7, and _getTaskModel finds it by 7 as well as by g7. Fields in more
 * win over the defaults.
 */
const visit = (ID: number, more: Partial<TaskRecord> = {}): TaskRecord => ({
  ID,
  Brisvo: `g${ID}`,
  UserID: 'vet',
  ClientID: 'c',
  Title: 'Visit',
  Notes: '',
  ScheduledStartDate: '2027-01-05T09:00:00.0000000',
  Complete: false,
  SyncDate: null,
  ...more,
})
/**
 * Stores a download without a request, so it works while online is false and nothing of it shows
 * up in uploads. The tasks are passed as the bytes of their JSON, the other lists as plain values.
 * Tests that don't wait for the returned promise save something while the download is still being
 * stored.
 */
const receive = ({ Tasks = [], ...gone }: typeof news) =>
  tasksDownload.store(
    { DeletedTasks: [], ReassignedTasks: [], Copies: copiesOf(Tasks), ...gone, Tasks: new TextEncoder().encode(JSON.stringify(Tasks)).buffer } as never,
    null,
  )
/**
 * Sorted by the database, so that the results can be compared as lists. A visit that was split off
 * here has a long key of its own instead of G and a number.
 */
const keys = async () => (await read<{ ID: string }>('SELECT ID FROM Tasks ORDER BY ID')).map(({ ID }) => ID)
/**
 * Each call makes a new entry with its own ID, even for the same text, so cow and calf can be
 * corrected or deleted separately. The payload for the text a is {"Notes":"a"}, which is what
 * entriesOf gives back.
 */
const note = (text: string) => dataEntry(0, { UID: '', ID: '372', toPayload: () => JSON.stringify({ Notes: text }) })
/**
 * Fails for a key that has no task. An empty list therefore proves that the task is there and has
 * no entries, not that it is missing.
 */
const entriesOf = async (key: string) => (await _getTaskModel(key))!.DataEntries.map(({ Payload }) => Payload)

test('whoever gives a visit to another client gives it to their holdings, whatever the office has made of it', async () => {
  const [own, theirs] = ['a', 'b'].map((letter) => `${letter.repeat(8)}-0000-4000-8000-000000000000`)
  await receive({ Tasks: [visit(7)] })
  await saveTask((await _getTaskModel(7))!, { ClientID: 'a', ClientName: 'Ann', HoldingIDs: [own!] })
  // The office has given the visit to Ben and filled in HoldingID and HoldingName, which the vet's
  // change didn't touch. Merging field by field would leave Ann with Ben's holding, so the client
  // and everything about holdings has to be decided as one: Ann's ID stays, and the single holding
  // is emptied.
  await receive({ Tasks: [visit(7, { ClientID: 'b', ClientName: 'Ben', HoldingID: theirs!, HoldingName: 'Hill', HoldingIDs: [theirs!] })] })
  expect(await _getTaskModel(7)).toMatchObject({ ClientID: 'a', HoldingID: '', HoldingName: '', HoldingIDs: [own] })
})

test('a correction goes up alone, and takes nothing back that the office has changed meanwhile', async () => {
  const at = (time: string) => `2027-01-05T${time}:00.0000000`
  await receive({ Tasks: [visit(7, { Notes: 'old', Title: 'Visit', HoldingIDs: ['c1'], ActualStartDate: at('10:00') })] })
  const task = (await _getTaskModel(7))!
  await saveTask(task, { Title: 'Scan', ActualStartDate: at('10:20') })
  // Each field is compared with what the device last received. Notes and the appointment changed
  // only at the office, so they are taken over. The arrival changed only here, from 10:00 to
  // 10:20, and stays. Title changed on both sides, and there the vet's Scan wins over Herd visit.
  await receive({
    Tasks: [visit(7, { Notes: 'ring first', ScheduledStartDate: '2027-01-06T10:00:00.0000000', Title: 'Herd visit', ActualStartDate: at('10:00') })],
  })
  const merged = (await _getTaskModel('g7'))!
  expect([merged.Title, merged.ActualStartDate, merged.Notes, merged.ScheduledStartDate.slice(0, 13), merged.Dirty]).toEqual([
    'Scan',
    at('10:20'),
    'ring first',
    '2027-01-06T10',
    true,
  ])

  // The task itself isn't saved again here: the case has to be picked up from its own table when
  // the visit goes up. Its data is stored as text and is sent as an object.
  await SyndromicCases.put(['G7', 'CASE', 'Pneumonia', '{"Animals":[]}', ''])
  online = true
  await drain(changedTasks)
  expect(
    uploads.map(({ tasks }) => tasks.map(({ ID, Title, ActualStartDate, Notes, SyndromicCases: cases }) => [ID, Title, ActualStartDate, Notes, cases])),
  ).toEqual([[[7, 'Scan', at('10:20'), 'ring first', [{ ID: 'CASE', Name: 'Pneumonia', Data: { Animals: [] } }]]]])
  // This table isn't among those that beforeEach empties, so the row would otherwise still hang on
  // G7 when a later test receives a visit with that key.
  await SyndromicCases.remove(['CASE'])
  expect((await _getTaskModel(7))!.Dirty).toBe(false)

  // The office was faster: the vet's notes go up all the same.
  for (const Complete of [true, false]) await saveTask((await _getTaskModel(7))!, { Notes: 'Bull in the yard', Complete })
  // The office completes the visit and changes the client while the vet's note is still waiting.
  // The client and the completion are taken from the office, since the visit was left open here,
  // and the note stays pending on top of them. The next upload carries both the note and Complete.
  await receive({ Tasks: [visit(7, { ClientID: 'd', HoldingIDs: ['d1'], Complete: true, SyncDate: '2027-01-05T11:00:00.0000000' })] })
  expect(await _getTaskModel(7)).toMatchObject({ ClientID: 'd', HoldingIDs: ['d1'], Complete: true })
  await drain(changedTasks)
  expect(uploads.at(-1)!.tasks).toMatchObject([{ Notes: 'Bull in the yard', Complete: true }])
})

test.each([true, false])(
  'the office corrects whose visit it is (on screen: %s): the herd follows, and what was recorded goes where the vet says',
  async (isOpen) => {
    await receive({ Tasks: [visit(7, { ClientName: 'Moss' })] })
    let open = (await _getTaskModel(7))!
    // With the form on screen, the question about the records has to come while the download is
    // stored. In the other case it has to come when the visit is opened, further down. Both have
    // to end alike, and with one question.
    if (isOpen) taskModel.value = open
    await changeEntries(open, [{ after: dataEntry(0, { UID: 'cow12', ID: 'UK 12', toPayload: () => '{}' }) }])
    await DeliveryNote_Products.put(['G7', 'P', '{}', ''])
    // Answer 1 moves what was recorded into a visit of its own. The original visit then goes on
    // empty under the new client.
    const asked = vi.spyOn(speaker, 'ask').mockResolvedValue(1)
    await receive({ Tasks: [visit(7, { ClientID: 'd', ClientName: 'Hill' })] })
    if (!isOpen) open = taskModel.value = (await _getTaskModel(7))!
    // Polled, because the question and the move may still be under way when receive has finished.
    await expect.poll(() => open.DataEntries).toEqual([])
    expect(asked.mock.calls.map(([text]) => text)).toHaveLength(1)
    expect([lookupOwner.clientID, open.ClientName]).toEqual(['D', 'Hill'])
    // The split-off visit has a new key, so it is found as the one that isn't G7. It keeps the
    // former client Moss, the entry and the delivery note, while G7 belongs to Hill.
    const own = (await Promise.all((await keys()).map(_getTaskModel))).find((task) => task!.getID() !== 'G7')!
    expect([own.ClientName, own.DataEntries.map(({ Name }) => Name), own.counts._DeliveryNotes]).toEqual(['Moss', ['UK 12'], 1])
  },
)

test('a practice that sends numbers as IDs holds up no other visit', async () => {
  await receive({ ...news, Tasks: [visit(1, { ClientID: 77 as never }), visit(2)] })
  // The same visit comes a second time with a new title, so that the numeric client ID passes
  // through the comparison with a stored task too, not just through the first insertion.
  await receive({ ...news, Tasks: [visit(1, { ClientID: 77 as never, Title: 'Scan' }), visit(2)] })
  expect(await keys()).toEqual(['G1', 'G2'])
})

test('a task made here learns its number and keeps its key', async () => {
  const task = new Task()
  await addTask(task)
  // The practice gives the task the number 12 and writes its identifier in small letters. It still
  // has to be recognised as the one made here, or there would be two rows. Links from other tables
  // hold the key, so that must not change.
  await receive({ Tasks: [visit(12, { Brisvo: task.Brisvo.toLowerCase() })] })
  expect(await keys()).toEqual([task.getID()])
  expect((await _getTaskModel(12))!.getID()).toBe(task.getID())
})

test('what the practice doesn’t have survives a deletion, a colleague and another device', async () => {
  await receive({ Tasks: [1, 2, 3, 4, 5].map((id) => visit(id)) })
  for (const id of [2, 4, 5]) await changeEntries((await _getTaskModel(id))!, [{ after: note(`of ${id}`) }])
  await DeliveryNote.put(['G4', 'G4', '{}', ''])
  await DeliveryNote_Products.put(['G4', 'P', '{}', ''])
  // Somebody only looked at these notes.
  await write([1, 3].map((id) => headerInsertion(`G${id}`, newNote().header)))
  // All fates in one download, with numbers and keys mixed as the practice may send them. Visits 1
  // and 3 go, as they have just an empty note header. Visit 2 was deleted but has an entry, so it
  // stays. Visit 4 went to a colleague and 5 was done elsewhere, so their entries move into new
  // visits.
  await receive({
    DeletedTasks: [1, 'g2'],
    ReassignedTasks: ['g3', 4],
    Tasks: [visit(5, { Complete: true, DateTimeComplete: '2027-01-05T10:00:00.0000000', SyncDate: '2027-01-05T11:00:00.0000000' })],
  })

  // The keys of visits made here are longer than G and a digit, so sorting by length puts the two
  // new ones first. Which of them came from 4 and which from 5 stays open, hence the sorting of
  // both sides in the last comparison.
  const [own4, own5, ...left] = (await keys()).sort((one, other) => other.length - one.length)
  expect(left.sort()).toEqual(['G2', 'G5'])
  expect([await entriesOf('G2'), await entriesOf('G5')]).toEqual([['{"Notes":"of 2"}'], []])
  const moved = await Promise.all([own4!, own5!].map((key) => _getTaskModel(key)))
  expect(moved.map((task) => [task!.Title, task!.Dirty, task!.DataEntries[0]!.Payload, task!.counts._DeliveryNotes]).sort()).toEqual([
    ['(OriginalTaskReassigned) Visit', true, '{"Notes":"of 4"}', 1],
    ['(OriginalTaskAlreadyCompleted) Visit', true, '{"Notes":"of 5"}', 0],
  ].sort())
})

test('what is saved while a task leaves for a colleague, or was done before, isn’t lost', async () => {
  await receive({ Tasks: [1, 2, 3].map((id) => visit(id)) })
  for (const id of [2, 3]) await saveTask((await _getTaskModel(id))!, { Complete: true })
  const open = (taskModel.value = (await _getTaskModel(1))!)
  // Not awaited on purpose: the entry below is saved while the download is being stored, whichever
  // of the two gets to the database first.
  const receiving = receive({ ReassignedTasks: [1, 2], DeletedTasks: [3] })
  await changeEntries(open, [{ after: note('just now') }])
  await receiving
  // The visit may have got a new key in the meantime, so the form is asked for it. The two
  // completed visits count as work as well, which makes three tasks in all.
  expect([(await keys()).length, await entriesOf(open.getID())]).toEqual([3, ['{"Notes":"just now"}']])

  await receive({ Tasks: [visit(4)] })
  const old = (await _getTaskModel(4))!
  await receive({ ReassignedTasks: [4] })
  // This model was read before the visit went away, and nothing is on screen that could follow it.
  // Saving must fail and name the task: a quiet success would tell the vet that a note is kept
  // which has no row.
  await expect(saveTask(old, { Notes: 'Ring first' })).rejects.toThrow('G4')
})

test.each(['ReassignedTasks', 'DeletedTasks'] as const)(
  'a visit that the practice takes away (%s) goes if somebody only looks at it, and no record goes with it',
  async (list) => {
    const told = vi.spyOn(speaker, 'toast')
    await receive({ Tasks: [visit(1)] })
    taskModel.value = (await _getTaskModel(1))!
    await receive({ [list]: [1] })
    // Nothing was recorded, so the visit disappears, the form closes and the vet gets one message.
    expect([await keys(), taskModel.value, told.mock.calls.length]).toEqual([[], null, 1])

    // Opened once the answer was asked for. Records come before, while and after the device takes the visit away.
    for (const wait of [0, 2, 5, 10, 20]) {
      await receive({ Tasks: [visit(2)] })
      const open = (await _getTaskModel(2))!
      const receiving = receive({ [list]: [2] })
      // Shown after the download was started, with a model that was read before it. The waiting
      // times from 0 to 20 ms move the first save to different points of the removal, and in each
      // case both entries must be found under the key that the form has by then.
      taskModel.value = open
      await pause(wait)
      for (const text of ['one', 'two']) await changeEntries(open, [{ after: note(text) }])
      await receiving
      expect([await entriesOf(open.getID()), open.DataEntries.length]).toEqual([['{"Notes":"one"}', '{"Notes":"two"}'], 2])
      // An entry whose task is gone would never be shown or sent, so the save and the removal must
      // not pass each other in the database.
      expect(await read('SELECT 1 FROM DataEntries WHERE TaskID NOT IN (SELECT ID FROM Tasks)')).toEqual([])
      // Every round receives visit 2 afresh, and leftovers of the round before would count as
      // recorded work on it.
      await write([{ sql: 'DELETE FROM Tasks', params: [] }, { sql: 'DELETE FROM DataEntries', params: [] }], '')
    }
  },
)

test('what was saved just as its visit went to a colleague follows it, though the app was killed at that moment', async () => {
  await receive({ Tasks: [visit(1)] })
  const open = (taskModel.value = (await _getTaskModel(1))!)
  await changeEntries(open, [{ after: note('before') }])
  const payload = { Tasks: new TextEncoder().encode('[]').buffer, DeletedTasks: [], ReassignedTasks: [1] }
  // Runs just the database part of taking in a download. The open form isn't told of its new key,
  // which is the state in which a killed app leaves things. The entry saved next still goes by the
  // old key, and loading the data again has to bring both entries together in one visit.
  await work('mergeTasks', payload as never, {
    user: 'VET',
    deleted: [],
    blank: JSON.parse(open._JSONify()) as TaskFields,
    marks: { reassigned: '', completed: '' },
    now: localText(),
  })
  await changeEntries(open, [{ after: note('just now') }])
  taskModel.value = null
  await loadUserData()
  expect(await Promise.all((await keys()).map(entriesOf))).toEqual([['{"Notes":"before"}', '{"Notes":"just now"}']])
})

test('the log-in’s answer, older than what is sent after it, brings nothing back', async () => {
  await receive({ Tasks: [visit(1)] })
  await saveTask((await _getTaskModel(1))!, { Title: 'Scan' })
  await drain(changedTasks)
  online = true
  let sent: Promise<unknown> | undefined
  // The outbox has to wait until this promise is settled. Inside it, the log-in's download is
  // followed by an attempt to send, and then an answer comes that still has the old title. If the
  // upload went out before, that answer would count as newer and bring Visit back.
  await sendAfter((async () => {
    await loadUserData()
    sent = drain(changedTasks)
    // Waiting for sent alone could go on for ever, since it waits for the very promise that this
    // function makes. Half a second is enough for an upload that wrongly doesn't wait to show
    // itself.
    await Promise.race([sent, pause(500)])
    await receive({ Tasks: [visit(1)] })
  })())
  await sent
  expect([uploads.length, (await _getTaskModel(1))!.Title]).toEqual([1, 'Scan'])
})

test('a clock that runs years ahead deletes no visit', async () => {
  await receive({ Tasks: [visit(1), visit(2, { ScheduledStartDate: '2025-01-01T09:00:00.0000000' })] })
  // The age of visits is measured from the last download, not from the device's clock. Seen from 1
  // January 2027, visit 2 is two years old and goes, while visit 1 is still to come. Seen from
  // 2030, both would be old.
  settings.LastGetTasksDate = '2027-01-01T08:00:00.000Z'
  // Just Date is replaced. With false timers as well, the waiting inside the store and in poll
  // would stand still.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2030-01-01') })
  await loadUserData()
  vi.useRealTimers()
  await expect.poll(keys).toEqual(['G1'])
})

test('a farmer’s clock that runs ahead completes no planned event, and keeps no record from the practice', async () => {
  const events = ['2027-01-02', '2027-01-04', '2027-01-04'].map((day, index) => visit(index + 1, { ScheduledStartDate: `${day}T09:00:00.0000000` }))
  await receive({ Tasks: events })
  await changeEntries((await _getTaskModel(3))!, [{ after: note('5 ml') }])
  // These values are shared with the tests that follow, so they are kept here and put back at the
  // end, like session.isBrisvo.
  const before = [settings.AutoSync, viewModel.UserType] as const
  Object.assign(settings, { LastGetTasksDate: '2027-01-04T08:00:00.000Z', AutoSync: true })
  Object.assign(viewModel, { UserType: userType.Farmer })
  session.isBrisvo = false
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-03-01') })
  await loadUserData()
  vi.useRealTimers()
  session.isBrisvo = true
  ;[settings.AutoSync, viewModel.UserType] = before
  // Event 1 lies two days before the last download and is completed. Events 2 and 3 lie an hour
  // after it and are not yet past, though the clock says March. Event 3 is completed all the same,
  // because a record on it has to reach the practice.
  expect(await Promise.all([1, 2, 3].map(async (id) => (await _getTaskModel(id))!.Complete))).toEqual([true, false, true])
})

test('whoever keeps planned visits for no day still has today’s, once its hour has passed', async () => {
  await receive({ Tasks: [visit(1, { ScheduledStartDate: '2027-01-04T23:00:00.0000000' }), visit(2, { ScheduledStartDate: '2027-01-05T07:00:00.0000000' })] })
  // With zero days to keep, the limit is the start of the day of the last download and not its
  // hour. The visit on the 4th at 23:00 goes, and the one on the 5th at 07:00 stays although the
  // download was at noon.
  Object.assign(settings, { LastGetTasksDate: '2027-01-05T12:00:00.000Z', TasksExpiration: 0 })
  await loadUserData()
  await expect.poll(keys).toEqual(['G2'])
  // Later tests expect visits to be kept for a year again.
  settings.TasksExpiration = 365
})

test('a deleted task takes its records along, is reported once, and doesn’t come back', async () => {
  await receive({ Tasks: [visit(1), visit(2)] })
  const task = (await _getTaskModel(1))!
  // Walks from Tasks down through the tables that name it as their parent, and through the
  // children of those. A table added later below Tasks is covered without a change here.
  const ofTask = (parent: string): Table[] => tables.filter(({ options }) => options.parent === parent).flatMap((table) => [table, ...ofTask(table.name)])
  // Puts G1 into both the ID and the owner column of each table, so that a row is linked to its
  // parent at every depth. Other columns stay empty.
  for (const table of ofTask('Tasks')) await table.put(table.columns.map((column) => (['ID', table.owner].includes(column) ? 'G1' : '')))
  const holding = async () =>
    (await Promise.all(
      tables.map(async ({ name, columns }) => ((await read(`SELECT 1 FROM ${name} WHERE 'G1' IN (${columns.join(', ')})`)).length ? [name] : [])),
    )).flat()
  // Makes sure that the rows really are there before the deletion. Without this, an empty list
  // afterwards would prove nothing.
  expect(await holding()).toEqual(expect.arrayContaining(['Tasks', 'DataEntries', 'VetTechs_DataEntries', 'NewDeliveryNote_Product']))
  await deleteTask(task)
  // The practice hasn't heard of the deletion yet and still sends the visit. It must stay away.
  await receive({ Tasks: [visit(1)] })
  expect([await keys(), await holding()]).toEqual([['G2'], []])
  online = true
  await drain(deletedTasks)
  // The second run must find nothing to report. The one upload carries the number 1, by which the
  // practice knows the visit, and the list of deletions is empty after it.
  await drain(deletedTasks)
  expect([uploads.map(({ deleted }) => deleted), viewModel.DeletedTasks]).toEqual([[[1]], []])
})

test('entries are added, corrected and deleted together or not at all, and open a completed task again', async () => {
  await receive({ Tasks: [visit(1)] })
  const task = (await _getTaskModel(1))!
  const [first, second] = [note('a'), note('b')]
  await changeEntries(task, [{ after: first }, { after: second }])
  await changeEntries(task, [{ before: first, after: { ...first, Payload: '{"Notes":"A"}' } }])
  expect(await entriesOf('G1')).toEqual(['{"Notes":"A"}', '{"Notes":"b"}'])
  await saveTask(task, { Complete: true })
  // The visit is complete by now, so this change has to open it again, in the form as well as in
  // the database. The before entry still has the first payload while A is stored, so an entry
  // isn't looked up by its payload.
  await changeEntries(task, [{ before: first, after: { ...first, Payload: '{"Notes":"c"}' } }, { before: second }])
  expect([await entriesOf('G1'), task.DataEntries.length, task.Complete, (await _getTaskModel(1))!.Complete]).toEqual([['{"Notes":"c"}'], 1, false, false])

  // Makes each insertion of an entry fail. The change below deletes one entry and adds another,
  // and when the addition fails, the deletion has to be undone too, both in the database and in
  // the form's list.
  await write([{ sql: "CREATE TRIGGER full BEFORE INSERT ON DataEntries BEGIN SELECT RAISE(ABORT, 'full'); END", params: [] }], '')
  await expect(changeEntries(task, [{ before: first }, { after: second }])).rejects.toThrow('full')
  // A trigger belongs to the schema and would outlast this test, as beforeEach empties tables but
  // doesn't rebuild them.
  await write([{ sql: 'DROP TRIGGER full', params: [] }], '')
  // One that a wrong byte has spoilt doesn't hide the others.
  await DataEntries.put(['G1', 'X', '{"ID":"X', ''])
  expect([await entriesOf('G1'), task.DataEntries.length]).toEqual([['{"Notes":"c"}'], 1])
})

test('lists show what is planned for their days, and open tasks without an appointment whenever they are due', async () => {
  const due = { Unscheduled: true, OverdueDateTime: '2026-12-30T09:00:00.0000000' }
  await receive({
    Tasks: [
      visit(1),
      visit(2, { ScheduledStartDate: '2027-02-01T00:00:00.0000000' }),
      visit(3, { ...due, ScheduledStartDate: '2026-11-01T00:00:00.0000000' }),
      visit(4, { ...due, Complete: true }),
    ],
  })
  // The end of the range doesn't belong to it, so visit 2, exactly at midnight on 1 February, is
  // left out. Task 3 has no appointment and is shown although its dates lie before January, and it
  // comes first because it was due in December. Task 4 is of the same kind but done, so it is
  // hidden.
  const lines = await tasksBetween('2027-01-01T00:00:00.0000000', '2027-02-01T00:00:00.0000000')
  expect(lines.map(({ key, Unscheduled, Complete, client }) => [key, Unscheduled, Complete, client])).toEqual([
    ['G3', true, false, null],
    ['G1', false, false, null],
  ])
})

/**
 * The minute gives each completion a time of its own, by which copiesOf tells the uploads apart.
 * It is put in as it is, so it needs two digits.
 */
const complete = (task: Task, minute: number) => saveTask(task, { Complete: true, DateTimeComplete: `2027-01-05T10:${minute}:00.0000000` })
/** As the practice gives a finished task back. */
const finished = ({ ID, Brisvo, Title, ClientID, UserID, DateTimeComplete }: TaskRecord): TaskRecord => ({
  ID,
  Brisvo,
  Title,
  ClientID,
  UserID,
  DateTimeComplete,
  ScheduledStartDate: null,
  Complete: true,
  SyncDate: '2027-01-05T11:00:00.0000000',
})

test('a completion whose answer was lost is neither doubled nor does it swallow what was added since', async () => {
  await receive({ Tasks: [visit(1)] })
  const task = (await _getTaskModel(1))!
  await changeEntries(task, [{ after: note('a') }])
  await complete(task, 10)
  online = isAnswerLost = true
  await drain(completedTasks)
  const first = uploads.at(-1)!.tasks[0]!
  online = false

  // The practice already has the visit with a, but the device doesn't know it. Adding b opens the
  // visit again, so the download that follows confirms just the older state: both entries stay,
  // and SyncDate stays empty because b has yet to go up.
  await changeEntries(task, [{ after: note('b') }])
  news = { Tasks: [finished(first)] }
  await receive(news)
  expect([await keys(), await entriesOf('G1'), (await _getTaskModel(1))!.SyncDate]).toEqual([['G1'], ['{"Notes":"a"}', '{"Notes":"b"}'], null])

  // The download has changed the stored row behind the form's back. The model is brought up to it
  // before it is saved again.
  Object.assign(task, (await _getTaskModel(1))!.stored())
  online = true
  isAnswerLost = false
  // The practice ignores an open copy of what it has complete.
  await saveTask(task, { ActualFinishDate: '2027-01-05T10:15:00.0000000' })
  await drain(changedTasks)
  expect([uploads.at(-1)!.action, (await _getTaskModel(1))!.Dirty]).toEqual(['AutoSyncTasks', false])
  await complete(task, 20)
  await drain(completedTasks)
  // The change of the finish time went up before and is no longer marked as pending, but with an
  // open copy, which the practice ignored. The completion has to name it once more, or it would be
  // lost there.
  expect(Object.keys(uploads.at(-1)!.edits.G1!)).toContain('ActualFinishDate')
  const second = uploads.at(-1)!.tasks[0]!
  expect((second.DataEntries as { Payload: string }[]).map(({ Payload }) => Payload)).toEqual(['{"Notes":"a"}', '{"Notes":"b"}'])

  // Until the practice says that it has the task, nothing may be added: the older copy is no word on it.
  await receive({ Tasks: [finished(first)] })
  const waiting = (await _getTaskModel(1))!
  // The second upload is on its way to being confirmed, and finished(first) speaks of the copy
  // before it. Accepting an entry now could change a visit whose sent state is still unknown. Once
  // the second copy is confirmed, SyncDate is set and nothing goes up again.
  await expect(changeEntries(waiting, [{ after: note('c') }])).rejects.toThrow()
  await receive({ Tasks: [finished(second)] })
  expect([await keys(), (await _getTaskModel(1))!.SyncDate]).toEqual([['G1'], '2027-01-05T11:00:00.0000000'])
  uploads = []
  await drain(completedTasks)
  expect(uploads).toEqual([])
})

test.each(
  [
    ['nothing', [], []],
    ['another completion', [(task: Task) => complete(task, 20)], []],
    ['a record', [(task: Task) => changeEntries(task, [{ after: note('b') }])], ['{"Notes":"b"}']],
  ] as const,
)('a visit that the practice has, opened again and given to a colleague: what goes on here is %s that came later', async (_, steps, left) => {
  await receive({ Tasks: [visit(1)] })
  const task = (await _getTaskModel(1))!
  await changeEntries(task, [{ after: note('a') }])
  await complete(task, 10)
  online = isAnswerLost = true
  await drain(completedTasks)
  online = false
  const { copies } = uploads.at(-1)!
  await saveTask(task, { Complete: false, DateTimeComplete: null })
  for (const step of steps) await step(task)
  // The colleague's visit names the copy that was uploaded from here, so entry a is known to be
  // there. Opening or completing the visit again adds nothing, and it goes. With entry b, a new
  // visit remains that holds b alone, as a second a would be a double.
  await receive({ ReassignedTasks: [1], Copies: { G1: [copies.G1!.name] } })
  expect(await Promise.all((await keys()).map(entriesOf))).toEqual(left.length ? [left] : [])
})

test('what the practice has accepted is closed at once, and goes again when somebody was faster', async () => {
  await receive({ Tasks: [visit(1)] })
  const open = (taskModel.value = (await _getTaskModel(1))!)
  await complete(open, 10)
  // A second model of the same visit, read before the upload. It doesn't know that the practice
  // has accepted the visit, so what it saves later must lead to another upload.
  const faster = (await _getTaskModel(1))!
  online = true
  // The upload is accepted, but no download can follow it. The open form has to be closed for
  // changes on the strength of the answer alone.
  last = 'SyncAllCompleted'
  await drain(completedTasks)
  expect(open.IsServerCompletePending).toBe(true)

  await changeEntries(faster, [{ after: note('late') }])
  await complete(faster, 20)
  // The switch last has taken the line down, so it is set up again. The two uploads then carry no
  // entry and one entry.
  online = true
  await drain(completedTasks)
  expect(uploads.filter(({ action }) => action === last).map(({ tasks }) => (tasks[0]!.DataEntries as []).length)).toEqual([0, 1])
})

test.each([
  ['in other digits', '2027-01-05T10:10:00'],
  ['as it likes', '2027-01-05T09:00:00.0000000'],
])('a completed visit whose time the practice writes %s stays one', async (_name, DateTimeComplete) => {
  await receive({ Tasks: [visit(1)] })
  const task = (await _getTaskModel(1))!
  await changeEntries(task, [{ after: note('a') }])
  await complete(task, 10)
  online = true
  await drain(completedTasks)
  // Neither of these times was ever uploaded, so copiesOf names no copy. The visit must be
  // recognised as the one sent from here without that, or its entry would be split off into a
  // second visit.
  await receive({ Tasks: [{ ...finished(uploads.at(-1)!.tasks[0]!), DateTimeComplete }] })
  expect([await keys(), await entriesOf('G1'), (await _getTaskModel(1))!.SyncDate]).toEqual([['G1'], ['{"Notes":"a"}'], '2027-01-05T11:00:00.0000000'])
  expect(await tasksBetween('2027-01-05', '2027-01-06'), 'it keeps its day, which the practice leaves out').toHaveLength(1)
})

test('a visit that the practice will never take is named', async () => {
  await receive({ Tasks: [visit(1, { Title: 'Herd visit' })] })
  await complete((await _getTaskModel(1))!, 10)
  // Replaces the answers for this test and doesn't look at online. Downloads work, while every
  // upload is refused for good, which is not the same as a missing network. The vet gets the title
  // of the visit, so that it can be found.
  vi.mocked(fetch).mockImplementation(async (
    address,
  ) => (String(address).endsWith('GetTasks')
    ? Response.json({ practice: 1, time: '', Tasks: [], DeletedTasks: [], ReassignedTasks: [] })
    : Response.json({ practice: 1, refused: 'request', message: '' }, { status: 400 }))
  )
  await drain(completedTasks)
  expect(refusals.value).toEqual(['Herd visit'])
})

test('a visit goes up with the number of its records, and turns red once the last one is old', async () => {
  const hoursAgo = (hours: number) => localText(dayjs().subtract(hours, 'hour'))
  await receive({ Tasks: [visit(1, { DateModified: hoursAgo(40) })] })
  await NewDeliveryNote_Product.put(['G1', 'P', '{}', ''])
  const isRed = async () => (await _getTaskModel(1))!.Colour === taskColours.toSend
  // The last column holds when the record was written. The delivery product above has none, so it
  // must not count as old or new. The newest record decides the colour: with one of 13 hours the
  // visit is red, and with another of one hour it no longer is.
  const record = (hours: number) => DataEntries.put(['G1', `E${hours}`, JSON.stringify(note('a')), hoursAgo(hours)])
  await record(13)
  expect(await isRed()).toBe(true)
  await record(1)
  expect([await isRed(), (await tasksBetween('2027-01-01', '2027-02-01')).map(colourOf)]).toEqual([false, [taskColours.known]])

  const task = (await _getTaskModel(1))!
  await saveTask(task, { Notes: 'Ring first' })
  online = true
  await drain(changedTasks)
  await complete(task, 10)
  await drain(completedTasks)
  // The open visit goes up with its colour and the completed one without. Both carry the number of
  // delivery products, here 1.
  expect(uploads.map(({ tasks: [sent] }) => [sent!._NewDeliveryNotes, sent!.Colour])).toEqual([[1, taskColours.known], [1, undefined]])
  // Nothing is saved in between: the colour turns as the hours pass, so it has to be worked out
  // when the task is read.
  vi.useFakeTimers({ toFake: ['Date'], now: dayjs().add(14, 'hour').toDate() })
  expect(await isRed()).toBe(true)
  vi.useRealTimers()
})

test('edits that went with a completed task, whose answer was lost, hide no later correction', async () => {
  await receive({ Tasks: [visit(1)] })
  const task = (await _getTaskModel(1))!
  await saveTask(task, { Title: 'Scan' })
  await complete(task, 10)
  online = isAnswerLost = true
  await drain(completedTasks)
  const sent = uploads.at(-1)!.tasks[0]!
  await receive({ Tasks: [finished(sent)] })
  // The first download has confirmed the upload that contained Scan, so that edit is settled
  // although its answer never came. If it were still pending, it would hide the new title, as a
  // vet's change wins over the office's.
  await receive({ Tasks: [{ ...finished(sent), Title: 'Scanning' }] })
  const { Title, Dirty, Complete } = (await _getTaskModel(1))!
  expect({ Title, Dirty, Complete }).toEqual({ Title: 'Scanning', Dirty: false, Complete: true })
})

test('a visit completed without a network and opened again goes up open', async () => {
  await receive({ Tasks: [visit(1)] })
  const task = (await _getTaskModel(1))!
  await complete(task, 10)
  await drain(completedTasks)
  // The completion never reached the practice, so nothing has to be taken back there. The outbox
  // for completed tasks must skip the visit, and the one for changed tasks sends it once, open.
  await saveTask(task, { Complete: false, DateTimeComplete: null })
  online = true
  await drain(completedTasks)
  await drain(changedTasks)
  expect(uploads.map(({ action, tasks }) => [action, tasks[0]!.Complete])).toEqual([['AutoSyncTasks', false]])
})

test('an open task that is new to the device brings its records along', async () => {
  await receive({ Tasks: [visit(1, { DataEntries: [note('from the tablet')] })] })
  expect(await entriesOf('G1')).toEqual(['{"Notes":"from the tablet"}'])
})

/** As the practice gives a visit back that another device has completed. */
const completedElsewhere = (ID: number) =>
  visit(ID, { Complete: true, DateTimeComplete: '2027-01-05T10:30:00.0000000', SyncDate: '2027-01-05T11:00:00.0000000' })

test('what another device has completed is taken over, and what an open form saves after that is kept', async () => {
  const told = vi.spyOn(speaker, 'toast')
  await receive({ Tasks: [visit(1), visit(2), visit(3)] })
  await complete((await _getTaskModel(1))!, 10)
  const open = (taskModel.value = (await _getTaskModel(2))!)
  await receive({ Tasks: [1, 2, 3].map(completedElsewhere) })
  expect([await keys(), open.SyncDate, told.mock.calls.length]).toEqual([['G1', 'G2', 'G3'], '2027-01-05T11:00:00.0000000', 2])

  // G2 is closed by the other device, so the first entry starts a new visit and the form moves
  // over to it. The second must follow into the same one: four tasks, not five.
  for (const text of ['a', 'b']) await changeEntries(open, [{ after: note(text) }])
  expect([(await keys()).length, await entriesOf('G2'), await entriesOf(open.getID())]).toEqual([4, [], ['{"Notes":"a"}', '{"Notes":"b"}']])

  // Before, while and after the device hears of it.
  for (const wait of [0, 2, 5, 10, 20]) {
    // Visits 10, 12, 15, 20 and 30, so that no round meets the rows of another one. The entry must
    // end in the form's new visit whether it is saved before, during or after the download.
    const ID = 10 + wait
    await receive({ Tasks: [visit(ID)] })
    const form = (taskModel.value = (await _getTaskModel(ID))!)
    const receiving = receive({ Tasks: [completedElsewhere(ID)] })
    await pause(wait)
    await changeEntries(form, [{ after: note('just now') }])
    await receiving
    expect([await entriesOf(`G${ID}`), await entriesOf(form.getID()), form.DataEntries.length]).toEqual([[], ['{"Notes":"just now"}'], 1])
  }
})

test('what two devices have completed without a signal stays one visit, and goes up', async () => {
  const cow = note('cow')
  await receive({ Tasks: [visit(1), visit(2, { DataEntries: [cow] })], Copies: { G2: ['reset'] } })
  for (const ID of [1, 2]) {
    const task = (await _getTaskModel(ID))!
    await changeEntries(task, [{ after: note(`here ${ID}`) }])
    await complete(task, 10)
  }
  // Copies tells what the other side has: both visits were completed on the phone, and no name in
  // the list comes from an upload of this device. Its own completions are therefore still unsent.
  // They keep their keys, and SyncDate stays empty until they have gone up.
  const asThere = { Tasks: [1, 2].map(completedElsewhere), Copies: { G1: ['phone'], G2: ['reset', 'phone'] } }
  await receive(asThere)
  expect([await keys(), (await _getTaskModel(1))!.SyncDate]).toEqual([['G1', 'G2'], null])
  online = true
  news = asThere
  await drain(completedTasks)
  const sent = uploads.filter(({ action }) => action === 'SyncAllCompleted').map((
    { tasks: [task] },
  ) => [task!.ID, task!.Complete, (task!.DataEntries as { Payload: string }[]).map(({ Payload }) => Payload)])
  expect(sent).toEqual([[1, true, ['{"Notes":"here 1"}']], [2, true, ['{"Notes":"cow"}', '{"Notes":"here 2"}']]])
})

test.each(['before', 'while a form is open'])(
  'what was corrected or deleted on a visit that a colleague has now (%s) goes to the records there, and only what is new goes on here',
  async (when) => {
    const [cow, calf] = [note('12 ml'), note('20 ml')]
    await receive({ Tasks: [visit(1, { DataEntries: [cow, calf] })], Copies: { G1: ['reset'] } })
    const task = (await _getTaskModel(1))!
    const change = () => changeEntries(task, [{ before: cow, after: { ...cow, Payload: '"8 ml"' } }, { before: calf }, { after: note('5 ml') }])
    if (when === 'before') await change()
    else taskModel.value = task
    // The same visit is named by its number and by its key, and must be handled once.
    await receive({ ReassignedTasks: [1, 'g1'], Copies: { G1: ['reset'] } })
    if (when !== 'before') {
      await change()
      // While the form is open the visit stays for it. Closing the form lets it go, and that runs
      // on after this line, hence the poll.
      taskModel.value = null
      await expect.poll(keys).not.toContain('G1')
    }
    expect(await Promise.all((await keys()).map(entriesOf))).toEqual([['{"Notes":"5 ml"}']])
    online = true
    await drain(corrections)
    // Sends nothing more, as the list below has one upload. It carries the corrected entry for
    // visit 1 and leaves out the deleted calf, the new entry isn't in it, and follows says on
    // which copy the correction was based.
    await drain(corrections)
    expect(
      uploads.map((
        { tasks: [sent], copies, edits },
      ) => [sent!.ID, sent!.Complete, (sent!.DataEntries as { Payload: string }[]).map(({ Payload }) => Payload), copies.G1!.follows, Object.keys(edits.G1!)]),
    ).toEqual([[1, false, ['"8 ml"'], ['reset'], ['DataEntries']]])
  },
)

test.each(['this vet', 'the colleague'])(
  'a visit that was completed here while it went to a colleague waits until the practice says whose it is: %s',
  async (owner) => {
    await receive({ Tasks: [visit(1, { DataEntries: [note('12 ml')] })], Copies: { G1: ['reset'] } })
    const open = (taskModel.value = (await _getTaskModel(1))!)
    await receive({ ReassignedTasks: [1], Copies: { G1: ['reset'] } })
    await changeEntries(open, [{ after: note('new') }])
    await complete(open, 10)
    online = isAnswerLost = true
    await drain(completedTasks)
    online = false
    taskModel.value = null
    // The completion was sent and its answer lost, so the visit may belong to either of the two.
    // Letting go of it now might drop or double the new entry, so it stays until the next
    // download.
    await letGo()
    expect(await keys()).toEqual(['G1'])
    const isOwn = owner === 'this vet'
    // If the practice has taken the completion, it sends the visit back with the name of the
    // uploaded copy, and G1 stays complete. If the download doesn't mention the visit, the
    // colleague has it, and the new entry goes on in an open visit under another key.
    await receive(isOwn ? { Tasks: [finished(uploads.at(-1)!.tasks[0]!)], Copies: { G1: ['reset', uploads.at(-1)!.copies.G1!.name] } } : {})
    const [key, ...others] = await keys()
    expect([key === 'G1', others, (await _getTaskModel(key!))!.Complete, (await entriesOf(key!)).at(-1)]).toEqual([isOwn, [], isOwn, '{"Notes":"new"}'])
  },
)

test('an open visit on which nothing was changed takes over what a colleague has corrected before', async () => {
  const [cow, calf] = [note('12 ml'), note('20 ml')]
  const ofVisit = (ID: number, ...entries: (typeof cow)[]) => visit(ID, { DataEntries: entries.map((entry) => ({ ...entry, ID: `${entry.ID}-${ID}` })) })
  const named = (...names: string[]) => ({ Copies: { G1: names, G2: names } })
  await receive({ Tasks: [ofVisit(1, cow, calf), ofVisit(2, cow, calf)], ...named('reset') })
  await changeEntries((await _getTaskModel(2))!, [{ after: note('mine') }])
  // A colleague has corrected the first entry and removed the second. Visit 1 is as it was
  // received, so it takes over the whole list. Visit 2 has an entry of its own, and its list is
  // left alone, with the old payloads too.
  await receive({ Tasks: [1, 2].map((ID) => ofVisit(ID, { ...cow, Payload: '"8 ml"' })), ...named('reset', 'corrected') })
  expect([await entriesOf('G1'), await entriesOf('G2')]).toEqual([['"8 ml"'], ['{"Notes":"12 ml"}', '{"Notes":"20 ml"}', '{"Notes":"mine"}']])
})

test('a visit on which something was recorded keeps its day when the office moves it, and the office hears of that', async () => {
  const friday = '2027-01-08T09:00:00.0000000'
  await receive({ Tasks: [visit(1), visit(2), visit(3)] })
  await changeEntries((await _getTaskModel(1))!, [{ after: note('cow') }])
  const open = (taskModel.value = (await _getTaskModel(3))!)
  await changeEntries(open, [{ after: dataEntry(0, { UID: 'cow12', ID: 'UK 12', toPayload: () => '{}' }) }])
  await saveTask(open, { ActualStartDate: '2027-01-05T09:10:00.0000000' })
  // In a visit of their own.
  vi.spyOn(speaker, 'ask').mockResolvedValue(1)
  // Visit 1 has a record and keeps the 5th, visit 2 has none and moves to the 8th. Visit 3 gets
  // another client as well, so its record and its arrival time leave for a visit that keeps the
  // 5th, and the original goes to the 8th without an arrival.
  await receive({
    Tasks: [
      visit(1, { ScheduledStartDate: friday }),
      visit(2, { ScheduledStartDate: friday }),
      visit(3, { ScheduledStartDate: friday, ClientID: 'd', ClientName: 'Hill' }),
    ],
  })
  await expect.poll(async () => (await _getTaskModel(3))!.ScheduledStartDate).toBe(friday)
  // Scheduled starts with the date, so the two characters from position 9 on are the day, 08 for
  // the 8th. Keys longer than two characters are those of split-off visits, which can't be known
  // beforehand.
  const days = await read<{ ID: string; day: string; arrived: string }>(
    "SELECT iif(length(ID) > 2, 'own', ID) AS ID, substr(Scheduled, 9, 2) AS day, Data ->> 'ActualStartDate' AS arrived FROM Tasks ORDER BY ID",
  )
  expect(days.map(({ ID, day, arrived }) => [ID, day, arrived.slice(11, 16)])).toEqual([
    ['G1', '05', ''],
    ['G2', '08', ''],
    ['G3', '08', ''],
    ['own', '05', '09:10'],
  ])
  online = true
  await drain(changedTasks)
  // Nobody here has changed the appointment by hand. Keeping the day against the office is still a
  // change that has to go up, or both sides would go on with different days.
  expect(uploads.flatMap(({ tasks }) => tasks).find(({ ID }) => ID === 1)!.ScheduledStartDate).toContain('2027-01-05')
})

test('records that came from the practice go back only as far as they were changed', async () => {
  const [cow, calf] = [note('cow'), note('calf')]
  const named = (...names: string[]) => ({ Copies: Object.fromEntries([1, 2, 3].map((ID) => [`G${ID}`, names])) })
  // One entry has one visit.
  const ofVisit = (entry: typeof cow, ID: number) => ({ ...entry, ID: `${entry.ID}-${ID}` })
  await receive({ Tasks: [1, 2, 3].map((ID) => visit(ID, { DataEntries: [ofVisit(cow, ID), ofVisit(calf, ID)] })), ...named('reset') })
  const change = async (ID: number, corrected?: string) => {
    const task = (await _getTaskModel(ID))!
    const [before, other] = task.DataEntries
    await changeEntries(task, corrected ? [{ before, after: { ...before!, Payload: corrected } }, { before: other }] : [{ after: note('new') }])
  }
  await change(2, '{"Notes":"bull"}')
  await change(3)
  // Visit 1 was left as it came and has nothing to send. On visit 2 one entry was corrected and
  // the other deleted, so it goes back under its own number with the corrected one. On visit 3 an
  // entry was added, which becomes the one new visit.
  await receive({ Tasks: [1, 2, 3].map(completedElsewhere), ...named('reset', 'phone') })

  const own = (await keys()).find((key) => !/^G\d$/.test(key))!
  expect([(await keys()).length, await entriesOf(own)]).toEqual([4, ['{"Notes":"new"}']])
  online = true
  await drain(completedTasks)
  expect(
    uploads.filter(({ action }) => action === 'SyncAllCompleted').map((
      { tasks: [task], copies },
    ) => [task!.ID, (task!.DataEntries as { Payload: string }[]).map(({ Payload }) => Payload), copies.G2!.follows]),
  ).toEqual([[2, ['{"Notes":"bull"}'], ['reset']]])
})

test('what was merely chosen for a herd visit is no work that has to go on when others have it', async () => {
  const cows = (ID: number) => ({ ID: `V${ID}`, AllVetTechs: [{ ID: `W${ID}`, VetTechDateModified: '' }] })
  const named = (...names: string[]) => ({ Copies: Object.fromEntries([1, 2, 3, 4].map((ID) => [`G${ID}`, names])) })
  // The visits with odd numbers come with a herd record from the practice and the even ones
  // without. Of each kind one is completed elsewhere and one reassigned, so the choice of a
  // template is tried against both fates with and without a stored record.
  await receive({ Tasks: [1, 2, 3, 4].map((ID) => visit(ID, ID % 2 ? { VetTech: cows(ID) } : {})), ...named('reset') })
  for (const ID of [1, 2, 3, 4]) await VetTechs.put([`G${ID}`, `V${ID}`, '{"CurrentTemplateID":"Fresh cows"}', ''])
  await receive({ Tasks: [3, 4].map(completedElsewhere), ReassignedTasks: [1, 2], ...named('reset', 'phone') })
  expect([await keys(), await read("SELECT ID FROM Tasks WHERE Dirty = 'true'")]).toEqual([['G3', 'G4'], []])
})

test('what an open form corrects or deletes once another device has completed the visit reaches the records there, and only new ones go on alone', async () => {
  const [cow, calf, bull] = [note('cow'), note('calf'), note('bull')]
  const named = (...names: string[]) => ({ Copies: { G1: names } })
  await receive({ Tasks: [visit(1, { DataEntries: [cow, calf, bull] })], ...named('reset') })
  const open = (taskModel.value = (await _getTaskModel(1))!)
  await receive({ Tasks: [completedElsewhere(1)], ...named('reset', 'phone') })
  const corrected = (entry: typeof cow, Payload: string) => ({ before: entry, after: { ...entry, Payload } })

  // Nothing new is recorded, so no second visit is made: the correction and the deletion stay on
  // G1, which the other device has completed, and wait there to go up.
  await changeEntries(open, [corrected(cow, '"5 ml"'), { before: calf }])
  expect([await keys(), open.DataEntries.map(({ Payload }) => Payload)]).toEqual([['G1'], ['"5 ml"', '{"Notes":"bull"}']])
  // A treatment that is added from a stored record is new, and the record links to it.
  await changeEntries(open, [{ after: note('new') }, corrected(bull, '"linked"')])
  // The form stands on the new visit by now, while bull belongs to the visit that was completed
  // elsewhere. The correction has to find its way back to G1 and leave the new visit with its one
  // entry.
  await changeEntries(open, [corrected(bull, '"corrected again"')])
  expect([(await keys()).length, await entriesOf('G1'), await entriesOf(open.getID())]).toEqual([2, ['"5 ml"', '"corrected again"'], ['{"Notes":"new"}']])

  online = true
  await drain(completedTasks)
  expect(
    uploads.filter(({ action }) => action === 'SyncAllCompleted').map((
      { tasks: [task], copies },
    ) => [task!.ID, (task!.DataEntries as { Payload: string }[]).map(({ Payload }) => Payload), copies.G1!.follows]),
  ).toEqual([[1, ['"5 ml"', '"corrected again"'], ['reset']]])
  online = false

  // Before, while and after the device hears of it.
  for (const wait of [0, 2, 5, 10, 20]) {
    const ID = 10 + wait
    const [one, other] = [note('one'), note('other')]
    const copies = (...names: string[]) => ({ Copies: { [`G${ID}`]: names } })
    await receive({ Tasks: [visit(ID, { DataEntries: [one, other] })], ...copies('reset') })
    const form = (taskModel.value = (await _getTaskModel(ID))!)
    const before = (await keys()).length
    const receiving = receive({ Tasks: [completedElsewhere(ID)], ...copies('reset', 'phone') })
    await pause(wait)
    await changeEntries(form, [corrected(one, '"just now"'), { before: other }])
    await receiving
    // Read from the table itself. The row is complete, has no SyncDate and is marked as changed:
    // the practice has the visit, but not yet this correction. Flags are stored as text, hence the
    // quotes.
    const [row] = await read('SELECT Complete, SyncDate, Dirty FROM Tasks WHERE ID = ?', [`G${ID}`])
    expect([(await keys()).length, await entriesOf(`G${ID}`), row]).toEqual([before, ['"just now"'], { Complete: 'true', SyncDate: null, Dirty: 'true' }])
  }
})

test('a corrected dose goes to the visit that another device has completed, without what a new record has added to its line', async () => {
  const [cow, calf] = [note('10 ml'), note('4 ml')]
  // Makes a product line whose total is the sum of its doses. With 5 for the cow and 4 for the
  // calf the total is 9. Once the calf is taken out it has to be 5, so the total must be worked
  // out again and can't be copied.
  const line = (doses: Record<string, number>) => {
    const GroupDeliveredQuantity = Object.values(doses).reduce((all, dose) => all + dose, 0)
    return {
      ID: 'L',
      GroupKey: 'Iodine',
      Dispensed: 'Administered',
      GroupDeliveredQuantity,
      AnimalTreatMap: Object.fromEntries(Object.entries(doses).map(([id, quantity]) => [id, { p: { s: { quantity } } }])),
    }
  }
  const named = (...names: string[]) => ({ Copies: { G1: names } })
  await receive({
    Tasks: [visit(1, { DataEntries: [cow], DeliveryNotes: { IsFinalised: false, Products: [line({ [cow.ID]: 10 })], Services: [], ClinicalNotes: [] } })],
    ...named('reset'),
  })
  const task = (await _getTaskModel(1))!
  await changeEntries(task, [{ before: task.DataEntries[0], after: { ...cow, Payload: '{"Notes":"5 ml"}' } }, { after: calf }])
  // The draft here mixes a correction, 5 instead of 10 for the cow, with a dose for the new calf.
  // The correction belongs to the visit that was completed elsewhere, and the calf's entry goes on
  // in another. The upload must have the cow's dose alone, and keep the other device's finalised
  // state.
  await NewDeliveryNote_Product.put(['G1', 'L', JSON.stringify(line({ [cow.ID]: 5, [calf.ID]: 4 })), ''])
  // The other one has finalised the note, which is a draft here.
  await receive({
    Tasks: [{ ...completedElsewhere(1), DeliveryNotes: { IsFinalised: true, Products: [], Services: [], ClinicalNotes: [] } }],
    ...named('reset', 'phone'),
  })
  online = true
  await drain(completedTasks)
  expect(
    uploads.filter(({ action }) => action === 'SyncAllCompleted').map(({ tasks: [sent] }) => [sent!.DeliveryNotes!.IsFinalised, sent!.DeliveryNotes!.Products]),
  ).toEqual([[true, [line({ [cow.ID]: 5 })]]])
})

test('a visit that another device knows better comes back after it was deleted, and the vet is told', async () => {
  await receive({ Tasks: [visit(1)], Copies: { G1: ['reset'] } })
  const told = vi.spyOn(speaker, 'ask')
  await deleteTask((await _getTaskModel(1))!)
  online = true
  // The deletion goes up with the copies that this device knew, here reset. The practice has a
  // newer one, so it keeps the visit and sends it back. The visit must then be stored, although it
  // has just been deleted, and the vet is told once.
  news = { Tasks: [completedElsewhere(1)], KeptTasks: [1] }
  await drain(deletedTasks)
  await expect.poll(() => told.mock.calls.length).toBe(1)
  expect([uploads[0]!.known, await keys(), viewModel.DeletedCopies]).toEqual([{ 1: ['reset'] }, ['G1'], {}])
})

test('what comes back from a backup isn’t there twice when another device has gone on with the visit, or the practice has it since', async () => {
  const isBack = { Tasks: [completedElsewhere(1)], Copies: { G1: ['reset', 'tablet'] } }
  for (const added of [[], [note('not sent')]]) {
    await receive({ Tasks: [visit(1, { DataEntries: [note('12 ml')] })], Copies: { G1: ['reset'] } })
    await changeEntries((await _getTaskModel(1))!, added.map((after) => ({ after })))
    await deleteTask((await _getTaskModel(1))!)
    // Emptied so that the visit may come in again. As long as a deletion is listed, the download
    // would skip it.
    viewModel.DeletedTasks = []
    await receive(isBack)
    // Without anything unsent, the backup adds nothing to what came back, and restoring leads to
    // G1. With the unsent note, a second visit is made that holds this note alone, because 12 ml
    // is already part of the copy reset.
    const key = await restoreBackup((await listBackups())[0]!)
    expect([key === 'G1', (await keys()).length, await entriesOf(key)]).toEqual(added.length ? [false, 2, ['{"Notes":"not sent"}']] : [true, 1, []])
    await write([{ sql: 'DELETE FROM Tasks', params: [] }], '')
  }

  await receive({ Tasks: [visit(2)] })
  await changeEntries((await _getTaskModel(2))!, [{ after: note('5 ml') }])
  await _archiveDB()
  // The raw rows are set aside from before the completion and inserted again below. That gives a
  // visit that has no notion of having been sent, while the practice already has its entry.
  const [row, entries] = [(await taskTable.find(['G2']))!, await DataEntries.load('G2')]
  await complete((await _getTaskModel(2))!, 10)
  online = true
  await drain(completedTasks)
  const { name, follows } = uploads.find(({ copies }) => copies?.G2)!.copies.G2!
  await deleteTask((await _getTaskModel(2))!)
  viewModel.DeletedTasks = []
  await write([
    taskTable.insertion(taskTable.columns.map((column) => row[column]) as never),
    ...entries.map((entry) => DataEntries.insertion(DataEntries.columns.map((column) => entry[column]) as never)),
  ], '')
  // The copies named include the one uploaded from here, which contained 5 ml. The old row must
  // therefore be taken for something the practice has, and not split off as new work.
  await receive({ Tasks: [completedElsewhere(2)], Copies: { G2: [...follows, name] } })
  expect([await keys(), await entriesOf('G2')]).toEqual([['G2'], []])
})

test.each(
  [
    ['nothing', async () => {}, ['G1'], []],
    ['another record', (task: Task) => changeEntries(task, [{ after: note('8 ml') }]), ['G1', 'own: 8 ml'], []],
    [
      'a correction',
      (task: Task) => changeEntries(task, [{ before: task.DataEntries[0]!, after: { ...task.DataEntries[0]!, Payload: '{"Notes":"15 ml"}' } }]),
      ['G1'],
      ['15 ml'],
    ],
    ['a completion that the practice has', (task: Task) => complete(task, 20), ['G1', 'restored: 12 ml'], []],
  ] as const,
)(
  'what a restored visit shares with one that another device completes afterwards counts once; since it was restored: %s',
  async (_, change, left, corrected) => {
    const told = vi.spyOn(speaker, 'ask').mockResolvedValue(0)
    // Sends while the line is up and returns the names under which the visit with this key has
    // gone up so far. It is empty if the key never went up. The answers are lost here, so the
    // device doesn't learn from them.
    const sendCompleted = async (key: string): Promise<string[]> => {
      online = true
      await drain(completedTasks)
      online = false
      return uploads.flatMap(({ copies }) => copies?.[key]?.name ?? [])
    }
    const saidIn = (Payload: string) => (JSON.parse(Payload) as { Notes: string }).Notes
    await receive({ Tasks: [visit(1)] })
    await changeEntries((await _getTaskModel(1))!, [{ after: note('12 ml') }])
    await complete((await _getTaskModel(1))!, 10)
    isAnswerLost = true
    const names = await sendCompleted('G1')
    await deleteTask((await _getTaskModel(1))!)
    const restored = await restoreBackup((await listBackups())[0]!)
    viewModel.DeletedTasks = []

    await change((await _getTaskModel(restored))!)
    // The download names the copies of both keys, so the device can tell that 12 ml of the
    // restored visit is the same record as in G1. The restored visit may go up first, while the
    // argument is being put together.
    await receive({ Tasks: [completedElsewhere(1)], Copies: { G1: [...names, 'tablet'], [restored]: await sendCompleted(restored) } })

    const there = (await keys()).map(async (key) =>
      [key === 'G1' ? key : key === restored ? 'restored' : 'own', ...(await entriesOf(key)).map(saidIn)].join(': ')
    )
    expect((await Promise.all(there)).sort()).toEqual(left)
    const isDoubled = (await keys()).includes(restored)
    // If the restored visit has become superfluous, it is deleted and listed for the practice,
    // without a question. If the practice already has it completed, the device can't remove it by
    // itself: it stays, and the vet is asked once.
    expect([viewModel.DeletedTasks, told.mock.calls.length]).toEqual(isDoubled ? [[], 1] : [[restored], 0])
    uploads = []
    isAnswerLost = false
    online = true
    await drain(corrections)
    const entriesUp = (task: TaskRecord) => (task.DataEntries ?? []) as { Payload: string }[]
    const sent = uploads.flatMap(({ tasks }) => tasks).flatMap((task) => entriesUp(task).map(({ Payload }) => [task.ID, saidIn(Payload)]))
    expect(sent).toEqual(corrected.map((text) => [1, text]))
  },
)

test.each([
  ['is restored twice before another device completes the former one', 2, completedElsewhere(1), []],
  ['comes again, since another device has recorded more on it', 1, visit(1, { DataEntries: [note('12 ml'), note('5 ml')] }), ['12 ml', '5 ml']],
])('what a deleted visit holds counts once when it %s', async (_, times, comesAgain, left) => {
  await receive({ Tasks: [visit(1, { DataEntries: [note('12 ml')] })], Copies: { G1: ['reset'] } })
  // Restoring may give the visit a new key, so each round deletes what the round before has
  // restored. The first round starts from the visit's number.
  for (let key: string | number = 1, time = 0; time < times; time++) {
    await deleteTask((await _getTaskModel(key))!)
    key = await restoreBackup((await listBackups())[0]!)
  }
  viewModel.DeletedTasks = []
  // Since reset is among the copies, what was restored is known to be contained in the visit that
  // comes in. No restored visit may remain beside G1, and G1 shows what the practice sent.
  await receive({ Tasks: [comesAgain], Copies: { G1: ['reset', 'tablet'] } })
  expect([await keys(), await entriesOf('G1')]).toEqual([['G1'], left.map((Notes) => JSON.stringify({ Notes }))])
})

test('the first screen knows what today holds and what is late, whenever that was written down', async () => {
  const at = (day: string, time = '09:00') => `${day}T${time}:00.0000000`
  // An errand has no appointment. Its ScheduledStartDate lies months back on purpose: the due date
  // alone must decide where it is shown.
  const errand = (due: string, fields = {}) => ({ Unscheduled: true, OverdueDateTime: due, ScheduledStartDate: at('2026-11-01'), ...fields })
  const cases: Record<string, Partial<TaskRecord>> = {
    'today, done': { ScheduledStartDate: at('2027-01-05', '08:00'), Complete: true, SyncDate: at('2027-01-05') },
    'today, late in the morning': { ScheduledStartDate: at('2027-01-05', '11:00') },
    'tomorrow': { ScheduledStartDate: at('2027-01-06', '00:00') },
    'the day after': { ScheduledStartDate: at('2027-01-07') },
    'yesterday, never made': { ScheduledStartDate: at('2027-01-04'), DataEntries: [note('not sent'), note('with it')] },
    'yesterday, done': { ScheduledStartDate: at('2027-01-04'), Complete: true },
    'long ago': { ScheduledStartDate: at('2026-10-04') },
    'errand for tonight': errand(at('2027-01-05', '17:00')),
    'errand for this morning': errand(at('2027-01-05', '07:00')),
    'errand of last year': errand(at('2026-10-01')),
    'errand of yesterday, done': errand(at('2027-01-04'), { Complete: true }),
  }
  // The numbers follow the order of the cases, so the fifth, the visit that was never made, has
  // the key G5.
  await receive({ Tasks: Object.entries(cases).map(([Title, fields], index) => visit(index + 1, { Title, ...fields })) })
  // The time is 10:00 on the 5th. An errand due at 17:00 belongs to today and one due at 07:00 is
  // late, whereas a visit at midnight counts as tomorrow's. Three things are late, but two are
  // listed, as the old one is merely counted. The unfinished visit is reported with its two
  // records.
  const { today, coming, overdue, overdueCount, unfinished } = await taskOverview(dayjs('2027-01-05T10:00'), 2)
  const titles = (lines: { Title: string }[]) => lines.map(({ Title }) => Title)
  expect([titles(today), coming?.Title]).toEqual([['today, done', 'today, late in the morning', 'errand for tonight'], 'tomorrow'])
  expect([titles(overdue), overdueCount]).toEqual([['errand for this morning', 'yesterday, never made'], 3])
  expect(unfinished).toEqual([{ key: 'G5', Title: 'yesterday, never made', ClientName: '', ScheduledStartDate: at('2027-01-04'), count: 2 }])
})
