import { dayEnd, dayjs, isWholeDay, localText, readDate, sameDay, type WallTime } from '@/core/dates'
import { format, res, type Texts } from '@/core/texts'
import { TryParseFloat } from '@/core/values'
import { withItsComma } from '@/static/figures'
import { counted } from '@/static/units'

/** How often a product is given, and for how long. Numbers are kept as they are typed. */
export interface Course {
  Course_Every: string | number
  Course_Every_Duration: '' | 'Days' | 'Hours' | 'Minutes'
  Course_For: string | number
  Course_For_Duration: '' | 'Days' | 'Weeks' | 'Hours'
}

/** Of a record, which may lack some of them. */
export const courseIn = (record: { readonly [Field in keyof Course]?: Course[Field] | null }): Course => ({
  Course_Every: record.Course_Every ?? '',
  Course_Every_Duration: record.Course_Every_Duration ?? '',
  Course_For: record.Course_For ?? '',
  Course_For_Duration: record.Course_For_Duration ?? '',
})

/** As fields offer them. */
export const courseUnits = { every: { Minutes: 'Minutes', Hours: 'Hours', Days: 'Days' }, for: { Hours: 'Hours', Days: 'Days', Weeks: 'Weeks' } } as const

const minutesIn = { Minutes: 1, Hours: 60, Days: 24 * 60, Weeks: 7 * 24 * 60 } as const

export const isCourseValid = (course: Course): boolean =>
  !!TryParseFloat(course.Course_Every, 0) && !!course.Course_Every_Duration && !!TryParseFloat(course.Course_For, 0) && !!course.Course_For_Duration

/** Days by the calendar, so that a morning's treatment stays in the morning when the clocks change; anything shorter as time that passes. */
export function laterBy(date: WallTime, amount: number, unit: 'Days' | 'Hours' | 'Minutes'): WallTime {
  const start = readDate(date) ?? dayjs()
  if (unit !== 'Days') return localText(start.add(amount * minutesIn[unit], 'minute'))
  const days = Math.trunc(amount)
  return localText(start.add(days, 'day').add((amount - days) * minutesIn.Days, 'minute'))
}

/** When the vet of the open visit arrived; set by whoever opens visits. */
export const visitArrival = { now: (): WallTime | null => null }

/** "12:00": the hour from which doses count on a day whose own nobody knows. The arrival's, on that day. */
export function hourOn(day: WallTime): string {
  const arrival = visitArrival.now()
  return arrival && sameDay(arrival, day) ? arrival.slice(11, 16) : '12:00'
}

/**
 * When a later dose is due. Where only the day of the first one is known, only the day of the later one is, too: it counts from a likely hour,
 * or a dose of the evening would come a day late.
 */
export function doseAfter(start: WallTime, later: (start: WallTime) => WallTime): WallTime {
  if (!isWholeDay(start)) return later(start)
  return dayEnd(later(`${start.slice(0, 11)}${hourOn(start)}:00.0000000`)) ?? ''
}

/** A course that lacks something is a single application; one shorter than its interval is none. */
export function getNumberOfTreatments(course: Course): number {
  if (!isCourseValid(course)) return 1
  const every = TryParseFloat(course.Course_Every, 0) * minutesIn[course.Course_Every_Duration || 'Days']
  const whole = TryParseFloat(course.Course_For, 0) * minutesIn[course.Course_For_Duration || 'Days']
  return every > 0 ? Math.max(0, Math.floor(whole / every)) : 0
}

export const getTreatmentCourseDate = (start: WallTime, { Course_Every, Course_Every_Duration }: Course, index: number): WallTime =>
  doseAfter(start, (first) => laterBy(first, index * TryParseFloat(Course_Every, 0), Course_Every_Duration || 'Days'))

export const getTreatmentDates = (start: WallTime, course: Course): WallTime[] =>
  Array.from({ length: getNumberOfTreatments(course) }, (_, index) => getTreatmentCourseDate(start, course, index))

/** The end of the course: one interval after the last application. */
export const getLastTreatment = (start: WallTime, course: Course): WallTime => getTreatmentCourseDate(start, course, getNumberOfTreatments(course))

/** Days on which an animal is under treatment, begun ones included, whatever the clocks do meanwhile. */
export const getTreatmentDays = (course: Course): number =>
  Math.ceil((getNumberOfTreatments(course) * TryParseFloat(course.Course_Every, 0) * minutesIn[course.Course_Every_Duration || 'Days']) / minutesIn.Days)

const everySingle = { Days: 'EveryDay', Hours: 'EveryHour', Minutes: 'EveryMinute' } as const

/** "every 12 hours", "every day" */
export const everyWords = (count: string | number, unit: keyof typeof everySingle, texts: Texts = res): string =>
  TryParseFloat(count, 0) === 1 ? texts[everySingle[unit]] : format(texts[`EveryFORMATO0FORMATC${unit}`], withItsComma(String(count)))

/** "every 12 hours for 3 days", within a sentence; nothing for a single application. */
export function repeatedWords(course: Course, texts: Texts = res): string {
  const { Course_Every, Course_Every_Duration, Course_For, Course_For_Duration } = course
  if (!isCourseValid(course) || !Course_Every_Duration || !Course_For_Duration) return ''
  return `${everyWords(Course_Every, Course_Every_Duration, texts)} ${texts.For} ${counted(Course_For, Course_For_Duration, texts)}`
}

/** "Every 12 hours for 3 days" */
export function getCourseStringFromDxTx({ Course, ...course }: Course & { Course: boolean }, texts: Texts = res): string {
  const words = Course ? repeatedWords(course, texts) : ''
  return words.charAt(0).toUpperCase() + words.slice(1)
}
