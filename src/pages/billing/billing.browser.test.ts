/*
 * Tests the billing form of a visit, from its first line to the note and prescription made from
 * it. Most steps go through editBilling, which is given a function from the present form to the
 * next and stores the visit; the tests then read the visit back by its ID. Each begins with a new
 * visit as the open one, since the forms and documents work on whichever visit is open. The last
 * two cover visits that another device has completed in the meantime.
 */
import { toRaw } from 'vue'
import { beforeAll, expect, test, vi } from 'vitest'
import { localText, sameDay } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import type { EmailRecord } from '@/data/contract/queues'
import { Emails } from '@/data/tables'
import { _getPermissions } from '@/data/user/permissions'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { useAdvising } from '@/logic/billing/advising'
import { editBilling, useBilling } from '@/logic/billing/billing'
import { billingNote, scriptOf } from '@/logic/billing/documents'
import { publishQuietly } from '@/logic/documents/email'
import { followWithNote } from '@/logic/notes/follow'
import { CompleteTask } from '@/logic/tasks/completion'
import { dayOfVisit } from '@/logic/tasks/visitDay'
import { AdviceSheet, adviceOf, firstSheet } from '@/models/billing/adviceSheet'
import { billingOf, lineFor, withAdvice, withLine } from '@/models/billing/form'
import { finishedElsewhere, finishedVisits, taskModel } from '@/models/tasks/current'
import { _DataEntryCount } from '@/models/tasks/state'
import { _getTaskModel, saveTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { solutions } from '@/static/modules'
import { openApp } from '../../../test/fixtures/app'

// The tests look at the email record and its payload, so the attachment may be any blob.
vi.mock('@/logic/documents/paper/draw', () => ({ draw: async () => new Blob(['%PDF']) }))

beforeAll(async () => {
  await openApp({ myAccessibleSolutions: [solutions.NewDeliveryNotes] })
  useSettings(new SettingsModel())
  await _getPermissions()
  // Has the other kind of note follow the visit, so that the first test can tell that the form
  // adds no charge to it.
  followWithNote()
})

/**
 * Adds one product line with a quantity of 5 to whatever the form holds by then.
 */
const supply = (task: Task, value: string): Promise<void> =>
  editBilling(task, (now) => withLine(now, { ...lineFor({ value, data: { id: '', isProduct: true } }), Quantity: 5 }))

/** Of a client for whom nobody has been there yet. */
function begun(): Task {
  const task = (taskModel.value = new Task())
  // Marks the visit as not yet in the store, so that the first edit decides whether it gets there.
  task.isStored = false
  return task
}

test('a form makes its visit count as begun with its first line, comes back with its number, and no other note charges it', async () => {
  const task = begun()
  // A copy without a line is no beginning: nothing may be stored for it.
  await editBilling(task, (now) => ({ ...now }))
  expect(await _getTaskModel(task.getID())).toBeNull()
  await supply(task, 'Wormer')
  const stored = (await _getTaskModel(task.getID()))!
  expect(billingOf(stored)).toEqual(billingOf(task))
  // The form counts as one delivery note, on the stored visit as on the open one, but not as
  // entered data.
  expect([stored.counts._DeliveryNotes, task.counts._DeliveryNotes, _DataEntryCount(stored)]).toEqual([1, 1, 0])
  expect([...(task.Note?.Services ?? []), ...(task.Note?.ActivityItems ?? [])]).toEqual([])
})

test('the client gets the note of a completed visit, which stays complete', async () => {
  const task = begun()
  await supply(task, 'Wormer')
  // Completed before the note is sent, so sending has to work on a finished visit and must not
  // open it again.
  await saveTask(task, { Complete: true })
  expect(await publishQuietly(billingNote)).toBe(true)
  const [email] = (await Emails.load('VET')).map(({ Data }) => JSON.parse(Data) as EmailRecord)
  expect(email).toMatchObject({ reportType: 'DeliveryNote', sendDeliveryNote: true, sendAdviceScript: false })
  expect(JSON.parse(email!.payloadData!)).toMatchObject({ IsComplete: true, DeliveryNoteProducts: [{ Description: 'Wormer', Quantity: 5 }] })
  const stored = (await _getTaskModel(task.getID()))!
  // Sending adds two marks, one on the visit and one on its form, and leaves Complete as it was.
  expect([stored.Complete, stored.IsReported, billingOf(stored).IsNoteSent]).toEqual([true, true, true])
})

test('on a visit that was planned for another day, advice begins today, and the note doesn’t tell other forms when the visit is', async () => {
  const task = begun()
  task.ScheduledStartDate = '2026-01-05T09:00:00'
  await supply(task, 'Wormer')
  // The planned day is long past, so a match with today shows that it wasn't used.
  expect(sameDay(useAdvising(useBilling()).record.value.EventDate, localText())).toBe(true)
  const asked = vi.spyOn(speaker, 'ask').mockResolvedValue(2)
  // The question is still asked once: the form has a date of its own, but it doesn't answer for
  // the visit.
  expect([await dayOfVisit(task), asked.mock.calls.length]).toEqual([null, 1])
  asked.mockRestore()
})

test('only a signed prescription says that it is', async () => {
  const task = begun()
  await supply(task, 'Wormer')
  const vet = { UserID: 'VET', VetID: 'V', FullName: 'Jo' }
  // Makes the document afresh on each call, so it follows the latest edit of the form.
  const says = () => !!scriptOf(task).notice
  expect(says()).toBe(false)
  await editBilling(task, (now) => ({ ...now, AssignedVet: vet, VetSignatureImage: 'data:image/png;base64,AA==' }))
  expect(says()).toBe(true)
  // Vet and signature are taken away together, and the notice has to go with them.
  await editBilling(task, (now) => ({ ...now, AssignedVet: null, VetSignatureImage: '' }))
  expect(says()).toBe(false)
})

test('who completes a visit reads that its prescription isn’t signed: later nobody could', async () => {
  const task = begun()
  await supply(task, 'Wormer')
  const asked = vi.spyOn(speaker, 'ask').mockResolvedValue(-1)
  const advice = (): Promise<void> =>
    editBilling(task, (now) => {
      // The sheet starts from the lines of the form, so there has to be a supplied product before
      // its dosage can be set.
      const sheet = new AdviceSheet({ ...firstSheet(now, localText()), ID: 'UK 1' })
      sheet.Products[0]!.Dosage = 5
      return withAdvice(now, sheet, adviceOf(sheet, now))
    })
  const sign = (): Promise<void> =>
    editBilling(task, (now) => ({ ...now, AssignedVet: { UserID: 'VET', VetID: 'V', FullName: 'Jo' }, VetSignatureImage: 'data:image/png;base64,AA==' }))
  // The steps build on each other: a product alone needs no signature, advice without one brings
  // the warning, and signing removes it.
  for (const step of [async () => {}, advice, sign]) {
    await step()
    await CompleteTask(task)
  }
  // The list has three entries, so completing asked exactly once after each step, whether or not
  // it had to warn.
  expect(asked.mock.calls.map(([text]) => text.includes('Prescription: Not Signed'))).toEqual([false, true, false])
  asked.mockRestore()
})

test('advice begins now, also on a visit planned for another day, and stays with its line once another device has completed that visit', async () => {
  const task = begun()
  task.ScheduledStartDate = '2027-01-01T09:00:00.0000000'
  await supply(task, 'Wormer')
  const key = task.getID()
  // Both collections go by identity. A reactive proxy would be another key than the task itself,
  // hence toRaw.
  finishedElsewhere.add(toRaw(task))
  // Remembers the ID under which the visit was finished, so that what belongs to its lines can
  // still be stored there.
  finishedVisits.set(toRaw(task), key)
  const { record, save } = useAdvising(useBilling())
  Object.assign(record.value, { ID: 'Calf' })
  record.value.Products[0]!.Dosage = 15
  expect(await save()).toBe(true)
  const { BillingAdvice, DeliveryNoteProducts } = billingOf((await _getTaskModel(key))!)
  // The ID hasn't changed: advice is about a line of the finished visit, so it is saved with that
  // line, which also gets the animal. A new product, as in the next test, goes elsewhere.
  expect([task.getID(), DeliveryNoteProducts[0]!.AnimalsCSV, BillingAdvice.map(({ AnimalID }) => AnimalID)]).toEqual([key, 'Calf', ['Calf']])
  expect(sameDay(BillingAdvice[0]!.TreatmentDate, localText())).toBe(true)
})

test('what is supplied once another device has completed the visit has a form of its own', async () => {
  const task = begun()
  await supply(task, 'Wormer')
  // Read before the second supply, because that gives the open task another ID and form.
  const [key, { ScriptID }] = [task.getID(), billingOf(task)]
  finishedElsewhere.add(toRaw(task))
  await supply(task, 'Drench')
  const own = billingOf((await _getTaskModel(task.getID()))!)
  // The new form begins empty: it has the Drench and not a copy of the Wormer.
  expect([task.getID() === key, own.DeliveryNoteProducts.map(({ Description }) => Description)]).toEqual([false, ['Drench']])
  // Six digits, a hyphen and more digits, and not the number of the first form: two forms must not
  // share one.
  expect([own.ScriptID, own.ScriptID === ScriptID]).toEqual([expect.stringMatching(/^\d{6}-\d+$/), false])
  // The finished visit keeps the single line it was completed with.
  expect(billingOf((await _getTaskModel(key))!).DeliveryNoteProducts).toHaveLength(1)
})
