/*
 * Runs the named selections of a herd visit against the opened app, with tasks that are added to
 * the store and read back from it. The first test carries a selection from the visit that saved it
 * to a second one, changes it there and leaves it, so its steps depend on their order. The second
 * test checks that groups set before a task is added are kept with it.
 */
import { beforeAll, expect, test } from 'vitest'
import { speaker } from '@/core/dialogs'
import { VetTech_KetoBlood } from '@/models/entries/herdVisit/herdVisitParts'
import { newHerdVisit } from '@/models/tasks/herdVisit'
import { changeHerdVisit } from '@/models/tasks/herdVisitStore'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp } from '../../../../test/fixtures/app'
import { defaultsOf, useTemplates, withDefaults, withKind } from './templates'

beforeAll(async () => {
  await openApp({ currentPractice: 'P' })
})

async function visit(): Promise<Task> {
  const task = new Task()
  await addTask(task)
  return (await _getTaskModel(task.getID()))!
}

test('a selection with its defaults serves on every visit, and no change of it is lost unasked', async () => {
  const first = await visit()
  await changeHerdVisit(first, (now) => withKind(now, 'Ketosis Blood')!)
  await changeHerdVisit(first, (now) => withDefaults(now, 'KetoBlood', [new VetTech_KetoBlood({ Threshold: '1.2', BHBA: '1.3' })]))
  const one = useTemplates(first)
  expect(await one.save(), 'without a name').toBe(false)
  one.name.value = 'Fresh cows'
  expect(await one.save()).toBe(true)

  const second = await visit()
  const other = useTemplates(second)
  await other.load()
  // Scanning becomes the visit's own selection. With no template in use yet, choosing one asks
  // nothing and sets Scanning aside as OwnTemplate.
  await changeHerdVisit(second, (now) => withKind(now, 'Scanning')!)
  await other.choose(other.saved.value[0]!.ID)
  const again = (await _getTaskModel(second.getID()))!
  expect(again.HerdVisit.TaskTemplate.TechSelectionGroup).toEqual(['Ketosis Blood'])
  expect(defaultsOf(again.HerdVisit, 'KetoBlood')).toMatchObject([{ Threshold: '1.2', BHBA: '1.3' }])

  await changeHerdVisit(second, (now) => withKind(now, 'Mobility')!)
  expect(await other.saveAsNew(), 'under the same name').toBe(false)
  const asked: string[] = []
  // 0 is the place of Yes among the answers, so Mobility is stored under the template's existing
  // ID before Scanning comes back.
  speaker.ask = async (text) => (asked.push(text), 0)
  await other.choose(null)
  expect([asked, second.HerdVisit.TaskTemplate.TechSelectionGroup]).toEqual([['Do you wish to save changes to the template Fresh cows?'], ['Scanning']])
  // One entry with both kinds shows that the template was replaced, not added a second time.
  expect(other.saved.value.map(({ TechSelectionGroup }) => TechSelectionGroup)).toEqual([['Ketosis Blood', 'Mobility']])
})

test('a visit that follows another one knows its animals from the moment in which it is planned', async () => {
  const Animals = [{ UID: 'A1', ID: 'UK 1', ManagementID: '1' }]
  const planned = Object.assign(new Task(), { HerdVisit: newHerdVisit({ CustomGroups: [{ ID: 0, Name: 'Treated animals', Animals }] }) })
  await addTask(planned)
  expect((await _getTaskModel(planned.getID()))!.HerdVisit.CustomGroups).toEqual([{ ID: 0, Name: 'Treated animals', Animals }])
})
