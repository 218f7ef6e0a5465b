import { dayjs, localText, readDate, type Dayjs, type WallTime } from '@/core/dates'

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

/** The start of a calendar day ("2027-03-28"), which is not midnight where the clocks change at night. */
export const startText = (day: string): WallTime => localText(dayjs(`${day}T12:00`).startOf('day'))

/** The moment rounded to full steps of minutes, half a step up. */
export function roundedTo(minutes: number, moment: Dayjs = dayjs()): Dayjs {
  const whole = moment.startOf('minute')
  const over = whole.minute() % minutes
  return whole.add(over * 2 >= minutes && over ? minutes - over : -over, 'minute')
}
