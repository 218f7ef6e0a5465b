/*
 * Checks how the breeding events of one cow are collected, dated, stored and reopened. An event
 * joins Data once setType gives it a type, and AddData settles its day and moves on to a blank
 * one. Until it is settled, an event reads its day from the record, so the order of setType,
 * AddData and changes of EventDate decides the results.
 */
import { readFileSync } from 'node:fs'
import { beforeEach, expect, it, vi } from 'vitest'
import type { AnimalRecord, FertilityStats } from '@/data/contract/animals'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { blankAnimal } from '../../../../practice/demo/herds'
import { HeatService_Form } from './breedingEvents'

const on = (day: string): string => `${day}T00:00:00.0000000`
const EventDate = on('2027-04-10')
/**
 * Heat has a time of day on purpose: from 18:00 on 20 March to midnight on 10 April is less than
 * 21 full days, but calendar days are counted, so 21 is expected.
 */
const FertilityStats = { Calved: on('2027-02-01'), LastService: null, Heat: '2027-03-20T18:00:00', DryOff: on('2026-12-01') } as FertilityStats

beforeEach(() => {
  vi.setSystemTime('2027-04-12')
  emptyLookup()
  updateLookup([
    structuredClone<AnimalRecord>({ ...blankAnimal, ID: 'C0', AnimalID: 'UK 1 700452', ManagementID: '452', ManagementGroup: 'Milkers', FertilityStats }),
  ])
})

function recordOfCow(): HeatService_Form {
  const record = new HeatService_Form()
  record.EventDate = EventDate
  record.addAnimal(_getAnimal('C0'))
  return record
}

const days = ({ Data }: HeatService_Form) => Data.map(({ Date, Days }) => [Date.slice(0, 10), Days])

it('is stored as the practice knows it, also when its cow has left the herd', () => {
  const record = recordOfCow()
  record.setType('Calving')
  // Fixed UIDs replace the generated ones, which would differ from the sample on each run.
  Object.assign(record.CurrentData, { UID: 'E1', CalvingCode: '1 - Slight Assistance', CowHealth: 'Healthy', BCS: '2.75', Comment: 'easy' })
  record.CurrentData.setDate(on('2027-04-07'))
  record.AddData()
  record.setType('Service')
  Object.assign(record.CurrentData, { UID: 'E2', Method: 'AI', BullName: 'Rex' })
  const stored = record.toPayload()
  expect(JSON.stringify(JSON.parse(stored), null, 1)).toBe(readFileSync(new URL('./breedingEvents.sample.json', import.meta.url), 'utf8').trim())

  emptyLookup()
  const reopened = new HeatService_Form(JSON.parse(stored) as object)
  expect(reopened.toPayload()).toBe(stored)
  // Tapped by mistake: a heat has no bull.
  reopened.setType('Heat')
  // The last stored event is the current one after reopening, so setType changes the service in
  // place. Its Method and BullName are emptied only as toJSON writes them.
  expect((JSON.parse(reopened.toPayload()) as HeatService_Form).Data[1]).toMatchObject({ Type: 'Heat', Method: '', BullName: '', MethodKey: null })
})

it('keeps the days of its events when its own day changes, but for one to which nobody has given a day yet', () => {
  const record = recordOfCow()
  record.setType('Heat')
  record.AddData()
  record.setType('Service')
  record.CurrentData.increaseDays()
  record.CurrentData.increaseDays()
  record.CurrentData.decreaseDays()
  record.AddData()
  record.setType('Dry Off')
  record.CurrentData.decreaseDays()
  record.AddData()
  record.setType('Calving')
  // The service went to 1, 2 and back to 1 day before. The drying off could not go below 0, but
  // that tap still gave it a day of its own. Only the calving has none.
  expect(days(record)).toEqual([['2027-04-10', 0], ['2027-04-09', 1], ['2027-04-10', 0], ['2027-04-10', 0]])
  record.EventDate = on('2027-04-12')
  expect(days(record)).toEqual([['2027-04-10', 2], ['2027-04-09', 3], ['2027-04-10', 2], ['2027-04-12', 0]])

  // passTo fixes the day of each event before the record's own day moves, so the calving stays on
  // 12 April.
  record.passTo(on('2027-04-13'))
  expect(days(record).at(-1), 'saved past midnight').toEqual(['2027-04-12', 1])

  const reopened = new HeatService_Form(JSON.parse(record.toPayload()) as object)
  reopened.EventDate = EventDate
  // A stored day counts as chosen, so it no longer follows the record and may even lie after it,
  // which gives a negative number.
  expect(days(reopened).at(-1)).toEqual(['2027-04-12', -2])
})

it('counts an event as soon as it has a type, and wants one before the next cow', () => {
  const record = recordOfCow()
  expect(record).toMatchObject({ Heat: 21, Service: '', Calved: 68, DryOff: 130 })
  const state = () => [record.isDefault(), record.isWorthKeeping(), Object.keys(record.problems())]
  expect(state()).toEqual([true, true, ['Data']])
  record.setType('Heat')
  // The current event is already in Data, so a second type replaces the first and adds nothing.
  record.setType('Service')
  expect([record.Data.length, ...state()]).toEqual([1, false, true, []])
  record.RemoveData(record.CurrentData)
  expect([record.CurrentData.Type, ...state()]).toEqual(['', true, true, ['Data']])
  // A cow that was only taken over, not chosen by hand, leaves nothing worth keeping without an
  // event.
  expect(recordOfCow().takeOver('C0', null).isWorthKeeping()).toBe(false)
})
