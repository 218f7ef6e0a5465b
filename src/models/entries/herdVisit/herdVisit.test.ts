/*
 * Follows the record of one animal from stored JSON through VetTech_Wrap and toPayload to its
 * readers, herdFindings and treatingOfHerdVisit. The tests share a sample record, parsed afresh at
 * each use, and an animal lookup that is reset to the cow C0 before each of them. Some change the
 * lookup between writing and reading, to tell what a record keeps from what the practice knows
 * today. The sample's visit is on 10 April 2027, and the expected day counts run up to that day.
 */
import { readFileSync } from 'node:fs'
import { beforeEach, expect, it, test } from 'vitest'
import { session } from '@/core/session'
import type { FertilityStats } from '@/data/contract/animals'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { isKetotic } from '@/static/ketosis'
import { solutions } from '@/static/modules'
import { blankAnimal } from '../../../../practice/demo/herds'
import { newNote } from '@/models/notes/note'
import { place } from '@/models/notes/place'
import { dataEntry, payloadOf } from '@/models/tasks/DataEntry'
import { applicationsOf } from '@/models/treatments/treating'
import { herdFindings, treatingOfHerdVisit } from './herdFindings'
import { VetTech_Wrap, type StoredAnimal } from './herdVisit'
import {
  CleanlinessScore,
  VetTech_BCS,
  VetTech_CalvingDate,
  VetTech_HeightWeight,
  VetTech_KetoBlood,
  VetTech_Mobility,
  VetTech_Product,
  VisitScan,
} from './herdVisitParts'
import type { Part } from '../parts'

/**
 * Midnight with seven decimals. The assertions compare dates as strings, so the same moment in
 * another notation would not match.
 */
const on = (day: string): string => `2027-${day}T00:00:00.0000000`
/**
 * Trimmed because the round trip is compared with toBe, where a line break at the end of the file
 * would count.
 */
const sample = readFileSync(new URL('./herdVisit.sample.json', import.meta.url), 'utf8').trim()
const stored = (): StoredAnimal => JSON.parse(sample) as StoredAnimal

beforeEach(() => {
  session.myAccessibleSolutions = [solutions.InternationalComfortHygiene]
  emptyLookup()
  // The practice knows of one service, on 21 March. Those of 11 and 31 March stand only in the
  // sample.
  const FertilityStats = { Calved: on('01-05'), Services: 1, ServiceDates: [on('03-21')], LastService: on('03-21') } as unknown as FertilityStats
  updateLookup([{ ...structuredClone(blankAnimal), ID: 'C0', AnimalID: 'UK 1 700452', ManagementID: '452', FertilityStats } as never])
})

it('is stored as the practice knows it, whatever scale is in use now', () => {
  const newer = { ...stored(), FutureKind: [{ Score: 7 }] }
  // Compared as text, so that the order of the keys counts too, which toEqual would let pass.
  expect(JSON.stringify(JSON.parse(new VetTech_Wrap(stored()).toPayload()), null, 1)).toBe(sample)
  // A list that visitLists doesn't have must come through reading and writing unchanged.
  expect(JSON.parse(new VetTech_Wrap(newer).toPayload())).toEqual(newer)
})

it('tells all reports what was recorded, and a scan what else was noted of the cow', () => {
  const record = new VetTech_Wrap(stored())
  const scan = new VisitScan().tell(record)
  scan.setSection('NotPregnant')
  record.Scanning = [scan]
  const entry = dataEntry(15, record)
  const payload = payloadOf<StoredAnimal>(entry)
  expect(payload.ID).toBe(entry.ID)
  expect(herdFindings.conditionScores(payload)).toMatchObject([{ ID: 'UK 1 700452', ManagementID: '452', Score: '2.50', Comments: 'thin' }])
  expect(herdFindings.weighings(payload)).toMatchObject([{ UID: 'C0', Weight: '480' }])
  expect(herdFindings.breedingEvents(payload).map(({ Type, Date }) => [Type, Date])).toEqual([['Service', on('03-11')], ['Service', on('03-31')]])
  // From 31 March to 10 April are 10 days. The scan counts 3 services and is stored with 3 - 2 =
  // 1, as toJSON takes off the two noted beside it; scansOf adds them again.
  expect(herdFindings.scans(payload)).toMatchObject([{ Pregnant: false, BCS: '2.50', LastService: 10, Services: 3 }])

  record.CalvingDate = [new VetTech_CalvingDate({ CalveDate: on('03-20') })]
  // Only here does the scan hear of the calving, which was put into the list after it was told.
  record.joined()
  const [fresh] = herdFindings.scans(payloadOf<StoredAnimal>(dataEntry(15, record)))
  // 20 March to 10 April are 21 days. The service of 11 March came before this calving, which
  // leaves those of 21 and 31 March.
  expect(fresh, 'the practice didn’t know that she has calved').toMatchObject({ Status: 'FreshCow', Calved: 21, Services: 2 })
})

