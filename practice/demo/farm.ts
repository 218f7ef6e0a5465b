/*
 * Makes the records of a farmer's medicine cupboard, purchases, feed store and feeding schedule
 * from small tables. Each row becomes a stock record through inStock, to which medicine and feed
 * add their own fields. The one feeding course is built from a feed that is already made, and its
 * use is then written back as a movement of that feed. farmRecords ties this together and passes
 * every record through withQuantities after the movements are complete.
 */
import { utcText, type UtcTime } from '@/core/dates'
import type { FarmRecord, FeedRecord, FeedingRecord, MedicineRecord, StockRecord } from '@/data/contract/farm'
import { withQuantities, type FarmList } from '@/data/farmLists'
import type { Kinds } from '../store'
import { addDays } from './days'
import { plannedProduct } from './products'
import { idOf, listOf } from './texts'

const two = (value: number): string => String(value).padStart(2, '0')

/** The month on a bottle, and its last day. */
function expiry(from: Date, months: number): Pick<MedicineRecord, 'Expiration' | 'ExpHolder'> {
  // Day 0 of the following month is the last day of the month meant, and Date carries months
  // beyond a year's end. From November, 5 months on gives 30 April: 04 with the year's last two
  // digits, and 30/04 with the full year. Negative months reach back in the same way.
  const last = new Date(from.getFullYear(), from.getMonth() + months + 1, 0)
  const month = two(last.getMonth() + 1)
  return { Expiration: `${month}/${two(last.getFullYear() % 100)}`, ExpHolder: `${two(last.getDate())}/${month}/${last.getFullYear()}` }
}

/**
 * The opening movement carries the record's own ID and the amounts left and started with; later
 * movements are added after it. The unit must be a name in the English list, as its ID is read
 * unchecked.
 */
const inStock = (id: string, unit: string, left: number, start: number, modified: UtcTime): Omit<StockRecord, 'Name' | 'BatchNo'> => ({
  Tamsel: id,
  ID: id,
  DateModified: modified,
  Quantity: left,
  StartQuantity: start,
  Unit: unit,
  UnitId: listOf('Billing.Units', 'en').find(({ Name }) => Name === unit)!.ID,
  Place: 'Fellbridge Farm Vets',
  Moves: [{ ID: id, by: left, start }],
})

/**
 * Months run from today to the expiry and may be negative; daysAgo is the day of purchase.
 */
type Bought = [substance: string, unit: string, batch: string, months: number, left: number, start: number, daysAgo: number, dose: number]

/** One batch was bought twice, and one bottle is too old. */
const medicines: readonly Bought[] = [
  ['Meloxicam', 'ml', 'M41207', 14, 18, 100, 60, 15],
  ['Meloxicam', 'ml', 'M41207', 14, 12, 50, 9, 15],
  ['Oxytetracycline', 'ml', 'A55310', 8, 7, 50, 35, 30],
  ['Cloxacillin', 'tube', 'L20418', 11, 22, 24, 20, 1],
  ['Penethamate', 'tube', 'B77012', 5, 40, 40, 4, 1],
  ['Ketoprofen', 'ml', 'A10993', -2, 35, 100, 300, 15],
  ['Calcium borogluconate', 'ml', 'M90155', 20, 2400, 4800, 45, 400],
  ['Fenbendazole', 'ml', 'L66021', 16, 850, 1000, 80, 45],
]
/** The first one is more of what there is. */
const purchases: readonly Bought[] = [
  ['Oxytetracycline', 'ml', 'A55310', 8, 12, 12, 1, 30],
  ['Tylosin', 'ml', 'B30871', 18, 100, 100, 2, 15],
]

