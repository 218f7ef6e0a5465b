/*
 * Follows a visit's note through the real store, up to the practice and back. The first test edits
 * a note, unpacks the upload as a receiver would, and stores the result again as a download. The
 * second lets a download give the task a new ID while the note is being edited. Both compare the
 * note in memory with the one read back from the store.
 */
import { beforeAll, expect, test } from 'vitest'
import { newGuid } from '@/core/ids'
import type { Envelope, TaskRecord } from '@/data/contract/tasks'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { write } from '@/data/store'
import { Tasks } from '@/data/tables'
import { deletionWithOwned } from '@/data/owned'
import { countRecords } from '@/data/tasks'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { withHeader } from '@/models/notes/consent'
import { newProduct, newService } from '@/models/notes/note'
import { newPrescription } from '@/models/notes/prescriptions'
import { encoded } from '@/models/tasks/completion'
import { taskModel } from '@/models/tasks/current'
import { tasksDownload } from '@/models/tasks/exchange'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { solutions } from '@/static/modules'
import { openApp } from '../../../test/fixtures/app'
import { editNote, openNote } from './follow'

beforeAll(async () => {
  await openApp({ myAccessibleSolutions: [solutions.NewDeliveryNotes] })
  useSettings(new SettingsModel())
  viewModel.PrescriptionPrefix = 'RX'
})

test('a note gets a number of its own, goes up whole, and is the same when the practice gives it back', async () => {
  // Two tasks, to show that the numbers count on from note to note. Each note is opened before the
  // next task is added, so the order of the numbers is certain.
  const [task, other] = [new Task(), new Task()]
  for (const one of [task, other]) {
    await addTask(one)
    await openNote(one)
  }
  expect([task, other].map(({ Note }) => Note!.header.PrescriptionNo)).toEqual(['RX-1', 'RX-2'])
  // The note's product has the ID "P" and the library "p", so its pack size is found only if case
  // is ignored. The entry for "q" must not turn up.
  mapLibrary(staticData.StandardProducts_Presentations, [
    { StdProductID: 'p', PresentationID: '100', Name: '100 ml' },
    { StdProductID: 'q', PresentationID: '50', Name: '50 ml' },
  ])
  // Made first, because its sub-service has to name this ID as its parent.
  const blank = newService({ Service: { data: 7, value: 'Hoof Trimming' } })
  const trimming = {
    ...blank,
    SubServices: [{
      ID: newGuid(),
      ParentID: blank.ID,
      Service: { ID: 'T', Name: 'Treatments' },
      ChildService: null,
      AnimalServiceMap: { E: { quantity: 2 } },
      Quantity: 2,
    }],
  }
  // The quotes, the umlaut, & and % are there for the encoding: a bare & would end the form field,
  // and a bare % would begin an escape.
  await editNote(task, (note) => ({
    ...withHeader(note, { ClientSignature: '1,2', ClientSignatureImage: 'data:image/png;base64,AA==' }),
    Products: [
      newProduct({ Manual: true, Product: 'Größe "XL" & 100 %', GroupDeliveredQuantity: 25 }),
      newProduct({ Manual: true, Product: { data: 'P', value: 'Iodine' }, DataEntries: ['E'] }),
    ],
    Services: [trimming, newService({ Manual: true, Service: { data: 'S', value: 'Call-out' }, Quantity: 2 }), newService({ IsHidden: true })],
    ClinicalNotes: [{ ID: newGuid(), Note: 'Ring first', ClientNote: true, Position: 4 }],
    Prescriptions: [newPrescription({ PrescriptionNo: 'RX-9', DataEntries: ['E'], Pdf: 'data:application/pdf;base64,AA==', RenewalProhibited: false })],
  }))
  const note = task.Note!
  expect((await countRecords(task.getID()))!.counts._NewDeliveryNotes, 'without the deleted service').toBe(5)

  // The task list is encoded twice: URLSearchParams undoes the first layer, decodeURIComponent the
  // second.
  const fields = new URLSearchParams(new TextDecoder().decode(await encoded([task], {})))
  const [sent] = (JSON.parse(decodeURIComponent(fields.get('taskList')!)) as Envelope).Tasks as TaskRecord[]
  // toMatchObject also compares the lengths of arrays, so the third, empty entry shows that the
  // hidden service is sent too.
  expect(sent!.DeliveryNotes).toMatchObject({
    IsFinalised: false,
    Mode: 'Standard',
    Level: 1,
    SolutionVersion: 1,
    Services: [{ SubServices: trimming.SubServices }, { Quantity: 2, SubServices: [] }, {}],
    ClinicalNotes: [{ Note: 'Ring first' }],
    Products: [
      { Product: 'Größe "XL" & 100 %', GroupDeliveredQuantity: 25, PackSizes: [] },
      { DataEntries: ['E'], PackSizes: [{ value: '100 ml', data: '100' }] },
    ],
  })
  // toMatchObject lets extra keys pass, so a key that must be absent needs its own check.
  expect(sent!.DeliveryNotes!.Products[1]).not.toHaveProperty('_DataEntries')

  // With the local copy gone, what is read below can only come from the download.
  await write(deletionWithOwned(Tasks, task.getID()))
  // The first round stores the task as a new one, the second over the copy that is already there.
  for (let times = 0; times < 2; times++) {
    await tasksDownload.store({ DeletedTasks: [], ReassignedTasks: [], Tasks: new TextEncoder().encode(JSON.stringify([sent])).buffer } as never, null)
    const { header, ...lines } = (await _getTaskModel(task.getID()))!.Note!
    // The upload says false where the note in memory holds null, so this one field is set back
    // before comparing.
    expect({ ...lines, header: { ...header, IsFinalised: null } }).toEqual(note)
  }
})

test('what the client signs while the visit becomes a task of its own is kept', async () => {
  const task = (taskModel.value = new Task())
  await addTask(task)
  await openNote(task)
  // Read now, because the same object has another ID afterwards.
  const before = task.getID()
  // Not awaited on purpose: the signature has to arrive while the task is being reassigned.
  const receiving = tasksDownload.store({ DeletedTasks: [], ReassignedTasks: [before], Tasks: new TextEncoder().encode('[]').buffer } as never, null)
  await editNote(task, (note) => withHeader(note, { ClientSignature: '1,2' }))
  await receiving
  expect(task.getID()).not.toBe(before)
  // Read under the new ID, where a signature saved under the old one would be missing.
  expect((await _getTaskModel(task.getID()))!.Note).toEqual(task.Note)
  expect(task.Note!.header.ClientSignature).toBe('1,2')
})
