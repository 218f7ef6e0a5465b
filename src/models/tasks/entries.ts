import { toRaw } from 'vue'
import { localText } from '@/core/dates'
import { toast } from '@/core/dialogs'
import { res } from '@/core/texts'
import { inTurn } from '@/data/outbox'
import { inBatch, type Batch } from '@/data/store'
import { tasksChanged } from '@/data/tasks'
import { telemetry } from '@/data/user/telemetry'
import type { Note } from '../notes/note'
import { withLinks } from '../entries/children'
import { finishedElsewhere, finishedVisits, taskModel } from './current'
import { entryKey, findDataEntry, type DataEntry, type EntryChange } from './DataEntry'
import { deletion, entryMeant, headsFor, storing } from './homes'
import { completesItself, isOpenForChanges, takesRecords } from './state'
import { _getTaskModel, beginAnew, changeTask, goOnAlone, isAsKnown, savingOn, sendAgain, storeBegun } from './store'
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
export const changeEntries = (task: Task, changes: readonly EntryChange[], editNote?: NoteEdit): Promise<void> =>
  inTaskTurn(() => savingOn(task, () => store(task, changes, editNote)))

/**
 * The same for what is only told better now, such as whose a typed number is. A task that was complete stays so. What somebody has corrected or
 * deleted while this was worked out stays as they left it. Gives what was changed.
 */
export const tellBetter = (task: Task, wanted: readonly EntryChange[]): Promise<readonly EntryChange[]> =>
  inTaskTurn(() =>
    savingOn(task, async () => {
      const open = taskModel.value
      const isOpenElsewhere = open !== task && open?.getID() === task.getID()
      const changes = wanted.filter(({ before }) => !isOpenElsewhere && task.DataEntries.includes(before!))
      if (changes.length) await (task.Complete ? commit(task, withLinks(task, changes), false) : store(task, changes))
      return changes
    })
  )

async function store(task: Task, wanted: readonly EntryChange[], editNote?: NoteEdit): Promise<void> {
  const key = finishedVisits.get(toRaw(task))
  const idOf = ({ before, after }: EntryChange): string | undefined => before?.ID ?? entryMeant(after!)
  const visit = key && wanted.some(idOf) ? await _getTaskModel(key) : null
  const isThere = (change: EntryChange): boolean => !!visit && !!idOf(change) && !!findDataEntry(visit, idOf(change)!)
  const [there, here] = [wanted.filter(isThere), wanted.filter((change) => !isThere(change))]
  if (!there.length) return storeHere(task, wanted, editNote)
  await correctFinished(task, visit!, there, here.length ? undefined : editNote)
  if (here.length) await storeHere(task, here, editNote)
}

/** Another device has completed the visit: a correction in a task of this one's own would be charged twice, and a deletion lost. */
async function correctFinished(task: Task, visit: Task, wanted: readonly EntryChange[], editNote?: NoteEdit): Promise<void> {
  await commit(visit, withLinks(visit, wanted), false, editNote)
  if (task.getID() !== visit.getID()) return
  const { DataEntries, Note, HerdVisit, otherRecords } = visit
  Object.assign(task, { DataEntries, Note, HerdVisit, otherRecords })
  finishedElsewhere.add(toRaw(task))
}

async function storeHere(task: Task, wanted: readonly EntryChange[], editNote?: NoteEdit): Promise<void> {
  // A corrected record may have gone on in another task of its own: it moves here.
  if (await goOnAlone(task))
    return storeHere(task, wanted.flatMap(({ before, after }) => [...(before ? [{ before }] : []), ...(after ? [{ after }] : [])]), editNote)
  if (completesItself() && !takesRecords(task) && wanted.every(({ before }) => !before)) await beginAnew(task)
  if (!isOpenForChanges(task)) throw new Error(res.ThePracticeAlreadyHasThisTask)
  // Whoever deleted it meanwhile meant it: a correction must not bring it back unseen.
  const known = new Set(task.DataEntries.map(entryKey))
  if (wanted.some(({ before, after }) => before && after && !known.has(entryKey(before)))) throw new Error(res.ThisRecordWasDeleted)
  await storeBegun(task)
  const reopened = task.Complete
  await commit(task, withLinks(task, wanted), reopened, editNote)
  if (reopened) toast.success(`${task.Title} ${res.Reopened}.`)
}

async function commit(task: Task, changes: readonly EntryChange[], reopened: boolean, editNote?: NoteEdit): Promise<void> {
  const finish: (() => void)[] = []
  await inBatch(res.Saving, async (batch) => {
    // Its time of completion stays: the lists show it as one that still has to go.
    if (reopened) finish.push(changeTask(task, { Complete: false }, batch))
    finish.push(await addEntryChanges(task, changes, batch, editNote))
  })
  for (const done of finish) done()
}

/**
 * Adds changes to a batch that something else has to be on disk with, within the task's turn. Gives what brings the task in memory
 * up to date then.
 */
export async function addEntryChanges(task: Task, wanted: readonly EntryChange[], batch: Batch, editNote?: NoteEdit): Promise<() => void> {
  batch.add(isAsKnown(task))
  const changes = withHeads(task, wanted)
  for (const { before, after } of changes) {
    if (after) batch.add(storing(task, after))
    else if (before) batch.add(deletion(before))
  }
  // The device may be hearing just now that another one has completed it.
  batch.add(sendAgain(task))
  const finish: (() => void)[] = []
  for (const follow of followers) finish.push((await follow(task, changes, batch, editNote)) ?? (() => {}))
  // The next cow would wait for a transaction of its own. Of a whole herd at once, some tell enough.
  for (const { before, after } of changes.slice(0, 10))
    telemetry?.addBreadcrumb(after ? (before ? 'EditDataEntry' : 'DataEntry') : 'DeleteDataEntry', (after ?? before)!.ID, batch)
  return () => {
    task.DataEntries = applied(task.DataEntries, changes)
    task.DateModified = localText()
    for (const done of finish) done()
    tasksChanged.value++
  }
}

function withHeads(task: Task, changes: readonly EntryChange[]): readonly EntryChange[] {
  const added = changes.flatMap(({ before, after }) => (!before && after ? [after] : []))
  const heads = headsFor(added, [...task.DataEntries, ...added])
  return heads.length ? [...changes, ...heads.map((after) => ({ after }))] : changes
}

/** A corrected entry keeps its place. Found by their keys: a whole herd may change at once. */
export function applied(entries: readonly DataEntry[], changes: readonly EntryChange[]): readonly DataEntry[] {
  const now = new Map(entries.map((entry) => [entryKey(entry), entry]))
  for (const { before, after } of changes) {
    if (!before) now.set(entryKey(after!), after!)
    else if (!after) now.delete(entryKey(before))
    else if (now.has(entryKey(before))) now.set(entryKey(before), after)
  }
  return [...now.values()]
}
