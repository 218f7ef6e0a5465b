import { shallowRef } from 'vue'
import type { WallTime } from '@/core/dates'
import type { Client } from '@/models/clients/Client'

export interface NewTask {
  mode: 'add'
  /** The planned start; now when not given. */
  start?: WallTime
  client?: Client
}

/** The dialog over a task that is planned or changed; null while none is open. */
export const taskDialog = shallowRef<NewTask | { mode: 'edit'; advanced?: boolean } | null>(null)

export const openAddTaskModal = (preset: Omit<NewTask, 'mode'> = {}): void => void (taskDialog.value = { mode: 'add', ...preset })

/** Changes the open task. `advanced` shows all its fields at once. */
export const openEditTaskModal = (advanced = false): void => void (taskDialog.value = { mode: 'edit', advanced })
