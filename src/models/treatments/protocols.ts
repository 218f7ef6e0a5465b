import { dayjs, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { convertGuidToSqlServerOrderable, newGuid, sameId, upper } from '@/core/ids'
import { numberProblems } from '@/core/limits'
import { load, Model } from '@/core/model'
import { session } from '@/core/session'
import { missing, res } from '@/core/texts'
import { compare, TryParseFloat, type Named } from '@/core/values'
import {
  labTestProtocols,
  routeJSONUpperMap,
  stdServicesJSONUpperMap,
  stdServicesLookupUpperMap,
  stdProductsJSONUpperMap,
  unitsJSON,
  type LibraryStep,
  type LookupPair,
} from '@/data/libraries/lookups'
import { viewModel } from '../user/TaskManager'
import { doseAfter, laterBy } from './course'
import { getProductId, isNullOrEmpty } from './names'
import { found, ProductApplication, standardProduct, withdrawalFor, type CopiedDown, type OrderType } from './ProductApplication'

/** In which procedures are counted. */
const procedureUnit = '4F82A039-28EA-4589-9817-CFC094AFB9B1'

type LibraryProtocol = (typeof labTestProtocols.value)[number]['Protocols'][number]

const findProtocol = (id: string): LibraryProtocol | undefined => labTestProtocols.value.flatMap(({ Protocols }) => Protocols).find(({ ID }) => sameId(ID, id))

// ---------------------------------------------------------------- the order of steps

interface Placed {
  ID: string
  Days: number | string | null
  Hours: number | string | null
  StepApplicationNo?: number | string | null
  /** When it was added on a device. */
  AppCreatedDate?: string | null
}

export const hoursOf = ({ Days, Hours }: Pick<Placed, 'Days' | 'Hours'>): number => 24 * TryParseFloat(Days, 0) + TryParseFloat(Hours, 0)

/** Steps of one hour stand as in the library, added ones after them in the order in which they were added. */
export function protocolStepSort(one: Placed, other: Placed): number {
  return (
    hoursOf(one) - hoursOf(other)
    || compare(one.AppCreatedDate ?? '', other.AppCreatedDate ?? '')
    || compare(convertGuidToSqlServerOrderable(one.ID), convertGuidToSqlServerOrderable(other.ID))
    || TryParseFloat(one.StepApplicationNo, 0) - TryParseFloat(other.StepApplicationNo, 0)
  )
}

// ---------------------------------------------------------------- steps and protocols

/** A step as records and the library hold it. */
type StoredStep = Partial<LibraryStep> & { AppCreatedDate?: string | null }

/** A product to give or a procedure to do, some days and hours after the protocol began. */
export class PD_Protocol_Step extends ProductApplication {
  ID = newGuid()
  Days: number | string | null = ''
  Hours: number | string | null = ''
  IsProduct = true
  Service: LookupPair | string | null = null
  StepApplicationNo: number | string = ''
  AppCreatedDate: string | null = null

  constructor(stored: StoredStep = {}) {
    super()
    const { StandardProductID, StandardServiceID, RouteID, UnitID, Name = '', BN, Exp, Volume, Route, Unit, ...fields } = stored
    this.restore({ ...fields, Quantity: Volume, BatchNo: BN, Expiration: Exp, Product: null, Service: null, Units: undefined })
    this.IsProduct = !!StandardProductID || (fields as { IsProduct?: boolean }).IsProduct !== false && !StandardServiceID
    if (StandardProductID) this.Product = standardProduct(StandardProductID) ?? { data: upper(StandardProductID), value: Name }
    if (StandardServiceID) this.Service = stdServicesLookupUpperMap.value.get(upper(StandardServiceID)) ?? { data: upper(StandardServiceID), value: Name }
    if (RouteID) this.Route = routeJSONUpperMap.value.get(upper(RouteID)) ?? { ID: RouteID, Name: Route ?? '' }
    const unit = this.IsProduct ? UnitID : UnitID || procedureUnit
    if (unit) this.Units = found<Named>({ ID: unit, Name: Unit ?? '' }, (id) => unitsJSON.value.find(({ ID }) => upper(ID) === id))
  }

  /** What the protocol leaves open of a product. */
  fillFromProduct(): void {
    if (!this.IsProduct) return
    // Farmers don't see the steps, and can't choose.
    const { meat, milk } = session.isBrisvo ? this.ownWithdrawal : withdrawalFor(this.Record, this.Product, this.Route)
    this.WithdrawalMeat ||= meat
    this.WithdrawalMilk ||= milk
    this.PackSize ??= this.onlyPack()
  }

  override problems(): Problems {
    const timing = {
      ...(isNullOrEmpty(this.Days) && { Days: missing(res.Days) }),
      ...(isNullOrEmpty(this.Hours) && { Hours: missing(res.Hours) }),
      ...numberProblems(this, { Days: { min: 0 }, Hours: { min: 0 } }),
    }
    if (this.IsProduct) {
      // A typed name is enough for a treatment, not for a protocol.
      return { ...timing, ...super.problems(), Product: this.Product && typeof this.Product === 'object' ? undefined : missing(res.Product) }
    }
    const isKnown = !!this.Service && typeof this.Service === 'object' && stdServicesJSONUpperMap.value.has(upper(this.Service.data))
    return {
      ...timing,
      ...(!isKnown && { Service: missing(res.Procedure) }),
      ...(isNullOrEmpty(this.Quantity) && { Quantity: res.QuantityIsRequired }),
      ...numberProblems(this, { Quantity: { min: 0 } }),
    }
  }

  /** As records store it. */
  toJSON(): object {
    const {
      ID,
      Days,
      Hours,
      BatchNo,
      Expiration,
      Dispensed,
      ChildPrescription,
      Administer,
      Route,
      StepApplicationNo,
      Units,
      Quantity,
      PackSize,
      AppCreatedDate,
      Product,
      Service,
      IsProduct,
    } = this
    const { WithdrawalMeat, WithdrawalMilk, IsCustomWithdrawal, IsCascadeWithdrawal } = this
    const [product, service] = [Product, Service].map((chosen) => (chosen && typeof chosen === 'object' ? chosen : null))
    const name = (product ?? service)?.value ?? ''
    return {
      ID,
      Days,
      Hours,
      BN: BatchNo,
      Exp: Expiration,
      Dispensed,
      ChildPrescription,
      Administer,
      Route: Route?.Name ?? '',
      RouteID: Route?.ID ?? '',
      Description: name,
      Name: name,
      StandardProductID: product?.data ?? '',
      StandardServiceID: service?.data ?? '',
      StepApplicationNo,
      Unit: Units?.Name ?? '',
      UnitID: Units?.ID ?? '',
      Volume: Quantity,
      PackSize,
      AppCreatedDate,
      Units,
      Product,
      IsProduct,
      WithdrawalMeat,
      WithdrawalMilk,
      IsCustomWithdrawal,
      IsCascadeWithdrawal,
    }
  }
}

/** A protocol of the practice as it is used on an animal: a copy, whose steps the vet may change. */
export class PD_Protocol extends Model {
  ID = ''
  Name = ''
  Steps: PD_Protocol_Step[] = []
  WithdrawalMeat: number | string | null = null
  WithdrawalMilk: number | string | null = null

  constructor(stored: { Steps?: readonly object[] } = {}) {
    super()
    load(this, { ...stored, Steps: (stored.Steps ?? []).map((step) => new PD_Protocol_Step(step)).toSorted(protocolStepSort) })
  }

  sortSteps(): void {
    this.Steps = this.Steps.toSorted(protocolStepSort)
  }

  /** Beginning with the last step; whoever adds it moves it from there. */
  addStep(isProduct: boolean): PD_Protocol_Step {
    const { Days = 0, Hours = 0 } = this.Steps.at(-1) ?? {}
    const step = new PD_Protocol_Step({ AppCreatedDate: dayjs().toISOString(), ...(!isProduct && { UnitID: procedureUnit }) })
    Object.assign(step, { Days, Hours, IsProduct: isProduct })
    this.Steps.push(step)
    return step
  }

  removeStep(step: PD_Protocol_Step): void {
    this.Steps = this.Steps.filter((one) => one !== step)
  }

  problems(): Problems {
    if (!this.Steps.length) return { Steps: res.AtLeastOneStepIsRequired }
    return Object.fromEntries(
      this.Steps.flatMap((step) => Object.entries(step.problems()).flatMap(([field, text]) => (text ? [[`${step.ID}.${field}`, text]] : []))),
    )
  }
}

/** Those of a step stand under "PROTOCOL.STEP.Volume". */
export const problemsOf = (protocols: readonly PD_Protocol[]): Problems =>
  Object.fromEntries(protocols.flatMap((protocol) => Object.entries(protocol.problems()).map(([field, text]) => [`${protocol.ID}.${field}`, text])))

// ---------------------------------------------------------------- choosing them

/** What the record on which protocols are chosen says of all of them. */
export interface ProtocolHost {
  /** Days until they begin. */
  delay: number
  /** Nobody knows yet when they begin. */
  isOpen?: boolean
  /** Who gives the first step; the user when nobody is named. */
  administer?: string
  /** When it was made: with it, steps show their dates. */
  EventDate?: WallTime
}

/** Follows a choice: what stays chosen keeps what was changed in it. */
export const updateSelectedProtocolIDs = (chosen: readonly PD_Protocol[], ids: readonly string[], host: ProtocolHost): PD_Protocol[] => [
  ...chosen.filter(({ ID }) => ids.some((id) => sameId(id, ID))),
  ...ids.filter((id) => !chosen.some(({ ID }) => sameId(id, ID))).flatMap((id) => findProtocol(id) ?? []).map((protocol) => copyOf(protocol, host)),
]

function copyOf(protocol: LibraryProtocol, host: ProtocolHost): PD_Protocol {
  const steps = protocol.Steps.toSorted(protocolStepSort).map((step, index): StoredStep => ({ ...step, ...startOf(step, index === 0 && host) }))
  const copy = new PD_Protocol({ ...protocol, Steps: steps })
  for (const step of copy.Steps) step.fillFromProduct()
  return copy
}

/** What is due today is given there and then, if it is the first step. */
function startOf(
  step: Pick<StoredStep, 'Dispensed'> & Pick<Placed, 'Days' | 'Hours'>,
  host: ProtocolHost | false,
): Pick<StoredStep, 'Dispensed' | 'Administer'> {
  const isGiven = !!host && !host.isOpen && !dayjs().add(hoursOf(step), 'hour').add(host.delay, 'day').isAfter(dayjs().endOf('day'))
  return { Administer: isGiven ? host.administer || viewModel.FullName : '', Dispensed: step.Dispensed || (isGiven ? 'Administered' : 'Dispensed') }
}

/** The same for a step as it stands now. None for one that the library lacks. */
function usualStart({ ID }: PD_Protocol, { ID: step, Days, Hours }: PD_Protocol_Step, host: ProtocolHost | false): ReturnType<typeof startOf> | undefined {
  const known = findProtocol(ID)?.Steps.find((one) => one.ID === step)
  return known && startOf({ Days, Hours, Dispensed: known.Dispensed }, host)
}

/** What somebody has changed in the step stays. */
function giveOtherwise(step: PD_Protocol_Step, old: ReturnType<typeof usualStart>, next: ReturnType<typeof usualStart>): void {
  if (!old || !next) return
  if (step.Administer === old.Administer) step.Administer = next.Administer ?? ''
  if (step.Dispensed === old.Dispensed) step.Dispensed = (next.Dispensed ?? null) as OrderType | null
}

/** After a change of their start. */
export function startOtherwise(protocols: readonly PD_Protocol[], before: ProtocolHost, now: ProtocolHost): void {
  for (const protocol of protocols) {
    const [first] = protocol.Steps
    if (first) giveOtherwise(first, usualStart(protocol, first, before), usualStart(protocol, first, now))
  }
}

/** To another day or hour. The steps stay in their order until they are sorted. */
export function moveStep(protocol: PD_Protocol, step: PD_Protocol_Step, time: Partial<Pick<PD_Protocol_Step, 'Days' | 'Hours'>>, host: ProtocolHost): void {
  const start = (): ReturnType<typeof usualStart> => usualStart(protocol, step, protocol.Steps.toSorted(protocolStepSort)[0]?.ID === step.ID && host)
  const before = start()
  Object.assign(step, time)
  giveOtherwise(step, before, start())
}

/** Where a step names no periods, those of its product hold. */
function periodsOf(step: LibraryStep): Pick<LibraryStep, 'WithdrawalMeat' | 'WithdrawalMilk'> {
  const product = { data: upper(step.StandardProductID), value: step.Name }
  const own = withdrawalFor(stdProductsJSONUpperMap.value.get(product.data), product, { ID: step.RouteID })
  return { WithdrawalMeat: step.WithdrawalMeat || own.meat, WithdrawalMilk: step.WithdrawalMilk || own.milk }
}

/** As the library has them, for records that only name them. */
export const libraryProtocols = (ids: readonly (string | null)[]): LibraryProtocol[] =>
  ids.flatMap((id) => (id && findProtocol(id)) || []).map((protocol) => ({
    ...protocol,
    Steps: protocol.Steps.toSorted(protocolStepSort).map((step) => ({ ...step, ...periodsOf(step) })),
  }))

/** Those of a record. One without the service of a step takes it from the library. */
export function restoreProtocols(stored: readonly object[] | null | undefined): PD_Protocol[] {
  if (!session.isBrisvo) return []
  return ((stored ?? []) as readonly { ID: string; Steps: readonly StoredStep[] }[]).map((protocol) => {
    const known = findProtocol(protocol.ID)?.Steps ?? []
    return new PD_Protocol({
      ...protocol,
      Steps: protocol.Steps.map((step) => ({
        ...step,
        StandardServiceID: step.StandardServiceID || known.find(({ ID }) => ID === step.ID)?.StandardServiceID,
      })),
    })
  })
}

/** The groups to choose from: without what the practice has archived, unless the record uses it already. */
export const filterDeletedProtocolGroups = (chosen: readonly Pick<PD_Protocol, 'ID'>[]) =>
  labTestProtocols.value
    .map((group) => ({ ...group, Protocols: group.Protocols.filter(({ ID, IsArchived }) => !IsArchived || chosen.some((one) => sameId(one.ID, ID))) }))
    .filter(({ Protocols }) => Protocols.length)

/** When a step is due, on a record made at that time. */
export const stepDate = (start: WallTime, { Days, Hours }: Pick<Placed, 'Days' | 'Hours'>): WallTime =>
  doseAfter(start, (first) => laterBy(laterBy(first, TryParseFloat(Days, 0), 'Days'), TryParseFloat(Hours, 0), 'Hours'))

// ---------------------------------------------------------------- copying down

/** The later steps that can take something over: a batch goes to steps of the same product only. */
export function takersOf({ Steps }: PD_Protocol, step: PD_Protocol_Step, what: CopiedDown): PD_Protocol_Step[] {
  const later = Steps.slice(Steps.indexOf(step) + 1)
  const product = getProductId(step.Product)
  return what === 'BatchNo' || what === 'Expiration' || what === 'PackSize'
    ? later.filter(({ Product }) => product && getProductId(Product) === product)
    : later
}

export function copyDown(protocol: PD_Protocol, step: PD_Protocol_Step, what: CopiedDown): void {
  for (const other of takersOf(protocol, step, what)) {
    Object.assign(other, { [what]: step[what] }, what === 'Dispensed' && { ChildPrescription: step.ChildPrescription })
  }
}
