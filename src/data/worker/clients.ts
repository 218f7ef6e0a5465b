import { sameId, upper } from '@/core/ids'
import { fullName, renameOnVisits } from '../clientRow'
import type { ClientRecord } from '../contract/clients'
import { Clients } from '../tables'
import { mergeRows } from './merge'
import type { TaskDatabase } from './jobs'

export interface ClientsMerge {
  practice: string
  /** Who left the practice. */
  left: string[]
  /** Whoever isn't in the list has left too. */
  isComplete: boolean
}

/** Takes over the practice's copies. A client that left the practice stays until what was edited here is sent. */
export function* mergeClients(
  database: TaskDatabase,
  list: ArrayBuffer,
  { practice, left, isComplete }: ClientsMerge,
  blank: ClientRecord,
): Generator<void, void> {
  const listed = yield* mergeRows(database, Clients, list, blank, { owner: practice, keep: (client, before) => keepOwn(database, client, before) })
  // A list without anybody is a mistake.
  const known = isComplete && listed.size ? database.query<{ ID: string }>('SELECT ID FROM Clients WHERE PracticeID = ?', [practice]) : []
  const missing = known.map(({ ID }) => ID).filter((id) => !listed.has(upper(id)))
  for (const id of [...left, ...missing]) database.run("DELETE FROM Clients WHERE UPPER(ID) = ? AND Dirty IS NOT 'true'", [upper(id)])
}

function keepOwn(database: TaskDatabase, client: ClientRecord, before: ClientRecord | null): void {
  if (before) keepBulls(before, client)
  if (before && fullName(before) !== fullName(client)) {
    const { sql, params } = renameOnVisits(client.ID, fullName(before), fullName(client))
    database.run(sql, params)
  }
  // The practice doesn't know when this device fetched the animals.
  client.LastGetAnimals = before?.LastGetAnimals ?? null
  removeGoneHoldings(database, before, client)
}

/** Bulls that were named here never go to the practice: its list adds to them and replaces none. */
function keepBulls(before: ClientRecord, now: ClientRecord): void {
  for (const holding of now.Holdings) {
    const own = before.Holdings.find(({ ID }) => sameId(ID, holding.ID))
    holding.Bulls = [...new Set([...(holding.Bulls ?? []), ...(own?.Bulls ?? [])])]
  }
}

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
