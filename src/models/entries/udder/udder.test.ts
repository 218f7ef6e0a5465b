/*
 * Follows udder records from their fields to the payload and the report line, and the day of
 * drying off to the way in which the tubes are handed over. The records come from of452, which
 * needs the English texts and the animal that beforeAll has registered. Only the last test needs
 * the libraries and a fixed clock, and sets them up itself.
 */
import { beforeAll, expect, it, test, vi } from 'vitest'
import { _setRes } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { libraries, libraryNames, staticData } from '@/data/libraries/list'
import { labTestDryOffProtocols, mapLibrary } from '@/data/libraries/lookups'
import { _getAnimal, updateLookup } from '@/models/clients/animals'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { limbs } from '@/static/limbs'
import { blankAnimal } from '../../../../practice/demo/herds'
import { makeLibrary } from '../../../../practice/demo/library'
import { hostFrom } from '../../treatments/choice'
import type { UdderForm } from './udderForm'
import { Udder_DryOff } from './dryingOff'
import { Udder_Examination } from './examination'
import { dryOffStart } from './given'
import { Udder_CMT } from './milkTest'
import { Udder_Treatment } from './treatment'

const EventDate = '2027-03-10T09:30:00.0000000'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // The tests ask for this animal as 'c0' and expect 'C0' in the payload, so the lookup has to
  // ignore letter case.
  updateLookup([{ ...blankAnimal, ID: 'C0', AnimalID: 'UK 1 700452', ManagementID: '452' } as AnimalRecord])
})

function of452<Form extends UdderForm>(record: Form, fields: Partial<Form>): Form {
  record.moveTo(EventDate)
  record.addAnimal(_getAnimal('c0'))
  // The fields come last, so that they win over what the day and the animal have set.
  return Object.assign(record, fields)
}

it('is stored as the practice knows it, and keeps what this version has no field for', () => {
  // Udder_Examination declares no FromLater; it has to come out of the payload again unchanged.
  const record = of452(new Udder_Examination({ Weight: '600', FromLater: 1 }), {
    Diagnosis: 'Mastitis',
    FL: true,
    BR: true,
    MastitisScore: '2',
    MilkSigns: 'MildClots',
  })
  const stored = record.toPayload('D1')
  expect(JSON.parse(stored)).toEqual({
    DataID: 'D1',
    UID: 'C0',
    ID: 'UK 1 700452',
    EventDate,
    Diagnosis: 'Mastitis',
    Weight: '600',
    Sample: false,
    SampleID: '',
    FL: true,
    FR: false,
    BL: false,
    BR: true,
    MastitisScore: '2',
    MilkSigns: 'MildClots',
    Temperature: null,
    Notes: '',
    IsValid: [],
    ReportDT: ['Mastitis', '10/03/27', '452', 'UK 1 700452', '', 'FL,BR', '2', 'Mild Clots', '', ''],
    ManagementID: '452',
    FromLater: 1,
  })
  // Compares the text and not the objects, so the order of the keys counts, too. No ID is passed
  // this time, so 'D1' must come from the restored record.
  expect(new Udder_Examination(JSON.parse(stored) as object).toPayload()).toBe(stored)
})

test('a treatment goes to the practice in the words that it has always got', () => {
  const given = { IsProtocol: false, Product: { value: 'Cloxacillin', data: 'C' }, Quantity: 2.5, Units: 'ml', Route: 'Intramammary' }
  const { ReportDT } = JSON.parse(of452(new Udder_Treatment(given), {}).toPayload()) as { ReportDT: string[] }
  // The two blanks are the batch and the expiry, which weren't given. The cells for withdrawal and
  // course, the last of the ten, are left out of the comparison.
  expect(ReportDT.slice(0, 8)).toEqual(['Cloxacillin', '10/03/27', '452', 'UK 1 700452', '', '', '2.5ml', 'Intramammary'])
})

test('a milk test needs one quarter, and keeps the kinds of its grades', () => {
  const record = of452(new Udder_CMT(), { Notes: 'kicks' })
  // Notes don't replace a grade, so all four quarters are reported.
  expect(Object.keys(record.problems())).toEqual([...limbs])
  Object.assign(record, { FL: 'T', BL: 2 })
  // 'T' stays a string and 2 a number, while the untested quarters are stored as null.
  expect([record.problems(), JSON.parse(record.toPayload())]).toMatchObject([{}, { FL: 'T', FR: null, BL: 2, BR: null }])
})

// Days runs from the drying off to the recording: the 17th seen from the 10th gives -7. Only a day
// still to come moves the start, to 23:59 of that day; otherwise it is the moment of the
// recording.
it.each([
  ['yesterday', '2027-03-09', 1, EventDate],
  ['today', '2027-03-10', 0, EventDate],
  ['next week', '2027-03-17', -7, '2027-03-17T23:59:00.0000000'],
])('who is dried off %s gets her tubes no earlier than that', (_when, day, days, start) => {
  const record = of452(new Udder_DryOff(), { Date: `${day}T00:00:00.0000000` })
  expect([record.Days, dryOffStart(record)]).toEqual([days, start])
})

test('tubes for next week are left with the farmer, and given once she is dried off today after all', () => {
  // Only Date is replaced, so real timers go on working. The library is made for the same moment.
  vi.useFakeTimers({ now: new Date(EventDate), toFake: ['Date'] })
  const payload = makeLibrary('en', [], false, new Date(EventDate))
  for (const name of libraryNames) mapLibrary(staticData[name], libraries[name].from(payload) ?? [])
  const record = of452(new Udder_DryOff(), { Date: '2027-03-17T00:00:00.0000000' })
  // The libraries must be mapped before this, as the protocol is chosen by its ID. The start is
  // the end of the 17th, a week after the recording, so the step begins as dispensed.
  record.choice.chooseProtocols([labTestDryOffProtocols.value[0]!.ID], hostFrom(dryOffStart(record)))
  // A function, because the step has to be read anew after each change of the day.
  const handed = () => record.choice.Protocols[0]!.Steps[0]!.Dispensed
  expect(handed()).toBe('Dispensed')
  // The day of the recording isn't later than itself, so the start falls back to EventDate and the
  // step becomes administered.
  record.changeDate('2027-03-10T00:00:00.0000000')
  expect(handed()).toBe('Administered')
  // One day ahead is enough to turn it back, so the change works in both directions.
  record.changeDate('2027-03-11T00:00:00.0000000')
  expect(handed()).toBe('Dispensed')
})
