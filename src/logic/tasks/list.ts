import { computed, shallowRef, watch } from 'vue'
import { calendarDays, localText, minusDays, type WallTime } from '@/core/dates'
import { BrisvoErrorHandler, RecordError } from '@/core/errors'
import { pause } from '@/core/values'
import { tasksBetween, tasksChanged, type TaskLine } from '@/data/tasks'
import { mayBePostcode } from '@/data/searchText'
import { _DataEntryCount, referenceDate } from '@/models/tasks/state'
import { viewModel, type TaskManager } from '@/models/user/TaskManager'
import { _getTaskCats, TaskCats } from '@/static/tasks'
import { placeOf } from './overview'

/** Which tasks belong to a category. Dates are compared to the minute; those of categories that aren't here all belong. */
const categories: Readonly<Record<number, (task: TaskLine, now: string) => boolean>> = {
  [TaskCats.Today]: (task, now) => referenceDate(task).slice(0, 10) === now.slice(0, 10),
  [TaskCats.Complete]: (task) => task.Complete,
  [TaskCats.Uncomplete]: (task) => !task.Complete,
  [TaskCats.Overdue]: isLate,
  [TaskCats.Unscheduled]: (task, now) => task.Unscheduled && referenceDate(task).slice(0, 16) > now,
  [TaskCats.DataEntries]: (task) => _DataEntryCount(task) > 0,
  [TaskCats.NoDataEntries]: (task) => _DataEntryCount(task) === 0,
  [TaskCats.Reported]: (task) => task.IsReported,
  [TaskCats.NotReported]: (task) => !task.IsReported,
  [TaskCats.Synced]: (task) => !!task.SyncDate,
  [TaskCats.NotSynced]: (task) => !task.SyncDate,
}

/** Open, and due before now or planned for an earlier day. */
function isLate({ Complete, SyncDate, Unscheduled, OverdueDateTime, ScheduledStartDate }: TaskLine, now: string): boolean {
  if (Complete || SyncDate) return false
  if (Unscheduled && OverdueDateTime) return OverdueDateTime.slice(0, 16) < now
  return !!ScheduledStartDate && ScheduledStartDate.slice(0, 10) < now.slice(0, 10)
}

/** What the user narrows the list to, and its order by date. Words count as they are typed, with their blanks. */
export function filterTasks(
  tasks: readonly TaskLine[],
  { TaskCat, TaskKeywords, TaskOrder }: Pick<TaskManager, 'TaskCat' | 'TaskKeywords' | 'TaskOrder'>,
  now = localText(),
): TaskLine[] {
  const belongs = categories[TaskCat] ?? (() => true)
  // Rows keep a postcode together by a blank that nobody types.
  const blank = mayBePostcode(TaskKeywords) ? '' : ' '
  const plain = (text: string): string => text.replace(/\s/g, blank).toLowerCase()
  const words = plain(TaskKeywords)
  const holds = (task: TaskLine): boolean =>
    !words || [task.ClientName, task.Title, task.ClientAddress, placeOf(task)].some((text) => text && plain(text).includes(words))
  const direction = TaskOrder === 'Desc' ? -1 : 1
  return tasks
    .filter((task) => belongs(task, now.slice(0, 16)) && holds(task))
    .sort((one, other) => direction * (Number(referenceDate(one) > referenceDate(other)) - Number(referenceDate(one) < referenceDate(other))))
}

/** The tasks of the days on the calendar. Plain data: a month may have thousands. */
const shownTasks = shallowRef<readonly TaskLine[]>([])

/** The list beside the calendar, which shows the same tasks. */
export const AgendaFilteredTasks = computed(() => filterTasks(shownTasks.value, viewModel))

/** To what the tasks are narrowed, in words; empty while all show. */
export const filterInWords = computed(() => {
  const { TaskCat, TaskKeywords } = viewModel
  const category = TaskCat ? _getTaskCats().TaskCatsArray.find(({ ID }) => ID === TaskCat)?.Name : ''
  return [category, TaskKeywords && `“${TaskKeywords}”`].filter(Boolean).join(' · ')
})

export const showAllTasks = (): void => void Object.assign(viewModel, { TaskCat: TaskCats.All, TaskKeywords: '' })

interface Days {
  start: WallTime
  end: WallTime
}

/** The tasks around the days on the calendar, read while nobody waits: who turns it has them at once. */
let around: (Days & { tasks: readonly TaskLine[] }) | null = null

const isWithin = ({ start, end }: Days) => (task: TaskLine): boolean => {
  const isDue = task.Unscheduled && !!task.OverdueDateTime
  const date = referenceDate(task)
  return (isDue && !task.Complete) || (date >= start && date < end)
}

let asked = 0

async function readTasks(): Promise<void> {
  const { CalendarStart: start, CalendarEnd: end } = viewModel
  if (!start || !end) return
  const question = ++asked
  around = null
  const tasks = await tasksBetween(start, end)
  // The answer for an earlier month may come last.
  if (question !== asked) return
  shownTasks.value = tasks
  await readAround({ start, end }, question)
}

/** As many days before and after as the calendar shows. */
async function readAround({ start, end }: Days, question: number): Promise<void> {
  await pause(300)
  const length = calendarDays(start, end) ?? 0
  const wider = { start: minusDays(start, length)!, end: minusDays(end, -length)! }
  const tasks = question === asked ? await tasksBetween(wider.start, wider.end) : []
  if (question === asked) around = { ...wider, tasks }
}

/** Turns the list to the days on the calendar. False while their tasks have still to be read. */
export function showDays(days: Days): boolean {
  Object.assign(viewModel, { CalendarStart: days.start, CalendarEnd: days.end })
  const isKnown = !!around && days.start >= around.start && days.end <= around.end
  if (isKnown) {
    shownTasks.value = around!.tasks.filter(isWithin(days))
    void readAround(days, ++asked).catch(RecordError)
  } else void readTasks().catch(BrisvoErrorHandler)
  return isKnown
}

/** Keeps the list in step with the store, for as long as its page is there. */
export function useAgenda(): void {
  watch(tasksChanged, () => void readTasks().catch(BrisvoErrorHandler), { immediate: true })
  watch([() => viewModel.TaskCat, () => viewModel.TaskOrder], () => void viewModel.save().catch(BrisvoErrorHandler))
}
