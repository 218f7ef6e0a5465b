/*
 * Lays out the days on which something is due as one calendar section per month. `monthsOf`
 * indexes the days by their key and takes each month from its first seven characters; `weeksOf`
 * fills the grid from that same index, so both depend on the format in `dayKey`.
 */
import { dayjs, long } from '@/core/dates'
import { format } from '@/core/texts'
import type { PaperDay, Section } from '../documents/content'
import type { Inputs } from '../documents/kinds'
import { dayKey, type CalendarDay, type Due } from './calendar'

/** Whole weeks, each from Monday to Sunday. */
function weeksOf(month: string, due: ReadonlyMap<string, readonly Due[]>): PaperDay[][] {
  const first = dayjs(`${month}-01`)
  // `day()` is 0 on Sunday: a month that begins on a Wednesday goes back (3 + 6) % 7 = 2 days.
  const monday = first.subtract((first.day() + 6) % 7, 'day')
  // `diff` cuts off the unfinished last day, hence the added one: 2 + 31 = 33 days make 5 weeks.
  const count = Math.ceil(first.endOf('month').add(1, 'day').diff(monday, 'day') / 7)
  return Array.from({ length: count }, (_week, week) => Array.from({ length: 7 }, (_day, index): PaperDay => {
    const day = monday.add(7 * week + index, 'day')
    const key = day.format(dayKey)
    // Days outside the month still carry what is due.
    return { number: day.date(), date: long(key)!, isOutside: !key.startsWith(month), due: due.get(key) ?? [] }
  }))
}

/** A page for each month in which something is due. */
export function monthsOf(days: readonly CalendarDay[], { texts, locale }: Pick<Inputs, 'texts' | 'locale'>): Section[] {
  const due = new Map(days.map((one) => [one.day, one.due]))
  const named = (form: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(locale, form).format
  const [monthName, weekday] = [named({ month: 'long', year: 'numeric' }), named({ weekday: 'long' })]
  return [...new Set(days.map(({ day }) => day.slice(0, 7)))].map((month) => {
    const name = monthName(dayjs(`${month}-01`).toDate())
    return {
      kind: 'month',
      title: format(texts.FORMATO0FORMATCTreatmentCalendar, name),
      // 2024 began with a Monday.
      weekdays: Array.from({ length: 7 }, (_, index) => weekday(new Date(2024, 0, 1 + index))),
      weeks: weeksOf(month, due),
      addendum: {
        title: format(texts.FORMATO0FORMATCTreatmentCalendarAddendum, name),
        hint: texts.SeeAddendumForTreatments,
        animals: texts.FORMATO0FORMATCAnimals,
        columns: [texts.Time, texts.Treatment, texts.Dosage, texts.Animals],
      },
    }
  })
}
