import { computed, shallowRef, watch, type ComputedRef } from 'vue'
import { localText } from '@/core/dates'
import { BrisvoErrorHandler } from '@/core/errors'
import { upper } from '@/core/ids'
import { isOn, session } from '@/core/session'
import { res } from '@/core/texts'
import { pause } from '@/core/values'
import type { GroupRecord, Rule, RuleSet } from '@/data/contract/groups'
import { write } from '@/data/store'
import { Management_Groups } from '@/data/tables'
import { conditionFields } from '@/static/conditions'
import { systemGroups, type SystemGroup } from '@/static/groups'
import { solutions } from '@/static/modules'
import { routineGroupNames } from '@/static/routineGroups'
import { animalsLookup, type Animal } from './animals'
import { addFlatAnimalStats } from './animalStats'
import { lookupOwner, readRecords } from './animalStore'
import { getCurrentClient } from './current'
import { fits, operatorOf, ruleOn, type Tree } from './rules'

// Who belongs to a group is worked out when somebody asks: by the rules as they hold now, by the list of those that were picked, or by what the
// practice says of the animals. The device writes nothing of it into their rows, so that no download can empty a group. What rules can ask
// stands in `static/conditions.ts`, whose keys others store; no text of a rule is ever run. What its maker keeps to themselves goes up with
// their own log-in alone, and comes back only to them: when somebody else takes the device, all groups of a client come anew.

export interface Group {
  /** In lower case. */
  ID: string
  Name: string
  /** Every farm has it, and nobody can change it. */
  isSystem: boolean
  record: GroupRecord
}

const blank: GroupRecord = {
  id: '',
  templateName: 'group-template',
  children: [],
  selectedLogicalOperator: undefined,
  name: '',
  total: '',
  Basic: false,
  UptoDate: false,
  Visible: false,
  Historic: false,
  Mating: false,
  StartDate: null,
  EndDate: null,
  GroupBy: '',
  DateModified: '',
  UserID: '',
  animals: [],
  _StartDate: null,
  _EndDate: null,
}

/** A group with these fields, in the order in which others store it. */
export const groupRecord = (fields: Partial<GroupRecord>): GroupRecord => ({ ...blank, ...fields })

// ---------------------------------------------------------------- the groups

/** Whose groups they are: the farmer's own, also when a vet works with them. */
export const groupsOwner = (): string => upper(getCurrentClient()?.UserID)

/** The groups of the client open now, as stored. */
const stored = shallowRef<readonly GroupRecord[]>([])

const system = computed<GroupRecord[]>(() => systemGroups.filter(({ module }) => !module || isOn(module)).map(recordOf))

/** With the client's present limits. */
function recordOf({ ID, name, rules }: SystemGroup): GroupRecord {
  const client = getCurrentClient()
  const limits = { SCC_Threshold: client?.SCC_Threshold ?? 200, VWP: client?.VWP ?? 42 }
  const sets = rules.map((rule) => ({
    templateName: 'group-template' as const,
    selectedLogicalOperator: operatorOf('&&'),
    children: rule.map(([label, comparison, value, second]): Rule => {
      const field = conditionFields.find((one) => one.label === label)!
      return ruleOn(field, comparison, value === 'SCC_Threshold' || value === 'VWP' ? limits[value] : value, second)
    }),
  }))
  const [only, ...others] = sets
  const tree: Partial<RuleSet> = others.length ? { children: sets, selectedLogicalOperator: operatorOf('||') } : only!
  return groupRecord({ ...tree, id: ID, name: res[name], UptoDate: true, Visible: true, UserID: groupsOwner() })
}

/** Those that only the open visit has. They stand before all others. */
export const visitGroups = shallowRef<readonly Group[]>([])

/** Animals as a group that nobody stores. */
export const groupOfAnimals = (id: string, name: string, animals: readonly string[]): Group =>
  entry(true)(groupRecord({ id, name, animals: [...animals], Basic: true, Visible: true }))

const byName = (one: Group, other: Group): number => one.Name.localeCompare(other.Name)

const entry = (isSystem: boolean) => (record: GroupRecord): Group => ({ ID: record.id.toLowerCase(), Name: record.name, isSystem, record })

/** All groups of the client open now, by name: the practice's, the farm's and those that every farm has. */
export const groups = computed<readonly Group[]>(() => [...stored.value.map(entry(false)), ...system.value.map(entry(true))].sort(byName))

const choosable = computed(() => [...visitGroups.value, ...groups.value])

/** From when rules count. Within an hour hardly anybody joins or leaves. */
const now = shallowRef(localText())

/** Reads the stored groups of the client open now. */
export async function loadGroups(): Promise<void> {
  const asked = isOn(solutions.ManagementGroups) ? groupsOwner() : ''
  const rows = asked ? await Management_Groups.load(asked) : []
  if (asked && asked !== groupsOwner()) return
  const time = localText()
  if (time.slice(0, 13) !== now.value.slice(0, 13)) now.value = time
  const live = rows.flatMap(({ Data, Maker }) => {
    const group = groupRecord(JSON.parse(Data) as GroupRecord)
    // What a colleague keeps to themselves lies on a shared device, too.
    return !group.Historic && (group.Visible || !Maker || Maker === session.currentUser) ? [group] : []
  })
  const outdated = outdatedOf(live)
  const current = live.filter((group) => !outdated.includes(group))
  // Each download asks, also of other herds: whoever belongs to these groups needn't be counted anew.
  if (JSON.stringify(current) !== JSON.stringify(stored.value)) stored.value = current
  if (outdated.length) await write(outdated.map(({ id }) => Management_Groups.deletion(['ID'], [id])), '')
}
watch(groupsOwner, () => void loadGroups().catch(BrisvoErrorHandler), { immediate: true })

