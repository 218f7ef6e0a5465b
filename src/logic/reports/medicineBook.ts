/*
 * Builds the book of medicines that a visit leaves with the client, from the task and its delivery
 * note. `rows` settles whether there is anything to tell; `parts` then makes the products table
 * from the note's groups, and the treatments, protocols and calendar from one list of treated
 * records. Those records first take over the note's product names and, where it has prescriptions,
 * their numbers.
 */
import { upper } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import { groupsOf, isDelivered, lineOf, productName, type Group, type Note } from '@/models/notes/note'
import { inPacks } from '@/models/notes/packs'
import { visitDate } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { applicationName, type Application } from '@/models/treatments/treating'
import { country } from '@/static/countries'
import { reportType } from '@/static/reports'
import { filledColumns } from '@/ui/tableRows'
import { visitFacts } from '../documents/deliveryNote'
import { amount } from '@/models/treatments/names'
import { batchColumns, dosesWithoutBatch, quantitiesWithout } from '../notes/batches'
import { calendarPart } from './calendar'
import { protocolsPart } from './protocols'
import { defineReport, tableOf, type Parts, type ReportPart } from './report'
import { givenTogether, treatedIn, withDoses, type Treated } from './treated'
import { treatmentsPart } from './treatments'

/** Under the name that the delivery note has for it: the vet may have corrected that there. */
const chargedOn = (note: Note) => (one: Application): Application => {
  const line = lineOf(note, one)
  // A line without a practice product leaves the recorded name standing.
  return line ? { ...one, name: line.PracticeProduct ? productName(line) : one.name, PracticeProduct: line.PracticeProduct ?? one.PracticeProduct } : one
}

/** In France, also what was only prescribed. */
const deliveredIn = (note: Note, texts: Texts = res): Group[] => groupsOf(note, texts).filter(({ delivered }) => country().listsPrescribed || delivered > 0)

/** What hasn't left the practice is none of a product's batches here. */
const leftIn = ({ delivered, quantities }: Group): Group['quantities'] =>
  delivered ? Object.fromEntries(Object.entries(quantities).filter(([way]) => isDelivered({ Dispensed: way }))) : quantities

/**
 * When nothing was delivered, `||` passes over the 0 and the total is shown: delivered 0 and total
 * 3 gives 3. Such a group gets here only where the country lists what was prescribed.
 */
function quantityIn({ lines, delivered, total, unit }: Group, texts: Texts): string {
  const quantity = delivered || total
  return inPacks(lines[0]!.PackSize, quantity, texts) || amount(quantity, unit, texts)
}

/** In France, each animal stands on a prescription. */
function numbersOn({ Prescriptions }: Note): (record: Treated) => Treated {
  // An ID on two prescriptions keeps the later number, because the Map overwrites. Keys and
  // lookups must both go through `upper`.
  const numbers = new Map(Prescriptions.flatMap(({ PrescriptionNo, DataEntries }) => DataEntries.map((id) => [upper(id), PrescriptionNo])))
  return (record) => (numbers.size ? { ...record, PrescriptionNo: numbers.get(upper(record.DataEntryID)) } : record)
}

function products(task: Task, note: Note, texts: Texts): ReportPart {
  const withoutBatch = dosesWithoutBatch(task)
  // The spread has to come first, so that what `leftIn` keeps replaces the group's own quantities.
  const rows = deliveredIn(note, texts).map((group) => ({ ...group, quantities: leftIn(group), unbatched: quantitiesWithout(group.lines, withoutBatch) }))
  const facts = [...visitFacts(task, texts), { label: texts.PrescriptionNumber, value: note.header.PrescriptionNo }].filter(({ value }) => value)
  return {
    title: 'Products',
    above: [{ kind: 'text', text: facts.map(({ label, value }) => `${label}: ${value}`).join(' · ') }],
    tables: [tableOf<(typeof rows)[number]>({
      rows,
      search: false,
      columns: filledColumns<(typeof rows)[number]>(rows, [
        { key: 'name', label: texts.Product },
        ...batchColumns(texts),
        { key: 'quantity', label: texts.Quantity, align: 'right', main: true, value: (group) => quantityIn(group, texts) },
      ]),
    })],
  }
}

const parts: Parts = (_rows, texts, task) => {
  // Holds because `rows` is empty without a note, and `partsOf` then doesn't call this.
  const note = task.Note!
  const charged = chargedOn(note)
  // `charged` also goes to `givenTogether` below, so that both lists carry the note's names.
  const records = treatedIn(task).map((record) =>
    withDoses(record, record.applications.map(charged), (dose) => ({ StandardProductID: null, Name: applicationName(dose, texts) }))
  ).map(numbersOn(note))
  const named = visitDate(task)
  return [
    products(task, note, texts),
    treatmentsPart([...records, ...givenTogether(task, texts, charged)], named, texts),
    protocolsPart(records, named, texts),
    calendarPart(records, task, texts),
  ]
}

/** What the client has to keep: the medicines that a visit has left, which animal gets them, and when. */
export const medicineBook = defineReport<object>({
  type: reportType.MedicineBook,
  name: 'MedicineBook',
  route: '#MedicineBook',
  orientation: 'p',
  title: (texts) => texts.MedicineBook,
  // A getter asks for the country when the value is read, not once when the module loads.
  // `documentFrom` spreads the report, which fixes the answer for that document.
  get undated() {
    return country().isBookALetter || undefined
  },
  get isAddressFirst() {
    return country().isBookALetter || undefined
  },
  // `parts` ignores these rows; they only have to be non-empty when there is something to tell.
  rows: (task) => (task.Note ? [...deliveredIn(task.Note), ...treatedIn(task), ...givenTogether(task)] : []),
  hasCalendar: true,
  load: async () => ({ parts }),
  // For an unsent book the flag is left out, not set to false.
  onNote: (MedicineBookPdf, isSent) => ({ MedicineBookPdf, ...(isSent && { IsMedicineBookSent: true }) }),
})
