import { readDate, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { res, resCode, type Texts } from '@/core/texts'
import { TryParseFloat, type Named } from '@/core/values'
import { practiceProductsLookupUpperMap, routeJSONUpperMap, stdProductsJSONUpperMap, stdProductsLookupUpperMap, unitsJSON, type LookupPair } from '@/data/libraries/lookups'
import { pluralUnits } from '@/static/units'
import { isFrance } from './mode'

// Two records count as the same when the texts made here are the same: delivery notes and prescriptions group by them.

export const isNullOrEmpty = (value: unknown): boolean => value === null || value === undefined || value === ''

export const keyify = (...values: readonly unknown[]): string => values.map((value) => `${String(value ?? null)}|`).join('')

/** A product from a list, the name of one, or nothing. */
export type ProductChoice = LookupPair | string | null | undefined

export const getProductId = (product: ProductChoice): string => (product && typeof product === 'object' ? upper(product.data) : '')

export const keyifyProducts = (...products: readonly ProductChoice[]): string => products.map((product) => keyify(getProductId(product), getProductName(product))).join('')

/** With a fallback, a text is taken for an ID; without, for a name. */
function getProductNameCommon(product: ProductChoice, fallback: string | undefined, names: ReadonlyMap<string, LookupPair>): string {
  if (!product) return fallback ?? ''
  if (typeof product === 'object') return (names.get(upper(product.data)) ?? product).value || (fallback ?? '')
  return fallback === undefined ? product : (names.get(upper(product))?.value ?? fallback)
}

export const getProductName = (product: ProductChoice, fallback?: string): string => getProductNameCommon(product, fallback, stdProductsLookupUpperMap.value)
export const getPracticeProductName = (product: ProductChoice, fallback?: string): string => getProductNameCommon(product, fallback, practiceProductsLookupUpperMap.value)

/** Of two from a list the ID counts, of typed ones the name. */
export function isSameProduct(one: ProductChoice, other: ProductChoice, nameOf: (product: ProductChoice) => string = getProductName): boolean {
  const [id, otherID] = [getProductId(one), getProductId(other)]
  return id || otherID ? id === otherID : nameOf(one) === nameOf(other)
}

/** What the standard list says of a product. */
export const getProductDescription = (product: ProductChoice): string => stdProductsJSONUpperMap.value.get(getProductId(product))?.description ?? ''

/** As the practice calls it today; empty for a product that isn't counted in anything. */
export function getUnitName(unit: Partial<Named> | string | null | undefined, fallback = ''): string {
  const { ID, Name } = unit && typeof unit === 'object' ? unit : { ID: unit, Name: fallback }
  const name = unitsJSON.value.find((known) => upper(known.ID) === upper(ID?.trim()))?.Name ?? Name ?? ''
  return name === 'NA' ? '' : name
}

/** The same for the way in which a product is given. */
export const getRouteName = (route: Partial<Named> | null | undefined): string => routeJSONUpperMap.value.get(upper(route?.ID))?.Name ?? route?.Name ?? ''

/** An entry of a list, of which some records keep the ID and the name apart. Older ones have the name alone. */
export function entryOf(list: readonly Named[], id: string | null | undefined, name: string | null = ''): Named | undefined {
  if (id) return { ID: id, Name: name ?? '' }
  return name ? (list.find(({ Name }) => Name.trim() === name.trim()) ?? { ID: '', Name: name }) : undefined
}

export function getDayPeriod(time: WallTime, texts: Texts = res): string {
  const hour = readDate(time)?.hour() ?? 0
  if (hour < 12) return texts.Morning
  return hour < 18 ? texts.Afternoon : texts.Evening
}

/** With that many decimals at most, and no zeros at the end. What is no number stays as it is. */
export function maxPlaces(value: number | string, places?: number): string {
  const number = TryParseFloat(value, null)
  if (number === null || !Number.isFinite(number)) return String(value)
  return String(places === undefined ? number : Number(number.toFixed(places)))
}

/** In France with a comma, whatever the language. */
export const intlNo = (value: number | string, places?: number): string => (isFrance() ? maxPlaces(value, places).replace('.', ',') : maxPlaces(value, places))

/** The unit's name for that many of it: lists come in the language on screen. */
const unitFor = (quantity: number, unit: string): string =>
  new Intl.PluralRules(resCode).select(quantity) === 'one' ? unit : (pluralUnits[resCode.slice(0, 2)]?.[unit] ?? unit)

/** "20 tubes" */
export const inUnits = (quantity: number | string, unit: string, places?: number): string => `${intlNo(quantity, places)} ${unitFor(TryParseFloat(quantity, 0), unit)}`.trim()

/** The ID of an animal with the number that it wears. */
export const getAnimalIDString = (id: string, managementId?: string | null): string => (managementId ? `${id} (${managementId})` : id)

/** As notes and reports say it. */
export const amount = (quantity: number, unit: string): string => inUnits(quantity, unit, 2)
