/*
 * Drives the treatment form in a real browser, as a page reached by its route and as a dialog over
 * another form, and compares what the task holds on disk afterwards with what was tapped and
 * typed. One app is mounted once and shared; before each test the dialog is closed, the empty home
 * route is visited and a newly stored task becomes the current one. Questions, toasts and errors
 * run through replaced functions into `said`, so the tests check texts instead of popups. Storing
 * runs behind the taps, which is why results are often polled for before the next step relies on
 * them.
 */
import { Quasar, QLayout, QPageContainer } from 'quasar'
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, type Component } from 'vue'
import { speaker, type ToastOffer } from '@/core/dialogs'
import { entryState } from '@/core/entryState'
import { outlets } from '@/core/errors'
import { emptyGuid } from '@/core/ids'
import { addRoute, appRouting, current } from '@/core/routing'
import { res } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { applyDatabaseDataForPage } from '@/data/libraries/pages'
import { write } from '@/data/store'
import { openTreatment, treatmentDialog } from '@/logic/treatments/treatmentDialog'
import { updateLookup } from '@/models/clients/animals'
import type { BCS_Form } from '@/models/entries/breeding/bodyCondition'
import type { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { openApp } from '../../../../test/fixtures/app'
import { bodyCondition } from '../bodyCondition/bodyCondition'
import './diagnosisTreatments'
import TreatmentDialog from './TreatmentDialog.vue'

/** What the app asks and says. It may always go on. */
const said: string[] = []
let offered: ToastOffer | undefined
const ml = '11111111-0000-0000-0000-000000000000'
const penicillin = { value: 'Penicillin', data: '22222222-0000-0000-0000-000000000000' }

beforeAll(async () => {
  await openApp({ myAccessibleSolutions: [solutions.DiagnosisTreatments, solutions.BCS] })
  // Answers 1 to the question about unsaved changes, which lets the form be left, and 0 to
  // whatever else is asked. The text is noted before the answer is given.
  speaker.ask = async (text) => (said.push(text), Number(text === res.YourChangesAreNotSavedYet))
  speaker.toast = (_kind, text, _again, offer) => void (said.push(text), (offered = offer))
  outlets.showError = (text) => void said.push(text)
  await applyDatabaseDataForPage('DxTx')
  mapLibrary(staticData.StandardProducts_Library, [{
    productId: penicillin.data,
    itemName: penicillin.value,
    StandardUnitId: ml,
    withdrawalMeat: '28',
    withdrawalMilk: '72',
  }])
  mapLibrary(staticData.Units, [{ ID: ml, Name: 'ml' }])
  mapLibrary(staticData.Route, [{ ID: '33333333-0000-0000-0000-000000000000', Name: 'Intramuscular' }])
  mapLibrary(staticData.DxTx_Diagnoses, [{ dxId: '44444444-0000-0000-0000-000000000000', dxName: 'Mastitis' }])
  // The number runs one ahead of the animal ID: 7 is `a7` with `UK 1 700006`. The tests tap the
  // number and compare the last two characters of the animal ID, so cow 7 appears as '06' in what
  // they expect.
  updateLookup(
    Array.from({ length: 60 }, (_, index) => ({ ID: `a${index + 1}`, ManagementID: String(index + 1), AnimalID: `UK 1 ${700_000 + index}` }) as AnimalRecord),
  )
  addRoute('#Home', { page: async () => ({ default: { render: () => null } }), title: () => '' })
  document.body.append(Object.assign(document.createElement('div'), { id: 'header-end' }))
  // The visit is the key of the page, so a new visit mounts the form afresh even if the route is
  // the same. The dialog stands beside the layout, not in it: the page below stays mounted, with
  // what was typed in it, while a treatment is open.
  const screen = () => [
    h(
      QLayout,
      () => h(QPageContainer, () => current.value.page && h(current.value.page as Component, { key: current.value.visit, parameter: current.value.parameter })),
    ),
    treatmentDialog.value && h(TreatmentDialog, { request: treatmentDialog.value, onClose: () => void (treatmentDialog.value = null) }),
  ]
  createApp(screen).use(Quasar, {}).mount(document.body.appendChild(document.createElement('div')))
})

// `said` is emptied last, because closing the dialog and leaving the form of the test before may
// still say something. The task is stored by `addTask` before it becomes current, since `stored`
// looks it up by its ID and relies on finding it.
beforeEach(async () => {
  treatmentDialog.value = null
  await appRouting.run('#Home')
  Object.assign(entryState, { currentAnimalUID: emptyGuid(), currentAnimalID: null })
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  said.length = 0
})

/**
 * A text has to be the whole name: '7' is the digit key, not an animal whose name goes on after
 * the number. A pattern such as /^12\D/ is the opposite case: it needs something after the number
 * and so finds the animal.
 */
const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).first())
const dialog = page.getByRole('dialog')
const tapInDialog = (name: string) => userEvent.click(dialog.getByRole('button', { name, exact: true }))

