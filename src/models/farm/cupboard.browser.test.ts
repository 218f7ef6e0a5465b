/*
 * Drives the medicine cupboard from what the practice sends to what is shown and what waits to be
 * sent. Lists go through the same merge job and reload that the exchange uses; the tests then act
 * through the cupboard, the queue or the doses and compare quantities. Shelves, tables and the
 * dialogs' answer are shared by the tests, so each one starts from emptied tables with one
 * medicine, 7 of 50, and one purchase of 12 that belongs to the same batch.
 */
import { beforeEach, expect, test } from 'vitest'
import { speaker } from '@/core/dialogs'
import type { Edits } from '@/core/edits'
import type { MedicineRecord } from '@/data/contract/farm'
import { inBatch, read, work, write } from '@/data/store'
import { farmLists, type FarmList } from '@/data/farmLists'
import { openApp } from '../../../test/fixtures/app'
import { cupboard, loadCupboard, medicineQueue, medicines, purchases } from './cupboard'
import { moveDoses } from './doses'
import { Medicine } from './medicine'

const blank = () => JSON.parse(JSON.stringify(new Medicine())) as MedicineRecord
/**
 * An undefined Moves vanishes in the JSON, so such a record arrives with quantities alone, unless
 * a test passes Moves of its own.
 */
const record = (fields: object) => ({
  ...blank(),
  BatchNo: 'B1',
  Expiration: '05/28',
  Unit: 'ml',
  DateModified: '2027-01-01T09:00:00.000Z',
  Moves: undefined,
  ...fields,
})
const bytes = (records: object[]): ArrayBuffer => new TextEncoder().encode(JSON.stringify(records)).buffer as ArrayBuffer

/** What the practice sends. */
async function receive(lists: Partial<Record<FarmList, object[]>>): Promise<void> {
  const came = Object.fromEntries(Object.entries(lists).map(([list, records]) => [list, bytes(records)]))
  // The merge writes to the tables only. The shelves show nothing of it until loadCupboard has
  // read them again.
  await work('mergeFarmLists', { owner: 'FARMER', lists: came, blanks: { Medicines: blank(), Purchases: blank() } })
  await loadCupboard()
}

const stock = (): string[] => medicines.records.value.map(({ Quantity, StartQuantity }) => `${Quantity} of ${StartQuantity}`)
/**
 * The names of the edited fields for each row that still waits, sorted so that the order of
 * editing doesn't matter.
 */
const waiting = async (): Promise<string[]> =>
  (await read<{ Edited: string }>("SELECT Edited FROM Medicines WHERE Dirty = 'true'")).map(({ Edited }) =>
    Object.keys(JSON.parse(Edited) as Edits).sort().join(' ')
  )

beforeEach(async () => {
  await openApp({ currentUser: 'FARMER', isBrisvo: false })
  await write(Object.values(farmLists).map(({ name }) => ({ sql: `DELETE FROM ${name}`, params: [] })), '')
  await receive({
    Medicines: [record({ ID: 'm', Name: 'Abc', Quantity: '7', StartQuantity: 50, WithdrawalMeat: 10 })],
    Purchases: [record({ PurchaseID: 'bought', Name: 'abc', Quantity: 12, StartQuantity: 12, WithdrawalMeat: '7', WithdrawalMilk: '72' })],
  })
})

// Name and batch are compared without regard to case: "abc" joins "Abc", 7 + 12 = 19 of 50 + 12 =
// 62. Of each withdrawal period the longer one stays, so 10 days of meat outlast the purchase's 7.
test('a confirmed purchase joins the same batch once, whichever phone does it, and is gone for good', async () => {
  const [purchase] = purchases.records.value
  await cupboard.confirm(purchase!, purchase!, 12)
  expect([stock(), purchases.records.value]).toEqual([['19 of 62'], []])
  expect(medicines.records.value, 'nobody sells milk too early').toMatchObject([{ WithdrawalMeat: 10, WithdrawalMilk: '72' }])
  expect(await waiting()).toEqual([expect.stringContaining('Moves.BOUGHT')])

  // The other phone was faster, and the practice still counts the purchase among those that wait.
  const Moves = [{ ID: 'M', by: 7, start: 50 }, { ID: 'BOUGHT', by: 12, start: 12 }, { ID: 'DOSE', by: -2, start: 0 }]
  // The move BOUGHT is here already and counts once by its ID: 7 + 12 - 2 = 17. The purchase that
  // comes along is the confirmed one in other letters and must not show up again.
  await receive({ Medicines: [record({ ID: 'm', Name: 'Abc', Moves })], Purchases: [record({ ID: 'p', PurchaseID: 'Bought', Name: 'abc', Quantity: 12 })] })
  expect([stock(), purchases.records.value]).toEqual([['17 of 62'], []])
  // Its dialog may still be open.
  await cupboard.confirm(purchase!, purchase!, 12)
  // confirm returns early, because the purchase is no longer on its shelf; otherwise 12 would be
  // added a second time.
  expect(stock()).toEqual(['17 of 62'])
})

