/*
 * Registers small downloads with the exchange: each names an operation and a permission and says
 * how to fetch the answer and how to store it. Modules and the branch are handed to their own save
 * functions, while absences and the user's details also change viewModel. The loaders at the end
 * fill memory from what the device has stored, without asking the server.
 */
import { download, registerIncoming, registerLoader, type Incoming } from '@/data/exchange'
import { loadBranch, saveBranch } from '@/data/branch'
import type { BranchRecord, ModuleLists, UserDetails } from '@/data/contract/login'
import type { AbsencesPayload } from '@/data/contract/tasks'
import { fetchResources, storeResources } from '@/data/resources'
import { post } from '@/data/server'
import { inBatch } from '@/data/store'
import { Absences } from '@/data/tables'
import { saveModules } from '@/data/user/users'
import { session } from '@/core/session'
import { viewModel } from '../user/TaskManager'

// The small things that the practice says about the user.

export const solutionsDownload = registerIncoming<ModuleLists>({
  operation: 'GetSolutions',
  permission: 'GetSolutions',
  text: 'UpdateSolutions',
  every: 'day',
  fetch: () => post('GetSolutions', {}),
  async store(modules) {
    await saveModules(modules)
    // Counted up only once the modules are saved: a failed save leaves the number as it was.
    viewModel.SolutionVersion++
  },
})

export const branchDownload = registerIncoming<{ Branch: BranchRecord }>({
  operation: 'GetBranch',
  permission: 'GetBranch',
  text: 'GetBranch',
  date: 'LastGetBranchDate',
  every: 'day',
  fetch: () => post('GetBranch', {}),
  // Wrapped in the shape that fetch gives, so that store takes either; without MyBranch there is
  // nothing to wrap.
  fromLogin: ({ MyBranch }) => MyBranch && { Branch: MyBranch },
  store: ({ Branch }) => saveBranch(Branch),
})

export const absencesDownload = registerIncoming<AbsencesPayload>({
  operation: 'GetAbsences',
  permission: 'GetTasks',
  text: 'GetAbsences',
  date: 'LastGetAbsencesDate',
  every: 'day',
  fetch: (since) => post('GetAbsences', { since }),
  store: updateAbsences,
})

const detailsDownload: Incoming<{ Details: UserDetails }> = registerIncoming<{ Details: UserDetails }>({
  operation: 'SyncUserDetails',
  permission: 'General',
  date: 'LastUserDetailsDate',
  fetch: () => post('SyncUserDetails', { prescriptionRev: viewModel.PrescriptionRev ?? 0 }),
  fromLogin: (payload) => ({ Details: payload }),
  async store({ Details }) {
    // Memory takes the details first, since the save that follows is of viewModel itself.
    viewModel.takeDetails(Details)
    await viewModel.save()
  },
})

export const resourcesDownload = registerIncoming<Parameters<typeof storeResources>[0]>({
  operation: 'GetResources',
  permission: 'General',
  text: 'GetResources',
  every: 'day',
  fetch: fetchResources,
  store: storeResources,
})

/** Tells the practice the last prescription number, and takes the user's details: after each number that was given out. */
export const syncAndGetUserDetails = (): Promise<boolean> => download(detailsDownload)

/** Without a date, the payload is all that there is. */
export async function updateAbsences(payload: AbsencesPayload, since: string | null): Promise<void> {
  const [changed, left] = [payload.Absences ?? [], payload.DeletedAbsences ?? []]
  // Changed ones count as gone too, or their former version would stay beside the new one. With 1,
  // 2 and 3 in memory, 2 changed and 3 deleted, kept is [1] and the list becomes [1, 2].
  const gone = new Set([...changed, ...left].map(({ Id }) => Id))
  const kept = since ? viewModel.Absences.filter(({ Id }) => !gone.has(Id)) : []
  await inBatch('', (batch) => {
    if (!since) Absences.removeOf(session.currentUser, batch)
    for (const { Id } of left) Absences.remove([Id], batch)
    for (const absence of changed) Absences.put([session.currentUser, absence.Id, JSON.stringify(absence), absence.DateModified], batch)
  })
  // Set after the batch, so that a failed write leaves the list in memory as it was.
  viewModel.Absences = [...kept, ...changed]
}

registerLoader(async () => {
  const rows = await Absences.load(session.currentUser)
  // One row that doesn't parse makes the loader fail before the list is replaced.
  viewModel.Absences = rows.reverse().map((row) => JSON.parse(row.Data) as (typeof viewModel.Absences)[number])
})
registerLoader(loadBranch)
