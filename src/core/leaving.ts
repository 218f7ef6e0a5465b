import { onScopeDispose } from 'vue'
import { choose } from './dialogs'
import { res } from './texts'

/** What somebody is typing: a `Draft`, or anything else that can tell whether it holds more than the record, and drop it. */
export interface TypedWork {
  isChanged(): boolean
  cancel(): void
  /** Waits for what is on its way to the disk: only what doesn't arrive there is worth a question. */
  settle?(): Promise<void>
}

const guarded = new Set<TypedWork>()

/** Called once in a page's setup: from then on no way out of it loses typed work without a question. A dialog takes its edits as `draft`. */
export function guardEdits(edits: TypedWork): void {
  guarded.add(edits)
  onScopeDispose(() => guarded.delete(edits))
}

/** Whether a restart would lose what somebody has typed or lined up. */
export const hasEdits = (): boolean => [...guarded].some((edits) => edits.isChanged())

/** Asks before typed work is lost: everything on screen, or a dialog's own. False when the user goes on with it. */
export async function mayLeave(left: Iterable<TypedWork> = guarded): Promise<boolean> {
  const changed = [...left].filter((edits) => edits.isChanged())
  for (const edits of changed) await edits.settle?.()
  const lost = changed.filter((edits) => edits.isChanged())
  if (!lost.length) return true
  if ((await choose(res.YourChangesAreNotSavedYet, [res.KeepEditing, res.Discard])) !== 1) return false
  for (const edits of lost) edits.cancel()
  return true
}
