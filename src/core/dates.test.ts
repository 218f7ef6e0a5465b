import { afterEach, expect, test, vi } from 'vitest'
import { dayjs, daysBetween, localText, readDate, sameDay, toServerString, tryConvertToServerString } from './dates'

afterEach(() => vi.useRealTimers())

test('dates are written as local wall time with seven fraction digits', () => {
  expect(localText(new Date(2010, 0, 1))).toBe('2010-01-01T00:00:00.0000000')
  expect(localText(new Date(2027, 11, 31, 23, 59, 58, 7))).toBe('2027-12-31T23:59:58.0070000')
})

test.each([
  ['2027-03-05T14:20:01.1230000', '2027-03-05 14:20:01.123'],
  ['05-03-2027', '2027-03-05 00:00:00.000'],
  ['2027-03-05', '2027-03-05 00:00:00.000'],
  [dayjs('2027-03-05T14:20:01.123').toISOString(), '2027-03-05 14:20:01.123'],
  ['', undefined],
  ['yesterday', undefined],
])('reads %s', (text, expected) => expect(readDate(text)?.format('YYYY-MM-DD HH:mm:ss.SSS')).toBe(expected))

test('whole days survive the clock change', () => {
  // Europe's clocks go forward in the night to 28 March 2027: that day has 23 hours.
  expect(daysBetween('2027-03-27T00:00:00.0000000', '2027-03-29T00:00:00.0000000')).toBe(2)
  expect(daysBetween('2027-03-27T12:00:00.0000000', '2027-03-28T11:59:00.0000000')).toBe(0)
  expect(sameDay('2027-03-28T00:30:00.0000000', '28-03-2027')).toBe(true)
})

test('the server keeps Dublin time, by the offsets of today', () => {
  vi.useFakeTimers({ now: new Date('2027-01-15T12:00:00Z') })
  // In January Paris is an hour ahead, also for a date in July.
  expect(toServerString(dayjs('2027-07-01T12:00:00'), 'Europe/Paris')).toBe('2027-07-01T11:00:00.0000000')
  expect(toServerString(dayjs('2027-07-01T12:00:00'), 'Europe/Dublin')).toBe('2027-07-01T12:00:00.0000000')
  expect(tryConvertToServerString('')).toBeNull()
})
