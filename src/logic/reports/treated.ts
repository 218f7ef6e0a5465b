import { isLater } from '@/core/dates'
import { getTreatmentFakeProtocolID } from '@/data/noteKeys'
import { res, type Texts } from '@/core/texts'
import { casesOf } from '@/models/cases/case'
import { trackerEntries } from '@/models/treatments/tracker'
import { applicationsOfCase } from '@/models/notes/cases'
import { isDelivered, lineOf } from '@/models/notes/note'
import { visitDate } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { applicationsOfTracker } from '@/models/treatments/scheduled'
import { applicationsOf, untreated, type Application, type StoredProtocolStep, type Treating } from '@/models/treatments/treating'
import { DataEntryFormTypes, farmersForms } from '@/static/forms'
import { treatingRecords } from '../entries/findings'
import { doseKey, dosesWithoutBatch } from '../notes/batches'

/** What a record says of treating an animal, with every dose and procedure in it: the parts of a report read them again and again. */
export interface Treated extends Treating {
  applications: readonly Application[]
  /** In a French medicine book, of the one on which the animal stands. */
  PrescriptionNo?: string
}

/** A record with what counts of its doses; its protocols repeat that in their steps. */
export function withDoses(record: Treated, applications: readonly Application[], stepOf: (dose: Application) => Partial<StoredProtocolStep>): Treated {
  const doses = new Map(applications.filter(({ kind }) => kind === 'product').map((one) => [doseKey(one), one]))
  const Protocols = record.Protocols.map((protocol) => ({
    ...protocol,
    Steps: protocol.Steps.map((step) => {
      const dose = doses.get(doseKey({ entry: record.DataEntryID, protocol: protocol.ID, step: step.ID }))
      return dose ? { ...step, ...stepOf(dose) } : step
    }),
  }))
  return { ...record, applications, Protocols }
}

/** With its batch and its order type on the delivery note, where somebody may have corrected them. What isn't charged has no line there. */
function noted({ DataEntries, Note }: Task): (one: Application) => Application {
  const withoutBatch = dosesWithoutBatch({ DataEntries, Note })
  const uncharged = new Map(
    (Note?.ActivityItems ?? []).filter(({ Type }) => Type === 'Product').map((
      { DataEntryID: entry, TreatmentProtocolID: protocol, StepID: step, Delivery },
    ) => [doseKey({ entry, protocol, step }), Delivery]),
  )
  return (one) => {
    if (one.kind !== 'product') return one
    const line = Note && lineOf(Note, one)
    const type = line ? line.Dispensed : uncharged.get(doseKey(one))
    return {
      ...one,
      ...(line && !withoutBatch.has(doseKey(one)) && { BatchNo: line.BatchNo || one.BatchNo, Expiration: line.Expiration || one.Expiration }),
      // A record that says none may mean more than the note, which has it as dispensed.
      Dispensed: !type || type === (one.Dispensed || 'Dispensed') ? one.Dispensed : type,
    }
  }
}

export function treatedIn(task: Task): Treated[] {
  const asNoted = noted(task)
  return treatingRecords(task).filter(({ DataEntryType }) => !farmersForms.has(DataEntryType)).map((record) => {
    const treated = { ...record, applications: applicationsOf(record) }
    return withDoses(treated, treated.applications.map(asNoted), ({ BatchNo, Expiration }) => ({ BN: BatchNo, Exp: Expiration }))
  })
}

/** What the practice had planned and the visit has given, and what was delivered for its disease cases: each dose as if it had been recorded for its animal alone. */
export const givenTogether = (task: Task, texts: Texts = res, told = (one: Application): Application => one): Treated[] => [
  ...trackerEntries(task).flatMap(applicationsOfTracker).filter(({ kind, Dispensed }) => kind === 'product' && isDelivered({ Dispensed })).map(noted(task))
    .map((given) => alone(told(given), DataEntryFormTypes.TreatmentTracker, texts)),
  ...givenToCases(task).map((given) => alone(given, DataEntryFormTypes.SyndromicSurveillance, texts)),
]

/** A disease may have been seen before the visit that treats it: no withdrawal period may begin then. */
export function givenToCases(task: Task): Application[] {
  const { Note } = task
  const visit = visitDate(task)
  return Note ? casesOf(task).flatMap((one) => applicationsOfCase(one, Note, isLater(one.EventDate, visit) ? one.EventDate : visit)) : []
}

const alone = (given: Application, DataEntryType: number, texts: Texts): Treated => ({
  ...untreated,
  DataEntryType,
  DataEntryID: given.entry,
  UID: given.protocol,
  ID: given.animal?.AnimalID || texts.Unknown,
  ManagementID: given.animal?.ManagementID ?? '',
  EventDate: given.time,
  ProtocolStartDate: given.time,
  MultiTreatments: [{ StartDate: given.time }],
  applications: [{ ...given, protocol: getTreatmentFakeProtocolID(0), step: 'treatment' }],
})
