/*
 * Checks the record of a fertility scan: the status and doubts that follow from a cow's dates, the
 * days pregnant, the foetuses, and what is cleared when the result changes. Most tests enter a cow
 * with scan, change the record and compare its figures, often also after a round trip through its
 * payload. Dates are given as days before 10 April 2027, so the numbers in the input can be
 * compared directly with those expected. The herd lookup and the current client are shared state
 * and are reset before each test.
 */
import { readFileSync } from 'node:fs'
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import type { WallTime } from '@/core/dates'
import { _setRes } from '@/core/texts'
import type { AnimalRecord, BCSStats, FertilityStats } from '@/data/contract/animals'
import { clientOfTask } from '@/models/clients/current'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { blankFertility } from '@/models/clients/animalStats'
import { Client } from '@/models/clients/Client'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { blankAnimal } from '../../../../practice/demo/herds'
import { Fertility_Form } from './scanning'

const EventDate = '2027-04-10T10:30:00.0000000'
/**
 * Midnight of the day that many days before the record's; a negative number gives a later day.
 * Date.UTC carries days below 1 into earlier months, so ago(40) is 1 March. The replacement turns
 * the three decimals and the Z into seven decimals without a zone.
 */
const ago = (days: number): string => new Date(Date.UTC(2027, 3, 10 - days)).toISOString().replace('Z', '0000')

/**
 * The smallest number is the latest service, so the arguments may come in any order. At least one
 * is needed, as Math.min of nothing is Infinity, which makes no valid date.
 */
const served = (...days: number[]): Partial<FertilityStats> => ({ ServiceDates: days.map(ago), Services: days.length, LastService: ago(Math.min(...days)) })

/** A cow of the herd, and the scan that has begun on her. */
function scan(stats: Partial<FertilityStats> = {}, ID = 'C0'): Fertility_Form {
  // A second call with the same ID stands for news from the practice about the same cow, which
  // some tests use between storing and reopening.
  updateLookup([
    structuredClone<AnimalRecord>({ ...blankAnimal, ID, AnimalID: 'UK 1 700452', ManagementID: '452', FertilityStats: { ...blankFertility, ...stats } }),
  ])
  const record = new Fertility_Form({ EventDate })
  record.addAnimal(_getAnimal(ID))
  return record
}

/** What the practice gets, and a form that is opened on it again. */
const stored = (record: Fertility_Form) => JSON.parse(record.toPayload()) as Fertility_Form
/**
 * Going through JSON makes sure that nothing survives but what the payload holds.
 */
const reopened = (record: Fertility_Form) => new Fertility_Form(stored(record))

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  // Problems are compared with their English wording below, so the texts have to be loaded before
  // the tests run.
  await _setRes('en')
})

beforeEach(() => {
  vi.setSystemTime('2027-04-12')
  emptyLookup()
  // One of the cases below installs a client with its own waiting period, which must not reach the
  // next test.
  clientOfTask.client = () => null
})

it('is stored as the practice knows it, and stays so when the cow has left the herd', () => {
  const record = scan({
    ...served(61, 40),
    Calved: ago(120),
    Heat: ago(61),
    Result: '+',
    Conception: ago(61),
    LastScan: ago(20),
    Scans: [{ Date: ago(20), Multiple: ['Female', 'Male'] }],
  })
  record.DataID = 'd0'
  record.setSection('Pregnant')
  record.setMultiple(2)
  // The second foetus keeps the unknown sex, U, that setMultiple gives it.
  record.Sex[0]!.ID = 'F'
  record.addHeatDate('2027-04-08T15:30:00')
  Object.assign(record, { BCS: '2.75', Comments: 'quiet' })
  const sample = readFileSync(new URL('./scanning.sample.json', import.meta.url), 'utf8').trim()
  expect(JSON.stringify(stored(record), null, 1)).toBe(sample)

  expect(reopened(record).toPayload()).toBe(record.toPayload())
  const payload = stored(record)
  // The comparison before this had the cow in the lookup; from here the payload has to be enough.
  emptyLookup()
  expect(stored(new Fertility_Form(payload))).toEqual(payload)
})

/**
 * Expected while the last result is "+". A calving added after that scan makes the result
 * outdated, and the doubt goes.
 */
const pregnant = 'ThisCowIsRecordedAsPregnantTreatHerAllTheSame'
/**
 * The limit lies between the last two cases: a service 28 days ago raises this doubt, one 29 days
 * ago does not.
 */
