import type { TaskFields } from '../contract/tasks'
import { upper } from '@/core/ids'
import { ownsAnything } from '../owned'
import { Tasks, type Row } from '../tables'
import { copiesIn } from '../taskRow'
import type { TaskDatabase } from './jobs'
import { isSameRecorded, readRecorded } from './recorded'

type TaskRow = Row<(typeof Tasks)['columns']>

const holdsRecords = ownsAnything(Tasks)

/** The practice has the open visit as it is here. */
function isHeld(database: TaskDatabase, { ID, Copies }: TaskRow): boolean {
  const last = Object.values(copiesIn(Copies)).at(-1)
  return !!last?.isHeld && !!last.recorded && isSameRecorded(last.recorded, readRecorded(database, String(ID)))
}

/** A visit of which the practice doesn't have everything, and whose log-in sends the rest. */
export interface UnsentVisit {
  user: string
  task: TaskFields
}

/** Of everybody who uses the device. What is recorded on an open visit waits for its completion, unless a reset has sent it. */
export function* unsentVisits(database: TaskDatabase, user: string): Generator<void, UnsentVisit[]> {
  const rows = database.query<TaskRow & { holds: number }>(
    `SELECT *, ${holdsRecords} AS holds FROM Tasks WHERE Dirty = 'true' OR (coalesce(SyncDate, '') = '' AND iif(Complete = 'true', coalesce(Data ->> 'IsServerCompletePending', 0) = 0, ${holdsRecords})) ORDER BY Scheduled`,
  )
  return rows.flatMap((row) => {
    const task = JSON.parse(row.Data) as TaskFields
    const isDone = row.Complete === 'true' || (!!row.holds && !isHeld(database, row))
    if (!isDone && row.Dirty !== 'true') return []
    // Whoever planned it for a colleague may send what they have changed.
    return [{ task, user: !isDone && upper(task.CreatedByUserID) === user ? user : upper(String(row.TaskManagerID)) }]
  })
}

/** The practice has these open visits as they are here, unless the office has just deleted one. */
export function* visitsTaken(database: TaskDatabase, keys: readonly string[]): Generator<void, void> {
  for (const ID of keys) {
    const [row] = database.query<TaskRow>('SELECT * FROM Tasks WHERE ID = ? AND Withdrawn IS NULL', [ID])
    const copies = copiesIn(row?.Copies)
    const [last] = Object.keys(copies).slice(-1)
    if (!last) continue
    const Copies = JSON.stringify({ ...copies, [last]: { ...copies[last], isHeld: true } })
    database.run("UPDATE Tasks SET Copies = ?, Dirty = 'false', Edited = '{}', Data = json_set(Data, '$.Dirty', json('false')) WHERE ID = ?", [Copies, ID])
  }
}
