import { shallowRef } from 'vue'
import { localText } from '@/core/dates'
import { session } from '@/core/session'
import type { LookupPair } from '@/data/libraries/lookups'
import { MobilityGroups } from '@/data/tables'

/** The names that this user has given to groups of cows while scoring them. */
export const groupsLookup = shallowRef<readonly LookupPair[]>([])

export async function _getMobilityGroups(): Promise<void> {
  const row = await MobilityGroups.find([session.currentUser])
  const stored = row ? (JSON.parse(row.Data) as LookupPair[]) : []
  // Older lists begin with an empty name.
  groupsLookup.value = stored.filter(({ value }) => value)
}

/** Remembers a name for the next visit. */
export async function addGroup(name: string): Promise<void> {
  if (!name || groupsLookup.value.some(({ value }) => value === name)) return
  const names = [...groupsLookup.value, { value: name, data: name }]
  await MobilityGroups.put([session.currentUser, JSON.stringify(names), localText()])
  groupsLookup.value = names
}
