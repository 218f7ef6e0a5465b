/*
 * Checks what is worked out from plain animal records without a database: short tags, last and
 * next figures, the lookup with its searches, and the matching of typed numbers. Records are built
 * from a blank animal and dated relative to today, so the expectations hold on whatever day they
 * run. Lookup and screen layout are shared by the modules under test and are reset before each
 * test; the matching of typed numbers reads both.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import { layout, layoutFor } from '@/core/screen'
import type { AnimalRecord } from '@/data/contract/animals'
import { blankAnimal } from '../../../practice/demo/herds'
import { alsoWorn, doesUnknownIDMatchExistingAnimal } from './animalIDs'
import { _animalsLookup, _getAnimal, animalsLookup, emptyLookup, getAnimalByTag, getFilteredAnimals, getOfficialAnimalIDFromID, updateLookup } from './animals'
import { addFlatAnimalStats, createMGTTag } from './animalStats'

/**
 * The clone is deep, so no two animals share the blank one's lists and objects.
 */
const animal = (fields: Partial<AnimalRecord>): AnimalRecord => structuredClone({ ...blankAnimal, ...fields })
/**
 * Counts from local midnight, at ten o'clock unless told otherwise. Negative days lie ahead:
 * ago(-1) is tomorrow at 10:00.
 */
const ago = (days: number, hour = 10): string => localText(dayjs().startOf('day').subtract(days, 'day').add(hour, 'hour'))
/**
 * Midnight stands for a date without an hour, which the figures below treat differently from a
 * real time.
 */
const day = (days: number): string => ago(days, 0)

beforeEach(() => {
  emptyLookup()
  // A wide screen is the starting point; one case below switches to a phone, and this undoes it
  // for the next.
  Object.assign(layout, layoutFor(1280, 800))
})

// With letters in it, an ID loses its blanks, turns to capitals and is cut at 16 characters. Of
// digits alone the last four remain, filled up with zeros: 700123 gives 0123, and 5 gives 0005.
it.each([
  ['UK123456700', 'UK123456700'],
  ['ab 12', 'AB12'],
  ['x'.repeat(20), 'X'.repeat(16)],
  ['700123', '0123'],
  ['5', '0005'],
])('the tag of %s is %s', (id, tag) => expect(createMGTTag(id)).toBe(tag))

