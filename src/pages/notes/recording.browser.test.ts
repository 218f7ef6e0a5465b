/*
 * Checks what happens to a stored note when the practice's solution changes between two openings.
 * A visit gets one treatment record, one product entered by hand and a signature; then the note is
 * reopened under another solution and once more under the first. After each step the rows are read
 * back from the store, so only what was saved counts.
 */
import { beforeAll, expect, test } from 'vitest'
import { localText } from '@/core/dates'
import { session } from '@/core/session'
import { _setRes } from '@/core/texts'
import { openStore } from '@/data/opening'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { withHeader } from '@/models/notes/consent'
import { saveProduct, type GroupFields } from '@/models/notes/edits'
import { groupsOf } from '@/models/notes/note'
import { editNote, followWithNote, openNote } from '@/logic/notes/follow'
import { DiagnosisTreatment } from '@/models/entries/DiagnosisTreatment'
import { dataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import '../entries/diagnosisTreatments'

/**
 * Entered by hand with no treatment record behind it, so it must outlast every recalculation.
 */
const boots: GroupFields = {
  Product: 'Boots', GroupDeliveredQuantity: 2, PracticeProduct: null, BatchNo: '', Expiration: '', Units: null, ChargeByPack: false, Location: null, StockLocationID: null, Stock: null, Description: '', Advice: '',
}

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  await openStore('vet', () => {}, { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentUser: 'VET', isBrisvo: true, myAccessibleSolutions: [solutions.NewDeliveryNotes] })
  useSettings(new SettingsModel())
  // Has to come before the first change of entries, because the note only follows the records from
  // here on.
  followWithNote()
})

test('where the practice comes to charge in another way, only what was recorded is worked out anew', async () => {
  const task = new Task()
  await addTask(task)
  const record = new DiagnosisTreatment({ ID: 'UK 1', EventDate: localText(), MultiTreatments: [{ Product: 'Iodine', Quantity: 10, Dispensed: 'Administered' }] })
  await changeEntries(task, [{ after: dataEntry(DataEntryFormTypes.DiagnosisTreatments, record) }])
  await openNote(task)
  // The null stands for no existing product, so the boots are added as a new one.
  await editNote(task, (note) => withHeader(saveProduct(note, null, boots), { ClientSignatureImage: 'signed' }))
  const rows = async () => {
    const { Note } = (await _getTaskModel(task.getID()))!
    return [Note!.header.ClientSignatureImage, ...groupsOf(Note!).map(({ name, delivered }) => `${name} ${delivered}`)]
  }
  expect(await rows()).toEqual(['signed', 'Iodine 10', 'Boots 2'])

  // Under this solution the administered iodine leaves the note; boots and signature stay.
  session.myAccessibleSolutions = [solutions.OperatorDeliveryNote]
  await openNote(task)
  expect(await rows()).toEqual(['signed', 'Boots 2'])
  session.myAccessibleSolutions = [solutions.NewDeliveryNotes]
  await openNote(task)
  // The iodine is worked out again from its record and so comes back behind the boots, where it
  // stood first before.
  expect(await rows()).toEqual(['signed', 'Boots 2', 'Iodine 10'])
})
