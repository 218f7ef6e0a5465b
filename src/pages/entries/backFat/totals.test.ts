/*
 * Checks that the totals cover only animals measured after `countAnew`, and follow later
 * corrections. The shared task model feeds them, so it has to be set first.
 */
import { expect, test } from 'vitest'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, type DataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { countAnew, totals } from './totals'

const measured = (ID: string, Score: string | null): DataEntry =>
  dataEntry(DataEntryFormTypes.BackFat, { UID: '', ID, toPayload: () => JSON.stringify({ Score }) }, ID)

test('what was measured since the screen was opened counts as it stands now', () => {
  const task = (taskModel.value = Object.assign(new Task(), { DataEntries: [measured('before', 'BELOW')] }))
  countAnew()
  const five = ['TARGET', 'TARGET', 'BELOW', null, 'ABOVE'].map((score, index) => measured(String(index), score))
  task.DataEntries = [...task.DataEntries, ...five]
  // 'before' was there already, and null falls into none of the three counts.
  expect(totals.value).toEqual({ Below: 1, Target: 2, Above: 1 })
  // Animal 4 moves from ABOVE to TARGET: 2 becomes 3, and 1 becomes 0.
  task.DataEntries = [...task.DataEntries.slice(0, -1), measured('4', 'TARGET')]
  expect(totals.value).toEqual({ Below: 1, Target: 3, Above: 0 })
})
