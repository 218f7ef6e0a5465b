import { dayStart } from '@/core/dates'
import { keyIn, sameId, upper } from '@/core/ids'
import { getPracticeProductName, getProductName, getUnitName, isNullOrEmpty, isSameProduct } from '../treatments/names'
import type { Application } from '../treatments/treating'
import { isAllottedBy, withAllotted } from './allotted'
import { getGroupKey, inGroups, isDelivered, lineOf, nextPosition, partIn, quantityOf, sum, type DN_Product, type Note, type TreatMap } from './note'

/** Where a record holds an application. */
export const keyOf = ({ protocol, step }: Pick<Application, 'protocol' | 'step'>): string => upper(`${protocol}|${step}`)

/** A note's products while the applications of one record find their lines. Those that change become others; the rest stay the same objects. */
export class Lines {
  /** The applications that have their line. */
  readonly placed = new Set<string>()
  private readonly touched = new Set<string>()
  private list: DN_Product[]
  private readonly wasHolding = new Set<string>()
  /** The lines that applications have left, with those applications. */
  private readonly moved: { from: string; one: Application }[] = []

  constructor(private readonly note: Note, private readonly entry: string) {
    this.list = [...note.Products]
  }

  private replace(line: DN_Product, changes: Partial<DN_Product>): DN_Product {
    const changed = { ...line, ...changes }
    this.list[this.list.findIndex(({ ID }) => ID === line.ID)] = changed
    return changed
  }

  /** Leaves the record's unchanged applications on a line, with their quantities of today, and takes its others away. */
  keep(line: DN_Product, staying: ReadonlyMap<string, Application>): void {
    this.wasHolding.add(line.ID)
    const id = keyIn(line.AnimalTreatMap, this.entry)
    const left = Object.entries(line.AnimalTreatMap[id] ?? {}).flatMap(([protocol, steps]) =>
      Object.keys(steps).flatMap((step) => staying.get(keyOf({ protocol, step })) ?? [])
    )
    for (const one of left) this.placed.add(keyOf(one))
    const map = mapOf(left)
    if (JSON.stringify(map) === JSON.stringify(line.AnimalTreatMap[id])) return
    const others = Object.fromEntries(Object.entries(line.AnimalTreatMap).filter(([one]) => one !== id))
    this.touched.add(getGroupKey(line))
    this.replace(line, {
      AnimalTreatMap: left.length ? { ...others, [id]: map } : others,
      DataEntries: left.length ? line.DataEntries : line.DataEntries.filter((one) => !sameId(one, this.entry)),
    })
  }

  /** To the first line that fits, those that held the record before the others, newer ones first; else to a new line. `before` is the one that it stood on. */
  add(one: Application, candidate: DN_Product, before?: DN_Product): void {
    const { entry } = this
    const rank = (line: DN_Product): number => (this.wasHolding.has(line.ID) || line.DataEntries.some((id) => sameId(id, entry)) ? 0 : 1)
    const fitting =
      this.list.filter((line) => fits(line, candidate)).sort((a, b) =>
        rank(a) - rank(b) || Number(b.CreatedDate > a.CreatedDate) - Number(b.CreatedDate < a.CreatedDate)
      )[0]
    const line = fitting ?? this.begin(candidate)
    const key = keyIn(line.AnimalTreatMap, entry)
    const map = line.AnimalTreatMap[key] ?? {}
    const held = this.replace(line, {
      ...blanksOf(line, candidate),
      AnimalTreatMap: { ...line.AnimalTreatMap, [key]: { ...map, [one.protocol]: { ...map[one.protocol], [one.step]: { quantity: one.totalQuantity } } } },
      DataEntries: line.DataEntries.some((id) => sameId(id, entry)) ? line.DataEntries : [...line.DataEntries, entry],
    })
    this.fillGroup(getGroupKey(line), held)
    this.touched.add(getGroupKey(held))
    const from = before ?? this.list.find((other) => isAllottedBy(other, entry) && isAlike(other, held))
    if (from) this.moved.push({ from: from.ID, one })
  }

  /** A new line joins the group that it fits but for the way in which it leaves the practice. */
  private begin(candidate: DN_Product): DN_Product {
    const near = this.list.find((line) => fits(line, candidate, true))
    const line = {
      ...candidate,
      ...(near ? sharedBy(near) : { Position: nextPosition({ ...this.note, Products: this.list }) }),
      ...(near && blanksOf(candidate, near, true)),
    }
    this.list.push(line)
    if (near) this.fillGroup(getGroupKey(near), line)
    return line
  }

  /** What one line of a group has learnt, a batch or a unit, holds for all of them. It may make them part of another group. */
  private fillGroup(key: string, from: DN_Product): void {
    if (key === getGroupKey(from)) return
    const joining = this.group(getGroupKey(from)).filter(({ ID }) => ID !== from.ID)
    for (const line of this.list.filter((one) => one.ID !== from.ID && getGroupKey(one) === key)) {
      const blanks = blanksOf(line, from, true)
      if (Object.keys(blanks).length) this.replace(line, blanks)
    }
    if (!joining.length) return
    const quantities = quantitiesOfBoth(joining[0]!, from)
    for (const line of this.group(getGroupKey(from))) this.replace(line, quantities)
  }

