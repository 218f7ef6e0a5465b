/*
 * Gathers what was noted on one animal at a visit and derives how she stands on EventDate. The
 * derived values weigh up to three sources: what is entered here, what her listed animal and other
 * entries tell, and what the entry held when it was stored. restore() builds the parts and keeps
 * the raw ones in #entered; #then() and #unlisted() read those back, so that figures the entry
 * once caused itself aren't taken for earlier knowledge. Subclasses supply the words for stored
 * texts.
 */
import { calendarDays, isLater, minusDays, sameDay, type WallTime } from '@/core/dates'
import { derived } from '@/core/model'
import { res } from '@/core/texts'
import { compare, isEntered } from '@/core/values'
import { weighed } from '@/models/clients/growth'
import { stageByDay, stageInWords } from '@/models/clients/lactation'
import { BF_BCS, BF_DRY, BF_HEAT, BF_SERVICE, BullPeriods, GrowingWeight } from './beefEvents'
import { BF_SCAN, type StoredWords } from './beefScan'
import { BF_TREATMENT } from '../calves/calfEvents'
import { BF_CALVING } from '../breeding/calving'
import { dateInForce, type DateInForce } from '../breeding/dateInForce'
import { known, knownBy, toldDates, type Known } from '../breeding/known'
import { weighingTold } from '../news'
import { PartedForm, type DatedPart, type Part } from '../parts'
import { isChosen } from '../breeding/ScanForm'
import { foundBy, latestOf } from '../visit'

/** A date in force that the entry itself hadn't told. */
const official = (date: WallTime, entered: readonly DatedPart[] = []): WallTime => (entered.some((event) => sameDay(event.Date, date)) ? '' : date)

/** What the practice knew when the entry was stored. */
function knownThen({ EventDate = '', FertilityTag = '', CalvedDate = '', HeatDate = '', Services = 0, LastService = 0, ...stored }: Partial<BeefForm>): Known {
  // Stored day counts become dates again: with EventDate 2024-05-20, a LastService of 30 gives
  // 2024-04-20. A count of 0 gives no date. Dates that the stored SERVICE list holds drop out, or
  // a service deleted from the entry would still count as known.
  const Served = [LastService, stored.SCAN?.PriorService].map((days) => official((days && minusDays(EventDate, days)) || '', stored.SERVICE)).filter(Boolean)
  // Once the stored scan had a result, these three described that very scan. They then fall back
  // to their defaults, so that taking the result back doesn't bring it up as an older one.
  const { LastScan = 0, Result = '', LastProtocol = '' } = (stored.SCAN?.Pregnant ?? null) === null ? stored : {}
  return {
    ...known({}, ''),
    FertilityTag,
    LastCalvedDate: official(CalvedDate, stored.CALVING),
    LastHeatDate: official(HeatDate, stored.HEAT),
    Services,
    Served,
    LastScan,
    Result,
    LastProtocol,
  }
}

const datesOf = (events: readonly DatedPart[]): WallTime[] => events.map(({ Date }) => Date).filter(Boolean)

/** All that is noted on one animal of a suckler herd, and how she stands with it. */
export abstract class BeefForm extends PartedForm {
  override UseTime = true
  DataID: string | null = null
  BCS = new BF_BCS()
  SCAN = new BF_SCAN()
  HW = new GrowingWeight()
  CALVING: BF_CALVING[] = []
  HEAT: BF_HEAT[] = []
  SERVICE: BF_SERVICE[] = []
  /** Offered as weaning. */
  DRY: BF_DRY[] = []
  BULL = new BullPeriods()
  TREATMENT = new BF_TREATMENT()

  protected abstract readonly words: StoredWords

  /**
   * The raw parts as restore() got them; #then() lays them over asStored(). As a private field it
   * must exist before restore() writes to it, so restore() can't run from a base constructor.
   */
  #entered: Partial<BeefForm> = {}

