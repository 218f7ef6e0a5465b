import { calendarDays, dayStart, isLater, minusDays, type WallTime } from '@/core/dates'
import { isEntered } from '@/core/values'
import type { FertilityStats } from '@/data/contract/animals'
import type { Animal } from '../clients/animals'
import { blankFertility } from '../clients/animalStats'
import { weightIn } from '../clients/growth'
import type { ConditionScore } from './breeding/bodyCondition'
import type { Scan, Weighed } from './findings'
import { known } from './breeding/known'
import { breedingDates, foundBy, latestOf, type Whose } from './visit'

const hasResult = ({ Pregnant }: Scan): boolean => typeof Pregnant === 'boolean'

/** Without those that say a height alone. */
export const weighingTold = (animal: Whose, day: WallTime, besides?: number): Weighed | undefined =>
  latestOf([...foundBy(day, animal, 'weighings', besides), ...foundBy(day, animal, 'otherWeighings', besides)].filter(({ Weight }) => isEntered(Weight)))

export const conditionTold = (animal: Whose, day: WallTime, besides?: number): ConditionScore | undefined =>
  latestOf(foundBy(day, animal, 'conditionScores', besides))

/** Of a pregnancy, what another form of the visit has found. */
export interface ToldScan {
  Pregnant: boolean
  /** Pregnant for so long on the day of the record; 0 when nobody said. */
  Days: number
  /** Days before the record. */
  ago: number
}

export function scanTold(animal: Whose, day: WallTime, besides?: number): ToldScan | null {
  const scan = latestOf(foundBy(day, animal, 'scans', besides).filter(hasResult))
  if (!scan) return null
  const ago = calendarDays(scan.EventDate, day) ?? 0
  const length = Number(scan.Days) || 0
  return { Pregnant: !!scan.Pregnant, Days: scan.Pregnant && length ? length + ago : 0, ago }
}

const unscanned = { LastScan: null, Conception: null, Result: '', DaysPregnant: 0, RecheckRequired: false }

/** How she stands once the practice has heard of the visit. */
function breedingWith(animal: Animal, whose: Whose, day: WallTime): FertilityStats | null {
  const dates = breedingDates(whose).filter(({ Date }) => !isLater(Date, day))
  const scan = scanTold(whose, day)
  if (!dates.length && !scan) return animal.FertilityStats
  const before = animal.FertilityStats ?? blankFertility
  const { LastCalvedDate, LastHeatDate, Served, Services, DryDate } = known(animal, day, dates)
  const LastService = Served.toSorted().at(-1) ?? null
  // Who has calved or was served since isn't pregnant from before.
  const isOutdated = isLater(LastCalvedDate, before.LastScan ?? LastCalvedDate)
    || (before.Result === '+' && isLater(LastService, before.LastScan ?? LastService))
  const found = scan
    && {
      ...unscanned,
      LastScan: minusDays(day, scan.ago),
      Result: scan.Pregnant ? '+' : '-',
      DaysPregnant: scan.Days && scan.Days - scan.ago,
      Conception: scan.Days ? minusDays(dayStart(day), scan.Days) : null,
    }
  return {
    ...before,
    Calved: LastCalvedDate || null,
    Heat: LastHeatDate || null,
    DryOff: DryDate || before.DryOff,
    LastService,
    Services,
    ...(found ?? (isOutdated && unscanned)),
  }
}

/** An animal with what the visit has found of her up to a day. The practice learns it later; who treats her has to know it now. */
export function withNews(animal: Animal, day: WallTime): Animal {
  const whose = { UID: animal.ID, ID: animal.AnimalID }
  const weighing = weighingTold(whose, day)
  const scored = conditionTold(whose, day)
  const walked = latestOf(foundBy(day, whose, 'mobilityScores'))
  const { FertilityStats: before, TCMStats } = animal
  const FertilityStats = breedingWith(animal, whose, day)
  return {
    ...animal,
    FertilityStats,
    ...(TCMStats && isLater(FertilityStats?.Calved, before?.Calved) && { TCMStats: { ...TCMStats, Lactation: Number(TCMStats.Lactation) + 1 } }),
    ...(weighing && { LastWeight: weightIn(weighing.Weight), LastWeighDate: weighing.EventDate }),
    ...(scored && { LastBCSScore: Number(scored.Score), LastBCSDate: scored.EventDate }),
    ...(walked && { LastMobilityScore: walked.Score, LastMobilityDate: walked.EventDate }),
  }
}
