// Which animals belong to a group: rules over what the device knows of each animal.
import { long, onTheWall, type DateText, type WallTime } from '@/core/dates'
import { sameId } from '@/core/ids'
import { res, type TextKey } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import type { Rule, RuleSet, RuleValue } from '@/data/contract/groups'
import { between, conditionComparisons, conditionFields, logicalOperators, type Comparison, type ConditionField, type Unit } from '@/static/conditions'
import type { Animal } from './animalStats'
import { getLactationStage } from './lactation'
import { matingRulesOf, type MatingRules } from './mating'

// ---------------------------------------------------------------- reading

/** Not a number: it can't be told. Null: nothing is on record. */
export type Value = string | number | boolean | null

const dayLength = 86_400_000
const lengths = { days: dayLength, weeks: 7 * dayLength }

/** Many animals share a date, and many rules read it. */
const walls = new Map<DateText, number>()

function wallOf(date: DateText | null | undefined): number {
  if (!date) return NaN
  let wall = walls.get(date)
  if (wall === undefined) {
    if (walls.size > 200_000) walls.clear()
    walls.set(date, wall = onTheWall(date))
  }
  return wall
}

/** The last day of a shorter month stands in for the missing one. */
function wholeMonths(earlier: number, later: number): number {
  const [from, to] = [new Date(earlier), new Date(later)]
  const months = (to.getUTCFullYear() - from.getUTCFullYear()) * 12 + to.getUTCMonth() - from.getUTCMonth()
  const lastDay = new Date(Date.UTC(to.getUTCFullYear(), to.getUTCMonth() + 1, 0)).getUTCDate()
  const reached = Date.UTC(to.getUTCFullYear(), to.getUTCMonth(), Math.min(from.getUTCDate(), lastDay)) + (earlier % dayLength)
  return reached > later ? months - 1 : months
}

/** Whole units from one time to another, cut toward zero. */
function countUnits(from: number, to: number, unit: Unit): number {
  if (Number.isNaN(from) || Number.isNaN(to)) return NaN
  if (unit === 'days' || unit === 'weeks') return Math.trunc((to - from) / lengths[unit]) || 0
  const months = from > to ? -wholeMonths(to, from) : wholeMonths(from, to)
  return (unit === 'years' ? Math.trunc(months / 12) : months) || 0
}

type Read = (animal: Animal, now: WallTime) => Value

/** Read of more than one field of the record. */
const computedFields: Readonly<Record<string, Read>> = {
  'getDaysPregnant($)'({ FertilityStats: stats }, now) {
    const scanned = countUnits(wallOf(stats?.LastScan), wallOf(now), 'days')
    return stats && stats.DaysPregnant > 0 && !(scanned < 0) ? Number(stats.DaysPregnant) + scanned : null
  },
  'johnesMap($.Johnes)': ({ Johnes }) => (typeof Johnes === 'string' && { 0: 'Negative', 1: 'Inconclusive', 2: 'Positive' }[Johnes]) || '',
  'getLactationStage($)': getLactationStage,
  '($.LamenessRecheckRequired != null)': ({ LamenessRecheckRequired }) => LamenessRecheckRequired != null,
}

function readerOf({ ID, path, count }: ConditionField): Read {
  if (computedFields[ID]) return computedFields[ID]
  const [outer, inner] = path.split('.') as [keyof AnimalRecord, string?]
  const read = (animal: Animal): Value => {
    const value: unknown = animal[outer]
    return ((inner ? (value as Record<string, Value> | null | undefined)?.[inner] : value) ?? null) as Value
  }
  if (!count) return read
  const { unit, until } = count
  return (animal, now) => {
    const date = wallOf(read(animal) as DateText | null)
    return until ? countUnits(wallOf(now), date, unit) : countUnits(date, wallOf(now), unit)
  }
}

interface Readable extends ConditionField {
  read: Read
}

const fields = new Map<string, Readable>()
for (const field of conditionFields) if (!fields.has(field.ID)) fields.set(field.ID, { ...field, read: readerOf(field) })

/** The first field with this key; stored rules keep copies of fields, of which only the key counts. */
export const fieldOf = (key: string | undefined): ConditionField | undefined => fields.get(key ?? '')

/** What a rule reads of an animal, also to group by. */
export const readField = (key: string, animal: Animal, now: WallTime): Value => fields.get(key)?.read(animal, now) ?? null

// ---------------------------------------------------------------- comparing

