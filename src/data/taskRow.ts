import type { WallTime } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import type { TaskFields, TaskRecord } from './contract/tasks'

// Plain functions of the stored record: the worker fills the rows of thousands of tasks with them.

/** The key of a task's row and of everything that belongs to it. It stays when the practice gives the task a number. */
export const taskKey = ({ Brisvo, ID }: Partial<Pick<TaskFields, 'Brisvo' | 'ID'>>): string => (Brisvo ? upper(Brisvo) : String(ID))

/** Begins the edited parts of a task that lie on its delivery note. */
export const ofNote = 'DeliveryNotes.'

/** Begins the former key of the open task in `GlobalInfo`, while a form may still be saving under it. */
export const moveMark = 'Moved '

/** Begins the key of a deleted task in `GlobalInfo` that was restored under another one. */
export const restoredMark = 'Restored '

/** Begins the key of a task in `GlobalInfo` whose client the practice has corrected, before anybody has said where its records belong. */
export const hostMark = 'Host '

/** A task as it was for its former client, and the day that the practice has planned for the present one. */
export interface CorrectedHost {
  before: TaskFields
  planned: WallTime | null
}

/** Begins the name of corrections in `GlobalInfo` that still have to reach a visit which a colleague has now. The user's ID follows. */
export const correctionMark = 'Corrections '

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

/** A task as the practice has it, or may have it: answers may have been lost. */
export interface TaskCopy {
  /** What was recorded, as long as the device may have to compare. */
  recorded?: Partial<TaskRecord>
  /** The `DateModified` of a complete one. */
  completed?: WallTime
  /** The practice has said that it has this one. */
  isHeld?: boolean
}

/** The copies of a task that the device has sent or received, by their names; the latest comes last. */
export const copiesIn = (column: unknown): Readonly<Record<string, TaskCopy>> => JSON.parse(String(column ?? '{}')) as Record<string, TaskCopy>

/** Whether a copy is among these, however the practice writes its name. */
export const isAmong = (names: readonly string[], copy: string): boolean => names.some((name) => sameId(name, copy))

/** The `DateModified` of those that were complete, or of these among them. */
export const completedCopies = (column: unknown, names?: readonly string[]): WallTime[] =>
  Object.entries(copiesIn(column)).flatMap(([name, { completed }]) => (completed && (!names || isAmong(names, name)) ? [completed] : []))