  private group(key: string): DN_Product[] {
    return this.list.filter((line) => getGroupKey(line) === key)
  }

  /** A group that has lost its last dose to another one hands on what somebody has set on it. */
  private handOn(from: DN_Product, to: DN_Product): void {
    const [old, heirs] = [this.group(getGroupKey(from)), this.group(getGroupKey(to))]
    if (old[0] === heirs[0] || old.some(({ DataEntries }) => DataEntries.length)) return
    const isSold = old.some(({ Manual }) => Manual)
    if (isSold && (!old.some((line) => isAllottedBy(line, this.entry)) || this.shared(old).GroupDeliveredQuantity)) return
    const isNew = !this.note.Products.some(({ ID }) => heirs.some((line) => line.ID === ID))
    const inherited = { ...joined(heirs[0]!, from), ...(isNew && { Position: from.Position }) }
    // Whoever looks at the old line goes on with the new one.
    const sameLine = (line: DN_Product): Partial<DN_Product> => (isNew && line === heirs[0] ? { ID: from.ID, CreatedDate: from.CreatedDate } : {})
    this.list = this.list.filter((line) => !old.includes(line)).map((
      line,
    ) => (heirs.includes(line) ? { ...line, ...inherited, ...sameLine(line), Manual: line.Manual || isSold } : line))
  }

  /** How much the records that tell of what was added to a line by hand have given of it, from whichever batch. */
  private toldOf(line: DN_Product, lines: readonly DN_Product[]): number {
    if (!line.AllottedBy.length) return 0
    const partOf = ({ AnimalTreatMap }: DN_Product): TreatMap => Object.fromEntries(Object.entries(AnimalTreatMap).filter(([id]) => isAllottedBy(line, id)))
    return sum(lines.filter((other) => isDelivered(other) && isAlike(other, line)).map((other) => quantityOf({ AnimalTreatMap: partOf(other) })))
  }

  /** What was delivered is charged, unless the user has set more. What somebody added by hand was sold besides. */
  private shared(lines: readonly DN_Product[]): Shared {
    const delivered = sum(lines.filter(isDelivered).map(quantityOf))
    const line = lines.reduce((one, other) => ((other.GroupDeliveredQuantity ?? 0) > (one.GroupDeliveredQuantity ?? 0) ? other : one))
    const { GroupDeliveredQuantity: now, AutoFullPackGroupDeliveredQuantity: auto, Allotted } = line
    if (lines.some(({ Manual }) => Manual)) {
      const told = { before: this.toldOf(line, this.note.Products), after: this.toldOf(line, this.list) }
      const charge = withAllotted({ charged: now ?? 0, recorded: auto, Allotted }, delivered, told)
      return { GroupDeliveredQuantity: charge.charged, AutoFullPackGroupDeliveredQuantity: delivered, Allotted: charge.Allotted }
    }
    const isTyped = !isNullOrEmpty(now) && now !== auto && now! >= delivered
    return { GroupDeliveredQuantity: isTyped ? now : delivered, AutoFullPackGroupDeliveredQuantity: isTyped ? auto : delivered, Allotted }
  }

  /**
   * What a dose takes along to another line, or off the note, leaves the total that somebody has typed on its old one, and comes
   * to that of the new one: what was sold besides the doses stays the same there.
   */
  private carry(doses: Iterable<readonly [now: Application, before: Application]>): void {
    const carried = new Map<string, number>()
    const count = (line: DN_Product, quantity: number): void => void carried.set(getGroupKey(line), sum([carried.get(getGroupKey(line)), quantity]))
    for (const [now, before] of doses) {
      const stoodOn = lineOf(this.note, { ...before, entry: this.entry })
      // What is left of it has the same ID, and may have learnt its batch since.
      const from = stoodOn && isDelivered(stoodOn) && this.list.find(({ ID }) => ID === stoodOn.ID)
      const line = lineOf({ Products: this.list }, { ...now, entry: this.entry })
      const to = line && isDelivered(line) && line
      if (from && to && getGroupKey(from) === getGroupKey(to)) continue
      if (from) count(from, -partIn(partIn(partIn(stoodOn.AnimalTreatMap, this.entry)!, before.protocol)!, before.step)!.quantity)
      if (to) count(to, now.totalQuantity)
    }
    this.list = this.list.map((line) => {
      const quantity = carried.get(getGroupKey(line))
      if (!quantity) return line
      const { GroupDeliveredQuantity: charged, AutoFullPackGroupDeliveredQuantity: recorded } = line
      return { ...line, GroupDeliveredQuantity: sum([charged, quantity]), AutoFullPackGroupDeliveredQuantity: sum([recorded, quantity]) }
    })
  }

