import { expect, test } from 'vitest'
import type { DeliveryNoteRecord, NoteLine } from '@/data/contract/tasks'
import { groupBy } from '@/core/values'
import { groupsOf, newNote, newProduct, sum, type Note } from '@/models/notes/note'
import { place, type Brought } from '@/models/notes/place'
import { changes } from '@/models/notes/store'
import { getProductName } from '@/models/treatments/names'
import type { Application } from '@/models/treatments/treating'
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

/** A visit's record of the whole herd holds one of each cow, with lists of what was found on her. */
const herd = (ID: string, cows: Record<string, object>): Copy => ({ VetTech: { ID, AllVetTechs: Object.entries(cows).map(([cow, found]) => ({ ID: cow, ...found })) } }) as Copy
const scored = (Score: number, DataID = 'score') => ({ Mobility: [{ DataID, Score }] })

test.each([
  ['two devices have begun the same visit', herd('phone', { a: scored(1) }), herd('tablet', { b: scored(2) }), undefined, { a: scored(1), b: scored(2) }],
  ['both have corrected the same score', herd('v', { a: scored(2) }), herd('v', { a: scored(3) }), herd('v', { a: scored(1) }), { a: scored(3) }],
  ['each has found something else on the same cow', herd('v', { a: scored(2) }), herd('v', { a: { Mobility: [], DryOff: [{ DataID: 'd' }] } }), herd('v', { a: { Mobility: [] } }), { a: { ...scored(2), DryOff: [{ DataID: 'd' }] } }],
  ['both have chosen protocols for the same scan', herd('v', { a: { Scanning: [{ DataID: 's', IDs: ['x', 'y'] }] } }), herd('v', { a: { Scanning: [{ DataID: 's', IDs: ['z'] }] } }), herd('v', { a: { Scanning: [{ DataID: 's', IDs: [null] }] } }), { a: { Scanning: [{ DataID: 's', IDs: ['z'] }] } }],
  ['both have corrected the same dose', herd('v', { a: { Treatments: [{ ID: 't', IsTreated: true, Quantity: 2, Unit: 'bottle' }] } }), herd('v', { a: { Treatments: [{ ID: 't', IsTreated: true, Quantity: 30, Unit: 'ml' }] } }), herd('v', { a: { Treatments: [{ ID: 't', IsTreated: true, Quantity: 20, Unit: 'ml' }] } }), { a: { Treatments: [{ ID: 't', IsTreated: true, Quantity: 30, Unit: 'ml' }] } }],
])('of a herd, %s', (_, held, sent, base, cows) => {
  expect((unite(held, sent, base).VetTech as { AllVetTechs: object[] }).AllVetTechs).toEqual((herd('', cows).VetTech as { AllVetTechs: object[] }).AllVetTechs)
})

/** One line for a product, which both devices have since one of them was reset. Each application lies under its record. */
const handMade = (applications: Record<string, number>, fields: Partial<DeliveryNoteRecord> = {}, others: NoteLine[] = []): Copy => {
  const all = [...Object.values(applications), ...others.map(({ quantity }) => Number(quantity))].reduce((one, other) => one + other, 0)
  const lines = [{ ID: 'line', AnimalTreatMap: applications }, ...others].map((line) => ({ ...line, GroupKey: 'Iodine', GroupDeliveredQuantity: all }))
  return { Complete: true, DeliveryNotes: { IsFinalised: true, Products: lines, Services: [], ClinicalNotes: [], ...fields } }
}
const charged = ({ DeliveryNotes }: Copy) => [DeliveryNotes!.Products.map(({ GroupDeliveredQuantity }) => GroupDeliveredQuantity), DeliveryNotes!.Products[0]!.AnimalTreatMap]

test('each application is charged once, whichever devices know of it', () => {
  const base = { ...handMade({ cow: 10 }, { IsFinalised: false }), Complete: false }
  const phone = handMade({ cow: 5, calf: 2 })
  expect(charged(unite(phone, handMade({ cow: 10, bull: 4 }), base))).toEqual([[11], { cow: 5, calf: 2, bull: 4 }])
  expect(charged(unite(phone, handMade({ cow: 10 }, {}, [{ ID: 'other batch', quantity: 3 }]), base))).toEqual([[10, 10], { cow: 5, calf: 2 }])
  expect(charged(unite(phone, handMade({ cow: 10, bull: 4 }, { IsFinalised: false }), handMade({ cow: 10 })))).toEqual(charged(phone))
})

