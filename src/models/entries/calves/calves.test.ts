/*
 * Runs both calf forms through the life of a record: a calf is put into the lookup, a record is
 * made for it on a day, values are entered, and the record is written and often opened again.
 * Platform, texts and diagnoses are set up once. The lookup is emptied before each test, so a test
 * has to add the calves it needs. Unless a test says otherwise, calves are born on 1 March and
 * recorded on 10 May, 70 days later.
 */
import { readFileSync } from 'node:fs'
import { beforeAll, beforeEach, expect, it } from 'vitest'
import { Draft } from '@/core/model'
import { _setRes, res } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { blankAnimal } from '../../../../practice/demo/herds'
import type { CalfForm } from './calfForm'
import { CalfHealth } from './calfHealth'
import { CH_COLOSTRUM, CH_PROTEIN, CH_ZST } from './bloodTests'
import { CalfWatch } from './calfWatch'
import { BF_CALVING } from '../breeding/calving'

const on = (day: string): string => `2027-${day}T00:00:00.0000000`
const born = on('03-01')
const weighing = (day: string, Weight: number, Stage = '') => ({ WeighDate: on(day), Weight, Height: null, Stage, Note: '', Source: '' })

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // 388 is also the ID under which an older record's 'Pneumonia' is expected to turn up in the
  // last test.
  mapLibrary(staticData.Diagnoses_CalfHealth, [{ ID: '389', Name: 'Scour' }, { ID: '388', Name: 'Pneumonia' }])
})

beforeEach(() => emptyLookup())

function calf(ID: string, HeightWeights: AnimalRecord['HeightWeights'] = []): void {
  // The clone keeps tests from changing blankAnimal, or the weighings passed in, through the
  // animal in the lookup.
  updateLookup([structuredClone<AnimalRecord>({ ...blankAnimal, ID, AnimalID: `UK 1 ${ID}`, ManagementID: ID, DOB: born, HeightWeights })])
}

/** The record of a calf on a day. */
function recordOf<Form extends CalfForm>(Kind: new(payload?: object) => Form, ID: string, day = '05-10'): Form {
  const record = new Kind()
  // The day goes first, because weighings later than it are left out when the animal is added.
  record.moveTo(on(day))
  record.addAnimal(_getAnimal(ID))
  return record
}

/**
 * Sends a record through its stored text and builds a new one of the same class from it.
 */
const reopened = <Form extends CalfForm>(record: Form): Form =>
  new (record.constructor as new(payload: object) => Form)(JSON.parse(record.toPayload()) as object)

it('tells how a calf has grown', () => {
  calf('1', [weighing('03-08', 47)])
  const health = recordOf(CalfHealth, '1')
  const watch = recordOf(CalfWatch, '1')
  // A single weight gives no gain, and a weight known from the list doesn't make the weighing part
  // count as filled in.
  expect([health.DLWG, watch.DLWG, health.HW.isBlank(), watch.HW.isBlank()]).toEqual([null, null, true, true])
  health.HW.NewWeighings[0]!.Weight = '82'
  watch.HW.Weight = '82'
  // Calf health puts the listed 47 kg at birth, so 35 kg in 70 days make 0.50. Calf watch reckons
  // from the weighing of 8 March: 35 kg in 63 days make 0.56.
  expect([health, watch].map(({ First, Last, DLWG }) => [First, Last, DLWG])).toEqual([[47, 82, '0.50'], [47, 82, '0.56']])

  calf('2')
  const weighed = recordOf(CalfHealth, '2')
  weighed.HW.BirthWeight = '40'
  weighed.HW.NewWeighings[0]!.Weight = '82'
  const corrected = reopened(weighed)
  corrected.HW.NewWeighings[0]!.Weight = '84'
  // From 40 to 82 kg in 70 days is 0.60; corrected to 84 kg it is 44 / 70, or 0.63.
  expect([weighed.DLWG, corrected.DLWG]).toEqual(['0.60', '0.63'])

  // The practice has sent the weighing back before it is corrected.
  calf('1', [weighing('03-08', 47), weighing('05-10', 82)])
  const again = reopened(watch)
  again.HW.Weight = '84'
  // The corrected 84 has to win over the 82 listed for the same day: 37 / 63 is 0.59, whereas 82
  // would still give 0.56.
  expect(again.DLWG).toBe('0.59')
})

