/*
 * Checks what a medicine takes over from a chosen product or a typed name, and how a month of
 * expiry becomes a last day.
 */
import { expect, test } from 'vitest'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { lastDay, Medicine } from './medicine'

test('a product brings its unit and periods, which go with it, while those that were typed stay with a corrected name', () => {
  // The IDs differ in case between library and choice, `c1` and `C1`, and still have to match.
  mapLibrary(staticData.Units, [{ ID: 'U1', Name: 'tube' }])
  mapLibrary(staticData.StandardProducts_Library, [
    { productId: 'c1', itemName: 'Cloxacillin LC', StandardUnitId: 'u1', withdrawal: 'Meat 7 d', withdrawalMeat: '7', withdrawalMilk: '72' },
  ])
  const medicine = new Medicine()
  const facts = () => [
    medicine.Name,
    medicine.UID.slice(0, 2),
    medicine.Unit,
    medicine.UnitId,
    medicine.WithdrawalMeat,
    medicine.WithdrawalMilk,
    medicine.Withdrawal,
  ]
  medicine.chooseProduct({ value: 'Cloxacillin LC', data: 'C1' })
  expect(facts()).toEqual(['Cloxacillin LC', 'C1', 'tube', 'U1', '7', '72', 'Meat 7 d'])
  medicine.chooseProduct('Cloxacillin L')
  // A typed name has no product: the periods of the old one go, but the unit stays, as there is
  // none to replace it.
  expect(facts()).toEqual(['Cloxacillin L', '00', 'tube', 'U1', '', '', ''])
  medicine.WithdrawalMeat = 5
  medicine.chooseProduct('Cloxacillin')
  // The second typed name has the same empty ID as the first, so `chooseProduct` returns before it
  // clears the 5.
  expect(medicine.WithdrawalMeat).toBe(5)
})

test('a medicine can be given until its month is over', () => {
  const medicine = new Medicine()
  medicine.expireAfter('2028-02-01T00:00:00.0000000')
  // 2028 is a leap year, so February ends on the 29th.
  expect([medicine.Expiration, medicine.ExpHolder, lastDay(medicine)]).toEqual(['02/28', '29/02/2028', '2028-02-29T00:00:00.0000000'])
  medicine.expireAfter(null)
  expect([medicine.Expiration, medicine.ExpHolder, lastDay(medicine)]).toEqual(['', '', ''])
})
