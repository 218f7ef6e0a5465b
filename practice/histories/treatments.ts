/*
 * Translates treatment records into rows of an animal's history: what was given, what is still
 * planned and what was examined. Given and planned doses both come from `applicationsOf`, and a
 * protocol's dose gets its ID from the same text in both: entry, protocol and step. That text must
 * stay the same in `treatmentsIn` and `plannedIn`, since a planned dose recorded as given is
 * recognised by its ID.
 */
import { isLater, long } from '@/core/dates'
import { groupBy } from '@/core/values'
import type { AnimalTreatment, ClinicalExamination, ScheduledTreatment, TrackedTreatmentDTO } from '@/data/contract/animals'
import { getTreatmentFakeProtocolID } from '@/data/noteKeys'
import type { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { applicationsOf, type Application, type StoredLine, type Treating } from '@/models/treatments/treating'
import { idOf } from '../demo/texts'
import type { Words } from './histories'

/**
 * Choices with neither a name nor a value drop out.
 */
const namesOf = (chosen: readonly { Name?: string; value?: string }[] | null | undefined): string[] =>
  (chosen ?? []).flatMap(({ Name, value }) => Name ?? value ?? [])
/**
 * The practice's own product goes first. Either may be an object or plain text, and none gives an
 * empty text.
 */
const productOf = ({ PracticeProduct, Product }: Partial<Pick<StoredLine, 'PracticeProduct' | 'Product'>>): string => {
  const product = PracticeProduct || Product
  return (typeof product === 'object' ? product?.value : product) ?? ''
}

/**
 * The default allows for a lookup that has found no line, as with the doses of a protocol.
 */
const reasonOf = ({ Reason }: Partial<StoredLine> = {}): string => (Reason && Reason.Name) || ''

const untold = { Interval: '', TreatmentReason: '', ProtocolName: '', Success: null }

/** What a record has given to an animal. A course is one treatment, each dose of a protocol another. */
export function treatmentsIn(record: Treating, { source }: Words): AnimalTreatment[] {
  const protocols = new Map(record.Protocols.map(({ ID, Name }) => [ID, Name]))
  // Single lines have no protocol, so they go by an ID made from their position. The lookups below
  // count on the doses having the same one as their `protocol`.
  const lines = new Map(record.MultiTreatments.map((line, index) => [getTreatmentFakeProtocolID(index), line]))
  // Only products become treatments here; `plannedIn` keeps the other kinds too and tells them
  // apart by `IsProduct`.
  const doses = applicationsOf(record).filter(({ kind }) => kind === 'product')
  // Steps 1 and 2 of protocol P get the keys `P 1` and `P 2` and so two rows, while all doses of a
  // single line share one key and one row.
  const treatments = groupBy(doses, ({ protocol, step }) => (protocols.has(protocol) ? `${protocol} ${step}` : protocol))
  return [...treatments].map(([key, course]) => {
    // Name, amount and route are those of the first dose and stand for the whole course.
    const { name, quantity, Route, protocol, Dispensed } = course[0]!
    const planned = course.flatMap(datesOf)
    // With an unknown delay the doses still count, but have no days: three of them give
    // `Recurrances` 3, an empty start and no end. Otherwise the first and last date are taken as
    // they come, without sorting.
    const dates = record.UnknownDelay ? [] : planned
    return {
      ...untold,
      ID: lines.get(key)?.TID || idOf(`${record.DataEntryID} ${key}`),
      StartDate: dates[0] ?? '',
      EndDate: dates.at(-1) ?? null,
      Treatment: name,
      Volume: String(quantity || ''),
      Route: Route?.Name ?? '',
      Recurrances: planned.length,
      TreatmentReason: namesOf(record.Diagnoses).join(', ') || reasonOf(lines.get(key)),
      ProtocolName: protocols.get(protocol) ?? '',
      Confirmed: Dispensed === 'Administered' || null,
      Source: source,
    }
  })
}

/**
 * A product given as plain text has no code, so `data` stays empty.
 */
const pairOf = (chosen: Application['Product']): { value: string; data: string } =>
  typeof chosen === 'object' ? { value: chosen?.value ?? '', data: chosen?.data ?? '' } : { value: chosen, data: '' }

/** What is left of its protocols once the visit is over, for whoever comes on the day. It goes by the ID of the treatment that `treatmentsIn` makes of it. */
export function plannedIn(record: Treating, AnimalID: string): ScheduledTreatment[] {
  const protocols = new Set(record.Protocols.map(({ ID }) => ID))
  // Doses at the time of the visit or before aren't planned any more, and single lines aren't
  // protocols. With an unknown delay there is no day to plan for.
  const later = record.UnknownDelay ? [] : applicationsOf(record).filter(({ protocol, time }) => protocols.has(protocol) && isLater(time, record.EventDate))
  // The text keeps the product's code in `data`, but shows the name of the dose.
  return later.map((dose) => ({
    AnimalID,
    TreatmentID: idOf(`${record.DataEntryID} ${dose.protocol} ${dose.step}`),
    TreatmentText: { ...pairOf(dose.Product), value: dose.name },
    StandardProductID: pairOf(dose.Product).data,
    ProdProcCode: pairOf(dose.PracticeProduct).data,
    ProdProcName: pairOf(dose.PracticeProduct).value,
    IsProduct: dose.kind === 'product',
    StartDate: long(dose.time) ?? '',
    Volume: dose.quantity,
    VolumeType: dose.Units?.Name ?? '',
    Route: dose.Route?.Name ?? '',
    BatchNo: dose.BatchNo,
    Expiration: dose.Expiration,
    WithdrawalMeat: dose.WithdrawalMeat,
    WithdrawalMilk: dose.WithdrawalMilk,
    PersonAdministered: '',
    Dispensed: dose.Dispensed ?? 'ToBeDelivered',
    confirmed: false,
  }))
}

/** A course shorter than its interval is one dose all the same. */
const datesOf = ({ time, courseDates }: Application) => (courseDates?.length ? courseDates : [time])

/** A planned treatment that was given. */
export const plannedTreatment = (
  { TreatmentID, StartDate, ProdProcName, TreatmentText, Volume, Route }: TrackedTreatmentDTO,
  { source }: Words,
): AnimalTreatment => ({
  ...untold,
  ID: TreatmentID,
  StartDate,
  EndDate: StartDate,
  Treatment: ProdProcName || TreatmentText,
  Volume: String(Volume ?? ''),
  Route,
  Recurrances: 1,
  Confirmed: true,
  Source: source,
})

/** An examination of which nothing is known yet. */
export const unexamined = { ProtocolList: [], TreatmentList: [], DiagnosesList: [], Temp: null, IsCelcius: null, Resp: null, Heart: null, Notes: '' }

/** None of a record that only says what was given. */
export function examinationIn(record: Readonly<DiagnosisTreatment>): ClinicalExamination[] {
  const { EventDate, Diagnoses, Protocols, MultiTreatments, Notes, Temp, Celsius, Heart, Resp } = record
  // Treatments alone don't make an examination, so `MultiTreatments` isn't asked.
  if (!Diagnoses?.length && !Protocols?.length && !Notes && !Temp && !Heart && !Resp) return []
  // `Temp`, `Resp` and `Heart` only tell whether something was measured; the numbers stand in
  // fields of their own and are left null without them.
  return [{
    EventDate,
    DiagnosesList: namesOf(Diagnoses),
    ProtocolList: namesOf(Protocols),
    TreatmentList: (MultiTreatments ?? []).map(productOf),
    Notes: Notes ?? '',
    Temp: Temp ? record.Temperature : null,
    IsCelcius: Temp ? Celsius : null,
    Resp: Resp ? record.RespRate : null,
    Heart: Heart ? record.HeartRate : null,
  }]
}
