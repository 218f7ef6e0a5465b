/*
 * Checks which animals a rule lets into a group, by building rules as the editor stores them and
 * asking `fits` about two made-up animals, one with a full record and one with hardly any. The
 * clock stands still at noon on 10 June 2027, and dates on record are counted back from that day,
 * so the expected numbers stay the same. Further tests cover the joining of rules in nested sets,
 * the counting of months and the keys under which fields are stored.
 */
import { expect, it } from 'vitest'
import { dayjs, localText, utcText } from '@/core/dates'
import type { AnimalRecord, BCSStats, FertilityStats } from '@/data/contract/animals'
import type { Rule, RuleSet, RuleValue } from '@/data/contract/groups'
import { conditionFields, type Comparison } from '@/static/conditions'
import { addFlatAnimalStats, type Animal } from './animalStats'
import { blankAnimal } from '../../../practice/demo/herds'
import { fieldOf, fits, readField, ruleOn } from './rules'

const now = localText(dayjs('2027-06-10T12:00'))
/**
 * Midnight unless an hour is given. Negative days lie ahead: `ago(-10)` is 20 June.
 */
const ago = (days: number, hour = 0): string => localText(dayjs('2027-06-10').subtract(days, 'day').hour(hour))
/** As the editor gives a chosen day, in a place with any clock. */
const day = (text: string): string => utcText(dayjs(text))

/**
 * A given `stats` or `condition` replaces the whole nested object of the blank animal, so fields
 * left out of it are absent, not blank.
 */
function animal({ stats, condition, ...fields }: Partial<Animal> & { stats?: Partial<FertilityStats>; condition?: Partial<BCSStats> }): Animal {
  const record = { ...blankAnimal, ID: 'C1', ...fields, ...(stats && { FertilityStats: stats }), ...(condition && { BCSStats: condition }) } as AnimalRecord
  return addFlatAnimalStats(record, '2027-06-10T00:00:00')
}

const field = (label: string) => conditionFields.find((one) => one.label === label)!
const set = (operator: string, ...children: (Rule | RuleSet)[]): RuleSet => ({
  templateName: 'group-template',
  selectedLogicalOperator: { ID: operator },
  children,
})
/**
 * An omitted value becomes an empty text in `ruleOn`, which keeps the rule out unless it is
 * `indexOf` on a text field.
 */
const rule = (label: string, comparison: Comparison, value?: RuleValue, second?: RuleValue): Rule => ruleOn(field(label), comparison, value, second)

const never = animal({})
/**
 * Pregnant for 33 days at a scan 20 days ago, which makes 53 today. The recheck is due at midnight
 * tomorrow, half a day from noon, and so counts as 0 days.
 */
const cow = animal({
  DOB: '2024-06-03T05:00:00',
  BreedCode: 'XFRX',
  Johnes: '2',
  LastMobilityDate: ago(3),
  LastMobilityScore: '3',
  DryOffDue: ago(-10),
  LastLamenessDate: ago(30),
  LamenessRecheckRequired: ago(-1),
  stats: { Calved: ago(31, 3), LastService: ago(7, 10), DaysPregnant: 33, LastScan: ago(20), RecheckRequired: false },
  condition: { LatestScores: [{ Date: ago(5), Score: 3.25, Variance: null, Source: '' }] },
})

