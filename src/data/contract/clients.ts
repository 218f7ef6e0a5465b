import type { WallTime } from '@/core/dates'
import type { Named } from '@/core/values'

export interface ClientsPayload {
  Clients: ClientRecord[]
  /** Clients that left the practice. */
  DeletedClients: string[]
}

/** Passwords never come down. Going up, an empty one means unchanged. */
export interface ClientRecord {
  ID: string
  UserID: string
  PMSClientID: string
  Forename: string
  Surname: string
  Zone: string
  Address: AddressRecord
  Phone: string
  Email: string
  Holdings: HoldingRecord[]
  AnimalReferences: Named[]
  Animals: number
  LastGetAnimals?: WallTime | null
  Favourite: boolean
  Username: string
  ResetPassword?: boolean
  Password?: string
  ConfirmedPassword?: string
  Terms: boolean
  CIS: boolean
  NMR: boolean
  QMMS: boolean
  Signature: string | null
  SignatureImage: string | null
  VWP: number
  SCC_Threshold: number
  AGP: number
  /** What happened on the farm lately. Comes down. */
  Events: { Date: WallTime; Type: string; Name: string }[]
  /** The last visits. `Type` is the key of a text. Comes down. */
  Tasks?: { Date: WallTime; Type: string; Name: string; Vet: string; DataEntries: number }[]
  /** Numbers of the client's own modules. */
  Solutions: number[]
  /** Comes down. */
  DeliveryNotes: ClientDeliveryNote[]
  DateModified: WallTime
  Dirty?: boolean
  Data?: HerdData | null
}

export interface AddressRecord {
  Line1: string
  Line2: string
  Line3: string
  Postcode: string
  County: string
  Country: string
  Latitude: string | number
  Longitude: string | number
}

export interface HoldingRecord {
  ID: string
  Name: string
  Animals: number
  VWP: number
  /** These two come down and don't go up. */
  TargetGrowthRate?: TargetGrowthRate | null
  Bulls?: string[]
  IsSelected: boolean
  /** "Cattle", "Sheep" and so on. */
  Species: string
  Area: string
  Number: string
  CustomerID: string
  BusinessID: string
  /** ID of a holding type. */
  Type: string
  Address: AddressRecord
  Sloc: string
  CTS_UserID: string
  CTS_Password?: string
  CTS_ConfirmedPassword?: string
}

/** Target weights in kg by age in days. */
export interface TargetGrowthRate {
  Birth: number
  Day180: number
  Day270: number
  Day450: number
  Day730: number
  Adult: number
}

export interface ClientDeliveryNote {
  DeliveryNoteID: string
  DateCreated: WallTime
  TaskDate: WallTime
  Task: string
  TaskType: string
  VetName: string
  Items: {
    Type: string
    Position: number
    Description: string
    DeliveredQty: string
    BatchNo: string
    ExpiryDateParsed: WallTime | null
    TreatedQty: string
    AnimalCount: number | null
  }[]
  /** Base64 documents. */
  MedicineBookPDF?: string
  ConsentFormPDF?: string
  PrescriptionPDF?: string
  DeliveryNotePDF?: string
}

export interface ClientDataRecord {
  ClientID: string
  HoldingID: string
  Data: HerdData
  DateModified: WallTime
}

export interface HerdData {
  LatestSCC: { Captured: WallTime; Result: number }[]
  SCCRanges: { Captured: WallTime; Criteria: string; Value: number }[]
  Chronics: { Captured: WallTime; Result: number }[]
  Pathogens: { Pathogen: string; Value: number }[]
  MastitisCasesPer100CowsLastYear: number
  Tubes: { LactatingTubes: number; DryCowTubes: number; TeatSealant: number }
}
