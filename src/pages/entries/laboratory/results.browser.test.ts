/*
 * Runs the laboratory's documents, results and plate entry in a real browser, on a store opened
 * through the scripted platform. The store, session and product library are set up once. Each test
 * then gets its own stored task with three results, held by `laboratory` and `taskModel`. The
 * tests act on those objects but mostly check what was written, by loading the task or the outbox
 * again. `papers` collects what would have been drawn, so a document is checked by its content.
 */
import { Quasar, QLayout, QPage, QPageContainer } from 'quasar'
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import { speaker } from '@/core/dialogs'
import { outlets } from '@/core/errors'
import { session } from '@/core/session'
import { _setRes } from '@/core/texts'
import type { EmailRecord } from '@/data/contract/queues'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { openStore } from '@/data/opening'
import { write } from '@/data/store'
import { Emails } from '@/data/tables'
import { _getPermissions } from '@/data/user/permissions'
import { reportLanguages } from '@/data/user/reportLanguages'
import { SettingsModel, useSettings } from '@/data/user/settings'
import type { Paper } from '@/logic/documents/content'
import { email, emailDataReport, exportReport, openEmailModal } from '@/logic/documents/email'
import { draw } from '@/logic/documents/paper/draw'
import { resultsDocument, submissionForm } from '@/logic/laboratory/documents'
import { caseSetup, Laboratory } from '@/logic/laboratory/laboratory'
import { sampleRecords, type TakenSample } from '@/logic/laboratory/records'
import { removeResult } from '@/logic/laboratory/results'
import { followWithNote, openNote } from '@/logic/notes/follow'
import { Client } from '@/models/clients/Client'
import type { LabResult, RequestedTest } from '@/models/laboratory/case'
import { blankResult } from '@/models/laboratory/plate'
import { submissionsOf } from '@/models/laboratory/submissions'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { solutions } from '@/static/modules'
import EnterResults from './EnterResults.vue'
import './labCase'

// Vitest hoists this call above the imports, so the modules that import `draw` get the fake too.
vi.mock('@/logic/documents/paper/draw', () => ({ draw: vi.fn() }))
const papers: Paper[] = []
let laboratory: Laboratory

/**
 * The ID is the name in capitals: `Culture` gets `CULTURE`. The German library in the language
 * test relies on these IDs to match.
 */
const named = (Name: string) => ({ ID: Name.toUpperCase(), Name })
const requested = (ID: string, name: string, lab: string): RequestedTest => ({
  ID,
  Sample: named('Milk'),
  Category: named('Bacteriology'),
  Test: named(name),
  Lab: named(lab),
  SampleID: '',
  IsChecked: true,
})
/**
 * The `DataID` also serves as sample number, and `TestID` ties the result to the test requested.
 * The blank result is spread last, so its fields win over those above it.
 */
const taken = (DataID: string, { ID: TestID, Test }: RequestedTest, UID: string): LabResult =>
  ({
    DataID,
    UID,
    ID: `UK ${UID}`,
    IsPooled: false,
    SampleID: DataID,
    Sample: named('Milk'),
    Category: named('Bacteriology'),
    Test,
    TestID,
    ...blankResult(Test),
  }) as LabResult

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  // A message to the user becomes an exception here, so an unexpected error can't go by as a mere
  // notice.
  outlets.showError = (text) => {
    throw new Error(text)
  }
  speaker.toast = () => {}
  await _setRes('en')
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  // The user has to be `VET`: the outbox is read, and the German library is stored, under that
  // name.
  Object.assign(session, { currentPractice: 'P', currentUser: 'VET', isBrisvo: true, myAccessibleSolutions: [solutions.LabTests, solutions.NewDeliveryNotes] })
  await _getPermissions()
  mapLibrary(staticData.StandardProducts_Library, [{ productId: 'M', itemName: 'Meloxicam', StandardUnitId: 'ML' }])
  // Called once, before there are any results. The charging test only changes results and expects
  // the note's products to change with them.
  followWithNote()
  // The fake keeps the paper and answers with a small blob, so that exporting can go on as if a
  // file had been drawn.
  vi.mocked(draw).mockImplementation(async (paper) => (papers.push(paper), new Blob(['%PDF'])))
})

