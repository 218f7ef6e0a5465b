/*
 * Drives the delivery note's screens in a real browser and checks what is shown, what is in the
 * task and what has been stored. Records go in through changeEntries or the dialogs; the page or
 * the stored task is then polled until the note has followed. The tests share one app, the list of
 * questions, the next answer, the accessible modules and treatmentDialog. Setup has to run first,
 * and begin() then gives each test a new current task, but leaves the answer and the modules as
 * the test before left them.
 */
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { h } from 'vue'
import { goBack } from '@/core/back'
import { speaker } from '@/core/dialogs'
import { addRoute, appRouting, current } from '@/core/routing'
import { session } from '@/core/session'
import type { AnimalRecord } from '@/data/contract/animals'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { applyDatabaseDataForPage } from '@/data/libraries/pages'
import { openedFrom } from '@/logic/entries/forms'
import { treatmentDialog, useTreatment } from '@/logic/treatments/treatmentDialog'
import { editNote, followWithNote } from '@/logic/notes/follow'
import { enterNote } from '@/logic/notes/screen'
import { caseEntry, newCase } from '@/models/cases/case'
import { updateLookup } from '@/models/clients/animals'
import { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { groupsOf } from '@/models/notes/note'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { _getTaskModel, addTask, saveTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { openApp, showScreens } from '../../../test/fixtures/app'
import '../entries/diagnosisTreatments/diagnosisTreatments'
import '../entries/cases/cases'
import '../entries/scanning/scanning'
import CaseDeliverables from './CaseDeliverables.vue'

/** What the app asks, and the number of the answer. */
const asked: string[] = []
/**
 * Read again at each question. In the deletion test 0 goes through with it and 1 leaves the
 * records alone. It keeps its last value from test to test, so set it just before a step whose
 * outcome depends on it.
 */
let answer = 0
const ml = { ID: '11111111-0000-0000-0000-000000000000', Name: 'ml' }
/**
 * Tests that need other modules assign a new array to the session instead of changing this one, so
 * it can be put back as it was.
 */
const standard = [solutions.NewDeliveryNotes, solutions.DiagnosisTreatments]

beforeAll(async () => {
  await openApp({ myAccessibleSolutions: standard })
  // Records the question and answers without waiting for a dialog. The comma expression returns
  // the answer as it is at the time of the call, not as it was during setup.
  speaker.ask = async (text) => (asked.push(text), answer)
  await applyDatabaseDataForPage('DeliveryNote')
  mapLibrary(staticData.Units, [ml])
  // ManagementID 7 belongs to animal a7 with AnimalID "UK 7". The buttons are found by the first
  // number, while the saved records are checked by the second.
  updateLookup(['7', '8', '9'].map((ManagementID) => ({ ID: `a${ManagementID}`, ManagementID, AnimalID: `UK ${ManagementID}` }) as AnimalRecord))
  followWithNote()
  addRoute('#DeliveryNote', { page: () => import('./DeliveryNote.vue'), enter: (_, context) => enterNote(null, null, context) })
  addRoute('#DeliveryNoteScratchPad', { page: () => import('./DeliveryNote.vue'), enter: (_, context) => enterNote('activity', null, context) })
  addRoute('#DeliveryNoteProduct/', { page: () => import('./DeliveryNote.vue'), enter: (key, context) => enterNote('product', key, context) })
  // Only the deliverables of a case are mounted here. The first part of the parameter is the case
  // and the rest is joined again, so an item may contain slashes itself: "c1/a/b" gives case c1
  // and item "a/b", and "c1" alone gives an empty item.
  addRoute('#SyndromicSurveillance', {
    page: async () => ({
      default: ({ parameter }: { parameter: string }) =>
        h(CaseDeliverables, { caseId: parameter.split('/')[0]!, item: parameter.split('/').slice(1).join('/') }),
    }),
  })
  showScreens()
})

/**
 * More is spread last, so a MultiTreatments in it replaces the iodine line altogether. Passing the
 * ID of an existing entry makes a new version of that entry; without it the result is a further
 * record, even for the same animal.
 */
const treated = (ID: string, Quantity: number, more: object = {}, entry?: string): DataEntry =>
  dataEntry(
    DataEntryFormTypes.DiagnosisTreatments,
    new DiagnosisTreatment({
      ID,
      EventDate: '2027-05-10T10:00:00.0000000',
      MultiTreatments: [{ Product: 'Iodine', Quantity, Units: ml, BatchNo: 'B7', Dispensed: 'Administered' }],
      ...more,
    }),
    entry,
  )

/**
 * The task has to be in the store and current before its entries change and the page opens,
 * because the page is entered without a task of its own. Called without entries it opens an empty
 * note.
 */
async function begin(...entries: DataEntry[]): Promise<Task> {
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  asked.length = 0
  await changeEntries(task, entries.map((after) => ({ after })))
  await appRouting.run('#DeliveryNote')
  return task
}

/**
 * Takes the last match in the document, so that a button in an open dialog is meant rather than
 * one of the same name earlier on the page. A regular expression serves where a name goes on after
 * the known part.
 */
const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).last())
const tapRow = (name: string) => userEvent.click(page.getByRole('row', { name }).first())
/**
 * Limited to the dialog and to the exact label, because "Quantity" would otherwise also match
 * "Delivered Quantity".
 */
