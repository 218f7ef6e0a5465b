import { toast } from '@/core/dialogs'
import { sameId, upper } from '@/core/ids'
import { format, res } from '@/core/texts'
import { withItsPoint } from '@/core/units'
import { TryParseFloat } from '@/core/values'
import type { MedicineRecord } from '@/data/contract/farm'
import { medicines } from './cupboard'
import { unitOf } from './medicine'
import type { FarmChange } from './shelf'
import { batchesOf, getID, withDose, type Batch } from './stock'

/** What an animal got from the cupboard. Its move in the stock bears its ID. */
export interface Dose {
  TID: string
  /** The record from which it is taken. */
  MedicineID: string
  Dosage: number | string
  /** What the cupboard remembers for the next time. */
  usual?: Partial<Pick<MedicineRecord, 'Dosage' | 'Administer'>>
}

type MedicineBatch = Batch<MedicineRecord>

/** The batch from which a medicine is taken. None once it is gone from the cupboard. */
export const batchOf = (MedicineID: string, batches: readonly MedicineBatch[] = batchesOf(medicines.records.value)): MedicineBatch | undefined =>
  batches.find(({ records }) => records.some((record) => getID(record) === upper(MedicineID)))

const batchWithMove = (ID: string, batches: readonly MedicineBatch[]): MedicineBatch | undefined =>
  batches.find(({ records }) => records.some(({ Moves }) => Moves.some((move) => move.ID === ID)))

/**
 * What is left once these doses have taken the place of those. A merged medicine has handed its moves on, so what was given before is
 * found by its move alone; where that is gone, nothing moves.
 */
function afterDoses(batches: readonly MedicineBatch[], before: readonly Dose[], after: readonly Dose[]): MedicineBatch[] {
  const now = [...batches]
  const known = new Set(before.map(({ TID }) => upper(TID)))
  const given = new Map([...before.map((dose) => ({ ...dose, Dosage: 0 })), ...after].map((dose) => [upper(dose.TID), dose]))
  for (const [ID, { MedicineID, Dosage }] of given) {
    const batch = known.has(ID) ? batchWithMove(ID, now) : batchOf(MedicineID, now)
    if (batch) now[now.indexOf(batch)] = withDose(batch, TryParseFloat(Dosage, 0), ID)
  }
  return now
}

/** What doses change in the cupboard, all of them together. */
export function changesByDoses(before: readonly Dose[], after: readonly Dose[]): FarmChange<MedicineRecord>[] {
  const known = new Map(medicines.records.value.map((record) => [getID(record), record]))
  const usual = new Map(after.map((dose) => [upper(dose.MedicineID), dose.usual]))
  return afterDoses(batchesOf(medicines.records.value), before, after).flatMap(({ records }) => records).flatMap((moved) => {
    const record = known.get(getID(moved))!
    const now = { ...moved, ...usual.get(getID(moved)) }
    return moved !== record || now.Dosage !== record.Dosage || now.Administer !== record.Administer ? [{ before: record, after: now }] : []
  })
}

/** "30.00ml". A feed with the medicine in it may have taken more than there was. */
const amountIn = ({ Quantity, records: [record] }: MedicineBatch): string => `${withItsPoint(Math.max(0, Quantity).toFixed(2))}${unitOf(record!)}`

/** What is given anew has to be there: another phone may have thrown it away, or made it part of another record. */
function isThere(before: readonly Dose[], after: readonly Dose[]): boolean {
  const isNew = ({ TID }: Dose): boolean => !before.some((dose) => sameId(dose.TID, TID))
  const areThere = after.every((dose) => !isNew(dose) || batchOf(dose.MedicineID))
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
