/*
 * Checks when a linked treatment follows the form it was added from, and when it keeps its own
 * animal, day and hour. Each case hands followingParent a task with a single child entry and reads
 * the first change; undefined means that the child is left alone. The clock is faked, because the
 * day on which an entry is made decides whether its hour counts as chosen.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { dataEntry, payloadOf } from '../tasks/DataEntry'
import type { Task } from '../tasks/Task'
import type { AnimalForm } from './AnimalForm'
import { followingParent } from './children'

const day = (date: number, time = '00:00') => `2027-05-${String(date).padStart(2, '0')}T${time}:00.0000000`
// Must come before the entry below is made: its 17:35 on the 10th then counts as chosen, not as
// the clock's, and timeOn keeps that hour.
vi.setSystemTime(new Date(day(14)))
afterEach(() => void vi.setSystemTime(new Date(day(14))))

const treatment = { UID: 'cow5', ID: 'UK 5', ManagementID: '5', EventDate: day(10, '17:35') }
const entry = dataEntry(37, { ...treatment, toPayload: () => JSON.stringify(treatment) }, 'child')
/**
 * The link holds the ID given to the entry above. The two cows differ, as after a correction in
 * the child alone.
 */
const score = { UID: 'cow1', ID: 'UK 1', ManagementID: '1', EventDate: day(10), ChildDataEntries: [{ Type: 37, DataEntryID: 'child' }] }

test.each(
  [
    ['stays where it was corrected to while the form keeps its cow', score, undefined],
    ['goes with the form to another cow', { ...score, UID: 'cow7', ID: 'UK 7' }, ['UK 7', day(10, '17:35')]],
    ['keeps its hour on another day', { ...score, EventDate: day(12) }, ['UK 5', day(12, '17:35')]],
  ] as const,
)('a treatment %s', (_, now, expected) => {
  const [change] = followingParent({ DataEntries: [entry] } as unknown as Task, { ...now, ChildDataEntries: [...now.ChildDataEntries] }, score)
  const payload = change?.after && payloadOf<AnimalForm>(change.after)
  expect(payload && [payload.ID, payload.EventDate]).toEqual(expected)
})

test.each([
  ['keeps its day when it became midnight before the form was saved', day(10, '23:55'), day(11), undefined],
  ['goes with the form to a day that was chosen after it, and counts from its end', day(10, '23:55'), day(8), day(8, '23:59')],
  ['comes back with the form from a day that was chosen before it', day(8, '16:20'), day(11), day(11, '16:20')],
])('a treatment that was added to a new form %s', (_, EventDate, now, expected) => {
  vi.setSystemTime(new Date(day(10, '23:56')))
  const added = dataEntry(37, { ...score, toPayload: () => JSON.stringify({ ...score, EventDate }) }, 'child')
  // The form is saved nine minutes later, on the next day. With no `before`, a form dated the 11th
  // counts as begun by the clock, one dated the 8th as chosen.
  vi.setSystemTime(new Date(day(11, '00:05')))
  const [change] = followingParent({ DataEntries: [added] } as unknown as Task, { ...score, EventDate: now })
  expect(change?.after && payloadOf<AnimalForm>(change.after).EventDate).toBe(expected)
})

test('a treatment goes by its own day where the form asks for one', () => {
  const follow = (treated: string) => {
    const [change] = followingParent({ DataEntries: [entry] } as unknown as Task, {
      ...score,
      UID: treatment.UID,
      ID: treatment.ID,
      EventDate: day(13),
      TREATMENT: { Date: treated },
    })
    return change?.after && payloadOf<AnimalForm>(change.after).EventDate
  }
  // The 10th is the child's own day, so nothing changes; an empty date falls back to the form's
  // 13th.
  expect([day(10), day(9), ''].map(follow)).toEqual([undefined, day(9, '17:35'), day(13, '17:35')])
})
