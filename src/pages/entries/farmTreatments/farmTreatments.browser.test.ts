/*
 * Drives the farm treatment form through a real browser page and checks what ends up in storage
 * and in the medicine stock. The setup before a test gives it a fresh event and 30 ml of Calcium,
 * bought as 18 ml and 12 ml. The helpers tap animals and medicines as a user would, and `stored`
 * reads the doses and both remaining quantities back. Questions, toasts and errors land in the
 * shared list `said`, which has to be emptied for exact comparisons to hold.
 */
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { speaker } from '@/core/dialogs'
import { entryState } from '@/core/entryState'
import { outlets } from '@/core/errors'
import { appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import { pause } from '@/core/values'
import type { AnimalRecord } from '@/data/contract/animals'
import { write } from '@/data/store'
import { tellTag } from '@/logic/devices/tags'
import { updateLookup } from '@/models/clients/animals'
import type { FarmTreatments, TreatedAnimal } from '@/models/entries/farmTreatments'
import { cupboard, loadCupboard, medicines } from '@/models/farm/cupboard'
import { Medicine } from '@/models/farm/medicine'
import { listBackups } from '@/models/tasks/backups'
import { taskModel } from '@/models/tasks/current'
import { dataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { _getTaskModel, addTask, deleteTask, restoreBackup } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import { farmTreatments } from './farmTreatments'

const said: string[] = []

beforeAll(async () => {
  await openApp({ currentUser: 'FARMER', isBrisvo: false })
  // The comma expression records the question and then answers 0, so no dialog waits for a tap.
  speaker.ask = async (text) => (said.push(text), 0)
  speaker.toast = (_kind, text) => void said.push(text)
  outlets.showError = (text) => void said.push(text)
  updateLookup(
    Array.from(
      { length: 60 },
      (_, index) => ({ ID: `a${index + 1}`, ManagementID: String(index + 1), AnimalID: `UK 1 ${700_000 + index}`, RFID: `tag ${index + 1}` }) as AnimalRecord,
    ),
  )
  // The layout state and the browser's viewport are set to the same size, so that the chosen
  // layout fits the page that gets tapped.
  Object.assign(layout, layoutFor(360, 740))
  await page.viewport(360, 740)
  showScreens()
})

/** Two purchases of one batch, of which nobody knows the number. */
beforeEach(async () => {
  // Leaves the form of the previous test before its medicines and event are replaced.
  await appRouting.run('#nowhere')
  await write([{ sql: 'DELETE FROM Medicines', params: [] }], '')
  await loadCupboard()
  // The newer purchase is saved first. Doses must therefore use up the 18 ml of the first of
  // January by date, not by order of saving.
  for (const [day, quantity] of [['02', 12], ['01', 18]] as const)
    await cupboard.save(new Medicine({ Name: 'Calcium', Unit: 'ml', Dosage: 4, WithdrawalMeat: 7, TransactionDate: `2027-01-${day}T00:00:00.000Z` }), quantity)
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  // Emptied in place, because the replaced dialog functions hold on to this very array. Messages
  // from leaving the previous form go with it.
  said.length = 0
  await appRouting.run('#Treatments')
})

const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).first())
const pick = (cow: number) => tap(new RegExp(`^${cow}\\s*0`))

async function choose(medicine: string): Promise<void> {
  await tap('Choose a medicine')
  await userEvent.click(page.getByRole('dialog').getByRole('button', { name: new RegExp(medicine) }))
  // A tap on an animal that comes sooner, at the same place, would be a second one on the medicine.
  await pause(300)
}

/** What is on disk: the doses, and what is left of both purchases, the older one first. */
async function stored(): Promise<unknown[]> {
  // Fetches the event by its ID instead of trusting `taskModel`, and reloads the cupboard, so that
  // the result doesn't rest on what the form holds in memory.
  const task = await _getTaskModel(taskModel.value!.getID())
  await loadCupboard()
  const lines = (task?.DataEntries ?? []).flatMap(({ Payload }) => (JSON.parse(Payload) as FarmTreatments).TreatedAnimalResults)
  // Dates in one ISO format sort correctly as text. `toSorted` works on a copy and leaves the
  // cupboard's own list in its order.
  const left = medicines.records.value.toSorted((one, other) => one.TransactionDate.localeCompare(other.TransactionDate)).map(({ Quantity }) => Quantity)
  return [lines.map(({ ManagementID, Dosage }) => `${ManagementID}: ${Dosage}`), left]
}

test('several cows at once take from a batch what it has, or nothing at all', async () => {
  // Cows whose tags were read before anything else aren't lost by a slip.
  for (const cow of [1, 2]) await pick(cow)
  await appRouting.run('#nowhere')
  // `splice(0)` checks the messages and clears them in one go, so the later check sees the refusal
  // alone.
  expect(said.splice(0)).toEqual(['Your changes are not saved yet.'])
  await choose('Calcium')
  await expect.element(page.getByRole('region', { name: 'Calcium' })).toHaveTextContent(/Meat: 7 days.*Milk: Unknown.*30 ml left/)
  for (let cow = 3; cow <= 8; cow++) await pick(cow)
  // The 8 counts cows 1 and 2 from before the attempt to leave plus 3 to 8. They need 8 × 4 = 32
  // ml of the 30, so not even the first seven may be stored.
  await tap('Next (8)')
  expect(said).toEqual(['Insufficient Quantity Available for Calcium only 30 ml remaining'])
  expect(await stored()).toEqual([[], [18, 12]])

  await userEvent.click(page.getByRole('group', { name: 'Queue' }).getByRole('button', { name: /^3/ }))
  await tap('Next (7)')
  // Without cow 3, 28 ml are needed: 18 from the older purchase, which empties it, and 10 of the
  // 12 from the newer one. Polling is needed since storing goes on after the tap.
  await expect.poll(stored).toEqual([[1, 2, 4, 5, 6, 7, 8].map((cow) => `${cow}: 4`), [0, 2]])
})

