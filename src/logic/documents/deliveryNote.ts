/*
 * Turns the note of a visit into the sections of a delivery note for the client. clientRows
 * filters and words the rows first, and both layouts start from them. When the rules say
 * isPractice, one numbered table follows the facts, which then include the times of the visit.
 * Otherwise products, services and procedures get tables of their own, and clinical notes follow
 * as text. Either way, services that have parts add their tables at the end. The result goes out
 * through deliveryNote, whose onNote also says what the note keeps of the finished file.
 */
import { long, readDate } from '@/core/dates'
import type { Texts } from '@/core/texts'
import { isDelivered, sum, type Note } from '@/models/notes/note'
import { inPacks } from '@/models/notes/packs'
import { rulesOf } from '@/models/notes/rules'
import { visitDate } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { orderTypeName } from '@/static/orderTypes'
import { reportType } from '@/static/reports'
import type { Column } from '@/ui/tableRows'
import { batchColumns, dosesWithoutBatch, type DoseKeys } from '../notes/batches'
import { proceduresOf, type Done } from '../notes/consents'
import { prescribed, rowsOf, type NoteRow } from '../notes/rows'
import { partArrangement, partColumns, partLines } from '../notes/subServices'
import { amount, asGiven } from '@/models/treatments/names'
import { counted } from '@/static/units'
import { paperTable, type Section } from './content'
import type { DocumentKind } from './kinds'

/** When the vet was there, and who. */
export const visitFacts = (task: Task, texts: Texts): { label: string; value: string }[] =>
  [{ label: texts.Date, value: long(visitDate(task)) ?? '' }, { label: texts.Vet, value: viewModel.FullName }].filter(({ value }) => value)

/**
 * A missing time gives an empty value, and the filter drops its fact. The duration needs both
 * ends: from 09:10 to 09:55 it counts 45 minutes, and with an arrival alone only the arrival is
 * printed.
 */
function timeFacts({ ActualStartDate, ActualFinishDate }: Task, texts: Texts): { label: string; value: string }[] {
  const [arrived, left] = [readDate(ActualStartDate), readDate(ActualFinishDate)]
  return [
    { label: texts.Arrive, value: arrived?.format('HH:mm') ?? '' },
    { label: texts.Depart, value: left?.format('HH:mm') ?? '' },
    { label: texts.Duration, value: arrived && left ? counted(left.diff(arrived, 'minute'), 'Minutes', texts) : '' },
  ].filter(({ value }) => value)
}

/**
 * The advice starts on a new line, so what stands before the first line break is still the plain
 * name. subServices relies on this when it cuts a title out of a row's name.
 */
const withAdvice = (name: string, advice: string, texts: Texts): string => (advice ? `${name}\n${texts.Advice}: ${advice}` : name)

/**
 * A clinical note carries its label inside the name, because neither the shared table nor the text
 * section in byKind gives it a title of its own.
 */
const inWords = (row: NoteRow, texts: Texts): NoteRow => ({
  ...row,
  name: withAdvice(row.kind === 'clinicalNote' ? `${texts.ClinicalNote}\n${row.name}` : row.name, row.advice, texts),
})

/** What the client reads of a note, or of one disease case on it. */
export const clientRows = (note: Note, texts: Texts, caseID?: string, withoutBatch?: DoseKeys): NoteRow[] =>
  rowsOf(note, caseID, texts, withoutBatch).filter(({ kind, forClient }) => kind !== 'clinicalNote' || forClient).map((row) => inWords(row, texts))

const treated = (row: NoteRow, texts: Texts): string => (prescribed(row) ? asGiven(prescribed(row), row.unit, texts) : '')

/**
 * Only null leaves the cell empty; a 0 would be worded like any other quantity. Packs come first,
 * and the plain amount with its unit stands in when inPacks has nothing to say.
 */
const charged = ({ quantity, unit, pack }: NoteRow, texts: Texts): string =>
  quantity === null ? '' : inPacks(pack, quantity, texts) || amount(quantity, unit, texts)

/**
 * The treated column is hidden rather than left out: paperTable drops hidden columns before it
 * makes cells and totals. byKind shows it in any case, asOne only above level 1.
 */
export const productColumns = (texts: Texts, showsTreated: boolean): Column<NoteRow>[] => [
  ...batchColumns(texts),
  { key: 'treated', label: texts.TreatedQuantity, align: 'right', hidden: !showsTreated, value: (row) => treated(row, texts) },
  { key: 'quantity', label: texts.DeliveredQuantity, align: 'right', text: (row) => charged(row, texts) },
]

type Ordered = NoteRow & { order: string }

