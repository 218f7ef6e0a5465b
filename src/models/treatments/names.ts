import { readDate, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import { TryParseFloat, type Named } from '@/core/values'
import type { LibraryName } from '@/data/libraries/list'
import { stdProductsJSONUpperMap, type LookupPair } from '@/data/libraries/lookups'
import { getNameFromId } from '@/data/libraries/names'
import { withItsComma } from '@/static/figures'
import { countedIn } from '@/static/units'

// Two records count as the same when the texts made here are the same: delivery notes and prescriptions group by them.

export const isNullOrEmpty = (value: unknown): boolean => value === null || value === undefined || value === ''

export const keyify = (...values: readonly unknown[]): string => values.map((value) => `${String(value ?? null)}|`).join('')

/** A product from a list, the name of one, or nothing. */
export type ProductChoice = LookupPair | string | null | undefined

export const getProductId = (product: ProductChoice): string => (product && typeof product === 'object' ? upper(product.data) : '')

export const keyifyProducts = (...products: readonly ProductChoice[]): string =>
  products.map((product) => keyify(getProductId(product), getProductName(product))).join('')

/** With a fallback, a text is taken for an ID; without, for a name. */
function getProductNameCommon(product: ProductChoice, fallback: string | undefined, list: LibraryName, texts: Texts): string {
  if (!product) return fallback ?? ''
  if (typeof product === 'object') return (getNameFromId(list, product.data, texts) ?? product.value) || (fallback ?? '')
  return fallback === undefined ? product : (getNameFromId(list, product, texts) ?? fallback)
}

export const getProductName = (product: ProductChoice, fallback?: string, texts: Texts = res): string =>
  getProductNameCommon(product, fallback, 'StandardProducts_Library', texts)
export const getPracticeProductName = (product: ProductChoice, fallback?: string, texts: Texts = res): string =>
  getProductNameCommon(product, fallback, 'PracticeProducts_Library', texts)

/** A procedure or another service, of the practice's own or the standard ones. */
export const getServiceName = (service: ProductChoice, texts: Texts = res): string =>
  (service && typeof service === 'object'
    ? getNameFromId(['PracticeServices_Library', 'StandardServices_Library', 'DeliveryNote_Services'], service.data, texts) ?? service.value
    : service) ?? ''

export const protocolLists = ['LabTest_Protocols', 'LabTest_MastitisProtocols', 'LabTest_DryOffProtocols', 'Fertility_TreatmentProtocols'] as const

export const getProtocolName = ({ ID, Name }: Named, texts: Texts = res): string => getNameFromId(protocolLists, ID, texts) ?? Name

/** Of two from a list the ID counts, of typed ones the name. */
export function isSameProduct(one: ProductChoice, other: ProductChoice, nameOf: (product: ProductChoice) => string = getProductName): boolean {
  const [id, otherID] = [getProductId(one), getProductId(other)]
  return id || otherID ? id === otherID : nameOf(one) === nameOf(other)
}

/** What the standard list says of a product. */
export const getProductDescription = (product: ProductChoice): string => stdProductsJSONUpperMap.value.get(getProductId(product))?.description ?? ''

/** As the practice calls it today; empty for a product that isn't counted in anything. */
export function getUnitName(unit: Partial<Named> | string | null | undefined, fallback = '', texts: Texts = res): string {
  const { ID, Name } = unit && typeof unit === 'object' ? unit : { ID: unit, Name: fallback }
  const name = getNameFromId(['Units', 'ServiceUnits'], ID?.trim(), texts) ?? Name ?? ''
  return name === 'NA' || Name === 'NA' ? '' : name
}

/** The same for the way in which a product is given. */
export const getRouteName = (route: Partial<Named> | null | undefined, texts: Texts = res): string =>
  getNameFromId('Route', route?.ID, texts) ?? route?.Name ?? ''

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

export const intlNo = (value: number | string, places?: number): string => withItsComma(maxPlaces(value, places))

/** "20 tubes" */
export const inUnits = (quantity: number | string, unit: string, places?: number, texts: Texts = res): string =>
  countedIn(intlNo(quantity, places), unit, texts)

/** Nobody has typed more places than four: it is a part of what several animals got, and may have no end. */
export const placesOf = (quantity: number): number | undefined => (/\.\d{5}/.test(String(quantity)) ? (quantity < 0.01 ? 4 : 2) : undefined)

/** What was given, as it was recorded: somebody will give exactly that. */
export const asGiven = (quantity: number, unit: string, texts: Texts = res): string => inUnits(quantity, unit, placesOf(quantity), texts)

/** The same in a unit of the list. */
export const dosage = (quantity: number, unit: Partial<Named> | null | undefined, texts: Texts = res): string =>
  asGiven(quantity, getUnitName(unit, '', texts), texts)

/** What was charged or used up, as notes and reports say it. */
export const amount = (quantity: number, unit: string, texts: Texts = res): string => inUnits(quantity, unit, 2, texts)
