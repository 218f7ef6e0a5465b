import { ask } from '@/core/dialogs'
import { res } from '@/core/texts'
import { shouldProductsHaveSameBranch, toggleFavouriteLocation, withLocation, type StockLocation } from '@/models/notes/stock'
import type { Task } from '@/models/tasks/Task'
import { editNote } from './follow'

/** Takes the note's products from a location. Products of another branch come along, once the user agrees. */
export async function onLocationChange(task: Task, location: StockLocation): Promise<void> {
  const question = res.ChangingToThisLocationWillSynchroniseProductStockLocationsToThisBranchLocationDoYouWishToProceed
  if (shouldProductsHaveSameBranch(task.Note!, location) && !(await ask(question, res.OK, res.Cancel))) return
  await editNote(task, (note) => withLocation(note, location))
}

/** The favourite holds for all notes from now on, and for this one. */
export async function setFavouriteLocation(task: Task, location: StockLocation): Promise<void> {
  if (await toggleFavouriteLocation(location)) await onLocationChange(task, location)
}
