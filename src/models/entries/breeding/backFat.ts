import { calendarDays, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { numberProblems } from '@/core/limits'
import { derived } from '@/core/model'
import { res } from '@/core/texts'
import type { Typed } from '@/core/values'
import type { Animal } from '@/models/clients/animals'
import { stageByDay, type Stage } from '@/models/clients/lactation'
import type { EntrySource } from '@/models/tasks/DataEntry'
import { backFatScore, type BackFatScore } from '@/static/backFat'
import { AnimalForm, animalKeys, type Mapping } from '../AnimalForm'
import { known, type Known } from './known'

/** How many cows lie where to their target. */
export interface Totals {
  Below: number
  Target: number
  Above: number
}

/** A measurement by days in milk. */
export interface Measurement {
  DIM: number
  Score: number
}

/** The practice reads this in any language. */
const nothing = 'N/A'

/** What is known of a cow on the day. Counts are days since; 0 when it never happened. */
type Figures = Pick<
  BackFat,
  'BackFatMm' | 'LastCalved' | 'LastHeat' | 'Services' | 'LastService' | 'LastDry' | 'LastScan' | 'LastProtocol' | 'RecheckRequired' | 'ScanResult' | 'Stage'
>

function figuresOf(
  animal: Partial<Animal>,
  day: WallTime,
  { LastCalvedDate, LastHeatDate, DryDate, Services, Served, LastScan, LastProtocol, Result, Conceived }: Known,
): Figures {
  const stats = animal.FertilityStats
  /** The latest of these. */
  const since = (...dates: (WallTime | null | undefined)[]): number => calendarDays(dates.filter(Boolean).sort().at(-1), day) ?? 0
  return {
    BackFatMm: Number(animal.BCSStats?.LastBackFat) || 0,
    LastCalved: since(LastCalvedDate),
    LastHeat: since(LastHeatDate),
    LastService: since(...Served),
    LastDry: since(DryDate, stats?.DryOff),
    Services,
    LastScan,
    LastProtocol: LastProtocol === res.NA ? nothing : LastProtocol,
    RecheckRequired: stats?.RecheckRequired,
    ScanResult: Result ? `${stats?.Result}${Conceived}` : nothing,
    Stage: stageByDay(day, animal.BCSStats && LastCalvedDate, DryDate, animal.BCSStats?.PredictedCalving, animal.BCSStats && animal),
  }
}

/** How much fat a cow carries on her back, and whether that is right for her days in milk. */
export class BackFat extends AnimalForm {
  /** In mm. */
  Result: Typed = ''
  Comments = ''
  BackFatDays = 0
  /** Of the cows before this one. */
  Below = 0
  Target = 0
  Above = 0

  readonly Known = derived((): Known => known(this.Animal ?? {}, this.EventDate, this.ToldElsewhere))
  readonly Figures = derived((): Figures => {
    const stored = this.asStored()
    // A calving after the measurement says nothing of it: then her figures stay as they were.
    const isOutdated = !this.Animal || (calendarDays(this.Known.LastCalvedDate, this.EventDate) ?? 0) < 0
    if (!isOutdated || stored.LastCalved === undefined) return figuresOf(this.Animal ?? {}, this.EventDate, this.Known)
    const later = calendarDays(stored.EventDate, this.EventDate) ?? 0
    return { ...(stored as Figures), LastCalved: stored.LastCalved && stored.LastCalved + later }
  })
  readonly BackFatMm = derived((): number => this.Figures.BackFatMm)
  readonly LastCalved = derived((): number => this.Figures.LastCalved)
  readonly LastHeat = derived((): number => this.Figures.LastHeat)
  readonly Services = derived((): number => this.Figures.Services)
  readonly LastService = derived((): number => this.Figures.LastService)
  readonly LastDry = derived((): number => this.Figures.LastDry)
  readonly LastScan = derived((): number => this.Figures.LastScan)
  readonly LastProtocol = derived((): string => this.Figures.LastProtocol)
  readonly RecheckRequired = derived((): boolean | undefined => this.Figures.RecheckRequired)
  readonly ScanResult = derived((): string => this.Figures.ScanResult)
  readonly Stage = derived((): Stage['res'] => this.Figures.Stage)

  readonly Depth = derived(() => (this.Result === '' ? NaN : Number(this.Result)))
  readonly Score = derived((): BackFatScore | null => backFatScore(this.LastCalved, this.Depth))
  /** Hers, with this one. */
  readonly Measurements = derived((): Measurement[] => {
    const now = this.Depth >= 0 && this.LastCalved >= 0 ? [{ DIM: this.LastCalved, Score: this.Depth }] : []
    // The practice may have sent this one back.
    const before = (this.Animal?.BCSStats?.BackFat ?? []).filter(({ DIM }) => !now.some((one) => one.DIM === DIM))
    return [...before, ...now].filter(({ DIM }) => DIM >= 0 && DIM <= 360).sort((one, other) => one.DIM - other.DIM)
  })

  /** None for a corrected record: it keeps those with which it was stored. */
  readonly #before: (() => Totals) | undefined

  constructor(payload: Partial<BackFat> = {}, before?: () => Totals) {
    super()
    this.restore(payload)
    this.#before = payload.Below === undefined ? before : undefined
  }

  override problems(): Problems {
    return { ...super.problems(), ...numberProblems(this, { Result: { min: 0 } }) }
  }

  isBlank(): boolean {
    return this.Result === '' && !this.Comments
  }

  override forEachAnimal(): EntrySource[] {
    const totals = { ...this.#before?.() }
    return [{ UID: this.UID, ID: this.ID, toPayload: () => this.write(BackFatMapping, totals) }]
  }

  toPayload(): string {
    return this.write(BackFatMapping)
  }
}

export const BackFatMapping: Mapping<BackFat> = {
  keys: [
    ...animalKeys,
    'AnimalSelector',
    'Result',
    'Comments',
    'BackFatMm',
    'BackFatDays',
    'LastCalved',
    'LastHeat',
    'Services',
    'LastService',
    'LastDry',
    'LastScan',
    'LastProtocol',
    'RecheckRequired',
    'ScanResult',
    'Below',
    'Target',
    'Above',
    'Score',
    'Stage',
  ],
  dropped: [],
}
