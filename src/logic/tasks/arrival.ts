import { dayjs, localText, readDate, type Dayjs, type WallTime } from '@/core/dates'
import { choose } from '@/core/dialogs'
import { tryAddBreadcrumb } from '@/core/errors'
import { res } from '@/core/texts'
import { estimatedEnd, isOpenForChanges, expectedDate, referenceDate } from '@/models/tasks/state'
import { saveTask } from '@/models/tasks/store'
import type { Task } from '@/models/tasks/Task'
import { openEditTaskModal } from './dialogs'
import { dayOfVisit, isLately } from './visitDay'

// When the vet was there.

/** "09:05" on the day on which that is nearest to what was known, but not later than now; nothing without a time. */
function atTime(known: WallTime, time: string): WallTime {
  const [hour = 0, minute = 0] = time.split(':').map(Number)
  const before = readDate(known)
  if (!before || !time) return ''
  const days = [0, -1, 1].map((day) => before.add(day, 'day').hour(hour).minute(minute).startOf('minute'))
  const past = days.filter((date) => !date.isAfter(dayjs()))
  const away = (date: Dayjs): number => Math.abs(date.diff(before))
  return localText(past.sort((one, other) => away(one) - away(other))[0] ?? days[0])
}

export const calcActualStartDateFromTime = (task: Task, time: string): WallTime => atTime(task.ActualStartDate || referenceDate(task), time)

/** Who arrived on another day than planned departs on that one. */
export const calcActualFinishDateFromTime = (task: Task, time: string): WallTime =>
  atTime(task.ActualFinishDate || task.ActualStartDate || referenceDate(task), time)

/** Saves the arrival, "09:05", or clears it. One that isn't before the departure is refused with a question. */
export const setActualStartTime = (task: Task, time: string): Promise<void> => arrive(task, calcActualStartDateFromTime(task, time))

async function arrive(task: Task, arrival: WallTime): Promise<void> {
  if (arrival && task.ActualFinishDate && !isAfter(task.ActualFinishDate, arrival)) return showBeginDepartError()
  await save(task, { ActualStartDate: arrival }, 'Arrive', arrival)
}

/** Saves the departure, or clears it. One before the arrival is refused with a question; the same minute is fine. */
export const setActualFinishTime = (task: Task, time: string): Promise<void> => depart(task, calcActualFinishDateFromTime(task, time))

async function depart(task: Task, departure: WallTime): Promise<void> {
  if (isAfter(task.ActualStartDate, departure)) return showBeginDepartError()
  await save(task, { ActualFinishDate: departure }, 'Depart', departure)
}

/** Arrives now, or as planned when the notes are written up later. An arrival that is there already stays. */
export async function setStartDate(task: Task): Promise<void> {
  if (task.ActualStartDate || !isOpenForChanges(task)) return
  const day = await dayOfVisit(task)
  if (day) await arrive(task, day === 'now' ? now() : task.ScheduledStartDate)
}

/** When an earlier visit ended, as far as it was planned. */
const plannedEnd = (task: Task): WallTime | null => estimatedEnd({ ...task, Unscheduled: false, ScheduledStartDate: expectedDate(task) })

/** Departs now. A visit that is written up later ends as planned: it didn't last until the hour on the clock. A departure that is there already stays. */
export async function setEndDate(task: Task): Promise<void> {
  if (task.ActualFinishDate) return
  const isGoingOn = isLately(expectedDate(task)) || isAfter(task.ActualStartDate, now()) || (task.Unscheduled && !task.ActualStartDate)
  await depart(task, isGoingOn ? nowOrLater(task.ActualStartDate) : (plannedEnd(task) ?? calcActualFinishDateFromTime(task, dayjs().format('HH:mm'))))
}

const now = (): WallTime => localText(dayjs().startOf('minute'))

/** The clock may have gone back since the arrival: at the end of summer, or at a border. */
const nowOrLater = (arrival: WallTime): WallTime => (isAfter(arrival, now()) ? arrival : now())

/** False when one of them is missing. */
const isAfter = (one: WallTime, other: WallTime): boolean => !!readDate(one)?.isAfter(readDate(other))

async function save(task: Task, change: Partial<Pick<Task, 'ActualStartDate' | 'ActualFinishDate'>>, event: string, date: WallTime): Promise<void> {
  if (!isOpenForChanges(task)) return
  await saveTask(task, change)
  tryAddBreadcrumb(event, date)
}

/** Says why a time was refused. The edit dialog has both with their days. */
export async function showBeginDepartError(): Promise<void> {
  if ((await choose(res.DepartureDateCannotBeBeforeArrivalDate, [res.Cancel, res.Edit])) === 1) openEditTaskModal(true)
}
