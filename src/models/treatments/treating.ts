import { calendarDays, dayStart, onTheWall, type WallTime } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import { rounded, TryParseFloat, type Named } from '@/core/values'
import type { LookupPair } from '@/data/libraries/lookups'
import { getTreatmentFakeProtocolID, ofEntry } from '@/data/noteKeys'
import type { AnimalForm } from '../entries/AnimalForm'
import type { Found } from '../entries/findings'
import { migrateDxTxToMultiTreatments, type DiagnosisTreatment, type Note_Service } from './DiagnosisTreatment'
import { payloadOf, type DataEntry } from '../tasks/DataEntry'
import { isGivenOtherwise } from './withdrawalBook'
import { courseIn, getLastTreatment, getNumberOfTreatments, getTreatmentCourseDate, getTreatmentDates, isCourseValid, laterBy } from './course'
import { getPracticeProductName, getProductName, getServiceName, getUnitName, isNullOrEmpty } from './names'
import type { Period } from './ProductApplication'
import { hoursOf, libraryProtocols, stepDate } from './protocols'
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
  ChildPrescription?: string
  PackSize?: LookupPair | null
  Administer?: string
  WithdrawalMeat?: Period
  WithdrawalMilk?: Period
  IsCascadeWithdrawal?: boolean
}

export type StoredLine = Readonly<Partial<Omit<DT_Treatment, 'CourseSteps'>>> & {
  /** Of a farmer's treatment: its own ID. */
  TID?: string
  CourseSteps?: readonly Partial<DT_CourseStep>[]
  /** The first application. */
  StartDate: WallTime
}

type ClinicalNotes = Partial<Pick<DiagnosisTreatment, 'Weight' | 'Temp' | 'Celsius' | 'Temperature' | 'Heart' | 'HeartRate' | 'Resp' | 'RespRate' | 'Notes'>>
/** Of the record's protocols. Its other treatments have their own. */
type Purpose = Partial<Pick<DiagnosisTreatment, 'TreatmentMode' | 'Reason' | 'Administer'>>

/**
 * What a record says of treating one animal, whichever form it was taken on. Delivery note, reports, calendar and
 * prescriptions read this and nothing else; a form gives it in its registration.
 */
export interface Treating extends ClinicalNotes, Purpose {
  DataEntryType: number
  /** What the practice calls it, where the form has records of several kinds. */
  DataType?: 'WRAP' | 'DRY' | 'TREAT'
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
  Services: readonly Readonly<
    Pick<Note_Service, 'data' | 'value' | 'Quantity' | 'IsConsentRequired'> & {
      Units?: Named /** The order type, where the form says it. */
      Dispensed?: string
    }
  >[]
  Diagnoses: readonly LookupPair[]
  IsCascadeWithdrawal: boolean
  /** Nobody knows yet when it begins. */
  UnknownDelay: boolean
  IsBulk: boolean
}

/** What a record says that treats nothing. */
export const untreated = { Protocols: [], MultiTreatments: [], Services: [], Diagnoses: [], IsCascadeWithdrawal: false, UnknownDelay: false, IsBulk: false }

const isTreatment = ({ Product, PracticeProduct }: Partial<StoredLine>): boolean => !!(Product || PracticeProduct)

/** Of an entry of diagnosis and treatment, older ones too. It always counts, even with notes alone. */
export function treatingOfDiagnosis(entry: DataEntry): Treating {
  const payload = migrateDxTxToMultiTreatments(payloadOf<Partial<Treating> & { ProtocolDelay?: number | string }>(entry))
  const start = payload.EventDate ?? entry.DateTimeStamp
  const lines = (payload.MultiTreatments ?? []).filter(isTreatment)
  return {
    ...untreated,
    UID: entry.UID,
    ID: entry.Name,
    ManagementID: '',
    ...payload,
    DataEntryType: entry.DataEntryType,
    DataEntryID: entry.ID,
    EventDate: start,
    ProtocolStartDate: laterBy(start, number(payload.ProtocolDelay), 'Days'),
    MultiTreatments: lines.map((line) => ({ ...line, StartDate: laterBy(start, number(line.Delay), 'Days') })),
  }
}

