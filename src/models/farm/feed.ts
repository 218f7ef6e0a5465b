import { localText, readDate, utcText, type UtcTime, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { numberProblems } from '@/core/limits'
import { load, Model } from '@/core/model'
import { res } from '@/core/texts'
import { TryParseFloat } from '@/core/values'
import type { FeedRecord, Move } from '@/data/contract/farm'

/** A feed in the farm's store, as a dialog edits it. Its quantities follow from its moves. */
export class Feed extends Model implements FeedRecord {
  Tamsel = ''
  ID = ''
  Name = ''
  BatchNo = ''
  Expiration: UtcTime | '' = ''
  Date: UtcTime | '' = startOfDay(localText())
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

  /** What a premix lacks. */
  premixProblems(): Problems {
    if (!this.isMedicine) return {}
    return {
      ...(!this.Medicine.trim() && { Medicine: res.MedicineNameIsRequired }),
      ...(this.MedicineQuantity === '' && { MedicineQuantity: res.QuantityIsRequired }),
      ...numberProblems(this, { MedicineQuantity: { min: 0 } }),
    }
  }

  /** What is stored of the medicine: nothing for a feed that has none after all. */
  premix(): Partial<FeedRecord> {
    return this.isMedicine ? { Medicine: this.Medicine.trim() } : { Medicine: '', MedicineID: '', MedicineQuantity: '' }
  }

  /** Of the medicine in the feed as it came, in percent; null while one of both is unknown. */
  medicineShare(quantity: number | null): number | null {
    const [medicine, whole] = [TryParseFloat(this.MedicineQuantity, 0), this.StartQuantity || quantity || 0]
    return medicine > 0 && whole > 0 ? (medicine / whole) * 100 : null
  }
}

/** A day as feeds keep it: the moment at which it begins here. */
export function startOfDay(day: WallTime | null): UtcTime | '' {
  const date = readDate(day)
  return date ? utcText(date.startOf('day')) : ''
}
