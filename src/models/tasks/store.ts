import { toRaw } from 'vue'
import { dayjs, localText, type WallTime } from '@/core/dates'
import { tell } from '@/core/dialogs'
import { changedParts } from '@/core/edits'
import { RecordError, tryAddBreadcrumb } from '@/core/errors'
import { newGuid, upper } from '@/core/ids'
import { format, res } from '@/core/texts'
import { session } from '@/core/session'
import { pick } from '@/core/values'
import type { TaskFields, TaskRecord } from '@/data/contract/tasks'
import { editRecord, editsOf } from '@/data/fields'
import { deletionWithOwned, readWithOwned, restoringOwned, type OwnedRows } from '@/data/owned'
import { Batch, inBatch, read, work, write, type Statement, type StoreFailure, type Value } from '@/data/store'
import { DataEntries, GlobalInfo, Tasks, type Table } from '@/data/tables'
import { countRecords, tasksChanged } from '@/data/tasks'
import { copiesIn, moveMark, ofNote, taskColumns } from '@/data/taskRow'
import { _getClient } from '../clients/store'
import { loadNote } from '../notes/store'
import { fieldsIn, keepDeleted, keyIn, type Backup } from './backups'
import { finishedElsewhere, finishedVisits, taskModel } from './current'
import { storedEntry, type DataEntry, type EntryChange } from './DataEntry'
import { anotherHerdVisit, loadHerdVisit, storingHerdVisit } from './herdVisit'
import { loadFromHomes, withEntries } from './homes'
import { Task } from './Task'
import { viewModel } from '../user/TaskManager'

const table: Table = Tasks

// ---------------------------------------------------------------- reading

/** The whole task with what was recorded on it and its client, by its key or the practice's number; null when the device doesn't have it. */
export async function _getTaskModel(id: string | number): Promise<Task | null> {
  const [row] = await read<{ ID: string; Data: string }>(
    'SELECT ID, Data FROM Tasks WHERE ID = ?1 OR UPPER(TaskID) = ?1 ORDER BY TaskManagerID = ?2 DESC LIMIT 1',
    [upper(String(id)), session.currentUser],
  )
  if (!row) return null
  const task = new Task(JSON.parse(row.Data) as TaskRecord)
  const [entries, counted, client, note] = await Promise.all([
    DataEntries.load(row.ID),
    countRecords(row.ID),
    task.ClientID ? _getClient(task.ClientID) : null,
    loadNote(row.ID),
  ])
  if (!counted) return null
  task.HerdVisit = await loadHerdVisit(row.ID)
  const elsewhere = await loadFromHomes(task)
  task.DataEntries = [...entries.reverse().flatMap(({ Data }) => storedEntry(Data)), ...elsewhere]
  task.otherRecords = withEntries({ ...counted.counts, _DataEntries: 0 }, elsewhere, -1)
  Object.assign(task, { lastRecorded: counted.lastRecorded, Client: client, Note: note })
  return task
}

// ---------------------------------------------------------------- writing

/** Adds a new task, with what belongs to it elsewhere. */
export async function addTask(task: Task, more: readonly Statement[] = []): Promise<void> {
  Object.assign(task, { DateModified: localText(), Dirty: true })
  // One that follows another knows its animals before anything is recorded.
  await write([insertionOf(task), ...(task.HerdVisit.CustomGroups.length ? [storingHerdVisit(task.getID(), task.HerdVisit)] : []), ...more])
  tryAddBreadcrumb('AddTask', task.getID())
  await tasksWereStored()
}

/** What is recorded on an event that the farmer has sent lies on a new one. It is still the open one: the forms over it go on. */
export async function beginAnew(task: Task): Promise<void> {
  const { Title, HoldingIDs } = task
  const event = Object.assign(new Task(), { Title, HoldingIDs })
  await addTask(event)
  Object.assign(task, event.stored(), { DataEntries: [], Note: null, HerdVisit: anotherHerdVisit(task.HerdVisit), otherRecords: event.otherRecords })
}

