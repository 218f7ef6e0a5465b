import { calendarDays, dayStart, minusDays, minusMonths, sameDay, wholeDays, type WallTime } from '@/core/dates'
import { newGuid, sameId } from '@/core/ids'
import { derived } from '@/core/model'
import { session } from '@/core/session'
import { format, res } from '@/core/texts'
import { clientOfTask } from '@/models/clients/current'
import type { Animal } from '@/models/clients/animals'
import { stageByDay } from '@/models/clients/lactation'
import { problemsOf, restoreProtocols, startOtherwise, updateSelectedProtocolIDs, type PD_Protocol } from '@/models/treatments/protocols'
import { AnimalForm, type Mapping, type Problems } from './AnimalForm'
import { dateInForce } from './dateInForce'
import { known, type Known } from './known'

/** What a cow was found to be, or why she wasn't scanned. Each has details of its own. */
export type Section = 'Pregnant' | 'NotPregnant' | 'FreshCow' | 'RepeatBreeder'

/** IDs or names of what was chosen from a library; [null] when nothing was. */
export type Chosen = (string | null)[]

export const isChosen = (entry: string | null): entry is string => entry !== null

/** "U" for unknown, "F" or "M". */
export interface Fertility_Sex {
  ID: string
}

export type DurationUnit = 'days' | 'weeks' | 'months'

/** In days, what a scan can tell. */
const shortest = 10
const longest = 300

const findings = [
  'LeftOvaryIDs', 'LeftOvaryNames', 'RightOvaryIDs', 'RightOvaryNames', 'UterusVaginaIDs', 'UterusVaginaNames',
  'TreatmentProtocolIDs', 'TreatmentProtocolNames', 'Protocols', 'Delay',
] as const
const ketoTest = ['SampleType', 'Threshold', 'TestResult'] as const

/** What is entered for one result and not for every other. */
const details: Record<Section, readonly (keyof Fertility_Form)[]> = {
  Pregnant: ['PregnantDuration', 'Viability', 'Multiple', 'Sex'],
  NotPregnant: findings,
  FreshCow: [...findings, ...ketoTest],
  RepeatBreeder: [...findings, ...ketoTest],
}

type Stored = Partial<Fertility_Form>

/** What the practice knew when the entry was stored. */
function knownThen({ EventDate, ServiceDates = [], Services = 0, LastService = 0, PriorService = 0, ...stored }: Stored): Known {
  const served = [LastService, PriorService].filter((days) => days > 0).map((days) => minusDays(dayStart(EventDate), days)!)
  const official = served.filter((date) => !ServiceDates.includes(date))
  return { ...known({}, ''), ...stored, Services: Math.max(0, Services - ServiceDates.length), Served: official }
}

/** A cow's scan at a visit, and what else the vet finds or hears of her there. */
export class Fertility_Form extends AnimalForm {
  DataID = newGuid()
  override UseTime = true
  /** Calvings, services and heats that the practice doesn't know yet, in the order in which they were added. */
  CalvingDates: WallTime[] = []
  ServiceDates: WallTime[] = []
  HeatDates: WallTime[] = []
  /** One of the added calvings that counts although the practice knows a later one. */
  TrueCalving: WallTime = ''

  /** Null for a cow that wasn't scanned. */
  Pregnant: boolean | null = null
  NotScannedType: 'FreshCow' | 'RepeatBreederNotSeenBulling' | '' = ''

  PregnantDuration: number | '' = ''
  PregnantDurationType: DurationUnit = 'days'
  Viability = 'Good'
  Multiple: number | 'N/A' = 1
  /** One for each foetus. */
  Sex: Fertility_Sex[] = [{ ID: 'U' }]

  LeftOvaryIDs: Chosen = [null]
  LeftOvaryNames: Chosen = [null]
  RightOvaryIDs: Chosen = [null]
  RightOvaryNames: Chosen = [null]
  UterusVaginaIDs: Chosen = [null]
  UterusVaginaNames: Chosen = [null]
  TreatmentProtocolIDs: Chosen = [null]
  TreatmentProtocolNames: Chosen = [null]
  /** The same as copies, whose steps the vet may change. */
  Protocols: PD_Protocol[] = []
  /** Days until they begin. */
  Delay: number | '' = ''

