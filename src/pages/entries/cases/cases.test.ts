/*
 * Checks syndromic cases from their names and signs to the client's report, without a browser. A
 * demo library is mapped into the lookups before the first test, and small builders make cases
 * from it and put them into a visit. The lookups are shared by all tests here: the one that
 * empties them has to fill them again before it ends. Expected lists are compared in order, so the
 * order in which problems, signs and pages come out is tested too.
 */
import { beforeAll, expect, test } from 'vitest'
import { _setRes, textsOf } from '@/core/texts'
import { libraries, libraryNames, staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { aboutOpenTask } from '@/logic/documents/about'
import { documentOf } from '@/logic/reports/report'
import {
  animalProblems,
  basicProblems,
  caseEntry,
  caseProblems,
  casesOf,
  newCase,
  nextName,
  signsOf,
  turnOn,
  unknownAnimal,
  type CaseAnimal,
  type SyndromicCase,
} from '@/models/cases/case'
import { otherSign, stagesOf } from '@/models/cases/lists'
import { Holding } from '@/models/clients/Holding'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { makeLibrary } from '../../../../practice/demo/library'
import { cases } from './cases'

const library = makeLibrary('en', [], false, new Date())
/**
 * A library for which the payload has nothing is mapped from an empty list, which is how fill({})
 * stands for a practice without these lists.
 */
const fill = (payload: object): void => {
  for (const name of libraryNames) mapLibrary(staticData[name], libraries[name].from(payload as never) ?? [])
}

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  fill(library)
})

const dairy = new Holding({ Species: 'Cattle', Type: 'BF921109-E379-4179-995A-112A5DCCF765', Address: { Postcode: 'ZZ1 1AB' } as never })
/**
 * A function and not a constant, because the libraries are filled in beforeAll, after the top
 * level of this module has run.
 */
const calf = (): string => stagesOf('Cattle').find(({ Name }) => Name === 'Calf')!.ID

/** With diarrhoea, in calves. */
function outbreak(Name: string, ...quantities: number[]): SyndromicCase {
  // One group of animals for each quantity: outbreak('Alpha', 1, 1, 5) has Pen 0, Pen 1 and Pen 2
  // with seven animals in all. Without any quantity the case has no animals.
  const one = { ...newCase([], dairy), Name, Animals: quantities.map((Quantity, pen) => ({ ...unknownAnimal(`Pen ${pen}`, calf()), Quantity, Sex: 'Female' })) }
  // A single tap, so the sign is there as a secondary one.
  turnOn(one.Syndromes.find(({ Name: sign }) => sign === 'Diarrhoea')!)
  return one
}

const visitWith = (...all: SyndromicCase[]): Task => Object.assign(new Task(), { DataEntries: all.map(caseEntry) })

// These rows fit a number one above both the highest in use and the count of names: 5 beats two
// names and gives 6, while 'Case 1' and 'Other' are two names and give 3. Words after 'Case' count
// as no number, but the name itself still counts.
test.each([[['Case 1', 'Case 5'], 'Case 6'], [['Case 1', 'Other'], 'Case 3'], [[], 'Case 1'], [['Case of mastitis'], 'Case 2']])(
  'after %j comes %s',
  (names, next) => {
    expect(nextName(names)).toBe(next)
  },
)

/**
 * Merges the problems of the basics, the case and each animal into one object and keeps the keys,
 * in that order. A problem that two animals share is therefore listed once.
 */
const found = (one: SyndromicCase, others: string[] = []) =>
  Object.keys({ ...basicProblems(one, others), ...caseProblems(one), ...one.Animals.reduce((all, animal) => ({ ...all, ...animalProblems(animal, one) }), {}) })
/**
 * The changes to the animal are laid over the only group of a complete case; what is in more comes
 * last and wins.
 */
const withAnimal = (animal: Partial<CaseAnimal>, more: Partial<SyndromicCase> = {}): SyndromicCase => {
  const one = outbreak('Case 1', 1)
  return { ...one, Animals: [{ ...one.Animals[0]!, ...animal }], ...more }
}

