import { inFull, isLater, type WallTime } from '@/core/dates'
import { mergeRecord, type Edits } from '@/core/edits'
import { newGuid, sameId, upper } from '@/core/ids'
import { pick } from '@/core/values'
import type { DeliveryNoteRecord, TaskFields, TaskRecord, TasksPayload } from '../contract/tasks'
import { editsOf } from '../fields'
import type { InParts } from '../server'
import { deletionWithOwned, moveOwned, ownsAnything } from '../owned'
import type { Statement, Value } from '../statements'
import { Tasks, type Row, type Table } from '../tables'
import {
  completedCopies,
  copiesIn,
  hostMark,
  isAmong,
  moveMark,
  ofNote,
  restoredMark,
  taskColumns,
  taskKey,
  type CorrectedHost,
  type TaskCopy,
} from '../taskRow'
import { leaveCorrections } from './corrections'
import { itemsOf } from './cut'
import { replaceNote } from './notes'
import { entriesIn, isSameRecorded, movable, newSince, readRecorded, storeRecorded, workIn, type Recorded } from './recorded'
import type { Entries } from './tellers'
import { forgetFound } from './unreadable'
import { unitedNote } from './unitedNotes'
import type { TaskDatabase } from './jobs'

// The user's visits, as the practice sends them. (What the worker itself has to do is in `jobs.ts`.)
//
// What the columns of `Tasks` say of one that is here:
//
// | State                     | Complete | SyncDate | Copies               | Withdrawn | What an answer of the practice does to it
// | Open                      | false    | -        | as received, or none | -         | the office's fields change; records stay
// | Complete, still here      | true     | -        | sent, without answer | -         | the same; settled once the practice has this very copy
// | Settled                   | true     | a date   | names alone          | -         | it is the practice's: all of it changes
// | Corrected once settled    | true     | -        | names, and what went | -         | goes up again, and is united there
// | Deleted by the office     | either   | -        | any                  | true      | stays for records that the practice lacks, and goes up once complete
// | Given to a colleague      | either   | -        | any                  | [names]   | stays while it is on the screen; then its new records go on in another
//
// All others that the office takes away go at once: with them what the practice has, while the rest goes on in a visit of its own. What was
// open on the screen hears of that in `catchUp` (`models/tasks/store.ts`). `Edited` and `Dirty` are about the visit's own fields alone.

const slice = 50
const decoder = new TextDecoder()

type TaskRow = Row<(typeof Tasks)['columns']>
const table: Table = Tasks

export interface TasksMerge {
  user: string
  /** Deleted here, which the practice may not know yet: they don't come back. */
  deleted: readonly (string | number)[]
  /** What is stored has exactly its fields. */
  blank: TaskFields
  /** Stand before the title of a task in which records of this device go on, and say why. */
  marks: { reassigned: string; completed: string }
  now: WallTime
}

/** Why a visit is still here though the office has taken it away. */
type Withdrawn =
  /** It was deleted, and holds what the practice lacks. */
  | true
  /** It went to a colleague while it was on the screen: the copies that the practice had of it then. */
  | string[]

const setWithdrawn = (database: TaskDatabase, { ID }: TaskRow, why: Withdrawn): void =>
  database.run('UPDATE Tasks SET Withdrawn = ? WHERE ID = ?', [JSON.stringify(why), ID])

const withdrawnIn = ({ Withdrawn }: TaskRow): Withdrawn | null => JSON.parse(String(Withdrawn ?? null)) as Withdrawn | null

interface Merge extends TasksMerge {
  /** The task on the screen at this moment: a form may be about to save into it. */
  readonly open: string | null
  /** Says where the records of a task go on. */
  follow: (row: TaskRow, key: string, why: Reason) => void
}

