import { dayStart } from '@/core/dates'
import { emptyGuid, sameId } from '@/core/ids'
import { DataEntryFormTypes } from '@/static/forms'
import type { OneOf } from '@/static/options'
import { getProductId, getProductName, getPracticeProductName, getUnitName, isNullOrEmpty, isSameProduct, keyify } from '../treatments/names'
import type { Application } from '../treatments/treating'
import { getGroupKey, inGroups, isDelivered, lineOf, newProduct, newService, nextPosition, quantityOf, sum, type DN_Product, type DN_Service, type Header, type Note, type ServiceMap, type TreatMap } from './note'
import { pairsOf } from './pairs'
import type { NoteRules } from './rules'

/** That a form was recorded is work to charge for, too. */
export interface FormService {
  type: OneOf<typeof DataEntryFormTypes>
  name: string
}

/** What one record brings onto the note. */
export interface Recorded {
  /** All of them: the client has to consent to what isn't charged, too. */
  applications: readonly Application[]
  /** Those that become part of a line, when it isn't all of them. */
  charged?: readonly Application[]
  form?: FormService | null
  /** Whom it is about: consent given for one animal isn't given for another. */
  AnimalID?: string
}

const nothing: Recorded = { applications: [] }

/**
 * Brings the note in step with one record, which was changed from one state to another; without a state it is new or deleted.
 * Applications that the change left as they were stay where they are, with whatever the user has corrected there.
 */
export function place(note: Note, entry: string, before: Recorded = nothing, after: Recorded = nothing, rules: Pick<NoteRules, 'isPractice'>): Note {
  const Products = placeProducts(note, entry, productsOf(before), productsOf(after))
  return { ...note, header: withConsents(note.header, entry, before, after), Products, Services: placeServices({ ...note, Products }, entry, itemsOf(after), rules) }
}

const productsOf = ({ applications, charged = applications }: Recorded): Application[] => charged.filter(({ kind }) => kind === 'product')

// ---------------------------------------------------------------- consent

/** Consent counts for what the client was told of: a record that gains something to consent to has to be asked about anew. */
function withConsents(header: Header, entry: string, before: Recorded, after: Recorded): Header {
  const service = consent(header.ServiceConsentDataEntries, header.ServiceConsentDataEntriesConfirmed, entry, before, after, ({ isConsentRequired }) => isConsentRequired)
  const cascade = consent(header.CascadeWithdrawalDataEntries, header.CascadeWithdrawalDataEntriesConfirmed, entry, before, after, ({ isCascade }) => isCascade)
  if (!service && !cascade) return header
  return {
    ...header,
    ...(service && { ServiceConsentDataEntries: service.required, ServiceConsentDataEntriesConfirmed: service.confirmed }),
    ...(cascade && { CascadeWithdrawalDataEntries: cascade.required, CascadeWithdrawalDataEntriesConfirmed: cascade.confirmed }),
  }
}

/** Null when nothing changes. */
function consent(required: readonly string[], confirmed: readonly string[], entry: string, before: Recorded, after: Recorded, needs: (one: Application) => boolean): { required: readonly string[]; confirmed: readonly string[] } | null {
  const named = ({ applications, AnimalID }: Recorded): string[] => applications.filter(needs).map((one) => keyify(AnimalID, keyOfProduct(one)))
  const [had, has] = [named(before), named(after)]
  const isListed = required.some((id) => sameId(id, entry))
  const isNew = has.some((one) => !had.includes(one))
  if (isListed === has.length > 0 && !isNew) return null
  const others = (ids: readonly string[]): string[] => ids.filter((id) => !sameId(id, entry))
  return { required: has.length ? [...others(required), entry] : others(required), confirmed: isNew || !has.length ? others(confirmed) : confirmed }
}

// ---------------------------------------------------------------- products

const keyOf = ({ protocol, step }: Pick<Application, 'protocol' | 'step'>): string => `${protocol}|${step}`

