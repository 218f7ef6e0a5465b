import type { Named } from '@/core/values'
import type { Archivable, LabPackage, Library, ProductRecord, ProtocolStep } from '../contract/libraries'

export interface Naming {
  id?: string
  name?: string
  /** Under this key, entries hold others, which records name too. */
  inner?: string
  /** Several entries have one ID: all their names count, "Sulfadoxine, Trimethoprim". */
  isShared?: true
}

/** One of the lists that the practice keeps in each language: products, diagnoses, comments ... */
export interface StaticLibrary<Item = unknown> {
  /** Its number in the database, which never changes. */
  id: number
  /** The same for every user of the device. */
  shared: boolean
  /** Finds the list in what the practice sent. */
  from(payload: Library): readonly Item[] | null | undefined
  /** Takes effect as soon as it is stored, and not with the next screen. */
  atOnce?: boolean
  /** How its entries are named, where that isn't by `ID` and `Name`; false where they have no names. */
  named?: Naming | false
  /** Users add entries of their own. They stay until the practice has them here itself. */
  listed?(payload: Library): readonly Named[] | null | undefined
}

/** What a user has added to a library. */
export type Own<Item> = Item & { IsOwn?: true }

/** A protocol to choose. One of a user's own has its steps here: the practice doesn't know it yet. */
export type ListedProtocol = Own<Archivable & { Steps?: ProtocolStep[] }>

type Source<Item> = StaticLibrary<Item>['from']

const shared = <Item>(id: number, from: Source<Item>): StaticLibrary<Item> => ({ id, shared: true, from })
const user = <Item>(id: number, from: Source<Item>, options?: Pick<StaticLibrary, 'atOnce' | 'listed' | 'named'>): StaticLibrary<Item> => ({
  id,
  shared: false,
  from,
  ...options,
})

const withSteps = ({ LabTest }: Library): Named[] | undefined => LabTest?.Protocols?.flatMap(({ Protocols }) => Protocols)
const packages = ({ LabTest }: Library): LabPackage[] | undefined => LabTest?.Packages?.map((text) => JSON.parse(text) as LabPackage)

const items = { named: { id: 'productId', name: 'itemName' } }
const diagnoses = { named: { id: 'dxId', name: 'dxName' } }
const nameless = { named: false } as const

/** The practice no longer sends it; an older database may hold it. */
const former = (): null => null

/**
 * Every library, for storing, updating and looking up. Nothing is parsed until a screen reads it. A new one is a line here, and one in
 * lookups.ts that gives it its name for the screens.
 */
