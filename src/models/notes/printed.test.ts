/*
 * Checks what a printed prescription says: when milk and meat may be sold again, how many packs
 * were delivered, which batches, at what interval doses follow and which animals are named. Most
 * tests build records with dose, course, steps and cow and pass them to said, which places them on
 * an empty French note, lets a test edit that note, has prescribe group the cows and prints the
 * outcome. The edit comes before the grouping, so what it changes on the lines is also what the
 * cows are compared by. One test skips this path and gives withPacks a line made by hand.
 */
import { beforeAll, expect, test } from 'vitest'
import { session } from '@/core/session'
import { _setRes, res } from '@/core/texts'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { solutions } from '@/static/modules'
import { applicationsOf, untreated, type StoredLine, type Treating } from '../treatments/treating'
import { newNote, newProduct, type Note } from './note'
import { withPacks } from './packs'
import { place } from './place'
import { prescribe } from './prescriptions'
import { printed, type Printed } from './printed'

const pack = { data: 'BOTTLE', value: '100 ml' }

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  session.myAccessibleSolutions = [solutions.FrenchDeliveryNotes]
  // One bottle holds 100 ml, which is what turns the millilitres of the tests into packs: 25 ml
  // are 0.25.
  mapLibrary(staticData.StandardProducts_Presentations, [{ StdProductID: 'OXY', PresentationID: 'BOTTLE', Name: '100 ml', TreatmentQuantity: 100 }])
})

/**
 * Milk is withheld for 240 hours, which are 10 days, and meat for 18 days. A single dose on 10
 * June at 09:00 therefore frees them on 20 and 28 June at 09:00.
 */
const dose = (more: Partial<StoredLine> = {}): StoredLine => ({
  Product: { data: 'OXY', value: 'Oxytetracycline' },
  Quantity: 10,
  Units: { ID: 'ml', Name: 'ml' },
  StartDate: '2027-06-10T09:00:00.0000000',
  Dispensed: 'Dispensed',
  WithdrawalMeat: 18,
  WithdrawalMilk: 240,
  ...more,
})

const course = (every: number, unit: 'Days' | 'Hours', days: number): Partial<StoredLine> => ({
  Course: true,
  Course_Every: every,
  Course_Every_Duration: unit,
  Course_For: days,
  Course_For_Duration: 'Days',
})
/**
 * Cuts a course into single doses. Without these steps it stays one application with a first and a
 * last day.
 */
const steps = (count: number): Partial<StoredLine> => ({ CourseSteps: Array.from({ length: count }, () => ({ Dispensed: 'Dispensed' })) })

/**
 * The dates of the record are those of its first line, so there must be at least one.
 */
const cow = (DataEntryID: string, MultiTreatments: StoredLine[], more: Partial<Treating> = {}): Treating => ({
  ...untreated,
  DataEntryType: 27,
  DataEntryID,
  UID: DataEntryID,
  ID: `FR ${DataEntryID}`,
  ManagementID: '',
  EventDate: MultiTreatments[0]!.StartDate,
  ProtocolStartDate: MultiTreatments[0]!.StartDate,
  MultiTreatments,
  ...more,
})

/** What the prescriptions of these cows say. */
function said(records: readonly Treating[], edit = (note: Note): Note => note): Printed[] {
  const empty = newNote({ ProcessMode: 'France' })
  // No record has a former side here, as each is placed for the first time.
  const placed = records.reduce((note, one) => place(note, one.DataEntryID, undefined, { applications: applicationsOf(one) }, { isPractice: false }), empty)
  // Every prescription gets the number RX-1, so tests that use this can tell papers apart by their
  // content and order, not by number.
  const note = prescribe(edit(placed), records, () => 'RX-1')
  return note.Prescriptions.map((one) => printed(note, records, one, '2027-06-10T12:00:00.0000000', res)!)
}

// The uncut course of one day ends on 11 June at 09:00, so milk is free 10 days later, on the
// 21st, and meat on the 29th. Cut into two steps, its last dose is on 10 June at 21:00: milk
// counts from there to the 20th at 21:00, while the half day between the doses counts as a whole
// one for meat, 1 + 18 days after the first dose.
test.each<[string, Treating[], [milk: string, meat: string]]>([
  ['two doses in a day: from the end of the course', [cow('a', [dose(course(12, 'Hours', 1))])], ['2027-06-21T09', '2027-06-29T09']],
  ['a begun day counts', [cow('a', [dose({ ...course(12, 'Hours', 1), ...steps(2) })])], ['2027-06-20T21', '2027-06-29T09']],
  [
    'from the cow that was treated last',
    [cow('a', [dose()]), cow('b', [dose({ StartDate: '2027-06-10T18:00:00.0000000' })])],
    ['2027-06-20T18', '2027-06-28T18'],
  ],
  ['forbidden milk, and meat at once', [cow('a', [dose({ WithdrawalMilk: '', WithdrawalMeat: 0 })])], ['', '2027-06-10T09']],
])('when milk and meat are sold again: %s', (_, records, expected) => {
  const [{ milk, meat }] = said(records) as [Printed]
  // Thirteen characters reach to the hour. Forbidden milk has an empty date, which stays empty.
  expect([milk, meat].map(({ date }) => date.slice(0, 13))).toEqual(expected)
})