// Tasks pile up in the store, but each test works on its own new one. Emails are read by user and
// not by task, so they must be deleted or one test would count those of another.
beforeEach(async () => {
  useSettings(new SettingsModel())
  await write([{ sql: 'DELETE FROM Emails', params: [] }], '')
  const task = new Task()
  task.setClient(new Client({ ID: 'HILL', Email: 'hill@example.org' }))
  await addTask(task)
  taskModel.value = task
  // Emptied in place, because the fake `draw` pushes into this same array.
  papers.length = 0
  laboratory = new Laboratory(task, caseSetup)
  const tests = [requested('t1', 'Culture', 'Three Rivers'), requested('t2', 'Cells', 'Hillside')]
  // Results 9 and 10 belong to the first test, 11 to the second. Results 9 and 11 have the same
  // `UID`, so they are of one animal; the charging test depends on that.
  await laboratory.changeResults([taken('9', tests[0]!, '1'), taken('10', tests[0]!, '2'), taken('11', tests[1]!, '1')], [], { Tests: tests })
})

const outbox = async () => (await Emails.load('VET')).map(({ Data }) => JSON.parse(Data) as EmailRecord)
/**
 * Reads the task from the store, not from `taskModel`, so a change that was never written shows up
 * as a failure.
 */
const stored = async () => (await _getTaskModel(taskModel.value!.getID()))!
/**
 * One pair for each requested test: whether it has a submission, and whether that was submitted.
 * `[[true, false], [false, false]]` means a form was made for the first test and not sent.
 */
const asked = async () => new Laboratory(await stored(), caseSetup).labCase.Tests.map(({ Submission, Submitted }) => [!!Submission, !!Submitted])

test('a laboratory gets its form and the client nothing of it; only what was sent counts as submitted', async () => {
  const [rivers] = submissionsOf(laboratory.labCase)
  const form = submissionForm(laboratory, rivers!)
  openEmailModal(form)
  expect([email.client.address, email.office.address], 'the client’s address isn’t the laboratory’s').toEqual(['', ''])
  await exportReport(form)
  expect(await asked(), 'looked at').toEqual([[true, false], [false, false]])
  // An incomplete address is refused: the answer is false, the outbox stays empty and the test
  // isn't marked as submitted.
  email.client.address = 'lab@'
  expect(await emailDataReport(form)).toBe(false)
  expect([await outbox(), await asked()]).toEqual([[], [[true, false], [false, false]]])
  email.client.address = 'lab@example.org'
  expect(await emailDataReport(form)).toBe(true)
  expect((await outbox()).map(({ emails, sendToClient, reportType, subject }) => [emails, sendToClient, reportType, subject])).toEqual([[
    'lab@example.org',
    false,
    'Three Rivers',
    'Three Rivers Submission Form',
  ]])
  // Only the test sent to Three Rivers is submitted, not the one for Hillside. The visit doesn't
  // count as reported, and the laboratory's address hasn't replaced the client's own.
  expect([await asked(), (await stored()).IsReported, taskModel.value!.Client!.Email]).toEqual([[[true, true], [false, false]], false, 'hill@example.org'])
})

test('once the practice has the visit, its form can go to the laboratory again, and changes nothing', async () => {
  // With a `SyncDate` the stored visit must stay as it is. Exporting, which marks a submission in
  // the test above, leaves none here, yet the email still goes out.
  taskModel.value!.SyncDate = '2027-01-06T09:00:00.0000000'
  const form = submissionForm(laboratory, submissionsOf(laboratory.labCase)[0]!)
  openEmailModal(form)
  await exportReport(form)
  email.client.address = 'lab@example.org'
  expect(await emailDataReport(form)).toBe(true)
  expect([(await outbox()).length, await asked(), (await stored()).IsReported]).toEqual([1, [[false, false], [false, false]], false])
})

test('documents name the tests in their own language, and put sample 9 before 10', async () => {
  // Holds just the one category and test, under the IDs that `named` makes for `Bacteriology` and
  // `Culture`.
  const German = JSON.stringify([{ ID: 'BACTERIOLOGY', Name: 'Bakteriologie', Tests: [{ ID: 'CULTURE', Name: 'Kultur' }] }])
  await write([{
    sql: "INSERT OR REPLACE INTO Users_Static (UserID, ID, Culture, Data, DateModified) VALUES ('VET', ?, 'de-de', ?, '')",
    params: [staticData.LabTest_Categories, German],
  }], '')
  reportLanguages.ReportRes = 'de-de'
  await exportReport(submissionForm(laboratory, submissionsOf(laboratory.labCase)[0]!))
  const table = papers[0]!.sections.at(-1)
  // The samples are in order of number. Compared as text, `10` would come before `9`.
  expect(table).toMatchObject({ title: 'Gewünschter Test: Kultur', lines: [{ cells: [{ text: '9' }, {}, {}, {}] }, { cells: [{ text: '10' }, {}, {}, {}] }] })
})

