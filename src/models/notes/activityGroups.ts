import { upper } from '@/core/ids'
import { compare, groupBy } from '@/core/values'
import { getProductId, getProductName, getPracticeProductName, getUnitName, inUnits, keyify } from '../treatments/names'
import { isMapped, isTreatable, practiceItem, type ActivityItem, type ActivityType } from './activity'
import { sum } from './note'

/** Everything recorded of one product, procedure or form. */
export interface ActivityGroup {
  key: string
  type: ActivityType
  /** As it was recorded. */
  name: string
  /** The earliest first. */
  items: readonly ActivityItem[]
  /** "30 ml", or "30 ml, 2 tubes". */
  quantity: string
  /** The same by order type. */
  amounts: readonly (readonly [type: string, quantity: string])[]
  /** How many records hold it. */
  records: number
  /** The names that it is charged under. */
  charged: readonly string[]
  /** Nobody knows yet what to charge some of it as. */
  isOpen: boolean
}

const nameOf = (
  { Type, Standard, Practice, Name }: ActivityItem,
): string => (Type === 'DataEntry' ? Name : Standard ? getProductName(Standard) : getPracticeProductName(Practice))

function keyOf(item: ActivityItem): string {
  const id = { Product: getProductId(item.Standard ?? item.Practice), Procedure: '', DataEntry: item.DataEntryType }[item.Type]
  return keyify(item.Type, id, nameOf(item))
}

/** Procedures are counted in nothing. */
export const quantityText = (items: readonly ActivityItem[]): string =>
  [...groupBy(items, ({ Units }) => getUnitName(Units))].map(([unit, parts]) => inUnits(sum(parts.map(({ Quantity }) => Quantity)), unit, 2)).join(', ')

function groupOf(key: string, items: readonly ActivityItem[]): ActivityGroup {
  const { Type: type } = items[0]!
  return {
    key,
    type,
    name: nameOf(items[0]!),
    items: items.toSorted((one, other) => compare(one.Date, other.Date)),
    quantity: quantityText(items),
    amounts: [...groupBy(items, ({ Delivery }) => Delivery)].map(([order, parts]) => [order, quantityText(parts)] as const),
    records: new Set(items.map(({ DataEntryID }) => upper(DataEntryID))).size,
    charged: [...new Set(items.flatMap((item) => getPracticeProductName(practiceItem(item)) || []))],
    isOpen: !items.every(isMapped),
  }
}

const places: readonly ActivityType[] = ['Product', 'Procedure', 'DataEntry']

/** Products by name, then procedures, then forms in the order in which they were begun. */
export function activityItemsDisplay(items: readonly ActivityItem[]): ActivityGroup[] {
  const sortKey = ({ type, name, items: [first] }: ActivityGroup): string => `${places.indexOf(type)}${type === 'DataEntry' ? first!.Date : name}`
  return [...groupBy(items, keyOf)].map(([key, group]) => groupOf(key, group)).sort((one, other) => sortKey(one).localeCompare(sortKey(other)))
}

/** "Iodine 30 ml, Scan 1" */
export const toBeDelivered = (items: readonly ActivityItem[]): string =>
  activityItemsDisplay(items.filter((item) => isTreatable(item) && item.Delivery === 'ToBeDelivered')).map(({ name, quantity }) => `${name} ${quantity}`).join(
    ', ',
  )