const served28 = 'ThisCowWasServedLatelyTreatHerAllTheSame'
// Here calved and inseminated are dates that the user adds, in days before the record's. The
// waiting period ends on day 42 unless the holding has its own: 41 days give FreshCow, 42 do not,
// but with a VWP of 50 they still do. A newer calving restarts the count of services: with one 50
// days ago, those of 340 and 320 days ago no longer count and Services is 0, though LastService
// remains 320. One more service, 3 days ago, makes it 1.
it.each<{ cow: string; stats?: Partial<FertilityStats>; calved?: number; inseminated?: number; VWP?: number; expected: Partial<Fertility_Form> }>([
  { cow: 'within the waiting period', stats: { Calved: ago(41) }, expected: { Status: 'FreshCow', Calved: 41, Stage: 'FreshCalved' } },
  { cow: 'after it, not served', stats: { Calved: ago(42) }, expected: { Status: 'NotSeenBulling' } },
  { cow: 'after it, served', stats: { Calved: ago(42), ...served(1) }, expected: { Status: 'PDNegative', Services: 1 } },
  { cow: 'that calved at the end of a day', stats: { Calved: ago(42).replace('T00', 'T23') }, expected: { Status: 'NotSeenBulling', Calved: 42 } },
  { cow: 'whose added service the practice knows by now', stats: { Calved: ago(90), ...served(30) }, inseminated: 30, expected: { Services: 1, Served: [30] } },
  { cow: 'of a herd that waits longer', stats: { Calved: ago(42) }, VWP: 50, expected: { Status: 'FreshCow' } },
  { cow: 'that has never calved', expected: { Status: 'PDNegative', CalvedDate: '', Calved: 0, Services: 0 } },
  { cow: 'with an older calving added', stats: { Calved: ago(60), ...served(5) }, calved: 70, expected: { CalvedDate: ago(60), Services: 1 } },
  {
    cow: 'with a newer calving added',
    stats: { Calved: ago(400), ...served(340, 320) },
    calved: 50,
    expected: { CalvedDate: ago(50), LastCalvedDate: ago(400), Services: 0, LastService: 320, Status: 'NotSeenBulling' },
  },
  {
    cow: 'served since that calving',
    stats: { Calved: ago(400), ...served(340, 320) },
    calved: 50,
    inseminated: 3,
    expected: { Services: 1, LastService: 3, Status: 'PDNegative' },
  },
  {
    cow: 'served again',
    stats: { Calved: ago(90), ...served(30), LastScan: ago(10) },
    inseminated: 3,
    expected: { Services: 2, LastService: 3, ServedCow: true, Doubt: 'ServedCowProceed' },
  },
  {
    cow: 'served on the day itself',
    stats: { Calved: ago(90), ...served(30, 0), LastScan: ago(10) },
    expected: { Services: 2, LastService: 0, ServedCow: true },
  },
  { cow: 'scanned since her service', stats: { Calved: ago(90), ...served(30), LastScan: ago(10) }, expected: { LastService: 30, ServedCow: false } },
  {
    cow: 'known to be pregnant',
    stats: { Result: '+', Calved: ago(340), Conception: ago(261), ...served(261), LastScan: ago(200) },
    expected: { Doubt: pregnant },
  },
  { cow: 'that has calved since', stats: { Result: '+', Conception: ago(281), LastScan: ago(200) }, calved: 1, expected: { Doubt: null } },
  { cow: 'served too lately for a scan', stats: { Result: '-', ...served(28), LastScan: ago(0) }, expected: { Doubt: served28 } },
  { cow: 'whose last scan found her empty', stats: { Result: '-', ...served(29), LastScan: ago(0) }, expected: { Doubt: null } },
])('a cow $cow', ({ stats, calved, inseminated, VWP, expected }) => {
  if (VWP) clientOfTask.client = () => new Client({ Holdings: [{ ID: 'h', VWP }] } as never)
  const record = scan(stats)
  // A 0 would be taken as not given, so a service on the day itself has to come through stats, as
  // in served(30, 0).
  if (calved) record.addCalvedDate(ago(calved))
  if (inseminated) record.addServiceDate(ago(inseminated))
  expect(record).toMatchObject(expected)
})

it('keeps its status when it is opened again, until her dates change', () => {
  const record = scan({ Calved: ago(30) })
  record.setSection('NotPregnant')
  const payload = stored(record)
  // The practice has since learned of another calving. The reopened record shows its 90 days but
  // keeps the stored status, until an added service makes it work out the status anew.
  scan({ Calved: ago(90) })
  const again = new Fertility_Form(payload)
  expect(again).toMatchObject({ Status: 'FreshCow', Calved: 90 })
  again.addServiceDate(ago(20))
  expect(again.Status).toBe('PDNegative')
})