export interface MergedTasks {
  changed: number
  /** Tasks that go on under another key, by the former one, and why. */
  moved: Readonly<Record<string, { key: string; why: Reason }>>
  /** For when the practice has planned the open task, which may keep another day; null without news of it. */
  planned: WallTime | null
  /** Tasks that the practice has deleted but whose records it doesn't have. */
  kept: string[]
  /** Tasks that another device has completed, of those that are open on the screen or were complete here too. */
  finished: string[]
  /** The open task, if it was given to somebody else. It stays until it is closed: a form may be correcting what the practice has of it. */
  leaving: string | null
  /** Tasks that were restored here, and gave way to their former ones, which are back: the practice has to let go of them, too. */
  replaced: { ID: TaskFields['ID']; copies: string[] }[]
  /** Those that the practice has complete, too: what both hold counts twice. */
  doubled: string[]
}

/**
 * Takes over the practice's copies. What was edited here stays, and so does every record that the practice doesn't have:
 * if its task went to somebody else meanwhile, it gets a task of its own.
 */
export function* mergeTasks(database: TaskDatabase, payload: InParts<TasksPayload, 'Tasks'>, wanted: TasksMerge): Generator<void, MergedTasks> {
  const result = {
    changed: 0,
    moved: {} as Record<string, { key: string; why: Reason }>,
    planned: null as WallTime | null,
    kept: [] as string[],
    finished: [] as string[],
    leaving: null as string | null,
    replaced: [] as MergedTasks['replaced'],
    doubled: [] as string[],
  }
  const merge: Merge = {
    ...wanted,
    // Others may open a task after each slice.
    get open() {
      return database.query<{ ID: string | null }>('SELECT ID FROM OpenTask')[0]!.ID
    },
    follow(row, key, why) {
      result.moved[row.ID as string] = { key, why }
      database.run('INSERT OR REPLACE INTO GlobalInfo (ID, Value) VALUES (?, ?)', [moveMark + row.ID, key])
    },
  }
  const copiesByKey = new Map(Object.entries(payload.Copies ?? {}).map(([key, names]) => [upper(key), names]))
  const copiesOf = (key: string): string[] => copiesByKey.get(upper(key)) ?? []
  const move: Move = (row, why = 'reassigned', copies = copiesOf(String(row.ID))) => {
    const key = giveOwnTask(database, row, merge, copies, why)
    if (key) merge.follow(row, key, why)
  }
  /** What is new in the restored one goes on. The user has to hear when the practice has it complete: nothing can be taken out of it any more. */
  const restored = new Set(database.query<{ ID: string }>('SELECT ID FROM GlobalInfo WHERE ID LIKE ?', [`${restoredMark}%`]).map(({ ID }) => ID))
  const leaveRestored = (task: TaskRecord, copies: string[]): void => {
    const row = restored.has(restoredMark + taskKey(task)) && restoredOf(database, task)
    if (!row) return
    const known = Object.keys(copiesIn(row.Copies))
    if (!known.some((name) => isAmong(copies, name))) return
    if (isAccepted(row, copiesOf(row.ID))) return void result.doubled.push(row.ID)
    // The practice may have given it a number by now.
    result.replaced.push({ ID: (JSON.parse(row.Data) as TaskFields).ID, copies: known })
    move(asFormer(database, row, task, sharedRecords(row, copies)), task.SyncDate ? 'completed' : 'reassigned', copies)
  }
  const gone = new Set(merge.deleted.map((id) => upper(String(id))))
  for (const item of itemsOf(new Uint8Array(payload.Tasks))) {
    const task = timesInFull(JSON.parse(decoder.decode(item)) as TaskRecord)
    if (gone.has(upper(String(task.ID))) || gone.has(upper(task.Brisvo))) continue
    leaveRestored(task, copiesOf(taskKey(task)))
    if (mergeTask(database, task, copiesOf(taskKey(task)), merge, move)) result.finished.push(taskKey(task))
    if (taskKey(task) === merge.open) result.planned = task.ScheduledStartDate
    if (++result.changed % slice === 0) yield
  }
  const holdsNews = (row: TaskRow, copies = copiesOf(String(row.ID))): boolean => holdsUnsent(database, row, copies)
  for (const id of payload.ReassignedTasks ?? []) {
    for (const row of rowsNamed(database, id, merge.user)) {
      const copies = copiesOf(String(row.ID))
      if (row.ID === merge.open && sharedRecords(row, copies)) {
        setWithdrawn(database, row, copies)
        result.leaving = String(row.ID)
      } else if (holdsNews(row)) move(row)
      else remove(database, row)
      result.changed++
    }
  }
  for (
    const row of database.query<TaskRow>('SELECT * FROM Tasks WHERE TaskManagerID = ? AND ID IS NOT ? AND Withdrawn IS NOT NULL', [merge.user, merge.open])
  ) {
    const copies = withdrawnIn(row)
    if (!Array.isArray(copies)) continue
    // The practice may take it back from the other one, once it is complete here: only an answer after that tells.
    if (row.Complete === 'true' && !(payload.Copies && completedCopies(row.Copies).length)) continue
    if (holdsNews(row, copies)) move(row, 'reassigned', copies)
    else remove(database, row)
    result.changed++
  }
  for (const id of payload.DeletedTasks ?? []) {
    for (const row of rowsNamed(database, id, merge.user)) {
      if (holdsNews(row)) {
        // The practice says so once, and takes no open copy of it from then on.
        setWithdrawn(database, row, true)
        result.kept.push(String(row.ID))
      } else remove(database, row)
      result.changed++
    }
  }
  forgetFound(database)
  return result
}

