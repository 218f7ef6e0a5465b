import { dayStart } from '@/core/dates'
import { emptyGuid, keyIn, newGuid, sameId, upper } from '@/core/ids'
import { groupBy, pick, type Named } from '@/core/values'
import { practiceProductsLookupUpperMap } from '@/data/libraries/lookups'
import { keyOfService, ofEntry } from '@/data/noteKeys'
import { country } from '@/static/countries'
import { DataEntryFormTypes } from '@/static/forms'
import type { OneOf } from '@/static/options'
import { getPracticeProductName, getProductDescription, getProductId, getProductName, keyify } from '../treatments/names'
import type { Application } from '../treatments/treating'
import { isAllottedBy, withAllotted } from './allotted'
import {
  lineOf,
  newProduct,
  newService,
  nextPosition,
  partIn,
  sum,
  type DN_Product,
  type DN_Service,
  type DN_SubService,
  type Header,
  type Note,
  type ServiceMap,
  type SubService,
} from './note'
import { pairsOf } from './pairs'
import { keyOf, Lines } from './productLines'
import type { NoteRules } from './rules'

/** That a form was recorded is work to charge for, too. */
export interface FormService {
  type: OneOf<typeof DataEntryFormTypes>
  name: string
  subServices?: readonly SubService[]
}

/** What one record brings onto the note. */
export interface Brought {
  /** All of them: the client has to consent to what isn't charged, too. */
  applications: readonly Application[]
  /** Those that become part of a line, when it isn't all of them. */
  charged?: readonly Application[]
  form?: FormService | null
  /** Whom it is about: consent given for one animal isn't given for another. */
  AnimalID?: string
}

const nothing: Brought = { applications: [] }

/**
 * Brings the note in step with one record, which was changed from one state to another; without a state it is new or deleted.
 * Applications that the change left as they were stay where they are, with whatever the user has corrected there.
 */
export function place(note: Note, entry: string, before: Brought = nothing, after: Brought = nothing, rules: Pick<NoteRules, 'isPractice'>): Note {
  const Products = placeProducts(note, entry, before, after)
  return {
    ...note,
    header: withConsents(note.header, entry, before, after),
    Products,
    Services: placeServices({ ...note, Products }, entry, itemsOf(after), rules),
  }
}

const productsOf = ({ applications, charged = applications }: Brought): Application[] => charged.filter(({ kind }) => kind === 'product')

// ---------------------------------------------------------------- consent

/** Consent counts for what the client was told of: a record that gains something to consent to has to be asked about anew. */
function withConsents(header: Header, entry: string, before: Brought, after: Brought): Header {
  const service = consent(
    header.ServiceConsentDataEntries,
    header.ServiceConsentDataEntriesConfirmed,
    entry,
    before,
    after,
    ({ isConsentRequired }) => isConsentRequired,
  )
  const cascade = consent(header.CascadeWithdrawalDataEntries, header.CascadeWithdrawalDataEntriesConfirmed, entry, before, after, ({ isCascade }) => isCascade)
  if (!service && !cascade) return header
  return {
    ...header,
    ...(service && { ServiceConsentDataEntries: service.required, ServiceConsentDataEntriesConfirmed: service.confirmed }),
    ...(cascade && { CascadeWithdrawalDataEntries: cascade.required, CascadeWithdrawalDataEntriesConfirmed: cascade.confirmed }),
    // Whoever went without consent knew nothing of this.
    ...((service?.isNew || cascade?.isNew) && { NeverConsent: false }),
  }
}

/** Null when nothing changes. */
function consent(
  required: readonly string[],
  confirmed: readonly string[],
  entry: string,
  before: Brought,
  after: Brought,
  needs: (one: Application) => boolean,
): { required: readonly string[]; confirmed: readonly string[]; isNew: boolean } | null {
  const named = ({ applications, AnimalID }: Brought): string[] => applications.filter(needs).map((one) => keyify(AnimalID, keyOfProduct(one)))
  const [had, has] = [named(before), named(after)]
  const isListed = required.some((id) => sameId(id, entry))
  const isNew = has.some((one) => !had.includes(one))
  if (isListed === has.length > 0 && !isNew) return null
  const others = (ids: readonly string[]): string[] => ids.filter((id) => !sameId(id, entry))
  return { required: has.length ? [...others(required), entry] : others(required), confirmed: isNew || !has.length ? others(confirmed) : confirmed, isNew }
}