it('tells of its day alone when it is corrected later', () => {
  // The other statistics of the cow are carried over. Without an argument she is not dried off,
  // and dried(-19) dries her off on 29 April, after the record's day.
  const dried = (days?: number) =>
    updateLookup([{ ..._getAnimal('C0')!, BCSStats: { Calved: ago(200), DryOff: days === undefined ? null : ago(days) } as BCSStats }])
  const record = scan({ Calved: ago(200), ...served(100) })
  dried()
  record.addServiceDate(ago(230))
  const payload = stored(record)
  // One service since she calved; the one that was added came before.
  expect(payload).toMatchObject({ Services: 1, Stage: 'StaleCow', DryDate: '' })
  // She was still in milk on the day of the scan, so this drying off must change neither the stage
  // nor DryDate.
  dried(-19)
  expect(stored(new Fertility_Form(payload))).toMatchObject({ Services: 1, Stage: 'StaleCow', DryDate: '' })
  emptyLookup()
  expect(stored(new Fertility_Form(payload)).Services).toBe(1)
})

it('takes the earlier calving where the practice knows a wrong one', () => {
  const record = scan({ Calved: ago(60) })
  record.addCalvedDate(ago(70))
  // An added calving that is older than the official one does not count by itself. This call makes
  // it count, also after reopening, until the date is removed.
  record.useAsLastCalved(ago(70))
  expect([record.Calved, reopened(record).Calved]).toEqual([70, 70])
  record.removeFromCalvingDates(ago(70))
  expect(record.Calved).toBe(60)
})

it('steps back from the last service to earlier ones, and begins again', () => {
  const record = scan(served(51, 30, 330, 80))
  record.setSection('Pregnant')
  const steps = Array.from({ length: 4 }, () => {
    // Read before the tap, because useServiceDate moves on to the service after it.
    const offered = record.NextService
    record.useServiceDate()
    return [offered, record.Days]
  })
  // The latest service comes first, whatever the order of entry. The one 330 days ago, beyond the
  // 300 days that a record accepts, is not offered, so the fourth tap returns to 30.
  expect(steps).toEqual([[30, 30], [51, 51], [80, 80], [30, 30]])

  // Another cow's service says nothing of this one; what was typed is the vet's.
  scan(served(44), 'C1')
  record.addAnimal(_getAnimal('C1'))
  expect(record.Days).toBe(0)
  record.setDuration(7, 'weeks')
  record.addAnimal(_getAnimal('C0'))
  // The 7 weeks that were typed stay 49 days although the cow has changed, whereas the days taken
  // from a service fell to 0 with the change before.
  expect(record.Days).toBe(49)
})

it('counts the days pregnant anew on another day, unless the vet has estimated them', () => {
  const record = scan(served(51, 30))
  record.setSection('Pregnant')
  record.useServiceDate()
  const on = (scanned: Fertility_Form, day: WallTime): number => {
    scanned.moveTo(day)
    return scanned.Days
  }
  // A day before the service is a mistake that the next tap corrects.
  expect([on(record, ago(7)), on(record, ago(40)), record.problems().Days !== undefined, on(record, ago(5))]).toEqual([23, -10, true, 25])
  expect(on(reopened(record), ago(0))).toBe(30)
  record.setDuration(33)
  // Typed days no longer depend on a service, so moving the record leaves them at 33.
  expect(on(record, ago(0))).toBe(33)

  const known = scan({ Result: '+', Conception: ago(61) })
  known.setSection('Pregnant')
  // The practice's conception counts like a service: 61 days, and 2 more on 12 April.
  expect(on(known, ago(-2))).toBe(63)
})

