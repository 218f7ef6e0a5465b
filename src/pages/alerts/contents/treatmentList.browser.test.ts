/*
 * Tests the page of an alert that asks a farmer to treat animals, together with the medicine
 * cupboard that the doses come from. Each test fills the cupboard if it needs one, opens a list of
 * treatments and taps through the dialogs. It then compares what the Treatments table holds with
 * what is left in the bottles, read from the store again. Questions and short messages are
 * collected in one array, which is emptied before each test.
 */
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { h } from 'vue'
import { speaker } from '@/core/dialogs'
import { addRoute, appRouting } from '@/core/routing'
import type { AskedTreatment, ReceivedAlert } from '@/data/contract/alerts'
import { read, write } from '@/data/store'
import { currentAlert, showAlert } from '@/logic/alerts/item'
import { recordOf } from '@/models/alerts/treatments'
import { cupboard, loadCupboard, medicines } from '@/models/farm/cupboard'
import { Medicine } from '@/models/farm/medicine'
import { withMove } from '@/models/farm/stock'
import { receiveAlerts } from '../../../../test/fixtures/alerts'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import AlertItem from '../AlertItem.vue'

const said: string[] = []

/**
 * A dose of 2 ml for the same animal unless told otherwise: the fields come last, so they replace
 * the defaults.
 */
const asked = (TreatmentID: string, Name: string, fields: Partial<AskedTreatment> = {}): Partial<AskedTreatment> => ({
  TreatmentID,
  Name,
  AnimalUID: 'cow',
  AnimalID: 'UK 1',
  ManagementID: '7',
  Quantity: 2,
  UnitName: 'ml',
  Dosage: '2 ml',
  ...fields,
})

/**
 * Its own dosage of 20 and withdrawal of 7 and 96 differ from what the treatments ask for, so an
 * expected value shows where it was taken from.
 */
const bottle = (Name: string, BatchNo: string, Unit = 'ml') =>
  new Medicine({ Name, BatchNo, Unit, Expiration: '05/35', Dosage: 20, WithdrawalMeat: 7, WithdrawalMilk: 96 })

beforeAll(async () => {
  await page.viewport(360, 740)
  await openApp({ currentUser: 'FARMER', isBrisvo: false })
  // Notes the question and answers 0, which the first test relies on to go through with a
  // rejection.
  speaker.ask = async (text) => (said.push(text), 0)
  speaker.toast = (_kind, text) => void said.push(text)
  await write(
    [{ sql: "INSERT OR REPLACE INTO Animals (ClientID, ID, Historic, Data) VALUES ('HILL', 'cow', 0, ?)", params: [JSON.stringify({ ID: 'cow' })] }],
    '',
  )
  addRoute('#Alert', { page: async () => ({ default: () => h(AlertItem, { alert: currentAlert.value! }) }) })
  showScreens()
})

async function open(...Data: Partial<AskedTreatment>[]): Promise<void> {
  // One alert holds all the given treatments. It has to be received and made current before the
  // route is run, because the page reads currentAlert without a check for null.
  const alert: ReceivedAlert = { ID: 'list', IsTreatment: true, Title: 'Due', Date: '2027-01-02T07:00:00.000Z', Data }
  await receiveAlerts([alert])
  await showAlert('list')
  await appRouting.run('#Alert')
}

beforeEach(async () => {
  // Leaves the list before its rows are deleted, so that the next test opens the page anew.
  await appRouting.run('#nowhere')
  await write(['Medicines', 'Treatments', 'Alerts', 'Alerts_Data'].map((name) => ({ sql: `DELETE FROM ${name}`, params: [] })), '')
  // The bottles are also held in memory, so they have to be read again from the emptied table.
  await loadCupboard()
  // Emptied in place, as the two speaker functions go on pushing to this same array.
  said.length = 0
})

/**
 * Takes the first button with exactly this name. Several treatments have the same buttons, so pass
 * a dialog or one treatment as the second argument where it matters.
 */
const tap = (name: string, within: Pick<typeof page, 'getByRole'> = page) => userEvent.click(within.getByRole('button', { name, exact: true }).first())
const one = (name: string) => page.getByRole('group', { name, exact: true })
const dialog = () => page.getByRole('dialog')

/** As they wait for the practice. */
async function decisions(): Promise<Record<string, AskedTreatment>> {
  // Keyed by the ID of the row, which is in capitals: treatment t1 is found as T1, while the
  // TreatmentID inside its data stays t1.
  const rows = await read<{ ID: string; Data: string }>('SELECT ID, Data FROM Treatments')
  return Object.fromEntries(rows.map(({ ID, Data }) => [ID, JSON.parse(Data) as AskedTreatment]))
}

async function left(): Promise<Record<string, number>> {
  // Loading first makes these the stored quantities. They are keyed by batch number, so a test
  // must give each bottle its own.
  await loadCupboard()
  return Object.fromEntries(medicines.records.value.map(({ BatchNo, Quantity }) => [BatchNo, Quantity]))
}

