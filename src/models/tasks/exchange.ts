import { toRaw, watch } from 'vue'
import { localText, readDate } from '@/core/dates'
import { tell, toast } from '@/core/dialogs'
import type { Edits } from '@/core/edits'
import { BrisvoErrorHandler, RecordError, tryAddBreadcrumb } from '@/core/errors'
import { sameId } from '@/core/ids'
import { hasEdits } from '@/core/leaving'
import { appRouting } from '@/core/routing'
import { session } from '@/core/session'
import { format, res, resCode } from '@/core/texts'
import type { DeliveryNoteRecord, TaskFields, TaskRecord, TasksPayload } from '@/data/contract/tasks'
import { download, fetchKind, registerIncoming, registerLoader, registerOutgoing } from '@/data/exchange'
import { editsAccepted } from '@/data/fields'
import { drain, inTurn, waitingRows, type Selection } from '@/data/outbox'
import { ownsAnything } from '@/data/owned'
import { post, postInParts, type InParts } from '@/data/server'
import { work, write, type Statement } from '@/data/store'
import { Tasks } from '@/data/tables'
import { completedCopies, moveMark, ofNote } from '@/data/taskRow'
import { tasksChanged } from '@/data/tasks'
import type { MergedTasks } from '@/data/worker/visits'
import type { PermissionField } from '@/data/user/permissions'
import { settings } from '@/data/user/settings'
import { fetchMissingHerds } from '../clients/animalExchange'
import { loadNote } from '../notes/store'
import { taskModel } from './current'
import { inTaskTurn } from './entries'
import { closeTask } from './open'
import { followClient, hostOf, notePlanned } from './otherClient'
import { casesOf, taskToSend, type TaskRow } from './sending'
import { _getTaskModel, catchUp, tasksWereStored } from './store'
import { Task } from './Task'
import { envelope } from '../user/envelope'
import { viewModel } from '../user/TaskManager'

const table = Tasks
/** Uploads and downloads of tasks don't overlap: an older answer would undo what was just sent. */
export const turn = 'tasks'
/** Vets say apart over which connection their visits may go once they send them. */
export const permissionByHand = (): PermissionField | null => (session.isBrisvo ? 'SyncAll' : null)

// ---------------------------------------------------------------- from the practice

export const tasksDownload = registerIncoming<InParts<TasksPayload, 'Tasks'>>({
  operation: 'GetTasks',
  permission: 'GetTasks',
  text: 'UpdatingTasks',
  date: 'LastGetTasksDate',
  turn,
  fetch: (since) => postInParts('GetTasks', { since }, ['Tasks']),
  fromLogin: ({ MyTasks }) => MyTasks,
  async store(payload) {
    const merged = await work('mergeTasks', payload, {
      user: session.currentUser,
      deleted: [...viewModel.DeletedTasks],
      blank: blankTask(),
      marks: { reassigned: res.OriginalTaskReassigned, completed: res.OriginalTaskAlreadyCompleted },
      now: localText(),
    })
    if (merged.replaced.length) await forget(merged.replaced)
    for (const key of merged.kept) tryAddBreadcrumb('BrisvoAttemptedDeleteTask', key)
    for (const [from, { key }] of Object.entries(merged.moved)) tryAddBreadcrumb('Reassign Task', `${from} ${key}`)
    await tasksWereStored()
    await refreshOpenTask(merged)
    // What was being saved has found its new place.
    await forgetMoves()
    if (merged.leaving) stayUntilClosed(merged.leaving)
    for (const key of merged.doubled)
      void tell(
        format(
          res.FORMATO0FORMATCWasCompletedOnAnotherDeviceTooWhatBothHoldCountsTwicePleaseTellThePractice,
          (await _getTaskModel(key))?.Title ?? '',
        ),
        res.OK,
      )
    for (const key of merged.finished) toast.info(format(res.FORMATO0FORMATCWasCompletedOnAnotherDevice, (await _getTaskModel(key))?.Title ?? ''))
    void fetchMissingHerds().catch(RecordError)
  },
})

/** Deletes tasks at the practice that are gone here already. */
async function forget(tasks: MergedTasks['replaced']): Promise<void> {
  viewModel.DeletedTasks = [...viewModel.DeletedTasks, ...tasks.map(({ ID }) => ID)]
  viewModel.DeletedCopies = { ...viewModel.DeletedCopies, ...Object.fromEntries(tasks.map(({ ID, copies }) => [ID, copies])) }
  await viewModel.save()
}

/** What a download does, without one: tasks that are no longer the user's go, or go on as tasks of their own. */
export const letGo = (ReassignedTasks: string[] = []): Promise<void> =>
  tasksDownload.store({ Tasks: new TextEncoder().encode('[]').buffer, DeletedTasks: [], ReassignedTasks }, null)

