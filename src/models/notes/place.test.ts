/*
 * Plays records onto a note one after the other and checks what `place` makes of lines, groups,
 * charges, services and consent. Doses are built from short texts, and `rows` turns the note back
 * into short strings, so a case can be read as quantities in and quantities out. Notes aren't
 * changed in place: each step works on the note that the step before returned. `place` compares
 * two states of a record, so a correction has to hand in the former state along with the new one.
 * Where a record tells of something added by hand, `allot` runs on the note first.
 */
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { emptyGuid } from '@/core/ids'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { DataEntryFormTypes } from '@/static/forms'
import type { Application } from '../treatments/treating'
import { allot } from './allotted'
import { getGroupKey, groupsOf, newNote, newProduct, newService, type DN_Product, type Note } from './note'
import { place, type Brought } from './place'

// Only `Date` is faked and stands at the epoch, so nothing that reads the clock differs between
// runs, while timers go on for real. `void` keeps the hook from returning anything to vitest.
beforeAll(() => void vi.useFakeTimers({ now: 0, toFake: ['Date'] }))

/**
 * With `isPractice` false, `placeServices` passes over services that were added by hand when it
 * looks for a line to join. The test of the procedure added by hand turns it on for that reason.
 */
const standard = { isPractice: false }
/**
 * The unit is part of what identifies a dose, so doses and lines added by hand share this one and
 * differ only in what a case varies.
 */
const ml = { ID: 'u1', Name: 'ml' }

/** "treatment Iodine 10 B7": where, what, how much, from which batch. */
const dose = (text: string, more: Partial<Application> = {}): Application => {
  // The text is split at single blanks, so a name can't contain one. Without a fourth word the
  // batch is empty. The first word becomes the protocol and tells two doses of one record apart,
  // since both have the same `step` by default.
  const [protocol, name, quantity, BatchNo = ''] = text.split(' ') as [string, string, string, string?]
  // The name serves as ID and as value. `more` is spread last and can override any field, but
  // overriding `quantity` doesn't change `totalQuantity`, by which doses are paired.
  return {
    kind: 'product',
    entry: '',
    protocol,
    step: 'treatment',
    quantity: Number(quantity),
    totalQuantity: Number(quantity),
    Product: { data: name, value: name },
    PracticeProduct: null,
    name,
    Units: ml,
    Route: null,
    BatchNo,
    Expiration: '',
    Dispensed: 'Dispensed',
    ChildPrescription: '',
    PackSize: null,
    Administer: '',
    time: '',
    day: '',
    lastDay: '',
    showTime: false,
    WithdrawalMeat: null,
    WithdrawalMilk: null,
    isCascade: false,
    isConsentRequired: false,
    ...more,
  }
}
/**
 * `charged` is left out, so `place` takes all of the applications as charged.
 */
const record = (...doses: (string | Application)[]): Brought => ({ applications: doses.map((one) => (typeof one === 'string' ? dose(one) : one)) })

/** Each group as "Iodine B7: 15 of 15, charged". */
const rows = (note: Note): string[] =>
  groupsOf(note).map(({ name, batch, total, delivered, lines }) => `${name} ${batch}: ${total}, ${delivered}${lines.length > 1 ? ` in ${lines.length}` : ''}`)
/**
 * Changes each product line as a user would on the note. It copies, so the note passed in can
 * still serve as the earlier state. Cases that must correct just one line map the products
 * themselves.
 */
const edit = (note: Note, changes: Partial<DN_Product>): Note => ({ ...note, Products: note.Products.map((line) => ({ ...line, ...changes })) })

test('two animals share a line, and each takes its part along', () => {
  const one = place(newNote(), 'a', undefined, record('treatment Iodine 10 B7'), standard)
  const two = place(one, 'b', undefined, record('treatment Iodine 5 B7'), standard)
  // Leaving out the state after deletes the record: 15 less the 5 of b is 10. Once a is deleted
  // too, the line has no part left and goes, as nobody added it by hand.
  const without = place(two, 'b', record('treatment Iodine 5 B7'), undefined, standard)
  expect([two, without, place(without, 'a', record('treatment Iodine 10 B7'), undefined, standard)].map(rows)).toEqual([
    ['Iodine B7: 15, 15'],
    ['Iodine B7: 10, 10'],
    [],
  ])
})

