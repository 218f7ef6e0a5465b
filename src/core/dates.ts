import dayjs, { type Dayjs } from 'dayjs'
import customParseFormat from 'dayjs/plugin/customParseFormat'
import localizedFormat from 'dayjs/plugin/localizedFormat'
import relativeTime from 'dayjs/plugin/relativeTime'
import timezone from 'dayjs/plugin/timezone'
import utc from 'dayjs/plugin/utc'

dayjs.extend(customParseFormat)
dayjs.extend(localizedFormat)
dayjs.extend(relativeTime)
dayjs.extend(utc)
dayjs.extend(timezone)

export { dayjs, type Dayjs }

declare const form: unique symbol
/** The device's wall time, "2027-01-31T09:05:00.0000000": the normal form, stored, sent and compared as text. */
export type WallTime = string & { [form]?: 'wall' }
/** Wall time of the practice's server, which keeps Europe/Dublin, in the same form. */
export type DublinTime = string & { [form]?: 'dublin' }
/** A moment in UTC with milliseconds and "Z", for the few fields that insist on it. */
export type UtcTime = string & { [form]?: 'utc' }
export type DateText = WallTime | DublinTime | UtcTime

/** The stored text of a moment, now when none is given. */
export const localText = (date: Dayjs | Date = dayjs()): WallTime => `${dayjs(date).format('YYYY-MM-DDTHH:mm:ss.SSS')}0000`

export const utcText = (date: Dayjs | Date = dayjs()): UtcTime => dayjs(date).toISOString()

const dayFirst = /^(\d{2})-(\d{2})-(\d{4})$/

/** Reads every form in which a date is kept or typed; null for an empty text or one that is no date. */
export function readDate(text: string | null | undefined): Dayjs | null {
  if (!text?.trim()) return null
  const [, day, month, year] = dayFirst.exec(text.trim()) ?? []
  const date = dayjs(year ? `${year}-${month}-${day}` : text)
  return date.isValid() ? date : null
}

export const startOfDay = (text?: string | null): WallTime => localText((readDate(text) ?? dayjs()).startOf('day'))

export const sameDay = (one: string | null, other: string | null): boolean => !!readDate(one)?.isSame(readDate(other), 'day')

/** Whole days from one date to another, cut toward zero. Counts calendar time: a clock change loses no day. */
export const daysBetween = (from: string, to: string | null = null): number => (to ? (readDate(to) ?? dayjs()) : dayjs()).diff(readDate(from) ?? dayjs(), 'day')

/** The same moment on the server's clock. Both offsets are today's, as the server expects, not those of the date. */
export function toServerString(date: Dayjs | Date, zone = dayjs.tz.guess()): DublinTime {
  const now = dayjs()
  const shift = now.tz('Europe/Dublin').utcOffset() - now.tz(zone).utcOffset()
  return localText(dayjs(date).add(shift, 'minute')) as string
}

export function tryConvertToServerString(text: string | null | undefined): DublinTime | null {
  const date = readDate(text)
  return date && toServerString(date)
}

/** A missing date counts as a year ago. */
export const _defaultDateTime = (text: string | null | undefined): WallTime => text || localText(dayjs().subtract(1, 'year'))
