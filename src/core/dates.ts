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

type Maybe = DateText | null | undefined

const yearFirst = /^(\d{4})-(\d\d)-(\d\d)(T([01]\d|2[0-3]):[0-5]\d(:[0-5]\d(\.\d+)?)?(Z|[+-]\d\d:?\d\d)?)?$/
const dayFirst = /^(\d\d)[-/](\d\d)[-/](\d{4})$/
const hasZone = /T.*(Z|[+-]\d\d:?\d\d)$/

/** The 31st of a shorter month would become a day of the next one, and a year below 100 one of the last century. */
const isDay = (year: number, month: number, day: number): boolean =>
  year > 99 && month > 0 && month < 13 && day > 0 && (day < 29 || day <= new Date(year, month, 0).getDate())

/** Every form in which a date is kept or typed, year first; null for an empty text and for one that is no date. */
function yearFirstText(text: Maybe): string | null {
  const ordered = text?.trim().replace(dayFirst, '$3-$2-$1') ?? ''
  const [, year, month, day] = yearFirst.exec(ordered) ?? []
  return isDay(Number(year), Number(month), Number(day)) ? ordered : null
}

/**
 * A whole date as people type it, "9.1.27": the day first, as in all our languages, unless it begins with four digits. Null for all else.
 * Stored texts are read by `readDate`, which takes their own forms alone.
 */
export function typedDay(text: string): WallTime | null {
  const parts = /^(\d{1,4})([-./, ])(\d{1,2})\2(\d{1,4})$/.exec(text.trim())
  if (!parts) return null
  const [, first = '', , month = '', last = ''] = parts
  const [year, day] = first.length === 4 ? [first, last] : [last.length === 2 ? `20${last}` : last, first]
  return year.length === 4 && day.length < 3 ? dayStart(`${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`) : null
}

export function readDate(text: Maybe): Dayjs | null {
  const known = yearFirstText(text)
  return known === null ? null : dayjs(known)
}

/**
 * Whether the practice's clock was ahead, and has been set right since it said `before`: what changed there meanwhile comes only with a whole
 * download. Several servers may differ by some seconds.
 */
export const isSetBack = (now: UtcTime, before: Maybe): boolean => (readDate(before)?.diff(readDate(now), 'minute') ?? 0) > 1

/** How long ago, in words. By a clock that is behind the practice's, what has just happened lies in the future. */
export const ago = (date: Dayjs): string => (date.isAfter(dayjs()) ? dayjs() : date).fromNow()

const normal = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{7}$/

/** The practice may leave out digits that are zero. What is compared as text needs them all. */
export const inFull = <T>(value: T): T | WallTime => (typeof value !== 'string' || normal.test(value) ? value : (changed(value, (date) => date) ?? value))

/*
 * Days on the calendar, by the clock on the wall. A date that is missing, or is none, gives null, and the caller
 * says what that means: `wholeDays(calved, day) ?? 0`, `short(calved) ?? ''`.
 */

function changed(text: Maybe, change: (date: Dayjs) => Dayjs): WallTime | null {
  const date = readDate(text)
  return date && localText(change(date))
}

export const startOfToday = (): WallTime => localText(dayjs().startOf('day'))

export const dayStart = (date: Maybe): WallTime | null => changed(date, (moment) => moment.startOf('day'))

/** A day that others store as the moment at which it began where somebody chose it. Elsewhere that may be late on the day before. */
export const chosenDay = (date: Maybe): WallTime | null =>
  changed(date, (moment) => {
    const isMoment = !hasZone.test(date!) || moment.second() + moment.millisecond() > 0
    return (isMoment ? moment : moment.add(12, 'hour')).startOf('day')
  })

/** The last minute of a day. It counts for what is given where only the day is known: from midnight, a withdrawal period would end too early. */
export const dayEnd = (date: Maybe): WallTime | null => changed(date, (moment) => moment.endOf('day').startOf('minute'))

/** Where only the day is known. */
export const isWholeDay = (date: Maybe): boolean => /T23:59(:00(\.0*)?)?$/.test(date ?? '')

/** Keeps the time of day. */
export const minusDays = (date: Maybe, days: number): WallTime | null => changed(date, (moment) => moment.subtract(days, 'day'))

