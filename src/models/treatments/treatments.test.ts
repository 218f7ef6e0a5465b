/*
 * Checks the treatment models against a demo library, from course arithmetic and names up to whole
 * records and the doses read from them. The library is mapped once before the tests, and the clock
 * then stands still at noon on 10 May 2027, so whatever counts as today, expired or due now is
 * fixed. The tests share the session's modules, the signed-in user's name and the mapped lists.
 * The first two are set back before each test; a test that changes a list or a stock filter has to
 * restore it itself. Records often pass through JSON on the way, because saving them is part of
 * what is checked.
 */
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { session } from '@/core/session'
import { _setRes, res, textsOf } from '@/core/texts'
import { libraries, libraryNames, staticData } from '@/data/libraries/list'
import {
  labTestProtocols,
  mapLibrary,
  practiceBatchesJSON,
  practiceProductsLookup,
  stdProductsLookup,
  stockLocationsBranchLocationsJSON,
  unitsJSON,
  type LookupPair,
} from '@/data/libraries/lookups'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { solutions } from '@/static/modules'
import { makeLibrary } from '../../../practice/demo/library'
import { DiagnosisTreatment, migrateDxTxToMultiTreatments } from './DiagnosisTreatment'
import { locationWords, type StockLocation } from '../notes/stock'
import { viewModel } from '../user/TaskManager'
import { offeredBatches, stockCodes, stockedBatches } from './batches'
import { getCourseStringFromDxTx, getLastTreatment, getNumberOfTreatments, getTreatmentDates, getTreatmentDays, type Course } from './course'
import { getDeliveryNoteLevel, getDeliveryNoteMode, getSyndromicMode } from './mode'
import { getProductName, getUnitName, intlNo, keyify, maxPlaces } from './names'
import { GetMeatMilkWithdrawalString } from './ProductApplication'
import { copyDown, moveStep, protocolStepSort, restoreProtocols, stepDate, updateSelectedProtocolIDs } from './protocols'
import { applicationsOf, type Treating } from './treating'
import { DT_Treatment } from './TreatmentLine'

const noon = '2027-05-10T12:00:00.0000000'
/**
 * Two hours before the frozen noon: an event at this time is today's and already past, so a dose
 * without delay counts as given now.
 */
const morning = '2027-05-10T10:00:00.0000000'

// The texts and lists have to be there before a test runs, as the models look names, units and
// periods up in them.
beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // The library gets its date as an argument, because the clock is still the real one at this
  // point.
  const payload = makeLibrary('en', [], false, new Date(noon))
  // A library that the payload lacks is mapped as an empty list.
  for (const name of libraryNames) mapLibrary(staticData[name], libraries[name].from(payload) ?? [])
  // Only Date is replaced. With faked timers as well, code that waits for a timeout would hang
  // unless a test moved the clock on.
  vi.useFakeTimers({ now: new Date(noon), toFake: ['Date'] })
})

// Several tests switch modules on and leave them so; without this reset, the result of the next
// test would depend on the order. The name is what a dose given now gets as its person.
beforeEach(() => {
  Object.assign(session, { isBrisvo: true, myAccessibleSolutions: [] })
  viewModel.FullName = 'Ana Vet'
})

/**
 * Takes the first entry whose name begins so. If the demo library had none, the result would be
 * undefined in spite of the type, and the test would fail further on.
 */
const product = (start: string, list = stdProductsLookup): LookupPair => list.value.find(({ value }) => value.startsWith(start))!
/**
 * Splits at single spaces and keeps the numbers as text, as an input field gives them. Two spaces
 * in a row therefore give an empty length: '1 Days  Days' has Course_For ''.
 */
const course = (text: string): Course => {
  const [every, everyUnit, length, unit] = text.split(' ') as [string, Course['Course_Every_Duration'], string, Course['Course_For_Duration']]
  return { Course_Every: every, Course_Every_Duration: everyUnit, Course_For: length, Course_For_Duration: unit }
}

