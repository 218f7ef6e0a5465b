// What app and practice say to each other. Field names are the practice's own, also where their spelling varies.
import type { DublinTime, UtcTime, WallTime } from '@/core/dates'
import type { Edits } from '@/core/edits'

/** Every action is one request to this path followed by its name. */
export const actionPath = '/practice/'

/** Culture of a library: "en" for every English, else the whole locale in lower case. */
export type Culture = string

// ---------------------------------------------------------------- answers

/** The mark on everything that the practice says. A page without it comes from somebody else, whatever its status. */
export interface Answer {
  practice: 1
}

export const isAnswer = (body: unknown): body is Answer => typeof body === 'object' && body !== null && (body as Partial<Answer>).practice === 1

/** login: wrong name or password. token: log in again. request: it can't be understood, sending it again won't help. */
export type RefusalReason = 'login' | 'token' | 'forbidden' | 'request' | 'size' | 'busy' | 'server'

/** Comes with an error status: 401 login and token, 403 forbidden, 400 request, 413 size, 429 busy, 5xx server. */
export interface Refusal extends Answer {
  refused: RefusalReason
  message: string
}

/** The practice holds what was sent, durably; sending it again changes nothing. */
export interface Accepted extends Answer {
  accepted: true
}

/** `time` is the moment of the snapshot. Send it back unchanged as `since` to get what changed after it. */
export interface Download extends Answer {
  time: UtcTime
}

export interface Since {
  /** `time` of the last download that was stored completely; null or missing: everything. */
  since?: UtcTime | null
}

// ---------------------------------------------------------------- actions

/** The fields of each request and what comes back. `isBrisvo` goes with every one, the token in the header `Authorization: Bearer ...`. */
export interface Actions {
  LogMeIn: { request: LogMeInRequest; answer: LogMeInAnswer }

  GetTasks: { request: Since; answer: Download & TasksPayload }
  GetClients: { request: Since; answer: Download & ClientsPayload }
  /** The practice's figures on these clients' herds. */
  GetClientData: { request: { clients: string[] }; answer: Download & { ClientData: ClientDataRecord[] } }
  /** `full` brings every live animal of these clients whatever `since` says, so that those it lacks can be removed. */
  GetAnimals: { request: Since & { clients: string[]; full: boolean; culture: Culture }; answer: Download & AnimalsPayload }
  GetAlerts: { request: Since; answer: Download & AlertsPayload }
  /** Libraries unchanged since the date come with empty lists. `cultures` are joined by commas; locale codes are taken too. */
  GetLibrary: { request: Since & { cultures: string }; answer: Download & { Libraries: Libraries } }
  GetBillingLibrary: { request: Since & { cultures: string }; answer: Download & { Libraries: Libraries } }
  GetAbsences: { request: Since; answer: Download & AbsencesPayload }
  /** Without an ID, the user's own branch. */
  GetBranch: { request: { branchID?: string }; answer: Download & { Branch: BranchRecord } }
  GetSolutions: { request: Record<never, never>; answer: Download & ModuleLists }
  /** Sends the last prescription number given out on the device. */
  SyncUserDetails: { request: { prescriptionRev?: number }; answer: Download & { Details: UserDetails } }
  SendSignature: { request: { signature: SignatureRecord }; answer: Accepted }
  SyncCulture: { request: { culture: string }; answer: Accepted }
  /** Texts that the practice has changed, by locale; the app's own stay where there are none. */
  GetResources: { request: Since & { cultures: string }; answer: Download & { Resources: Record<string, Record<string, string>> } }
  /** Whether the name is free. The only GET: its fields stand in the address. The only answer without the practice's mark. */
  CheckUsername: { request: { userId: string; username: string }; answer: boolean }
  /** Ends the log-in whose token comes with it. */
  LogOut: { request: Record<never, never>; answer: Accepted }

