import { calendarDays, localText, minusDays, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { sameId } from '@/core/ids'
import { Model } from '@/core/model'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import type { Named } from '@/core/values'
import { labTestProtocols, routeJSON, unitsJSON } from '@/data/libraries/lookups'
import { entryOf } from './names'
import { libraryProtocols, PD_Protocol, problemsOf, updateSelectedProtocolIDs, type ProtocolHost } from './protocols'
import { untreated, type StoredLine, type StoredProtocol, type Treating } from './treating'
import { DT_Treatment } from './TreatmentLine'

// Some records take one product or some protocols: a treatment of the udder, a drying off, a laboratory's result. All of them
// edit a `TreatmentChoice` with `ChoiceFields`. Each has its own names for what is stored, so it is read and written in pairs:
// - `chosenForUdder` and `udderFields`, `chosenForDryOff` and `dryOffFields`, `chosenForResult` and `resultFields`.
//
// A record makes it by `new TreatmentChoice(chosenForUdder(payload))`, adds its `problems()` to its own, calls `confirmCourse` in
// its `ValidityCheck`, and stores `udderFields(choice, start)` among its fields. Its registration says what was given by
// `treatingOfChoice(chosenForUdder(payload), record, start)`.

/** What was chosen, as plain data. */
export interface Chosen {
  IsProtocol: boolean
  Protocols: readonly StoredProtocol[]
  Line: Partial<StoredLine>
  Withdrawal: string
}

export class TreatmentChoice extends Model {
  /** Which of the two counts. Nothing of the other one is stored. */
  IsProtocol = false
  Protocols: PD_Protocol[] = []
  Line: DT_Treatment
  /** Older records say the withdrawal periods in words. */
  Withdrawal = ''
  /** The other one, until the record is saved. */
  #hidden: Pick<TreatmentChoice, 'Protocols' | 'Line' | 'Withdrawal'> | null = null

  constructor({ IsProtocol = false, Protocols = [], Line = {}, Withdrawal = '' }: Partial<Chosen> = {}) {
    super()
    this.IsProtocol = IsProtocol
    this.Protocols = IsProtocol ? Protocols.map((protocol) => new PD_Protocol(protocol)) : []
    this.Line = new DT_Treatment(IsProtocol ? {} : Line)
    this.Withdrawal = IsProtocol ? '' : Withdrawal
  }

  /** What was entered in the other one before comes back with it. */
  setProtocol(isProtocol: boolean): void {
    if (isProtocol === this.IsProtocol) return
    const { Protocols, Line, Withdrawal } = this
    Object.assign(this, this.#hidden ?? { Protocols: [], Line: new DT_Treatment(), Withdrawal: '' }, { IsProtocol: isProtocol })
    this.#hidden = { Protocols, Line, Withdrawal }
  }

  chooseProtocols(ids: readonly string[], host: ProtocolHost): void {
    this.Protocols = updateSelectedProtocolIDs(this.Protocols, ids, host)
  }

  /** The same as an animal before, beginning at that time. */
  repeat(before: Partial<StoredLine>, start: WallTime): void {
    this.Line = new DT_Treatment({ ...before, Delay: 0 })
    if (this.Line.Course) this.Line.confirmCourse({ EventDate: start, UnknownDelay: false })
  }

  isBlank(): boolean {
    return !this.Protocols.length && this.Line.isDefault() && !this.Withdrawal
  }

  /** Before it is saved: a course counts as it stands in its fields, also without the tap that shows its steps. */
  confirmCourse(start: WallTime): void {
    if (!this.Line.Course || !this.Line.CourseSteps.length) this.Line.confirmCourse({ EventDate: start, UnknownDelay: false })
  }

  problems(): Problems {
    if (this.IsProtocol) return this.protocolProblems()
    const { Product } = this.Line
    return Product && typeof Product === 'object' ? this.Line.problems() : { Product: res.ProductIsRequired }
  }

  private protocolProblems(): Problems {
    if (!this.Protocols.length) return { Protocols: res.AtLeastOneProtocolIsRequired }
    // Farmers don't see the steps. One that the practice's list has lost may have none.
    return session.isBrisvo ? problemsOf(this.Protocols.filter(({ ID, Steps }) => Steps.length || libraryProtocols([ID]).length)) : {}
  }
}

/** For protocols that begin then: on a later day, nothing is given at once. */
export function hostFrom(start: WallTime): ProtocolHost {
  const delay = Math.max(0, calendarDays(localText(), start) ?? 0)
  return { delay, EventDate: minusDays(start, delay) ?? '' }
}

/** What an animal is given by it from `start` on, for the delivery note, reports, the calendar and withdrawal periods. */
export function treatingOfChoice(
  { IsProtocol, Protocols, Line }: Chosen,
  record: Pick<Treating, 'DataEntryType' | 'DataEntryID' | 'UID' | 'ID' | 'ManagementID' | 'EventDate'>,
  start: WallTime = record.EventDate,
): Treating[] {
  const given = IsProtocol
    ? { Protocols: Protocols.filter(({ Steps }) => Steps.length) }
    : { MultiTreatments: Line.Product ? [{ ...Line, StartDate: start }] : [] }
  const treating: Treating = { ...untreated, ...record, ...given, ProtocolStartDate: start }
  return treating.Protocols.length || treating.MultiTreatments.length ? [treating] : []
}

// ---------------------------------------------------------------- as records store it

/** What all records call the same. What lies behind `Course_For_Duration` older records don't have. */
const shared = [
  'Product',
  'BatchNo',
  'Expiration',
  'Quantity',
  'WithdrawalMilk',
  'WithdrawalMeat',
  'Course',
  'Course_Every',
  'Course_Every_Duration',
  'Course_For',
  'Course_For_Duration',
  'Dispensed',
  'ChildPrescription',
  'PackSize',
  'Administer',
  'CourseSteps',
  'StepDefaults',
  'IsCustomWithdrawal',
  'IsCascadeWithdrawal',
] as const

type Shared = Partial<Pick<StoredLine, Exclude<(typeof shared)[number], 'StepDefaults'>>> & {
  IsProtocol?: boolean
  Withdrawal?: string
  Units?: string
  Route?: string
}

export type UdderTreatment = Shared & { Protocols?: readonly ChosenProtocol[]; UnitId?: string | null; RouteId?: string | null }
export type ResultTreatment = Shared & { Protocols?: readonly ResultProtocol[]; UnitID?: string | null; RouteID?: string | null }

/** Older records only name it. */
type ChosenProtocol = Named & { Steps?: StoredProtocol['Steps'] }

interface ResultProtocol {
  /** The group in which it stands. */
  Type: string
  Protocol: string
  ProtocolWithDetail?: StoredProtocol | null
}

function chosen(stored: Shared, unit: string | null | undefined, route: string | null | undefined, protocols: readonly ChosenProtocol[]): Chosen {
  const line = Object.fromEntries(shared.map((key) => [key, stored[key as keyof Shared]])) as Partial<StoredLine>
  return {
    IsProtocol: !!stored.IsProtocol,
    Withdrawal: stored.Withdrawal ?? '',
    Line: { ...line, Units: entryOf(unitsJSON.value, unit, stored.Units), Route: entryOf(routeJSON.value, route, stored.Route) },
    Protocols: protocols.map((
      protocol,
    ) => (protocol.Steps?.length ? (protocol as StoredProtocol) : (libraryProtocols([protocol.ID])[0] ?? { ...protocol, Steps: [] }))),
  }
}

function fieldsOf({ IsProtocol, Line, Withdrawal }: TreatmentChoice, start: WallTime): Shared {
  const line = Line.toStored({ EventDate: start, UnknownDelay: false }) as StoredLine
  const text = (value: unknown): string => String(value ?? '')
  return {
    ...Object.fromEntries(shared.map((key) => [key, line[key as keyof StoredLine]])),
    IsProtocol,
    Withdrawal,
    Quantity: text(line.Quantity),
    WithdrawalMilk: text(line.WithdrawalMilk),
    WithdrawalMeat: text(line.WithdrawalMeat),
    Units: line.Units?.Name ?? '',
    Route: line.Route?.Name ?? '',
  }
}

export const chosenForUdder = (stored: UdderTreatment): Chosen => chosen(stored, stored.UnitId, stored.RouteId, stored.Protocols ?? [])

export const udderFields = (choice: TreatmentChoice, start: WallTime): UdderTreatment => ({
  ...fieldsOf(choice, start),
  Protocols: storedProtocols(choice),
  UnitId: choice.Line.Units?.ID || null,
  RouteId: choice.Line.Route?.ID || null,
})

/** A drying off takes protocols alone. */
export const chosenForDryOff = ({ Protocols }: Pick<UdderTreatment, 'Protocols'>): Chosen => chosenForUdder({ Protocols, IsProtocol: true })

export const dryOffFields = (choice: TreatmentChoice): Pick<UdderTreatment, 'Protocols'> => ({ Protocols: storedProtocols(choice) })

/** The treatment of a laboratory's result. */
export const chosenForResult = (stored: ResultTreatment): Chosen =>
  chosen(
    stored,
    stored.UnitID,
    stored.RouteID,
    (stored.Protocols ?? []).filter(({ Protocol }) => Protocol).map(({ Protocol, ProtocolWithDetail }) => ({ Name: '', ...ProtocolWithDetail, ID: Protocol })),
  )

export const resultFields = (choice: TreatmentChoice, start: WallTime): ResultTreatment => ({
  ...fieldsOf(choice, start),
  UnitID: choice.Line.Units?.ID || null,
  RouteID: choice.Line.Route?.ID || null,
  Protocols: storedProtocols(choice).map((protocol) => ({ Type: groupOf(protocol.ID), Protocol: protocol.ID, ProtocolWithDetail: protocol })),
})

const storedProtocols = ({ Protocols }: TreatmentChoice): StoredProtocol[] => JSON.parse(JSON.stringify(Protocols)) as StoredProtocol[]

const groupOf = (protocol: string): string => labTestProtocols.value.find(({ Protocols }) => Protocols.some(({ ID }) => sameId(ID, protocol)))?.ID ?? ''