async function pick(label: string, text: string): Promise<void> {
  await userEvent.fill(page.getByRole('combobox', { name: label, exact: true }), text)
  await userEvent.click(page.getByRole('option').first())
}

async function select(label: string, option: string): Promise<void> {
  await userEvent.click(page.getByLabelText(label, { exact: true }).first().element().closest('.q-field')!)
  await userEvent.click(page.getByRole('option', { name: option }))
}

/** Of the product that is chosen. */
async function dose(amount: string): Promise<void> {
  await userEvent.fill(page.getByRole('textbox', { name: 'Quantity' }), amount)
  await select('Route', 'Intramuscular')
}

/**
 * Every 8 hours for 2 days makes 48 / 8 = 6 steps, the number that the test of the course counts
 * on.
 */
async function everyEightHoursForTwoDays(): Promise<void> {
  await userEvent.click(page.getByText('Course', { exact: true }))
  for (const [label, count, unit] of [['Every', '8', 'Hours'], ['for', '2', 'Days']] as const) {
    await userEvent.fill(page.getByLabelText(label, { exact: true }).first(), count)
    await userEvent.click(page.getByRole('group', { name: label }).getByRole('button', { name: unit }))
  }
  await tap('Confirm')
}

/** As it lies on the disk. */
const stored = async <Payload = DiagnosisTreatment>(type: number = DataEntryFormTypes.DiagnosisTreatments) =>
  (await _getTaskModel(taskModel.value!.getID()))!.DataEntries.filter(({ DataEntryType }) => DataEntryType === type).map(({ ID, Payload }) => ({
    entry: ID,
    ...(JSON.parse(Payload) as Payload),
  }))
/**
 * One row per record: the end of the animal ID, the diagnoses as `CaseID` joins them, the weight,
 * then a text for each product. A record without products ends after the weight, as in ['07',
 * 'Mastitis', null].
 */
const treated = async () =>
  (await stored()).map((
    { ID, CaseID, Weight, MultiTreatments },
  ) => [ID.slice(-2), CaseID, Weight, ...MultiTreatments.map(({ Name, Quantity }) => `${Quantity} ${Name}`)])