  SyncAlerts: { request: User & SyncAlertsRequest; answer: Accepted }
  SyncClients: { request: User & Edited & { clients: { Clients: ClientRecord[] } }; answer: Accepted }
  SyncManagementGroups: { request: User & Edited & { groups: { Groups: GroupRecord[] } }; answer: Accepted }
  AutoSyncAnimal: { request: User & Edited & { animal: AnimalRecord }; answer: Accepted }
  AutoSyncTasks: { request: User & Edited & { tasks: TaskRecord[]; culture: string }; answer: Accepted }
  /** Completed tasks, deleted task IDs, or farm events, each in an envelope. */
  SyncAllCompleted: { request: User & Edited & { taskList: Envelope; offered?: Offered; culture: string }; answer: Accepted }
  ResetSync: { request: User & { taskList: Envelope; practiceID: string; deviceID: string; culture: string; version: string }; answer: Accepted }
  SendEmails: { request: { emails: { Emails: EmailRecord[] } }; answer: Accepted }
  SyncErrors: { request: { errors: Envelope }; answer: Accepted }
  SendBreadcrumbs: { request: User & { telemetry: TelemetryRecord }; answer: Accepted }
  AutoSyncTreatments: { request: User & { treatments: { Treatments: TreatmentDecision[] } }; answer: Accepted }
  /** Needs no token: it also reports why somebody can't log in. */
  CreateFeedbackError: { request: User & { error: ErrorRecord; device: unknown; comments: string }; answer: Accepted }
  /** Multipart: the field "User", then the field "file" with the database. Needs no token either: a broken database can't log in. */
  upload: { request: { User: string; file: Blob }; answer: Accepted }
}

export type Action = keyof Actions
export type ActionRequest<A extends Action> = Actions[A]['request']
export type ActionAnswer<A extends Action> = Actions[A]['answer']

/** The practice takes the user from the token; this field only helps to read a log. */
interface User {
  userID: string
}

/** Records go up whole. */
interface Edited {
  /**
   * What was edited on the device, by the record's ID. The practice takes over these parts alone, each save once: an upload
   * that comes again after a lost answer undoes nobody's newer edit. Without them the whole record counts.
   */
  edits?: Record<string, Edits>
}

/**
 * The completions of a task that went up before, by its ID and as their `DateTimeComplete`. Their answers may have been lost: what
 * comes now replaces them, and is kept beside one that another device has made.
 */
export type Offered = Record<string, string[]>

/** Fields that are percent-encoded once more before the form encoding: all that hold JSON, and free text. */
export const encodedFields: ReadonlySet<string> = new Set([
  'alerts', 'animal', 'clients', 'comments', 'device', 'deviceID', 'edits', 'emails', 'error', 'errors', 'groups', 'offered', 'signature', 'taskList', 'tasks', 'telemetry', 'treatments',
])

// ---------------------------------------------------------------- log-in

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

// ---------------------------------------------------------------- clients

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
  Items: { Type: string; Position: number; Description: string; DeliveredQty: string; BatchNo: string; ExpiryDateParsed: WallTime | null; TreatedQty: string; AnimalCount: number | null }[]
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

// ---------------------------------------------------------------- animals

export interface AnimalsPayload {
  AnimalsList: HoldingEntry[]
  HistoricList: HoldingEntry[]
  /** Animals that have become historic since the date. */
  PreviousHistoricAnimals: { ID: string }[]
  Culture: Culture
}

export interface HoldingEntry {
  ClientID: string
  HoldingID: string
  Animals: AnimalRecord[]
  Summary: HerdSummary | null
  /** `Criteria` is the JSON text of a `GroupRecord`. */
  Groups: { Criteria: string }[]
}

export interface HerdSummary {
  Total: number
  Milking: number
  Dry: number
  Youngstock: number
  Pregnant: number
  AverageSCC: number | null
  AverageYield: number | null
}

