import { upper } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import type { PracticeProductRecord, PracticeServiceRecord } from '@/data/contract/libraries'
import { practiceProductsJSONUpperMap, practiceServicesJSONUpperMap } from '@/data/libraries/lookups'
import { batchesFor, type KnownBatch } from './batches'
import { getDefaultUnitForProduct, GetMeatMilkWithdrawalString, withdrawalOf } from './ProductApplication'
import { DT_Treatment } from './TreatmentLine'

/** A product or a service. */
export interface Supply {
  /** Among the practice's own. What is known by its name alone has none. */
  id: string
  isProduct: boolean
  inStock?: boolean
}

/** By its name. */
export interface Supplied {
  value: string
  data: Supply
}

/** What there is to say of a supply before anybody says it. */
export interface UsualSupply {
  record?: PracticeProductRecord | PracticeServiceRecord
  unit: string
  route: string
  withdrawal: string
  /** The only one in stock. */
  batch?: KnownBatch
}

export function usualOf({ value, data: { id, isProduct } }: Supplied): UsualSupply {
  if (!isProduct) return { record: practiceServicesJSONUpperMap.value.get(upper(id)), unit: '', route: '', withdrawal: '' }
  const record = practiceProductsJSONUpperMap.value.get(upper(id))
  if (!record) return { unit: '', route: '', withdrawal: ownWithdrawal(id) }
  const line = new DT_Treatment()
  line.choosePracticeProduct({ data: id, value })
  const batches = new Map(batchesFor({ PracticeProduct: { data: id, value } }).map((batch) => [batch.BatchNo, batch]))
  return {
    record,
    unit: getDefaultUnitForProduct(record)?.Name ?? record.physicalUnit,
    route: line.Route?.Name ?? '',
    withdrawal: ownWithdrawal(id),
    batch: batches.size === 1 ? [...batches.values()][0] : undefined,
  }
}

/** Of one of the practice's products, in words: an empty text would read like no waiting time. */
export function ownWithdrawal(id: string, texts: Texts = res): string {
  const { meat, milk } = withdrawalOf(practiceProductsJSONUpperMap.value.get(upper(id)))
  return GetMeatMilkWithdrawalString(meat, milk, {}, texts)
}

/** A text about withdrawal on a paper. What nobody has changed speaks its language. */
export const withdrawalIn = (text: string, id: string, texts: Texts): string => (text === ownWithdrawal(id) ? ownWithdrawal(id, texts) : text)