/** The practice makes a routine group anew without taking the old one back: only the newest counts. */
function outdatedOf(all: readonly GroupRecord[]): GroupRecord[] {
  const newestFirst = all.toSorted((one, other) => Number(one.DateModified < other.DateModified) - Number(one.DateModified > other.DateModified))
  return newestFirst.filter((group, index) => routineGroupNames.includes(group.name) && newestFirst.findIndex(({ name }) => name === group.name) < index)
}

// ---------------------------------------------------------------- their members

/** Among whom groups find their members. */
export interface Herd {
  animals: readonly Animal[]
  /** By their IDs in upper case. */
  byID: ReadonlyMap<string, Animal>
  /** By the groups that they name. */
  named: ReadonlyMap<string, readonly Animal[]>
}

/** Most groups need neither map. */
function herdOf(animals: readonly Animal[]): Herd {
  const byID = computed(() => new Map(animals.map((animal) => [upper(animal.ID), animal])))
  const named = computed(() => {
    const members = new Map<string, Animal[]>()
    for (const animal of animals) for (const id of animal.Groups) (members.get(id) ?? members.set(id, []).get(id)!).push(animal)
    return members
  })
  return {
    animals,
    get byID() {
      return byID.value
    },
    get named() {
      return named.value
    },
  }
}

/** The animals of the lookup: those of the farms that the open visit is about. */
const visited = computed(() => herdOf(animalsLookup.value))

/** The client's other animals, and whose lookup lacks them. */
const others = shallowRef<{ holdingIDs: readonly string[]; animals: readonly Animal[] }>({ holdingIDs: [], animals: [] })

/** All live animals of the client. Who edits a group says who belongs on every farm. */
export const wholeHerd = computed((): Herd => {
  const { holdingIDs, animals } = others.value
  return animals.length && holdingIDs === lookupOwner.holdingIDs ? herdOf([...visited.value.animals, ...animals]) : visited.value
})

export const isWholeHerdVisited = (): boolean => wholeHerd.value === visited.value

/** Reads what the lookup lacks of the client's herd. */
export async function readWholeHerd(): Promise<void> {
  const { clientID, holdingIDs } = lookupOwner
  const places = holdingIDs.map(() => '?').join(', ')
  const records = holdingIDs.length
    ? await readRecords({ sql: `UPPER(ClientID) = ? AND UPPER(HoldingID) NOT IN (${places})`, params: [clientID, ...holdingIDs.map(upper)] })
    : []
  others.value = { holdingIDs, animals: records.map((record) => addFlatAnimalStats(record)) }
}

/** The animals that fit the rules now. */
export const findByRules = (tree: Tree, { animals }: Pick<Herd, 'animals'> = visited.value): readonly Animal[] =>
  animals.filter(fits(tree, now.value) ?? (() => false))

export function findMembers(group: GroupRecord, herd = visited.value): readonly Animal[] {
  if (group.UptoDate) return findByRules(group, herd)
  if (!group.animals.length) return herd.named.get(group.id.toLowerCase()) ?? []
  return group.animals.flatMap((id) => herd.byID.get(upper(id)) ?? [])
}

const members = computed(() =>
  new Map(choosable.value.map(({ ID, record }): [string, ComputedRef<readonly Animal[]>] => [ID, computed(() => findMembers(record))]))
)

/** Who belongs to a group now, worked out when somebody asks. Nobody, if there is no such group. */
export const membersOf = (group: string): readonly Animal[] => members.value.get(group.toLowerCase())?.value ?? []

/** What a form offers that has chosen this group: its members, or all animals while there is no such group. */
export const animalsIn = (group: string | null): readonly Animal[] => members.value.get(group?.toLowerCase() ?? '')?.value ?? animalsLookup.value

/** How many animals each group has. A large herd takes a moment, in which the screen stays alive and the old numbers stand. */
export const totals = shallowRef<ReadonlyMap<string, number>>(new Map())

let counting = 0

async function count(): Promise<void> {
  const run = ++counting
  const counts = new Map<string, number>()
  let started = performance.now()
  for (const [id, animals] of members.value) {
    counts.set(id, animals.value.length)
    if (performance.now() - started < 20) continue
    await pause()
    if (run !== counting) return
    started = performance.now()
  }
  totals.value = counts
}
watch([members, animalsLookup, now], () => void count().catch(BrisvoErrorHandler), { immediate: true })

/** The groups from which a form can pick its animals: those that have any. */
export const offeredGroups = computed(() =>
  [...visitGroups.value, ...(isOn(solutions.ManagementGroups) ? groups.value : [])].filter(({ ID }) => totals.value.get(ID))
)

export const groupOf = (id: string | null): Group | undefined => choosable.value.find(({ ID }) => ID === id?.toLowerCase())

/** The name alone; none for no group. */
export const groupName = (id: string | null): string => groupOf(id)?.Name ?? ''