export const libraries = {
  Lameness_CommonDiagnosis: shared(0, ({ Lameness }) => Lameness?.CommonDiagnosis),
  Lameness_OtherDiagnosis: shared(1, ({ Lameness }) => Lameness?.OtherDiagnosis),
  Lameness_Treatments: shared(2, ({ Lameness }) => Lameness?.Treatments),
  LabReport_CategoriesOne: shared(3, ({ Categories }) => Categories?.CategoriesOne),
  LabReport_CategoriesTwo: shared(4, ({ Categories }) => Categories?.CategoriesTwo),
  LabReport_CategoriesThree: shared(5, ({ Categories }) => Categories?.CategoriesThree),
  LabReport_CategoriesFour: shared(6, ({ Categories }) => Categories?.CategoriesFour),
  Fertility_Ovaries: shared(7, ({ Fertility }) => Fertility?.Ovaries),
  Fertility_UterusVagina: shared(8, ({ Fertility }) => Fertility?.UterusVagina),
  Fertility_TreatmentProtocols: user(9, ({ Fertility }) => Fertility?.TreatmentProtocols),
  Fertility_CowComments: shared(10, ({ Fertility }) => Fertility?.CowComments),
  ProductsServices_Library: user<ProductRecord>(11, former, nameless),
  StandardProducts_Library: user(12, ({ Billing }) => Billing?.StandardProducts, items),
  StandardServices_Library: user(13, ({ Billing }) => Billing?.StandardServices, items),
  Animal_DisposalMethods: shared(14, ({ Animal }) => Animal?.DisposalMethods),
  HW_Stages: shared(15, ({ HeightsWeights }) => HeightsWeights?.Stages),
  Units: shared(16, ({ Billing }) => Billing?.Units),
  Route: shared(17, ({ Billing }) => Billing?.Route),
  PracticeProducts_Library: user(18, ({ Billing }) => Billing?.PracticeProducts, items),
  PracticeServices_Library: user(19, ({ Billing }) => Billing?.PracticeServices, items),
  PracticeProducts_Batches: user(20, ({ Billing }) => Billing?.PracticeProductBatches, nameless),
  Practice_StockLocations: user(21, ({ Billing }) => Billing?.StockLocations),
  LabTest_SampleReasons: shared(22, ({ LabTest }) => LabTest?.SampleReasons),
  LabTest_MastitisProtocols: user<ListedProtocol>(23, ({ LabTest }) => LabTest?.MastitisProtocols, { listed: withSteps }),
  Task_Types: user(24, ({ Task }) => Task?.Types, { atOnce: true }),
  DorVex_Diagnoses: user(25, ({ DorVex }) => DorVex?.DorVexData, diagnoses),
  DorVex_Symptoms: user(26, former, nameless),
  LabTest_Packages: user<Own<LabPackage>>(27, packages, { listed: packages }),
  LabTest_Labs: user(28, ({ LabTest }) => LabTest?.Labs),
  LabTest_Protocols: user(29, ({ LabTest }) => LabTest?.Protocols, { named: { inner: 'Protocols' } }),
  Lameness_CowComments: shared(30, ({ Lameness }) => Lameness?.CowComments),
  Lameness_LimbComments: shared(31, ({ Lameness }) => Lameness?.LimbComments),
  Mobility_Comments: shared(32, ({ Mobility }) => Mobility?.Comments),
  Diagnoses_Peverel: shared(33, ({ Diagnoses }) => Diagnoses?.Peverel),
  Diagnoses_Treatments: shared(34, ({ Diagnoses }) => Diagnoses?.Treatments),
  Diagnoses_Diagnoses: shared(35, ({ Diagnoses }) => Diagnoses?.Diagnoses),
  LabTest_Samples: user(36, ({ LabTest }) => LabTest?.Samples),
  LabTest_Categories: user(37, ({ LabTest }) => LabTest?.Categories, { named: { inner: 'Tests' } }),
  LabTest_DryOffProtocols: user<ListedProtocol>(38, ({ LabTest }) => LabTest?.DryOffProtocols, { listed: withSteps }),
  StandardProducts_Presentations: user(39, ({ Billing }) => Billing?.StandardProductPresentations, { named: { id: 'PresentationID' } }),
  DxTx_Diagnoses: user(40, ({ DxTx }) => DxTx?.DxTxDiagnosesData, diagnoses),
  ServiceUnits: shared(41, ({ Billing }) => Billing?.ServiceUnits),
  StandardProducts_RouteWithdrawals: user(42, ({ Billing }) => Billing?.StandardProductRouteWithdrawals, nameless),
  DeliveryNote_Services: user(43, ({ Billing }) => Billing?.DeliveryNoteServices, items),
  Diagnoses_CalfHealth: user(44, ({ Diagnoses }) => Diagnoses?.CalfHealth),
  CalfHealth_ColostrumPurpose: user(45, ({ CalfHealth }) => CalfHealth?.ColostrumPurposeData),
  CalfHealth_ColostrumMethod: user(46, ({ CalfHealth }) => CalfHealth?.ColostrumMethodData),
  SyndromicSurveillance_Stages: user(47, ({ SyndromicStage }) => SyndromicStage?.SyndromicStages),
  SyndromicSurveillance_Syndromes: user(48, ({ Syndrome }) => Syndrome?.Syndromes),
  SpeciesHoldingTypes: user(49, ({ Holding }) => Holding?.SpeciesHoldingTypes, { named: { id: 'Species', inner: 'HoldingTypes' } }),
  Practice_StockLocationsBranchLocations: user(50, ({ Billing }) => Billing?.StockLocationsBranchLocations, nameless),
  StandardProducts_ActiveSubstances: user(51, ({ Billing }) => Billing?.StandardProductsActiveSubstances, {
    named: { id: 'StdProductID', isShared: true },
  }),
}

export type LibraryName = keyof typeof libraries
export type ItemOf<Name extends LibraryName> = (typeof libraries)[Name] extends StaticLibrary<infer Item> ? Item : never

export const libraryNames = Object.keys(libraries) as LibraryName[]

/** The libraries' numbers. */
export const staticData = Object.fromEntries(libraryNames.map((name) => [name, libraries[name].id])) as Readonly<Record<LibraryName, number>>
