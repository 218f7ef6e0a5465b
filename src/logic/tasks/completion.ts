import { ask, toast } from '@/core/dialogs'
import { localText } from '@/core/dates'
import { tryAddBreadcrumb } from '@/core/errors'
import { mayLeave } from '@/core/leaving'
import { appRouting } from '@/core/routing'
import { session } from '@/core/session'
import { format, res } from '@/core/texts'
import { permissions } from '@/data/user/permissions'
import { billingOf, isScriptSigned } from '@/models/billing/form'
import { retryTaskSync } from '@/models/tasks/completion'
import { completesItself, IsCompletePendingOrInFlight, TaskCompleteInFlightDate } from '@/models/tasks/state'
import { saveTask } from '@/models/tasks/store'
import type { Task } from '@/models/tasks/Task'
import { countOpenSamples } from '../laboratory/laboratory'
import { isCalendarVisible } from './menu'

/** Something that has to be in order before a task is complete. It asks the user itself, and says no when they want to go back. */
export type CompletionCheck = (task: Task) => Promise<boolean>

const checks: CompletionCheck[] = []

export const registerCompletionCheck = (check: CompletionCheck): void => void checks.push(check)

const lastSteps: CompletionCheck[] = []

/** What goes out once the user means it. When that fails, the task stays open. */
export const registerLastStep = (step: CompletionCheck): void => void lastSteps.push(step)

/** Completes the open task, or opens a completed one again. True when that was done. */
export async function CompleteTask(task: Task): Promise<boolean> {
  if (task.SyncDate) return false
  if (task.Complete) return tryReopen(task)
  // What is being typed couldn't be saved any more.
  if (!(await mayLeave())) return false
  for (const check of checks) if (!(await check(task))) return false
  if (!(await isMeant(task))) return false
  for (const step of lastSteps) if (!(await step(task))) return false
  await saveTask(task, { Complete: true, DateTimeComplete: localText() })
  tryAddBreadcrumb('CompleteTask', task.getID())
  if (!isCalendarVisible()) await appRouting.run('#Home')
  if (permissions?.getPermission('SyncAllCompleted', permissions.SyncCompleted))
    toast.success(`${session.isBrisvo ? res.SyncingTask : res.SyncingEvent}: ${task.Title}`)
  else toast.success(`${task.Title}: ${res.SavedOnThisDevice}`)
  return true
}

function isMeant(task: Task): Promise<boolean> {
  const [question, yes, no] = session.isBrisvo
    ? [res.HaveYouCreatedAndSentAnyReportsYouRequireForThisTaskIfNotPleaseGoBackAndDoSoBeforeCompletingTheTask, res.Complete, res.Cancel] as const
    : [res.HaveYouCompletedEnteringAllDataForTheEventIfNotPleaseGoBackAndDoSoBeforeCompletingAndSyncingTheEvent, res.Yes, res.No] as const
  const open = countOpenSamples(task)
  const billing = billingOf(task)
  const notes = [
    open && format(res.SamplesWithoutResultFORMATO0FORMATC, open),
    (task.Note?.header.IsChangedSinceSigned || billing.IsChangedSinceSigned) && `${res.Client}: ${res.ChangedSinceSigned}`,
    billing.BillingAdvice.length > 0 && !isScriptSigned(billing) && `${res.Prescription}: ${res.NotSigned}`,
  ]
  return ask([question, res.OnceSentNothingCanBeEntered, ...notes.filter(Boolean)].join('\n\n'), yes, no)
}

/** Not while the practice has it, or is about to. */
async function tryReopen(task: Task): Promise<boolean> {
  if (IsCompletePendingOrInFlight(task)) return false
  await saveTask(task, { Complete: false, DateTimeComplete: null })
  tryAddBreadcrumb('ReopenedTask', task.getID())
  toast.success(`${task.Title} ${res.Reopened}.`)
  return true
}

export interface CompletionStep {
  label: string
  go: () => Promise<void>
  /** The practice has accepted the task, but not said yet that it has it. */
  isAwaited: boolean
}

/** What can be done about the end of the task now, if anything. Farmers' events complete themselves, unless they don't want that. */
export function completionStep(task: Task, close: () => void): CompletionStep | null {
  if (task.SyncDate || TaskCompleteInFlightDate(task) || (completesItself() && !task.IsServerCompletePending)) return null
  if (task.IsServerCompletePending) return { label: res.SyncAgain, go: () => retryTaskSync(task), isAwaited: true }
  const [complete, reopen] = session.isBrisvo ? [res.CompleteTask, res.ReopenTask] : [res.CompleteAndSync, res.ReopenEvent]
  return { label: task.Complete ? reopen : complete, go: async () => void ((await CompleteTask(task)) && task.Complete && close()), isAwaited: false }
}