/** Protocols as an entry holds them. */
export interface Planned {
  Protocols?: readonly StoredProtocol[]
  TreatmentProtocolIDs?: readonly (string | null)[]
  Delay?: number | string
}

/** Of an entry whose form takes protocols alone, begun some days after its event. None without a protocol. They may lie in a part of it, as may whom it is about. */
export function treatingOfProtocols(entry: DataEntry, planned: Planned = payloadOf<Planned>(entry), about: Found = payloadOf<AnimalForm>(entry)): Treating[] {
  const { UID, ID, ManagementID, EventDate } = about
  const Protocols = planned.Protocols?.length ? planned.Protocols : libraryProtocols(planned.TreatmentProtocolIDs ?? [])
  if (!Protocols.length) return []
  const start = EventDate || entry.DateTimeStamp
  return [{
    ...untreated,
    DataEntryType: entry.DataEntryType,
    DataEntryID: entry.ID,
    UID,
    ID,
    ManagementID,
    EventDate: start,
    Protocols,
    ProtocolStartDate: laterBy(start, number(planned.Delay), 'Days'),
  }]
}

/** One dose of a product, or one procedure, with its time. */
export interface Application {
  kind: 'product' | 'procedure'
  /** Where it lies: the record, the protocol or treatment in it, and the step. The delivery note's lines name it by these. */
  entry: string
  protocol: string
  step: string
  quantity: number
  /** Of all applications of a course that isn't cut into steps. */
  totalQuantity: number
  /** The standard product or the service; a text for one that was typed. */
  Product: LookupPair | string | null
  PracticeProduct: LookupPair | string | null
  /** What it is called today, whichever of the two it names. */
  name: string
  Units: Named | null
  Route: Named | null
  BatchNo: string
  Expiration: WallTime
  Dispensed: string | null
  ChildPrescription: string
  PackSize: LookupPair | null
  Administer: string
  /** When it is due, counted from the record's time. */
  time: WallTime
  /** The same counted from the start of its day: what a calendar shows. */
  day: WallTime
  /** The end of a course that isn't cut into steps. */
  lastDay: WallTime
  /** When each dose of such a course is due. */
  courseDates?: readonly WallTime[]
  /** False where only the day counts. */
  showTime: boolean
  WithdrawalMeat: number | null
  WithdrawalMilk: number | null
  /** Used otherwise than its label says. */
  isCascade: boolean
  isConsentRequired: boolean
  /** In a record about several animals, the one that got it. */
  animal?: { AnimalID: string; ManagementID: string }
}

/** What was given or done, in the language of the texts. */
export function applicationName({ kind, Product, PracticeProduct, name }: Application, texts: Texts): string {
  if (texts === res) return name
  if (kind === 'procedure') return getServiceName(PracticeProduct ?? Product, texts)
  return PracticeProduct ? getPracticeProductName(PracticeProduct, undefined, texts) : getProductName(Product, undefined, texts)
}

const number = (value: number | string | null | undefined): number => TryParseFloat(value, 0)
const period = (value: Period | undefined): number | null => (isNullOrEmpty(value) ? null : TryParseFloat(value, null))

/** Every dose and every procedure in a record, in its order. */
export const applicationsOf = (record: Treating): Application[] => [
  ...record.Protocols.flatMap((protocol) => protocol.Steps.flatMap((step) => ofStep(record, protocol, step))),
  ...record.MultiTreatments.flatMap((line, index) => ofLine(record, line, getTreatmentFakeProtocolID(index))),
  ...record.Services.map((service, index) => ofService(record, service, String(index))),
]