// The days expected are those that the doses cover, not the length that was typed: 2 days for 1
// week gives 3 doses, which cover 6 days. Parts of a day count as a whole one, so 4 doses at 30
// minutes make 1. An interval longer than the course gives no dose, while a zero interval or an
// empty length gives one.
test.each([
  ['8 Hours 3 Days', 9, 3],
  ['12 Hours 3 Days', 6, 3],
  ['36 Hours 3 Days', 2, 3],
  ['2 Days 1 Weeks', 3, 6],
  ['5 Days 1 Weeks', 1, 5],
  ['30 Minutes 2 Hours', 4, 1],
  ['3 Days 2 Days', 0, 0],
  ['0 Days 2 Days', 1, 0],
  ['1 Days  Days', 1, 1],
])('a course of %s has %i applications over %i days', (text, count, days) => {
  expect([getNumberOfTreatments(course(text)), getTreatmentDays(course(text))]).toEqual([count, days])
})

test('a daily course keeps its hour when the clocks change, an hourly one its interval', async () => {
  // The third dose is read as month, day and time. Clocks go forward in the night to 28 March
  // 2027, so 48 hours after 08:00 on the 27th is 09:00 on the 29th, while two calendar days later
  // is 08:00 again.
  const last = (text: string): string => getTreatmentDates('2027-03-27T08:00:00.0000000', course(text)).at(-1)!.slice(5, 16)
  expect([last('1 Days 3 Days'), last('24 Hours 3 Days')]).toEqual(['03-29T08:00', '03-29T09:00'])
  // Over the autumn's change of clocks.
  const atNight = (Hours: number, start = '2027-10-25T23:59:00.0000000') => stepDate(start, { Days: 9, Hours }).slice(0, 16)
  // A start at 23:59 stands for a day without an hour, and the due time keeps that mark. Eight
  // hours on top of nine days then change nothing, but twelve push the dose to the next day. From
  // 10:00 the eight hours are simply added, which gives 18:00.
  expect([atNight(0), atNight(8), atNight(12), atNight(8, morning)], 'without an hour, a dose has none either').toEqual([
    '2027-11-03T23:59',
    '2027-11-03T23:59',
    '2027-11-04T23:59',
    '2027-05-19T18:00',
  ])
  // This is the end of the course, three full days after its start, and not the time of the sixth
  // dose, which falls on 12 May at 22:00.
  expect(getLastTreatment(morning, course('12 Hours 3 Days')).slice(0, 13)).toBe('2027-05-13T10')
  const said = ['12 Hours 3 Days', '1 Days 3 Days', '8 Hours 1 Days'].map((text) => getCourseStringFromDxTx({ Course: true, ...course(text) }))
  expect(said).toEqual(['Every 12 hours for 3 days', 'Every day for 3 days', 'Every 8 hours for 1 day'])
  // The French texts are handed over as an argument, so the language of the session stays English
  // for the tests that follow. French needs its own word for every with hours, with days and with
  // a single day.
  const french = await textsOf('fr')
  expect(['12 Hours 3 Days', '2 Days 1 Weeks', '1 Days 1 Days'].map((text) => getCourseStringFromDxTx({ Course: true, ...course(text) }, french))).toEqual([
    'Toutes les 12 heures pendant 3 jours',
    'Tous les 2 jours pendant 1 semaine',
    'Chaque jour pendant 1 jour',
  ])
})

// The columns are the modules, the syndromic mode, the delivery note mode and its level. The
// second row holds that the French mode wins where the practice has the other delivery note too,
// and that syndromic surveillance then counts as none. Without modules the mode is null, yet the
// level is still 1.
test.each(
  [
    [['SyndromicSurveillance'], 'DeliverablesOnly', 'Practice', 2],
    [['FrenchDeliveryNotes', 'AdvocateDeliveryNote', 'SyndromicSurveillance'], 'None', 'France', 4],
    [['OperatorDeliveryNote'], 'None', 'Practice', 1],
    [['NewDeliveryNotes', 'SyndromicSurveillance'], 'DeliveryNoteFull', 'Standard', 1],
    [[], 'None', null, 1],
  ] as const,
)('a practice with %j works with its kind of products', (modules, syndromic, mode, level) => {
  session.myAccessibleSolutions = modules.map((name) => solutions[name])
  expect([getSyndromicMode(), getDeliveryNoteMode(), getDeliveryNoteLevel()]).toEqual([syndromic, mode, level])
})

