import type { WallTime } from '@/core/dates'
import type { Copied, FarmCourse, MastitisFields, MedicineRecord } from '@/data/contract/farm'

/** One medicine that a farmer has given to one animal. */
export interface TreatedAnimal extends MastitisFields, FarmCourse {
  /** The line's own ID: by it, what it took from the cupboard is found again. */
  TID: string
  PK: string
  /** The animal; `emptyGuid` for one that is known by its typed number alone. */
  UID: string
  ID: string
  ManagementID: string
  /** The product in the practice's library. */
  TreatmentID: string
  TreatmentName: string
  BatchNo: string
  Expiration: string
  Quantity: ''
  Dosage: number | string
  Unit: string
  UnitId: string | null
  Administer: string
  Reason: string
  ReasonId: string | null
  Route: string
  RouteId: string | null
  Treatment: null
  /** Preventative or treatment. */
  TreatmentMode?: 'P' | 'T' | null
  /** "YYYY-MM-DDTHH:mm" */
  TreatmentDate: string
  Withdrawal: string
  /** In days. */
  WithdrawalMeat: string | number
  /** In hours. */
  WithdrawalMilk: string | number
  Comment: string
  /** The record in the cupboard from which it was taken. */
  MedicineID: string
  Medicines: []
  Name: string
  Label: string
}

/** What a farmer has given on an event: as a rule to one animal. */
export interface FarmTreatments {
  EventDate: WallTime
  TreatedAnimals: TreatedAnimal[]
  /** What counts: lists, reports and the practice read these. */
  TreatedAnimalResults: TreatedAnimal[]
  /** Copies, which tell nothing of the stock. */
  ChosenProducts: (Partial<Copied<MedicineRecord>> & { MedicineID: string })[]
}
