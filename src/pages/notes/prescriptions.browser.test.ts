/*
 * Follows prescriptions through a visit in the browser: from treatment records to the note, from
 * there to a document, and by e-mail into the queue, which makes the prescription final and holds
 * the visit. The tests then go the ways back: taking the e-mail back, deleting and restoring the
 * visit, and reopening it from the menu. The real store and note logic run, while drawing, toasts
 * and questions are replaced. `taskModel` is shared, so a new stored task is put there before each
 * test, and the solutions set in the session decide which kind of note is kept.
 */
import { Quasar } from 'quasar'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { createApp, toRaw } from 'vue'
import { speaker } from '@/core/dialogs'
import { res } from '@/core/texts'
import type { EmailRecord } from '@/data/contract/queues'
import { Emails } from '@/data/tables'
import { aboutOpenTask } from '@/logic/documents/about'
import type { Paper, Section } from '@/logic/documents/content'
import { documentDialog, email, emailDataReport, exportReport, openEmailModal, openExportDialog } from '@/logic/documents/email'
import type { DocumentKind } from '@/logic/documents/kinds'
import { draw } from '@/logic/documents/paper/draw'
import { prescriptionDocument } from '@/logic/documents/prescription'
import { visitPrescription } from '@/logic/documents/visitPrescription'
import { editNote, followWithNote } from '@/logic/notes/follow'
import { unfinalise } from '@/logic/notes/prescriptions'
import { deleteTaskConfirm } from '@/logic/tasks/menu'
import { updateLookup } from '@/models/clients/animals'
import { listBackups } from '@/models/tasks/backups'
import { finishedElsewhere, taskModel } from '@/models/tasks/current'
import { dataEntry, type DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { isHeldByDocument } from '@/models/tasks/locks'
import { _getTaskModel, addTask, restoreBackup } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { session } from '@/core/session'
import { openApp } from '../../../test/fixtures/app'
import TaskActions from '../tasks/menu/TaskActions.vue'
import '../entries/diagnosisTreatments/diagnosisTreatments'
import '../entries/heightsWeights/heightsWeights'

// Vitest hoists this above the imports, so the e-mail logic already gets the replaced `draw`. Its
// behaviour follows in `beforeAll`.
vi.mock('@/logic/documents/paper/draw', () => ({ draw: vi.fn() }))
const papers: Paper[] = []
const toasts: string[] = []

beforeAll(async () => {
  // The user has to be the one whose queue `outbox` reads, otherwise it would find no e-mails.
  await openApp({ currentUser: 'VET' })
  // Without this, `changeEntries` would store the records but the note and its prescriptions would
  // not follow them.
  followWithNote()
  speaker.toast = (_kind, text) => void toasts.push(text)
  // Questions are answered at once with 0, so nothing waits for a click.
  speaker.ask = async () => 0
  // The content is fixed, so the tests can compare a stored `Pdf` with the base64 of the same four
  // characters.
  vi.mocked(draw).mockImplementation(async (paper) => {
    papers.push(paper)
    return new Blob(['%PDF'], { type: 'application/pdf' })
  })
})

beforeEach(async () => {
  // The arrays are emptied in place because the functions set up in `beforeAll` keep pushing to
  // these same objects.
  papers.length = toasts.length = 0
  documentDialog.value = null
  taskModel.value = new Task()
  await addTask(taskModel.value)
})

/**
 * The key comes from the animal, so a second call with the same `ID` gives a new state of the same
 * entry. That is how a correction is made below: the old one as `before`, the new one as `after`.
 */
const treated = (ID: string, Quantity: number, more: object = {}): DataEntry =>
  dataEntry(
    DataEntryFormTypes.DiagnosisTreatments,
    new DiagnosisTreatment({
      UID: ID,
      ID,
      EventDate: '2027-06-10T10:00:00.0000000',
      MultiTreatments: [{ Product: 'Iodine', Quantity, Units: { ID: 'ml', Name: 'ml' }, Dispensed: 'Dispensed', WithdrawalMeat: 28, WithdrawalMilk: 0 }],
      ...more,
    }),
    `ENTRY ${ID}`,
  )

const outbox = async (): Promise<string[]> => (await Emails.load('VET')).map(({ Data }) => (JSON.parse(Data) as EmailRecord).reportType as string)
/**
 * Reads the task back by its ID instead of using the one in memory, which shows whether a change
 * was really saved.
 */
const stored = async (): Promise<Task> => (await _getTaskModel(taskModel.value!.getID()))!

test('a French prescription becomes final with its e-mail, stays open when a treatment changes meanwhile, and can be opened again', async () => {
  session.myAccessibleSolutions = [solutions.FrenchDeliveryNotes, solutions.DiagnosisTreatments]
  const task = taskModel.value!
  const one = treated('FR 1', 10)
  // Different doses, 10 and 20, give two prescriptions, so the test can make one final and watch
  // the other stay open.
  await changeEntries(task, [{ after: one }, { after: treated('FR 2', 20) }])
  // A function, not a value: the note changes several times below, and each use has to see its
  // present state.
  const first = () => task.Note!.Prescriptions[0]!
  const kind = prescriptionDocument(task, first().ID, 'self')

  openExportDialog(kind)
  kind.ticks![0]!.isTicked = false
  // Exporting fills in the animals but leaves `Pdf` empty; only the e-mail makes a prescription
  // final.
  await exportReport(kind)
  expect([first().AnimalText, first().Pdf]).toEqual(['For 1 animal: FR 1', ''])

  openEmailModal(kind)
  email.notes = 'Keep FR 1 in'
  openEmailModal(prescriptionDocument(task, task.Note!.Prescriptions[1]!.ID, 'self'))
  expect(email.notes, 'typed for another one').toBe('')
  openEmailModal(kind)
  // Lets a treatment change at the worst moment: the sections are already worked out with 10 ml
  // when the record is corrected to 12 ml. Sending must notice that its content is out of date and
  // neither queue an e-mail nor keep a PDF nor hold the visit.
  const slow: DocumentKind = {
    ...kind,
    async sections(inputs) {
      const sections = await kind.sections(inputs)
      await changeEntries(task, [{ before: one, after: treated('FR 1', 12) }])
      return sections
    },
  }
  expect(await emailDataReport(slow)).toBe(false)
  expect([await outbox(), first().Pdf, isHeldByDocument(task), toasts]).toEqual([[], '', false, [res.TreatmentsHaveChangedMeanwhileNothingWasSent]])

  // The same document goes out once nothing changes in between, now with the corrected 12 ml.
  expect(await emailDataReport(kind)).toBe(true)
  const { Note, IsReported } = await stored()
  expect([await outbox(), IsReported, Note]).toEqual([['NewPrescription'], true, task.Note])
  // `Lines` is filled only for the prescription that was sent, as a copy of what it said at that
  // time. The open one keeps null.
  expect(Note!.Prescriptions).toMatchObject([
    { Pdf: `data:application/pdf;base64,${btoa('%PDF')}`, SelfSigned: true, RenewalProhibited: false, Lines: [{ TreatmentQuantity: 12, WithdrawalMeat: 28 }] },
    { Pdf: '', Lines: null },
  ])
  // One final prescription is enough to hold the whole visit, though the second is still open.
  expect(isHeldByDocument(task)).toBe(true)
  const numbers = () => task.Note!.Prescriptions.map(({ PrescriptionNo }) => PrescriptionNo)
  const [sent, open] = numbers()
  await unfinalise(task)
  expect([isHeldByDocument(task), first().Lines, (await stored()).Note]).toEqual([false, null, task.Note])
  expect([await outbox(), toasts.at(-1)], 'nobody gets what was taken back').toEqual([[], res.TheEmailWasTakenBack])
  // The reopened prescription gets a new number, neither the one that was sent nor the one of its
  // neighbour. The prescription that was never sent keeps its own.
  expect([numbers()[1], numbers()[0] === sent, numbers()[0] === open], 'a number stands for one document').toEqual([open, false, false])

  // Another device completes the visit while a dialog is open.
  expect(await emailDataReport(prescriptionDocument(task, task.Note!.Prescriptions[1]!.ID, 'self'))).toBe(true)
  const visit = task.getID()
  // The set compares by identity, and Vue's reactive proxy is a different object from the task
  // behind it, so the raw task has to go in.
  finishedElsewhere.add(toRaw(task))
  Object.assign(task, { Complete: true, SyncDate: '2027-06-10T12:00:00.0000000' })
  expect(await emailDataReport(kind)).toBe(false)
  await unfinalise(task)
  // Once the visit is finished elsewhere, nothing more is sent and nothing is taken back: the
  // second prescription's e-mail is still the only one in the queue, and the task keeps its ID.
  expect([task.getID(), (await outbox()).length]).toEqual([visit, 1])
})

test('a deleted visit comes back without what its waiting e-mail had made final', async () => {
  session.myAccessibleSolutions = [solutions.FrenchDeliveryNotes, solutions.DiagnosisTreatments]
  const task = taskModel.value!
  await changeEntries(task, [{ after: treated('FR 1', 10) }])
  const kind = prescriptionDocument(task, task.Note!.Prescriptions[0]!.ID, 'self')
  openEmailModal(kind)
  expect(await emailDataReport(kind)).toBe(true)
  await deleteTaskConfirm(task)
  const restored = await _getTaskModel(await restoreBackup((await listBackups())[0]!))
  // The e-mail had set both `Pdf` and `IsReported`. They must not survive in the backup, or the
  // restored visit would be held by a prescription that nobody received.
  expect([restored!.Note!.Prescriptions.map(({ Pdf }) => Pdf), restored!.IsReported]).toEqual([[''], false])
})

test('a practice that works without notes by now still gets at the prescription that holds a visit', async () => {
  session.myAccessibleSolutions = [solutions.FrenchDeliveryNotes, solutions.DiagnosisTreatments]
  const task = taskModel.value!
  await changeEntries(task, [{ after: treated('FR 1', 10) }])
  // Writes the PDF straight into the note, so the visit is held without an e-mail in the queue.
  await editNote(task, (note) => ({ ...note, Prescriptions: note.Prescriptions.map((one) => ({ ...one, Pdf: 'data:application/pdf;base64,AA==' })) }))
  // The solution is withdrawn only after the prescription is final. The menu must go by what the
  // visit holds, not by what the practice may use now.
  session.myAccessibleSolutions = [solutions.DiagnosisTreatments]
  const menu = createApp(TaskActions, { task }).use(Quasar, {})
  menu.mount(document.body.appendChild(document.createElement('div')))
  await page.getByRole('button', { name: 'Unfinalise All' }).click()
  // The click only starts the work, so the result is polled for.
  await expect.poll(() => isHeldByDocument(task)).toBe(false)
  menu.unmount()
})

/**
 * Gives the cell texts of the table lines; headings and sections of other kinds fall away.
 */
const cellsOf = (sections: readonly Section[]): string[][] =>
  sections.flatMap((
    section,
  ) => (section.kind === 'table' ? section.lines.flatMap((line) => (line.heading === undefined ? [line.cells.map(({ text }) => text)] : [])) : []))

test('elsewhere, animals treated alike share a line with their weight, and one that is corrected makes the document an old one', async () => {
  session.myAccessibleSolutions = [solutions.NewDeliveryNotes, solutions.DiagnosisTreatments]
  updateLookup(['UK 1', 'UK 2'].map((ID) => ({ ID, AnimalID: ID, ManagementID: '' }) as never))
  const task = taskModel.value!
  // The weight of UK 1 comes from this separate record, while UK 2 carries its own in the
  // treatment. The document has to find both: 480 + 600 = 1080 kg.
  const weighed = dataEntry(DataEntryFormTypes.HeightsWeights, {
    UID: 'UK 1',
    ID: 'UK 1',
    toPayload: () => JSON.stringify({ UID: 'UK 1', ID: 'UK 1', EventDate: '2027-06-10T10:00:00.0000000', Weight: '480' }),
  })
  const two = treated('UK 2', 10, { Weight: 600 })
  await changeEntries(task, [{ after: weighed }, { after: treated('UK 1', 10) }, { after: two }])
  const animals = async (): Promise<string[]> => {
    const sections = await visitPrescription.sections({ about: aboutOpenTask(), texts: res, locale: 'en-gb', notes: '' })
    // Keeps the first of each pair of table lines, and of its cells the second, with the animals,
    // and the fifth, with the delivered quantity.
    return cellsOf(sections).flatMap(([, cell, , , delivered], line) => (line % 2 ? [] : `${cell!.replaceAll('\n', ' ')}: ${delivered}`))
  }
  expect(await animals()).toEqual(['2 animals, UK 1 UK 2 1080 kg: 20 ml'])

  await editNote(task, (note) => ({ ...note, header: { ...note.header, IsPrescriptionSent: true } }))
  await changeEntries(task, [{ before: two, after: treated('UK 2', 12, { Weight: 600 }) }])
  // With 10 and 12 ml the animals are no longer treated alike, so the shared line splits and each
  // half shows its own weight.
  expect(await animals()).toEqual(['1 animal, UK 1 480 kg: 10 ml', '1 animal, UK 2 600 kg: 12 ml'])
  expect(task.Note!.header.IsPrescriptionSent).toBe(false)
})
