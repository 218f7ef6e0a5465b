// The libraries as the screens read them. Each is a ref: a screen follows when a library is renewed or the language
// changes. Nothing is parsed or derived until somebody reads it.
import { computed, customRef, shallowRef, type Ref } from 'vue'
import { RecordError } from '@/core/errors'
import { sameId, upper } from '@/core/ids'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import type { Named } from '@/core/values'
import { country } from '@/static/countries'
import { ownProtocolGroups } from '@/static/protocols'
import type { ProtocolGroup, ProtocolStep, RouteWithdrawal } from '../contract/libraries'
import { read } from '../store'
import { Static, Users_Static } from '../tables'
import { libraries, libraryNames, staticData, type ItemOf, type LibraryName, type Naming } from './list'

/** An entry of a type-ahead: its text, and the ID that it stands for. */
export interface LookupPair {
  value: string
  data: string
}

/** By ID in upper case. Of two with the same ID the later one counts. */
const byId = <Item>(items: readonly Item[], id: (item: Item) => string): ReadonlyMap<string, Item> => new Map(items.map((item) => [upper(id(item)), item]))

const fieldOf = (entry: unknown, field: string): unknown => (entry as Readonly<Record<string, unknown>>)[field]

/** A damaged one is empty until the practice has sent it again. For that, the database has to stumble over it too. */
function entriesIn<Item>(library: string): readonly Item[] {
  try {
    return JSON.parse(library) as Item[]
  } catch (failure) {
    RecordError(failure)
    for (const { name } of [Static, Users_Static]) void read(`SELECT count(json(Data)) FROM ${name}`).catch(RecordError)
    return []
  }
}

class Held<Item> {
  private content: string | readonly Item[] = []
  private readonly cleared = shallowRef(false)

  constructor(private readonly naming: Naming) {}

  /** The copy read last. What is derived stands on it, so that names stay known until a newer copy is read. */
  readonly last = customRef<readonly Item[]>((track, trigger) => ({
    get: () => {
      track()
      if (typeof this.content === 'string') this.content = entriesIn(this.content)
      return this.content
    },
    set: (items) => {
      this.content = items
      trigger()
    },
  }))

  readonly list = computed<readonly Item[]>({ get: () => (this.cleared.value ? [] : this.last.value), set: (items) => this.put(items) })

  readonly byId = computed(() => byId(this.last.value, (item) => String(fieldOf(item, this.naming.id ?? 'ID'))))

  /** Entries within entries. */
  private readonly inner = computed(() => {
    const { inner } = this.naming
    return byId(inner ? this.last.value.flatMap((item) => (fieldOf(item, inner) ?? []) as readonly Named[]) : [], ({ ID }) => ID)
  })

  /** Told an ID in upper case. */
  nameOf(id: string): string | undefined {
    const entry = this.byId.value.get(id)
    return entry === undefined ? this.inner.value.get(id)?.Name : String(fieldOf(entry, this.naming.name ?? 'Name') ?? '')
  }

  idOf(name: string): string | undefined {
    return [...this.byId.value.keys()].find((id) => this.nameOf(id)?.trim() === name.trim())
  }

  /** Takes the entries, or their JSON as it is stored. */
  put(content: string | readonly Item[]): void {
    this.cleared.value = false
    this.last.value = content as readonly Item[]
  }

  clear(): void {
    this.cleared.value = true
  }

  isEmpty(): boolean {
    return this.cleared.value || !this.content.length || this.content === '[]'
  }
}

const held = Object.fromEntries(libraryNames.map((name) => [name, new Held(libraries[name].named || {})])) as unknown as {
  readonly [Name in LibraryName]: Held<ItemOf<Name>>
}
const nameOf = new Map(libraryNames.map((name) => [staticData[name], name]))

/** What a library calls an entry, by its ID in upper case. */
export const nameInMemory = (library: LibraryName, id: string): string | undefined => held[library].nameOf(id)

/** For records that have an entry's name alone. */
export const idInMemory = (library: LibraryName, name: string): string | undefined => held[library].idOf(name)

/** Libraries of which the database holds a newer copy than the memory. */
export const staleLibraries = new Set<LibraryName>()

/** Puts a library into memory: its entries, or their JSON. */
export function mapLibrary(id: number, library: string | readonly unknown[]): void {
  const name = nameOf.get(id)
  if (!name) return
  ;(held[name] as Held<unknown>).put(library)
  staleLibraries.delete(name)
}

/** Those that still have to be read from the database. */
export const removeRedundantStaticData = (ids: readonly number[]): number[] => ids.filter((id) => nameOf.has(id) && held[nameOf.get(id)!].isEmpty())

/** Grows whenever the practice's products are to be read anew. */
export let practiceProductVersion = 0

