import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { speaker, type ToastOffer } from '@/core/dialogs'
import { outlets } from '@/core/errors'
import { appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import type { AnimalRecord } from '@/data/contract/animals'
import { withDefaults, withKind, withProduct } from '@/logic/entries/herdVisit/templates'
import { updateLookup } from '@/models/clients/animals'
import type { StoredAnimal } from '@/models/entries/herdVisit/herdVisit'
import { FreshCow, VetTech_BCS, VetTech_Diagnosis } from '@/models/entries/herdVisit/herdVisitParts'
import { taskModel } from '@/models/tasks/current'
import { payloadOf } from '@/models/tasks/DataEntry'
import { changeHerdVisit, herdVisitEntries } from '@/models/tasks/herdVisitStore'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import './herdVisit'

const asked: string[] = []
let answers: number[] = []
/** What the last message offers. */
let offer: ToastOffer | undefined

beforeAll(async () => {
  await openApp({ currentPractice: 'P' })
  speaker.ask = async (text, buttons) => (asked.push([text, ...buttons].join(' | ')), answers.shift() ?? 0)
  speaker.toast = (_kind, _text, _again, offered) => void (offer = offered)
  outlets.showError = (text) => void asked.push(text)
  updateLookup(
    [1, 2, 3].map((number) => ({ ID: `a${number}`, ManagementID: String(number), AnimalID: `UK 1 70000${number}`, Groups: [] as string[] }) as AnimalRecord),
  )
  showScreens()
  Object.assign(layout, layoutFor(412, 915))
  await page.viewport(412, 915)
})

beforeEach(async () => {
  await appRouting.run('#nowhere')
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  asked.length = 0
  answers = []
})

const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).first())
const kind = (name: string) => userEvent.click(page.getByRole('group', { name: 'Data Selection' }).last().getByRole('button', { name }))
const choose = (...names: string[]) => changeHerdVisit(taskModel.value!, (visit) => names.reduce((now, name) => withKind(now, name)!, visit))

/** What is on disk of each cow. */
const stored = async (): Promise<StoredAnimal[]> =>
  herdVisitEntries((await _getTaskModel(taskModel.value!.getID()))!).map((entry) => payloadOf<StoredAnimal>(entry))

test('a protocol and two diagnoses as defaults: the visit opens after a restart, and a cow gets all of them by Save', async () => {
  const Protocols = [{
    ID: 'PR',
    Name: 'Ovsynch',
    Steps: [{ ID: 'S', Name: 'GnRH', StandardProductID: 'G', Volume: 2, Days: 0, Hours: 0, RouteID: 'IM', Route: 'Intramuscular', UnitID: 'ML', Unit: 'ml' }],
  }]
  await choose('FreshCow', 'Diagnosis')
  await changeHerdVisit(taskModel.value!, (visit) => withDefaults(visit, 'FreshCow', [new FreshCow({ Protocols, TreatmentProtocolIDs: ['PR'] } as never)]))
  await changeHerdVisit(
    taskModel.value!,
    (visit) => withDefaults(visit, 'VTDiagnosis', ['Lame', 'Thin'].map((vtDiagnosis) => new VetTech_Diagnosis({ vtDiagnosis }))),
  )
  taskModel.value = await _getTaskModel(taskModel.value!.getID())
  await appRouting.run('#VetTech')
  await tap('Record')
  await tap(/^1\s/)
  await tap('Save')
  await kind('Fresh Cow')
  await tap('Save')
  await tap('Next')
  await expect.poll(async () =>
    (await stored()).map((
      { FreshCow: [scan] = [], VTDiagnosis = [] },
    ) => [scan?.TreatmentProtocolIDs, VTDiagnosis.map(({ vtDiagnosis }) => vtDiagnosis).toSorted()])
  ).toEqual([[['PR'], ['Lame', 'Thin']]])
})

