/*
 * Checks how a body condition record is stored, reopened, dated and judged as untouched or valid.
 * Cows enter the shared herd lookup, and the record must work from there, or from its own payload
 * once the herd no longer has the cow. The lookup outlives a test, so it is emptied before each
 * one, and the clock stands two days after the record's day.
 */
import { readFileSync } from 'node:fs'
import { beforeEach, expect, it, vi } from 'vitest'
import { emptyGuid } from '@/core/ids'
import type { AnimalRecord, BCSStats } from '@/data/contract/animals'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { blankAnimal } from '../../../../practice/demo/herds'
import { BCS_Form } from './bodyCondition'

const on = (day: string): string => `${day}T00:00:00.0000000`
const EventDate = on('2027-04-10')

/**
 * Null enters a cow without statistics, while {} enters statistics whose dates are all null. The
 * cases below tell them apart: LastCalvedDate is '' for the first and null for the second.
 */
function enterCow(stats: Partial<BCSStats> | null): void {
  const BCSStats = stats
    && {
      Scores: [],
      AllBackFat: [],
      LatestScores: [{ Date: on('2027-02-01'), Score: 3, Variance: null, Source: '' }],
      Calved: null,
      DryOff: null,
      PredictedCalving: null,
      ...stats,
    }
  updateLookup([
    structuredClone<AnimalRecord>({ ...blankAnimal, ID: 'C0', AnimalID: 'UK 1 700452', ManagementID: '452', ManagementGroup: 'Milkers', BCSStats }),
  ])
}

beforeEach(() => {
  vi.setSystemTime('2027-04-12')
  emptyLookup()
})

it('is stored as the practice knows it, and stays so when its cow has left the herd', () => {
  enterCow({ Calved: on('2027-02-01'), DryOff: on('2026-12-01') })
  const record = new BCS_Form({ EventDate })
  // The lower-case ID must find the cow that was entered as C0.
  record.addAnimal(_getAnimal('c0'))
  record.addCalvedDate('2027-04-01T15:30:00')
  Object.assign(record, { Score: '2.75', Comments: 'thin' })
  const sample = readFileSync(new URL('./bodyCondition.sample.json', import.meta.url), 'utf8').trim()
  const stored = record.toPayload()
  expect(JSON.stringify(JSON.parse(stored), null, 1)).toBe(sample)

  // Now the payload is the only source left, and it must give the same text again, character for
  // character.
  emptyLookup()
  expect(new BCS_Form(JSON.parse(stored) as object).toPayload()).toBe(stored)
})

// An added calving counts only if it is later than the official one: 1 January loses to 1
// February, which is 68 days before 10 April. One on 1 April wins with 9 days, and as it follows
// the drying off of 20 January, DryOff is empty.
it.each([
  {
    dates: 'added before the official calving',
    stats: { Calved: on('2027-02-01') },
    calved: '2027-01-01',
    expected: { CalvedDate: on('2027-02-01'), Calved: 68, Stage: 'Peak Lactation' },
  },
  {
    dates: 'added after the official drying off',
    stats: { Calved: on('2026-02-01'), DryOff: on('2027-01-20') },
    calved: '2027-04-01',
    expected: { Calved: 9, DryDate: on('2027-01-20'), DryOff: '', Stage: 'Fresh Calved' },
  },
  { dates: 'of a drying off added', stats: { Calved: on('2026-04-01') }, dry: '2027-04-01', expected: { LastDryDate: null, DryOff: 9, Stage: 'Far off Dry' } },
  { dates: 'none, but statistics', stats: {}, expected: { LastCalvedDate: null, CalvedDate: '', Calved: '', DryOff: '', Stage: 'Unknown' } },
  {
    dates: 'of a cow without statistics',
    stats: null,
    calved: '2027-04-01',
    expected: { LastCalvedDate: '', LastDryDate: '', Calved: 9, Stage: 'Fresh Calved' },
  },
])('works with dates $dates', ({ stats, calved, dry, expected }) => {
  const record = new BCS_Form({ EventDate }).takeOver('c0', null)
  if (calved) record.addCalvedDate(calved)
  if (dry) record.addDryDate(dry)
  // The herd may arrive after the form has opened.
  enterCow(stats)
  expect(record).toMatchObject(expected)
})

it('is untouched until something is entered that would be lost', () => {
  enterCow({})
  const started = () => new BCS_Form({ EventDate }).takeOver('C0', 'UK 1 700452')
  // The default is evaluated at each call, so a change starts from a fresh record unless another
  // is given. The pair is isDefault, then ValidityCheck.
  const after = (change: (record: BCS_Form) => void, record = started()): boolean[] => {
    change(record)
    return [record.isDefault(), record.ValidityCheck()]
  }
  expect(after(() => {})).toEqual([true, true])
  // Choosing the same cow by hand counts as an entry, though taking her over did not.
  expect(after((record) => record.addAnimal(_getAnimal('C0')))).toEqual([false, true])
  expect(after((record) => record.addDryDate(EventDate))).toEqual([false, true])
  expect(after((record) => record.addAnimal(null))).toEqual([true, false])
  expect(after((record) => (record.Comments = 'thin'), new BCS_Form({ EventDate }))).toEqual([false, false])

  const unknown = started()
  unknown.addAnimal(null, '9999')
  expect(JSON.parse(unknown.toPayload())).toMatchObject({ UID: emptyGuid(), ID: '9999', ManagementID: '', LastCalvedDate: '' })
  expect(unknown.toPayload()).not.toContain('"Animal":')
})
