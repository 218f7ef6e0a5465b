/*
 * Takes cases of a herd through whole stories: calves get a product, single ones are corrected or
 * cleared, the case is stored and reopened, and the doses are read back. The helpers build on one
 * another: scour makes a case with six calves, shared gives its first product, and doses lists the
 * amounts in the order of the animals, with 0 for one that got nothing. The lookups are filled
 * once before the tests, and product depends on them.
 */
import { beforeAll, expect, test } from 'vitest'
import { _setRes } from '@/core/texts'
import { libraries, libraryNames, staticData } from '@/data/libraries/list'
import { mapLibrary, practiceProductsLookup, practiceServicesLookup } from '@/data/libraries/lookups'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { makeLibrary } from '../../../practice/demo/library'
import type { Animal } from '../clients/animals'
import { payloadOf } from '../tasks/DataEntry'
import type { Supplied } from '../treatments/supplies'
import {
  bookEntry,
  casesIn,
  changeAnimal,
  keyOfAnimal,
  measuredOn,
  newBookCase,
  withAnimals,
  withDiagnosis,
  withMeasures,
  withoutAnimals,
  type BookCase,
} from './case'
import {
  doseOf,
  givenTo,
  giveToAll,
  givingIn,
  givingOf,
  givingProblems,
  treated,
  treatmentOf,
  untreated,
  withoutProduct,
  withProduct,
  type CaseProduct,
} from './treatments'
import sample from './caseBook.sample.json'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  const library = makeLibrary('en', [], false, new Date('2027-01-05'))
  for (const name of libraryNames) mapLibrary(staticData[name], libraries[name].from(library) ?? [])
})

/** Calves still lack their official number. */
const calves = (...numbers: string[]): Animal[] => numbers.map((ManagementID) => ({ ID: `CALF-${ManagementID}`, AnimalID: '', ManagementID }) as Animal)
const product = (name: string): Supplied => {
  const { value, data: id } = practiceProductsLookup.value.find((one) => one.value.startsWith(name))!
  return { value, data: { id, isProduct: true } }
}
/**
 * The name is fixed because newBookCase would choose one, and the last test compares the stored
 * text.
 */
const scour = (): BookCase => withProduct(withAnimals({ ...newBookCase([]), Name: 'Scour' }, calves('1', '2', '3', '4', '5', '6')), product('Halofuginone'))
/**
 * Split divides the quantity among the animals, Replicate gives it to each: 60 split among six and
 * 10 replicated both come to 10.
 */
const shared = (one: BookCase, Quantity: number | string, way: 'Split' | 'Replicate' = 'Split'): BookCase =>
  giveToAll(one, one.Products[0]!, { ...givingOf(one.Products[0]!), Quantity }, way)
const doses = ({ Animals, Products: [first] }: BookCase): number[] => Animals.map((animal) => doseOf(treatmentOf(animal, first!)!))
/** As it comes from the disk. */
const reopened = (one: BookCase): BookCase => casesIn([{ ...bookEntry(one) }])[0]!

test('a bottle is shared out among calves without an official number; who is forgotten can join and be treated after a restart', () => {
  const six = shared(scour(), 60)
  expect(doses(six)).toEqual([10, 10, 10, 10, 10, 10])
  const [halofuginone] = six.Products as [CaseProduct]
  const corrected = changeAnimal(six, 'CALF-2', (calf) => treated(calf, six, halofuginone, { ...givingIn(calf, halofuginone), Quantity: '5' }))
  const cleared = changeAnimal(corrected, 'CALF-3', (calf) => untreated(calf, corrected, halofuginone))
  // Calf 3 isn't added again, as its key is known even though its dose was cleared, so there are
  // nine animals. reopened copies the entry: the cache in caseIn goes by the object, so the copy
  // is really read from its payload.
  const joined = reopened(withAnimals(cleared, [...calves('3', '7', '8'), 'Pen 3']))
  expect(doses(joined)).toEqual([10, 5, 0, 10, 10, 10, 0, 0, 0])
  expect(joined.Animals.map(keyOfAnimal).slice(-3)).toEqual(['CALF-7', 'CALF-8', 'Pen 3'])
  const late = joined.Animals[7]!
  // Index 7 is calf 8. It is offered the 10 of a single share, not the 60 of the whole bottle.
  const giving = givingIn(late, joined.Products[0]!)
  expect(giving).toMatchObject({ Quantity: '10', Unit: 'ml', Route: 'Oral', Withdrawal: 'Meat Withdrawal 13 (Days) Milk Withdrawal Unknown' })
  const done = changeAnimal(joined, keyOfAnimal(late), (calf) => treated(calf, joined, joined.Products[0]!, giving))
  expect(doses(done)).toEqual([10, 5, 0, 10, 10, 10, 0, 10, 0])
  // The calves share the same ID, so taking one off by that would have removed the others, too.
  expect(doses(withoutAnimals(done, ['CALF-8'])), 'the other calves stay').toEqual([10, 5, 0, 10, 10, 10, 0, 0])
})