export interface AnimalRecord {
  HoldingID: string
  ID: string
  ManagementID: string
  AnimalID: string
  Status: 'Live' | 'Dead' | 'Sold' | 'Unknown'
  Sex: string
  BreedCode: string
  BreedGroup: string
  BreedType?: 'Dairy' | 'Suckler/Beef' | 'Unknown'
  ManagementGroup: string
  DOB: WallTime
  DateIn: WallTime | null
  ReasonDisposal: string
  Colour: string
  /** IDs of management groups, in lower case. */
  Groups: string[]
  /** "0" negative, "1" inconclusive, "2" positive. */
  Johnes: string | null
  /** Does not go up: a corrected animal leaves without it. */
  DateModified?: WallTime
  /** The electronic tag; empty when the animal has none. */
  RFID?: string
  /** The mother's official ID. */
  DamID?: string
  /** The fertility tag, a text in the language of the record. */
  Tag?: string | null
  /** In mm. */
  LastBackFat?: number | null
  LastBackFatDate?: WallTime | null
  BCSStats: BCSStats | null
  HeightWeights: { WeighDate: WallTime; Weight: number; Height: number | null; Stage: string; Note: string; Source: string }[]
  Cleanliness: AreaScore[]
  HairLossAndLesion: AreaScore[]
  RumenFill: AreaScore[]
  Manure: AreaScore[]
  DDS: { Date: WallTime; Foot: string; Score: string; Details: string; ActualSize: string; Comments: string }[]
  /** Milk recordings. */
  ICSCCStats: MilkRecording[]
  LamenessScores: LamenessScore[]
  MobilityScores: { ScoreDate: WallTime; Score: string; Feet: string; FeetList: Limb[]; Source: string }[]
  FertilityStats: FertilityStats | null
  TCMStats: TCMStats | null
  ClinicalExaminations: ClinicalExamination[]
  Treatments: AnimalTreatment[]
  ExDxTxPx: unknown[]
  Labs: AnimalLabResult[]
  Notes: { Date: WallTime; Notes: string; Source: string; DataEntryTypeID: number | null }[]
  /** What the practice has planned for her. */
  TrackedTreatments?: ScheduledTreatment[]
  FinalLactation?: boolean
  DryOffDue?: WallTime | null
  DryOffSCC?: number | null
  SCCCategory?: 'Chronic' | 'NewInfection' | 'Cured' | 'Clear' | null
  FertilityStatus?: string | null
}

export interface DatedScore {
  Date: WallTime
  Score: number
  Variance: number | null
  Source: string
}

export interface BCSStats {
  Scores: DatedScore[]
  AllBackFat: DatedScore[]
  LatestScores: DatedScore[]
  /** In mm, by days in milk. */
  BackFat?: { Score: number; DIM: number }[]
  LastBackFat?: number | null
  Calved?: WallTime | null
  DryOff: WallTime | null
  PredictedCalving: WallTime | null
}

export interface AreaScore {
  Date: WallTime
  Areas: string
  Score: string
  Source: string
}

export interface MilkRecording {
  DateAdded: WallTime
  /** Cell count in thousands. */
  Result: number
  LactationNo: number
  Yield: number
  Butterfat: number
  Protein: number
  Urea: number | null
  Source: string
}

/** Front left and so on; also the key of its text. */
export type Limb = 'FL' | 'FR' | 'BL' | 'BR'

export interface LamenessScore {
  ScoreDate: WallTime
  /** Of who scored. */
  Initials: string
  CowComment: string
  Source: string
  LamenessScoreLimbs: {
    Limb: Limb
    /** The day on which to look at it again. */
    Recheck: WallTime | null
    LamenessAreas: { Name: string; Diagnoses: { Name: string; Score: string }[]; Treatments: string[] }[]
  }[]
}

