/*
 * Fills in the two beef fertility forms for a made-up herd and checks the figures they show, the
 * text they store and what the findings read back from it. A test hands animals to the lookup,
 * starts a dated record for one of them, enters sub-forms through the same `OpenKind` as the hub,
 * then compares the payload or rebuilds a form from it. The lookup and the language are shared by
 * the whole module, so both are set anew before each test. Emptying or refilling the lookup
 * halfway through shows which figures come from the record itself and which from the herd.
 */
import { readFileSync } from 'node:fs'
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { _setRes } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { blankFertility } from '@/models/clients/animalStats'
import { clientOfTask } from '@/models/clients/current'
import { BF_HEAT, BF_SERVICE } from '@/models/entries/beef/beefEvents'
import { BeefFertility } from '@/models/entries/beef/beefFertility'
import { beefFindings, countEvents } from '@/models/entries/beef/beefFindings'
import type { BeefForm } from '@/models/entries/beef/BeefForm'
import { NewBeefFertility } from '@/models/entries/beef/newBeefFertility'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { blankAnimal } from '../../../../practice/demo/herds'
import { OpenKind, type Kind } from '../hub'

/**
 * The day from which `ago` counts. It has to stay the same day as the one in `ago` and in the
 * faked clock, or every expected number of days shifts.
 */
const EventDate = '2026-12-01T10:30:00.0000000'
/**
 * Midnight that many days before 1 December 2026, with seven decimals and no zone: `ago(3)` is
 * `2026-11-28T00:00:00.0000000`. A negative number lies after the event, so `ago(-9)` is 10
 * December.
 */
const ago = (days: number): string => new Date(Date.UTC(2026, 11, 1 - days)).toISOString().replace('Z', '0000')

/**
 * IDs follow the position: the first animal is C0, the second C1. Given fields come last and win
 * over the blank ones. The deep copy keeps nested objects of `blankAnimal` from being shared
 * between animals and tests. A second call hands in C0 again with other data, which is how a test
 * lets the herd change.
 */
function herd(...animals: Partial<AnimalRecord>[]): void {
  updateLookup(
    animals.map((animal, index) =>
      structuredClone<AnimalRecord>({ ...blankAnimal, ID: `C${index}`, AnimalID: `UK 1 70000${index}`, ManagementID: String(index), Sex: 'Female', ...animal })
    ),
  )
}

/**
 * The animal is taken from the lookup, so `herd` has to run first. Gives back the same record, not
 * a copy.
 */
function begun<Form extends BeefForm>(record: Form, ID = 'C0'): Form {
  record.moveTo(EventDate)
  record.addAnimal(_getAnimal(ID))
  return record
}

/** Fills in a sub-form as the page does, and saves it. */
function enter<Key extends 'SCAN' | 'BCS' | 'HW' | 'HEAT' | 'SERVICE'>(
  record: BeefForm,
  key: Key,
  fill: (part: BeefForm[Key] extends (infer Part)[] ? Part : BeefForm[Key]) => void,
): boolean {
  // Heats and services are kept as lists on the record, so what is filled in is a new element. For
  // the other keys this is undefined.
  const listOf = { HEAT: BF_HEAT, SERVICE: BF_SERVICE }[key as string]
  const open = new OpenKind({ key, title: 'Heat', fields: {}, listOf } as unknown as Kind, record, false, 'another')
  fill(open.pending as never)
  // False when the part is refused, such as a heat without a date; the record's list is then as
  // long as before.
  return open.join()
}

/**
 * Goes through text, so only what the payload carries survives. Taking the constructor from the
 * record lets one helper serve both forms.
 */
const reopened = <Form extends BeefFertility | NewBeefFertility>(record: Form): Form =>
  new (record.constructor as new(payload: object) => Form)(JSON.parse(record.toPayload()) as object)

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

// A test that fails halfway could leave German texts or its animals behind, hence the language and
// the lookup are reset here and not just once.
beforeEach(async () => {
  vi.setSystemTime('2026-12-01T11:00:00')
  await _setRes('en')
  emptyLookup()
  clientOfTask.client = () => null
})

