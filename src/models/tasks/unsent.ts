import { dayjs, localText, short } from '@/core/dates'
import type { Edits } from '@/core/edits'
import { RecordError, tryAddBreadcrumb } from '@/core/errors'
import { appVersion, session } from '@/core/session'
import type { TaskFields } from '@/data/contract/tasks'
import { editsOf } from '@/data/fields'
import { fetchKind, sendAll, unsentOfAll, type Unsent } from '@/data/exchange'
import { countWaiting, inTurn, waiting } from '@/data/outbox'
import { ownsAnything } from '@/data/owned'
import { post, postEncoded, ServerFailure } from '@/data/server'
import { isStoreBlocked, read, work } from '@/data/store'
import { Tasks } from '@/data/tables'
import { untilOffline } from '@/data/user/login'
import { permissions } from '@/data/user/permissions'
import { encoded } from './completion'
import { letGo, tasksDownload, turn } from './exchange'
import { expectedDate } from './state'
import { _getTaskModel } from './store'
import type { Task } from './Task'
import { viewModel } from '../user/TaskManager'

const table = Tasks
const fetchTasks = (): Promise<void> => insist(() => inTurn(turn, () => fetchKind(tasksDownload)))

/** What only this device has, whoever recorded it; null when its records can't be read. */
export async function unsent(): Promise<Unsent[] | null> {
  if (isStoreBlocked()) return null
  try {
    const visits = await work('unsentVisits', session.currentUser)
    return [...visits.map(({ user, task }) => ({ user, name: nameOf(task) })), ...(await unsentOfAll())]
  } catch (failure) {
    RecordError(failure)
    return null
  }
}

const nameOf = (task: TaskFields): string => [task.Title, task.ClientName, short(expectedDate(task))].filter(Boolean).join(', ')

/** The user's records, those on open visits too: the next log-in brings them back. */
export async function sendEverything(): Promise<void> {
  if (!permissions?.getPermission('ResetSync', permissions.Login)) throw new ServerFailure('ResetSync', 0, 'network')
  // Nobody should wait until every queue has found out that the line is dead.
  await insist(() => post('GetSolutions', {}, { timeout: untilOffline }))
  await sendWaiting()
  await fetchTasks()
  await replaceWithdrawn()
  tryAddBreadcrumb('ResetSync')
  const taken = await sendVisits(await openVisits())
  // It doesn't take what it has given to somebody else in this very moment: that goes on here.
  await fetchTasks()
  await work('visitsTaken', taken)
}

const attempts = 3

/** A bad line loses some answers, and a reset needs several. */
async function insist<T>(request: () => Promise<T>, left = attempts): Promise<T> {
  try {
    return await request()
  } catch (failure) {
    if (left > 1 && failure instanceof ServerFailure && failure.reason === 'network') return insist(request, left - 1)
    throw failure
  }
}

async function sendWaiting(): Promise<void> {
  for (let time = 0; time < attempts; time++) {
    await sendAll()
    await countWaiting()
    if (!waiting.value) return
  }
}

/** The practice takes no open visit that the office has deleted: what was recorded on it goes on in one of its own. */
async function replaceWithdrawn(): Promise<void> {
  const rows = await read<{ ID: string }>("SELECT ID FROM Tasks WHERE TaskManagerID = ? AND Complete = 'false' AND Withdrawn = 'true'", [session.currentUser])
  if (rows.length) await letGo(rows.map(({ ID }) => ID))
}

/** Completed ones have a queue of their own. */
async function openVisits(): Promise<Task[]> {
  const rows = await read<{ ID: string }>(
    `SELECT ID FROM Tasks WHERE TaskManagerID = ? AND Complete = 'false' AND coalesce(SyncDate, '') = '' AND (DateModified > ? OR ${ownsAnything(table)})`,
    [session.currentUser, localText(dayjs().subtract(1, 'year'))],
  )
  const tasks = await Promise.all(rows.map(({ ID }) => _getTaskModel(ID)))
  return tasks.filter((task) => task !== null)
}

/**
 * What has waited has gone before. The copies bring what was recorded, and nothing else of their visits: the office or the vet's other
 * device may be changing those at this moment.
 */
async function editsOn(visits: readonly Task[]): Promise<Record<string, Edits>> {
  const rows = await read<{ ID: string; Edited: string | null }>('SELECT ID, Edited FROM Tasks WHERE ID IN (SELECT value FROM json_each(?))', [
    JSON.stringify(visits.map((visit) => visit.getID())),
  ])
  const recorded = JSON.parse(editsOf(['DataEntries'])) as Edits
  return Object.fromEntries(rows.map(({ ID, Edited }) => [ID, { ...(JSON.parse(Edited ?? '{}') as Edits), ...recorded }]))
}

/** Gives the keys of those that the practice accepts. One that it refuses keeps no other here. */
async function sendVisits(visits: readonly Task[]): Promise<string[]> {
  try {
    const body = await encoded(visits, await editsOn(visits), {
      practiceID: viewModel.PracticeID,
      deviceID: encodeURIComponent(viewModel.Device),
      version: appVersion(),
    })
    await insist(() => postEncoded('ResetSync', body))
    return visits.map((visit) => visit.getID())
  } catch (failure) {
    if (!(failure instanceof ServerFailure && failure.isFinal)) throw failure
    const taken: string[] = []
    if (visits.length > 1) { for (const visit of visits) taken.push(...(await sendVisits([visit]))) }
    return taken
  }
}
