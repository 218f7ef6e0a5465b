import { shallowRef } from 'vue'
import { utcText } from '@/core/dates'
import { changedParts, mergeRecord } from '@/core/edits'
import { session } from '@/core/session'
import type { FarmRecord, FeedingRecord } from '@/data/contract/farm'
import { farmLists, getID, withQuantities, type FarmList } from '@/data/farmLists'
import { feedingColumns } from '@/data/feedingRow'
import { editRecord, editsOf } from '@/data/fields'
import type { Batch, Statement } from '@/data/store'
import type { Table } from '@/data/tables'

/** A new record has no `before`, one that leaves has no `after`. */
export interface FarmChange<T> {
  before?: T
  after?: T
  /** Where the practice hears of one that leaves. Without it, nobody has to. */
  leavesFor?: FarmList
  /** The key of the record of which it has become part. */
  partOf?: string
}

/** One of the lists of a farm's stores, as the screens see it. */
export class Shelf<T extends FarmRecord> {
  readonly records = shallowRef<readonly T[]>([])

  constructor(readonly list: FarmList) {}

  async load(): Promise<void> {
    const rows = await farmLists[this.list].load(session.currentUser)
    this.records.value = rows.reverse().map(({ Data }) => withQuantities(JSON.parse(Data) as T))
  }

  find(key: string): T | undefined {
    return this.records.value.find((record) => getID(record) === key)
  }

  /**
   * Adds changes to a batch. Each writes its own parts alone, so that two at a time add up. Gives what brings the list up to
   * date once they are on disk.
   */
  change(changes: readonly FarmChange<T>[], batch: Batch): () => void {
    const stamped = changes.map((change) => ({ ...change, after: change.after && { ...change.after, DateModified: utcText() } }))
    for (const change of stamped) for (const statement of changing(this.list, change)) batch.add(statement)
    return () => void (this.records.value = stamped.reduce(applied, this.records.value))
  }
}

/** Writes one change of a list. */
export function changing<T extends FarmRecord>(list: FarmList, { before, after, leavesFor, partOf }: FarmChange<T>): Statement[] {
  const table = farmLists[list]
  if (before && after) return [editRecord(table, getID(before), after, changedParts(before, after), copiesOf(list, after), after.DateModified)]
  if (after) return [filing(list, after)]
  if (!before) return []
  return [table.deletion(['ID'], [getID(before)]), ...(leavesFor ? [filing(leavesFor, { ...before, DateModified: utcText(), PartOf: partOf })] : [])]
}

/** Writes a record that is new to a list. */
export const filing = (list: FarmList, record: FarmRecord): Statement => {
  const table: Table = farmLists[list]
  const row = [session.currentUser, getID(record), JSON.stringify({ ...record, Dirty: true }), record.DateModified, true, editsOf()]
  return table.insertion([...row, ...Object.values(copiesOf(list, record))])
}

/** The columns that repeat parts of a record. */
const copiesOf = (list: FarmList, record: FarmRecord): Record<string, string> => (list === 'FeedingSchedule' ? feedingColumns(record as FeedingRecord) : {})

/** Something else may have changed the record since `before` was read. */
function applied<T extends FarmRecord>(records: readonly T[], { before, after }: FarmChange<T>): readonly T[] {
  if (!before) return after ? [...records, after] : records
  const key = getID(before)
  if (!after) return records.filter((record) => getID(record) !== key)
  const parts = Object.fromEntries(changedParts(before, after).map((part) => [part, '']))
  return records.map((record) => (getID(record) === key ? withQuantities(mergeRecord(after, record, parts)) : record))
}
