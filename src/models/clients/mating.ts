// Who runs with the bull: a group whose rules have names, so that animals can join it or stay out of it by hand.
import { chosenDay, localText, readDate, type DateText } from '@/core/dates'
import type { TextKey } from '@/core/texts'
import type { Rule, RuleSet } from '@/data/contract/groups'
import { conditionFields } from '@/static/conditions'

type Child = Rule | RuleSet

const isSet = (child: Child | undefined): child is RuleSet => child?.templateName === 'group-template'

export const fieldIDOf = (label: TextKey): string => conditionFields.find((field) => field.label === label)!.ID

export const asks = (child: Child | undefined, label: TextKey): child is Rule => !!child && !isSet(child) && child.selectedField?.ID === fieldIDOf(label)

export const setNamed = (children: readonly Child[], name: string): RuleSet | undefined => children.filter(isSet).find((set) => set.name === name)

/** The rules about the last calving. */
export const calvingsIn = ({ children }: Pick<RuleSet, 'children'>): RuleSet | undefined =>
  children.filter(isSet).find((set) => asks(set.children[0], 'LastCalved'))

/** A range of months goes to the last day of its last one. */
function toMonthsEnd(rule: Child): Child {
  if (!asks(rule, 'LastCalved') || !rule.secondaryValue) return rule
  const end = readDate(chosenDay(rule.secondaryValue as DateText))?.endOf('month').startOf('day')
  return end ? { ...rule, secondaryValue: localText(end) } : rule
}

const isAnswered = (rule: Child): boolean => !asks(rule, 'LastCalved') || (!!rule.value && !!rule.secondaryValue)

/** Cows in their final lactation join those that calved at the right time. Where that doesn't matter, they are among the others. */
function asMeant(criteria: RuleSet): RuleSet {
  const calvings = calvingsIn(criteria)
  const final: readonly Child[] = criteria.children.filter((rule) => asks(rule, 'FinalLactation'))
  const others = criteria.children.filter((child) => child !== calvings && !final.includes(child))
  const ways = calvings?.children.filter(isAnswered).map(toMonthsEnd) ?? []
  const either = ways.length || !others.length ? [...ways, ...final] : []
  return {
    ...criteria,
    children: [...others, ...(either.length ? [{ templateName: 'group-template' as const, children: either, selectedLogicalOperator: { ID: '||' } }] : [])],
  }
}

export interface MatingRules {
  criteria: RuleSet
  /** Animals that were added and taken out by hand. */
  added?: RuleSet
  kept?: RuleSet
}

/** What the tree of a mating group says; null for one that has other rules. */
export function matingRulesOf({ children }: Pick<RuleSet, 'children'>): MatingRules | null {
  const criteria = setNamed(children, 'mating')
  const byHand = setNamed(children, 'animals')?.children ?? []
  return criteria ? { criteria: asMeant(criteria), added: setNamed(byHand, 'included'), kept: setNamed(byHand, 'not included') } : null
}
