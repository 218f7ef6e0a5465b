import type { WallTime } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import { derived, load, Model } from '@/core/model'
import { format, res } from '@/core/texts'
import { pause, TryParseFloat, type Named } from '@/core/values'
import type { PracticeProductRecord, ProductRecord } from '@/data/contract'
import { practiceProductsJSONUpperMap, practiceProductsLookupUpperMap, routeJSONUpperMap, stdProductRouteWithdrawalsJSONUpperMap, stdProductsJSONUpperMap, stdProductsLookupUpperMap, unitsJSON, type LookupPair } from '@/data/libraries/lookups'
import type { Problems } from '../entries/AnimalForm'
import { hasPracticeProducts, isFrance } from './mode'
import { getProductId, isNullOrEmpty, type ProductChoice } from './names'

/** How a product leaves the practice, or whether a procedure is done. */
export type OrderType = 'Dispensed' | 'ToBeDelivered' | 'Administered' | 'Other' | 'Delivered'

/** A period as it is stored: a number, a typed text, or nothing while none is known. */
export type Period = number | string | null

/** What a step can hand on to the steps after it. */
export type CopiedDown = 'BatchNo' | 'Expiration' | 'Dispensed' | 'Administer'

/** For a product used otherwise than its label says. */
export const cascadeMinimum = { meat: 28, milk: 168 } as const

/** What the practice counts in when a product of its own says nothing else. */
const practiceUnit = 'FCF15AE6-02BB-49B5-B614-D1754E5C8EC6'

const unitOf = (id: string | undefined): Named | undefined => (id ? unitsJSON.value.find(({ ID }) => sameId(ID, id)) : undefined)

/** A practice product without a pack size is counted in the practice's own unit. */
function getDefaultUnitForProduct(record: ProductRecord | PracticeProductRecord): Named | undefined {
  const isCounted = !('physicalNumber' in record) || TryParseFloat(record.physicalNumber, null) !== null
  return (isCounted && unitOf(record.StandardUnitId)) || (hasPracticeProducts() ? unitOf(practiceUnit) : undefined)
}

/** Sorts the lists while the user looks for the animal: the first choice of a product doesn't wait for twenty thousand. */
export async function prepareProducts(): Promise<void> {
  for (const list of [stdProductsJSONUpperMap, stdProductsLookupUpperMap, stdProductRouteWithdrawalsJSONUpperMap, practiceProductsJSONUpperMap]) {
    await pause(100)
    void list.value
  }
}

/** Most products are given in one way. */
function onlyRoute(productId: string): Named | undefined {
  const [route, ...others] = stdProductRouteWithdrawalsJSONUpperMap.value.get(productId)?.keys() ?? []
  return route && !others.length ? routeJSONUpperMap.value.get(route) : undefined
}

/** Where a practice product has no periods of its own, those of the standard product hold. */
export function withdrawalOf(record: ProductRecord | PracticeProductRecord | undefined): { meat: string; milk: string } {
  const standard = record && 'StdProductID' in record ? stdProductsJSONUpperMap.value.get(upper(record.StdProductID)) : undefined
  return { meat: record?.withdrawalMeat || standard?.withdrawalMeat || '', milk: record?.withdrawalMilk || standard?.withdrawalMilk || '' }
}

/** The entry of a list as it reads today. What the list has lost since stays as it was recorded. */
export function found<T>(stored: T | undefined, known: (id: string) => T | undefined): T | undefined {
  const id = stored && typeof stored === 'object' ? ((stored as Partial<LookupPair & Named>).data ?? (stored as Partial<Named>).ID) : undefined
  return (id && known(upper(id))) || stored
}

export const standardProduct = (id: string): LookupPair | undefined => stdProductsLookupUpperMap.value.get(upper(id))

/**
 * A dose of a product and all that is said of it: which, how much, by which route, from which batch, who gives it, and how
 * long nobody may drink the milk. Lines of a treatment, steps of a course and steps of a protocol are edited as this.
 */
export abstract class ProductApplication extends Model {
  /** A standard product, or the name that was typed for one in no list. */
  Product: ProductChoice = null
  /** The practice's own, where it works with these. */
  PracticeProduct: ProductChoice = null
  Quantity: number | string | null = ''
  Units: Named | undefined = undefined
  Route: Named | undefined = undefined
  BatchNo = ''
  Expiration: WallTime = ''
  Dispensed: OrderType | null = null
  /** The number of the prescription, for a product that comes from elsewhere. */
  ChildPrescription = ''
  PackSize: LookupPair | undefined = undefined
  Administer = ''
  /** In days. */
  WithdrawalMeat: Period = ''
  /** In hours. */
  WithdrawalMilk: Period = ''
  IsCustomWithdrawal = false
  IsCascadeWithdrawal = false

  /** What the lists say of the chosen product. */
  readonly Record = derived(() =>
    this.PracticeProduct ? practiceProductsJSONUpperMap.value.get(getProductId(this.PracticeProduct)) : stdProductsJSONUpperMap.value.get(getProductId(this.Product)))
  readonly ownWithdrawal = derived(() => withdrawalOf(this.Record))
  readonly isUnitLocked = derived(() => !!this.Record && !!this.Units && sameId(getDefaultUnitForProduct(this.Record)?.ID, this.Units.ID))

