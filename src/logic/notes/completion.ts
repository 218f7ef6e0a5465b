import { session } from '@/core/session'
import { hasSignedForm } from '@/models/notes/consent'
import { rulesOf } from '@/models/notes/rules'
import type { Task } from '@/models/tasks/Task'
import { country } from '@/static/countries'
import { consentForm } from '../documents/consentForm'
import { publishQuietly } from '../documents/email'
import { registerCompletionCheck, registerLastStep } from '../tasks/completion'
import { isInOrder } from './checks'
import { editNote, openNote } from './follow'

/** Whether there is anything to charge: what was recorded, or what somebody wrote on the note. */
const isWithNote = ({ Note, DataEntries }: Task): boolean => session.isBrisvo && (!!Note || (!!rulesOf()?.isFed && DataEntries.length > 0))

/** The client gets what was signed, once. In France, nothing is. */
async function publishConsent(task: Task): Promise<boolean> {
  const header = task.Note?.header
  return !header || !country().clientsSign || header.IsConsentFormSent || !hasSignedForm(header) || publishQuietly(consentForm)
}

/** What was delivered for disease cases alone is never a draft. */
async function finaliseCases(task: Task): Promise<void> {
  if (rulesOf()?.isForCasesAlone)
    await editNote(task, (note) => ({ ...note, header: { ...note.header, IsFinalised: note.Products.length + note.Services.length > 0 } }))
}

/** A visit is complete with its delivery note. */
export function completeWithNote(): void {
  registerCompletionCheck(async (task) => {
    if (!isWithNote(task) || !(await openNote(task))) return true
    await finaliseCases(task)
    return isInOrder(task, 'completion')
  })
  registerLastStep(publishConsent)
}
