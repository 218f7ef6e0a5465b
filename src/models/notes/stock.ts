import { computed, type ComputedRef } from 'vue'
import { sameId, upper } from '@/core/ids'
import { groupBy } from '@/core/values'
import { branch } from '@/data/branch'
import type { PracticeProductRecord } from '@/data/contract/libraries'
import {
  practiceBatchesJSON,
  practiceProductsJSONUpperMap,
  practiceProductsLookup,
  stockLocationsBranchLocationsJSON,
  type LookupPair,
} from '@/data/libraries/lookups'
import { country } from '@/static/countries'
import { viewModel } from '../user/TaskManager'
import { codesOf, stockCodes, type BatchSource } from '../treatments/batches'
import { getProductId, intlNo, type ProductChoice } from '../treatments/names'
import { sum, type DN_Product, type Header, type Note } from './note'
import type { NoteRules } from './rules'

// ---------------------------------------------------------------- products in stock

/** One of the practice's products. Screens put a tick behind those in stock. */
export interface StockedProduct extends LookupPair {
  readonly inStock: boolean
}

/** How much there is of each stock code, by location; under an empty one, how much there is anywhere. */
const quantities = computed(() => {
  const locations = new Map<string, Map<string, number>>()
  for (const { productCode, batchLocationID, quantity } of practiceBatchesJSON.value) {
    for (const location of ['', upper(batchLocationID)]) {
      const codes = locations.get(location) ?? new Map<string, number>()
      locations.set(location, codes.set(productCode, (codes.get(productCode) ?? 0) + quantity))
    }
  }
  return locations
})

const quantityAt = (location: string, codes: readonly string[]): number => sum(codes.map((code) => quantities.value.get(location)?.get(code)))

/** What needs no batch counts as there, at other branches' locations as missing. */
const isAlwaysThere = (record: PracticeProductRecord | undefined, location: string): boolean =>
  !!record?.IsBatchless && (!location || sameId(location, branch.value?.BranchLocationID))

function isInStock(id: string, location: string): boolean {
  const record = practiceProductsJSONUpperMap.value.get(upper(id))
  return isAlwaysThere(record, location) || quantityAt(location, codesOf(record)) !== 0
}

interface Offer {
  products: readonly StockedProduct[]
  /** By the standard product that they stand for. */
  byStandard: ReadonlyMap<string, readonly StockedProduct[]>
}

function offerAt(location: string): Offer {
  const marked = practiceProductsLookup.value.map((product): StockedProduct => ({ ...product, inStock: isInStock(product.data, location) }))
  const products = location ? marked.filter(({ inStock }) => inStock) : marked
  return { products, byStandard: groupBy(products, ({ data }) => upper(practiceProductsJSONUpperMap.value.get(upper(data))?.StdProductID)) }
}

const offers = new Map<string, ComputedRef<Offer>>()

/** Worked out once for each location, until products or batches change: marking twenty thousand products takes a moment. */
function offer(location: string | null | undefined): Offer {
  const key = upper(location)
  const known = offers.get(key) ?? computed(() => offerAt(key))
  offers.set(key, known)
  return known.value
}

/** The practice's products, those in stock marked. At a location only these, beside the one that is chosen already. */
export function getPracticeProductLookupWithQuantity(location?: string | null, chosen?: ProductChoice): readonly StockedProduct[] {
  const { products } = offer(location)
  const id = getProductId(chosen)
  if (!id || products.some(({ data }) => upper(data) === id)) return products
  return [...products, ...offer('').products.filter(({ data }) => upper(data) === id)]
}

type Located = Pick<Header, 'DefaultStockLocationID'>

const filteredLocation = ({ DefaultStockLocationID }: Located): string | null => (viewModel.InStockSaved ? DefaultStockLocationID : null)

/** What a note offers: with the user's filter only what its location has. */
export const LocationPracticeProductLookup = (header: Located, chosen?: ProductChoice): readonly StockedProduct[] =>
  getPracticeProductLookupWithQuantity(filteredLocation(header), chosen)

/** Those of it that stand for a standard product. */
export const stockedFor = (header: Located, standard: string): readonly StockedProduct[] =>
  offer(filteredLocation(header)).byStandard.get(upper(standard)) ?? []

/** What a product can be charged as. One that is nowhere in stock must not leave the user without an answer. */
export function productChoices(header: Located, standard: ProductChoice): readonly StockedProduct[] {
  const id = getProductId(standard)
  const mapped = id ? offer('').byStandard.get(id) : undefined
  if (!mapped) return LocationPracticeProductLookup(header)
  const stocked = stockedFor(header, id)
  return stocked.length ? stocked : mapped
}

// ---------------------------------------------------------------- where it is taken from

export type StockLocation = (typeof stockLocationsBranchLocationsJSON.value)[number]

/** Each branch with its locations. */
export const GroupedLocations = computed(() =>
  [...groupBy(stockLocationsBranchLocationsJSON.value, ({ branchName }) => branchName)].map(([name, locations]) => ({ name, locations }))
)

