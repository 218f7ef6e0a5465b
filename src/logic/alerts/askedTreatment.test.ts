/*
 * Checks which batch from the cupboard a requested treatment takes, and which wishes are reported
 * beside the fields instead. The tests share the `medicines` list, and the medicine that
 * `beginTreatment` builds is what `requestedBeside` compares with the request.
 */
import { beforeEach, expect, test } from 'vitest'
import type { AskedTreatment } from '@/data/contract/alerts'
import { medicines } from '@/models/farm/cupboard'
import { Medicine } from '@/models/farm/medicine'
import { beginTreatment, requestedBeside } from './askedTreatment'

const asked = (fields: Partial<AskedTreatment>) => ({ TreatmentID: 't', Name: 'Calcium', Quantity: 2, UnitName: 'ml', ...fields }) as AskedTreatment

// Filled anew each time, because the last test cuts this shared list down to one batch.
beforeEach(() => {
  medicines.records.value = [['A1', '05/35'], ['A2', '05/35'], ['A2', '08/35']].map(([BatchNo, Expiration], index) =>
    new Medicine({ ID: `m${index}`, Tamsel: `m${index}`, Name: 'Calcium', Unit: 'ml', BatchNo, Expiration, Quantity: 10 })
  )
})

// A batch is taken only if exactly one is left: A2 alone leaves 05/35 and 08/35, so none is
// chosen, while August 2035 leaves just 08/35.
test.each<[string, Partial<AskedTreatment>, string | undefined]>([
  ['no batch is named', {}, undefined],
  ['one has the number', { BatchNo: 'a1' }, 'A1 05/35'],
  ['two have the number', { BatchNo: 'A2' }, undefined],
  ['one of these has the month', { BatchNo: 'A2', Expiration: '2035-08-31T00:00:00' }, 'A2 08/35'],
  ['the month says enough', { Expiration: '2035-08-12T00:00:00' }, 'A2 08/35'],
  ['none has it', { BatchNo: 'A3' }, undefined],
])('of several batches, the one that was asked for is filled in: %s', (_, fields, batch) => {
  const [medicine] = beginTreatment(asked(fields)).ChosenProducts
  expect(medicine && `${medicine.BatchNo} ${medicine.Expiration}`).toBe(batch)
})

test('what can’t be filled in stands beside its field', () => {
  const request = asked({ BatchNo: 'A1', Expiration: '2035-06-30T00:00:00', Quantity: 1.5, UnitName: 'pack', Reason: 'Milk fever', Route: 'Slowly' })
  // A single fitting batch is taken without comparing months, so the wanted 06/35 is reported
  // against its 05/35.
  medicines.records.value = medicines.records.value.slice(0, 1)
  const [medicine] = beginTreatment(request).ChosenProducts
  expect([medicine!.Dosage, medicine!.Reason, medicine!.Route]).toEqual(['', '', ''])
  expect(requestedBeside(request, medicine!)).toEqual({ Dosage: '1.5 pack', Reason: 'Milk fever', Route: 'Slowly', Expiration: '06/35' })
  // Without an ID, the typed reason still counts, as names are compared.
  medicine!.chooseReason({ ID: '', Name: 'Milk fever' })
  expect(requestedBeside(request, medicine!).Reason).toBeUndefined()
})
