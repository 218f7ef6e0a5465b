import { calendarDays, startOfToday, type Dayjs } from './dates'
import { resCode } from './texts'

/** Making one takes longer than all the rest of an animal's card. */
const formats = new Map<string, Intl.NumberFormat>()

/** "351 days", "1 day", "34.2 kg" in the language on screen. */
export function withUnit(value: number, unit: 'hour' | 'day' | 'week' | 'month' | 'year' | 'kilogram'): string {
  const key = `${resCode} ${unit}`
  const format = formats.get(key) ?? new Intl.NumberFormat(resCode, { style: 'unit', unit, unitDisplay: unit === 'kilogram' ? 'short' : 'long' })
  formats.set(key, format)
  return format.format(value)
}

/** "2.5" as the language on screen writes it: "2,5". */
export const withItsPoint = (digits: string): string => digits.replace('.', (0.5).toLocaleString(resCode).charAt(1))

/** The time from a date to a day, "351 days"; null without one, and for one that is still to come then. */
export function daysSince(date: string | null | undefined, day = startOfToday()): string | null {
  const days = calendarDays(date, day)
  return days === null || days < 0 ? null : withUnit(days, 'day')
}

/** "today", "yesterday", "12 days ago", "in 3 days"; seen from a day; empty without a date. */
export function daysAgo(date: string | null | undefined, day = startOfToday()): string {
  const days = calendarDays(day, date)
  return days === null ? '' : new Intl.RelativeTimeFormat(resCode, { numeric: 'auto' }).format(days, 'day')
}

const isOtherYear = (date: Date): boolean => date.getFullYear() !== new Date().getFullYear()

/** "1 Jan", with its year where that isn't this one. */
export const dayInShort = (date: Dayjs | null): string => date?.format(isOtherYear(date.toDate()) ? 'D MMM YYYY' : 'D MMM') ?? ''

/** "Friday 1 January", "vendredi 1er janvier", with its year where that isn't this one. */
export function dayInWords(date: Date): string {
  const year = isOtherYear(date) ? 'numeric' : undefined
  const words = new Intl.DateTimeFormat(resCode, { weekday: 'long', day: 'numeric', month: 'long', year }).format(date)
  return resCode.startsWith('fr') ? words.replace(/\b1\b/, '1er') : words
}