test('what the client is charged follows the doses until somebody sets more', () => {
  const two = place(place(newNote(), 'a', undefined, record('treatment Iodine 10'), standard), 'b', undefined, record('treatment Iodine 10'), standard)
  // 20 are recorded and 25 charged. One more makes 21, which 25 still covers, so 25 stays. A third
  // dose of 10 makes 30, which is more than 25, and the charge follows to 30, not to 35.
  const set = edit(two, { GroupDeliveredQuantity: 25 })
  expect(rows(place(set, 'b', record('treatment Iodine 10'), record('treatment Iodine 11'), standard))).toEqual(['Iodine : 21, 25'])
  expect(rows(place(set, 'c', undefined, record('treatment Iodine 10'), standard))).toEqual(['Iodine : 30, 30'])
})

test('a dose that is corrected in another language is charged as corrected', () => {
  const two = place(place(newNote(), 'a', undefined, record('treatment Iodine 10'), standard), 'b', undefined, record('treatment Iodine 10'), standard)
  expect(rows(two)).toEqual(['Iodine : 20, 20'])
  // Registered before the library is filled, so that it is emptied again even when an expectation
  // fails; otherwise later tests would see the name Jod.
  onTestFinished(() => mapLibrary(staticData.StandardProducts_Library, []))
  mapLibrary(staticData.StandardProducts_Library, [{ productId: 'IODINE', itemName: 'Jod' }])
  // The dose of a is not touched, yet both must end up in one row: the product goes by its ID,
  // which the new name leaves as it was. 10 and 12 make 22.
  expect(rows(place(two, 'b', record('treatment Iodine 10'), record('treatment Iodine 12'), standard))).toEqual(['Jod : 22, 22'])
})

test('a batch corrected on the note stays when a dose changes, and moves when the batch of the record does', () => {
  const two = place(place(newNote(), 'a', undefined, record('treatment Iodine 10 B7'), standard), 'b', undefined, record('treatment Iodine 10 B7'), standard)
  const corrected = edit(two, { BatchNo: 'B8' })
  // The record said B7 before and says B7 now, so the correction to B8 on the line is kept.
  expect(rows(place(corrected, 'a', record('treatment Iodine 10 B7'), record('treatment Iodine 12 B7'), standard))).toEqual(['Iodine B8: 22, 22'])
  // Here the record itself goes from B7 to C1, so its own batch wins over the correction. The dose
  // of b stays behind under B8.
  expect(rows(place(corrected, 'a', record('treatment Iodine 10 B7'), record('treatment Iodine 10 C1'), standard))).toEqual([
    'Iodine B8: 10, 10',
    'Iodine C1: 10, 10',
  ])
})

// Each case changes record a, while b keeps its 10 on the corrected batch C1, where 25 are charged
// for 20. The second case moves the dose from `treatment1` to `treatment`, so it has to be found
// by product and amount instead of by place. In the third, the dose takes its 10 to B9 and the 5
// charged besides stay: 15 for 10. In the last, 22 are still covered by 25.
test.each([
  ['another way to leave the practice', record('treatment Salt 1', dose('treatment1 Iodine 10 B7', { Dispensed: 'Administered' })), [
    'Salt : 1, 1',
    'Iodine C1: 20, 25 in 2',
  ]],
  ['the treatment before it taken out', record('treatment Iodine 10 B7'), ['Iodine C1: 20, 25']],
  ['a new batch in the record', record('treatment Salt 1', 'treatment1 Iodine 10 B9'), ['Salt : 1, 1', 'Iodine C1: 10, 15', 'Iodine B9: 10, 10']],
  ['its fields stored in another order', record('treatment Salt 1', dose('treatment1 Iodine 12 B7', { Product: { value: 'Iodine', data: 'Iodine' } })), [
    'Salt : 1, 1',
    'Iodine C1: 22, 25',
  ]],
])('a corrected batch stands with %s', (_, after, expected) => {
  const before = record('treatment Salt 1', 'treatment1 Iodine 10 B7')
  const both = place(place(newNote(), 'a', undefined, before, standard), 'b', undefined, record('treatment Iodine 10 B7'), standard)
  // Salt has no batch and is left alone, so the correction concerns the Iodine line only.
  const note = { ...both, Products: both.Products.map((line) => (line.BatchNo ? { ...line, BatchNo: 'C1', GroupDeliveredQuantity: 25 } : line)) }
  expect(rows(place(note, 'a', before, after, standard))).toEqual(expected)
})

