import type { Problems } from '@/core/editing'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { format, missing, res } from '@/core/texts'
import { pick } from '@/core/values'
import { serviceUnitsJSON, type LookupPair } from '@/data/libraries/lookups'
import { country } from '@/static/countries'
import { isNullOrEmpty } from '../treatments/names'
import {
  getGroupKey,
  groupsOf,
  inGroups,
  isDelivered,
  newProduct,
  nextPosition,
  quantityOf,
  sum,
  type DN_ClinicalNote,
  type DN_Product,
  type DN_Service,
  type Group,
  type Note,
} from './note'
import { packSizesOf } from './packs'
import { isSameService } from './place'
import { blanksOf, fits, quantitiesOfBoth } from './productLines'
import type { NoteRules } from './rules'

// What a user changes on a note. From then on it is no longer the one that was worked out.

export const byHand = (note: Note, changes: Partial<Note> = {}): Note => ({ ...note, ...changes, header: { ...note.header, ...changes.header, Auto: false } })

type Mode = Pick<NoteRules, 'isPractice'>

// ---------------------------------------------------------------- products

const groupFields = [
  'Product',
  'PracticeProduct',
  'BatchNo',
  'Expiration',
  'Units',
  'PackSize',
  'ChargeByPack',
  'Location',
  'StockLocationID',
  'Stock',
  'Description',
  'Advice',
  'GroupDeliveredQuantity',
  'CaseID',
] as const satisfies (keyof DN_Product)[]

/** What the lines of a group have in common, as a user edits it. */
export type GroupFields = Pick<DN_Product, (typeof groupFields)[number]>

export const fieldsOf = (line: DN_Product): GroupFields => pick(line, groupFields)

export const linesOf = ({ Products }: Pick<Note, 'Products'>, key: string | null): DN_Product[] => Products.filter((line) => getGroupKey(line) === key)

/** What was given and handed over: the client is charged for that at least. */
export const leastQuantity = (lines: readonly DN_Product[]): number => sum(lines.filter(isDelivered).map(quantityOf))

/** Nothing recorded stands behind it: product and unit may still change. */
export const isByHand = (lines: readonly Pick<DN_Product, 'Manual' | 'DataEntries'>[]): boolean =>
  lines.every(({ Manual, DataEntries }) => Manual && !DataEntries.length)

const edited = (line: DN_Product, fields: GroupFields): DN_Product => ({
  ...line,
  ...fields,
  DeliveredUnits: fields.Units,
  IsBatchRecorded: line.IsBatchRecorded && fields.BatchNo === line.BatchNo,
})

/** The other groups that tell of the same product once a group, or a new product, is saved like this. */
export function twinsOf(note: Note, key: string | null, fields: GroupFields): Group[] {
  const before = linesOf(note, key)[0]
  const line = edited(before ?? newProduct(), fields)
  const now = getGroupKey(line)
  // Two that could always have been taken for the same may stay apart.
  const isNew = (other: DN_Product): boolean => getGroupKey(other) === now || !before || !fits(other, before, true)
  return now === key ? [] : groupsOf(note).filter(({ key: other, lines: [first] }) => other !== key && fits(first!, line, true) && isNew(first!))
}

/** Changes a group, or adds a product that nobody recorded. With a twin, the two become one. */
export function saveProduct(note: Note, key: string | null, fields: GroupFields, twin?: string): Note {
  const lines = key === null ? [newProduct({ Manual: true, Position: nextPosition(note) })] : linesOf(note, key)
  const now = new Map(lines.map((line) => [line.ID, edited(line, fields)]))
  if (twin) return byHand(note, { Products: merged(note.Products.filter(({ ID }) => !now.has(ID)), [...now.values()], twin) })
  return byHand(note, { Products: key === null ? [...note.Products, ...now.values()] : note.Products.map((line) => now.get(line.ID) ?? line) })
}

/** What was given stands on lines that join the other group. A line without that leaves its quantity alone behind. */
function merged(others: readonly DN_Product[], sources: readonly DN_Product[], twin: string): DN_Product[] {
  const [first, source] = [others.find((line) => getGroupKey(line) === twin)!, sources[0]!]
  const group: DN_Product = {
    ...first,
    ...blanksOf(first, source, true),
    ...quantitiesOfBoth(first, source),
    ...(source.BatchNo && !source.IsBatchRecorded && { IsBatchRecorded: false }),
  }
  const isKept = sources.some(({ Manual }) => Manual)
  const joined = ({ ID, CreatedDate, Manual, AnimalTreatMap, DataEntries, Dispensed, ChildPrescription }: DN_Product): DN_Product => ({
    ...group,
    ID,
    CreatedDate,
    Manual: Manual || isKept,
    AnimalTreatMap,
    DataEntries,
    Dispensed,
    ChildPrescription,
  })
  return [...others.map((line) => (getGroupKey(line) === twin ? joined(line) : line)), ...sources.filter(({ DataEntries }) => DataEntries.length).map(joined)]
}

