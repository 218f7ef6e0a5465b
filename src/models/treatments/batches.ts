import { dayStart, localText, startOfToday, type WallTime } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import { session } from '@/core/session'
import type { PracticeProductRecord } from '@/data/contract/libraries'
import { practiceBatchesJSON, practiceProductsJSON, practiceProductsJSONUpperMap } from '@/data/libraries/lookups'
import { read, type Batch } from '@/data/store'
import { BatchHistory } from '@/data/tables'
import { settings } from '@/data/user/settings'
import { viewModel } from '../user/TaskManager'
import { hasPracticeProducts } from './mode'
import { getProductId, type ProductChoice } from './names'
import type { Treating } from './treating'

/** A batch in stock, or one that the user has given from before. */
export interface KnownBatch {
  BatchNo: string
  Expiration: WallTime
  /** What is left of it. Of those given before, nobody knows. */
  quantity?: number
}

/** A product, and the store from which it is taken. */
export interface BatchSource {
  Product?: ProductChoice
  PracticeProduct?: ProductChoice
  Location?: string
  /** Two branches may call their stores the same. */
  StockLocationID?: string | null
  /** Taken from whatever store has it. */
  anyStore?: boolean
}

/** Whether its batches are those in stock. */
export const isFromStock = ({ Location, anyStore }: BatchSource): boolean => !!(Location || anyStore)

/** The product as whose batches they are remembered. Protocols name standard products alone, whatever the practice works with. */
export const batchProduct = ({ Product, PracticeProduct }: BatchSource): string => getProductId((hasPracticeProducts() && PracticeProduct) || Product)

/** What to choose from: what lies in the store from which it is taken, or what the user has given before. */
export const offeredBatches = async (source: BatchSource): Promise<readonly KnownBatch[]> =>
  isFromStock(source) ? batchesFor(source) : knownBatches(batchProduct(source))

/** In stock, without those that the user has chosen to hide. */
export const batchesFor = (source: BatchSource): KnownBatch[] => stockedBatches(source, source).filter(isWanted)

/** What the user has chosen to hide isn't offered. One that expires today counts as expired. */
const isWanted = ({ quantity = 0, Expiration }: KnownBatch): boolean =>
  (!viewModel.InStockSaved || quantity > 0) && (!viewModel.UnexpiredStockSaved || !Expiration || Expiration > startOfToday())

/** The practice may have several stock codes for one product. */
export const codesOf = (record: PracticeProductRecord | undefined): string[] => record?.code.split(',').map((code) => code.trim()).filter(Boolean) ?? []

export function stockCodes({ Product, PracticeProduct }: BatchSource): string[] {
  const id = getProductId(Product)
  return codesOf(
    practiceProductsJSONUpperMap.value.get(getProductId(PracticeProduct))
      ?? (id ? practiceProductsJSON.value.find(({ StdProductID }) => sameId(StdProductID, id)) : undefined),
  )
}

/** Everywhere, or in one store. */
export function stockedBatches(source: BatchSource, { Location = '', StockLocationID }: Pick<BatchSource, 'Location' | 'StockLocationID'> = {}): KnownBatch[] {
  const codes = stockCodes(source)
  const isThere = ({ location, batchLocationID }: (typeof practiceBatchesJSON.value)[number]): boolean =>
    StockLocationID ? sameId(batchLocationID, StockLocationID) : !Location || location.trim() === Location.trim()
  return practiceBatchesJSON.value
    .filter((batch) => codes.includes(batch.productCode) && isThere(batch))
    .map(({ batchNo, expiryDate, quantity }) => ({ BatchNo: batchNo, Expiration: dayStart(expiryDate) ?? '', quantity }))
}

/** Those of a product, the last one used first. What has expired is forgotten, by the practice's clock: one that is wrong here would cost them all. */
async function knownBatches(productID: string): Promise<KnownBatch[]> {
  if (!productID) return []
  const rows = await read<KnownBatch>(
    'SELECT BatchNo, Expiration FROM BatchHistory WHERE upper(UserID) = ? AND upper(ProductID) = ? ORDER BY DateModified DESC',
    [upper(session.currentUser), upper(productID)],
  )
  const expired = rows.filter(({ Expiration }) => Expiration && (dayStart(Expiration) ?? '') < startOfToday())
  const today = dayStart(settings?.LastGetTasksDate) ?? ''
  await Promise.all(expired.filter(({ Expiration }) => dayStart(Expiration)! < today).map(({ BatchNo }) => forgetBatch(productID, BatchNo)))
  return rows.filter((row) => !expired.includes(row))
}

export const forgetBatch = (productID: string, batchNo: string): Promise<void> => BatchHistory.remove([session.currentUser, productID, batchNo])

/** One that was typed where nobody is treated. */
export async function rememberBatch({ BatchNo, Expiration, ...source }: Pick<BatchSource, 'Product' | 'PracticeProduct'> & KnownBatch): Promise<void> {
  const product = batchProduct(source)
  if (product && BatchNo) await BatchHistory.put([session.currentUser, product, BatchNo, Expiration, localText()])
}

/** Remembers the batches in a record of treatment, in the same transaction in which that is stored. */
export function rememberBatches({ MultiTreatments, Protocols }: Treating, batch: Batch): void {
  const remember = (product: string, batchNo: string | undefined, expiry: WallTime | undefined): void => {
    if (product && batchNo) BatchHistory.put([session.currentUser, product, batchNo, expiry ?? '', localText()], batch)
  }
  for (const line of MultiTreatments) {
    const product = batchProduct(line)
    if (line.Course && line.CourseSteps?.length) { for (const { BN, Exp } of line.CourseSteps) remember(product, BN, Exp) }
    else remember(product, line.BatchNo, line.Expiration)
  }
  for (const { StandardProductID, BN, Exp } of Protocols.flatMap(({ Steps }) => Steps)) remember(upper(StandardProductID), BN, Exp)
}
