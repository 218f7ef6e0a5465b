/*
 * Runs the edits of a note on small notes built in memory, and checks what comes back as short
 * strings or positions. Builders turn a few words into product lines, services and notes; the
 * edits return new notes, so one starting note can serve several expectations. Products are
 * compared as whole groups, because lines with the same key share one charged quantity while each
 * keeps what was given to its own record. One test runs edits together with signing, where a
 * changed quantity has to mark the client's signature as outdated.
 */
import { expect, test } from 'vitest'
import { signed, withoutOldDocuments } from './consent'
import { getGroupKey, groupsOf, newNote, newProduct, newService, type DN_Product, type DN_Service, type Note } from './note'
import {
  alsoHolding,
  fieldsOf,
  inOrder,
  mergeServices,
  productProblems,
  removeClinicalNote,
  removeProducts,
  removeService,
  reorder,
  saveClinicalNote,
  saveProduct,
  saveService,
  serviceProblems,
  twinService,
  twinsOf,
  type GroupFields,
} from './edits'

const ml = { ID: 'u1', Name: 'ml' }
/**
 * In this mode services can merge, places are renumbered after a removal, and a service can't be
 * charged below what its records add up to.
 */
const practice = { isPractice: true }

/** "Iodine B7 10 a": what, from which batch, how much for which record; without a record it was added by hand. */
function line(text: string, more: Partial<DN_Product> = {}): DN_Product {
  // Words are split at single spaces, so a name can't contain one, and "-" keeps the place of an
  // empty batch. "Iodine B7 5" has no fourth word: it is manual, with 5 charged and nothing given.
  // The whole text is the ID, so two lines of one note need different texts.
  const [name = '', batch = '', quantity = '', entry = ''] = text.split(' ')
  return newProduct({
    ID: text,
    Product: { data: name, value: name },
    BatchNo: batch === '-' ? '' : batch,
    Units: ml,
    Dispensed: 'Dispensed',
    Manual: !entry,
    DataEntries: entry ? [entry] : [],
    AnimalTreatMap: entry ? { [entry]: { treatment: { treatment: { quantity: Number(quantity) } } } } : {},
    GroupDeliveredQuantity: Number(quantity),
    AutoFullPackGroupDeliveredQuantity: entry ? Number(quantity) : 0,
    ...more,
  })
}
const service = (name: string, more: Partial<DN_Service> = {}): DN_Service =>
  newService({ ID: name, Service: { data: name, value: name }, Quantity: 1, IsProcedure: true, Manual: true, ...more })
const note = (parts: Partial<Note>): Note => ({ ...newNote(), ...parts })

/** Each group as "Iodine B7: 15 given, 15 charged". */
const rows = (now: Note): string[] => groupsOf(now).map(({ name, batch, total, delivered }) => `${name} ${batch || '-'}: ${total} given, ${delivered} charged`)
const fields = (first: DN_Product, more: Partial<GroupFields> = {}): GroupFields => ({ ...fieldsOf(first), ...more })