async function leave(): Promise<void> {
  // What was saved last is stored first.
  await inTaskTurn(async () => {})
  await inTurn(turn, () => letGo())
  // Of a completed one, the practice says whose it is.
  await download(tasksDownload)
}

/** Open tasks that somebody else has now. */
const leaving = new WeakSet<Task>()

watch(taskModel, (_, closed) => {
  if (closed && leaving.delete(toRaw(closed))) void leave().catch(RecordError)
})

function stayUntilClosed(key: string): void {
  const open = taskModel.value
  if (open?.getID() !== key) return void leave().catch(RecordError)
  leaving.add(toRaw(open))
  toast.info(`${res.OriginalTaskReassigned}: ${open.Title}`)
}

// A download that was asked for before decides by this what becomes of it.
watch(() => taskModel.value?.getID() ?? null, (key) => void write([{ sql: 'UPDATE OpenTask SET ID = ?', params: [key] }], '').catch(RecordError), {
  flush: 'sync',
})

/** As plain data, for the worker. */
const blankTask = (): TaskFields => ({ ...(JSON.parse(new Task({})._JSONify()) as TaskFields), ScheduledStartDate: '' })

/** Brings the open task to what is stored. `merged`: what a download has done. */
export async function refreshOpenTask({ moved, planned, finished }: Pick<MergedTasks, 'moved' | 'planned' | 'finished'> = noNews): Promise<void> {
  const open = taskModel.value
  if (!open?.isStored) return
  const before = open.getID()
  const stored = await _getTaskModel(before)
  // A save meanwhile has let it go on as a task of its own.
  if (open.getID() !== before) return
  const isFinished = finished.includes(before) || undefined
  if (!stored || isFinished || moved[before]) return inTaskTurn(() => leaveBehind(open, before, !stored && !moved[before], isFinished))
  const former = hostOf(open)
  // In place: forms and dialogs over the task keep what is being typed.
  Object.assign(open, stored.stored(), { Client: stored.Client })
  notePlanned(open, planned)
  if (open === taskModel.value && !sameId(former.ClientID, open.ClientID)) void followClient(open, former).catch(BrisvoErrorHandler)
}

const noNews: Pick<MergedTasks, 'moved' | 'planned' | 'finished'> = { moved: {}, planned: null, finished: [] }

/** The open task is somebody else's now, or complete. Whoever has only looked at one that is gone needs none in its place. */
async function leaveBehind(open: Task, before: string, isGone: boolean, isFinished?: true): Promise<void> {
  if (open.getID() !== before) return
  if (!isGone || hasEdits()) return catchUp(open, isFinished)
  if (open !== taskModel.value) return
  closeTask()
  toast.info(format(res.FORMATO0FORMATCIsNoLongerYoursThePracticeHasReassignedOrCancelledIt, open.Title))
  // The screen may have been about it.
  void appRouting.refresh()
}

/** Where the records of tasks have gone, for what was being saved on them meanwhile. */
const forgetMoves = (): Promise<void> => inTaskTurn(() => write([{ sql: 'DELETE FROM GlobalInfo WHERE ID LIKE ?', params: [`${moveMark}%`] }], ''))

/** For as many whole days as the user's settings say; at every log-in. By the practice's clock: what a wrong one here deletes would not come again. */
async function deleteExpiredTasks(): Promise<void> {
  const today = readDate(settings.LastGetTasksDate)?.startOf('day')
  if (!today) return
  const before = (days: number) => localText(today.subtract(days, 'day'))
  const { TaskExpiration, TasksExpiration, EmptyTasksExpiration } = settings
  const gone = await work('cleanTasks', session.currentUser, {
    synced: before(TaskExpiration),
    planned: before(TasksExpiration),
    empty: before(EmptyTasksExpiration),
  })
  if (gone) await tasksWereStored()
}

registerLoader(async () => {
  await forgetMoves()
  await tasksWereStored()
  void deleteExpiredTasks().catch(RecordError)
})

// ---------------------------------------------------------------- to the practice

/** Somebody else completed it, and what was corrected here has still to go: single parts, since a whole copy would undo theirs. */
const corrected = `(coalesce(SyncDate, '') <> '' AND instr(Edited, '"":') = 0)`
/** Also the visits that the user planned for colleagues. */
const changed = (): Selection => ({
  sql: `Dirty = 'true' AND (Complete = 'false' OR ${corrected}) AND (TaskManagerID = ?1 OR UPPER(Data ->> 'CreatedByUserID') = ?1)`,
  params: [session.currentUser],
})