it('knows nothing of what was weighed after its day', () => {
  calf('1', [weighing('03-08', 47)])
  const records = [recordOf(CalfHealth, '1', '04-20'), recordOf(CalfWatch, '1', '04-20')]
  // The weighing of 10 May arrives after both records were made for 20 April.
  calf('1', [weighing('03-08', 47), weighing('05-10', 82)])
  // The heaviest weight on the curve gives it away: it would be 82 if the later weighing had come
  // in.
  const weights = records.map((record) => Math.max(...reopened(record).HW.Curve.map(({ Weight }) => Number(Weight))))
  expect(weights).toEqual([47, 47])
})

it('leaves what the herd’s list knows with its calf, and takes along what was typed', () => {
  calf('1', [weighing('03-08', 47)])
  calf('2')
  for (const record of [recordOf(CalfHealth, '1'), recordOf(CalfWatch, '1')]) {
    // The weighing of 8 March, seven days after birth, serves as the birth weight.
    expect(record.HW.BirthWeight).toBe('47')
    record.addAnimal(_getAnimal('2'))
    expect(record.HW.BirthWeight).toBe('')
    record.HW.BirthWeight = '38'
    record.addAnimal(null, '99')
    // The typed 38 stays when the calf is exchanged for one without a record, while the listed day
    // of birth goes.
    expect([record.HW.BirthWeight, record.HW.DOB, record.ManagementID]).toEqual(['38', '', ''])
  }
  // On its way from the form before.
  expect(new CalfHealth().takeOver('1', null)).toMatchObject({ HW: { DOB: born, BirthWeight: '47' } })
})

it('knows an unregistered calf by its details', () => {
  calf('1')
  const record = recordOf(CalfHealth, '99')
  // No calf 99 is in the lookup, so the record describes it in UNKNOWN.
  record.addAnimal(null, '99')
  const details = new Draft(record.UNKNOWN)
  Object.assign(details.pending, { ManagementID: '1', DOB: on('04-01') })
  // '1' belongs to a calf of the herd and is refused; 'A 7' is free.
  expect(details.pending.problems()).toHaveProperty('ManagementID')
  details.pending.ManagementID = 'A 7'
  details.commit()
  // joined carries the details over to the record, so it has to follow the commit. Further down it
  // runs the other way, from the weighing part to the details.
  record.joined(record.UNKNOWN)
  expect([record.ID, record.HW.DOB, reopened(record).HW.DOB]).toEqual(['A 7', on('04-01'), on('04-01')])
  record.HW.DOB = on('04-02')
  record.joined(record.HW)
  expect(record.UNKNOWN.DOB).toBe(on('04-02'))
})

it('moves a treatment along with its record, unless it was given on another day', () => {
  calf('1')
  // The first treatment was given on the day of the recording and moves with it; the second, three
  // days earlier, stays.
  for (const [given, moved] of [['05-10', '05-08'], ['05-07', '05-07']] as const) {
    const record = recordOf(CalfHealth, '1')
    record.TREATMENT.Date = on(given)
    const corrected = reopened(record)
    corrected.moveTo(on('05-08'))
    expect(corrected.TREATMENT.Date).toBe(on(moved))
  }
})

it('judges blood and first milk', () => {
  const judge = (Test: typeof CH_ZST | typeof CH_PROTEIN, results: number[]) =>
    results.map((Result) => new Test({ Result: String(Result) }).Interpretation.split(' ')[0])
  // The results lie on and just below each limit, to show that a limit belongs to the higher band.
  expect(judge(CH_ZST, [0, -1, 9.99, 10, 19.99, 20])).toEqual(['', '', 'low', 'medium', 'medium', 'high'])
  expect(judge(CH_PROTEIN, [4.99, 5, 5.49, 5.5])).toEqual(['low', 'medium', 'medium', 'high'])
  const milk = (PurposeID: string, results: number[]) => results.map((Result) => new CH_COLOSTRUM({ PurposeID, Result: String(Result) }).InterpretationKey)
  // The ID is in lower case here and still has to find its own limits of 40, 65 and 90. The
  // purpose after it falls back to 50, 80 and 110.
  expect(milk('3570bdfb-6dca-4e1c-9054-2355f045c606', [39, 40, 65, 90])).toEqual(['Poor', 'Medium', 'Good', 'Excellent'])
  expect(milk('first', [49, 50, 80, 110])).toEqual(['Poor', 'Medium', 'Good', 'Excellent'])
  // A volume of 0 is refused but a result of 0 is accepted, so Result is not among the keys.
  expect(Object.keys(new CH_COLOSTRUM({ Volume: '0', Result: '0' }).problems())).toEqual(['PurposeID', 'Volume', 'MethodID'])
})