const fill = (label: string, text: string) => userEvent.fill(page.getByRole('dialog').getByLabelText(label, { exact: true }), text)
/**
 * Counts at the moment of the call. Passed to expect.poll it waits until a dialog has really gone,
 * which matters before the next tap, since tap would otherwise find the buttons of the closing
 * one.
 */
const dialogs = () => page.getByRole('dialog').elements().length
/** On disk: "Iodine B7: 15 ml". */
const stored = async (task: Task) =>
  groupsOf((await _getTaskModel(task.getID()))!.Note!).map(({ name, batch, delivered, unit }) => `${name} ${batch}: ${delivered} ${unit}`)

test('what was given stands on the note, is corrected there, and keeps the correction', async () => {
  const [one, two] = [treated('UK 1', 10), treated('UK 2', 5)]
  const task = await begin(one, two)
  await expect.element(page.getByRole('row', { name: 'Iodine' })).toHaveTextContent('15 ml')
  // The doses of 10 and 5 make 15, which is also the least that can be entered: 14 is refused and
  // 25 is accepted.
  await tapRow('Iodine')
  await fill('Delivered Quantity', '14')
  await tap('Save')
  await expect.element(page.getByRole('alert')).toHaveTextContent('At least 15 ml')
  await fill('Delivered Quantity', '25')
  await fill('Batch No.', 'C1')
  await tap('Save')
  await expect.poll(() => stored(task)).toEqual(['Iodine C1: 25 ml'])
  // A dose is corrected, and a third cow comes to it.
  await changeEntries(task, [{ before: one, after: treated('UK 1', 12, {}, one.ID) }])
  // The doses now make 12 + 5 = 17, which the 25 still covers, so neither the quantity nor the
  // batch C1 may change.
  await expect.poll(() => stored(task)).toEqual(['Iodine C1: 25 ml'])
  // No entry ID is passed, so this is a second record for UK 1. With it the doses make 12 + 5 + 13
  // = 30, more than the corrected 25, and the line has to grow.
  await changeEntries(task, [{ after: treated('UK 1', 13, { MultiTreatments: [{ Product: 'Iodine', Quantity: 13, Units: ml, Dispensed: 'Administered' }] }) }])
  await expect.element(page.getByRole('row', { name: 'Iodine' })).toHaveTextContent('30 ml')

  // From an animal it is one tap to its record. One that was treated twice has two.
  await tap('By Animal')
  await expect.element(page.getByRole('row', { name: 'UK 1 (2)' })).toBeVisible()
  // Counted from zero, this is the third iodine row: the first two belong to the two records of UK
  // 1, so this one opens the record of UK 2.
  await userEvent.click(page.getByRole('row', { name: 'Iodine' }).nth(2))
  await expect.poll(() => treatmentDialog.value).toEqual({ entry: two.ID })
  // The dialog's state is shared by the tests. A value left here would satisfy a later test that
  // waits for the dialog to be asked for.
  treatmentDialog.value = null
})

