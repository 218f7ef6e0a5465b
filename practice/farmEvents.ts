/*
 * Turns calendar events into tasks, one for each start that they have. What vets send goes through
 * plannedFor, a farmer's own repeating task through repeatsOf; both let startsOf work out the
 * dates and planVisit build the tasks. The results are changes that the caller has to save, with
 * numbers that go on from what the store gives at that moment.
 */
import type { FarmEventRecord, TaskRecord } from '@/data/contract/tasks'
import { localText, readDate, type Dayjs } from '@/core/dates'
import { newGuid, sameId, upper } from '@/core/ids'
import { lengthOf } from '@/data/farmEvents'
import type { User } from './accounts'
import { clientsOf, forbid, nextNumber, planVisit, type Office } from './office'
import type { Change } from './store'

/** What vets put into their clients' calendars. One that comes again after a lost answer changes nothing. */
export function takeFarmEvents(office: Office, user: User, events: readonly FarmEventRecord[]): Change[] {
  const fresh = events.filter(({ ID }) => !office.store.get('farmEvent', ID))
  // Drawn once and counted on across all events: if it is 40, an event with three starts and one
  // with two get 40 to 44.
  const number = nextNumber(office.store)
  return [
    ...fresh.map((event): Change => ({ kind: 'farmEvent', id: event.ID, value: event, owner: user.id })),
    ...fresh.flatMap((event) => plannedFor(office, user, event)).map((task, index): Change => ({
      kind: 'task',
      id: task.Brisvo,
      value: { ...task, ID: number + index },
      owner: task.UserID,
    })),
  ]
}

/** The farmer finds it on each of its days. */
function plannedFor(office: Office, user: User, event: FarmEventRecord): TaskRecord[] {
  const client = clientsOf(office, user).find(({ ID }) => sameId(ID, event.ClientID))
  // The event itself is stored all the same, but no task comes of it.
  if (!client) return []
  const { Name: Title, Description: Notes, HoldingID, HoldingName, Alert, AlertType, AlertIncrement } = event
  const holding = HoldingID ? { HoldingID, HoldingName, HoldingIDs: [HoldingID] } : {}
  return startsOf(event).map((start) => {
    // The 0 only holds the place until the caller numbers all tasks together; the store files the
    // task under its new Brisvo.
    const own = { ID: 0, Brisvo: newGuid(), UserID: upper(client.UserID), ScheduledStartDate: localText(start), Title, Notes }
    return planVisit(user, client, { ...own, ...holding, ...lengthOf(event), Alert, AlertType, AlertIncrement })
  })
}

/** A farmer's own event comes again as well, from when the practice first hears that it does. */
export function repeatsOf(office: Office, user: User, changes: readonly Change[]): Change[] {
  const client = user.clientID && office.store.get('client', user.clientID)?.value
  // Skips as many numbers as there are changes, so that the copies can't collide with tasks
  // numbered in the same batch: 40 and three changes make 43 the first.
  const number = nextNumber(office.store) + changes.length
  const repeated = changes.flatMap((change) => {
    if (!client || change.kind !== 'task' || change.deleted) return []
    const task = change.value as TaskRecord & Recurring
    const before = office.store.get('task', change.id)?.value as Partial<Recurring> | undefined
    // Needs the store as it was before these changes. Once the stored task repeats, a later edit
    // makes no second set of copies.
    if (!task.Repeat || before?.Repeat) return []
    const { Title, Notes, Type, HoldingID, HoldingName, HoldingIDs, DurationType, DurationValue, Alert, AlertType, AlertIncrement } = task
    // Repeat and what belongs to it stay out, so that a copy doesn't start a series of its own.
    const fields = { Title, Notes, Type, HoldingID, HoldingName, HoldingIDs, DurationType, DurationValue, Alert, AlertType, AlertIncrement }
    // The first start is the task itself, which is already among the changes.
    return startsOf({ ...task, Start: task.ScheduledStartDate ?? '' }).slice(1).map((start) =>
      planVisit(user, client, { ...fields, ID: 0, Brisvo: newGuid(), ScheduledStartDate: localText(start) })
    )
  })
  return repeated.map((task, index) => ({ kind: 'task', id: task.Brisvo, value: { ...task, ID: number + index }, owner: user.id }))
}

type Recurring = Pick<FarmEventRecord, 'Start' | 'Repeat' | 'RecurrenceType' | 'RecurrenceIncrement' | 'Expiration'>

const units: Readonly<Record<string, 'day' | 'week' | 'month' | 'year'>> = { 1: 'day', 2: 'week', 3: 'month', 4: 'year' }
/** Every day of a year. */
const most = 366

/** Counted from the first one: the 31st comes back after a shorter month. */
function startsOf({ Start, Repeat, RecurrenceType, RecurrenceIncrement, Expiration }: Recurring): Dayjs[] {
  const first = readDate(Start)
  // Here the type is the count and the increment the unit: a type of 2 with an increment of 1
  // means every second day.
  const every = Number(RecurrenceType)
  const unit = units[RecurrenceIncrement]
  if (!first) return []
  // Negated so that NaN, from a type that isn't a number, also leaves just the first start.
  if (!Repeat || !unit || !(every >= 1)) return [first]
  const last = readDate(Expiration)?.endOf('day')
  const starts = Array.from({ length: most }, (_, time) => first.add(time * every, unit))
  // The first start stays even if the series expires before it. As the limit is the end of the
  // last day, a start at any hour of that day counts.
  return starts.filter((start, time) => !time || !start.isAfter(last))
}

/** Vets make them for all clients of the practice. */
export const forbidUnknownClients = (office: Office, user: User, events: readonly FarmEventRecord[]): void => {
  // Without events the lookup is spared, and the check below passes, since every holds for an
  // empty list.
  const clients = events.length ? clientsOf(office, user) : []
  forbid(events.every(({ ClientID }) => clients.some(({ ID }) => sameId(ID, ClientID))))
}
