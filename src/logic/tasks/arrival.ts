import { dayjs, localText, readDate, type WallTime } from '@/core/dates'
import { choose } from '@/core/dialogs'
import { tryAddBreadcrumb } from '@/core/errors'
import { res } from '@/core/texts'
import { isOpenForChanges, referenceDate } from '@/models/tasks/state'
import { saveTask } from '@/models/tasks/store'
import type { Task } from '@/models/tasks/Task'
import { openEditTaskModal } from './dialogs'

// When the vet was there. The times belong to the planned day, also when somebody enters them on another one.

/** Gives a day the time "09:05"; nothing without one. */
function atTime(day: WallTime, time: string): WallTime {
  const [hour = 0, minute = 0] = time.split(':').map(Number)
  const date = readDate(day)
  return date && time ? localText(date.hour(hour).minute(minute)) : ''
}

export const calcActualStartDateFromTime = (task: Task, time: string): WallTime => atTime(task.ActualStartDate || referenceDate(task), time)

/** Who arrived on another day than planned departs on that one. */
export const calcActualFinishDateFromTime = (task: Task, time: string): WallTime => atTime(task.ActualFinishDate || task.ActualStartDate || referenceDate(task), time)

/** Saves the arrival, "09:05", or clears it. One that isn't before the departure is refused with a question. */
export async function setActualStartTime(task: Task, time: string): Promise<void> {
  const arrival = calcActualStartDateFromTime(task, time)
  if (arrival && task.ActualFinishDate && !isAfter(task.ActualFinishDate, arrival)) return showBeginDepartError()
  await save(task, { ActualStartDate: arrival }, 'Arrive', arrival)
}

/** Saves the departure, or clears it. One before the arrival is refused with a question; the same minute is fine. */
export async function setActualFinishTime(task: Task, time: string): Promise<void> {
  const departure = calcActualFinishDateFromTime(task, time)
  if (isAfter(task.ActualStartDate, departure)) return showBeginDepartError()
  await save(task, { ActualFinishDate: departure }, 'Depart', departure)
}

/** Arrives now. An arrival that is there already stays. */
export async function setStartDate(task: Task): Promise<void> {
  if (!task.ActualStartDate) await setActualStartTime(task, now())
}

/** Departs now. A departure that is there already stays. */
export async function setEndDate(task: Task): Promise<void> {
  if (!task.ActualFinishDate) await setActualFinishTime(task, now())
}

const now = (): string => dayjs().format('HH:mm')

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
