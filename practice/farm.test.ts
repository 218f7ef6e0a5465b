/*
 * Checks that a farmer's cupboard comes out right when several devices send changes that don't
 * know of each other, and when a vet's visit leaves products on the farm. Uploads go through
 * `syncStore` for the cupboard and `syncEnvelope` for visits, and the result is read back as a
 * full download. The table of two phones gives each row a store of its own; the tests after it
 * share one filled office and keep apart by fresh IDs or their own batch numbers.
 */
import { beforeAll, expect, test } from 'vitest'
import { changedParts } from '@/core/edits'
import { newGuid } from '@/core/ids'
import type { MedicineRecord } from '@/data/contract/farm'
import type { TaskRecord } from '@/data/contract/tasks'
import { withQuantities, type FarmList } from '@/data/farmLists'
import { withDose, withMovesOf } from '@/models/farm/stock'
import { newProduct } from '@/models/notes/note'
import { DataEntryFormTypes } from '@/static/forms'
import { Accounts, type User } from './accounts'
import { makeDemo } from './demo'
import { clientsFor } from './downloads'
import { cupboardLists, farmDownload, syncStore } from './farm'
import type { Office } from './office'
import { demoLogins } from './settings'
import { Store } from './store'
import { syncEnvelope } from './uploads'

let office: Office

// Filling the demo creates the accounts that later tests look up by name, so it has to finish
// before they run.
beforeAll(async () => {
  const store = new Store()
  office = { store, accounts: new Accounts(store, 1), demo: makeDemo(false), dataDir: undefined }
  await office.demo.fill(store, office.accounts, demoLogins)
})

const cupboardOf = (of: Office, user: User) => farmDownload(of, user, -Infinity, cupboardLists)

// ---------------------------------------------------------------- two phones

const bottle = (ID: string, Quantity: number | string, StartQuantity = Quantity): MedicineRecord =>
  withQuantities({ Tamsel: ID, ID, Name: ID, DateModified: '2027-01-01T09:00:00.000Z', Quantity, StartQuantity } as MedicineRecord)

/**
 * ONE has 7 left of 50, its quantity given as text; OTHER and BOUGHT are full with 3 and 12.
 */
const [one, other, bought] = [bottle('ONE', '7', 50), bottle('OTHER', 3), bottle('BOUGHT', 12)]
/**
 * The dose is set under its ID and not added to what stands there: 2 and then 3 under the same ID
 * leave 4 of ONE's 7, and 0 takes the dose back.
 */
const given = (record: MedicineRecord, dose = 2, ID = 'TREATMENT') => withDose({ ID: '', records: [record], Quantity: 0 }, dose, ID).records[0]!

/**
 * Without a `before`, the record is sent as a new one. With it, only the parts that differ are
 * marked as edited.
 */
type Upload = [record: MedicineRecord, before?: MedicineRecord | null, list?: FarmList]
/**
 * With `PartOf`, the deleted bottle has gone into another one, and its content lives on there.
 * Without it, the bottle was thrown away.
 */
const gone = (record: MedicineRecord, PartOf?: string): Upload => [{ ...record, PartOf }, null, 'DeletedMedicines']
/**
 * OTHER with ONE's content joined to it, 3 + 7 = 10.
 */
const both = withMovesOf(other, one)
const dosed = given(one)
/** Two corrections of the same dose, by the clocks of their phones. */
const [earlier, later] = [given(dosed, 3), given(given(dosed, 1), 5)]