test('a product is corrected for its whole group, and two that have become the same are one', () => {
  // The first two lines form one group although they are dispensed differently: 10 + 5 = 15 given.
  // Each has to carry the group's 15 as its charge, which is why the second gets it too when the
  // note is built.
  const [b7, more, b8, byHand] = [
    line('Iodine B7 10 a', { GroupDeliveredQuantity: 15 }),
    line('Iodine B7 5 b', { Dispensed: 'Administered' }),
    line('Iodine B8 3 c'),
    line('Iodine B9 7'),
  ]
  const before = note({ Products: [b7, { ...more, GroupDeliveredQuantity: 15 }, b8, byHand] })
  // A null twin means that no other group may be offered. Merging adds up both charges, but only
  // recorded doses count as given: 3 and a manual 7 make 3 given, 10 charged, whereas the recorded
  // 3 joining 15 raises both to 18.
  const cases: [does: string, of: DN_Product | null, changes: Partial<GroupFields>, twin: DN_Product | null, after: string[]][] = [
    ['corrects the batch', b7, { BatchNo: 'C1' }, null, ['Iodine C1: 15 given, 15 charged', 'Iodine B8: 3 given, 3 charged', 'Iodine B9: 0 given, 7 charged']],
    ['charges more', b7, { GroupDeliveredQuantity: 25 }, null, [
      'Iodine B7: 15 given, 25 charged',
      'Iodine B8: 3 given, 3 charged',
      'Iodine B9: 0 given, 7 charged',
    ]],
    ['finds two in one batch', b8, { BatchNo: 'B7' }, b7, ['Iodine B7: 18 given, 18 charged', 'Iodine B9: 0 given, 7 charged']],
    ['merges what was added by hand', byHand, { BatchNo: 'B8' }, b8, ['Iodine B7: 15 given, 15 charged', 'Iodine B8: 3 given, 10 charged']],
    ['doesn’t know the batch any more', byHand, { BatchNo: '' }, b7, ['Iodine B7: 15 given, 22 charged', 'Iodine B8: 3 given, 3 charged']],
    ['adds another one', null, { BatchNo: 'D1', GroupDeliveredQuantity: 2 }, null, [
      'Iodine B7: 15 given, 15 charged',
      'Iodine B8: 3 given, 3 charged',
      'Iodine B9: 0 given, 7 charged',
      'Iodine D1: 0 given, 2 charged',
    ]],
    ['adds more of a known one', null, { BatchNo: 'B7', GroupDeliveredQuantity: 2 }, b7, [
      'Iodine B7: 15 given, 17 charged',
      'Iodine B8: 3 given, 3 charged',
      'Iodine B9: 0 given, 7 charged',
    ]],
  ]
  for (const [does, of, changes, twin, after] of cases) {
    // Null stands for a product that isn't on the note yet: saveProduct then appends a line
    // instead of changing a group.
    const key = of && getGroupKey(of)
    const wanted = fields(of ?? b7, changes)
    const twins = twinsOf(before, key, wanted).map((group) => group.key)
    // A blank batch may fit more than one group, so an expected twin only has to be among those
    // offered.
    expect([does, twin ? twins.includes(getGroupKey(twin)) : twins]).toEqual([does, twin ? true : []])
    const saved = saveProduct(before, key, wanted, twin ? getGroupKey(twin) : undefined)
    expect([does, rows(saved), saved.header.Auto]).toEqual([does, after, false])
    // Every line of a group is charged the same.
    for (const { lines } of groupsOf(saved)) expect(new Set(lines.map(({ GroupDeliveredQuantity }) => GroupDeliveredQuantity)).size).toBe(1)
  }
  // The cases share this note, so each relies on the edits before it having left it alone.
  expect(rows(before)).toHaveLength(3)
  // One without a batch could be any of them, and may stay for itself.
  const open = line('Iodine - 4 d')
  // Once an edit changes the key, twinsOf offers a group only if the keys become equal or the
  // group didn't fit the line before.
  expect(twinsOf(note({ Products: [b8, open] }), getGroupKey(open), fields(open, { Expiration: '2028-01-01T00:00:00.0000000' }))).toEqual([])
})

test('what was merged by hand stays when the records of the other line go', () => {
  const [given, byHand] = [line('Iodine B7 10 a'), line('Iodine B7 5')]
  // The manual line has no records, so it adds no line of its own. Its Manual flag passes to the
  // line it joins, and that is all that still tells of the part added by hand.
  const merged = saveProduct(note({ Products: [given] }), null, fields(byHand), getGroupKey(given))
  expect(merged.Products.map(({ Manual, DataEntries }) => [Manual, DataEntries])).toEqual([[true, ['a']]])
})

