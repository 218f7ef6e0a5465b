import { beforeEach, expect, it, vi } from 'vitest'
import { speaker } from './dialogs'
import { CurrentDateNotTaskDateWarning, entryState, openTask, setCurrentDateTime, updateCurrentDateTime } from './entryState'

const at = (day: number, time = '00:00') => `2027-03-0${day}T${time}:00.0000000`

beforeEach(() => {
  updateCurrentDateTime(null)
  openTask.now = () => ({ ScheduledStartDate: at(5, '09:30'), ActualStartDate: '' })
})

it('keeps the day that the user chose until it is forgotten', () => {
  setCurrentDateTime()
  expect([entryState.currentDateTime, entryState.currentDateTimeExact]).toEqual([at(5), at(5, '09:30')])

  for (const [chosen, day, exact] of [
    [at(5, '14:20'), at(5), at(5, '14:20')],
    [at(5), at(5), at(5, '14:20')],
    [at(6), at(6), at(6)],
    ['07-03-2027', at(7), at(7)],
    ['no date', at(7), at(7)],
    ['', '', ''],
  ] as const) {
    updateCurrentDateTime(chosen)
    setCurrentDateTime()
    expect([entryState.currentDateTime, entryState.currentDateTimeExact], chosen).toEqual([day, exact])
  }
})

it('goes with the clock on the day of the visit', () => {
  vi.useFakeTimers({ now: new Date(at(5, '13:40')), toFake: ['Date'] })
  setCurrentDateTime()
  vi.setSystemTime(new Date(at(5, '14:10')))
  setCurrentDateTime()
  expect([entryState.currentDateTime, entryState.currentDateTimeExact]).toEqual([at(5), at(5, '14:10')])
  updateCurrentDateTime(at(5, '09:00'))
  setCurrentDateTime()
  expect(entryState.currentDateTimeExact).toBe(at(5, '09:00'))
  vi.useRealTimers()
})

it('warns of every record on another day than the visit, also while the last warning shows', () => {
  const warnings: unknown[] = []
  speaker.toast = (kind, _text, again) => warnings.push([kind, again])
  openTask.now = () => ({ ScheduledStartDate: at(5), ActualStartDate: at(6, '08:00') })
  updateCurrentDateTime(at(6, '23:59'))
  CurrentDateNotTaskDateWarning.checkAndDisplay()
  expect(warnings).toEqual([])
  updateCurrentDateTime(at(5))
  CurrentDateNotTaskDateWarning.checkAndDisplay()
  CurrentDateNotTaskDateWarning.checkAndDisplay()
  expect(warnings).toEqual([['warning', true], ['warning', true]])
})