/** Of treatments of which nobody knows yet when they begin: on which day a dose is due, counted from the first. */
export function daysFromFirst(applications: readonly Application[]): (time: WallTime) => number {
  const days = applications.filter(({ kind }) => kind === 'product').map(({ day }) => day)
  const first = days.toSorted((one, other) => onTheWall(one) - onTheWall(other))[0]
  return (time) => (calendarDays(first, time) ?? 0) + 1
}

const plain = {
  PracticeProduct: null,
  Units: null,
  Route: null,
  BatchNo: '',
  Expiration: '',
  Dispensed: null,
  ChildPrescription: '',
  PackSize: null,
  Administer: '',
  WithdrawalMeat: null,
  WithdrawalMilk: null,
  isCascade: false,
  isConsentRequired: false,
  showTime: false,
} satisfies Partial<Application>

function ofStep({ DataEntryID, ProtocolStartDate, IsCascadeWithdrawal }: Treating, { ID, Steps }: StoredProtocol, step: StoredProtocolStep): Application[] {
  const isProcedure = !!step.StandardServiceID
  const quantity = number(step.Volume)
  if (isProcedure && !quantity) return []
  const day = stepDate(dayStart(ProtocolStartDate) ?? '', step)
  const Product = { data: upper(isProcedure ? step.StandardServiceID : step.StandardProductID), value: step.Name }
  return [{
    ...plain,
    kind: isProcedure ? 'procedure' : 'product',
    entry: DataEntryID,
    protocol: ID,
    step: step.ID,
    quantity,
    totalQuantity: quantity,
    Product: Product.data ? Product : step.Name,
    name: isProcedure ? step.Name : getProductName(Product),
    Units: step.UnitID || step.Unit ? { ID: step.UnitID, Name: getUnitName(step.UnitID, step.Unit) } : null,
    Route: step.RouteID ? { ID: step.RouteID, Name: step.Route } : null,
    BatchNo: step.BN ?? '',
    Expiration: step.Exp ?? '',
    Dispensed: step.Dispensed,
    ChildPrescription: step.ChildPrescription ?? '',
    PackSize: step.PackSize ?? null,
    Administer: step.Administer ?? '',
    time: stepDate(ProtocolStartDate, step),
    day,
    lastDay: day,
    showTime: Steps.some((one) => hoursOf(one) % 24),
    WithdrawalMeat: period(step.WithdrawalMeat),
    WithdrawalMilk: period(step.WithdrawalMilk),
    isCascade: !!step.IsCascadeWithdrawal || IsCascadeWithdrawal,
  }]
}

