import { emptyGuid, sameId, upper } from '@/core/ids'
import { groupBy } from '@/core/values'
import type { Billing_Animal, BillingRecord } from './contract/billing'

/** Unknown animals go by what was typed, all others by their record: calves without an official number are several. */
export const keyOfBilled = (
  { UID, ID }: Pick<Billing_Animal, 'UID' | 'ID'>,
): string => (!UID || sameId(UID, emptyGuid()) ? ID.trim().toUpperCase() : upper(UID))

/** Lines name the animals for which there is advice on them. */
export function withAdvised<Form extends Partial<Pick<BillingRecord, 'DeliveryNoteProducts' | 'BillingAdvice'>>>(billing: Form): Form {
  const advice = groupBy(billing.BillingAdvice ?? [], ({ DNID }) => upper(DNID))
  const DeliveryNoteProducts = billing.DeliveryNoteProducts?.map((line) => {
    const own = advice.get(upper(line.ID)) ?? []
    const Animals = [...new Map(own.map(({ Animal }) => [keyOfBilled(Animal), Animal])).values()]
    return { ...line, Advice: own.length > 0, Animals, AnimalsCSV: Animals.map(({ Name }) => Name).join(', ') }
  })
  return { ...billing, DeliveryNoteProducts }
}