  protected restore(stored: object): void {
    load(this, stored)
    this.Product = found(this.Product, standardProduct)
    this.PracticeProduct = found(this.PracticeProduct, (id) => practiceProductsLookupUpperMap.value.get(id))
    this.Units = found(this.Units, unitOf)
    this.Route = found(this.Route, (id) => routeJSONUpperMap.value.get(id))
  }

  /** Another product brings its own unit and periods. Typing on in an unknown name changes nothing else. */
  chooseProduct(chosen: ProductChoice): void {
    const before = getProductId(this.Product)
    this.Product = chosen
    if (getProductId(chosen) !== before) this.takeDefaults()
  }

  choosePracticeProduct(chosen: ProductChoice): void {
    const before = getProductId(this.PracticeProduct)
    this.PracticeProduct = chosen
    if (getProductId(chosen) === before) return
    const record = practiceProductsJSONUpperMap.value.get(getProductId(chosen))
    this.Product = (record && standardProduct(record.StdProductID)) ?? null
    this.takeDefaults()
  }

  private takeDefaults(): void {
    this.Quantity = ''
    this.Units = this.Record && getDefaultUnitForProduct(this.Record)
    this.Route = onlyRoute(getProductId(this.Product)) ?? this.Route
    this.IsCustomWithdrawal = this.IsCascadeWithdrawal = false
    // In France they depend on route and dose as well.
    const { meat, milk } = isFrance() ? { meat: '', milk: '' } : this.ownWithdrawal
    this.WithdrawalMeat = meat
    this.WithdrawalMilk = milk
  }

  toggleIsCascadeWithdrawal(): void {
    this.IsCascadeWithdrawal = !this.IsCascadeWithdrawal
    if (this.IsCascadeWithdrawal) takeCascadeMinimum(this)
  }

  /** After the user has typed a period. */
  compareWithdrawal(): void {
    const { meat, milk } = this.ownWithdrawal
    this.IsCustomWithdrawal = !isSamePeriod(this.WithdrawalMeat, meat) || !isSamePeriod(this.WithdrawalMilk, milk)
  }

  problems(): Problems {
    const missing = (name: string): string => format(res.FORMATO0FORMATCIsRequired, name)
    return {
      ...(isNullOrEmpty(hasPracticeProducts() ? this.PracticeProduct : this.Product) && { Product: res.ProductIsRequired }),
      ...(!this.Route && { Route: missing(res.Route) }),
      ...(isNullOrEmpty(this.Quantity) && { Quantity: res.QuantityIsRequired }),
      ...(!this.Units && { Units: res.UnitsIsRequired }),
      ...cascadeProblems(this),
      ...noNumbers(this, 'Quantity', 'WithdrawalMeat', 'WithdrawalMilk'),
    }
  }
}

/** What was typed into a field for a number and is none would be stored as nothing. */
export const noNumbers = <Field extends string>(record: Readonly<Record<Field, unknown>>, ...fields: readonly Field[]): Problems =>
  Object.fromEntries(fields.filter((field) => Number.isNaN(record[field])).map((field) => [field, res.EnterANumber]))

export const isSamePeriod = (one: Period, other: Period): boolean => TryParseFloat(one, null) === TryParseFloat(other, null)

type Withdrawal = Pick<ProductApplication, 'WithdrawalMeat' | 'WithdrawalMilk' | 'IsCascadeWithdrawal'>

/** A product that demands longer keeps its own period. */
export function takeCascadeMinimum(record: Withdrawal): void {
  record.WithdrawalMeat = Math.max(cascadeMinimum.meat, TryParseFloat(record.WithdrawalMeat, 0))
  record.WithdrawalMilk = Math.max(cascadeMinimum.milk, TryParseFloat(record.WithdrawalMilk, 0))
}

export function cascadeProblems({ IsCascadeWithdrawal, WithdrawalMeat, WithdrawalMilk }: Withdrawal): Problems {
  if (!IsCascadeWithdrawal) return {}
  const isTooShort = (period: Period, least: number): boolean => (isNullOrEmpty(period) ? !isFrance() : !(TryParseFloat(period, 0) >= least))
  return {
    ...(isTooShort(WithdrawalMeat, cascadeMinimum.meat) && { WithdrawalMeat: res.CascadeUseMustBeAtLeast28Days }),
    ...(isTooShort(WithdrawalMilk, cascadeMinimum.milk) && { WithdrawalMilk: res.CascadeUseMustBeAtLeast168Hours7Days }),
  }
}

/** "Meat Withdrawal 28 (Days) Milk Withdrawal 72 (Hours)". Where none is known, it says so. */
export function GetMeatMilkWithdrawalString(meat: Period, milk: Period, { forbidden = false, blank = false } = {}, texts = res): string {
  if (blank && !forbidden && isNullOrEmpty(meat) && isNullOrEmpty(milk)) return ''
  const inWords = (period: Period, unit: string): string => (isNullOrEmpty(period) ? (forbidden ? texts.Forbidden : texts.Unknown) : `${period} (${unit})`)
  return `${texts.MeatWithdrawel} ${inWords(meat, texts.Days)} ${texts.MilkWithdrawel} ${inWords(milk, texts.Hours)}`
}
