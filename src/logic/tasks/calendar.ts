import type { EventInput } from '@fullcalendar/vue3'
import { computed } from 'vue'
import { dayjs, localText, type WallTime } from '@/core/dates'
import type { RouteContext } from '@/core/routing'
import { session } from '@/core/session'
import type { AbsenceRecord } from '@/data/contract/tasks'
import type { TaskLine } from '@/data/tasks'
import { currentClient } from '@/models/clients/current'
import { closeTask, openTask } from '@/models/tasks/open'
import { colourOf, estimatedEnd } from '@/models/tasks/state'
import { viewModel, type TaskManager } from '@/models/user/TaskManager'
import { leaveAnimals } from '../clients/animals'
import { AgendaFilteredTasks } from './list'
import { closeSubMenu, enterTaskMenu, openSubMenu, type TaskMenuPage } from './menu'
import { placeOf } from './overview'

/** A task as the calendar draws it. */
export const CalendarEvent = (task: TaskLine): EventInput => ({
  id: task.key,
  title: session.isBrisvo ? task.ClientName : task.Title,
  start: task.ScheduledStartDate,
  end: (task.Complete ? task.ActualFinishDate : estimatedEnd(task)) || undefined,
  color: colourOf(task),
  contrastColor: '#000',
  extendedProps: { type: task.Title, place: placeOf(task), client: task.client },
})

const absenceEvent = ({ Name, DateTimeStart, DateTimeEnd }: AbsenceRecord): EventInput => ({
  title: Name,
  start: DateTimeStart,
  end: DateTimeEnd,
  color: '#808080',
  contrastColor: '#fff',
  display: 'block',
  isAway: true,
})

/** What the calendar shows: the list's tasks that have an appointment, and when the user is away. */
export const CalendarTasks = computed(
  () => [...AgendaFilteredTasks.value.filter((task) => !task.Unscheduled).map(CalendarEvent), ...viewModel.Absences.map(absenceEvent)],
)

/** When a visit on a tapped day would begin: now, if that is today. */
export function proposedStart(day: Date, now = dayjs()): WallTime {
  const [hour, minute] = now.isSame(day, 'day') ? [now.hour(), now.minute()] : [9, 0]
  return localText(dayjs(day).hour(hour).minute(minute).second(0).millisecond(0))
}

/** The calendar opens with this view from now on. */
export async function setFavouriteView(view: TaskManager['TaskView']): Promise<void> {
  viewModel.TaskView = view
  await viewModel.save()
}

/** Opens a task of a list, with its menu. */
export async function showTask(key: string, page?: TaskMenuPage): Promise<void> {
  if (await openTask(key)) openSubMenu(page)
}

/** Prepares the calendar: with the menu of a task, or with none open. */
export const openCalendar = (id: string | null, context: RouteContext) => (id ? enterTaskMenu('Menu', id, context) : leaveTask)

function leaveTask(): void {
  leaveAnimals()
  closeTask()
  closeSubMenu()
  currentClient.value = null
}
