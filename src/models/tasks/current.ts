import { shallowRef, watch } from 'vue'
import { visitOnScreen as openVisit } from '@/core/entryState'
import { clientOfTask as openClientTask } from '../clients/current'
import { visitArrival } from '../treatments/course'
import { expectedDate, visitDate } from './state'
import type { Task } from './Task'

/** The open task, with everything that was recorded on it; null while none is open. */
export const taskModel = shallowRef<Task | null>(null)

/** Open tasks that another device has completed. What is new after that goes on in a task of its own. */
export const finishedElsewhere = new WeakSet<Task>()

/** The keys of these visits, also once the open task is one of its own: corrections still go to the records there. */
export const finishedVisits = new WeakMap<Task, string>()

// It goes by its client's name, some with farms behind it.
watch(() => [taskModel.value, taskModel.value?.Client?.FullName] as const, ([task, name], [former, before]) => {
  if (task && !task.SyncDate && name && before && task === former && task.ClientName.startsWith(before))
    task.ClientName = name + task.ClientName.slice(before.length)
}, { flush: 'sync' })

openVisit.day = () => {
  const task = taskModel.value
  return task && (task.Unscheduled || task.DataEntries.length ? visitDate(task) : expectedDate(task))
}
visitArrival.now = () => taskModel.value?.ActualStartDate ?? null
openClientTask.client = () => taskModel.value?.Client ?? null
openClientTask.recorded = () => taskModel.value?.DataEntries.map(({ UID }) => UID) ?? []
