/*
 * Checks that the delivery note, the consent form and the medicine book say what was recorded and
 * what was then corrected on the note. The tests record treatments, change the note with editNote,
 * and read the papers as plain cell texts through read and cellsOf. Since read asks for the open
 * task, each test that uses it sets taskModel.value first. The last two tests look at the mark for
 * a sent medicine book and at the columns on screen.
 */
import { beforeAll, expect, test } from 'vitest'
import { res } from '@/core/texts'
import { aboutOpenTask } from '@/logic/documents/about'
import type { TrackedTreatmentDTO } from '@/data/contract/animals'
import { consentForm } from '@/logic/documents/consentForm'
import type { Section } from '@/logic/documents/content'
import { deliveryNote } from '@/logic/documents/deliveryNote'
import type { DocumentKind } from '@/logic/documents/kinds'
import { editNote, followWithNote } from '@/logic/notes/follow'
import { rowsOf } from '@/logic/notes/rows'
import { medicineBook } from '@/logic/reports/medicineBook'
import { documentOf } from '@/logic/reports/report'
import { signed } from '@/models/notes/consent'
import { saveUpdates } from '@/models/treatments/tracker'
import { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { dataEntry, type EntryChange } from '@/models/tasks/DataEntry'
import { taskModel } from '@/models/tasks/current'
import { caseEntry, newCase, unknownAnimal } from '@/models/cases/case'
import { saveProduct } from '@/models/notes/edits'
import { getGroupKey, newProduct } from '@/models/notes/note'
import { changeEntries } from '@/models/tasks/entries'
import { addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { openApp } from '../../../test/fixtures/app'
import { noteColumns } from './columns'
import { diagnosisTreatments } from '../entries/diagnosisTreatments/diagnosisTreatments'
import '../entries/tracker/treatmentTracker'

beforeAll(async () => {
  await openApp({ myAccessibleSolutions: [solutions.NewDeliveryNotes, solutions.DiagnosisTreatments] })
  followWithNote()
})

/**
 * The product name looks like markup on purpose: it has to come out letter for letter. Each call
 * records 2.2 of it from batch B7.
 */
const operated = (ID: string, Services: object[], Dispensed = 'Administered', Protocols: object[] = []) =>
  dataEntry(
    DataEntryFormTypes.DiagnosisTreatments,
    new DiagnosisTreatment({
      UID: ID,
      ID,
      EventDate: '2027-05-10T10:00:00.0000000',
      Services,
      Protocols,
      MultiTreatments: [{ Product: '<b>Iodine</b>', Quantity: 2.2, BatchNo: 'B7', Dispensed }],
    }),
  )

/**
 * Papers are built from whichever task is open at this moment, with the English texts.
 */
const read = async ({ sections }: DocumentKind): Promise<readonly Section[]> => sections({ about: aboutOpenTask(), texts: res, locale: 'en-gb', notes: '' })
/**
 * A heading line becomes an empty list, so [] in an expected result marks a heading. Sections
 * other than tables don't appear at all.
 */
const cellsOf = (sections: readonly Section[]): string[][] =>
  sections.flatMap((
    section,
  ) => (section.kind === 'table' ? section.lines.map((line) => (line.heading === undefined ? line.cells.map(({ text }) => text) : [])) : []))

test('the note says what the screen says, and each operation has one page with all its animals and both signatures', async () => {
  const task = (taskModel.value = new Task())
  await addTask(task)
  // These two need consent and so should get a page on the form; the scan below doesn't.
  const [lda, dehorning] = [{ data: 'LDA', value: 'LDA surgery', IsConsentRequired: true }, { value: 'Dehorning', IsConsentRequired: true }]
  // A check-up three days ahead that is still to be delivered. The note expected below has no line
  // for it.
  const planned = {
    ID: 'P',
    Name: 'After calving',
    Steps: [{ ID: 'S', Name: 'Check-up', StandardServiceID: 'C', Volume: 1, Days: 3, Dispensed: 'ToBeDelivered' }],
  }
  // Two doses are administered and one is dispensed, 6.6 in all. UK 2 has the LDA in two records,
  // which shows whether the form names an animal twice.
  await changeEntries(task, [
    { after: operated('UK 1', [lda, { data: 'S', value: 'Scan' }]) },
    { after: operated('UK 2', [lda, dehorning]) },
    { after: operated('UK 2', [lda], 'Dispensed', [planned]) },
  ])
  // 7 is charged although 6.6 was recorded, so the papers have to place the difference somewhere.
  // Of the two clinical notes only the second is for the client.
  await editNote(task, (note) => ({
    ...signed(note, { ClientSignatureImage: 'AA==' }, { HasServiceConsent: true, IsOver18: true, HasOwnersConsent: false, HasCascadeWithdrawalConsent: false }),
    Products: note.Products.map((line) => ({ ...line, Advice: 'Twice a day', GroupDeliveredQuantity: 7 })),
    ClinicalNotes: [{ ID: 'C', Note: 'For the office', ClientNote: false, Position: 9 }, { ID: 'D', Note: 'Keep her in', ClientNote: true, Position: 10 }],
  }))

  const note = await read(deliveryNote)
  expect(rowsOf(task.Note!).find(({ kind }) => kind === 'product')).toMatchObject({ name: '<b>Iodine</b>', quantity: 7 })
  // The recorded amount stands before the delivered one. Administered takes its full 4.4 of the 7,
  // and what remains, 7 - 4.4 = 2.6, goes to the dispensed line, which had 2.2. The visit itself
  // counts 3, once for each record, and each service is listed under its animal for each record.
  expect(cellsOf(note)).toEqual([
    ['<b>Iodine</b>\nAdvice: Twice a day', 'B7', '', '4.4', '4.4', 'Administered'],
    ['<b>Iodine</b>\nAdvice: Twice a day', 'B7', '', '2.2', '2.6', 'Dispensed'],
    ['Diagnosis and Treatments', '3'],
    ['UK 1', 'LDA surgery\nSurgical consent given', '1'],
    ['UK 1', 'Scan', '1'],
    ['UK 2', 'LDA surgery\nSurgical consent given', '1'],
    ['UK 2', 'Dehorning\nSurgical consent given', '1'],
    ['UK 2', 'LDA surgery\nSurgical consent given', '1'],
  ])
  // The last section holds the client's note alone, without the one for the office.
  expect(note.at(-1)).toEqual({ kind: 'text', text: 'Clinical Note\nKeep her in' })

  const form = await read(consentForm)
  // Animals are gathered by operation, so UK 2 stands once under the LDA despite its two records.
  expect(cellsOf(form)).toEqual([['LDA surgery', 'UK 1, UK 2'], ['Dehorning', 'UK 2']])
  // Two operations need just one break, the one between them.
  expect(form.filter(({ kind }) => kind === 'page')).toEqual([{ kind: 'page', hasHead: true }])
  // One block of signatures for each operation, with two signatures in each.
  expect(form.flatMap((section) => (section.kind === 'signatures' ? [section.signatures.length] : []))).toEqual([2, 2])
})

test('the medicine book has every product under the batch that the vet has corrected on the note', async () => {
  const task = (taskModel.value = Object.assign(new Task(), { ActualStartDate: '2027-05-10T09:00:00.0000000' }))
  await addTask(task)
  // No days and no hours, so this step is due at once and counts as given on the day.
  const step = { ID: 'S', Name: 'Sealant', StandardProductID: 'SEAL', Volume: 4, Unit: 'tube', Days: 0, Hours: 0, Dispensed: 'Administered' }
  const payload = {
    ID: 'UK 1',
    EventDate: '2027-05-10T10:00:00.0000000',
    Protocols: [{ ID: 'P', Name: 'Dry off', Steps: [step] }],
    MultiTreatments: [{ Product: 'Iodine', Quantity: 5, Dispensed: 'Dispensed' }],
  }
  // A plain object with its own toPayload puts the payload in exactly as written above.
  await changeEntries(task, [{ after: dataEntry(DataEntryFormTypes.DiagnosisTreatments, { UID: '', ID: 'UK 1', toPayload: () => JSON.stringify(payload) }) }])
  // Just the fields this test needs, hence the cast.
  const planned = {
    AnimalID: 'A',
    TreatmentID: 'T',
    TreatmentText: 'Zinc',
    Volume: 2,
    IsProduct: true,
    Route: '',
    BatchNo: 'Z1',
    Expiration: '',
    PersonAdministered: 'Jo',
  } as TrackedTreatmentDTO
  // The same planned treatment twice, once confirmed and once not. Zinc is expected in the book
  // and Copper is not.
  await saveUpdates(task, payload.EventDate, [
    { ...planned, Dispensed: 'Administered', Confirmed: true },
    { ...planned, TreatmentID: 'U', TreatmentText: 'Copper', Dispensed: 'ToBeDelivered', Confirmed: false },
  ])
  // The mark shows where a batch was taken from: Z1 becomes Z1!, and a product without a batch
  // gets just the mark. A batch without it would come from the record, not from the note.
  await editNote(task, (note) => ({ ...note, Products: note.Products.map((line) => ({ ...line, BatchNo: `${line.BatchNo}!` })) }))

  const sections = await read(documentOf(medicineBook, task))
  // First come the totals by product, then the rows for each animal, and last the protocol steps.
  // Periods that nobody entered read Unknown, and so does the animal of the Zinc, which is known
  // here only by its ID.
  expect(cellsOf(sections)).toEqual([
    ['Sealant', '!', '4 tubes'],
    ['Iodine', '!', '5'],
    ['Zinc', 'Z1!', '2'],
    [],
    ['UK\u00a01', '!', '5', 'Unknown', 'Unknown', ''],
    [],
    ['Unknown', 'Z1!', '2', 'Unknown', 'Unknown', 'Jo'],
    ['UK\u00a01'],
    ['1', 'Sealant', '0', '0', '4\u00a0tubes', '!', 'Unknown', 'Unknown'],
  ])
  // The book has one landscape page and a single month, as everything was given on the same day.
  expect(sections.filter(({ kind }) => kind === 'page' || kind === 'month')).toMatchObject([{ orientation: 'l' }, { kind: 'month' }])
})

test('a dose has the batch of its own record, and one that was typed on the line holds for all its doses', async () => {
  const task = (taskModel.value = Object.assign(new Task(), { ScheduledStartDate: '2027-05-10T09:00:00.0000000' }))
  await addTask(task)
  // Left out, the batch is empty: that is the dose whose batch nobody noted.
  const treated = (ID: string, Quantity: number, BatchNo = ''): EntryChange => ({
    after: dataEntry(
      DataEntryFormTypes.DiagnosisTreatments,
      new DiagnosisTreatment({
        ID,
        EventDate: '2027-05-10T10:00:00.0000000',
        MultiTreatments: [{ Product: 'Iodine', Quantity, Units: { ID: 'u', Name: 'ml' }, BatchNo, Dispensed: 'Administered' }],
      }),
    ),
  })
  // Gathers four views of the same batches to compare at once: the first line of the delivery
  // note, the first line of the book, and the batch beside each cow in the book and in the
  // treatment report.
  const batches = async (): Promise<unknown> => {
    const [book, report] = await Promise.all([medicineBook, diagnosisTreatments.report!].map(async (one) => cellsOf(await read(documentOf(one, task)))))
    // Keeps the rows that begin with a cow and have a dose in ml in the third cell. Rows with the
    // product's name in the second cell have another layout and are passed over.
    const ofCows = (cells: string[][]) =>
      cells.filter(([id, batch, dose]) => id?.startsWith('UK') && dose && /ml$/.test(dose) && batch !== 'Iodine').map(([, batch]) => batch)
    return [cellsOf(await read(deliveryNote))[0]!.slice(1, 4), book![0]!.slice(1), ofCows(book!), ofCows(report!)]
  }
  await changeEntries(task, [treated('UK 20', 10, 'A7')])
  await changeEntries(task, [treated('UK 21', 6)])
  const inPart = 'A7\n6 ml without batch'
  // The line covers 10 ml from A7 and 6 ml without a batch, 16 ml together, and says so. Beside
  // the cows each dose keeps its own batch, so the second is empty.
  expect(await batches()).toEqual([[inPart, '', '16 ml'], [inPart, '16 ml'], ['A7', ''], ['A7', '']])

  // The key of the existing group makes this a change to that line and not a new one.
  await editNote(task, (note) => saveProduct(note, getGroupKey(note.Products[0]!), { ...note.Products[0]!, BatchNo: 'B9' }))
  await changeEntries(task, [treated('UK 22', 4)])
  // B9 now holds for all three cows: for UK 20, recorded with A7, and also for UK 22, recorded
  // after the batch was typed. The total is 10 + 6 + 4 = 20 ml.
  expect(await batches()).toEqual([['B9', '', '20 ml'], ['B9', '20 ml'], ['B9', 'B9', 'B9'], ['B9', 'B9', 'B9']])
})

test('a medicine book that was sent is another one once the animals of a disease case change', async () => {
  const task = (taskModel.value = new Task())
  await addTask(task)
  // The case notes hold the number of animals as text, so the payload for two animals contains
  // "2", which is replaced further down.
  const sick = (...Animals: string[]) =>
    caseEntry({ ...newCase([]), ID: 'OUTBREAK', Animals: Animals.map((AnimalID) => unknownAnimal(AnimalID, '')), CaseNotes: String(Animals.length) })
  const [two, one] = [sick('7', '9'), sick('7')]
  await changeEntries(task, [{ after: two }])
  // The product is tied to the animals by its CaseID alone; no treatment record stands behind it.
  await editNote(task, (note) => ({
    ...note,
    Products: [newProduct({ Product: 'Florfenicol', GroupDeliveredQuantity: 60, CaseID: 'OUTBREAK', Manual: true })],
  }))
  // Marked as sent only now, so that adding the product can't be what clears the mark.
  await editNote(task, (note) => ({ ...note, header: { ...note.header, IsMedicineBookSent: true } }))
  // Just the notes of the case change and the animals stay, so the book is still the one that was
  // sent. The text to replace must match the payload exactly, as replace leaves it alone
  // otherwise.
  await changeEntries(task, [{ before: two, after: { ...two, Payload: two.Payload.replace('"CaseNotes":"2"', '"CaseNotes":"quiet"') } }])
  expect(task.Note!.header.IsMedicineBookSent).toBe(true)
  // Now 9 is no longer in the case, and with it the list of treated animals differs.
  await changeEntries(task, [{ before: two, after: one }])
  expect(task.Note!.header.IsMedicineBookSent).toBe(false)
})

test('what comes on another prescription names that, on paper as on the screen', async () => {
  const task = (taskModel.value = new Task())
  await addTask(task)
  const MultiTreatments = [{ Product: 'Iodine', Quantity: 5, Dispensed: 'Other', ChildPrescription: 'RX-9981' }]
  await changeEntries(task, [{
    after: dataEntry(DataEntryFormTypes.DiagnosisTreatments, new DiagnosisTreatment({ ID: 'UK 1', EventDate: '2027-05-10T10:00:00.0000000', MultiTreatments })),
  }])
  // The 5 counts as recorded, but the delivered cell is empty, as this came on another
  // prescription.
  expect(cellsOf(await read(deliveryNote))[0]).toEqual(['Iodine', '', '', '5', '', 'Other (RX-9981)'])
  const rows = rowsOf(task.Note!)
  // Not for a practice, since the columns by order type are left out there. Columns without a text
  // function give undefined and don't disturb the comparison.
  const screen = noteColumns(rows, false, []).map(({ key, text }) => [key, text?.(rows[0]!)])
  expect(screen).toEqual(expect.arrayContaining([['Other', '5 (RX-9981)'], ['prescribed', '5']]))
})
