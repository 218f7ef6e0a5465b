import { dayjs, long, readDate, type Dayjs } from '@/core/dates'

/** No screen takes a date before this one. */
export const earliest = '1990-01-01'

export interface DayRange {
  /** Narrows the days on offer; any date text. */
  min?: string | null
  max?: string | null
}

const dayOf = (text: string | null | undefined): string | null => readDate(text)?.format('YYYY-MM-DD') ?? null

export function isOffered(day: string, { min, max }: DayRange): boolean {
  const last = dayOf(max)
  return day >= earliest && day >= (dayOf(min) ?? earliest) && (!last || day <= last)
}

/** The day itself, or the nearest one on offer. */
function nearestOffered(day: string, range: DayRange): string {
  const [first, last] = [dayOf(range.min) ?? earliest, dayOf(range.max)]
  return last && day > last ? last : day < first ? first : day
}

/** Today, or the nearest day on offer. */
export const todayOr = (range: DayRange): string => nearestOffered(dayjs().format('YYYY-MM-DD'), range)

/** That day, where it isn't today. */
export function nearestText(range: DayRange): string | undefined {
  const day = todayOr(range)
  return day === dayjs().format('YYYY-MM-DD') ? undefined : (long(day) ?? undefined)
}

/** The moment rounded to full steps of minutes, half a step up, but never into the next day. */
export function roundedTo(minutes: number, moment: Dayjs = dayjs()): Dayjs {
  const whole = moment.startOf('minute')
  const over = whole.minute() % minutes
  const below = whole.subtract(over, 'minute')
  const above = below.add(minutes, 'minute')
  return over && over * 2 >= minutes && above.isSame(moment, 'day') ? above : below
}