it('stays what it said of the cow, whatever the practice learns later', () => {
  const cow = (FertilityStats: object, BCSStats: object): void =>
    updateLookup([{ ...structuredClone(blankAnimal), ID: 'C0', AnimalID: 'UK 1 700452', ManagementID: '452', FertilityStats, BCSStats } as never])
  const [Calved, served] = [on('01-05'), on('03-21')]
  cow({ Calved, Services: 1, ServiceDates: [served], LastService: served }, { Calved })
  // Without a stage the stored cycle counts as unknown, so it is worked out from the dates in the
  // lookup.
  const record = new VetTech_Wrap({ ...stored(), Stage: undefined })
  const scan = new VisitScan().tell(record)
  scan.setSection('Pregnant')
  record.Scanning = [scan]
  // The services come by way of scansOf, the stage by way of cycleOf.
  const told = (payload: StoredAnimal): unknown[] => [herdFindings.scans(payload)[0]!.Services, herdFindings.conditionScores(payload)[0]!.Stage]
  const payload = JSON.parse(record.toPayload()) as StoredAnimal
  // Served on 21 March, and by this visit on the 11th and the 31st; 95 days in milk.
  expect(told(payload)).toEqual([3, 'Peak Lactation'])

  // The practice has all three services by now, and the cow was dried off in November.
  const ServiceDates = [on('03-11'), served, on('03-31')]
  // A drying off in November is later than the visit, so cycleNow passes it over.
  cow({ Calved, Services: 3, ServiceDates, LastService: on('03-31') }, { Calved, DryOff: on('11-20') })
  // Reading and writing again runs cycleNow against the lookup as it is by then, which merely
  // reading the payload doesn't.
  const corrected = (): StoredAnimal => JSON.parse(new VetTech_Wrap(payload).toPayload()) as StoredAnimal
  expect([told(payload), told(corrected())]).toEqual([[3, 'Peak Lactation'], [3, 'Peak Lactation']])
  // She has left the herd.
  emptyLookup()
  // With no animal to ask, the stored dates are taken. As both come out as they were stored, the
  // stored stage stays.
  expect(told(corrected())).toEqual([3, 'Peak Lactation'])
})

it('knows nothing of a drying off or a calving that was taken back', () => {
  // With DryOff null, the date stored in the record is the only thing that could bring the drying
  // off back.
  updateLookup([{ ...structuredClone(blankAnimal), ID: 'C0', AnimalID: 'UK 1 700452', BCSStats: { Calved: on('01-05'), DryOff: null } } as never])
  const [drying, calving] = [{ DryOff: [{ DryOffDate: on('04-10') }] }, { CalvingDate: [{ CalveDate: on('04-10') }] }]
  const stages = [drying, calving].map((noted) => {
    const wrong = JSON.parse(new VetTech_Wrap({ ...stored(), EventDate: on('04-10'), ...noted } as StoredAnimal).toPayload()) as StoredAnimal
    // The lists are emptied after construction, so the record still holds them as they were read.
    // By them cycleNow sees that the stored date came from a note that is gone, and doesn't fall
    // back on it.
    const corrected = Object.assign(new VetTech_Wrap(wrong), { DryOff: [], CalvingDate: [] })
    return [wrong.Stage, (JSON.parse(corrected.toPayload()) as StoredAnimal).Stage]
  })
  // Without its note the first has no drying off at all, and the second goes back to the calving
  // of 5 January. Both then stand at 95 days in milk.
  expect(stages).toEqual([['Far off Dry', 'Peak Lactation'], ['Fresh Calved', 'Peak Lactation']])
})

test('each scan’s protocols begin by its own delay, the same one twice counts twice, and only what was given counts', () => {
  const Protocols = [{ ID: 'PR', Name: 'Ovsynch', Steps: [{ ID: 'S', Name: 'GnRH', Volume: 2 }] }]
  const scan = (Delay: number) => ({ ...(JSON.parse(new VisitScan().toPayload()) as object), Protocols, TreatmentProtocolIDs: ['PR'], Delay })
  const { Treatments = [], ...animal } = stored()
  // The same product, offered but not given: it must not add a second treatment to the first
  // record.
  const offered = { ...Treatments[0], ID: 'P-2', IsTreated: false }
  const payload = { ...animal, Treatments: [...Treatments, offered], Scanning: [scan(2)], FreshCow: [scan(5)] }
  const given = treatingOfHerdVisit(dataEntry(15, { UID: 'C0', ID: 'UK 1 700452', toPayload: () => JSON.stringify(payload) }))
  // What was given directly comes first, on the day of the visit; the protocols follow at 10 + 2
  // and 10 + 5 April, with the hour kept.
  expect(given.map(({ ProtocolStartDate }) => ProtocolStartDate.slice(5, 16))).toEqual(['04-10T09:30', '04-12T09:30', '04-15T09:30'])
  expect(given.map(({ MultiTreatments }) => MultiTreatments.length)).toEqual([1, 0, 0])
  // Both scans name PR with step S. The second course gets an ending on its step's ID, or the two
  // could not be told apart.
  expect(given.flatMap(applicationsOf).map(({ protocol, step }) => [protocol, step])).toEqual([['treatment', 'treatment'], ['PR', 'S'], ['PR', 'S++2']])
  expect(given[0]).toMatchObject({
    ID: 'UK 1 700452',
    MultiTreatments: [{ Quantity: '20', BatchNo: 'B7', Expiration: on('12-31'), StartDate: '2027-04-10T09:30:00.0000000' }],
  })
})

