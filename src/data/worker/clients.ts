import { mergeRecord, type Edits } from '@/core/edits'
import { sameId, upper } from '@/core/ids'
import { clientColumns, passwordFields } from '../clientRow'
import type { ClientRecord } from '../contract/clients'
import { Clients } from '../tables'
import { itemsOf } from './cut'
import type { Rewrite } from './rewrites'
import type { TaskDatabase } from './jobs'

const slice = 100
const decoder = new TextDecoder()

/** Empty records: what is stored has exactly their fields, in their order. */
export interface BlankClient {
  client: ClientRecord
  holding: ClientRecord['Holdings'][number]
}

export interface ClientsMerge {
  practice: string
  /** Who left the practice. */
  left: string[]
  /** Whoever isn't in the list has left too. */
  isComplete: boolean
}

interface Known {
  Data: string
  Edited: string | null
}

/** Takes over the practice's copies, less what was edited here and not sent yet. A client that left the practice stays until that is sent. */
export function* mergeClients(database: TaskDatabase, list: ArrayBuffer, { practice, left, isComplete }: ClientsMerge, blank: BlankClient): Generator<void, void> {
  const listed = new Set<string>()
  for (const item of itemsOf(new Uint8Array(list))) {
    const client = JSON.parse(decoder.decode(item)) as ClientRecord
    mergeClient(database, practice, client, blank)
    if (listed.add(upper(client.ID)).size % slice === 0) yield
  }
  // A list without anybody is a mistake.
  const known = isComplete && listed.size ? database.query<{ ID: string }>('SELECT ID FROM Clients WHERE PracticeID = ?', [practice]) : []
  const missing = known.map(({ ID }) => ID).filter((id) => !listed.has(upper(id)))
  for (const id of [...left, ...missing]) database.run("DELETE FROM Clients WHERE UPPER(ID) = ? AND Dirty IS NOT 'true'", [upper(id)])
}

function mergeClient(database: TaskDatabase, practice: string, incoming: ClientRecord, blank: BlankClient): void {
  const ID = upper(incoming.ID)
  const [known] = database.query<Known>('SELECT Data, Edited FROM Clients WHERE UPPER(ID) = ?', [ID])
  const before = known ? (JSON.parse(known.Data) as ClientRecord) : null
  const edits = JSON.parse(known?.Edited ?? '{}') as Edits
  const theirs = fill(blank.client, incoming)
  theirs.Holdings = theirs.Holdings.map((holding) => fill(blank.holding, holding))
  theirs.Dirty = false
  const client = before ? mergeRecord(before, theirs, edits) : theirs
  if (before) keepBulls(before, client)
  // The practice doesn't know when this device fetched the animals.
  client.LastGetAnimals = before?.LastGetAnimals ?? null
  removeGoneHoldings(database, before, client)
  const row = { ...clientColumns(client), PracticeID: practice, ID, Data: JSON.stringify(client), DateModified: client.DateModified, Dirty: client.Dirty, Edited: known?.Edited }
  database.run(Clients.insertion(Clients.columns as never).sql, Clients.columns.map((column) => row[column]))
}

/** Bulls that were named here never go to the practice: its list adds to them and replaces none. */
function keepBulls(before: ClientRecord, now: ClientRecord): void {
  for (const holding of now.Holdings) {
    const own = before.Holdings.find(({ ID }) => sameId(ID, holding.ID))
    holding.Bulls = [...new Set([...(holding.Bulls ?? []), ...(own?.Bulls ?? [])])]
  }
}

const fill = <T extends object>(blank: T, record: T): T =>
  Object.fromEntries(Object.entries(blank).map(([key, value]) => [key, (passwordFields.includes(key) ? null : record[key as keyof T]) ?? (value as unknown)])) as T

/** Lets go of what the device keeps for holdings that the client no longer has, but not of a correction still to be sent. */
function removeGoneHoldings(database: TaskDatabase, before: ClientRecord | null, now: ClientRecord): void {
  const kept = new Set(now.Holdings.map((holding) => upper(holding.ID)))
  for (const { ID } of before?.Holdings ?? []) {
    if (kept.has(upper(ID))) continue
    const keys = [upper(now.ID), upper(ID)]
    const ofHolding = 'UPPER(ClientID) = ? AND UPPER(HoldingID) = ?'
    database.run(`DELETE FROM Animals WHERE ${ofHolding} AND UPPER(ID) NOT IN (SELECT UPPER(ID) FROM Modified_Animals)`, keys)
    database.run(`DELETE FROM AnimalSummaries WHERE ${ofHolding}`, keys)
    database.run(`DELETE FROM ClientData WHERE ${ofHolding}`, keys)
  }
}

/** For files from before these columns were there. */
export const rewriteClient: Rewrite = (data) => clientColumns(data as unknown as ClientRecord)
