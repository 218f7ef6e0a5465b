/*
 * Drives a record of one cow's feet through the methods its screen uses and checks what is stored
 * and what is read back. Each test builds a form with `started`, changes it and mostly compares
 * its payload, which `stored` parses as a report would get it. `trimmingIn` and `clawServicesIn`
 * then read that plain data without a form. The clock and the animal lookup are shared, so both
 * are set anew before each test.
 */
import { readFileSync } from 'node:fs'
import { beforeEach, expect, it, vi } from 'vitest'
import { load } from '@/core/model'
import { res } from '@/core/texts'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { blankAnimal } from '../../../../practice/demo/herds'
import { Lameness_Form } from './claws'
import { clawServicesIn, trimmingIn, type StoredTrimming } from './clawRecords'

const on = (day: string): string => `${day}T00:00:00.0000000`
const EventDate = on('2027-01-05')
const sole = { ID: '6DF728B9-A04B-4294-801E-2D08F374D0F1', Name: 'Inner Claw Sole (4)' }
const heel = { ID: '2DE3CF70-199B-4D37-A2DB-0A6BB79A01F5', Name: 'Outer Claw Heel Bulb (6)' }
const ulcer = { ID: 'U', Name: 'Sole ulcer' }

beforeEach(() => {
  vi.setSystemTime('2027-01-05')
  emptyLookup()
  updateLookup([structuredClone({ ...blankAnimal, ID: 'C0', AnimalID: 'UK 1 700452', ManagementID: '452' })])
})

const started = (fields: object = {}): Lameness_Form => new Lameness_Form({ EventDate, ...fields })
const stored = (record: Lameness_Form): StoredTrimming => JSON.parse(record.toPayload()) as StoredTrimming

it('is stored as the practice knows it, and comes back from there', () => {
  const record = started()
  record.addAnimal(_getAnimal('C0'))
  record.addTherapeuticHoof('FL')
  // The trim already lies in an area of its own, so this lesion opens a second one for the sole.
  record.LF.setDiagnosis(sole, ulcer, '3')
  record.LF.updateTreatment(sole, { ID: 'B', Name: 'Block' })
  record.LF.comment({ CommentNote: 'sore' })
  record.addPreventiveHoof('BR')
  record.setRecheckWeeks(6)
  const payload = record.toPayload()
  // Compared as text, so the order of the keys counts as well as their values.
  expect(`${JSON.stringify(JSON.parse(payload), null, 1)}\n`).toBe(readFileSync(new URL('./claws.sample.json', import.meta.url), 'utf8'))
  expect(new Lameness_Form(JSON.parse(payload) as object).toPayload()).toBe(payload)
})

it('counts the weeks to a recheck from the day of the record, and keeps that day when the record’s is corrected', () => {
  const record = new Lameness_Form({ EventDate: '2027-01-05T00:00:00.0000000' })
  record.setRecheckWeeks(6)
  // The recheck was worked out when the weeks were set: 5 January and 42 days give 16 February.
  // Moving the record doesn't work it out again.
  record.moveTo('2027-01-04T00:00:00.0000000')
  expect(record.RecheckDate).toBe('2027-02-16T00:00:00.0000000')
})

it('reads older records, and gives back what it doesn’t know', () => {
  const older = { ...stored(started()), LF: { Name: 'FL', Area: [], LimbComment: 'old', Angle: 45 }, CowComment: 'lame' }
  // An empty note would still win, since `??` passes over null and undefined alone. Only without
  // the key is `CowComment` read.
  delete older.CowCommentNote
  const record = new Lameness_Form(older as object)
  record.LF.comment({ CommentNote: 'new' })
  // `Angle` and `LimbComment` are no fields of a hoof, so they are kept aside and written back
  // beside the new note.
  expect(stored(record)).toMatchObject({ CowCommentNote: 'lame', LF: { LimbCommentNote: 'new', LimbComment: 'old', Angle: 45 } })
  expect([trimmingIn(older as StoredTrimming), trimmingIn(stored(record))].map(({ feet, comment }) => [...feet[0]!.comments(res), comment(res)])).toEqual([
    ['old', 'lame'],
    ['new', 'lame'],
  ])
})

it('keeps a zone only while something is recorded on it', () => {
  const { LF } = started()
  LF.setDiagnosis(sole, ulcer, '1')
  // The same lesion on the same zone changes its score from 1 to 4 and isn't listed twice.
  LF.setDiagnosis(sole, ulcer, '4')
  LF.updateTreatment(heel, ulcer)
  expect(LF.Area.map(({ ID, Diagnoses }) => [ID, ...Diagnoses.map(({ FullName }) => FullName)])).toEqual([[sole.ID, 'Sole ulcer (4)'], [heel.ID]])
  LF.removeDiagnosis(sole, ulcer)
  // A treatment given a second time is taken back, which leaves the heel empty, and so it goes.
  LF.updateTreatment(heel, ulcer)
  expect(LF.Area).toEqual([])
})

it('counts a chosen cow as trimmed where all are', () => {
  const trimmed = started({ DefaultPreventative: true })
  // Feet are trimmed in the reverse order of `limbs`, hence BR first. Without an animal the trims
  // are still only the default.
  expect([trimmed.PreventativeHoof, trimmed.isDefault(), trimmed.isToldByChoice]).toEqual([['BR', 'BL', 'FR', 'FL'], true, false])
  trimmed.addAnimal(_getAnimal('C0'))
  expect([trimmed.isDefault(), trimmed.isToldByChoice, trimmed.ValidityCheck()]).toEqual([false, true, true])
  // Only the flag is carried over; the constructor trims all feet again because no `LF` comes with
  // it.
  expect(started(trimmed.carriedOver()).feet.every(({ Preventative }) => Preventative)).toBe(true)
})

it.each<[string, Partial<Lameness_Form>]>([
  ['a recheck', { RecheckDate: EventDate }],
  ['a mobility score', { Score: '2' }],
  ['a comment', { CowComments: ['C'] }],
  ['a treatment', { ChildDataEntries: [{ Type: 37, DataEntryID: 'T' }] }],
])('is worth keeping with %s alone', (_, fields) => {
  const record = started()
  record.addAnimal(_getAnimal('C0'))
  expect(record.isWorthKeeping()).toBe(false)
  load(record, fields)
  expect(record.isWorthKeeping()).toBe(true)
})

it('tells the delivery note of feet by the kind of their trim, and of every treatment', () => {
  const record = started()
  const services = (): string[] =>
    clawServicesIn(stored(record)).map(({ Service, ChildService, Quantity }) => `${Service.Name}: ${ChildService!.Name} ${Quantity}`)
  expect(services()).toEqual([])
  record.addPreventiveHoof('BL')
  record.addTherapeuticHoof('FR')
  record.RF.updateTreatment(sole, { ID: 'B', Name: 'Block' })
  // Feet are read in the order of `limbs`, so FR with its trim and block comes before BL. Lines
  // with a quantity of 0 are left out.
  expect(services()).toEqual([
    'TotalFeet: Preventative 1',
    'TotalFeet: Therapeutic 1',
    'DataRecorded: 2 Feet 1',
    'Treatments: TherapeuticTrim 1',
    'Treatments: Block 1',
    'Treatments: PreventativeTrim 1',
  ])
})
