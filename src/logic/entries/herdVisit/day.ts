import { calendarDays, dayEnd, dayStart, minusDays, type WallTime } from '@/core/dates'
import { updateCurrentDateTime } from '@/core/entryState'
import { madeFor } from '@/models/entries/AnimalForm'
import { timeOn } from '@/models/entries/children'
import { VetTech_Wrap } from '@/models/entries/herdVisit/herdVisit'
import { dataEntry, payloadOf, type DataEntry, type EntryChange } from '@/models/tasks/DataEntry'
import { changeEntries, inTaskTurn } from '@/models/tasks/entries'
import { herdVisitEntries } from '@/models/tasks/herdVisitStore'
import type { Task } from '@/models/tasks/Task'
import { isHeldNow, isLately } from '@/logic/tasks/visitDay'

/** The visit took place on another day: so did all that was recorded on it, and what follows counts for that day too. What was recorded past midnight stays past midnight. */
export async function moveHerdVisit(task: Task, day: WallTime): Promise<void> {
  updateCurrentDateTime(day)
  // What was being entered is stored first.
  await inTaskTurn(async () => {})
  const days = calendarDays(day, task.HerdVisit.EventDate ?? day) ?? 0
  function moved(before: DataEntry): EntryChange {
    const record = madeFor(before.DataEntryType, () => new VetTech_Wrap(payloadOf(before)))
    record.moveTo(timeOn(minusDays(record.EventDate, days) ?? day, record.EventDate, before))
    return { before, after: dataEntry(before.DataEntryType, record, before.ID) }
  }
  const animals = herdVisitEntries(task)
  if (days && animals.length) await changeEntries(task, animals.map(moved))
}

/** A day that was chosen for the visit holds for its next animals too when the app has been closed in between. Records of such a day have no hour. */
export function goOnWithDay(task: Task): void {
  const { EventDate } = task.HerdVisit
  const last = herdVisitEntries(task).at(-1)
  const isChosen = !!EventDate && EventDate === dayEnd(EventDate)
  if (isChosen && last && isLately(last.DateTimeStamp) && !isHeldNow(task)) updateCurrentDateTime(dayStart(EventDate))
}