test('a line without a batch takes the first that comes, and so does its group', () => {
  const first = place(newNote(), 'a', undefined, record('treatment Iodine 10', dose('treatment1 Iodine 3', { Dispensed: 'Administered' })), standard)
  expect(rows(first)).toEqual(['Iodine : 13, 13 in 2'])
  // The 2 of B7 join the line without a batch, which becomes B7. The administered 3 have a line of
  // their own but follow, or the group would split into two rows.
  const second = place(first, 'b', undefined, record('treatment Iodine 2 B7'), standard)
  expect(rows(second)).toEqual(['Iodine B7: 15, 15 in 2'])
  expect(rows(place(second, 'c', undefined, record('treatment Iodine 1'), standard))).toEqual(['Iodine B7: 16, 16 in 2'])
  // What is still to be delivered counts in the total of 16 but not in the charge, which stays at
  // 15, and it gets a third line in the group.
  expect(rows(place(second, 'c', undefined, record(dose('treatment Iodine 1 B7', { Dispensed: 'ToBeDelivered' })), standard))).toEqual([
    'Iodine B7: 16, 15 in 3',
  ])
})

test('a line that somebody added stays when nothing is left on it', () => {
  const note = { ...newNote(), Products: [newProduct({ Manual: true, Product: { data: 'Iodine', value: 'Iodine' }, Units: ml })] }
  const used = place(note, 'a', undefined, record('treatment Iodine 10'), standard)
  expect([rows(used), rows(place(used, 'a', record('treatment Iodine 10'), undefined, standard))]).toEqual([['Iodine : 10, 10'], ['Iodine : 0, 0']])
  // 3 ml were sold besides.
  const sold = edit(used, { GroupDeliveredQuantity: 13 })
  // On a line added by hand, the 3 sold besides stay on top of whatever is recorded: 15 and 3 make
  // 18, and with no dose left 3 are still charged.
  expect([
    rows(place(sold, 'b', undefined, record('treatment Iodine 5'), standard)),
    rows(place(sold, 'a', record('treatment Iodine 10'), undefined, standard)),
  ]).toEqual([['Iodine : 15, 18'], ['Iodine : 0, 3']])
})

/** Ten tubes added by hand. `told` are records made from their own dialog, the others come from forms. */
function visit(...steps: [entry: string, doses: string, told?: 'told'][]): Note {
  // The fixed ID lets `allot` name this line, and lets the test prove that the same line is still
  // there at the end. 10 are charged before anything is recorded.
  const tubes = newProduct({
    ID: 'tubes',
    Manual: true,
    Product: { data: 'Sealant', value: 'Sealant' },
    BatchNo: 'B7',
    Units: ml,
    GroupDeliveredQuantity: 10,
    Advice: 'Keep cool',
    Position: 1,
  })
  // Holds the last state of each record, so a second step with the same entry is a correction of
  // the first, and one with an empty text deletes it.
  const known = new Map<string, Brought>()
  return steps.reduce<Note>((note, [entry, doses, told]) => {
    const now = doses ? record(...doses.split(', ').map((one, index) => `treatment${index || ''} Sealant ${one}`)) : undefined
    // The allotment must be on the note before the doses are placed, for it decides whether they
    // are part of the ten or come on top. It lasts: a later correction of the same entry needn't
    // be told again.
    const placed = place(told ? allot(note, ['tubes'], [entry]) : note, entry, known.get(entry), now, standard)
    known.set(entry, now ?? record())
    return placed
  }, { ...newNote(), Products: [tubes] })
}

