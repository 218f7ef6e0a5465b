import { sameId, upper } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import { compare, TryParseFloat, type Named } from '@/core/values'
import type { RouteWithdrawal } from '@/data/contract/libraries'
import { routeJSON, routeJSONUpperMap, stdProductRouteWithdrawalsJSONUpperMap } from '@/data/libraries/lookups'
import { country } from '@/static/countries'
import { counted } from '@/static/units'
import { getProductId, getRouteName, intlNo, inUnits, isNullOrEmpty, type ProductChoice } from './names'
import type { Period } from './ProductApplication'

// In France, a book says for how long nobody may eat an animal's meat or drink its milk: by product and by the way in which it is
// given. Where it leaves a period empty, meat or milk is forbidden for good.

export interface Periods {
  /** In days. */
  readonly meat: string
  /** In hours. */
  readonly milk: string
}

export const noPeriods: Periods = { meat: '', milk: '' }

export const isSamePeriod = (one: Period, other: Period): boolean => TryParseFloat(one, null) === TryParseFloat(other, null)

export const isSamePair = (one: { meat: Period; milk: Period }, other: { meat: Period; milk: Period }): boolean =>
  isSamePeriod(one.meat, other.meat) && isSamePeriod(one.milk, other.milk)

/** As long as nobody has said how it is given, all routes count. */
function rowsFor(product: ProductChoice, route?: Partial<Named> | null): readonly RouteWithdrawal[] {
  const routes = stdProductRouteWithdrawalsJSONUpperMap.value.get(getProductId(product))
  return (route?.ID ? routes?.get(upper(route.ID)) : [...(routes?.values() ?? [])].flat()) ?? []
}

/** Each pair of periods once. */
export function pairsInBook(product: ProductChoice, route?: Partial<Named> | null): Periods[] {
  const pairs = rowsFor(product, route).map(({ WithdrawalMeat, WithdrawalMilk }): Periods => ({ meat: WithdrawalMeat ?? '', milk: WithdrawalMilk ?? '' }))
  return pairs.filter((pair, index) => pairs.findIndex((other) => isSamePair(pair, other)) === index)
}

/** What an empty period says. */
export const emptyPeriod = (texts: Texts = res): string => (country().hasWithdrawalBook ? texts.Forbidden : texts.Unknown)

/** "36 h (1.5 days)": French farmers count in both. */
export const hoursAndDays = (hours: number, texts: Texts = res): string => `${intlNo(hours, 2)} h (${counted(hours / 24, 'Days', texts)})`

/** An empty period never ends. */
export const lengthInBook = (period: Period): number => (isNullOrEmpty(period) ? Infinity : TryParseFloat(period, 0))

/** Where nobody can choose, the longest periods hold. Nothing for a product that isn't in the book. */
export function longestInBook(product: ProductChoice, route?: Partial<Named> | null): Periods {
  const pairs = pairsInBook(product, route)
  const longest = (kind: keyof Periods): string =>
    pairs.map((pair) => pair[kind]).reduce((one, other) => (lengthInBook(other) > lengthInBook(one) ? other : one))
  return pairs.length ? { meat: longest('meat'), milk: longest('milk') } : noPeriods
}

/** In France, such a dose of a course has periods of its own. */
export const isGivenOtherwise = (
  line: { Route?: Partial<Named> | null; Quantity?: Period },
  step: { Route?: Partial<Named> | null; Quantity?: Period },
): boolean =>
  country().hasWithdrawalBook
  && ((!!step.Route && !sameId(step.Route.ID, line.Route?.ID)) || (!isNullOrEmpty(step.Quantity) && !isSamePeriod(step.Quantity!, line.Quantity ?? null)))

/** When a pair holds, where the book says that: "Lactation · Dosage 5 – 10". */
export function conditionsInBook(product: ProductChoice, route: Partial<Named> | null | undefined, pair: Periods): string {
  const range = (label: string, from: number | null, to: number | null): string =>
    to === null && from === null ? '' : `${label} ${[...new Set([from ?? to, to ?? from])].join(' – ')}`
  const all = rowsFor(product, route)
  const treating = ({ TreatingQty, TreatingUnit }: RouteWithdrawal): string => (isNullOrEmpty(TreatingQty) ? '' : inUnits(TreatingQty!, TreatingUnit))
  const isByQuantity = new Set(all.map(treating)).size > 1
  const rows = all.filter((row) => isSamePair(pair, { meat: row.WithdrawalMeat, milk: row.WithdrawalMilk }))
  const said = rows.map((row) =>
    [
      !route?.ID && getRouteName({ ID: row.RouteID }),
      row.Stage,
      range(res.Dosage, row.MinDose, row.MaxDose),
      range(res.Duration, row.MinDuration, row.MaxDuration),
      isByQuantity && treating(row) && `${res.TreatmentQuantity} ${treating(row)}`,
      row.Comment,
    ].filter(Boolean).join(' · ')
  )
  return [...new Set(said)].filter(Boolean).join('; ')
}

/** The only way of giving a product for which the book has a pair of periods. */
export function routeOfPair(product: ProductChoice, pair: Periods): Named | undefined {
  const routes = new Set(
    rowsFor(product).filter((row) => isSamePair(pair, { meat: row.WithdrawalMeat, milk: row.WithdrawalMilk })).map(({ RouteID }) => upper(RouteID)),
  )
  const [only] = routes
  return routes.size === 1 ? routeJSONUpperMap.value.get(only!) : undefined
}

/** The ways in which a product can be given. In France, those that the book knows come first, under a heading of their own. */
export function routesFor(product: ProductChoice): { name: string; options: readonly Named[] }[] {
  if (!country().hasWithdrawalBook) return [{ name: '', options: routeJSON.value }]
  const known = stdProductRouteWithdrawalsJSONUpperMap.value.get(getProductId(product))
  if (!known) return [{ name: res.Unknown, options: routeJSON.value }]
  const routes = routeJSON.value.toSorted((one, other) => compare(one.Name, other.Name))
  const [inBook, others] = [routes.filter(({ ID }) => known.has(upper(ID))), routes.filter(({ ID }) => !known.has(upper(ID)))]
  return [{ name: res.Known, options: inBook }, { name: res.Unknown, options: others }].filter(({ options }) => options.length)
}