/** Of the visit itself: its records stay as they were sent. */
const timesInFull = (task: TaskRecord): TaskRecord => ({ ...task, ...Object.fromEntries(times.map((name) => [name, inFull(task[name])])) })

type Reason = keyof TasksMerge['marks']
type Move = (row: TaskRow, why?: Reason, copies?: string[]) => void

/** By the practice's number or by the device's own ID. */
const rowsNamed = (database: TaskDatabase, id: string | number, user: string): TaskRow[] =>
  database.query<TaskRow>('SELECT * FROM Tasks WHERE TaskManagerID = ?1 AND (UPPER(TaskID) = ?2 OR ID = ?2)', [user, upper(String(id))])

/** The practice has the completed task as it is here, though its answer was lost. */
const isTaken = (row: TaskRow, copies: string[]): boolean => row.Complete === 'true' && completedCopies(row.Copies, copies).includes(String(row.DateModified))

const isAccepted = ({ SyncDate, Copies, Data }: TaskRow, copies: string[]): boolean =>
  !!SyncDate || completedCopies(Copies, copies).length > 0 || (JSON.parse(Data) as TaskFields).IsServerCompletePending

/** Somebody may have done the visit without recording anything else: the practice has to hear of it once. */
const holdsUnsent = (database: TaskDatabase, row: TaskRow, copies: string[]): boolean =>
  !row.SyncDate && !isTaken(row, copies)
  && (holdsOwnRecords(database, row, copies) || (row.Complete === 'true' && !completedCopies(row.Copies, copies).length))

/** What was recorded when device and practice last had the same of a task. */
function sharedRecords({ Copies }: TaskRow, copies: string[]): Recorded | null {
  const known = Object.entries(copiesIn(Copies)).filter(([name]) => isAmong(copies, name))
  return known.findLast(([, { recorded }]) => recorded)?.[1].recorded ?? null
}

/** What came from the practice is the device's own only once it was changed here. */
function holdsOwnRecords(database: TaskDatabase, row: TaskRow, copies: string[]): boolean {
  const shared = sharedRecords(row, copies)
  if (shared) return !isSameRecorded(workIn(shared), workIn(readRecorded(database, String(row.ID))))
  return holdsAnything(database, row)
}

const remove = (database: TaskDatabase, { ID }: TaskRow): void => deletionWithOwned(table, String(ID)).forEach(({ sql, params }) => database.run(sql, params))