test('numbers and names read the same wherever they are compared', () => {
  // Zeros at the end go, and a half goes up: 0.125 is exact in binary and becomes 0.13. The number
  // nearest to 0.205 lies just below it, so it becomes 0.2 and not 0.21. Text that is no number
  // comes back as it was.
  expect([maxPlaces('2.50'), maxPlaces(3, 2), maxPlaces(0.125, 2), maxPlaces(0.205, 2), maxPlaces(2.5, 0), maxPlaces('a lot', 2)]).toEqual([
    '2.5',
    '3',
    '0.13',
    '0.2',
    '3',
    'a lot',
  ])
  session.myAccessibleSolutions = [solutions.FrenchDeliveryNotes]
  expect(intlNo(1.25, 2)).toBe('1,25')
  // Each part ends with a bar, which keeps a key of no parts ('') apart from a key of one empty
  // part ('|').
  expect([keyify(), keyify(''), keyify('A', 2, true, null)]).toEqual(['', '|', 'A|2|true|null|'])
  const known = stdProductsLookup.value[0]!
  // The library's present name wins over the one stored with the ID, and the ID matches in lower
  // case too. Typed text is its own name; the second argument serves where there is nothing to
  // name.
  expect([getProductName({ ...known, value: 'old name' }), getProductName(known.data.toLowerCase(), 'X'), getProductName('Iodine'), getProductName(null, 'X')])
    .toEqual([known.value, known.value, 'Iodine', 'X'])
  // An ID that the list doesn't have falls back to the name given with it, and the name NA reads
  // as no unit at all.
  expect([getUnitName(unitsJSON.value[3]), getUnitName('gone', 'jar'), getUnitName({ ID: 'x', Name: 'NA' }), getUnitName(null)]).toEqual(['ml', 'jar', '', ''])
  // Zero is a period and is written out, while an empty value or null is unknown. The options
  // change what a missing period says: nothing at all with blank, Forbidden for milk with
  // forbidden.
  expect([
    GetMeatMilkWithdrawalString(28, '72'),
    GetMeatMilkWithdrawalString('', null),
    GetMeatMilkWithdrawalString('', '', { blank: true }),
    GetMeatMilkWithdrawalString(0, '', { forbidden: true }),
  ]).toEqual([
    'Meat Withdrawal 28 (Days) Milk Withdrawal 72 (Hours)',
    'Meat Withdrawal Unknown Milk Withdrawal Unknown',
    '',
    'Meat Withdrawal 0 (Days) Milk Withdrawal Forbidden',
  ])
})

test('a product brings its unit and withdrawal periods, and takes them along when it goes', () => {
  const line = new DT_Treatment()
  // Read afresh at each call, since the line is changed in between.
  const told = () => [line.WithdrawalMeat, line.WithdrawalMilk, line.Units?.Name, line.isUnitLocked]
  line.chooseProduct(product('Penethamate'))
  const own = told()
  expect(own).toEqual([line.ownWithdrawal.meat, line.ownWithdrawal.milk, expect.any(String), true])
  // Makes sure that the demo product has a real milk period; with an empty one, the comparisons
  // with its own values would prove little.
  expect(Number(own[1])).toBeGreaterThan(24)
  expect(line.Route?.Name).toBe('Intramammary')
  // NaN is what a number field holds when its text can't be read. It gets another message than a
  // zero, which counts as no quantity.
  line.Quantity = NaN
  expect(line.problems()).toEqual({ Quantity: res.EnterANumber })
  line.Quantity = '0'
  expect(line.problems()).toEqual({ Quantity: res.QuantityIsRequired })
  line.chooseProduct('Pene')
  Object.assign(line, { WithdrawalMeat: 0, WithdrawalMilk: 0, BatchNo: 'A1' })
  // While somebody types, the name passes through others. Nothing may be cleared until the field
  // is left, and then only if the name has really changed: here it ends as 'Pene' again, so the
  // zero period and the batch stay.
  for (const typed of ['Pen', 'Pene']) line.chooseProduct(typed)
  line.leaveProduct()
  expect([line.WithdrawalMilk, line.BatchNo]).toEqual([0, 'A1'])
  // Another name on leaving takes everything along that belonged to the old product: periods,
  // unit, quantity, batch and route.
  line.chooseProduct('Penex')
  line.leaveProduct()
  expect([...told(), line.Quantity, line.BatchNo, line.Route]).toEqual(['', '', undefined, false, '', '', undefined])

  session.myAccessibleSolutions = [solutions.OperatorDeliveryNote]
  // The practice's own product leads to the standard one, from which the same periods and unit
  // come.
  line.choosePracticeProduct(product('Penethamate', practiceProductsLookup))
  expect([told(), line.Name, getProductName(line.Product)]).toEqual([own, expect.stringMatching(/^Penethamate/), expect.stringMatching(/^Penethamate/)])
  session.myAccessibleSolutions = []
  line.chooseProduct('Iodine')
  expect([line.Name, line.Record, line.WithdrawalMilk]).toEqual(['Iodine', undefined, ''])
})

