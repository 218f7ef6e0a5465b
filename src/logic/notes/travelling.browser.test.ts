import { beforeAll, expect, test } from 'vitest'
import { newGuid } from '@/core/ids'
import { session } from '@/core/session'
import { _setRes } from '@/core/texts'
import type { Envelope, TaskRecord } from '@/data/contract'
import { openStore } from '@/data/opening'
import { write } from '@/data/store'
import { Tasks, type Table } from '@/data/tables'
import { deletionWithOwned } from '@/data/owned'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { withHeader } from '@/models/notes/consent'
import { newProduct, newService } from '@/models/notes/note'
import { encoded } from '@/models/tasks/completion'
import { tasksDownload } from '@/models/tasks/exchange'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/tasks/TaskManager'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { solutions } from '@/static/modules'
import { editNote, openNote } from './follow'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  await openStore('vet', () => {}, { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentUser: 'VET', isBrisvo: true, myAccessibleSolutions: [solutions.NewDeliveryNotes] })
  useSettings(new SettingsModel())
  viewModel.PrescriptionPrefix = 'RX'
})

test('a note gets a number of its own, goes up whole, and is the same when the practice gives it back', async () => {
  const [task, other] = [new Task(), new Task()]
  for (const one of [task, other]) {
    await addTask(one)
    await openNote(one)
  }
  expect([task, other].map(({ Note }) => Note!.header.PrescriptionNo)).toEqual(['RX-1', 'RX-2'])
  await editNote(task, (note) => ({
    ...withHeader(note, { ClientSignature: '1,2', ClientSignatureImage: 'data:image/png;base64,AA==' }),
    Products: [newProduct({ Manual: true, Product: 'Größe "XL" & 100 %', GroupDeliveredQuantity: 25 }), newProduct({ Manual: true, Product: 'Iodine' })],
    Services: [newService({ Manual: true, Service: { data: 'S', value: 'Call-out' }, Quantity: 2 })],
    ClinicalNotes: [{ ID: newGuid(), Note: 'Ring first', ClientNote: true, Position: 4 }],
  }))
  const note = task.Note!

  const fields = new URLSearchParams(new TextDecoder().decode(await encoded([task], {})))
  const [sent] = (JSON.parse(decodeURIComponent(fields.get('taskList')!)) as Envelope).Tasks as TaskRecord[]
  expect(sent!.DeliveryNotes).toMatchObject({ IsFinalised: false, Products: [{ Product: 'Größe "XL" & 100 %', GroupDeliveredQuantity: 25 }, { Product: 'Iodine' }], Services: [{ Quantity: 2 }], ClinicalNotes: [{ Note: 'Ring first' }] })

  await write(deletionWithOwned(Tasks as unknown as Table, task.getID()))
  for (let times = 0; times < 2; times++) {
    await tasksDownload.store({ DeletedTasks: [], ReassignedTasks: [], Tasks: new TextEncoder().encode(JSON.stringify([sent])).buffer } as never, null)
    const { header, ...lines } = (await _getTaskModel(task.getID()))!.Note!
    expect({ ...lines, header: { ...header, IsFinalised: null } }).toEqual(note)
  }
})
