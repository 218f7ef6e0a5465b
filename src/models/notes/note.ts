import { computed } from 'vue'
import { dayStart, utcText, type UtcTime, type WallTime } from '@/core/dates'
import { keyIn, newGuid, upper } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import { groupBy, rounded, type Named } from '@/core/values'
import { serviceUnitsJSON, stdProductsJSON, unitsJSON, type LookupPair } from '@/data/libraries/lookups'
import { getPracticeProductName, getProductName, getUnitName, keyify, keyifyProducts, type ProductChoice } from '../treatments/names'
import type { ActivityItem } from './activity'
import type { DN_Prescription } from './prescriptions'

import { isOfLine } from '@/data/noteKeys'

export { isDelivered } from '@/data/noteKeys'

// A delivery note is plain data that nobody changes in place: every edit gives another note, whose lines are the same objects
// where nothing has changed. What is stored, shown and written follows from comparing the two.

/** The quantity of each application, by record, protocol or treatment, and step. */
export type TreatMap = Readonly<Record<string, Readonly<Record<string, Readonly<Record<string, { readonly quantity: number }>>>>>>

/** What was added by hand is charged once, also when somebody says later which animals got it. */
export interface Allotted {
  /** How much of it has its animals. */
  readonly Allotted: number
  /** The records that say so. */
  readonly AllottedBy: readonly string[]
}

/** A quantity of one product from one batch that leaves the practice in one way. */
export interface DN_Product extends Allotted {
  readonly ID: string
  readonly MigrationNo: number
  /** Of its group on the note. */
  readonly Position: number
  readonly CreatedDate: UtcTime
  /** Added by hand: it stays without applications. */
  readonly Manual: boolean
  readonly Product: ProductChoice
  readonly Location: string | null
  readonly StockLocationID: string | null
  /** The key of the batch in stock. */
  readonly Stock: string | null
  readonly BatchNo: string
  /** Its batch comes from a record. One that somebody has typed on the line holds for all that stands on it. */
  readonly IsBatchRecorded: boolean
  readonly Expiration: WallTime
  /** Charged in whole packs. */
  readonly ChargeByPack: boolean
  readonly IsStandardMap: boolean
  /** Of syndromic surveillance. */
  readonly CaseID: string
  readonly AnimalTreatMap: TreatMap
  readonly Units: Named | null
  readonly PracticeProduct: ProductChoice
  readonly DeliveredQuantity: number | null
  readonly AutoDeliveredQuantity: number
  /** What the client is charged for, the same in all lines of a group. */
  readonly GroupDeliveredQuantity: number | null
  /** The same as it was worked out last: as long as both are equal, nobody has typed another one. */
  readonly AutoFullPackGroupDeliveredQuantity: number
  readonly DeliveredUnits: Named | null
  readonly Dispensed: string | null
  readonly ChildPrescription: string | null
  readonly PackSize: LookupPair | null
  readonly Description: string
  readonly Advice: string
  /** The records whose applications it holds. */
  readonly DataEntries: readonly string[]
}

/** A record's part of a service: how much in all, and each application that has a place of its own. */
export type ServiceMap = Readonly<Record<string, { readonly quantity: number; readonly [protocol: string]: unknown }>>

/** Of what the recording of a form consists, such as trimming a number of feet. */
export interface SubService {
  /** The group in which it stands. */
  readonly Service: Named
  readonly ChildService: Named | null
  readonly Quantity: number
}

export interface DN_SubService extends SubService {
  readonly ID: string
  /** Of its service. */
  readonly ParentID: string
  readonly AnimalServiceMap: Readonly<Record<string, { readonly quantity: number }>>
}