function ofLine({ DataEntryID, IsCascadeWithdrawal }: Treating, line: StoredLine, protocol: string): Application[] {
  const course = courseIn(line)
  const hasCourse = !!line.Course && isCourseValid(course)
  const midnight = dayStart(line.StartDate) ?? ''
  const quantity = number(line.Quantity)
  // All fields by themselves: a spread `plain` took most of the time that a herd's hundreds of doses need.
  const whole: Application = {
    isConsentRequired: false,
    kind: 'product',
    entry: DataEntryID,
    protocol,
    step: 'treatment',
    quantity,
    // A course shorter than its interval is one dose all the same.
    totalQuantity: rounded(quantity * (hasCourse ? Math.max(1, getNumberOfTreatments(course)) : 1)),
    Product: line.Product ?? null,
    PracticeProduct: line.PracticeProduct ?? null,
    name: line.PracticeProduct ? getPracticeProductName(line.PracticeProduct) : getProductName(line.Product),
    Units: line.Units ?? null,
    Route: line.Route ?? null,
    BatchNo: line.BatchNo ?? '',
    Expiration: line.Expiration ?? '',
    Dispensed: line.Dispensed ?? null,
    ChildPrescription: line.ChildPrescription ?? '',
    PackSize: line.PackSize ?? null,
    Administer: line.Administer ?? '',
    time: line.StartDate,
    day: midnight,
    lastDay: hasCourse ? getLastTreatment(midnight, course) : midnight,
    showTime: hasCourse && (course.Course_Every_Duration !== 'Days' || number(course.Course_Every) % 1 > 0),
    WithdrawalMeat: period(line.WithdrawalMeat),
    WithdrawalMilk: period(line.WithdrawalMilk),
    isCascade: !!line.IsCascadeWithdrawal || IsCascadeWithdrawal,
  }
  if (!hasCourse) return [whole]
  if (!line.CourseSteps?.length) return [{ ...whole, courseDates: getTreatmentDates(line.StartDate, course) }]
  return line.CourseSteps.map((step, index): Application => {
    // Null where nobody has looked its periods up: those of the line hold.
    const isOther = isGivenOtherwise(line, step) && ((step.WithdrawalMeat ?? null) !== null || (step.WithdrawalMilk ?? null) !== null)
    const dose = isNullOrEmpty(step.Quantity) ? quantity : number(step.Quantity)
    const day = getTreatmentCourseDate(midnight, course, index)
    return {
      ...whole,
      step: String(index),
      quantity: dose,
      totalQuantity: dose,
      Route: step.Route ?? whole.Route,
      BatchNo: step.BN ?? '',
      Expiration: step.Exp ?? '',
      Dispensed: step.Dispensed ?? null,
      ChildPrescription: step.ChildPrescription ?? '',
      // Older records name one person for all of them.
      Administer: step.Administer ?? whole.Administer,
      time: getTreatmentCourseDate(line.StartDate, course, index),
      day,
      lastDay: day,
      ...(isOther && {
        WithdrawalMeat: period(step.WithdrawalMeat),
        WithdrawalMilk: period(step.WithdrawalMilk),
        isCascade: !!step.IsCascadeWithdrawal || IsCascadeWithdrawal,
      }),
    }
  })
}

function ofService(
  { DataEntryID, EventDate }: Treating,
  { data, value, Quantity, Units, IsConsentRequired, Dispensed }: Treating['Services'][number],
  step: string,
): Application {
  const day = dayStart(EventDate) ?? ''
  const quantity = isNullOrEmpty(Quantity) ? 1 : number(Quantity)
  return {
    ...plain,
    kind: 'procedure',
    entry: DataEntryID,
    protocol: ofEntry,
    step,
    quantity,
    totalQuantity: quantity,
    Product: { data, value },
    name: value,
    Units: Units ?? null,
    Dispensed: Dispensed ?? null,
    time: EventDate,
    day,
    lastDay: day,
    isConsentRequired: IsConsentRequired,
  }
}

/**
 * A record's payload with another order type for one application. It stays as it is when it doesn't hold that one by itself:
 * a step of a course, say, or a procedure beside the diagnosis.
 */
export function withOrderType<Payload extends object>(payload: Payload, protocol: string, step: string, type: string): Payload {
  const { Protocols = [], MultiTreatments = [] } = payload as Partial<Pick<Treating, 'Protocols' | 'MultiTreatments'>>
  const line = MultiTreatments.filter(isTreatment).find((_, index) => getTreatmentFakeProtocolID(index) === protocol)
  if (step === 'treatment' && line)
    return line.Dispensed === type ? payload : { ...payload, MultiTreatments: MultiTreatments.map((one) => (one === line ? { ...one, Dispensed: type } : one)) }
  // Older records name the protocol alone.
  const held = Protocols.flatMap(({ ID, Steps = [] }) => (sameId(ID, protocol) ? Steps : [])).find(({ ID }) => sameId(ID, step))
  if (!held || held.Dispensed === type) return payload
  return {
    ...payload,
    Protocols: Protocols.map((
      one,
    ) => (one.Steps?.includes(held) ? { ...one, Steps: one.Steps.map((other) => (other === held ? { ...held, Dispensed: type } : other)) } : one)),
  }
}