// The last column is null where the rule takes no part, which differs from an animal that doesn't
// belong. With nothing on record, a plain number counts as 0 for `<` but equals nothing, not even
// 0, while a count from an absent date is NaN and passes only `!=`. The exception is
// `LastCalvedMonths` equal to 0, which takes in heifers.
it.each<[label: string, comparison: Comparison, value: RuleValue, second: RuleValue, who: Animal, belongs: boolean | null]>([
  ['BreedCode', 'indexOf', 'fr', '', cow, true],
  ['BreedCode', 'indexOf', '', '', cow, true],
  ['BreedCode', '==', 'xfrx', '', cow, false],
  ['Colour', '<', 'z', '', animal({ Colour: undefined }), false],
  ['Dob', '==', day('2024-06-03'), '', cow, true],
  ['Dob', '==', '2024-06-02T22:00:00.000Z', '', cow, true],
  // Chosen in Athens and in Dublin.
  ['Dob', '==', '2024-06-02T21:00:00.000Z', '', cow, true],
  ['Dob', '==', '2024-06-02T23:00:00.000Z', '', cow, true],
  ['Dob', '<', day('2024-06-03'), '', cow, false],
  ['LastService', '==', day('2027-06-03'), '', cow, true],
  ['LastService', '(>= x && <= y)', day('2027-06-03'), day('2027-06-03'), cow, true],
  ['LastService', '<=', day('2027-06-03'), '', never, false],
  ['LastService', '!=', day('2027-06-03'), '', never, true],
  // To the hour: calved at three in the morning, it is 31 days since noon.
  ['LastCalvedDays', '==', 31, '', cow, true],
  ['LastCalvedMonths', '==', 0, '', cow, false],
  ['LastCalvedMonths', '==', '0', '', never, true],
  ['LastCalvedDays', '==', 0, '', never, false],
  ['LastCalvedDays', '!=', 3, '', never, true],
  ['LastCalvedDays', '<', 3, '', never, false],
  ['DryOffDueDays', '(>= x && <= y)', -14, 0, cow, true],
  ['DryOffDueDays', '(>= x && <= y)', -14, 0, animal({ DryOffDue: ago(-20) }), false],
  ['RecheckRequiredHtDays', '==', 0, '', cow, true],
  ['RecheckRequiredHt', '==', false, '', never, true],
  ['RecheckRequiredScan', '==', false, '', cow, true],
  ['RecheckRequiredScan', '==', false, '', never, false],
  ['LastBcs', '<', '3,25', '', never, true],
  ['LastBcs', '==', 0, '', never, false],
  ['LastBcs', '==', 3.25, '', cow, true],
  ['LastMobilityScore', '>=', '3', '', cow, true],
  ['DaysPregnant', '==', 53, '', cow, true],
  ['DaysPregnant', '<', 50, '', never, true],
  ['Johnes', '==', 'Positive', '', cow, true],
  ['Johnes', '!=', 'Positive', '', animal({ Johnes: 2 as unknown as string }), true],
  ['LactationStage', '==', 'FreshCalved', '', cow, true],
  ['AnimalID', '==', { value: '12 (UK 1)', data: 'c1' }, '', cow, true],
  ['AnimalID', '==', 'nobody chosen', '', cow, false],
  ['AnimalID', '!=', 'nobody chosen', '', cow, true],
  // These take no part.
  ['BreedCode', '(>= x && <= y)', 'a', 'z', cow, null],
  ['LastBcs', '<', 'three', '', cow, null],
  ['LastBcs', '(>= x && <= y)', 3, '', cow, null],
  ['LastBcs', '==', '', '', cow, null],
])('%s %s %s %s', (label, comparison, value, second, who, belongs) => {
  // `fits` gives null for a set without usable rules; `?? null` turns the skipped call's undefined
  // into the null of the table.
  expect(fits(set('&&', rule(label, comparison, value, second)), now)?.(who) ?? null).toBe(belongs)
})

it('joins the rules that take part, also in sets within sets', () => {
  const [yes, no, open] = [rule('BreedCode', 'indexOf', 'x'), rule('BreedCode', '==', 'y'), rule('BreedCode', '==', '')]
  const holds = (tree: RuleSet): boolean | undefined => fits(tree, now)?.(cow)
  // In the third set only `yes` has a value, so it decides alone; the open rule and the set around
  // the other one drop out instead of failing the `&&`.
  expect([holds(set('&&', yes, no)), holds(set('||', yes, no)), holds(set('&&', yes, open, set('||', open))), holds(set('||', no, set('&&', yes, yes)))])
    .toEqual([false, true, true, true])
  expect([fits(set('&&', open, set('||', open)), now), fits(set('||'), now)]).toEqual([null, null])
})

it('counts months on the calendar, both ways', () => {
  const months = (from: string, to: string): unknown => readField(field('AgeMonths').ID, animal({ DOB: from }), to)
  // February has no 31st, so its 28th completes the sixth month. Born at 10:00 instead, the animal
  // is an hour short of that at 09:00 and gets 5.
  expect(months('2026-08-31T00:00:00', '2027-02-28T09:00:00')).toBe(6)
  expect(months('2026-08-31T10:00:00', '2027-02-28T09:00:00')).toBe(5)
  expect(months('2027-02-28T00:00:00', '2026-08-31T00:00:00')).toBe(-6)
  // Three years are complete only tomorrow: 35 whole months, divided by 12 and cut, give 2.
  expect(readField(field('AgeYears').ID, animal({ DOB: '2024-06-11T00:00:00' }), now)).toBe(2)
})

it('knows every field by its key, as others store it', () => {
  // Stored rules find their field by this key alone, so a changed key would silently take them out
  // of their groups.
  expect(conditionFields).toHaveLength(103)
  expect(new Set(conditionFields.map(({ ID }) => ID)).size, 'two fields ask for the animal').toBe(102)
  expect(fieldOf('moment($.FertilityStats.Calved).diff(moment(), "days")')).toBeUndefined()
  expect(
    ['moment().diff(moment($.LastBackFatDate), "weeks")', 'moment($.BCSStats.PredictedCalving).diff(moment(), "months")', '$.TCMStats.Lactation', '$.ID'].map((
      key,
    ) => fieldOf(key)?.label),
  )
    .toEqual(['LastBackFatWeeks', 'PredictedCalvingMonths', 'Lactation', 'AnimalID'])
})