/** The same day of an earlier month; the last one where the month is shorter. */
export const minusMonths = (date: Maybe, months: number): WallTime | null => changed(date, (moment) => moment.subtract(months, 'month'))

/** False when one of them is missing. */
export const sameDay = (one: Maybe, other: Maybe): boolean => !!readDate(one)?.isSame(readDate(other), 'day')

/** Milliseconds on a wall where no clock ever changes, or not a number. Plain arithmetic: a herd has tens of thousands of dates. */
export function onTheWall(date: Maybe): number {
  const known = yearFirstText(date)
  if (known === null) return NaN
  const wall = hasZone.test(known) ? localText(dayjs(known)) : known
  return Date.parse(`${wall.slice(0, 10)}T${wall.slice(11, 19) || '00:00'}Z`)
}

/** Whole days from one time to another, cut toward zero. The day on which the clocks change is one too. */
export function wholeDays(from: Maybe, to: Maybe): number | null {
  const days = (onTheWall(to) - onTheWall(from)) / 86_400_000
  return Number.isNaN(days) ? null : Math.trunc(days) || 0
}

/** Whether something happened after a day. What never happened didn't. */
export const isLater = (date: Maybe, day: Maybe): boolean => (calendarDays(date, day) ?? 0) < 0

/** Days from one date to another as a calendar counts them: who calved late last night calved a day ago. */
export function calendarDays(from: Maybe, to: Maybe): number | null {
  const days = Math.floor(onTheWall(to) / 86_400_000) - Math.floor(onTheWall(from) / 86_400_000)
  return Number.isNaN(days) ? null : days
}

/** The last day of a month that stands on a bottle as "MM/YY" or "MM/YYYY"; empty for anything else. */
export function convertMonthYearDate(text: string): WallTime {
  const [, month, year] = /^(\d{1,2})\/(\d{2}|\d{4})$/.exec(text.trim()) ?? []
  const first = readDate(`${year?.padStart(4, '20')}-${month?.padStart(2, '0')}-01`)
  return Number(year) && first ? localText(first.endOf('month').startOf('day')) : ''
}

/** "MM/YY" */
export const monthYear = (date: Maybe): string => readDate(date)?.format('MM/YY') ?? ''

/** DD/MM/YY */
export const short = (date: Maybe): string | null => readDate(date)?.format('DD/MM/YY') ?? null

/** DD/MM/YYYY */
export const long = (date: Maybe): string | null => readDate(date)?.format('DD/MM/YYYY') ?? null

/** DD/MM/YYYY HH:mm, without an hour that nobody knows. */
export const dayAndHour = (date: Maybe): string | null => (isWholeDay(date) ? long(date) : (readDate(date)?.format('DD/MM/YYYY HH:mm') ?? null))

/** "09:14 – 10:02", of moments on one day. Empty when one of them has no hour. */
export function hourSpan(moments: readonly WallTime[]): string {
  if (moments.some(isWholeDay)) return ''
  const hours = moments.map((moment) => readDate(moment)?.format('HH:mm') ?? '').sort()
  return [...new Set([hours[0], hours.at(-1)])].filter(Boolean).join(' – ')
}

/** The age on a day, "3 years": in the language on screen, unless another one is named. */
export function ageWords(born: Maybe, day: Maybe, locale = dayjs.locale()): string | null {
  // Sixteen days and an afternoon are sixteen days.
  const [from, to] = calendarDays(born, day) ? [dayStart(born), dayStart(day)] : [born, day]
  const on = readDate(to)
  return on && (readDate(from)?.locale(locale).from(on, true) ?? null)
}

/** The same moment on the server's clock. Both offsets are today's, as the server expects, not those of the date. */
export function toServerString(date: Dayjs | Date, zone?: string): DublinTime {
  const now = dayjs()
  // The device's own offset is known. To ask for a zone the first time takes a phone a tenth of a second.
  const shift = now.tz('Europe/Dublin').utcOffset() - (zone ? now.tz(zone) : now).utcOffset()
  return localText(dayjs(date).add(shift, 'minute')) as string
}

export function tryConvertToServerString(text: string | null | undefined): DublinTime | null {
  const date = readDate(text)
  return date && toServerString(date)
}