describe('an animal of the lookup', () => {
  // Days are compared without their hour. In the second case 15:00 would beat midnight, but both
  // are yesterday, so the later entry in the list counts and the score is 2.
  it.each<[what: string, scores: [date: string, score: string][], last: string]>([
    ['that of the latest day', [[ago(1), '3'], [ago(9), '1']], '3'],
    ['of one day, the one recorded last, with an hour or without', [[ago(9), '1'], [ago(1, 15), '3'], [day(1), '2']], '2'],
  ])('has the score that counts: %s', (_what, scores, last) => {
    const MobilityScores = scores.map(([ScoreDate, Score]) => ({ ScoreDate, Score }) as AnimalRecord['MobilityScores'][number])
    expect(addFlatAnimalStats(animal({ MobilityScores })).LastMobilityScore).toBe(last)
  })

  it('carries its last scores and its treatments around today', () => {
    const treatment = (days: number, Treatment: string, ProtocolName = '') =>
      ({ StartDate: ago(days), Treatment, ProtocolName }) as AnimalRecord['Treatments'][number]
    // The lists are out of order on purpose of the check: the latest weight, 420 of two days ago,
    // stands between older ones, so taking the first or last entry would fail.
    const stats = addFlatAnimalStats(animal({
      ManagementID: 'UK 12',
      AnimalID: 'UK 100 700012',
      HeightWeights: [[9, 400], [2, 420], [30, 300]].map(([days, Weight]) => ({ WeighDate: ago(days!), Weight }) as AnimalRecord['HeightWeights'][number]),
      LamenessScores: [{ ScoreDate: ago(4), LamenessScoreLimbs: [] } as unknown as AnimalRecord['LamenessScores'][number]],
      Treatments: [treatment(9, 'Old', 'Plan'), treatment(1, 'A'), treatment(1, 'B'), treatment(-2, 'Soon'), treatment(-3, 'Later')],
    }))
    // Treatments of one day are joined, as in 'A,B', and their dates lose the hour, while weighing
    // and lameness dates keep it. Of the two planned ones the nearer counts. The protocol comes
    // from the older treatment, the only one that names any.
    expect(stats).toMatchObject({
      Name: 'UK 12 (UK 100 700012)',
      MGT: 'UK12',
      LastWeight: 420,
      LastWeighDate: ago(2),
      LastMobilityScore: null,
      LastLamenessDate: ago(4),
      LastTreatmentDate: day(1),
      LastTreatmentName: 'A,B',
      NextTreatmentDate: day(-2),
      NextTreatmentName: 'Soon',
      LastProtocolDate: day(9),
      LastProtocolName: 'Plan',
    })
    // A score without limbs says nothing about a recheck, so the property is absent rather than
    // false.
    expect(stats).not.toHaveProperty('LamenessRecheckRequired')
  })

  // At 11:00 a treatment of 10:00 has been given and one of 18:00 is due. One without an hour
  // stays due all day until confirmed. A running course counts up to its latest dose if its rhythm
  // is known, today for mornings and yesterday for evenings; otherwise just its first day is
  // certain.
  it.each<[when: string, treatment: Partial<AnimalRecord['Treatments'][number]>, last: string | null, next: string | null]>([
    ['injected at 10:00', { StartDate: ago(0) }, day(0), null],
    ['planned for 18:00', { StartDate: ago(0, 18) }, null, day(0)],
    ['planned for today', { StartDate: day(0) }, null, day(0)],
    ['planned for today and confirmed', { StartDate: day(0), Confirmed: true }, day(0), null],
    ['a course until yesterday', { StartDate: ago(4), EndDate: ago(1) }, day(1), null],
    ['a course until tomorrow, nobody knows how often', { StartDate: ago(4), EndDate: ago(-1) }, day(4), null],
    ['a course until tomorrow, each morning', { StartDate: ago(4), EndDate: ago(-1), Recurrances: 6 }, day(0), null],
    ['a course until tomorrow, each evening', { StartDate: ago(4, 18), EndDate: ago(-1, 18), Recurrances: 6 }, day(1), null],
  ])('%s, looked at by 11:00: what was given is the last treatment, what is due the next', (_, treatment, LastTreatmentDate, NextTreatmentDate) => {
    const Treatments = [{ Treatment: 'Antibiotic', EndDate: null, Confirmed: null, ...treatment } as AnimalRecord['Treatments'][number]]
    expect(addFlatAnimalStats(animal({ Treatments }), ago(0, 11))).toMatchObject({ LastTreatmentDate, NextTreatmentDate })
  })

  // Ten days ago is 10 whether the event has an hour or not. Whole spans of 24 hours would give 9
  // for an event at 10:00 when the test runs earlier in the day.
  it('counts the days since its breeding events as a calendar does', () => {
    const breeding = (fields: object) => addFlatAnimalStats(animal({ FertilityStats: fields as AnimalRecord['FertilityStats'] }))
    // A positive result carries the days since conception, '+45'; a negative one below stays '-'
    // although a conception date is there. Without a date LastCalved is 0, and the services arrive
    // as text but leave as a number.
    expect(breeding({ Heat: ago(10), Result: '+', Conception: ago(45), Services: '2' })).toMatchObject({
      LastHeat: 10,
      LastCalved: 0,
      Result: '+45',
      Services: 2,
      LastProtocol: 'N/A',
    })
    expect(breeding({ Heat: day(10), Result: '-', Conception: day(45), LastProtocol: 'Ovsynch' })).toMatchObject({
      LastHeat: 10,
      Result: '-',
      LastProtocol: 'Ovsynch',
    })
  })

  it('keeps figures that the practice sent itself', () => {
    // The weighing of yesterday is newer than the figures sent, and still must not replace them.
    const sent = {
      ...animal({ HeightWeights: [{ WeighDate: ago(1), Weight: 1 } as AnimalRecord['HeightWeights'][number]] }),
      LastWeight: 555,
      LastWeighDate: ago(8),
    }
    expect(addFlatAnimalStats(sent)).toMatchObject({ LastWeight: 555, LastWeighDate: ago(8) })
  })
})