export interface FertilityStats {
  Calved: WallTime | null
  Heat: WallTime | null
  ServiceDates: WallTime[]
  Services: number
  LastService: WallTime | null
  LastScan: WallTime | null
  DryOff: WallTime | null
  Conception: WallTime | null
  /** "+", "-" or empty. */
  Result: string
  /** At the last scan. */
  DaysPregnant: number
  /** Latest first. `Multiple` has the key of a text for each foetus that was told apart. */
  Scans?: { Date: WallTime; Multiple: string[] }[]
  RecheckRequired: boolean
  LastProtocol: string
  IsRecheckFertilityTag: boolean
  RecheckFertilityTag: string | null
  IgnoringRecheckFertilityTag: string | null
  FertilityEvents: { Date: WallTime; Event: string; BCS: number | null; Details: string; Source: string }[]
}

type TransitionTrouble =
  | 'Twins' | 'DifficultCalving' | 'Abortion' | 'MilkFever' | 'RetainedPlacenta' | 'Metritis' | 'Mastitis' | 'DisplacedAbomasum' | 'ClinicalKetosis' | 'Lameness' | 'DigestiveUpset'

/** A trouble is on record when its `Historic_` field is there. */
export interface TCMStats extends Partial<Record<`Historic_${TransitionTrouble}`, unknown>> {
  Preventions: { Date: WallTime; Name: string; DIM: number | null; Source: string; Historic?: boolean }[]
  Diagnoses: { Date: WallTime; Name: string; DIM: number | null; Source: string }[]
  KetoTable: { Date: WallTime; SampleType: string; Result: number; Threshold: number; DIM: number | null; Source: string }[]
  Lactation: number
  Calved: WallTime | null
  DryOff: WallTime | null
}

export interface ClinicalExamination {
  EventDate: WallTime
  ProtocolList: string[]
  TreatmentList: string[]
  DiagnosesList: string[]
  Temp: number | null
  IsCelcius: boolean | null
  Resp: number | null
  Heart: number | null
  Notes: string
}

export interface AnimalTreatment {
  ID: string
  StartDate: WallTime
  EndDate: WallTime | null
  Treatment: string
  Volume: string
  Route: string
  Recurrances: number | null
  Interval: string
  TreatmentReason: string
  ProtocolName: string
  /** Given as planned; null while nobody said so. */
  Confirmed: boolean | null
  /** Whether it cured; null while nobody said so. */
  Success: boolean | null
  Source: string
}

/** A treatment that the practice has planned for an animal, with what has become of it since. Lists are named by their texts. */
export interface ScheduledTreatment {
  /** The animal's `ID`. */
  AnimalID: string
  TreatmentID: string
  /** The standard product or service; older ones come as a name alone. */
  TreatmentText: { value: string; data: string } | string
  StandardProductID: string
  /** The practice's own product or service. */
  ProdProcCode: string
  ProdProcName: string
  /** Otherwise it is a service. */
  IsProduct: boolean
  /** The day on which it is due, "31/01/2027". */
  StartDate: string
  Volume: number | string
  VolumeType: string
  Route: string
  BatchNo: string
  Expiration: WallTime
  /** In days. */
  WithdrawalMeat: number | string | null
  /** In hours. */
  WithdrawalMilk: number | string | null
  PersonAdministered: string
  /** The order type: "Dispensed", "ToBeDelivered", "Administered" or "Other". */
  Dispensed: string
  /** It was given. */
  confirmed: boolean
}

/** What a vet has said of a scheduled treatment during a visit. */
export interface TrackedTreatmentDTO extends Pick<ScheduledTreatment, 'AnimalID' | 'TreatmentID' | 'Route' | 'Volume' | 'ProdProcName' | 'ProdProcCode' | 'StandardProductID' | 'BatchNo' | 'Expiration' | 'WithdrawalMeat' | 'WithdrawalMilk' | 'Dispensed' | 'IsProduct' | 'PersonAdministered'> {
  TreatmentText: string
  /** The day of the record, not the one on which it was due. */
  StartDate: WallTime
  VolumeType?: { ID: string; Name: string }
  Confirmed: boolean
  /** It was handed over, and charged, before this visit. */
  HasExistingDeliveryNote: boolean
}