// ---------------------------------------------------------------- products

/** What is in a list goes by its ID: names and the order of stored fields change. All that was typed has the empty ID, and goes by its name. */
const idOr = (id: string, name: string): string => (id && !isTyped(id) ? id : name)
const keyOfProduct = ({ Product, PracticeProduct }: Pick<Application, 'Product' | 'PracticeProduct'>): string =>
  keyify(idOr(getProductId(Product), getProductName(Product)), idOr(getProductId(PracticeProduct), getPracticeProductName(PracticeProduct)))

/** What a line has from the record, and a user can correct there. */
const correctable = {
  Product: ({ Product }) => idOr(getProductId(Product), getProductName(Product)),
  PracticeProduct: ({ PracticeProduct }) => idOr(getProductId(PracticeProduct), getPracticeProductName(PracticeProduct)),
  BatchNo: ({ BatchNo }) => BatchNo,
  Expiration: ({ Expiration }) => dayStart(Expiration) ?? '',
  Units: ({ Units }) => Units?.ID ?? '',
  PackSize: ({ PackSize }) => PackSize?.data ?? '',
} satisfies Partial<Record<keyof DN_Product, (one: Application) => string>>

const fieldsOf = (one: Application): string => keyify(...Object.values(correctable).map((read) => read(one)))

/** All that decides about its line. The quantity doesn't. */
const identityOf = (one: Application): string => keyify(fieldsOf(one), one.Dispensed, one.ChildPrescription)

function placeProducts(note: Note, entry: string, was: Brought, is: Brought): readonly DN_Product[] {
  const [before, after] = [productsOf(was), productsOf(is)]
  const lines = new Lines(note, entry)
  const isSame = (one: Application, other: Application): boolean => identityOf(one) === identityOf(other)
  const isThere = (one: Application, other: Application): boolean => keyOf(one) === keyOf(other)
  const isAsMuch = (one: Application, other: Application): boolean => one.totalQuantity === other.totalQuantity
  const isOfProduct = (one: Application, other: Application): boolean => keyOfProduct(one) === keyOfProduct(other)
  const were = pairsOf(
    after,
    before,
    (one, other) => isSame(one, other) && isAsMuch(one, other) && isThere(one, other),
    (one, other) => isSame(one, other) && isAsMuch(one, other),
    (one, other) => isOfProduct(one, other) && isAsMuch(one, other) && isThere(one, other),
    (one, other) => isSame(one, other) && isThere(one, other),
    isSame,
    (one, other) => isOfProduct(one, other) && isThere(one, other),
    isOfProduct,
  )
  const staying = new Map([...were].filter(([one, other]) => isSame(one, other)).map(([one, other]) => [keyOf(other), one]))
  const holders = note.Products.filter(({ DataEntries }) => DataEntries.some((id) => sameId(id, entry)))
  for (const line of holders) lines.keep(line, staying)
  const moving = after.filter((one) => !lines.placed.has(keyOf(one)))
  for (const one of moving) {
    const former = were.get(one)
    const line = former && lineOf({ Products: holders }, { ...former, entry })
    lines.add(one, line ? corrected(one, former!, line) : lineFor(one), line)
  }
  return lines.finish([...were, ...pairsOf(besides(is, after, [...were.keys()]), besides(was, before, [...were.values()]), isThere)])
}

/** What is recorded and not charged, or charged as something else than before. */
const besides = ({ applications }: Brought, charged: readonly Application[], paired: readonly Application[]): Application[] => {
  const places = new Set(charged.map(keyOf))
  return [...charged.filter((one) => !paired.includes(one)), ...applications.filter((one) => one.kind === 'product' && !places.has(keyOf(one)))]
}

