import { calendarDays, dayStart, minusDays, minusMonths, sameDay, wholeDays, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { numberProblems } from '@/core/limits'
import { derived } from '@/core/model'
import { session } from '@/core/session'
import { format, res, type TextKey } from '@/core/texts'
import type { Animal } from '@/models/clients/animals'
import { clientOfTask } from '@/models/clients/current'
import { problemsOf, restoreProtocols, startOtherwise, updateSelectedProtocolIDs, type PD_Protocol } from '@/models/treatments/protocols'
import { AnimalForm } from '../AnimalForm'
import type { Known } from './known'
import type { ToldScan } from '../news'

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
/** For so many days after a service, none can. */
const unseen = 28

/** What is entered for a pregnancy, and what for every other result. */
export const pregnancyDetails = ['PregnantDuration', 'Viability', 'Multiple', 'Sex'] as const
export const findingDetails = [
  'LeftOvaryIDs',
  'LeftOvaryNames',
  'RightOvaryIDs',
  'RightOvaryNames',
  'UterusVaginaIDs',
  'UterusVaginaNames',
  'TreatmentProtocolIDs',
  'TreatmentProtocolNames',
  'Protocols',
  'Delay',
] as const

/** Why a cow may be empty, by her dates. */
export function statusByDates(
  { CalvedDate, Calved, Services }: { CalvedDate: WallTime; Calved: number; Services: number },
): 'PDNegative' | 'FreshCow' | 'NotSeenBulling' {
  const waiting = clientOfTask.client()?.Holdings[0]?.VWP ?? 42
  if (!CalvedDate) return 'PDNegative'
  if (Calved < waiting) return 'FreshCow'
  return Services ? 'PDNegative' : 'NotSeenBulling'
}

/** What the scan of a cow finds, and what is done about it. */
export abstract class ScanForm extends AnimalForm {
  /** Null for a cow that wasn't scanned. */
  Pregnant: boolean | null = null

  PregnantDuration: number | '' = ''
  PregnantDurationType: DurationUnit = 'days'
  /** The days behind a duration that was only looked at in weeks or months: these would round them. */
  CountedDays: number | '' = ''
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

  CowCommentIDs: Chosen = [null]
  CowCommentNames: Chosen = [null]
  Comments = ''

  /** Services that the practice doesn't know yet, in the order in which they were added. */
  ServiceDates: WallTime[] = []
  IsServedCowConfirmed = false

  /** Days since the conception, as another form of the visit or the practice has it. */
  readonly Conceived = derived((): number | '' => this.ScannedElsewhere?.Days || this.Known.Conceived)
  /** What another form has found, where this one says otherwise. */
  readonly Contradicted = derived((): ToldScan | null => {
    const told = this.ScannedElsewhere
    return told && this.Pregnant !== null && told.Pregnant !== this.Pregnant ? told : null
  })

  readonly #durations = new Map<string, number | ''>()

  abstract readonly Known: Known

  /** Those that the practice doesn't know yet. */
  protected allServices(): readonly WallTime[] {
    return this.ServiceDates
  }

  /** How many days ago she was served, the latest first; 0 for the record's own day. */
  readonly Served = derived(() => {
    const days = [...this.Known.Served, ...this.allServices()].map((date) => calendarDays(date, this.EventDate) ?? -1)
    return [...new Set(days)].filter((count) => count >= 0).sort((one, other) => one - other)
  })
  readonly LastService = derived(() => this.Served[0] ?? 0)
  /** The service before the one from which she is pregnant. */
  readonly PriorService = derived((): number => this.Served.find((days) => days > this.Days) ?? 0)
  /** Those from which she can be pregnant. */
  readonly Possible = derived(() => this.Served.filter((days) => days > 0 && days <= longest))
  /** What a tap takes as the days pregnant. Each steps back to the service before; after the earliest that can be, it begins again. */
  readonly NextService = derived((): number => this.Possible.find((days) => days > this.Days) ?? this.Possible[0] ?? 0)
  readonly LastOrPriorServiceAvailable = derived((): boolean => this.NextService > 0)
  /** Since the last scan. */
  readonly ServedCow = derived(() => this.Served.length > 0 && this.Known.LastScan > this.LastService)
  /** Asked before a protocol that would end a pregnancy: why she may have one. */
  readonly Doubt = derived((): TextKey | null => {
    if (this.ServedCow) return 'ServedCowProceed'
    if (this.isKnownPregnant()) return 'ThisCowIsRecordedAsPregnantTreatHerAllTheSame'
    return this.Served.some((days) => days <= unseen) ? 'ThisCowWasServedLatelyTreatHerAllTheSame' : null
  })

  /** With what was noted on this record. */
  protected lastCalving(): WallTime {
    return this.Known.LastCalvedDate
  }

  /** As long as she hasn't calved, and nobody has found her empty today. */
  protected isKnownPregnant(): boolean {
    const { Known, ScannedElsewhere: told } = this
    const isSameLactation = this.lastCalving() === Known.LastCalvedDate || sameDay(this.lastCalving(), Known.LastCalvedDate)
    return this.Pregnant !== false && isSameLactation && (told ? told.Pregnant : Known.Result.startsWith('+'))
  }

  readonly Days = derived((): number => {
    if (!this.Pregnant) return 0
    if (this.CountedDays !== '') return this.CountedDays
    const day = dayStart(this.EventDate)
    const count = Math.trunc(Number(this.PregnantDuration)) || 0
    if (this.PregnantDurationType === 'months') return wholeDays(minusMonths(day, count), day) ?? 0
    return this.PregnantDurationType === 'weeks' ? 7 * count : count
  })

  protected override restore(payload: Partial<ScanForm>): void {
    const { Protocols, ...fields } = payload
    super.restore(fields)
    // Older entries name their protocols and have no copies.
    if (Protocols?.length) this.Protocols = restoreProtocols(Protocols)
    else if (session.isBrisvo) this.Protocols = updateSelectedProtocolIDs([], this.TreatmentProtocolIDs.filter(isChosen), { delay: this.Delay || 0 })
    // Entries from elsewhere may hold days that their duration doesn't give.
    if (this.Pregnant && payload.Days && this.Days !== payload.Days) this.#setDays(payload.Days)
  }

  override addAnimal(animal: Animal | null, id = ''): void {
    this.#durations.set(this.UID + this.ID, this.#inDays())
    // The days since one cow's service say nothing of another cow.
    const isHers = (this.PregnantDurationType === 'days' && this.PregnantDuration === '') || !!this.#countedFrom()
    super.addAnimal(animal, id)
    this.IsServedCowConfirmed = false
    // A digit that was typed by mistake and deleted again changes nothing.
    if (isHers) this.#setDays(this.#durations.get(this.UID + this.ID) ?? (this.Pregnant ? this.Conceived : ''))
  }

  /** The conception or service since which the days pregnant are counted; none for days that the vet has estimated. */
  #countedFrom(): WallTime | undefined {
    const days = this.#inDays()
    if (days === '') return undefined
    const conception = this.Conceived === '' ? null : minusDays(this.EventDate, this.Conceived)
    return [conception ?? '', ...this.Known.Served, ...this.allServices()].find((date) => calendarDays(date, this.EventDate) === days)
  }

  /** On another day she has been pregnant for longer, or not yet for so long. */
  override moveTo(time: WallTime): void {
    const since = this.#countedFrom()
    super.moveTo(time)
    if (since) this.#setDays(calendarDays(since, time) ?? '')
  }

  // ---------------------------------------------------------------- the result

  /** As it is before anything was entered. */
  protected abstract untouched(): this

  /** Whether something was entered in one of these fields. */
  protected isFilled(fields: readonly (keyof this)[]): boolean {
    const untouched = this.untouched()
    untouched.#setDays(this.Conceived, this.PregnantDurationType)
    return fields.some((field) => JSON.stringify(this[field]) !== JSON.stringify(untouched[field]))
  }

  /** Another result has no place for these fields. A pregnancy that the practice knows goes on from its conception. */
  protected startWith(result: boolean | null, left: readonly (keyof this)[]): void {
    const untouched = this.untouched()
    for (const field of left) Object.assign(this, { [field]: untouched[field] })
    this.Pregnant = result
    this.setDuration(result ? this.Conceived : '')
  }

  setDuration(count: number | '', unit: DurationUnit = 'days'): void {
    this.PregnantDuration = count
    this.PregnantDurationType = unit
    this.CountedDays = ''
  }

  /** Shows the same days in another unit. */
  setUnit(unit: DurationUnit): void {
    this.#setDays(this.Days || '', unit)
  }

  /** They stay what they are, however near the unit can say them. */
  #setDays(days: number | '', unit = this.PregnantDurationType): void {
    const length = { days: 1, weeks: 7, months: 30.4 }[unit]
    this.setDuration(days === '' ? '' : Math.round(days / length), unit)
    if (unit !== 'days') this.CountedDays = days
  }

  /** What was told in days; nothing where weeks or months were typed. */
  #inDays(): number | '' {
    return this.PregnantDurationType === 'days' ? this.PregnantDuration : this.CountedDays
  }

  useServiceDate(): void {
    this.setDuration(this.NextService)
  }

  setMultiple(count: number | 'N/A'): void {
    this.Multiple = count
    this.Sex = Array.from({ length: count === 'N/A' ? 0 : count }, (_, place) => this.Sex[place] ?? { ID: 'U' })
  }

  chooseProtocols(ids: readonly string[]): void {
    this.Protocols = updateSelectedProtocolIDs(this.Protocols, ids, { delay: this.Delay || 0 })
    const orNothing = (chosen: string[]): Chosen => (chosen.length ? chosen : [null])
    this.TreatmentProtocolIDs = orNothing(this.Protocols.map(({ ID }) => ID))
    this.TreatmentProtocolNames = orNothing(this.Protocols.map(({ Name }) => Name))
  }

  setDelay(days: number): void {
    const before = { delay: this.Delay || 0 }
    this.Delay = days === 0 ? '' : days
    startOtherwise(this.Protocols, before, { delay: days || 0 })
  }

  /** Whether a pregnancy can't be saved without its length. */
  protected isLengthNeeded(): boolean {
    return true
  }

  override problems(): Problems {
    const delay = this.TreatmentProtocolIDs.some(isChosen) && numberProblems(this, { Delay: { min: 0 } })
    const problems = { ...super.problems(), ...problemsOf(this.Protocols), ...delay }
    if (!this.Pregnant || (!this.Days && !this.isLengthNeeded())) return problems
    if (this.Days < shortest) return { ...problems, Days: format(res.MinimumFORMATO0FORMATCDaysPregnant, shortest) }
    if (this.Days > longest) return { ...problems, Days: format(res.MaximumFORMATO0FORMATCDaysPregnant, longest) }
    return problems
  }
}
