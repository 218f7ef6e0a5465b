import { toRaw } from 'vue'
import type { WallTime } from '@/core/dates'
import { emptyGuid, sameId, upper } from '@/core/ids'
import type { TrackedTreatmentDTO, TreatmentTrackerRecord } from '@/data/contract/animals'
import { DataEntryFormTypes } from '@/static/forms'
import { detach, type Held } from '../notes/detach'
import { dataEntry, payloadOf, type DataEntry } from '../tasks/DataEntry'
import { entriesElsewhere } from '../tasks/elsewhere'
import { changeEntries, entriesOf, type EntryChange } from '../tasks/entries'
import type { Task } from '../tasks/Task'
import { latestUpdates, updatesIn } from './scheduled'

/** A record of the tracker is about many animals, so it names none itself. */
const trackerEntry = (record: TreatmentTrackerRecord, id?: string): DataEntry =>
  dataEntry(DataEntryFormTypes.TreatmentTracker, { UID: emptyGuid(), ID: '', toPayload: () => JSON.stringify(record) }, id)

export const trackerEntries = (task: Task): DataEntry[] => entriesOf(task, DataEntryFormTypes.TreatmentTracker)

/** What other recent visits to the client have said: the practice may not have heard of it yet, and nobody is to treat an animal twice. */
export const updatesElsewhere = async (task: Task): Promise<readonly TrackedTreatmentDTO[]> =>
  (await entriesElsewhere(task, DataEntryFormTypes.TreatmentTracker)).flatMap(updatesIn)

const elsewhere = new WeakMap<Task, ReturnType<typeof latestUpdates>>()

/** The same for a report, which has read it before. */
export const saidElsewhere = (task: Task): ReturnType<typeof latestUpdates> => elsewhere.get(toRaw(task)) ?? new Map()
export const readElsewhere = async (task: Task): Promise<void> => void elsewhere.set(toRaw(task), latestUpdates(await updatesElsewhere(task)))

/** An emptied record goes. */
const changeTo = (before: DataEntry, UpdatedTreatments: TrackedTreatmentDTO[]): EntryChange =>
  UpdatedTreatments.length ? { before, after: trackerEntry({ ...payloadOf<TreatmentTrackerRecord>(before), UpdatedTreatments }, before.ID) } : { before }

/** What is said anew of a treatment takes the place of what the visit said of it before, in the record where that stands: recording it is charged once. The rest goes into one record. */
export async function saveUpdates(task: Task, EventDate: WallTime, said: readonly TrackedTreatmentDTO[]): Promise<void> {
  const updates = latestUpdates(said)
  const left = new Map(updates)
  function newest(before: TrackedTreatmentDTO): TrackedTreatmentDTO[] {
    const key = upper(before.TreatmentID)
    const now = updates.has(key) ? left.get(key) : before
    left.delete(key)
    return now ? [now] : []
  }
  const replaced = trackerEntries(task).filter((entry) => updatesIn(entry).some(({ TreatmentID }) => updates.has(upper(TreatmentID)))).map((before) =>
    changeTo(before, updatesIn(before).flatMap(newest))
  )
  const added = left.size
    ? [{ after: trackerEntry({ DataEntryID: null, EventDate, UpdatedTreatments: [...left.values()], ShowValidationMessage: false }) }]
    : []
  if (updates.size) await changeEntries(task, [...replaced, ...added])
}

/** Takes what was said of a treatment out of the visit's records. What stays in one is as old as before. */
const without = (task: Task, treatment: string): EntryChange[] =>
  trackerEntries(task).filter((entry) => updatesIn(entry).some(({ TreatmentID }) => sameId(TreatmentID, treatment))).map((before) => {
    const { after } = changeTo(before, updatesIn(before).filter(({ TreatmentID }) => !sameId(TreatmentID, treatment)))
    return { before, after: after && Object.assign(after, { DateTimeStamp: before.DateTimeStamp }) }
  })

/** Deletes what was said of a treatment. What it brought onto the delivery note stays there. */
export function deleteTrackedTreatment(task: Task, treatment: string): Promise<void> {
  const held = trackerEntries(task).flatMap((entry) =>
    updatesIn(entry).filter(({ TreatmentID }) => upper(TreatmentID) === upper(treatment)).map(({ AnimalID, TreatmentID }): Held => ({
      entry: entry.ID,
      protocol: AnimalID,
      step: TreatmentID,
    }))
  )
  return changeEntries(task, without(task, treatment), (note) => detach(note, held))
}