  /** Lines without applications go, unless somebody added them. Each group that has changed shares its quantity. `doses` are as they are now and were before. */
  finish(doses: Iterable<readonly [now: Application, before: Application]>): readonly DN_Product[] {
    if (!this.touched.size) return this.note.Products
    this.carry(doses)
    for (const { from, one } of this.moved) {
      const line = this.list.find(({ ID }) => ID === from)
      if (line) this.handOn(line, lineOf({ Products: this.list }, { ...one, entry: this.entry })!)
    }
    const left = this.list.filter(({ Manual, DataEntries }) => Manual || DataEntries.length)
    const groups = inGroups(left.filter((line) => this.touched.has(getGroupKey(line)) || isAllottedBy(line, this.entry)))
    const shared = new Map([...groups].map(([key, lines]) => [key, this.shared(lines)]))
    return left.map((line) => {
      const quantity = shared.get(getGroupKey(line))
      return !quantity || (Object.keys(quantity) as (keyof Shared)[]).every((field) => quantity[field] === line[field]) ? line : { ...line, ...quantity }
    })
  }
}

/** What all lines of a group are charged as. */
type Shared = Pick<DN_Product, 'GroupDeliveredQuantity' | 'AutoFullPackGroupDeliveredQuantity' | 'Allotted'>

const sharedBy = (
  { Position, GroupDeliveredQuantity, AutoFullPackGroupDeliveredQuantity, Allotted, AllottedBy, Advice, Location, StockLocationID }: DN_Product,
): Partial<DN_Product> => ({ Position, GroupDeliveredQuantity, AutoFullPackGroupDeliveredQuantity, Allotted, AllottedBy, Advice, Location, StockLocationID })

/** What a group is charged as, and says, once another one has become part of it. */
const joined = (group: DN_Product, other: DN_Product): Partial<DN_Product> => ({
  ...Object.fromEntries((['Advice', 'Location', 'StockLocationID', 'ChargeByPack'] as const).map((field) => [field, group[field] || other[field]])),
  ...quantitiesOfBoth(group, other),
})

/** Nothing that either of two groups was charged as is lost when they become one. */
export const quantitiesOfBoth = (group: DN_Product, other: DN_Product): Partial<DN_Product> => ({
  GroupDeliveredQuantity: sum([group.GroupDeliveredQuantity, other.GroupDeliveredQuantity]),
  AutoFullPackGroupDeliveredQuantity: sum([group.AutoFullPackGroupDeliveredQuantity, other.AutoFullPackGroupDeliveredQuantity]),
  Allotted: sum([group.Allotted, other.Allotted]),
  AllottedBy: [...new Set([...group.AllottedBy, ...other.AllottedBy])],
})

const mapOf = (applications: readonly Application[]): TreatMap[string] => {
  const map: Record<string, Record<string, { quantity: number }>> = {}
  for (const { protocol, step, totalQuantity } of applications) (map[protocol] ??= {})[step] = { quantity: totalQuantity }
  return map
}

// ---------------------------------------------------------------- which line fits

/** A value that one of them lacks is no difference. */
const agree = (one: string | null | undefined, other: string | null | undefined): boolean => !one || !other || one === other

/** Whether two lines are of one product, counted in the same. */
function isAlike(line: DN_Product, other: DN_Product): boolean {
  if (!sameId(line.CaseID, other.CaseID) || line.IsStandardMap !== other.IsStandardMap) return false
  const lacksStandard = !line.Product || !other.Product
  const lacksPractice = !line.PracticeProduct || !other.PracticeProduct
  if (!lacksStandard && !isSameProduct(line.Product, other.Product, getProductName)) return false
  if ((lacksStandard || !lacksPractice) && !isSameProduct(line.PracticeProduct, other.PracticeProduct, getPracticeProductName)) return false
  return agree(getUnitName(line.Units), getUnitName(other.Units))
}

/** Whether a line may hold what another one stands for; `anyWay` leaves aside how it leaves the practice. */
export function fits(line: DN_Product, other: DN_Product, anyWay = false): boolean {
  if (!isAlike(line, other)) return false
  if (!agree(line.BatchNo, other.BatchNo) || !agree(dayStart(line.Expiration), dayStart(other.Expiration)) || !agree(line.PackSize?.data, other.PackSize?.data))
    return false
  return anyWay || (agree(line.Dispensed, other.Dispensed) && agree(line.ChildPrescription, other.ChildPrescription))
}

/** What a line lacks and another one knows. */
export function blanksOf(line: DN_Product, other: DN_Product, anyWay = false): Partial<DN_Product> {
  const blanks: Partial<Record<keyof DN_Product, unknown>> = {}
  const fill = (...fields: (keyof DN_Product)[]): void => {
    for (const field of fields) if (isNullOrEmpty(line[field]) && !isNullOrEmpty(other[field])) blanks[field] = other[field]
  }
  if (!line.BatchNo && other.BatchNo) blanks.IsBatchRecorded = other.IsBatchRecorded
  fill('BatchNo', 'Expiration', 'Product', 'PracticeProduct', 'PackSize')
  if (!getUnitName(line.Units) && getUnitName(other.Units)) blanks.Units = other.Units
  if (other.ChargeByPack && !line.ChargeByPack) blanks.ChargeByPack = true
  if (!anyWay) fill('Dispensed', 'ChildPrescription')
  return blanks as Partial<DN_Product>
}