// Each row lists uploads in order of arrival and what must be left. In the first, one phone gives
// 2 from ONE and the other adds the 12 bought: 7 - 2 + 12 = 17. Where ONE and OTHER are joined,
// their 10 must count once, even if both phones join them. In the row that gives less, the dose
// falls to 1 after ONE has gone into OTHER, so OTHER has 3 + 7 - 1 = 9, and BOUGHT keeps its 12
// although the second phone had put ONE into it as well.
test.each<[string, Upload[], Record<string, number>]>([
  ['each gives from the same bottle', [[given(one), one], [withMovesOf(one, bought), one]], { ONE: 17, OTHER: 3 }],
  ['a purchase joins another bottle on each', [[withMovesOf(one, bought), one], [withMovesOf(other, bought), other]], { ONE: 19, OTHER: 3 }],
  ['a purchase joins a bottle on one, and is given from on the other', [[withMovesOf(one, bought), one], [given(bought)]], { ONE: 17, OTHER: 3 }],
  ['the same, the other way round', [[given(bought)], [withMovesOf(one, bought), one]], { ONE: 17, OTHER: 3 }],
  ['one gives from what has become part of another bottle', [[withMovesOf(one, other), one], gone(other), [given(other), other]], { ONE: 8 }],
  ['the same, the other way round', [[given(other), other], [withMovesOf(one, other), one], gone(other)], { ONE: 8 }],
  ['each confirms a purchase, and gives from it', [[given(bought)], [given(bought, 3, 'NEXT')]], { ONE: 7, OTHER: 3, BOUGHT: 7 }],
  ['both make one of two', [[withMovesOf(one, other), one], gone(other), [withMovesOf(other, one), other], gone(one)], { ONE: 10 }],
  ['one goes on from what the other has made, the other way round', [[both, other], gone(one, 'OTHER'), [withMovesOf(one, both), one], gone(both, 'ONE')], {
    OTHER: 10,
  }],
  ['one takes back a dose, while the other makes one of two', [
    [dosed, one],
    [given(dosed, 0), dosed],
    [withMovesOf(other, dosed), other],
    gone(dosed, 'OTHER'),
  ], { OTHER: 10 }],
  ['both make one of two, and one of them takes back a dose', [
    [dosed, one],
    [given(withMovesOf(other, dosed), 0), other],
    gone(dosed, 'OTHER'),
    [withMovesOf(other, dosed), other],
    gone(dosed, 'OTHER'),
  ], { OTHER: 10 }],
  ['one makes another bottle of the same, and gives less', [[dosed, one], [withMovesOf(other, dosed), other], gone(dosed, 'OTHER'), [
    withMovesOf(bought, given(dosed, 1)),
  ], gone(dosed, 'BOUGHT')], { OTHER: 9, BOUGHT: 12 }],
  ['both correct the same dose, and the last to arrive counts', [[dosed, one], [earlier, dosed], [later, dosed]], { ONE: 2, OTHER: 3 }],
  ['the same, the other way round', [[dosed, one], [later, dosed], [earlier, dosed]], { ONE: 4, OTHER: 3 }],
  ['one gives from what the other has thrown away', [gone(other), [given(other), other]], { ONE: 7 }],
])('two phones without a signal: %s', async (_, uploads, left) => {
  // A new store for each row keeps the bottles of one row out of the next, as the IDs are the same
  // in all of them.
  const [own, user] = [{ ...office, store: new Store() }, { id: 'FARMER', username: '', fullName: '' }]
  const send = async ([record, before, list = 'Medicines']: Upload): Promise<void> => {
    // One ID stands for the whole save and is made before the loop, so the repeated upload carries
    // the same one. Were a repeat counted again, the quantities below would be off.
    const save = newGuid()
    const edits = Object.fromEntries((before ? changedParts(before, record) : ['']).map((part) => [part, save]))
    // The answer to the first one is lost.
    for (let time = 0; time < 2; time++) await syncStore(own, user, { store: { [list]: [record] }, edits: { [record.ID]: edits } })
  }
  // Both phones start from these two bottles, which the office already knows.
  for (const record of [one, other]) await send([record])
  // Here it has waited under the ID that it keeps.
  await own.store.save(() => [{ kind: 'farmRecord', id: 'BOUGHT', value: { list: 'Purchases', record: { ...bought, PurchaseID: 'BOUGHT' } }, owner: user.id }])
  for (const upload of uploads) await send(upload)
  // The whole list is compared, so a bottle that `left` doesn't name must be gone: `{ ONE: 8 }`
  // also says that OTHER is no longer there.
  expect(Object.fromEntries(cupboardOf(own, user).Medicines.map(({ ID, Quantity }) => [ID, Quantity]))).toEqual(left)
})

