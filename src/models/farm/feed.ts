import { utcText, type UtcTime } from '@/core/dates'
import { load, Model } from '@/core/model'
import type { FeedRecord, Move } from '@/data/contract/farm'

/** A feed in the farm's store, as a dialog edits it. Its quantities follow from its moves. */
export class Feed extends Model implements FeedRecord {
  Tamsel = ''
  ID = ''
  Name = ''
  BatchNo = ''
  Expiration: UtcTime | '' = ''
  Date: UtcTime | '' = utcText()
  StartQuantity = 0
  Quantity = 0
  Unit = ''
  UnitId: string | null = null
  Place = ''
  Medicine = ''
  MedicineID = ''
  isMedicine = false
  MedicineQuantity: number | string = ''
  DateModified: UtcTime = utcText()
  Moves: readonly Move[] = []

  constructor(stored?: Partial<FeedRecord> | null) {
    super()
    load(this, stored)
  }
}
