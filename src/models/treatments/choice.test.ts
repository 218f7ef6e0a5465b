/*
 * Checks that a treatment choice survives being stored as plain JSON and read back, and still
 * yields the same doses. A choice is built, turned into a record's fields, read again and expanded
 * into doses, which are compared as short strings. Libraries are filled once from a generated
 * payload, with the clock held at `monday`, and the tests share them.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { session } from '@/core/session'
import { _setRes, res } from '@/core/texts'
import { libraries, libraryNames, staticData } from '@/data/libraries/list'
import { labTestMastitisProtocols, mapLibrary, routeJSON, stdProductsLookup } from '@/data/libraries/lookups'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { makeLibrary } from '../../../practice/demo/library'
import {
  chosenForDryOff,
  chosenForResult,
  chosenForUdder,
  dryOffFields,
  resultFields,
  TreatmentChoice,
  treatingOfChoice,
  udderFields,
  type Chosen,
} from './choice'
import { applicationsOf } from './treating'

const monday = '2027-05-10T08:00:00.0000000'
const wednesday = '2027-05-12T08:00:00.0000000'

// Only `Date` is faked, so real timers and promises still run.
beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  const payload = makeLibrary('en', [], false, new Date(monday))
  for (const name of libraryNames) mapLibrary(staticData[name], libraries[name].from(payload) ?? [])
  vi.useFakeTimers({ now: new Date(monday), toFake: ['Date'] })
})

// Without this, `problems()` would return nothing for chosen protocols without looking at their
// steps.
beforeEach(() => void (session.isBrisvo = true))

const meloxicam = () => stdProductsLookup.value.find(({ value }) => value.startsWith('Meloxicam'))!
const cow = { DataEntryType: 28, DataEntryID: 'e', UID: 'a', ID: 'UK 1', ManagementID: '', EventDate: monday }
/**
 * One string per dose: name, quantity, day with hour, milk period. Characters 8 to 13 of
 * `2027-05-12T08:00` give `12T08`. Without `start`, doses count from the record's `EventDate`.
 */
const given = (chosen: Chosen, start?: string) =>
  treatingOfChoice(chosen, cow, start).flatMap(applicationsOf).map(({ name, quantity, time, WithdrawalMilk }) =>
    [name.split(' ')[0], quantity, time.slice(8, 13), WithdrawalMilk].join()
  )
const stored = <T>(fields: T): T => JSON.parse(JSON.stringify(fields)) as T

/**
 * Every 12 hours for 1 day makes two steps, so `CourseSteps[1]` exists once the course is
 * confirmed.
 */
function course(): TreatmentChoice {
  const choice = new TreatmentChoice()
  choice.Line.chooseProduct(meloxicam())
  Object.assign(choice.Line, { Quantity: 5, Course_Every: 12, Course_Every_Duration: 'Hours', Course_For: 1, Course_For_Duration: 'Days' })
  choice.confirmCourse(monday)
  return choice
}

test.each([
  ['the udder', (choice: TreatmentChoice) => chosenForUdder(stored(udderFields(choice, monday)))],
  ['a result', (choice: TreatmentChoice) => chosenForResult(stored(resultFields(choice, monday)))],
])('a treatment of %s is given as it was entered, after being stored too', (_of, throughStorage) => {
  const choice = course()
  expect(choice.problems()).toEqual({})
  // The first step leaves its quantity open and takes 5 from the line; only the second has its
  // own.
  choice.Line.CourseSteps[1]!.Quantity = 4
  const again = new TreatmentChoice(throughStorage(choice))
  // Compared with a second round trip, not with `choice`, because storing turns the quantity 5
  // into the text `5`.
  expect([again.problems(), JSON.stringify(again)]).toEqual([{}, JSON.stringify(new TreatmentChoice(throughStorage(again)))])
  // Confirmed for Monday but given from Wednesday: the dose times follow `start`, not the day of
  // confirming.
  expect(given(throughStorage(again), wednesday)).toEqual(['Meloxicam,5,12T08,120', 'Meloxicam,4,12T20,120'])

  const [mastitis] = labTestMastitisProtocols.value
  again.setProtocol(true)
  expect([again.problems(), given(throughStorage(again))]).toEqual([{ Protocols: res.AtLeastOneProtocolIsRequired }, []])
  again.chooseProtocols([mastitis!.ID], { delay: 0 })
  again.Protocols[0]!.Steps[0]!.Quantity = 2
  expect([again.problems(), given(throughStorage(again)).map((dose) => dose.split(',').slice(0, 3).join())]).toEqual([{}, [
    'Cloxacillin,2,10T08',
    'Cloxacillin,1,11T08',
    'Cloxacillin,1,12T08',
  ]])
})

test('a record of an older version is read with what it has', () => {
  const fields = {
    Product: meloxicam(),
    Quantity: '5',
    Units: 'ml',
    Withdrawal: '5 days',
    Course: true,
    Course_Every: '1',
    Course_Every_Duration: 'Days',
    Course_For: '2',
    Course_For_Duration: 'Days',
  } as const
  // With both ids null, unit and route must be found by name, here despite a leading space.
  const choice = new TreatmentChoice(chosenForUdder({ ...fields, Route: ` ${routeJSON.value[0]!.Name}`, UnitId: null, RouteId: null }))
  expect([choice.Line.Units?.ID, choice.Line.Route, choice.Withdrawal, choice.problems()]).toEqual([
    expect.stringMatching(/-/),
    routeJSON.value[0],
    '5 days',
    {},
  ])
  choice.confirmCourse(monday)
  expect(choice.Line.CourseSteps).toHaveLength(2)

  const [named] = labTestMastitisProtocols.value
  // The first is found despite its lower-case ID and gets its steps from the library. The second
  // has none: it gives no dose and raises no problem, yet stays stored.
  const dried = chosenForDryOff({ Protocols: [{ ID: named!.ID.toLowerCase(), Name: '' }, { ID: 'gone', Name: 'Old one' }] })
  const protocols = new TreatmentChoice(dried)
  expect([protocols.problems(), protocols.Protocols.map(({ Name }) => Name), given(dried, wednesday).length]).toEqual([{}, [named!.Name, 'Old one'], 3])
  expect(stored(dryOffFields(protocols)).Protocols).toHaveLength(2)
})

test('only a product from the list will do', () => {
  const choice = new TreatmentChoice()
  expect([choice.isBlank(), choice.problems()]).toEqual([true, { Product: res.ProductIsRequired }])
  // Typed text stays a string, so the choice is no longer blank but still lacks a product.
  choice.Line.chooseProduct('Meloxi')
  expect([choice.isBlank(), choice.problems()]).toEqual([false, { Product: res.ProductIsRequired }])
})
