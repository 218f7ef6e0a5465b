/*
 * Deletes a product group, a service or a clinical note from a delivery note, once the user has
 * agreed. The exported functions gather the line's name, the records behind it and the edit that
 * removes it, and hand these to `deleteLine`. That one refuses if a record was made on a form
 * other than the treatment form; otherwise it asks, naming the side effects, and then saves. None
 * of them consults `mayDelete`, so the caller has to do so first.
 */
import { long } from '@/core/dates'
import { askToDelete, choose } from '@/core/dialogs'
import { format, res } from '@/core/texts'
import { alsoHolding, entriesOf, isByHand, isFormService, linesOf, removeClinicalNote, removeProducts, removeService } from '@/models/notes/edits'
import { productName, type Group, type Note } from '@/models/notes/note'
import { rulesOf } from '@/models/notes/rules'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries, findDataEntry } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'
import { country } from '@/static/countries'
import { DataEntryFormTypes } from '@/static/forms'
import { editNote } from './follow'
import { animalOf, formName, serviceName } from './rows'
import { openNoteDialog } from './screen'

// A line that was worked out goes with the records behind it: otherwise it would be back at the next one. The user is told
// of every animal and of every other line that loses something.

/** In France, what was recorded is deleted with its record alone. */
export const mayDelete = (lines: Parameters<typeof isByHand>[0]): boolean => country().deletesRecordsByLine || isByHand(lines)

/** False when it stays. */
export function deleteGroup(task: Task, key: string): Promise<boolean> {
  // The key must be one of the note's groups, as the name and the ID come from its first line. The
  // IDs are taken before the user is asked, so the edit removes just these lines.
  const lines = linesOf(task.Note!, key)
  const ids = lines.map(({ ID }) => ID)
  return deleteLine(task, { id: key, line: ids[0]!, name: productName(lines[0]!), entries: entriesOf(lines) }, (note) => removeProducts(note, ids, rulesOf()!))
}

export function deleteService(task: Task, id: string): Promise<boolean> {
  const service = task.Note!.Services.find(({ ID }) => ID === id)!
  // Without entries the records behind a form's service stay, and only the note is edited.
  const entries = isFormService(service) ? [] : service.DataEntries
  return deleteLine(task, { id, line: id, name: serviceName(service), entries }, (note) => removeService(note, id, rulesOf()!))
}

export const deleteClinicalNote = (task: Task, id: string): Promise<boolean> =>
  deleteLine(task, { id, line: id, name: res.ClinicalNote, entries: [] }, (note) => removeClinicalNote(note, id, rulesOf()!))

interface Deleted {
  /** As the tables know it. */
  id: string
  /** The ID of a line. */
  line: string
  name: string
  entries: readonly string[]
}

async function deleteLine(task: Task, { id, line, name, entries }: Deleted, edit: (note: Note) => Note): Promise<boolean> {
  // An entry whose record is no longer found is skipped. If none is left, the line is deleted like
  // one without records.
  const records = entries.flatMap((entry) => findDataEntry(task, entry) ?? [])
  const others = records.filter(({ DataEntryType }) => DataEntryType !== DataEntryFormTypes.DiagnosisTreatments)
  if (others.length) {
    // Either answer keeps the line; the first button also opens the records behind it.
    if ((await choose(refusal(others), [res.ViewTreatments, res.Cancel])) === 0) openNoteDialog('records', line)
    return false
  }
  const question = [format(res.AreYouSureYouWantToDeleteFORMATO0FORMATC, name), ...sideEffects(task.Note!, id, records)].join('\n\n')
  if (!(await askToDelete(question))) return false
  // A change with `before` alone deletes the record. The edit goes along with it, so that line and
  // records disappear in one save; `followWithNote` applies the edit first and then takes off what
  // the records had brought.
  if (records.length) await changeEntries(task, records.map((before) => ({ before })), edit)
  else await editNote(task, edit)
  // Reached only after the save, as a failure rejects the promise instead.
  return true
}

/** What was taken down on another form is changed there. */
function refusal(records: readonly DataEntry[]): string {
  // The set names each form once: two records of one form and one of another give two lines.
  const forms = new Set(records.map(({ DataEntryType }) => `- ${formName(DataEntryType)}`))
  return [res.CannotDeleteWhileThereAreLinkedTreatmentsInTheFollowingDataEntryTypesPleaseUpdateOrDeleteThemManually, ...forms].join('\n')
}

function sideEffects(note: Note, id: string, records: readonly DataEntry[]): string[] {
  if (!records.length) return []
  const animals = [...new Set(records.map((one) => animalOf(one)))].join(', ')
  // The line's own `id` goes along to tell it apart from the others that the same records feed.
  const { groups, procedures } = alsoHolding(note, records.map(({ ID }) => ID), id)
  const lines = [...groups.map(groupWords), ...procedures.map((line) => `- ${serviceName(line)}`)]
  return [
    format(res.FORMATO0FORMATCLinkedTreatmentsWillAlsoBeDeletedForAnimalsFORMATO1FORMATC, records.length, animals),
    ...(lines.length ? [[alsoUsed(groups.length, procedures.length), ...lines].join('\n')] : []),
  ]
}

/**
 * Called only when at least one count is above zero. With 2 products and 0 procedures the first
 * text is used, with 0 and 1 the second, with 2 and 1 the last.
 */
function alsoUsed(products: number, procedures: number): string {
  if (!procedures) return format(res.TheseTreatmentsUseFORMATO0FORMATCAdditionalProductsWhichWillAlsoBeAffected, products)
  if (!products) return format(res.TheseTreatmentsUseFORMATO0FORMATCAdditionalProceduresWhichWillAlsoBeAffected, procedures)
  return format(res.TheseTreatmentsUseFORMATO0FORMATCAdditionalProductsAndFORMATO1FORMATCAdditionalProcedureWhichWillAlsoBeAffected, products, procedures)
}

/**
 * A missing batch or expiry is dropped together with its label, so no separator is left dangling.
 */
const groupWords = ({ name, batch, expiry }: Group): string =>
  [`- ${name}`, batch && `${res.BatchNo} ${batch}`, expiry && `${res.Expiration} ${long(expiry)}`].filter(Boolean).join(' · ')
