/*
 * Checks how a back fat measurement is scored, drawn among earlier ones and stored. `enterCow`
 * puts one cow into the shared lookup, and `measure` makes a record for her from there, so it has
 * to be called second. Her dates are counted back from the day of the measurement, which makes the
 * numbers in the cases days in milk.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { WallTime } from '@/core/dates'
import { _setRes } from '@/core/texts'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { blankAnimal } from '../../../../practice/demo/herds'
import { BackFat, type Measurement, type Totals } from './backFat'

const EventDate = '2027-04-10T00:00:00.0000000'
/**
 * Months count from 0 in `Date.UTC`, so 3 is April. A day below 1 rolls back into earlier months:
 * `ago(45)` is 24 February. A negative count gives a day after the measurement. Replacing the "Z"
 * turns ".000Z" into ".0000000", the form of `EventDate`.
 */
const ago = (days: number): WallTime => new Date(Date.UTC(2027, 3, 10 - days)).toISOString().replace('Z', '0000')

/**
 * Null stands for a cow that never calved. `scanned` is spread last, so it can replace the
 * defaults before it.
 */
function enterCow(calved: number | null, measured: Measurement[] = [], scanned = {}): void {
  const FertilityStats = { Calved: calved === null ? null : ago(calved), ServiceDates: [], Services: 0, ...scanned } as never
  updateLookup([{
    ...structuredClone(blankAnimal),
    ID: 'C0',
    AnimalID: 'UK 1',
    ManagementID: '1',
    FertilityStats,
    BCSStats: { Scores: [], AllBackFat: [], LatestScores: [], BackFat: measured, DryOff: null, PredictedCalving: null },
  }])
}

function measure(Result: string, totals?: () => Totals): BackFat {
  const record = new BackFat({}, totals)
  record.EventDate = EventDate
  record.addAnimal(_getAnimal('C0'))
  record.Result = Result
  return record
}

beforeEach(() => {
  usePlatform(scriptedPlatform())
  vi.setSystemTime('2027-04-12')
  emptyLookup()
})

// At 110 days, 11.25 and 11.26 lie on either side of the lower limit. Without a calving,
// `LastCalved` is 0 and she is judged as on day 0. No number, a negative one, or a day outside the
// scored range gives null.
it.each<[calved: number | null, result: string, score: string | null]>([
  [110, '11.26', 'TARGET'],
  [110, '11.25', 'BELOW'],
  [110, '13.27', 'ABOVE'],
  [null, '15', 'BELOW'],
  [null, '16', 'TARGET'],
  [110, '', null],
  [110, 'abc', null],
  [110, '-1', null],
  [360, '16', null],
  [-3, '16', null],
])('%s days after calving, "%s" mm is %s', (calved, result, score) => {
  enterCow(calved)
  expect(measure(result).Score).toBe(score)
})

it('stores a pregnancy by its days, with twins too', () => {
  // The two calves in `Multiple` must not show in the result, which is only the sign and the days
  // since conception.
  enterCow(110, [], { Result: '+', Conception: ago(45), Scans: [{ Multiple: ['Female', 'Male'] }] })
  expect(measure('12').ScanResult).toBe('+45')
})

it('says in every language alike that there was no scan', async () => {
  await _setRes('de')
  enterCow(110)
  expect(measure('12')).toMatchObject({ ScanResult: 'N/A', LastProtocol: 'N/A' })
})

it('draws a new measurement among the earlier ones, and takes it away with its number', () => {
  // Given out of order, to show that the record sorts them itself.
  enterCow(110, [{ DIM: 150, Score: 12 }, { DIM: 20, Score: 15 }])
  const record = measure('11.5')
  const days = () => record.Measurements.map(({ DIM }) => DIM)
  expect(days()).toEqual([20, 110, 150])
  // An empty result makes `Depth` NaN, and NaN >= 0 is false, so the point at day 110 goes.
  record.Result = ''
  expect(days()).toEqual([20, 150])
})

it('keeps its score when a remark is corrected after the cow has calved again, and the cows counted before her', () => {
  enterCow(110)
  const [{ toPayload }] = measure('12', () => ({ Below: 1, Target: 2, Above: 0 })).forEachAnimal() as [BackFat]
  const stored = JSON.parse(toPayload()) as BackFat
  expect(stored).toMatchObject({ LastCalved: 110, Score: 'TARGET', Stage: 'PeakLactation', Below: 1, Target: 2, Above: 0 })
  expect(stored.Animal).toBeUndefined()

  // She now calves on 11 April, the day after the measurement, so the stored figures have to be
  // kept instead of worked out anew.
  enterCow(-1)
  // The stored `Below` is set, so the constructor ignores this callback and the nines must not
  // turn up.
  const again = new BackFat(stored, () => ({ Below: 9, Target: 9, Above: 9 }))
  again.Comments = 'thin'
  expect(JSON.parse(again.forEachAnimal()[0]!.toPayload())).toEqual({ ...stored, Comments: 'thin' })
})
