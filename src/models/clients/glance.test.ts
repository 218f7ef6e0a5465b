/*
 * Holds what glance.ts says of an animal against cows made up for each case, with a fixed clock
 * and English texts. A case names the fields that matter; animal lays them over a blank record and
 * passes it through addFlatAnimalStats, and the functions under test turn that into figures or
 * events. Dates are written as days back from the fixed clock, so the expected numbers can be
 * worked out from the case itself.
 */
import { beforeAll, expect, it, vi } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import { _setRes } from '@/core/texts'
import type { AnimalRecord, FertilityStats } from '@/data/contract/animals'
import { blankAnimal } from '../../../practice/demo/herds'
import { addFlatAnimalStats } from './animalStats'
import { dosingFigures, figuresOf, lastFigures, latestEvents } from './glance'

// Set while the module loads, not in a hook, because the it.each tables call ago as soon as they
// are read. At 10:00, ago(0) gives 23:00 of the same day: later than now, yet still today.
vi.setSystemTime(new Date('2027-01-05T10:00'))
beforeAll(() => _setRes('en'))

/** Late in the evening: a day counted in hours would show. */
const ago = (days: number): string => localText(dayjs().startOf('day').subtract(days, 'day').add(23, 'hour'))
/**
 * The spread copies one level; structuredClone keeps the nested parts of the shared blankAnimal
 * from being changed by one case for the next.
 */
const animal = (fields: Partial<AnimalRecord>) => addFlatAnimalStats(structuredClone({ ...blankAnimal, ...fields }))
const limits = { AGP: 282, SCC_Threshold: 200 }

// Days of pregnancy go on from the scan: 33 then and 57 since make 90; for the dry cow, 35 and 200
// make 235. A service counts if it is later than scan and calving: 12 days ago beats a scan 20
// days ago, but 290 lies before the calving 8 days ago.
it.each<[state: string, breeding: Partial<FertilityStats>, figures: string[]]>([
  ['in milk and pregnant', { Calved: ago(200), LastService: ago(90), LastScan: ago(57), Result: '+', DaysPregnant: 33, Conception: ago(90) }, [
    '200 days',
    '90 days',
  ]],
  ['pregnant by a number that came as a text', { Calved: ago(200), LastScan: ago(57), Result: '+', DaysPregnant: '33' as never, Conception: ago(90) }, [
    '200 days',
    '90 days',
  ]],
  ['dry', { Calved: ago(330), DryOff: ago(1), LastScan: ago(200), Result: '+', DaysPregnant: 35 }, ['1 day', '235 days']],
  ['served again after an empty scan', { Calved: ago(120), LastService: ago(12), LastScan: ago(20), Result: '-' }, ['120 days', '12 days']],
  ['empty at the last scan', { Calved: ago(120), LastService: ago(50), LastScan: ago(17), Result: '-' }, ['120 days', 'Not pregnant']],
  ['to be scanned again', { Calved: ago(120), LastService: ago(50), LastScan: ago(17), Result: '-', RecheckRequired: true }, ['120 days', 'Recheck Required']],
  ['freshly calved, of which the last service is still known', { Calved: ago(8), LastService: ago(290) }, ['8 days', 'Not served']],
  ['freshly calved', { Calved: ago(8), DryOff: ago(64) }, ['8 days', 'Not served']],
])(
  'a cow that is %s says so',
  (_, breeding, figures) => expect(figuresOf(animal({ FertilityStats: breeding as FertilityStats }), limits).map(({ figure }) => figure)).toEqual(figures),
)

// With no days and no conception to count from, the word becomes the figure and the scan its
// caption. toMatchObject passes over look, but still wants exactly one entry.
it('says once that a cow is pregnant whose days nobody knows', () => {
  const scanned = { LastScan: ago(17), Result: '+', DaysPregnant: 0 } as FertilityStats
  expect(figuresOf(animal({ FertilityStats: scanned }), limits)).toMatchObject([{ figure: 'Pregnant', caption: 'Scanned 17 days ago' }])
})

it.each<[cow: string, stats: Partial<FertilityStats> | null, score: number, figures: string[]]>([
  ['nobody has told anything of', null, 0, ['–', '–', '–', '–', '–', '–', '–', '–', '–']],
  [
    'pregnant',
    { Calved: ago(150), LastService: ago(61), Services: 2, Heat: ago(61), LastScan: ago(0), Result: '+', Conception: ago(61), DryOff: ago(210) },
    2.5,
    ['150 days', '61 days', '2', '61 days', 'Today', '+61', '2.50', '612 kg', '210 days'],
  ],
  ['empty', { Calved: ago(150), LastScan: ago(3), Result: '-' }, 3, ['150 days', '–', '–', '–', '3 days', 'Not pregnant', '3.00', '612 kg', '–']],
])('nine figures stand beside a cow that is %s', (_cow, stats, LastBCSScore, figures) => {
  // Zero stands for a score or weight that was never recorded and must come out as a dash, not as
  // 0.00 or 0 kg.
  const known = { FertilityStats: stats as FertilityStats | null, LastBCSScore, LastWeight: stats ? 612 : 0 }
  expect(lastFigures(known, localText()).map(([, figure]) => figure)).toEqual(figures)
})

const treatment = (days: number, Treatment: string) =>
  ({ StartDate: ago(days), Treatment, TreatmentReason: '', Confirmed: days === 0 }) as AnimalRecord['Treatments'][number]

// Calcium, 8 days ago, is out of the week. Meloxicam is known from 5 days ago and given again
// today: the later dose wins. Oxytocin is due tomorrow, so givenOn yields no time for it and it
// drops out.
it('tells whoever treats her what she has had in the last week, each medicine once', () => {
  const Treatments = [treatment(8, 'Calcium'), treatment(3, 'Cloxacillin'), treatment(5, 'Meloxicam'), treatment(-1, 'Oxytocin')]
  const figures = dosingFigures(animal({ Treatments }), limits, [{ name: 'Meloxicam', time: localText() }])
  expect(figures.map(({ figure, caption }) => [figure, caption])).toEqual([['Meloxicam', 'today'], ['Cloxacillin', '3 days ago']])
})

it('shows the latest events first, and none that are only planned', () => {
  const events = latestEvents(animal({
    Treatments: [treatment(40, 'Old'), treatment(-1, 'Planned'), treatment(0, 'Today')],
    Notes: [{ Date: ago(3), Notes: 'Kicks', Source: '', DataEntryTypeID: null }],
    LamenessScores: [{
      ScoreDate: ago(5),
      Initials: '',
      CowComment: 'Calm',
      Source: '',
      LamenessScoreLimbs: [{ Limb: 'BL', Recheck: null, LamenessAreas: [{ Name: 'Sole', Diagnoses: [{ Name: 'Ulcer', Score: '2' }], Treatments: [] }] }],
    }],
  }))
  // Notes are gathered after hoof trimmings, so 'Kicks' in second place proves the sorting by
  // date. Age alone excludes nothing: the treatment of 40 days ago stays while there are fewer
  // than six events.
  expect(events.map(({ text, detail }) => [text, detail])).toEqual([['Today', ''], ['Kicks', ''], ['Hoof Trimming', 'Ulcer (Back Left), Calm'], ['Old', '']])
})
