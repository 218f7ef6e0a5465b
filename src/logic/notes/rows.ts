import type { WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { res } from '@/core/texts'
import { _getAnimal } from '@/models/clients/animals'
import { inOrder, isFormService } from '@/models/notes/edits'
import { groupsOf, productName, sum, type DN_Product, type DN_Service, type Note } from '@/models/notes/note'
import { entryKey, type DataEntry } from '@/models/tasks/DataEntry'
import type { Task } from '@/models/tasks/Task'
import { getAnimalIDString, getUnitName, intlNo } from '@/models/treatments/names'
import { DataEntryFormTypeNames } from '@/static/forms'
import { formOf } from '../entries/forms'

export type RowKind = 'product' | 'procedure' | 'service' | 'clinicalNote'

/** A row of the note, whatever it is. */
export interface NoteRow {
  kind: RowKind
  /** The key of a group, or the ID of any other line. */
  id: string
  /** Its place on the note, from 1. */
  number: number
  name: string
  batch: string
  expiry: WallTime
  /** What is charged. */
  quantity: number | null
  unit: string
  /** How many records stand behind it. */
  records: number
  /** How much of a product left the practice in which way. */
  quantities: Readonly<Record<string, number>>
  advice: string
  forClient: boolean
}

const plain = { batch: '', expiry: '', quantity: null, unit: '', records: 0, quantities: {}, advice: '', forClient: false }

/** What the tables show, and the menu counts. Hidden services have a number and no row. */
export function rowsOf(note: Note): NoteRow[] {
  const numbers = new Map(inOrder(note).map((id, index) => [id, index + 1]))
  const rows: Omit<NoteRow, 'number'>[] = [
    ...groupsOf(note).map(({ key, name, batch, expiry, delivered, unit, lines, quantities, advice }) =>
      ({ ...plain, kind: 'product' as const, id: key, name, batch, expiry, quantity: delivered, unit, records: new Set(lines.flatMap(({ DataEntries }) => DataEntries)).size, quantities, advice })),
    ...note.Services.filter(({ IsHidden }) => !IsHidden).map((line) =>
      ({ ...plain, kind: line.IsProcedure ? ('procedure' as const) : ('service' as const), id: line.ID, name: serviceName(line), quantity: Number(line.Quantity) || 0, unit: getUnitName(line.Units), records: line.DataEntries.length, advice: line.Advice })),
    ...note.ClinicalNotes.map(({ ID, Note: text, ClientNote }) => ({ ...plain, kind: 'clinicalNote' as const, id: ID, name: text, forClient: ClientNote })),
  ]
  return rows.map((row) => ({ ...row, number: numbers.get(row.id)! })).sort((one, other) => one.number - other.number)
}

/** A form is called as in the menus. */
export const serviceName = (line: DN_Service): string => (isFormService(line) ? formName(Number(line.Service!.data)) : (line.Service?.value ?? ''))

export function formName(type: number): string {
  const form = formOf({ DataEntryType: type })
  return form ? res[form.title] : (DataEntryFormTypeNames[type] ?? '')
}

export const amount = (quantity: number, unit: string): string => `${intlNo(quantity, 2)} ${unit}`.trim()

// ---------------------------------------------------------------- animals

/** What one animal got of one line, in one record. */
export interface AnimalRow {
  /** The ID of the record. */
  entry: string
  animal: string
  name: string
  batch: string
  quantity: number
  unit: string
  /** How it left the practice. */
  dispensed: string
  form: string
}

/** For a sentence: the official ID, and the number that it wears. */
export const animalOf = ({ Name, UID }: Pick<DataEntry, 'Name' | 'UID'>): string => getAnimalIDString(Name, _getAnimal(UID)?.ManagementID)

type Line = DN_Product | DN_Service
const isProduct = (line: Line): line is DN_Product => 'AnimalTreatMap' in line

/** Who got what of these lines. Of two records of the same animal the second one says so. */
export function animalRows(task: Task, lines: readonly Line[]): AnimalRow[] {
  const held = new Set(lines.flatMap(({ DataEntries }) => DataEntries.map(upper)))
  const entries = task.DataEntries.filter((entry) => held.has(entryKey(entry)))
  const labels = labelsOf(entries)
  const forms = new Map(entries.map((entry) => [entryKey(entry), formName(entry.DataEntryType)]))
  return lines.flatMap((line) => line.DataEntries.map((entry): AnimalRow =>
    ({ ...(isProduct(line) ? givenOf(line, entry) : doneOf(line, entry)), entry, animal: labels.get(upper(entry)) ?? '', form: forms.get(upper(entry)) ?? '' })))
}

type Given = Omit<AnimalRow, 'entry' | 'animal' | 'form'>

const givenOf = (line: DN_Product, entry: string): Given => ({
  name: productName(line), batch: line.BatchNo, unit: getUnitName(line.Units), dispensed: line.Dispensed ?? '',
  quantity: sum(Object.values(line.AnimalTreatMap[entry] ?? {}).flatMap((steps) => Object.values(steps).map(({ quantity }) => quantity))),
})

const doneOf = (line: DN_Service, entry: string): Given => ({ name: serviceName(line), batch: '', unit: getUnitName(line.Units), dispensed: '', quantity: line.AnimalServiceMap[entry]?.quantity ?? 1 })

function labelsOf(entries: readonly DataEntry[]): Map<string, string> {
  const seen = new Map<string, number>()
  return new Map(entries.map((entry) => {
    const worn = _getAnimal(entry.UID)?.ManagementID
    const animal = worn ? `${worn} · ${entry.Name}` : entry.Name
    const count = (seen.get(animal) ?? 0) + 1
    seen.set(animal, count)
    return [entryKey(entry), count > 1 ? `${animal} (${count})` : animal]
  }))
}
