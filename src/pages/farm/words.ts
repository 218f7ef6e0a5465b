import { upper } from '@/core/ids'
import type { FeedingRecord } from '@/data/contract/farm'
import { stdProductsJSONUpperMap } from '@/data/libraries/lookups'
import { withdrawalOf } from '@/models/treatments/ProductApplication'
import { withdrawalWords } from '../treatments/words'

/** For how long meat and milk are not for people: of the medicine that is added to a feed, or that came in it. */
export function fedWithdrawal({ Feed, isMedicine, Medicine }: Pick<FeedingRecord, 'Feed' | 'isMedicine' | 'Medicine'>): string {
  if (isMedicine && Medicine) return withdrawalWords({ ...Medicine, IsCascadeWithdrawal: false })
  if (!Feed?.isMedicine) return ''
  const { meat, milk } = withdrawalOf(stdProductsJSONUpperMap.value.get(upper(Feed.MedicineID)))
  return withdrawalWords({ WithdrawalMeat: meat, WithdrawalMilk: milk, IsCascadeWithdrawal: false })
}