it('keeps nothing of an animal on which nothing was found, and asks for what a finding needs', () => {
  const record = new VetTech_Wrap()
  record.addAnimal(_getAnimal('C0'))
  expect([record.forEachAnimal(), new VisitScan().tell(record).isBlank()]).toEqual([[], true])
  record.VetTechBCS = [new VetTech_BCS({ Score: '2.0' })]
  expect(record.forEachAnimal()).toHaveLength(1)
  record.VetTechBCS[0]!.Score = ''
  // forEachAnimal counts parts, whatever is in them, so the emptied score has to be dropped first.
  record.joined()
  expect(record.forEachAnimal()).toEqual([])
  const lacking: [Part, string[]][] = [
    [new VetTech_KetoBlood({ BHBA: '1.3' }), ['Threshold']],
    [new VetTech_KetoBlood({ Threshold: '1.2' }), []],
    [new VetTech_KetoBlood({ Threshold: '1.2', Comments: 'clotted' }), ['BHBA']],
    [new VetTech_Product({ IsTreated: true }), ['UnitID', 'Quantity']],
    [new VetTech_Product(), []],
    [new VetTech_Mobility({ vtLH: true }), ['Score']],
    [new CleanlinessScore({ AreaIDs: ['UDDER'] }), ['Score']],
    [new VetTech_HeightWeight({ Comments: 'fat' }), ['Weight']],
    [new VetTech_BCS({ Comment: '' }), []],
  ]
  expect(lacking.map(([one]) => Object.keys(one.problems()))).toEqual(lacking.map(([, fields]) => fields))
  // The first two are left out: a reading without its threshold isn't blank, and a threshold alone
  // may go, as it says nothing.
  expect(lacking.slice(2).map(([one]) => one.isEmptied()), 'a remark isn’t dropped without a word').toEqual([false, false, false, false, false, false, true])
})

test('whether she has to be looked at again is stored as it stands on the screen, and a “no” against the practice’s “yes” is worth a record', () => {
  updateLookup([{ ..._getAnimal('C0')!, FertilityStats: { RecheckRequired: true } as FertilityStats }])
  const record = new VetTech_Wrap()
  record.addAnimal(_getAnimal('C0'))
  const scan = new VisitScan().tell(record)
  const said = () => [scan.isBlank(), (JSON.parse(JSON.stringify(scan)) as VisitScan).RecheckRequired]
  // Agreeing with the practice's "yes" leaves the scan blank, yet the value is written along with
  // it.
  expect(said()).toEqual([true, true])
  scan.Recheck = false
  expect(said()).toEqual([false, false])
  // This scan has no animal. Its unset value becomes undefined, and JSON leaves such a key out.
  expect('RecheckRequired' in (JSON.parse(JSON.stringify(new VisitScan())) as object), 'a default says nothing against it').toBe(false)
})

test('a reading of 0.0 is a result, and a service keeps its unit on the delivery note', () => {
  const record = new VetTech_Wrap({
    ...stored(),
    KetoBlood: [{ Threshold: '1.4', BHBA: '0.0' }],
    Treatments: [{ Description: 'Disbudding', ProductId: 'S', IsProduct: false, IsTreated: true, Quantity: '2', UnitID: 'H', Outer: 'half hours' }],
  })
  record.joined()
  const entry = dataEntry(15, record)
  // A single false shows both that the test wasn't dropped as unread and that 0.0 isn't ketotic.
  expect(herdFindings.ketosisTests(payloadOf<StoredAnimal>(entry)).map(isKetotic)).toEqual([false])
  const note = place(newNote(), entry.ID, undefined, { applications: treatingOfHerdVisit(entry).flatMap(applicationsOf) }, { isPractice: false })
  expect(note.Services.map(({ Quantity, Units }) => [Quantity, Units?.Name])).toEqual([[2, 'half hours']])
})