/** Stored by the tracker of scheduled treatments. Of several updates of one treatment the last one counts. */
export interface TreatmentTrackerRecord {
  DataEntryID: null
  EventDate: WallTime
  UpdatedTreatments: TrackedTreatmentDTO[]
  ShowValidationMessage: boolean
}

export interface AnimalLabResult {
  DateSubmitted: WallTime
  SampleID: string
  SampleType: string
  TestCategory: string
  TestName: string
  CultureResult: string
  Result: number | null
  ResultText: string
  ExtremeLowRange: number | null
  LowRange: number | null
  HighRange: number | null
  ExtremeHighRange: number | null
}

/** A management group. A deleted one is kept and sent with `Historic`. */
export interface GroupRecord {
  id: string
  name: string
  UserID: string
  DateModified: UtcTime
  Historic: boolean
  [field: string]: unknown
}

// ---------------------------------------------------------------- tasks

/** A task that is gone is named by its number and by its `Brisvo`: the device that made it may not know the number yet. */
export interface TasksPayload {
  Tasks: TaskRecord[]
  DeletedTasks: (number | string)[]
  /** Given to somebody else. */
  ReassignedTasks: (number | string)[]
}

/** A visit, or a farmer's event. What was recorded on it lies beside it and only goes up once it is complete. */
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
  FarmEvents?: ({ ID: string } & Record<string, unknown>)[]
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

// ---------------------------------------------------------------- alerts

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

// ---------------------------------------------------------------- small records of the queues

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

// ---------------------------------------------------------------- libraries

export interface Named {
  ID: string
  Name: string
}

export type Libraries = Record<Culture, Library>

/** One language's lists. A missing section and an empty list both mean "nothing new". */
export interface Library {
  VetQuarvelSupportEmail?: string
  Mobility?: { Comments: Named[] } | null
  Lameness?: { CommonDiagnosis: Named[]; OtherDiagnosis: Named[]; Treatments: Named[]; CowComments: Named[]; LimbComments: Named[] } | null
  /** Of laboratory reports: species, stage or group, system or sample reason, significance. */
  Categories?: { CategoriesOne: Named[]; CategoriesTwo: Named[]; CategoriesThree: Named[]; CategoriesFour: Named[] } | null
  PracticeVets?: { VetDetails: VetRecord[] } | null
  Fertility?: { Ovaries: Named[]; UterusVagina: Named[]; CowComments: Named[]; TreatmentProtocols: Archivable[] } | null
  Billing?: BillingSection | null
  Animal?: { DisposalMethods: Named[] } | null
  HeightsWeights?: { Stages: Named[] } | null
  LabTest?: LabTestSection | null
  Task?: { Types: { ID: number; Name: string }[] } | null
  DorVex?: { DorVexData: ClinicalDiagnosis[] } | null
  Diagnoses?: { Peverel: Named[]; Treatments: Named[]; Diagnoses: Named[]; CalfHealth: Named[] } | null
  DxTx?: { DxTxDiagnosesData: { dxId: string; dxName: string; dorVexId: string | null }[] } | null
  CalfHealth?: { ColostrumPurposeData: Named[]; ColostrumMethodData: Named[] } | null
  Syndrome?: { Syndromes: Named[] } | null
  SyndromicStage?: { SyndromicStages: (Named & { Species: string })[] } | null
  Holding?: { SpeciesHoldingTypes: { Species: string; Name: string; HoldingTypes: (Named & { IsDefault: boolean })[] }[] } | null
}

export interface Archivable extends Named {
  IsArchived: boolean
}

export interface VetRecord {
  UserID: string
  VetID: string
  FullName: string
}