test('the next cow takes two taps, also before the one before is on disk, and a correction gives back what it spares', async () => {
  await choose('Calcium')
  await userEvent.fill(page.getByLabelText('Dosage'), '14')
  await pick(1)
  await tap('Next')
  // The usual dose is back.
  await expect.element(page.getByLabelText('Dosage')).toHaveValue('4')
  await userEvent.fill(page.getByLabelText('Dosage'), '12')
  // Clicks the elements directly, yielding only a microtask in between, so cow 3 can be chosen
  // while cow 2 is still being stored. A `userEvent` click would leave more time.
  for (const name of [/^2\s*0/, 'Next', /^3\s*0/, 'Next']) {
    ;(page.getByRole('button', { name, exact: true }).first().element() as HTMLElement).click()
    await Promise.resolve()
  }
  // 14 + 12 + 4 = 30 ml. Cow 3 gets the usual 4 again, not the 12 typed in for cow 2.
  await expect.poll(stored).toEqual([['1: 14', '2: 12', '3: 4'], [0, 0]])
  await pick(4)
  await tap('Next')
  expect(said).toEqual(['Insufficient Quantity Available for Calcium only 0 ml remaining'])

  // She still waits when the correction is done, and so does whose tag was read meanwhile.
  await tap(/^3\s*Calcium/)
  await userEvent.fill(page.getByLabelText('Dosage'), '1')
  // Cow 4 is waiting already, so her tag must not add her twice, while cow 6 joins behind her.
  for (const cow of [6, 4]) tellTag(`tag ${cow}`)
  await tap('Save')
  // Correcting 4 ml to 1 ml frees 3 ml, which show up in the newer purchase.
  await expect.poll(stored).toEqual([['1: 14', '2: 12', '3: 1'], [0, 3]])
  await userEvent.fill(page.getByLabelText('Dosage'), '1')
  await pick(5)
  await tap('Done')
  // Three cows at 1 ml use exactly the 3 ml that the correction gave back.
  expect(said.at(-1)).toBe('Are you sure?\n4, 6, 5: 1 ml Calcium')
  await expect.poll(stored).toEqual([['1: 14', '2: 12', '3: 1', '4: 1', '6: 1', '5: 1'], [0, 0]])
  // The next form doesn't start on one of them.
  expect(entryState.currentAnimalID).toBeNull()
})

test('a deleted event gives all doses back, and takes them again when it is restored', async () => {
  await choose('Calcium')
  await pick(1)
  // On the way to 52 stands 5, who gets nothing.
  for (const digit of ['5', '2']) await tap(digit)
  await tap('Next (2)')
  // Two doses of 4 ml come out of the older purchase: 18 − 8 = 10.
  await expect.poll(stored).toEqual([['1: 4', '52: 4'], [10, 12]])
  const task = taskModel.value!
  await farmTreatments.records.remove(task, task.DataEntries[0]!.ID)
  expect(await stored()).toEqual([['52: 4'], [14, 12]])
  await appRouting.run('#nowhere')
  await deleteTask(task)
  await loadCupboard()
  // Without arguments `sort` compares as text, which is enough here because both quantities have
  // two digits.
  expect(medicines.records.value.map(({ Quantity }) => Quantity).sort()).toEqual([12, 18])
  await restoreBackup((await listBackups())[0]!)
  await loadCupboard()
  // Only the dose of cow 52 was still in the event when it was deleted, so the restored event
  // takes 4 ml: 18 becomes 14.
  expect(medicines.records.value.map(({ Quantity }) => Quantity).sort()).toEqual([12, 14])
})

test('of an older record with several animals, one at a time is listed, corrected and deleted', async () => {
  // The numbers match the lookup: cow 1 is `a1` with `UK 1 700000`. There is no `MedicineID`, and
  // the stock is expected to stay at 18 and 12 throughout.
  const line = (TID: string, cow: number) =>
    ({ TID, UID: `a${cow}`, ID: `UK 1 ${699_999 + cow}`, ManagementID: String(cow), TreatmentName: 'Calcium', Dosage: 5, Expiration: '' }) as TreatedAnimal
  const record = {
    EventDate: '2027-01-02T00:00:00.0000000',
    TreatedAnimalResults: [line('T1', 1), line('T2', 2), line('T3', 1), line('T4', 3)],
    ChosenProducts: [],
  }
  const task = taskModel.value!
  await changeEntries(task, [{ after: dataEntry(farmTreatments.type, { UID: '', ID: '', toPayload: () => JSON.stringify(record) }) }])
  const { items, count, remove } = farmTreatments.records
  // One stored entry counts as three items. Cow 1 owns T1 and T3, hence the lengths 2, 1 and 1.
  expect([count(task), items(task).map(({ payload }) => payload.TreatedAnimalResults.length)]).toEqual([3, [2, 1, 1]])

  // The ID of this item has two parts, the entry's ID and `T2`, so the route has to carry a slash
  // within the ID.
  await appRouting.run(`#Treatments/${items(task)[1]!.ID}`)
  await userEvent.fill(page.getByLabelText('Dosage'), '6')
  await tap('Save')
  // The corrected dose of cow 2 now stands behind those of the others, which keep their values.
  await expect.poll(stored).toEqual([['1: 5', '1: 5', '3: 5', '2: 6'], [18, 12]])
  // Removing the item of cow 1 has to take both of her doses.
  await remove(task, items(task)[0]!.ID)
  expect(await stored()).toEqual([['3: 5', '2: 6'], [18, 12]])
})