it('is stored as the practice knows it', () => {
  // The first weighing is from the day of birth, so it goes out as the birth weight and not as one
  // of the displayed weighings.
  calf('1', [weighing('03-01', 41, 'Birth'), weighing('04-20', 70, 'Weaning')])
  const health = recordOf(CalfHealth, '1')
  health.HW.NewWeighings[0]!.Weight = '82.5'
  health.HW.HistoricWeighings[1]!.strikeOut()
  Object.assign(health.ZST, { SampleID: 'S1', Result: '12' })
  Object.assign(health.COLOSTRUM, { Cow: { value: '12 (UK 12)', data: 'c12' }, PurposeID: 'P', Volume: '3', MethodID: 'M', Result: '85' })
  Object.assign(health.DEATHS, { Method: 'Dead', DateOut: on('05-10'), Reason: 'Pneumonia' })
  health.TREATMENT.Diagnosis = health.TREATMENT.CalfHealthDiagnoses[1]
  const watch = recordOf(CalfWatch, '1')
  Object.assign(watch.HW, { Weight: '82.5', Stage: 'Weaning' })
  watch.CALVINGS.push(new BF_CALVING({ Date: on('05-07'), CalfHealth: 'Weak' }).tell(watch))
  Object.assign(watch.TREATMENT, { Date: on('05-07'), Reason: 'Scour' })
  for (const [name, record] of Object.entries({ calfHealth: health, calfWatch: watch })) {
    // Compared as text, so the order of the keys counts as well as the values.
    expect(JSON.stringify(JSON.parse(record.toPayload()), null, 1)).toBe(readFileSync(new URL(`./${name}.sample.json`, import.meta.url), 'utf8').trim())
    // Opening a record and writing it again must change nothing.
    expect(reopened(record).toPayload()).toBe(record.toPayload())
  }
})

it('lets a record be corrected that lacks something since it was stored, but nothing more', () => {
  calf('1')
  const older = { UID: '1', ID: 'UK 1 1', EventDate: on('05-10'), COLOSTRUM: { PurposeID: 'P', Volume: '3', Result: '80' } } as unknown as Partial<CalfHealth>
  // The volume and result are there, so only the method is asked for.
  expect(Object.keys(new CalfHealth(older).problems())).toEqual(['MethodID'])
  const record = new CalfHealth(older).opened()
  record.moveTo(on('05-09'))
  // What was lacking when the record was opened isn't held against it, even after its day has
  // changed.
  expect(record.problems()).toEqual({})
  record.COLOSTRUM.Volume = ''
  // The volume was there at opening, so emptying it is reported, while the method still isn't.
  expect(Object.keys(record.problems())).toEqual(['Volume'])
})

it('reads older records', () => {
  calf('1')
  const older = {
    UID: '1',
    ID: 'UK 1 1',
    EventDate: on('05-10'),
    HW: { EventDate: on('05-10'), Weight: '80', Notes: 'thin', DOB: born },
    TREATMENT: { Date: on('05-09'), Reason: 'Pneumonia' },
  }
  const record = new CalfHealth(older as unknown as Partial<CalfHealth>)
  // The single weight becomes a row with the record's day, and the notes move into it.
  expect(record.HW.NewWeighings.map(({ Weight, WeighDate, Notes }) => [Weight, WeighDate, Notes])).toEqual([['80', on('05-10'), 'thin']])
  // The English reason has been turned into the practice's diagnosis.
  expect([record.HW.Notes, record.TREATMENT.Diagnosis]).toEqual(['', { ID: '388', Name: res.Pneumonia }])
})
