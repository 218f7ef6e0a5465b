import { dayjs, dayStart, localText, readDate, sameDay, type WallTime } from '@/core/dates'
import { choose } from '@/core/dialogs'
import { updateCurrentDateTime } from '@/core/entryState'
import { session } from '@/core/session'
import { format, res } from '@/core/texts'
import { dayInWords } from '@/core/units'
import type { AnimalForm } from '@/models/entries/AnimalForm'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { expectedDate } from '@/models/tasks/state'
import { saveTask } from '@/models/tasks/store'
import type { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'

/** Hours after which work from the day before no longer goes on. */
const longestNight = 12

/** Today, or so late yesterday that the same work may still go on. */
export function isLately(date: WallTime): boolean {
  const hours = dayjs().diff(readDate(date), 'hour', true)
  return sameDay(date, localText()) || (hours >= 0 && hours < longestNight)
}

/** The clock has given an entry its day, and not long ago. */
export const isOfNow = (entry: DataEntry, { EventDate } = payloadOf<AnimalForm>(entry)): boolean =>
  isLately(entry.DateTimeStamp) && sameDay(EventDate, entry.DateTimeStamp)

/** A visit planned for another day takes place now, or its notes are written up later. */
type VisitDay = 'now' | 'then'

/** A delivery note has the day on which it was begun, also where the visit is written up later. */
const tellsNow = (entry: DataEntry): boolean => entry.DataEntryType !== DataEntryFormTypes.Billing && isOfNow(entry)

const answers = new WeakMap<Task, VisitDay>()

/** Which of both it is. Where the dates leave that open, the user is asked once; null when they go back. */
export async function dayOfVisit(task: Task): Promise<VisitDay | null> {
  const known = task.Unscheduled ? '' : expectedDate(task)
  if (!known || isLately(known)) return 'now'
  const day = answers.get(task) ?? (task.DataEntries.some(tellsNow) ? 'now' : await askDay(task, known))
  if (day) answers.set(task, day)
  return day
}

/** The user has said so, or has recorded something by the clock, on a visit that was planned for another day. */
export const isHeldNow = (task: Task): boolean => answers.get(task) === 'now'

async function askDay(task: Task, known: WallTime): Promise<VisitDay | null> {
  const date = readDate(known)!
  const day = dayInWords(date.toDate())
  const isToCome = date.isAfter(dayjs())
  const question = session.isBrisvo ? res.PlannedForFORMATO0FORMATCWhenIsThisVisit : res.PlannedForFORMATO0FORMATCWhenIsThisEvent
  const answer = await choose(format(question, day), [res.Today, ...(isToCome ? [] : [day]), res.Cancel])
  if (answer === 0) {
    if (!task.ActualStartDate) await saveTask(task, { ScheduledStartDate: localText() })
    return 'now'
  }
  if (answer !== 1 || isToCome) return null
  // The hour of the arrival isn't that of the treatments.
  updateCurrentDateTime(dayStart(known))
  return 'then'
}