/** What is saved into a visit that another device has completed meanwhile lies on one of its own, which is then the open one. */
export async function goOnAlone(task: Task): Promise<boolean> {
  if (!finishedElsewhere.has(toRaw(task))) return false
  await beginOwn(task, res.OriginalTaskAlreadyCompleted)
  return finishedElsewhere.delete(toRaw(task))
}

/** What is recorded from now on lies on a task like this one, which is the user's own. `mark` stands before its title, and says why. */
async function beginOwn(task: Task, mark: string): Promise<void> {
  const ID = newGuid()
  const own = new Task({
    ...task.stored(),
    ID,
    Brisvo: ID,
    Title: `(${mark}) ${task.Title}`,
    Complete: false,
    DateTimeComplete: null,
    SyncDate: null,
    IsServerCompletePending: false,
    IsReported: false,
  })
  own.HerdVisit = anotherHerdVisit(task.HerdVisit)
  await addTask(own)
  Object.assign(task, own.stored(), { DataEntries: [], Note: null, HerdVisit: own.HerdVisit, otherRecords: own.otherRecords })
}

// ---------------------------------------------------------------- what a download does to a task under its forms

/** Goes into a batch with whatever belongs to a task: none is written if the task has gone, or another device has completed it. */
export const isAsKnown = (task: Task): Statement => ({
  sql: "SELECT 1 FROM Tasks WHERE ID = ? AND (? OR coalesce(SyncDate, '') = '')",
  params: [task.getID(), Number(!!task.SyncDate)],
  isNeeded: true,
})

/** Saves something on a task. If a download has just made something else of it, nothing was written, and the same is done to what has become of it. */
export async function savingOn<T>(task: Task, save: () => Promise<T>): Promise<T> {
  try {
    return await save()
  } catch (failure) {
    if ((failure as StoreFailure).kind !== 'outdated') throw failure
    await catchUp(task)
    return save()
  }
}

/**
 * Turns a task into what has become of it, within its turn: its records go on in a task of their own, or another device has completed
 * it. One that is gone begins anew, as the user's own: they are recording on it. `isOthers`: it isn't this device that has completed it.
 */
export async function catchUp(task: Task, isOthers = !task.Complete): Promise<void> {
  const [before, { Title }] = [task.getID(), task]
  const there = await _getTaskModel(before)
  const mark = await GlobalInfo.find([moveMark + before])
  const moved = mark ? await _getTaskModel(String(mark.Value)) : null
  const isFinished = !!there?.SyncDate && !task.SyncDate
  if (isFinished) finishedVisits.set(toRaw(task), before)
  if (isFinished && !moved && isOthers) finishedElsewhere.add(toRaw(task))
  const now = moved ?? there
  if (now) {
    Object.assign(task, now.stored(), pick(now, ['Client', 'DataEntries', 'Note', 'HerdVisit', 'otherRecords', 'lastRecorded']))
  } else await beginOwn(task, res.OriginalTaskReassigned)
  if (task.getID() === before || toRaw(task) !== toRaw(taskModel.value)) return
  void tell(
    isFinished
      ? format(res.FORMATO0FORMATCWasCompletedOnAnotherDeviceYouGoOnInATaskOfYourOwn, Title)
      : res
        .TheCurrentlySelectedTaskHasBeenReassignedToAnotherUserItHasBeenReplacedWithADedicatedTaskForYouPleaseCheckAnyScreenThatIsOpenWithUnsavedDataToEnsureItHasNotBeenLostInTheProcess,
    res.OK,
  )
}

/** What is changed on a visit that the practice has complete goes there at once. Says nothing of other tasks. */
export const sendAgain = (task: Task): Statement => ({
  sql: `UPDATE Tasks SET SyncDate = NULL, Dirty = 'true', DateModified = ?1,
    Data = json_set(Data, '$.SyncDate', NULL, '$.IsServerCompletePending', json('false'), '$.Dirty', json('true'), '$.DateModified', ?1)
    WHERE ID = ?2 AND Complete = 'true' AND (coalesce(SyncDate, '') <> '' OR Data ->> 'IsServerCompletePending')`,
  params: [localText(), task.getID()],
})