// Each case is made by a function, because the table is read while tests are collected, before
// beforeAll has filled the libraries.
test.each<[string, () => SyndromicCase, string[]]>([
  ['nothing', () => outbreak('Case 1', 1), []],
  ['all that a new one can’t know', () => newCase([]), ['Species', 'OutCode', 'Animals', 'Syndromes']],
  ['another name than the next case', () => outbreak(' Case 2 ', 1), ['Name']],
  ['the sex of one animal', () => withAnimal({ Sex: 'Mixed', Quantity: 1 }), ['Sex']],
  ['nothing for a group of both sexes', () => withAnimal({ Sex: 'Mixed', Quantity: 3 }), []],
  ['a sex that the species has', () => withAnimal({ Sex: 'Ram' }), ['Sex']],
  ['a number of animals', () => withAnimal({ Quantity: NaN }), ['Quantity']],
  ['nothing when its IDs are in small letters', () => withAnimal({ Stage: calf().toLowerCase() }, { HoldingType: dairy.Type.toLowerCase() }), []],
  ['a stage of its own species', () => withAnimal({}, { Species: 'Pigs', HoldingType: '' }), ['HoldingType', 'Stage']],
  ['words for another sign', () => withAnimal({}, { Syndromes: [{ ID: otherSign.toLowerCase(), Name: 'Other', SelectionState: 'primary' }] }), [
    'OtherSyndromeNote',
  ]],
])('a case lacks %s', (_what, make, problems) => {
  // 'Case 2' is the name already taken, so ' Case 2 ' with blanks around it must still count as
  // the same name.
  expect(found(make(), ['Case 2'])).toEqual(problems)
})

test('a practice without these lists can have cases too, and horses have the stages of rarer animals', () => {
  expect(stagesOf('Horses').map(({ Name }) => Name)).toEqual(['Adult', 'Old', 'Young'])
  // With empty lists the type of holding stays as the client has it, and an animal with an empty
  // stage is no problem, since there is nothing to choose from.
  fill({})
  expect(newCase([], dairy)).toMatchObject({ Species: 'Cattle', HoldingType: dairy.Type, OutCode: 'ZZ1 1AB' })
  expect(found({ ...newCase([], dairy), Animals: [{ ...unknownAnimal('Pen 1', ''), Sex: 'Male' }] })).toEqual([])
  // Puts the lists back for the tests that follow.
  fill(library)
})

test('a sign is there after a tap, the main one after the second, and gone after the third', () => {
  const one = newCase([])
  const states = [1, 2, 3].map(() => {
    turnOn(one.Syndromes[0]!)
    return one.Syndromes[0]!.SelectionState
  })
  expect(states).toEqual(['secondary', 'primary', undefined])
  // The three taps above left this sign off, so a fourth makes it secondary again. The other sign
  // gets two taps and becomes the main one, and signsOf has to return both.
  turnOn(one.Syndromes[0]!)
  for (let tap = 0; tap < 2; tap++) turnOn(one.Syndromes[3]!)
  expect(signsOf(one).map(({ Name }) => Name)).toEqual(['Diarrhoea', 'Sudden death'])
})

test('what others have written may lack parts, and is named by its entry', () => {
  // The record has an empty ID of its own, so 'C1', the ID of the entry, must become the ID of the
  // case. Null in place of a list or a text has to come back as an empty one.
  const task = Object.assign(new Task(), {
    DataEntries: [dataEntry(41, { UID: '', ID: '', toPayload: () => '{"Name":"Scour","Animals":null,"CaseNotes":null}' }, 'C1')],
  })
  expect(casesOf(task)).toMatchObject([{ ID: 'C1', Name: 'Scour', Animals: [], CaseNotes: '' }])
  expect(casesOf(task)[0]!.Syndromes).toHaveLength(9)
})

test('the client gets an overview and a page for each case, two of one name too', async () => {
  const task = visitWith(outbreak('Alpha', 1, 1, 5), { ...outbreak('Charlie', 1), CaseNotes: 'From the market' }, outbreak('Bravo', 2), outbreak('Bravo', 3))
  const texts = await textsOf('de')
  // The report gets German texts while the app runs in English, so a heading taken from the app's
  // own language would show up here.
  const sections = await documentOf(cases.report!, task).sections({ about: aboutOpenTask(), texts, locale: 'de-de', notes: '' })
  const overview = sections.find((section) => section.kind === 'table')!
  // A line is known by its heading if it has one, otherwise by its second cell.
  expect(overview.lines.map((line) => line.heading ?? line.cells[1]!.text)).toEqual(['Charlie', 'Bravo', 'Bravo', 'Alpha'])
  const pages = sections.flatMap((section, place) => (section.kind === 'page' ? [sections[place + 1]] : []))
  // The pages keep the order of the visit, unlike the overview, and both cases named Bravo have a
  // page, so cases can't be grouped by name.
  expect(pages).toEqual(['Alpha', 'Charlie', 'Bravo', 'Bravo'].map((text) => ({ kind: 'heading', text })))
  // Alpha has 1 + 1 + 5 = 7 animals: the quantities are added up, not the groups counted.
  expect(sections).toContainEqual({ kind: 'text', text: expect.stringContaining(`${texts.AnimalCount}: 7`) as string })
})
