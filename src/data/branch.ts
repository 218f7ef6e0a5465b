/*
 * Holds the user's branch in one shared ref, filled either from the stored row that the session
 * names or from a record as it is saved.
 */
import { shallowRef } from 'vue'
import { localText } from '@/core/dates'
import { session } from '@/core/session'
import type { BranchRecord } from './contract/login'
import { Branches } from './tables'

/** The user's branch of the practice: addresses and logo of every document. */
export const branch = shallowRef<BranchRecord | null>(null)

export async function saveBranch(record: BranchRecord): Promise<void> {
  const named = { ...record, Branch: record.Branch ?? record.Name }
  await Branches.put([named.ID, JSON.stringify(named), localText()])
  // Comes after the write, so a failed one leaves the shared value as it was.
  branch.value = named
}

export async function loadBranch(): Promise<void> {
  const row = session.currentBranch ? await Branches.find([session.currentBranch]) : null
  branch.value = row && (JSON.parse(row.Data) as BranchRecord)
}
