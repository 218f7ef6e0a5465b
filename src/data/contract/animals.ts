import type { WallTime } from '@/core/dates'
import type { Limb } from '@/static/limbs'
import type { Culture } from './answers'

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
  /** Null, as the rest, where only the cells were counted. */
  Yield: number | null
  Butterfat: number | null
  Protein: number | null
  Urea: number | null
  Source: string
}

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
  | 'Twins'
  | 'DifficultCalving'
  | 'Abortion'
  | 'MilkFever'
  | 'RetainedPlacenta'
  | 'Metritis'
  | 'Mastitis'
  | 'DisplacedAbomasum'
  | 'ClinicalKetosis'
  | 'Lameness'
  | 'DigestiveUpset'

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
export interface TrackedTreatmentDTO extends
  Pick<
    ScheduledTreatment,
    | 'AnimalID'
    | 'TreatmentID'
    | 'Route'
    | 'Volume'
    | 'ProdProcName'
    | 'ProdProcCode'
    | 'StandardProductID'
    | 'BatchNo'
    | 'Expiration'
    | 'WithdrawalMeat'
    | 'WithdrawalMilk'
    | 'Dispensed'
    | 'IsProduct'
    | 'PersonAdministered'
  >
{
  TreatmentText: string
  /** The day of the record, not the one on which it was due. */
  StartDate: WallTime
  VolumeType?: { ID: string; Name: string }
  Confirmed: boolean
  /** It was handed over, and charged, before this visit. */
  HasExistingDeliveryNote: boolean
}

/** What a farmer has said of a treatment that was due: that it was given, or whether it has worked. */
export interface TreatmentAnswer {
  /** In upper case. */
  AnimalID: string
  /** Of the `AnimalTreatment`. */
  TreamentID: string
  Task: 'Treatment' | 'Outcome'
  Value: boolean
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
