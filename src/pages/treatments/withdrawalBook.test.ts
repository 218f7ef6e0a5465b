/*
 * Checks how treatment lines get their withdrawal periods, routes and packs when the French book
 * applies, and what remains of that elsewhere. A demo library is loaded once into the shared
 * lookups; lines are then built from its products, changed as a user would, and compared as
 * "meat/milk" in days and hours. Lines are also stored and read back or split into doses, since
 * the periods must survive both. The book is switched on through the solutions in the session,
 * which some tests empty halfway.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { session } from '@/core/session'
import { _setRes } from '@/core/texts'
import { libraries, libraryNames, staticData } from '@/data/libraries/list'
import { labTestProtocols, mapLibrary, routeJSON, stdProductsLookup, type LookupPair } from '@/data/libraries/lookups'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { solutions } from '@/static/modules'
import { makeLibrary } from '../../../practice/demo/library'
import { givenOn } from '@/models/entries/herdVisit/herdFindings'
import { viewModel } from '@/models/user/TaskManager'
import { routesFor } from '@/models/treatments/withdrawalBook'
import { copyDown, updateSelectedProtocolIDs } from '@/models/treatments/protocols'
import { periodsBy, type TrackedTreatment } from '@/models/treatments/scheduled'
import { applicationsOf, untreated, type StoredLine } from '@/models/treatments/treating'
import { DT_Treatment } from '@/models/treatments/TreatmentLine'
import { isWithdrawalDoubtful, withdrawalWords } from './words'

/**
 * The library is made for the same moment as the records, so the two agree on the date.
 */
const morning = '2027-06-10T09:00:00.0000000'
const record = { EventDate: morning, UnknownDelay: false }

// Platform and texts come first, then the lookups that named and route search. A library that the
// payload lacks is mapped as an empty list.
beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  const payload = makeLibrary('en', [], false, new Date(morning))
  for (const name of libraryNames) mapLibrary(staticData[name], libraries[name].from(payload) ?? [])
  viewModel.FullName = 'Ana Vet'
})
// Runs before each test because some of them empty the solutions to see the rules elsewhere; the
// next one needs the book again.
beforeEach(() => void Object.assign(session, { isBrisvo: true, myAccessibleSolutions: [solutions.FrenchDeliveryNotes] }))
afterAll(() => void (session.myAccessibleSolutions = []))

/**
 * Finds a product by the start of its name. A wrong start gives undefined in spite of the type,
 * and shows only when the line chooses it.
 */
const named = (start: string): LookupPair => stdProductsLookup.value.find(({ value }) => value.startsWith(start))!
const route = (name: string) => routeJSON.value.find(({ Name }) => Name === name)
/**
 * An empty period leaves its side blank, so "/" means neither is set and "44/" means meat only. A
 * null would show as the word null.
 */
const periods = ({ WithdrawalMeat, WithdrawalMilk }: Pick<StoredLine, 'WithdrawalMeat' | 'WithdrawalMilk'>): string => `${WithdrawalMeat}/${WithdrawalMilk}`
function lineOf(start: string): DT_Treatment {
  const line = new DT_Treatment()
  line.chooseProduct(named(start))
  return line
}

const oxytetracycline = 'Oxytetracycline 200 mg/ml'
const sulfadoxine = 'Sulfadoxine'
/**
 * The longest pair that the book has for oxytetracycline, beside a shorter one of 31 and 240.
 */
const long = { meat: '35', milk: '288' }