/** What was corrected on its line stays, except where the record says something else than before. */
function corrected(one: Application, was: Application, line: DN_Product): DN_Product {
  const isNewBatch = one.BatchNo !== was.BatchNo
  const kept = (Object.keys(correctable) as (keyof typeof correctable)[]).filter((field) =>
    correctable[field](one) === correctable[field](was) && !(field === 'Expiration' && isNewBatch)
  )
  return { ...lineFor(one), ...pick(line, kept), ...(!isNewBatch && { IsBatchRecorded: line.IsBatchRecorded }) }
}

/** French practices keep some products under the standard one's own ID. */
const ownProduct = ({ Product, PracticeProduct }: Pick<Application, 'Product' | 'PracticeProduct'>): Application['PracticeProduct'] =>
  PracticeProduct ?? (country().mixesProducts ? practiceProductsLookupUpperMap.value.get(getProductId(Product)) : null) ?? null

const lineFor = ({ Product, PracticeProduct, BatchNo, Expiration, Units, Dispensed, ChildPrescription, PackSize }: Application): DN_Product =>
  newProduct({
    Product,
    PracticeProduct: ownProduct({ Product, PracticeProduct }),
    BatchNo,
    IsBatchRecorded: !!BatchNo,
    Expiration: dayStart(Expiration) ?? '',
    Units,
    Dispensed: Dispensed ?? 'Dispensed',
    ChildPrescription,
    PackSize,
    Description: getProductDescription(Product),
  })

// ---------------------------------------------------------------- services

interface Item {
  data: string | number
  value: string
  isProcedure: boolean
  quantity: number
  /** In which a service was counted that was recorded by itself. */
  unit?: Named | null
  protocol?: string
  step?: string
  subServices?: readonly SubService[]
}

/** What was given is charged, but not that the form was used: whole herds, udders and samples are paid for otherwise. */
const withoutFormService = new Set<number>([
  DataEntryFormTypes.VetTech,
  DataEntryFormTypes.Udder,
  DataEntryFormTypes.UdderFarm,
  DataEntryFormTypes.UdderFarm_Task,
  DataEntryFormTypes.LabCase,
])

function itemsOf({ applications, charged = applications, form }: Brought): Item[] {
  const isDue = ({ Dispensed }: Application): boolean => country().chargesAhead || Dispensed !== 'ToBeDelivered'
  const procedures = charged.filter((one) => one.kind === 'procedure' && isDue(one)).map(({ Product, name, totalQuantity, Units, protocol, step }): Item => {
    const data = (Product && typeof Product === 'object' && Product.data) || emptyGuid()
    return { data, value: name, isProcedure: true, quantity: totalQuantity, unit: protocol === ofEntry ? Units : null, protocol, step }
  })
  return form && !withoutFormService.has(form.type)
    ? [{ data: form.type, value: form.name, isProcedure: false, quantity: 1, subServices: form.subServices }, ...procedures]
    : procedures
}

const isTyped = (data: string | number): boolean => sameId(String(data), emptyGuid())

export const isSameService = (one: Parameters<typeof keyOfService>[0], other: Parameters<typeof keyOfService>[0]): boolean =>
  keyOfService(one) === keyOfService(other)

function placeServices(note: Note, entry: string, items: readonly Item[], { isPractice }: Pick<NoteRules, 'isPractice'>): readonly DN_Service[] {
  const holds = ({ DataEntries }: DN_Service): boolean => DataEntries.some((id) => sameId(id, entry))
  const list = [...note.Services]
  const given = new Map<string, Item[]>()
  for (const item of items) {
    const open = list.filter(({ CaseID, Service, Manual }) => !CaseID && !!Service && (!Manual || isPractice) && isSameService(Service, item))
    let line = open.find(holds) ?? open[0]
    if (!line)
      list.push(
        line = newService({
          Position: nextPosition({ ...note, Services: list }),
          Service: { data: item.data, value: item.value },
          IsProcedure: item.isProcedure,
        }),
      )
    given.set(line.ID, [...(given.get(line.ID) ?? []), item])
  }
  const changed = list.map((line) => (holds(line) || given.has(line.ID) ? withItems(line, entry, given.get(line.ID)) : line)).filter((
    { Manual, DataEntries },
  ) => Manual || DataEntries.length)
  return changed.length === note.Services.length && changed.every((line, index) => line === note.Services[index]) ? note.Services : changed
}