/** True when another device has completed a task that is open on the screen, or was complete here too. */
function mergeTask(database: TaskDatabase, incoming: TaskRecord, copies: string[], merge: Merge, move: Move): boolean {
  const key = taskKey(incoming)
  const rows = database.query<TaskRow>('SELECT * FROM Tasks WHERE UPPER(TaskID) = ?1 OR ID = ?2 ORDER BY UPPER(TaskID) = ?1 DESC', [
    upper(String(incoming.ID)),
    key,
  ])
  const row = rows.find(({ TaskManagerID }) => TaskManagerID === merge.user)
  // Another user of this device had it before.
  const former = rows.find(({ ID }) => ID === key && ID !== row?.ID)
  if (former) (holdsUnsent(database, former, copies) ? move : (one: TaskRow) => remove(database, one))(former)

  if (row) return meet(database, row, incoming, copies, merge, move)
  add(database, key, incoming, copies, merge)
  return false
}

/** The device has the task too. */
function meet(database: TaskDatabase, row: TaskRow, incoming: TaskRecord, copies: string[], merge: Merge, move: Move): boolean {
  const word = completionOf(row, incoming, copies)
  // Two devices have completed the visit, each without a signal: the practice makes one of both.
  if (word === 'others' && row.Complete === 'true' && holdsOwnRecords(database, row, copies)) {
    update(database, row, incoming, 'older')
    return false
  }
  if (word === 'others' && (sharedRecords(row, copies) || !holdsOwnRecords(database, row, copies))) return takeOver(database, row, incoming, copies, merge)
  if (word === 'others') {
    move(row, 'completed')
    add(database, taskKey(incoming), incoming, copies, merge)
  } else
    update(
      database,
      word === 'none' && isCorrectedElsewhere(database, row, incoming, copies, merge) ? takeRecords(database, row, incoming, copies, merge) : row,
      incoming,
      word,
    )
  return false
}

/** Others have changed what the practice had given to this device, too. Where something was changed here as well, its next copy is united with theirs. */
function isCorrectedElsewhere(database: TaskDatabase, row: TaskRow, incoming: TaskRecord, copies: string[], { open }: Merge): boolean {
  const known = Object.keys(copiesIn(row.Copies))
  const shared = sharedRecords(row, copies)
  return !!shared && !incoming.SyncDate && row.Complete === 'false' && row.ID !== open && copies.some((name) => !isAmong(known, name))
    && isSameRecorded(shared, readRecorded(database, String(row.ID)))
}

function takeRecords(database: TaskDatabase, row: TaskRow, incoming: TaskRecord, copies: string[], { now }: TasksMerge): TaskRow {
  remove(database, row)
  storeRecorded(database, String(row.ID), incoming, now)
  return { ...row, Copies: receivedCopies(database, String(row.ID), copies) }
}

/** What goes on here of a deleted visit that comes again, since another device has gone on with it: it was restored under another key. */
function restoredOf(database: TaskDatabase, incoming: TaskRecord): TaskRow | undefined {
  const key = taskKey(incoming)
  if (database.query('SELECT 1 FROM Tasks WHERE ID = ?', [key]).length) return
  const [row] = database.query<TaskRow>('SELECT * FROM Tasks WHERE ID = (SELECT Value FROM GlobalInfo WHERE ID = ?)', [restoredMark + key])
  if (row) database.run('DELETE FROM GlobalInfo WHERE ID = ?', [restoredMark + key])
  return row
}

/** The same row as one of that visit: corrections go there. Whether its note counts was decided there, too. */
function asFormer(database: TaskDatabase, row: TaskRow, { ID, Brisvo }: TaskRecord, shared: Recorded | null): TaskRow {
  if (shared?.DeliveryNotes) finalise(database, row, shared.DeliveryNotes)
  return { ...row, Complete: 'false', Data: JSON.stringify({ ...(JSON.parse(row.Data) as TaskFields), ID, Brisvo }) }
}