it('is stored as the practice knows it, and stays so when the cow has left the herd', () => {
  herd({
    FertilityStats: {
      ...blankFertility,
      Calved: ago(120),
      Heat: ago(61),
      ServiceDates: [ago(61)],
      Services: 1,
      LastScan: ago(20),
      Result: '+',
      Conception: ago(61),
    },
    DOB: ago(1500),
  })
  const record = begun(new BeefFertility())
  enter(record, 'SCAN', (scan) => {
    scan.setResult(true)
    scan.setDuration(8, 'weeks')
    scan.setMultiple(2)
  })
  enter(record, 'BCS', (score) => void (score.Score = '2.50'))
  enter(record, 'SERVICE', (service) => void Object.assign(service, { Date: ago(3), Method: 'Bull', BullName: 'Rufus' }))
  // Compared as text with an indent of one, so the order of the keys counts as well as their
  // values.
  const sample = readFileSync(new URL('../../../models/entries/beef/beefFertility.sample.json', import.meta.url), 'utf8').trim()
  expect(JSON.stringify(JSON.parse(record.toPayload()), null, 1)).toBe(sample)

  expect(reopened(record).toPayload()).toBe(record.toPayload())
  const again = JSON.parse(record.toPayload()) as BeefFertility
  // With no herd to ask, whatever the payload doesn't hold itself would now come out blank.
  emptyLookup()
  expect(new BeefFertility(again).toPayload()).toBe(JSON.stringify(again))
})

it.each([BeefFertility, NewBeefFertility])('a correction while the herd is not on the device keeps what only its list tells', (Form) => {
  const condition = { Scores: [{ Date: ago(30), Score: 3.25 }], AllBackFat: [], LatestScores: [], DryOff: null, PredictedCalving: ago(-9) }
  herd({
    Tag: 'Recheck',
    DOB: ago(900),
    FertilityStats: { ...blankFertility, Calved: ago(400), ServiceDates: [ago(280), ago(255)], Services: 2, RecheckRequired: true },
    BCSStats: condition as unknown as AnimalRecord['BCSStats'],
    HeightWeights: [[900, 40], [60, 500]].map(([days, Weight]) => ({ WeighDate: ago(days!), Weight })) as AnimalRecord['HeightWeights'],
  })
  const stored = begun<BeefFertility | NewBeefFertility>(new Form()).toPayload()
  emptyLookup()
  // Makes sure that a figure from the herd's list was stored at all; otherwise the comparison
  // below could pass with blanks on both sides.
  expect(stored).toContain('"LastBCS":"3.25"')
  expect(new Form(JSON.parse(stored) as object).toPayload()).toBe(stored)
})

it('shows the latest event, whoever told of it', () => {
  herd({
    FertilityStats: { ...blankFertility, Heat: ago(10), DryOff: ago(200) },
    BCSStats: { Scores: [], AllBackFat: [], LatestScores: [], DryOff: ago(90), PredictedCalving: null },
  })
  const record = begun(new NewBeefFertility())
  // The herd tells of a heat 10 days ago. One entered for 15 days ago is older and changes
  // nothing; one for 4 days ago takes over.
  const heats = [15, 4].map((days) => {
    enter(record, 'HEAT', (heat) => void (heat.Date = ago(days)))
    return record.LastHeat
  })
  // Takes back the heat of 4 days ago, so the herd's 10 has to return although the one of 15 days
  // ago is still listed.
  record.HEAT.pop()
  expect([...heats, record.LastHeat, record.LastDry]).toEqual([10, 4, 10, 200])
  // Without a day nobody has seen a heat.
  expect([enter(record, 'HEAT', (heat) => void (heat.Comment = 'restless')), record.HEAT.length]).toEqual([false, 1])
})

