import { expect, test } from 'vitest'
import type { DeliveryNoteRecord, NoteLine } from '@/data/contract/tasks'
import { unite, type Copy } from './recorded'

const entries = (texts: Record<string, string>): Copy => ({ DataEntries: Object.entries(texts).map(([ID, Payload]) => ({ ID, Payload })) })
const textsOf = ({ DataEntries }: Copy) => Object.fromEntries((DataEntries as { ID: string; Payload: string }[]).map(({ ID, Payload }) => [ID, Payload]))

const both = { cow: '10 ml', calf: 'lame' }
test.each([
  ['what only one device has stays', { held: { cow: '10 ml' }, base: {}, sent: { calf: 'lame' } }, both],
  ['an old copy undoes no correction', { held: { ...both, cow: '5 ml' }, base: both, sent: both }, { ...both, cow: '5 ml' }],
  ['an old copy brings nothing deleted back', { held: { calf: 'lame' }, base: both, sent: { ...both, bull: 'calm' } }, { calf: 'lame', bull: 'calm' }],
  ['what was deleted goes, and nothing unknown with it', { held: { ...both, bull: 'calm' }, base: both, sent: { calf: 'lame' } }, { calf: 'lame', bull: 'calm' }],
  ['of two corrections the later one counts', { held: { ...both, cow: '5 ml' }, base: both, sent: { ...both, cow: '7 ml' } }, { ...both, cow: '7 ml' }],
  ['a correction outlives an earlier deletion', { held: { calf: 'lame' }, base: both, sent: { ...both, cow: '7 ml' } }, { calf: 'lame', cow: '7 ml' }],
])('%s', (_, { held, base, sent }, result) => {
  expect(textsOf(unite(entries(held), entries(sent), entries(base)))).toEqual(result)
})

/** One line for a product, which both devices have since one of them was reset. Each application lies under its record. */
const note = (applications: Record<string, number>, fields: Partial<DeliveryNoteRecord> = {}, others: NoteLine[] = []): Copy => {
  const sum = [...Object.values(applications), ...others.map(({ quantity }) => Number(quantity))].reduce((one, other) => one + other, 0)
  const lines = [{ ID: 'line', AnimalTreatMap: applications }, ...others].map((line) => ({ ...line, GroupKey: 'Iodine', GroupDeliveredQuantity: sum }))
  return { Complete: true, DeliveryNotes: { IsFinalised: true, Products: lines, Services: [], ClinicalNotes: [], ...fields } }
}
const charged = ({ DeliveryNotes }: Copy) => [DeliveryNotes!.Products.map(({ GroupDeliveredQuantity }) => GroupDeliveredQuantity), DeliveryNotes!.Products[0]!.AnimalTreatMap]

test('each application is charged once, whichever devices know of it', () => {
  const base = { ...note({ cow: 10 }, { IsFinalised: false }), Complete: false }
  const phone = note({ cow: 5, calf: 2 })
  expect(charged(unite(phone, note({ cow: 10, bull: 4 }), base))).toEqual([[11], { cow: 5, calf: 2, bull: 4 }])
  expect(charged(unite(phone, note({ cow: 10 }, {}, [{ ID: 'other batch', quantity: 3 }]), base))).toEqual([[10, 10], { cow: 5, calf: 2 }])
  expect(charged(unite(phone, note({ cow: 10, bull: 4 }, { IsFinalised: false }), note({ cow: 10 })))).toEqual(charged(phone))
})
