/*
 * Tests the farmer's udder record, which keeps an examination, a CMT and a treatment under one
 * animal. A record is filled in through its parts, stored as JSON and read back by the
 * constructor; summaryOf and partsIn work from what was stored. English texts and one cow must be
 * loaded first, since the summary is compared word by word and the cow comes from the lookup.
 */
import { beforeAll, expect, test } from 'vitest'
import { _setRes } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { _getAnimal, updateLookup } from '@/models/clients/animals'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import { blankAnimal } from '../../../practice/demo/herds'
import { dataEntry, payloadOf } from '../tasks/DataEntry'
import { UdderFarm } from './farmUdder'
import { partsIn, summaryOf, type StoredUdderFarm } from './farmUdderParts'

const EventDate = '2027-03-10T09:30:00.0000000'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  updateLookup([{ ...blankAnimal, ID: 'C0', AnimalID: 'UK 1 700452', ManagementID: '452', DOB: '2024-01-01T00:00:00' } as AnimalRecord])
})

function of452(): UdderFarm {
  const record = new UdderFarm()
  record.moveTo(EventDate)
  // The list has this cow as C0: the lookup ignores case, and the record stores the list's
  // spelling.
  record.addAnimal(_getAnimal('c0'))
  return record
}

test('one record holds what vets store as three, each with its animal and its day', () => {
  const record = of452()
  Object.assign(record.Examination, { Diagnosis: 'Ecoli', FL: true })
  Object.assign(record.CMT, { FL: 2, BR: 'T' })
  record.Treatment.choice.IsProtocol = false
  record.Treatment.choice.Line.chooseProduct({ value: 'Penicillin', data: 'P' })
  const stored = JSON.parse(record.toPayload()) as StoredUdderFarm
  const common = { UID: 'C0', ID: 'UK 1 700452', ManagementID: '452', EventDate }
  // Arrays are compared place by place, so the order in which the keys are written counts too.
  expect(Object.keys(stored)).toEqual(['DataType', 'UID', 'ManagementID', 'ID', '_AnimalID', 'DOB', 'EventDate', 'Examination', 'CMT', 'Treatment'])
  expect(stored).toMatchObject({ DataType: 'EXDX', DOB: '2024-01-01T00:00:00', ...common, Treatment: { ...common, IsProtocol: false } })
  // Quarters without a score are stored as null rather than left out.
  expect(stored.CMT).toEqual({ DataID: record.CMT.DataID, ...common, FL: 2, FR: null, BL: null, BR: 'T', Notes: '' })
  // A missing DataID is filtered out and a shared one collapses in the set, so a size of 3 means
  // three different IDs.
  expect(new Set([stored.Examination, stored.CMT, stored.Treatment].map((part) => (part as { DataID: string }).DataID).filter(Boolean)).size).toBe(3)
  expect(new UdderFarm(stored).toPayload()).toBe(record.toPayload())
  expect(summaryOf(stored).split('\n')).toEqual(['Mastitis - E. coli', 'CMT - FL: 2, BR: T', 'Treatment - Penicillin'])
  // Split up again, each part must carry the animal and time by itself.
  expect(partsIn(dataEntry(DataEntryFormTypes.UdderFarm, record)).map((part) => payloadOf(part))).toMatchObject([common, common, common])
})

test('what any part holds is checked, and a blank one asks for nothing', () => {
  const record = of452()
  expect([record.isWorthKeeping(), record.problems()]).toEqual([false, {}])
  record.Examination.Diagnosis = 'Ecoli'
  expect(record.ValidityCheck()).toBe(true)
  // A note alone makes the CMT more than blank, and then a score is asked for in each of the four
  // quarters. The examination was already valid with just its diagnosis.
  record.CMT.Notes = 'kicks'
  expect([record.ValidityCheck(), Object.keys(record.problems())]).toEqual([false, ['FL', 'FR', 'BL', 'BR']])
})

test('a treatment keeps the hour that its record lacks, until another day is chosen', () => {
  const day = '2027-03-10T00:00:00.0000000'
  // The record says midnight, its treatment 09:30 on the same day. The treatment has no UID of its
  // own and takes the record's.
  const record = new UdderFarm({ UID: 'C0', EventDate: day, Treatment: { EventDate, Product: { value: 'Penicillin', data: 'P' } } } as object)
  expect([record.Treatment.EventDate, record.CMT.EventDate, record.Treatment.UID]).toEqual([EventDate, day, 'C0'])
  // A newly chosen time replaces the treatment's own: 09:30 gives way to 10:00 on the 11th.
  record.moveTo('2027-03-11T10:00:00.0000000')
  expect(record.Treatment.EventDate).toBe('2027-03-11T10:00:00.0000000')
})