function clear(names: Iterable<LibraryName>): number[] {
  const known = [...names].filter((name) => !held[name].isEmpty())
  for (const name of names) {
    if (name === 'PracticeProducts_Library') practiceProductVersion++
    held[name].clear()
  }
  return known.map((name) => staticData[name])
}

/** Empties the lists that have a newer copy. Gives the numbers of those that held something. */
export function clearStaleLibraryGlobals(): number[] {
  const known = clear(staleLibraries)
  staleLibraries.clear()
  return known
}

/** Forgets everything, names too: it belongs to another language or another user. */
export function forgetLibraries(): number[] {
  const known = clear(libraryNames)
  for (const name of libraryNames) (held[name] as Held<unknown>).put([])
  staleLibraries.clear()
  return known
}

// ---------------------------------------------------------------- the lists

export const lamenessCommonDiagnosisJson = held.Lameness_CommonDiagnosis.list
export const lamenessOtherDiagnosisJson = held.Lameness_OtherDiagnosis.list
export const lamenessTreatmentsJson = held.Lameness_Treatments.list
export const lamenessCowCommentsJson = held.Lameness_CowComments.list
export const lamenessLimbCommentsJson = held.Lameness_LimbComments.list
export const mobilityCommentsJson = held.Mobility_Comments.list
export const categoriesOneJSON = held.LabReport_CategoriesOne.list
export const categoriesTwoJSON = held.LabReport_CategoriesTwo.list
export const categoriesThreeJSON = held.LabReport_CategoriesThree.list
export const categoriesFourJSON = held.LabReport_CategoriesFour.list
export const ovariesJSON = held.Fertility_Ovaries.list
export const uterusVaginaJSON = held.Fertility_UterusVagina.list
export const treatmentProtocolsJSON = held.Fertility_TreatmentProtocols.list
export const fertilityCommentsJSON = held.Fertility_CowComments.list
export const productsJSON = held.ProductsServices_Library.list
export const stdProductsJSON = held.StandardProducts_Library.list
export const stdServicesJSON = held.StandardServices_Library.list
export const practiceProductsJSON = held.PracticeProducts_Library.list
export const practiceServicesJSON = held.PracticeServices_Library.list
export const deliveryNoteServicesJSON = held.DeliveryNote_Services.list
export const practiceBatchesJSON = held.PracticeProducts_Batches.list
export const stockLocationsJSON = held.Practice_StockLocations.list
export const stockLocationsBranchLocationsJSON = held.Practice_StockLocationsBranchLocations.list
export const stdProductsPresentationsJSON = held.StandardProducts_Presentations.list
export const stdProductsActiveSubstanceJSON = held.StandardProducts_ActiveSubstances.list
export const unitsJSON = held.Units.list
export const serviceUnitsJSON = held.ServiceUnits.list
export const routeJSON = held.Route.list
export const reasonForDisposalJSON = held.Animal_DisposalMethods.list
export const hwStages = held.HW_Stages.list
export const taskTypesLookup = held.Task_Types.list
export const DorVexDxJSON = held.DorVex_Diagnoses.list
export const DorVexSymptomsJSON = held.DorVex_Symptoms.list
export const DxTxDiagnosisJSON = held.DxTx_Diagnoses.list
export const calfHealthDxJSON = held.Diagnoses_CalfHealth.list
export const calfHealthColostrumPurposeJSON = held.CalfHealth_ColostrumPurpose.list
export const calfHealthColostrumMethodJSON = held.CalfHealth_ColostrumMethod.list
export const labTestReasons = held.LabTest_SampleReasons.list
export const labTestMastitisProtocols = held.LabTest_MastitisProtocols.list
export const labTestDryOffProtocols = held.LabTest_DryOffProtocols.list
export const labTestPackages = held.LabTest_Packages.list
export const labTestLabs = held.LabTest_Labs.list
export const sampleTypesJSON = held.LabTest_Samples.list
export const labTestsJSON = held.LabTest_Categories.list
export const syndromicAnimalStagesJSON = held.SyndromicSurveillance_Stages.list
export const syndromesJSON = held.SyndromicSurveillance_Syndromes.list
export const speciesHoldingTypesJSON = held.SpeciesHoldingTypes.list

export const treatDiagnosesA = held.Diagnoses_Peverel.list
export const treatDiagnosesB = held.Diagnoses_Treatments.list
/** One practice has a list of its own; a setting of the build says which. */
export const treatDiagnoses = computed(() => {
  const practice = import.meta.env.VITE_OWN_DIAGNOSES as string | undefined
  return (practice && sameId(practice, session.currentPractice) ? treatDiagnosesA : treatDiagnosesB).value
})

