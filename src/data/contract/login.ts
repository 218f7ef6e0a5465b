import type { DublinTime, UtcTime } from '@/core/dates'
import type { Named } from '@/core/values'
import type { AlertsPayload } from './alerts'
import type { AnimalsPayload } from './animals'
import type { Download } from './answers'
import type { ClientsPayload } from './clients'
import type { MedicineCupboardPayload } from './farm'
import type { Libraries } from './libraries'
import type { TasksPayload } from './tasks'

export interface LogMeInRequest {
  username: string
  password: string
  culture: string
  /** Null or missing dates: everything. Each is a `time` that the practice gave. */
  lastSyncDate?: UtcTime | null
  lastGetTasksDate?: UtcTime | null
  lastGetClientsDate?: UtcTime | null
  lastGetAlertsDate?: UtcTime | null
  lastGetLibraryDate?: UtcTime | null
  lastGetBillingLibraryDate?: UtcTime | null
  signatureModified?: DublinTime | null
}

export const userType = { Vet: 0, SupportStaff: 1, Farmer: 2 } as const
export type UserType = (typeof userType)[keyof typeof userType]

export interface LogMeInAnswer extends Download, ModuleLists {
  token: string
  payload: LoginPayload
}

export interface ModuleLists {
  /** Module numbers switched off for the user. */
  Solutions: number[]
  /** Module numbers that the user may use. */
  AccessibleSolutions: number[]
}

export interface LoginPayload extends UserDetails {
  UserID: string
  Username: string
  FullName: string
  UserType: UserType
  /** Where the practice reads the copies of what clients get. */
  OfficeEmails?: string
  BranchID: string
  PracticeID: string
  OfficialVetID: string
  MyBranch: BranchRecord
  /** An image; empty when there is none, or none newer than the date sent. */
  Signature: string
  SignatureModified: DublinTime | null
  MyClients: ClientsPayload
  /** The animals of the clients visited soon. */
  MyAnimals: AnimalsPayload
  MyTasks: TasksPayload
  MyAlerts: AlertsPayload
  /** Only farmers have one. */
  MedicineCupboard: MedicineCupboardPayload | null
  MyMultiLanguageLibrary: Libraries
  MyMultiLanguageBillingLibrary: Libraries
}

export interface UserDetails {
  PrescriptionPrefix: string
  /** The device goes on after this number, or after its own last one if that is higher. No other device of the user's gets near it. */
  PrescriptionRev: number
  SubAccountRequired: boolean
  MapUnchargedTreatments: boolean
  SameProductAsBranch: boolean
  Territories: Named[]
}

export interface SignatureRecord {
  Signature: string
  SignatureModified: DublinTime
  Title: string
}

export interface BranchRecord {
  ID: string
  Name: string
  Branch: string | null
  Line1: string
  Line2: string
  Line3: string
  County: string
  Postcode: string
  Telephone: string
  Telephone2: string
  /** A base64 image without its data address. */
  Logo: string
  PracticeContactEmail: string
  BranchLocationID: string
  BranchLocationName: string
}
