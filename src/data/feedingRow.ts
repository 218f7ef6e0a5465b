import type { FeedingRecord } from './contract/farm'

export type FeedingCourse = Pick<FeedingRecord, 'Date' | 'Course_Every' | 'Course_Every_Duration' | 'Course_For' | 'Course_For_Duration'>

/** What the calendar shows of a feeding. Its record holds whole animals, hundreds of them at times. */
export interface FeedingLine extends FeedingCourse, Pick<FeedingRecord, 'Name' | 'Quantity'> {
  Feed: string
  Unit: string
  UnitId: string | null
  /** Empty without one. */
  Medicine: string
  /** By a medicine that is added, or one in the feed. */
  isMedicated: boolean
}

/** The columns that repeat parts of a feeding. */
export function feedingColumns(feeding: FeedingRecord): { Line: string } {
  const { Name, Date, Quantity, Feed, Medicine, isMedicine, Course_Every, Course_Every_Duration, Course_For, Course_For_Duration } = feeding
  const line: FeedingLine = {
    Name,
    Date,
    Quantity,
    Course_Every,
    Course_Every_Duration,
    Course_For,
    Course_For_Duration,
    Feed: Feed?.Name ?? '',
    Unit: Feed?.Unit ?? '',
    UnitId: Feed?.UnitId ?? null,
    Medicine: (isMedicine && Medicine?.Name) || '',
    isMedicated: !!isMedicine || !!Feed?.isMedicine,
  }
  return { Line: JSON.stringify(line) }
}
