import { upper } from '@/core/ids'
import { rounded, TryParseFloat } from '@/core/values'
import type { FarmRecord, FeedStorePayload, MedicineCupboardPayload, Move, StockRecord } from './contract/farm'
import {
  Deleted_Feedings,
  Deleted_Feeds,
  Deleted_Medicines,
  Disposed_Feeds,
  Disposed_Medicines,
  FeedingSchedule,
  Feeds,
  Medicines,
  Purchases,
  type Table,
} from './tables'

/** The lists of both stores, as the practice calls them, and where each lies. */
export const farmLists = {
  Medicines,
  DeletedMedicines: Deleted_Medicines,
  DisposedMedicines: Disposed_Medicines,
  Purchases,
  Feeds,
  DeletedFeeds: Deleted_Feeds,
  DisposedFeeds: Disposed_Feeds,
  FeedingSchedule,
  DeletedFeedings: Deleted_Feedings,
} satisfies Record<keyof (MedicineCupboardPayload & FeedStorePayload), Table>

export type FarmList = keyof typeof farmLists

/** For which lists records leave the ones that are in use. */
export const leftFor = {
  Medicines: ['DeletedMedicines', 'DisposedMedicines'],
  Feeds: ['DeletedFeeds', 'DisposedFeeds'],
  FeedingSchedule: ['DeletedFeedings'],
} as const satisfies Partial<Record<FarmList, readonly FarmList[]>>

export type ListInUse = keyof typeof leftFor

/** The key of a record in a farm's stores. */
export const getID = ({ Tamsel, ID }: Pick<FarmRecord, 'Tamsel' | 'ID'>): string => upper(Tamsel || ID)

/** By which the practice and all phones know a purchase again. Some have no other ID than their key. */
export const purchaseIDOf = (record: FarmRecord & { PurchaseID?: string }): string => upper(record.PurchaseID || getID(record))

/** A record whose quantities say what its moves say. Older devices tell none: then the quantity is one, under the record's own key. */
export function withQuantities<T extends FarmRecord>(record: T): T {
  const stock = record as unknown as Partial<StockRecord>
  if (!('Moves' in stock) && !('StartQuantity' in stock)) return record
  return summed({ ...record, Moves: (stock.Moves ?? [firstMove(getID(record), stock)]).map(asMove) })
}

/** After its moves have changed. */
export const summed = <T extends { Moves: readonly Move[] }>(record: T): T => ({
  ...record,
  Quantity: sumOf(record.Moves, 'by'),
  StartQuantity: sumOf(record.Moves, 'start'),
})

/** By its ID, what has caused it finds it again, however the practice writes that. Numbers may come as text. */
const asMove = ({ ID, by, start, at }: Move): Move => ({
  ID: upper(ID),
  by: TryParseFloat(by, 0),
  start: TryParseFloat(start, 0),
  ...(at && { at: TryParseFloat(at, 0) }),
})

/** Of two copies of a move, the one that was changed later; the first where nobody knows. */
export const laterOf = (one: Move, other: Move): Move => ((other.at ?? 0) > (one.at ?? 0) ? other : one)

const firstMove = (ID: string, { Quantity, StartQuantity }: Partial<StockRecord>): Move => {
  const by = TryParseFloat(Quantity, 0)
  return { ID, by, start: TryParseFloat(StartQuantity, 0) || by }
}

const sumOf = (moves: readonly Move[], field: 'by' | 'start'): number => rounded(moves.reduce((sum, move) => sum + move[field], 0))
