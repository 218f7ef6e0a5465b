/*
 * Follows a consent form from signing to sending, and checks when a change to the visit makes a
 * paper that was already sent out of date. Drawing is replaced by a mock that turns each paper
 * into short page texts and collects them in forms, which is emptied before each test. The app is
 * opened first, then settings and permissions are loaded, and then the note is connected to
 * entries and to completion. The tests change entries through changeEntries and the note through
 * editNote, and read the result from the drawn forms or the note's header.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import { _getPermissions } from '@/data/user/permissions'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { consentForm } from '@/logic/documents/consentForm'
import type { Paper } from '@/logic/documents/content'
import { publishQuietly } from '@/logic/documents/email'
import { draw } from '@/logic/documents/paper/draw'
import { completeWithNote } from '@/logic/notes/completion'
import { editNote, followWithNote } from '@/logic/notes/follow'
import { CompleteTask } from '@/logic/tasks/completion'
import { Client } from '@/models/clients/Client'
import { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { signed, withHeader, withoutOldDocuments } from '@/models/notes/consent'
import { newNote, newProduct, type Note } from '@/models/notes/note'
import { taskModel } from '@/models/tasks/current'
import { dataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { openApp } from '../../../test/fixtures/app'
import '../entries/diagnosisTreatments/diagnosisTreatments'

// Vitest hoists this above the imports, so the code under test gets the mock too and no PDF is
// drawn.
vi.mock('@/logic/documents/paper/draw', () => ({ draw: vi.fn() }))
/**
 * One item for each form drawn, and in it one text for each page.
 */
let forms: string[][]

beforeAll(async () => {
  await openApp({ myAccessibleSolutions: [solutions.NewDeliveryNotes, solutions.DiagnosisTreatments] })
  useSettings(new SettingsModel())
  await _getPermissions()
  // Picks whichever of these labels the dialog offers. A label that isn't there counts as -1, so
  // Cancel and Complete give max(-1, -1, 1) = 1; with several of them, the last button wins.
  speaker.ask = async (_text, buttons) => Math.max(buttons.indexOf('Never'), buttons.indexOf('Finalise'), buttons.indexOf('Complete'))
  followWithNote()
  completeWithNote()
})

/** Each page as the client reads it: the operation with its animals, and whose signature stands below which statement. */
const pagesOf = ({ sections }: Paper): string[] => {
  const pages: string[] = []
  for (const section of sections) {
    // Heading lines are left out, and the cells of the others become one text such as "LDA: UK 1".
    if (section.kind === 'table') pages.push(section.lines.flatMap((line) => (line.heading === undefined ? line.cells.map(({ text }) => text) : [])).join(': '))
    // Consent and signature are added to the page begun last, so this relies on the table coming
    // before both of them.
    if (section.kind === 'text' && section.text.startsWith('I give consent')) pages.push(`${pages.pop()}, agreed`)
    // The client's signature is the second of the two. What follows the comma of its image address
    // is the value passed to sign, such as First.
    if (section.kind === 'signatures') pages.push(`${pages.pop()}, ${section.signatures[1]!.image?.split(',')[1]}`)
  }
  return pages
}

beforeEach(() => {
  forms = []
  vi.mocked(draw).mockImplementation(async (paper) => {
    forms.push(pagesOf(paper))
    // A small blob stands for the PDF, so that sending can go on as usual.
    return new Blob(['%PDF'])
  })
})

/**
 * Without an entry ID, each call adds a record rather than correcting an earlier one.
 */
const operate = (task: Task, ID: string, value: string) =>
  changeEntries(task, [{
    after: dataEntry(
      DataEntryFormTypes.DiagnosisTreatments,
      new DiagnosisTreatment({ UID: ID, ID, EventDate: '2027-05-10T10:00:00.0000000', Services: [{ value, IsConsentRequired: true }] }),
    ),
  }])
const sign = (task: Task, ClientSignatureImage: string) =>
  editNote(
    task,
    (note) => signed(note, { ClientSignatureImage }, { HasServiceConsent: true, IsOver18: true, HasOwnersConsent: false, HasCascadeWithdrawalConsent: false }),
  )
const send = () => publishQuietly(consentForm)