/** Work that the practice charges for: a procedure, the recording of a form, or a service added by hand. */
export interface DN_Service extends Allotted {
  readonly ID: string
  readonly Position: number
  readonly AnimalServiceMap: ServiceMap
  readonly Manual: boolean
  readonly IsProcedure: boolean
  /** The number of a form stands for having recorded it. */
  readonly Service: { readonly data: string | number; readonly value: string } | null
  readonly CaseID: string
  readonly DataEntries: readonly string[]
  readonly Advice: string
  readonly Quantity: number | string
  readonly AutoQuantity: number | string
  readonly Units: Named | null
  /** Deleted by the user. It stays, or the next record would bring it back. */
  readonly IsHidden: boolean
  readonly SubServices: readonly DN_SubService[]
}

export interface DN_ClinicalNote {
  readonly ID: string
  readonly Note: string
  /** The client reads it too. */
  readonly ClientNote: boolean
  readonly Position: number
}

export interface ConsentResponse {
  readonly HasCascadeWithdrawalConsent: boolean
  readonly HasServiceConsent: boolean
  readonly IsOver18: boolean
  readonly HasOwnersConsent: boolean
}

export interface Header {
  readonly MigrationNo: number
  /** As it was worked out: nobody has changed it. */
  readonly Auto: boolean
  readonly ProcessMode: string
  /** Null while it is neither finalised nor a draft that somebody looked at. */
  readonly IsFinalised: boolean | null
  readonly PrescriptionNo: string | null
  readonly RedundantPrescriptionNos: readonly string[]
  readonly SubAccount: string | null
  readonly PracticeNotes: string
  readonly ClientNotes: string
  readonly VetSignature: string | null
  readonly ClientSignature: string | null
  readonly VetSignatureImage: string | null
  readonly ClientSignatureImage: string | null
  /** The note says something else than what the client has signed. */
  readonly IsChangedSinceSigned: boolean
  readonly DeliveryNoteReportPdf: string
  readonly PrescriptionPdf: string
  readonly MedicineBookPdf: string
  readonly IsDeliveryNoteReportSent: boolean
  readonly IsPrescriptionSent: boolean
  readonly IsMedicineBookSent: boolean
  readonly IsConsentFormSent: boolean
  /** Records with a procedure, or an off-licence use, to which the client has to consent; and those to which he has. */
  readonly ServiceConsentDataEntries: readonly string[]
  readonly CascadeWithdrawalDataEntries: readonly string[]
  readonly ServiceConsentDataEntriesConfirmed: readonly string[]
  readonly CascadeWithdrawalDataEntriesConfirmed: readonly string[]
  readonly ConsentResponse: ConsentResponse
  readonly NeverConsent: boolean
  readonly DefaultLocation: string | null
  readonly DefaultStockLocationID: string | null
  /** Records whose lines could not be worked out yet. */
  readonly Stale: readonly string[]
}

export interface Note {
  readonly header: Header
  readonly Products: readonly DN_Product[]
  readonly Services: readonly DN_Service[]
  readonly ClinicalNotes: readonly DN_ClinicalNote[]
  readonly ActivityItems: readonly ActivityItem[]
  /** In France. */
  readonly Prescriptions: readonly DN_Prescription[]
}

const newHeader: Header = {
  MigrationNo: 5,
  Auto: true,
  ProcessMode: '',
  IsFinalised: null,
  PrescriptionNo: null,
  RedundantPrescriptionNos: [],
  SubAccount: null,
  PracticeNotes: '',
  ClientNotes: '',
  VetSignature: null,
  ClientSignature: null,
  VetSignatureImage: null,
  ClientSignatureImage: null,
  IsChangedSinceSigned: false,
  DeliveryNoteReportPdf: '',
  PrescriptionPdf: '',
  MedicineBookPdf: '',
  IsDeliveryNoteReportSent: false,
  IsPrescriptionSent: false,
  IsMedicineBookSent: false,
  IsConsentFormSent: false,
  ServiceConsentDataEntries: [],
  CascadeWithdrawalDataEntries: [],
  ServiceConsentDataEntriesConfirmed: [],
  CascadeWithdrawalDataEntriesConfirmed: [],
  ConsentResponse: { HasCascadeWithdrawalConsent: false, HasServiceConsent: false, IsOver18: false, HasOwnersConsent: false },
  NeverConsent: false,
  DefaultLocation: null,
  DefaultStockLocationID: null,
  Stale: [],
}

