/*
 * Words the question before a case is deleted, tells whether deletion is barred, and deletes the
 * case along with what was charged to it. isHeld, deletionOf and withoutCase share isCharged as
 * their test. removeCase neither asks nor looks at isHeld, so its caller has to do both
 * beforehand.
 */
import { sameId } from '@/core/ids'
import { res } from '@/core/texts'
import type { SyndromicCase } from '@/models/cases/case'
import { ofCases } from '@/models/notes/cases'
import { byHand } from '@/models/notes/edits'
import type { Note } from '@/models/notes/note'
import { taskModel } from '@/models/tasks/current'
import { changeEntries, findDataEntry } from '@/models/tasks/entries'
import { isHeldByDocument } from '@/models/tasks/locks'
import type { Task } from '@/models/tasks/Task'
import { hasCaseDeliverables } from '@/models/treatments/mode'

function isCharged(note: Note, id: string): boolean {
  const { Products, Services } = ofCases(note, id)
  return Products.length + Services.length > 0
}

/** What was charged to a case stays where a final document holds the note: the case can be corrected, and not deleted. */
export const isHeld = (task: Task, id: string): boolean => isHeldByDocument(task) && !!task.Note && isCharged(task.Note, id)

export const deletionQuestion = ({ Name }: { Name: string }, question = res.AreYouSureYouWishToDeleteThisCase): string => `${Name}\n${question}`

/** A colleague may have charged something, too. */
export const deletionOf = (one: Pick<SyndromicCase, 'ID' | 'Name'>, note = taskModel.value?.Note): string =>
  hasCaseDeliverables() || (note && isCharged(note, one.ID))
    ? deletionQuestion(one, res.AreYouSureYouWantToDeleteTheCaseAndAllItsAssociatedDeliverables)
    : deletionQuestion(one)

function withoutCase(note: Note, id: string): Note {
  const stays = ({ CaseID }: { CaseID: string }): boolean => !sameId(CaseID, id)
  // A note with nothing charged to the case comes back as the same object and does not pass
  // through byHand.
  return isCharged(note, id) ? byHand(note, { Products: note.Products.filter(stays), Services: note.Services.filter(stays) }) : note
}

/** Together with what was delivered for it. */
export async function removeCase(task: Task, id: string): Promise<void> {
  const before = findDataEntry(task, id)
  // A change with `before` and no `after` removes the entry. The note is edited in the same call,
  // and if the entry is not found, neither is touched.
  if (before) await changeEntries(task, [{ before }], task.Note ? (note) => withoutCase(note, id) : undefined)
}
