import { watch } from 'vue'
import { localText } from '@/core/dates'
import type { Edits } from '@/core/edits'
import { RecordError, tryAddBreadcrumb } from '@/core/errors'
import { session } from '@/core/session'
import { resCode } from '@/core/texts'
import type { TaskRecord } from '@/data/contract/tasks'
import { download, fetchKind, registerOutgoing } from '@/data/exchange'
import { drain, waitingRows, type Selection } from '@/data/outbox'
import { postEncoded } from '@/data/server'
import { read, work, write, type Statement } from '@/data/store'
import { Tasks } from '@/data/tables'
import { tasksChanged } from '@/data/tasks'
import { sendStockFirst } from '../farm/cupboard'
import { permissionByHand, refreshOpenTask, tasksDownload, turn } from './exchange'
import { completeRecordedEvents } from './farmEvents'
import { taskToSend, type TaskRow } from './sending'
import { TaskCompleteInFlightMap } from './state'
import { tasksWereStored } from './store'
import type { Task } from './Task'
import { envelope } from '../user/envelope'

/** Those that the practice has accepted wait for its word, which comes with a download. One that was changed since goes again. */
const ready = (): Selection => ({
  sql: "TaskManagerID = ? AND Complete = 'true' AND coalesce(SyncDate, '') = '' AND (coalesce(Data ->> 'IsServerCompletePending', 0) = 0 OR Dirty = 'true')",
  params: [session.currentUser],
})

const preparations: ((keys: readonly string[]) => Promise<void>)[] = []

/** Told which tasks are about to go up, with what came down before them. What fails keeps none of them here. */
export const prepareSending = (prepare: (typeof preparations)[number]): void => void preparations.push(prepare)

async function prepared(): Promise<void> {
  await fetchKind(tasksDownload)
  const { sql, params } = ready()
  const waiting = await read<{ ID: string }>(`SELECT ID FROM Tasks WHERE ${sql}`, params)
  for (const prepare of preparations) await prepare(waiting.map(({ ID }) => ID)).catch(RecordError)
}

/** Completed tasks with all that was recorded on them, one for each request. */
export const completedTasks = registerOutgoing<TaskRow>({
  operation: 'SyncAllCompleted',
  permission: 'SyncCompleted',
  permissionByHand,
  text: 'SyncingTask',
  turn,
  gather: completeRecordedEvents,
  news: prepared,
  ...waitingRows(Tasks, ready),
  async send([row]) {
    await sendStockFirst()
    const task = await taskToSend(row!)
    tryAddBreadcrumb('SyncAllCompleted', task.getID())
    await whileInFlight(task.getID(), async () => postEncoded('SyncAllCompleted', await encoded([task], { [task.getID()]: editsOf(row!) })))
  },
  async accepted([row]) {
    await write([pendingMark(row!)], '')
    await tasksWereStored()
    // The line may break before the download does it.
    await refreshOpenTask()
  },
  name: ({ Data }) => (JSON.parse(Data) as TaskRecord).Title,
  finished: async () => void (await download(tasksDownload)),
})

const editsOf = ({ Edited }: TaskRow): Edits => JSON.parse(String(Edited ?? '{}')) as Edits

/** The body of an upload of whole tasks. Plain data goes to the worker, which adds what was recorded. */
export function encoded(tasks: readonly Task[], edits: Record<string, Edits>, more: Record<string, string> = {}, corrections?: string): Promise<ArrayBuffer> {
  const going = tasks.map((task) => ({ corrections, key: task.getID(), task: JSON.parse(JSON.stringify(task.completed())) as TaskRecord }))
  const fields = {
    edits: encodeURIComponent(JSON.stringify(edits)),
    userID: session.currentUser,
    isBrisvo: String(session.isBrisvo),
    culture: resCode,
    ...more,
  }
  return work('encodeTasks', envelope({ UserID: session.currentUser }), going, fields)
}

/** Not when a report has gone out meanwhile: the visit goes again with it. */
const pendingMark = ({ ID, DateModified, Edited }: TaskRow): Statement => ({
  sql:
    "UPDATE Tasks SET Data = json_set(Data, '$.IsServerCompletePending', json('true'), '$.Dirty', json('false')), Dirty = 'false', Edited = '{}' WHERE ID = ? AND DateModified = ? AND Edited IS ?",
  params: [ID, DateModified, Edited],
})

/** A slow upload may take longer than a mark that nobody renews. */
async function whileInFlight<T>(key: string, send: () => Promise<T>): Promise<T> {
  const mark = (): void => void TaskCompleteInFlightMap.set(key, localText())
  mark()
  const renewal = setInterval(mark, 60_000)
  try {
    return await send()
  } finally {
    clearInterval(renewal)
    TaskCompleteInFlightMap.delete(key)
  }
}

/** The practice has accepted the task but never said that it has it: sends it once more. */
export async function retryTaskSync(task: Task): Promise<void> {
  await write([{ sql: "UPDATE Tasks SET Data = json_set(Data, '$.IsServerCompletePending', json('false')) WHERE ID = ?", params: [task.getID()] }], '')
  await refreshOpenTask()
  await drain(completedTasks, true)
}

watch(tasksChanged, () => void drain(completedTasks))