  SampleType: 'Blood' | 'Milk' | null = null
  /** "1.0", "1.2" or "1.4", of a blood test. */
  Threshold = ''
  /** With one digit after the point. */
  TestResult = ''

  /** "0.25" to "5.00". */
  BCS: string | null = null
  CowCommentIDs: Chosen = [null]
  CowCommentNames: Chosen = [null]
  Comments = ''
  /** The vet's word; without it, what the practice has noted counts. */
  Recheck: boolean | null = null

  /** Left from earlier ways to work; the practice knows the fields. */
  IsRecordLocked = false
  IsServedCowConfirmed = false
  DaysPregnant = true

  #stored: Stored = {}
  /** What depends on the animal, of those that were chosen before. */
  readonly #chosenBefore = new Map<string, Pick<Fertility_Form, 'KeptStatus' | 'PregnantDuration'>>()
  /** The status with which the entry was stored, until her dates change. */
  KeptStatus: string | null = null

  /** While her herd isn't on the device, and once she has left it, the entry tells. */
  readonly Known = derived((): Known => (this.Animal || !sameId(this.#stored.UID, this.UID) ? known(this.Animal ?? {}, this.EventDate) : knownThen(this.#stored)))
  readonly FertilityTag = derived(() => this.Known.FertilityTag)
  readonly DryDate = derived(() => this.Known.DryDate)
  readonly LastScan = derived(() => this.Known.LastScan)
  readonly Result = derived(() => this.Known.Result)
  readonly LastProtocol = derived(() => this.Known.LastProtocol)

  readonly LastCalvedDate = derived(() => this.TrueCalving || this.Known.LastCalvedDate)
  readonly Calving = derived(() => dateInForce(this.LastCalvedDate, this.CalvingDates, this.EventDate))
  readonly CalvedDate = derived(() => this.Calving.date)
  readonly Calved = derived(() => this.Calving.days || 0)
  readonly Stage = derived(() => stageByDay(this.EventDate, this.CalvedDate, this.DryDate, this.Animal?.BCSStats?.PredictedCalving, this.Animal))

  readonly LastHeatDate = derived(() => this.Known.LastHeatDate)
  readonly Heat = derived(() => dateInForce(this.LastHeatDate, this.HeatDates, this.EventDate))
  readonly HeatDate = derived(() => this.Heat.date)
  readonly LastHeat = derived(() => this.Heat.days || 0)

  /** The practice counts from the calving that it knows; after another one every service has to be looked at. */
  readonly Services = derived((): number => {
    const sinceCalving = (dates: readonly WallTime[]): number => dates.filter((date) => date > this.CalvedDate).length
    const isKnown = this.CalvedDate === this.Known.LastCalvedDate
    // The practice may know by now what was added here.
    const added = this.ServiceDates.filter((date) => !this.Known.Served.some((served) => sameDay(served, date)))
    return sinceCalving(added) + (isKnown ? this.Known.Services : sinceCalving(this.Known.Served))
  })
  /** How many days ago she was served, the latest first. */
  readonly Served = derived(() => {
    const days = [...this.Known.Served, ...this.ServiceDates].map((date) => calendarDays(date, this.EventDate) ?? 0)
    return [...new Set(days)].filter((count) => count > 0).sort((one, other) => one - other)
  })
  readonly LastService = derived(() => this.Served[0] ?? 0)
  /** The service before the one from which she is pregnant. */
  readonly PriorService = derived((): number => this.Served.find((days) => days > this.Days) ?? 0)
  /** What a tap takes as the days pregnant. Each steps back to the service before; after the earliest that can be, it begins again. */
  readonly NextService = derived((): number => {
    const possible = this.Served.filter((days) => days <= longest)
    return possible.find((days) => days > this.Days) ?? possible[0] ?? 0
  })
  readonly LastOrPriorServiceAvailable = derived((): boolean => this.NextService > 0)
  /** Since the last scan. */
  readonly ServedCow = derived(() => this.LastService > 0 && this.LastScan > this.LastService)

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
    return (isHeld && this.KeptStatus) || reason || this.#statusByDates()
  })
  readonly RecheckRequired = derived(() => this.Recheck ?? !!this.Animal?.FertilityStats?.RecheckRequired)
  readonly Days = derived((): number => {
    if (!this.Pregnant) return 0
    const day = dayStart(this.EventDate)
    const count = Math.trunc(Number(this.PregnantDuration)) || 0
    if (this.PregnantDurationType === 'months') return wholeDays(minusMonths(day, count), day) ?? 0
    return this.PregnantDurationType === 'weeks' ? 7 * count : count
  })

  constructor(payload: Stored = {}) {
    super()
    const { Protocols, ...fields } = payload
    this.restore(fields)
    this.#stored = payload
    // Older entries name their protocols and have no copies.
    if (Protocols?.length) this.Protocols = restoreProtocols(Protocols)
    else if (session.isBrisvo) this.Protocols = updateSelectedProtocolIDs([], this.TreatmentProtocolIDs.filter(isChosen), { delay: this.Delay || 0 })
    if (payload.RecheckRequired !== undefined) this.Recheck = payload.RecheckRequired
    this.KeptStatus = this.NotScanned && this.Pregnant === null ? null : (payload.Status ?? null)
    if (payload.LastCalvedDate && this.CalvingDates.includes(payload.LastCalvedDate)) this.TrueCalving = payload.LastCalvedDate
    // Entries from elsewhere may hold days that their duration doesn't give.
    if (this.Pregnant && payload.Days && this.Days !== payload.Days) this.setDuration(payload.Days)
  }

  #statusByDates(): string {
    const waiting = clientOfTask.client()?.Holdings[0]?.VWP ?? 42
    if (!this.CalvedDate) return 'PDNegative'
    if (this.Calved < waiting) return 'FreshCow'
    return this.Services ? 'PDNegative' : 'NotSeenBulling'
  }

