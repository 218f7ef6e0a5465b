import { session } from '@/core/session'
import { choices, type Choice, type OneOf } from './options'

/** The categories by which the task list is filtered. */
export const TaskCats = {
  All: 0,
  Today: 1,
  Complete: 2,
  Uncomplete: 3,
  Overdue: 4,
  Unscheduled: 5,
  DataEntries: 6,
  NoDataEntries: 7,
  Reported: 8,
  NotReported: 9,
  Synced: 10,
  NotSynced: 11,
} as const

export interface TaskChoices {
  TaskCatsArray: Choice<OneOf<typeof TaskCats>>[]
  TaskOrderArray: Choice<'Asc' | 'Desc'>[]
}

/** The pickers of the task list. Farmers don't filter their events by completion or date. */
export function _getTaskCats(): TaskChoices {
  const vetCats = choices(
    [TaskCats.Complete, 'Completed'],
    [TaskCats.Uncomplete, 'Uncompleted'],
    [TaskCats.Overdue, 'Overdue'],
    [TaskCats.Unscheduled, 'Unscheduled'],
  )
  return {
    TaskCatsArray: [
      ...choices([TaskCats.All, 'All']),
      ...(session.isBrisvo ? vetCats : []),
      ...choices(
        [TaskCats.DataEntries, 'Data'],
        [TaskCats.NoDataEntries, 'NoData'],
        [TaskCats.Reported, 'Reported'],
        [TaskCats.NotReported, 'NotReported'],
        [TaskCats.Synced, 'Synced'],
        [TaskCats.NotSynced, 'NotSynced'],
      ),
    ],
    TaskOrderArray: choices(['Asc', 'DateAscending'], ['Desc', 'DateDescending']),
  }
}

/** How the calendar shows its days. */
export const calendarViews = () => choices(['listDay', 'Day'], ['listWeek', 'Week'], ['month', 'Month'])
