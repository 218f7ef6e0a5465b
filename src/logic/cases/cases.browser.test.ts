/*
 * Checks that saves running at once store a single case and lose nothing typed in the meantime.
 */
import { beforeAll, expect, test } from 'vitest'
import { effectScope } from 'vue'
import { casesOf, unknownAnimal } from '@/models/cases/case'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp } from '../../../test/fixtures/app'
import { useCases } from './cases'

beforeAll(async () => {
  await openApp()
})

test('a case is noted once, however many taps save it, and keeps what is typed meanwhile', async () => {
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  const { edited, save, deliver } = effectScope().run(() => useCases(null))!
  Object.assign(edited.value!.pending, { OutCode: 'ZZ1', Animals: [{ ...unknownAnimal('Pen 1', ''), Sex: 'Female' }] })
  // Neither is awaited yet: deliver starts the save, and save joins the same promise.
  const saved = [deliver(true), save()]
  // By now store has taken its JSON copy of the case, so it notices this text afterwards and
  // carries it into the new draft.
  edited.value!.pending.CaseNotes = 'Since Monday'
  await Promise.all(saved)
  expect(edited.value!.pending).toMatchObject({ Name: 'Case 1', CaseNotes: 'Since Monday' })
  // Brings the late text into the stored case.
  await save()
  const stored = casesOf((await _getTaskModel(task.getID()))!)
  expect(stored).toMatchObject([{ Name: 'Case 1', CaseNotes: 'Since Monday' }])
  expect(stored).toHaveLength(1)
})
