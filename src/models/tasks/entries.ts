import { localText } from '@/core/dates'
import { tryAddBreadcrumb } from '@/core/errors'
import { toast } from '@/core/dialogs'
import { sameId } from '@/core/ids'
import { res } from '@/core/texts'
import { inTurn } from '@/data/outbox'
import { inBatch, type Batch } from '@/data/store'
import { tasksChanged } from '@/data/tasks'
import type { Note } from '../notes/note'
import { withLinks } from '../entries/children'
import { findDataEntry, type DataEntry, type EntryChange } from './DataEntry'
import { deletion, storing } from './homes'
import { completesItself, isOpenForChanges, takesRecords } from './state'
import { beginAnew, changeTask, goOnAlone, storeBegun } from './store'
import type { Task } from './Task'

export { entriesOf, findDataEntry, type EntryChange } from './DataEntry'

/** What the user does to the delivery note in the same step. */
type NoteEdit = (note: Note) => Note

/** What goes with a change of entries: its statements join the batch; what it gives runs once everything is on disk. */
export type Follower = (task: Task, changes: readonly EntryChange[], batch: Batch, editNote?: NoteEdit) => void | (() => void) | Promise<void | (() => void)>

const followers: Follower[] = []

/** Lets another record of the task keep step with its entries, such as the delivery note. */
export const followEntries = (follower: Follower): void => void followers.push(follower)

/** Each change of what tasks hold starts from what the one before has left, however fast they come. */
export const inTaskTurn = <T>(work: () => Promise<T>): Promise<T> => inTurn('entries', work)

/**
 * Saves, corrects and deletes entries of a task, all or none, with those that are linked to them. The task in memory changes once they are on disk, so that a
 * failure leaves nothing behind. A task that was complete is open again afterwards.
 */
export const changeEntries = (task: Task, changes: readonly EntryChange[], editNote?: NoteEdit): Promise<void> => inTaskTurn(() => store(task, changes, editNote))

async function store(task: Task, wanted: readonly EntryChange[], editNote?: NoteEdit): Promise<void> {
  // A corrected record may have gone on in another task of its own: it moves here.
  if (await goOnAlone(task)) return store(task, wanted.flatMap(({ before, after }) => [...(before ? [{ before }] : []), ...(after ? [{ after }] : [])]), editNote)
  if (completesItself() && !takesRecords(task) && wanted.every(({ before }) => !before)) await beginAnew(task)
  if (!isOpenForChanges(task)) throw new Error(res.ThePracticeAlreadyHasThisTask)
  // Whoever deleted it meanwhile meant it: a correction must not bring it back unseen.
  if (wanted.some(({ before, after }) => before && after && !findDataEntry(task, before.ID))) throw new Error(res.ThisRecordWasDeleted)
  await storeBegun(task)
  const changes = withLinks(task, wanted)
  const reopened = task.Complete
  const finish: (() => void)[] = []
  await inBatch(res.Saving, async (batch) => {
    for (const { before, after } of changes) {
      if (after) batch.add(storing(task, after))
      else if (before) batch.add(deletion(before))
    }
    // Its time of completion stays: the lists show it as one that still has to go.
    if (reopened) finish.push(changeTask(task, { Complete: false }, batch))
    for (const follow of followers) finish.push((await follow(task, changes, batch, editNote)) ?? (() => {}))
  })
  task.DataEntries = changes.reduce(applied, task.DataEntries)
  task.DateModified = localText()
  for (const done of finish) done()
  tasksChanged.value++
  if (reopened) toast.success(`${task.Title} ${res.Reopened}.`)
  // A whole herd at once would hold up the next save with a thousand of them.
  for (const { before, after } of changes.slice(0, 10)) tryAddBreadcrumb(after ? (before ? 'EditDataEntry' : 'DataEntry') : 'DeleteDataEntry', (after ?? before)!.ID)
}

function applied(entries: readonly DataEntry[], { before, after }: EntryChange): readonly DataEntry[] {
  if (!before) return after ? [...entries, after] : entries
  return entries.flatMap((entry) => (!sameId(entry.ID, before.ID) ? [entry] : after ? [after] : []))
}
