import { amount } from '@/models/treatments/names'
import { toast } from '@/core/dialogs'
import { upper } from '@/core/ids'
import { format, res } from '@/core/texts'
import { TryParseFloat } from '@/core/values'
import type { MedicineRecord } from '@/data/contract/farm'
import type { Batch } from '@/data/store'
import { medicines, sendMedicines } from './cupboard'
import { unitOf } from './medicine'
import type { FarmChange } from './shelf'
import { batchesOf, batchesWith, getID, withDose, type StockBatch } from './stock'

/** What an animal got from the cupboard. Its moves in the stock begin with its ID. */
export interface Dose {
  TID: string
  /** The record from which it is taken. */
  MedicineID: string
  Dosage: number | string
  /** What the cupboard remembers for the next time. */
  usual?: Partial<Pick<MedicineRecord, 'Dosage' | 'Administer'>>
}

type MedicineBatch = StockBatch<MedicineRecord>

/** The batch from which a medicine is taken. None once it is gone from the cupboard. */
export const batchOf = (MedicineID: string, batches: readonly MedicineBatch[] = batchesOf(medicines.records.value)): MedicineBatch | undefined =>
  batches.find(({ records }) => records.some((record) => getID(record) === upper(MedicineID)))

/** A corrected dose is the same one as long as it is taken from the same record. */
const keyOf = ({ TID, MedicineID }: Dose): string => `${upper(TID)} ${upper(MedicineID)}`

/**
 * What is left once these doses have taken the place of those. A merged medicine has handed its moves on, so what was given before is
 * found by its move alone; where that is gone, nothing moves. Two phones may have taken the same dose from two bottles: one gets it back.
 */
function afterDoses(batches: readonly MedicineBatch[], before: readonly Dose[], after: readonly Dose[]): readonly MedicineBatch[] {
  let now = batches
  const known = new Set(before.map(keyOf))
  const given = new Map<string, Dose | null>([
    ...before.map((dose) => [upper(dose.TID), null] as const),
    ...after.map((dose) => [upper(dose.TID), dose] as const),
  ])
  for (const [ID, dose] of given) {
    const held = batchesWith(now, ID)
    const own = dose ? batchOf(dose.MedicineID, now) : undefined
    const from = dose && known.has(keyOf(dose)) ? (held.find((batch) => batch === own) ?? held[0]) : own
    now = now.map((batch) => (batch === from ? withDose(batch, TryParseFloat(dose!.Dosage, 0), ID) : held.includes(batch) ? withDose(batch, 0, ID) : batch))
  }
  return now
}

/** What doses change in the cupboard, all of them together. */
function changesByDoses(before: readonly Dose[], after: readonly Dose[]): FarmChange<MedicineRecord>[] {
  const known = new Map(medicines.records.value.map((record) => [getID(record), record]))
  const usual = new Map(after.map((dose) => [upper(dose.MedicineID), dose.usual]))
  return afterDoses(batchesOf(medicines.records.value), before, after).flatMap(({ records }) => records).flatMap((moved) => {
    const record = known.get(getID(moved))!
    const now = { ...moved, ...usual.get(getID(moved)) }
    return moved !== record || now.Dosage !== record.Dosage || now.Administer !== record.Administer ? [{ before: record, after: now }] : []
  })
}

/** Doses leave the cupboard, and come back to it, in the transaction of what says so. */
export function moveDoses(before: readonly Dose[], after: readonly Dose[], batch: Batch): () => void {
  const moved = changesByDoses(before, after)
  if (!moved.length) return () => {}
  const finish = medicines.change(moved, batch)
  return () => {
    finish()
    sendMedicines()
  }
}

/** "30 ml". A feed with the medicine in it may have taken more than there was. */
const amountIn = ({ Quantity, records: [record] }: MedicineBatch): string => amount(Math.max(0, Quantity), unitOf(record!))

/** What is given anew has to be there: another phone may have thrown it away, or made it part of another record. */
function isThere(before: readonly Dose[], after: readonly Dose[]): boolean {
  const areThere = after.every((dose) => before.some((one) => keyOf(one) === keyOf(dose)) || batchOf(dose.MedicineID))
  if (!areThere) toast.again('warning', res.MedicineIsNoLongerAvailable)
  return areThere
}

/**
 * Whether the cupboard holds doses that are to take the place of others, all from a batch together. What is missing is said.
 * `waiting`: given already, and on its way to the disk.
 */
export function hasEnough(before: readonly Dose[], after: readonly Dose[], waiting: readonly Dose[] = []): boolean {
  if (!isThere(before, after)) return false
  const batches = afterDoses(batchesOf(medicines.records.value), [], waiting)
  const now = afterDoses(batches, before, after)
  const short = batches.filter(({ Quantity }, place) => now[place]!.Quantity < Math.min(0, Quantity))
  for (const batch of short)
    toast.again('warning', format(res.InsufficientQuantityAvailableForFORMATO0FORMATCOnlyFORMATO1FORMATCRemaining, batch.records[0]!.Name, amountIn(batch)))
  return !short.length
}
