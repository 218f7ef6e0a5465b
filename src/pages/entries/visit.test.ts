/*
 * Checks that what one form notes on a visit counts on the others. `practiceKnows` fills the
 * lookup with one cow, `visited` puts stored entries into the current task, and `begun` starts a
 * record for her that draws on both. The forms are imported for their registration, since it is
 * through this that their entries can be read. Each test starts from the same cow, the same day
 * and a visit without entries.
 */
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { localText, type WallTime } from '@/core/dates'
import { _setRes } from '@/core/texts'
import type { AnimalRecord, FertilityStats } from '@/data/contract/animals'
import { findings, medicinesGiven, withNewMedicines } from '@/logic/entries/findings'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { madeFor, type AnimalForm } from '@/models/entries/AnimalForm'
import { BackFat } from '@/models/entries/breeding/backFat'
import { BeefFertility } from '@/models/entries/beef/beefFertility'
import { BCS_Form } from '@/models/entries/breeding/bodyCondition'
import { HeatService_Form } from '@/models/entries/breeding/breedingEvents'
import { VetTech_Wrap } from '@/models/entries/herdVisit/herdVisit'
import { VetTech_CalvingDate, VisitScan } from '@/models/entries/herdVisit/herdVisitParts'
import { CalfHealth } from '@/models/entries/calves/calfHealth'
import { Fertility_Form } from '@/models/entries/breeding/scanning'
import { TCM_Form } from '@/models/entries/breeding/transition'
import { withNews } from '@/models/entries/news'
import { foundBy, visit } from '@/models/entries/visit'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, type DataEntry } from '@/models/tasks/DataEntry'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes as types } from '@/static/forms'
import { blankAnimal } from '../../../practice/demo/herds'
import './beef/beef'
import './bodyCondition/bodyCondition'
import './breedingEvents/breedingEvents'
import './calfHealth/calfHealth'
import './herdVisit/herdVisit'
import './scanning/scanning'
import './heightsWeights/heightsWeights'
import './udder/dryingOff'
import './udder/examination'
import './udder/milkTest'

/**
 * Counts back from 10 April 2027: `ago(0)` is that day, `ago(10)` is 31 March, and a negative
 * number lies ahead, so `ago(-1)` is 11 April. UTC keeps the time zone of the machine out of it.
 */
const ago = (days: number): WallTime => `${new Date(Date.UTC(2027, 3, 10 - days)).toISOString().slice(0, 10)}T00:00:00.0000000`
const EventDate = ago(0)
const cow = { UID: 'C0', ID: 'UK 1' }

/** What a form has stored of her on this visit. */
const entry = (type: number, payload: object, Row?: number): DataEntry =>
  dataEntry(type, { ...cow, Row, toPayload: () => JSON.stringify({ ...cow, ManagementID: '1', EventDate, Animal: { ...cow, ManagementID: '1' }, ...payload }) })

/**
 * Replaces the whole task, so entries of an earlier call are gone, and a call without arguments
 * leaves an empty visit.
 */
function visited(...DataEntries: DataEntry[]): void {
  taskModel.value = Object.assign(new Task(), { DataEntries })
}

/**
 * By default she calved 400 days ago, was served 300 days ago, scanned in calf 250 days ago and
 * dried off 80 days ago. `stats` overrides single figures.
 */
function practiceKnows(stats: Partial<FertilityStats> = {}): void {
  const FertilityStats = {
    Calved: ago(400),
    Heat: ago(330),
    ServiceDates: [ago(300)],
    Services: 1,
    LastService: ago(300),
    DryOff: ago(80),
    LastScan: ago(250),
    Result: '+',
    Conception: ago(300),
    ...stats,
  } as FertilityStats
  // Read after the merge, so that the condition and transition figures agree with an overridden
  // calving or drying off.
  const { Calved, DryOff } = FertilityStats
  const condition = { Calved, DryOff, PredictedCalving: ago(18), Scores: [], AllBackFat: [], LatestScores: [] }
  updateLookup([
    {
      ...structuredClone(blankAnimal),
      ID: 'C0',
      AnimalID: 'UK 1',
      ManagementID: '1',
      FertilityStats,
      BCSStats: condition,
      TCMStats: { Calved, DryOff, Lactation: 2, Preventions: [], Diagnoses: [], KetoTable: [] },
    } as AnimalRecord,
  ])
}

/**
 * Type and day are set before the animal is added, so both are there when her figures are taken
 * over. The type matters because a record does not hear entries of its own form as news.
 */
