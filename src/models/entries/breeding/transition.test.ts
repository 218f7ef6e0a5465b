/*
 * Checks how a TCM_Form combines what is entered in it with the cow's history from the lookup, and
 * what of that survives storing. Each test that needs a cow enters her first, builds a record on
 * her with recordOf, changes it and compares derived values, problems or the payload. Entering the
 * same ID again plays the practice's newer data. The lookup is shared module state, so it is
 * emptied before each test.
 */
import { readFileSync } from 'node:fs'
import { beforeEach, expect, it, vi } from 'vitest'
import type { WallTime } from '@/core/dates'
import type { AnimalRecord, TCMStats } from '@/data/contract/animals'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { blankAnimal } from '../../../../practice/demo/herds'
import { TCM_Form } from './transition'

const on = (day: string): WallTime => `${day}T00:00:00.0000000`
const EventDate = on('2027-04-10')
/**
 * Date.UTC rolls over month ends, so ago(10) is 31 March, and a negative count gives a later day:
 * ago(-1) is 11 April. Working in UTC both ways keeps the machine's time zone from shifting the
 * day.
 */
const ago = (days: number): WallTime => on(new Date(Date.UTC(2027, 3, 10 - days)).toISOString().slice(0, 10))

const enterCow = (ID: string, stats: Partial<TCMStats> = {}): void =>
  updateLookup([
    structuredClone<AnimalRecord>({
      ...blankAnimal,
      ID,
      AnimalID: `UK ${ID}`,
      ManagementID: ID,
      TCMStats: { Preventions: [], Diagnoses: [], KetoTable: [], Lactation: 2, Calved: null, DryOff: null, ...stats },
    }),
  ])

function recordOf(ID: string, day = EventDate): TCM_Form {
  const record = new TCM_Form({ EventDate: day })
  record.addAnimal(_getAnimal(ID))
  return record
}
/**
 * The constructor gets only the payload, so what the user said has to be worked out again by
 * comparing it with the history stored beside it.
 */
const reopened = (record: TCM_Form): TCM_Form => new TCM_Form(JSON.parse(record.toPayload()) as object)

beforeEach(() => {
  vi.setSystemTime('2027-04-12')
  emptyLookup()
})

it('is stored as the practice knows it, and stays so when its cow has left the herd', () => {
  enterCow('12', { Calved: ago(300), DryOff: ago(70), Historic_MilkFever: true })
  const record = recordOf('12')
  record.addCalvedDate('2027-04-01T15:30:00')
  record.toggle('Twins')
  record.addPrevention('Monensin', EventDate)
  Object.assign(record, { BCS: '2.75', SampleType: 'Blood', Threshold: '1.2', BHBA: '1.4' })
  const { Animal, ...stored } = JSON.parse(record.toPayload()) as TCM_Form
  // The text is compared, so a changed order of keys fails this as well as a changed value.
  expect(JSON.stringify(stored, null, 1)).toBe(readFileSync(new URL('./transition.sample.json', import.meta.url), 'utf8').trim())
  expect(Animal!.TCMStats, 'what the record says itself is left out').toEqual({
    Preventions: [],
    Diagnoses: [],
    KetoTable: [],
    Lactation: 2,
    Historic_MilkFever: true,
  })

  const payload = record.toPayload()
  // With no cow to look up, the reopened record has only its own payload to write the same text
  // from.
  emptyLookup()
  expect(new TCM_Form(JSON.parse(payload) as object).toPayload()).toBe(payload)
})

it('counts from the latest calving and drying off', () => {
  enterCow('12', { Calved: ago(300), DryOff: ago(70) })
  const record = recordOf('12')
  const figures = () => [record.Calved, record.DryOff, record.Stage]
  expect(figures()).toEqual([300, 70, 'Close up Dry'])
  record.addCalvedDate(ago(10))
  expect(figures()).toEqual([10, '', 'Fresh Calved'])
  record.moveTo(ago(20))
  // On 21 March the calving of 31 March is still to come, so the older dates count again: 300 - 20
  // = 280 and 70 - 20 = 50.
  expect(figures(), 'on a day before').toEqual([280, 50, 'Close up Dry'])
  record.moveTo(EventDate)
  record.removeFromCalvingDates(ago(10))
  expect(figures()).toEqual([300, 70, 'Close up Dry'])
  record.addCalvedDate(ago(301))
  expect(record.Calved, 'the practice knows a later one').toBe(300)
})

