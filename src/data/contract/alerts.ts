import type { UtcTime, WallTime } from '@/core/dates'
import type { Edits } from '@/core/edits'
import type { Xlation } from '@/core/texts'

export interface AlertsPayload {
  Alerts: ReceivedAlert[]
  RedundantAlerts: { ID: string }[]
}

/** An item of the inbox: what the practice, a laboratory or milk recording has sent to a user. */
export interface AlertRecord {
  ID: string
  /** Whose it is. */
  UserID: string
  VetID: string
  VetName: string
  ClientID: string
  ClientName: string
  ClientPhone: string
  ClientEmail: string
  HoldingID: string
  HoldingName: string
  PracticeID: string
  PracticeName: string
  Title: string
  /** One of our texts, which is the title in the language on screen. */
  TitleKeyValue: string
  Description: string
  /** The same in words that can be translated. */
  DescriptionXlation: Xlation | null
  Date: UtcTime
  Link: string
  /** Kind of herd alert; the cell-count alert has one of its own. */
  AlertID: string
  IsAlert: boolean
  IsLabResult: boolean
  IsOpportunity: boolean
  IsPrescription: boolean
  IsTreatment: boolean
  IsDocument: boolean
  /** Its picture lies on the device. */
  HasImage: boolean
  /** Which picture of a laboratory's report it is, and which one it was when the item was completed. */
  ImageLocation: string
  CompletedImageLocation: string
  LabResultGroupID: string
  /** IDs: species, stage or group, system or sample reason, significance. */
  CategoryOne: string
  CategoryTwo: string
  CategoryThree: string
  CategoryFour: string
  CategoriesChanged: boolean
  /** Rejected: out of this user's inbox. */
  IsArchive: boolean
  /** Out of everybody's. */
  IsDeleted: boolean
  IsReported: boolean
  IsComplete: boolean
  CompletedDate: UtcTime | '' | null
  /** Completed here while a new report was on its way. */
  IsReopenedWithNewReport: boolean
  IsClientContacted: boolean
  Read: boolean
  PrescriptionID: string
  /** Joined by ";". */
  EmailPrescriptionAddresses: string
  EmailPrescription: boolean
  PublishPrescription: boolean
  PrescriptionSubject: string
  PrescriptionBody: string
  /** The strokes on the pad, and the picture that they make. */
  Signature: string
  SignatureImage: string
  DateModified: UtcTime
}

/** How the practice sends it. */
export interface ReceivedAlert extends Partial<AlertRecord> {
  ID: string
  /** A base64 picture of the report. */
  Image?: string
  /** Treatments of a treatment list, or the cell counts of a cell-count alert. */
  Data?: unknown
}

/** A treatment that the practice asks a farmer for. */
export interface AskedTreatment {
  TreatmentID: string
  AnimalUID: string
  AnimalID: string
  ManagementID: string
  Date: WallTime
  Name: string
  Dosage: string
  Route: string
  Admin: string
  Reason: string
  Withdrawal: string
  Comment: string
  Confirmed: boolean
  Rejected: boolean
  RejectedReason: string
  /** Given in another way than it was asked for. */
  Edited: boolean
  WithdrawalMilk: string | number | null
  WithdrawalMeat: string | number | null
  IsPreventative: boolean | null
  Quantity: number | string | null
  ReasonID: string | null
  RouteID: string | null
  UnitID: string | null
  UnitName: string | null
  StandardProductID: string | null
  /** What the farmer has recorded instead. */
  EditPayload: unknown
  BatchNo: string | null
  Expiration: string | null
}

/** A cell-count alert: the latest milk recording beside the one before. */
export interface CellCounts {
  Threshold: number
  ICSCCs: {
    ID: string
    ManagementID: string
    AnimalID: string
    MilkID: string
    LastDate: string | null
    LastResult: number | null
    PreviousDate: string | null
    PreviousResult: number | null
    LastDryOffDate: string | null
  }[]
}

export interface SyncAlertsRequest {
  edits: Record<string, Edits>
  /** A root view model whose `Alerts` hold the changed alerts, without title, description and date. */
  alerts: { Alerts: { Alerts: Partial<AlertRecord>[] } }
  lastUpdateDate: string | null
  practiceID: string
  deviceID: string
  lastGetTasksDate: string | null
  lastGetClientsDate: string | null
  lastGetAlertsDate: string | null
}
