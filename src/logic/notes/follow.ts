import { RecordError } from '@/core/errors'
import { sameId } from '@/core/ids'
import { session } from '@/core/session'
import { applyDatabaseDataForPage } from '@/data/libraries/pages'
import { inBatch, type Batch } from '@/data/store'
import { casesOf } from '@/models/cases/case'
import { activityOf, decide, placeDecided, type ActivityRecord } from '@/models/notes/activity'
import { applicationsOfCase } from '@/models/notes/cases'
import { withoutOldDocuments, type Told } from '@/models/notes/consent'
import { listsFor } from '@/models/notes/lists'
import { migrated } from '@/models/notes/migration'
import { countRows, newNote, sum, type Header, type Note } from '@/models/notes/note'
import { withPacks } from '@/models/notes/packs'
import { place } from '@/models/notes/place'
import { hasFinalised, isFrench, prescribe } from '@/models/notes/prescriptions'
import { rulesOf, type NoteRules } from '@/models/notes/rules'
import { defaultLocation } from '@/models/notes/stock'
import { changes, freeze } from '@/models/notes/store'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { syncAndGetUserDetails } from '@/models/tasks/downloads'
import { applied, followEntries, inTaskTurn, type EntryChange } from '@/models/tasks/entries'
import { isCounted } from '@/models/tasks/homes'
import { registerLock } from '@/models/tasks/locks'
import { goOnAlone, isAsKnown, savingOn, storeBegun } from '@/models/tasks/store'
import type { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { DataEntryFormTypeNames, DataEntryFormTypes } from '@/static/forms'
import { formOf } from '../entries/forms'
import { applicationsIn, findingsIn, treatingOf } from '../entries/findings'
import { begin } from './begin'

/** They bring nothing onto the note: a disease case is charged by its deliverables, the case book not at all. */
const withoutActivity: readonly number[] = [DataEntryFormTypes.SyndromicSurveillance, DataEntryFormTypes.ExDxTxPx]

/** What an entry brings onto the note: what was given and done, and that the form was recorded. */
export function recordedIn(entry: DataEntry | undefined): ActivityRecord | undefined {
  if (!entry || !isCounted(entry) || withoutActivity.includes(entry.DataEntryType)) return undefined
  const [treating] = treatingOf(entry)
  return {
    ID: entry.ID,
    DataType: treating?.DataType,
    DateTimeStamp: entry.DateTimeStamp,
    AnimalID: treating?.ID ?? entry.Name,
    ManagementID: treating?.ManagementID ?? '',
    applications: applicationsIn(entry),
    form: {
      type: entry.DataEntryType as never,
      name: DataEntryFormTypeNames[entry.DataEntryType] ?? '',
      subServices: formOf(entry)?.tells?.subServices?.(payloadOf(entry)),
    },
  }
}

/** What is charged depends on the practice's lists. Where they can't be read, the vet has to say what is meant. */
const readLists = (): Promise<void> => applyDatabaseDataForPage('DeliveryNote').catch(() => {})

function mayTreat(entry: DataEntry | undefined): boolean {
  const tells = entry && formOf(entry)?.tells
  return !!(tells?.treating ?? tells?.applications)
}

/** A failure here must not cost the entry. What it leaves out is worked out when the note is opened. */
function placeEntry(note: Note, { before, after }: EntryChange, rules: NoteRules): Note {
  const entry = (after ?? before)!.ID
  try {
    const [was, is] = [recordedIn(before), recordedIn(after)]
    if (!rules.isDecided) return place(note, entry, was, is, rules)
    return placeDecided(
      note,
      entry,
      was,
      is,
      is ? decide(is, activityOf(note, entry), listsFor({ ...note.header, ...defaultLocation(note.header) })) : [],
      rules,
    )
  } catch (failure) {
    RecordError(failure)
    return { ...note, header: { ...note.header, Stale: [...note.header.Stale.filter((id) => !sameId(id, entry)), entry] } }
  }
}

export const placeEntries = (note: Note, made: readonly EntryChange[], rules: NoteRules): Note =>
  made.reduce((now, change) => placeEntry(now, change, rules), note)

/** In France, nobody finalises a note: its prescriptions are what becomes final. */
const headerFor = (mode: string): Partial<Header> => ({ ProcessMode: mode, ...(mode === 'France' && { IsFinalised: true, PrescriptionNo: null }) })

/** The note that a task's entries give. */
const noteFrom = (entries: readonly DataEntry[], rules: NoteRules): Note =>
  placeEntries(newNote(headerFor(rules.mode)), rules.isFed ? entries.map((after) => ({ after })) : [], rules)

/** What somebody did on a note by hand: lines that were added, without what was recorded. */
const addedByHand = (note: Note): Pick<Note, 'Products' | 'Services'> => ({
  Products: note.Products.filter(({ Manual }) => Manual).map((line) => ({
    ...line,
    AnimalTreatMap: {},
    DataEntries: [],
    GroupDeliveredQuantity: sum([line.GroupDeliveredQuantity, -line.AutoFullPackGroupDeliveredQuantity, line.Allotted]),
    AutoFullPackGroupDeliveredQuantity: 0,
    Allotted: 0,
  })),
  Services: note.Services.filter(({ Manual }) => Manual).map((line) => ({
    ...line,
    AnimalServiceMap: {},
    SubServices: [],
    DataEntries: [],
    Quantity: sum([line.Quantity, -Number(line.AutoQuantity), line.Allotted]),
    AutoQuantity: 0,
    Allotted: 0,
  })),
})

/**
 * The practice has come to charge in another way: what was recorded is worked out anew. Signatures, what the client has agreed
 * to, clinical notes and whatever was added by hand stay. So does a note of which a prescription is final.
 */
function inMode(note: Note, entries: readonly DataEntry[], rules: NoteRules): Note {
  const { ProcessMode, ServiceConsentDataEntriesConfirmed, CascadeWithdrawalDataEntriesConfirmed } = note.header
  // What has gone on in a task of its own has no mode yet.
  if (ProcessMode === rules.mode || (ProcessMode && hasFinalised(note))) return note
  const placed = placeEntries({ ...note, ...addedByHand(note), ActivityItems: [] }, rules.isFed ? entries.map((after) => ({ after })) : [], rules)
  return {
    ...placed,
    header: {
      ...placed.header,
      ServiceConsentDataEntriesConfirmed,
      CascadeWithdrawalDataEntriesConfirmed,
      ...(isFrench(note) && { IsFinalised: null }),
      ...headerFor(rules.mode),
    },
  }
}

/** The task's note as the practice works today, made of everything recorded so far when there is none yet. */
function currentNote({ Note, DataEntries, SyncDate }: Task, rules: NoteRules): Note {
  if (!Note) return noteFrom(DataEntries, rules)
  // What the practice has is what it charges.
  return SyncDate ? Note : inMode(Note, DataEntries, rules)
}

/** What the documents say of it, together with the note. */
function toldOf(entry: DataEntry | undefined, note: Note): Told[] {
  if (entry?.DataEntryType === DataEntryFormTypes.SyndromicSurveillance)
    return casesOf({ DataEntries: [entry] }).map((one) => ({ animal: [], applications: applicationsOfCase(one, note), lines: [], about: [] }))
  const record = recordedIn(entry)
  return record
    ? [{
      animal: [record.AnimalID, record.ManagementID],
      applications: record.applications,
      lines: treatingOf(entry!).flatMap(({ MultiTreatments }) => MultiTreatments),
      about: [
        ...treatingOf(entry!).flatMap(({ Diagnoses }) => Diagnoses.map(({ value }) => value)),
        ...findingsIn(entry!, 'weighings').flatMap(({ Weight }) => Weight || []),
      ],
    }]
    : []
}

const isTreated = (entry: DataEntry | undefined): boolean => !!entry && treatingOf(entry).length > 0

/** The note with the prescriptions that a French practice needs for what was recorded. Scoring cow after cow doesn't wait for them. */
function prescribed(task: Task, note: Note, made: readonly EntryChange[], batch: Batch): Note {
  if (!isFrench(note) && !note.Prescriptions.length) return note
  const isAsBefore = task.Note?.Products === note.Products && task.Note.Prescriptions === note.Prescriptions
  if (isAsBefore && !made.some(({ before, after }) => isTreated(before) || isTreated(after))) return note
  try {
    const records = isFrench(note) ? applied(task.DataEntries, made).filter(isCounted).flatMap(treatingOf) : []
    return prescribe(note, records, () => viewModel.generatePrescriptionNo(batch), (number) => viewModel.isOwnPrescriptionNo(number))
  } catch (failure) {
    // The next change works them all out again.
    RecordError(failure)
    return note
  }
}

/** Adds to a batch what turns the task's note into another one. Gives what brings the task up to date once that is on disk. */
export function changeNote(task: Task, changed: Note, batch: Batch, made: readonly EntryChange[] = []): () => void {
  const current = withoutOldDocuments(task.Note, changed, {
    before: () => made.flatMap(({ before }) => toldOf(before, task.Note!)),
    after: () => made.flatMap(({ after }) => toldOf(after, changed)),
  })
  const last = viewModel.PrescriptionRev
  const note = begin(task, prescribed(task, withPacks(current), made, batch), batch)
  const isNumbered = viewModel.PrescriptionRev !== last
  for (const statement of changes(task.getID(), task.Note, note)) batch.add(statement)
  return () => {
    task.Note = freeze(note)
    task.otherRecords = { ...task.otherRecords, _NewDeliveryNotes: countRows(note) }
    // The user's other devices go on from this number.
    if (isNumbered) void syncAndGetUserDetails().catch(RecordError)
  }
}

/** What has to become true together with an edit. */
type Along = (batch: Batch) => Promise<void>

async function saveNote(task: Task, note: Note, text = '', along?: Along): Promise<void> {
  await storeBegun(task)
  let finish = (): void => {}
  await inBatch(text, async (batch) => {
    batch.add(isAsKnown(task))
    finish = changeNote(task, note, batch)
    await along?.(batch)
  })
  finish()
}

/** Every edit of a note is a function of it. It counts once it is on disk. */
export const editNote = (task: Task, edit: (note: Note) => Note, text?: string, along?: Along): Promise<void> =>
  inTaskTurn(async () => {
    const edited = task.Note
    if (!edited) return
    await savingOn(task, async () => {
      if (isFrench(edited)) await readLists()
      await goOnAlone(task)
      // Where the visit has become another one meanwhile, that may have no note yet.
      const before = task.Note ?? newNote(headerFor(edited.header.ProcessMode))
      const note = edit(before)
      if (note !== before) await saveNote(task, note, text, along)
    })
  })

/** The task's note, made of everything recorded so far when there is none yet, and with what could not be worked out before. Null where notes are of another kind. */
export async function openNote(task: Task): Promise<Note | null> {
  const rules = rulesOf()
  if (!rules || !session.isBrisvo) return null
  await readLists()
  return inTaskTurn(() => savingOn(task, async () => {
    const current = currentNote(task, rules)
    const known = task.SyncDate ? current : migrated(current, rules)
    const stale = task.DataEntries.filter(({ ID }) => known.header.Stale.some((id) => sameId(id, ID)))
    const location = defaultLocation(known.header)
    const isSettled = known === task.Note && !stale.length && !Object.keys(location).length
    if (isSettled && !isFrench(known)) return known
    const header = isSettled ? known.header : { ...known.header, ...location, Stale: [] }
    // What another device has recorded may need other prescriptions.
    const Prescriptions = isFrench(known) ? [...known.Prescriptions] : known.Prescriptions
    await saveNote(task, placeEntries({ ...known, header, Prescriptions }, stale.map((after) => ({ after })), rules))
    return task.Note
  }))
}

/** Its animals share what stands on the note, however the practice works with it. */
const isOfCase = ({ before, after }: EntryChange): boolean => (after ?? before)?.DataEntryType === DataEntryFormTypes.SyndromicSurveillance

/** Keeps the note in step with what is recorded, in the same transaction. */
export function followWithNote(): void {
  registerLock(({ Note }) => hasFinalised(Note))
  followEntries(async (task, made, batch, edit) => {
    const rules = rulesOf()
    if (!rules || !session.isBrisvo || !(rules.isFed || edit || (task.Note && made.some(isOfCase)))) return
    // Scoring cow after cow doesn't wait for them.
    const isKnown = task.Note?.header.ProcessMode === rules.mode
    const needsLists = rules.isDecided || rules.mode === 'France'
    if (needsLists && [...made.map(({ before, after }) => after ?? before), ...(isKnown ? [] : task.DataEntries)].some(mayTreat)) await readLists()
    const current = currentNote(task, rules)
    // The user has decided about the note as it stands on the screen.
    return changeNote(task, placeEntries(edit ? edit(current) : current, rules.isFed ? made : [], rules), batch, made)
  })
}