it('keeps the days pregnant, whatever unit shows them, until a number is typed', () => {
  const record = scan(served(100, 40))
  record.setSection('Pregnant')
  record.useServiceDate()
  record.useServiceDate()
  const looks = (['weeks', 'months', 'weeks'] as const).map((unit) => {
    record.setUnit(unit)
    return [record.PregnantDuration, record.Days, reopened(record).Days, reopened(record).PregnantDurationType]
  })
  // Only the number shown is rounded. If 14 weeks were turned back into days, the 100 would become
  // 98, which is why Days is checked for each unit and again after reopening.
  expect(looks).toEqual([[14, 100, 100, 'weeks'], [3, 100, 100, 'months'], [14, 100, 100, 'weeks']])
  // They are still counted from her service.
  record.moveTo(ago(3))
  // 97 days are 13.9 weeks and still show as 14, so weeks are rounded to the nearest and not cut
  // off.
  expect([record.Days, record.PregnantDuration]).toEqual([97, 14])
  record.setDuration(14, 'weeks')
  record.setUnit('days')
  // Typing the same 14 weeks replaces the 97 days that were counted with 14 * 7 = 98.
  expect(record.PregnantDuration).toBe(98)
})

// Both limits are inclusive: 10 and 300 days pass, while 9 days and 43 weeks, which are 301, do
// not. An empty or unreadable number counts as 0 days. Months follow the calendar back from the
// record's day.
it.each<[count: number | '', unit: 'days' | 'weeks' | 'months', days: number, problem?: string]>([
  ['', 'days', 0, 'Minimum 10 days Pregnant'],
  [NaN, 'days', 0, 'Minimum 10 days Pregnant'],
  [9, 'days', 9, 'Minimum 10 days Pregnant'],
  [10, 'days', 10],
  [300, 'days', 300],
  [43, 'weeks', 301, 'Maximum 300 days Pregnant'],
  // From 10 February.
  [2, 'months', 59],
])('%s %s are %i days', (count, unit, days, problem) => {
  const record = scan()
  record.setSection('Pregnant')
  record.setDuration(count, unit)
  expect([record.Days, record.problems().Days, reopened(record).Days]).toEqual([days, problem, days])
  // The limits hold only for a pregnant cow, so even a count that was refused no longer matters.
  record.setSection('NotPregnant')
  expect(record.ValidityCheck()).toBe(true)
})

it('keeps the foetuses in order, and their number', () => {
  const record = scan()
  record.setSection('Pregnant')
  const sexes = (count: number | 'N/A') => {
    record.setMultiple(count)
    return record.Sex.map(({ ID }) => ID).join('')
  }
  record.Sex[0]!.ID = 'M'
  // Each call works on what the one before has left: a higher number appends U, a lower one cuts
  // off the end, and N/A empties the list, so the M is gone when one foetus is asked for again.
  expect([sexes(3), sexes(2), sexes('N/A'), sexes(1)]).toEqual(['MUU', 'MU', '', 'U'])
  record.Sex = [{ ID: 'F' }, { ID: 'M' }, { ID: 'U' }]
  expect(reopened(record).Sex.map(({ ID }) => ID)).toEqual(['F', 'M', 'U'])
})

it('clears the details of a result that was wrong, and tells before whether any were entered', () => {
  const record = scan({ Result: '+', Conception: ago(61) })
  record.setSection('Pregnant')
  // The 61 days come from the known conception and nobody entered them, so nothing would be lost.
  // Once 40 is typed, something would be.
  expect([record.Days, record.isLostWith('NotPregnant')]).toEqual([61, false])
  record.setDuration(40)
  expect(record.isLostWith('NotPregnant')).toBe(true)

  record.setSection('NotPregnant')
  Object.assign(record, { LeftOvaryIDs: ['o1'], LeftOvaryNames: ['Follicle'], TreatmentProtocolIDs: ['p1'], Protocols: [{ ID: 'p1' }], Comments: 'thin' })
  // These cows are examined in the same way.
  expect(record.isLostWith('FreshCow')).toBe(false)
  record.setSection('FreshCow')
  record.setSampleType('Blood')
  // The sample type goes with FreshCow alone, so now even the change to NotPregnant would lose
  // something, while the findings on the ovaries are kept between the two.
  expect([record.Status, record.LeftOvaryIDs, record.isLostWith('NotPregnant'), record.isLostWith('Pregnant')]).toEqual(['FreshCow', ['o1'], true, true])
  record.setSection('Pregnant')
  // The typed 40 days are gone and the 61 from the conception are back. Emptied ID and name lists
  // are stored as [null], but Protocols as an empty list. Comments belong to no single result and
  // stay.
  expect(stored(record)).toMatchObject({
    Pregnant: true,
    NotScanned: true,
    NotScannedType: 'FreshCow',
    Status: 'FreshCow',
    Days: 61,
    LeftOvaryIDs: [null],
    LeftOvaryNames: [null],
    TreatmentProtocolIDs: [null],
    Protocols: [],
    SampleType: null,
    Comments: 'thin',
  })
})
