/*
 * Checks how a visit runs in France, where a note has a list of prescriptions instead of one
 * number. Sending is mocked and the questions are collected in asked, so a test can tell what the
 * user was asked and which papers would have gone out. The first test takes one visit from
 * recording through a finalised prescription to completion; the second reads the delivery note and
 * the medicine book. treat records on the open task, so taskModel.value must be set before it is
 * called.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import { res } from '@/core/texts'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { _getPermissions } from '@/data/user/permissions'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { aboutOpenTask } from '@/logic/documents/about'
import { consentForm } from '@/logic/documents/consentForm'
import { deliveryNote } from '@/logic/documents/deliveryNote'
import { publishQuietly } from '@/logic/documents/email'
import type { DocumentKind } from '@/logic/documents/kinds'
import { completeWithNote } from '@/logic/notes/completion'
import { mayDelete } from '@/logic/notes/deleting'
import { editNote, followWithNote } from '@/logic/notes/follow'
import { medicineBook } from '@/logic/reports/medicineBook'
import { documentOf } from '@/logic/reports/report'
import { CompleteTask } from '@/logic/tasks/completion'
import { openTreatment } from '@/logic/treatments/treatmentDialog'
import { signed, toBeAsked } from '@/models/notes/consent'
import { taskModel } from '@/models/tasks/current'
import { dataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { viewModel } from '@/models/user/TaskManager'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { openApp } from '../../../test/fixtures/app'
import '../entries/diagnosisTreatments/diagnosisTreatments'

// Reports success without sending anything, and keeps the calls so that the test can look for a
// kind of paper in them.
vi.mock('@/logic/documents/email', () => ({ publishQuietly: vi.fn(async () => true) }))
/**
 * The texts of all questions in the order in which they were asked.
 */
const asked: string[] = []

beforeAll(async () => {
  await openApp({ myAccessibleSolutions: [solutions.FrenchDeliveryNotes, solutions.DiagnosisTreatments] })
  useSettings(new SettingsModel())
  await _getPermissions()
  Object.assign(viewModel, { PrescriptionPrefix: 'RX', PrescriptionRev: 1000 })
  followWithNote()
  completeWithNote()
})

/**
 * The additions are spread last, so they replace the defaults: line within the product, more
 * within the whole record. A caller that passes Services, for example, replaces the operation.
 */
const treat = (ID: string, Quantity: number, line: object = {}, more: object = {}) =>
  changeEntries(taskModel.value!, [{
    after: dataEntry(
      DataEntryFormTypes.DiagnosisTreatments,
      new DiagnosisTreatment({
        UID: ID,
        ID,
        EventDate: '2027-06-10T10:00:00.0000000',
        MultiTreatments: [{ Product: { data: 'LIDO', value: 'Lidocaine' }, Quantity, Dispensed: 'Administered', WithdrawalMeat: 28, ...line }],
        Services: [{ value: 'LDA surgery', IsConsentRequired: true }],
        ...more,
      }),
    ),
  }])

test('French clients tick and sign nothing, and a visit is complete with its prescriptions', async () => {
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  await treat('UK 1', 10)
  await treat('UK 2', 20)
  // The number belongs to each prescription here, so the note itself has none, and it counts as
  // final from the start.
  expect(task.Note!.header).toMatchObject({ PrescriptionNo: null, DefaultLocation: null, IsFinalised: true })
  // Each line is tried by itself, since one that may be deleted would be hidden among others that
  // may not.
  expect([...task.Note!.Products, ...task.Note!.Services].map((line) => mayDelete([line]))).not.toContain(true)

  // Just the first prescription gets the document, so the second remains open.
  const finalise = (Pdf: string) =>
    editNote(task, (note) => ({ ...note, Prescriptions: note.Prescriptions.map((one, index) => (index ? one : { ...one, Pdf })) }))
  await finalise('data:application/pdf;base64,AA==')
  // Both entries need consent, but with one prescription final there is only one left to ask
  // about.
  expect([task.Note!.header, toBeAsked(task.Note!)].map(({ ServiceConsentDataEntries }) => ServiceConsentDataEntries.length)).toEqual([2, 1])
  const toast = vi.spyOn(speaker, 'toast')
  await openTreatment({})
  // A new treatment is refused with a warning while a prescription is final, and the button beside
  // it names the prescriptions.
  expect(toast.mock.lastCall).toMatchObject(['warning', res.CannotAddDataWhileTheDeliveryNoteHasFinalisedPrescriptions, true, { label: 'Prescriptions' }])
  // Taken away again, so that two prescriptions are open for the completion below.
  await finalise('')

  // Read at each question, so changing it later changes what the user does from then on.
  let answer = 'Cancel'
  speaker.ask = async (text, buttons) => {
    asked.push(text)
    // A dialog that offers Complete gets that; any other gets the current answer.
    return buttons.indexOf(buttons.includes('Complete') ? 'Complete' : answer)
  }
  await CompleteTask(task)
  const agreed = { HasServiceConsent: true, IsOver18: true, HasOwnersConsent: false, HasCascadeWithdrawalConsent: false }
  // Consent without a signature image: the ticks alone have to be enough.
  await editNote(task, (note) => signed(note, {}, agreed))
  await CompleteTask(task)
  // The first attempt stopped at the missing consent and the second at the two open prescriptions,
  // where Cancel leaves the task incomplete.
  expect([asked, task.Complete]).toEqual([[res.PleaseTickThatTheClientConsents, '2 prescriptions have yet to be finalized'], false])
  answer = 'Never'
  await CompleteTask(task)
  // Never lets the visit be completed with its prescriptions still open, and no consent form is
  // sent even though consent was given.
  expect([task.Complete, vi.mocked(publishQuietly).mock.calls.some(([kind]) => kind === consentForm)]).toEqual([true, false])
})

