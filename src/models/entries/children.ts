import { sameDay } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import { dataEntry, entryKey, payloadOf, type DataEntry } from '../tasks/DataEntry'
import { findDataEntry, type EntryChange } from '../tasks/entries'
import type { Task } from '../tasks/Task'
import type { AnimalForm, ChildDataEntry } from './AnimalForm'

// A treatment that was added from another form is an entry of its own. The other one holds a link to it.

/** Some forms take no children, and store no list of them. */
type Parent = Pick<AnimalForm, 'UID' | 'ID' | 'ManagementID' | 'EventDate'> & Partial<Pick<AnimalForm, 'ChildDataEntries'>>

/** An entry with another payload. */
export const rewritten = (entry: DataEntry, payload: Pick<AnimalForm, 'UID' | 'ID'>): EntryChange => ({
  before: entry,
  after: dataEntry(entry.DataEntryType, { UID: payload.UID, ID: payload.ID, toPayload: () => JSON.stringify(payload) }, entry.ID),
})

/** Its children go where it goes: to another animal, to another day. */
export const followingParent = (task: Task, { UID, ID, ManagementID, EventDate, ChildDataEntries = [] }: Parent): EntryChange[] =>
  ChildDataEntries.flatMap(({ DataEntryID }) => {
    const child = DataEntryID && findDataEntry(task, DataEntryID)
    if (!child) return []
    const payload = payloadOf<AnimalForm>(child)
    const day = sameDay(payload.EventDate, EventDate) ? payload.EventDate : EventDate
    const isThere = sameId(payload.UID, UID) && payload.ID === ID && payload.EventDate === day
    return isThere ? [] : [rewritten(child, { ...payload, UID, ID, ManagementID, EventDate: day } as AnimalForm)]
  })

/** Takes the links to deleted entries away. */
export function unlinking(task: Task, ...deleted: readonly DataEntry[]): EntryChange[] {
  const gone = new Set(deleted.map(entryKey))
  // Reading the text spares parsing hundreds of records.
  return task.DataEntries.filter((entry) => !gone.has(entryKey(entry)) && /"DataEntryID"\s*:\s*"/.test(entry.Payload)).flatMap((entry) => {
    const payload = payloadOf<AnimalForm>(entry)
    const left = (payload.ChildDataEntries ?? []).filter((link: ChildDataEntry) => !gone.has(upper(link.DataEntryID)))
    return left.length === payload.ChildDataEntries?.length ? [] : [rewritten(entry, { ...payload, ChildDataEntries: left } as AnimalForm)]
  })
}
