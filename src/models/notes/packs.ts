import { computed } from 'vue'
import { sameId, upper } from '@/core/ids'
import { format, res, type Texts } from '@/core/texts'
import { groupBy, TryParseFloat } from '@/core/values'
import { practiceBatchesJSON, practiceProductsJSONUpperMap, stdProductsPresentationsJSON, type LookupPair } from '@/data/libraries/lookups'
import { getNameFromId } from '@/data/libraries/names'
import { country } from '@/static/countries'
import { getProductId, getUnitName, intlNo, maxPlaces, type ProductChoice } from '../treatments/names'
import { inGroups, isDelivered, quantityOf, sum, type DN_Product, type Note } from './note'

// What the lists say of the packs in which a product is sold.

const presentations = computed(() => groupBy(stdProductsPresentationsJSON.value, ({ StdProductID }) => upper(StdProductID)))

/** All packs of a standard product. */
export const packSizesOf = (product: ProductChoice): LookupPair[] =>
  (presentations.value.get(getProductId(product)) ?? []).map(({ Name, PresentationID }) => ({ value: Name, data: PresentationID }))

const presentationsByID = computed(() => new Map(stdProductsPresentationsJSON.value.map((pack) => [upper(pack.PresentationID), pack])))

const presentationOf = (pack: LookupPair | null | undefined) => (pack ? presentationsByID.value.get(upper(pack.data)) : undefined)

/** What a pack holds, where the practice's list says so. */
export const contentOf = (pack: LookupPair | null | undefined): number | null => positive(presentationOf(pack)?.TreatmentQuantity)

export const packName = (pack: LookupPair | null | undefined, texts: Texts = res): string =>
  getNameFromId('StandardProducts_Presentations', pack?.data, texts) ?? pack?.value ?? ''

/** A few drops of a large bottle are not none of it. */
export const packCount = (packs: number): string => intlNo(packs, packs < 0.01 ? 4 : 2)

/** "0,6 × 100 ml": a quantity as French practices sell it. Empty as long as nobody has said from which pack it is. */
export function inPacks(pack: LookupPair | null, quantity: number, texts: Texts = res): string {
  const size = country().sellsByPack ? contentOf(pack) : null
  return size ? `${packCount(quantity / size)} × ${packName(pack, texts)}` : ''
}

/** French practices hear of each line in how many packs it left; of what was sold besides, the first line of the group tells. */
export function withPacks(note: Note): Note {
  if (!country().sellsByPack) return note
  const packs = new Map([...inGroups(note.Products).values()].flatMap((lines) => {
    const [first] = lines as [DN_Product]
    const size = contentOf(first.PackSize)
    const besides = sum([first.GroupDeliveredQuantity, ...lines.filter(isDelivered).map((line) => -quantityOf(line))])
    return size ? lines.map((line) => [line, Number(maxPlaces(sum([quantityOf(line), line === first ? Math.max(0, besides) : 0]) / size, 3))] as const) : []
  }))
  const Products = note.Products.map((line) => {
    const DeliveredQuantity = packs.get(line) ?? null
    const AutoDeliveredQuantity = line.GroupDeliveredQuantity === line.AutoFullPackGroupDeliveredQuantity ? (DeliveredQuantity ?? 0) : 0
    return DeliveredQuantity === line.DeliveredQuantity && AutoDeliveredQuantity === line.AutoDeliveredQuantity
      ? line
      : { ...line, DeliveredQuantity, AutoDeliveredQuantity }
  })
  return Products.every((line, index) => line === note.Products[index]) ? note : { ...note, Products }
}

const positive = (value: unknown): number | null => {
  const number = TryParseFloat(value as string, 0)
  return number > 0 ? number : null
}

type Charged = Pick<DN_Product, 'PracticeProduct' | 'Units' | 'GroupDeliveredQuantity'>

/** "25ml" and "2.5 Packs of 10ml"; null for a product that the practice doesn't sell by the pack. */
export function chargeWords({ PracticeProduct, Units, GroupDeliveredQuantity }: Charged): { byUnit: string; byPack: string } | null {
  const record = practiceProductsJSONUpperMap.value.get(getProductId(PracticeProduct))
  const size = positive(record?.Unit)
  if (!record?.AllowPackSale || !size) return null
  const packs = (GroupDeliveredQuantity || 0) / (positive(record.physicalNumber) ?? size)
  const units = maxPlaces(packs * size, 5)
  const unit = getUnitName(Units)
  return {
    byUnit: record.SaleUnit ? `${units}${record.SaleUnit}` : format(res.FORMATO0FORMATCUnitsFromPacksOfFORMATO1FORMATC, units, maxPlaces(size)),
    byPack: format(
      res.FORMATO0FORMATCPacksOfFORMATO1FORMATCFORMATO2FORMATC,
      maxPlaces(packs, 2),
      maxPlaces(size, 2),
      record.SaleUnit || ` ${unit.charAt(0).toUpperCase()}${unit.slice(1)}`,
    ),
  }
}

/** The batch in stock that a line names, by its key. */
export function stockKey({ PracticeProduct, StockLocationID, BatchNo }: Pick<DN_Product, 'PracticeProduct' | 'StockLocationID' | 'BatchNo'>): string | null {
  const codes = practiceProductsJSONUpperMap.value.get(getProductId(PracticeProduct))?.code.split(',').map((code) => upper(code.trim())) ?? []
  if (!StockLocationID || !BatchNo) return null
  return practiceBatchesJSON.value.find((batch) =>
    sameId(batch.batchLocationID, StockLocationID) && batch.batchNo === BatchNo && codes.includes(upper(batch.productCode))
  )?.keyId ?? null
}
