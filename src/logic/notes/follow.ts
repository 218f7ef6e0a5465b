import { RecordError } from '@/core/errors'
import { sameId } from '@/core/ids'
import { session } from '@/core/session'
import { inBatch, type Batch } from '@/data/store'
import { newNote, type Note } from '@/models/notes/note'
import { place, type Recorded } from '@/models/notes/place'
import { rulesOf, type NoteRules } from '@/models/notes/rules'
import { changes, freeze } from '@/models/notes/store'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { followEntries, type EntryChange } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'
import { applicationsOf } from '@/models/treatments/treating'
import { DataEntryFormTypeNames } from '@/static/forms'
import { treatingOf } from '../entries/forms'

/** What an entry brings onto the note: what was given and done, and that the form was recorded. */
function recordedIn(entry: DataEntry | undefined): Recorded | undefined {
  if (!entry) return undefined
  const treating = treatingOf(entry)
  return { applications: treating ? applicationsOf(treating) : [], form: { type: entry.DataEntryType as never, name: DataEntryFormTypeNames[entry.DataEntryType] ?? '' } }
}

/** A failure here must not cost the entry. What it leaves out is worked out when the note is opened. */
function placeEntry(note: Note, { before, after }: EntryChange, rules: NoteRules): Note {
  const entry = (after ?? before)!.ID
  try {
    return place(note, entry, recordedIn(before), recordedIn(after), rules)
  } catch (failure) {
    RecordError(failure)
    return { ...note, header: { ...note.header, Stale: [...note.header.Stale.filter((id) => !sameId(id, entry)), entry] } }
  }
}

/** The note that a task's entries give. */
const noteFrom = (entries: readonly DataEntry[], rules: NoteRules): Note =>
  entries.reduce((note, after) => placeEntry(note, { after }, rules), newNote({ ProcessMode: rules.mode }))

/** Adds to a batch what turns the task's note into another one. Gives what brings the task up to date once that is on disk. */
export function changeNote(task: Task, note: Note, batch: Batch): () => void {
  for (const statement of changes(task.getID(), task.Note, note)) batch.add(statement)
  return () => {
    task.Note = freeze(note)
    task.otherRecords = { ...task.otherRecords, _NewDeliveryNotes: note.Products.length + note.Services.length + note.ClinicalNotes.length }
  }
}

/** Every edit of a note is a function of it. It counts once it is on disk. */
export async function editNote(task: Task, edit: (note: Note) => Note, text?: string): Promise<void> {
  if (!task.Note) return
  const note = edit(task.Note)
  if (note === task.Note) return
  let finish = (): void => {}
  await inBatch(text ?? '', (batch) => void (finish = changeNote(task, note, batch)))
  finish()
}

/** The task's note, made of everything recorded so far when there is none yet, and with what could not be worked out before. Null where notes are of another kind. */
export async function openNote(task: Task): Promise<Note | null> {
  const rules = rulesOf()
  if (!rules || !session.isBrisvo) return null
  const known = task.Note ?? noteFrom(rules.isFed ? task.DataEntries : [], rules)
  const stale = task.DataEntries.filter(({ ID }) => known.header.Stale.some((id) => sameId(id, ID)))
  const fresh: Note = { ...known, header: { ...known.header, Stale: [] } }
  const note = stale.reduce((now, after) => placeEntry(now, { after }, rules), fresh)
  if (stale.length || !task.Note) {
    let finish = (): void => {}
    await inBatch('', (batch) => void (finish = changeNote(task, stale.length ? note : known, batch)))
    finish()
  }
  return task.Note
}

/** Keeps the note in step with what is recorded, in the same transaction. */
export const followWithNote = (): void =>
  followEntries((task, made, batch) => {
    const rules = rulesOf()
    if (!rules?.isFed || !session.isBrisvo) return
    const note = task.Note ?? noteFrom(task.DataEntries, rules)
    return changeNote(task, made.reduce((now, change) => placeEntry(now, change, rules), note), batch)
  })
