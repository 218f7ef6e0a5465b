/*
 * Turns medicine and treatment records into short texts for display. `batchWords` and
 * `expiredWords` ask the same `hasExpired`, so an expiry date shows up in one of them, not in
 * both. `leftWords` takes the unit from the first record of the stock batch, which must therefore
 * have at least one.
 */
import { format, res } from '@/core/texts'
import type { MedicineRecord } from '@/data/contract/farm'
import type { FarmTreatments } from '@/models/entries/farmTreatments'
import { hasExpired, unitOf } from '@/models/farm/medicine'
import type { StockBatch } from '@/models/farm/stock'
import { getUnitName, inUnits } from '@/models/treatments/names'
import { joined } from '@/pages/treatments/words'

/**
 * Just the fields that the two expiry texts read, so a caller can pass something smaller than a
 * full medicine record.
 */
type Bottle = Pick<MedicineRecord, 'BatchNo' | 'Expiration' | 'ExpHolder'>

/** "Batch: 12A · Exp. 05/28" */
export const batchWords = (bottle: Bottle): string =>
  joined(bottle.BatchNo && `${res.BN}: ${bottle.BatchNo}`, !hasExpired(bottle) && bottle.Expiration && `${res.Exp} ${bottle.Expiration}`)

/** "Expired 05/26" */
export const expiredWords = (bottle: Bottle): string => (hasExpired(bottle) ? format(res.ExpiredFORMATO0FORMATC, bottle.Expiration) : '')

/** "30 ml left" */
export const leftWords = ({ Quantity, records: [record] }: StockBatch<MedicineRecord>): string =>
  format(res.FORMATO0FORMATCLeft, inUnits(Quantity, unitOf(record!)))

/** "20 ml Calcium", each on a line. */
export const givenWords = ({ TreatedAnimalResults }: Pick<FarmTreatments, 'TreatedAnimalResults'>): string =>
  TreatedAnimalResults.map(({ TreatmentName, Dosage, UnitId, Unit }) => `${inUnits(Dosage, getUnitName(UnitId, Unit))} ${TreatmentName}`).join('\n')
