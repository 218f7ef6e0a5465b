/*
 * Converts activity items into the rows that are stored for them, and back. Writing spreads the
 * shared choice fields over names that differ for products and procedures, and reading gathers
 * them again by Type. Both directions have to change together, or a renamed field is lost on the
 * way back.
 */
import { ofEntry } from '@/data/noteKeys'
import type { WallTime } from '@/core/dates'
import { load } from '@/core/model'
import type { LookupPair } from '@/data/libraries/lookups'
import { DataEntryFormTypes } from '@/static/forms'
import type { ProductChoice } from '../treatments/names'
import { blankItem, isTyped, statusOf, type ActivityItem, type ActivityStatus } from './activity'

// The practice has fields of their own for products and for procedures, where the app needs only one.

/** Where a procedure was recorded. */
const source = { step: 1, own: 2, standard: 3 } as const

/**
 * A procedure whose protocol isn't ofEntry gives 1. Otherwise a Practice, or a Standard that is
 * missing or typed, gives 2, and a listed Standard alone gives 3.
 */
function sourceOf({ TreatmentProtocolID, Practice, Standard }: ActivityItem): number {
  if (TreatmentProtocolID !== ofEntry) return source.step
  return Practice || !Standard || typeof Standard === 'string' || isTyped(Standard) ? source.own : source.standard
}

/** An item as its row holds it. Each choice stands there twice: once as it was made, once as it is edited. */
export function storedItem(item: ActivityItem): object {
  // What remains in given is the animal, the protocol and step, Quantity, Units and Dispensed. A
  // field added to ActivityItem lands there too, and so in product and procedure rows, but not in
  // those of forms.
  const { ID, Type, DataEntryID, DataEntryType, DataType, Name, Date, Standard, Practice, Override, Delivery, BatchNo, Expiration, SubServices, ...given } =
    item
  const common = { ID, Type, DataEntryID, DataEntryType, DataType, Name, Status: statusOf(item), History: [] }
  if (Type === 'DataEntry') return { ...common, DateTimeStamp: Date, SubServices }
  if (Type === 'Product') {
    return {
      ...common,
      ...given,
      Date,
      BatchNo,
      Expiration,
      StandardProduct: Standard,
      PracticeProduct: Practice,
      PracticeProductOverride: Override,
      _PracticeProductOverride: Override,
      DispensedOverride: Delivery,
      _DispensedOverride: Delivery,
    }
  }
  // Delivery shrinks to a yes or no here: anything but 'Delivered' is read back as
  // 'ToBeDelivered'. BatchNo and Expiration aren't written for procedures.
  return {
    ...common,
    ...given,
    Date,
    ProcedureSource: sourceOf(item),
    IsFromDNPage: DataEntryType === DataEntryFormTypes.DiagnosisTreatments,
    StandardService: Standard,
    PracticeService: Practice,
    PracticeServiceOverride: Override,
    _PracticeServiceOverride: Override,
    IsDelivered: Delivery === 'Delivered',
  }
}

/**
 * Everything is optional, as a row has only the fields of its own Type. The underscored copies
 * aren't declared because reading takes the plain ones.
 */
interface StoredItem extends Partial<ActivityItem> {
  DateTimeStamp?: WallTime
  Status?: ActivityStatus
  StandardProduct?: ProductChoice
  PracticeProduct?: LookupPair | null
  PracticeProductOverride?: LookupPair | null
  DispensedOverride?: string | null
  StandardService?: ProductChoice
  PracticeService?: LookupPair | null
  PracticeServiceOverride?: LookupPair | null
  IsDelivered?: boolean
}

export function readItem(stored: StoredItem): ActivityItem {
  // Loads into a copy, since blankItem is shared by all new items.
  const item = load({ ...blankItem }, stored)
  if (item.Type === 'DataEntry') return { ...item, Date: stored.DateTimeStamp ?? '' }
  if (item.Type === 'Product') {
    const { StandardProduct = null, PracticeProduct = null, PracticeProductOverride = null, DispensedOverride, Dispensed } = stored
    // An override that is null or empty gives way to the order type in the record.
    return { ...item, Standard: StandardProduct, Practice: PracticeProduct, Override: PracticeProductOverride, Delivery: DispensedOverride || Dispensed || '' }
  }
  // Status decides only where IsDelivered is absent: a stored false stays false even beside
  // 'Reconciled'.
  const { StandardService = null, PracticeService = null, PracticeServiceOverride = null, Status, IsDelivered = Status === 'Reconciled' } = stored
  return {
    ...item,
    Standard: StandardService,
    Practice: PracticeService,
    Override: PracticeServiceOverride,
    Delivery: IsDelivered ? 'Delivered' : 'ToBeDelivered',
  }
}