// The name contains markup on purpose: if it were rendered instead of shown as text, no row would
// be called "<b>x</b>".
test('a product that somebody types stands there as it was typed, and once', async () => {
  const task = await begin(treated('UK 1', 10))
  const add = async (quantity: string) => {
    await tap('Add')
    await tap('Product')
    await fill('Product', '<b>x</b>')
    await fill('Delivered Quantity', quantity)
    // The first list in the dialog: of units.
    await userEvent.click(page.getByRole('dialog').getByText('Select', { exact: true }).first())
    await userEvent.click(page.getByRole('option', { name: 'ml' }))
    await tap('Save')
    await expect.poll(dialogs).toBe(0)
  }
  await add('3')
  await expect.element(page.getByRole('row', { name: '<b>x</b>' })).toHaveTextContent('3 ml')
  // The second time the same product is already on the note, so a question comes up. Answer 0 puts
  // the two together: 3 + 2 = 5 ml on one line.
  answer = 0
  await add('2')
  expect(asked).toHaveLength(1)
  await expect.poll(() => stored(task)).toEqual(['Iodine B7: 10 ml', '<b>x</b> : 5 ml'])
  // The checks before completion lead to it.
  await appRouting.run(`#DeliveryNoteProduct/${encodeURIComponent(groupsOf(task.Note!)[1]!.key)}`)
  // The key in the route was that of the second group, the typed product, since the iodine comes
  // first. It is encoded because it becomes part of the hash.
  await expect.element(page.getByRole('dialog', { name: '<b>x</b>' })).toBeVisible()
  await tap('Cancel')
})

// Four records come from three ways of adding: "Save & Add Another", two animals in one dialog,
// and "Add Procedure" on the existing line.
test('a procedure is recorded from the note, and is on it with its animal', async () => {
  const task = await begin()
  await tap('Add')
  await tap('Procedure on an animal')
  await tap('Save')
  await expect.element(page.getByText('Procedure is required')).toBeVisible()
  await fill('Procedure', 'Dehorning')
  await userEvent.click(page.getByRole('checkbox', { name: 'Consent Required' }))
  await fill('Notes', 'Bled a little')
  await fill('Quantity', '3')
  await tap(/^7/)
  await tap('Save & Add Another')
  // The next calf gets the same once, and needs the same consent, also from the line.
  await expect.element(page.getByRole('dialog').getByLabelText('Notes')).toHaveValue('')
  const consent = page.getByRole('checkbox', { name: 'Consent Required' })
  await expect.element(consent).toBeChecked()
  // Consent belongs to the procedure and not to the dialog: another name clears the tick, and
  // typing the first name again brings it back.
  await userEvent.fill(page.getByRole('combobox', { name: 'Procedure' }), 'Scan')
  await expect.element(consent).not.toBeChecked()
  await userEvent.fill(page.getByRole('combobox', { name: 'Procedure' }), 'Dehorning')
  await expect.element(consent).toBeChecked()
  await tap(/^8/)
  // What was noted stays with its calf when another one is tapped.
  await fill('Notes', 'Quiet')
  // A second animal joins the one already tapped. The notes go empty because they are now those of
  // UK 9, while "Quiet" remains with UK 8.
  await userEvent.click(page.getByRole('dialog').getByRole('button', { name: /^9/ }).first())
  await expect.element(page.getByRole('dialog').getByLabelText('Notes')).toHaveValue('')
  await tap('Save')
  await expect.poll(dialogs).toBe(0)
  await tapRow('Dehorning')
  await tap('Add Procedure')
  await tap(/^7/)
  await tap('Save')
  // The order is that of recording, and the second record of UK 7 stands on its own instead of
  // changing the first.
  await expect.poll(() => task.DataEntries.map((entry) => [entry.Name, payloadOf<DiagnosisTreatment>(entry).Notes])).toEqual([
    ['UK 7', 'Bled a little'],
    ['UK 8', 'Quiet'],
    ['UK 9', null],
    ['UK 7', null],
  ])
  // The first calf had 3 and the three later records have 1 each, so the line charges 3 + 1 + 1 +
  // 1 = 6. All four records are listed for consent, including the one added from the line, where
  // nobody ticked the box.
  expect([task.Note!.Services.find(({ IsProcedure }) => IsProcedure), task.Note!.header]).toMatchObject([
    { Service: { value: 'Dehorning' }, Quantity: 6 },
    { Auto: false, ServiceConsentDataEntries: task.DataEntries.map(({ ID }) => ID) },
  ])
})