export const newNote = (header: Partial<Header> = {}): Note => ({
  header: { ...newHeader, ...header },
  Products: [],
  Services: [],
  ClinicalNotes: [],
  ActivityItems: [],
  Prescriptions: [],
})

export const newProduct = (fields: Partial<DN_Product> = {}): DN_Product => ({
  ID: newGuid(),
  MigrationNo: 2,
  Position: 0,
  CreatedDate: utcText(),
  Manual: false,
  Product: null,
  Location: null,
  StockLocationID: null,
  Stock: null,
  BatchNo: '',
  IsBatchRecorded: false,
  Expiration: '',
  ChargeByPack: false,
  IsStandardMap: false,
  CaseID: '',
  AnimalTreatMap: {},
  Units: null,
  PracticeProduct: null,
  DeliveredQuantity: null,
  AutoDeliveredQuantity: 0,
  GroupDeliveredQuantity: null,
  AutoFullPackGroupDeliveredQuantity: 0,
  Allotted: 0,
  AllottedBy: [],
  DeliveredUnits: null,
  Dispensed: null,
  ChildPrescription: null,
  PackSize: null,
  Description: '',
  Advice: '',
  DataEntries: [],
  ...fields,
})

export const newService = (fields: Partial<DN_Service> = {}): DN_Service => ({
  ID: newGuid(),
  Position: 0,
  AnimalServiceMap: {},
  Manual: false,
  IsProcedure: false,
  Service: null,
  CaseID: '',
  DataEntries: [],
  Advice: '',
  Quantity: '',
  AutoQuantity: '',
  Allotted: 0,
  AllottedBy: [],
  Units: null,
  IsHidden: false,
  SubServices: [],
  ...fields,
})

// ---------------------------------------------------------------- quantities

export const sum = (numbers: readonly (number | string | null | undefined)[]): number =>
  rounded(numbers.reduce<number>((all, one) => all + (Number(one) || 0), 0))

/** What a line holds of a record, or of a protocol or a step in it. */
export const partIn = <Part>(map: Readonly<Record<string, Part>>, id: string): Part | undefined => map[keyIn(map, id)]

export const quantityOf = ({ AnimalTreatMap }: Pick<DN_Product, 'AnimalTreatMap'>): number =>
  sum(Object.values(AnimalTreatMap).flatMap((entry) => Object.values(entry).flatMap((protocol) => Object.values(protocol).map(({ quantity }) => quantity))))

/** Where something new is put. */
export const nextPosition = ({ Products, Services, ClinicalNotes }: Pick<Note, 'Products' | 'Services' | 'ClinicalNotes'>): number =>
  Math.max(0, ...Products.map(({ Position }) => Position), ...Services.map(({ Position }) => Position), ...ClinicalNotes.map(({ Position }) => Position)) + 1

// ---------------------------------------------------------------- groups

type Grouped = Pick<DN_Product, 'IsStandardMap' | 'Product' | 'PracticeProduct' | 'BatchNo' | 'Expiration' | 'PackSize' | 'Units' | 'CaseID'>

/** Keys have names in them. Once the lists have others, as in another language, lines of one row would get different keys. */
const keys = computed(() => {
  void [stdProductsJSON, unitsJSON, serviceUnitsJSON].map(({ value }) => value)
  return new WeakMap<object, string>()
})

/** Lines with the same key are one row on the note: they differ only in how the product left the practice. */
export function getGroupKey(line: Grouped): string {
  const known = keys.value.get(line)
  if (known !== undefined) return known
  const { IsStandardMap, Product, PracticeProduct, BatchNo, Expiration, PackSize, Units, CaseID } = line
  const key = keyify(
    IsStandardMap,
    keyifyProducts(Product, PracticeProduct),
    BatchNo,
    dayStart(Expiration) ?? '',
    PackSize?.data ?? '',
    getUnitName(Units),
    CaseID,
  )
  keys.value.set(line, key)
  return key
}

