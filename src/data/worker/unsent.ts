import type { TaskFields } from '../contract/tasks'
import { upper } from '@/core/ids'
import { ownsAnything } from '../owned'
import { Tasks, type Row, type Table } from '../tables'
import type { TaskDatabase } from './jobs'
import { readRecorded } from './recorded'

type TaskRow = Row<(typeof Tasks)['columns']>

const holdsRecords = ownsAnything(Tasks as unknown as Table)
const recorded = (database: TaskDatabase, { ID }: Pick<TaskRow, 'ID'>): string => JSON.stringify(readRecorded(database, String(ID)))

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
    const isDone = row.Complete === 'true' || (!!row.holds && row.Received !== recorded(database, row))
    if (!isDone && row.Dirty !== 'true') return []
    // Whoever planned it for a colleague may send what they have changed.
    return [{ task, user: !isDone && upper(task.CreatedByUserID) === user ? user : upper(String(row.TaskManagerID)) }]
  })
}

/** The practice has these open visits as they are here, unless the office has just deleted one. */
export function* visitsTaken(database: TaskDatabase, keys: readonly string[]): Generator<void, void> {
  for (const ID of keys) {
    database.run("UPDATE Tasks SET Received = ?, Dirty = 'false', Edited = '{}', Data = json_set(Data, '$.Dirty', json('false')) WHERE ID = ? AND Withdrawn IS NULL", [recorded(database, { ID }), ID])
  }
}
