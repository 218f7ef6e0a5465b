import { shallowReactive } from 'vue'
import { dayjs, isLater, localText, readDate, sameDay, type UtcTime, type WallTime } from '@/core/dates'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { TryParseFloat, TryParseInt } from '@/core/values'
import { countedRows, type RecordCounts } from '@/data/recorded'
import { taskKey } from '@/data/taskRow'
import type { TaskFields, TaskRecord } from '@/data/contract/tasks'
import { settings } from '@/data/user/settings'
import { DataEntryFormTypes } from '@/static/forms'
import { payloadOf, type DataEntry } from './DataEntry'

// What state a task is in, for the lines of a list and for the open task alike.

type Dated = Pick<TaskFields, 'Unscheduled' | 'OverdueDateTime' | 'ScheduledStartDate'>
type Sent = Pick<TaskFields, 'ID' | 'Brisvo' | 'SyncDate' | 'IsServerCompletePending'>

export interface TaskState extends Dated, Sent, Pick<TaskFields, 'Complete' | 'DateTimeComplete' | 'DateModified'> {
  counts: RecordCounts
  /** When something was recorded last, as the device knew it when it read the task. */
  lastRecorded: WallTime | null
  /** Of the client, once the device has them. */
  herd: { Animals: number; LastGetAnimals: WallTime | null } | null
}

/** The day and time that a task goes by: when it is due, or when it is planned. */
export const referenceDate = (task: Dated): WallTime => (task.Unscheduled && task.OverdueDateTime) || task.ScheduledStartDate

/** When somebody arrived, or is expected. What is recorded may say otherwise: see `visitDate`. */
export const expectedDate = ({ ActualStartDate, ...task }: Dated & Pick<TaskFields, 'ActualStartDate'>): WallTime => ActualStartDate || referenceDate(task)

/** A visit with what was recorded on it, on the device or at the practice. */
export interface RecordedVisit extends Partial<Pick<TaskRecord, 'ActualStartDate' | 'DateTimeComplete' | 'ScheduledStartDate' | 'Unscheduled'>> {
  DataEntries: readonly Pick<DataEntry, 'DataEntryType' | 'DateTimeStamp' | 'Payload'>[]
  Note: { readonly Products: readonly object[] } | null
}

/** A disease may have been seen before the visit, and a note is begun when it is written. */
const ownDays: readonly number[] = [DataEntryFormTypes.SyndromicSurveillance, DataEntryFormTypes.Billing]

/**
 * When a visit took place, for all papers, reports and histories: at the arrival, else on the day of its first record, whenever it was planned or
 * written down. Today, while there is neither.
 */
export function visitDate({ ActualStartDate, ScheduledStartDate, Unscheduled, DateTimeComplete, DataEntries, Note }: RecordedVisit): WallTime {
  if (ActualStartDate) return ActualStartDate
  for (const entry of DataEntries) {
    const { EventDate } = payloadOf<{ EventDate?: WallTime }>(entry as DataEntry)
    const isVisits = !ownDays.includes(entry.DataEntryType) || (!Unscheduled && sameDay(EventDate, ScheduledStartDate))
    // What is to be done later was planned on the visit.
    if (isVisits && readDate(EventDate)) return isLater(EventDate, entry.DateTimeStamp) ? entry.DateTimeStamp : EventDate!
  }
  // Added by hand, without any animal.
  const [added] = ((Note?.Products ?? []) as { CreatedDate?: UtcTime }[]).map(({ CreatedDate }) => readDate(CreatedDate)).filter((date) => !!date).sort((
    one,
    other,
  ) => one.diff(other))
  return (added && localText(added)) || DataEntries[0]?.DateTimeStamp || DateTimeComplete || localText()
}

/** The planned end; null without a duration. */
export function estimatedEnd(task: Dated & Pick<TaskFields, 'DurationType' | 'DurationValue'>): WallTime | null {
  const unit = units[String(task.DurationType)]
  const start = readDate(referenceDate(task))
  return unit && start && task.DurationValue !== '' ? localText(start.add(TryParseFloat(task.DurationValue, 0), unit)) : null
}

