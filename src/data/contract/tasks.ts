import type { WallTime } from '@/core/dates'
import type { Named } from '@/core/values'
import type { ErrorRecord } from './queues'

/** A task that is gone is named by its number and by its `Brisvo`: the device that made it may not know the number yet. */
export interface TasksPayload {
  Tasks: TaskRecord[]
  DeletedTasks: (number | string)[]
  /** Given to somebody else. */
  ReassignedTasks: (number | string)[]
  /** The names of all copies that the practice has of these tasks, by their IDs: their answers may have been lost. */
  Copies?: Record<string, string[]>
}

/**
 * A visit, or a farmer's event. What was recorded on it lies beside it and only goes up once it is complete. Of an open one the office
 * changes the fields that `decided` lists in `worker/visits.ts`, where a new one joins them; all others stay as the device has them.
 */
export interface TaskFields {
  /** A number once the practice knows the task, until then the device's own ID. */
  ID: number | string
  /** The device's own ID, kept for good. */
  Brisvo: string
  UserID: string
  ClientID: string
  ClientName: string
  ClientAddress: string
  HoldingID: string
  HoldingName: string
  HoldingIDs: string[]
  /** The client's sub-account to which it is charged. */
  SubAccount?: Named | null
  Title: string
  /** ID of a task type. */
  Type: number
  Notes: string
  Location: string
  /** Empty for a task that was never planned for a day. */
  ScheduledStartDate: WallTime
  /** The due date counts instead of the planned start. */
  Unscheduled: boolean
  OverdueDateTime: WallTime | null
  /** 1 minutes, 2 hours, 3 or 4 days. */
  DurationType: number | string
  DurationValue: number | string
  FlexabilityType: string
  FlexabilityValue: string
  /** Arrival and departure; empty until then. */
  ActualStartDate: WallTime
  ActualFinishDate: WallTime
  Complete: boolean
  DateTimeComplete: WallTime | null
  /** Set by the practice once it holds the completed task. */
  SyncDate: WallTime | null
  /** The practice took the completed task and has not sent it back yet. */
  IsServerCompletePending: boolean
  CreatedByUserID: string
  CreatedByUserName: string
  DateCreated: WallTime | null
  DateModified: WallTime
  IsReported: boolean
  PrescriptionSent: boolean
  /** Also make a farm event of it for the client. */
  FarmEvent: boolean
  ManagementGroup: unknown
  /** Changed since the practice last accepted it. */
  Dirty: boolean
}

/** The practice reads these fields; everything else is kept and given back as it came. */
export interface TaskRecord extends Partial<Omit<TaskFields, 'ScheduledStartDate'>>, Record<string, unknown> {
  ID: number | string
  Brisvo: string
  UserID: string
  ClientID: string
  Title: string
  /** An unscheduled task may have only `OverdueDateTime`. */
  ScheduledStartDate: WallTime | null
  Complete: boolean
  /** Goes up with what was recorded. */
  DeliveryNotes?: DeliveryNoteRecord | null
}

export type NoteLine = { ID: string } & Record<string, unknown>

/** What a visit delivered and what is to be charged, with all its lines. */
export interface DeliveryNoteRecord extends Record<string, unknown> {
  /** False for a draft: the practice charges nothing by it. */
  IsFinalised: boolean
  Products: NoteLine[]
  Services: NoteLine[]
  ClinicalNotes: NoteLine[]
  ActivityManager?: { ActivityItems: NoteLine[] }
  /** Of a French practice. */
  Prescriptions?: NoteLine[]
}

/** What a form recorded on one animal of a task. */
export interface DataEntryRecord {
  ID: string
  /** One of `DataEntryFormTypes`. */
  DataEntryType: number
  /** The form's record as JSON. */
  Payload: string
  DateTimeStamp: WallTime
  /** The animal is one of the client's. */
  Known: boolean
  /** The animal's official number. */
  Name: string
  /** The animal's record; the empty ID for one that isn't known. */
  UID: string
}

/** The root view model with only the lists filled that are to go up. */
export interface Envelope extends Record<string, unknown> {
  UserID?: string
  Tasks?: TaskRecord[]
  DeletedTasks?: (number | string)[]
  Errors?: Omit<ErrorRecord, 'Stack'>[]
  FarmEvents?: FarmEventRecord[]
}

/** What a vet puts into a client's calendar. The practice makes the repeats and sends the alerts. */
export interface FarmEventRecord {
  ID: string
  DateModified: WallTime
  Name: string
  Description: string
  /** One of `farmEventTypesJSON`. */
  Type: number
  Start: WallTime
  Finish: WallTime
  ClientID: string
  ClientName: string
  /** Where the client is alerted. */
  ClientPhone: string
  ClientEmail: string
  HoldingID: string
  HoldingName: string
  Repeat: boolean
  /** Every how many units: "1" to "25". */
  RecurrenceType: string
  /** "1" days, "2" weeks, "3" months, "4" years. */
  RecurrenceIncrement: string
  /** The last day of the repeats. */
  Expiration: WallTime
  Alert: boolean
  /** "1" minutes, "2" hours, "3" days. */
  AlertType: string
  AlertIncrement: number
  AlertClient: boolean
  SMSMethod: boolean
  EmailMethod: boolean
}

export interface AbsencesPayload {
  Absences: AbsenceRecord[]
  DeletedAbsences: AbsenceRecord[]
}

export interface AbsenceRecord {
  Id: string
  Name: string
  DateTimeStart: WallTime
  DateTimeEnd: WallTime
  DateModified: WallTime
}