test('lines keep their order and their numbers, whatever is moved or removed', () => {
  // Both B lines are one group and so share place 3. BCS has a number as its data, which makes it
  // the service of a form.
  const parts = {
    Products: [line('A - 1 a', { Position: 1 }), line('B - 1 b', { Position: 3 }), line('B - 2 c', { Position: 3 })],
    Services: [service('Scan', { Position: 2 }), service('BCS', { Position: 4, Service: { data: 6, value: 'BCS' }, DataEntries: ['d'] })],
  }
  // The 0 is replaced on saving: a new remark gets the next free place, here 5.
  const before = saveClinicalNote(note(parts), { ID: 'Lame', Note: 'Lame', ClientNote: true, Position: 0 })
  const [a, b] = [getGroupKey(parts.Products[0]!), getGroupKey(parts.Products[1]!)]
  const places = (now: Note): number[] => [...now.Products, ...now.Services, ...now.ClinicalNotes].map(({ Position }) => Position)
  // Places are listed by kind, not in order: products 1, 3, 3, then services 2, 4, then the remark
  // 5.
  expect([inOrder(before), places(before)]).toEqual([[a, 'Scan', b, 'BCS', 'Lame'], [1, 3, 3, 2, 4, 5]])
  const hidden = removeService(before, 'BCS', practice)
  // The form's line is hidden and keeps its place, so there is no gap to close.
  expect([hidden.Services[1]!.IsHidden, places(hidden)]).toEqual([true, places(before)])
  // A hidden line has no row to be moved by: it goes to the end.
  expect(inOrder(reorder(hidden, ['Lame', b, a, 'Scan']))).toEqual(['Lame', b, a, 'Scan', 'BCS'])
  // Without A, Scan moves from 2 to 1, the B group from 3 to 2, BCS to 3 and the remark to 4.
  // Outside a practice, nothing moves up.
  expect(places(removeProducts(before, ['A - 1 a'], practice))).toEqual([2, 2, 1, 3, 4])
  expect(places(removeProducts(before, ['A - 1 a'], { isPractice: false }))).toEqual([3, 3, 2, 4, 5])
})

test('a practice has each service once on a note', () => {
  const before = note({ Services: [service('Scan', { Quantity: 3, Manual: false, DataEntries: ['a'] }), service('Trim')] })
  const again = service('Scan', { ID: 'new', Quantity: 2 })
  // The twin is found by its service despite the other ID. Outside a practice there is none, and a
  // line is never its own twin.
  expect([twinService(before, again, practice)?.ID, twinService(before, again, { isPractice: false }), twinService(before, before.Services[0]!, practice)])
    .toEqual(['Scan', undefined, undefined])
  const quantities = (now: Note): string[] => now.Services.map(({ ID, Quantity, Position }) => `${ID} ${Quantity} ${Position}`)
  // 3 + 2 = 5 on the existing line, which takes over the advice because it has none.
  const merged = mergeServices(before, { ...again, Advice: 'Rest' }, 'Scan')
  expect([quantities(merged), merged.Services[0]!.Advice]).toEqual([['Scan 5 0', 'Trim 1 0'], 'Rest'])
  // An unknown ID is appended at the next place, even for a service that is already there; merging
  // is a separate call.
  expect(quantities(saveService(before, again))).toEqual(['Scan 3 0', 'Trim 1 0', 'new 2 1'])
  expect(quantities(saveService(before, { ...before.Services[1]!, Quantity: 4 }))).toEqual(['Scan 3 0', 'Trim 4 0'])
})

test('what the client has signed for is known until they sign again', () => {
  const visit = note({ Products: [line('Iodine B7 24 a', { Position: 1 })], Services: [service('Scan', { Position: 2 })] })
  const agreed = signed(visit, { ClientSignatureImage: 'one' })
  // Going from 24 to 30 changes the quantities that the signature stands for, while the signature
  // image stays the same: this sets the flag.
  const changed = withoutOldDocuments(agreed, { ...agreed, Products: [line('Iodine B7 30 a')] })
  // Order doesn't count because what was signed for is sorted before it is compared. Only a new
  // client image clears the flag, so the vet's signature leaves it set. Without an earlier client
  // image there is nothing to outdate.
  const cases: [string, Note, boolean][] = [
    ['nothing has changed', agreed, false],
    ['only the order has', withoutOldDocuments(agreed, reorder(agreed, ['Scan', getGroupKey(agreed.Products[0]!)])), false],
    ['a dose has', changed, true],
    ['the vet signs', signed(changed, { VetSignatureImage: 'vet' }), true],
    ['the client signs again', signed(changed, { ClientSignatureImage: 'two' }), false],
    ['nobody had signed', withoutOldDocuments(visit, { ...visit, Products: [] }), false],
  ]
  for (const [when, { header }, expected] of cases) expect([when, header.IsChangedSinceSigned]).toEqual([when, expected])
})

