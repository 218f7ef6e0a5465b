import type { WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { numberProblems } from '@/core/limits'
import { sameId, upper } from '@/core/ids'
import { derived, load, Model } from '@/core/model'
import { missing, res } from '@/core/texts'
import { pause, TryParseFloat, type Named } from '@/core/values'
import type { PracticeProductRecord, ProductRecord } from '@/data/contract/libraries'
import {
  practiceProductsJSONUpperMap,
  practiceProductsLookupUpperMap,
  routeJSONUpperMap,
  stdProductRouteWithdrawalsJSONUpperMap,
  stdProductsJSONUpperMap,
  stdProductsLookupUpperMap,
  unitsJSON,
  type LookupPair,
} from '@/data/libraries/lookups'
import { country } from '@/static/countries'
import { packSizesOf } from '../notes/packs'
import { isSamePair, longestInBook, noPeriods, pairsInBook, routeOfPair, type Periods } from './withdrawalBook'
import { hasPracticeProducts } from './mode'
import { getProductId, isNullOrEmpty, isSameProduct, type ProductChoice } from './names'

/** How a product leaves the practice, or whether a procedure is done. */
export type OrderType = 'Dispensed' | 'ToBeDelivered' | 'Administered' | 'Other' | 'Delivered'

/** A period as it is stored: a number, a typed text, or nothing while none is known. */
export type Period = number | string | null

/** What a step can hand on to the steps after it. */
export type CopiedDown = 'BatchNo' | 'Expiration' | 'Dispensed' | 'Administer' | 'PackSize'

/** For a product used otherwise than its label says. */
const cascadeMinimum = { meat: 28, milk: 168 } as const

/** What the practice counts in when a product of its own says nothing else. */
const practiceUnit = 'FCF15AE6-02BB-49B5-B614-D1754E5C8EC6'

const unitOf = (id: string | undefined): Named | undefined => (id ? unitsJSON.value.find(({ ID }) => sameId(ID, id)) : undefined)

/** A practice product without a pack size is counted in the practice's own unit. */
export function getDefaultUnitForProduct(record: ProductRecord | PracticeProductRecord): Named | undefined {
  const isCounted = country().sellsByPack || !('StdProductID' in record) || TryParseFloat(record.physicalNumber, null) !== null
  return (isCounted && unitOf(record.StandardUnitId)) || (hasPracticeProducts() ? unitOf(practiceUnit) : undefined)
}

/** In France, what has no unit of its own is counted in packs. */
const packUnit = '2A129693-AED2-44B7-AA78-98CB316458F5'

/** In what a product is counted until somebody says otherwise. */
export const firstUnitFor = (record: ProductRecord | PracticeProductRecord | undefined): Named | undefined =>
  (record && getDefaultUnitForProduct(record)) ?? (country().sellsByPack ? unitOf(packUnit) : undefined)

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
export function withdrawalOf(record: ProductRecord | PracticeProductRecord | undefined): Periods {
  const standard = record && 'StdProductID' in record ? stdProductsJSONUpperMap.value.get(upper(record.StdProductID)) : undefined
  return { meat: record?.withdrawalMeat || standard?.withdrawalMeat || '', milk: record?.withdrawalMilk || standard?.withdrawalMilk || '' }
}

/** For what is given without anybody choosing its periods. */
export const withdrawalFor = (record: ProductRecord | PracticeProductRecord | undefined, product: ProductChoice, route?: Partial<Named> | null): Periods =>
  country().hasWithdrawalBook ? longestInBook(product, route) : withdrawalOf(record)

/** The pairs of periods that a product can have. Only in France there may be several, or none. */
export const periodsFor = (
  record: ProductRecord | PracticeProductRecord | undefined,
  product: ProductChoice,
  route?: Partial<Named> | null,
): readonly Periods[] => (country().hasWithdrawalBook ? pairsInBook(product, route) : [withdrawalOf(record)])

/** Of several pairs somebody has to choose one: until then, none holds. */
export const heldOf = (
  pairs: readonly Periods[],
  { WithdrawalMeat: meat, WithdrawalMilk: milk }: Pick<Withdrawal, 'WithdrawalMeat' | 'WithdrawalMilk'>,
): Periods => (pairs.length === 1 ? pairs[0] : pairs.find((pair) => isSamePair(pair, { meat, milk }))) ?? noPeriods

/** Nobody has chosen one yet. What was typed, or is used otherwise than its label says, has periods of its own. */
export const isPairOpen = (
  pairs: readonly Periods[],
  { WithdrawalMeat: meat, WithdrawalMilk: milk, IsCustomWithdrawal, IsCascadeWithdrawal }: Omit<Withdrawal, 'BeforeCascade' | 'periods'> & {
    IsCustomWithdrawal: boolean
  },
): boolean =>
  pairs.length > 1
  && !IsCustomWithdrawal
  && !IsCascadeWithdrawal
  && (isNullOrEmpty(meat) || isNullOrEmpty(milk))
  && !pairs.some((pair) => isSamePair(pair, { meat, milk }))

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
  BeforeCascade: Withdrawal['BeforeCascade'] = null

  /** What the lists say of the chosen product. */
  readonly Record = derived(() =>
    this.PracticeProduct
      ? practiceProductsJSONUpperMap.value.get(getProductId(this.PracticeProduct))
      : stdProductsJSONUpperMap.value.get(getProductId(this.Product))
  )
  readonly periods = derived(() => periodsFor(this.Record, this.Product, this.Route))
  readonly ownWithdrawal = derived(() => heldOf(this.periods, this))
  /** Of which one has to be chosen, in France. */
  readonly packs = derived((): readonly LookupPair[] => (country().sellsByPack ? packSizesOf(this.Product) : []))
  readonly isUnitLocked = derived(() => !!this.Record && !!this.Units && sameId(getDefaultUnitForProduct(this.Record)?.ID, this.Units.ID))

  protected restore(stored: object): void {
    load(this, stored)
    this.Product = found(this.Product, standardProduct)
    this.PracticeProduct = found(this.PracticeProduct, (id) => practiceProductsLookupUpperMap.value.get(id))
    this.Units = found(this.Units, unitOf)
    this.Route = found(this.Route, (id) => routeJSONUpperMap.value.get(id))
  }

  /** The typed name that another one is just taking the place of. */
  #typedBefore: ProductChoice

  /** Another product brings its own unit and periods. */
  chooseProduct(chosen: ProductChoice): void {
    const before = this.PracticeProduct ?? this.Product
    this.Product = chosen
    this.PracticeProduct = null
    this.follow(before, chosen)
  }

  choosePracticeProduct(chosen: ProductChoice): void {
    const before = this.PracticeProduct ?? this.Product
    this.PracticeProduct = chosen
    if (isSameProduct(before, chosen)) return
    const record = practiceProductsJSONUpperMap.value.get(getProductId(chosen))
    this.Product = (record && standardProduct(record.StdProductID)) ?? null
    this.follow(before, chosen)
  }

  /** Letter by letter, a typed name isn't another product yet: that shows once its field is left. */
  private follow(before: ProductChoice, now: ProductChoice): void {
    const isBeingTyped = !!before && !!now && typeof before === 'string' && typeof now === 'string'
    if (isBeingTyped) this.#typedBefore ??= before
    else this.compareProducts(before, now)
  }

  /** After the user has left the product's field. */
  leaveProduct(): void {
    if (this.#typedBefore) this.compareProducts(this.#typedBefore, this.PracticeProduct ?? this.Product)
  }

  private compareProducts(before: ProductChoice, now: ProductChoice): void {
    this.#typedBefore = undefined
    if (!isSameProduct(before, now)) this.takeDefaults()
  }

  /** Nothing that was said of the product before holds for this one. */
  protected takeDefaults(): void {
    this.Quantity =
      this.BatchNo =
      this.Expiration =
      this.ChildPrescription =
        ''
    this.PackSize = this.onlyPack()
    this.Units = firstUnitFor(this.Record)
    this.Route = onlyRoute(getProductId(this.Product))
    this.takeOwnPeriods()
  }

  onlyPack(): LookupPair | undefined {
    return this.packs.length === 1 ? this.packs[0] : undefined
  }

  private takeOwnPeriods(): void {
    // What held before mustn't choose among them.
    this.choosePeriods(noPeriods)
    this.choosePeriods(this.ownWithdrawal)
  }

  /** One of its pairs. */
  choosePeriods(pair: Periods): void {
    Object.assign(this, periodFields(pair))
  }

  /** As long as nobody has said how it is given, a pair that holds for one way alone says that too. */
  choosePair(pair: Periods): void {
    this.choosePeriods(pair)
    this.Route ??= routeOfPair(this.Product, pair)
  }

  /** Given in another way, it may have other periods. Typed ones stay. */
  chooseRoute(route: Named | undefined): void {
    const { periods: before, IsCascadeWithdrawal } = this
    this.Route = route
    if (this.IsCustomWithdrawal || isSameList(before, this.periods)) return
    this.takeOwnPeriods()
    if (IsCascadeWithdrawal) this.toggleIsCascadeWithdrawal()
  }

  toggleIsCascadeWithdrawal(): void {
    toggleCascade(this)
  }

  changeWithdrawal(typed: Partial<Pick<Withdrawal, 'WithdrawalMeat' | 'WithdrawalMilk'>>): void {
    Object.assign(this, typed)
    this.IsCustomWithdrawal = !isSamePair(this.ownWithdrawal, { meat: this.WithdrawalMeat, milk: this.WithdrawalMilk })
  }

  problems(): Problems {
    return {
      // A standard product stays valid where the practice has come to work with its own.
      ...(isNullOrEmpty(this.Product) && isNullOrEmpty(this.PracticeProduct) && { Product: res.ProductIsRequired }),
      ...(!this.Route && { Route: missing(res.Route) }),
      ...(!TryParseFloat(this.Quantity, 0) && { Quantity: res.QuantityIsRequired }),
      ...(!this.Units && { Units: res.UnitsIsRequired }),
      ...(this.packs.length > 0 && !this.PackSize && { PackSize: missing(res.PackSize) }),
      ...(isPairOpen(this.periods, this) && { Periods: res.ChooseThePeriodsThatApply }),
      ...cascadeProblems(this),
      ...numberProblems(this, { Quantity: { min: 0 }, WithdrawalMeat: { min: 0 }, WithdrawalMilk: { min: 0 } }),
    }
  }
}

const isSameList = (one: readonly Periods[], other: readonly Periods[]): boolean =>
  one.length === other.length && one.every((pair, index) => isSamePair(pair, other[index]!))

const periodFields = ({ meat, milk }: Periods) => ({
  WithdrawalMeat: meat,
  WithdrawalMilk: milk,
  IsCustomWithdrawal: false,
  IsCascadeWithdrawal: false,
  BeforeCascade: null,
})

export interface Withdrawal {
  WithdrawalMeat: Period
  WithdrawalMilk: Period
  IsCascadeWithdrawal: boolean
  /** The periods for ordinary use, while another use is on. Not stored. */
  BeforeCascade: { meat: Period; milk: Period } | null
  readonly periods?: readonly Periods[]
}

/** A product that demands longer than the rule keeps its own period. Back in ordinary use, the periods from before hold. */
export function toggleCascade(record: Withdrawal): void {
  const { WithdrawalMeat: meat, WithdrawalMilk: milk, BeforeCascade: before, periods = [] } = record
  const own = heldOf(periods, record)
  record.IsCascadeWithdrawal = !record.IsCascadeWithdrawal
  record.BeforeCascade = record.IsCascadeWithdrawal ? { meat, milk } : null
  if (record.IsCascadeWithdrawal) {
    const demanded = own === noPeriods ? periods : [own]
    record.WithdrawalMeat = longest(cascadeMinimum.meat, meat, demanded.map((pair) => pair.meat))
    record.WithdrawalMilk = longest(cascadeMinimum.milk, milk, demanded.map((pair) => pair.milk))
  } else {
    const isInBook = country().hasWithdrawalBook && periods.length > 0
    record.WithdrawalMeat = before ? before.meat : isInBook ? own.meat : own.meat || meat
    record.WithdrawalMilk = before ? before.milk : isInBook ? own.milk : own.milk || milk
  }
}

/** What the book forbids for good stays forbidden. */
const longest = (least: number, period: Period, own: readonly string[]): Period =>
  country().hasWithdrawalBook && own.some(isNullOrEmpty) ? '' : Math.max(least, ...[period, ...own].map((one) => TryParseFloat(one, 0)))

export function cascadeProblems({ IsCascadeWithdrawal, WithdrawalMeat, WithdrawalMilk }: Omit<Withdrawal, 'BeforeCascade'>): Problems {
  if (!IsCascadeWithdrawal) return {}
  const isTooShort = (period: Period, least: number): boolean => (isNullOrEmpty(period) ? !country().hasWithdrawalBook : !(TryParseFloat(period, 0) >= least))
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