// Each row has its words, the product, the change, the expected periods and whether they are
// doubtful. A pair found in the book is never doubtful, so 31/240 passes although 35/288 is
// longer. 20/240 is doubtful because 20 days are fewer than any pair demands.
test.each<[string, string, (line: DT_Treatment) => unknown, string, boolean]>([
  ['several pairs wait for a choice', oxytetracycline, () => {}, '/', true],
  ['the chosen one holds', oxytetracycline, (line) => line.choosePeriods(long), '35/288', false],
  [
    'a typed one that the book has is as good as chosen',
    oxytetracycline,
    (line) => line.changeWithdrawal({ WithdrawalMeat: 31, WithdrawalMilk: 240 }),
    '31/240',
    false,
  ],
  ['less than any of them is doubtful', oxytetracycline, (line) => line.changeWithdrawal({ WithdrawalMeat: 20, WithdrawalMilk: 240 }), '20/240', true],
  [
    'a typed one outlives another route',
    oxytetracycline,
    (line) => {
      // Only the meat is typed. It stays when the route changes, and the line is doubtful because
      // the milk is still empty.
      line.changeWithdrawal({ WithdrawalMeat: 40 })
      line.chooseRoute(route('Intravenous'))
    },
    '40/',
    true,
  ],
  ['a single pair comes with its route', sulfadoxine, (line) => line.chooseRoute(route('Intravenous')), '12/48', false],
  [
    'a pair that holds for one route says how it is given',
    sulfadoxine,
    (line) => {
      // The pair belongs to one route alone, so choosing it also fills in the route, the reverse
      // of choosing a route that has one pair.
      line.choosePair({ meat: '15', milk: '72' })
      expect(line.Route?.Name).toBe('Intramuscular')
    },
    '15/72',
    false,
  ],
  ['another route has its own', sulfadoxine, (line) => ['Intravenous', 'Intramuscular'].forEach((name) => line.chooseRoute(route(name))), '15/72', false],
  ['cascade use demands what the longest does', oxytetracycline, (line) => line.toggleIsCascadeWithdrawal(), '35/288', false],
  [
    'ordinary use asks for a choice again',
    oxytetracycline,
    (line) => {
      // Switching on gives the longest pair, 35/288. Switching off must not leave it behind, as
      // several pairs are open again.
      line.toggleIsCascadeWithdrawal()
      line.toggleIsCascadeWithdrawal()
    },
    '/',
    true,
  ],
  [
    'after another route, ordinary use has that one’s',
    sulfadoxine,
    (line) => {
      // The route changes while cascade use is on. Afterwards the line must have 15/72 of the
      // present route, not the 12/48 it had before.
      line.chooseRoute(route('Intravenous'))
      line.toggleIsCascadeWithdrawal()
      line.chooseRoute(route('Intramuscular'))
      line.toggleIsCascadeWithdrawal()
    },
    '15/72',
    false,
  ],
  ['milk that the book forbids stays forbidden, also in cascade use', 'Florfenicol', (line) => line.toggleIsCascadeWithdrawal(), '44/', false],
  ['what isn’t in the book is forbidden until somebody says more', 'Vitamin B complex', () => {}, '/', true],
])('in France, withdrawal periods come from the book: %s', (_, product, change, expected, isDoubtful) => {
  const line = lineOf(product)
  change(line)
  expect([periods(line), isWithdrawalDoubtful(line)]).toEqual([expected, isDoubtful])
  // Goes through JSON as a saved record does. A line read back must give the same periods and the
  // same doubt, without the user's steps being repeated.
  const stored = new DT_Treatment(JSON.parse(JSON.stringify(line.toStored(record))) as object)
  expect([periods(stored), isWithdrawalDoubtful(stored)]).toEqual([expected, isDoubtful])
})

test('a dose of a course by another route has its own periods, on paper too; one that nobody looked up has those of its line', () => {
  const line = lineOf(sulfadoxine)
  line.chooseRoute(route('Intravenous'))
  // Every day for four days makes four doses. The first is left as the line has it, and the other
  // three are changed below.
  Object.assign(line, { Quantity: 10, Course_Every: 1, Course_Every_Duration: 'Days', Course_For: 4, Course_For_Duration: 'Days' })
  line.confirmCourse(record)
  const [, other, typed, same] = line.CourseSteps
  other!.Route = route('Intramuscular')!
  // Another quantity sets this dose apart from the line. Only its meat is typed, so the milk stays
  // at the 48 hours of the intravenous pair.
  typed!.Quantity = 20
  line.changeStepWithdrawal(typed!, { WithdrawalMeat: 30 })
  // The same amount as text instead of a number still counts as given alike, so this dose keeps
  // 12/48.
  same!.Quantity = '10'
  const stored = { ...(JSON.parse(JSON.stringify(line.toStored(record))) as StoredLine), StartDate: morning }
  // Splits one stored line into its doses and gives the periods of each, in order.
  const given = (of: StoredLine): string[] =>
    applicationsOf({
      ...untreated,
      DataEntryType: 37,
      DataEntryID: 'e',
      UID: 'a',
      ID: 'a',
      ManagementID: '',
      EventDate: morning,
      ProtocolStartDate: morning,
      MultiTreatments: [of],
    }).map((dose) => `${dose.WithdrawalMeat}/${dose.WithdrawalMilk}`)
  expect(given(stored)).toEqual(['12/48', '15/72', '30/48', '12/48'])
  // Steps without periods of their own fall back to those of the line, even the one with another
  // route.
  expect(given({ ...stored, CourseSteps: stored.CourseSteps!.map((step) => ({ ...step, WithdrawalMeat: null, WithdrawalMilk: null })) }))
    .toEqual(['12/48', '12/48', '12/48', '12/48'])
  // Cascade use raises 12/48 and 15/72 to 28/168. The typed 30 days stay, while the milk of that
  // dose goes up to 168.
  line.toggleIsCascadeWithdrawal()
  expect(given({ ...(JSON.parse(JSON.stringify(line.toStored(record))) as StoredLine), StartDate: morning }), 'in cascade use')
    .toEqual(['28/168', '28/168', '30/168', '28/168'])
  // Without the book the periods stored with the steps are ignored, and all doses take 12/48 from
  // the line.
  session.myAccessibleSolutions = []
  expect(given(stored), 'elsewhere its line says it all').toEqual(['12/48', '12/48', '12/48', '12/48'])
})

