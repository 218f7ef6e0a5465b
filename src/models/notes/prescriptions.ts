import { readDate, utcText, type UtcTime, type WallTime } from '@/core/dates'
import { emptyGuid, newGuid, upper } from '@/core/ids'
import { load } from '@/core/model'
import { compare, groupBy, type Named } from '@/core/values'
import type { LookupPair } from '@/data/libraries/lookups'
import { getTreatmentFakeProtocolID, keyOfService } from '@/data/noteKeys'
import { getCourseStringFromDxTx, type Course } from '../treatments/course'
import { getProductId, getRouteName, getUnitName, type ProductChoice } from '../treatments/names'
import { applicationsOf, type Application, type StoredLine, type Treating } from '../treatments/treating'
import { productName, sum, type DN_Product, type Note } from './note'
import type { PrescriptionLine } from './printed'

// In France, whoever is treated alike leaves with one prescription, however many they are.

export interface Procedure extends LookupPair {
  readonly Quantity: number
  readonly IsConsentRequired: boolean
}

/** All that a prescription says of one application. */
export interface FrenchPrescriptionKey {
  readonly Advice: string
  readonly PackSize: LookupPair | null
  readonly Dispensed: string | null
  readonly ChildPrescription: string
  readonly Product: ProductChoice
  readonly PracticeProduct: ProductChoice
  readonly Units: Named | null
  /** Of a treatment whose course isn't cut into steps. */
  readonly Course: (Course & { readonly Course: boolean }) | null
  readonly Quantity: number
  readonly Route: Named | null
  /** Counted from the start of the day: who was treated in the evening is treated like the others. */
  readonly MidnightApplicationTime: UtcTime | null
  readonly ProductId: string
  readonly LastCourseDate: UtcTime | null
  /** In hours. Null forbids the milk. */
  readonly WithdrawalMilk: number | null
  /** In days. Null forbids the meat. */
  readonly WithdrawalMeat: number | null
  readonly Diagnoses: readonly LookupPair[]
  readonly Procedures: readonly Procedure[]
}

/** An animal on a prescription, as it was then. */
export type AnimalInfo = Readonly<
  Pick<Treating, 'ID' | 'UID' | 'ManagementID' | 'DataEntryType' | 'IsBulk'> & { DataType: string; Diagnoses: readonly LookupPair[] | null }
>

/** Whose a record is, by what only hers have in common. Unknown animals are one for each record. */
export const whose = ({ UID, ID, IsBulk }: AnimalInfo, record: string): string => (IsBulk ? record : `${upper(UID)} ${ID}`)

export interface DN_Prescription {
  readonly ID: string
  /** The records of its animals. */
  readonly DataEntries: readonly string[]
  readonly AnimalInfoMap: Readonly<Record<string, AnimalInfo>>
  readonly PrescriptionNo: string
  readonly KeySet: readonly FrenchPrescriptionKey[]
  /** The signed document. With it, the prescription is final. */
  readonly Pdf: string
  readonly SelfSigned: boolean
  readonly Urgent: boolean
  /** What the document says, for the practice. */
  readonly Lines: readonly PrescriptionLine[] | null
  /** As it was last written on the document: from then on, somebody may have seen the number. */
  readonly AnimalText: string
  readonly RenewalProhibited: boolean
}

export const newPrescription = (fields: Partial<DN_Prescription> = {}): DN_Prescription => ({
  ID: newGuid(),
  DataEntries: [],
  AnimalInfoMap: {},
  PrescriptionNo: '',
  KeySet: [],
  Pdf: '',
  SelfSigned: false,
  Urgent: false,
  Lines: null,
  AnimalText: '',
  RenewalProhibited: true,
  ...fields,
})

const blankKey: FrenchPrescriptionKey = {
  Advice: '',
  PackSize: null,
  Dispensed: null,
  ChildPrescription: '',
  Product: null,
  PracticeProduct: null,
  Units: null,
  Course: null,
  Quantity: 0,
  Route: null,
  MidnightApplicationTime: null,
  ProductId: '',
  LastCourseDate: null,
  WithdrawalMilk: null,
  WithdrawalMeat: null,
  Diagnoses: [],
  Procedures: [],
}

export function readPrescription(stored: object): DN_Prescription {
  const one = load(newPrescription(), stored)
  return { ...one, KeySet: one.KeySet.map((key) => load({ ...blankKey }, key)) }
}

/** Whether a note was made as in France. */
export const isFrench = ({ header }: Pick<Note, 'header'>): boolean => header.ProcessMode === 'France'

export const isFinalised = ({ Pdf }: Pick<DN_Prescription, 'Pdf'>): boolean => !!Pdf

export const hasFinalised = (note: Pick<Note, 'Prescriptions'> | null): boolean => !!note?.Prescriptions.some(isFinalised)

// ---------------------------------------------------------------- what is compared

/** One dose of a record, with the line of the note that says how it is charged. */
export interface NotedDose {
  application: Application
  line: DN_Product | undefined
  /** Of a treatment whose course isn't cut into steps. */
  course: StoredLine | null
}