it('is found by ID, tag and typed digits, and a changed one takes its own place', () => {
  updateLookup(
    [...Array(12).keys()].map((index) =>
      animal({ ID: `a${index}`, ManagementID: String(index * 10), AnimalID: `UK 1 70${String(index).padStart(2, '0')}`, RFID: `82600${index}` })
    ),
  )
  // 'A3' replaces 'a3', because IDs are compared in capitals, and the second argument takes out
  // A4: twelve become eleven.
  updateLookup([animal({ ID: 'A3', ManagementID: '31', AnimalID: 'UK 1 7003' })], (id) => id === 'A4')
  expect(animalsLookup.value).toHaveLength(11)
  expect(_animalsLookup.value.filter(({ data }) => data.toUpperCase() === 'A3')).toEqual([{ value: '31 (UK 1 7003)', data: 'A3' }])
  expect(_getAnimal('A4')).toBeNull()
  expect(getAnimalByTag('8260 05')?.ManagementID).toBe('50')
  expect([getOfficialAnimalIDFromID('a5'), getOfficialAnimalIDFromID('x')]).toEqual(['UK 1 7005', 'Unknown'])

  const ids = (...search: Parameters<typeof getFilteredAnimals>) => getFilteredAnimals(...search).map(({ ManagementID }) => ManagementID)
  // One typed character is too short to filter, so these are the first ten of the herd by number,
  // with 100 after 90; 110 is cut off.
  expect(ids('1')).toEqual(['0', '10', '20', '31', '50', '60', '70', '80', '90', '100'])
  expect(ids('', false, true)).toHaveLength(11)
  // 10 and 100 begin with the typed text and precede 110, which merely contains it.
  expect(ids('10')).toEqual(['10', '100', '110'])
  // Found in the official IDs: 'UK 1 7010' and 'UK 1 7011' contain 701 once blanks are dropped.
  // 'UK 1 7001' doesn't, and the next line finds nothing as it leaves official IDs out.
  expect(ids('70 1')).toEqual(['100', '110'])
  expect(ids('701', true)).toEqual([])
  expect(ids('', false, true, animalsLookup.value.slice(0, 3))).toEqual(['0', '10', '20'])
})

// A number has to point to one animal. Two that wear 12 are ambiguous, but 12 beside 012 is
// settled by the exact spelling. Leading zeros may be added, though 0000 doesn't stand for 0. On a
// phone not even an exact number matches.
it.each([
  { typed: '0042', known: ['42'], matches: true },
  { typed: '0000', known: ['0'], matches: false },
  { typed: '12', known: ['12', '12'], matches: false },
  { typed: '12', known: ['12', '012'], matches: true },
  { typed: 'A-1', known: ['a 1'], matches: true },
  { typed: '700 012', known: ['UK-100 700012'], matches: true },
  { typed: 'IE 700012', known: ['UK 100 700012', 'UK 100 800012'], matches: true },
  { typed: '9700012', known: ['UK 100 700012', 'UK 200 700012'], matches: false },
  { typed: '', known: ['12'], matches: false },
  { typed: '12', known: ['12'], phone: true, matches: false },
])('typed "$typed" names one of $known: $matches', ({ typed, known, phone, matches }) => {
  if (phone) Object.assign(layout, layoutFor(412, 915))
  // Length tells the two kinds apart: more than four characters make an official ID, fewer a
  // management ID.
  updateLookup(known.map((id, index) => animal(id.length > 4 ? { ID: `${index}`, AnimalID: id } : { ID: `${index}`, ManagementID: id })))
  expect(doesUnknownIDMatchExistingAnimal(typed)).toBe(matches)
})

it('a number that another cow wears is noticed while it is typed', () => {
  const herd = [{ ManagementID: 'A 5', AnimalID: 'UK 1' }, { ManagementID: null, AnimalID: 'UK 2' }]
  const isWorn = (number: string, besides: string): boolean => !!alsoWorn(herd, number, besides)
  // The third argument is the official ID of the cow being edited, whose own number is no clash.
  // An empty number doesn't match the cow without one, and '5' is not enough for 'A 5'.
  expect([isWorn('a5', 'UK 2'), isWorn('A5', 'UK 1'), isWorn('', 'UK 3'), isWorn('5', 'UK 2')]).toEqual([true, false, false, false])
})