test('a treatment takes its dose from the batch that fits, gives it back with another batch, and is rejected without any', async () => {
  await cupboard.save(bottle('Calcium', 'A1'), 65)
  await cupboard.save(bottle('Oxytocin', 'O1'), 10)
  // Name and batch differ in case from the bottle, Calcium with A1, and must still find it.
  await open(asked('t1', 'calcium', { BatchNo: 'a1', WithdrawalMilk: 120 }))
  await tap('Edit')
  await expect.element(dialog().getByLabelText('Dosage')).toHaveValue('2')
  await tap('Done', dialog())
  // 65 less the dose of 2 leaves 63; the other medicine isn't touched.
  await expect.poll(left).toEqual({ A1: 63, O1: 10 })
  const { T1 } = await decisions()
  expect(T1).toMatchObject({ Confirmed: true, Edited: true, Name: 'calcium' })
  // The 120 for milk is what was asked for and wins over the 96 of the bottle; for meat nothing
  // was asked, so the bottle's 7 counts.
  expect(recordOf(T1!)).toMatchObject({
    AlertTreatment: { TreatmentID: 't1', EditPayload: null },
    TreatedAnimalResults: [{ UID: 'cow', ID: 'UK 1', ManagementID: '7', TreatmentName: 'Calcium', Dosage: 2, WithdrawalMeat: 7, WithdrawalMilk: 120 }],
  })

  await cupboard.save(bottle('Calcium', 'A2'), 5)
  await tap('Edit')
  await tap('Remove Calcium', dialog())
  await tap('Choose a medicine', dialog())
  await userEvent.click(page.getByRole('button', { name: /A2/ }))
  await expect.element(dialog().getByText('Requested: Batch a1')).toBeVisible()
  await tap('Save', dialog())
  // The 2 ml go back to the first bottle, 63 + 2 = 65, and come out of the second, 5 - 2 = 3.
  await expect.poll(left).toEqual({ A1: 65, A2: 3, O1: 10 })
  // A second match would mean that the first edit was still nested inside the record of the
  // second.
  expect(JSON.stringify(recordOf((await decisions()).T1!)).match(/EditPayload/g)).toHaveLength(1)

  // Another phone has taken the same dose from the first bottle.
  const before = medicines.records.value.find(({ BatchNo }) => BatchNo === 'A1')!
  // The move carries the ID of the treatment, T1, so it can be told to be the same dose, and A1 is
  // down to 63 again.
  await cupboard.store([{ before, after: withMove(before, { ID: 'T1', by: -2, start: 0 }) }])
  await tap('Edit')
  await tap('Remove Calcium', dialog())
  await tap('Save', dialog())
  // Rejecting returns the dose to both bottles, 63 + 2 and 3 + 2, not just to the one chosen last.
  await expect.poll(left).toEqual({ A1: 65, A2: 5, O1: 10 })
  expect([said, (await decisions()).T1]).toMatchObject([['This will reject the treatment.'], { Rejected: true, Confirmed: false, EditPayload: null }])
})

test('a dose in another unit is left to the farmer, and what isn’t in the cupboard can’t be given', async () => {
  // The bottle is counted in l and the dose asked for in ml, so the 2 isn't taken over as a
  // quantity.
  await cupboard.save(bottle('Calcium', 'A1', 'l'), 65)
  await open(asked('t1', 'Calcium'), asked('t2', 'Oxytocin'))
  await tap('Edit', one('Oxytocin'))
  await expect.poll(() => said).toEqual(['You have no medicine for this treatment in your medicine cupboard.'])
  await tap('Edit', one('Calcium'))
  await expect.element(dialog().getByText('Requested: 2 ml')).toBeVisible()
  await expect.element(dialog().getByLabelText('Dosage')).toHaveValue('')
  await tap('Done', dialog())
  await expect.element(dialog().getByText('Quantity is Required! · Requested: 2 ml')).toBeVisible()
  // Done with an empty dosage saves nothing: no decision is stored and the bottle keeps its 65.
  expect([await left(), await decisions()]).toEqual([{ A1: 65 }, {}])
})

test('all of an animal are confirmed but the rejected ones, and the list is complete as long as nothing is taken back', async () => {
  // The first three are for one animal, the fourth for another, so confirming all of the first
  // leaves the fourth to its own button.
  await open(asked('t1', 'Calcium'), asked('t2', 'Oxytocin'), asked('t3', 'Tylosin'), asked('t4', 'Magnesium', { AnimalUID: 'other', ManagementID: '8' }))
  await tap('Reject', one('Oxytocin'))
  await tap('Sold', dialog())
  await expect.element(one('Oxytocin').getByText('Rejected: Sold')).toBeVisible()
  // Faster than the disk.
  for (const name of ['Confirm all', 'Confirm'])
    (page.getByRole('button', { name, exact: true }).last().element() as HTMLElement).click()
  // Reads both sides at once: the stored decisions, sorted because the query gives no order, and
  // whether the open alert counts as complete.
  const state = async () => [
    Object.values(await decisions()).map(({ TreatmentID, Confirmed }) => `${TreatmentID} ${Confirmed}`).sort(),
    currentAlert.value!.IsComplete,
  ]
  // A rejection is a decision too: t2 stays unconfirmed, and yet the list is complete.
  await expect.poll(state).toEqual([['t1 true', 't2 false', 't3 true', 't4 true'], true])
  await tap('Undo', one('Magnesium'))
  await expect.poll(state).toEqual([['t1 true', 't2 false', 't3 true', 't4 false'], false])
})