/** Another device has completed it, and has all that lies here but for what was changed since. */
function takeOver(database: TaskDatabase, row: TaskRow, incoming: TaskRecord, copies: string[], merge: Merge): boolean {
  const shared = sharedRecords(row, copies)
  const own = shared && moveNew(database, row, shared, merge, 'completed')
  if (own) merge.follow(row, own, 'completed')
  const isCorrected = holdsOwnRecords(database, row, copies)
  // An open form may still correct what it shows.
  if (!isCorrected && row.ID !== merge.open) remove(database, row)
  // Whether the note counts was decided there: a draft would go up as discarded, and charge no correction.
  if (incoming.DeliveryNotes) finalise(database, row, incoming.DeliveryNotes)
  update(database, row, incoming, 'others', isCorrected || row.ID === merge.open)
  if (isCorrected) sendAgain(database, row, merge)
  return row.Complete === 'true' || row.ID === merge.open
}

const finalise = (database: TaskDatabase, { ID }: TaskRow, { IsFinalised }: DeliveryNoteRecord): void =>
  database.run("UPDATE NewDeliveryNote SET Data = json_set(Data, '$.IsFinalised', json(?)) WHERE UPPER(ID) = ?", [String(!!IsFinalised), ID])

/** The practice's word on a task that the device has. */
function update(database: TaskDatabase, row: TaskRow, incoming: TaskRecord, word: Word, keepsRecords = word === 'older'): void {
  const own = JSON.parse(row.Data) as TaskFields
  // What the practice holds is older: the device's state stays, and its next completion brings what has changed.
  const news = word === 'older' ? { ...incoming, Complete: own.Complete, DateTimeComplete: own.DateTimeComplete, SyncDate: null } : incoming
  // A report may have gone out while the completed task was on its way: the practice has still to hear of it.
  const unheard = [
    ...(own.IsReported && !incoming.IsReported ? ['IsReported'] : []),
    ...Object.keys(JSON.parse(String(row.Edited ?? '{}')) as Edits).filter((part) => part.startsWith(ofNote)),
  ]
  // The practice took the other edits with the completed task, whose answer was lost.
  const waiting = word !== 'current' ? String(row.Edited ?? '{}') : unheard.length ? editsOf(unheard) : '{}'
  const isStaying = word === 'none' && staysOnItsDay(database, row, own, incoming)
  const edited = isStaying ? JSON.stringify({ ...(JSON.parse(waiting) as Edits), ...(JSON.parse(editsOf(['ScheduledStartDate'])) as Edits) }) : waiting
  const task = { ...mergeRecord(own, theirs(own, news), JSON.parse(edited) as Edits), ID: incoming.ID }
  if (word === 'current') task.Dirty = unheard.length > 0
  // Whoever opens the visit next says where these records belong.
  if (!task.Complete && !sameId(own.ClientID, task.ClientID) && holdsAnything(database, row)) noteHost(database, row, own, incoming)
  if (isStaying) task.Dirty = true
  // What the practice has complete can't be opened here again.
  if (news.SyncDate) Object.assign(task, { Complete: news.Complete, DateTimeComplete: news.DateTimeComplete ?? task.DateTimeComplete })
  // Of a visit on which other devices have recorded too, the practice sends what has become of it: also when that changes later.
  if (incoming.SyncDate && incoming.DataEntries && !keepsRecords && !unheard.length) {
    remove(database, row)
    storeRecorded(database, String(row.ID), incoming, task.DateModified)
  }
  put(database, {
    ...row,
    ...taskColumns(task),
    Data: JSON.stringify(task),
    DateModified: task.DateModified,
    Edited: edited,
    Copies: word === 'current' ? namesAlone(row) : row.Copies,
    Withdrawn: null,
  })
}

function noteHost(database: TaskDatabase, { ID }: TaskRow, before: TaskFields, { ScheduledStartDate }: TaskRecord): void {
  const corrected: CorrectedHost = { before, planned: ScheduledStartDate }
  database.run('INSERT OR IGNORE INTO GlobalInfo (ID, Value) VALUES (?, ?)', [hostMark + ID, JSON.stringify(corrected)])
}

/**
 * From its first record on, an open visit keeps its day, and the practice hears of it. Where two devices have recorded on
 * different days, both come to the earlier one.
 */