const placeOnNote = (entry: string, protocol: string, step: string): string => `${upper(entry)}|${protocol}|${step}`

/** Finds the doses of a record on the note. */
export function dosesOn({ Products }: Pick<Note, 'Products'>): (record: Treating, applications?: readonly Application[]) => NotedDose[] {
  const lines = new Map(
    Products.flatMap((line) =>
      Object.entries(line.AnimalTreatMap).flatMap(([entry, protocols]) =>
        Object.entries(protocols).flatMap(([protocol, steps]) => Object.keys(steps).map((step) => [placeOnNote(entry, protocol, step), line] as const))
      )
    ),
  )
  return (record, applications = applicationsOf(record)) =>
    applications.filter(({ kind }) => kind === 'product').map((application) => ({
      application,
      line: lines.get(placeOnNote(application.entry, application.protocol, application.step)),
      course: application.courseDates ? (record.MultiTreatments.find((_, index) => getTreatmentFakeProtocolID(index) === application.protocol) ?? null) : null,
    }))
}

const momentOf = (time: WallTime): UtcTime | null => {
  const date = readDate(time)
  return date && utcText(date)
}

const courseOf = (line: StoredLine): FrenchPrescriptionKey['Course'] => ({
  Course: true,
  Course_Every: line.Course_Every ?? '',
  Course_For: line.Course_For ?? '',
  Course_Every_Duration: line.Course_Every_Duration ?? '',
  Course_For_Duration: line.Course_For_Duration ?? '',
})

/** What the note says of a product counts: somebody may have corrected it there. */
function keyOf({ application, line, course }: NotedDose, about: Pick<FrenchPrescriptionKey, 'Diagnoses' | 'Procedures'>): FrenchPrescriptionKey {
  const { Product, PracticeProduct, Units, PackSize, Dispensed, ChildPrescription } = line ?? application
  return {
    Advice: line?.Advice ?? '',
    PackSize,
    Dispensed,
    ChildPrescription: ChildPrescription ?? '',
    Product,
    PracticeProduct,
    Units,
    Course: course && courseOf(course),
    Quantity: application.quantity,
    Route: application.Route,
    MidnightApplicationTime: momentOf(application.day),
    ProductId: getProductId(application.Product),
    LastCourseDate: momentOf(application.lastDay),
    WithdrawalMilk: application.WithdrawalMilk,
    WithdrawalMeat: application.WithdrawalMeat,
    ...about,
  }
}

/** What was done besides, each procedure once. */
const proceduresIn = (applications: readonly Application[]): Procedure[] =>
  [
    ...groupBy(
      applications.filter(({ kind, Dispensed }) => kind === 'procedure' && Dispensed !== 'ToBeDelivered').map((one) => ({
        data: getProductId(one.Product) || emptyGuid(),
        value: one.name,
        Quantity: one.quantity,
        IsConsentRequired: one.isConsentRequired,
      })),
      keyOfService,
    ).values(),
  ].map((same) => ({
    ...same[0]!,
    Quantity: sum(same.map(({ Quantity }) => Quantity)),
    IsConsentRequired: same.some(({ IsConsentRequired }) => IsConsentRequired),
  }))

/** Two keys with the same text say the same. It begins with what they are sorted by. */
const textOf = (key: FrenchPrescriptionKey): string =>
  JSON.stringify([
    key.MidnightApplicationTime,
    productName(key),
    !!key.PracticeProduct,
    upper(key.PackSize?.data),
    key.Dispensed,
    key.Dispensed === 'Other' ? key.ChildPrescription : '',
    getUnitName(key.Units),
    Number(key.Quantity),
    getRouteName(key.Route),
    key.Course ? getCourseStringFromDxTx(key.Course) : '',
    key.Advice,
    key.WithdrawalMilk,
    key.WithdrawalMeat,
    key.Diagnoses.map(keyOfService).sort(),
    key.Procedures.map((one) => [keyOfService(one), one.Quantity]).sort(),
  ])

const textOfAll = (keys: readonly FrenchPrescriptionKey[]): string => keys.map(textOf).sort().join('\n')

/** A record with all that its prescription has to say. A cow of a herd visit is treated in several parts of hers. */
export interface Treated {
  id: string
  parts: readonly Treating[]
  animal: AnimalInfo
  /** In the same order as the keys: so those of all records on a prescription stand side by side. */
  doses: readonly NotedDose[]
  keys: readonly FrenchPrescriptionKey[]
  text: string
}

