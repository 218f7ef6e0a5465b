import { reactive } from 'vue'
import { dayEnd, dayStart, localText, readDate, sameDay, type WallTime } from './dates'
import { toast } from './dialogs'
import { RecordError } from './errors'
import { emptyGuid } from './ids'
import { session } from './session'
import { res } from './texts'

/** What the forms of one visit share: the form that is open, the animal or group it is about, and the day it counts for. */
export const entryState = reactive({
  currentFormType: 0,
  currentFormName: '',
  /** The empty ID while no animal is chosen. */
  currentAnimalUID: emptyGuid(),
  currentAnimalID: null as string | null,
  currentGroup: null as string | null,
  /** The group's animals stand under the headings that it is divided by. */
  isCategorised: true,
  /** The start of the day; null until a form sets it, empty once the user has cleared it. */
  currentDateTime: null as WallTime | null,
  /** The same with the time of day. */
  currentDateTimeExact: null as WallTime | null,
})

/** Only what records more about the same animal keeps her for the next form. */
export const forgetAnimal = (): void => void Object.assign(entryState, { currentAnimalUID: emptyGuid(), currentAnimalID: null })

/** The day of the task that is open, if any; set by whoever opens tasks. */
export const visitOnScreen = { day: (): WallTime | null => null }

/** What the user has set: nothing, the hour of one record, or another day, which holds until today is chosen again. */
let chosen: 'nothing' | 'hour' | 'day' = 'nothing'

/** A new record begins: by the clock, past midnight too, unless the user has chosen another day. */
export function setCurrentDateTime(): void {
  if (chosen === 'day') return
  chosen = 'nothing'
  followClock()
}

function followClock(): void {
  if (chosen === 'nothing') setBoth(localText())
}

/** The date for a record that is saved now. A form may have lain open over midnight: what is given counts from the moment in which somebody says so. */
export function recordingDate(withTime: boolean): WallTime {
  followClock()
  return (withTime ? entryState.currentDateTimeExact : entryState.currentDateTime) ?? ''
}

function setBoth(exact: WallTime): void {
  entryState.currentDateTimeExact = exact
  entryState.currentDateTime = dayStart(exact)
}

/** Takes the day that the user chose, for the records after it too; null forgets it. A day without a time leaves the time known for that same day, or else counts from its end. `hasHour`: midnight is an hour like any other. */
export function updateCurrentDateTime(text?: WallTime | null, hasHour = false): void {
  if (!text) {
    chosen = text === '' ? 'day' : 'nothing'
    entryState.currentDateTime = entryState.currentDateTimeExact = text ?? null
    return
  }
  const date = readDate(text)
  if (!date) return void RecordError(`updateCurrentDateTime called with "${text}", which is no date`)
  const isDay = !hasHour && date.isSame(date.startOf('day'))
  const isToday = sameDay(text, localText())
  chosen = !isToday ? 'day' : isDay ? 'nothing' : 'hour'
  if (!isDay) setBoth(localText(date))
  else if (!sameDay(entryState.currentDateTimeExact, text)) setBoth(dayEnd(text)!)
  followClock()
}

/** Warns each time that something is recorded on a chosen day that isn't the task's. */
export const CurrentDateNotTaskDateWarning = {
  checkAndDisplay(): void {
    const day = visitOnScreen.day()
    if (day && chosen === 'day' && !sameDay(entryState.currentDateTimeExact, day))
      toast.again('warning', session.isBrisvo ? res.DateIsNotSetToTaskDate : res.DateIsNotSetToEventDate)
  },
}
