/*
 * Mounts the treatment lines and the protocol fields by themselves, without page, route or dialog,
 * and compares the record they edit with what was tapped. `record` and `problems` feed both
 * components; before each test a new task and a new record replace the old ones, while the app and
 * its libraries are set up once. Nothing is saved here, so a test that wants to see messages works
 * out the record's problems and hands them in itself.
 */
import { Quasar } from 'quasar'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { createApp, h, shallowRef } from 'vue'
import { localText } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import type { Problems } from '@/core/editing'
import { staticData, type LibraryName } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { BatchHistory } from '@/data/tables'
import { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { taskModel } from '@/models/tasks/current'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { DataEntryFormTypes } from '@/static/forms'
import { openApp } from '../../../../test/fixtures/app'
import './diagnosisTreatments'
import ProtocolFields from '@/pages/treatments/ProtocolFields.vue'
import TreatmentLines from './TreatmentLines.vue'

const ml = { ID: 'U-ML', Name: 'ml' }
const muscle = { ID: 'R-IM', Name: 'Intramuscular' }
const product = (name: string, more = {}) => ({
  productId: name.toUpperCase(),
  itemName: name,
  StandardUnitId: ml.ID,
  withdrawalMeat: '28',
  withdrawalMilk: '72',
  ...more,
})
const step = (Days: number) => ({
  ID: `S${Days}`,
  Days,
  Hours: 0,
  StandardProductID: 'OXYTOCIN',
  Name: '',
  Volume: 2,
  UnitID: ml.ID,
  RouteID: muscle.ID,
  StepApplicationNo: Days,
  Dispensed: null,
})

/**
 * Shallow refs notice a new value but no change inside it, so the next animal and new problems are
 * given as whole new objects.
 */
const record = shallowRef(new DiagnosisTreatment())
const problems = shallowRef<Problems>({})
const line = () => record.value.MultiTreatments[0]!

beforeAll(async () => {
  await openApp()
  viewModel.FullName = 'Ana Vet'
  speaker.ask = async () => 0
  // The two products that the tests name stand behind 20,000 others, so searching and choosing run
  // on a list of that length.
  const lists: Partial<Record<LibraryName, object[]>> = {
    StandardProducts_Library: [
      ...Array.from({ length: 20_000 }, (_, index) => product(`Other ${index}`)),
      product('Oxytocin', { withdrawalMeat: '0', withdrawalMilk: '0' }),
      product('Penicillin'),
    ],
    Units: [ml, { ID: 'U-TUBE', Name: 'tube' }],
    Route: [muscle, { ID: 'R-SC', Name: 'Subcutaneous' }],
    LabTest_Protocols: [{ ID: 'G', Key: 'Fertility', Name: 'Fertility', Protocols: [{ ID: 'P', Name: 'Heat', IsArchived: false, Steps: [step(0), step(2)] }] }],
  }
  for (const [name, entries] of Object.entries(lists)) mapLibrary(staticData[name as LibraryName], entries)
  createApp({
    render: () => h('div', { class: 'screen' }, [
      h(TreatmentLines, { record: record.value, problems: problems.value }),
      h(ProtocolFields, {
        protocols: record.value.Protocols,
        host: { delay: 0, EventDate: record.value.EventDate },
        problems: problems.value,
        onChoose: (ids: string[]) => record.value.chooseProtocols(ids),
      }),
    ]),
  }).use(Quasar, {}).mount(document.body.appendChild(document.createElement('div')))
})

/**
 * Fixed at ten o'clock so that times are predictable: the second step of a course every 8 hours is
 * at 18:00, which a test looks for by its text.
 */
const today = localText(new Date(new Date().setHours(10, 0, 0, 0)))
const nextAnimal = (): void => {
  record.value = new DiagnosisTreatment({ ID: 'UK 1', EventDate: today })
  problems.value = {}
}
beforeEach(() => {
  taskModel.value = new Task()
  nextAnimal()
})

const field = (name: string) => page.getByLabelText(name, { exact: true }).first()
/** Opens one. */
const list = (name: string) => userEvent.click(field(name).element().closest('.q-field')!)
const tap = (text: string | RegExp) => userEvent.click(page.getByText(text, { exact: true }).first())
const button = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).first())
const option = (name: string | RegExp) => userEvent.click(page.getByRole('option', { name }).first())

async function givePenicillin(): Promise<void> {
  await userEvent.fill(field('Product'), 'peni')
  await option('Penicillin')
  // The dose is typed without another tap.
  await userEvent.keyboard('20')
}

