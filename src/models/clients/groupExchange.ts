import { watch } from 'vue'
import { utcText } from '@/core/dates'
import { changedParts, type Edits } from '@/core/edits'
import { BrisvoErrorHandler, tryAddBreadcrumb } from '@/core/errors'
import { newGuid, upper } from '@/core/ids'
import { session } from '@/core/session'
import type { GroupRecord } from '@/data/contract/groups'
import { registerOutgoing } from '@/data/exchange'
import { editsAccepted, queueEdits } from '@/data/fields'
import { allRows, drain, ownRows, rowsOfAll, waitingRows } from '@/data/outbox'
import { post } from '@/data/server'
import { read, write } from '@/data/store'
import { Management_Groups, Sync_Management_Groups, type Row } from '@/data/tables'
import { mergedAnimals, updateHerd } from './animalExchange'
import { loadGroups } from './groups'

/** A vet sends what colleagues have left behind on the device too; a farmer may change only their own groups. */
const edited = waitingRows(Sync_Management_Groups, (table) => (session.isBrisvo ? allRows() : ownRows(table)))

/** Changed and deleted groups, one for each request. */
export const groupQueue = registerOutgoing<Row<(typeof Sync_Management_Groups)['columns']>>({
  operation: 'SyncManagementGroups',
  permission: 'GetAnimals',
  text: 'SyncingGroups',
  turn: 'animals',
  async news() {
    for (const client of await clientsOfGroups()) await updateHerd(client)
  },
  ...edited,
  async send([row]) {
    const group = JSON.parse(row!.Data) as GroupRecord
    tryAddBreadcrumb('SyncManagementGroups', group.id)
    await post('SyncManagementGroups', { groups: { Groups: [group] }, edits: { [group.id]: JSON.parse(String(row!.Edited)) as Edits }, userID: session.currentUser })
  },
  accepted: ([row]) => write(editsAccepted(Sync_Management_Groups, row!), ''),
  name: ({ Data }) => (JSON.parse(Data) as GroupRecord).name,
  everybodys: () => rowsOfAll(Sync_Management_Groups, session.isBrisvo),
})

/** Whose groups were changed. Groups come with the animals. */
async function clientsOfGroups(): Promise<string[]> {
  const owners = "SELECT UPPER(Data ->> 'UserID') FROM Sync_Management_Groups WHERE ? OR UserID = ?"
  const rows = await read<{ ID: string }>(`SELECT UPPER(ID) AS ID FROM Clients WHERE UPPER(Data ->> 'UserID') IN (${owners})`, [Number(session.isBrisvo), session.currentUser])
  return rows.map(({ ID }) => ID)
}

/** Stores a group and sends it. `before` is what the user began with: what others have changed since stays. Gives the group's ID. */
export async function storeGroup(group: GroupRecord, before: GroupRecord): Promise<string> {
  const id = group.id || newGuid()
  const record = { ...group, id, DateModified: utcText() }
  const data = JSON.stringify(record)
  const key = upper(id)
  // A colleague may have deleted it meanwhile: what is saved now counts again.
  const isNew = !(await Management_Groups.find([upper(group.UserID), key]))
  await write([
    ...(isNew ? [Management_Groups.insertion([upper(group.UserID), key, data, record.DateModified])] : []),
    ...queueEdits(Management_Groups, Sync_Management_Groups, [session.currentUser, key], data, isNew ? [''] : changedParts(before, group), record.DateModified),
  ])
  await loadGroups()
  void drain(groupQueue)
  return id
}

export const deleteGroup = (group: GroupRecord): Promise<string> => storeGroup({ ...group, Historic: true }, group)

// A download may have brought groups alone.
watch(mergedAnimals, () => void loadGroups().catch(BrisvoErrorHandler))