test('a batch comes from the store that was chosen, for a standard product as for the practice’s own', () => {
  const Product = product('Penethamate')
  const everywhere = stockedBatches({ Product })
  // The sizes of the three stores have to add up to the whole, so a batch found in two stores or
  // in none would break the sum. The space at the end of 'Car 1 ' belongs to the store's name.
  const stores = ['Main store', 'Car 1 ', 'East store'].map((store) => stockedBatches({ Product }, { Location: store }))
  expect([everywhere.length > 0, stores.flat().length, everywhere[0]!.Expiration]).toEqual([
    true,
    everywhere.length,
    expect.stringMatching(/^\d{4}-\d\d-\d\dT00:00/),
  ])
  expect(stockedBatches({ PracticeProduct: product('Penethamate', practiceProductsLookup) })).toEqual(everywhere)
})

test('a store says what it has of a product, and what is used up or expired can be hidden', async () => {
  const Product = product('Penethamate')
  const [productCode] = stockCodes({ Product }) as [string]
  const [store] = stockLocationsBranchLocationsJSON.value as [StockLocation]
  const batches = practiceBatchesJSON.value
  // Batch, quantity and expiry, with the day first: 10/05/2027 is the day at which the clock
  // stands.
  const held = [['used', 0, '11/05/2027'], ['today', 2.5, '10/05/2027'], ['good', 5, '11/05/2027'], ['elsewhere', 5, '11/05/2027']] as const
  // Replaces the whole list of batches, so that nothing of the demo stock gets into the sums.
  mapLibrary(
    staticData.PracticeProducts_Batches,
    held.map(([batchNo, quantity, expiryDate]) => ({
      keyId: batchNo,
      productCode,
      batchNo,
      expiryDate,
      quantity,
      location: store.location,
      // Another branch calls its store the same.
      batchLocationID: batchNo === 'elsewhere' ? 'OTHER' : store.stockLocationID,
    })),
  )
  // Runs after a failed expectation too; otherwise the four batches and the filters would stay for
  // later tests.
  onTestFinished(() => {
    mapLibrary(staticData.PracticeProducts_Batches, batches)
    Object.assign(viewModel, { InStockSaved: false, UnexpiredStockSaved: false })
  })
  // 7.5 is 0 + 2.5 + 5. The batch of the other branch is left out by its store's ID, although the
  // store's name is the same.
  expect(locationWords(store, { Product })).toBe('Main store ✔ (7.5) · Fellbridge')
  const offered: string[] = []
  // First no filter, then without what is used up, then without what has expired. A batch that
  // expires today counts as expired, so the last round drops 'today' but keeps 'used', whose
  // quantity is zero.
  for (const [InStockSaved, UnexpiredStockSaved] of [[false, false], [true, false], [false, true]]) {
    Object.assign(viewModel, { InStockSaved, UnexpiredStockSaved })
    offered.push((await offeredBatches({ Product, Location: store.location, StockLocationID: store.stockLocationID })).map(({ BatchNo }) => BatchNo).join())
  }
  expect(offered).toEqual(['used,today,good', 'today,good', 'used,good'])
})

