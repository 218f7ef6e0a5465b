import type { UtcTime } from '@/core/dates'

/** An animal that was chosen for a rule: its name and its `ID`. */
export interface ChosenAnimal {
  value: string
  data: string
}

/** Typed text, a number, a day as its first moment in UTC, yes or no, or an animal. */
export type RuleValue = string | number | boolean | ChosenAnimal

/** A copy of what was chosen from a list. The ID counts; the rest tells others what it said. */
interface Chosen {
  ID: string
  Value?: string
}

export interface Rule {
  templateName: 'condition-template'
  selectedField?: Chosen & { Type?: string; Template?: string; Options?: unknown[] }
  selectedComparison?: Chosen
  value?: RuleValue | null
  secondaryValue?: RuleValue | null
}

export interface RuleSet {
  templateName: 'group-template'
  /** Only those of mating groups are named. */
  name?: string
  children: (Rule | RuleSet)[]
  /** "&&" or "||" */
  selectedLogicalOperator?: Chosen
}

/** A management group. A deleted one is kept and sent with `Historic`. */
export interface GroupRecord extends RuleSet {
  /** In lower case, as animals name it. */
  id: string
  name: string
  /** Its members at the last save. */
  total: number | ''
  /** A list of animals that were picked by hand. */
  Basic: boolean
  /** The rules decide anew who belongs, whenever somebody asks. */
  UptoDate: boolean
  /** Everybody who works with the farm has it; otherwise only who made it. */
  Visible: boolean
  Historic: boolean
  /** Belongs to the records of a beef herd's fertility, with its period. */
  Mating: boolean
  StartDate: string | null
  EndDate: string | null
  /** The key of the field by whose value lists divide the members; empty for none. */
  GroupBy: string
  DateModified: UtcTime
  /** The farmer's account. */
  UserID: string
  /** IDs of the members, in upper case. */
  animals: string[]
  /** The period once more, which others read here. */
  _StartDate: string | null
  _EndDate: string | null
}
