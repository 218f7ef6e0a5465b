import { shallowRef } from 'vue'
import { minusDays, startOfToday } from '@/core/dates'
import { upper } from '@/core/ids'
import { session } from '@/core/session'
import { ownsAnything } from '@/data/owned'
import { read } from '@/data/store'
import { Tasks } from '@/data/tables'
import { storedEntry, type DataEntry } from './DataEntry'
import { _getTaskModel } from './store'
import type { Task } from './Task'

/** The user's other visits to a client in the last month. */
const lately = 'TaskManagerID = ? AND Scheduled >= ? AND UPPER(ClientID) = ? AND Tasks.ID <> ?'
const latelyFor = (ClientID: string, besides: string): string[] => [session.currentUser, minusDays(startOfToday(), 30)!, upper(ClientID), upper(besides)]

/** The entries of a type on other visits to the client, the oldest first: the practice may not have heard of them yet. */
export async function entriesElsewhere(task: Task, type: number): Promise<DataEntry[]> {
  const rows = await read<{ Data: string }>(
    `SELECT DataEntries.Data FROM Tasks CROSS JOIN DataEntries ON UPPER(DataEntries.TaskID) = Tasks.ID
      WHERE ${lately} AND json_extract(DataEntries.Data, '$.DataEntryType') = ? ORDER BY DataEntries.DateModified`,
    [...latelyFor(task.ClientID, task.getID()), type],
  )
  return rows.flatMap(({ Data }) => storedEntry(Data))
}

/**
 * What no animal's own record tells yet: it waits on this device, or its visit was completed after the herd last came. `besides`: a visit
 * that is left out.
 */
export async function entriesWaiting(ClientID: string, besides = ''): Promise<DataEntry[]> {
  const rows = await read<{ ID: string }>(
    `SELECT ID FROM Tasks WHERE ${lately} AND ${ownsAnything(Tasks)} AND (coalesce(SyncDate, '') = ''
      OR Data ->> 'DateTimeComplete' > coalesce((SELECT Data ->> 'LastGetAnimals' FROM Clients WHERE UPPER(Clients.ID) = UPPER(Tasks.ClientID)), ''))`,
    latelyFor(ClientID, besides),
  )
  const visits = await Promise.all(rows.map(({ ID }) => _getTaskModel(ID)))
  return visits.flatMap((visit) => visit?.DataEntries ?? [])
}

/** The same for the open visit, without its own. */
export const waitingElsewhere = shallowRef<readonly DataEntry[]>([])