test('cascade use never shortens a period', () => {
  const line = new DT_Treatment({ WithdrawalMeat: '63', WithdrawalMilk: '72' })
  line.toggleIsCascadeWithdrawal()
  // The larger of the line's own period and the cascade minimum holds: 63 days stay above 28, and
  // 72 hours rise to 168. Switching back restores the values just as they were, as text.
  expect([line.WithdrawalMeat, line.WithdrawalMilk]).toEqual([63, 168])
  line.toggleIsCascadeWithdrawal()
  expect([line.WithdrawalMeat, line.WithdrawalMilk]).toEqual(['63', '72'])
  line.toggleIsCascadeWithdrawal()
  // Periods typed while cascade use is on are not raised but refused, and an empty one is refused
  // like one that is too short.
  Object.assign(line, { Product: 'Iodine', WithdrawalMeat: '20', WithdrawalMilk: '' })
  expect(line.problems()).toMatchObject({ WithdrawalMeat: res.CascadeUseMustBeAtLeast28Days, WithdrawalMilk: res.CascadeUseMustBeAtLeast168Hours7Days })
})

test('a confirmed course becomes steps, which follow their line until somebody changes them', () => {
  const record = { EventDate: morning, UnknownDelay: false }
  const line = new DT_Treatment({ Product: 'Iodine', BatchNo: 'A1', Dispensed: 'Administered', Course: true, ...course('8 Hours 2 Days') })
  // Day and hour of each dose, then what is said of it. An empty field joins as nothing, whether
  // it is null, undefined or ''.
  const steps = (of = line) => of.CourseSteps.map((step) => [of.dateOf(step, record).slice(8, 13), step.Dispensed, step.Administer, step.BN].join())
  expect(line.confirmCourse(record)).toBe(true)
  // Every 8 hours for 2 days gives six doses from 10:00. Just the first is due now, so it alone
  // takes over Administered and the user's name; the others are handed out for later.
  expect(steps()).toEqual([
    '10T10,Administered,Ana Vet,A1',
    '10T18,Dispensed,,A1',
    '11T02,Dispensed,,A1',
    '11T10,Dispensed,,A1',
    '11T18,Dispensed,,A1',
    '12T02,Dispensed,,A1',
  ])

  // This batch differs from its line's, which marks it as the step's own. That has to survive
  // saving and reading.
  line.CourseSteps[1]!.BN = 'own'
  const again = new DT_Treatment(JSON.parse(JSON.stringify(line.toStored(record))) as object)
  expect(steps(again)).toEqual(steps())
  // One day at 8 hours leaves three steps. Confirming twice shows that the second time neither
  // overwrites the step's own batch nor stops the others from following the line.
  Object.assign(again, { BatchNo: 'B2', Course_For: 1 })
  again.confirmCourse(record)
  again.confirmCourse(record)
  expect(again.CourseSteps.map(({ BN }) => BN)).toEqual(['B2', 'own', 'B2'])

  // What was said of each dose goes with its product, down to the expiry of a batch.
  Object.assign(again.CourseSteps[1]!, { Quantity: 30, WithdrawalMilk: 72 })
  again.chooseProduct(product('Penethamate'))
  Object.assign(again, { BatchNo: 'C3', Expiration: '2028-01-31T00:00:00.0000000' })
  again.confirmCourse(record)
  // The new batch has no expiry date, so the steps must lose that of C3 and not keep it beside C4.
  Object.assign(again, { BatchNo: 'C4', Expiration: '' })
  again.confirmCourse(record)
  expect(again.CourseSteps.map(({ BN, Exp, Quantity, WithdrawalMilk }) => [BN, Exp, Quantity, WithdrawalMilk].join())).toEqual(['C4,,,', 'C4,,,', 'C4,,,'])
  expect(again.toStored(record)).toMatchObject({ Course_Every: '8', Course_For: '1' })

  // The delay moves the whole course: two days after 10 May the first dose is due on the 12th.
  // Nothing is said of who gives it, because the line has no order type.
  const later = new DT_Treatment({ Product: 'Iodine', Delay: 2, Course: true, ...course('1 Days 2 Days') })
  later.confirmCourse(record)
  expect(steps(later)).toEqual(['12T10,,,', '13T10,,,'])
  // Too short a course is a problem of its length. One minute for 12 weeks would make 120,960
  // doses, and there the interval is to blame.
  const refused = ['1 Days 0 Days', '3 Days 2 Days', '1 Minutes 12 Weeks'].map((text) => Object.assign(new DT_Treatment({ Product: 'Iodine' }), course(text)))
  expect(refused.map((one) => [one.confirmCourse(record), Object.keys(one.problems()).filter((field) => field.startsWith('Course'))].join())).toEqual([
    'false,Course_For',
    'false,Course_For',
    'false,Course_Every',
  ])
})