// Doses that are told use up the ten, others add to them. Told 10 and 4 make 14, since ten don't
// suffice; 5 more from a form make 19. With 5 from a form and 4 told, 9 are recorded and 15
// charged. If 4 of the ten turn out to be B8, 6 stay charged under B7 with nothing recorded.
test.each<[string, Parameters<typeof visit>, string[]]>([
  ['one cow got all of them', [['12', '10 B7', 'told']], ['Sealant B7: 10, 10']],
  ['another one got more', [['12', '10 B7', 'told'], ['15', '4 B7', 'told']], ['Sealant B7: 14, 14']],
  ['a form gave more besides', [['12', '10 B7', 'told'], ['15', '4 B7', 'told'], ['20', '5 B7']], ['Sealant B7: 19, 19']],
  ['only some have their cow', [['20', '5 B7'], ['12', '4 B7', 'told']], ['Sealant B7: 9, 15']],
  ['the wrong cow is deleted', [['12', '10 B7', 'told'], ['15', '4 B7', 'told'], ['12', '']], ['Sealant B7: 4, 10']],
  ['the cow got less than was written down first', [['12', '10 B7', 'told'], ['12', '6 B7']], ['Sealant B7: 6, 10']],
  ['they were of another batch', [['12', '10 B8', 'told']], ['Sealant B8: 10, 10']],
  ['some were of another batch', [['12', '4 B8', 'told']], ['Sealant B7: 0, 6', 'Sealant B8: 4, 4']],
  ['the batch is corrected in the record', [['12', '6 B7', 'told'], ['15', '4 B7', 'told'], ['15', '4 B8']], ['Sealant B7: 6, 6', 'Sealant B8: 4, 4']],
  ['the batch of all of them is corrected', [['12', '10 B7', 'told'], ['12', '10 B8']], ['Sealant B8: 10, 10']],
])('what was added by hand is charged once: %s', (_, steps, expected) => {
  const note = visit(...steps)
  expect(rows(note)).toEqual(expected)
  // `toMatchObject` wants arrays of equal length, so the group must consist of the line added by
  // hand alone, with its advice and position, even where its batch has changed.
  expect(groupsOf(note)[0]).toMatchObject({ advice: 'Keep cool', position: 1, lines: [{ ID: 'tubes' }] })
})

const sold = (text: string, more: Partial<Application> = {}): Brought => record(dose(text, { PracticeProduct: { data: 'BOTTLE', value: 'Iodine' }, ...more }))
// A1 starts with 20 recorded and 25 charged. Whichever way the dose of 10 leaves, the 5 sold
// besides stay with A1: 15 for 10. A dose not yet delivered stays in the total of A1, but its 10
// leave the charge.
test.each<[string, Brought, string[]]>([
  ['gets another batch', sold('treatment Iodine 10 B1'), ['Iodine A1: 10, 15', 'Iodine B1: 20, 20']],
  [
    'is charged as a pack',
    sold('treatment Iodine 10 A1', { PracticeProduct: { data: 'PACK', value: 'Pack' } }),
    ['Iodine A1: 10, 15', 'Iodine B1: 10, 10', 'Pack A1: 10, 10'],
  ],
  ['is not delivered yet', sold('treatment Iodine 10 A1', { Dispensed: 'ToBeDelivered' }), ['Iodine A1: 20, 15 in 2', 'Iodine B1: 10, 10']],
  ['isn’t charged', { ...sold('treatment Iodine 10 A1'), charged: [] }, ['Iodine A1: 10, 15', 'Iodine B1: 10, 10']],
])('a dose leaves what somebody has sold besides, and finds it again: it %s', (_, after, expected) => {
  const first = sold('treatment Iodine 10 A1')
  const all = [['a', first], ['b', first], ['c', sold('treatment Iodine 10 B1')]] as const
  const given = all.reduce((note, [entry, doses]) => place(note, entry, undefined, doses, standard), newNote())
  const typed = { ...given, Products: given.Products.map((line) => (line.BatchNo === 'A1' ? { ...line, GroupDeliveredQuantity: 25 } : line)) }
  const moved = place(typed, 'a', first, after, standard)
  const back = place(moved, 'a', after, first, standard)
  // Goes there and back twice, so that the 5 are neither lost nor counted again on a second round.
  expect([moved, back, place(place(back, 'a', first, after, standard), 'a', after, first, standard)].map(rows)).toEqual([expected, rows(typed), rows(typed)])
})

