/*
 * Checks in the stored visit that an edit reaches the case it was typed for, even when another one
 * is open by then.
 */
import { beforeAll, expect, test } from 'vitest'
import { effectScope } from 'vue'
import { bookOf } from '@/models/caseBook/case'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp } from '../../../test/fixtures/app'
import { useCaseBook } from './caseBook'

beforeAll(async () => {
  await openApp()
})

test('a text that is told once another case is open stays with its own, whether that was stored or not', async () => {
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  // The scope owns the computed values, as no component is there to do so.
  const { one, open, begin, change } = effectScope().run(() => useCaseBook(null))!
  await change((now) => ({ ...now, Name: 'Scour' }))
  const scour = one.value!
  begin()
  const fresh = one.value!
  open(scour.ID)
  // The new case is not stored yet: this edit stores it, and the other one stays open.
  await change((now) => ({ ...now, Name: 'Cough' }), fresh)
  expect(one.value).toBe(scour)
  open(fresh.ID)
  // Now the reverse, with a case that is already stored.
  await change((now) => ({ ...now, Notes: 'Since Monday' }), scour)
  expect(one.value!.Name).toBe('Cough')
  const stored = bookOf((await _getTaskModel(task.getID()))!)
  expect(stored.map(({ Name, Notes }) => [Name, Notes])).toEqual([['Scour', 'Since Monday'], ['Cough', '']])
})
