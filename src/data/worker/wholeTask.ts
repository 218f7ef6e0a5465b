import type { CopyName } from '../contract/actions'
import type { Envelope, TaskRecord } from '../contract/tasks'
import { newGuid } from '@/core/ids'
import { ownsAnything } from '../owned'
import { Tasks as table } from '../tables'
import { copiesIn, type TaskCopy } from '../taskRow'
import { readCorrections } from './corrections'
import { readRecorded, type Recorded } from './recorded'
import type { TaskDatabase } from './jobs'
import { lostRecords } from './unreadable'

/** A task that goes up with all that was recorded, by its key. */
export interface Going {
  key: string
  task: TaskRecord
  /** Corrections that wait under this name, in place of what lies on the task. */
  corrections?: string
}

/**
 * The body of an upload of whole tasks. A visit with hundreds of entries has megabytes, which are encoded twice: far from the
 * screen's thread.
 */
export function* encodeTasks(
  database: TaskDatabase,
  envelope: Envelope,
  going: readonly Going[],
  fields: Readonly<Record<string, string>>,
): Generator<void, ArrayBuffer> {
  const copies: Record<string, CopyName> = {}
  const Tasks = going.map((one) => {
    const { recorded, copy } = one.corrections ? readCorrections(database, one.corrections) : ownCopy(database, one)
    copies[one.key] = copy
    return { ...one.task, ...recorded }
  })
  yield
  const taskList = encodeURIComponent(JSON.stringify({ ...envelope, Tasks }))
  yield
  const body = Object.entries({ taskList, copies: encodeURIComponent(JSON.stringify(copies)), ...fields }).map(([name, value]) =>
    `${name}=${encodeURIComponent(value)}`
  )
  return new TextEncoder().encode(body.join('&')).buffer
}

function ownCopy(database: TaskDatabase, going: Going): { recorded: Recorded; copy: CopyName } {
  const recorded = readRecorded(database, going.key)
  return { recorded, copy: { ...nameCopy(database, going, recorded), lost: lostRecords(database) } }
}

/**
 * Before the whole database is copied. What is completed later follows these names: whoever brings the same copy back once more
 * can then tell that the practice has its records.
 */
export function* nameCopies(database: TaskDatabase): Generator<void, void> {
  for (const { ID, Data } of database.query<{ ID: string; Data: string }>(`SELECT ID, Data FROM Tasks WHERE Complete = 'false' AND ${ownsAnything(table)}`)) {
    nameCopy(database, { key: ID, task: JSON.parse(Data) as TaskRecord }, readRecorded(database, ID))
    yield
  }
}

/**
 * Noted before the copy goes, because its answer may be lost: what the practice has can then be told from what others have recorded.
 * One that goes again as it was keeps its name.
 */
function nameCopy(database: TaskDatabase, { key, task: { Complete, DateModified } }: Going, recorded: Recorded): CopyName {
  const [row] = database.query<{ Copies: string | null }>('SELECT Copies FROM Tasks WHERE ID = ?', [key])
  const before = copiesIn(row?.Copies)
  const copy: TaskCopy = Complete ? { recorded, completed: DateModified } : { recorded }
  const [last = ''] = Object.keys(before).slice(-1)
  const isKnown = JSON.stringify({ ...before[last], isHeld: undefined }) === JSON.stringify(copy)
  const name = isKnown ? last : newGuid()
  if (!isKnown) database.run('UPDATE Tasks SET Copies = ? WHERE ID = ?', [JSON.stringify({ ...before, [name]: copy }), key])
  return { name, follows: Object.keys(before).filter((one) => one !== name) }
}