test('what is left of a bottle is shared by those for whom something was left', () => {
  // Of the 100 ml delivered, 10 and 20 are given and 70 are left. Each cow gets half of that: 10 +
  // 35 = 45 ml and 20 + 35 = 55 ml, or 0.45 and 0.55 of the bottle.
  const bottle = (note: Note): Note => ({ ...note, Products: note.Products.map((line) => ({ ...line, PackSize: pack, GroupDeliveredQuantity: 100 })) })
  const papers = said([cow('a', [dose()]), cow('b', [dose({ Quantity: 20 })])], bottle)
  expect(papers.map(({ rows }) => rows.map(({ delivered }) => delivered))).toEqual([['0,45'], ['0,55']])
  expect(papers.map(({ Lines }) => Lines.map((line) => [line.DeliveredQuantityPacks, line.ApplicationInfos.map(({ quantity }) => quantity)]))).toEqual([
    [[0.45, [45]]],
    [[0.55, [55]]],
  ])
  expect(papers[0]!.batches).toBe('Batch delivered the 10/06/2027 by \n0,45 Oxytetracycline 100 ml [Batch: Not specified]')
})

test('the practice hears in packs how much of a line was delivered', () => {
  const AnimalTreatMap = { a: { treatment: { treatment: { quantity: 25 } } } }
  const line = newProduct({ PackSize: pack, Dispensed: 'Dispensed', AnimalTreatMap, GroupDeliveredQuantity: 25, AutoFullPackGroupDeliveredQuantity: 25 })
  const packs = (more: object) =>
    withPacks({ ...newNote(), Products: [{ ...line, ...more }] }).Products.map((one) => [one.DeliveredQuantity, one.AutoDeliveredQuantity])
  // Delivered 25 ml equal the automatic quantity, so both are 0.25 packs. With 100 ml delivered
  // the automatic one is 0, and without a pack size there is no number of packs at all.
  expect([packs({}), packs({ GroupDeliveredQuantity: 100 }), packs({ PackSize: null })]).toEqual([[[0.25, 0.25]], [[1, 0]], [[null, 0]]])
})

test('a small dose is neither rounded nor none of its bottle', () => {
  const inBottle = (note: Note): Note => ({ ...note, Products: note.Products.map((line) => ({ ...line, PackSize: pack })) })
  const [{ rows: [row] }] = said([cow('a', [dose({ Quantity: 0.125 })])], inBottle) as [Printed]
  expect(row!.text).toContain('0,125 ml')
  // 0.125 ml of 100 ml is 0.00125 of a bottle, which two decimals would turn into nothing.
  expect(row!.delivered).toMatch(/^0,001/)
})

test('a batch stands on the prescription of those who got it, though others are charged on its line', () => {
  // The batch isn't part of the key, so a and c share a prescription in spite of it, while b has
  // another dose and a paper of its own.
  const papers = said([cow('a', [dose({ BatchNo: 'B7' })]), cow('b', [dose({ Quantity: 20 })]), cow('c', [dose()])])
  // Each batch takes two rows of text, a heading and the product; the odd indexes pick the
  // products.
  expect(papers.map(({ batches }) => batches.split('\n').filter((_, line) => line % 2))).toEqual([
    ['10 ml Oxytetracycline [Batch: B7]', '10 ml Oxytetracycline [Batch: Not specified]'],
    ['20 ml Oxytetracycline [Batch: Not specified]'],
  ])
})

// European clocks go forward on 28 March 2027, so 09:00 to 09:00 lasts 23 hours that night. The
// interval must still be 1440 minutes, or the doses would fall apart into several lines.
test.each([
  ['three days', '2027-06-10', course(1, 'Days', 3), 3, [[3, 1440]]],
  ['days over a change of the clocks', '2027-03-27', course(1, 'Days', 3), 3, [[3, 1440]]],
  ['hours over a change of the clocks', '2027-03-27', course(12, 'Hours', 2), 4, [[4, 720]]],
])('doses at one interval are one line: %s', (_, start, every, count, expected) => {
  const [{ rows, Lines }] = said([cow('a', [dose({ ...every, ...steps(count), StartDate: `${start}T09:00:00.0000000` })])]) as [Printed]
  expect(Lines.map(({ ApplicationInfos, IntervalMinutes }) => [ApplicationInfos.length, IntervalMinutes])).toEqual(expected)
  expect(rows[0]!.text).toContain(`for ${count} treatments until`)
})

test('animals with notes of their own stand by themselves, and an off-licence use once the client has agreed', () => {
  const lame = { Notes: 'Lame', Diagnoses: [{ data: 'L', value: 'Lameness' }], IsCascadeWithdrawal: true }
  // Records a and e have the same UID and ID, so they are one animal counted twice. The two bulk
  // records are an animal each, which makes four. Notes aren't compared, so all five records stay
  // on one prescription.
  const records = [
    cow('a', [dose()], { ...lame, Notes: '' }),
    cow('b', [dose()], lame),
    cow('c', [dose()], { ...lame, IsBulk: true }),
    cow('d', [dose()], { ...lame, IsBulk: true }),
    cow('e', [dose()], { ...lame, Notes: '', UID: 'a', ID: 'FR a' }),
  ]
  // Agreement is noted by record, in upper case. That of a alone is enough for the whole
  // prescription to count as cascade use.
  const agree = (note: Note): Note => ({ ...note, header: { ...note.header, CascadeWithdrawalDataEntriesConfirmed: ['A'] } })
  const [before, [after]] = [said(records), said(records, agree)] as [Printed[], Printed[]]
  expect(before[0]!.animals).toBe('For 4 animals: FR a (2 ×)\n\nFR b: Lame\n\n2 unknown animals: Lame\n\nLameness\nRenewal prohibited')
  expect([before[0]!.isCascade, after!.isCascade, after!.Lines[0]!.Advice]).toEqual([false, true, 'Cascade use consented'])
})