test('what one device has given a cow is charged, though the other one has scored her since', () => {
  const given = { Treatments: [{ ID: 't', IsTreated: true, Quantity: 10 }] }
  const base = { ...herd('v', { cow: { ...scored(1), Treatments: [] } }), ...handMade({}) }
  const [phone, tablet] = [{ ...herd('v', { cow: { ...scored(1), ...given } }), ...handMade({ cow: 10 }) }, { ...herd('v', { cow: { ...scored(2), Treatments: [] } }), ...handMade({}) }]
  for (const united of [unite(phone, tablet, base), unite(tablet, phone, base)]) {
    expect([united.VetTech, charged(united)]).toEqual([herd('v', { cow: { ...scored(2), ...given } }).VetTech, [[10], { cow: 10 }]])
  }
})

// ---------------------------------------------------------------- notes as devices make them

interface Dose {
  name: string
  quantity: number
  BatchNo: string
  Dispensed: string
}
interface Visit {
  doses: Readonly<Record<string, Dose>>
  note: Note
}

const brought = (dose: Dose | undefined): Brought | undefined => dose && {
  form: { type: 0, name: 'Notes' },
  applications: [{ ...dose, kind: 'product', protocol: 'p', step: 's', totalQuantity: dose.quantity, Product: { data: dose.name, value: dose.name }, PracticeProduct: null, Units: null, Expiration: '', ChildPrescription: '', PackSize: null } as Partial<Application> as Application],
}

function changeDose({ doses, note }: Visit, id: string, dose?: Dose): Visit {
  const { [id]: before, ...others } = doses
  return { doses: dose ? { ...others, [id]: dose } : others, note: place(note, id, brought(before), brought(dose), { isPractice: false }) }
}

const sentCopy = ({ doses, note }: Visit, Complete = true): Copy => {
  const linesIn = (table: string) => changes('T', null, note).filter(({ sql }) => sql.includes(table)).map(({ params }) => JSON.parse(String(params![2])) as NoteLine)
  return { Complete, DataEntries: Object.entries(doses).map(([ID, dose]) => ({ ID, Payload: JSON.stringify(dose) })), DeliveryNotes: { IsFinalised: Complete, Products: linesIn('_Product '), Services: linesIn('_Service '), ClinicalNotes: [] } }
}

/** What is charged, as the note says it and as the records say it. */
function charges({ DeliveryNotes, ...copy }: Copy) {
  const { Products, Services } = DeliveryNotes as unknown as Note
  const doses = Object.entries(textsOf(copy)).map(([id, text]) => ({ id, ...(JSON.parse(text) as Dose) }))
  const applied = Products.flatMap(({ AnimalTreatMap, Product, BatchNo, Dispensed }) => Object.entries(AnimalTreatMap).map(([id, { p }]) => [id, getProductName(Product), p!.s!.quantity, BatchNo, Dispensed].join()))
  const ofGroup = (list: readonly { name: string; batch: string; quantity: number }[]) => Object.fromEntries([...groupBy(list, ({ name, batch }) => `${name} ${batch}`)].map(([key, all]) => [key, sum(all.map(({ quantity }) => quantity))]).sort())
  return [
    { applied: applied.sort(), groups: ofGroup(groupsOf({ Products }).map(({ name, batch, delivered }) => ({ name, batch, quantity: delivered }))), services: sum(Services.map(({ Quantity }) => Quantity)) },
    { applied: doses.map(({ id, name, quantity, BatchNo, Dispensed }) => [id, name, quantity, BatchNo, Dispensed].join()).sort(), groups: ofGroup([...doses.map(({ name, quantity, BatchNo: batch }) => ({ name, batch, quantity })), { name: 'Boots', batch: '', quantity: 2 }]), services: doses.length },
  ] as const
}

test('whatever two devices do to the same records, the note charges what the records say', () => {
  let state = 7
  const below = (count: number): number => Math.floor(((state = (state * 1103515245 + 12345) % 2147483648) / 2147483648) * count)
  const some = (): Dose => ({ name: ['Iodine', 'Salt'][below(2)]!, quantity: 1 + below(9), BatchNo: ['B1', 'B2'][below(2)]!, Dispensed: ['Dispensed', 'Administered'][below(2)]! })
  const work = (visit: Visit, device: string): Visit => [1, 2].reduce((now, step) => {
    const known = Object.keys(now.doses)
    const id = below(3) ? known[below(known.length)] : undefined
    return changeDose(now, id ?? `${device}${step}`, id && below(2) ? undefined : some())
  }, visit)
  const blank: Visit = { doses: {}, note: { ...newNote(), Products: [newProduct({ Manual: true, Product: 'Boots', GroupDeliveredQuantity: 2 })] } }
  for (let round = 0; round < 400; round++) {
    const base = ['a', 'b', 'c'].slice(below(4)).reduce((visit, id) => changeDose(visit, id, some()), blank)
    const [phone, tablet] = [work(base, 'phone'), work(base, 'tablet')]
    const [onNote, inRecords] = charges(unite(sentCopy(phone), sentCopy(tablet), sentCopy(base, false)))
    expect(onNote, `round ${round}`).toEqual(inRecords)
  }
})
