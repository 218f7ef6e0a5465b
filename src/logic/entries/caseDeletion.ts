/*
 * Deletes a case from a task, along with the products and services that the task's note charges to
 * it, and words the question for the user.
 */
import { sameId } from '@/core/ids'
import { res } from '@/core/texts'
import type { SyndromicCase } from '@/models/cases/case'
import { byHand } from '@/models/notes/edits'
import type { Note } from '@/models/notes/note'
import { changeEntries, findDataEntry } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'
import { getSyndromicMode } from '@/models/treatments/mode'

/** Whether what was delivered can be charged to a case. */
export const hasDeliverables = (): boolean => ['DeliverablesOnly', 'DeliveryNoteFull'].includes(getSyndromicMode())

/**
 * The case's name stands on a line of its own; the question speaks of deliverables only in the
 * modes that have them.
 */
export const deletionOf = ({ Name }: Pick<SyndromicCase, 'Name'>): string =>
  `${Name}\n${hasDeliverables() ? res.AreYouSureYouWantToDeleteTheCaseAndAllItsAssociatedDeliverables : res.AreYouSureYouWishToDeleteThisCase}`

function withoutCase(note: Note, id: string): Note {
  const stays = ({ CaseID }: { CaseID: string }): boolean => !sameId(CaseID, id)
  // A note without lines for this case is given back as it is, not marked as edited by hand.
  const isCharged = [...note.Products, ...note.Services].some((line) => !stays(line))
  return isCharged ? byHand(note, { Products: note.Products.filter(stays), Services: note.Services.filter(stays) }) : note
}

/** Together with what was delivered for it. */
export async function removeCase(task: Task, id: string): Promise<void> {
  // A case that is no longer found is passed over, and its note stays untouched.
  const before = findDataEntry(task, id)
  if (before) await changeEntries(task, [{ before }], task.Note ? (note) => withoutCase(note, id) : undefined)
}
