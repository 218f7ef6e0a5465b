/*
 * Pins down which day visitDate gives a visit, with the clock stopped on 9 January 2027. Each row
 * lays its own fields over an empty visit, so a result can come only from those fields or from the
 * clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DataEntryFormTypes as forms } from '@/static/forms'
import { visitDate, type RecordedVisit } from './state'

const on = (day: number, hour = 9) => `2027-01-${String(day).padStart(2, '0')}T${String(hour).padStart(2, '0')}:00:00.0000000`
const entry = (EventDate: string, DataEntryType: number = forms.BCS, written = on(8)) => ({
  DataEntryType,
  DateTimeStamp: written,
  Payload: JSON.stringify({ EventDate }),
})

beforeEach(() => void vi.useFakeTimers({ now: new Date(on(9).slice(0, 19)) }))
afterEach(() => void vi.useRealTimers())

// The disease of the 2nd counts only where the visit was planned for that same day; planned for
// the 7th, it is passed over and the entry's own stamp, the 8th, is used. An event on the 20th
// lies after that stamp, so the 8th wins again.
test.each<[string, Partial<RecordedVisit>, string]>([
  ['somebody arrived, whatever was recorded', { ActualStartDate: on(5, 22), DataEntries: [entry(on(6))] }, on(5, 22)],
  ['written down in December, done on the 6th', { Unscheduled: true, ScheduledStartDate: '2026-12-23T10:00:00.0000000', DataEntries: [entry(on(6))] }, on(6)],
  ['planned for the evening, done the next morning', { ScheduledStartDate: on(5, 22), DataEntries: [entry(on(6))] }, on(6)],
  ['a disease had been seen before the visit', { DataEntries: [entry(on(2), forms.SyndromicSurveillance), entry(on(6))] }, on(6)],
  ['nothing but that disease', { ScheduledStartDate: on(7), DataEntries: [entry(on(2), forms.SyndromicSurveillance)] }, on(8)],
  ['that disease, written up later', { ScheduledStartDate: on(2), DataEntries: [entry(on(2), forms.SyndromicSurveillance)] }, on(2)],
  ['planned on it for later', { DataEntries: [entry(on(20))] }, on(8)],
  ['a product added by hand', { ScheduledStartDate: on(5, 22), Note: { Products: [{ CreatedDate: new Date('2027-01-06T09:00').toISOString() }] } }, on(6)],
  ['nothing at all', { ScheduledStartDate: on(5) }, on(9)],
])('a visit has its day: %s', (_, visit, day) => expect(visitDate({ DataEntries: [], Note: null, ...visit })).toBe(day))
