import { dayStart, minusDays, sameDay, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { newGuid, sameId } from '@/core/ids'
import { numberProblems } from '@/core/limits'
import { derived } from '@/core/model'
import type { Typed } from '@/core/values'
import type { Animal } from '@/models/clients/animals'
import { stageByDay, type Stage } from '@/models/clients/lactation'
import { animalKeys, type Mapping } from '../AnimalForm'
import { dateInForce } from './dateInForce'
import { known, knownBy, withoutTwins, type Known } from './known'
import { findingDetails, isChosen, pregnancyDetails, ScanForm, statusByDates } from './ScanForm'

/** What a cow was found to be, or why she wasn't scanned. Each has details of its own. */
export type Section = 'Pregnant' | 'NotPregnant' | 'FreshCow' | 'RepeatBreeder'

const ketoTest = ['SampleType', 'Threshold', 'TestResult'] as const

/** What is entered for one result and not for every other. */
const details: Record<Section, readonly (keyof Fertility_Form)[]> = {
  Pregnant: pregnancyDetails,
  NotPregnant: findingDetails,
  FreshCow: [...findingDetails, ...ketoTest],
  RepeatBreeder: [...findingDetails, ...ketoTest],
}

type Stored = Partial<Fertility_Form>

/** What the practice knew when the entry was stored. `added`: the services that it didn't know. */
function knownThen({ EventDate, ServiceDates = [], Services = 0, LastService = 0, PriorService = 0, ...stored }: Stored, added: readonly WallTime[]): Known {
  const served = [LastService, PriorService].filter((days) => days > 0).map((days) => minusDays(dayStart(EventDate), days)!)
  const official = served.filter((date) => !added.some((one) => sameDay(one, date)))
  // Those before her last calving never counted.
  const counted = ServiceDates.filter((date) => date > (stored.CalvedDate ?? ''))
  return { ...known({}, ''), ...stored, Services: Math.max(0, Services - counted.length), Served: official }
}

/** A cow's scan at a visit, and what else the vet finds or hears of her there. */
export class Fertility_Form extends ScanForm {
  DataID = newGuid()
  override UseTime = true
  /** Calvings and heats that the practice doesn't know yet, in the order in which they were added. */
  CalvingDates: WallTime[] = []
  HeatDates: WallTime[] = []
  /** One of the added calvings that counts although the practice knows a later one. */
  TrueCalving: WallTime = ''

  NotScannedType: 'FreshCow' | 'RepeatBreederNotSeenBulling' | '' = ''

  SampleType: 'Blood' | 'Milk' | null = null
  /** "1.0", "1.2" or "1.4", of a blood test. */
  Threshold = ''
  /** With one digit after the point. */
  TestResult: Typed = ''

  /** "0.25" to "5.00". */
  BCS: string | null = null
  /** The vet's word; without it, what the practice has noted counts. */
  Recheck: boolean | null = null

  /** Left from earlier ways to work; the practice knows the fields. */
  IsRecordLocked = false
  DaysPregnant = true

  #stored: Stored = {}
  /** Of the animals that were chosen before. */
  readonly #statuses = new Map<string, string | null>()
  /** The status with which the entry was stored, until her dates change. */
  KeptStatus: string | null = null

  /** While her herd isn't on the device, and once she has left it, the entry tells. */
  readonly Known = derived((): Known => {
    const then = sameId(this.#stored.UID, this.UID) ? knownThen(this.#stored, this.allServices()) : null
    if (!this.Animal && then) return then
    const now = known(this.Animal ?? {}, this.EventDate, this.ToldElsewhere)
    return then ? knownBy(this.EventDate, now, then) : now
  })
  readonly FertilityTag = derived(() => this.Known.FertilityTag)
  readonly DryDate = derived(() => this.Known.DryDate)
  readonly LastScan = derived(() => this.Known.LastScan)
  readonly Result = derived(() => this.Known.Result)
  readonly LastProtocol = derived(() => this.Known.LastProtocol)

  /** Those that the practice doesn't know yet. */
  protected allCalvings(): readonly WallTime[] {
    return this.CalvingDates
  }

  protected allHeats(): readonly WallTime[] {
    return this.HeatDates
  }

  readonly LastCalvedDate = derived(() => this.TrueCalving || this.Known.LastCalvedDate)
  readonly Calving = derived(() => dateInForce(this.LastCalvedDate, this.allCalvings(), this.EventDate))
  readonly CalvedDate = derived(() => this.Calving.date)
  readonly Calved = derived(() => this.Calving.days || 0)
  readonly Stage = derived((): Stage['res'] => {
    const { EventDate, CalvedDate, Stage } = this.asStored()
    const isAsStored = !this.Animal && sameDay(EventDate, this.EventDate) && CalvedDate === this.CalvedDate
    return (isAsStored && Stage) || stageByDay(this.EventDate, this.CalvedDate, this.DryDate, this.Animal?.BCSStats?.PredictedCalving, this.Animal)
  })

  protected override lastCalving(): WallTime {
    return this.CalvedDate
  }

  readonly LastHeatDate = derived(() => this.Known.LastHeatDate)
  readonly Heat = derived(() => dateInForce(this.LastHeatDate, this.allHeats(), this.EventDate))
  readonly HeatDate = derived(() => this.Heat.date)
  readonly LastHeat = derived(() => this.Heat.days || 0)

  /** The practice counts from the calving that it knows; after another one every service has to be looked at. Each day counts once. */
  readonly Services = derived((): number => {
    const sinceCalving = (served: readonly WallTime[]): number => served.filter((date) => date > this.CalvedDate).length
    const isKnown = this.CalvedDate === this.Known.LastCalvedDate
    // The practice may know by now what was added here.
    const added = withoutTwins(this.allServices()).filter((date) => !this.Known.Served.some((served) => sameDay(served, date)))
    return sinceCalving(added) + (isKnown ? this.Known.Services : sinceCalving(this.Known.Served))
  })

  /** Stays when she is scanned after all: the result says more. */
  readonly NotScanned = derived(() => !!this.NotScannedType)
  readonly CurrentSection = derived((): Section | undefined => {
    if (this.Pregnant !== null) return this.Pregnant ? 'Pregnant' : 'NotPregnant'
    if (!this.NotScannedType) return undefined
    return this.NotScannedType === 'FreshCow' ? 'FreshCow' : 'RepeatBreeder'
  })
  readonly Status = derived((): string => {
    const reason = this.NotScannedType && (this.NotScannedType === 'FreshCow' ? 'FreshCow' : 'NotSeenBulling')
    if (reason && this.Pregnant === null) return reason
    const isHeld = sameDay(this.EventDate, this.#stored.EventDate) || (this.CalvingDates.length > 0 && this.ServiceDates.length > 0)
    return (isHeld && this.KeptStatus) || reason || statusByDates(this)
  })
  readonly RecheckRequired = derived(() => this.Recheck ?? !!this.Animal?.FertilityStats?.RecheckRequired)

  constructor(payload: Stored = {}) {
    super()
    this.restore(payload)
    this.#stored = payload
    if (payload.RecheckRequired !== undefined) this.Recheck = payload.RecheckRequired
    this.KeptStatus = this.NotScanned && this.Pregnant === null ? null : (payload.Status ?? null)
    if (payload.LastCalvedDate && this.CalvingDates.includes(payload.LastCalvedDate)) this.TrueCalving = payload.LastCalvedDate
  }

  override addAnimal(animal: Animal | null, id = ''): void {
    this.#statuses.set(this.UID + this.ID, this.KeptStatus)
    super.addAnimal(animal, id)
    this.KeptStatus = this.#statuses.get(this.UID + this.ID) ?? null
  }

  // ---------------------------------------------------------------- the result

  /** The details of the present result for which another one has no place. */
  #left(next: Section | null): (keyof Fertility_Form)[] {
    const kept = next ? details[next] : []
    return (this.CurrentSection ? details[this.CurrentSection] : []).filter((field) => !kept.includes(field))
  }

  /** Whether something that was entered is lost with another result. */
  isLostWith(next: Section | null): boolean {
    return this.isFilled(this.#left(next))
  }

  protected override untouched(): this {
    return new Fertility_Form() as this
  }

  setSection(next: Section | null): void {
    this.startWith(next === 'Pregnant' ? true : next === 'NotPregnant' ? false : null, this.#left(next))
    if (this.Pregnant === null) this.NotScannedType = next === 'FreshCow' ? 'FreshCow' : next === 'RepeatBreeder' ? 'RepeatBreederNotSeenBulling' : ''
  }

  setSampleType(type: 'Blood' | 'Milk' | null): void {
    if (type !== this.SampleType) this.Threshold = this.TestResult = ''
    this.SampleType = type
  }

  // ---------------------------------------------------------------- dates

  addCalvedDate(day: WallTime): void {
    this.#changeDates(() => this.CalvingDates.push(dayStart(day)!))
  }

  addServiceDate(day: WallTime): void {
    this.#changeDates(() => this.ServiceDates.push(dayStart(day)!))
  }

  addHeatDate(day: WallTime): void {
    this.HeatDates.push(dayStart(day)!)
  }

  removeFromCalvingDates(day: WallTime): void {
    if (this.TrueCalving === day) this.TrueCalving = ''
    this.#changeDates(() => (this.CalvingDates = this.CalvingDates.filter((date) => date !== day)))
  }

  removeFromServiceDates(day: WallTime): void {
    this.#changeDates(() => (this.ServiceDates = this.ServiceDates.filter((date) => date !== day)))
  }

  removeFromHeatDates(day: WallTime): void {
    this.HeatDates = this.HeatDates.filter((date) => date !== day)
  }

  protected override addedDates(): readonly WallTime[] {
    return [...this.CalvingDates, ...this.ServiceDates, ...this.HeatDates]
  }

  useAsLastCalved(day: WallTime): void {
    this.#changeDates(() => (this.TrueCalving = day))
  }

  /** The status follows her dates. When the vet has given both a calving and a service, it stays as these make it. */
  #changeDates(change: () => void): void {
    change()
    this.KeptStatus = this.CalvingDates.length && this.ServiceDates.length ? statusByDates(this) : null
  }

  // ---------------------------------------------------------------- saving

  /** Otherwise than the practice has it. Stored records hold that, too. */
  protected isRecheckSaid(): boolean {
    return this.Recheck !== null && this.Recheck !== !!this.Animal?.FertilityStats?.RecheckRequired
  }

  isBlank(): boolean {
    const isTested = !!(this.SampleType || this.Threshold || this.TestResult !== '')
    return this.CurrentSection === undefined && !isTested && !this.isRecheckSaid() && !this.BCS && !this.Comments && !this.CowCommentIDs.some(isChosen)
      && !this.addedDates().length
  }

  override problems(): Problems {
    return { ...super.problems(), ...numberProblems(this, { TestResult: { min: 0 } }) }
  }

  toPayload(): string {
    return this.write(Fertility_FormMapping)
  }
}

export const Fertility_FormMapping: Mapping<Fertility_Form> = {
  keys: [
    'DataID',
    ...animalKeys,
    'AnimalSelector',
    'IsRecordLocked',
    'FertilityTag',
    'Stage',
    'DryDate',
    'LastCalvedDate',
    'CalvedDate',
    'Calved',
    'CalvingDates',
    'Services',
    'LastService',
    'PriorService',
    'ServiceDates',
    'LastHeatDate',
    'HeatDate',
    'LastHeat',
    'HeatDates',
    'LastScan',
    'Result',
    'LastProtocol',
    'RecheckRequired',
    'ServedCow',
    'IsServedCowConfirmed',
    'Status',
    'Pregnant',
    'NotScanned',
    'NotScannedType',
    'CurrentSection',
    'Days',
    'DaysPregnant',
    'PregnantDuration',
    'PregnantDurationType',
    'Viability',
    'Multiple',
    'Sex',
    'BCS',
    'Comments',
    'LeftOvaryIDs',
    'LeftOvaryNames',
    'RightOvaryIDs',
    'RightOvaryNames',
    'UterusVaginaIDs',
    'UterusVaginaNames',
    'CowCommentIDs',
    'CowCommentNames',
    'TreatmentProtocolIDs',
    'TreatmentProtocolNames',
    'Protocols',
    'Delay',
    'SampleType',
    'Threshold',
    'TestResult',
    'LastOrPriorServiceAvailable',
  ],
  dropped: ['ManagementGroup'],
}