test('a service that was added by hand is charged once, whichever animals are said to have had it', async () => {
  session.myAccessibleSolutions = [...standard, solutions.CommunicatorDeliveryNote]
  // Runs even if an expectation fails, so the extra module doesn't reach the tests that follow.
  onTestFinished(() => void (session.myAccessibleSolutions = standard))
  mapLibrary(staticData.PracticeServices_Library, [{ productId: 'OWN', itemName: 'Dehorning a calf', StdServiceID: '', code: '', price: 1 }])
  const task = await begin()
  await tap('Add')
  await tap('Service')
  await fill('Service', 'Dehorn')
  await userEvent.click(page.getByRole('option', { name: 'Dehorning a calf' }))
  await tap(/^Treated animals/)
  await tap(/^7/)
  await fill('Quantity', '3')
  await tap('Save & Add Another')
  await expect.element(page.getByRole('dialog').getByLabelText('Notes')).toHaveValue('')
  await tap(/^8/)
  await tap('Save')
  await expect.poll(dialogs).toBe(0)
  // Both rounds end up on one line: 3 from the first and 1 from the second make 4. Recording the
  // animals adds nothing on top of that.
  expect(task.Note!.Services.map(({ Service, Quantity }) => [Service!.value, Quantity])).toEqual([['Dehorning a calf', 4]])
})

