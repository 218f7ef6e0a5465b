import { session } from '@/core/session'
import type { TextKey } from '@/core/texts'
import type { Named } from '@/core/values'
import type { Task } from './Task'
import { viewModel } from '../user/TaskManager'

/** What the dialogs over a task let the user decide. */
export const plannedFields = [
  'UserID',
  'ClientID',
  'ClientName',
  'ClientAddress',
  'HoldingID',
  'HoldingName',
  'SubAccount',
  'Title',
  'Notes',
  'Type',
  'Unscheduled',
  'ScheduledStartDate',
  'OverdueDateTime',
  'DurationType',
  'DurationValue',
  'ActualStartDate',
  'ActualFinishDate',
  'Repeat',
  'RecurrenceType',
  'RecurrenceIncrement',
  'Expiration',
  'Alert',
  'AlertType',
  'AlertIncrement',
] as const satisfies (keyof Task)[]

export type PlannedField = (typeof plannedFields)[number]
export type PlanProblems = Partial<Record<PlannedField, TextKey>>

/** To the minute, as dialogs show it. */
const minute = (date: string): string => date.slice(0, 16)

const isWhole = (value: unknown): boolean => /^\d+$/.test(String(value))

/** What has to be corrected before a task can be saved. Nobody can correct the client or the user of a known one. */
export function ValidityCheck(task: Pick<Task, PlannedField>, isNew: boolean, subAccounts: readonly Named[]): PlanProblems {
  const problems: PlanProblems = {}
  const refuse = (field: PlannedField, text: TextKey, wrong: unknown): void => {
    if (wrong) problems[field] ??= text
  }
  refuse('ClientID', 'ClientIsRequired', isNew && !task.ClientID)
  refuse('UserID', 'VetIsRequired', isNew && !task.UserID)
  refuse('Title', 'TitleIsRequired', !task.Title.trim())
  refuse('DurationValue', 'DurationIsRequired', task.DurationValue === '')
  refuse('DurationValue', 'DurationIsAWholeNumber', !isWhole(task.DurationValue))
  refuse('OverdueDateTime', 'OverdueDateIsRequired', task.Unscheduled && !task.OverdueDateTime)
  refuse('ScheduledStartDate', 'ScheduledDateIsRequired', !task.Unscheduled && !task.ScheduledStartDate)
  if (session.isBrisvo) {
    refuse('SubAccount', 'SubAccountIsRequired', viewModel.SubAccountRequired && subAccounts.length && !task.SubAccount)
    refuse('ActualFinishDate', 'DepartureDateCannotBeBeforeArrivalDate', task.ActualFinishDate && minute(task.ActualFinishDate) < minute(task.ActualStartDate))
  } else {
    refuse('RecurrenceType', 'RecurrenceIsRequired', task.Repeat && !(task.RecurrenceType && task.RecurrenceIncrement))
    refuse('Expiration', 'ExpirationIsRequired', task.Repeat && !task.Expiration)
    refuse('AlertType', 'AlertIsRequired', task.Alert && !(task.AlertType && isWhole(task.AlertIncrement)))
  }
  return problems
}
