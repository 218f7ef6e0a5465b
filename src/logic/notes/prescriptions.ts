import { upper } from '@/core/ids'
import { format, res } from '@/core/texts'
import { notFinal } from '@/data/noteKeys'
import { getAnimalIDString } from '@/models/clients/names'
import { withHeader } from '@/models/notes/consent'
import { productName, type Note } from '@/models/notes/note'
import { isFinalised, type DN_Prescription } from '@/models/notes/prescriptions'
import type { Task } from '@/models/tasks/Task'
import { convertBase64ToBlob } from '@/core/values'
import { openEmailModal, openExportDialog } from '../documents/email'
import { mayFinalise, prescriptionDocument } from '../documents/prescription'
import { showDocument } from '../documents/viewer'
import { consent, isInOrder } from './checks'

// What the note's page says of a prescription, and does with it.

/** "FR 1 (12), 2 unknown animals" */
export function animalsOf({ AnimalInfoMap }: DN_Prescription): string {
  const animals = Object.values(AnimalInfoMap)
  const unknown = animals.filter(({ IsBulk }) => IsBulk).length
  const known = animals.filter(({ IsBulk }) => !IsBulk).map(({ ID, ManagementID }) => getAnimalIDString(ID, ManagementID))
  return [...known, ...(unknown ? [format(res.FORMATO0FORMATCUnknownAnimals, unknown)] : [])].join(', ')
}

export const productsOf = ({ KeySet }: DN_Prescription): string => [...new Set(KeySet.map((key) => productName(key)))].join(', ')

/** Nothing of an open one. */
export const stateOf = (one: DN_Prescription): string[] =>
  isFinalised(one) ? [one.SelfSigned ? res.SelfSigned : res.SentToBeSigned, ...(one.RenewalProhibited ? [] : [res.RenewalAllowed])] : []

/** Open again: one, or all of them. What was given can then be corrected. */
export const unfinalised = (note: Note, id?: string): Note => ({
  ...withHeader(note, {}),
  Prescriptions: note.Prescriptions.map((one) => isFinalised(one) && (!id || upper(one.ID) === upper(id)) ? { ...one, ...notFinal } : one),
})

/** A final one is shown as it was signed. */
export async function preview(task: Task, one: DN_Prescription): Promise<void> {
  if (isFinalised(one)) return showDocument(convertBase64ToBlob(one.Pdf, 'application/pdf'), `${res.Prescription} ${one.PrescriptionNo}`)
  if (!mayFinalise(task) || (await isInOrder(task, 'done', [consent]))) openExportDialog(prescriptionDocument(task, one.ID, null))
}

/** The vet signs it, or has it signed digitally: either way it goes out, and is final. */
export async function finalise(task: Task, one: DN_Prescription, signing: 'self' | 'digital'): Promise<void> {
  if (await isInOrder(task, 'done', [consent])) openEmailModal(prescriptionDocument(task, one.ID, signing), { title: 'Finalise' })
}