export interface ClinicalDiagnosis {
  dxId: string
  dxName: string
  symptoms: { ID: string; name: string; type: string }[]
}

export interface BillingSection {
  StandardProducts: ProductRecord[]
  StandardProductsActiveSubstances: { StdProductID: string; Name: string }[]
  StandardServices: ServiceRecord[]
  PracticeProducts: PracticeProductRecord[]
  PracticeServices: PracticeServiceRecord[]
  PracticeProductBatches: BatchRecord[]
  StockLocations: Named[]
  StockLocationsBranchLocations: { location: string; stockLocationID: string; branchName: string }[]
  Units: Named[]
  Route: Named[]
  StandardProductPresentations: { StdProductID: string; PresentationID: string; Name: string; TreatmentQuantity: number }[]
  ServiceUnits: Named[]
  StandardProductRouteWithdrawals: RouteWithdrawal[]
  DeliveryNoteServices: ServiceRecord[]
}

export interface ProductRecord {
  productId: string
  itemName: string
  description: string
  /** "S" a product in stock, "P" a service or procedure. */
  stockOrProc: 'S' | 'P'
  physicalUnit: string
  StandardUnitId: string
  withdrawal: string
  /** In days; empty when the product has none of its own. */
  withdrawalMeat: string
  /** In hours. */
  withdrawalMilk: string
}

export interface PracticeProductRecord extends ProductRecord {
  StdProductID: string
  /** Stock codes, joined by commas. */
  code: string
  /** Pack size. */
  physicalNumber: number
  /** The size of one unit, counted in `SaleUnit`. */
  Unit: number
  SaleUnit: string
  AllowPackSale: boolean
  IsBatchless: boolean
  price: number
}

export interface ServiceRecord {
  productId: string
  itemName: string
  stockOrProc: 'P'
}

export interface PracticeServiceRecord extends ServiceRecord {
  StdServiceID: string
  code: string
  price: number
}

export interface BatchRecord {
  keyId: string
  /** One of the stock codes of a practice product. */
  productCode: string
  batchNo: string
  /** "31/12/2027" */
  expiryDate: string
  quantity: number
  location: string
  batchLocationID: string
}

export interface RouteWithdrawal {
  StdProductID: string
  RouteID: string
  Stage: string
  MinDose: number | null
  MaxDose: number | null
  MinDuration: number | null
  MaxDuration: number | null
  TreatingQty: number | null
  TreatingUnit: string
  WithdrawalMeat: string
  WithdrawalMilk: string
  Comment: string
}

export interface LabTestSection {
  SampleReasons: Named[]
  MastitisProtocols: Archivable[]
  DryOffProtocols: Archivable[]
  /** Each is the JSON text of a `LabPackage`. */
  Packages: string[]
  Labs: Named[]
  Protocols: ProtocolGroup[]
  Samples: (Named & { Categories: Named[] })[]
  Categories: (Named & { Tests: Named[] })[]
}

export interface LabPackage extends Named {
  /** IDs of sample type, category and test. */
  Tests: { Sample: string; Category: string; Test: string }[]
  Private: boolean
}

export interface ProtocolGroup extends Named {
  Key: string
  Protocols: ProtocolRecord[]
}

export interface ProtocolRecord extends Archivable {
  Steps: ProtocolStep[]
  WithdrawalMeat: string
  WithdrawalMilk: string
}

export interface ProtocolStep extends Named {
  Days: number
  Hours: number
  StandardProductID?: string
  StandardServiceID?: string
  PracticeProductID?: string
  PracticeServiceID?: string
  Volume: number | null
  Unit: string
  UnitID: string
  Route: string
  RouteID: string
  /** An order type, or null when the protocol leaves it open. */
  Dispensed: string | null
  StepApplicationNo: number
  PackSize: { value: string; data: string } | null
  WithdrawalMeat: string
  WithdrawalMilk: string
  IsCascadeWithdrawal: boolean
}