test('a course counts as it was typed, and nothing is given today that begins later', () => {
  const record = new DiagnosisTreatment({ UID: 'a1', ID: 'UK 1', EventDate: morning })
  const line = record.addTreatment({ Product: product('Penethamate'), Quantity: 5, Units: unitsJSON.value[3], Route: { ID: 'r', Name: 'IM' } })
  Object.assign(line, course('1 Days 3 Days'))
  record.chooseProtocols([ovsynch().ID])
  // The course was typed but never confirmed. The check of validity makes its steps, so it has to
  // stand before the count in this array.
  expect([record.ValidityCheck(), line.CourseSteps.length]).toEqual([true, 3])
  // Looks the first steps up at each call, as a change may have put others in their place.
  const given = () => [line.CourseSteps[0]!, record.Protocols[0]!.Steps[0]!].map(({ Dispensed, Administer }) => [Dispensed, Administer].join())
  expect(given()).toEqual(['Administered,Ana Vet', 'Administered,Ana Vet'])
  // With an unknown start nothing can have been given today: the line's dose loses both order type
  // and person, the protocol's goes back to Dispensed.
  record.changeStart(() => (record.UnknownDelay = true))
  expect(given()).toEqual([',', 'Dispensed,'])
  record.changeStart(() => (record.UnknownDelay = false))
  // A person typed by hand stays when the protocol is put off by two days, whereas the user's own
  // name was taken out above. The line has no part in the protocol's delay and counts as given
  // again.
  record.Protocols[0]!.Steps[0]!.Administer = 'Farmer'
  record.changeStart(() => (record.ProtocolDelay = 2))
  expect(given()).toEqual(['Administered,Ana Vet', 'Dispensed,Farmer'])
})

/**
 * A function and not a constant, because the library is still empty when the module is loaded.
 */
const protocols = () => labTestProtocols.value.flatMap(({ Protocols }) => Protocols)
const ovsynch = () => protocols().find(({ Name }) => Name === 'Ovsynch')!

