import { getTreatmentFakeProtocolID } from '@/data/noteKeys'
import { res, type Texts } from '@/core/texts'
import { trackerEntries } from '@/models/entries/tracker'
import { groupsOf, isDelivered, lineOf, productName, type Group, type Note } from '@/models/notes/note'
import { visitDate } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { applicationsOfTracker } from '@/models/treatments/scheduled'
import { applicationName, untreated, type Application } from '@/models/treatments/treating'
import { DataEntryFormTypes } from '@/static/forms'
import { reportType } from '@/static/reports'
import { filledColumns } from '@/ui/tableRows'
import { visitFacts } from '../documents/deliveryNote'
import { amount } from '@/models/treatments/names'
import { calendarPart } from './calendar'
import { protocolsPart } from './protocols'
import { defineReport, tableOf, type Parts, type ReportPart } from './report'
import { treatedIn, type Treated } from './treated'
import { treatmentsPart } from './treatments'

const key = ({ protocol, step }: Pick<Application, 'protocol' | 'step'>): string => `${protocol}|${step}`

/** A record with the names and batches that the delivery note has: the vet may have corrected them there. */
function asCharged(record: Treated, note: Note, texts: Texts): Treated {
  const applications = record.applications.map((one): Application => {
    const line = lineOf(note, one)
    return line ? { ...one, name: line.PracticeProduct ? productName(line) : one.name, PracticeProduct: line.PracticeProduct ?? one.PracticeProduct, BatchNo: line.BatchNo || one.BatchNo, Expiration: line.Expiration || one.Expiration } : one
  })
  const charged = new Map(applications.filter(({ kind }) => kind === 'product').map((one) => [key(one), one]))
  const Protocols = record.Protocols.map((protocol) => ({
    ...protocol,
    Steps: protocol.Steps.map((step) => {
      const given = charged.get(key({ protocol: protocol.ID, step: step.ID }))
      return given ? { ...step, StandardProductID: null, Name: applicationName(given, texts), BN: given.BatchNo, Exp: given.Expiration } : step
    }),
  }))
  return { ...record, applications, Protocols }
}

/** What the practice had planned and the visit has given, each as if it had been recorded for its animal alone. */
const plannedAndGiven = (task: Task, note: Note, texts: Texts = res): Treated[] =>
  trackerEntries(task).flatMap(applicationsOfTracker).filter(({ kind, Dispensed }) => kind === 'product' && isDelivered({ Dispensed })).map((given) => {
    const record: Treated = {
      ...untreated, DataEntryType: DataEntryFormTypes.TreatmentTracker, DataEntryID: given.entry, UID: given.protocol, ID: given.animal?.AnimalID ?? texts.Unknown, ManagementID: given.animal?.ManagementID ?? '',
      EventDate: given.time, ProtocolStartDate: given.time, MultiTreatments: [{ StartDate: given.time }], applications: [given],
    }
    return { ...record, applications: asCharged(record, note, texts).applications.map((one) => ({ ...one, protocol: getTreatmentFakeProtocolID(0), step: 'treatment' })) }
  })

const deliveredIn = (note: Note, texts: Texts = res): Group[] => groupsOf(note, texts).filter(({ delivered }) => delivered > 0)

function products(task: Task, note: Note, texts: Texts): ReportPart {
  const rows = deliveredIn(note, texts)
  const facts = [...visitFacts(task, texts), { label: texts.PrescriptionNumber, value: note.header.PrescriptionNo }].filter(({ value }) => value)
  return {
    title: 'Products',
    above: [{ kind: 'text', text: facts.map(({ label, value }) => `${label}: ${value}`).join(' · ') }],
    tables: [tableOf<Group>({
      rows,
      search: false,
      columns: filledColumns<Group>(rows, [
        { key: 'name', label: texts.Product },
        { key: 'batch', label: texts.BatchNo },
        { key: 'expiry', label: texts.Expiration, kind: 'date' },
        { key: 'quantity', label: texts.Quantity, align: 'right', main: true, value: ({ delivered, unit }) => amount(delivered, unit, texts) },
      ]),
    })],
  }
}

const parts: Parts = (_rows, texts, task) => {
  const note = task.Note!
  const records = treatedIn(task).map((record) => asCharged(record, note, texts))
  const named = visitDate(task)
  return [products(task, note, texts), treatmentsPart([...records, ...plannedAndGiven(task, note, texts)], named, texts), protocolsPart(records, named, texts), calendarPart(records, task, texts)]
}

/** What the client has to keep: the medicines that a visit has left, which animal gets them, and when. */
export const medicineBook = defineReport<object>({
  type: reportType.MedicineBook,
  name: 'MedicineBook',
  route: '#MedicineBook',
  orientation: 'p',
  title: (texts) => texts.MedicineBook,
  undated: true,
  isAddressFirst: true,
  rows: (task) => (task.Note ? [...deliveredIn(task.Note), ...treatedIn(task), ...plannedAndGiven(task, task.Note)] : []),
  load: async () => ({ parts }),
  onNote: (MedicineBookPdf, isSent) => ({ MedicineBookPdf, ...(isSent && { IsMedicineBookSent: true }) }),
})
