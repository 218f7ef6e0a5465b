import { calendarDays, chosenDay, dayEnd, dayjs, readDate, utcText, type Dayjs, type UtcTime, type WallTime } from '@/core/dates'
import { derived, load, Model } from '@/core/model'
import { rounded, TryParseFloat } from '@/core/values'
import type { FeedingRecord } from '@/data/contract/farm'
import type { FeedingCourse } from '@/data/feedingRow'
import { counted } from '@/static/units'
import { animalName } from '../clients/names'

const minutesIn = { m: 1, h: 60, d: 24 * 60, w: 7 * 24 * 60 } as const

const minutes = (count: number | string, unit: keyof typeof minutesIn): number => TryParseFloat(count, 0) * minutesIn[unit]

/** How many times it is fed, a last part included; 0 for a course that lacks something. */
export function timesOf({ Course_Every, Course_Every_Duration, Course_For, Course_For_Duration }: FeedingCourse): number {
  const [every, whole] = [minutes(Course_Every, Course_Every_Duration), minutes(Course_For, Course_For_Duration)]
  return every > 0 && whole > 0 ? whole / every : 0
}

/** Whole days by the calendar, so that the clocks may change meanwhile; anything shorter as time that passes. */
const laterBy = (date: Dayjs, count: number, unit: keyof typeof minutesIn): Dayjs =>
  unit === 'm' || unit === 'h' ? date.add(count * minutesIn[unit], 'minute') : date.add(Math.round((count * minutesIn[unit]) / minutesIn.d), 'day')

/** Fed by the day, it begins on the day that was chosen, on whichever phone. */
const startOf = ({ Date, Course_Every_Duration: unit }: FeedingCourse): Dayjs | null => readDate(unit === 'd' ? chosenDay(Date) : Date)

/** Of the last time; null while nobody knows when it begins. */
export function lastTime(course: FeedingCourse): Dayjs | null {
  const [start, times, every] = [startOf(course), timesOf(course), TryParseFloat(course.Course_Every, 0)]
  return start && times > 1 ? laterBy(start, every * (times - 1), course.Course_Every_Duration) : start
}

/** When the whole course is over. */
export function courseEnd(course: FeedingCourse): Dayjs | null {
  const start = startOf(course)
  return start && laterBy(start, TryParseFloat(course.Course_For, 0), course.Course_For_Duration)
}

/** Each time between two moments, however many there are before and after. */
export function timesBetween(course: FeedingCourse, from: Dayjs, to: Dayjs): Dayjs[] {
  const start = startOf(course)
  const count = Math.max(1, Math.ceil(rounded(timesOf(course))))
  const every = TryParseFloat(course.Course_Every, 0)
  if (!start) return []
  const found: Dayjs[] = []
  // A day is an hour longer at times.
  const passed = from.diff(start, 'minute') / minutes(every, course.Course_Every_Duration)
  for (let index = passed > 1 ? Math.floor(passed) - 1 : 0; index < count; index++) {
    const time = laterBy(start, every * index, course.Course_Every_Duration)
    if (!time.isBefore(to)) break
    if (!time.isBefore(from)) found.push(time)
  }
  return found
}

/** How long the same course is with this as its last day: everything up to that evening has been fed. */
export function endedOn(course: FeedingCourse, day: WallTime): Pick<FeedingCourse, 'Course_For' | 'Course_For_Duration'> {
  const { Course_For, Course_For_Duration, Course_Every_Duration: unit } = course
  const every = TryParseFloat(course.Course_Every, 0)
  const passed = unit === 'd' ? (calendarDays(chosenDay(course.Date), day) ?? 0) : (readDate(dayEnd(day))?.diff(course.Date, 'minute') ?? 0) / minutesIn[unit]
  const times = Math.max(0, Math.floor(passed / every)) + 1
  if (!(times < timesOf(course))) return { Course_For, Course_For_Duration }
  // No course is so many minutes long.
  return unit === 'm' ? { Course_For: (times * every) / minutesIn.h, Course_For_Duration: 'h' } : { Course_For: times * every, Course_For_Duration: unit }
}

/** "Heifers (12 animals)" */
export const groupLabel = ({ name, total }: FeedingRecord['ManagementGroups'][number]): string => `${name} (${counted(total || 0, 'Animals')})`

/** Who is fed, in short. */
export function feedingName({ Animals, ManagementGroups, FeedersCount }: Feeding): string {
  if (Animals.length + ManagementGroups.length > 1) return counted(FeedersCount, 'Animals')
  return [...Animals.map(animalName), ...ManagementGroups.map(groupLabel)].join('')
}

/** A feeding as a dialog edits it. */
export class Feeding extends Model implements FeedingRecord {
  Tamsel = ''
  ID = ''
  Name = ''
  Feed: FeedingRecord['Feed'] = null
  Animals: FeedingRecord['Animals'] = []
  ManagementGroups: FeedingRecord['ManagementGroups'] = []
  Quantity: number | string = ''
  Course_Every: number | string = 1
  Course_Every_Duration: FeedingRecord['Course_Every_Duration'] = 'd'
  Course_For: number | string = 1
  Course_For_Duration: FeedingRecord['Course_For_Duration'] = 'd'
  Date: UtcTime | '' = utcText(dayjs().startOf('day'))
  isMedicine = false
  Medicine: FeedingRecord['Medicine'] = null
  MedicineQuantity: number | string = ''
  Reason = ''
  ReasonId: string | null = null
  readonly PortionQty = derived(() => this.perAnimal(this.Quantity))
  readonly DurationQty = derived(() => this.perAnimal(this.TotalQuantity))
  readonly PortionMedQty = derived(() => (this.isMedicine ? this.perAnimal(this.MedicineQuantity) : 0))
  readonly DurationMedQty = derived(() => this.perAnimal(this.TotalMedicineQuantity))
  DateModified: UtcTime = utcText()
  readonly Recurrance = derived(() => timesOf(this))
  readonly TotalQuantity = derived(() => this.inAll(this.Quantity))
  readonly TotalMedicineQuantity = derived(() => (this.isMedicine ? this.inAll(this.MedicineQuantity) : 0))
  readonly FeedersCount = derived(() => this.Animals.length + this.ManagementGroups.reduce((sum, { total }) => sum + TryParseFloat(total, 0), 0))
  readonly EndDate = derived((): UtcTime | '' => {
    const last = lastTime(this)
    return last ? utcText(last) : ''
  })

  constructor(stored?: Partial<FeedingRecord> | null) {
    super()
    load(this, stored)
  }

  private inAll(quantity: number | string): number {
    return rounded(this.Recurrance * TryParseFloat(quantity, 0))
  }

  private perAnimal(quantity: number | string): number {
    return this.FeedersCount ? rounded(TryParseFloat(quantity, 0) / this.FeedersCount) : 0
  }
}