/** What is about to be written belongs to a task that may only have been begun. */
export async function storeBegun(task: Task): Promise<void> {
  if (task.isStored) return
  task.isStored = true
  await addTask(task).catch((failure: unknown) => {
    task.isStored = false
    throw failure
  })
}

function insertionOf(task: Task): Statement {
  const stored = task.stored()
  const row: Record<string, Value> = {
    ...taskColumns(stored),
    TaskManagerID: upper(task.UserID),
    ID: task.getID(),
    Data: JSON.stringify(stored),
    DateModified: task.DateModified,
    Edited: editsOf(),
  }
  return Tasks.insertion(Tasks.columns.map((column) => row[column]) as unknown as Parameters<typeof Tasks.insertion>[0])
}

/** They go with the client, also those that happened to be so already: what a colleague has chosen for another one would come in between. */
const theClients = ['ClientName', 'ClientAddress', 'HoldingID', 'HoldingName', 'HoldingIDs', 'SubAccount'] as const satisfies (keyof TaskFields)[]

/**
 * Adds the changed fields to a batch, which marks the task as changed: the practice gets it as soon as the connection allows.
 * Gives what brings the record up to date once that is on disk.
 */
export function changeTask(task: Task, changes: Partial<TaskFields>, batch: Batch): () => void {
  const stored = task.stored()
  const fields = { ...stored, ...changes }
  const changed = changedParts(stored, fields)
  const parts = changed.includes('ClientID') ? [...changed, ...theClients] : changed
  const DateModified: WallTime = localText()
  const { Dirty, ...columns } = taskColumns(fields)
  if (parts.length) batch.add(editRecord(table, task.getID(), fields, parts, { ...columns, TaskManagerID: upper(fields.UserID) }, DateModified))
  return () => void Object.assign(task, changes, { DateModified, Dirty: Dirty || parts.length > 0 })
}

/** Saves some fields of a task. The record takes them over once they are on disk. */
export async function saveTask(task: Task, changes: Partial<TaskFields>): Promise<void> {
  await storeBegun(task)
  const batch = new Batch()
  const finish = changeTask(task, changes, batch)
  await write(batch.take())
  if (!(await Tasks.find([task.getID()]))) throw new Error(`Task ${task.getID()} has gone to somebody else`)
  finish()
  await tasksWereStored()
}

/**
 * Adds to a batch that the client has a report of the visit. It makes no new version of the task: a completed one on its way to
 * the practice would count as changed. Gives what brings the record up to date once that is on disk.
 * `noted`: what the delivery note has learnt of it. The practice has a completed visit's note already, and only hears of these.
 */
export function markReported(task: Task, batch: Batch, noted: readonly string[] = []): () => Promise<void> {
  const parts = ['IsReported', ...(task.Complete ? noted.map((field) => ofNote + field) : [])]
  batch.add({
    sql:
      `UPDATE Tasks SET Data = json_set(Data, '$.IsReported', json('true'), '$.Dirty', json('true')), Edited = json_patch(COALESCE(Edited, '{}'), ?), Dirty = 'true' WHERE ID = ?`,
    params: [editsOf(parts), task.getID()],
  })
  return async () => {
    Object.assign(task, { IsReported: true, Dirty: true })
    await tasksWereStored()
  }
}

/** What has to go, or come back, with all entries of a task at once. What it gives runs once everything is on disk. */
type TaskFollower = (changes: readonly EntryChange[], batch: Batch) => () => void
const followers: TaskFollower[] = []

/** Lets another record keep step with tasks that are deleted or brought back, which `followEntries` doesn't hear of. Old tasks are cleaned up without it. */
export const followTasks = (follower: TaskFollower): void => void followers.push(follower)

