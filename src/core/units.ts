import { calendarDays, startOfToday, type Dayjs } from './dates'
import { resCode } from './texts'

/** "34.2 kg", "34,2 kg" */
export const kilograms = (weight: number): string => `${weight.toLocaleString(resCode)} kg`

/** "2.5" as the language on screen writes it: "2,5". */
export const withItsPoint = (digits: string): string => digits.replace('.', (0.5).toLocaleString(resCode).charAt(1))

/** "today", "yesterday", "12 days ago", "in 3 days"; seen from a day; empty without a date. */
export function daysAgo(date: string | null | undefined, day = startOfToday()): string {
  const days = calendarDays(day, date)
  return days === null ? '' : new Intl.RelativeTimeFormat(resCode, { numeric: 'auto' }).format(days, 'day')
}

const isOtherYear = (date: Date): boolean => date.getFullYear() !== new Date().getFullYear()

/** "1 Jan", "1. Jan.", with its year where that isn't this one. */
export const dayInShort = (date: Dayjs | null): string =>
  date?.format(`${resCode.startsWith('de') ? 'D.' : 'D'} MMM${isOtherYear(date.toDate()) ? ' YYYY' : ''}`) ?? ''

/** "Friday 1 January", "vendredi 1er janvier", with its year where that isn't this one. */
export function dayInWords(date: Date): string {
  const year = isOtherYear(date) ? 'numeric' : undefined
  const words = new Intl.DateTimeFormat(resCode, { weekday: 'long', day: 'numeric', month: 'long', year }).format(date)
  return resCode.startsWith('fr') ? words.replace(/\b1\b/, '1er') : words
}
