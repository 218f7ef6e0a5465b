import { computed, shallowRef } from 'vue'
import { sameId, upper } from '@/core/ids'
import { session } from '@/core/session'
import type { VetRecord } from '../contract/libraries'
import { Vets } from '../tables'

const vets = shallowRef<readonly VetRecord[]>([])

/** The practice's vets by name. */
export const practiceVets = computed(() => vets.value.toSorted((one, other) => one.FullName.localeCompare(other.FullName)))

/** The user's own ID among the vets; null for everybody else. */
export const currentVet = computed(() => upper(vets.value.find((vet) => sameId(vet.UserID, session.currentUser))?.VetID) || null)

export async function _getVets(): Promise<void> {
  const row = await Vets.find([session.currentPractice])
  vets.value = row ? (JSON.parse(row.Data) as VetRecord[]) : []
}