test('a chosen protocol is a copy, whose first step is given now if it is due', () => {
  const other = protocols().find(({ Steps }) => Steps.length > 2 && Steps !== ovsynch().Steps)!
  // The second ID is in no library; it must not disturb the choice of the first.
  const [chosen] = updateSelectedProtocolIDs([], [ovsynch().ID, 'gone'], { delay: 0 })
  expect(chosen!.Steps.map(({ Days, Dispensed, Administer, Route }) => [Days, Dispensed, Administer, !!Route].join())).toEqual([
    '0,Administered,Ana Vet,true',
    '7,Dispensed,,true',
    '9,Dispensed,,true',
  ])
  expect(chosen!.Steps.every(({ WithdrawalMeat, ownWithdrawal }) => WithdrawalMeat === ownWithdrawal.meat)).toBe(true)
  expect(updateSelectedProtocolIDs([], [ovsynch().ID], { delay: 2 })[0]!.Steps[0]).toMatchObject({ Dispensed: 'Dispensed', Administer: '' })

  const given = ({ Dispensed, Administer }: (typeof chosen & object)['Steps'][number]): string => [Dispensed, Administer].join()
  const [first] = chosen!.Steps
  moveStep(chosen!, first!, { Days: 9 }, { delay: 0 })
  chosen!.sortSteps()
  // Four entries: the step that was moved, then the three of the sorted protocol, where it occurs
  // again.
  expect([given(first!), ...chosen!.Steps.map(given)], 'nobody gives today what is due in nine days').toEqual(Array(4).fill('Dispensed,'))
  moveStep(chosen!, first!, { Days: 0 }, { delay: 0 })
  chosen!.sortSteps()
  expect(chosen!.Steps.map(given)).toEqual(['Administered,Ana Vet', 'Dispensed,', 'Dispensed,'])

  // Products A, B, A: a batch of A goes to A alone, a person to everybody.
  Object.assign(chosen!.Steps[0]!, { BatchNo: 'A1', Administer: 'Farmer' })
  copyDown(chosen!, chosen!.Steps[0]!, 'BatchNo')
  copyDown(chosen!, chosen!.Steps[0]!, 'Administer')
  const added = chosen!.addStep(false)
  added.Service = null
  expect(chosen!.problems()).toEqual({ [`${added.ID}.Service`]: 'Procedure is required', [`${added.ID}.Quantity`]: res.QuantityIsRequired })
  // The protocol chosen before stays first and keeps its changes, although the IDs name it last;
  // just the other one is copied anew. The added step takes day 9 from the steps before it, but no
  // batch or person.
  const both = updateSelectedProtocolIDs([chosen!], [other.ID, ovsynch().ID], { delay: 0 })
  expect([both.map(({ Name }) => Name), both[0]!.Steps.map(({ BatchNo, Administer, Days }) => [BatchNo, Administer, Days].join())]).toEqual([
    ['Ovsynch', other.Name],
    ['A1,Farmer,0', ',Farmer,7', 'A1,Farmer,9', ',,9'],
  ])

  const [restored] = restoreProtocols(JSON.parse(JSON.stringify([chosen])) as Parameters<typeof restoreProtocols>[0])
  // Compared as text, so the order of the fields has to survive as well.
  expect(JSON.stringify(restored)).toBe(JSON.stringify(chosen))
})

test('steps of the same hour stand in the order of the practice’s database', () => {
  const step = (ID: string, more = {}) => ({ ID, Days: 0, Hours: 24, ...more })
  const steps = [
    step('ff000000-0000-0000-0000-000000000001', { AppCreatedDate: '2027' }),
    step('00000000-0000-0000-0000-000000000002'),
    step('ff000000-0000-0000-0000-000000000001'),
    { ID: 'x', Days: '0', Hours: '23' },
  ]
  // The steps are given in exactly the reverse of the right order. Hours compare as numbers even
  // where they are text, so 23 comes first. Of IDs, the last group counts before the first: ff…01
  // stands before 00…02. A step with a creation date comes after those without one.
  expect(steps.toSorted(protocolStepSort).map((one) => steps.indexOf(one))).toEqual([3, 2, 1, 0])
})

test('a record keeps what it holds through a save, whatever the lists have lost since', () => {
  const record = new DiagnosisTreatment({ UID: 'a1', ID: 'UK 1', EventDate: morning })
  expect([record.isDefault(), record.problems()]).toEqual([true, {}])
  record.addTreatment({
    Product: { data: 'gone', value: 'Old product' },
    Quantity: 5,
    Units: unitsJSON.value[3],
    Route: { ID: 'gone', Name: 'Old route' },
    WithdrawalMilk: 72,
  })
  // An empty line is no problem for the record, but it leaves the comma at the end of the name
  // expected below.
  record.addTreatment()
  record.chooseProtocols([ovsynch().ID])
  record.addService('abc')
  // The same service but for case and spaces: it raises the quantity to 2 and adds no second
  // entry.
  record.addService(' ABC ')
  record.addDiagnosis({ data: 'd', value: 'Mastitis' })
  record.setCelsius(false)
  // 100.4 is 38 °C in Fahrenheit, since 38 × 1.8 + 32 = 100.4.
  expect([record.Temperature, record.Services.length, record.Services[0]!.Quantity, record.Name, record.problems()]).toEqual([
    100.4,
    1,
    2,
    'Ovsynch, Old product, ',
    {},
  ])
  const again = new DiagnosisTreatment(JSON.parse(record.toPayload()) as object)
  expect(JSON.parse(again.toPayload())).toEqual(JSON.parse(record.toPayload()))
  // The comparison above ignores the order of the fields, so the first four are checked by
  // themselves.
  expect(Object.keys(JSON.parse(record.toPayload()) as object).slice(0, 4)).toEqual(['UID', 'ManagementID', 'ID', 'EventDate'])
})

