/*
 * Checks the date helpers by feeding them texts in stored, typed and zoned forms and comparing the
 * wall-time text, day count or words that come back. Expected values with a UTC input are in the
 * device's own zone, and they hold where that is UTC+1 in January and UTC+2 at the end of March.
 * One test replaces the clock, which is put back after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import {
  ageWords,
  chosenDay,
  dayjs,
  dayStart,
  localText,
  minusDays,
  minusMonths,
  readDate,
  sameDay,
  short,
  toServerString,
  tryConvertToServerString,
  typedDay,
  wholeDays,
} from './dates'

afterEach(() => vi.useRealTimers())

// `localText` writes three digits of milliseconds and appends four zeros, so 7 ms becomes
// `.0070000`.
test('dates are written as local wall time with seven fraction digits', () => {
  expect(localText(new Date(2010, 0, 1))).toBe('2010-01-01T00:00:00.0000000')
  expect(localText(new Date(2027, 11, 31, 23, 59, 58, 7))).toBe('2027-12-31T23:59:58.0070000')
})

// A day-first text is turned round before the check: `31-02-2027` becomes `2027-02-31`, and 31
// exceeds February's 28 days.
test.each([
  ['2027-03-05T14:20:01.1230000', '2027-03-05 14:20:01.123'],
  ['05-03-2027', '2027-03-05 00:00:00.000'],
  ['2027-03-05', '2027-03-05 00:00:00.000'],
  ['29/02/2028', '2028-02-29 00:00:00.000'],
  [dayjs('2027-03-05T14:20:01.123').toISOString(), '2027-03-05 14:20:01.123'],
  ['', undefined],
  ['yesterday', undefined],
  ['Lot 5', undefined],
  ['12', undefined],
  ['31-02-2027', undefined],
  ['2027-02-29T00:00:00.0000000', undefined],
  ['0001-01-01T00:00:00', undefined],
])('reads %s', (text, expected) => expect(readDate(text)?.format('YYYY-MM-DD HH:mm:ss.SSS')).toBe(expected))

// Both separators must be the same, which rules out `9/1-27`. A year has two or four digits: `27`
// becomes `2027`, while `202` gives null.
test.each([
  ['09/01/2027', '2027-01-09'],
  ['9.1.27', '2027-01-09'],
  ['9-1-2027', '2027-01-09'],
  ['9,1,2027', '2027-01-09'],
  ['2027-01-09', '2027-01-09'],
  ['31/02/2027', undefined],
  ['01/13/2027', undefined],
  ['9/1', undefined],
  ['9/1-27', undefined],
  ['9/1/202', undefined],
  ['09012027', undefined],
])('a typed %s', (text, day) => expect(typedDay(text)?.slice(0, 10)).toBe(day))

test('days are counted on the calendar, whatever the clocks do', () => {
  // Europe's clocks go forward in the night to 28 March 2027: that day has 23 hours.
  for (
    const [from, to, days] of [
      ['2027-03-27', '2027-03-29T00:00:00.0000000', 2],
      ['2027-03-27T12:00:00.0000000', '2027-03-28T11:59:00.0000000', 0],
      ['2027-03-29T00:00:00.0000000', '27-03-2027', -2],
      // Midnight here, the evening before in UTC.
      ['2027-03-28T22:00:00.000Z', '2027-03-30T00:00:00.0000000', 1],
      ['2027-03-27', '', null],
    ] as const
  ) expect(wholeDays(from, to), `${from} to ${to}`).toBe(days)
  expect(sameDay('2027-03-28T00:30:00.0000000', '28-03-2027')).toBe(true)
  expect(minusDays('2027-03-29T09:30:00.0000000', 1)).toBe('2027-03-28T09:30:00.0000000')
  expect(minusMonths('2027-03-31T09:30:00.0000000', 1)).toBe('2027-02-28T09:30:00.0000000')
  expect([dayStart('2027-03-28T09:30:00.0000000'), dayStart(null)]).toEqual(['2027-03-28T00:00:00.0000000', null])
  // Without the cut to day starts, 17 February to 5 March at 15:00 would be 16.6 days and round to
  // 17.
  expect([
    short('2027-03-05T23:59:00.0000000'),
    short('soon'),
    ageWords('2024-03-01', '05-03-2027'),
    ageWords('2027-02-17', '2027-03-05T15:00:00'),
    ageWords(null, '05-03-2027'),
  ]).toEqual(['05/03/27', null, '3 years', '16 days', null])
})

// A zoned time on a full minute gets 12 hours before the cut to its day: 11:00Z is noon on the 8th
// here, then midnight on the 9th. The last two rows must not get them, or they would land on the
// 10th.
test.each([
  ['2027-01-08T11:00:00.000Z', 'in Auckland'],
  ['2027-01-08T23:00:00.000Z', 'here'],
  ['2027-01-09T05:00:00.000Z', 'in New York'],
  ['2027-01-09T18:00:00.0000000', 'as text'],
  ['2027-01-09T15:20:11.123Z', 'with its hour'],
])('%s is the 9th, chosen %s', (date) => expect(chosenDay(date)).toBe('2027-01-09T00:00:00.0000000'))

test('the server keeps Dublin time, by the offsets of today', () => {
  // `toServerString` takes both offsets from the current time: 0 for Dublin less 60 for Paris
  // moves noon to 11:00.
  vi.useFakeTimers({ now: new Date('2027-01-15T12:00:00Z') })
  // In January Paris is an hour ahead, also for a date in July.
  expect(toServerString(dayjs('2027-07-01T12:00:00'), 'Europe/Paris')).toBe('2027-07-01T11:00:00.0000000')
  expect(toServerString(dayjs('2027-07-01T12:00:00'), 'Europe/Dublin')).toBe('2027-07-01T12:00:00.0000000')
  expect(tryConvertToServerString('')).toBeNull()
})