/** By the IDs of their lines: what else happens in the same step may change the group's key. */
export const removeProducts = (note: Note, lines: readonly string[], mode: Mode): Note =>
  afterRemoval(byHand(note, { Products: note.Products.filter(({ ID }) => !lines.includes(ID)) }), mode)

// ---------------------------------------------------------------- services and procedures

/** The line that charges for the same already. Only a practice's own services come together on one. */
export const twinService = (note: Note, { ID, Service, CaseID }: DN_Service, { isPractice }: Mode): DN_Service | undefined =>
  isPractice && Service
    ? note.Services.find((line) => line.ID !== ID && line.Service && sameId(line.CaseID, CaseID) && !line.IsHidden && isSameService(line.Service, Service))
    : undefined

export function saveService(note: Note, service: DN_Service): Note {
  const isKnown = note.Services.some(({ ID }) => ID === service.ID)
  return byHand(note, {
    Services: isKnown
      ? note.Services.map((line) => (line.ID === service.ID ? service : line))
      : [...note.Services, { ...service, Position: nextPosition(note) }],
  })
}

/** Adds the quantity to another line, and the advice if that has none; the service itself goes. */
export const mergeServices = (note: Note, from: DN_Service, into: string): Note =>
  byHand(note, {
    Services: note.Services.filter(({ ID }) => ID !== from.ID).map((line) => (line.ID === into
      ? { ...line, Manual: line.Manual || from.Manual, Quantity: sum([line.Quantity, from.Quantity]), Advice: line.Advice || from.Advice }
      : line)
    ),
  })

/** From a list, or typed by hand. */
export const serviceOf = (chosen: LookupPair | string | null | undefined): DN_Service['Service'] =>
  !chosen ? null : typeof chosen === 'string' ? { data: emptyGuid(), value: chosen } : { data: chosen.data, value: chosen.value }

/** It stands for having recorded a form. */
export const isFormService = ({ Service }: Pick<DN_Service, 'Service'>): boolean => /^\d+$/.test(String(Service?.data))

/** The line of a form is only hidden: the next record of that form would bring it back. */
export function removeService(note: Note, id: string, mode: Mode): Note {
  const Services = note.Services.flatMap((line) => (line.ID !== id ? [line] : isFormService(line) ? [{ ...line, IsHidden: true }] : []))
  return afterRemoval(byHand(note, { Services }), mode)
}

/** Services that somebody has taken off, and that records still stand behind. */
export const takenOff = ({ Services }: Note): DN_Service[] => Services.filter(({ IsHidden, DataEntries }) => IsHidden && DataEntries.length)

export const putBack = (note: Note, id: string): Note =>
  byHand(note, { Services: note.Services.map((line) => (line.ID === id ? { ...line, IsHidden: false } : line)) })

// ---------------------------------------------------------------- clinical notes

export function saveClinicalNote(note: Note, written: DN_ClinicalNote): Note {
  const isKnown = note.ClinicalNotes.some(({ ID }) => ID === written.ID)
  return withClinicalNotes(
    note,
    isKnown ? note.ClinicalNotes.map((one) => (one.ID === written.ID ? written : one)) : [...note.ClinicalNotes, { ...written, Position: nextPosition(note) }],
  )
}

export const removeClinicalNote = (note: Note, id: string, mode: Mode): Note =>
  afterRemoval(withClinicalNotes(note, note.ClinicalNotes.filter(({ ID }) => ID !== id)), mode)

/** Both texts at once: a remark that is no longer meant for the client must not stay in theirs. */
function withClinicalNotes(note: Note, ClinicalNotes: readonly DN_ClinicalNote[]): Note {
  const text = (forClient: boolean): string =>
    ClinicalNotes.filter(({ ClientNote }) => ClientNote === forClient).map(({ Note: written }) => `${written}. `).join('')
  return byHand(note, { ClinicalNotes, header: { ...note.header, ClientNotes: text(true), PracticeNotes: text(false) } })
}

// ---------------------------------------------------------------- the whole note

/** The client's sub-account that all of it is charged to. */
export const setSubAccount = (note: Note, SubAccount: string | null): Note => byHand(note, { header: { ...note.header, SubAccount } })

