import { computed, shallowRef, watch } from 'vue'
import { localText } from '@/core/dates'
import { BrisvoErrorHandler } from '@/core/errors'
import { tasksBetween, tasksChanged, type TaskLine } from '@/data/tasks'
import { _DataEntryCount, referenceDate } from '@/models/tasks/state'
import { viewModel, type TaskManager } from '@/models/user/TaskManager'
import { TaskCats } from '@/static/tasks'

/** Which tasks belong to a category. Dates are compared to the minute; those of categories that aren't here all belong. */
const categories: Readonly<Record<number, (task: TaskLine, now: string) => boolean>> = {
  [TaskCats.Today]: (task, now) => referenceDate(task).slice(0, 10) === now.slice(0, 10),
  [TaskCats.Complete]: (task) => task.Complete,
  [TaskCats.Uncomplete]: (task) => !task.Complete,
  [TaskCats.Overdue]: (task, now) => task.Unscheduled && referenceDate(task).slice(0, 16) < now,
  [TaskCats.Unscheduled]: (task, now) => task.Unscheduled && referenceDate(task).slice(0, 16) > now,
  [TaskCats.DataEntries]: (task) => _DataEntryCount(task) > 0,
  [TaskCats.NoDataEntries]: (task) => _DataEntryCount(task) === 0,
  [TaskCats.Reported]: (task) => task.IsReported,
  [TaskCats.NotReported]: (task) => !task.IsReported,
  [TaskCats.Synced]: (task) => !!task.SyncDate,
  [TaskCats.NotSynced]: (task) => !task.SyncDate,
}

/** What the user narrows the list to, and its order by date. Words count as they are typed, with their blanks. */
export function filterTasks(tasks: readonly TaskLine[], { TaskCat, TaskKeywords, TaskOrder }: Pick<TaskManager, 'TaskCat' | 'TaskKeywords' | 'TaskOrder'>, now = localText()): TaskLine[] {
  const belongs = categories[TaskCat] ?? (() => true)
  const words = TaskKeywords.toLowerCase()
  const direction = TaskOrder === 'Desc' ? -1 : 1
  return tasks
    .filter((task) => belongs(task, now.slice(0, 16)) && (!words || [task.ClientName, task.Title, task.ClientAddress].some((text) => text?.toLowerCase().includes(words))))
    .sort((one, other) => direction * (Number(referenceDate(one) > referenceDate(other)) - Number(referenceDate(one) < referenceDate(other))))
}

/** The tasks of the days on the calendar. Plain data: a month may have thousands. */
const shownTasks = shallowRef<readonly TaskLine[]>([])

/** The list beside the calendar, which shows the same tasks. */
export const AgendaFilteredTasks = computed(() => filterTasks(shownTasks.value, viewModel))

let asked = 0

async function readTasks(): Promise<void> {
  const { CalendarStart, CalendarEnd } = viewModel
  if (!CalendarStart || !CalendarEnd) return
  const question = ++asked
  const tasks = await tasksBetween(CalendarStart, CalendarEnd)
  // The answer for an earlier month may come last.
  if (question === asked) shownTasks.value = tasks
}

/** Keeps the list in step with the calendar and the store, for as long as its page is there. */
export function useAgenda(): void {
  watch([() => viewModel.CalendarStart, () => viewModel.CalendarEnd, tasksChanged], () => void readTasks().catch(BrisvoErrorHandler), { immediate: true })
  watch([() => viewModel.TaskCat, () => viewModel.TaskOrder], () => void viewModel.save().catch(BrisvoErrorHandler))
}
