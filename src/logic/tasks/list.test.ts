/*
 * Pins down which tasks the list shows, which start a tapped day proposes, and which visit is
 * named as the next step. Plain task lines with a few fields changed go in along with a fixed
 * `now`, so the results don't depend on the clock. Tasks are recognised by their keys, joined by
 * blanks in the order in which they come back.
 */
import { expect, test } from 'vitest'
import { dayjs } from '@/core/dates'
import type { TaskLine } from '@/data/tasks'
import { TaskCats } from '@/static/tasks'
import { proposedStart } from './calendar'
import { filterTasks } from './list'
import { nextTask } from './overview'

/**
 * Dates are compared to the minute: despite the 20 seconds, a task due at 14:37 is neither late
 * nor still to come.
 */
const now = '2027-01-05T14:37:20.0000000'
const at = (time: string, day = '05') => `2027-01-${day}T${time}:00.0000000`
const counts = { _DataEntries: 0, _VetTech: 0, _ExamTreat: 0, _SyndromicCases: 0, _Udder: 0, _LabTest: 0, _DeliveryNotes: 0, _NewDeliveryNotes: 0 }

const line = (key: string, fields: Partial<TaskLine> = {}): TaskLine =>
  ({
    key,
    ID: 1,
    Brisvo: key,
    ClientName: null,
    Title: key,
    ClientAddress: null,
    ScheduledStartDate: at('09:00'),
    ActualStartDate: '',
    ActualFinishDate: '',
    DurationType: 2,
    DurationValue: 1,
    Unscheduled: false,
    Complete: false,
    IsServerCompletePending: false,
    SyncDate: null,
    counts,
    ...fields,
  }) as unknown as TaskLine

const keys = (tasks: readonly TaskLine[]) => tasks.map(({ key }) => key).join(' ')

test('categories, words and order narrow the list', () => {
  const castle = { Phone: '', Line1: 'Castle Hill', Postcode: 'ZZ2 6DL', Latitude: '', Longitude: '' }
  // Planned for the 1st but due on the 5th: the due date is what counts for Today, for lateness
  // and for the order.
  const errand = (due: string) => ({ Unscheduled: true, OverdueDateTime: due, ScheduledStartDate: at('09:00', '01') })
  const tasks = [
    line('missed', { ScheduledStartDate: at('09:00', '04') }),
    line('done', { Complete: true, SyncDate: now, ClientName: 'BYRNE Ann' }),
    line('late', { ...errand(at('14:36')), client: { ...castle, Postcode: '1234 AB' } }),
    line('now', errand(at('14:37'))),
    line('soon', { ...errand(at('14:38')), ClientAddress: 'Byrne’s Lane', client: castle }),
    line('scored', { ScheduledStartDate: at('09:00', '06'), counts: { ...counts, _ExamTreat: 1 } }),
  ]
  const narrowed = (TaskCat: number, TaskKeywords = '', TaskOrder: 'Asc' | 'Desc' = 'Asc') =>
    keys(filterTasks(tasks, { TaskCat, TaskKeywords, TaskOrder }, now))
  expect(narrowed(TaskCats.All)).toBe('missed done late now soon scored')
  expect(narrowed(TaskCats.All, '', 'Desc')).toBe('scored soon now late done missed')
  expect(narrowed(TaskCats.Today)).toBe('done late now soon')
  expect(narrowed(TaskCats.Overdue)).toBe('missed late')
  expect(narrowed(TaskCats.Unscheduled)).toBe('soon')
  expect(narrowed(TaskCats.DataEntries)).toBe('scored')
  expect(narrowed(TaskCats.NotSynced)).toBe('missed late now soon scored')
  expect(narrowed(TaskCats.All, 'byrne')).toBe('done soon')
  // The typed blank counts: with it the words are found in BYRNE Ann, but not in Byrne’s Lane.
  expect(narrowed(TaskCats.All, 'byrne ')).toBe('done')
  // What may be a postcode is compared without blanks on both sides, so zz26dl finds ZZ2 6DL.
  expect(['zz26dl', 'ZZ2 6D', '1234 ab'].map((typed) => narrowed(TaskCats.All, typed))).toEqual(['soon', 'soon', 'late'])
})

test('a tapped day proposes now if it is today, else nine o’clock', () => {
  const proposed = (day: string) => proposedStart(dayjs(day).toDate(), dayjs(now))
  // Summer time begins in Europe on 28 March 2027, where nine hours after midnight would read
  // 10:00; nine o'clock is expected all the same.
  expect([proposed('2027-01-05'), proposed('2027-01-06'), proposed('2027-03-28')]).toEqual([at('14:37'), at('09:00', '06'), '2027-03-28T09:00:00.0000000'])
})

test('the next step is the visit that the vet is at, then the first whose time is not over, then another day’s', () => {
  const coming = line('tomorrow', { ScheduledStartDate: at('09:00', '06') })
  const next = (...today: TaskLine[]) => nextTask({ today, coming, overdue: [] }, dayjs(now))?.key
  const [missed, due] = [line('missed', { ScheduledStartDate: at('11:00') }), line('due', { ScheduledStartDate: at('14:00') })]
  const visited = (key: string, ActualStartDate: string, fields = {}) => line(key, { ActualStartDate, ...fields })
  // At 14:37 the visit of 11:00 is over, that of 14:00 still running and that of 16:00 ahead.
  expect(next(missed, due, line('later', { ScheduledStartDate: at('16:00') }))).toBe('due')
  // Of two visits begun and not finished, the one begun last wins, even over one that is due now.
  expect(next(visited('first', at('09:00')), visited('second', at('12:00')), due)).toBe('second')
  expect(next(visited('left', at('09:00'), { ActualFinishDate: at('10:00') }), visited('done', at('12:00'), { Complete: true }), due)).toBe('due')
  expect(next(missed)).toBe('tomorrow')
  const [planned, arrived] = [{ ScheduledStartDate: at('23:30', '04'), DurationType: 2, DurationValue: 1 }, { ActualStartDate: at('23:30', '04') }]
  const nextAt = (time: string, fields: object) => nextTask({ today: [due], coming, overdue: [line('night', { ...planned, ...fields })] }, dayjs(at(time)))?.key
  // A visit begun at 23:30 the evening before still counts at 00:05 and 04:00, but by 07:00 it
  // gives way to today's plan.
  expect([nextAt('00:05', arrived), nextAt('04:00', arrived), nextAt('07:00', arrived)]).toEqual(['night', 'night', 'due'])
  // Without an arrival the planned time decides: the call of 23:30 is still running at 00:05 and
  // over by 04:00.
  expect([nextAt('00:05', {}), nextAt('04:00', {})], 'a call that is due at midnight').toEqual(['night', 'due'])
})
