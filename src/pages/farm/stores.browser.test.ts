/*
 * Runs the medicine cupboard and the feed store as a farmer uses them, on a screen of phone size.
 * The setup files two purchases, loads the cupboard and adds the routes before the screens are
 * shown. Each test then works through labels and buttons, and checks the stores themselves, which
 * it loads again to see that the change was kept. The tests share one app and its data.
 */
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, expect, test } from 'vitest'
import { h } from 'vue'
import { goBack } from '@/core/back'
import { speaker } from '@/core/dialogs'
import { addRoute, appRouting, current } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { inBatch } from '@/data/store'
import { loadCupboard, medicines, purchases } from '@/models/farm/cupboard'
import { feeds, loadFeedStore } from '@/models/farm/feedStore'
import { Medicine } from '@/models/farm/medicine'
import { filing } from '@/models/farm/shelf'
import { openApp, showScreens } from '../../../test/fixtures/app'
import FeedStock from './FeedStock.vue'

const asked: string[] = []

beforeAll(async () => {
  await page.viewport(412, 915)
  Object.assign(layout, layoutFor(412, 915))
  await openApp({ currentUser: 'FARMER', isBrisvo: false })
  // Notes the question and answers 0, which leaves the form open so that the test can go on to
  // save it.
  speaker.ask = async (text) => (asked.push(text), 0)
  mapLibrary(staticData.Units, [{ ID: 'u1', Name: 'ml' }, { ID: 'u2', Name: 'bottle' }])
  // Both purchases are alike but for their IDs, each with 12 ml of the same batch.
  const bought = { Name: 'Abc', BatchNo: 'B1', Unit: 'ml', Moves: [{ ID: 'p', by: 12, start: 12 }] }
  await inBatch('', (batch) => {
    for (const ID of ['p1', 'p2']) batch.add(filing('Purchases', new Medicine({ ...bought, ID, PurchaseID: ID })))
  })
  await loadCupboard()
  addRoute('#Home', {})
  addRoute('#Meds', { page: () => import('./Cupboard.vue') })
  addRoute('#Feed', { page: async () => ({ default: () => h(FeedStock) }) })
  showScreens()
})

const tap = (name: string) => page.getByRole('button', { name, exact: true }).click()
const type = (label: string, text: string) => page.getByLabelText(label, { exact: true }).fill(text)
async function chooseBottles(): Promise<void> {
  // The click goes to the whole field around the labelled element, which opens the list of units.
  await userEvent.click(page.getByLabelText('Unit', { exact: true }).element().closest('.q-field')!)
  await page.getByRole('option', { name: 'bottle' }).click()
}
const inStock = (): string[] => medicines.records.value.map(({ Name, Quantity, StartQuantity, Unit }) => `${Name}: ${Quantity} of ${StartQuantity} ${Unit}`)

test('a farmer confirms one purchase after the other, and corrects what is in the cupboard', async () => {
  await appRouting.run('#Meds')
  // What is still to be confirmed falls from 2 to 1 to 0. Waiting for it keeps the second round
  // from starting on the first purchase.
  for (const left of [1, 0]) {
    await tap('Confirm Medicine')
    await tap('Confirm')
    await expect.poll(() => purchases.records.value.length).toBe(left)
  }
  // Same name, batch and unit, so 12 and 12 become one medicine of 24.
  expect(inStock()).toEqual(['Abc: 24 of 24 ml'])

  await page.getByText('24 ml').click()
  await type('Remaining Quantity', '-1')
  await tap('Save')
  await expect.element(page.getByText('At least 0')).toBeVisible()
  await type('Remaining Quantity', '20')
  // Nobody knows for how long that is.
  await type('Meat (Days)', '1,250')
  await tap('Save')
  // The comma could mark thousands or decimals, so the form asks instead of choosing.
  await expect.element(page.getByText('Tap the number that you mean')).toBeVisible()
  await type('Meat (Days)', '12')
  // The back button asks before it loses that.
  goBack()
  await expect.poll(() => asked.length).toBe(1)
  await tap('Save')
  await expect.poll(inStock).toEqual(['Abc: 20 of 24 ml'])
  expect(medicines.records.value[0]!.WithdrawalMeat).toBe(12)

  // In bottles, what there was in millilitres says nothing.
  await page.getByText('20 of 24 ml').click()
  await type('Remaining Quantity', '2')
  await chooseBottles()
  await tap('Save')
  // With a new unit the start is counted anew: 2 of 2, not 2 of 24.
  await expect.poll(inStock).toEqual(['Abc: 2 of 2 bottle'])
  await loadCupboard()
  expect(inStock()).toEqual(['Abc: 2 of 2 bottle'])
})

test('a premix needs its medicine, and a feed that is none after all keeps nothing of it', async () => {
  await appRouting.run('#Feed')
  await expect.poll(() => current.value.hash).toBe('#Feed')
  await tap('Add Feed')
  await type('Name', 'Nuts')
  await type('Quantity', '200')
  await chooseBottles()
  await page.getByText('Add Premixed Medicine').click()
  await tap('Save')
  await expect.element(page.getByText('Medicine name is required!')).toBeVisible()
  await type('Premixed Medicine', 'Monensin')
  // Leaves the field, so that the typed name is taken before the quantity is filled in.
  await userEvent.keyboard('{Tab}')
  await type('Medicine Quantity', '5')
  // 5 in 200 is 2.5%.
  await expect.element(page.getByLabelText('Medicine Quantity (2.5%)')).toBeVisible()
  // The second click takes the premix back. Its name and quantity were filled in and must be
  // stored empty.
  await page.getByText('Add Premixed Medicine').click()
  await tap('Save')
  await expect.poll(() => feeds.records.value.length).toBe(1)
  await loadFeedStore()
  expect(feeds.records.value[0]).toMatchObject({ Name: 'Nuts', Quantity: 200, isMedicine: false, Medicine: '', MedicineQuantity: '' })
})
