/*
 * Checks which day and time a new record gets from the state shared by the forms: the clock's or
 * the user's. Each test starts on 5 March 2027 at 13:40 with no choice made. The choice outlives a
 * test in its module, so it is reset before each one, and the tests then move the clock between
 * calls.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { speaker } from './dialogs'
import { CurrentDateNotTaskDateWarning, entryState, visitOnScreen, recordingDate, setCurrentDateTime, updateCurrentDateTime } from './entryState'

const at = (day: number, time = '00:00') => `2027-03-0${day}T${time}:00.0000000`
const shared = () => [entryState.currentDateTime, entryState.currentDateTimeExact]

beforeEach(() => {
  // Only `Date` is faked; timers and promises run as usual.
  vi.useFakeTimers({ now: new Date(at(5, '13:40')), toFake: ['Date'] })
  updateCurrentDateTime(null)
  visitOnScreen.day = () => at(1, '09:30')
})
afterEach(() => void vi.useRealTimers())

it('goes by the clock, past midnight too, whatever was planned', () => {
  setCurrentDateTime()
  expect(shared()).toEqual([at(5), at(5, '13:40')])
  // No second `setCurrentDateTime` follows: `recordingDate` must read the clock again by itself.
  vi.setSystemTime(new Date(at(6, '00:10')))
  // The form has lain open since.
  expect([recordingDate(true), recordingDate(false)]).toEqual([at(6, '00:10'), at(6)])
})

// Each item of `chosen` is one call, and a nested list also passes `hasHour`. After "03-03-2027",
// a day without a time, 23:59 of that day counts, and "no date" leaves it so. 09:00 today holds
// for one record, then the clock's 14:00 returns.
it.each([
  { chosen: [at(4, '14:20')], record: at(4, '14:20'), next: at(4, '14:20') },
  { chosen: [at(4, '14:20'), at(4)], record: at(4, '14:20'), next: at(4, '14:20') },
  { chosen: ['03-03-2027', 'no date'], record: at(3, '23:59'), next: at(3, '23:59') },
  { chosen: [at(4, '14:20'), at(5)], record: at(5, '13:50'), next: at(5, '14:00') },
  { chosen: [at(5, '09:00')], record: at(5, '09:00'), next: at(5, '14:00') },
  { chosen: [[at(5), true]], record: at(5), next: at(5, '14:00') },
  { chosen: [''], record: '', next: '' },
  { chosen: [at(4), null], record: at(5, '13:50'), next: at(5, '14:00') },
])('after $chosen a record counts for $record, the one after it for $next', ({ chosen, record, next }) => {
  setCurrentDateTime()
  for (const one of chosen) updateCurrentDateTime(...[one].flat() as [string | null, boolean?])
  vi.setSystemTime(new Date(at(5, '13:50')))
  expect(recordingDate(true)).toBe(record)
  vi.setSystemTime(new Date(at(5, '14:00')))
  setCurrentDateTime()
  expect(entryState.currentDateTimeExact).toBe(next)
})

it('warns of every record on a chosen day that isn’t the visit’s, also while the last warning shows', () => {
  const warnings: unknown[] = []
  speaker.toast = (kind, _text, again) => warnings.push([kind, again])
  setCurrentDateTime()
  // Silent although 5 March isn't the visit's day, since nobody chose it.
  CurrentDateNotTaskDateWarning.checkAndDisplay()
  updateCurrentDateTime(at(1, '23:59'))
  CurrentDateNotTaskDateWarning.checkAndDisplay()
  expect(warnings).toEqual([])
  updateCurrentDateTime(at(2))
  CurrentDateNotTaskDateWarning.checkAndDisplay()
  CurrentDateNotTaskDateWarning.checkAndDisplay()
  expect(warnings).toEqual([['warning', true], ['warning', true]])
})