const entriesIn = (rows: OwnedRows): DataEntry[] => (rows[DataEntries.name] ?? []).flatMap(({ Data }) => storedEntry(String(Data)))

/** Deletes a task with everything on it. The user can bring it back for some weeks (`backups.ts`). */
export async function deleteTask(task: Task): Promise<void> {
  if (!task.isStored) return void (taskModel.value = null)
  const key = task.getID()
  const row = await Tasks.find([key])
  const rows = await readWithOwned(table, key)
  const finish: (() => void)[] = []
  await keepDeleted(rows).catch(RecordError)
  // First in memory: whoever saves the user's row meanwhile writes it along.
  viewModel.DeletedTasks = [...viewModel.DeletedTasks, task.ID]
  viewModel.DeletedCopies = { ...viewModel.DeletedCopies, [task.ID]: Object.keys(copiesIn(row?.Copies)) }
  try {
    await inBatch(res.Deleting, (batch) => {
      for (const statement of deletionWithOwned(table, key)) batch.add(statement)
      for (const follow of followers) finish.push(follow(entriesIn(rows).map((before) => ({ before })), batch))
      viewModel.save(batch)
    })
    for (const done of finish) done()
  } catch (failure) {
    viewModel.DeletedTasks = viewModel.DeletedTasks.filter((id) => id !== task.ID)
    throw failure
  }
  tryAddBreadcrumb('DeleteTask', key)
  if (taskModel.value?.getID() === key) taskModel.value = null
  await tasksWereStored()
}

/** What was recorded on a deleted task, without making it the open one: forms would save into it. */
export async function taskInBackup(backup: Backup): Promise<Task> {
  const task = new Task({ ...fieldsIn(backup) })
  const rowsIn = async ({ name }: Pick<Table, 'name'>): Promise<never[]> => (backup.rows[name] ?? []) as never[]
  task.DataEntries = [...(await rowsIn(DataEntries)).flatMap(({ Data }) => storedEntry(Data)), ...(await loadFromHomes(task, rowsIn))]
  return task
}

/** Brings a deleted task back, open again. Gives the key under which it goes on. */
export async function restoreBackup(backup: Backup): Promise<string> {
  const { ID } = backup
  if (await Tasks.find([ID])) return ID
  const task = new Task({
    ...fieldsIn(backup),
    ID,
    Brisvo: ID,
    Complete: false,
    DateTimeComplete: null,
    SyncDate: null,
    IsServerCompletePending: false,
    DateModified: localText(),
    Dirty: true,
  })
  const former = keyIn(backup)
  const beside = new Batch()
  const finish = followers.map((follow) => follow(entriesIn(backup.rows).map((after) => ({ after })), beside))
  const key = await work('restoreTask', [insertionOf(task), ...restoringOwned(table, backup.rows, former, ID), ...beside.take()], {
    ID,
    former,
    copies: backup.rows.Tasks![0]!.Copies,
    now: task.DateModified,
  })
  for (const done of finish) done()
  tryAddBreadcrumb('Backup Restored', `${dayjs(backup.Deleted).fromNow()} backup (${ID}) restored`)
  await tasksWereStored()
  return key
}

// ---------------------------------------------------------------- what others show

/** Brings the menu's counts, the lists and the open task up to date. */
export async function tasksWereStored(): Promise<void> {
  const [counts] = await read<{ all: number; complete: number; due: number }>(
    `SELECT count(*) AS "all", coalesce(sum(Complete = 'true'), 0) AS complete, coalesce(sum(Complete = 'false' AND Scheduled < ?), 0) AS due FROM Tasks WHERE TaskManagerID = ?`,
    [localText(dayjs().add(1, 'day')), session.currentUser],
  )
  Object.assign(viewModel, { _Tasks: counts!.all, _CompletedTasks: counts!.complete, _UncompletedTasks: counts!.due })
  tasksChanged.value++
}
