import { emptyGuid, sameId, upper } from '@/core/ids'
import { groupBy, padLeft, TryParseInt } from '@/core/values'
import type { Billing_Animal, BillingRecord, DeliveryNote_Product } from './contract/billing'

/** Unknown animals go by what was typed, all others by their record: calves without an official number are several. */
export const keyOfBilled = (
  { UID, ID }: Pick<Billing_Animal, 'UID' | 'ID'>,
): string => (!UID || sameId(UID, emptyGuid()) ? ID.trim().toUpperCase() : upper(UID))

/** Each has a number of its own on the prescription. Of two devices' lines with the same one, the later gets the next. */
function numbered(lines: readonly DeliveryNote_Product[]): DeliveryNote_Product[] {
  const numbers = lines.map(({ ScriptProductId }) => TryParseInt(ScriptProductId, 0))
  let last = Math.max(0, ...numbers)
  return lines.map((line, place) => numbers[place] && numbers.indexOf(numbers[place]) === place ? line : { ...line, ScriptProductId: padLeft(++last, 3) })
}

/** What follows from a change, also from another device's: lines say whom they are for, and advice goes with its line. */
export function settledBilling<Form extends Partial<Pick<BillingRecord, 'DeliveryNoteProducts' | 'BillingAdvice'>>>(billing: Form): Form {
  const lines = numbered(billing.DeliveryNoteProducts ?? [])
  const known = new Set(lines.map(({ ID }) => upper(ID)))
  const BillingAdvice = (billing.BillingAdvice ?? []).filter(({ DNID }) => !DNID || known.has(upper(DNID)))
  const advice = groupBy(BillingAdvice, ({ DNID }) => upper(DNID))
  const DeliveryNoteProducts = lines.map((line) => {
    const own = advice.get(upper(line.ID)) ?? []
    const Animals = [...new Map(own.map(({ Animal }) => [keyOfBilled(Animal), Animal])).values()]
    return { ...line, Advice: own.length > 0, Animals, AnimalsCSV: Animals.map(({ Name }) => Name).join(', ') }
  })
  return { ...billing, DeliveryNoteProducts, BillingAdvice }
}