test('cow after cow gets the same, with what was measured on her alone', async () => {
  await appRouting.run('#DiagnosisTreatments')
  await tap('Done')
  expect([said, await stored()]).toEqual([[], []])

  await appRouting.run('#DiagnosisTreatments')
  await tap('7')
  await pick('Add Diagnosis', 'mast')
  await userEvent.click(page.getByText('Clinical Notes & Procedures'))
  await userEvent.fill(page.getByRole('textbox', { name: 'Weight' }), '650')
  // What is wrong shows, also where it is folded away.
  await userEvent.fill(page.getByRole('combobox', { name: 'Add Procedure' }), 'Blood sample')
  await userEvent.keyboard('{Enter}')
  await userEvent.fill(page.getByRole('textbox', { name: 'Quantity' }), '')
  await userEvent.click(page.getByText('Clinical Notes & Procedures'))
  await tap('Next')
  await expect.element(page.getByText('Quantity is Required!')).toBeVisible()
  await tap('Remove Blood sample')
  await pick('Product', 'Peni')
  await dose('20')
  await everyEightHoursForTwoDays()
  await tap('Next')
  await expect.poll(treated).toEqual([['06', 'Mastitis', '650', '20 Penicillin']])

  const [first] = await stored()
  const steps = first!.MultiTreatments[0]!.CourseSteps
  expect(steps.map(({ Dispensed }) => Dispensed === 'Administered')).toEqual([true, false, false, false, false, false])
  await appRouting.run(`#DiagnosisTreatments/${first!.entry}`)
  await tap('Remove Mastitis')
  // Typed in small letters and not chosen from the list, the diagnosis still has to end up as the
  // library's entry, with its ID and spelling. The steps of the course are compared as a whole,
  // because saving this correction must not change them.
  await userEvent.fill(page.getByRole('combobox', { name: 'Add Diagnosis' }), 'mastitis')
  await tap('Save')
  await expect.poll(async () => (await stored())[0]!.Diagnoses).toEqual([{ data: '44444444-0000-0000-0000-000000000000', value: 'Mastitis' }])
  expect((await stored())[0]!.MultiTreatments[0]!.CourseSteps).toEqual(steps)
  await appRouting.run('#DiagnosisTreatments')

  // The copy brings diagnosis, product and dose, but not the 650 that was weighed on cow 7: the
  // rows of 8 and 9 have null there. It is chosen once and serves both cows.
  await select('Copy Previous', 'Penicillin')
  await tap('8')
  await tap('Next')
  await tap('9')
  await tap('Next')
  await expect.poll(treated).toEqual([
    ['06', 'Mastitis', '650', '20 Penicillin'],
    ['07', 'Mastitis', null, '20 Penicillin'],
    ['08', 'Mastitis', null, '20 Penicillin'],
  ])
  // Whoever is passed over isn't stored, and the vet hears of it.
  said.length = 0
  await tap('3')
  // Nothing was entered for 3 herself, the treatment is just the copied one, so going on to 12
  // stores nothing and the count stays at 3.
  await tap(/^12\D/)
  expect([said, (await stored()).length]).toEqual([['Not saved for 3.'], 3])
  offered!.go()
  await expect.poll(async () => (await treated()).at(-1)).toEqual(['02', 'Mastitis', null, '20 Penicillin'])
  await tap('Next')
  // The next one's treatment came along by itself: without an animal nothing is lost.
  said.length = 0
  await tap('Done')
  expect([said, (await stored()).length]).toEqual([[], 5])

  // Whoever is on screen then may only have been looked at.
  for (const [answer, given, looked, count] of [[1, '4', '5', 6], [0, '6', '2', 8]] as const) {
    await appRouting.run('#DiagnosisTreatments')
    await select('Copy Previous', 'Penicillin')
    await tap(given)
    await tap('Next')
    await tap(looked)
    const asking = vi.spyOn(speaker, 'ask').mockResolvedValue(answer)
    await tap('Done')
    await expect.poll(stored).toHaveLength(count)
    expect(asking.mock.calls.map(([text]) => text)).toEqual([expect.stringMatching(new RegExp(`^Penicillin 20 ml .*, Mastitis for ${looked}, too\\?$`))])
    asking.mockRestore()
  }
})

test('many unknown animals get the same treatment, all of them or none', async () => {
  await appRouting.run('#DiagnosisTreatments')
  await tap('Bulk')
  expect(said).toHaveLength(1)
  for (const [digits, warning] of [['1', 'Value must be greater than 1'], ['100', 'Value must be less than 100']] as const) {
    await userEvent.fill(page.getByRole('textbox', { name: /Animal ID/ }), digits)
    await tap('Bulk')
    expect(said.at(-1)).toBe(warning)
  }
  await userEvent.fill(page.getByRole('textbox', { name: /Animal ID/ }), '3')
  await tap('Bulk')
  await expect.element(page.getByText('A group of 3 unknown animals')).toBeVisible()
  await pick('Product', 'Peni')
  await dose('20')

  // Makes the database refuse the third animal of the group. The first two come before it, so a
  // save that isn't one unit would leave them behind.
  await write([{
    sql: "CREATE TRIGGER broken BEFORE INSERT ON DataEntries WHEN NEW.Data LIKE '%Unknown3%' BEGIN SELECT RAISE(ABORT, 'broken'); END",
    params: [],
  }], '')
  said.length = 0
  await tap('Done')
  await expect.poll(() => said.length).toBe(2)
  // Disk and memory are compared together: a failed save must leave no entries in the current task
  // either, or it would show animals that aren't stored.
  expect([await stored(), taskModel.value!.DataEntries]).toEqual([[], []])
  await write([{ sql: 'DROP TRIGGER broken', params: [] }], '')
  await tap('Done')
  await expect.poll(treated).toEqual(['n1', 'n2', 'n3'].map((end) => [end, '', null, '20 Penicillin']))
  expect((await stored()).map(({ ID, IsBulk }) => [ID, IsBulk])).toEqual([['Unknown1', true], ['Unknown2', true], ['Unknown3', true]])
})