/** What is in a list goes by its ID: names and the order of stored fields change. */
const keyOfProduct = ({ Product, PracticeProduct }: Pick<Application, 'Product' | 'PracticeProduct'>): string =>
  keyify(getProductId(Product) || getProductName(Product), getProductId(PracticeProduct) || getPracticeProductName(PracticeProduct))

/** What a line has from the record, and a user can correct there. */
const correctable = {
  Product: ({ Product }) => getProductId(Product) || getProductName(Product),
  PracticeProduct: ({ PracticeProduct }) => getProductId(PracticeProduct) || getPracticeProductName(PracticeProduct),
  BatchNo: ({ BatchNo }) => BatchNo,
  Expiration: ({ Expiration }) => dayStart(Expiration) ?? '',
  Units: ({ Units }) => Units?.ID ?? '',
  PackSize: ({ PackSize }) => PackSize?.data ?? '',
} satisfies Partial<Record<keyof DN_Product, (one: Application) => string>>

const fieldsOf = (one: Application): string => keyify(...Object.values(correctable).map((read) => read(one)))

/** All that decides about its line. The quantity doesn't. */
const identityOf = (one: Application): string => keyify(fieldsOf(one), one.Dispensed, one.ChildPrescription)

function placeProducts(note: Note, entry: string, before: readonly Application[], after: readonly Application[]): readonly DN_Product[] {
  const lines = new Lines(note)
  const isSame = (one: Application, other: Application): boolean => identityOf(one) === identityOf(other)
  const isThere = (one: Application, other: Application): boolean => keyOf(one) === keyOf(other)
  const isAsMuch = (one: Application, other: Application): boolean => one.totalQuantity === other.totalQuantity
  const isOfProduct = (one: Application, other: Application): boolean => keyOfProduct(one) === keyOfProduct(other)
  const were = pairsOf(
    after, before, (one, other) => isSame(one, other) && isAsMuch(one, other) && isThere(one, other), (one, other) => isSame(one, other) && isAsMuch(one, other),
    (one, other) => isSame(one, other) && isThere(one, other), isSame, (one, other) => isOfProduct(one, other) && isThere(one, other), isOfProduct,
  )
  const staying = new Map([...were].filter(([one, other]) => isSame(one, other)).map(([one, other]) => [keyOf(other), one]))
  const holders = note.Products.filter(({ DataEntries }) => DataEntries.some((id) => sameId(id, entry)))
  for (const line of holders) lines.keep(line, entry, staying)
  const moving = after.filter((one) => !lines.placed.has(keyOf(one)))
  for (const one of moving) {
    const was = were.get(one)
    const line = was && lineOf({ Products: holders }, { ...was, entry })
    lines.add(entry, one, line ? corrected(one, was!, line) : lineFor(one))
  }
  return lines.finish()
}

/** What was corrected on its line stays, except where the record says something else than before. */
function corrected(one: Application, was: Application, line: DN_Product): DN_Product {
  const isNewBatch = one.BatchNo !== was.BatchNo
  const kept = (Object.keys(correctable) as (keyof typeof correctable)[]).filter((field) => correctable[field](one) === correctable[field](was) && !(field === 'Expiration' && isNewBatch))
  return { ...lineFor(one), ...Object.fromEntries(kept.map((field) => [field, line[field]])) }
}

/** Lines that change become others; the rest stay the same objects. */
class Lines {
  /** The applications that have their line. */
  readonly placed = new Set<string>()
  private readonly touched = new Set<string>()
  private list: DN_Product[]
  private readonly wasHolding = new Set<string>()

  constructor(private readonly note: Note) {
    this.list = [...note.Products]
  }

  private replace(line: DN_Product, changes: Partial<DN_Product>): DN_Product {
    const changed = { ...line, ...changes }
    this.list[this.list.findIndex(({ ID }) => ID === line.ID)] = changed
    return changed
  }