  /** While her herd isn't on the device, and once she has left it, the entry tells. */
  readonly Known = derived((): Known => {
    const then = knownThen(this.#then())
    // A new entry has no stored UID: it starts from an empty animal and the other entries, and
    // `then` holds nothing but defaults.
    return this.Animal || !this.asStored().UID ? knownBy(this.EventDate, known(this.Animal ?? {}, this.EventDate, this.ToldElsewhere), then) : then
  })
  readonly FertilityTag = derived(() => this.Known.FertilityTag)

  readonly Calving = derived(() => this.#inForce(this.Known.LastCalvedDate, this.CALVING))
  readonly CalvedDate = derived(() => this.Calving.date)
  /**
   * 0 stands both for a calving on the day itself and for no known date, so CalvedDate has to tell
   * them apart. LastHeat and LastDry work the same way.
   */
  readonly LastCalved = derived(() => this.Calving.days || 0)
  readonly Heat = derived(() => this.#inForce(this.Known.LastHeatDate, this.HEAT))
  readonly HeatDate = derived(() => this.Heat.date)
  readonly LastHeat = derived(() => this.Heat.days || 0)
  readonly Weaning = derived((): DateInForce => {
    const now = this.Animal?.FertilityStats?.DryOff
    const { DryDate = '', DRY } = this.#then()
    // A listed weaning later than the visit can't count for it. The stored DryDate steps in then,
    // unless it came from the entry's own DRY list, whose current dates are added below.
    const before = now && !isLater(now, this.EventDate) ? now : official(DryDate, DRY)
    return dateInForce(before, [...datesOf(this.DRY), ...toldDates(this.ToldElsewhere, 'Dry Off')], this.EventDate)
  })
  readonly DryDate = derived((): WallTime => this.Weaning.date)
  readonly LastDry = derived(() => this.Weaning.days || 0)
  /** As the practice counts them. */
  readonly Services = derived(() => this.Known.Services)
  /**
   * Sorted as plain text, so all these dates need one format whose text order is their order in
   * time. Known 2024-04-20 and entered 2024-05-10 give 10 on 2024-05-20; without any date it is 0.
   */
  readonly LastService = derived(() => calendarDays([...this.Known.Served, ...datesOf(this.SERVICE)].sort().at(-1), this.EventDate) || 0)

  /** What was found now says more than what is known. */
  readonly LastScan = derived(() => (this.SCAN.Pregnant === null ? this.Known.LastScan : 0))
  readonly Result = derived((): string => {
    const { Pregnant, Days } = this.SCAN
    // With several calves, their number lies in it as markup.
    if (Pregnant === null) return this.Known.Result.replace(/<.*>/, '')
    // Pregnant for 45 days reads "+45", and just "+" while the length is unknown. A negative scan
    // reads "-", with the word for a treatment behind it once a protocol is chosen.
    if (Pregnant) return `+${Days || ''}`
    return this.#protocols() ? `-${this.words.Tx}` : '-'
  })
  readonly RecheckRequired = derived((): boolean => {
    if (this.SCAN.Pregnant !== null) return this.SCAN.RecheckRequired
    const { SCAN, RecheckRequired } = this.#unlisted()
    // A stored flag counts only if the stored scan had no result; otherwise it belonged to that
    // scan and goes when the result is taken back.
    return this.Animal ? !!this.Animal.FertilityStats?.RecheckRequired : !!RecheckRequired && (SCAN?.Pregnant ?? null) === null
  })
  readonly LastProtocol = derived((): string => {
    const name = this.SCAN.Pregnant === null ? this.Known.LastProtocol : this.#protocols()
    return !name || name === res.NA ? this.words.NA : name
  })

  readonly LastWeight = derived((): number | string => {
    if (isEntered(this.HW.Weight)) return this.HW.Weight
    // findLast() goes by position, so this is the latest weighing only if weighed() hands them
    // over oldest first.
    const listed = weighed(this.Animal?.HeightWeights).findLast(({ WeighDate }) => !isLater(WeighDate, this.EventDate))
    const { HW, LastWeight = 0 } = this.#unlisted()
    // Another entry's weighing goes before the listed one. The stored LastWeight comes last, and
    // gives way to 0 if the stored entry had a weight of its own, since that may be what it
    // repeats.
    return weighingTold(this, this.EventDate, this.FormType)?.Weight ?? listed?.Weight ?? (HW && isEntered(HW.Weight) ? 0 : LastWeight)
  })
  readonly LastBCS = derived((): string | number => {
    const latest = (this.Animal?.BCSStats?.Scores ?? []).filter((score) => !isLater(score.Date, this.EventDate)).toSorted((one, other) =>
      compare(one.Date, other.Date)
    ).at(-1)
    const { BCS, LastBCS = 0 } = this.#unlisted()
    // Two decimals match the form in which scores are entered: a listed 3 becomes "3.00". As with
    // the weight, a stored entry with its own score leaves 0 here.
    const before = latest?.Score.toFixed(2) ?? (BCS?.Score ? 0 : LastBCS)
    return this.BCS.Score ?? latestOf(foundBy(this.EventDate, this, 'conditionScores', this.FormType))?.Score ?? before
  })
  readonly Stage = derived((): string => {
    // The stored text is turned back into its key, so that the stage shows in the words of `res`.
    // If the text isn't recognised, the stage is worked out from the dates.
    const kept = this.#isAsStored() && stageInWords(this.asStored().Stage!)
    return res[kept ? kept.res : stageByDay(this.EventDate, this.CalvedDate, this.Known.DryDate, this.Animal?.BCSStats?.PredictedCalving, this.Animal)]
  })
  readonly DLWG = derived(() => this.#gain('DLWG'))
  readonly DLWGP = derived(() => this.#gain('DLWGP'))

  /** The entry as it was stored, with its parts. */
  #then(): Partial<BeefForm> {
    const stored = this.asStored()
    return stored.UID ? { ...stored, ...this.#entered } : {}
  }

  /** The same, for what only her herd's list could tell again. */
  #unlisted(): Partial<BeefForm> {
    return this.Animal ? {} : this.#then()
  }

  #gain(since: 'DLWG' | 'DLWGP'): string | null {
    const { HW, [since]: gain = null } = this.#unlisted()
    // Without her list the earlier weighings may be lacking, so the stored gain stays while both
    // weights are unchanged. Changing either makes HW work it out anew. For a listed animal
    // #unlisted() is empty, and HW always answers.
    return HW && HW.Weight === this.HW.Weight && HW.BirthWeight === this.HW.BirthWeight ? gain : this.HW[since]
  }

  /** The next calving that was predicted then has come, or she has left the herd: her stage can't be worked out any more. */
  #isAsStored(): boolean {
    const { EventDate, CalvedDate, Stage } = this.asStored()
    const isOver = !this.Animal || isLater(this.Animal.FertilityStats?.Calved, this.EventDate)
    // The stored stage belongs to the dates it was stored with: moving the entry or changing the
    // calving date makes it void.
    return !!Stage && isOver && sameDay(EventDate, this.EventDate) && CalvedDate === this.CalvedDate
  }

  #inForce(date: WallTime | null | undefined, events: readonly DatedPart[]): DateInForce {
    return dateInForce(date, datesOf(events), this.EventDate)
  }

  /**
   * Empty when no protocol is chosen, which Result and LastProtocol both read as no treatment.
   */
  #protocols(): string {
    return this.SCAN.TreatmentProtocolNames.filter(isChosen).join(', ')
  }