function begun<Form extends AnimalForm>(record: Form, type?: number): Form {
  record.FormType = type
  record.moveTo(EventDate)
  record.addAnimal(_getAnimal('C0'))
  return record
}

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

beforeEach(() => {
  // Noon of the day that `ago(0)` stands for.
  vi.setSystemTime('2027-04-10T12:00:00')
  emptyLookup()
  practiceKnows()
  visited()
})

// Each form keeps a calving under a key and shape of its own, and all four must lead to the same
// figures.
it.each<[form: string, entry: DataEntry]>([
  ['breeding events', entry(types.HeatService, { Data: [{ Type: 'Calving', Date: ago(10) }] })],
  ['herd visit', entry(types.VetTech, { CalvingDate: [{ CalveDate: ago(10) }] })],
  ['beef fertility', entry(types.NewBeefFertility, { CALVING: [{ Date: ago(10) }] })],
  ['calf health', entry(types.CalfHealth, { CALVINGS: [{ Date: ago(10) }] })],
])('a calving that the %s form has noted on this visit counts on all others', (_, noted) => {
  // The second calving is dated one day after the record. If it counted, `Calved` would not be 10.
  visited(noted, entry(types.HeatService, { Data: [{ Type: 'Calving', Date: ago(-1) }] }))
  // The drying off of 80 days ago belongs to the time before this calving, so it is blank again.
  expect(begun(new BCS_Form())).toMatchObject({ Calved: 10, DryOff: '', Stage: 'Fresh Calved' })
  expect(begun(new TCM_Form())).toMatchObject({ Calved: 10, DryOff: '', Stage: 'Fresh Calved' })
  // Service and scan, 300 and 250 days ago, lie before the calving too, which is why they no
  // longer count.
  expect(begun(new Fertility_Form())).toMatchObject({ Calved: 10, Services: 0, Status: 'FreshCow', Stage: 'FreshCalved', Result: '', LastScan: 0 })
  expect(begun(new BackFat())).toMatchObject({ LastCalved: 10, Stage: 'FreshCalved' })
  expect(begun(new BeefFertility())).toMatchObject({ LastCalved: 10, Stage: 'Fresh Calved' })
  expect(begun(new HeatService_Form()).Calved).toBe(10)
})

it('services, heats and dryings off count too, each once, also when the practice knows them by now', () => {
  const events = [{ Type: 'Service', Date: ago(5) }, { Type: 'Heat', Date: ago(6) }]
  // The service of five days ago is noted by two forms. With the one that the practice knows that
  // makes 2, not 3.
  visited(
    entry(types.HeatService, { Data: events }),
    entry(types.VetTech, { HeatService: [{ ServiceDate: ago(5) }] }),
    entry(types.Udder, { Date: ago(3) }, udderDataTypes.DryOff),
  )
  // A function, because the records must be made anew after the practice's figures have changed.
  const figures = () => {
    const { Services, LastService, LastHeat, DryDate } = begun(new Fertility_Form())
    return [Services, LastService, LastHeat, DryDate, begun(new BCS_Form()).DryOff, begun(new HeatService_Form()).Service]
  }
  expect(figures()).toEqual([2, 5, 6, ago(3), 3, 5])
  // Now the practice knows the same service, heat and drying off that the visit still holds, and
  // no figure may move.
  practiceKnows({ ServiceDates: [ago(300), ago(5)], Services: 2, LastService: ago(5), Heat: ago(6), DryOff: ago(3) })
  expect(figures()).toEqual([2, 5, 6, ago(3), 3, 5])
})

it('a record knows its own dates only from itself, and keeps the figures of its day', () => {
  const scan = begun(new Fertility_Form(), types.Fertility)
  scan.addServiceDate(ago(5))
  scan.addCalvedDate(ago(60))
  const payload = scan.toPayload()
  // The visit holds the scan itself as a stored entry, besides a calving two days after the
  // record's day.
  visited(dataEntry(types.Fertility, scan), entry(types.HeatService, { Data: [{ Type: 'Calving', Date: ago(-2) }] }))
  const again = madeFor(types.Fertility, () => new Fertility_Form(JSON.parse(payload) as object))
  // Opening a stored record and saving it again must not change a character, whatever was noted
  // since.
  expect(again.toPayload()).toBe(payload)
  again.removeFromServiceDates(ago(5))
  again.removeFromCalvingDates(ago(60))
  // With its own dates removed it falls back on the practice: one service and a calving 400 days
  // ago. Had it heard its own stored entry as news, the calving would still be at 60.
  expect([again.Services, again.Calved]).toEqual([1, 400])

  practiceKnows({ Calved: ago(-2), ServiceDates: [], Services: 0, LastService: null, LastScan: null, Result: '' })
  // The practice has meanwhile moved on to a newer calving without services, but the stored record
  // keeps the 60, 1 and 5 of its day.
  expect(new Fertility_Form(JSON.parse(payload) as object)).toMatchObject({ Calved: 60, Services: 1, LastService: 5 })
})

