/** `ID` is the queue row's, so that a repeated request is known. */
export interface EmailRecord {
  ID: string
  /** Of the visit that it is about. */
  refID: string | null
  /** The recipients, joined by ";". Without any, the document is only published. */
  emails: string
  subject: string
  /** PDF files as data URLs. */
  attachment: string | string[] | null
  clientID: string | null
  userID: string
  /** Also goes to the client's inbox in the farm edition. */
  sendToClient: boolean
  notes: string
  reportType: string | string[]
  /** JSON of the record behind the document. */
  payloadData: string | null
  /** The document that came with an alert goes along. */
  incOriginal: boolean
  isBrisvo: boolean
  secondaryAttachment: string | null
  sendDeliveryNote: boolean
  sendAdviceScript: boolean
}

export interface ErrorRecord {
  ID: string
  Name: string
  Message: string
  Stack: string
  EventDate: string
}

export interface TelemetryRecord extends Record<string, unknown> {
  User: string
  Device: string
  DeviceSize: string
  Breadcrumbs: { ID: string; Name: string; Params: string; Date: string }[]
}

/** A treatment of a treatment list with the farmer's decision. The last one for a treatment counts. */
export interface TreatmentDecision extends Record<string, unknown> {
  TreatmentID: string
}