export function treatedOn(note: Note, records: readonly Treating[]): Treated[] {
  const dosesOf = dosesOn(note)
  return [...groupBy(records, ({ DataEntryID }) => upper(DataEntryID)).values()].flatMap((parts): Treated[] => {
    const given = parts.map((part) => [part, applicationsOf(part)] as const)
    const doses = given.flatMap(([part, applications]) => dosesOf(part, applications))
    if (!doses.length) return []
    const [{ DataEntryID: id, ID, UID, ManagementID, DataEntryType, DataType = '', IsBulk }] = parts as [Treating]
    const Diagnoses = parts.flatMap((part) => part.Diagnoses)
    const about = { Diagnoses, Procedures: proceduresIn(given.flatMap(([, applications]) => applications)) }
    const sorted = doses.map((dose) => ({ dose, key: keyOf(dose, about) })).map((one) => ({ ...one, text: textOf(one.key) })).sort((one, other) =>
      compare(one.text, other.text)
    )
    return [{
      id,
      parts,
      animal: { ID, UID, ManagementID, DataEntryType, DataType, Diagnoses: Diagnoses.length ? Diagnoses : null, IsBulk },
      doses: sorted.map(({ dose }) => dose),
      keys: sorted.map(({ key }) => key),
      text: sorted.map(({ text }) => text).join('\n'),
    }]
  })
}

// ---------------------------------------------------------------- who is on which

/**
 * Which open prescription goes on as which group's: the one that says the same, else the one on which most of its animals were. So it
 * keeps its number when all of them change alike.
 */
function successors(open: readonly DN_Prescription[], groups: ReadonlyMap<string, readonly Treated[]>): Map<string, DN_Prescription> {
  const found = new Map<string, DN_Prescription>()
  const others: DN_Prescription[] = []
  for (const one of open) {
    const text = textOfAll(one.KeySet)
    if (groups.has(text) && !found.has(text)) found.set(text, one)
    else others.push(one)
  }
  const texts = new Map([...groups].flatMap(([text, animals]) => animals.map(({ id }) => [upper(id), text] as const)))
  for (const one of others) {
    const counted = groupBy(one.DataEntries.flatMap((id) => texts.get(upper(id)) ?? []).filter((text) => !found.has(text)), (text) => text)
    const [most] = [...counted.values()].sort((a, b) => b.length - a.length)
    if (most) found.set(most[0]!, one)
  }
  return found
}

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)

/** An open prescription with the animals that it is for now; the same object when nothing has changed. */
function forAnimals(one: DN_Prescription, animals: readonly Treated[]): DN_Prescription {
  const places = new Map(one.DataEntries.map((id, place) => [upper(id), place]))
  const placeOf = ({ id }: Treated): number => places.get(upper(id)) ?? places.size
  const all = animals.toSorted((a, b) => placeOf(a) - placeOf(b))
  const now = {
    DataEntries: all.map(({ id }) => id),
    AnimalInfoMap: Object.fromEntries(all.map(({ id, animal }) => [id, animal])),
    KeySet: textOfAll(one.KeySet) === all[0]!.text ? one.KeySet : all[0]!.keys,
  }
  return isSame(now, { DataEntries: one.DataEntries, AnimalInfoMap: one.AnimalInfoMap, KeySet: one.KeySet }) ? one : { ...one, ...now }
}

/**
 * Brings the prescriptions in step with everything that was given. Final ones stay as they are, with their animals. A number that
 * nobody can have seen is given out again; `isOwn` says whether it is this device's to give.
 */
export function prescribe(note: Note, records: readonly Treating[], nextNumber: () => string, isOwn: (number: string) => boolean = () => true): Note {
  const final = note.Prescriptions.filter(isFinalised)
  const open = note.Prescriptions.filter((one) => !isFinalised(one))
  const done = new Set(final.flatMap(({ DataEntries }) => DataEntries.map(upper)))
  const groups = groupBy(treatedOn(note, records.filter(({ DataEntryID }) => !done.has(upper(DataEntryID)))), ({ text }) => text)
  const successor = successors(open, groups)
  const kept = new Set(successor.values())
  const free = [
    ...note.header.RedundantPrescriptionNos,
    ...open.filter((one) => !kept.has(one) && !one.AnimalText && one.PrescriptionNo).map(({ PrescriptionNo }) => PrescriptionNo),
  ]
  const number = (): string => {
    const place = free.findLastIndex(isOwn)
    return place < 0 ? nextNumber() : free.splice(place, 1)[0]!
  }
  const numbered = (one: DN_Prescription): DN_Prescription => (one.PrescriptionNo ? one : { ...one, PrescriptionNo: number() })
  const changed = new Map([...groups].map(([text, animals]) => {
    const before = successor.get(text)
    return [before ?? text, numbered(forAnimals(before ?? newPrescription(), animals))] as const
  }))
  const Prescriptions = [
    ...note.Prescriptions.flatMap((one) => (isFinalised(one) ? one : (changed.get(one) ?? []))),
    ...[...changed].flatMap(([before, now]) => (typeof before === 'string' ? now : [])),
  ]
  return {
    ...note,
    header: isSame(free, note.header.RedundantPrescriptionNos) ? note.header : { ...note.header, RedundantPrescriptionNos: free },
    Prescriptions: isSameList(Prescriptions, note.Prescriptions) ? note.Prescriptions : Prescriptions,
  }
}

const isSameList = (one: readonly unknown[], other: readonly unknown[]): boolean =>
  one.length === other.length && one.every((item, index) => item === other[index])