  /** Leaves a record's unchanged applications on a line, with their quantities of today, and takes its others away. */
  keep(line: DN_Product, entry: string, staying: ReadonlyMap<string, Application>): void {
    this.wasHolding.add(line.ID)
    const id = Object.keys(line.AnimalTreatMap).find((one) => sameId(one, entry)) ?? entry
    const left = Object.entries(line.AnimalTreatMap[id] ?? {}).flatMap(([protocol, steps]) => Object.keys(steps).flatMap((step) => staying.get(keyOf({ protocol, step })) ?? []))
    for (const one of left) this.placed.add(keyOf(one))
    const map = mapOf(left)
    if (JSON.stringify(map) === JSON.stringify(line.AnimalTreatMap[id])) return
    const others = Object.fromEntries(Object.entries(line.AnimalTreatMap).filter(([one]) => one !== id))
    this.touched.add(getGroupKey(line))
    this.replace(line, { AnimalTreatMap: left.length ? { ...others, [id]: map } : others, DataEntries: left.length ? line.DataEntries : line.DataEntries.filter((one) => !sameId(one, entry)) })
  }

  /** To the first line that fits, those that held the record before the others, newer ones first; else to a new line. */
  add(entry: string, one: Application, candidate: DN_Product): void {
    const rank = (line: DN_Product): number => (this.wasHolding.has(line.ID) || line.DataEntries.some((id) => sameId(id, entry)) ? 0 : 1)
    const fitting = this.list.filter((line) => fits(line, candidate)).sort((a, b) => rank(a) - rank(b) || Number(b.CreatedDate > a.CreatedDate) - Number(b.CreatedDate < a.CreatedDate))[0]
    const line = fitting ?? this.begin(candidate)
    const map = line.AnimalTreatMap[entry] ?? {}
    const held = this.replace(line, {
      ...blanksOf(line, candidate),
      AnimalTreatMap: { ...line.AnimalTreatMap, [entry]: { ...map, [one.protocol]: { ...map[one.protocol], [one.step]: { quantity: one.totalQuantity } } } },
      DataEntries: line.DataEntries.some((id) => sameId(id, entry)) ? line.DataEntries : [...line.DataEntries, entry],
    })
    this.fillGroup(getGroupKey(line), held)
    this.touched.add(getGroupKey(held))
  }

  /** A new line joins the group that it fits but for the way in which it leaves the practice. */
  private begin(candidate: DN_Product): DN_Product {
    const near = this.list.find((line) => fits(line, candidate, true))
    const joined = near && (({ Position, GroupDeliveredQuantity, AutoFullPackGroupDeliveredQuantity, Advice, Location, StockLocationID }) => ({ Position, GroupDeliveredQuantity, AutoFullPackGroupDeliveredQuantity, Advice, Location, StockLocationID }))(near)
    const line = { ...candidate, ...(joined ?? { Position: nextPosition({ ...this.note, Products: this.list }) }), ...(near && blanksOf(candidate, near, true)) }
    this.list.push(line)
    if (near) this.fillGroup(getGroupKey(near), line)
    return line
  }

  /** What one line of a group has learnt, a batch or a unit, holds for all of them. */
  private fillGroup(key: string, from: DN_Product): void {
    if (key === getGroupKey(from)) return
    for (const line of this.list.filter((one) => one.ID !== from.ID && getGroupKey(one) === key)) {
      const blanks = blanksOf(line, from, true)
      if (Object.keys(blanks).length) this.replace(line, blanks)
    }
  }

  /** Lines without applications go, unless somebody added them. Each group that has changed shares its quantity. */
  finish(): readonly DN_Product[] {
    if (!this.touched.size) return this.note.Products
    const left = this.list.filter(({ Manual, DataEntries }) => Manual || DataEntries.length)
    const groups = inGroups(left.filter((line) => this.touched.has(getGroupKey(line))))
    const shared = new Map([...groups].map(([key, lines]) => [key, sharedQuantity(lines)]))
    return left.map((line) => {
      const quantity = shared.get(getGroupKey(line))
      return !quantity || (quantity.GroupDeliveredQuantity === line.GroupDeliveredQuantity && quantity.AutoFullPackGroupDeliveredQuantity === line.AutoFullPackGroupDeliveredQuantity) ? line : { ...line, ...quantity }
    })
  }
}

