/*
 * Works out which medicines visits have left with a user's clients, as records in the shape of
 * farm purchases. The product groups of a visit come from its finalised delivery note and from its
 * billing form, shrink to the quantity left at the farm, and drop out once the farmer has seen
 * them. What remains becomes one record per group, with withdrawal periods from the product
 * library. The ID of a record is computed from visit and line, so that isSeen can recognise it on
 * a later call.
 */
import { convertMonthYearDate, long, monthYear, readDate, utcText } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import { load } from '@/core/model'
import type { BillingRecord, DeliveryNote_Product } from '@/data/contract/billing'
import type { FarmRecord, MedicineRecord } from '@/data/contract/farm'
import type { TaskRecord } from '@/data/contract/tasks'
import { groupsOf, leftAtFarm, newProduct, type DN_Product, type Group } from '@/models/notes/note'
import { getProductId } from '@/models/treatments/names'
import type { User } from './accounts'
import { idOf } from './demo/texts'
import { dayOfVisit } from './histories/histories'
import { clientsOf, finishedVisits, type Office } from './office'
import type { Held } from './store'

type Purchase = FarmRecord & Partial<MedicineRecord>

/** What vets have left on the farm, less what the farmer has seen. It is worked out anew each time, so that a corrected visit corrects it. */
export function purchasesOfVisits(office: Office, user: User, isSeen: (PurchaseID: string) => boolean): Purchase[] {
  // A user without a clientID gets an empty list.
  const visits = user.clientID ? clientsOf(office, user).flatMap((client) => finishedVisits(office, client)) : []
  return visits.flatMap((visit) => {
    const herdVisit = new Set(((visit.value.VetTech as { AllVetTechs?: { ID: string }[] } | null | undefined)?.AllVetTechs ?? []).map(({ ID }) => upper(ID)))
    // A group with nothing left, or less than nothing, goes here, before isSeen is asked about its
    // lines.
    const left = groupsIn(office, visit.value).map((group) => ({ ...group, left: leftAtFarm(group, herdVisit) })).filter((group) => group.left > 0)
    // Another line may have come first when the farmer saw it.
    return left.filter(({ lines }) => !lines.some((line) => isSeen(nameOf(visit.value, line)))).map((group) => purchaseOf(office, visit, group))
  })
}

/** Of a note that charges nothing, nothing was left. */
const groupsIn = (office: Office, { DeliveryNotes, Billing }: TaskRecord): Group[] => [
  ...(DeliveryNotes?.IsFinalised ? groupsOf({ Products: DeliveryNotes.Products.map((line) => load(newProduct(), line)) }) : []),
  ...((Billing as BillingRecord | null | undefined)?.DeliveryNoteProducts ?? []).filter(({ IsProduct }) => IsProduct === 'S').flatMap((line) =>
    groupsOf({ Products: [supplied(office, line)] })
  ),
]

/** A line of the older form names its product and its unit alone. */
function supplied({ demo }: Office, { ID, Description, ProductId, Quantity, Outer, BN, ExpDate }: DeliveryNote_Product): DN_Product {
  // Outer is matched with the unit names of the English library. An unknown name is kept with an
  // empty ID, which purchaseOf turns into a UnitId of null.
  const unit = demo.library('en').Billing?.Units.find(({ Name }) => Name === Outer)
  return newProduct({
    ID,
    PracticeProduct: { data: ProductId, value: Description },
    BatchNo: BN,
    Expiration: convertMonthYearDate(ExpDate),
    Units: unit ?? { ID: '', Name: Outer },
    Dispensed: 'Dispensed',
    GroupDeliveredQuantity: Number(Quantity),
  })
}

/** The same whenever the visit comes, and whatever was corrected. */
const nameOf = ({ Brisvo }: TaskRecord, { ID }: DN_Product): string => idOf(`purchase ${Brisvo} ${ID}`.toUpperCase())

function purchaseOf(office: Office, { value: visit, changed }: Held<TaskRecord>, group: Group & { left: number }): Purchase {
  // The group must have at least one line, since the first one lends the record its ID, its unit
  // ID and its product.
  const [first] = group.lines as [DN_Product]
  const PurchaseID = nameOf(visit, first)
  const Expiration = monthYear(group.expiry)
  return {
    Tamsel: '',
    ID: PurchaseID,
    PurchaseID,
    Name: group.name,
    BatchNo: group.batch,
    Expiration,
    ExpHolder: long(convertMonthYearDate(Expiration)) ?? '',
    Quantity: group.left,
    StartQuantity: group.left,
    Unit: group.unit,
    UnitId: first.Units?.ID || null,
    ...productOf(office, first),
    TransactionDate: utcText(readDate(visit.ActualFinishDate || dayOfVisit(visit)) ?? undefined),
    DateModified: utcText(new Date(changed)),
  }
}

/** The standard product; one of the practice's own may have other periods. */
function productOf({ demo }: Office, { Product, PracticeProduct }: DN_Product): Partial<MedicineRecord> {
  const { StandardProducts = [], PracticeProducts = [] } = demo.library('en').Billing ?? {}
  // Where the practice has a product of its own, the StdProductID of that product comes before the
  // product named on the line when the standard one is looked up.
  const own = PracticeProducts.find(({ productId }) => sameId(productId, getProductId(PracticeProduct)))
  const standard = StandardProducts.find(({ productId }) => sameId(productId, own?.StdProductID ?? getProductId(Product)))
  // With || an empty period counts as not given: '' on the practice's own product and '28' on the
  // standard one give '28', where ?? would keep ''.
  const period = (field: 'withdrawal' | 'withdrawalMeat' | 'withdrawalMilk'): string => own?.[field] || standard?.[field] || ''
  return {
    ...(standard && { UID: standard.productId, IsStdProduct: true }),
    Withdrawal: period('withdrawal'),
    WithdrawalMeat: period('withdrawalMeat'),
    WithdrawalMilk: period('withdrawalMilk'),
  }
}
