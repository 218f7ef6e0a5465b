import { ask } from '@/core/dialogs'
import { sameId } from '@/core/ids'
import { format, res } from '@/core/texts'
import type { EmailRecord } from '@/data/contract/queues'
import { notFinal } from '@/data/noteKeys'
import type { Batch } from '@/data/store'
import { getAnimalIDString } from '@/models/clients/names'
import { withHeader } from '@/models/notes/consent'
import { productName, type Note } from '@/models/notes/note'
import { isFinalised, whose, type DN_Prescription } from '@/models/notes/prescriptions'
import { takeBackEmails, tellTakenBack } from '@/models/queues'
import type { Task } from '@/models/tasks/Task'
import { convertBase64ToBlob } from '@/core/values'
import { openEmailModal, openExportDialog } from '../documents/email'
import { mayFinalise, prescriptionDocument } from '../documents/prescription'
import { showDocument } from '../documents/viewer'
import { consent, isInOrder } from './checks'
import { changeNote, editNote } from './follow'

// What the note's page says of a prescription, and does with it.

/** "FR 1 (12), 2 unknown animals" */
export function animalsOf({ AnimalInfoMap }: DN_Prescription): string {
  const animals = [...new Map(Object.entries(AnimalInfoMap).map(([record, animal]) => [whose(animal, record), animal])).values()]
  const unknown = animals.filter(({ IsBulk }) => IsBulk).length
  const known = animals.filter(({ IsBulk }) => !IsBulk).map(({ ID, ManagementID }) => getAnimalIDString(ID, ManagementID))
  return [...known, ...(unknown ? [format(res.FORMATO0FORMATCUnknownAnimals, unknown)] : [])].join(', ')
}

export const productsOf = ({ KeySet }: DN_Prescription): string => [...new Set(KeySet.map((key) => productName(key)))].join(', ')

/** Nothing of an open one. */
export const stateOf = (one: DN_Prescription): string[] =>
  isFinalised(one) ? [one.SelfSigned ? res.SelfSigned : res.SentToBeSigned, ...(one.RenewalProhibited ? [] : [res.RenewalAllowed])] : []

/** Open again: one, or all of them. Its number stays with the paper that somebody may have, and it gets another one. */
const unfinalised = (note: Note, ids: readonly string[]): Note => ({
  ...withHeader(note, {}),
  Prescriptions: note.Prescriptions.map((one) => (ids.includes(one.ID) ? { ...one, ...notFinal, PrescriptionNo: '', AnimalText: '' } : one)),
})

/** Asks, and opens one again, or all of them: what was given can then be corrected. Its e-mail goes nowhere if it still waits. */
export async function unfinalise(task: Task, id?: string): Promise<void> {
  if (!(await ask(id ? res.AreYouSureYouWantToUnfinaliseThePrescription : res.AreYouSureYouWantToUnfinaliseAllPrescriptions, res.Yes, res.No))) return
  const final = (task.Note?.Prescriptions ?? []).filter((one) => isFinalised(one) && (!id || sameId(one.ID, id)))
  // Another device may have completed the visit while the question stood there.
  if (!final.length || !mayFinalise(task)) return
  const files = final.map(({ Pdf }) => Pdf)
  let isTakenBack = false
  await editNote(task, (note) => unfinalised(note, final.map(({ ID }) => ID)), '', async (batch) => {
    const emails = await takeBackEmails(({ attachment }) => typeof attachment === 'string' && files.includes(attachment), batch)
    isTakenBack = files.every((file) => emails.some(({ attachment }) => attachment === file))
  })
  tellTakenBack(isTakenBack)
}

/** Opens those whose e-mails nobody gets, in the batch that takes these back. */
export function reopenUnsent(task: Task, emails: readonly EmailRecord[], batch: Batch): () => void {
  const unsent = (task.Note?.Prescriptions ?? []).filter((one) => isFinalised(one) && emails.some(({ attachment }) => attachment === one.Pdf))
  return unsent.length ? changeNote(task, unfinalised(task.Note!, unsent.map(({ ID }) => ID)), batch) : () => {}
}

/** A final one is shown as it was signed. */
export async function preview(task: Task, one: DN_Prescription): Promise<void> {
  if (isFinalised(one)) return showDocument(convertBase64ToBlob(one.Pdf, 'application/pdf'), `${res.Prescription} ${one.PrescriptionNo}`)
  if (!mayFinalise(task) || (await isInOrder(task, 'done', [consent]))) openExportDialog(prescriptionDocument(task, one.ID, null))
}

/** The vet signs it, or has it signed digitally: either way it goes out, and is final. */
export async function finalise(task: Task, one: DN_Prescription, signing: 'self' | 'digital'): Promise<void> {
  if (await isInOrder(task, 'done', [consent])) openEmailModal(prescriptionDocument(task, one.ID, signing), { title: 'Finalise' })
}
