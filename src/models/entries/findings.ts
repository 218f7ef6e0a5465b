import { readDate, sameDay, type WallTime } from '@/core/dates'
import type { BreedingEventType } from '@/static/breeding'

/** A breeding event and what a report tells of it, whichever form recorded it. */
export interface BreedingEvent {
  ManagementID: string
  ID: string
  /** The day on which it was recorded. */
  EventDate: WallTime
  Type: BreedingEventType
  Date: WallTime
  /** The body condition score on its day. */
  BCS: string
  Comment: string
  /** Missing where the form doesn't ask, empty where nobody knew. */
  CalvingCode?: string
  CowHealth?: string
  CalfHealth?: string
  Method?: string
  BullName?: string
}

/** What the forms that only note dates have in common. */
interface Examined {
  ManagementID: string
  ID: string
  EventDate: WallTime
  BCS: string | null
  Comments: string
}

type Dates = Partial<Record<BreedingEventType, readonly WallTime[]>>

/** Events of which a form knows the dates alone. Its score and its comment tell of the day on which they were written. */
export const eventsOnDates = ({ ManagementID, ID, EventDate, BCS, Comments }: Examined, dates: Dates): BreedingEvent[] =>
  (Object.entries(dates) as [BreedingEventType, readonly WallTime[] | undefined][]).flatMap(([Type, days = []]) =>
    days.filter(readDate).map((Date) => {
      const isToday = sameDay(Date, EventDate)
      return { ManagementID, ID, EventDate, Type, Date, BCS: (isToday && BCS) || '', Comment: isToday ? Comments : '' }
    }))

/** The calvings and services in a pregnancy scan. Its heats are what the cow was scanned for, not news. */
export const scanEvents = (scan: Examined & { CalvingDates: readonly WallTime[]; ServiceDates: readonly WallTime[] }): BreedingEvent[] =>
  eventsOnDates(scan, { Calving: scan.CalvingDates, Service: scan.ServiceDates })
