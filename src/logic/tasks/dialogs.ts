import { shallowRef } from 'vue'
import type { WallTime } from '@/core/dates'
import type { Client } from '@/models/clients/Client'
import { taskModel } from '@/models/tasks/current'
import { isOpenForChanges } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'

export interface NewTask {
  mode: 'add'
  /** The planned start; now when not given. */
  start?: WallTime
  client?: Client
  /** What else is known of it. */
  given?: Partial<Pick<Task, 'Title' | 'HoldingIDs' | 'HerdVisit'>>
}

export type TaskDialog = NewTask | { mode: 'edit'; task: Task; advanced: boolean }

/** The dialog over a task that is planned or changed; null while none is open. */
export const taskDialog = shallowRef<TaskDialog | null>(null)

export const openAddTaskModal = (preset: Omit<NewTask, 'mode'> = {}): void => void (taskDialog.value = { mode: 'add', ...preset })

/** Changes the open task, unless the practice has it completed. `advanced` shows all its fields at once. */
export function openEditTaskModal(advanced = false): void {
  const task = taskModel.value
  if (task && isOpenForChanges(task)) taskDialog.value = { mode: 'edit', task, advanced }
}

/** Who is about to be visited, while the dialog asks for which holdings; null while it is closed. */
export const attachHoldings = shallowRef<Client | null>(null)
