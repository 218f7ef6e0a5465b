import { calendarDays, dayEnd, dayStart, isLater, long, minusDays, type WallTime } from '@/core/dates'
import { ask } from '@/core/dialogs'
import { updateCurrentDateTime } from '@/core/entryState'
import { format, res } from '@/core/texts'
import { numberOf } from '@/models/clients/names'
import { madeFor } from '@/models/entries/AnimalForm'
import { timeOn } from '@/models/entries/children'
import { VetTech_Wrap, type StoredAnimal } from '@/models/entries/herdVisit/herdVisit'
import { dataEntry, payloadOf, type DataEntry, type EntryChange } from '@/models/tasks/DataEntry'
import { changeEntries, inTaskTurn } from '@/models/tasks/entries'
import { herdVisitEntries } from '@/models/tasks/herdVisitStore'
import type { Task } from '@/models/tasks/Task'
import { isHeldNow, isLately } from '@/logic/tasks/visitDay'

const datesIn = ({ CalvingDate = [], HeatService = [], DryOff = [], Scanning = [] }: StoredAnimal): (WallTime | undefined)[] => [
  ...CalvingDate.map(({ CalveDate }) => CalveDate),
  ...HeatService.flatMap(({ ServiceDate, HeatDate }) => [ServiceDate, HeatDate]),
  ...DryOff.map(({ DryOffDate }) => DryOffDate),
  ...Scanning.flatMap(({ CalvingDates = [], ServiceDates = [], HeatDates = [] }) => [...CalvingDates, ...ServiceDates, ...HeatDates]),
]

/** Those whose calving or service would come after the visit. The user may know better: nothing is refused. */
async function agreesToEventsAfter(task: Task, day: WallTime): Promise<boolean> {
  const cows = herdVisitEntries(task).map((entry) => payloadOf<StoredAnimal>(entry)).filter((cow) => datesIn(cow).some((date) => isLater(date, day)))
  const names = cows.map(({ Animal: { ManagementID, ID } }) => numberOf({ ManagementID, AnimalID: ID })).join(', ')
  return !names || ask(format(res.FORMATO0FORMATCHaveEventsAfterFORMATO1FORMATCMoveTheVisitAllTheSame, names, long(day) ?? ''), res.OK, res.Cancel)
}

/** The visit took place on another day: so did all that was recorded on it, and what follows counts for that day too. What was recorded past midnight stays past midnight. */
export async function moveHerdVisit(task: Task, day: WallTime): Promise<void> {
  if (!(await agreesToEventsAfter(task, day))) return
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