// UK 1 and UK 2 share the iodine line, and the record of UK 1 also holds a scan. Deleting the
// iodine therefore takes the scan along, which the question has to say.
test('a line goes with its records, after a question that names every animal and every other line', async () => {
  const scan = { Services: [{ data: '22222222-0000-0000-0000-000000000000', value: 'Scan', Quantity: 1 }] }
  const task = await begin(
    treated('UK 1', 10, scan),
    treated('UK 2', 5),
    treated('UK 3', 1, { MultiTreatments: [{ Product: 'Salt', Quantity: 1, Units: ml }] }),
  )
  // The answer is set before the tap on Delete, because the question is answered as soon as it is
  // asked.
  const remove = async (row: string, number: number) => {
    answer = number
    await tapRow(row)
    await tap('Delete')
  }
  await remove('Iodine', 1)
  // The question runs over several lines. A dot would stop at a line break, while [^] matches that
  // too.
  expect(asked[0]).toMatch(/Iodine[^]*UK 1, UK 2[^]*- Scan/)
  expect(task.DataEntries).toHaveLength(3)
  // After a refusal the dialog is still open, so it has to be closed before the next row can be
  // tapped.
  await tap('Cancel')
  await expect.poll(dialogs).toBe(0)
  await remove('Iodine', 0)
  await expect.poll(() => stored(task)).toEqual(['Salt : 1 ml'])
  // Read from the store and not from the task in memory, so the deletion is known to have been
  // saved for entries and services alike.
  const { DataEntries, Note } = (await _getTaskModel(task.getID()))!
  expect([DataEntries.map(({ Name }) => Name), Note!.Services.map(({ Service, Quantity }) => `${Service!.value} ${Quantity}`)]).toEqual([
    ['UK 3'],
    ['Diagnosis and Treatments 1'],
  ])

  // What another form holds is deleted there.
  const step = { ID: 's1', Name: 'Hormone', Days: 0, Hours: 0, Volume: 2, Unit: 'ml', UnitID: ml.ID, Route: '', RouteID: '', Dispensed: null }
  // A bare object is enough for an entry: its UID and ID, and a toPayload that returns the JSON.
  // The product here comes from a protocol step instead of a treatment line.
  const scanned = {
    UID: '',
    ID: 'UK 4',
    toPayload: () => JSON.stringify({ ID: 'UK 4', EventDate: '2027-05-10T10:00:00.0000000', Protocols: [{ ID: 'p1', Name: 'Synch', Steps: [step] }] }),
  }
  await changeEntries(task, [{ after: dataEntry(DataEntryFormTypes.Fertility, scanned) }])
  asked.length = 0
  await remove('Hormone', 1)
  // The last line of the question names the form that holds the step. Both records, of UK 3 and UK
  // 4, are still there afterwards.
  expect([asked.length, asked[0]!.split('\n').at(-1), task.DataEntries.length]).toEqual([1, '- Scanning & PD', 2])
  await tap('Cancel')
  await expect.poll(dialogs).toBe(0)

  // What the practice gets stays as it is.
  await saveTask(task, { Complete: true })
  await tapRow('Salt')
  // Waiting for the disabled field also makes sure that the dialog is drawn. The check for buttons
  // below doesn't wait, and would pass on a dialog that isn't there yet.
  await expect.element(page.getByRole('dialog').getByLabelText('Delivered Quantity')).toBeDisabled()
  expect(page.getByRole('button', { name: /^(Save|Delete|Add)$/ }).elements()).toEqual([])
})

test('an arrival after the departure is taken back, and can be corrected at once', async () => {
  session.myAccessibleSolutions = [...standard, solutions.OperatorDeliveryNote]
  const task = await begin()
  const [arrival, departure] = ['2027-05-10T09:10:00.0000000', '2027-05-10T10:00:00.0000000']
  await saveTask(task, { ActualStartDate: arrival, ActualFinishDate: departure })
  await userEvent.click(page.getByLabelText('Arrive'))
  // A locator is looked up anew at each use, so this one serves for both attempts.
  const picker = page.getByRole('dialog', { name: 'Arrive' })
  await userEvent.click(picker.getByRole('tab', { name: '09:10' }))
  // The hour changes and the minutes stay, which makes 11:10. That is after the departure at
  // 10:00, so the field goes back to 09:10.
  await userEvent.click(picker.getByRole('button', { name: '11', exact: true }))
  await userEvent.click(picker.getByRole('button', { name: 'Close' }).last())
  await expect.poll(() => asked).toEqual(['The departure can’t be before the arrival.'])
  await expect.element(page.getByLabelText('Arrive').first()).toHaveValue('10/05/2027 09:10')
  // The field isn't tapped again: the picker has to be still open after the question. Hour 8 gives
  // 08:10, before the departure, and is stored.
  await userEvent.click(picker.getByRole('button', { name: '8', exact: true }))
  await userEvent.click(picker.getByRole('button', { name: 'Close' }).last())
  await expect.poll(async () => (await _getTaskModel(task.getID()))!.ActualStartDate).toBe('2027-05-10T08:10:00.0000000')
})