export const productName = ({ Product, PracticeProduct }: Pick<DN_Product, 'Product' | 'PracticeProduct'>, texts: Texts = res): string =>
  PracticeProduct ? getPracticeProductName(PracticeProduct, undefined, texts) : getProductName(Product, undefined, texts)

/** What a note shows as one row: a product of one batch, however it left the practice. */
export interface Group {
  key: string
  lines: readonly DN_Product[]
  name: string
  batch: string
  expiry: WallTime
  unit: string
  /** By order type. */
  quantities: Readonly<Record<string, number>>
  /** The numbers of other prescriptions from which some of it comes. */
  prescription: string
  /** Of all applications. */
  total: number
  /** What the client is charged for. */
  delivered: number
  advice: string
  position: number
}

export const inGroups = (lines: readonly DN_Product[]): Map<string, DN_Product[]> => groupBy(lines, getGroupKey)

/** How many rows the note shows. */
export const countRows = ({ Products, Services, ClinicalNotes }: Pick<Note, 'Products' | 'Services' | 'ClinicalNotes'>): number =>
  inGroups(Products).size + Services.filter(({ IsHidden }) => !IsHidden).length + ClinicalNotes.length

/** The rows of products, in the order in which they first stand on the note. Tables, documents, checks and labels read these. */
export const groupsOf = ({ Products }: Pick<Note, 'Products'>, texts: Texts = res): Group[] =>
  [...inGroups(Products)].map(([key, lines]) => groupOf(key, lines, texts)).sort((one, other) => one.position - other.position)

function groupOf(key: string, lines: readonly DN_Product[], texts: Texts): Group {
  const first = lines[0]!
  const quantities: Record<string, number> = {}
  for (const line of lines) quantities[line.Dispensed ?? ''] = sum([quantities[line.Dispensed ?? ''], quantityOf(line)])
  const prescription = [...new Set(lines.flatMap(({ Dispensed, ChildPrescription }) => (Dispensed === 'Other' && ChildPrescription) || []))].join(', ')
  return {
    key,
    lines,
    prescription,
    name: productName(first, texts),
    batch: first.BatchNo,
    expiry: first.Expiration,
    unit: getUnitName(first.Units, '', texts),
    quantities,
    total: sum(Object.values(quantities)),
    delivered: sum([first.GroupDeliveredQuantity ?? 0]),
    advice: first.Advice,
    position: first.Position,
  }
}

/**
 * Whether the vet has used it up. What the animals of a herd visit got there stands on the note as dispensed: `herdVisit` has
 * the IDs of their records.
 */
export const isUsed = ({ Dispensed }: Pick<DN_Product, 'Dispensed'>, one: { entry: string; protocol: string }, herdVisit: ReadonlySet<string>): boolean =>
  Dispensed === 'Administered' || (Dispensed === 'Dispensed' && isOfLine(one) && herdVisit.has(upper(one.entry)))

/** What is charged and wasn't used up: it has a label, and becomes a purchase of the farmer's. */
export function leftAtFarm({ delivered, lines }: Pick<Group, 'delivered' | 'lines'>, herdVisit: ReadonlySet<string>): number {
  const used = lines.flatMap((line) =>
    Object.entries(line.AnimalTreatMap).flatMap(([entry, protocols]) =>
      Object.entries(protocols).flatMap(([protocol, steps]) =>
        isUsed(line, { entry, protocol }, herdVisit) ? Object.values(steps).map(({ quantity }) => quantity) : []
      )
    )
  )
  return Math.max(0, sum([delivered, -sum(used)]))
}

/** The line that holds an application: its batch and name are what the client is charged for. */
export function lineOf(
  { Products }: Pick<Note, 'Products'>,
  { entry, protocol, step }: { entry: string; protocol: string; step: string },
): DN_Product | undefined {
  return Products.find(({ AnimalTreatMap }) => {
    const part = partIn(AnimalTreatMap, entry)
    const steps = part && partIn(part, protocol)
    return steps && partIn(steps, step)
  })
}
