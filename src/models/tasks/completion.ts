import { watch } from 'vue'
import { dayjs, localText } from '@/core/dates'
import type { Edits } from '@/core/edits'
import { tryAddBreadcrumb } from '@/core/errors'
import { session } from '@/core/session'
import { libraryCulture } from '@/core/texts'
import type { Offered } from '@/data/contract/actions'
import type { TaskRecord } from '@/data/contract/tasks'
import { download, fetchKind, registerLoader, registerOutgoing } from '@/data/exchange'
import { editRecord } from '@/data/fields'
import { drain } from '@/data/outbox'
import { postEncoded } from '@/data/server'
import { read, work, write, type Statement } from '@/data/store'
import { Tasks, type Row, type Table } from '@/data/tables'
import { tasksChanged } from '@/data/tasks'
import { settings } from '@/data/user/settings'
import { _getClient } from '../clients/store'
import { refreshOpenTask, tasksDownload, turn } from './exchange'
import { TaskCompleteInFlightMap } from './state'
import { tasksWereStored } from './store'
import { Task } from './Task'
import { envelope } from '@/models/user/envelope'

type TaskRow = Row<(typeof Tasks)['columns']>

/** Those that the practice has accepted wait for its word, which comes with a download. One that was changed since goes again. */
const ready = "TaskManagerID = ?1 AND Complete = 'true' AND coalesce(SyncDate, '') = '' AND (coalesce(Data ->> 'IsServerCompletePending', 0) = 0 OR Dirty = 'true')"

/** Completed tasks with all that was recorded on them, one for each request. */
export const completedTasks = registerOutgoing<TaskRow>({
  operation: 'SyncAllCompleted',
  permission: 'SyncCompleted',
  text: 'SyncingTask',
  turn,
  news: () => fetchKind(tasksDownload),
  next: (refused) => read(`SELECT * FROM Tasks WHERE ${ready} AND ID NOT IN (SELECT value FROM json_each(?2)) ORDER BY rowid LIMIT 1`, [session.currentUser, JSON.stringify(refused)]),
  async send([row]) {
    await write([offering(row!)], '')
    const task = await completedTask(row!)
    tryAddBreadcrumb('SyncAllCompleted', task.getID())
    await whileInFlight(task.getID(), async () => postEncoded('SyncAllCompleted', await encoded([task], { [task.getID()]: editsOf(row!) }, offeredBefore(row!))))
  },
  async accepted([row]) {
    await write([pendingMark(row!)], '')
    await tasksWereStored()
    // The line may break before the download does it.
    await refreshOpenTask()
  },
  finished: async () => void (await download(tasksDownload)),
  async count() {
    const [row] = await read<{ count: number }>(`SELECT count(*) AS count FROM Tasks WHERE ${ready}`, [session.currentUser])
    return row?.count ?? 0
  },
})

const editsOf = ({ Edited }: TaskRow): Edits => JSON.parse(String(Edited ?? '{}')) as Edits

function offeredBefore({ ID, Offered }: TaskRow): { offered: string } {
  const offered: Offered = { [String(ID)]: Object.keys(JSON.parse(String(Offered ?? '{}')) as object) }
  return { offered: encodeURIComponent(JSON.stringify(offered)) }
}

async function completedTask({ Data }: TaskRow): Promise<Task> {
  const task = new Task(JSON.parse(Data) as TaskRecord)
  task.Client = task.ClientID ? await _getClient(task.ClientID) : null
  return task
}

/** The body of an upload of whole tasks. Plain data goes to the worker, which adds what was recorded. */
export function encoded(tasks: readonly Task[], edits: Record<string, Edits>, more: Record<string, string> = {}): Promise<ArrayBuffer> {
  const going = tasks.map((task) => ({ key: task.getID(), task: JSON.parse(JSON.stringify(task.completed())) as TaskRecord }))
  const fields = { edits: encodeURIComponent(JSON.stringify(edits)), userID: session.currentUser, isBrisvo: String(session.isBrisvo), culture: libraryCulture(), ...more }
  return work('encodeTasks', envelope({ UserID: session.currentUser }), going, fields)
}

/** Before it goes, because its answer may be lost: what comes back later can then be told from somebody else's completion. */
const offering = ({ ID, Data, DateModified }: TaskRow): Statement => ({
  sql: "UPDATE Tasks SET Offered = json_patch(coalesce(Offered, '{}'), json_object(?, ?)) WHERE ID = ?",
  params: [(JSON.parse(Data) as TaskRecord).DateTimeComplete ?? '', DateModified, ID],
})

/** Not when a report has gone out meanwhile: the visit goes again with it. */
const pendingMark = ({ ID, DateModified, Edited }: TaskRow): Statement => ({
  sql: "UPDATE Tasks SET Data = json_set(Data, '$.IsServerCompletePending', json('true'), '$.Dirty', json('false')), Dirty = 'false', Edited = '{}' WHERE ID = ? AND DateModified = ? AND Edited IS ?",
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

/** Farmers needn't complete their events: those of yesterday and before go by themselves. */
async function completeDueEvents(): Promise<void> {
  if (session.isBrisvo || !settings.AutoSync) return
  const due = await read<{ ID: string }>("SELECT ID FROM Tasks WHERE TaskManagerID = ? AND Complete = 'false' AND Scheduled < ?", [session.currentUser, localText(dayjs().subtract(1, 'day'))])
  if (!due.length) return
  await write(due.map(({ ID }) => editRecord(Tasks as unknown as Table, ID, { Complete: true }, ['Complete'], { Complete: true })))
  for (const { ID } of due) tryAddBreadcrumb('Auto Complete Task', ID)
  await tasksWereStored()
}

registerLoader(completeDueEvents)