function withItems(line: DN_Service, entry: string, items: readonly Item[] | undefined): DN_Service {
  const part = items && partOf(items)
  const Units = (!line.Manual && items?.find(({ unit }) => unit)?.unit) || line.Units
  const SubServices = placeSubServices(line, entry, items?.flatMap(({ subServices = [] }) => subServices) ?? [])
  if (part && JSON.stringify(part) === JSON.stringify(partIn(line.AnimalServiceMap, entry)))
    return SubServices === line.SubServices && sameId(Units?.ID, line.Units?.ID) ? line : { ...line, SubServices, Units }
  const AnimalServiceMap: ServiceMap = withPart(line.AnimalServiceMap, entry, part)
  return { ...line, AnimalServiceMap, SubServices, Units, DataEntries: Object.keys(AnimalServiceMap), ...chargeOf(line, AnimalServiceMap) }
}

const withPart = <Part>(map: Readonly<Record<string, Part>>, entry: string, part: Part | undefined): Readonly<Record<string, Part>> => {
  const key = keyIn(map, entry)
  const others = Object.fromEntries(Object.entries(map).filter(([one]) => one !== key))
  return part ? { ...others, [key]: part } : others
}

const keyOfSubService = ({ Service, ChildService }: Pick<SubService, 'Service' | 'ChildService'>): string => upper(keyify(Service.ID, ChildService?.ID))

/** The record's part of each. One that no record tells of any more goes. */
function placeSubServices({ ID, SubServices }: DN_Service, entry: string, given: readonly SubService[]): readonly DN_SubService[] {
  const left = groupBy(given, keyOfSubService)
  const take = (key: string): number => {
    const quantity = sum((left.get(key) ?? []).map(({ Quantity }) => Quantity))
    left.delete(key)
    return quantity
  }
  const withEntry = (one: DN_SubService, quantity: number): DN_SubService => {
    if (quantity === (partIn(one.AnimalServiceMap, entry)?.quantity ?? 0)) return one
    const AnimalServiceMap = withPart(one.AnimalServiceMap, entry, quantity ? { quantity } : undefined)
    return { ...one, AnimalServiceMap, Quantity: sum(Object.values(AnimalServiceMap).map((part) => part.quantity)) }
  }
  const kept = SubServices.map((one) => withEntry(one, take(keyOfSubService(one)))).filter(({ Quantity }) => Quantity)
  const added = [...left].map(([key, [first]]) => withEntry({ ...first!, ID: newGuid(), ParentID: ID, AnimalServiceMap: {}, Quantity: 0 }, take(key)))
  const now = [...kept, ...added]
  return now.length === SubServices.length && now.every((one, index) => one === SubServices[index]) ? SubServices : now
}

/** The user may charge for more than was recorded. */
function chargeOf(line: DN_Service, AnimalServiceMap: ServiceMap): Partial<DN_Service> {
  const now = sum(Object.values(AnimalServiceMap).map(({ quantity }) => quantity))
  const [charged, recorded] = [Number(line.Quantity) || 0, Number(line.AutoQuantity) || 0]
  if (!line.Manual) return charged === recorded || now > charged ? { Quantity: now, AutoQuantity: now } : {}
  const charge = withAllotted({ ...line, charged, recorded }, now, { before: toldOf(line), after: toldOf({ ...line, AnimalServiceMap }) })
  return { Quantity: charge.charged, AutoQuantity: now, Allotted: charge.Allotted }
}

/** How often it was done in the records that tell of what was added by hand. */
const toldOf = (line: DN_Service): number => sum(Object.entries(line.AnimalServiceMap).map(([id, { quantity }]) => (isAllottedBy(line, id) ? quantity : 0)))

function partOf(items: readonly Item[]): ServiceMap[string] {
  const protocols: Record<string, Record<string, { quantity: number }>> = {}
  for (const { protocol, step, quantity } of items) if (protocol) (protocols[protocol] ??= {})[step!] = { quantity }
  return { quantity: sum(items.map(({ quantity }) => quantity)), ...protocols }
}