test('a treatment added from another form is linked there, follows its animal, and outlives it', async () => {
  const scores = () => stored<BCS_Form>(DataEntryFormTypes.BCS)
  // For each score the IDs of the entries linked to it: [[]] is one score without a treatment, []
  // is no score at all.
  const links = async () => (await scores()).map(({ ChildDataEntries }) => ChildDataEntries.map(({ DataEntryID }) => DataEntryID))
  await appRouting.run('#BCS')
  await tap('Add Treatment')
  expect(said).toEqual(['Please select an animal first'])

  await tap('7')
  await tap('2.75')
  await tap('Add Treatment')
  await pick('Add Diagnosis', 'mast')
  await tapInDialog('Save')
  await expect.element(page.getByRole('button', { name: 'Treatment: Mastitis' })).toBeVisible()
  // What was typed in the form is still there, and the same treatment opens again.
  await expect.element(page.getByRole('button', { name: '2.75' })).toHaveAttribute('aria-pressed', 'true')
  await tap('Treatment: Mastitis')
  // Fever is typed without Enter or a choice from the list and must be taken in all the same. The
  // button stores the treatment and also the score of the form below.
  await userEvent.fill(page.getByRole('combobox', { name: 'Add Diagnosis' }), 'Fever')
  await tapInDialog('Next animal')
  await expect.poll(async () => (await scores()).map(({ Score }) => Score)).toEqual(['2.75'])
  expect(await treated()).toEqual([['06', 'Mastitis, Fever', null]])
  const [treatment] = await stored()
  expect(await links()).toEqual([[treatment!.entry]])

  // It was another cow.
  await appRouting.run(`#BCS/${(await scores())[0]!.entry}`)
  expect(document.querySelector('.tile')).toBeNull()
  await tap('Wrong animal')
  await tap(/^8/)
  await tap('Save')
  await expect.poll(treated).toEqual([['07', 'Mastitis, Fever', null]])

  await appRouting.run(`#BCS/${(await scores())[0]!.entry}`)
  await tap(/^Treatment: Mastitis/)
  await tapInDialog('Delete whole treatment')
  await expect.poll(links).toEqual([[]])
  expect(await stored()).toEqual([])

  // Nothing is left of it: an empty record would be charged.
  await tap('Add Treatment')
  await pick('Add Diagnosis', 'mast')
  await tapInDialog('Save')
  await tap(/^Treatment: Mastitis/)
  await tapInDialog('Remove Mastitis')
  await tapInDialog('Save')
  await expect.poll(async () => [await links(), await stored()]).toEqual([[[]], []])

  await tap('Add Treatment')
  await pick('Add Diagnosis', 'mast')
  await tapInDialog('Save All & Exit')
  await expect.poll(async () => (await links())[0]!.length).toBe(1)
  // Removes the score through the form's own records, without the screen. The treatment was given
  // regardless of it, so it has to remain.
  await bodyCondition.records.remove(taskModel.value!, (await scores())[0]!.entry)
  expect([await scores(), await treated()]).toEqual([[], [['07', 'Mastitis', null]]])

  // She got nothing else, and the form is left without a record of it.
  await appRouting.run('#BCS')
  await tap('9')
  await tap('Add Treatment')
  await pick('Add Diagnosis', 'mast')
  await tapInDialog('Save')
  await expect.element(page.getByRole('button', { name: 'Treatment: Mastitis' })).toBeVisible()
  said.length = 0
  // Cancel drops the form, whose changes aren't stored yet, but the treatment was already saved by
  // the dialog. The second text tells that it stays.
  await tap('Cancel')
  await expect.poll(() => said).toEqual([res.YourChangesAreNotSavedYet, res.TheTreatmentStaysRecorded])
})

