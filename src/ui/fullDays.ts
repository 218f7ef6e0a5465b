import type { EventInput } from '@fullcalendar/vue3'
import { calendarDays, minusDays, type WallTime } from '@/core/dates'
import { compare, groupBy } from '@/core/values'

/** An event whose times are texts. */
interface TimedEvent extends EventInput {
  start: WallTime
  end?: WallTime
}

interface Days {
  start: WallTime
  end: WallTime
}

/** One entry for each of these days on which an event lasts. */
function daysOf(event: TimedEvent, shown: Days): TimedEvent[] {
  if (!event.end || event.end.slice(0, 10) <= event.start.slice(0, 10)) return [event]
  const start = event.start < shown.start ? shown.start : event.start
  const end = event.end > shown.end ? shown.end : event.end
  // What ends at midnight isn't there on the day that begins.
  const days = calendarDays(start, end)! + Number(end.slice(11) > '00:00:00.0000000')
  return Array.from({ length: days }, (_, day) => ({ ...event, start: minusDays(start, -day)!, end: undefined }))
}

const byPlace = (one: TimedEvent, other: TimedEvent): number => Number(!!other.isAway) - Number(!!one.isAway) || compare(one.start, other.start)

/**
 * What a month shows: the first entries of each day, and how many more there are. The library counts them too, but
 * lays out each one to do so: more than a thousand in a large practice, of which forty are seen.
 */
export const firstOfDays = (events: readonly EventInput[], shown: Days, rows: number): EventInput[] =>
  [...groupBy((events as TimedEvent[]).flatMap((event) => daysOf(event, shown)), ({ start }) => start.slice(0, 10))].flatMap(([day, all]) => {
    if (all.length <= rows) return all
    const first = all.sort(byPlace).slice(0, rows - 1)
    return [...first, { title: `+${all.length - first.length}`, start: `${day}T23:59:58`, end: `${day}T23:59:59`, className: 'more', isRest: true }]
  })