function medicine([substance, unit, batch, months, left, start, daysAgo, dose]: Bought, list: FarmList, today: Date): MedicineRecord {
  // The days are part of the ID because one batch can appear twice: M41207 was bought 60 and 9
  // days ago. Without them both bottles would share an ID.
  const id = idOf(`${list} ${substance} ${batch} ${daysAgo}`)
  // Ten hours after local midnight of the day of purchase.
  const date = utcText(new Date(addDays(today, -daysAgo).getTime() + 10 * 3_600_000))
  const { ProdProcName, StandardProductID, WithdrawalMeat, WithdrawalMilk, Route } = plannedProduct(substance, 'en')
  return {
    ...inStock(id, unit, left, start, date),
    PurchaseID: idOf(`bought ${substance} ${batch} ${daysAgo}`),
    UID: StandardProductID,
    Name: ProdProcName,
    BatchNo: batch,
    ...expiry(today, months),
    Dosage: dose,
    Administer: '',
    DosageText: '',
    Withdrawal: '',
    WithdrawalMeat,
    WithdrawalMilk,
    IsStdProduct: true,
    TransactionDate: date,
    Reason: '',
    MastitisLF: false,
    MastitisRF: false,
    MastitisLH: false,
    MastitisRH: false,
    MastitisScore: '',
    MastitisMilk: '',
    MastitisMode: false,
    Route,
    TreatmentDate: '',
    Course: false,
    Course_Every: '',
    Course_Every_Duration: 4,
    Course_For: '',
    Course_For_Duration: 2,
  }
}

/**
 * Zero months stands for a feed without an expiry date, and a premix makes it a medicated feed.
 */
const feeds: readonly [name: string, batch: string, months: number, left: number, start: number, daysAgo: number, premix?: string][] = [
  ['Dairy nuts 18 %', 'D1180', 5, 3200, 4000, 12],
  ['Calf starter', 'C0544', 3, 375, 500, 20],
  ['Hay', '', 0, 1800, 2500, 90],
  ['Heifer pellets with monensin', 'H7721', 4, 600, 600, 6, 'Monensin'],
]

function feed([Name, BatchNo, months, left, start, daysAgo, premix]: (typeof feeds)[number], today: Date): FeedRecord {
  // Made from the name alone, so two feeds must not have the same name.
  const id = idOf(`feed ${Name}`)
  const date = utcText(addDays(today, -daysAgo))
  // Without a premix this is undefined, and the medicine fields below stay empty.
  const product = premix && plannedProduct(premix, 'en')
  // ID is blanked after inStock has set it, so the feed is known by Tamsel and by its opening
  // movement.
  return {
    ...inStock(id, 'kg', left, start, date),
    ID: '',
    Name,
    BatchNo,
    Expiration: months ? utcText(addDays(today, 30 * months)) : '',
    Date: date,
    isMedicine: !!product,
    Medicine: product ? product.ProdProcName : '',
    MedicineID: product ? product.StandardProductID : '',
    MedicineQuantity: product ? 3 : '',
  }
}

/** Some calves get their starter for two weeks. What that takes has left the stock. */
function feeding(given: FeedRecord, animals: FeedingRecord['Animals'], today: Date): FeedingRecord {
  // The feed is copied in without its movements, and the course says 10 once a day for 2 weeks.
  // farmRecords relies on these figures for what it takes from the stock.
  return {
    Tamsel: idOf('feeding of calves'),
    ID: '',
    Name: `${animals.length} Animals`,
    Feed: { ...given, Moves: undefined },
    Animals: animals,
    ManagementGroups: [],
    Quantity: 10,
    Course_Every: 1,
    Course_Every_Duration: 'd',
    Course_For: 2,
    Course_For_Duration: 'w',
    Date: utcText(addDays(today, -3)),
    isMedicine: false,
    Medicine: null,
    MedicineQuantity: '',
    Reason: '',
    ReasonId: null,
    DateModified: utcText(addDays(today, -3)),
  }
}

/** What a farmer has in the cupboard and the feed store. */
export function farmRecords(animals: FeedingRecord['Animals'], today: Date): Kinds['farmRecord'][] {
  // Called in the return below, so withQuantities sees the calf starter with its feeding movement
  // already in place.
  const listed = (list: FarmList, records: readonly FarmRecord[]) => records.map((record) => ({ list, record: withQuantities(record) }))
  const store = feeds.map((one) => feed(one, today))
  const course = feeding(store[1]!, animals, today)
  // Position 1 must stay the calf starter. 14 days at 10 make the 140 taken out, and the movement
  // bears the course's Tamsel so that the two can be matched. A new object is made, so the course
  // keeps the feed as it was before.
  store[1] = { ...store[1]!, Moves: [...store[1]!.Moves, { ID: course.Tamsel, by: -140, start: 0 }] }
  return [
    ...listed('Medicines', medicines.map((one) => medicine(one, 'Medicines', today))),
    ...listed('Purchases', purchases.map((one) => medicine(one, 'Purchases', today))),
    ...listed('Feeds', store),
    ...listed('FeedingSchedule', [course]),
  ]
}