it('keeps the figures of its day when it is corrected after the next calving', () => {
  const stats = {
    ...blankFertility,
    Calved: ago(300),
    Heat: ago(200),
    ServiceDates: [ago(200)],
    Services: 1,
    LastScan: ago(100),
    Result: '+',
    Conception: ago(200),
  }
  const condition = { Scores: [], AllBackFat: [], LatestScores: [], DryOff: ago(40), PredictedCalving: ago(-10) }
  herd({ FertilityStats: stats, BCSStats: condition })
  const record = begun(new BeefFertility())
  enter(record, 'BCS', (score) => void (score.Score = '2.50'))
  enter(record, 'HEAT', (heat) => void (heat.Date = ago(190)))
  const figures = ({ CalvedDate, LastCalved, LastHeat, LastService, Services, LastScan, Result, Stage }: BeefForm): unknown[] => [
    CalvedDate,
    LastCalved,
    LastHeat,
    LastService,
    Services,
    LastScan,
    Result,
    Stage,
  ]
  const before = figures(record)
  const stored = JSON.parse(record.toPayload()) as BeefFertility
  // The heat is the entered one, 190 days ago, not the herd's 200. The result carries the days
  // since conception: 200.
  expect(before).toEqual([ago(300), 300, 190, 200, 1, 100, '+200', 'Close up Dry'])

  // The same cow after her next calving: she calved 9 days after the event, and her heat and
  // service came 30 days after it. None of that may reach the stored record.
  herd({
    FertilityStats: { ...blankFertility, Calved: ago(-9), Heat: ago(-30), ServiceDates: [ago(-30)], Services: 1 },
    BCSStats: { ...condition, PredictedCalving: null },
  })
  expect(figures(new BeefFertility(stored))).toEqual(before)
  // Written up later: what has happened since isn't taken for what was.
  expect(figures(begun(new NewBeefFertility())).slice(0, 7)).toEqual(['', 0, 0, 0, 0, 0, ''])
})

it('counts a pregnancy back to one service after the other, and refuses one that no scan can tell', () => {
  herd(
    { FertilityStats: { ...blankFertility, ServiceDates: [ago(66), ago(24)], Services: 2 } },
    { FertilityStats: { ...blankFertility, ServiceDates: [ago(40)], Services: 1 } },
  )
  const record = begun(new NewBeefFertility())
  enter(record, 'SERVICE', (service) => void (service.Date = ago(3)))
  const days: (number | '')[] = []
  // Each tap goes one service further back, and every call adds its four readings to `days`. For
  // 66 no duration is set by hand, so the one counted from the last service stands.
  const entered = (duration: number | ''): boolean => enter(record, 'SCAN', (scan) => {
    scan.setResult(true)
    for (let tap = 0; tap < 4; tap++) {
      days.push(scan.NextService)
      if (scan.NextService) scan.useServiceDate()
    }
    if (duration !== 66) scan.setDuration(duration)
  })
  expect([entered(9), entered(''), entered(66)]).toEqual([false, true, true])
  // The service entered here comes first, then the herd's two. The 0 says that no earlier one is
  // left.
  expect(days.slice(-4)).toEqual([3, 24, 66, 0])
  expect([record.Result, record.LastService, record.Services]).toEqual(['+66', 3, 2])

  // What was counted from one cow's service says nothing of another cow.
  record.addAnimal(_getAnimal('C1'))
  // The positive result and the entered service stay; only the 66 days go.
  expect([record.Result, record.SERVICE.length]).toEqual(['+', 1])
})

it('tells how an animal has grown since its birth and since its last weighing', () => {
  const weighing = (WeighDate: string, Weight: number) => ({
    WeighDate: `${WeighDate}T00:00:00.0000000`,
    Weight,
    Height: null,
    Stage: '',
    Note: '',
    Source: '',
  })
  const weighings = [weighing('2026-03-06', 46), weighing('2026-06-04', 154)]
  herd({ DOB: '2026-03-01T00:00:00.0000000', HeightWeights: weighings })
  const record = begun(new BeefFertility())
  record.moveTo('2026-07-04T09:00:00.0000000')
  const gains = (): (string | null)[] => [record.DLWG, record.DLWGP]
  // From 46 on 6 March to 154 on 4 June: 108 in 90 days is 1.20. Without a weight entered on this
  // record there is no gain since the last weighing.
  expect(gains()).toEqual(['1.20', null])
  enter(record, 'HW', (weight) => void (weight.Weight = '196'))
  // Since the first weighing (196 - 46) / 120 days = 1.25, since the last one (196 - 154) / 30
  // days = 1.40.
  expect([gains(), record.LastWeight]).toEqual([['1.25', '1.40'], '196'])

  // The practice has sent the weight back since.
  herd({ DOB: '2026-03-01T00:00:00.0000000', HeightWeights: [...weighings, weighing('2026-07-04', 196)] })
  const corrected = reopened(record)
  enter(corrected, 'HW', (weight) => void (weight.Weight = '199'))
  // Still measured from 4 June: (199 - 154) / 30 = 1.50. The 196 that came back is of the record's
  // own day and mustn't count as the weighing before.
  expect(corrected.DLWGP).toBe('1.50')
})