test('two doses of a cow change at once: what is sold beside others stays the same', () => {
  // The 20 take on the very identity that the 10 had before. They are still paired with the former
  // 20, because product, amount and place together are tried before identity alone.
  const [before, after] = [
    record(dose('treatment Iodine 10 A1'), dose('treatment1 Iodine 20 A1', { Dispensed: 'Administered' })),
    record('treatment Iodine 10 C1', 'treatment1 Iodine 20 A1'),
  ]
  const given = place(place(newNote(), 'b', undefined, record('treatment Iodine 10 C1'), standard), 'a', undefined, before, standard)
  const typed = { ...given, Products: given.Products.map((line) => (line.BatchNo === 'C1' ? { ...line, GroupDeliveredQuantity: 15 } : line)) }
  const moved = place(typed, 'a', before, after, standard)
  // C1 had 10 recorded and 15 charged; with the 10 that arrive it is 20 and 25, so the 5 besides
  // are unchanged.
  expect([moved, place(moved, 'a', after, before, standard)].map(rows)).toEqual([['Iodine C1: 20, 25', 'Iodine A1: 20, 20'], rows(typed)])
})

test('a line that learns its batch is charged besides what was added by hand of that batch', () => {
  const product = { Product: { data: 'Iodine', value: 'Iodine' }, Units: ml }
  const one = place(newNote(), 'a', undefined, record('treatment Iodine 20', 'treatment1 Iodine 20'), standard)
  const two = { ...one, Products: [...one.Products, newProduct({ ...product, BatchNo: 'H1', Manual: true, GroupDeliveredQuantity: 50, Position: 2 })] }
  const corrected = place(two, 'a', record('treatment Iodine 20', 'treatment1 Iodine 20'), record('treatment Iodine 20 H1', 'treatment1 Iodine 20'), standard)
  // The 40 recorded now fall into the same group as the 50 added by hand. No record was allotted
  // to those 50, so both are charged: 90.
  expect(groupsOf(corrected).map(({ batch, delivered }) => [batch, delivered])).toEqual([['H1', 90]])
})

test('who got the same before something was added by hand tells nothing of that', () => {
  const one = place(newNote(), 'a', undefined, record('treatment Iodine 10'), standard)
  const lines = one.Products.map(({ ID }) => ID)
  const two = place(allot(one, lines, ['b']), 'b', undefined, record('treatment Iodine 10'), standard)
  // The line was not yet added by hand when b was allotted to it. 20 are recorded and 70 charged,
  // so 50 are besides. When b goes from 10 to 30, the charge rises by the same 20 to 90; if the
  // old allotment counted, the 50 would absorb them.
  const more = edit(two, { Manual: true, GroupDeliveredQuantity: 70 })
  expect(rows(place(more, 'b', record('treatment Iodine 10'), record('treatment Iodine 30'), standard))).toEqual(['Iodine : 40, 90'])
})

test('a procedure that was added by hand is charged once, too', () => {
  const scan = (quantity: number): Brought => record(dose(`dataEntry Scan ${quantity}`, { kind: 'procedure', step: '0' }))
  const byHand = {
    ...newNote(),
    Services: [newService({ ID: 'scan', Manual: true, IsProcedure: true, Service: { data: 'Scan', value: 'Scan' }, Quantity: 2 })],
  }
  // Three records tell of the 2 scans added by hand. The first two are covered, the third raises
  // the quantity to 3. Then d, which isn't allotted, adds one on top, and deleting a leaves 2.
  const told = ['a', 'b', 'c'].reduce<Note>((note, entry) => place(allot(note, ['scan'], [entry]), entry, undefined, scan(1), { isPractice: true }), byHand)
  expect(
    [told, place(told, 'd', undefined, scan(1), { isPractice: true }), place(told, 'a', scan(1), undefined, { isPractice: true })].map(({ Services }) =>
      Services[0]!.Quantity
    ),
  ).toEqual([3, 4, 2])
})

