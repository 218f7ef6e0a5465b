import type { Named } from '@/core/values'
import type { Culture } from './answers'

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
  /** Only of steps that were added on a device: those of one hour stand in this order. */
  AppCreatedDate?: string
}