test('what an animal was given is charged once, whichever of her results holds it, and told to the client', async () => {
  const note = () => openNote(taskModel.value!)
  await note()
  const charged = () => taskModel.value!.Note!.Products.map(({ GroupDeliveredQuantity }) => GroupDeliveredQuantity)
  // Looks the result up at each call, because the list changes between the steps.
  const result = (id: string) => laboratory.results.value.find(({ DataID }) => DataID === id)!
  // 5 ml every 8 hours is three doses a day, so two days make six doses and 6 × 5 = 30 ml to
  // charge.
  const Treatment = {
    Product: { data: 'M', value: 'Meloxicam' },
    Quantity: '5',
    Units: 'ml',
    UnitID: 'ML',
    Route: 'Subcutaneous',
    RouteID: 'SC',
    Course: true,
    Course_Every: '8',
    Course_Every_Duration: 'Hours',
    Course_For: '2',
    Course_For_Duration: 'Days',
    EventDate: '2027-01-06T09:00:00.0000000',
  } as const
  await laboratory.changeResults([{ ...result('9'), Treatment }])
  expect(charged()).toEqual([30])
  const line = taskModel.value!.Note!.Products[0]!.ID
  await removeResult(laboratory, result('9'))
  // Result 11 is of the same animal and now holds the treatment. The charge stays at 30 on the
  // same line of the note, neither dropped nor added anew.
  expect([charged(), taskModel.value!.Note!.Products[0]!.ID, result('11').Treatment]).toEqual([[30], line, Treatment])
  await exportReport(resultsDocument(laboratory))
  // One line, though the treatment has changed its result. The animal's number is printed with a
  // no-break space, where its `ID` has an ordinary one.
  expect(papers[0]!.sections.at(-1)).toMatchObject({
    title: 'Treatments',
    lines: [{ cells: [{ text: 'UK\u00a01' }, { text: '06/01/2027' }, { text: expect.stringContaining('Every 8 hours for 2 days') }] }],
  })
  // Result 11 is the last to hold the treatment, so deleting it would take the product along, and
  // the question has to name it.
  const question = await sampleRecords(laboratory.setup).deletion!(result('11') as TakenSample, taskModel.value!)
  expect(question, 'what goes with it').toContain('Meloxicam')
  await removeResult(laboratory, result('11'))
  // With the animal's last result gone, so is the charge. Only result 10 is left, which belongs to
  // another animal.
  expect([charged(), laboratory.results.value.map(({ DataID }) => DataID)]).toEqual([[], ['10']])
})

test('what grew on a plate is tapped sector by sector, or No Growth on all of them at once', async () => {
  const plate = requested('t3', 'Trisect', 'Hillside')
  // The result gets a test ID of its own here, in place of the `TRISECT` that `named` would give.
  await laboratory.changeResults([taken('12', { ...plate, Test: { ID: '37b8f2d0-4f7a-4469-8e42-87c24ba4396f', Name: 'Trisect' } }, '3')])
  const place = document.body.appendChild(document.createElement('div'))
  // Quasar's `QPage` works only inside a layout and its page container, so the component is
  // mounted within all three.
  const app = createApp(() => h(QLayout, () => h(QPageContainer, () => h(QPage, () => h(EnterResults, { laboratory })))))
  app.use(Quasar, {}).mount(place)
  const dialog = page.getByRole('dialog')
  // Without `exact`, `No Growth` would also match the button `Sector 1/2/3 No Growth`.
  const tap = (name: string) => userEvent.click(dialog.getByRole('button', { name, exact: true }))
  const open = () => userEvent.click(page.getByRole('cell', { name: 'Trisect' }))
  const found = async () => new Laboratory(await stored(), caseSetup).results.value.find(({ DataID }) => DataID === '12')!.Data
  await open()
  // Two growths add up in sector 1. In sector 2 `No Growth` replaces the one tapped before it.
  // Sector 3 is never reached and stays an empty list, which is not the same as no growth.
  for (const name of ['E.coli', 'Other Coliforms', 'Next', 'Staphylococcus Aureus', 'No Growth', 'Save']) await tap(name)
  await expect.poll(() => dialog.elements().length).toBe(0)
  expect(await found()).toEqual({ Sector1: ['E.coli', 'Other Coliforms'], Sector2: ['No Growth'], Sector3: [] })
  await open()
  // This one button fills all three sectors and closes the dialog, with no tap on `Save`.
  await tap('Sector 1/2/3 No Growth')
  await expect.poll(() => dialog.elements().length).toBe(0)
  expect(await found()).toEqual({ Sector1: ['No Growth'], Sector2: ['No Growth'], Sector3: ['No Growth'] })
  app.unmount()
})