// The old flag decides which half of the record counts, and the other half is dropped even when it
// holds something. Where the flag is null, no list of treatments is made: undefined, not an empty
// one.
test.each([
  [{ IsProtocol: true, Product: 'Iodine', Protocols: [{ ID: 'p' }] }, 1, []],
  [{ IsProtocol: false, Product: 'Iodine', Protocols: [{ ID: 'p' }] }, 0, ['Iodine']],
  [{ IsProtocol: null, Product: 'Iodine', Protocols: [] }, 0, undefined],
])('a record from before several treatments: %j', (payload, count, products) => {
  const { Protocols, MultiTreatments } = migrateDxTxToMultiTreatments<{ MultiTreatments?: { Product: string }[]; Protocols: object[] }>(payload)
  expect([Protocols.length, MultiTreatments?.map(({ Product }) => Product)]).toEqual([count, products])
})

test('every dose and procedure of a record has its time', () => {
  const line = new DT_Treatment({ Product: product('Penethamate'), Quantity: 5, WithdrawalMilk: 72, Course: true, ...course('12 Hours 1 Days') })
  line.confirmCourse({ EventDate: morning, UnknownDelay: false })
  // A quantity of the step's own replaces that of the line for this dose, while the milk period of
  // 72 hours holds for both.
  line.CourseSteps[1]!.Quantity = 10
  const treating: Treating = {
    DataEntryType: 37,
    DataEntryID: 'e',
    UID: 'a',
    ID: 'UK 1',
    ManagementID: '',
    EventDate: morning,
    ProtocolStartDate: morning,
    Diagnoses: [],
    IsCascadeWithdrawal: false,
    UnknownDelay: false,
    IsBulk: false,
    Protocols: JSON.parse(
      JSON.stringify(updateSelectedProtocolIDs([], [protocols().find(({ Steps }) => Steps.some((step) => step.StandardServiceID))!.ID], { delay: 0 })),
    ) as Treating['Protocols'],
    MultiTreatments: [
      { ...(JSON.parse(JSON.stringify(line.toStored({ EventDate: morning, UnknownDelay: false }))) as object), StartDate: morning },
      { Product: 'Iodine', Quantity: 3, Course: true, ...course('1 Days 4 Days'), StartDate: morning },
    ],
    Services: [{ data: 's', value: 'Scan', Quantity: 1, IsConsentRequired: false }],
  }
  const all = applicationsOf(treating)
  // The doses of a course with steps each have their own total, and their day is counted from
  // midnight: the second is due at 22:00 but has 12:00 as its day. The course without steps stays
  // one application of 3 × 4 = 12, which ends on the 14th.
  expect(
    all.filter(({ protocol }) => protocol.startsWith('treatment')).map((dose) =>
      [dose.protocol, dose.step, dose.quantity, dose.totalQuantity, dose.time.slice(8, 13), dose.lastDay.slice(8, 13), dose.WithdrawalMilk].join()
    ),
  ).toEqual([
    'treatment,0,5,5,10T10,10T00,72',
    'treatment,1,10,10,10T22,10T12,72',
    'treatment1,treatment,3,12,10T10,14T00,',
  ])
  // A protocol's procedure carries the protocol's ID of 36 characters. A service beside the
  // protocols has the fixed key for the entry itself, which is 9 long.
  expect(all.filter(({ kind }) => kind === 'procedure').map(({ name, protocol }) => [name, protocol.length])).toEqual([[expect.any(String), 36], ['Scan', 9]])
})