/** All that stands on it, in its order: groups by their key, everything else by its ID. */
export function inOrder(note: Note): string[] {
  const groups = [...inGroups(note.Products)].map(([id, [first]]) => ({ id, place: first!.Position }))
  const others = [...note.Services, ...note.ClinicalNotes].map(({ ID, Position }) => ({ id: ID, place: Position }))
  return [...groups, ...others].sort((one, other) => one.place - other.place).map(({ id }) => id)
}

/** Puts what is named in this order; what isn't, such as a hidden service, comes after it. */
export function reorder(note: Note, order: readonly string[]): Note {
  const named = new Set(order)
  return byHand(note, numbered(note, [...order, ...inOrder(note).filter((id) => !named.has(id))]))
}

/** 1 to the last, without gaps. */
export function numbered(note: Note, order = inOrder(note)): Note {
  const places = new Map(order.map((id, index) => [id, index + 1]))
  const put = <Line extends { readonly Position: number }>(
    line: Line,
    id: string,
  ): Line => (line.Position === places.get(id) ? line : { ...line, Position: places.get(id)! })
  return {
    ...note,
    Products: note.Products.map((line) => put(line, getGroupKey(line))),
    Services: note.Services.map((line) => put(line, line.ID)),
    ClinicalNotes: note.ClinicalNotes.map((line) => put(line, line.ID)),
  }
}

/** Only a practice's notes show numbers. */
const afterRemoval = (note: Note, { isPractice }: Mode): Note => (isPractice ? numbered(note) : note)

// ---------------------------------------------------------------- what goes with a line

/** The records behind lines, each once. */
export const entriesOf = (lines: readonly Pick<DN_Product, 'DataEntries'>[]): string[] => [
  ...new Map(lines.flatMap(({ DataEntries }) => DataEntries.map((id) => [upper(id), id]))).values(),
]

/** The other products and procedures that lose something when records are deleted. */
export function alsoHolding(note: Note, entries: readonly string[], except: string): { groups: Group[]; procedures: DN_Service[] } {
  const holds = ({ DataEntries }: Pick<DN_Product, 'DataEntries'>): boolean => DataEntries.some((id) => entries.some((entry) => sameId(id, entry)))
  return {
    groups: groupsOf(note).filter(({ key, lines }) => key !== except && lines.some(holds)),
    procedures: note.Services.filter((line) => line.IsProcedure && line.ID !== except && holds(line)),
  }
}

// ---------------------------------------------------------------- what keeps an edit from being saved

export function productProblems(
  { Product, PracticeProduct, Units, PackSize, GroupDeliveredQuantity: quantity }: GroupFields,
  lines: readonly DN_Product[],
  { isPractice }: Mode,
): Problems {
  const isMissing = !Product && !((isPractice || country().mixesProducts) && PracticeProduct)
  return {
    ...(isMissing && { Product: res.ProductIsRequired }),
    ...(isByHand(lines) && !Units && { Units: res.UnitsIsRequired }),
    ...(country().sellsByPack && !PackSize && packSizesOf(Product).length > 0 && { PackSize: missing(res.PackSize) }),
    ...(isNullOrEmpty(quantity)
      ? { Quantity: missing(res.DeliveredQuantity) }
      : quantityProblem(quantity!, leastQuantity(lines), res.CannotBeLessThanDeliveredTreatments)),
  }
}

/** Outside a practice's own services, what was recorded says how much is charged. */
export function serviceProblems({ Service, Quantity, AnimalServiceMap, Manual, DataEntries, Units }: DN_Service, { isPractice }: Mode): Problems {
  const least = isPractice ? sum(Object.values(AnimalServiceMap).map(({ quantity }) => quantity)) : 0
  return {
    ...(!Service?.value && { Service: missing(res.DeliveryNoteService) }),
    ...(!isPractice && isByHand([{ Manual, DataEntries }]) && !Units && serviceUnitsJSON.value.length > 0 && { Units: res.UnitsIsRequired }),
    ...(isNullOrEmpty(Quantity) ? { Quantity: res.QuantityIsRequired } : quantityProblem(Number(Quantity), least, res.CannotBeLessThanDeliveredProcedures)),
  }
}

const quantityProblem = (quantity: number, least: number, text: string): Problems =>
  Number.isNaN(quantity)
    ? { Quantity: res.EnterANumber }
    : quantity < Math.max(0, least)
    ? { Quantity: least > 0 ? text : format(res.AtLeastFORMATO0FORMATC, 0) }
    : {}
