import type { WallTime } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import { format, res, type Texts } from '@/core/texts'
import type { LookupPair } from '@/data/libraries/lookups'
import { casesOf, type SyndromicCase } from '@/models/cases/case'
import { _getAnimal } from '@/models/clients/animals'
import { animalName, getAnimalIDString } from '@/models/clients/names'
import { ofCases, productsOfCase, sharesAmong } from '@/models/notes/cases'
import { inOrder, isFormService } from '@/models/notes/edits'
import { groupsOf, partIn, productName, sum, type DN_Product, type DN_Service, type Note, type TreatMap } from '@/models/notes/note'
import { entryKey, type DataEntry } from '@/models/tasks/DataEntry'
import type { Task } from '@/models/tasks/Task'
import { asGiven, getServiceName, getUnitName, keyify } from '@/models/treatments/names'
import { DataEntryFormTypeNames, DataEntryFormTypes } from '@/static/forms'
import { formOf } from '../entries/forms'
import { dosesWithoutBatch, isWithoutBatch, quantitiesWithout, type DoseKeys } from './batches'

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
  /** From which it is sold, in France. */
  pack: LookupPair | null
  /** How many records stand behind it. */
  records: number
  /** How much of a product left the practice in which way. */
  quantities: Readonly<Record<string, number>>
  /** How much of that is without a batch, though its line has one. */
  unbatched: Readonly<Record<string, number>>
  /** The number of another one, for what comes from elsewhere. */
  prescription: string
  advice: string
  forClient: boolean
  /** The disease case to which it belongs; empty for none. */
  caseID: string
}

const plain = {
  batch: '',
  expiry: '',
  quantity: null,
  unit: '',
  pack: null,
  records: 0,
  quantities: {},
  unbatched: {},
  prescription: '',
  advice: '',
  forClient: false,
  caseID: '',
}

/** What the tables show, and the menu counts; of one disease case alone, if it is named. Hidden services have a number and no row. */
export function rowsOf(all: Note, caseID = '', texts: Texts = res, withoutBatch: DoseKeys = new Set()): NoteRow[] {
  const note = caseID ? ofCases(all, caseID) : all
  const numbers = new Map(inOrder(note).map((id, index) => [id, index + 1]))
  const rows: Omit<NoteRow, 'number'>[] = [
    ...groupsOf(note, texts).map(({ key, name, batch, expiry, delivered, unit, lines, quantities, prescription, advice }) => ({
      ...plain,
      kind: 'product' as const,
      id: key,
      name,
      batch,
      expiry,
      quantity: delivered,
      unit,
      pack: lines[0]!.PackSize,
      records: countOf(lines),
      quantities,
      unbatched: quantitiesWithout(lines, withoutBatch),
      prescription,
      advice,
      caseID: lines[0]!.CaseID,
    })),
    ...note.Services.filter(({ IsHidden }) => !IsHidden).map((line) => ({
      ...plain,
      kind: line.IsProcedure ? ('procedure' as const) : ('service' as const),
      id: line.ID,
      name: serviceName(line, texts),
      quantity: Number(line.Quantity) || 0,
      unit: getUnitName(line.Units, '', texts),
      records: countOf([line]),
      advice: line.Advice,
      caseID: line.CaseID,
    })),
    ...note.ClinicalNotes.map(({ ID, Note: text, ClientNote }) => ({ ...plain, kind: 'clinicalNote' as const, id: ID, name: text, forClient: ClientNote })),
  ]
  return rows.map((row) => ({ ...row, number: numbers.get(row.id)! })).sort((one, other) => one.number - other.number)
}

/** Whether any animal stands behind them, in a record or a disease case. That a form was recorded is about the visit. */
export const haveAnimals = (rows: readonly NoteRow[]): boolean => rows.some(({ kind, records, caseID }) => kind !== 'service' && (records > 0 || !!caseID))

/** In the language on screen, as the user has named it. */
export const nameOfService = ({ Service }: Pick<DN_Service, 'Service'>, texts: Texts = res): string =>
  !Service ? '' : texts === res ? Service.value : getServiceName({ data: String(Service.data), value: Service.value }, texts)

/** A form is called as in the menus. */
export const serviceName = (
  line: DN_Service,
  texts: Texts = res,
): string => (isFormService(line) ? formName(Number(line.Service!.data), texts) : nameOfService(line, texts))

export function formName(type: number, texts: Texts = res): string {
  const form = formOf({ DataEntryType: type })
  return form ? texts[form.title] : (DataEntryFormTypeNames[type] ?? '')
}

/** Everything that was recorded of a product, however it left the practice. */
export const prescribed = ({ quantities }: Pick<NoteRow, 'quantities'>): number => sum(Object.values(quantities))

/** What is charged beyond that. */
export const unprescribed = (
  row: Pick<NoteRow, 'kind' | 'quantity' | 'quantities'>,
): number => (row.kind === 'product' ? Math.max(0, sum([row.quantity, -prescribed(row)])) : 0)

/** An error takes the place of what stands below the field, and says itself how much it has to be. */
export const withLeast = (problem: string | undefined, quantity: number | null, least: number, unit: string): string | undefined =>
  problem && Number(quantity) < least ? `${problem} ${format(res.AtLeastFORMATO0FORMATC, asGiven(least, unit))}` : problem

// ---------------------------------------------------------------- animals