const staysOnItsDay = (database: TaskDatabase, row: TaskRow, own: TaskFields, incoming: TaskRecord): boolean =>
  !row.SyncDate && !incoming.SyncDate && isLater(incoming.ScheduledStartDate, own.ScheduledStartDate) && holdsAnything(database, row)

const holdsAnything = (database: TaskDatabase, { ID }: TaskRow): boolean =>
  database.query(`SELECT 1 FROM Tasks WHERE ID = ? AND ${ownsAnything(table)}`, [ID]).length > 0

/** Nobody compares a settled task's records any more. */
const namesAlone = ({ Copies }: TaskRow): string =>
  JSON.stringify(Object.fromEntries(Object.entries(copiesIn(Copies)).map(([name, { completed }]) => [name, { completed }])))

/** New records go on in a task of their own. Gives its key; null without any. */
function moveNew(database: TaskDatabase, row: TaskRow, shared: Recorded, merge: TasksMerge, why: Reason): string | null {
  const now = readRecorded(database, String(row.ID))
  const added = newSince(shared, movable(shared, now))
  if (!added) return null
  const key = putOwnTask(database, reopened(row), merge, why)
  storeRecorded(database, key, added, merge.now)
  const { DeliveryNotes: left } = readRecorded(database, String(row.ID))
  const { DeliveryNotes: before } = shared
  if (!left || !before) return key
  // Lines that were there before may charge them too.
  const [known, own, alone] = [shared, now, added].map(entriesIn) as [Entries, Entries, Entries]
  const staying = new Map([...own].filter(([id]) => !alone.has(id)))
  replaceNote(database, String(row.ID), unitedNote([before, left, before], [known, own, new Map([...alone, ...known]), staying]), merge.now)
  return key
}

/** The note of its own has to be finalised. */
const reopened = ({ Data }: TaskRow): TaskFields => ({ ...(JSON.parse(Data) as TaskFields), Complete: false, DateTimeComplete: null })

/** What was corrected or deleted here goes to the records that the practice has, at once. */
function sendAgain(database: TaskDatabase, { ID }: TaskRow, { now }: TasksMerge): void {
  const [row] = database.query<TaskRow>('SELECT * FROM Tasks WHERE ID = ?', [ID]) as [TaskRow]
  const task: TaskFields = { ...(JSON.parse(row.Data) as TaskFields), SyncDate: null, IsServerCompletePending: false, DateModified: now, Dirty: true }
  put(database, { ...row, ...taskColumns(task), Data: JSON.stringify(task), DateModified: now })
}

type Word = 'none' | 'current' | 'older' | 'others'

/** Whose completed copy the practice holds: the device's as it is now, an older one of it, or only somebody else's. */
function completionOf(row: TaskRow, incoming: TaskRecord, copies: string[]): Word {
  if (!incoming.SyncDate || row.SyncDate) return 'none'
  if (isTaken(row, copies)) return 'current'
  if (completedCopies(row.Copies, copies).length) return 'older'
  // What the practice has accepted and not confirmed yet can only be the device's own.
  return (JSON.parse(row.Data) as TaskFields).IsServerCompletePending ? 'current' : 'others'
}

/** An open task may bring records along: the device was reset, or the vet goes on with another one. */
function add(database: TaskDatabase, key: string, incoming: TaskRecord, copies: string[], { user, blank, now }: TasksMerge): void {
  const task = fill(blank, incoming)
  put(database, { ...taskColumns(task), TaskManagerID: user, ID: key, Data: JSON.stringify(task), DateModified: task.DateModified })
  if (incoming.SyncDate) return
  storeRecorded(database, key, incoming, now)
  if (!copies.length) return
  database.run('UPDATE Tasks SET Copies = ? WHERE ID = ?', [receivedCopies(database, key, copies), key])
}

/** What was just stored is the latest of them. */
function receivedCopies(database: TaskDatabase, key: string, copies: string[]): string {
  const last: TaskCopy = { recorded: readRecorded(database, key), isHeld: true }
  return JSON.stringify(Object.fromEntries(copies.map((name) => [name, name === copies.at(-1) ? last : {}])))
}

