import { computed, shallowRef } from 'vue'
import { sameId, upper } from '@/core/ids'
import { isOn } from '@/core/session'
import { format, res } from '@/core/texts'
import type { GroupRecord } from '@/data/contract/animals'
import { write } from '@/data/store'
import { Management_Groups } from '@/data/tables'
import { solutions } from '@/static/modules'
import { routineGroupNames } from '@/static/routineGroups'
import type { Choice } from '@/static/options'
import { animalsLookup } from './animals'
import { getCurrentClient } from './current'

/** The groups of the client open now, as stored. */
const managementGroups = shallowRef<readonly GroupRecord[]>([])

/** Animals by the groups that they name. */
const totals = computed(() => {
  const counts = new Map<string, number>()
  for (const { Groups } of animalsLookup.value) for (const id of Groups) counts.set(id, (counts.get(id) ?? 0) + 1)
  return counts
})

/** The groups from which a form can pick its animals: those that have any. */
export const dataGroups = computed<Choice<string>[]>(() =>
  managementGroups.value.flatMap(({ id, name }) => {
    const total = totals.value.get(id.toLowerCase())
    return total ? [{ ID: id.toLowerCase(), Name: `${name} (${format(res.FORMATO0FORMATCAnimals, total)})` }] : []
  }),
)

/** The name alone; none for no group. */
export const groupName = (id: string | null): string => managementGroups.value.find((group) => sameId(group.id, id))?.name ?? ''

/** Whose groups they are: the farmer's own, also when a vet works with them. */
const owner = (): string => (isOn(solutions.ManagementGroups) ? upper(getCurrentClient()?.UserID) : '')

/** Reads the groups of the client open now. They are few; their members are found in the lookup. */
export async function loadGroups(): Promise<void> {
  const asked = owner()
  const rows = asked ? await Management_Groups.load(asked) : []
  if (asked !== owner()) return
  const live = rows.map(({ Data }) => JSON.parse(Data) as GroupRecord).filter(({ Historic }) => !Historic)
  const outdated = outdatedOf(live)
  managementGroups.value = live.filter((group) => !outdated.includes(group)).sort(by('name'))
  if (outdated.length) await write(outdated.map(({ id }) => Management_Groups.deletion(['ID'], [id])), '')
}

const by = (field: 'name' | 'DateModified') => (one: GroupRecord, other: GroupRecord): number => Number(one[field] > other[field]) - Number(one[field] < other[field])

/** The practice makes a routine group anew without taking the old one back: only the newest counts. */
function outdatedOf(groups: readonly GroupRecord[]): GroupRecord[] {
  const newestFirst = groups.toSorted(by('DateModified')).reverse()
  return newestFirst.filter((group, index) => routineGroupNames.includes(group.name) && newestFirst.findIndex(({ name }) => name === group.name) < index)
}
