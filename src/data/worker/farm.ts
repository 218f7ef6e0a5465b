import { readDate } from '@/core/dates'
import type { FarmRecord } from '../contract/farm'
import { farmLists, getID, leftFor, purchaseIDOf, withQuantities, type FarmList, type ListInUse } from '../farmLists'
import { itemsOf } from './cut'
import type { TaskDatabase } from './jobs'
import { mergeRows } from './merge'

export interface FarmMerge {
  owner: string
  /** What came of each list. */
  lists: Partial<Record<FarmList, ArrayBuffer>>
  /** A record without anything, for each list that is in use. */
  blanks: Partial<Record<ListInUse | 'Purchases', FarmRecord>>
}

/** Takes over what the practice knows of a farm's cupboard or feed store. */
export function* mergeFarmLists(database: TaskDatabase, { owner, lists, blanks }: FarmMerge): Generator<void, void> {
  for (const [name, left] of Object.entries(leftFor) as [ListInUse, readonly FarmList[]][]) {
    const [came, blank] = [lists[name], blanks[name]]
    if (came && blank) {
      const isNews = (theirs: FarmRecord, before: FarmRecord | null) => isLaterThan(theirs, before) && !hasLeft(database, left, getID(theirs))
      yield* mergeRows(database, farmLists[name], came, blank, { owner, keyOf: getID, settle: withQuantities, isNews })
    }
    for (const list of left) for (const record of recordsIn(lists[list])) remove(database, name, getID(record))
  }
  if (lists.Purchases && blanks.Purchases) yield* takePurchases(database, owner, lists.Purchases, blanks.Purchases)
}

/** The same moment is the same record: of a later one, the practice has seen all that the device had. */
const isLaterThan = ({ DateModified }: FarmRecord, before: FarmRecord | null): boolean => {
  const known = readDate(before?.DateModified)
  return !known || !!readDate(DateModified)?.isAfter(known)
}

/** What was thrown away here, and the practice doesn't know of yet, stays away. */
const hasLeft = (database: TaskDatabase, left: readonly FarmList[], key: string): boolean =>
  left.some((list) => database.query(`SELECT 1 FROM ${farmLists[list].name} WHERE UPPER(ID) = ? AND Dirty = 'true'`, [key]).length > 0)

const decoder = new TextDecoder()

const recordsIn = (list: ArrayBuffer | undefined): FarmRecord[] =>
  list ? [...itemsOf(new Uint8Array(list))].map((item) => JSON.parse(decoder.decode(item)) as FarmRecord) : []

/** What was taken from it here goes up first. The practice knows which record it has become part of, and tells again that it has left. */
const remove = (database: TaskDatabase, list: FarmList, key: string): void =>
  void database.run(`DELETE FROM ${farmLists[list].name} WHERE UPPER(ID) = ? AND COALESCE(Dirty, '') <> 'true'`, [key])

const known = (['Medicines', 'DeletedMedicines', 'DisposedMedicines'] as const)
  .map((list) => `SELECT UPPER(Data ->> 'PurchaseID') FROM ${farmLists[list].name} WHERE Data ->> 'PurchaseID' <> ''`)
  .join(' UNION ')

/** All that wait for the farmer, without those that were confirmed or discarded here. */
function* takePurchases(database: TaskDatabase, owner: string, came: ArrayBuffer, blank: FarmRecord): Generator<void, void> {
  database.run('DELETE FROM Purchases WHERE TaskManagerID = ?', [owner])
  yield* mergeRows(database, farmLists.Purchases, came, blank, { owner, keyOf: getID, settle: named })
  database.run(`DELETE FROM Purchases WHERE UPPER(Data ->> 'PurchaseID') IN (${known})`, [])
}

/** The practice may give a purchase one ID alone. */
function named(purchase: FarmRecord & { PurchaseID?: string }): FarmRecord {
  const PurchaseID = purchaseIDOf(purchase)
  return withQuantities({ ...purchase, ID: purchase.ID || PurchaseID, PurchaseID })
}