it('keeps a remark without a result, and tells it as what it is', () => {
  herd({})
  const record = begun(new BeefFertility())
  expect([record.isDefault(), beefFindings.scans(record)]).toEqual([true, []])
  enter(record, 'SCAN', (scan) => void (scan.Comments = 'Too thin'))
  expect(record.isDefault()).toBe(false)
  const stored = JSON.parse(record.toPayload()) as BeefFertility
  expect(beefFindings.scans(stored)).toMatchObject([{ Pregnant: null, Comments: 'Too thin', Status: '' }])
  // A remark alone is listed as a scan, but it is no breeding event and doesn't add to the count.
  expect([beefFindings.breedingEvents(stored), beefFindings.weighings(stored), countEvents(stored)]).toEqual([[], [], 0])
})

it.each([['older', BeefFertility], ['newer', NewBeefFertility]] as const)('the %s form is read in every language', async (_, Form) => {
  herd({ FertilityStats: { ...blankFertility, Calved: ago(100), Services: 1 } })
  await _setRes('de-de')
  const record = begun(new Form())
  enter(record, 'BCS', (score) => void (score.Score = '3.00'))
  enter(record, 'SCAN', (scan) => {
    scan.setResult(false)
    scan.setMultiple('N/A')
    Object.assign(scan, { TreatmentProtocolIDs: ['p1', 'p2'], TreatmentProtocolNames: ['Ovsynch', 'Prostaglandin'] })
  })
  expect([record.Result, record.LastProtocol]).toEqual(['-Tx', 'Ovsynch, Prostaglandin'])
  const stored = JSON.parse(record.toPayload()) as BeefForm
  // Entered under German texts and read under English ones: the stage, the status and the sign of
  // the result mustn't depend on the language at the time of storing.
  await _setRes('en')
  expect(beefFindings.conditionScores(stored)).toMatchObject([{ Score: '3.00', Stage: 'Peak Lactation' }])
  expect(beefFindings.scans(stored)).toMatchObject([{ Pregnant: false, Status: 'PDNegative' }])
  expect(reopened(record).SCAN).toMatchObject({ Multiple: 'N/A', Status: 'PDNegative' })
})

it('remembers with which cows a bull ran, and no period that says nothing', () => {
  herd({ Sex: 'Male' })
  const record = begun(new NewBeefFertility())
  record.BULL.Periods[0]!.Group = 'g1'
  // A new record already has one period. This adds a second that stays blank, and the payload
  // leaves it out.
  record.BULL.add()
  const stored = JSON.parse(record.toPayload()) as BeefForm
  expect([stored.BULL, countEvents(stored)]).toEqual([[{ Group: 'g1', DateIn: '', DateOut: '' }], 1])
  expect(reopened(record).BULL.Periods).toHaveLength(1)
})

it('names its entry once it is corrected', () => {
  herd({})
  const record = begun(new NewBeefFertility())
  // The ID is handed over both times, but only a form built from a stored payload writes it; a new
  // one stores null.
  const idIn = (one: NewBeefFertility, ID: string): unknown => (JSON.parse(one.toPayload(ID)) as NewBeefFertility).DataID
  expect([idIn(record, 'E1'), idIn(reopened(record), 'E1')]).toEqual([null, 'E1'])
})