test('a remark that is no longer meant for the client leaves their text', () => {
  const one = saveClinicalNote(newNote(), { ID: 'a', Note: 'A', ClientNote: true, Position: 0 })
  const two = saveClinicalNote(one, { ID: 'b', Note: 'B', ClientNote: false, Position: 0 })
  const texts = ({ header }: Note): string[] => [header.ClientNotes, header.PracticeNotes]
  // Both texts are rebuilt from all remarks at each change, so "A. " moves to the practice's text
  // in the order of the remarks, before "B. ".
  expect([texts(two), texts(saveClinicalNote(two, { ...two.ClinicalNotes[0]!, ClientNote: false })), texts(removeClinicalNote(two, 'a', practice))]).toEqual([
    ['A. ', 'B. '],
    ['', 'A. B. '],
    ['', 'B. '],
  ])
})

test('whoever deletes records is told what else they stand behind', () => {
  const products = [line('Iodine B7 10 a'), line('Salt - 1 a'), line('Salt - 2 b', { Dispensed: 'Administered' }), line('Glucose - 1 c')]
  const before = note({
    Products: products,
    Services: [service('Scan', { DataEntries: ['A'] }), service('Trim', { DataEntries: ['c'] }), service('Form', { IsProcedure: false, DataEntries: ['a'] })],
  })
  // Iodine is left out as the group being deleted. Salt counts as a whole although only one of its
  // lines has record a; Scan matches despite the capital A, and Form is no procedure.
  const { groups, procedures } = alsoHolding(before, ['a'], getGroupKey(products[0]!))
  expect([groups.map(({ name }) => name), procedures.map(({ ID }) => ID)]).toEqual([['Salt'], ['Scan']])
})

test('what can’t be charged is named', () => {
  const [given, byHand] = [line('Iodine B7 10 a'), line('Iodine B7 5')]
  // The recorded 10 is the lower limit, so 9.9 fails. By hand the limit is 0, which itself is
  // allowed. A missing unit matters only by hand, and a practice product can replace the product.
  const products: [GroupFields, DN_Product[], string[]][] = [
    [fields(given, { GroupDeliveredQuantity: 10 }), [given], []],
    [fields(given, { GroupDeliveredQuantity: 9.9 }), [given], ['Quantity']],
    [fields(given, { GroupDeliveredQuantity: null, Units: null }), [given], ['Quantity']],
    [fields(byHand, { GroupDeliveredQuantity: NaN, Units: null, Product: null }), [byHand], ['Product', 'Units', 'Quantity']],
    [fields(byHand, { Product: null, PracticeProduct: 'Own', GroupDeliveredQuantity: 0 }), [byHand], []],
    [fields(byHand, { GroupDeliveredQuantity: -1 }), [byHand], ['Quantity']],
  ]
  for (const [edited, lines, expected] of products) expect(Object.keys(productProblems(edited, lines, practice))).toEqual(expected)
  // Three doses of 2.2 ml are 6.6 ml, and may be charged as such.
  const thrice = [0, 1, 2].map((index) => line(`Iodine B7 2.2 ${index}`))
  // Plain floating-point addition gives 6.6000000000000005, which would refuse 6.6: the least
  // quantity has to come from a sum that rounds.
  expect(productProblems(fields(thrice[0]!, { GroupDeliveredQuantity: 6.6 }), thrice, practice)).toEqual({})

  // The records add up to 2 + 1 = 3. That is the least in a practice; elsewhere the limit is 0, so
  // 2 passes.
  const scan = service('Scan', { AnimalServiceMap: { a: { quantity: 2 }, b: { quantity: 1 } } })
  const services: [Partial<DN_Service>, boolean, string[]][] = [
    [{ Quantity: 3 }, true, []],
    [{ Quantity: 2 }, true, ['Quantity']],
    [{ Quantity: 2 }, false, []],
    [{ Quantity: '', Service: null }, true, ['Service', 'Quantity']],
  ]
  for (const [changes, isPractice, expected] of services) expect(Object.keys(serviceProblems({ ...scan, ...changes }, { isPractice }))).toEqual(expected)
})
