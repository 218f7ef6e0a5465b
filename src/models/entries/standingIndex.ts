import { long, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { newGuid } from '@/core/ids'
import { derived, load, Model } from '@/core/model'
import { res, type Texts } from '@/core/texts'

type Light = 'red' | 'amber' | 'green'

export const lightColours: Readonly<Record<Light, `#${string}`>> = { red: '#ff0000', amber: '#ffbf00', green: '#008000' }

/** Null where no cow was counted. */
export function getStandingIndexTrafficLightColor(index: string): Light | null {
  if (!index) return null
  return Number(index) > 20 ? 'red' : Number(index) >= 10 ? 'amber' : 'green'
}

/** A field that was emptied, or holds no number. */
const isMissing = (count: number | null): boolean => count === null || Number.isNaN(count)

/** The cows that were counted in one shed. */
export class StandingIndexShed extends Model {
  DataID = newGuid()
  Name = ''
  /** In the beds. */
  CowsLaying: number | null = 0
  /** Touching a bed. */
  CowsStanding: number | null = 0
  /** Left from an earlier way to check it; the practice knows the field. */
  IsValid: readonly string[] = []
  /** The standing cows' share in per cent, "33.33"; empty without cows. */
  readonly StandingIndex = derived(() => {
    const total = Number(this.CowsStanding) + Number(this.CowsLaying)
    return total ? String(Number(((Number(this.CowsStanding) / total) * 100).toFixed(2))) : ''
  })

  constructor(stored: object = {}) {
    super()
    load(this, stored)
  }

  problems(): Partial<Record<'CowsLaying' | 'CowsStanding' | 'Sheds', string>> {
    return {
      ...(isMissing(this.CowsLaying) && { CowsLaying: res.Required }),
      ...(isMissing(this.CowsStanding) && { CowsStanding: res.Required }),
      ...(this.CowsLaying === 0 && this.CowsStanding === 0 && { Sheds: `${this.Name}: ${res.CannotHaveAnEntryWith0Animals}` }),
    }
  }
}

/** How many of the cows that could lie down are standing, shed by shed. */
export class StandingIndex extends Model {
  EventDate: WallTime = ''
  /** In hours. */
  TimeSinceMilking: number | null = 0
  Sheds: StandingIndexShed[] = []
  IsValid: readonly string[] = []
  /** The lines of the report, as the practice reads them. */
  readonly ReportDT = derived(() =>
    this.Sheds.map(({ Name, CowsLaying, CowsStanding, StandingIndex: index }) => [occasionOf(this, res), Name, CowsLaying, CowsStanding, `${index}%`])
  )

  constructor({ Sheds = [], ...fields }: { Sheds?: readonly object[] } = {}) {
    super()
    load(this, fields)
    this.Sheds = Sheds.map((shed) => new StandingIndexShed(shed))
  }

  /** Letter case makes no difference. */
  hasShed(name: string): boolean {
    return this.Sheds.some((shed) => shed.Name.toLowerCase() === name.toLowerCase())
  }

  /** Those of a shed stand under its ID: "SHED.CowsLaying". */
  problems(): Problems {
    return {
      ...(isMissing(this.TimeSinceMilking) && { TimeSinceMilking: res.Required }),
      ...(!this.Sheds.length && { Sheds: res.NoDataEntered }),
      ...Object.fromEntries(this.Sheds.flatMap((shed) => Object.entries(shed.problems()).map(([field, text]) => [`${shed.DataID}.${field}`, text]))),
    }
  }
}

/** When it was measured, with the advice to wait where that was too early. */
export function occasionOf({ EventDate, TimeSinceMilking }: Pick<StandingIndex, 'EventDate' | 'TimeSinceMilking'>, texts: Texts): string {
  const occasion = `${long(EventDate) ?? ''} ${texts.TimeSinceLastMilking}: ${TimeSinceMilking}`
  return isTooEarly(TimeSinceMilking)
    ? `${occasion}\n${texts.ForBestResultsTheStandingIndexShouldBeMeasured2HoursAfterAGroupEventIEMilkingOrFeeding}`
    : occasion
}

export const isTooEarly = (hours: number | null): boolean => Number(hours) < 2
