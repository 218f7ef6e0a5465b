/*
 * Runs lists of events through `firstOfDays` with room for two rows a day, and compares what is
 * left as short texts: the day of the month, then the title.
 */
import { expect, test } from 'vitest'
import { firstOfDays } from './fullDays'

/**
 * The end is the midnight after the last day on show: an event that lasts until 2099 is cut there
 * and stops at the 31st.
 */
const shown = { start: '2026-12-28T00:00:00.0000000', end: '2027-02-01T00:00:00.0000000' }
const at = (title: string, start: string, end?: string) => ({ title, start, end })

test.each([
  ['three visits, room for two', [at('10', '2027-01-05T10:00'), at('8', '2027-01-05T08:00'), at('9', '2027-01-05T09:00')], ['5 8', '5 +2']],
  ['as many as fit', [at('8', '2027-01-05T08:00'), at('9', '2027-01-05T09:00')], ['5 8', '5 9']],
  ['absent until midnight of the 7th', [{ ...at('Course', '2027-01-05T12:00', '2027-01-07T00:00'), isAway: true }], ['5 Course', '6 Course']],
  ['absent until noon of the 7th', [at('Course', '2027-01-05T12:00', '2027-01-07T12:00')], ['5 Course', '6 Course', '7 Course']],
  ['fed on the 5th and 6th', [at('Hay', '2027-01-05', '2027-01-07')], ['5 Hay', '6 Hay']],
  ['left for good', [at('Left', '2027-01-30T09:00', '2099-01-01T00:00')], ['30 Left', '31 Left']],
  [
    'absent before visits that began earlier',
    [at('8', '2027-01-05T08:00'), at('9', '2027-01-05T09:00'), { ...at('Course', '2027-01-05T12:00'), isAway: true }],
    ['5 Course', '5 +2'],
  ],
  ['an end before its start', [at('8', '2027-01-05T08:00', '2027-01-04T09:00')], ['5 8']],
])('a day of a month shows %s', (_, events, days) => {
  // The "+2" takes a row itself, so of three visits only one keeps its own.
  expect(firstOfDays(events, shown, 2).map(({ title, start }) => `${Number(String(start).slice(8, 10))} ${title}`)).toEqual(days)
})