const mapOf = (applications: readonly Application[]): TreatMap[string] => {
  const map: Record<string, Record<string, { quantity: number }>> = {}
  for (const { protocol, step, totalQuantity } of applications) (map[protocol] ??= {})[step] = { quantity: totalQuantity }
  return map
}

/** What was delivered is charged, unless the user has set more. What somebody added by hand was sold besides. */
function sharedQuantity(lines: readonly DN_Product[]): Pick<DN_Product, 'GroupDeliveredQuantity' | 'AutoFullPackGroupDeliveredQuantity'> | null {
  const delivered = sum(lines.filter(isDelivered).map(quantityOf))
  const { GroupDeliveredQuantity: now, AutoFullPackGroupDeliveredQuantity: auto } = lines.reduce((one, other) => ((other.GroupDeliveredQuantity ?? 0) > (one.GroupDeliveredQuantity ?? 0) ? other : one))
  if (lines.some(({ Manual }) => Manual)) return { GroupDeliveredQuantity: sum([delivered, Math.max(0, sum([now, -auto]))]), AutoFullPackGroupDeliveredQuantity: delivered }
  return isNullOrEmpty(now) || now === auto || now! < delivered ? { GroupDeliveredQuantity: delivered, AutoFullPackGroupDeliveredQuantity: delivered } : { GroupDeliveredQuantity: now, AutoFullPackGroupDeliveredQuantity: auto }
}

const lineFor = ({ Product, PracticeProduct, BatchNo, Expiration, Units, Dispensed, ChildPrescription, PackSize }: Application): DN_Product =>
  newProduct({ Product, PracticeProduct, BatchNo, Expiration: dayStart(Expiration) ?? '', Units, Dispensed: Dispensed ?? 'Dispensed', ChildPrescription, PackSize })

// ---------------------------------------------------------------- which line fits

/** A value that one of them lacks is no difference. */
const agree = (one: string | null | undefined, other: string | null | undefined): boolean => !one || !other || one === other

/** Whether a line may hold what another one stands for; `anyWay` leaves aside how it leaves the practice. */
export function fits(line: DN_Product, other: DN_Product, anyWay = false): boolean {
  if (line.CaseID !== other.CaseID || line.IsStandardMap !== other.IsStandardMap) return false
  const lacksStandard = !line.Product || !other.Product
  const lacksPractice = !line.PracticeProduct || !other.PracticeProduct
  if (!lacksStandard && !isSameProduct(line.Product, other.Product, getProductName)) return false
  if ((lacksStandard || !lacksPractice) && !isSameProduct(line.PracticeProduct, other.PracticeProduct, getPracticeProductName)) return false
  if (!agree(line.BatchNo, other.BatchNo) || !agree(dayStart(line.Expiration), dayStart(other.Expiration)) || !agree(line.PackSize?.data, other.PackSize?.data)) return false
  if (!agree(getUnitName(line.Units), getUnitName(other.Units))) return false
  return anyWay || (agree(line.Dispensed, other.Dispensed) && agree(line.ChildPrescription, other.ChildPrescription))
}

/** What a line lacks and another one knows. */
export function blanksOf(line: DN_Product, other: DN_Product, anyWay = false): Partial<DN_Product> {
  const blanks: Partial<Record<keyof DN_Product, unknown>> = {}
  const fill = (...fields: (keyof DN_Product)[]): void => {
    for (const field of fields) if (isNullOrEmpty(line[field]) && !isNullOrEmpty(other[field])) blanks[field] = other[field]
  }
  fill('BatchNo', 'Expiration', 'Product', 'PracticeProduct', 'PackSize')
  if (!getUnitName(line.Units) && getUnitName(other.Units)) blanks.Units = other.Units
  if (other.ChargeByPack && !line.ChargeByPack) blanks.ChargeByPack = true
  if (!anyWay) fill('Dispensed', 'ChildPrescription')
  return blanks as Partial<DN_Product>
}

