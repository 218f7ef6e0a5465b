/*
 * Makes a herd's animal groups: lists with picked members, a mating group and a group that follows
 * a rule. Membership is decided once by groupsHolding, whose result is kept in each animal's
 * Groups; makeGroups later gathers the members from there. Both sides must build the same
 * lower-case ID from client and list name. The picked groups write one condition per animal joined
 * by OR, while the others describe animals by age, sex or date.
 */
import type { AnimalRecord, FertilityStats } from '@/data/contract/animals'
import type { ClientRecord } from '@/data/contract/clients'
import type { GroupRecord, Rule, RuleValue } from '@/data/contract/groups'
import { utcText } from '@/core/dates'
import type { Calendar } from './days'
import { idOf } from './texts'

/**
 * Wall times are compared as text, which follows their order in time. A drying off before the last
 * calving belongs to the lactation before: calved 20 days ago and dried off 76 days ago is not
 * dry.
 */
export const isDry = (stats: FertilityStats | null): boolean => !!stats?.DryOff && !!stats.Calved && stats.DryOff > stats.Calved

/** The lists that the practice keeps of each herd. */
const lists: { name: string; GroupBy?: string; holds: (animal: AnimalRecord, calendar: Calendar) => boolean }[] = [
  {
    name: 'Routine Fertility Animal Selector',
    // calendar.ago(50) means nine in the morning, and demo calvings are at three, so a cow that
    // calved exactly 50 days ago is already in. Any scan result other than + keeps her in, also an
    // empty one.
    holds: ({ FertilityStats: stats }, calendar) => !!stats?.Calved && stats.Result !== '+' && stats.Calved < calendar.ago(50),
  },
  { name: 'Dry cows', GroupBy: 'getLactationStage($)', holds: ({ FertilityStats: stats }) => isDry(stats) },
  { name: 'Chronic cell counts', holds: (animal) => animal.SCCCategory === 'Chronic' },
]

const groupID = (client: ClientRecord, name: string): string => idOf(`group ${client.ID} ${name}`)

/** The IDs of those that an animal belongs to. */
export const groupsHolding = (animal: AnimalRecord, client: ClientRecord, calendar: Calendar): string[] =>
  lists.filter(({ holds }) => holds(animal, calendar)).map(({ name }) => groupID(client, name).toLowerCase())

/**
 * The empty animals array is shared by the groups that do not set their own; give a group a new
 * array, never push to this one.
 */
const plainGroup = {
  templateName: 'group-template',
  total: 0,
  Basic: false,
  UptoDate: false,
  Visible: true,
  Historic: false,
  Mating: false,
  StartDate: null,
  EndDate: null,
  GroupBy: '',
  animals: [],
  _StartDate: null,
  _EndDate: null,
} satisfies Partial<GroupRecord>

/** The client's lists that have members, as groups of picked animals, and one that follows its rules. */
export function makeGroups(client: ClientRecord, herd: readonly AnimalRecord[], calendar: Calendar): GroupRecord[] {
  const common = { ...plainGroup, DateModified: utcText(calendar.start), UserID: client.UserID }
  const picked = lists.flatMap(({ name, GroupBy = '' }): GroupRecord[] => {
    const id = groupID(client, name).toLowerCase()
    // Reads what groupsHolding stored, so Groups must be filled before this runs. An animal whose
    // Groups was left empty appears in no list.
    const members = herd.filter((animal) => animal.Groups.includes(id))
    if (!members.length) return []
    const children = members.map((animal) =>
      rule('$.ID', 'Animal ID', 'autocomplete', '==', { value: `${animal.ManagementID} (${animal.AnimalID})`, data: animal.ID })
    )
    return [{
      ...common,
      id,
      name,
      GroupBy,
      Basic: true,
      children,
      selectedLogicalOperator: { ID: '||', Value: 'OR' },
      total: members.length,
      animals: members.map(({ ID }) => ID),
    }]
  })
  const name = 'Dry off within two weeks'
  // A date ahead gives a negative difference: drying off due in 10 days counts as -10 and lies
  // within -14 to 0.
  const children = [rule('moment().diff(moment($.DryOffDue), "days")', 'Dry-off due (days)', 'int', '(>= x && <= y)', -14, 0)]
  return [...picked, ...matingGroups(client, herd, calendar), {
    ...common,
    id: groupID(client, name).toLowerCase(),
    name,
    UptoDate: true,
    children,
    selectedLogicalOperator: { ID: '&&', Value: 'AND' },
  }]
}

/** The grown cows of a suckler herd run with the bull. */
function matingGroups(client: ClientRecord, herd: readonly AnimalRecord[], calendar: Calendar): GroupRecord[] {
  // One animal that is not dairy is enough; an empty herd gets no mating group.
  if (!herd.some(({ BreedType }) => BreedType !== 'Dairy')) return []
  const name = 'Cows with the bull'
  const children = [
    rule('$.Sex', 'Sex', 'string', '==', 'Female'),
    rule('moment().diff(moment($.DOB), "months")', 'Age (months)', 'int', '(>= x && <= y)', 36, 96),
  ]
  // A negative number of days lies ahead, so the period runs from 40 days ago to 23 days from now,
  // 63 days in all.
  const [StartDate, EndDate] = [calendar.ago(40), calendar.ago(-23)]
  // The conditions sit in a nested group of their own, where both must hold; the outer OR has just
  // that one child.
  return [{
    ...plainGroup,
    DateModified: utcText(calendar.start),
    UserID: client.UserID,
    id: groupID(client, name).toLowerCase(),
    name,
    UptoDate: true,
    Mating: true,
    StartDate,
    EndDate,
    _StartDate: StartDate,
    _EndDate: EndDate,
    children: [{ templateName: 'group-template', name: 'mating', children, selectedLogicalOperator: { ID: '&&', Value: 'AND' } }],
    selectedLogicalOperator: { ID: '||', Value: 'OR' },
  }]
}

/**
 * The template's name follows from the type. A second value is needed for ranges alone and stays
 * empty otherwise.
 */
const rule = (ID: string, Value: string, Type: string, comparison: string, value: RuleValue, secondaryValue: RuleValue = ''): Rule => ({
  templateName: 'condition-template',
  selectedField: { ID, Value, Type, Template: `${Type}-template` },
  selectedComparison: { ID: comparison },
  value,
  secondaryValue,
})
