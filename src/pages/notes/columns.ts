/*
 * Builds the column lists for three tables: the lines of a delivery note, what each animal got,
 * and the animals behind one line. The columns take their texts from small helper functions for
 * each row and are handed to filledColumns together with the rows they are meant for. For the
 * note, isPractice decides the shape: one numbered list with the kind in words, or groups by kind
 * with a column for each way of dispensing.
 */
import { sameId } from '@/core/ids'
import { res } from '@/core/texts'
import { batchColumns } from '@/logic/notes/batches'
import { prescribed, unprescribed, type AnimalRow, type NoteRow, type RowKind } from '@/logic/notes/rows'
import type { SyndromicCase } from '@/models/cases/case'
import { animalsIn } from '@/models/notes/cases'
import { inPacks } from '@/models/notes/packs'
import { amount, asGiven } from '@/models/treatments/names'
import { orderTypeJSON, orderTypeName } from '@/static/orderTypes'
import { filledColumns, type Column } from '@/ui/tableRows'

/**
 * The index in this list is the number that the hidden kind column gives a row, so the order here
 * ranks the kinds: a product is 0, a clinical note 3.
 */
const kinds: readonly RowKind[] = ['product', 'procedure', 'service', 'clinicalNote']
/** Most are products: those go without saying. */
const kindName = ({ kind, forClient }: NoteRow): string =>
  ({
    product: '',
    procedure: res.Procedure,
    service: res.DeliveryNoteService,
    clinicalNote: forClient ? `${res.ClinicalNote} (${res.Client})` : res.ClinicalNote,
  })[kind]
const heading = ({ kind }: NoteRow): string =>
  ({ product: res.Products, procedure: res.Procedures, service: res.DeliveryNoteServices, clinicalNote: res.ClinicalNotes })[kind]

/** A clinical note may fill a page. */
const shortened = (text: string): string => (text.length > 80 ? `${text.slice(0, 80).trimEnd()} …` : text)

/**
 * Empty for the other kinds, so that a plain No stands only beside a clinical note that the client
 * doesn't see.
 */
const visible = ({ kind, forClient }: NoteRow): string => (kind === 'clinicalNote' ? (forClient ? res.Yes : res.No) : '')
/**
 * Null means no quantity at all and leaves the cell empty, while 0 still goes through amount. An
 * empty part is dropped before joining, so no separator is left dangling where there is no pack
 * text.
 */
const charged = ({ quantity, unit, pack }: NoteRow): string =>
  quantity === null ? '' : [amount(quantity, unit), inPacks(pack, quantity)].filter(Boolean).join(' · ')

/** A practice numbers all lines in one list; otherwise each kind stands under its heading. */
export function noteColumns(rows: readonly NoteRow[], isPractice: boolean, cases: readonly SyndromicCase[]): Column<NoteRow>[] {
  // A line can come from records, from a disease case or from both: 2 records and a case with 3
  // animals make 5.
  const animals = ({ records, caseID }: NoteRow): number => records + animalsIn(cases, caseID)
  const type: Column<NoteRow> = isPractice
    ? { key: 'kind', label: res.Type, text: kindName }
    : { key: 'kind', label: '', kind: 'number', value: ({ kind }) => kinds.indexOf(kind), text: heading, hidden: true }
  // Value and text both come from the same function. Zero and undefined give an empty text, and
  // the addition is written only after an amount: 5 on another prescription becomes "5 (RX-9981)",
  // but 0 shows no prescription either.
  const column = (key: string, label: string, of: (row: NoteRow) => number | undefined, more: (row: NoteRow) => string = () => ''): Column<NoteRow> => ({
    key,
    label,
    kind: 'number',
    value: of,
    text: (row) => (of(row) ? asGiven(of(row)!, row.unit) + more(row) : ''),
  })
  // The order type's ID is both the column key and the key into the row's quantities, so the two
  // must stay the same.
  const ways = isPractice ? [] : [
    ...orderTypeJSON().map(({ ID, Name }) =>
      column(ID, Name, ({ quantities }) => quantities[ID], ({ prescription }) => (ID === 'Other' && prescription ? ` (${prescription})` : ''))
    ),
    column('prescribed', res.TotalPrescribed, prescribed),
    column('unprescribed', res.Unprescribed, unprescribed),
  ]
  return filledColumns(rows, [
    { key: 'name', label: res.ProductServiceNote, text: ({ number, name }) => (isPractice ? `${number}. ${shortened(name)}` : shortened(name)) },
    type,
    ...batchColumns(res),
    { key: 'records', label: res.Animals, kind: 'number', value: animals, text: (row) => String(animals(row) || '') },
    { key: 'case', label: res.Case, value: ({ caseID }) => cases.find(({ ID }) => sameId(ID, caseID))?.Name ?? '' },
    ...ways,
    { key: 'advice', label: res.Advice, text: ({ advice }) => shortened(advice) },
    ...(isPractice ? [] : [{ key: 'forClient', label: res.VisibleToClient, value: visible }]),
    { key: 'quantity', label: res.TotalDelivered, kind: 'number', text: charged, main: true },
  ])
}

const wayName = ({ dispensed, prescription }: AnimalRow): string => orderTypeName(dispensed, prescription)
/**
 * A function, so that each table gets its own column object and the label is read when the columns
 * are built.
 */
const given = (): Column<AnimalRow> => ({
  key: 'quantity',
  label: res.Quantity,
  kind: 'number',
  text: ({ quantity, unit }) => asGiven(quantity, unit),
  main: true,
})

/** What each animal got, under its name. */
export const perAnimalColumns = (rows: readonly AnimalRow[]): Column<AnimalRow>[] => filledColumns(rows, [
  { key: 'animal', label: res.Animal, hidden: true },
  { key: 'name', label: res.ProductServiceNote, wide: true },
  { key: 'batch', label: res.BatchNo },
  { key: 'dispensed', label: res.OrderType, text: wayName },
  given(),
])

/** The animals behind one line. */
export const behindLineColumns = (rows: readonly AnimalRow[]): Column<AnimalRow>[] => filledColumns(rows, [
  { key: 'animal', label: res.Animal },
  { key: 'dispensed', label: res.OrderType, text: wayName },
  { key: 'form', label: res.DataEntry },
  given(),
])
