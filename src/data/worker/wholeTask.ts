import type { DataEntryRecord, Envelope, TaskRecord } from '../contract/tasks'
import { readNote } from './notes'
import type { TaskDatabase } from './jobs'

/** What lies beside a task's own record. Each kind that is recorded outside the entries adds its part. */
const parts: Readonly<Record<string, (database: TaskDatabase, key: string) => unknown>> = {
  DataEntries: (database, key) => database.query<{ Data: string }>('SELECT Data FROM DataEntries WHERE UPPER(TaskID) = ? AND json_valid(Data) ORDER BY rowid', [key]).map(({ Data }) => JSON.parse(Data) as DataEntryRecord),
  DeliveryNotes: readNote,
}

export const recordsOf = (database: TaskDatabase, key: string): object => Object.fromEntries(Object.entries(parts).map(([name, read]) => [name, read(database, key)]))

/** A task that goes up with all that was recorded, by its key. */
export interface Going {
  key: string
  task: TaskRecord
}

/**
 * The body of an upload of whole tasks. A visit with hundreds of entries has megabytes, which are encoded twice: far from the
 * screen's thread.
 */
export function* encodeTasks(database: TaskDatabase, envelope: Envelope, going: readonly Going[], fields: Readonly<Record<string, string>>): Generator<void, ArrayBuffer> {
  const Tasks = going.map(({ key, task }) => ({ ...task, ...recordsOf(database, key) }))
  yield
  const taskList = encodeURIComponent(JSON.stringify({ ...envelope, Tasks }))
  yield
  const body = Object.entries({ taskList, ...fields }).map(([name, value]) => `${name}=${encodeURIComponent(value)}`)
  return new TextEncoder().encode(body.join('&')).buffer
}
