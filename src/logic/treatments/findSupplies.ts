import { computed } from 'vue'
import { RecordError } from '@/core/errors'
import { practiceServicesLookup } from '@/data/libraries/lookups'
import { getPracticeProductLookupWithQuantity } from '@/models/notes/stock'
import type { Supplied } from '@/models/treatments/supplies'
import { loadCatalogues, type CatalogueEntry } from '@/static/products'
import { bestMatches } from '@/ui/fields/matching'

// Whatever can be given or done, in one search: the practice's products and services, and below them what others have.

const own = computed((): readonly Supplied[] => [
  ...getPracticeProductLookupWithQuantity().map(({ value, data: id, inStock }) => ({ value, data: { id, isProduct: true, inStock } })),
  ...practiceServicesLookup.value.map(({ value, data: id }) => ({ value, data: { id, isProduct: false } })),
])

let known: Promise<readonly Supplied[]> | undefined

/** Read once. Without them, the practice's own still can be found. */
async function readCatalogues(): Promise<readonly Supplied[]> {
  const named = (isProduct: boolean) => ({ value }: CatalogueEntry): Supplied => ({ value, data: { id: '', isProduct } })
  const { treat_ProductsJSON, treat_ProceduresJSON } = await loadCatalogues()
  return [...treat_ProductsJSON.map(named(true)), ...treat_ProceduresJSON.map(named(false))]
}

const catalogues = (): Promise<readonly Supplied[]> => (known ??= readCatalogues().catch((failure: unknown) => {
  known = undefined
  RecordError(failure)
  return []
}))

export const mostFound = 100

/** `everywhere`: also what the practice doesn't have. */
export async function findSupplies(typed: string, everywhere = false): Promise<readonly Supplied[]> {
  const found = bestMatches(own.value, typed, mostFound)
  if (!everywhere || found.length === mostFound) return found
  const names = new Set(found.map(({ value }) => value))
  return [...found, ...bestMatches(await catalogues(), typed, mostFound).filter(({ value }) => !names.has(value))].slice(0, mostFound)
}