test('what is corrected for all of them leaves each its dose, and what was said of one alone', () => {
  const six = shared(scour(), 10, 'Replicate')
  const [halofuginone] = six.Products as [CaseProduct]
  const byTube = changeAnimal(six, 'CALF-2', (calf) => treated(calf, six, halofuginone, { ...givingIn(calf, halofuginone), Route: 'Tube' }))
  const cleared = changeAnimal(byTube, 'CALF-3', (calf) => untreated(calf, six, halofuginone))
  // Keep passes on the batch without touching amounts: calf 3, which was cleared, stays at 0, and
  // calf 2 keeps its Tube.
  const now = giveToAll(cleared, halofuginone, { ...givingOf(halofuginone), BatchNo: 'A71', Expiration: '2027-10-01T00:00:00.0000000' }, 'Keep')
  expect(doses(now)).toEqual([10, 10, 0, 10, 10, 10])
  expect(now.Animals.slice(0, 2).flatMap(givenTo)).toMatchObject([{ BN: 'A71', Exp: '10/2027', TxRoute: 'Oral' }, { BN: 'A71', TxRoute: 'Tube' }])
  expect(givingIn(reopened(now).Animals[0]!, halofuginone).Expiration).toBe('2027-10-01T00:00:00.0000000')
})

test('what one device has given stands in the table, though another one has taken it off the list', () => {
  const six = shared(scour(), 60)
  // The treatments still name the product, and storedCase puts it back on the list from them
  // through listedProducts.
  const left = reopened({ ...six, Products: [] })
  expect([left.Products.map(({ Description }) => Description), doses(left)]).toEqual([[six.Products[0]!.Description], [10, 10, 10, 10, 10, 10]])
})

test('a case from an older device opens: it has numbers for texts, and lacks what nobody has said', () => {
  // With an empty UID the ID is the key, so "a" finds the first calf below.
  const calf = (ID: string) => ({ UID: '', ID, Treatments: [{ ID, ProductId: 'p', ProductDescription: 'Halofuginone', Dosage: '10' }] })
  const old = { ID: 'A', Animals: [calf('a'), calf('b')], Products: [{ ProductId: 'p', BNM: 7, BNY: 2027, IsProduct: 'S' }] }
  // The entry is borrowed from another case, and its ID replaces the A of the payload.
  const one = casesIn([{ ...bookEntry(scour()), Payload: JSON.stringify(old) }])[0]!
  const [halofuginone] = one.Products as [CaseProduct]
  expect(givingOf(halofuginone).Expiration).toBe('2027-07-01T00:00:00.0000000')
  const corrected = changeAnimal(one, 'a', (held) => treated(held, one, halofuginone, { ...givingIn(held, halofuginone), Quantity: 5 }))
  // The corrected calf has the number 5, the other one still the text 10: treated leaves its
  // neighbour as it was stored.
  expect(corrected.Animals.flatMap(givenTo)).toMatchObject([{ Dosage: 5, UnitType: '' }, { Dosage: '10', UnitType: '' }])
})

// 0.01 is more than nothing, but among 300 animals a share is about 0.00003. The exact list of
// keys also shows that nothing besides the quantity is objected to.
test.each([['', 6], ['10 ml', 6], [0, 6], [-5, 6], [0.01, 300]])('%j among %i animals is nothing that can be given', (Quantity, animals) => {
  const [halofuginone] = scour().Products as [CaseProduct]
  expect(Object.keys(givingProblems(halofuginone, { ...givingOf(halofuginone), Quantity }, 'Split', animals))).toEqual(['Quantity'])
})

test('a product joins once, another one beside it, a service with 1, and one that the practice lacks by its name', () => {
  const service = practiceServicesLookup.value[0]!
  const unknown: Supplied = { value: 'Albendazole', data: { id: '', isProduct: true } }
  const chosen = [product('Halofuginone'), unknown, unknown, { value: service.value, data: { id: service.data, isProduct: false } }]
  // The case already has Halofuginone, so these four choices add two products: the unknown one
  // once, and the service.
  const one = chosen.reduce(withProduct, scour())
  expect(one.Products.map(({ IsProduct, IsUnknown, Quantity }) => [IsProduct, IsUnknown, Quantity])).toEqual([
    ['S', false, ''],
    ['S', true, ''],
    ['P', false, '1'],
  ])
  const left = withoutProduct(shared(one, 60), one.Products[1]!)
  // An animal had three treatments, one for each product. Taking off the unknown one leaves two,
  // and the first dose stays 10.
  expect([left.Products.length, doses(left)[0], left.Animals[0]!.Treatments.length]).toEqual([2, 10, 2])
})

test('a measure counts once somebody has taken it, until it is cleared', () => {
  const [calf] = scour().Animals
  const feverish = withMeasures(calf!, { Celsius: true, Temperature: 40.1, HeartRate: null, RespRate: null })
  expect(measuredOn(feverish)).toEqual({ Celsius: true, Temperature: 40.1, HeartRate: null, RespRate: null })
  // withMeasures writes nothing for null, so clearing the one measure that was taken leaves an
  // empty list.
  expect(withMeasures(feverish, { ...measuredOn(feverish), Temperature: null }).Parameters).toEqual([])
})

test('the practice gets the names that it knows, in their order', () => {
  const one = { ...withDiagnosis(shared(scour(), 60), 'Bad milk'), EventDate: '2027-01-05T00:00:00.0000000' }
  const [calf] = one.Animals
  const stored = bookEntry({ ...one, Animals: [{ ...withMeasures(calf!, { Celsius: true, Temperature: 40.1, HeartRate: 90, RespRate: null }), Weight: '60' }] })
  // New IDs differ in each run, so a fixed word replaces them before the comparison.
  const text = JSON.stringify(payloadOf(stored), null, 1).replace(/[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}/gi, 'ID')
  // Compared as text, since toEqual on objects would overlook another order of the names.
  expect(text).toBe(JSON.stringify(sample, null, 1))
})
