/*
 * Checks that the delivery note follows the treatments of a visit, and that a choice made on the
 * note finds its way back into them. `followWithNote` is started once in the setup, after the
 * products are mapped. From then on `changeEntries` alters the entries and the note is worked out
 * from them. The first test uses the real component, the second calls `chooseActivity` directly.
 */
import { QLayout, QPageContainer, Quasar } from 'quasar'
import { createApp, h } from 'vue'
import { beforeAll, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { layout, layoutFor } from '@/core/screen'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { applyDatabaseDataForPage } from '@/data/libraries/pages'
import { chooseActivity } from '@/logic/notes/activity'
import { followWithNote } from '@/logic/notes/follow'
import { groupsOf, type Note } from '@/models/notes/note'
import { dataEntry, payloadOf } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import '@/ui/theme.css'
import { openApp } from '../../../test/fixtures/app'
import '../entries/diagnosisTreatments/diagnosisTreatments'
import '../entries/udder/treatment'
import ActivityItems from './ActivityItems.vue'

beforeAll(async () => {
  await page.viewport(1280, 800)
  Object.assign(layout, layoutFor(1280, 800))
  await openApp({ myAccessibleSolutions: [solutions.AdvisorDeliveryNote, solutions.DiagnosisTreatments] })
  await applyDatabaseDataForPage('DeliveryNote')
  const product = (itemName: string, StdProductID: string) => ({ productId: itemName.toUpperCase(), itemName, StdProductID, code: itemName })
  // Both packings of salt share one standard product, so a dose of salt does not say which is to
  // be charged. Iodine has a single packing and needs no choice.
  mapLibrary(staticData.PracticeProducts_Library, [product('Iodine 1 l', 'IODINE'), product('Salt 10 ml', 'SALT'), product('Salt 50 ml', 'SALT')])
  followWithNote()
})

/**
 * Makes a stored treatment for one animal, with a line for each dose, all of them administered.
 */
const treatment = (ID: string, ...doses: [string, number][]) =>
  dataEntry(DataEntryFormTypes.DiagnosisTreatments, {
    UID: ID,
    ID,
    toPayload: () =>
      JSON.stringify({
        UID: ID,
        ID,
        EventDate: '2027-05-10T10:00:00.0000000',
        MultiTreatments: doses.map(([value, Quantity]) => ({ Product: { data: value.toUpperCase(), value }, Quantity, Dispensed: 'Administered' })),
      }),
  })

/**
 * Words each group of the note with its total, which is what the tests compare.
 */
const rows = (note: Note | null): string[] => groupsOf(note!).map(({ name, total }) => `${name}: ${total}`)

test('the vet says with one tap what is charged, and for one animal that it is still to come', async () => {
  const task = new Task()
  await addTask(task)
  // However fast they come, none loses the other's lines.
  await Promise.all([
    changeEntries(task, [{ after: treatment('UK 1', ['Salt', 5], ['Iodine', 10]) }]),
    changeEntries(task, [{ after: treatment('UK 2', ['Salt', 7], ['Iodine', 20]) }]),
  ])
  // Waits for the note in memory, then reads the task from the store, so a change that was shown
  // but not saved fails. The sets leave the order of the items open.
  const expectRows = async (...expected: string[]): Promise<void> => {
    await expect.poll(() => rows(task.Note)).toEqual(expected)
    const stored = (await _getTaskModel(task.getID()))!
    expect(rows(stored.Note)).toEqual(expected)
    expect(new Set(stored.Note!.ActivityItems)).toEqual(new Set(task.Note!.ActivityItems))
  }
  // 10 and 20 make 30. Salt is missing until its packing is chosen.
  await expectRows('Iodine 1 l: 30')

  document.body.appendChild(document.createElement('div')).id = 'app'
  createApp(() => h(QLayout, null, () => h(QPageContainer, null, () => h(ActivityItems, { task, note: task.Note! })))).use(Quasar).mount('#app')
  // One tap settles the packing for both animals: 5 and 7 make 12.
  await page.getByRole('button', { name: 'Salt 50 ml' }).click()
  await expectRows('Iodine 1 l: 30', 'Salt 50 ml: 12')

  await page.getByRole('button', { name: 'Show larger' }).click()
  // Two groups have such a button by now, and that of the salt is the last.
  await page.getByRole('button', { name: 'Animals: 2' }).last().click()
  await page.getByRole('button', { name: 'UK 2' }).click()
  await page.getByRole('button', { name: 'To Be Delivered' }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  // The 7 of UK 2 are still to come and leave the total, so 5 remain.
  await expectRows('Iodine 1 l: 30', 'Salt 50 ml: 5')
  const stored = (await _getTaskModel(task.getID()))!.DataEntries.find(({ Name }) => Name === 'UK 2')!
  // The payload of the animal must say so too, for its salt alone: the iodine on the same entry
  // stays administered.
  expect(payloadOf<{ MultiTreatments: { Dispensed: string }[] }>(stored).MultiTreatments.map(({ Dispensed }) => Dispensed)).toEqual([
    'ToBeDelivered',
    'Administered',
  ])
})

test('what an udder was given by a protocol stays on the note when it is said how the client got it', async () => {
  const task = new Task()
  await addTask(task)
  // The product sits in a step of a protocol here, not in a list of treatments as above.
  const step = { ID: 'A', Name: 'Iodine', StandardProductID: 'IODINE', Days: 0, Hours: 0, Volume: 1, Dispensed: 'Dispensed' }
  const record = { UID: 'UK 3', ID: 'UK 3', EventDate: '2027-05-10T10:00:00.0000000', IsProtocol: true, Protocols: [{ ID: 'P', Name: 'Mild', Steps: [step] }] }
  await changeEntries(task, [{
    after: dataEntry(DataEntryFormTypes.Udder, { ...record, Row: udderDataTypes.Treatment, toPayload: () => JSON.stringify(record) }),
  }])
  await chooseActivity(task, task.Note!.ActivityItems.filter(({ Type }) => Type === 'Product'), { delivery: 'Administered' })
  const stored = (await _getTaskModel(task.getID()))!
  // The item still stands on the note with its volume of 1, and the visit holds the one treatment
  // entry, with no further row beside it.
  expect([rows(stored.Note), stored.DataEntries.map(({ Row }) => Row)]).toEqual([['Iodine 1 l: 1'], [udderDataTypes.Treatment]])
})
