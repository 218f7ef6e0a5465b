import { convertMonthYearDate, localText, monthYear, type WallTime } from '@/core/dates'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { res } from '@/core/texts'
import { TryParseFloat, type Named } from '@/core/values'
import type { AskedTreatment } from '@/data/contract/alerts'
import type { MedicineRecord } from '@/data/contract/farm'
import { routeJSON, treatDiagnoses } from '@/data/libraries/lookups'
import type { AlertModel } from '@/models/alerts/AlertModel'
import { decide, emptied, givenOtherwise, recordOf, rejected } from '@/models/alerts/treatments'
import { Treatments_Form } from '@/models/entries/farmTreatments'
import { TreatmentMedicine } from '@/models/entries/TreatmentMedicine'
import { medicines } from '@/models/farm/cupboard'
import { hasEnough, moveDoses } from '@/models/farm/doses'
import { batchesOf, withDose, type StockBatch } from '@/models/farm/stock'
import { getUnitName, inUnits, isNullOrEmpty } from '@/models/treatments/names'

// A treatment that the practice asks for, given from the farm's cupboard.

const isSame = (one: string | null, other: string | null): boolean => (one ?? '').trim().toLowerCase() === (other ?? '').trim().toLowerCase()

/** The batches that hold what is asked for, as if nothing had been given for it yet. */
export function fittingBatches({ TreatmentID, StandardProductID, Name }: AskedTreatment): StockBatch<MedicineRecord>[] {
  const isListed = !!StandardProductID && !sameId(StandardProductID, emptyGuid())
  const fitting = medicines.records.value.filter((medicine) => (isListed && sameId(medicine.UID, StandardProductID)) || isSame(medicine.Name, Name))
  return batchesOf(fitting).map((batch) => withDose(batch, 0, upper(TreatmentID))).filter(({ Quantity }) => Quantity > 0)
}

/** "05/28" */
export const monthOf = (date: WallTime | null): string => monthYear(date) || monthYear(convertMonthYearDate(date ?? ''))

/** The only one that fits, or the only one that was asked for by batch and month. */
function batchMeant({ BatchNo, Expiration }: AskedTreatment, batches: readonly StockBatch<MedicineRecord>[]): StockBatch<MedicineRecord> | undefined {
  if (batches.length === 1) return batches[0]
  const month = monthOf(Expiration)
  const meant = batches.filter(({ records: [record] }) => (!BatchNo || isSame(BatchNo, record!.BatchNo)) && (!month || month === record!.Expiration))
  return meant.length === 1 ? meant[0] : undefined
}

/** By its ID, else by its name. */
const entryIn = (list: readonly Named[], id: string | null, name: string): Named | undefined =>
  list.find(({ ID }) => id && sameId(ID, id)) ?? list.find(({ Name }) => name && isSame(Name, name))

const isInUnitOf = ({ UnitID, UnitName }: AskedTreatment, { UnitId, Unit }: TreatmentMedicine): boolean =>
  isSame(getUnitName(UnitID, UnitName ?? ''), getUnitName(UnitId, Unit))

/** From a batch, as it is asked for. What the practice leaves open stays as it is for that medicine. */
export function medicineFor(asked: AskedTreatment, batch: StockBatch<MedicineRecord>): TreatmentMedicine {
  const medicine = TreatmentMedicine.from(batch)
  medicine.chooseReason(entryIn(treatDiagnoses.value, asked.ReasonID, asked.Reason))
  medicine.chooseRoute(entryIn(routeJSON.value, asked.RouteID, asked.Route))
  return Object.assign(medicine, {
    // A correction takes the place of this dose in the stock, whichever phone gave it.
    TID: upper(asked.TreatmentID),
    Dosage: isInUnitOf(asked, medicine) ? TryParseFloat(asked.Quantity, '') : '',
    Administer: asked.Admin || medicine.Administer,
    WithdrawalMeat: isNullOrEmpty(asked.WithdrawalMeat) ? medicine.WithdrawalMeat : asked.WithdrawalMeat,
    WithdrawalMilk: isNullOrEmpty(asked.WithdrawalMilk) ? medicine.WithdrawalMilk : asked.WithdrawalMilk,
    TreatmentMode: asked.IsPreventative === null ? null : asked.IsPreventative ? 'P' : 'T',
    Comment: asked.Comment,
  })
}

export type Requested = Partial<Record<'Dosage' | 'Reason' | 'Route' | 'BatchNo' | 'Expiration', string>>

/** What was asked for and couldn't be filled in with this medicine. */
export function requestedBeside(asked: AskedTreatment, medicine: TreatmentMedicine): Requested {
  const { Quantity, UnitID, UnitName, BatchNo } = asked
  const month = monthOf(asked.Expiration)
  return {
    ...(!isNullOrEmpty(Quantity) && !isInUnitOf(asked, medicine) && { Dosage: inUnits(Quantity!, getUnitName(UnitID, UnitName ?? '') || res.Unknown) }),
    // It can be typed.
    ...(asked.Reason && !isSame(asked.Reason, medicine.Reason) && !entryIn(treatDiagnoses.value, asked.ReasonID, asked.Reason) && { Reason: asked.Reason }),
    ...(asked.Route && !entryIn(routeJSON.value, asked.RouteID, asked.Route) && { Route: asked.Route }),
    ...(BatchNo && !isSame(BatchNo, medicine.BatchNo) && { BatchNo }),
    ...(month && month !== medicine.Expiration && { Expiration: month }),
  }
}

/** The record of what is given: as it was stored, or a new one with the batch that fits. */
export function beginTreatment(asked: AskedTreatment): Treatments_Form {
  const { AnimalUID: UID, AnimalID: ID, ManagementID } = asked
  // Without the record that the request itself holds: each correction would store all those before.
  const AlertTreatment = { ...asked, EditPayload: null }
  const stored = recordOf(asked)
  if (stored) return new Treatments_Form({ ...stored, AlertTreatment })
  const record = new Treatments_Form({ UID, ID, ManagementID, AlertTreatment })
  const batch = batchMeant(asked, fittingBatches(asked))
  if (batch) record.ChosenProducts.push(medicineFor(asked, batch))
  return record
}

/** Stores what is given, and takes it from the cupboard. Without a medicine, the treatment is rejected. False when the cupboard has too little. */
export async function giveTreatment(alert: AlertModel, asked: AskedTreatment, record: Treatments_Form): Promise<boolean> {
  const { before, after } = record.doses(1)
  if (!hasEnough(before, after)) return false
  // It counts from now on, whenever it was asked for: from an earlier day, its withdrawal period would end too early.
  if (!asked.EditPayload) record.moveTo(localText())
  const decision = !record.isBlank() ? givenOtherwise(record.toPayload()) : asked.EditPayload ? emptied : rejected()
  await decide(alert, [asked], decision, (batch) => moveDoses(before, after, batch))
  return true
}
