import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import { dayjs, localText, type Dayjs } from '@/core/dates'
import { BrisvoErrorHandler } from '@/core/errors'
import { taskOverview, tasksChanged, type LineClient, type TaskLine, type TaskOverview } from '@/data/tasks'
import { estimatedEnd, isOpenForChanges } from '@/models/tasks/state'

/** Hours after which who arrived last evening has left again, also without saying so. */
const longestVisit = 6

const isLeft = (task: TaskLine): boolean => !task.Unscheduled && !task.Complete && !task.ActualFinishDate && isOpenForChanges(task)

/** The visit that the vet is at, past midnight too, else the first one of today whose time is not over, else the next of all. */
export function nextTask({ today, coming, overdue }: Pick<TaskOverview, 'today' | 'coming' | 'overdue'>, now: Dayjs): TaskLine | null {
  const left = today.filter(isLeft)
  const ofTheNight = overdue.filter((task) => isLeft(task) && task.ActualStartDate > localText(now.subtract(longestVisit, 'hour')))
  // Who forgot to depart from one has arrived at the other.
  const [visited] = [...left, ...ofTheNight].filter((task) => task.ActualStartDate).sort((one, other) => (one.ActualStartDate < other.ActualStartDate ? 1 : -1))
  return visited ?? left.find((task) => (estimatedEnd(task) ?? task.ScheduledStartDate) > localText(now)) ?? coming
}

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
