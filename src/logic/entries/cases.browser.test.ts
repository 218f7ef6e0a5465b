/*
 * Runs the form for cases against a real store in the browser, to see that overlapping saves make
 * one case and lose no typing.
 */
import { beforeAll, expect, test } from 'vitest'
import { effectScope } from 'vue'
import { session } from '@/core/session'
import { _setRes } from '@/core/texts'
import { openStore } from '@/data/opening'
import { casesOf, unknownAnimal } from '@/models/cases/case'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { useCases } from './cases'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  await openStore('vet', () => {}, { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentUser: 'VET', isBrisvo: true })
})

test('a case is noted once, however many taps save it, and keeps what is typed meanwhile', async () => {
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  // The form is used without a component, so it gets a scope for its watchers and computed values.
  const { edited, save, deliver } = effectScope().run(() => useCases(null))!
  Object.assign(edited.value!.pending, { OutCode: 'ZZ1', Animals: [{ ...unknownAnimal('Pen 1', ''), Sex: 'Female' }] })
  // Neither is awaited yet: both are under way when the notes are typed on the next line.
  const saved = [deliver(true), save()]
  edited.value!.pending.CaseNotes = 'Since Monday'
  await Promise.all(saved)
  expect(edited.value!.pending).toMatchObject({ Name: 'Case 1', CaseNotes: 'Since Monday' })
  // Stores the notes typed meanwhile. It has to update the same case, so exactly one is read back
  // from the store.
  await save()
  const stored = casesOf((await _getTaskModel(task.getID()))!)
  expect(stored).toMatchObject([{ Name: 'Case 1', CaseNotes: 'Since Monday' }])
  expect(stored).toHaveLength(1)
})