test('what the client still waits for is named, and how it is charged can always be corrected', async () => {
  session.myAccessibleSolutions = [solutions.CommunicatorDeliveryNote, solutions.DiagnosisTreatments]
  mapLibrary(staticData.PracticeProducts_Library, [{ productId: 'OWN', itemName: 'Own iodine', StdProductID: 'IODINE', code: 'own' }])
  // The iodine is ordered but not yet delivered, so it is named above the note without becoming a
  // line on it.
  await begin(
    treated('UK 1', 100, { MultiTreatments: [{ Product: { data: 'IODINE', value: 'Iodine' }, Quantity: 100, Units: ml, Dispensed: 'ToBeDelivered' }] }),
  )
  await expect.element(page.getByText('Still to be delivered, not charged yet: Iodine 100 ml')).toBeVisible()
  await appRouting.run('#DeliveryNoteScratchPad')
  await tap('Edit: Iodine')
  // The practice's product is offered through its StdProductID, although nothing is charged for
  // the iodine so far.
  await expect.element(page.getByRole('dialog').getByRole('button', { name: 'Own iodine' })).toBeVisible()
  await tap('Cancel')
  await expect.poll(dialogs).toBe(0)
  // Back closes the panel, and doesn't leave the note.
  goBack()
  await expect.element(page.getByText('Nothing on the note yet.')).toBeVisible()
})

// The treatment dialog itself isn't drawn here. The test takes the value that the tap left in
// treatmentDialog and works with the record behind it.
test('what was added by hand is charged once, whichever animals are said to have got it', async () => {
  session.myAccessibleSolutions = standard
  const task = await begin()
  await tap('Add')
  await tap('Product')
  await fill('Product', 'Sealant')
  await fill('Delivered Quantity', '10')
  await userEvent.click(page.getByRole('dialog').getByText('Select', { exact: true }).first())
  await userEvent.click(page.getByRole('option', { name: 'ml' }))
  await tap(/^Treated animals/)
  await expect.poll(() => treatmentDialog.value).toBeTruthy()
  // The 10 ml for UK 7 are the 10 already charged by hand, so the line stays at 10. The 4 ml for
  // UK 8 go beyond that and make it 14.
  for (const [ID, quantity, charged] of [['UK 7', 10, 10], ['UK 8', 4, 14]] as const) {
    const { record, save } = useTreatment(treatmentDialog.value!)
    const line = record.value.MultiTreatments[0]!
    Object.assign(record.value, { ID })
    Object.assign(line, { Quantity: quantity, Route: ml })
    // The elements are evaluated from left to right, so problems() is asked only after the save
    // has finished.
    expect([await save(), record.value.problems()]).toEqual([true, {}])
    await expect.poll(() => stored(task)).toEqual([`Sealant : ${charged} ml`])
  }
  treatmentDialog.value = null
})

test('all animals of a product stay in sight, however it was left for them', async () => {
  session.myAccessibleSolutions = standard
  const one = treated('UK 1', 10)
  const task = await begin(one)
  await tapRow('Iodine')
  await tap(/^Treated animals/)
  const left = { MultiTreatments: [{ Product: 'Iodine', Quantity: 10, Units: ml, BatchNo: 'B7', Dispensed: 'Dispensed' }] }
  // UK 1 changes to another order type while UK 2 is added with the first one. The open list has
  // to show both, not just the animals that match the line as it was when the dialog opened.
  await changeEntries(task, [{ before: one, after: treated('UK 1', 10, left, one.ID) }, { after: treated('UK 2', 10) }])
  const shown = page.getByRole('dialog')
  await expect.element(shown.getByRole('row', { name: 'UK 1' })).toBeVisible()
  await expect.element(shown.getByRole('row', { name: 'UK 2' })).toBeVisible()
})

