import { dayStart, localText, startOfToday, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { session } from '@/core/session'
import { read, type Batch } from '@/data/store'
import { BatchHistory } from '@/data/tables'
import { hasPracticeProducts } from './mode'
import { getProductId, type ProductChoice } from './names'
import type { Treating } from './treating'

/** A batch that the user has given from before. */
export interface KnownBatch {
  BatchNo: string
  Expiration: WallTime
}

/** The product as whose batches they are remembered. */
export const batchProduct = ({ Product, PracticeProduct }: { Product?: ProductChoice; PracticeProduct?: ProductChoice }): string => getProductId(hasPracticeProducts() ? PracticeProduct : Product)

/** Those of a product, the last one used first. What has expired is forgotten. */
export async function knownBatches(productID: string): Promise<KnownBatch[]> {
  if (!productID) return []
  const rows = await read<KnownBatch>('SELECT BatchNo, Expiration FROM BatchHistory WHERE upper(UserID) = ? AND upper(ProductID) = ? ORDER BY DateModified DESC', [upper(session.currentUser), upper(productID)])
  const expired = rows.filter(({ Expiration }) => Expiration && (dayStart(Expiration) ?? '') < startOfToday())
  await Promise.all(expired.map(({ BatchNo }) => forgetBatch(productID, BatchNo)))
  return rows.filter((row) => !expired.includes(row))
}

export const forgetBatch = (productID: string, batchNo: string): Promise<void> => BatchHistory.remove([session.currentUser, productID, batchNo])

/** Remembers the batches in a record of treatment, in the same transaction in which that is stored. */
export function rememberBatches({ MultiTreatments, Protocols }: Treating, batch: Batch): void {
  const remember = (product: string, batchNo: string | undefined, expiry: WallTime | undefined): void => {
    if (product && batchNo) BatchHistory.put([session.currentUser, product, batchNo, expiry ?? '', localText()], batch)
  }
  for (const line of MultiTreatments) {
    const product = batchProduct(line)
    if (line.Course && line.CourseSteps?.length) for (const { BN, Exp } of line.CourseSteps) remember(product, BN, Exp)
    else remember(product, line.BatchNo, line.Expiration)
  }
  for (const { StandardProductID, BN, Exp } of Protocols.flatMap(({ Steps }) => Steps)) remember(upper(StandardProductID), BN, Exp)
}