it('no unregistered calf gets the number of another one, and each may keep its own', () => {
  const calf = (ID: string): CalfHealth => {
    const record = madeFor(types.CalfHealth, () => new CalfHealth())
    record.addAnimal(null, ID)
    return record
  }
  visited(dataEntry(types.CalfHealth, calf('A5')), dataEntry(types.CalfHealth, calf('A7')))
  // Gives the fields that have a problem with this number. It changes the record, which is then
  // used again with the next number.
  const numbered = (record: CalfHealth, number: string): string[] => {
    record.UNKNOWN.ManagementID = number
    return Object.keys(record.UNKNOWN.problems())
  }
  // 'a-5' is the same number as 'A5', so neither case nor a hyphen makes it a new one.
  expect(numbered(calf('A8'), 'a-5')).toEqual(['ManagementID'])
  const stored = madeFor(types.CalfHealth, () => new CalfHealth(JSON.parse(calf('A7').toPayload()) as object))
  // A5 belongs to the other calf, A9 is free, and A7 is its own number, found on the visit in its
  // own stored entry.
  expect(['A5', 'A9', 'A7'].map((number) => numbered(stored, number).length)).toEqual([1, 0, 0])
})

it('a scan of the herd visit goes by the calving that was noted beside it', () => {
  const record = begun(new VetTech_Wrap(), types.VetTech)
  // This calving stands on the unsaved record and not among the entries of the visit, so the scan
  // has to take it from the record it is given.
  record.CalvingDate = [new VetTech_CalvingDate({ CalveDate: ago(10) })]
  expect(new VisitScan().tell(record)).toMatchObject({ Calved: 10, Status: 'FreshCow' })
})

it('what other forms have found last, up to the record’s day, stands there as the last result', () => {
  // The second scan is from the day after and must not be heard. The entry with a height alone
  // comes after the weight and must not blank it.
  visited(
    entry(types.Fertility, { Pregnant: false, BCS: '3.25', Stage: 'Peak' }),
    entry(types.Fertility, { Pregnant: true, Days: 50, BCS: '2.00', Stage: 'Peak', EventDate: ago(-1) }),
    entry(types.HeightsWeights, { Weight: '90' }),
    entry(types.HeightsWeights, { Height: '120' }),
  )
  expect(begun(new BCS_Form()).LastScore).toBe(3.25)
  // As a record of the scanning form it passes over the scans, and the practice has no score to
  // offer.
  expect(begun(new BCS_Form(), types.Fertility).LastScore).toBeNull()
  expect(begun(new BeefFertility())).toMatchObject({ LastWeight: '90', LastBCS: '3.25' })
  // The scan without pregnancy replaces the practice's '+' by '-', and its day becomes that of the
  // last scan.
  expect(withNews(_getAnimal('C0')!, EventDate)).toMatchObject({ LastWeight: 90, LastBCSScore: 3.25, FertilityStats: { Result: '-', LastScan: EventDate } })
  visited(entry(types.HeatService, { Data: [{ Type: 'Calving', Date: ago(1) }] }))
  // One new calving raises the lactation from 2 to 3 and clears the result of the scan before it.
  expect(withNews(_getAnimal('C0')!, EventDate)).toMatchObject({ TCMStats: { Lactation: 3 }, FertilityStats: { Calved: ago(1), Result: '' } })
  // The dose of a calf goes by the form on which it was weighed, too.
  visited(entry(types.CalfHealth, { HW: { _NewWeighingsToDisplay: [{ Weight: '88.5' }] } }))
  // The weight from the calf form reaches her figures, yet it is not among the findings listed as
  // weighings.
  expect([withNews(_getAnimal('C0')!, EventDate).LastWeight, findings(taskModel.value!, 'weighings')]).toEqual([88.5, []])
})

