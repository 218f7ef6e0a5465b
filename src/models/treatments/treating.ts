import { dayjs, dayStart, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { TryParseFloat, type Named } from '@/core/values'
import type { LookupPair } from '@/data/libraries/lookups'
import type { AnimalForm } from '../entries/AnimalForm'
import { migrateDxTxToMultiTreatments, type DiagnosisTreatment, type Note_Service } from '../entries/DiagnosisTreatment'
import { payloadOf, type DataEntry } from '../tasks/DataEntry'
import { getLastTreatment, getTreatmentCourseDate, getTreatmentDates, isCourseValid, laterBy, type Course } from './course'
import { getPracticeProductName, getProductId, getProductName, getUnitName, isNullOrEmpty } from './names'
import type { Period } from './ProductApplication'
import { hoursOf, stepDate } from './protocols'
import type { DT_CourseStep, DT_Treatment } from './TreatmentLine'

/** A protocol as records store it. */
export interface StoredProtocol extends Named {
  Steps: readonly StoredProtocolStep[]
}

export interface StoredProtocolStep extends Named {
  Days: number | string | null
  Hours: number | string | null
  StandardProductID?: string | null
  StandardServiceID?: string | null
  Volume: number | string | null
  Unit: string
  UnitID: string
  Route: string
  RouteID: string
  Dispensed: string | null
  BN?: string
  Exp?: WallTime
  Administer?: string
  WithdrawalMeat?: Period
  WithdrawalMilk?: Period
  IsCascadeWithdrawal?: boolean
}

type StoredLine = Readonly<Partial<Omit<DT_Treatment, 'CourseSteps'>>> & {
  CourseSteps?: readonly Partial<DT_CourseStep>[]
  /** The first application. */
  StartDate: WallTime
}

type ClinicalNotes = Partial<Pick<DiagnosisTreatment, 'Weight' | 'Temp' | 'Celsius' | 'Temperature' | 'Heart' | 'HeartRate' | 'Resp' | 'RespRate' | 'Notes'>>

/**
 * What a record says of treating one animal, whichever form it was taken on. Delivery note, reports, calendar and
 * prescriptions read this and nothing else; a form gives it in its registration.
 */
export interface Treating extends ClinicalNotes {
  DataEntryType: number
  DataEntryID: string
  UID: string
  /** The official ID, or what was typed for an unknown animal. */
  ID: string
  ManagementID: string
  /** Delays count from here. */
  EventDate: WallTime
  Protocols: readonly StoredProtocol[]
  ProtocolStartDate: WallTime
  MultiTreatments: readonly StoredLine[]
  Services: readonly Readonly<Pick<Note_Service, 'data' | 'value' | 'Quantity' | 'IsConsentRequired'>>[]
  Diagnoses: readonly LookupPair[]
  IsCascadeWithdrawal: boolean
  /** Nobody knows yet when it begins. */
  UnknownDelay: boolean
  IsBulk: boolean
}

const nothing = { Protocols: [], MultiTreatments: [], Services: [], Diagnoses: [], IsCascadeWithdrawal: false, UnknownDelay: false, IsBulk: false }

/** Of an entry of diagnosis and treatment, older ones too. It always counts, even with notes alone. */
export function treatingOfDiagnosis(entry: DataEntry): Treating {
  const payload = migrateDxTxToMultiTreatments(payloadOf<Partial<Treating> & { ProtocolDelay?: number | string }>(entry))
  const start = payload.EventDate ?? entry.DateTimeStamp
  const lines = (payload.MultiTreatments ?? []).filter(({ Product, PracticeProduct }) => Product || PracticeProduct)
  return {
    ...nothing, UID: entry.UID, ID: entry.Name, ManagementID: '', ...payload,
    DataEntryType: entry.DataEntryType, DataEntryID: entry.ID, EventDate: start, ProtocolStartDate: laterBy(start, number(payload.ProtocolDelay), 'Days'),
    MultiTreatments: lines.map((line) => ({ ...line, StartDate: laterBy(start, number(line.Delay), 'Days') })),
  }
}

/** Of an entry whose form takes protocols alone, begun some days after its event. None without a protocol. */
export function treatingOfProtocols(entry: DataEntry, { Protocols, Delay }: { Protocols?: readonly StoredProtocol[] | null; Delay?: number | string | null }): Treating | null {
  if (!Protocols?.length) return null
  const { UID, ID, ManagementID, EventDate } = payloadOf<AnimalForm>(entry)
  const start = EventDate || entry.DateTimeStamp
  return { ...nothing, DataEntryType: entry.DataEntryType, DataEntryID: entry.ID, UID, ID, ManagementID, EventDate: start, Protocols, ProtocolStartDate: laterBy(start, number(Delay), 'Days') }
}

/** One dose of a product, or one procedure, with its time. */
export interface Application {
  /** Where it lies in its record; the delivery note's lines name it by these two. */
  protocolKey: string
  stepKey: string
  isProcedure: boolean
  quantity: number
  /** Of all applications that the line stands for. */
  totalQuantityForLine: number
  productId: string
  practiceProductId: string
  sourceProductName: string
  sourceUnitName: string
  route: Named | null
  /** When it is due, counted from the record's time. */
  sourceApplicationTime: WallTime
  /** The same counted from the start of its day: what a calendar shows. */
  midnightApplicationTime: WallTime
  /** The end of a course that isn't cut into steps. */
  lastCourseDate: WallTime
  /** False where only the day counts. */
  showTime: boolean
  withdrawalMeat: number | null
  withdrawalMilk: number | null
  isCascadeWithdrawal: boolean
  administer: string
  dispensed: string | null
}

/** The key of a plain treatment in the place of a protocol's ID. */
export const getTreatmentFakeProtocolID = (index: number): string => `treatment${index || ''}`

const number = (value: number | string | null | undefined): number => TryParseFloat(value, 0)
const period = (value: Period | undefined): number | null => (isNullOrEmpty(value) ? null : TryParseFloat(value, null))

/**
 * The doses in a record, in its order. Procedures are left out, unless the visit's start is told: then those that are still
 * to come count too, which are the ones after its day.
 */
export function applicationsOf(record: Treating, visitStart?: WallTime): Application[] {
  const isToCome = (time: WallTime): boolean => !!visitStart && dayjs(time).isAfter(visitStart, 'day')
  return [
    ...record.Protocols.flatMap((protocol) => protocol.Steps.map((step) => ofStep(record, protocol, step))).filter((one) => !one.isProcedure || isToCome(one.sourceApplicationTime)),
    ...record.MultiTreatments.flatMap((line, index) => ofLine(record, line, getTreatmentFakeProtocolID(index))),
    ...(isToCome(record.EventDate) ? record.Services.map((service, index) => ofService(record, service, String(index))) : []),
  ]
}

function ofStep({ ProtocolStartDate, IsCascadeWithdrawal }: Treating, { ID, Steps }: StoredProtocol, step: StoredProtocolStep): Application {
  const quantity = number(step.Volume)
  const midnightApplicationTime = stepDate(dayStart(ProtocolStartDate) ?? '', step)
  return {
    protocolKey: ID, stepKey: step.ID, isProcedure: !!step.StandardServiceID, quantity, totalQuantityForLine: quantity,
    productId: upper(step.StandardProductID || step.StandardServiceID), practiceProductId: '',
    sourceProductName: step.StandardServiceID ? step.Name : getProductName(step.StandardProductID ?? '', step.Name), sourceUnitName: getUnitName(step.UnitID, step.Unit),
    route: step.RouteID ? { ID: step.RouteID, Name: step.Route } : null,
    sourceApplicationTime: stepDate(ProtocolStartDate, step), midnightApplicationTime, lastCourseDate: midnightApplicationTime, showTime: Steps.some((one) => hoursOf(one) % 24),
    withdrawalMeat: period(step.WithdrawalMeat), withdrawalMilk: period(step.WithdrawalMilk), isCascadeWithdrawal: !!step.IsCascadeWithdrawal || IsCascadeWithdrawal,
    administer: step.Administer ?? '', dispensed: step.Dispensed,
  }
}

function ofLine({ IsCascadeWithdrawal }: Treating, line: StoredLine, protocolKey: string): Application[] {
  const course: Course = { Course_Every: line.Course_Every ?? '', Course_Every_Duration: line.Course_Every_Duration ?? '', Course_For: line.Course_For ?? '', Course_For_Duration: line.Course_For_Duration ?? '' }
  const hasCourse = !!line.Course && isCourseValid(course)
  const midnight = dayStart(line.StartDate) ?? ''
  const whole: Application = {
    protocolKey, stepKey: 'treatment', isProcedure: false, quantity: number(line.Quantity), totalQuantityForLine: number(line.Quantity) * (hasCourse ? getTreatmentDates(midnight, course).length : 1),
    productId: getProductId(line.Product), practiceProductId: getProductId(line.PracticeProduct),
    sourceProductName: line.PracticeProduct ? getPracticeProductName(line.PracticeProduct) : getProductName(line.Product), sourceUnitName: getUnitName(line.Units), route: line.Route ?? null,
    sourceApplicationTime: line.StartDate, midnightApplicationTime: midnight, lastCourseDate: hasCourse ? getLastTreatment(midnight, course) : midnight,
    showTime: hasCourse && course.Course_Every_Duration !== 'Days',
    withdrawalMeat: period(line.WithdrawalMeat), withdrawalMilk: period(line.WithdrawalMilk), isCascadeWithdrawal: !!line.IsCascadeWithdrawal || IsCascadeWithdrawal,
    administer: line.Administer ?? '', dispensed: line.Dispensed ?? null,
  }
  if (!hasCourse || !line.CourseSteps?.length) return [whole]
  return line.CourseSteps.map((step, index): Application => {
    const quantity = isNullOrEmpty(step.Quantity) ? whole.quantity : number(step.Quantity)
    const midnightApplicationTime = getTreatmentCourseDate(midnight, course, index)
    return {
      ...whole, stepKey: String(index), quantity, totalQuantityForLine: quantity, route: step.Route ?? whole.route,
      sourceApplicationTime: getTreatmentCourseDate(line.StartDate, course, index), midnightApplicationTime, lastCourseDate: midnightApplicationTime,
      administer: step.Administer ?? '', dispensed: step.Dispensed ?? null,
    }
  })
}

function ofService({ EventDate }: Treating, { data, value, Quantity }: Treating['Services'][number], stepKey: string): Application {
  const midnight = dayStart(EventDate) ?? ''
  return {
    protocolKey: 'dataEntry', stepKey, isProcedure: true, quantity: number(Quantity), totalQuantityForLine: number(Quantity), productId: upper(data), practiceProductId: '', sourceProductName: value, sourceUnitName: '',
    route: null, sourceApplicationTime: EventDate, midnightApplicationTime: midnight, lastCourseDate: midnight, showTime: false, withdrawalMeat: null, withdrawalMilk: null, isCascadeWithdrawal: false,
    administer: '', dispensed: null,
  }
}