it('keeps the dates and the stage of its day when the cow has calved again since', () => {
  enterCow('12', { Calved: ago(300), DryOff: ago(70) })
  const stored = JSON.parse(recordOf('12').toPayload()) as object
  // This calving falls on 11 April, the day after the stored record's, so it mustn't change the
  // figures until the record moves past it.
  enterCow('12', { Calved: ago(-1), DryOff: ago(70) })
  const later = new TCM_Form(stored)
  later.Comments = 'thin'
  expect([later.Calved, later.DryOff, later.Stage]).toEqual([300, 70, 'Close up Dry'])
  later.moveTo(ago(-2))
  expect([later.Calved, later.Stage]).toEqual([1, 'Fresh Calved'])
})

it('takes along what was tapped and typed when it turns out to be another cow’s, and nothing of the first one’s history', () => {
  enterCow('12', { Historic_MilkFever: true, Historic_Mastitis: true })
  enterCow('15', { Lactation: 4, Historic_Lameness: true })
  const record = recordOf('12')
  record.toggle('Twins')
  record.toggle('Mastitis')
  const troubles = ({ Twins, MilkFever, Mastitis, Lameness }: TCM_Form) => [Twins, MilkFever, Mastitis, Lameness]
  // Toggling Mastitis, which her history has, records a spoken "no"; MilkFever shows from history
  // alone.
  expect([troubles(record), record.Lactation]).toEqual([[true, true, false, false], 2])

  const moved = reopened(record)
  moved.addAnimal(_getAnimal('15'))
  // Twins was said and goes along, MilkFever was the first cow's history and stays behind, and
  // Lameness and lactation 4 come from the new cow.
  expect([troubles(moved), moved.Lactation]).toEqual([[true, false, false, true], 4])

  record.setLactation(3)
  record.moveTo(ago(1))
  expect([record.Lactation, reopened(record).Lactation]).toEqual([3, 3])
})

it.each<[what: string, enter: (record: TCM_Form) => void]>([
  ['a disease', (record) => record.toggle('Twins')],
  ['a prevention', (record) => record.addPrevention('Monensin', EventDate)],
  ['a lactation number', (record) => record.setLactation(3)],
  ['a drying off', (record) => record.addDryDate(EventDate)],
])('asks for its animal when %s was entered without one', (_, enter) => {
  const record = new TCM_Form({ EventDate })
  expect(record.isDefault()).toBe(true)
  enter(record)
  expect([record.isDefault(), record.ValidityCheck()]).toEqual([false, false])
})

// Without a drying off any prevention counts, however old. Otherwise it must be later than that
// day: 60 against 60 is the same day and gives '-', 59 is one day after and gives '+'.
it.each<[prevented: number | null, dried: number | null, result: '+' | '-']>([[null, null, '-'], [400, null, '+'], [60, 60, '-'], [59, 60, '+']])(
  'prevention %s days ago, dried off %s days ago: %s',
  (prevented, dried, result) => {
    enterCow('12', {
      DryOff: dried === null ? null : ago(dried),
      Preventions: prevented === null ? [] : [{ Date: ago(prevented), Name: 'Bolus', DIM: null, Source: '' }],
    })
    expect(recordOf('12').PreventionResult).toBe(result)
  },
)

it('asks for the threshold of a blood reading, of 0.0 too', () => {
  enterCow('12')
  const record = recordOf('12')
  // Each call adds to the same record, so the milk case still holds the reading of '0.0' and yet
  // asks for no threshold.
  const missing = (fields: Partial<TCM_Form>): string[] => Object.keys(Object.assign(record, fields).problems())
  expect([missing({ SampleType: 'Blood', BHBA: '0.0' }), missing({ Threshold: '1.2' }), missing({ SampleType: 'Milk', Threshold: '' })]).toEqual([
    ['Threshold'],
    [],
    [],
  ])
  // What was typed and is no number doesn't go without a word.
  expect(missing({ SampleType: 'Blood', Threshold: '1.2', BHBA: NaN })).toEqual(['BHBA'])
})
