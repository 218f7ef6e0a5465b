import type { UtcTime } from '@/core/dates'

/** What has changed a quantity in stock, under the ID of its cause: a treatment, a purchase, a feeding, or a number that was typed. What a dose takes has its own in each record: "<dose>/<record>". */
export interface Move {
  ID: string
  /** What it adds to the quantity: less than 0 for what was taken out. */
  by: number
  /** What it adds to the quantity with which everything began. */
  start: number
  /** When it was changed last, in milliseconds: of two copies, the later one counts. Older devices don't say. */
  at?: number
}

/** What lies in a farm's medicine cupboard or feed store. */
export interface FarmRecord {
  /** Given by the device that made it. `getID` tells which of both IDs is the key. */
  Tamsel: string
  ID: string
  DateModified: UtcTime
  /** Of one that has left: the key of the record that has taken over all that has happened to it. */
  PartOf?: string
}

/** The quantities are the sums of the moves: nobody writes them. */
export interface StockRecord extends FarmRecord {
  Name: string
  BatchNo: string
  Quantity: number
  StartQuantity: number
  /** The unit's name in the language in which it was chosen. */
  Unit: string
  UnitId: string | null
  Place: string
  Moves: readonly Move[]
}

/** Quarters, score and milk of a cow that is treated for mastitis. */
export interface MastitisFields {
  MastitisLF: boolean
  MastitisRF: boolean
  MastitisLH: boolean
  MastitisRH: boolean
  MastitisScore: string
  MastitisMilk: string
  MastitisMode: boolean
}

/** How often a medicine is given, and for how long. */
export interface FarmCourse {
  Course: boolean
  Course_Every: number | string
  /** 1: minutes, 2: hours, 4: days */
  Course_Every_Duration: number | string
  Course_For: number | string
  /** 1: hours, 2: days, 4: weeks */
  Course_For_Duration: number | string
}

/** As other records hold it: it tells what was chosen, and nothing of the stock. */
export type Copied<T extends StockRecord> = Omit<T, 'Moves'> & { Moves?: undefined }

export interface MedicineRecord extends StockRecord, MastitisFields, FarmCourse {
  /** Of the purchase from which it came: by it, the practice knows that the farmer has seen it. */
  PurchaseID: string
  /** The product in the practice's library. */
  UID: string
  /** The month, as it stands on the bottle: "MM/YY". */
  Expiration: string
  /** Its last day as "DD/MM/YYYY". */
  ExpHolder: string
  /** What one animal gets as a rule, and who gives it. */
  Dosage: string | number
  Administer: string
  DosageText: string
  Withdrawal: string
  /** In days. */
  WithdrawalMeat: string | number
  /** In hours. */
  WithdrawalMilk: string | number
  IsStdProduct: boolean
  TransactionDate: UtcTime | ''
  Reason: string
  Route: string
  TreatmentDate: string
}

export interface FeedRecord extends StockRecord {
  Expiration: UtcTime | ''
  /** On which it came. */
  Date: UtcTime | ''
  /** A premix, with a medicine in it. */
  isMedicine: boolean
  Medicine: string
  /** The medicine's product in the practice's library. */
  MedicineID: string
  /** Of the medicine, in the feed's unit. */
  MedicineQuantity: number | string
}

/** The lists of a farm's stores, as they travel. What has left one stays known in another one. */
export interface MedicineCupboardPayload {
  Medicines: MedicineRecord[]
  DisposedMedicines: MedicineRecord[]
  DeletedMedicines: MedicineRecord[]
  /** All that wait for the farmer, whatever else is only news. */
  Purchases: MedicineRecord[]
}

export interface FeedStorePayload {
  Feeds: FeedRecord[]
  DisposedFeeds: FeedRecord[]
  DeletedFeeds: FeedRecord[]
  FeedingSchedule: FeedingRecord[]
  DeletedFeedings: FeedingRecord[]
}

/** What some animals and groups get of a feed, from a day on, every so often for so long. */
export interface FeedingRecord extends FarmRecord {
  Name: string
  Feed: Copied<FeedRecord> | null
  Animals: { ID: string; AnimalID: string; ManagementID: string }[]
  ManagementGroups: { id: string; name: string; total: number | ''; animals: string[] }[]
  /** Each time, for all of them together. */
  Quantity: number | string
  Course_Every: number | string
  Course_Every_Duration: 'm' | 'h' | 'd'
  Course_For: number | string
  Course_For_Duration: 'h' | 'd' | 'w'
  Date: UtcTime | ''
  isMedicine: boolean
  Medicine: Copied<MedicineRecord> | null
  MedicineQuantity: number | string
  Reason: string
  ReasonId: string | null
  // For others, worked out from the rest.
  /** What one animal gets of both, each time and over the whole course. */
  PortionQty?: number
  DurationQty?: number
  PortionMedQty?: number
  DurationMedQty?: number
  /** How many times, which may be a fraction, and what all of them take from the stores. */
  Recurrance?: number
  TotalQuantity?: number
  TotalMedicineQuantity?: number
  FeedersCount?: number
  /** Of the last time. */
  EndDate?: UtcTime | ''
}