/** A row for each way in which a product left the practice. What is charged beyond the records stands with what was handed over. */
function byOrder(row: NoteRow): Ordered[] {
  // A way without an amount gets no row.
  const ways = Object.keys(row.quantities).filter((way) => row.quantities[way])
  const delivered = (way: string): number => (isDelivered({ Dispensed: way }) ? row.quantities[way]! : 0)
  // What is charged beyond the delivered ways. With 10 charged and 6 delivered in the main way,
  // this is 4 and the main row prints 6 + 4 = 10. With 5 charged it is -1 and the row prints 5, so
  // the rows together still come to what is charged.
  const beyond = sum([row.quantity, ...ways.map((way) => -delivered(way))])
  // Exactly one row takes the difference, or it would be charged twice: Dispensed if there is one,
  // else the first way with a delivered amount, else the first way.
  const main = ways.find((way) => way === 'Dispensed') ?? ways.find(delivered) ?? ways[0]
  // Without a recorded way the row stays whole and keeps its charged quantity.
  if (!main) return [{ ...row, order: '' }]
  // Each copy holds just its own way in quantities. A quantity of 0 becomes null, which charged
  // prints as an empty cell.
  return ways.map((way) => ({
    ...row,
    order: way,
    quantities: { [way]: row.quantities[way]! },
    quantity: sum([delivered(way), way === main ? beyond : 0]) || null,
  }))
}

/** Everything in one table, in the order and with the names that the user gave it. */
const asOne = (rows: readonly NoteRow[], texts: Texts, level: number): Section[] => [
  paperTable<NoteRow & { place: number }>(
    [{ key: 'place', label: '#', kind: 'number' }, { key: 'name', label: texts.ProductsServices }, ...productColumns(texts, level > 1)],
    rows.map((row, index) => ({ row: { ...row, place: index + 1 } })),
    {},
  ),
]

/**
 * The tables of products and services are made even without rows, that of procedures only when
 * there are some. A product can fill several rows, one for each way.
 */
function byKind(rows: readonly NoteRow[], task: Task, texts: Texts): Section[] {
  const of = (kind: NoteRow['kind']) => rows.filter((row) => row.kind === kind)
  const linesOf = <T>(all: readonly T[]) => all.map((row) => ({ row }))
  const orderName = ({ order, prescription }: Ordered): string => orderTypeName(order, prescription, texts)
  const procedures = proceduresOf(task, texts)
  return [
    paperTable<Ordered>(
      [{ key: 'name', label: texts.Product }, ...productColumns(texts, true), { key: 'order', label: texts.OrderType, text: orderName }],
      linesOf(of('product').flatMap(byOrder)),
      { title: texts.Products },
    ),
    paperTable<NoteRow>(
      [{ key: 'name', label: texts.DeliveryNoteService }, { key: 'quantity', label: texts.Quantity, align: 'right', text: (row) => charged(row, texts) }],
      linesOf(of('service')),
      { title: texts.DeliveryNoteServices },
    ),
    ...(procedures.length
      ? [paperTable<Done>(
        [
          { key: 'animal', label: texts.Animal },
          {
            key: 'name',
            label: texts.Procedure,
            text: ({ name, advice, isAgreed }) => withAdvice(isAgreed ? `${name}\n${texts.SurgicalConsent}` : name, advice, texts),
          },
          { key: 'quantity', label: texts.Quantity, align: 'right', text: ({ quantity }) => amount(quantity, '') },
        ],
        linesOf(procedures),
        { title: texts.Procedures },
      )]
      : []),
    ...of('clinicalNote').map(({ name }): Section => ({ kind: 'text', text: name })),
  ]
}

/** Of what the recording of a form consists. */
const subServices = ({ Services }: Note, rows: readonly NoteRow[], texts: Texts): Section[] =>
  Services.filter(({ SubServices }) => SubServices.length).flatMap((service) => {
    // The rows are already those for the client, so a service that has none among them prints no
    // parts either.
    const row = rows.find(({ id }) => id === service.ID)
    // Its advice stands below the name.
    const [name] = row?.name.split('\n') ?? []
    const columns = partColumns(texts).filter(({ key }) => key !== partArrangement.groupBy)
    return row ? [paperTable(columns, partLines(service, texts), { title: `${name} ${texts.SubServices}` })] : []
  })

function sectionsOf(task: Task, texts: Texts): Section[] {
  const [note, rules] = [task.Note, rulesOf()]
  if (!note || !rules) throw new Error('There is no delivery note')
  const rows = clientRows(note, texts, '', dosesWithoutBatch(task))
  const sections: Section[] = rules.isPractice
    ? [{ kind: 'facts', facts: [...visitFacts(task, texts), ...timeFacts(task, texts)] }, ...asOne(rows, texts, rules.level)]
    : [{ kind: 'facts', facts: visitFacts(task, texts) }, ...byKind(rows, task, texts)]
  return [...sections, ...subServices(note, rows, texts)]
}

/** What was delivered, given and done, as it stands on the screen. */
export const deliveryNote: DocumentKind = {
  type: reportType.NewDeliveryNote,
  name: 'NewDeliveryNote',
  subject: (texts) => texts.DeliveryNote,
  orientation: 'p',
  title: (texts) => texts.DeliveryNote,
  undated: true,
  // A visit is taken for granted here: sectionsOf reads its note at once and throws when there is
  // none.
  sections: ({ about, texts }) => sectionsOf(about.task!, texts),
  // The file is handed over whether it was shown or sent. The sent mark is left out, not set to
  // false, when the document was only shown.
  onNote: (DeliveryNoteReportPdf, isSent) => ({ DeliveryNoteReportPdf, ...(isSent && { IsDeliveryNoteReportSent: true }) }),
}