// Phone 0 gives `less` and phone 1 gives 20. The first two numbers say in which order their
// records arrive, and the dose of the second one has to stand. The rows therefore leave 80, 85 and
// 80 of 100.
test.each([[0, 1, 15], [1, 0, 15], [0, 1, 0]])(
  'two phones correct a dose of the same event at the same time: the cupboard lacks what the record says (%i before %i, one gives %i ml)',
  async (first, second, less) => {
    const farmer = office.accounts.byName(demoLogins.farmer.username)!
    // The same key serves as the ID of the event, of its entry and of the treatment line, which
    // ties the dose in the record to the move in the cupboard. The office is shared by the rows,
    // hence a new key and bottle each time.
    const [key, own] = [newGuid(), { ...bottle(newGuid(), 100), Name: `Bottle ${first} ${less}` }]
    const event = (Dosage: number) => {
      const Payload = JSON.stringify({ TreatedAnimalResults: [{ TID: key, MedicineID: own.ID, Dosage }] })
      const DataEntries = [{ ID: key, DataEntryType: DataEntryFormTypes.Treatments, Name: 'UK 1', UID: '', Known: false, DateTimeStamp: '', Payload }]
      return {
        ID: key,
        Brisvo: key,
        ClientID: farmer.clientID!,
        ScheduledStartDate: '2027-01-04T09:00:00.0000000',
        Complete: true,
        DataEntries,
      } as unknown as TaskRecord
    }
    const give = async (record: MedicineRecord, before?: MedicineRecord): Promise<void> => {
      const edits = Object.fromEntries((before ? changedParts(before, record) : ['']).map((part) => [part, newGuid()]))
      await syncStore(office, farmer, { store: { Medicines: [record] }, edits: { [own.ID]: edits } })
    }
    // Sends the event as a named copy, together with the names of the copies that its phone had
    // already seen.
    const tell = (dose: number, name: string, follows: string[]) =>
      syncEnvelope(office, farmer, { taskList: { Tasks: [event(dose)] }, copies: { [key.toUpperCase()]: { name, follows } } })
    // The dose is entered under the upper-case key, the form in which doses are read from a
    // record. Both phones then know of 10 given and 90 left.
    const given10 = given(own, 10, key.toUpperCase())
    await give(given10)
    await tell(10, 'common', [])

    const phones = [less, 20].map((dose) => ({ dose, record: given(given10, dose, key.toUpperCase()) }))
    // The cupboards arrive in the same order in every row, so phone 1's 20 is the last dose they
    // tell of. When phone 0's record comes last, the office itself has to bring the bottle from 80
    // to 85.
    for (const { record } of phones) await give(record, given10)
    // Both copies follow 'common' and neither knows of the other, which makes them corrections
    // made at the same time.
    for (const place of [first, second]) await tell(phones[place]!.dose, `phone ${place}`, ['common'])
    expect(cupboardOf(office, farmer).Medicines.find(({ ID }) => ID === own.ID)!.Quantity).toBe(100 - phones[second]!.dose)
  },
)

// ---------------------------------------------------------------- visits

