import { calendarDays, isLater, sameDay, type WallTime } from '@/core/dates'
import { hasText, res, type TextKey } from '@/core/texts'
import { TryParseInt } from '@/core/values'
import type { Animal } from '@/models/clients/animals'
import type { BreedingEventType } from '@/static/breeding'
import { dateInForce, type DateInForce } from './dateInForce'
import type { BreedingDate } from '../findings'
import type { ToldScan } from '../news'

export const toldDates = (told: readonly BreedingDate[], type: BreedingEventType): WallTime[] =>
  told.filter(({ Type }) => Type === type).map(({ Date }) => Date)

/** What is known of a cow on a day. */
export interface Known {
  FertilityTag: string
  LastCalvedDate: WallTime
  LastHeatDate: WallTime
  DryDate: WallTime
  /** Since the last calving. */
  Services: number
  Served: readonly WallTime[]
  LastScan: number
  /** "+" with the days since the conception; before them, the number of foetuses if there are several. */
  Result: string
  /** The keys of their texts, where the last scan told the foetuses apart. */
  Foetuses: readonly TextKey[]
  LastProtocol: string
  /** Since the conception. */
  Conceived: number | ''
}

/** By what the practice has, and what the visit has told since. */
export const known = (animal: Partial<Animal>, day: WallTime, told: readonly BreedingDate[] = []): Known => withTold(practiceKnows(animal, day), day, told)

function practiceKnows({ FertilityStats: stats, BCSStats, Tag }: Partial<Animal>, day: WallTime): Known {
  const since = (date: WallTime | null | undefined): number | '' => calendarDays(date, day) ?? ''
  const isPregnant = stats?.Result === '+'
  const conceived = since(stats?.Conception)
  const Conceived = isPregnant && Number(conceived) >= 0 ? conceived : ''
  const Foetuses = isPregnant ? (stats.Scans?.[0]?.Multiple ?? []).filter(hasText) : []
  // The practice shows this text as markup.
  const marker = Foetuses.length > 1 && Conceived !== '' ? `<span class="calve-superscript">${Foetuses.length}</span>` : ''
  return {
    FertilityTag: Tag ?? '',
    LastCalvedDate: stats?.Calved ?? '',
    LastHeatDate: stats?.Heat ?? '',
    // Dried off since, she was in milk on that day.
    DryDate: BCSStats?.DryOff && !isLater(BCSStats.DryOff, day) ? BCSStats.DryOff : '',
    Services: TryParseInt(stats?.Services, 0),
    Served: stats?.ServiceDates?.length ? stats.ServiceDates : [stats?.LastService ?? ''].filter(Boolean),
    LastScan: since(stats?.LastScan) || 0,
    Result: stats?.Result ? `${stats.Result}${marker}${Conceived}` : '',
    Foetuses,
    LastProtocol: stats?.LastProtocol || res.NA,
    Conceived,
  }
}

function withTold(before: Known, day: WallTime, told: readonly BreedingDate[]): Known {
  if (!told.length) return before
  const latest = (date: WallTime, type: BreedingEventType): DateInForce => dateInForce(date, toldDates(told, type), day)
  const { date: LastCalvedDate, days: calved } = latest(before.LastCalvedDate, 'Calving')
  const hasCalved = !!LastCalvedDate && !sameDay(LastCalvedDate, before.LastCalvedDate)
  const Served = withoutTwins([...before.Served, ...toldDates(told, 'Service')])
  const since = Served.filter((date) => !isLater(LastCalvedDate, date))
  const isScanOutdated = hasCalved && before.LastScan > Number(calved)
  return {
    ...before,
    LastCalvedDate,
    Served,
    LastHeatDate: latest(before.LastHeatDate, 'Heat').date,
    DryDate: latest(before.DryDate, 'Dry Off').date,
    Services: hasCalved ? since.length : before.Services + since.filter((date) => !before.Served.includes(date)).length,
    ...(isScanOutdated && { LastScan: 0, Result: '', Foetuses: [], Conceived: '' }),
  }
}

/** Two forms may tell of the same service, and the practice may know it by now. */
export const withoutTwins = (dates: readonly WallTime[]): WallTime[] =>
  dates.filter((date, place) => !dates.slice(0, place).some((before) => sameDay(before, date)))

/** What came after a record's day says nothing of that day: there it stays with what was known then. */
export function knownBy(day: WallTime, now: Known, then: Known): Known {
  const onTime = (date: WallTime): boolean => !isLater(date, day)
  const hasCalvedSince = !onTime(now.LastCalvedDate)
  const Served = now.Served.filter(onTime)
  return {
    ...now,
    ...(hasCalvedSince
      ? { LastCalvedDate: then.LastCalvedDate, Services: then.Services, Served: then.Served }
      : { Services: Math.max(0, now.Services - now.Served.length + Served.length), Served }),
    ...(!onTime(now.LastHeatDate) && { LastHeatDate: then.LastHeatDate }),
    ...(!now.DryDate && { DryDate: then.DryDate }),
    ...((hasCalvedSince || now.LastScan < 0) && { LastScan: then.LastScan, Result: then.Result, LastProtocol: then.LastProtocol, Foetuses: then.Foetuses }),
  }
}

/** Days; 0 when it never happened. Who knows more says it in words. */
type Since = number | string

/** A cow's figures on the day of a record. */
export interface CowFigures {
  Calved: Since
  LastHeat: Since
  LastService: Since
  Services: number
  LastScan: Since
  Known: Pick<Known, 'Foetuses'> & Partial<Known>
  Result: string
  /** It says more than these. */
  ScannedElsewhere: ToldScan | null
  /** Where they are counted from: what happened on the record's day is 0 days ago, like what never did. */
  EventDate?: WallTime
  CalvedDate?: WallTime
  HeatDate?: WallTime
  ServiceDates?: readonly WallTime[]
}
