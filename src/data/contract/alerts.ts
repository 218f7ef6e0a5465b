import type { UtcTime } from '@/core/dates'

export interface AlertsPayload {
  Alerts: AlertRecord[]
  RedundantAlerts: { ID: string }[]
}

export interface AlertRecord extends Record<string, unknown> {
  ID: string
  UserID: string
  VetID: string
  VetName: string
  ClientID: string
  ClientName: string
  HoldingID: string
  HoldingName: string
  Title: string
  Description: string
  Date: UtcTime
  /** Kind of herd alert; the cell-count alert has one of its own. */
  AlertID: string
  IsAlert: boolean
  IsLabResult: boolean
  IsOpportunity: boolean
  IsPrescription: boolean
  IsTreatment: boolean
  IsDocument: boolean
  IsArchive: boolean
  IsDeleted: boolean
  IsComplete: boolean
  CompletedDate: UtcTime | null
  Read: boolean
  DateModified: UtcTime
  /** A base64 picture of the report. */
  Image?: string
  /** Treatments of a treatment list, or the cell counts of a cell-count alert. */
  Data: unknown
}

export interface SyncAlertsRequest {
  /** A root view model whose `Alerts` hold the changed alerts, without title, description and date. */
  alerts: { Alerts: { Alerts: Partial<AlertRecord>[] } }
  lastUpdateDate: string | null
  practiceID: string
  deviceID: string
  lastGetTasksDate: string | null
  lastGetClientsDate: string | null
  lastGetAlertsDate: string | null
}