test('scores that were entered before a cow join the record that she has, and of two scores the user says which one holds', async () => {
  await choose('Body Condition', 'Ketosis Milk')
  await appRouting.run('#VetTech')
  await tap('Record')
  const scores = async () => (await stored()).map(({ Animal, VetTechBCS, KetoMilk }) => [Animal.ManagementID, VetTechBCS?.[0]?.Score, KetoMilk?.[0]?.Result])
  await tap(/^1\s/)
  await kind('Body Condition')
  await tap('2.0')
  await tap('Next')
  await expect.poll(scores).toEqual([['1', '2.0', undefined]])

  await tap('3.0')
  await kind('Ketosis Milk')
  await tap('200')
  answers = [-1, 1]
  await tap(/^1\s/)
  await expect.poll(() => asked).toEqual(['Body Condition Scoring for 1: which one holds? | Score: 2.0 | Score: 3.0'])
  await expect.element(page.getByRole('button', { name: '200', exact: true })).toHaveAttribute('aria-pressed', 'true')
  await tap(/^1\s/)
  await expect.poll(() => asked.length).toBe(2)
  await tap('Save')
  await expect.poll(scores).toEqual([['1', '3.0', '200']])
})

test('a default that stands on the screen is asked about by Save, and Next offers it afterwards', async () => {
  await choose('Body Condition', 'Ketosis Milk')
  await changeHerdVisit(taskModel.value!, (visit) => withDefaults(visit, 'VetTechBCS', [new VetTech_BCS({ Score: '3.0' })]))
  await appRouting.run('#VetTech')
  await tap('Record')
  const found = async () => (await stored()).map(({ Animal, VetTechBCS, KetoMilk }) => [Animal.ManagementID, VetTechBCS?.[0]?.Score, KetoMilk?.[0]?.Result])
  await tap(/^1\s/)
  await kind('Ketosis Milk')
  await tap('200')
  await tap('Next')
  await expect.poll(found).toEqual([['1', undefined, '200']])

  await tap(/^1\s/)
  await kind('Body Condition')
  // The first one belongs to the default alone.
  const save = page.getByRole('button', { name: 'Save', exact: true }).last()
  answers = [1]
  await userEvent.click(save)
  await expect.poll(() => asked).toEqual(["Body Condition Scoring for 1, too? | Record | Don't record"])
  await tap(/^1\s/)
  await kind('Body Condition')
  await userEvent.click(save)
  await expect.poll(found).toEqual([['1', '3.0', '200']])

  await tap(/^2\s/)
  await tap('Next')
  expect(await found()).toHaveLength(1)
  offer!.go()
  await expect.poll(found).toEqual([['1', '3.0', '200'], ['2', '3.0', undefined]])
})

test('a cow for whom an amount was typed has been treated', async () => {
  const product = { ID: 'M', Description: 'Meloxicam', ProductId: 'P', IsProduct: true, Quantity: '20', UnitID: 'ML', Outer: 'ml', IsTreated: false }
  await changeHerdVisit(taskModel.value!, (visit) => withProduct(visit, { ...product, OriginalIsTreated: false })!)
  await appRouting.run('#VetTech')
  await tap('Record')
  await tap(/^1\s/)
  await userEvent.fill(page.getByRole('textbox', { name: 'Quantity' }), '25')
  await tap('Next')
  await expect.poll(async () => (await stored()).map(({ Treatments: [given] = [] }) => [given?.IsTreated, given?.Quantity])).toEqual([[true, '25']])
})

test('a visit that was planned for some animals offers these first', async () => {
  const Animals = [{ UID: 'a2', ID: 'UK 1 700002', ManagementID: '2' }]
  await choose('Body Condition')
  await changeHerdVisit(taskModel.value!, (visit) => ({ ...visit, CustomGroups: [{ ID: 0, Name: 'Treated animals', Animals }] }))
  await appRouting.run('#VetTech')
  await tap('Record')
  const offered = (): string[] => [...document.querySelectorAll('.tiles .tile')].map(({ textContent }) => textContent.trim().slice(0, 1))
  await expect.poll(offered).toEqual(['2'])
})