// Each case has a name, the steps of the visit and the forms expected: the outer list is forms,
// the inner one pages.
test.each<[string, (task: Task) => Promise<unknown>, string[][]]>([
  ['signs again for a second operation', async (task) => {
    await sign(task, 'First')
    await operate(task, 'UK 2', 'Caesarean')
    // The first signature was never sent, so a single form goes out and the second signature
    // stands on both of its pages.
    await sign(task, 'Second')
  }, [['LDA: UK 1, agreed, Second', 'Caesarean: UK 2, agreed, Second']]],
  ['never agrees to the second one', async (task) => {
    await sign(task, 'First')
    // Nobody signs after the Caesarean was added, so the form leaves it out and keeps to the LDA.
    await operate(task, 'UK 2', 'Caesarean')
  }, [['LDA: UK 1, agreed, First']]],
  ['has the first form already', async (task) => {
    await sign(task, 'First')
    await send()
    await operate(task, 'UK 2', 'Caesarean')
    // The first form is already out. The second signature brings a new form with both operations,
    // not just the one that was added.
    await sign(task, 'Second')
  }, [['LDA: UK 1, agreed, First'], ['LDA: UK 1, agreed, Second', 'Caesarean: UK 2, agreed, Second']]],
  ['has the whole form already', async (task) => {
    await sign(task, 'First')
    // Completion must not draw again what was sent during the visit, so one form is all there is.
    await send()
  }, [['LDA: UK 1, agreed, First']]],
  ['never agrees to anything', async () => {}, []],
])('with the visit, a client has exactly what he signed: he %s', async (_name, visit, expected) => {
  // send names no task, so this one is made the open task before anything happens.
  const task = (taskModel.value = new Task())
  task.setClient(new Client({ ID: 'HILL', Email: 'hill@example.org' }))
  await addTask(task)
  // In every case there is an operation that needs consent, so an empty result means that it
  // wasn't given, not that nobody had to ask.
  await operate(task, 'UK 1', 'LDA')
  await visit(task)
  expect(await CompleteTask(task)).toBe(true)
  expect(forms).toEqual(expected)
})

test('who completes a visit hears that the note has changed since the client signed it', async () => {
  const task = (taskModel.value = new Task())
  task.setClient(new Client({ ID: 'HILL' }))
  await addTask(task)
  await operate(task, 'UK 1', 'LDA')
  await sign(task, 'First')
  const ask = vi.spyOn(speaker, 'ask').mockImplementation(async (_text, buttons) => Math.max(buttons.indexOf('Finalise'), buttons.indexOf('Never')))
  // Completes the task first and then reads the text of the last question, which is where the
  // warning would stand.
  const isTold = async () => (await CompleteTask(task), ask.mock.lastCall![0].includes('Client: Changed since signed'))
  expect(await isTold()).toBe(false)
  // The same operation on another animal is enough to differ from what was signed.
  await operate(task, 'UK 2', 'LDA')
  expect(await isTold()).toBe(true)
  // Puts back the answers from beforeAll for the tests that follow.
  ask.mockRestore()
})

test('a delivery note that was changed is no longer the one that the client has', () => {
  const sent: Note = { ...newNote({ IsDeliveryNoteReportSent: true, DeliveryNoteReportPdf: 'PDF' }), Products: [newProduct({ GroupDeliveredQuantity: 20 })] }
  const after = (note: Note) =>
    [withoutOldDocuments(sent, note).header].map(({ IsDeliveryNoteReportSent, DeliveryNoteReportPdf }) => [IsDeliveryNoteReportSent, DeliveryNoteReportPdf])[0]
  // A line that went from 20 to 50 clears both the mark and the stored PDF.
  expect(after({ ...sent, Products: sent.Products.map((line) => ({ ...line, GroupDeliveredQuantity: 50 })) })).toEqual([false, ''])
  // Lines are compared by content: copies with equal values keep the PDF, and so does finalising
  // the header.
  expect(after({ ...withHeader(sent, { IsFinalised: true }), Products: sent.Products.map((line) => ({ ...line })) })).toEqual([true, 'PDF'])
})

test('a medicine book in which a cow or a period was corrected is no longer the one that the client has', async () => {
  const task = new Task()
  await addTask(task)
  // With the ID of an existing entry this is a correction of that record; without one it is a new
  // record.
  const treated = (ID: string, WithdrawalMilk: string, entry?: string) =>
    dataEntry(
      DataEntryFormTypes.DiagnosisTreatments,
      new DiagnosisTreatment({ UID: ID, ID, EventDate: '2027-05-10T10:00:00.0000000', MultiTreatments: [{ Product: 'Iodine', Quantity: 10, WithdrawalMilk }] }),
      entry,
    )
  let before = treated('UK 1', '72')
  await changeEntries(task, [{ after: before }])
  const isSentAfter = async (...corrected: Parameters<typeof treated>): Promise<boolean[]> => {
    // Both marks are set anew each time, since an earlier correction may have cleared them.
    await editNote(task, (note) => withHeader(note, { IsMedicineBookSent: true, IsDeliveryNoteReportSent: true }))
    const after = treated(corrected[0], corrected[1], before.ID)
    await changeEntries(task, [{ before, after }])
    // The next correction has to start from the record as it now stands.
    before = after
    return [task.Note!.header.IsMedicineBookSent, task.Note!.header.IsDeliveryNoteReportSent]
  }
  // The calls run one after another, each on the result of the last. Saving the same record again
  // changes nothing; milk from 72 to 96, and then UK 1 to UK 2, each clear the medicine book but
  // leave the delivery note, which stays as sent.
  expect([await isSentAfter('UK 1', '72'), await isSentAfter('UK 1', '96'), await isSentAfter('UK 2', '96')]).toEqual([
    [true, true],
    [false, true],
    [false, true],
  ])
})