  /**
   * Takes the parts out of the stored fields, so that super.restore() gets only the rest and no
   * raw object in place of a part. Missing lists become empty ones.
   */
  protected override restore({ BCS, SCAN, HW, CALVING, HEAT, SERVICE, DRY, BULL, TREATMENT, ...fields }: Partial<BeefForm>): void {
    this.BCS = new BF_BCS(BCS)
    this.SCAN = new BF_SCAN(SCAN)
    this.HW = new GrowingWeight(HW)
    this.CALVING = (CALVING ?? []).map((stored) => new BF_CALVING(stored))
    this.HEAT = (HEAT ?? []).map((stored) => new BF_HEAT(stored))
    this.SERVICE = (SERVICE ?? []).map((stored) => new BF_SERVICE(stored))
    this.DRY = (DRY ?? []).map((stored) => new BF_DRY(stored))
    // Typed as BullPeriods but stored as a bare array, which is what its toJSON() returns; hence
    // the cast.
    this.BULL = new BullPeriods(BULL as unknown as readonly object[] | undefined)
    this.TREATMENT = new BF_TREATMENT(TREATMENT)
    // BULL and TREATMENT are left out because no derived value looks back at them.
    this.#entered = { BCS, SCAN, HW, CALVING, HEAT, SERVICE, DRY }
    super.restore(fields)
  }

  events(): readonly DatedPart[] {
    return [...this.CALVING, ...this.HEAT, ...this.SERVICE, ...this.DRY]
  }

  override get Born(): WallTime {
    return this.HW.DOB
  }

  override parts(): readonly Part[] {
    return [this.BCS, this.SCAN, this.HW, ...this.events(), this.BULL, this.TREATMENT]
  }

  override joined(part: Part): void {
    // Only the scan's own saving renews its DateModified; other parts leave it as it was.
    if (part === this.SCAN) this.SCAN.saved()
    // A service that was added or taken away changes what the scan can count from.
    this.SCAN.tell(this)
  }

  /** Their names are stored as texts. */
  protected inWords(): object {
    // Works on copies, so the names on screen keep their language. With Days 12 and English words,
    // "Heat (12 Tage)" becomes "Heat (12 days)"; a name without brackets stays as it is.
    const named = (events: readonly DatedPart[]): object[] =>
      events.map((event) => ({ ...event, Name: event.Name.replace(/\(.*\)/, `(${this.words.days(event.Days ?? '')})`) }))
    return { SCAN: this.SCAN.inWords(this.words), CALVING: named(this.CALVING), HEAT: named(this.HEAT), SERVICE: named(this.SERVICE), DRY: named(this.DRY) }
  }
}

/** In the order in which they are stored. */
export const statisticKeys = [
  'CalvedDate',
  'LastCalved',
  'Services',
  'LastService',
  'LastHeat',
  'HeatDate',
  'LastDry',
  'DryDate',
  'LastScan',
  'Result',
  'RecheckRequired',
  'FertilityTag',
  'LastProtocol',
  'LastWeight',
  'LastBCS',
] as const satisfies readonly (keyof BeefForm)[]