function put(database: TaskDatabase, row: Readonly<Record<string, Value>>): void {
  const { sql, params } = table.insertion(table.columns.map((column) => row[column]))
  database.run(sql, params)
}

const fill = (blank: TaskFields, incoming: TaskRecord): TaskFields =>
  Object.fromEntries(Object.entries(blank).map(([name, value]) => [name, incoming[name] ?? value])) as unknown as TaskFields

const times = [
  ...['ScheduledStartDate', 'OverdueDateTime', 'ActualStartDate', 'ActualFinishDate', 'DateTimeComplete'],
  ...['SyncDate', 'DateCreated', 'DateModified', 'Expiration'],
] as const satisfies string[]

/** What the practice decides. The other fields are the device's. */
const decided = [
  'ClientID',
  'ClientName',
  'HoldingID',
  'HoldingName',
  'Title',
  'Notes',
  'ScheduledStartDate',
  'DurationType',
  'DurationValue',
  'FlexabilityType',
  'FlexabilityValue',
  'CreatedByUserID',
  'CreatedByUserName',
  'OverdueDateTime',
  'Unscheduled',
  'ClientAddress',
  'Type',
  'Location',
  'ManagementGroup',
  'Repeat',
  'RecurrenceType',
  'RecurrenceIncrement',
  'Expiration',
  'Alert',
  'AlertType',
  'AlertIncrement',
]

function theirs(own: TaskFields, incoming: TaskRecord): TaskFields {
  const { IsServerCompletePending: pending } = own
  const isSameClient = sameId(own.ClientID, incoming.ClientID ?? own.ClientID)
  const keepsCompletion = pending || (own.Complete && !own.SyncDate && !incoming.Complete && !incoming.SyncDate)
  return {
    ...own,
    ...pick(incoming, decided.filter((name) => incoming[name] !== undefined)),
    SubAccount: incoming.SubAccount ?? null,
    // No older copy takes back that the client has the report.
    IsReported: own.IsReported || !!incoming.IsReported,
    // An open visit follows its client's name, of which the practice's copy may hold a former one.
    ...(isSameClient && own.ClientName && !incoming.SyncDate ? { ClientName: own.ClientName } : {}),
    // Those of the client before would leave the visit without animals.
    HoldingIDs: isSameClient && own.HoldingIDs?.length ? own.HoldingIDs : (incoming.HoldingIDs ?? []),
    // No list would have a visit without a day. Errands go by when they are due.
    ScheduledStartDate: incoming.ScheduledStartDate || (incoming.Unscheduled ? '' : own.ScheduledStartDate),
    // Times that were noted on the device are never cleared by a copy that lacks them.
    ActualStartDate: incoming.ActualStartDate || own.ActualStartDate,
    ActualFinishDate: incoming.ActualFinishDate || own.ActualFinishDate,
    ...(keepsCompletion ? {} : { Complete: incoming.Complete, DateTimeComplete: incoming.DateTimeComplete ?? null }),
    IsServerCompletePending: pending && !incoming.SyncDate,
    SyncDate: incoming.SyncDate ?? null,
  }
}

/** What was recorded for a task that isn't the user's any more goes on in a new one. Gives its key; null when nothing does. */
function giveOwnTask(database: TaskDatabase, row: TaskRow, merge: Merge, copies: string[], why: Reason): string | null {
  const shared = sharedRecords(row, copies)
  if (!shared) {
    const key = putOwnTask(database, JSON.parse(row.Data) as TaskFields, merge, why)
    for (const { sql, params } of moveOwned(table, String(row.ID), key)) database.run(sql, params)
    remove(database, row)
    return key
  }
  const added = moveNew(database, row, shared, merge, why)
  // The others are with whoever has the task now: what was corrected or deleted here goes to them.
  const isCorrected = holdsOwnRecords(database, row, copies)
  if (isCorrected) leaveCorrections(database, row, merge.now)
  const goesOn = row.ID === merge.open || (row.Complete === 'true' && !isCorrected)
  const key = added ?? (goesOn ? putOwnTask(database, JSON.parse(row.Data) as TaskFields, merge, why) : null)
  remove(database, row)
  return key
}