test('score and treatment stay with their cow when another one is tapped, and go to her together', async () => {
  const recorded = async () => [...(await stored<BCS_Form>(DataEntryFormTypes.BCS)), ...(await stored())].map(({ ID }) => ID.slice(-2))
  let claim = (): void => {}
  // Keeps the last real offer, so a later toast without one doesn't take it away. This function
  // stays in place for the tests below, which read `said` alone.
  speaker.toast = (_kind, text, _again, offer) => {
    said.push(text)
    if (offer) claim = offer.go
  }
  await appRouting.run('#BCS')
  await tap('7')
  await tap('2.75')
  await tap('Add Treatment')
  await pick('Add Diagnosis', 'mast')
  await tapInDialog('Save')
  await tap(/^8/)
  await expect.poll(recorded).toEqual(['06', '06'])
  await expect.element(page.getByRole('button', { name: 'Add Treatment' })).toBeVisible()
  // Both records were stored for 7 when 8 was tapped. The offer moves them to 8 as a pair and
  // opens them again in the form.
  claim()
  await expect.poll(recorded).toEqual(['07', '07'])
  await expect.element(page.getByRole('button', { name: 'Treatment: Mastitis' })).toBeVisible()
})

test('a document opens a treatment with its product, whose withdrawal periods come along, and offers nothing that adds more', async () => {
  // The animal of the page is a5, yet the dialog opens without one and asks for it. It must also
  // leave this value as it was, which is checked once the dialog is closed.
  Object.assign(entryState, { currentAnimalUID: 'a5' })
  await openTreatment({ product: { Product: penicillin, BatchNo: 'B7' } })
  await tapInDialog('Save')
  await expect.element(page.getByText('Animal ID is Required!')).toBeVisible()
  await tapInDialog('9')
  await dose('20')
  await tapInDialog('Save & Add Another')
  await expect.poll(treated).toEqual([['08', '', null, '20 Penicillin']])
  const line = (await stored())[0]!.MultiTreatments[0]
  expect([line!.BatchNo, line!.WithdrawalMeat, line!.WithdrawalMilk]).toEqual(['B7', '28', '72'])
  await tapInDialog('Cancel')
  await expect.poll(() => treatmentDialog.value).toBeNull()
  expect(entryState.currentAnimalUID).toBe('a5')

  // Whoever corrects it from there sees what it holds, and can add more from the list of records alone.
  const { entry } = (await stored())[0]!
  const adding = () => [page.getByRole('button', { name: 'Add Treatment' }), page.getByText('Protocols', { exact: true })].map((one) => one.elements().length)
  await openTreatment({ entry })
  await expect.element(dialog.getByRole('combobox', { name: 'Product' })).toHaveValue('Penicillin')
  expect(adding()).toEqual([0, 0])
  await tapInDialog('Cancel')
  await appRouting.run(`#DiagnosisTreatments/${entry}`)
  await expect.poll(adding).toEqual([1, 1])
})

test('in a dialog, too, what was entered stays with its animal, and a stored treatment goes to another one only as the wrong animal’s', async () => {
  await openTreatment({ product: { Product: penicillin } })
  await tapInDialog('2')
  await dose('20')
  // Tapping 3 stores the 20 for 2. The product of the request stays in the form, so the 30 for 3
  // can be typed at once.
  await userEvent.click(dialog.getByRole('button', { name: /^3\D/ }))
  await expect.poll(treated).toEqual([['01', '', null, '20 Penicillin']])
  await dose('30')
  // Going from 3 to 48 stores the 30 for 3. Nobody entered anything for 48, so Save adds no third
  // record and no third message.
  for (const digit of '48') await tapInDialog(digit)
  await tapInDialog('Save')
  await expect.poll(treated).toEqual([['01', '', null, '20 Penicillin'], ['02', '', null, '30 Penicillin']])
  expect(said).toEqual(['Saved for 2.', 'Saved for 3.'])
  await tapInDialog('Cancel')
  await expect.poll(() => treatmentDialog.value).toBeNull()

  const { entry } = (await stored())[0]!
  await openTreatment({ entry })
  await expect.element(dialog.getByText('Wrong animal')).toBeVisible()
  expect(dialog.getByRole('button', { name: /^5/ }).query()).toBeNull()
  await tapInDialog('Wrong animal')
  await userEvent.fill(dialog.getByPlaceholder(/^Animal ID/), '47')
  await tapInDialog('Save')
  await expect.poll(treated).toEqual([['46', '', null, '20 Penicillin'], ['02', '', null, '30 Penicillin']])
})
