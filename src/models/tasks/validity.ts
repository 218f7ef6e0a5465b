import { session } from '@/core/session'
import type { TextKey } from '@/core/texts'
import { TryParseFloat, type Named } from '@/core/values'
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
  'FarmEvent',
] as const satisfies (keyof Task)[]

export type PlannedField = (typeof plannedFields)[number]
/** What says how often an event comes again, and when it is announced. */
export type RepeatField = 'Repeat' | 'RecurrenceType' | 'RecurrenceIncrement' | 'Expiration' | 'Alert' | 'AlertType' | 'AlertIncrement'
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
  refuse('DurationValue', 'DurationIsAWholeNumber', !(TryParseFloat(task.DurationValue, NaN) >= 0))
  refuse('OverdueDateTime', 'OverdueDateIsRequired', task.Unscheduled && !task.OverdueDateTime)
  refuse('ScheduledStartDate', 'ScheduledDateIsRequired', !task.Unscheduled && !task.ScheduledStartDate)
  if (session.isBrisvo) {
    refuse('SubAccount', 'SubAccountIsRequired', viewModel.SubAccountRequired && subAccounts.length && !task.SubAccount)
    refuse('ActualFinishDate', 'DepartureDateCannotBeBeforeArrivalDate', task.ActualFinishDate && minute(task.ActualFinishDate) < minute(task.ActualStartDate))
  }
  return session.isBrisvo ? problems : { ...problems, ...repeatProblems(task) }
}

/** The same of an event's repeats and its alert. */
export const repeatProblems = (event: Pick<Task, RepeatField>): Partial<Record<RepeatField, TextKey>> => ({
  ...(event.Repeat && !(event.RecurrenceType && event.RecurrenceIncrement) && { RecurrenceType: 'RecurrenceIsRequired' }),
  ...(event.Repeat && !event.Expiration && { Expiration: 'ExpirationIsRequired' }),
  ...(event.Alert && !(event.AlertType && isWhole(event.AlertIncrement)) && { AlertType: 'AlertIsRequired' }),
})
