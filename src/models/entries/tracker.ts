import { minusDays, startOfToday, type WallTime } from '@/core/dates'
import { emptyGuid, upper } from '@/core/ids'
import { session } from '@/core/session'
import type { TrackedTreatmentDTO, TreatmentTrackerRecord } from '@/data/contract/animals'
import { read } from '@/data/store'
import { DataEntryFormTypes } from '@/static/forms'
import { detach, type Held } from '../notes/detach'
import { dataEntry, payloadOf, storedEntry, type DataEntry } from '../tasks/DataEntry'
import { changeEntries, entriesOf, type EntryChange } from '../tasks/entries'
import type { Task } from '../tasks/Task'
import { updatesIn } from '../treatments/scheduled'

/** A record of the tracker is about many animals, so it names none itself. */
const trackerEntry = (record: TreatmentTrackerRecord, id?: string): DataEntry => dataEntry(DataEntryFormTypes.TreatmentTracker, { UID: emptyGuid(), ID: '', toPayload: () => JSON.stringify(record) }, id)

export const trackerEntries = (task: Task): DataEntry[] => entriesOf(task, DataEntryFormTypes.TreatmentTracker)

/** What other recent visits to the client have said: the practice may not have heard of it yet, and nobody is to treat an animal twice. */
export async function updatesElsewhere(task: Task): Promise<readonly TrackedTreatmentDTO[]> {
  const rows = await read<{ Data: string }>(
    `SELECT DataEntries.Data FROM Tasks CROSS JOIN DataEntries ON UPPER(DataEntries.TaskID) = Tasks.ID
      WHERE TaskManagerID = ? AND Scheduled >= ? AND UPPER(ClientID) = ? AND Tasks.ID <> ? AND json_extract(DataEntries.Data, '$.DataEntryType') = ? ORDER BY DataEntries.DateModified`,
    [session.currentUser, minusDays(startOfToday(), 30), upper(task.ClientID), upper(task.getID()), DataEntryFormTypes.TreatmentTracker],
  )
  return rows.flatMap(({ Data }) => storedEntry(Data)).flatMap(updatesIn)
}

/** Takes what was said of these treatments out of the visit's records. What stays in one is as old as before; an emptied one goes. */
function without(task: Task, treatments: readonly string[]): EntryChange[] {
  const gone = new Set(treatments.map(upper))
  return trackerEntries(task).flatMap((before) => {
    const updates = updatesIn(before)
    const left = updates.filter(({ TreatmentID }) => !gone.has(upper(TreatmentID)))
    if (left.length === updates.length) return []
    if (!left.length) return [{ before }]
    return [{ before, after: Object.assign(trackerEntry({ ...payloadOf<TreatmentTrackerRecord>(before), UpdatedTreatments: left }, before.ID), { DateTimeStamp: before.DateTimeStamp }) }]
  })
}

/** One record for all that was said at a time. It takes the place of what the visit said of the same treatments before: each is charged once. */
export async function saveUpdates(task: Task, EventDate: WallTime, UpdatedTreatments: readonly TrackedTreatmentDTO[]): Promise<void> {
  if (!UpdatedTreatments.length) return
  const after = trackerEntry({ DataEntryID: null, EventDate, UpdatedTreatments: [...UpdatedTreatments], ShowValidationMessage: false })
  // The new one first: what the user has typed on its line of the delivery note stays with that.
  await changeEntries(task, [{ after }, ...without(task, UpdatedTreatments.map(({ TreatmentID }) => TreatmentID))])
}

/** Deletes what was said of a treatment. What it brought onto the delivery note stays there. */
export function deleteTrackedTreatment(task: Task, treatment: string): Promise<void> {
  const held = trackerEntries(task).flatMap((entry) => updatesIn(entry).filter(({ TreatmentID }) => upper(TreatmentID) === upper(treatment)).map(({ AnimalID, TreatmentID }): Held => ({ entry: entry.ID, protocol: AnimalID, step: TreatmentID })))
  return changeEntries(task, without(task, [treatment]), (note) => detach(note, held))
}