test('a product brings unit and periods, and clearing it takes them away', async () => {
  await givePenicillin()
  await expect.element(page.getByText('Meat: 28 days · Milk: 72 hours')).toBeVisible()
  // The typed 20 arrives as a number, and the unit is the library's entry, locked while the
  // product brings it. Clearing gives empty texts for dose and periods, but no unit at all.
  expect([line().Quantity, line().Units, line().isUnitLocked]).toEqual([20, ml, true])
  await button('Clear')
  expect([line().Quantity, line().Units, line().WithdrawalMeat, line().WithdrawalMilk]).toEqual(['', undefined, '', ''])
})

test('a course has its steps, whose values go to the later ones; the next animal gets the same by one tap', async () => {
  await BatchHistory.put(['VET', 'PENICILLIN', 'A1', '2099-01-31', today])
  await givePenicillin()
  await list('Route')
  await option('Intramuscular')
  await tap('Course')
  await userEvent.fill(field('Every'), '8')
  await button('Hours')
  await userEvent.fill(field('for'), '2')
  await userEvent.click(page.getByRole('group', { name: 'for' }).getByRole('button', { name: 'Days' }))
  await button('Confirm')
  // Empty values join to nothing, so ',,,' is a step with none of the four set. 48 hours by 8 make
  // six steps: the first administered by the current user, five untouched.
  const steps = () => line().CourseSteps.map(({ Dispensed, Administer, BN, Exp }) => [Dispensed, Administer, BN, Exp].join())
  expect(steps()).toEqual(['Administered,Ana Vet,,', ...Array<string>(5).fill(',,,')])

  await tap(/^2 · .* 18:00$/)
  await userEvent.click(field('Batch No.'))
  await option(/A1/)
  await button('Batch No.: Copy to later steps')
  // Cut down to batch and expiry. The first step lies before the copied one and stays empty; the
  // four later ones get the batch, but not its expiry date, hence 'A1,'.
  expect(steps().map((text) => text.split(',').slice(2).join())).toEqual([',', 'A1,2099-01-31', ...Array<string>(4).fill('A1,')])

  // The next one's begins with her own record.
  line().Delay = 3
  // The record with a delay of 3 is put into the task so that it can be offered to the next
  // animal. Her copy keeps dose, route and the six steps, but starts at delay 0.
  taskModel.value!.DataEntries = [dataEntry(DataEntryFormTypes.DiagnosisTreatments, record.value)]
  nextAnimal()
  await button(/Penicillin/)
  expect([line().Quantity, line().Route, line().Delay, line().CourseSteps.length, line().problems()]).toEqual([20, muscle, 0, 6, {}])
})

test('cascade use lengthens the periods, and a shorter one is named where it stands', async () => {
  await givePenicillin()
  await tap('Withdrawal')
  await userEvent.click(page.getByRole('switch', { name: 'Cascade Use' }))
  // Milk rises from 72 to 168 hours, while meat is at 28 days already and stays. The 20 typed next
  // falls below that 28 and is named.
  expect([line().WithdrawalMeat, line().WithdrawalMilk]).toEqual([28, 168])
  await userEvent.fill(field('Meat (Days)'), '20')
  await tap('Withdrawal')
  problems.value = record.value.problems()
  await expect.element(page.getByText('Cascade use must be at least 28 days!')).toBeVisible()
  await expect.element(page.getByText('Route is required')).toBeVisible()
})

test('several treatments stand one below the other, and one can go', async () => {
  await userEvent.fill(field('Product'), 'Own mixture')
  await button('Add Treatment')
  // The button alone doesn't add to the record; the second treatment joins it with its product.
  expect(record.value.MultiTreatments.length).toBe(1)
  await givePenicillin()
  expect(record.value.MultiTreatments.map(({ Name }) => Name)).toEqual(['Own mixture', 'Penicillin'])
  await tap('Treatment 1')
  await button('Remove Own mixture')
  expect(record.value.MultiTreatments.map(({ Name }) => Name)).toEqual(['Penicillin'])
})

test('a protocol is chosen from its group, and its steps are edited', async () => {
  await list('Protocols')
  await option('Heat')
  await userEvent.keyboard('{Escape}')
  const steps = () => record.value.Protocols[0]!.Steps.map(({ Days, Dispensed, Administer }) => [Days, Dispensed, Administer].join())
  // Day 0 is the day of the record, so its step counts as administered by the current user; the
  // one for day 2 is dispensed and names nobody yet.
  expect(steps()).toEqual(['0,Administered,Ana Vet', '2,Dispensed,'])

  await tap(/^Day 2 ·/)
  await userEvent.fill(field('Day'), '1')
  await button('Add Procedure')
  problems.value = record.value.problems()
  await expect.element(page.getByText('Procedure is required')).toBeVisible()
  // The blank procedure was added last, so the last button removes it. The changed day stays: 2
  // has become 1, with no problems left.
  await userEvent.click(page.getByRole('button', { name: 'Delete' }).last())
  expect([steps(), record.value.problems()]).toEqual([['0,Administered,Ana Vet', '1,Dispensed,'], {}])
})