test('what somebody has set on a line goes along when the batch of its last dose is corrected', () => {
  const set = { Advice: 'Twice a day', Location: 'Car 1', GroupDeliveredQuantity: 25 }
  const [b7, c1] = [record('treatment Iodine 10 B7'), record('treatment Iodine 10 C1')]
  const alone = edit(place(newNote(), 'a', undefined, b7, standard), set)
  // The whole line is compared, ID and charge included: its last dose takes the line along and
  // only the batch differs.
  expect(place(alone, 'a', b7, c1, standard).Products).toEqual([{ ...alone.Products[0], BatchNo: 'C1' }])
  const other = place(alone, 'b', undefined, c1, standard)
  // A line for C1 is there already. The 15 charged besides the 10 of B7 come along to it: 20
  // recorded and 15 make 35, and the advice is carried over too.
  expect([rows(place(other, 'a', b7, c1, standard)), groupsOf(place(other, 'a', b7, c1, standard))[0]!.advice]).toEqual([['Iodine C1: 20, 35'], 'Twice a day'])
})

test('lines that a record doesn’t touch stay the same objects', () => {
  const two = place(place(newNote(), 'a', undefined, record('treatment Iodine 10'), standard), 'b', undefined, record('treatment Salt 1'), standard)
  // The record is built anew with equal content, so what is kept must be recognised by its values
  // and not by the objects handed in.
  const again = place(two, 'a', record('treatment Iodine 10'), record('treatment Iodine 10'), standard)
  expect([again.Products, again.Services, again.header]).toEqual([two.Products, two.Services, two.header])
  expect(again.Products).toBe(two.Products)
  // Changing the record of b must not copy the line of a, or whatever compares lines by reference
  // would take it for changed.
  expect(place(two, 'b', record('treatment Salt 1'), record('treatment Salt 2'), standard).Products[0]).toBe(two.Products[0])
  // Pins the key as text: the ID in upper case, then the name. Empty fields keep their place, so
  // adding or moving one shows here.
  expect(getGroupKey(two.Products[0]!)).toBe('false|IODINE|Iodine|||||||ml||')
})

test('procedures count by name, forms by their number, and consent has to be asked again for what is new', () => {
  const scan = (quantity: number, more = {}) => dose(`dataEntry Scan ${quantity}`, { kind: 'procedure', step: '0', ...more })
  const form = { type: DataEntryFormTypes.BCS, name: 'BCS' }
  const one = place(newNote(), 'a', undefined, { ...record(scan(1)), form }, standard)
  // Trim is a plain string without an ID, so `itemsOf` gives it the empty ID and it has to be told
  // apart by its name.
  const two = place(one, 'b', undefined, { ...record(scan(2), scan(1, { step: '1', Product: 'Trim', name: 'Trim' })), form }, standard)
  const services = ({ Services }: Note): string[] =>
    Services.map(({ Service, Quantity, IsProcedure }) => `${Service!.value} ${Quantity}${IsProcedure ? '' : ' form'}`)
  // The former state of b is left out on purpose: services are worked out from the entry and its
  // new state alone, so its part is taken off all the same.
  expect([services(two), services(place(two, 'b', undefined, undefined, standard))]).toEqual([['BCS 2 form', 'Scan 3', 'Trim 1'], ['BCS 1 form', 'Scan 1']])

  const consented = place(two, 'a', record(scan(1)), record(scan(1, { isConsentRequired: true })), standard)
  const signed = { ...consented, header: { ...consented.header, ServiceConsentDataEntriesConfirmed: ['a'] } }
  // The caesarean is new to whoever signed, so the entry stays required and loses its
  // confirmation.
  const more = place(
    signed,
    'a',
    record(scan(1, { isConsentRequired: true })),
    record(scan(1, { isConsentRequired: true }), scan(1, { step: '1', Product: 'Caesarean', isConsentRequired: true })),
    standard,
  )
  const agreed = record(scan(1, { isConsentRequired: true }))
  // The operation is the same, but the animal is part of what consent is compared by, so it has to
  // be given again.
  const otherCow = place(signed, 'a', { ...agreed, AnimalID: 'UK 1' }, { ...agreed, AnimalID: 'UK 2' }, standard)
  // Both operations have the empty ID of typed text. Compared by ID alone they would pass for the
  // same, and the consent to one would count for the other.
  const typed = (name: string): Brought => record(scan(1, { isConsentRequired: true, Product: { data: emptyGuid(), value: name }, name }))
  const otherOperation = place(
    { ...signed, header: { ...signed.header, ServiceConsentDataEntries: ['a'] } },
    'a',
    typed('Dehorning'),
    typed('Castration'),
    standard,
  )
  expect(
    [consented, signed, more, otherCow, otherOperation].map((
      { header },
    ) => [header.ServiceConsentDataEntries.length, header.ServiceConsentDataEntriesConfirmed.length]),
  ).toEqual([[1, 0], [1, 1], [1, 0], [1, 0], [1, 0]])
  // Whoever has gone without consent once is asked again about the next operation.
  const never = { ...consented, header: { ...consented.header, NeverConsent: true } }
  // A record that needs no consent leaves the refusal standing; one that does takes it back.
  expect([place(never, 'c', undefined, record(scan(1)), standard), place(never, 'c', undefined, agreed, standard)].map(({ header }) => header.NeverConsent))
    .toEqual([true, false])
})