it('what the herd visit has given her is known to whoever treats her next, but not to its own correction', () => {
  // Two products are on the entry but one alone is marked as treated, so Calcium must not turn up.
  const given = entry(types.VetTech, {
    EventDate: localText(),
    Treatments: ['Meloxicam', 'Calcium'].map((Description) => ({ Description, IsProduct: true, IsTreated: Description === 'Meloxicam' })),
  })
  visited(given)
  // The second argument names the entry that is being corrected. Leaving it out of the count keeps
  // it from warning about itself.
  expect([medicinesGiven(cow), medicinesGiven(cow, given.ID)]).toEqual([[expect.objectContaining({ name: 'Meloxicam' })], []])
  const lastOf = (besides?: string) => withNewMedicines(_getAnimal('C0')!, besides).LastTreatmentName
  expect([lastOf(), lastOf(given.ID)]).toEqual(['Meloxicam', null])
  const once = withNewMedicines(_getAnimal('C0')!)
  // `once` already holds the medicine as if the practice had sent it, so adding the visit's news
  // again must not double it.
  expect(withNewMedicines(once).Treatments, 'the practice has told of it').toHaveLength(1)
})

it('a result that another form denies is said, and saved all the same', () => {
  visited(entry(types.BeefFertility, { SCAN: { Pregnant: false } }))
  const scan = new VisitScan().tell(begun(new VetTech_Wrap(), types.VetTech))
  // As long as the scan has no result of its own, the other one is shown but contradicts nothing.
  expect([scan.ScannedElsewhere, scan.Contradicted]).toEqual([{ Pregnant: false, Days: 0, ago: 0 }, null])
  scan.setSection('Pregnant')
  scan.setDuration(60)
  // The contradiction carries the other form's result, while `problems` stays empty and so does
  // not keep the scan from being saved.
  expect([scan.Contradicted?.Pregnant, scan.problems()]).toEqual([false, {}])
  scan.setSection('NotPregnant')
  expect(scan.Contradicted).toBeNull()
})

it('the quarters that were found sick are known on the whole visit', () => {
  // The examination names one quarter and leaves the rest out, the milk test has a grade or null
  // for each. Both must come out as plain true or false.
  visited(entry(types.Udder, { FL: true }, udderDataTypes.Examination), entry(types.Udder, { FL: '-', FR: 'T', BL: 2, BR: null }, udderDataTypes.CMT))
  // One finding for each entry, not merged: front left is sick by the examination and not by the
  // milk test.
  expect(foundBy(EventDate, cow, 'sickQuarters')).toMatchObject([{ FL: true, BR: false }, { FL: false, FR: false, BL: true, BR: false }])
})

it('a calving that the herd visit has noted counts before a later one of the practice', () => {
  // The practice knows of a calving 400 days ago, which is later than the 410 noted here. The
  // visit's own date still wins.
  visited(entry(types.VetTech, { VetTechBCS: [{ Score: '2.5' }], CalvingDate: [{ CalveDate: ago(410) }] }))
  expect(findings(taskModel.value!, 'conditionScores')).toMatchObject([{ CalvedDate: ago(410) }])
})

it('what was noted elsewhere tells reports where a scored cow stood', () => {
  // The score's own form says nothing of a calving here, so it has to come from the breeding
  // events.
  visited(entry(types.VetTech, { VetTechBCS: [{ Score: '2.5' }] }), entry(types.HeatService, { Data: [{ Type: 'Calving', Date: ago(10) }] }))
  expect(findings(taskModel.value!, 'conditionScores')).toMatchObject([{ CalvedDate: ago(10), Stage: 'Fresh Calved' }])
})

it('every form hears that a calf was sold or has died, until that is taken back', () => {
  const left = () => visit.tells(cow, 'disposals').map(({ Method }) => Method)
  const calf = (Method: string) => entry(types.CalfHealth, { CALVINGS: [], DEATHS: { Method, DateOut: EventDate, Reason: '' } })
  // The comma stores the entry first and then reads what is heard. As `visited` replaces the task,
  // the empty method stands for a disposal that was taken back.
  const heard = ['Sold', 'Dead', ''].map((method) => (visited(calf(method)), left()))
  expect(heard).toEqual([['Sold'], ['Dead'], []])
})

// The dates are given to the constructor and stay put when the record is moved.
it.each<[form: string, record: BCS_Form | Fertility_Form]>([
  ['a calving on the form for body condition', new BCS_Form({ CalvingDates: [ago(0)] })],
  ['a service on a scan', new Fertility_Form({ ServiceDates: [ago(0)] })],
])('%s is not later than its record, whose day was moved since', (_form, record) => {
  record.moveTo(EventDate)
  expect(record.problems()).not.toHaveProperty('EventDate')
  // Three days earlier, the date of `ago(0)` lies after the recording, and the error must appear.
  record.moveTo(ago(3))
  expect(record.problems()).toMatchObject({ EventDate: "An event can't be later than its recording" })
})