type Fits = (animal: Animal, now: WallTime) => boolean
type Test<T> = (value: T, x: T, y: T) => boolean

const tests: Readonly<Record<Exclude<Comparison, 'indexOf'>, Test<number | string>>> = {
  '==': (value, x) => value === x,
  '!=': (value, x) => value !== x,
  '<': (value, x) => value < x,
  '<=': (value, x) => value <= x,
  '>': (value, x) => value > x,
  '>=': (value, x) => value >= x,
  [between]: (value, x, y) => value >= x && value <= y,
}

const isEquality = (comparison: Comparison): comparison is '==' | '!=' => comparison === '==' || comparison === '!='

/** What was typed and is no number is stored as null. */
const numberOf = (value: unknown): number => (typeof value === 'string' ? Number(value.trim().replace(',', '.') || NaN) : Number(value ?? NaN))

/** A cow that never calved counts as one that calved this month: mating groups take their heifers in like this. */
const heifersCount = 'moment().diff(moment($.FertilityStats.Calved), "months")'

function compareNumbers({ ID, read }: Readable, comparison: Comparison, first: RuleValue, second: RuleValue): Fits | null {
  const [x, y] = [numberOf(first), numberOf(second)]
  if (comparison === 'indexOf' || Number.isNaN(x) || (comparison === between && Number.isNaN(y))) return null
  const test = tests[comparison]
  return (animal, now) => {
    const value = read(animal, now)
    if (value === null) return isEquality(comparison) ? comparison === '!=' : test(0, x, y)
    if (ID === heifersCount && comparison === '==' && x === 0 && Number.isNaN(value)) return true
    return test(Number(value), x, y)
  }
}

function compareTexts({ read }: Readable, comparison: Comparison, first: RuleValue): Fits | null {
  if (comparison === between) return null
  const x = String(first)
  const contained = x.toUpperCase()
  const test: Test<string> = comparison === 'indexOf' ? (value) => value.toUpperCase().includes(contained) : tests[comparison]
  return (animal, now) => {
    const value = read(animal, now)
    return value === null ? comparison === '!=' : test(String(value), x, '')
  }
}

/** By the day: the hour of a service makes no difference, nor where the rule was made. */
/**
 * A day is stored as the moment at which it begins where somebody chose it: elsewhere that may be late on the day before, at a
 * full hour. The end of a range is the last moment of its day.
 */
function chosenDay(chosen: RuleValue): number {
  const wall = wallOf(chosen as DateText | null)
  return wall % 3_600_000 ? Math.floor(wall / dayLength) : Math.round(wall / dayLength)
}

function compareDays({ read }: Readable, comparison: Comparison, first: RuleValue, second: RuleValue): Fits | null {
  const dayOf = (date: unknown): number => Math.floor(wallOf(date as DateText | null) / dayLength)
  const [x, y] = [chosenDay(first), chosenDay(second)]
  if (comparison === 'indexOf' || Number.isNaN(x) || (comparison === between && Number.isNaN(y))) return null
  return (animal, now) => tests[comparison](dayOf(read(animal, now)), x, y)
}

function compareYesNo({ read }: Readable, comparison: Comparison, first: RuleValue): Fits | null {
  if (comparison === between || comparison === 'indexOf') return null
  const x = first === true || first === 'true'
  if (isEquality(comparison)) return (animal, now) => (read(animal, now) === x) === (comparison === '==')
  return (animal, now) => tests[comparison](Number(read(animal, now) === true), Number(x), 0)
}

/** A typed name that nobody chose from the list is no animal's. */
function compareAnimals(comparison: Comparison, first: RuleValue): Fits | null {
  if (!isEquality(comparison)) return null
  const id = typeof first === 'object' ? first.data : null
  return ({ ID }) => (!!id && sameId(ID, id)) === (comparison === '==')
}

const isEmpty = (value: RuleValue | null | undefined): value is '' | null | undefined => value === '' || value === null || value === undefined

function fitsRule({ selectedField, selectedComparison, value, secondaryValue }: Rule): Fits | null {
  const field = fields.get(selectedField?.ID ?? '')
  const comparison = conditionComparisons.find(({ ID }) => ID === selectedComparison?.ID)?.ID
  if (!field || !comparison) return null
  const [first, second] = [value ?? '', secondaryValue ?? '']
  const takesNone = comparison === 'indexOf' && field.Type === 'string'
  if ((isEmpty(first) && !takesNone) || (comparison === between && isEmpty(second))) return null
  switch (field.Type) {
    case 'int':
      return compareNumbers(field, comparison, first, second)
    case 'string':
      return compareTexts(field, comparison, first)
    case 'date':
      return compareDays(field, comparison, first, second)
    case 'bool':
      return compareYesNo(field, comparison, first)
    case 'autocomplete':
      return compareAnimals(comparison, first)
  }
}

