import { watch } from 'vue'
import { utcText, type WallTime } from '@/core/dates'
import { BrisvoErrorHandler } from '@/core/errors'
import { newGuid, upper } from '@/core/ids'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import type { FeedingRecord, StockRecord } from '@/data/contract/farm'
import { inBatch, read, type Batch } from '@/data/store'
import { FeedingSchedule } from '@/data/tables'
import { medicines, sendMedicines } from './cupboard'
import { endedOn, Feeding, feedingName } from './feeding'
import { feeds, sendFeeds } from './feedStore'
import { loadSchedule } from './schedule'
import { changing, type FarmChange, type Shelf } from './shelf'
import { batchesOf, getID, takenBy, withDose } from './stock'

// A feeding takes its whole course out of stock when it is planned, as moves under its own key. Ended early, it takes less;
// deleted, nothing.

export async function findFeeding(key: string): Promise<FeedingRecord | null> {
  const row = await FeedingSchedule.find([key])
  return row && (JSON.parse(row.Data) as FeedingRecord)
}

export async function planFeeding(feeding: Feeding): Promise<void> {
  const ID = upper(newGuid())
  const { Feed, Medicine, isMedicine, TotalQuantity, TotalMedicineQuantity } = feeding
  await store({ after: { ...stored(feeding), Tamsel: ID, Name: feedingName(feeding), Medicine: isMedicine ? Medicine : null } }, [
    taking(feeds, Feed && getID(Feed), TotalQuantity, ID),
    taking(medicines, isMedicine && Medicine ? getID(Medicine) : null, TotalMedicineQuantity, ID),
  ])
}

/** Ends it with a day. What it would have taken after that is back in stock. */
export async function endFeeding(before: FeedingRecord, day: WallTime): Promise<void> {
  const ended = new Feeding({ ...before, ...endedOn(before, day) })
  const ID = getID(before)
  await store({ before, after: stored(ended) }, [retaking(feeds, ended.TotalQuantity, ID), retaking(medicines, ended.TotalMedicineQuantity, ID)])
}

/** All that it has taken is back in stock. */
export async function deleteFeeding(before: FeedingRecord): Promise<void> {
  const ID = getID(before)
  await store({ before, leavesFor: 'DeletedFeedings' }, [retaking(feeds, 0, ID), retaking(medicines, 0, ID)])
}

const stored = (feeding: Feeding): FeedingRecord => ({ ...(JSON.parse(JSON.stringify(feeding)) as FeedingRecord), DateModified: utcText() })

/** What happens to one of the stores, as part of a transaction. */
type Taking = (batch: Batch) => () => void

function moving<T extends StockRecord>(shelf: Shelf<T>, before: readonly T[], after: readonly T[]): Taking {
  const changes = before.map((record, place): FarmChange<T> => ({ before: record, after: after[place] })).filter((change) => change.before !== change.after)
  return (batch) => shelf.change(changes, batch)
}

/** Takes from the batch to which a record belongs. Where it is gone meanwhile, nothing moves. */
function taking<T extends StockRecord>(shelf: Shelf<T>, record: string | null, quantity: number, ID: string): Taking {
  const batch = batchesOf(shelf.records.value).find(({ records }) => records.some((one) => getID(one) === record))
  return moving(shelf, batch?.records ?? [], batch ? withDose(batch, quantity, ID).records : [])
}

/** Takes another quantity than before, from wherever it came: a record may have become part of another one since. */
function retaking<T extends StockRecord>(shelf: Shelf<T>, quantity: number, ID: string): Taking {
  const taken = shelf.records.value.filter((record) => takenBy(record, ID))
  const records = batchesOf(taken).flatMap((batch) => batch.records)
  return moving(shelf, records, withDose({ ID, records, Quantity: 0 }, quantity, ID).records)
}

async function store(change: FarmChange<FeedingRecord>, takings: readonly Taking[]): Promise<void> {
  const done: (() => void)[] = []
  await inBatch(res.Saving, (batch) => {
    for (const statement of changing('FeedingSchedule', change)) batch.add(statement)
    done.push(...takings.map((take) => take(batch)))
  })
  for (const finish of done) finish()
  await loadSchedule()
  sendFeeds()
  if ((change.after ?? change.before)?.isMedicine !== false) sendMedicines()
}

/** Somebody may have ended a feeding on one phone while it was deleted on this one: then it would go on taking what it took there. */
async function takeNothingForDeleted(): Promise<void> {
  const causes = [feeds, medicines].flatMap(({ records }) =>
    records.value.flatMap(({ Moves }) => Moves.filter(({ by }) => by).map(({ ID }) => ID.split('/')[0]!))
  )
  const deleted = await read<{ ID: string }>(
    'SELECT ID FROM Deleted_Feedings WHERE UPPER(TaskManagerID) = ? AND UPPER(ID) IN (SELECT value FROM json_each(?))',
    [session.currentUser, JSON.stringify(causes)],
  )
  for (const { ID } of deleted) await store({}, [retaking(feeds, 0, ID), retaking(medicines, 0, ID)])
}
watch([feeds.records, medicines.records], () => void takeNothingForDeleted().catch(BrisvoErrorHandler))
