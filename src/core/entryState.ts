import { reactive } from 'vue'
import { dayStart, localText, readDate, sameDay, type WallTime } from './dates'
import { toast } from './dialogs'
import { RecordError } from './errors'
import { emptyGuid } from './ids'
import { res } from './texts'

/** What the forms of one visit share: the form that is open, the animal or group it is about, and the day it counts for. */
export const entryState = reactive({
  currentFormType: 0,
  currentFormName: '',
  /** The empty ID while no animal is chosen. */
  currentAnimalUID: emptyGuid(),
  currentAnimalID: null as string | null,
  currentGroup: null as string | null,
  /** The start of the day; null until a form sets it, empty once the user has cleared it. */
  currentDateTime: null as WallTime | null,
  /** The same with the time of day. */
  currentDateTimeExact: null as WallTime | null,
})

interface Visit {
  ScheduledStartDate: WallTime
  /** Empty until the vet has arrived. */
  ActualStartDate: WallTime
}

/** The task that is open, if any; set by whoever opens tasks. */
export const openTask = { now: (): Visit | null => null }

/** Nobody has set the time: it goes with the clock. */
let isRunning = false

/**
 * Gives the forms of a visit their day, and each animal its time. What was chosen or cleared stays. On the day itself a
 * course counts from the hour at which it begins, not from the one for which the visit was planned.
 */
export function setCurrentDateTime(): void {
  if (entryState.currentDateTime !== null && !isRunning) return
  const planned = openTask.now()?.ScheduledStartDate
  isRunning = !planned || sameDay(planned, localText())
  setBoth(isRunning ? localText() : planned!)
}

function setBoth(exact: WallTime): void {
  entryState.currentDateTimeExact = exact
  entryState.currentDateTime = dayStart(exact)
}

/** Takes the day that the user chose. A day without a time leaves the time known for that same day. */
export function updateCurrentDateTime(text?: WallTime | null): void {
  isRunning = false
  if (!text) {
    entryState.currentDateTime = entryState.currentDateTimeExact = text ?? null
    return
  }
  const date = readDate(text)
  if (!date) return void RecordError(`updateCurrentDateTime called with "${text}", which is no date`)
  const isDay = date.isSame(date.startOf('day'))
  if (!isDay || !sameDay(entryState.currentDateTimeExact, text)) setBoth(localText(date))
}

/** Warns each time that something is recorded on another day than the task's. */
export const CurrentDateNotTaskDateWarning = {
  checkAndDisplay(): void {
    const task = openTask.now()
    if (task && !sameDay(entryState.currentDateTimeExact, task.ActualStartDate || task.ScheduledStartDate)) toast.again('warning', res.DateIsNotSetToTaskDate)
  },
}
