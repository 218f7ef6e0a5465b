import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import { dayjs, localText, sameDay, type Dayjs } from '@/core/dates'
import { BrisvoErrorHandler } from '@/core/errors'
import { taskOverview, tasksChanged, type LineClient, type TaskLine, type TaskOverview } from '@/data/tasks'
import { estimatedEnd, isOpenForChanges } from '@/models/tasks/state'

/** Hours after which who arrived last evening has left again, also without saying so. */
const longestVisit = 6

/** An errand has no time of its own until somebody is there. */
const isLeft = (task: TaskLine): boolean => (!task.Unscheduled || !!task.ActualStartDate) && !task.Complete && !task.ActualFinishDate && isOpenForChanges(task)

/** Of the tasks of today and of last night, the visit that the vet is at, else the first one whose time is not over. */
export function presentTask(tasks: readonly TaskLine[], now: Dayjs): TaskLine | undefined {
  const [moment, lately] = [localText(now), localText(now.subtract(longestVisit, 'hour'))]
  const left = tasks.filter(isLeft)
  // Who forgot to depart from one has arrived at the other.
  const [visited] = left.filter((task) => task.ActualStartDate && (task.ActualStartDate > lately || sameDay(task.ScheduledStartDate, moment)))
    .sort((one, other) => (one.ActualStartDate < other.ActualStartDate ? 1 : -1))
  const isDue = (task: TaskLine): boolean =>
    (task.ScheduledStartDate > lately || sameDay(task.ScheduledStartDate, moment)) && (estimatedEnd(task) ?? task.ScheduledStartDate) >= moment.slice(0, 16)
  return visited ?? left.filter(isDue).sort((one, other) => (one.ScheduledStartDate < other.ScheduledStartDate ? -1 : 1))[0]
}

/** The present one, else the next of all. */
export const nextTask = ({ today, coming, overdue }: Pick<TaskOverview, 'today' | 'coming' | 'overdue'>, now: Dayjs): TaskLine | null =>
  presentTask([...overdue, ...today], now) ?? coming

/** Where a visit is, as far as the device knows. */
export const placeOf = ({ client, ClientAddress }: { client: Pick<LineClient, 'Line1' | 'Postcode'> | null; ClientAddress: string }): string =>
  (client && [client.Line1, client.Postcode?.replaceAll(' ', '\u00a0')].filter(Boolean).join(', ')) || ClientAddress

const few = 5

/** What the first screen says. It follows the clock and every stored change. */
export function useOverview() {
  const now = shallowRef(dayjs())
  const overview = shallowRef<TaskOverview | null>(null)
  const showsAll = ref(false)
  let asked = 0

  async function read(): Promise<void> {
    const question = ++asked
    const moment = dayjs()
    const answer = await taskOverview(moment, showsAll.value ? -1 : few)
    if (question !== asked) return
    now.value = moment
    overview.value = answer
  }

  const ask = (): void => void read().catch(BrisvoErrorHandler)
  watch([tasksChanged, showsAll], ask, { immediate: true })
  const clock = setInterval(ask, 30_000)
  onScopeDispose(() => clearInterval(clock))
  return { now, overview, showsAll }
}
