import { calendarDays, minusDays, type WallTime } from '@/core/dates'
import { updateCurrentDateTime } from '@/core/entryState'
import { VetTech_Wrap } from '@/models/entries/herdVisit'
import { dataEntry, payloadOf, type DataEntry, type EntryChange } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { animalsOf } from '@/models/tasks/herdVisitStore'
import type { Task } from '@/models/tasks/Task'

/** What was recorded past midnight stays past midnight. */
export const moveAlong = (record: VetTech_Wrap, from: WallTime, to: WallTime): void => record.moveTo(minusDays(record.EventDate, calendarDays(to, from) ?? 0) ?? to)

/** The visit took place on another day: so did all that was recorded on it, and what follows counts for that day too. */
export async function moveHerdVisit(task: Task, day: WallTime): Promise<void> {
  updateCurrentDateTime(day)
  const from = task.HerdVisit.EventDate ?? day
  function moved(before: DataEntry): EntryChange {
    const record = new VetTech_Wrap(payloadOf(before))
    moveAlong(record, from, day)
    return { before, after: dataEntry(before.DataEntryType, record, before.ID) }
  }
  const animals = animalsOf(task)
  if (animals.length) await changeEntries(task, animals.map(moved))
}