/** What one animal got of one line, in one record or as its part of what a disease case got. */
export interface AnimalRow {
  /** The ID of the record or the case. */
  entry: string
  animal: string
  name: string
  batch: string
  quantity: number
  unit: string
  /** How it left the practice. */
  dispensed: string
  prescription: string
  form: string
}

/** For a sentence: the official ID, and the number that it wears. */
export const animalOf = ({ Name, UID }: Pick<DataEntry, 'Name' | 'UID'>, texts?: Texts): string => getAnimalIDString(Name, _getAnimal(UID)?.ManagementID, texts)

type Line = DN_Product | DN_Service
const isProduct = (line: Line): line is DN_Product => 'AnimalTreatMap' in line

/** Who got what of these lines. Of two records of the same animal the second one says so. */
export function animalRows(task: Task, lines: readonly Line[]): AnimalRow[] {
  const held = new Set(lines.flatMap(({ DataEntries }) => DataEntries.map(upper)))
  const entries = task.DataEntries.filter((entry) => held.has(entryKey(entry)))
  const cases = casesOf(task).filter(({ ID }) => lines.some(({ CaseID }) => sameId(CaseID, ID)))
  const labels = distinct([
    ...entries.map((entry) => [entryKey(entry), labelOf(entry.Name, _getAnimal(entry.UID))] as const),
    ...cases.flatMap(({ ID, Animals }) => Animals.map((animal, index) => [keyify(ID, index), labelOf(animal.AnimalID, _getAnimal(animal.ID))] as const)),
  ])
  const forms = new Map(entries.map((entry) => [entryKey(entry), formName(entry.DataEntryType)]))
  const withoutBatch = dosesWithoutBatch(task)
  const batchOf = (line: Line, entry: string): string => (isProduct(line) && !isWithoutBatch(line, entry, withoutBatch) ? line.BatchNo : '')
  const recorded = lines.flatMap((line) =>
    line.DataEntries.flatMap((entry) =>
      sharesOf(line, entry).map(({ animal, quantity }): AnimalRow => ({
        ...wordsOf(line),
        batch: batchOf(line, entry),
        quantity,
        entry,
        animal: animal ?? labels.get(upper(entry)) ?? '',
        form: forms.get(upper(entry)) ?? '',
      }))
    )
  )
  return [...recorded, ...cases.flatMap((one) => caseRows(one, lines, labels))]
}

/** What was delivered for a disease case is spread over its animals. */
function caseRows({ ID, Animals }: SyndromicCase, lines: readonly Line[], labels: ReadonlyMap<string, string>): AnimalRow[] {
  const form = formName(DataEntryFormTypes.SyndromicSurveillance)
  const services = lines.filter((line) => !isProduct(line) && sameId(line.CaseID, ID))
  return [...productsOfCase(lines.filter(isProduct), ID), ...services].flatMap((line) =>
    sharesAmong(Animals, Number(isProduct(line) ? line.GroupDeliveredQuantity : line.Quantity) || 0).map((quantity, index): AnimalRow => ({
      ...wordsOf(line),
      quantity,
      entry: ID,
      animal: labels.get(keyify(ID, index))!,
      form,
    }))
  )
}

const wordsOf = (line: Line): Pick<AnimalRow, 'name' | 'batch' | 'unit' | 'dispensed' | 'prescription'> =>
  isProduct(line)
    ? {
      name: productName(line),
      batch: line.BatchNo,
      unit: getUnitName(line.Units),
      dispensed: line.Dispensed ?? '',
      prescription: line.ChildPrescription ?? '',
    }
    : { name: serviceName(line), batch: '', unit: getUnitName(line.Units), dispensed: '', prescription: '' }

interface Share {
  quantity: number
  animal?: string
}

/** How much a record has of a line. One about several animals names them in the place of its protocols: then each has its own share. */
function sharesOf(line: Line, entry: string): Share[] {
  const map = (isProduct(line) ? partIn(line.AnimalTreatMap, entry) : (partIn(line.AnimalServiceMap, entry) as TreatMap[string] | undefined)) ?? {}
  const quantityIn = (protocol: string): number => sum(Object.values(map[protocol]!).map(({ quantity }) => quantity))
  const shares = Object.keys(map).flatMap((id): Share[] => {
    const animal = _getAnimal(id)
    return animal ? [{ animal: labelOf(animal.AnimalID, animal), quantity: quantityIn(id) }] : []
  })
  if (shares.length) return shares
  return [{ quantity: isProduct(line) ? sum(Object.keys(map).map(quantityIn)) : (partIn(line.AnimalServiceMap, entry)?.quantity ?? 1) }]
}

/** How many animals stand behind lines, one that was recorded twice counted twice. */
const countOf = (lines: readonly Line[]): number =>
  new Set(lines.flatMap((line) => line.DataEntries.flatMap((entry) => sharesOf(line, entry).map(({ animal }) => `${upper(entry)} ${animal ?? ''}`)))).size

const labelOf = (id: string, animal: { ManagementID: string } | null): string => animalName({ ManagementID: animal?.ManagementID, AnimalID: id })

/** By their keys, each label once. */
function distinct(labels: readonly (readonly [key: string, label: string])[]): Map<string, string> {
  const seen = new Map<string, number>()
  return new Map(labels.map(([key, label]) => {
    const count = (seen.get(label) ?? 0) + 1
    seen.set(label, count)
    return [key, count > 1 ? `${label} (${count})` : label]
  }))
}
