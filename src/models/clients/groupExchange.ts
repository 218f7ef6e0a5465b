import { watch } from 'vue'
import { utcText } from '@/core/dates'
import { toast } from '@/core/dialogs'
import { changedParts, type Edits } from '@/core/edits'
import { BrisvoErrorHandler, tryAddBreadcrumb } from '@/core/errors'
import { newGuid, upper } from '@/core/ids'
import { session } from '@/core/session'
import { format, res } from '@/core/texts'
import type { GroupRecord } from '@/data/contract/groups'
import { registerOutgoing } from '@/data/exchange'
import { editsAccepted, queueEdits } from '@/data/fields'
import { drain, ownRows, waitingRows } from '@/data/outbox'
import { post, ServerFailure } from '@/data/server'
import { read, write } from '@/data/store'
import { Management_Groups, Sync_Management_Groups, type Row } from '@/data/tables'
import { groupsMark } from '@/data/worker/animals'
import { mergedAnimals, updateHerd } from './animalExchange'
import { loadGroups } from './groups'

/**
 * A vet sends what colleagues have left behind on the device too, but not what they keep to themselves: the practice gives
 * that back to whoever has sent it. A farmer may change only their own groups.
 */
const shared = (): string => (session.isBrisvo ? "Data ->> 'Visible'" : 'FALSE')
const edited = waitingRows(Sync_Management_Groups, (table) => {
  const { sql, params } = ownRows(table)
  return { sql: `${sql} OR ${shared()}`, params }
})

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
    const saved = JSON.parse(row!.Data) as GroupRecord
    // A colleague may have added animals too.
    const group = { ...saved, total: saved.animals.length }
    const edits = JSON.parse(String(row!.Edited)) as Edits
    tryAddBreadcrumb('SyncManagementGroups', group.id)
    try {
      await post('SyncManagementGroups', { groups: { Groups: [group] }, edits: { [group.id]: edits }, userID: session.currentUser })
    } catch (failure) {
      // A colleague keeps it to themselves by now. One that is new here has been refused for another reason.
      if ('' in edits || !(failure instanceof ServerFailure && failure.reason === 'forbidden')) throw failure
      await makeOwn(saved)
    }
  },
  accepted: ([row]) => write(editsAccepted(Sync_Management_Groups, row!), ''),
  name: ({ Data }) => (JSON.parse(Data) as GroupRecord).name,
  // With the next animals, all groups come as the practice has them.
  async givenUp({ ID }) {
    await write([Management_Groups.deletion(['ID'], [ID]), { sql: 'DELETE FROM GlobalInfo WHERE ID LIKE ?', params: [groupsMark('%')] }])
    await loadGroups()
  },
  everybodys: () => read(`SELECT *, CASE WHEN ${shared()} THEN '' ELSE UPPER(UserID) END AS Owner FROM Sync_Management_Groups ORDER BY rowid`),
})

/** Whose groups were changed. Groups come with the animals. */
async function clientsOfGroups(): Promise<string[]> {
  const owners = "SELECT UPPER(Data ->> 'UserID') FROM Sync_Management_Groups WHERE ? OR UserID = ?"
  const rows = await read<{ ID: string }>(`SELECT UPPER(ID) AS ID FROM Clients WHERE UPPER(Data ->> 'UserID') IN (${owners})`, [
    Number(session.isBrisvo),
    session.currentUser,
  ])
  return rows.map(({ ID }) => ID)
}

/** Stores a group and sends it. `before` is what the user began with: what others have changed since stays. Gives the group's ID. */
export async function storeGroup(group: GroupRecord, before: GroupRecord): Promise<string> {
  const id = group.id || newGuid()
  const whole = { ...group, _StartDate: group.StartDate, _EndDate: group.EndDate }
  const record = { ...whole, id, DateModified: utcText() }
  const data = JSON.stringify(record)
  const key = upper(id)
  // A colleague may have deleted it meanwhile: what is saved now counts again.
  const isNew = !(await Management_Groups.find([upper(group.UserID), key]))
  await write([
    ...(isNew ? [Management_Groups.insertion([upper(group.UserID), key, data, record.DateModified, session.currentUser])] : []),
    ...queueEdits(Management_Groups, Sync_Management_Groups, [session.currentUser, key], data, isNew ? [''] : changedParts(before, whole), record.DateModified),
    { sql: 'UPDATE Management_Groups SET Maker = ? WHERE UPPER(ID) = ?', params: [session.currentUser, key] },
  ])
  await loadGroups()
  void drain(groupQueue)
  return id
}

/** What somebody has changed on a group that they may no longer see goes on in one of their own. */
async function makeOwn(group: GroupRecord): Promise<void> {
  await write([Management_Groups.deletion(['ID'], [upper(group.id)])], '')
  if (group.Historic) return loadGroups()
  await storeGroup({ ...group, id: '', Visible: false }, group)
  toast.info(format(res.FORMATO0FORMATCBelongsToAColleagueAloneNowYouGoOnInAGroupOfYourOwn, group.name))
}

export const deleteGroup = (group: GroupRecord): Promise<string> => storeGroup({ ...group, Historic: true }, group)

// A download may have brought groups alone.
watch(mergedAnimals, () => void loadGroups().catch(BrisvoErrorHandler))