test('papers name the practice’s own product, count it in packs, and say on which prescription an animal stands', async () => {
  // Linked to the standard product by StdProductID, which is how the papers come to use the
  // practice's own name for it.
  mapLibrary(staticData.PracticeProducts_Library, [{ productId: 'lido', itemName: 'Our lidocaine', StdProductID: 'LIDO', code: '' }])
  // A pack holds 100, the divisor for the count of packs below. Its PresentationID is what
  // PackSize refers to in its data.
  mapLibrary(staticData.StandardProducts_Presentations, [{ StdProductID: 'LIDO', PresentationID: 'BOTTLE', Name: '100 ml', TreatmentQuantity: 100 }])
  const task = (taskModel.value = Object.assign(new Task(), { ActualStartDate: '2027-06-10T09:00:00.0000000' }))
  await addTask(task)
  const PackSize = { value: '100 ml', data: 'BOTTLE' }
  // Three days ahead and still to be delivered, so these steps belong in the book as planned and
  // not among the services charged.
  const later = { Volume: 1, Days: 3, Hours: 0, Dispensed: 'ToBeDelivered' }
  const late = {
    ID: 'P',
    Name: 'After surgery',
    Steps: [
      { ...later, ID: 'S', Name: 'Check-up', StandardServiceID: 'C' },
      { ...later, ID: 'T', Name: 'Sealant', StandardProductID: 'SEAL', WithdrawalMilk: '48' },
    ],
  }
  await treat('UK 1', 10, { PackSize })
  await treat('UK 2', 35, { PackSize }, { Protocols: [late] })
  // Headings and empty cells are dropped, so an expected row can be shorter than the table is
  // wide.
  const cells = async (kind: DocumentKind): Promise<string[][]> =>
    (await kind.sections({ about: aboutOpenTask(), texts: res, locale: 'fr-fr', notes: '' })).flatMap((section) =>
      section.kind === 'table' ? section.lines.flatMap((line) => (line.heading === undefined ? [line.cells.flatMap(({ text }) => text || [])] : [])) : []
    )
  // The check-up is missing here, as it hasn't been delivered yet.
  expect(task.Note!.Services.map(({ Service }) => Service!.value)).toEqual(['Diagnosis and Treatments', 'LDA surgery'])
  // 10 + 35 = 45, and 45 / 100 = 0.45 of a pack, written with a comma for the French locale.
  expect((await cells(deliveryNote))[0]).toEqual(['Our lidocaine', '45', '0,45 × 100 ml', 'Administered'])
  // The doses of 10 and 35 differ, so each animal has a prescription of its own, and the book has
  // to show the right one beside each.
  const [first, second] = task.Note!.Prescriptions.map(({ PrescriptionNo }) => PrescriptionNo)
  const book = documentOf(medicineBook, task)
  // Each cow stands beside its own prescription number. A withdrawal period that was entered is
  // shown, such as 28, or 48 hours as 2 days; one that was not entered reads Forbidden here.
  expect([book.undated, book.isAddressFirst, await cells(book)]).toEqual([
    undefined,
    undefined,
    expect.arrayContaining([
      ['Our lidocaine', '0,45 × 100 ml'],
      ['UK\u00a01', first, '10', 'Treatment', '28', 'Forbidden'],
      ['UK\u00a02', second, '35', 'Treatment', '28', 'Forbidden'],
      ['Sealant', '1'],
      ['2', 'Sealant', '3', '0', '1', '48\u00a0h\u00a0(2\u00a0days)', 'Forbidden'],
    ]),
  ])
})