test('a visit of 300 treated animals is worked out in one go', () => {
  let note = newNote()
  for (let index = 0; index < 300; index++)
    note = place(note, `e${index}`, undefined, record(`treatment P${index % 40} 1 B${index % 7}`, `treatment1 Q${index % 50} 2`, `treatment2 R 3`), standard)
  // 40 and 7 have no common divisor, so P and batch repeat only after 280 animals, which gives 280
  // groups, besides 50 of Q and one of R. Each animal gets 1, 2 and 3, which is 6.
  expect([groupsOf(note).length, groupsOf(note).reduce((all, { total }) => all + total, 0)]).toEqual([280 + 50 + 1, 300 * 6])
})

test('of what a form consists stands below its service, each record with its part', () => {
  // All parts share one service ID and differ in the child's. Only the first takes the number of
  // feet; the treatments count 1 each, and one named twice is summed.
  const trimmed = (feet: number, ...treatments: string[]): Brought => ({
    applications: [],
    form: {
      type: DataEntryFormTypes.Lameness,
      name: 'Hoof Trimming',
      subServices: ['Feet', ...treatments].map((ID, index) => ({ Service: { ID: 'S', Name: '' }, ChildService: { ID, Name: ID }, Quantity: index ? 1 : feet })),
    },
  })
  const parts = ({ Services }: Note): string[] =>
    Services.flatMap(({ Quantity, SubServices }) => [`${Quantity}`, ...SubServices.map((one) => `${one.ChildService!.Name} ${one.Quantity}`)])
  const one = place(newNote(), 'a', undefined, trimmed(2, 'Trim', 'Trim'), standard)
  const two = place(one, 'b', undefined, trimmed(1, 'Block'), standard)
  expect([one, two].map(parts)).toEqual([['1', 'Feet 2', 'Trim 2'], ['2', 'Feet 3', 'Trim 2', 'Block 1']])
  // An unchanged record must return the same array, although its parts were built anew.
  expect(place(two, 'b', trimmed(1, 'Block'), trimmed(1, 'Block'), standard).Services).toBe(two.Services)
  // Feet falls from 3 to 2, as a now has 1 and b still 1. When a is deleted as well, no record
  // tells of Trim any more and it goes, while Feet and Block keep what b brought.
  const corrected = place(two, 'a', trimmed(2, 'Trim', 'Trim'), trimmed(1, 'Trim'), standard)
  expect([corrected, place(corrected, 'a', trimmed(1, 'Trim'), undefined, standard)].map(parts)).toEqual([
    ['2', 'Feet 2', 'Trim 1', 'Block 1'],
    ['1', 'Feet 1', 'Block 1'],
  ])
})
