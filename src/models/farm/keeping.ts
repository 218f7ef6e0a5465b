import { computed } from 'vue'
import { ask, choose } from '@/core/dialogs'
import { changedParts } from '@/core/edits'
import { newGuid, sameId, upper } from '@/core/ids'
import { res } from '@/core/texts'
import type { StockRecord } from '@/data/contract/farm'
import { getID, withQuantities, type FarmList } from '@/data/farmLists'
import { inBatch } from '@/data/store'
import type { FarmChange, Shelf } from './shelf'
import { evened, expiryOf, plain, withMove, withMovesOf } from './stock'

type Kept = StockRecord & { Expiration: string }

interface Keeping<T extends Kept> {
  stock: Shelf<T>
  deleted: FarmList
  disposed: FarmList
  /** Sends what has changed. */
  send: () => void
  /** The IDs of a new record. */
  named: (ID: string) => Partial<T>
  /** Asked before one record becomes part of another. */
  question: () => string
  /** What a record brings besides its quantity when it becomes part of another one. */
  brings: (record: T, into: T) => Partial<T>
}

/** What a farmer does with a store, cupboard and feed alike. Each step is on disk, and on its way to the practice, once its promise resolves. */
export class StockStore<T extends Kept> {
  private readonly even = computed(() => evened(this.keeping.stock.records.value))

  constructor(private readonly keeping: Keeping<T>) {}

  get records(): readonly T[] {
    return this.even.value
  }

  find(key: string): T | undefined {
    return this.records.find((record) => getID(record) === key)
  }

  /**
   * Stores what somebody has typed, `quantity` among it: a new record, or a corrected one. If there is the same batch already, both
   * become one, for which an older record asks. False when the user wants to correct something first.
   */
  async save(typed: T, quantity: number, before?: T): Promise<boolean> {
    const record = before ? withTypedQuantity(typed, quantity, before) : this.begun(typed, quantity)
    const same = this.sameBatch(record)
    if (!same && before && !changedParts(before, record).length) return true
    if (same && before && !(await ask(this.keeping.question(), res.Merge, res.Cancel))) return false
    const taken: FarmChange<T>[] = before ? [{ before, leavesFor: this.keeping.deleted, partOf: same && getID(same) }] : []
    await this.store(same ? [this.joined(same, record), ...taken] : [{ before, after: record }])
    return true
  }

  /** Takes a record out. False when the user wants to keep it. */
  async remove(record: T): Promise<boolean> {
    const question = [record.Name, res.AreYouSureYouWantToDeleteThis, '', res.DeleteWhatWasEnteredByMistakeDiscardWhatHasBeenThrownAway]
    const answer = await choose(question.join('\n'), [res.Delete, res.Discard, res.Cancel])
    if (answer !== 0 && answer !== 1) return false
    await this.store([{ before: record, leavesFor: answer === 0 ? this.keeping.deleted : this.keeping.disposed }])
    return true
  }

  /** What makes a record part of the same batch, which takes over all that has happened to it. */
  joined(same: T, record: T): FarmChange<T> {
    return { before: same, after: { ...withMovesOf(same, record), ...this.keeping.brings(record, same) } }
  }

  /** The same thing in stock. Without a batch number nobody knows. */
  sameBatch(record: T): T | undefined {
    if (!plain(record.BatchNo)) return undefined
    return this.records.find((other) =>
      getID(other) !== getID(record)
      && isSame(other.Name, record.Name)
      && isSame(other.BatchNo, record.BatchNo)
      && (!record.Expiration || expiryOf(other) === expiryOf(record))
      && isSameUnit(record, other)
    )
  }

  async store(changes: readonly FarmChange<T>[]): Promise<void> {
    let done = (): void => {}
    await inBatch(res.Saving, (batch) => void (done = this.keeping.stock.change([...this.evening(), ...changes], batch)))
    done()
    this.keeping.send()
  }

  /** Each change was made to records that somebody saw evened: stored, they have to be like that first. */
  private evening(): FarmChange<T>[] {
    return this.keeping.stock.records.value.map((before, place) => ({ before, after: this.records[place]! })).filter(({ before, after }) => before !== after)
  }

  /** A new record begins with what there is of it. */
  private begun(record: T, quantity: number): T {
    const ID = upper(newGuid())
    return withQuantities({ ...record, ...this.keeping.named(ID), Moves: [{ ID, by: quantity, start: quantity }] })
  }
}

const isSame = (one: string, other: string): boolean => plain(one) === plain(other)

const isSameUnit = (one: Kept, other: Kept): boolean => (one.UnitId && other.UnitId ? sameId(one.UnitId, other.UnitId) : isSame(one.Unit, other.Unit))

/**
 * A corrected number says what was found on the shelf, which changes nothing in the quantity with which everything began.
 * In another unit that one means nothing: it begins anew.
 */
function withTypedQuantity<T extends Kept>(record: T, quantity: number, before: T): T {
  const by = quantity - before.Quantity
  const start = isSameUnit(record, before) ? 0 : quantity - before.StartQuantity
  return by || start ? withMove(record, { ID: upper(newGuid()), by, start }) : record
}
