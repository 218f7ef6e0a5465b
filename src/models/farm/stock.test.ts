/*
 * Checks how doses are spread over the purchases of one batch, and which records make up a batch.
 * Small records go through batchesOf, withDose, withMovesOf and evened, and what is left in each
 * is compared. A dose carries a cause such as T4, by which a later call replaces it.
 */
import { expect, test } from 'vitest'
import type { MedicineRecord } from '@/data/contract/farm'
import { withQuantities } from '@/data/farmLists'
import { Medicine } from './medicine'
import { batchesOf, evened, withDose, withMovesOf } from './stock'

const bottle = (ID: string, quantity: number | string, fields: Partial<MedicineRecord> = {}): MedicineRecord => {
  const record = { ...new Medicine({ ID, Name: 'Abc', BatchNo: 'B1', Unit: 'ml', ...fields }), Quantity: quantity, StartQuantity: quantity, Moves: undefined }
  return withQuantities(record as unknown as MedicineRecord)
}

test('a dose empties the oldest purchase first, and a correction or a deletion gives back what it took', () => {
  const [batch] = batchesOf([
    bottle('late', 12, { TransactionDate: '2027-01-02T09:00:00.000Z' }),
    bottle('early', '18', { TransactionDate: '2026-12-01T09:00:00.000Z' }),
  ])
  const left = ({ records }: typeof batch & object): number[] => records.map(({ Quantity }) => Quantity)
  // Of 18 and 12, T0 to T3 leave 2 in the early purchase. T4 takes those 2 and 2 of the late one,
  // T5 and T6 another 8.
  const given = [4, 4, 4, 4, 4, 4, 4].reduce((stock, dose, place) => withDose(stock, dose, `T${place}`), batch!)
  expect([batch!.Quantity, left(given)]).toEqual([30, [0, 2]])
  // T4 had taken 2 from each. As a dose of 1 it fits into the first, and the second gets its 2
  // back.
  expect(left(withDose(given, 1, 'T4'))).toEqual([1, 4])
  expect(left(withDose(given, 0, 'T0'))).toEqual([4, 2])
  // What was given was given.
  expect(left(withDose(given, 5, 'T7'))).toEqual([0, -3])
  // One dose has emptied the first purchase and begun the second: both of its parts stay when these become one, whoever does it again.
  const [early, late] = given.records
  const one = withMovesOf(late!, early!)
  expect([one, withMovesOf(early!, one)].map(({ Quantity }) => Quantity)).toEqual([2, 2])
})

test('what two phones have taken from one purchase came from the next one, too', () => {
  const early = bottle('early', 12, { TransactionDate: '2026-12-01T09:00:00.000Z' })
  const late = bottle('late', 12, { TransactionDate: '2027-01-02T09:00:00.000Z' })
  const after = (...doses: number[]): number[] => {
    // The only record is also the last, so no dose is capped: 12 and 5 leave -5.
    const emptied = doses.reduce((record, dose, place) => withDose({ ID: '', records: [record], Quantity: 0 }, dose, `T${place}`).records[0]!, early)
    return evened([late, emptied]).map(({ Quantity }) => Quantity)
  }
  // Those 5 then come from the late purchase, 12 - 5 = 7. With 14, both together lack 2, which
  // stays on the late one.
  expect([after(12, 12), after(12, 5), after(12, 14), after(4, 4)]).toEqual([[0, 0], [7, 0], [-2, 0], [12, 4]])
})

test('only what is the same in every respect is one batch', () => {
  // Case and outer spaces don't count, so the second joins the first.
  const others = [{}, { Name: 'abc ' }, { BatchNo: 'b2' }, { Expiration: '01/28' }, { Unit: 'bottle' }].map((fields, place) => bottle(`${place}`, 1, fields))
  expect(batchesOf(others).map(({ records }) => records.length)).toEqual([2, 1, 1, 1])
  // A feed's day, as a device writes it and as a practice may.
  const days = ['2027-05-01T00:00:00.000Z', '2027-05-01T00:00:00Z', '2027-05-02T00:00:00Z'].map((Expiration) => bottle(Expiration, 1, { Expiration }))
  expect(batchesOf(days).map(({ records }) => records.length)).toEqual([2, 1])
})