function putOwnTask(database: TaskDatabase, before: TaskFields, { marks, now }: TasksMerge, why: Reason): string {
  const key = upper(newGuid())
  const task: TaskFields = {
    ...before,
    ID: key,
    Brisvo: key,
    Title: `(${marks[why]}) ${before.Title}`,
    SyncDate: null,
    IsServerCompletePending: false,
    DateModified: now,
    Dirty: true,
  }
  put(database, { ...taskColumns(task), TaskManagerID: upper(task.UserID), ID: key, Data: JSON.stringify(task), DateModified: now, Edited: editsOf() })
  return key
}

/** A deleted task that comes back under another key, and which copies of it the practice may know. */
export interface Restored {
  ID: string
  former: string
  copies: Value | undefined
  now: WallTime
}

/**
 * Brings a deleted task back. If it is here again, since another device has gone on with it, only what the practice lacks goes into
 * a task of its own. Gives the key of the one to go on with.
 */
export function* restoreTask(database: TaskDatabase, statements: readonly Statement[], { ID, former, copies, now }: Restored): Generator<void, string> {
  for (const { sql, params } of statements) database.run(sql, params)
  const isBack = database.query('SELECT 1 FROM Tasks WHERE ID = ?', [former]).length > 0
  if (!isBack) rememberFormer(database, ID, former, copies)
  const shared = isBack && Object.values(copiesIn(copies)).findLast(({ isHeld, recorded }) => isHeld && recorded)?.recorded
  if (!shared) return ID
  const [row] = database.query<TaskRow>('SELECT * FROM Tasks WHERE ID = ?', [ID]) as [TaskRow]
  const added = newSince(shared, readRecorded(database, ID))
  remove(database, row)
  if (!added) return former
  put(database, row)
  storeRecorded(database, ID, added, now)
  return ID
}

/** It may still come back: see `restoredOf`. Of the one that goes on, the practice has nothing yet. */
function rememberFormer(database: TaskDatabase, ID: string, former: string, copies: Value | undefined): void {
  const shared = Object.entries(copiesIn(copies)).map(([name, { recorded }]) => [name, { recorded }])
  database.run('UPDATE Tasks SET Copies = ? WHERE ID = ?', [JSON.stringify(Object.fromEntries(shared)), ID])
  // It may have been restored before, and deleted again.
  database.run('UPDATE GlobalInfo SET Value = ? WHERE Value = ? AND ID LIKE ?', [ID, former, `${restoredMark}%`])
  database.run('INSERT OR REPLACE INTO GlobalInfo (ID, Value) VALUES (?, ?)', [restoredMark + former, ID])
}

/** Tasks before these days are no longer needed on the device. */
export interface TaskLimits {
  /** Those that the practice has had complete since before this day. */
  synced: WallTime
  /** Those planned for a day before this one. */
  planned: WallTime
  /** The same for tasks on which nothing was recorded. */
  empty: WallTime
}

/** Frees the device of old tasks with all that belongs to them. What the practice doesn't have stays, however old. Gives how many went. */
export function* cleanTasks(database: TaskDatabase, user: string, { synced, planned, empty }: TaskLimits): Generator<void, number> {
  const old = database.query<TaskRow>(
    `SELECT ID FROM Tasks WHERE TaskManagerID = ?1 AND Dirty IS NOT 'true' AND (
      (coalesce(SyncDate, '') <> '' AND (SyncDate < ?2 OR Scheduled < ?3)) OR
      (coalesce(SyncDate, '') = '' AND Complete = 'false' AND Scheduled < max(?3, ?4) AND (Due IS NULL OR Due < max(?3, ?4)) AND NOT ${ownsAnything(table)}))`,
    [user, synced, planned, empty],
  )
  for (let start = 0; start < old.length; start += slice) {
    for (const row of old.slice(start, start + slice)) remove(database, row)
    yield
  }
  return old.length
}
