import { readDate } from '@/core/dates'
import { groupBy, rounded } from '@/core/values'
import { getID, summed } from '@/data/farmLists'
import type { FeedRecord, MedicineRecord, Move, StockRecord } from '@/data/contract/farm'
import { unitOf } from './medicine'

export { getID }

/**
 * What one bottle is to the farmer, though it may have been bought twice: records with the same name, batch, expiry and
 * unit. The oldest purchase comes first, and is emptied first.
 */
export interface StockBatch<T extends StockRecord = StockRecord> {
  /** The oldest record's key. */
  ID: string
  records: readonly T[]
  Quantity: number
}

type Bought = Partial<Pick<MedicineRecord, 'TransactionDate' | 'Expiration'> & Pick<FeedRecord, 'Date'>>

const sameBatch = (record: StockRecord & Bought): string => JSON.stringify([plain(record.Name), plain(record.BatchNo), expiryOf(record), plain(unitOf(record))])

/** As names and batches are compared. The practice may write a batch as a number. */
export const plain = (text: unknown): string => String(text ?? '').trim().toLowerCase()

/** As it is compared: the month of a medicine, or the moment at which a feed's day begins, in whatever digits. */
export const expiryOf = ({ Expiration }: Bought): string => String(readDate(Expiration)?.valueOf() ?? plain(Expiration))

/** Who doesn't know when it was bought keeps it until the last. */
const boughtOn = ({ TransactionDate, Date: came }: Bought): number => Date.parse(TransactionDate ?? came ?? '') || Infinity

export const batchesOf = <T extends StockRecord & Bought>(stock: readonly T[]): StockBatch<T>[] => [...groupBy(stock, sameBatch).values()].map(batchOf)

function batchOf<T extends StockRecord & Bought>(records: readonly T[]): StockBatch<T> {
  const sorted = records.toSorted((one, other) => (boughtOn(one) === boughtOn(other) ? 0 : boughtOn(one) - boughtOn(other)))
  return { ID: getID(sorted[0]!), records: sorted, Quantity: rounded(sorted.reduce((sum, { Quantity }) => sum + Quantity, 0)) }
}

/**
 * The batch after a dose, which takes the place of what the same cause took out before. A dose beyond the stock leaves the
 * latest purchase below 0: what was given was given.
 */
export function withDose<T extends StockRecord>(batch: StockBatch<T>, dose: number, ID: string): StockBatch<T> {
  let left = dose
  const records = batch.records.map((record, index) => {
    const before = withoutMove(record, ID)
    const taken = index === batch.records.length - 1 ? left : Math.min(left, Math.max(before.Quantity, 0))
    left = rounded(left - taken)
    return taken ? withMove(before, { ID, by: -taken, start: 0 }) : before
  })
  return { ...batch, records, Quantity: rounded(records.reduce((sum, { Quantity }) => sum + Quantity, 0)) }
}

/** Takes the place of the move with the same ID. */
export const withMove = <T extends StockRecord>(record: T, move: Move): T =>
  summed({ ...record, Moves: [...record.Moves.filter(({ ID }) => ID !== move.ID), move] })

const withoutMove = <T extends StockRecord>(record: T, ID: string): T =>
  record.Moves.some((move) => move.ID === ID) ? summed({ ...record, Moves: record.Moves.filter((move) => move.ID !== ID) }) : record

/** A record that takes over all that has happened to another one. A dose may have emptied both. */
export const withMovesOf = <T extends StockRecord>(record: T, other: StockRecord): T =>
  other.Moves.reduce((all, move) => {
    const own = move.start ? undefined : all.Moves.find(({ ID }) => ID === move.ID)
    return withMove(all, own ? { ...move, by: rounded(own.by + move.by) } : move)
  }, record)