  override addAnimal(animal: Animal | null, id = ''): void {
    this.#chosenBefore.set(this.UID + this.ID, { KeptStatus: this.KeptStatus, PregnantDuration: this.PregnantDuration })
    // The days since one cow's service say nothing of another cow.
    const isHers = this.PregnantDurationType === 'days' && (this.PregnantDuration === '' || !!this.#countedFrom())
    super.addAnimal(animal, id)
    this.IsServedCowConfirmed = false
    // A digit that was typed by mistake and deleted again changes nothing.
    const before = this.#chosenBefore.get(this.UID + this.ID)
    this.KeptStatus = before?.KeptStatus ?? null
    if (isHers) this.PregnantDuration = before?.PregnantDuration ?? (this.Pregnant ? this.Known.Conceived : '')
  }

  /** The conception or service since which the days pregnant are counted; none for days that the vet has estimated. */
  #countedFrom(): WallTime | undefined {
    if (this.PregnantDurationType !== 'days') return undefined
    const conception = this.Known.Conceived === '' ? null : minusDays(this.EventDate, this.Known.Conceived)
    return [conception ?? '', ...this.Known.Served, ...this.ServiceDates].find((date) => calendarDays(date, this.EventDate) === this.PregnantDuration)
  }

  /** On another day she has been pregnant for longer, or not yet for so long. */
  override moveTo(time: WallTime): void {
    const since = this.#countedFrom()
    super.moveTo(time)
    if (since) this.PregnantDuration = calendarDays(since, time) ?? ''
  }

  // ---------------------------------------------------------------- the result