test('what was delivered for a disease case goes to its animals, and can be moved to another case', async () => {
  session.myAccessibleSolutions = [solutions.CommunicatorDeliveryNote, solutions.SyndromicSurveillance]
  mapLibrary(staticData.PracticeProducts_Library, [{ productId: 'OWN', itemName: 'Own iodine', StdProductID: 'IODINE', code: 'own' }])
  // An animal without an ID is one that isn't in the records, such as "Heifer", and its Quantity
  // can stand for several heads.
  const animal = (AnimalID: string, Quantity: number, ID?: string) => ({ ID, AnimalID, Quantity, Stage: '', Sex: '', IsUnknown: !ID, OtherNotes: '' })
  const [lame, scour] = [
    caseEntry({ ...newCase([]), Name: 'Lame', Animals: [animal('UK 7', 1, 'a7'), animal('Heifer', 1), animal('Calves', 2)] }),
    caseEntry({ ...newCase([]), Name: 'Scour', Animals: [animal('UK 8', 1, 'a8')] }),
  ]
  const task = await begin(lame, scour)
  await expect.element(page.getByText('Nothing on the note yet.')).toBeVisible()
  const deliver = async (to: DataEntry, quantity: string) => {
    await appRouting.run(`#SyndromicSurveillance/${to.ID}`)
    await tap('Add Product')
    await fill('Product', 'Own')
    await userEvent.click(page.getByRole('option', { name: 'Own iodine' }))
    await fill('Delivered Quantity', quantity)
    await userEvent.click(page.getByRole('dialog').getByText('Select', { exact: true }).first())
    await userEvent.click(page.getByRole('option', { name: 'ml' }))
    await tap('Save')
    await expect.poll(dialogs).toBe(0)
  }
  // Takes the case from the first line of each group, which is enough because the same product for
  // two cases makes two groups.
  const lines = () => groupsOf(task.Note!).map(({ delivered, lines: [line] }) => [delivered, line!.CaseID])
  await deliver(scour, '3')
  await deliver(lame, '8')
  expect(lines()).toEqual([[3, scour.ID], [8, lame.ID]])
  await tap('By Animal')
  // The 8 ml are divided by heads: 1 + 1 + 2 = 4, so 2 ml each and 4 ml for the two calves. The
  // first row is skipped, and the 3 ml of the other case don't appear, since the page is that of
  // one case.
  await expect.poll(() => page.getByRole('row').elements().slice(1).map(({ textContent }) => textContent)).toEqual([
    '7 (UK 7)',
    'Own iodine2 ml',
    'Calves',
    'Own iodine4 ml',
    'Heifer',
    'Own iodine2 ml',
  ])

  // It was for the other case, which has some of it already.
  await appRouting.run('#DeliveryNote')
  await tapRow('Lame')
  // The click goes to the Quasar field around the input, which opens its list of cases.
  await userEvent.click(page.getByLabelText('Case', { exact: true }).element().closest('.q-field')!)
  await userEvent.click(page.getByRole('option', { name: 'Scour' }))
  // Empties the list of questions and sets the answer to 0 in one go.
  asked.length = answer = 0
  await tap('Save')
  // Once the question is answered, the 8 ml join the 3 ml of the other case, and one group of 11
  // remains.
  await expect.poll(lines).toEqual([[11, scour.ID]])
  expect(asked).toHaveLength(1)
  await expect.poll(dialogs).toBe(0)
  await tapRow('Scour')
  await tap('View Scour')
  await expect.poll(() => current.value.hash).toBe(`#SyndromicSurveillance/${scour.ID}`)
  // The case remembers the page it was opened from, so that leaving it can lead back to the note.
  expect(openedFrom()).toBe('#DeliveryNote')
})

test('French clients can still agree to what stands on an open prescription while another one is final', async () => {
  session.myAccessibleSolutions = [solutions.FrenchDeliveryNotes, solutions.DiagnosisTreatments]
  onTestFinished(() => void (session.myAccessibleSolutions = standard))
  const offLicence = treated('UK 2', 5, { IsCascadeWithdrawal: true })
  const task = await begin(treated('UK 1', 10), offLicence)
  // Only the prescription at place 0 gets a Pdf and is final with it; the others are returned
  // unchanged. The consent for UK 2 must still be possible after that.
  await editNote(task, (note) => ({ ...note, Prescriptions: note.Prescriptions.map((one, place) => (place ? one : { ...one, Pdf: 'signed' })) }))
  await tap(/^Client Consent/)
  await tap('Tick All')
  await tap('Save')
  await expect.poll(() => task.Note!.header.CascadeWithdrawalDataEntriesConfirmed).toEqual([offLicence.ID])
})
