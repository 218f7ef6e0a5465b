import type { Batch } from '@/data/store'
import { signature } from '@/data/user/signature'
import type { Header, Note } from '@/models/notes/note'
import { isFrench } from '@/models/notes/prescriptions'
import type { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'

/** Of the visit. A client's only one needs no choice. */
function subAccountOf({ SubAccount, Client }: Task): string | null {
  const [only, ...others] = Client?.AnimalReferences ?? []
  return SubAccount?.ID ?? (others.length ? null : (only?.ID ?? null))
}

/**
 * What a note has from the first time that it is stored: its number, whom it is charged to, and the vet's usual signature. In France,
 * its prescriptions have the numbers.
 */
export function begin(task: Task, note: Note, batch: Batch): Note {
  const { PrescriptionNo, SubAccount, VetSignatureImage } = note.header
  if (isFrench(note) ? task.Note : PrescriptionNo) return note
  const header: Header = {
    ...note.header,
    PrescriptionNo: isFrench(note) ? null : viewModel.generatePrescriptionNo(batch),
    SubAccount: SubAccount ?? subAccountOf(task),
    VetSignatureImage: VetSignatureImage ?? (signature.SignatureImage || null),
  }
  return { ...note, header }
}