  /** The details of the present result for which another one has no place. */
  #left(next: Section | null): (keyof Fertility_Form)[] {
    const kept = next ? details[next] : []
    return (this.CurrentSection ? details[this.CurrentSection] : []).filter((field) => !kept.includes(field))
  }

  /** Whether something that was entered is lost with another result. */
  isLostWith(next: Section | null): boolean {
    const untouched = new Fertility_Form()
    untouched.PregnantDuration = this.Known.Conceived
    return this.#left(next).some((field) => JSON.stringify(this[field]) !== JSON.stringify(untouched[field]))
  }

  setSection(next: Section | null): void {
    const untouched = new Fertility_Form()
    for (const field of this.#left(next)) Object.assign(this, { [field]: untouched[field] })
    this.Pregnant = next === 'Pregnant' ? true : next === 'NotPregnant' ? false : null
    if (this.Pregnant === null) this.NotScannedType = next === 'FreshCow' ? 'FreshCow' : next === 'RepeatBreeder' ? 'RepeatBreederNotSeenBulling' : ''
    // A pregnancy that the practice knows goes on from its conception.
    this.setDuration(this.Pregnant ? this.Known.Conceived : '')
  }

  setDuration(count: number | '', unit: DurationUnit = 'days'): void {
    this.PregnantDuration = count
    this.PregnantDurationType = unit
  }

  /** The same duration, as near as the other unit can say it. */
  setUnit(unit: DurationUnit): void {
    const days = { days: 1, weeks: 7, months: 30.4 }[unit]
    this.setDuration(this.Days ? Math.round(this.Days / days) : '', unit)
  }

  useServiceDate(): void {
    this.setDuration(this.NextService)
  }

  setMultiple(count: number | 'N/A'): void {
    this.Multiple = count
    this.Sex = Array.from({ length: count === 'N/A' ? 0 : count }, (_, place) => this.Sex[place] ?? { ID: 'U' })
  }

  setSampleType(type: 'Blood' | 'Milk' | null): void {
    if (type !== this.SampleType) this.Threshold = this.TestResult = ''
    this.SampleType = type
  }

  chooseProtocols(ids: readonly string[]): void {
    this.Protocols = updateSelectedProtocolIDs(this.Protocols, ids, { delay: this.Delay || 0 })
    const orNothing = (chosen: string[]): Chosen => (chosen.length ? chosen : [null])
    this.TreatmentProtocolIDs = orNothing(this.Protocols.map(({ ID }) => ID))
    this.TreatmentProtocolNames = orNothing(this.Protocols.map(({ Name }) => Name))
  }

  setDelay(days: number): void {
    const before = { delay: this.Delay || 0 }
    this.Delay = days || ''
    startOtherwise(this.Protocols, before, { delay: days })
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

  useAsLastCalved(day: WallTime): void {
    this.#changeDates(() => (this.TrueCalving = day))
  }

  /** The status follows her dates. When the vet has given both a calving and a service, it stays as these make it. */
  #changeDates(change: () => void): void {
    change()
    this.KeptStatus = this.CalvingDates.length && this.ServiceDates.length ? this.#statusByDates() : null
  }

  // ---------------------------------------------------------------- saving

  override problems(): Problems {
    const problems = { ...super.problems(), ...problemsOf(this.Protocols) }
    if (!this.Pregnant) return problems
    if (this.Days < shortest) return { ...problems, Days: format(res.MinimumFORMATO0FORMATCDaysPregnant, shortest) }
    if (this.Days > longest) return { ...problems, Days: format(res.MaximumFORMATO0FORMATCDaysPregnant, longest) }
    return problems
  }

  override isDefault(): boolean {
    const isBlank = this.CurrentSection === undefined && !this.BCS && !this.Comments && !this.CowCommentIDs.some(isChosen) && this.Recheck === null
    return super.isDefault() && isBlank && ![...this.CalvingDates, ...this.ServiceDates, ...this.HeatDates].length
  }

  toPayload(): string {
    return this.write(Fertility_FormMapping)
  }
}

export const Fertility_FormMapping: Mapping<Fertility_Form> = {
  keys: [
    'DataID', 'UID', 'ID', 'ManagementID', 'EventDate', '_AnimalID', 'CategoriseAnimals', 'ShowCategoriseOption', 'UseTime', 'ChildDataEntries', 'AnimalSelector', 'IsRecordLocked',
    'FertilityTag', 'Stage', 'DryDate', 'LastCalvedDate', 'CalvedDate', 'Calved', 'CalvingDates', 'Services', 'LastService', 'PriorService', 'ServiceDates', 'LastHeatDate', 'HeatDate',
    'LastHeat', 'HeatDates', 'LastScan', 'Result', 'LastProtocol', 'RecheckRequired', 'ServedCow', 'IsServedCowConfirmed', 'Status', 'Pregnant', 'NotScanned', 'NotScannedType',
    'CurrentSection', 'Days', 'DaysPregnant', 'PregnantDuration', 'PregnantDurationType', 'Viability', 'Multiple', 'Sex', 'BCS', 'Comments', 'LeftOvaryIDs', 'LeftOvaryNames',
    'RightOvaryIDs', 'RightOvaryNames', 'UterusVaginaIDs', 'UterusVaginaNames', 'CowCommentIDs', 'CowCommentNames', 'TreatmentProtocolIDs', 'TreatmentProtocolNames', 'Protocols',
    'Delay', 'SampleType', 'Threshold', 'TestResult', 'LastOrPriorServiceAvailable',
  ],
  dropped: ['ManagementGroup'],
}
