import { upper } from '@/core/ids'
import type { TaskFields } from './contract/tasks'

// Plain functions of the stored record: the worker fills the rows of thousands of tasks with them.

/** The key of a task's row and of everything that belongs to it. It stays when the practice gives the task a number. */
export const taskKey = ({ Brisvo, ID }: Partial<Pick<TaskFields, 'Brisvo' | 'ID'>>): string => (Brisvo ? upper(Brisvo) : String(ID))

/** Begins the edited parts of a task that lie on its delivery note. */
export const ofNote = 'DeliveryNotes.'

/** The columns that repeat parts of the record, for lists and queues. */
export function taskColumns(task: Partial<TaskFields>) {
  return {
    Scheduled: task.ScheduledStartDate || null,
    Complete: !!task.Complete,
    SyncDate: task.SyncDate ?? null,
    TaskID: String(task.ID ?? ''),
    ClientID: upper(task.ClientID) || null,
    Dirty: !!task.Dirty,
    Due: (task.Unscheduled && task.OverdueDateTime) || null,
  }
}
