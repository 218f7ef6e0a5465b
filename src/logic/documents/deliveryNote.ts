import { long, readDate } from '@/core/dates'
import type { Texts } from '@/core/texts'
import { hasValidServiceConsent } from '@/models/notes/consent'
import { sum, type Note } from '@/models/notes/note'
import { rulesOf } from '@/models/notes/rules'
import { taskModel } from '@/models/tasks/current'
import type { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/tasks/TaskManager'
import { reportType } from '@/static/reports'
import type { Column } from '@/ui/tableRows'
import { formOf } from '../entries/forms'
import { consentsOf, needsServiceConsent } from '../notes/consents'
import { amount, animalRows, rowsOf, type NoteRow } from '../notes/rows'
import { paperTable, type Section } from './content'
import type { DocumentKind } from './kinds'

/** When the vet was there, and who. */
export const visitFacts = (task: Task, texts: Texts): { label: string; value: string }[] =>
  [{ label: texts.Date, value: long(task.ActualStartDate || task.ScheduledStartDate) ?? '' }, { label: texts.Vet, value: viewModel.FullName }].filter(({ value }) => value)

function timeFacts({ ActualStartDate, ActualFinishDate }: Task, texts: Texts): { label: string; value: string }[] {
  const [arrived, left] = [readDate(ActualStartDate), readDate(ActualFinishDate)]
  return [
    { label: texts.Arrive, value: arrived?.format('HH:mm') ?? '' },
    { label: texts.Depart, value: left?.format('HH:mm') ?? '' },
    { label: texts.Duration, value: arrived && left ? `${left.diff(arrived, 'minute')} ${texts.Minutes}` : '' },
  ].filter(({ value }) => value)
}

/** A row with its own words in the document's language. */
function inWords(row: NoteRow, note: Note, texts: Texts): NoteRow {
  const form = row.kind === 'service' ? formOf({ DataEntryType: Number(note.Services.find(({ ID }) => ID === row.id)?.Service?.data) }) : undefined
  const name = row.kind === 'clinicalNote' ? `${texts.ClinicalNote}\n${row.name}` : form ? texts[form.title] : row.name
  return { ...row, name: row.advice ? `${name}\n${texts.Advice}: ${row.advice}` : name }
}

function treated({ quantities, unit }: NoteRow): string {
  const total = sum(Object.values(quantities))
  return total ? amount(total, unit) : ''
}

const charged = ({ quantity, unit }: NoteRow): string => (quantity === null ? '' : amount(quantity, unit))

const productColumns = (texts: Texts, showsTreated: boolean): Column<NoteRow>[] => [
  { key: 'batch', label: texts.BatchNo },
  { key: 'expiry', label: texts.Expiration, kind: 'date' },
  { key: 'treated', label: texts.TreatedQuantity, align: 'right', hidden: !showsTreated, value: treated },
  { key: 'quantity', label: texts.DeliveredQuantity, align: 'right', text: charged },
]

/** Everything in one table, in the order and with the names that the user gave it. */
const asOne = (rows: readonly NoteRow[], texts: Texts, level: number): Section[] => [
  paperTable<NoteRow & { place: number }>(
    [{ key: 'place', label: '#', kind: 'number' }, { key: 'name', label: texts.ProductsServices }, ...productColumns(texts, level > 1)],
    rows.map((row, index) => ({ row: { ...row, place: index + 1 } })), {},
  ),
]

function byKind(rows: readonly NoteRow[], task: Task, note: Note, texts: Texts): Section[] {
  const of = (kind: NoteRow['kind']) => rows.filter((row) => row.kind === kind).map((row) => ({ row }))
  const quantity: Column<NoteRow> = { key: 'quantity', label: texts.Quantity, align: 'right', text: charged }
  const consented = hasValidServiceConsent(note.header.ConsentResponse) ? consentsOf(task, needsServiceConsent).map(({ line }) => line?.ID) : []
  const animals = (row: NoteRow): string => [...new Set(animalRows(task, note.Services.filter(({ ID }) => ID === row.id)).map(({ animal }) => animal))].join(', ')
  const procedures = of('procedure')
  return [
    paperTable([{ key: 'name', label: texts.Product }, ...productColumns(texts, true)], of('product'), { title: texts.Products }),
    paperTable([{ key: 'name', label: texts.DeliveryNoteService }, quantity], of('service'), { title: texts.DeliveryNoteServices }),
    ...(procedures.length ? [paperTable<NoteRow>([
      { key: 'name', label: texts.Procedure, text: ({ id, name }) => (consented.includes(id) ? `${name}\n${texts.SurgicalConsent}` : name) },
      { key: 'animals', label: texts.Animal, value: animals },
      quantity,
    ], procedures, { title: texts.Procedures })] : []),
    ...of('clinicalNote').map(({ row }): Section => ({ kind: 'text', text: row.name })),
  ]
}

function sectionsOf(task: Task, texts: Texts): Section[] {
  const [note, rules] = [task.Note, rulesOf()]
  if (!note || !rules) throw new Error('There is no delivery note')
  const rows = rowsOf(note).filter(({ kind, forClient }) => kind !== 'clinicalNote' || forClient).map((row) => inWords(row, note, texts))
  return rules.isPractice
    ? [{ kind: 'facts', facts: [...visitFacts(task, texts), ...timeFacts(task, texts)] }, ...asOne(rows, texts, rules.level)]
    : [{ kind: 'facts', facts: visitFacts(task, texts) }, ...byKind(rows, task, note, texts)]
}

/** What was delivered, given and done, as it stands on the screen. */
export const deliveryNote: DocumentKind = {
  type: reportType.NewDeliveryNote,
  name: 'NewDeliveryNote',
  logged: 'New Delivery Note',
  subject: (texts) => texts.DeliveryNote,
  orientation: 'p',
  title: (texts) => texts.DeliveryNote,
  undated: true,
  sections: ({ texts }) => sectionsOf(taskModel.value!, texts),
  onNote: (DeliveryNoteReportPdf, isSent) => ({ DeliveryNoteReportPdf, ...(isSent && { IsDeliveryNoteReportSent: true }) }),
}
