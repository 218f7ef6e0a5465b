import { shallowRef } from 'vue'
import { minusDays, startOfToday } from '@/core/dates'
import { upper } from '@/core/ids'
import { session } from '@/core/session'
import type { Value } from '@/data/statements'
import { read } from '@/data/store'
import { storedEntry, type DataEntry } from './DataEntry'
import type { Task } from './Task'

/** Those on the user's visits to a client in the last month, the oldest first. */
async function entriesFor(ClientID: string, condition: string, ...params: Value[]): Promise<DataEntry[]> {
  const rows = await read<{ Data: string }>(
    `SELECT DataEntries.Data FROM Tasks CROSS JOIN DataEntries ON UPPER(DataEntries.TaskID) = Tasks.ID
      WHERE TaskManagerID = ? AND Scheduled >= ? AND UPPER(ClientID) = ? AND ${condition} ORDER BY DataEntries.DateModified`,
    [session.currentUser, minusDays(startOfToday(), 30), upper(ClientID), ...params],
  )
  return rows.flatMap(({ Data }) => storedEntry(Data))
}

/** The entries of a type on other visits to the client: the practice may not have heard of them yet. */
export const entriesElsewhere = (task: Task, type: number): Promise<DataEntry[]> =>
  entriesFor(task.ClientID, "Tasks.ID <> ? AND json_extract(DataEntries.Data, '$.DataEntryType') = ?", upper(task.getID()), type)

/** What waits on this device: no animal's own record tells of it. `besides`: a visit that is left out. */
export const entriesWaiting = (ClientID: string, besides = ''): Promise<DataEntry[]> =>
  entriesFor(ClientID, "coalesce(SyncDate, '') = '' AND Tasks.ID <> ?", upper(besides))

/** The same for the open visit, without its own. */
export const waitingElsewhere = shallowRef<readonly DataEntry[]>([])