test('what a vet leaves on the farm is one purchase of the farmer’s, however often the visit is corrected, until they have seen it', async () => {
  const [vet, farmer] = [demoLogins.vet, demoLogins.farmer].map(({ username }) => office.accounts.byName(username)!) as [User, User]
  const { StandardProducts, PracticeProducts } = office.demo.library('en').Billing!
  const product = StandardProducts.find(({ itemName }) => itemName.startsWith('Cloxacillin'))!
  // The practice sells it under a name of its own, and has milk kept back for longer.
  const own = { ...PracticeProducts[0]!, productId: 'OWN', itemName: 'Tube', StdProductID: product.productId, withdrawalMeat: '', withdrawalMilk: '120' }
  // The practice's product points to the standard one. Its empty meat period leaves the standard
  // one in force, while its '120' for milk takes precedence, as the expected purchase shows.
  PracticeProducts.push(own)
  const line = { PracticeProduct: { value: own.itemName, data: own.productId }, BatchNo: 'B7', Expiration: '2028-02-03T00:00:00.0000000' }
  const Units = { ID: product.StandardUnitId, Name: product.physicalUnit }
  // Two lines of the same product and batch: one was used on the farm, the other stays there.
  const [used, left] = ['Administered', 'Dispensed'].map((Dispensed) => newProduct({ ...line, Units, Dispensed }))
  const complete = async (name: string, delivered: number, IsFinalised = true): Promise<void> => {
    // Both lines carry the total delivered for the group, which must count once. With 68 delivered
    // and 8 given to the cow, 60 are left for the farmer, not 128.
    const Products = [{ ...used!, AnimalTreatMap: { cow: { x: { '0': { quantity: 8 } } } } }, left!].map((row) => ({
      ...row,
      GroupDeliveredQuantity: delivered,
    }))
    const DeliveryNotes = { IsFinalised, Products, Services: [], ClinicalNotes: [] }
    const task = { ID: 'v', Brisvo: 'v', ClientID: farmer.clientID!, ScheduledStartDate: '2027-01-04T09:00:00.0000000', Complete: true, DataEntries: [] }
    const Tasks = [{ ...task, DeliveryNotes } as unknown as TaskRecord]
    // 'first' and 'second' each name the other as seen, and 'draft' and 'third' name both, so that
    // each upload arrives as a successor and not as a rival copy.
    await syncEnvelope(office, vet, { taskList: { Tasks }, copies: { v: { name, follows: ['first', 'second'].filter((copy) => copy !== name) } } })
  }
  const waiting = () => cupboardOf(office, farmer).Purchases.filter(({ BatchNo }) => BatchNo === 'B7')

  // Until the delivery note is final, nothing reaches the farmer.
  await complete('draft', 68, false)
  expect(waiting()).toEqual([])
  // Sending 'first' twice must not double the purchase, and 'second' has to replace it: 60, 60
  // again, then 50.
  for (const [name, delivered] of [['first', 68], ['first', 68], ['second', 58]] as const) {
    await complete(name, delivered)
    // The list must have exactly one entry. The expiry is told by month, so 3 February becomes the
    // month's last day, the 29th in the leap year 2028.
    expect(waiting()).toMatchObject([{
      Name: own.itemName,
      Quantity: delivered - 8,
      Unit: 'tube',
      UnitId: Units.ID,
      Expiration: '02/28',
      ExpHolder: '29/02/2028',
      UID: product.productId,
      WithdrawalMeat: product.withdrawalMeat,
      WithdrawalMilk: '120',
    }])
  }
  // The client's record shows the note of this visit ahead of those it had before, with the full
  // 58 delivered and not the 50 that were left.
  const client = clientsFor(office, vet, -Infinity).Clients.find(({ ID }) => ID === farmer.clientID)!
  expect(client.DeliveryNotes[0]).toMatchObject({
    TaskDate: '2027-01-04T09:00:00.0000000',
    Items: [{ Type: 'Product', Description: own.itemName, DeliveredQty: '58 tube' }],
  })

  // Once the farmer has removed the purchase, a later correction of the visit must not bring it
  // back, though 80 would be left by its numbers.
  const [purchase] = waiting()
  await syncStore(office, farmer, { store: { DeletedMedicines: [{ ...purchase, Tamsel: 'gone' }] } })
  await complete('third', 88)
  expect(waiting()).toEqual([])
})

test('products of the older form become purchases, too', async () => {
  const [vet, farmer] = [demoLogins.vet2, demoLogins.farmer].map(({ username }) => office.accounts.byName(username)!) as [User, User]
  const product = office.demo.library('en').Billing!.PracticeProducts.find(({ itemName }) => itemName.startsWith('Fenbendazole'))!
  const line = { Description: product.itemName, ProductId: product.productId, Quantity: 500, Outer: 'ml', BN: 'F1', ExpDate: '3/2028' }
  // Of the two lines only the one marked 'S' may become a purchase, although both name the same
  // product and batch.
  const DeliveryNoteProducts = [{ ...line, ID: 'one', IsProduct: 'S' }, { ...line, ID: 'two', IsProduct: 'P', Description: 'Visit' }]
  const task = { ID: 'w', Brisvo: 'w', ClientID: farmer.clientID!, ScheduledStartDate: '2027-01-04T09:00:00.0000000', Complete: true, DataEntries: [] }
  const Tasks = [{ ...task, Billing: { ID: 'form', DeliveryNoteProducts, BillingAdvice: [] } } as unknown as TaskRecord]
  await syncEnvelope(office, vet, { taskList: { Tasks }, copies: { w: { name: 'older', follows: [] } } })
  const purchases = cupboardOf(office, farmer).Purchases.filter(({ BatchNo }) => BatchNo === 'F1')
  // Nothing was used during the visit, so all 500 remain. '3/2028' turns into '03/28', and the
  // purchase carries the ID of the standard product, not the practice's own from the line.
  expect(purchases).toMatchObject([{ Name: product.itemName, Quantity: 500, Unit: 'ml', Expiration: '03/28', UID: product.StdProductID }])
})