/** Tasks that were changed here, one for each request. What was recorded on them stays until they are complete, and goes with them. */
export const changedTasks = registerOutgoing<TaskRow>({
  operation: 'AutoSyncTasks',
  permission: 'SyncTasks',
  permissionByHand,
  text: 'SyncingTasks',
  turn,
  news: () => fetchKind(tasksDownload),
  ...waitingRows(Tasks, changed),
  async send([row]) {
    const task = await taskToSend(row!)
    tryAddBreadcrumb('AutoSyncTasks', task.getID())
    const edits = { [task.getID()]: JSON.parse(String(row!.Edited ?? '{}')) as Edits }
    await post('AutoSyncTasks', {
      tasks: [{ ...task.sent(), ...(await casesOf(row!)), ...(await noteNews(row!)) }],
      edits,
      userID: session.currentUser,
      culture: resCode,
    })
  },
  async accepted([row]) {
    // A practice that has an earlier completion, whose answer was lost, ignores this copy: the edits go again with the next one.
    const taken = completedCopies(row!.Copies).length ? [clean(row!)] : editsAccepted(table, row!)
    await write([...taken, ...(row!.TaskManagerID === session.currentUser ? [] : [release(row!)])], '')
    await tasksWereStored()
  },
  name: ({ Data }) => (JSON.parse(Data) as TaskFields).Title,
  // It gives new tasks their numbers.
  finished: async () => void (await download(tasksDownload)),
})

/** Documents may go out after the practice has the visit: of its note, only what they changed goes up. */
async function noteNews({ ID, Complete, Edited }: TaskRow): Promise<Pick<TaskRecord, 'DeliveryNotes'>> {
  const fields = Object.keys(JSON.parse(String(Edited ?? '{}')) as Edits).flatMap((part) => (part.startsWith(ofNote) ? [part.slice(ofNote.length)] : []))
  const note = Complete === 'true' && fields.length ? await loadNote(String(ID)) : null
  return note ? { DeliveryNotes: Object.fromEntries(Object.entries(note.header).filter(([field]) => fields.includes(field))) as DeliveryNoteRecord } : {}
}

/** A report that went out meanwhile makes no new version, but an edit. */
const clean = ({ ID, DateModified, Edited }: TaskRow): Statement => ({
  sql: "UPDATE Tasks SET Data = json_set(Data, '$.Dirty', json('false')), Dirty = 'false' WHERE ID = ? AND DateModified = ? AND Edited IS ?",
  params: [ID, DateModified, Edited],
})

/** The colleague gets it from the practice. Who also uses this device keeps it. */
const release = ({ ID }: TaskRow): Statement => ({
  sql: `DELETE FROM Tasks WHERE ID = ? AND Dirty = 'false' AND NOT ${ownsAnything(table)} AND UPPER(TaskManagerID) NOT IN (SELECT UPPER(ID) FROM Users)`,
  params: [ID],
})

/** Tasks that the practice has kept, because it knows more of them than the device on which they were deleted. */
let kept: (string | number)[] = []

/** Tasks that were deleted here, all in one request. */
export const deletedTasks = registerOutgoing({
  operation: 'DeletedTasks',
  permission: 'SyncCompleted',
  permissionByHand,
  text: 'SyncingTasks',
  turn,
  next: async () => viewModel.DeletedTasks.map((ID) => ({ ID, DateModified: null })),
  async send(rows) {
    const taskList = envelope({ UserID: session.currentUser, DeletedTasks: idsOf(rows) })
    const { KeptTasks = [] } = await post('SyncAllCompleted', { taskList, known: viewModel.DeletedCopies, userID: session.currentUser, culture: resCode })
    kept = KeptTasks
  },
  async accepted(rows) {
    const sent = idsOf(rows)
    viewModel.DeletedTasks = viewModel.DeletedTasks.filter((id) => !sent.includes(id))
    viewModel.DeletedCopies = Object.fromEntries(
      Object.entries(viewModel.DeletedCopies).filter(([id]) => viewModel.DeletedTasks.some((left) => String(left) === id)),
    )
    await viewModel.save()
  },
  async finished() {
    if (!kept.length) return
    await download(tasksDownload)
    const back = await Promise.all(kept.splice(0).map(_getTaskModel))
    for (const task of back) if (task) void tell(format(res.FORMATO0FORMATCWasNotDeletedAnotherDeviceHasRecordedMoreOnIt, task.Title), res.OK)
  },
  count: async () => viewModel.DeletedTasks.length,
})

const idsOf = (rows: readonly { ID: string | number }[]): (string | number)[] => rows.map(({ ID }) => ID)

// Whoever saves or deletes a task needn't think of the practice.
watch(tasksChanged, () => {
  void drain(deletedTasks)
  void drain(changedTasks)
})
