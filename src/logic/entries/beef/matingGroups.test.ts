/*
 * Checks the editor of mating groups against a herd of six animals that is laid out anew before
 * each test. The tests change what is pending or add and remove animals, then read which animals
 * are members. Several send the group through its stored form and open it again, since rules that
 * are written one way and read another would only show there. The last ones cover merging two
 * edits, time zones and ranges with one end.
 */
import { beforeAll, beforeEach, expect, it } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import { changedParts, mergeRecord } from '@/core/edits'
import { _setRes } from '@/core/texts'
import type { AnimalRecord, FertilityStats } from '@/data/contract/animals'
import { emptyLookup, updateLookup } from '@/models/clients/animals'
import { groupRecord } from '@/models/clients/groups'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { blankAnimal } from '../../../../practice/demo/herds'
import { MatingEditor } from './matingGroups'

/**
 * Counted back from today, so that an age in months stays the same whenever the tests run.
 */
const born = (months: number): string => localText(dayjs().subtract(months, 'month'))
const on = (day: string): string => `${day}T00:00:00.0000000`

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

beforeEach(() => {
  emptyLookup()
  // An animal without a calving gets null. The rest makes her a female of 60 months unless `more`
  // says otherwise.
  const animal = (ID: string, Calved: string | null, more: Partial<AnimalRecord> = {}) =>
    structuredClone<AnimalRecord>({
      ...blankAnimal,
      ID,
      ManagementID: ID,
      AnimalID: `UK ${ID}`,
      Sex: 'Female',
      DOB: born(60),
      FertilityStats: { Calved } as FertilityStats,
      ...more,
    })
  // The calvings lie around a range from April to June: 20 June is inside although the range is
  // given as ending on 1 June, 1 July is outside.
  updateLookup([
    animal('1', on('2027-04-02')),
    animal('2', on('2027-06-20')),
    animal('3', on('2027-07-01')),
    animal('4', on('2027-02-01'), { FinalLactation: true }),
    animal('5', null, { DOB: born(30) }),
    animal('6', null, { Sex: 'Bull' }),
  ])
})

/**
 * IDs of one character let a whole list be compared as one word, order included.
 */
const numbers = ({ members }: MatingEditor): string => members.map(({ ID }) => ID).join('')
/** As a device reads it that has got the group. */
const reopened = (editor: MatingEditor): MatingEditor => new MatingEditor(groupRecord(JSON.parse(JSON.stringify(editor.toGroup())) as object))

it('takes those that calved in these months, and whom else the user lets in', () => {
  const editor = new MatingEditor()
  expect(numbers(editor)).toBe('')
  Object.assign(editor.pending, { Sex: 'Female', CalvingFrom: on('2027-04-01'), CalvingTo: on('2027-06-01') })
  const found = [numbers(editor)]
  editor.pending.FinalLactation = true
  found.push(numbers(editor))
  editor.pending.NoCalving = true
  found.push(numbers(editor))
  // 4 calved in February, outside the range, and comes in by her final lactation; 5 has no calving
  // and comes in by NoCalving. The bull stays out because of his sex.
  expect(found).toEqual(['12', '124', '1245'])

  editor.add([{ ID: '6' }])
  editor.remove({ ID: '2' })
  expect([numbers(editor), numbers(reopened(editor))]).toEqual(['1456', '1456'])
  expect({ ...reopened(editor).pending }).toEqual({ ...editor.pending })
  // 2 fits the criteria again once she is no longer removed, and 6 was there by hand alone, so
  // both lists have to end empty.
  editor.add([{ ID: '2' }])
  editor.remove({ ID: '6' })
  expect([numbers(editor), editor.pending.added, editor.pending.removed]).toEqual(['1245', [], []])
})

it('keeps the animals of a group that was picked in the groups dialog', () => {
  // The record has no rules, so its list of animals is read as added by hand. ELSEWHERE isn't in
  // the lookup: it is no member, but has to survive in what is stored.
  const editor = new MatingEditor(groupRecord({ id: 'g', name: 'Spring', Mating: true, Basic: true, animals: ['1', '6', 'ELSEWHERE'] }))
  expect([editor.isChanged(), numbers(editor)]).toEqual([false, '16'])
  editor.remove({ ID: '6' })
  expect([editor.toGroup().animals, numbers(reopened(editor))]).toEqual([['1', 'ELSEWHERE'], '1'])
})

it('keeps what two vets change by hand at the same time', () => {
  const [a, b, c] = ['A', 'B', 'C'].map((letter) => `${letter}0000000-0000-4000-8000-000000000000`) as [string, string, string]
  updateLookup([a, b, c].map((ID) => structuredClone<AnimalRecord>({ ...blankAnimal, ID, Sex: 'Bull', DOB: born(60) })))
  const begun = new MatingEditor()
  begun.add([{ ID: a }])
  const stored = begun.toGroup()
  // Both start from the same stored group with A in it; one adds B, the other C, and neither
  // addition may replace the other.
  const [here, there] = [new MatingEditor(stored), new MatingEditor(stored)]
  here.add([{ ID: b }])
  there.add([{ ID: c }])
  const parts = changedParts(stored, here.toGroup())
  const merged = mergeRecord(here.toGroup(), there.toGroup(), Object.fromEntries(parts.map((part) => [part, 'save'])))
  expect(new MatingEditor(merged).members.map(({ ID }) => ID).sort()).toEqual([a, b, c])
})

it('means the same months in another country', () => {
  const editor = new MatingEditor()
  Object.assign(editor.pending, { CalvingFrom: on('2027-04-01'), CalvingTo: on('2027-06-01') })
  // Two hours ahead of UTC, 1 April begins at 22:00 on 31 March. The replacement makes it the
  // moment at which that day begins one hour further east.
  const fromAthens = JSON.stringify(editor.toGroup()).replaceAll('T22:00:00.000Z', 'T21:00:00.000Z')
  const elsewhere = new MatingEditor(groupRecord(JSON.parse(fromAthens) as object))
  expect([numbers(elsewhere), elsewhere.pending.CalvingTo]).toEqual(['12', on('2027-06-01')])
})

it('has those in their final lactation among all others, unless they alone are wanted', () => {
  const editor = new MatingEditor()
  editor.pending.FinalLactation = true
  expect(numbers(editor)).toBe('4')
  editor.pending.Sex = 'Female'
  expect(numbers(editor)).toBe('12345')
})

it('says where a range lacks an end, and counts it only with both', () => {
  const editor = new MatingEditor()
  Object.assign(editor.pending, { Sex: 'All', AgeFrom: 24 })
  expect([numbers(editor), Object.keys(editor.problems.value)]).toEqual(['123456', ['AgeTo']])
  // 5 is 30 months old, the others 60. With AgeFrom alone the age was no criterion, so all six
  // were found.
  editor.pending.AgeTo = 36
  expect([numbers(editor), editor.problems.value]).toEqual(['5', {}])
})
