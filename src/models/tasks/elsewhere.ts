import { minusDays, startOfToday } from '@/core/dates'
import { upper } from '@/core/ids'
import { session } from '@/core/session'
import { read } from '@/data/store'
import { storedEntry, type DataEntry } from './DataEntry'
import type { Task } from './Task'

/** The entries of a type on the user's other visits to the client in the last month, the oldest first: the practice may not have heard of them yet. */
export async function entriesElsewhere(task: Task, type: number): Promise<DataEntry[]> {
  const rows = await read<{ Data: string }>(
    `SELECT DataEntries.Data FROM Tasks CROSS JOIN DataEntries ON UPPER(DataEntries.TaskID) = Tasks.ID
      WHERE TaskManagerID = ? AND Scheduled >= ? AND UPPER(ClientID) = ? AND Tasks.ID <> ? AND json_extract(DataEntries.Data, '$.DataEntryType') = ? ORDER BY DataEntries.DateModified`,
    [session.currentUser, minusDays(startOfToday(), 30), upper(task.ClientID), upper(task.getID()), type],
  )
  return rows.flatMap(({ Data }) => storedEntry(Data))
}