/** Dialogs offer 3 for days; older records say 4. */
const units: Readonly<Record<string, 'minute' | 'hour' | 'day'>> = { 1: 'minute', 2: 'hour', 3: 'day', 4: 'day' }

/** In which unit a farmer's event repeats. */
export const IncrementDisplay = ({ RecurrenceIncrement }: { RecurrenceIncrement: string }): string =>
  ({ 1: res.Days, 2: res.Weeks, 3: res.Months, 4: res.Years })[RecurrenceIncrement] ?? ''

/** Until when a new event comes again, unless somebody says otherwise. */
export const aYearAfter = (start: WallTime): WallTime => localText(readDate(start)?.add(1, 'year').startOf('day'))

type Counted = Pick<TaskState, 'counts'>

export const _DataEntryCount = ({ counts }: Counted): number => countedRows().reduce((sum, { counted }) => sum + counts[counted], 0)

const holdsData = (task: Counted): boolean => _DataEntryCount(task) > 0 || (session.isBrisvo && task.counts._DeliveryNotes + task.counts._NewDeliveryNotes > 0)

// ---------------------------------------------------------------- on its way to the practice

/** When the upload of a completed task began that is still out, by the task's key. It dies with the app. */
export const TaskCompleteInFlightMap = shallowReactive(new Map<string, WallTime>())

/** An upload that was never answered lets go of its task after this time. */
const longestFlight = 300

export function TaskCompleteInFlightDate(task: Pick<Sent, 'ID' | 'Brisvo'>): WallTime | null {
  const began = TaskCompleteInFlightMap.get(taskKey(task))
  if (!began) return null
  const seconds = dayjs().diff(began, 'second')
  if (seconds >= 0 && seconds <= longestFlight) return began
  TaskCompleteInFlightMap.delete(taskKey(task))
  return null
}

export const IsCompletePendingOrInFlight = (task: Sent): boolean => task.IsServerCompletePending || !!TaskCompleteInFlightDate(task)

/** Nothing may be added or changed once the practice has the completed task, or is about to have it. */
export const isOpenForChanges = (task: Sent): boolean => !task.SyncDate && !IsCompletePendingOrInFlight(task)

/** Farmers needn't complete their events, unless they want to: sending does it. */
export const completesItself = (): boolean => !session.isBrisvo && !!settings?.AutoSync

/** Whether new records join what it holds. What comes after a farmer has sent an event begins a new one. */
export const takesRecords = (task: Sent & Pick<TaskFields, 'Complete'>): boolean => isOpenForChanges(task) && !(task.Complete && completesItself())

// ---------------------------------------------------------------- colour

export const taskColours = { synced: '#5cb85c', toSend: '#d9534f', ready: '#428bca', known: '#ffc40d', own: '#fff' } as const

/** Whether the practice knows the task: by then its ID is a number. */
const hasServerID = (task: Pick<TaskFields, 'ID'>): boolean => TryParseInt(task.ID, 0) > 0

/** The colour that tells a task's state at a glance. */
export function colourOf(task: TaskState): string {
  const known = hasServerID(task)
  if (!session.isBrisvo && !known) return taskColours.own
  if (task.SyncDate) return taskColours.synced
  if ((session.isBrisvo && task.DateTimeComplete) || (holdsData(task) && isStale(task))) return taskColours.toSend
  if (hasFreshAnimals(task)) return taskColours.ready
  return known ? taskColours.known : taskColours.own
}

/** Recorded data that nobody has completed for so long were probably forgotten. */
function isStale({ DateModified, lastRecorded }: TaskState): boolean {
  const last = lastRecorded && lastRecorded > DateModified ? lastRecorded : DateModified
  return dayjs().diff(last, 'hour', true) >= (session.isBrisvo || !settings?.AutoSync ? 12 : 24)
}

function hasFreshAnimals({ herd }: TaskState): boolean {
  if (!herd?.LastGetAnimals || !(herd.Animals > 0)) return false
  const days = dayjs().diff(herd.LastGetAnimals, 'day')
  return days >= 0 && days < (settings?.AnimalTasksExpiration ?? 3)
}
