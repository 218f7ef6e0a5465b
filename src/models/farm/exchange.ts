/*
 * Ties one of the farm's stores to the exchange with the practice, in both directions. What
 * arrives is merged into the local tables by a job and then reloaded for the screens; what was
 * changed here is read from the same tables, sent one record at a time and marked as accepted.
 * After sending, the lists are fetched again. Both directions carry the same turn and permission,
 * and the caller supplies the lists, the blanks and the requests.
 */
import type { Edits } from '@/core/edits'
import { session } from '@/core/session'
import type { TextKey } from '@/core/texts'
import type { FarmRecord, FeedStorePayload, MedicineCupboardPayload } from '@/data/contract/farm'
import { download, registerIncoming, registerLoader, registerOutgoing, fetchKind, type Incoming } from '@/data/exchange'
import { farmLists, type FarmList } from '@/data/farmLists'
import { editsAccepted } from '@/data/fields'
import type { Owned, Queue } from '@/data/outbox'
import type { InParts } from '@/data/server'
import { read, work, write } from '@/data/store'
import type { PermissionField } from '@/data/user/permissions'
import { settings, type SyncDate } from '@/data/user/settings'
import type { FarmMerge } from '@/data/worker/farm'

/** A changed record, and the list in which it lies now. */
type FarmRow = { ID: string; DateModified: string; List: FarmList; Data: string; Edited: string }

type Payload = Partial<MedicineCupboardPayload & FeedStorePayload>

interface StoreExchange<Received extends Payload> {
  lists: readonly FarmList[]
  /** A record without anything, by the lists that are in use: it says which fields are stored. */
  blanks: () => FarmMerge['blanks']
  /** Reads what the screens show. */
  load: () => Promise<void>
  permission: PermissionField
  isWanted: () => boolean
  get: { operation: string; date: SyncDate; text: TextKey } & Pick<Incoming<InParts<Received, FarmList>>, 'fetch' | 'fromLogin'>
  send: {
    operation: string
    date: SyncDate
    text: TextKey
    /**
     * One record under the name of its list, with its edits under its ID.
     */
    post: (fields: { store: Payload; edits: Record<string, Edits>; userID: string }) => Promise<unknown>
  }
}

/** Keeps one of a farm's stores the same on its devices and at the practice. */
export function exchangeStore<Received extends Payload>({ lists, blanks, load, permission, isWanted, get, send }: StoreExchange<Received>): Queue<FarmRow> {
  const turn = get.operation
  const incoming = registerIncoming<InParts<Received, FarmList>>({
    ...get,
    permission,
    turn,
    isWanted,
    async store(payload) {
      // The round trip through JSON leaves plain data of the models, without their methods, for
      // the job to work with.
      const fields = JSON.parse(JSON.stringify(blanks())) as FarmMerge['blanks']
      await work('mergeFarmLists', { owner: session.currentUser, lists: payload as FarmMerge['lists'], blanks: fields })
      await load()
    },
  })
  // A store that isn't wanted for this user is not even read.
  registerLoader(async () => void (isWanted() && (await load())))
  // Every row says which list it came from, since accepting it or giving it up has to find its
  // table again. Purchases are left out: they are never sent themselves, and confirming one
  // changes the medicines instead.
  const changed = lists
    .filter((list) => list !== 'Purchases')
    .map((list) => `SELECT '${list}' AS List, ID, Data, DateModified, Edited, TaskManagerID FROM ${farmLists[list].name} WHERE Dirty = 'true'`)
    .join(' UNION ALL ')
  return registerOutgoing<FarmRow>({
    operation: send.operation,
    permission,
    text: send.text,
    turn,
    news: () => fetchKind(incoming),
    // One row at a time, which is why send, accepted and count can rely on single rows. The
    // refused IDs travel as one JSON text, because their number varies and a placeholder holds one
    // value.
    next: (refused) =>
      read(`SELECT * FROM (${changed}) WHERE TaskManagerID = ? AND ID NOT IN (SELECT value FROM json_each(?)) LIMIT 1`, [
        session.currentUser,
        JSON.stringify(refused),
      ]),
    async send([row]) {
      const { List, ID, Data, Edited } = row!
      await send.post({
        store: { [List]: [JSON.parse(Data) as FarmRecord] },
        edits: { [String(ID)]: JSON.parse(Edited) as Edits },
        userID: session.currentUser,
      })
    },
    accepted: ([row]) => write(editsAccepted(farmLists[row!.List], row!), ''),
    name: ({ Data }) => (JSON.parse(Data) as { Name: string }).Name,
    // Of two copies the later one stays, and the practice's is older.
    async givenUp({ List, ID }) {
      // IS NOT also holds for a row whose mark is null. A row that has been changed again in the
      // meantime is still marked and stays.
      await write([{ sql: `DELETE FROM ${farmLists[List].name} WHERE UPPER(ID) = UPPER(?) AND Dirty IS NOT 'true'`, params: [ID] }])
      await load()
    },
    // Without the filter by user: the changes of everyone who has used this device, each with its
    // owner in capitals.
    everybodys: () => read<Owned<FarmRow>>(`SELECT *, UPPER(TaskManagerID) AS Owner FROM (${changed})`),
    async count() {
      const [row] = await read<{ count: number }>(`SELECT count(*) AS count FROM (${changed}) WHERE TaskManagerID = ?`, [session.currentUser])
      return row?.count ?? 0
    },
    // What the practice has made of it comes back.
    async finished() {
      await settings.stamp(send.date)
      await download(incoming)
    },
  })
}