test('what was thrown away here stays away until the practice has heard of it, and what another phone threw away goes', async () => {
  // The answer is the place of the button: 0 goes ahead, 1 keeps things as they are.
  speaker.ask = async () => 0
  await cupboard.remove(medicines.records.value[0]!)
  // Even a copy with a later date than the first one doesn't bring it back.
  await receive({ Medicines: [record({ ID: 'm', Name: 'Abc', Quantity: 7, DateModified: '2027-01-02T09:00:00.000Z' })] })
  expect(stock()).toEqual([])
  await receive({ Medicines: [record({ ID: 'n', Name: 'Def', Quantity: 3 })] })
  expect(stock()).toEqual(['3 of 3'])
  // The ID comes in a capital letter here and still meets the record "n".
  await receive({ DisposedMedicines: [record({ ID: 'N', Name: 'Def', Quantity: 3 })] })
  expect(stock()).toEqual([])
  // What was taken from it here has to reach the practice first, which may have made it part of another one.
  await receive({ Medicines: [record({ ID: 'o', Name: 'Ghi', Quantity: 3 })] })
  const [before] = medicines.records.value
  await cupboard.save(before!, 2, before)
  // The row has an unsent change, 3 down to 2, so the practice's deletion doesn't take it away.
  await receive({ DeletedMedicines: [record({ ID: 'o', Name: 'Ghi', Quantity: 3 })] })
  expect(stock()).toEqual(['2 of 3'])
})

test('the same batch is one record after a question, and a typed number changes what is left, not what there was', async () => {
  const [before] = medicines.records.value
  expect(await cupboard.save({ ...before!, Place: 'Co-op' }, 5, before)).toBe(true)
  expect(stock()).toEqual(['5 of 50'])
  await cupboard.save({ ...blank(), Name: 'Xyz', BatchNo: 'B2', Unit: 'ml' }, 10)
  const other = medicines.records.value[1]!
  // Typing another name and batch turns this record into the first one's batch, which is what
  // raises the question.
  const typed = { ...other, Name: 'ABC', BatchNo: 'b1' }
  speaker.ask = async () => 1
  expect(await cupboard.save(typed, 10, other)).toBe(false)
  speaker.ask = async () => 0
  // 9 typed over 10 lowers what is left but not the start: 5 + 9 = 14 of 50 + 10 = 60.
  expect(await cupboard.save(typed, 9, other)).toBe(true)
  expect(stock()).toEqual(['14 of 60'])
  // Bottles and millilitres don't add up.
  await cupboard.save({ ...blank(), Name: 'Abc', BatchNo: 'B1', Unit: 'bottle' }, 2)
  expect(stock()).toEqual(['14 of 60', '2 of 2'])
})

test('the practice’s copy takes the place of a change that was given up', async () => {
  const [before] = medicines.records.value
  await cupboard.save(before!, 5, before)
  const rows = await medicineQueue.next([])
  await medicineQueue.accepted(rows)
  // givenUp deletes only a row that is no longer marked as changed, hence accepted comes first.
  // Without the deletion the local 5, being later, would win over the practice's 7.
  await medicineQueue.givenUp!(rows[0]!)
  await receive({ Medicines: [record({ ID: 'm', Name: 'Abc', Quantity: '7', StartQuantity: 50 })] })
  expect(stock()).toEqual(['7 of 50'])
})

test('one batch shows what is left of it, whichever of its purchases two phones have emptied', async () => {
  // 12 - 9 - 8 leaves -5 in this record, while the batch as a whole still has 7 - 5 = 2. The
  // cupboard shows that sum in the first record and 0 in the second.
  const Moves = [{ ID: 'n', by: 12, start: 12 }, { ID: 'one', by: -9, start: 0 }, { ID: 'other', by: -8, start: 0 }]
  await receive({ Medicines: [record({ ID: 'n', Name: 'Abc', Moves })] })
  const shown = (): number[] => cupboard.records.map(({ Quantity }) => Quantity)
  const before = shown()
  expect([stock(), before]).toEqual([['7 of 50', '-5 of 12'], [2, 0]])
  speaker.ask = async () => 0
  await cupboard.remove(cupboard.records[1]!)
  // Read back from the tables, so that the stored state is checked: the missing 5 has passed to
  // the record that stays, 7 - 5 = 2.
  await loadCupboard()
  expect(stock()).toEqual(['2 of 50'])
})

// 50 - 8 = 42; the dose corrected from "8" to 4 gives 46, and 10 more of the same batch make 56 of
// 60.
test('a practice that writes numbers as texts, texts as numbers and IDs in small letters says the same', async () => {
  const Moves = [{ ID: 'n', by: '50', start: '50' }, { ID: 'dose', by: '-8', start: '0' }]
  await receive({ Medicines: [record({ ID: 'n', Name: 'Def', BatchNo: 4711, Moves })] })
  const dose = { TID: 'dose', MedicineID: 'n', Dosage: '8' }
  let done = (): void => {}
  // moveDoses returns what is to be done after the transaction, so it is kept here and called once
  // inBatch has resolved.
  await inBatch('', (batch) => void (done = moveDoses([dose], [{ ...dose, Dosage: 4 }], batch)))
  done()
  await cupboard.save({ ...blank(), Name: 'Def', BatchNo: '4711', Unit: 'ml' }, 10)
  expect(stock()).toEqual(['7 of 50', '56 of 60'])
})