// ---------------------------------------------------------------- services

interface Item {
  data: string | number
  value: string
  isProcedure: boolean
  quantity: number
  protocol?: string
  step?: string
}

/** Whole herds, udders and samples are charged otherwise than by the form. */
const uncharged = new Set<number>([DataEntryFormTypes.VetTech, DataEntryFormTypes.Udder, DataEntryFormTypes.UdderFarm, DataEntryFormTypes.UdderFarm_Task, DataEntryFormTypes.LabCase])

function itemsOf({ applications, charged = applications, form }: Recorded): Item[] {
  const procedures = charged.filter(({ kind }) => kind === 'procedure').map(({ Product, name, totalQuantity, protocol, step }): Item => {
    const data = (Product && typeof Product === 'object' && Product.data) || emptyGuid()
    return { data, value: name, isProcedure: true, quantity: totalQuantity, protocol, step }
  })
  return form && !uncharged.has(form.type) ? [{ data: form.type, value: form.name, isProcedure: false, quantity: 1 }, ...procedures] : procedures
}

const isTyped = (data: string | number): boolean => sameId(String(data), emptyGuid())

/** Services that were typed by hand go by their name. */
export const isSameService = (one: { data: string | number; value: string }, other: { data: string | number; value: string }): boolean =>
  isTyped(one.data) ? isTyped(other.data) && one.value === other.value : sameId(String(one.data), String(other.data))

function placeServices(note: Note, entry: string, items: readonly Item[], { isPractice }: Pick<NoteRules, 'isPractice'>): readonly DN_Service[] {
  const holds = ({ DataEntries }: DN_Service): boolean => DataEntries.some((id) => sameId(id, entry))
  const list = [...note.Services]
  const given = new Map<string, Item[]>()
  for (const item of items) {
    const open = list.filter(({ CaseID, Service, Manual }) => !CaseID && !!Service && (!Manual || isPractice) && isSameService(Service, item))
    let line = open.find(holds) ?? open[0]
    if (!line) list.push((line = newService({ Position: nextPosition({ ...note, Services: list }), Service: { data: item.data, value: item.value }, IsProcedure: item.isProcedure })))
    given.set(line.ID, [...(given.get(line.ID) ?? []), item])
  }
  const changed = list.map((line) => (holds(line) || given.has(line.ID) ? withItems(line, entry, given.get(line.ID)) : line)).filter(({ Manual, DataEntries }) => Manual || DataEntries.length)
  return changed.length === note.Services.length && changed.every((line, index) => line === note.Services[index]) ? note.Services : changed
}

function withItems(line: DN_Service, entry: string, items: readonly Item[] | undefined): DN_Service {
  const part = items && partOf(items)
  if (part && JSON.stringify(part) === JSON.stringify(line.AnimalServiceMap[entry])) return line
  const others = Object.fromEntries(Object.entries(line.AnimalServiceMap).filter(([one]) => one !== entry))
  const AnimalServiceMap: ServiceMap = part ? { ...others, [entry]: part } : others
  const total = sum(Object.values(AnimalServiceMap).map(({ quantity }) => quantity))
  const [now, auto] = [Number(line.Quantity) || 0, Number(line.AutoQuantity) || 0]
  return {
    ...line, AnimalServiceMap, DataEntries: Object.keys(AnimalServiceMap),
    // The user may charge for more than was recorded; what was added by hand comes on top.
    ...(line.Manual ? { Quantity: sum([total, Math.max(0, now - auto)]), AutoQuantity: total } : (now === auto || total > now) && { Quantity: total, AutoQuantity: total }),
  }
}

function partOf(items: readonly Item[]): ServiceMap[string] {
  const protocols: Record<string, Record<string, { quantity: number }>> = {}
  for (const { protocol, step, quantity } of items) if (protocol) (protocols[protocol] ??= {})[step!] = { quantity }
  return { quantity: sum(items.map(({ quantity }) => quantity)), ...protocols }
}