export const isRuleSet = (item: Rule | RuleSet): item is RuleSet => item.templateName === 'group-template'

/** Whether something was typed for a number and is none: such a rule would take no part. */
export const isUnread = ({ children }: Pick<RuleSet, 'children'>): boolean =>
  (children ?? []).some((child) => (isRuleSet(child) ? isUnread(child) : Number.isNaN(child.value) || Number.isNaN(child.secondaryValue)))

/** The rules of a group. */
export type Tree = Pick<RuleSet, 'children' | 'selectedLogicalOperator'> & { Mating?: boolean }

function fitsSet({ children, selectedLogicalOperator }: Tree): Fits | null {
  const parts = (children ?? []).map((child) => (isRuleSet(child) ? fitsSet(child) : fitsRule(child))).filter((part) => part !== null)
  if (!parts.length) return null
  if (parts.length === 1) return parts[0]!
  return selectedLogicalOperator?.ID === '||'
    ? (animal, now) => parts.some((part) => part(animal, now))
    : (animal, now) => parts.every((part) => part(animal, now))
}

/** To a mating group belongs who meets its criteria or was added, and wasn't taken out. */
function fitsMating({ criteria, added, kept }: MatingRules): Fits | null {
  const [meets, wasAdded, wasKept] = [criteria, added, kept].map((rules) => (rules ? fitsSet(rules) : null))
  if (!meets && !wasAdded) return null
  return (animal, now) => (!!meets?.(animal, now) || !!wasAdded?.(animal, now)) && (wasKept?.(animal, now) ?? true)
}

/** Tells who belongs. Rules without a value take no part; null when none does, and then nobody belongs. */
export function fits(tree: Tree, now: WallTime): ((animal: Animal) => boolean) | null {
  const mating = tree.Mating ? matingRulesOf(tree) : null
  const part = mating ? fitsMating(mating) : fitsSet(tree)
  return part && ((animal) => part(animal, now))
}

// ---------------------------------------------------------------- making

/** A rule as others read it, in the words of the language on screen. */
export function ruleOn(field: ConditionField, comparison: Comparison, value: RuleValue = '', secondaryValue: RuleValue = ''): Rule {
  const { ID, label, Type, Template, options } = field
  const Options = options?.map((option) => {
    const Text = option.label ? res[option.label] : (option.Value ?? '')
    return Template === 'dropdown-template' ? Text : { Value: option.Value, Text }
  })
  return {
    templateName: 'condition-template',
    selectedField: { ID, Value: res[label], Type, Template, ...(Options && { Options }) },
    selectedComparison: { ID: comparison, Value: res[conditionComparisons.find((one) => one.ID === comparison)!.label] },
    value,
    secondaryValue,
  }
}

export function operatorOf(ID: '&&' | '||'): NonNullable<RuleSet['selectedLogicalOperator']> {
  return { ID, Value: res[logicalOperators.find((one) => one.ID === ID)!.label].toUpperCase() }
}

/** The comparisons that mean something for a field, and the one that a stored rule has. */
export function comparisonsFor({ Type, options }: ConditionField, present?: string): { ID: Comparison; label: TextKey }[] {
  const isOrdered = Type === 'int' || Type === 'date'
  const isOffered = (ID: Comparison): boolean => isEquality(ID) || (ID === 'indexOf' ? Type === 'string' && !options : isOrdered)
  return conditionComparisons.filter(({ ID }) => isOffered(ID) || ID === present).map(({ ID, label, forDates }) => ({
    ID,
    label: (Type === 'date' && forDates) || label,
  }))
}

/** What an animal has in a field, in words. */
export function valueText(key: string, value: Value): string {
  const field = fields.get(key)
  if (!field || value === null || value === '' || Number.isNaN(value)) return res.Unknown
  if (field.Type === 'bool') return value ? res.Yes : res.No
  if (field.Type === 'date') return long(value as DateText) ?? res.Unknown
  const label = field.options?.find((option) => option.Value === value)?.label
  return label ? res[label] : String(value)
}
