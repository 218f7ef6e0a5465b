/*
 * Checks what becomes of laboratory results once they are stored: how organisms are tapped and
 * read, when a treatment counts, which result holds it, and which laboratory gets which sample.
 * The results come from one helper with an animal's defaults, and each test overrides only what it
 * is about. Texts depend on the language that is set, which is shared by all tests here.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { emptyGuid } from '@/core/ids'
import { _setRes } from '@/core/texts'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { dataEntry } from '../tasks/DataEntry'
import { applicationsOf } from '../treatments/treating'
import type { LabResult, LabTreatment, RequestedTest } from './case'
import { blankResult, resultLines, toggled } from './plate'
import { samplesFor, submissionsOf } from './submissions'
import { heirOf, resultToTreat, treatingOfResult, treatmentText } from './treatment'

beforeAll(() => {
  usePlatform(scriptedPlatform())
})
// The first test leaves German behind, and the texts expected further down are English.
beforeEach(() => _setRes('en'))

/**
 * A course of 5 ml every 8 hours for 2 days is 48 / 8 = 6 doses, 30 ml in all.
 */
const meloxicam: LabTreatment = {
  Product: { value: 'Meloxicam', data: 'M' },
  Quantity: '5',
  Units: 'ml',
  UnitID: 'ML',
  Route: 'Subcutaneous',
  RouteID: 'SC',
  WithdrawalMeat: '15',
  WithdrawalMilk: '120',
  Course: true,
  Course_Every: '8',
  Course_Every_Duration: 'Hours',
  Course_For: '2',
  Course_For_Duration: 'Days',
}

/**
 * The fields come last, so a test can replace any default, even the animal. Without a test, the
 * result is a free text and not a plate.
 */
const sample = (DataID: string, fields: Partial<LabResult> = {}): LabResult =>
  ({ DataID, UID: 'COW', ID: 'UK 1', IsPooled: false, SampleID: DataID, ...blankResult(undefined), ...fields }) as LabResult

test('an organism is the same in every language, and never stands beside No Growth', async () => {
  const coli = toggled([], 'EColi')
  expect(toggled(coli, 'NoGrowth')).toEqual(['No Growth'])
  await _setRes('de')
  // The stored name is English and the reader's language German: it is still known as No Growth
  // and gives way.
  expect(toggled(['No Growth'], 'EColi')).toEqual(['E. coli'])
  expect(toggled(coli, 'EColi'), 'tapped again').toEqual([])
  // An unknown name stays as it is, and an empty sector gets no line.
  expect(resultLines({ Sector1: ['No Growth'], Sector2: ['Something new'], Sector3: [] })).toEqual(['Sektor 1: Kein Wachstum', 'Sektor 2: Something new'])
})

test('a treatment counts from its own time, older ones from when they were saved, and never for a pool', () => {
  const given = (Treatment: LabTreatment, fields: Partial<LabResult> = {}) => {
    const payload = sample('R', { Treatment, ...fields })
    return treatingOfResult(dataEntry(39, { UID: 'COW', ID: 'UK 1', Row: 1, toPayload: () => JSON.stringify(payload) })).flatMap(applicationsOf).map((
      { time, totalQuantity, WithdrawalMilk },
    ) => [time.slice(0, 16), totalQuantity, WithdrawalMilk])
  }
  // The time of the treatment wins over the later one at which it was saved. The whole course is
  // one application with its total.
  expect(given({ ...meloxicam, EventDate: '2027-01-06T09:00:00.0000000', DateModified: '2027-01-07T10:00:00.0000000' })).toEqual([[
    '2027-01-06T09:00',
    30,
    120,
  ]])
  expect(given({ ...meloxicam, DateModified: '2027-01-07T10:00:00.0000000' })).toEqual([['2027-01-07T10:00', 30, 120]])
  expect(given(meloxicam, { IsPooled: true })).toEqual([])
  expect(given({ ...meloxicam, Product: 'typed' }), 'no product of the list').toEqual([])
  expect(given({ IsProtocol: true, Protocols: [{ Type: '', Protocol: '' }] })).toEqual([])
})

test('the farmer reads how an animal is treated', () => {
  mapLibrary(staticData.Units, [{ ID: 'ML', Name: 'ml' }])
  expect(treatmentText(meloxicam)).toBe(
    'Meloxicam (Qty: 5 ml, Route: Subcutaneous, Withdrawal: Meat Withdrawal 15 (Days) Milk Withdrawal 120 (Hours), Course: Every 8 hours for 2 days)',
  )
})

test('the treatment of a deleted result goes to another one of the same animal alone', () => {
  const treated = sample('1', { Treatment: meloxicam })
  const others = [sample('2', { UID: 'OTHER' }), sample('3', { Treatment: meloxicam }), sample('4')]
  // Result 2 is of another animal and 3 has a treatment of its own, which leaves 4.
  expect(heirOf([treated, ...others], treated)).toEqual({ ...others[2], Treatment: meloxicam })
  // The treatment lies with one result of the animal, so asking for another one leads to it.
  expect(resultToTreat([others[2]!, treated], others[2]!)).toBe(treated)
  const unknown = { UID: emptyGuid(), ID: '12' }
  // Unknown animals share the empty ID, so what was typed decides: 12 goes to 12, not to 13.
  expect(heirOf([sample('5', { ...unknown, ID: '13' }), sample('6', unknown)], sample('7', { ...unknown, Treatment: meloxicam }))?.DataID).toBe('6')
  expect(heirOf([sample('8')], sample('9')), 'nothing to hand on').toBeUndefined()
})

test('each laboratory gets the samples of its tests, also of those that were asked for anew', () => {
  const request = (ID: string, name: string, lab?: string): RequestedTest => ({
    ID,
    Sample: { ID: 'MILK', Name: 'Milk' },
    Category: { ID: 'B', Name: 'B' },
    Test: { ID: name, Name: name },
    Lab: lab ? { ID: lab, Name: lab } : undefined,
    SampleID: '',
    IsChecked: true,
  })
  // Hill and hill are one laboratory, named as in its first request. PCR has none and so belongs
  // to no submission.
  const Tests = [request('a', 'CULTURE', 'Hill'), request('b', 'CELLS', 'River'), request('c', 'SPORES', 'hill'), request('d', 'PCR')]
  const taken = (DataID: string, TestID: string, name: string) =>
    sample(DataID, { TestID, Sample: { ID: 'milk', Name: '' }, Category: { ID: 'b', Name: '' }, Test: { ID: name, Name: name } })
  // Result 1 finds its request whatever the case of the ID. The request of 3 and 4 is gone, so
  // they go by sample, category and test: 3 to CULTURE at Hill, 4 to PCR, which no laboratory
  // gets.
  const results = [
    taken('1', 'A', 'CULTURE'),
    taken('2', 'b', 'CELLS'),
    taken('3', 'deleted', 'culture'),
    taken('4', 'deleted', 'PCR'),
    taken('5', 'c', 'SPORES'),
  ]
  expect(submissionsOf({ Tests }).map((one) => [one.lab.Name, samplesFor(results, { Tests }, one).map(({ DataID }) => DataID)])).toEqual([
    ['Hill', ['1', '3', '5']],
    ['River', ['2']],
  ])
})