test('somebody has to choose between periods, once for all doses that are given alike', () => {
  const line = lineOf(oxytetracycline)
  Object.assign(line, { Quantity: 10, Course_Every: 1, Course_Every_Duration: 'Days', Course_For: 3, Course_For_Duration: 'Days' })
  line.confirmCourse(record)
  // Keeps only the questions about periods. "Periods" is the line's own, and "1.Periods" belongs
  // to the step with index 1, the second dose.
  const open = (): string[] => Object.keys(line.problems()).filter((field) => field.endsWith('Periods'))
  expect(open()).toEqual(['Periods'])
  line.choosePeriods(long)
  const [, second, third] = line.CourseSteps
  // The line's choice was made for 10. With 20 these two doses no longer match it, so each asks
  // again.
  second!.Quantity = third!.Quantity = 20
  expect(open()).toEqual(['1.Periods', '2.Periods'])
  // Chosen on the third dose only; the second has the same quantity and route, so it takes 31/240
  // as well.
  line.chooseStepPeriods(third!, { meat: '31', milk: '240' })
  expect([open(), periods(line.withdrawalOf(second!)!)]).toEqual([[], '31/240'])
  // Empty periods are an answer here, not an open question: the product has no entry for this
  // route.
  second!.Route = route('Subcutaneous')!
  expect([open(), periods(line.withdrawalOf(second!)!)], 'a route that the book lacks is forbidden').toEqual([[], '/'])
})

test('where nobody can choose, the longest periods hold; known routes come first, and a pack is chosen where there are several', () => {
  const Product = named(oxytetracycline)
  // The herd visit offers no choice of periods, so the longest pair is taken at once.
  const [given] =
    givenOn({ Treatments: [{ IsTreated: true, IsProduct: true, Description: Product.value, ProductId: Product.data }] } as never, morning).MultiTreatments
  expect([periods(given!), withdrawalWords(lineOf('Florfenicol'))]).toEqual(['35/288', 'Meat: 44 days · Milk: Forbidden'])
  const planned = { IsProduct: true, TreatmentText: named(sulfadoxine), Route: route('Intravenous') } as TrackedTreatment
  // The plan is intravenous. Another route brings its own pair, 15/72, or empty periods where the
  // book has none. Once something is typed the result is empty, so nothing overwrites the 40.
  const trackedBy = (by: string, typed?: Partial<TrackedTreatment>) => periodsBy(planned, route(by)!, typed)
  expect([trackedBy('Intramuscular'), trackedBy('Subcutaneous'), trackedBy('Intramuscular', { WithdrawalMeat: 40 })]).toEqual([
    { WithdrawalMeat: '15', WithdrawalMilk: '72' },
    { WithdrawalMeat: '', WithdrawalMilk: '' },
    {},
  ])
  // Two routes are known for sulfadoxine, and the second group has the rest of the list, so no
  // route is lost or offered twice.
  expect(routesFor(named(sulfadoxine)).map(({ name, options }) => [name, options[0]!.Name, options.length])).toEqual([
    ['Known', 'Intramuscular', 2],
    ['Unknown', expect.any(String), routeJSON.value.length - 2],
  ])

  // Penicillin comes in several packs, so one must be chosen; the single pack of lidocaine is
  // filled in by itself.
  const [penicillin, lidocaine] = [lineOf('Procaine benzylpenicillin'), lineOf('Lidocaine')]
  expect([penicillin.PackSize, penicillin.problems().PackSize, lidocaine.PackSize?.value, lidocaine.problems().PackSize]).toEqual([
    undefined,
    'Pack Size is required',
    '100 ml',
    undefined,
  ])
  const typed = new DT_Treatment()
  // A name typed by hand gets "pack" as a unit that can be changed, while the unit of a listed
  // product is locked.
  typed.chooseProduct('Iodine')
  expect([typed.Units?.Name, typed.isUnitLocked, penicillin.Units?.Name, penicillin.isUnitLocked]).toEqual(['pack', false, 'ml', true])
  const protocol = updateSelectedProtocolIDs([], [labTestProtocols.value.flatMap(({ Protocols }) => Protocols).find(({ Name }) => Name === 'Ovsynch')!.ID], {
    delay: 0,
  })[0]!
  const [first, , last] = protocol.Steps
  // Steps of a protocol must arrive with pack and meat period filled in, without anybody choosing.
  expect(protocol.Steps.every(({ PackSize, WithdrawalMeat }) => PackSize && WithdrawalMeat)).toBe(true)
  first!.PackSize = { value: 'Large', data: 'LARGE' }
  // The copy reaches the third step but passes over the second.
  copyDown(protocol, first!, 'PackSize')
  expect([last!.PackSize?.value, protocol.Steps[1]!.PackSize?.value]).toEqual(['Large', expect.not.stringMatching('Large')])
  session.myAccessibleSolutions = []
  // Without the book no pack is demanded, and the routes form one unnamed group with the whole
  // list.
  expect([lineOf('Procaine benzylpenicillin').problems().PackSize, routesFor(Product)]).toEqual([undefined, [{ name: '', options: routeJSON.value }]])
})
