/*
 * Maps each kind of screen to the numbers of the libraries it reads, and loads them before the
 * screen opens. The groups are plain lists of numbers, spread into one another and into the table
 * when the module loads, so a group has to stand above those that use it. On opening, outdated
 * lists are emptied first, and their numbers join the request with those of the screen and those
 * in always.
 */
import { staticData as library } from './list'
import { _getStaticData, always } from './load'
import { clearStaleLibraryGlobals } from './lookups'

/**
 * Reaches Treatments directly and the larger screens through treating, so an addition here makes
 * both load more.
 */
const products = [library.StandardProducts_Library, library.PracticeProducts_Library, library.Route]
const services = [library.StandardServices_Library, library.PracticeServices_Library, library.DeliveryNote_Services, library.ServiceUnits]
const stock = [
  library.PracticeProducts_Batches,
  library.Practice_StockLocations,
  library.Practice_StockLocationsBranchLocations,
  library.StandardProducts_Presentations,
]
const protocols = [library.LabTest_Protocols, library.LabTest_MastitisProtocols, library.LabTest_DryOffProtocols]
const treating = [...products, ...services, ...stock, library.StandardProducts_RouteWithdrawals, ...protocols]
/**
 * LabTest_Protocols is in treating as well. Screens that spread both groups name it twice, which
 * does no harm because the request is made from a Set.
 */
const fertility = [
  library.Fertility_Ovaries,
  library.Fertility_UterusVagina,
  library.Fertility_CowComments,
  library.Fertility_TreatmentProtocols,
  library.LabTest_Protocols,
]
const laboratory = [library.LabTest_Packages, library.LabTest_SampleReasons]

/** The libraries that each kind of screen reads. A new screen adds its line. */
export const pageTypes = {
  Animals: [library.Animal_DisposalMethods],
  BeefFertility: [...fertility, ...treating, library.HW_Stages],
  CalfHealth: [library.Diagnoses_CalfHealth, library.CalfHealth_ColostrumPurpose, library.CalfHealth_ColostrumMethod, library.HW_Stages],
  CaseBook: [...treating, library.DorVex_Diagnoses],
  DeliveryNote: [...treating, library.StandardProducts_ActiveSubstances, library.DxTx_Diagnoses, library.Lameness_Treatments],
  DxTx: [...treating, library.DxTx_Diagnoses, library.Diagnoses_Peverel, library.Diagnoses_Treatments],
  FeedStore: [library.StandardProducts_Library, library.Diagnoses_Peverel, library.Diagnoses_Treatments],
  Fertility: [...fertility, ...treating],
  HeightsWeights: [library.HW_Stages],
  HerdVisit: [...fertility, ...treating, library.Mobility_Comments, library.Diagnoses_Diagnoses],
  LabCase: [...laboratory, ...treating],
  LabReport: [library.LabReport_CategoriesOne, library.LabReport_CategoriesTwo, library.LabReport_CategoriesThree, library.LabReport_CategoriesFour],
  Lameness: [
    library.Lameness_CommonDiagnosis,
    library.Lameness_OtherDiagnosis,
    library.Lameness_Treatments,
    library.Lameness_CowComments,
    library.Lameness_LimbComments,
  ],
  MedicineCupboard: [library.StandardProducts_Library],
  Mobility: [library.Mobility_Comments],
  Syndromic: [library.SyndromicSurveillance_Stages, library.SyndromicSurveillance_Syndromes, library.SpeciesHoldingTypes],
  Treatments: [...products, library.Diagnoses_Peverel, library.Diagnoses_Treatments],
  Udder: [...laboratory, ...treating, library.Diagnoses_Peverel, library.Diagnoses_Treatments],
} satisfies Record<string, readonly number[]>

/**
 * Since the table is checked with satisfies and not given a type, its keys stay literal, and a
 * screen without a line there is refused by the type check.
 */
export type PageType = keyof typeof pageTypes

/** Has a screen's libraries ready before it shows, in their newest copy and in the language on screen. */
export async function applyDatabaseDataForPage(pageType: PageType, again = false): Promise<void> {
  // Has to run before the request is put together, which needs its result. It empties outdated
  // lists of other screens too: with Route filled and outdated, opening Mobility asks for
  // Mobility_Comments, Route and those in always. An outdated list that held nothing isn't
  // returned, and waits for a screen that names it.
  const renewed = clearStaleLibraryGlobals()
  await _getStaticData([...new Set([...always, ...pageTypes[pageType], ...renewed])], again)
}
