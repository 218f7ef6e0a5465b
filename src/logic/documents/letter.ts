import { BrisvoErrorHandler } from '@/core/errors'
import { taskModel } from '@/models/tasks/current'
import { isOpenForChanges } from '@/models/tasks/state'
import { saveTask } from '@/models/tasks/store'
import { reportType } from '@/static/reports'
import { openEmailModal } from './email'
import { branchSubject, type DocumentKind } from './kinds'

/** A free text to the client. */
export const letter: DocumentKind = {
  type: reportType.Client,
  name: 'Client',
  subject: branchSubject,
  orientation: 'p',
  written: true,
  sections: ({ notes }) => [{ kind: 'text', text: notes }],
}

/** Opens the letter to the client. About a visit, it begins with the notes of the visit, and what is written goes there too. */
export function setClientReport(): void {
  const task = taskModel.value
  let kept = task?.Notes
  openEmailModal(letter, {
    title: 'WriteReport',
    subject: task?.Title,
    notes: kept,
    written(notes) {
      // Newer notes of a colleague may have come while the letter was open.
      if (notes === kept) return
      kept = notes
      void keepNotes(notes).catch(BrisvoErrorHandler)
    },
  })
}

async function keepNotes(Notes: string): Promise<void> {
  const task = taskModel.value
  if (task && isOpenForChanges(task)) await saveTask(task, { Notes })
}
