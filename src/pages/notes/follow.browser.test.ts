/*
 * Checks that a delivery note follows the entries of its task, in memory and in the store alike.
 * The tests change entries or the note, or switch the accessible solutions and open the note
 * again, and then compare short texts made from its products, services and prescriptions. The
 * session and the view model are shared by all the tests here, so those that depend on a way of
 * charging set the solutions themselves. The note must be connected with followWithNote after the
 * app is opened and before the first entry changes.
 */
import { beforeAll, expect, test } from 'vitest'
import { localText } from '@/core/dates'
import { newGuid } from '@/core/ids'
import { session } from '@/core/session'
import { NewDeliveryNote, NewDeliveryNote_Service } from '@/data/tables'
import { isHeld } from '@/logic/cases/caseDeletion'
import { editNote, followWithNote, openNote } from '@/logic/notes/follow'
import { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { withHeader } from '@/models/notes/consent'
import { saveProduct, type GroupFields } from '@/models/notes/edits'
import { groupsOf, type Note } from '@/models/notes/note'
import { dataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { isHeldByDocument } from '@/models/tasks/locks'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { openApp } from '../../../test/fixtures/app'
import '../entries/diagnosisTreatments/diagnosisTreatments'

beforeAll(async () => {
  await openApp({ myAccessibleSolutions: [solutions.NewDeliveryNotes, solutions.DiagnosisTreatments] })
  followWithNote()
})

/**
 * Product and batch are the same each time, so that several of these add up in one group.
 */
const treatment = (ID: string, Quantity: number) =>
  dataEntry(
    DataEntryFormTypes.DiagnosisTreatments,
    new DiagnosisTreatment({ UID: ID, ID, EventDate: '2027-05-10T10:00:00.0000000', MultiTreatments: [{ Product: 'Iodine', Quantity, BatchNo: 'B7' }] }),
  )

/**
 * One text for each product group and then for each service, so that a whole note can be compared
 * as a short list.
 */
const rows = (note: Note | null): string[] => [
  ...groupsOf(note!).map(({ name, total }) => `${name} ${total}`),
  ...note!.Services.map(({ Service, Quantity }) => `${Service!.value} ${Quantity}`),
]

test('entries and note change together, on disk as on screen', async () => {
  const task = new Task()
  await addTask(task)
  const [one, two] = [treatment('UK 1', 10), treatment('UK 2', 5)]
  // Loads the task again from the store and holds it against the one in memory: both must show the
  // same rows and the same counts.
  const expectRows = async (...expected: string[]): Promise<void> => {
    const stored = await _getTaskModel(task.getID())
    expect([rows(task.Note), rows(stored!.Note)]).toEqual([expected, expected])
    expect(stored!.counts).toEqual(task.counts)
  }
  await changeEntries(task, [{ after: one }, { after: two }])
  await expectRows('Iodine 15', 'Diagnosis and Treatments 2')
  // With a before and no after the entry is removed, and its 5 goes from the total of 15.
  await changeEntries(task, [{ before: two }])
  await expectRows('Iodine 10', 'Diagnosis and Treatments 1')
  // The quotation marks have to survive being stored as JSON.
  await editNote(task, (note) => ({
    ...note,
    header: { ...note.header, Auto: false, ClientNotes: 'Keep "her" in' },
    Products: note.Products.map((line) => ({ ...line, Advice: 'Twice a day' })),
  }))
  const stored = (await _getTaskModel(task.getID()))!.Note!
  expect([stored.header.ClientNotes, stored.header.Auto, stored.Products[0]!.Advice]).toEqual(['Keep "her" in', false, 'Twice a day'])

  // What could not be worked out is, once the note is opened.
  await editNote(task, (note) => ({ ...note, Products: [], header: { ...note.header, Stale: [one.ID] } }))
  // The products were emptied and the first entry was marked as stale, so opening works that entry
  // out again and finds its 10. The service stays at 1 and isn't counted a second time.
  expect(rows(await openNote(task))).toEqual(['Iodine 10', 'Diagnosis and Treatments 1'])
})

/**
 * A line typed by hand with no record behind it. The tests use it to tell what was typed from what
 * was recorded.
 */
const boots: GroupFields = {
  Product: 'Boots',
  GroupDeliveredQuantity: 2,
  PracticeProduct: null,
  BatchNo: '',
  Expiration: '',
  Units: null,
  PackSize: null,
  ChargeByPack: false,
  Location: null,
  StockLocationID: null,
  Stock: null,
  Description: '',
  Advice: '',
  CaseID: '',
}

test('where the practice comes to charge in another way, only what was recorded is worked out anew', async () => {
  const task = new Task()
  await addTask(task)
  const record = new DiagnosisTreatment({
    ID: 'UK 1',
    EventDate: localText(),
    MultiTreatments: [{ Product: 'Iodine', Quantity: 10, Dispensed: 'Administered' }],
  })
  await changeEntries(task, [{ after: dataEntry(DataEntryFormTypes.DiagnosisTreatments, record) }])
  await openNote(task)
  // Null instead of a group key adds a new line. The signature is there to see whether it outlasts
  // the changes below.
  await editNote(task, (note) => withHeader(saveProduct(note, null, boots), { ClientSignatureImage: 'signed' }))
  // Reads from the store, so the checks below hold for what was saved and not just for what is in
  // memory.
  const charged = async () => {
    const { Note } = (await _getTaskModel(task.getID()))!
    return [Note!.header.ClientSignatureImage, ...groupsOf(Note!).map(({ name, delivered }) => `${name} ${delivered}`)]
  }
  expect(await charged()).toEqual(['signed', 'Iodine 10', 'Boots 2'])

  session.myAccessibleSolutions = [solutions.OperatorDeliveryNote]
  await openNote(task)
  // What came from the record is gone under this way of charging, while the typed line and the
  // signature stay.
  expect(await charged()).toEqual(['signed', 'Boots 2'])
  session.myAccessibleSolutions = [solutions.NewDeliveryNotes]
  await openNote(task)
  // Back again, the iodine is worked out from its record once more. It now follows the boots, as
  // they never left the note.
  expect(await charged()).toEqual(['signed', 'Boots 2', 'Iodine 10'])
})

test('a note from before is counted, signed and numbered as it was then', async () => {
  session.myAccessibleSolutions = [solutions.OperatorDeliveryNote]
  const task = new Task()
  await addTask(task)
  // A header in an older form: remarks under Notes, and consent given as one answer for a list of
  // entries.
  const header = {
    MigrationNo: 2,
    ProcessMode: 'Practice',
    PrescriptionNo: 'RX-1',
    Notes: 'Ring first',
    ServiceConsentDataEntries: ['a', 'b'],
    ConsentResponse: { HasServiceConsent: true, IsOver18: true },
  }
  // The older form of a service has one quantity for a plain list of entries, and a position that
  // counts other lines too.
  const scan = { ID: newGuid(), Position: 7, IsProcedure: true, Service: { data: 'S', value: 'Scan' }, DataEntries: ['a', 'b'], Quantity: 2 }
  // Written straight into the tables, as the model would store the present form instead.
  await NewDeliveryNote.put([task.getID(), task.getID(), JSON.stringify(header), ''])
  await NewDeliveryNote_Service.put([task.getID(), scan.ID, JSON.stringify(scan), ''])

  // Loaded anew, because the task created above knows nothing of the rows just written.
  const old = (await _getTaskModel(task.getID()))!
  await openNote(old)
  const { Note: note } = (await _getTaskModel(task.getID()))!
  // Opening brings the header up to date and saves it: the remarks move to PracticeNotes, and the
  // entries that were consented to are now listed as confirmed.
  expect(note!.header).toMatchObject({ MigrationNo: 5, PracticeNotes: 'Ring first', ServiceConsentDataEntriesConfirmed: ['a', 'b'] })
  // The quantity of 2 is shared out between entries a and b as 1 each, and the position of 7
  // becomes 1, as this is the only line left to number.
  expect(note!.Services).toMatchObject([{ Position: 1, Quantity: 2, AutoQuantity: 2, AnimalServiceMap: { a: { quantity: 1 }, b: { quantity: 1 } } }])
})

test('in France, prescriptions follow what is recorded, hold the visit once they are final, and outlast another way to charge', async () => {
  session.myAccessibleSolutions = [solutions.FrenchDeliveryNotes]
  // Numbers go on from here, so the first prescription gets RX-1001.
  Object.assign(viewModel, { PrescriptionPrefix: 'RX', PrescriptionRev: 1000 })
  const task = new Task()
  await addTask(task)
  // Each call also checks that store and memory hold the same note, and then sums it up: the mode,
  // whether it is final, its own number, and each prescription with the number of its entries.
  const said = async () => {
    const stored = (await _getTaskModel(task.getID()))!.Note!
    expect(stored).toEqual(task.Note)
    const { header: { IsFinalised, PrescriptionNo, ProcessMode }, Prescriptions } = stored
    return [ProcessMode, IsFinalised, PrescriptionNo, ...Prescriptions.map((one) => `${one.PrescriptionNo} ${one.DataEntries.length}`)]
  }
  const [one, two] = [treatment('UK 1', 10), treatment('UK 2', 10)]
  await changeEntries(task, [{ after: one }])
  await changeEntries(task, [{ after: two }])
  expect(await said()).toEqual(['France', true, null, 'RX-1001 2'])
  // The new treatment takes over the ID of the old entry, which makes this a correction from 10 to
  // 12.
  await changeEntries(task, [{ before: two, after: { ...treatment('UK 2', 12), ID: two.ID } }])
  await editNote(task, (note) => saveProduct(note, null, { ...boots, CaseID: 'OUTBREAK' }))
  // With equal doses both entries stood on RX-1001. Now that they are 10 and 12, they stand on a
  // prescription each.
  expect(await said()).toEqual(['France', true, null, 'RX-1001 1', 'RX-1002 1'])

  session.myAccessibleSolutions = [solutions.NewDeliveryNotes]
  await openNote(task)
  // The standard way has one number for the whole note, so the list of prescriptions is empty and
  // the next number, RX-1003, is drawn.
  expect(await said()).toEqual(['Standard', null, 'RX-1003'])
  session.myAccessibleSolutions = [solutions.FrenchDeliveryNotes]
  await openNote(task)
  // The two prescriptions come back under the numbers they had; no new ones are used up. Just
  // their order has changed.
  expect(await said()).toEqual(['France', true, null, 'RX-1002 1', 'RX-1001 1'])
  // The iodine is 10 + 12 = 22. The total counts what was recorded, so the boots show 0 although 2
  // of them are charged.
  expect(rows(task.Note)).toEqual(['Boots 0', 'Iodine 22', 'Diagnosis and Treatments 2'])

  // Puts a document on the first prescription only. An empty text takes it away again.
  const finalise = (Pdf: string) => (note: Note) => ({ ...note, Prescriptions: note.Prescriptions.map((its, index) => (index ? its : { ...its, Pdf })) })
  expect(isHeldByDocument(task)).toBe(false)
  await editNote(task, finalise('data:application/pdf;base64,AA=='))
  // One prescription with a document is enough to hold the whole visit.
  expect(isHeldByDocument(task)).toBe(true)
  // A case is held if something on the note is charged to it, as the boots are to OUTBREAK.
  // Another ID isn't held, even in the same task.
  expect(['OUTBREAK', 'NOTHING CHARGED'].map((id) => isHeld(task, id)), 'a case that can’t be deleted').toEqual([true, false])
  // An entry that needs no prescription still reaches the note while the visit is held.
  await changeEntries(task, [{ after: dataEntry(DataEntryFormTypes.BCS, { UID: 'UK 3', ID: 'UK 3', toPayload: () => '{}' }) }])
  expect(rows(task.Note).at(-1)).toBe('BCS 1')
  session.myAccessibleSolutions = [solutions.NewDeliveryNotes]
  await openNote(task)
  // With a document in place, another way of charging leaves the note as it is, unlike the change
  // further up, which emptied the prescriptions.
  expect(await said(), 'with its document').toEqual(['France', true, null, 'RX-1002 1', 'RX-1001 1'])
  await editNote(task, finalise(''))
  // Once the document is gone, the visit is free again.
  expect(isHeldByDocument(task)).toBe(false)
})