export const diagnosisOnlyJSON = computed(() => ({ Diagnosis: held.Diagnoses_Diagnoses.list.value }))

// ---------------------------------------------------------------- what is derived

const pairsById = (pairs: Ref<readonly LookupPair[]>) => computed(() => byId(pairs.value, (pair) => pair.data))

const pairOf = ({ itemName, productId }: { itemName: string; productId: string }): LookupPair => ({ value: itemName, data: productId })

function catalogue<Item extends { productId: string; itemName: string }>({ last, byId: items }: Held<Item>) {
  // Newest first: the practice adds products at the end.
  const lookup = computed(() => last.value.map(pairOf).reverse())
  return [items, lookup, pairsById(lookup)] as const
}

export const [stdProductsJSONUpperMap, stdProductsLookup, stdProductsLookupUpperMap] = catalogue(held.StandardProducts_Library)
export const [stdServicesJSONUpperMap, stdServicesLookup, stdServicesLookupUpperMap] = catalogue(held.StandardServices_Library)
export const [practiceProductsJSONUpperMap, practiceProductsLookup, practiceProductsLookupUpperMap] = catalogue(held.PracticeProducts_Library)
export const [practiceServicesJSONUpperMap, practiceServicesLookup, practiceServicesLookupUpperMap] = catalogue(held.PracticeServices_Library)
const deliveryNoteServicesLookup = computed(() => held.DeliveryNote_Services.last.value.map(pairOf))

/** The procedures of practices without a list of their own. */
export const sharedServicesLookup = computed(() => (country().hasNoteServices ? deliveryNoteServicesLookup : stdServicesLookup).value)

export const routeJSONUpperMap = held.Route.byId

export const _dxLookup = computed(() => held.DxTx_Diagnoses.last.value.map(({ dxId, dxName }): LookupPair => ({ value: dxName, data: dxId })))
export const _dxLookupUpperMap = pairsById(_dxLookup)

/** By product, then by route. */
export const stdProductRouteWithdrawalsJSONUpperMap = computed(() => {
  const products = new Map<string, Map<string, RouteWithdrawal[]>>()
  for (const row of held.StandardProducts_RouteWithdrawals.list.value) {
    const [product, route] = [upper(row.StdProductID), upper(row.RouteID)]
    const routes = products.get(product) ?? new Map<string, RouteWithdrawal[]>()
    const rows = routes.get(route) ?? []
    rows.push(row)
    products.set(product, routes.set(route, rows))
  }
  return products
})

const unfilled = { BN: '', Exp: '', ChildPrescription: '', Administer: '' }

/** A step of the library. What it lacks is filled when its protocol is applied to an animal. */
export type LibraryStep = ProtocolStep & typeof unfilled
type WithSteps = Omit<ProtocolGroup, 'Protocols'> & { Protocols: (Omit<ProtocolGroup['Protocols'][number], 'Steps'> & { Steps: LibraryStep[] })[] }

const withSteps = <Protocol extends { Steps: readonly ProtocolStep[] }>(protocol: Protocol) => ({
  ...protocol,
  Steps: protocol.Steps.map((step): LibraryStep => ({ ...step, ...unfilled })),
})

/** Those that users have written themselves, in the group to which they belong. */
const ownProtocols = computed((): WithSteps[] => {
  const { Mastitis, DryOff } = ownProtocolGroups
  const lists = [
    { ID: Mastitis, Name: res.Mastitis, listed: labTestMastitisProtocols.value },
    { ID: DryOff, Name: res.DryOff, listed: labTestDryOffProtocols.value },
  ]
  return lists.map(({ ID, Name, listed }) => ({
    ID,
    Name,
    Key: '',
    Protocols: listed.flatMap(({ Steps, ...protocol }) => (Steps ? withSteps({ ...protocol, Steps, WithdrawalMeat: '', WithdrawalMilk: '' }) : [])),
  }))
})

export const labTestProtocols = computed((): WithSteps[] => {
  const groups = held.LabTest_Protocols.list.value
  const known = new Set(groups.flatMap(({ Protocols }) => Protocols.map(({ ID }) => upper(ID))))
  const own = ownProtocols.value.map((group) => ({ ...group, Protocols: group.Protocols.filter(({ ID }) => !known.has(upper(ID))) })).filter(({ Protocols }) =>
    Protocols.length
  )
  const ownOf = (id: string): WithSteps['Protocols'] => own.find(({ ID }) => sameId(ID, id))?.Protocols ?? []
  return [
    ...groups.map((group) => ({ ...group, Protocols: [...group.Protocols.map(withSteps), ...ownOf(group.ID)] })),
    ...own.filter(({ ID }) => !groups.some((group) => sameId(group.ID, ID))),
  ]
})
