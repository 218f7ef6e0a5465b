import { calendarDays, readDate, type WallTime } from '@/core/dates'

export interface DateInForce {
  date: WallTime
  /** From then to the day of the record; empty without a date. */
  days: number | ''
}

/** The practice's date of a calving or a drying off, unless the user has added a later one. What came after the record's day says nothing of that day. */
export function dateInForce(official: WallTime | null | undefined, added: readonly WallTime[], day: WallTime): DateInForce {
  const newest = added.filter((one) => (calendarDays(one, day) ?? 0) >= 0).toSorted().at(-1)
  const date = (newest && (!readDate(official) || readDate(newest)!.isAfter(readDate(official))) ? newest : official) || ''
  return { date, days: calendarDays(date, day) ?? '' }
}