export const findLocation = (id: string | null | undefined): StockLocation | undefined =>
  stockLocationsBranchLocationsJSON.value.find(({ stockLocationID }) => !!id && sameId(stockLocationID, id))

export const GetStockLocationID = (name: string | null | undefined): string =>
  stockLocationsBranchLocationsJSON.value.find(({ location }) => !!name && location === name)?.stockLocationID ?? ''

/** Of a line, where the practice wants one branch for all of a note. */
export const branchOf = (
  { Location, StockLocationID }: DN_Product,
): string => (viewModel.SameProductAsBranch && Location ? (findLocation(StockLocationID ?? GetStockLocationID(Location))?.branchName ?? '') : '')

const isElsewhere = (line: DN_Product, { branchName }: StockLocation): boolean => !!branchOf(line) && branchOf(line) !== branchName

/** Whether a location would bring products of a second branch together. */
export const shouldProductsHaveSameBranch = ({ Products }: Pick<Note, 'Products'>, location: StockLocation | null | undefined): boolean =>
  !!location && Products.some((line) => isElsewhere(line, location))

/** Takes a note's products from a location. Those of another branch come along where all have to be of one. */
export const withLocation = (note: Note, location: StockLocation): Note => ({
  ...note,
  header: { ...note.header, Auto: false, ...headerOf(location) },
  Products: note.Products.map((
    line,
  ) => (isElsewhere(line, location) ? { ...line, Location: location.location, StockLocationID: location.stockLocationID } : line)),
})

/** The first store that somebody chooses for a product is where the note's others come from. */
export const withFirstLocation = (note: Note, { Location, StockLocationID }: Pick<DN_Product, 'Location' | 'StockLocationID'>): Note =>
  note.header.DefaultLocation || !Location ? note : { ...note, header: { ...note.header, DefaultLocation: Location, DefaultStockLocationID: StockLocationID } }

const headerOf = ({ location, stockLocationID }: StockLocation): Partial<Header> => ({ DefaultLocation: location, DefaultStockLocationID: stockLocationID })

/** What a note's header lacks to say where its products come from: the user's favourite, else the branch's own store. In France it doesn't say. */
export function defaultLocation({ DefaultLocation, DefaultStockLocationID }: Pick<Header, 'DefaultLocation' | 'DefaultStockLocationID'>): Partial<Header> {
  if (!country().hasStockLocations || (DefaultLocation && DefaultStockLocationID)) return {}
  const known = findLocation(DefaultStockLocationID || GetStockLocationID(DefaultLocation))
  if (known || DefaultLocation) return known ? headerOf(known) : {}
  const favourite = findLocation(viewModel.FavouriteLocationID || GetStockLocationID(viewModel.FavouriteLocation))
  if (favourite) return headerOf(favourite)
  const { BranchLocationName, BranchLocationID } = branch.value ?? {}
  return BranchLocationName ? { DefaultLocation: BranchLocationName, DefaultStockLocationID: BranchLocationID || null } : {}
}

/** Services are charged by location as soon as the practice has any, products where all have to be of one branch. */
export function isDefaultLocationValid({ header, Products, Services, ClinicalNotes }: Note, { isPractice }: Pick<NoteRules, 'isPractice'>): boolean {
  if (!isPractice || header.DefaultLocation) return true
  if (Services.length && stockLocationsBranchLocationsJSON.value.length) return false
  return !viewModel.SameProductAsBranch || !(Products.length + Services.length + ClinicalNotes.length)
}

/** "Main store ✔ (12.5) · Fellbridge": how much of a product a location has. */
export function locationWords({ stockLocationID, location, branchName }: StockLocation, product: BatchSource): string {
  const quantity = quantityAt(upper(stockLocationID), stockCodes(product))
  const isThere = isAlwaysThere(practiceProductsJSONUpperMap.value.get(getProductId(product.PracticeProduct)), stockLocationID)
  return [isThere ? `${location} ✔` : quantity ? `${location} ✔ (${intlNo(quantity, 2)})` : location, branchName].filter(Boolean).join(' · ')
}

// ---------------------------------------------------------------- what the user prefers

/** Gives whether it is the favourite now. */
export async function toggleFavouriteLocation({ location, stockLocationID }: StockLocation): Promise<boolean> {
  const isFavourite = sameId(viewModel.FavouriteLocationID, stockLocationID)
  Object.assign(
    viewModel,
    isFavourite ? { FavouriteLocation: '', FavouriteLocationID: '' } : { FavouriteLocation: location, FavouriteLocationID: stockLocationID },
  )
  await viewModel.save()
  return !isFavourite
}

/** Offers only what is in stock at the note's location. */
export async function updateInStockSaved(): Promise<void> {
  viewModel.InStockSaved = !viewModel.InStockSaved
  await viewModel.save()
}

/** Offers only batches that haven't expired. */
export async function updateUnexpiredStockSaved(): Promise<void> {
  viewModel.UnexpiredStockSaved = !viewModel.UnexpiredStockSaved
  await viewModel.save()
}
