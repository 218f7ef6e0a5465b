import { readDate } from '@/core/dates'
import { newGuid, upper } from '@/core/ids'
import { compare, groupBy, rounded } from '@/core/values'
import { getID, laterOf, summed } from '@/data/farmLists'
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

/** Bought on one day, they have the same order on every phone. */
function batchOf<T extends StockRecord & Bought>(records: readonly T[]): StockBatch<T> {
  const sorted = records.toSorted((one, other) => (boughtOn(one) === boughtOn(other) ? compare(getID(one), getID(other)) : boughtOn(one) - boughtOn(other)))
  return { ID: getID(sorted[0]!), records: sorted, Quantity: rounded(sorted.reduce((sum, { Quantity }) => sum + Quantity, 0)) }
}

/**
 * The batch after a dose, which takes the place of what the same cause took out before. A dose beyond the stock leaves the
 * latest purchase below 0: what was given was given.
 */
export function withDose<T extends StockRecord>(batch: StockBatch<T>, dose: number, cause: string): StockBatch<T> {
  let left = dose
  const records = batch.records.map((record, index) => {
    const before = takenBy(record, cause)
    const taken = index === batch.records.length - 1 ? left : Math.min(left, Math.max(rounded(record.Quantity + before), 0))
    left = rounded(left - taken)
    return taken === before ? record : withTaken(record, taken, cause)
  })
  return { ...batch, records, Quantity: rounded(records.reduce((sum, { Quantity }) => sum + Quantity, 0)) }
}

/** Two phones may each have emptied the same record of a batch: then the second dose came from the others. */
export function evened<T extends StockRecord & Bought>(stock: readonly T[]): readonly T[] {
  const moved = new Map(batchesOf(stock).flatMap((batch) => evenBatch(batch).records).map((record) => [getID(record), record]))
  return stock.map((record) => moved.get(getID(record))!)
}

function evenBatch<T extends StockRecord>(batch: StockBatch<T>): StockBatch<T> {
  const missing = batch.records.reduce((sum, { Quantity }) => sum - Math.min(Quantity, 0), 0)
  if (!missing || !batch.records.some(({ Quantity }) => Quantity > 0)) return batch
  const filled = batch.records.map((record) => (record.Quantity < 0 ? withMove(record, { ID: upper(newGuid()), by: -record.Quantity, start: 0 }) : record))
  return withDose({ ...batch, records: filled }, missing, upper(newGuid()))
}

/** A dose may empty one record and begin the next: what it takes from each has an ID of its own, under which it may go on in another record. */
const movesBy = ({ Moves }: StockRecord, cause: string): Move[] => Moves.filter(({ ID }) => ID.split('/')[0] === cause)

/** How much a dose or a feeding has taken from a record. */
export const takenBy = (record: StockRecord, cause: string): number => rounded(movesBy(record, cause).reduce((sum, { by }) => sum - by, 0))

/** The batches from which a dose was taken. It stands again once a correction arrives after a deletion: then those from which it had been. */
export function batchesWith<T extends StockRecord>(batches: readonly StockBatch<T>[], cause: string): readonly StockBatch<T>[] {
  const taken = batches.filter(({ records }) => records.some((record) => takenBy(record, cause)))
  return taken.length ? taken : batches.filter(({ records }) => records.some((record) => movesBy(record, cause).length))
}

/** What takes nothing any more stays as a move: another phone may still have it as it was. */
function withTaken<T extends StockRecord>(record: T, taken: number, cause: string): T {
  const [first = { ID: `${cause}/${getID(record)}`, start: 0 }, ...others] = movesBy(record, cause)
  return others.reduce((all, move) => withMove(all, { ...move, by: 0 }), withMove(record, { ...first, by: 0 - taken }))
}

const moveIn = ({ Moves }: StockRecord, ID: string): Move | undefined => Moves.find((move) => move.ID === ID)

const put = <T extends StockRecord>(record: T, move: Move): T => summed({ ...record, Moves: [...record.Moves.filter(({ ID }) => ID !== move.ID), move] })

/** Takes the place of the move with the same ID. */
export const withMove = <T extends StockRecord>(record: T, move: Move): T =>
  put(record, { ...move, at: Math.max(Date.now(), (moveIn(record, move.ID)?.at ?? 0) + 1) })

/** A record that takes over all that has happened to another one. */
export const withMovesOf = <T extends StockRecord>(record: T, other: StockRecord): T =>
  other.Moves.reduce((all, move) => {
    const own = moveIn(all, move.ID)
    // What older doses took from two records has one ID.
    const isPart = own && !own.at && !move.at && !move.start
    return isPart ? withMove(all, { ...move, by: rounded(own.by + move.by) }) : put(all, own ? laterOf(own, move) : move)
  }, record)
