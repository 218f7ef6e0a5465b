// What follows from a visit as it was entered: worked out in plain code, which shares nothing with the app but the practice's lists.
import { charging, library } from './device'
import { animals, ownsOf, products, protocols, stateAfter, type Form, type Line, type Order, type Recorded, type Step } from './plan'

export interface Dose {
  /** Of the record that it belongs to. */
  id: number
  form: Form
  animal: number
  /** One of many of which nobody has a record. */
  whose?: string
  product: string
  quantity: number
  order: Order
  batch: string
  meat: string
  milk: string
  time: Date
  /** Only the day is known. */
  isWholeDay: boolean
  /** The first day of its course. */
  begin: Date
  isProtocol: boolean
  open: boolean
  /** How many of the practice's own products stand for it. */
  owns: number
}

/** What the French book says otherwise than the label: the pair that a vet chooses, and the longest where nobody can. */
const inBook = { product: 'Oxytetracycline 200', chosen: { meat: '31', milk: '240' }, longest: { meat: '35', milk: '288' } }

export const dayOf = (date: Date): string => [date.getFullYear(), date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0')).join('-')

interface Moment {
  time: Date
  isWholeDay: boolean
}

const dayEnd = (date: Date): Date => new Date(date.getFullYear(), date.getMonth(), date.getDate(), 23, 59, 59)

/** Where only the day is known, hours count from noon, and on the day of the visit from the vet's arrival, which is now. */
function later({ time, isWholeDay }: Moment, days: number, hours = 0): Moment {
  const next = new Date(time)
  next.setDate(next.getDate() + days)
  const now = new Date()
  if (isWholeDay) next.setHours(...(dayOf(time) === dayOf(now) ? [now.getHours(), now.getMinutes()] as const : [12, 0] as const), 0, 0)
  next.setTime(next.getTime() + hours * 3_600_000)
  return { time: isWholeDay ? dayEnd(next) : next, isWholeDay }
}

/** Steps of one hour stand in the order of the practice's database. */
function inDatabase(id: string): string {
  const parts = id.split('-')
  const turned = parts.slice(0, 3).map((part) => part.match(/../g)!.reverse().join(''))
  return [...parts.slice(3).reverse(), ...turned.reverse()].join('')
}

function periodsOf({ product: place, meat: typed, cascade }: Line, form: Form): Pick<Dose, 'meat' | 'milk'> {
  const product = products[place]!
  const isFrance = charging.way === 'france'
  const isInBook = isFrance && product.itemName.startsWith(inBook.product)
  const { meat, milk } = isInBook ? inBook[form === 'herdVisit' ? 'longest' : 'chosen'] : { meat: product.withdrawalMeat, milk: product.withdrawalMilk }
  const own = { meat: typed ? String(typed) : meat, milk }
  const least = (period: string, days: number): string => (isFrance && !period ? '' : String(Math.max(days, Number(period))))
  return cascade ? { meat: least(own.meat, 28), milk: least(own.milk, 168) } : own
}

function lineDoses(line: Line, { form, open }: Recorded, start: Moment): Partial<Dose>[] {
  const { product: place, quantity, batch = '', order = 'Dispensed', delay = 0, course, standard } = line
  const first = later(start, delay)
  const dose = {
    ...{ product: products[place]!.itemName, quantity, batch, order, begin: first.time, ...periodsOf(line, form) },
    owns: standard || ['udder', 'sample', 'herdVisit'].includes(form) ? ownsOf(products[place]!.productId).length : 1,
  }
  if (!course) return [{ ...dose, ...first }]
  const hours = course.unit === 'Days' ? 24 * course.every : course.every
  return Array.from({ length: Math.floor((24 * course.for) / hours) }, (_, index) => ({
    ...dose,
    ...(course.unit === 'Days' ? later(first, index * course.every) : later(first, 0, index * hours)),
    order: index === 0 && !delay && !open ? 'Administered' : order === 'Administered' ? 'Dispensed' : order,
  }))
}

function protocolDoses({ place, delay = 0 }: { place: number; delay?: number }, { form, open }: Recorded, start: Moment): Partial<Dose>[] {
  const hoursOf = ({ Days, Hours }: { Days: unknown; Hours: unknown }): number => 24 * Number(Days) + Number(Hours)
  const steps = protocols[place]!.Steps.toSorted((one, other) => hoursOf(one) - hoursOf(other) || (inDatabase(one.ID) < inDatabase(other.ID) ? -1 : 1))
  const moved = later(start, delay)
  // Only the day of a planned drying off is known.
  const begun = form === 'dryOff' && delay ? { time: dayEnd(moved.time), isWholeDay: true } : moved
  return steps.flatMap((step, index) => {
    const product = library.Billing!.StandardProducts.find(({ productId }) => productId === step.StandardProductID)
    if (!product) return []
    const due = later(begun, Number(step.Days), Number(step.Hours))
    return {
      ...{ product: product.itemName, quantity: Number(step.Volume), batch: '', isProtocol: true, owns: ownsOf(product.productId).length },
      ...{ meat: product.withdrawalMeat, milk: product.withdrawalMilk, ...due, begin: due.time },
      order: index === 0 && !delay && !open ? 'Administered' : 'Dispensed',
    }
  })
}

/** The cows of the herd with an even place have two planned doses each. */
export const planned = (animal: number, dose: number) => ({ product: products[(animal / 2 + dose) % products.length]!, quantity: 5 + dose })

/** How many animals without a record get the same at once. */
export const unknownOnes = 3

/** The animals of a disease case: one, the next, and now and then four of which nobody has a record. */
export const sharersOf = (id: number, { animal }: Pick<Recorded, 'animal'>): { animal: number; count: number; whose?: string }[] => [
  { animal, count: 1 },
  { animal: (animal + 1) % animals, count: 1 },
  ...(id % 3 ? [] : [{ animal: -1, count: 4, whose: `Pen ${id}` }]),
]

function dosesOf(id: number, one: Recorded, now: Date): Dose[] {
  const { form, animal, daysAgo = 0, given, open = false, said } = one
  const start = daysAgo ? { time: dayEnd(later({ time: now, isWholeDay: false }, -daysAgo).time), isWholeDay: true } : { time: now, isWholeDay: false }
  const doses = given.flatMap(({ line, protocol, dose }): Partial<Dose>[] => {
    if (line) return lineDoses(line, one, start)
    if (protocol) return protocolDoses(protocol, one, start)
    if (!dose) return []
    const { product, quantity } = planned(animal, dose.place)
    const { withdrawalMeat: meat, withdrawalMilk: milk, itemName } = product
    return [{ ...start, begin: start.time, product: itemName, quantity, meat, milk, owns: 1, order: dose.order, batch: dose.batch ?? '' }]
  }).map((dose) => ({ id, form, animal, open, isProtocol: false, ...dose, ...(said && { order: said }), ...(form === 'case' && { begin: now }) }) as Dose)
  if (form === 'unknown') return Array.from({ length: unknownOnes }, (_, place) => doses.map((dose) => ({ ...dose, whose: `Unknown${place + 1}` }))).flat()
  if (form !== 'case') return doses
  const sharers = sharersOf(id, one)
  const all = sharers.reduce((sum, { count }) => sum + count, 0)
  return doses.flatMap((dose) =>
    sharers.map(({ count, whose, ...sharer }) => ({
      ...dose,
      ...sharer,
      ...(whose && { whose: `${count} × ${whose}` }),
      quantity: (dose.quantity * count) / all,
    }))
  )
}

export const dosesAfter = (steps: readonly Step[], now: Date): Dose[] => [...stateAfter(steps)].flatMap(([id, one]) => dosesOf(id, one, now))

export const isHandedOver = ({ order }: Pick<Dose, 'order'>): boolean => order === 'Dispensed' || order === 'Administered'

/** Whether the note charges it. In a practice with products of its own, only where one of them stands for it. */
export function isCharged({ form, order, owns }: Dose): boolean {
  if (form === 'case') return true
  if (charging.way === 'standard' || charging.way === 'france') return true
  return charging.way.startsWith('level') && charging.way !== 'level1' && isHandedOver({ order }) && owns === 1
}

export const byHand = (steps: readonly Step[]) =>
  steps.flatMap((step) => (step.does === 'byHand' ? { product: products[step.product]!.itemName, quantity: step.quantity } : []))

/** The products on whose lines somebody has typed a batch, as long as something stands there. */
export function withTypedBatch(steps: readonly Step[], now: Date): Set<string> {
  const typed = new Set<string>()
  for (const [place, step] of steps.entries()) {
    const before = steps.slice(0, place + 1)
    const held = new Set(
      [...dosesAfter(before, now).filter((dose) => dose.form !== 'case' && isCharged(dose)), ...byHand(before)].map(({ product }) => product),
    )
    for (const product of typed) if (!held.has(product)) typed.delete(product)
    if (step.does === 'typeBatch' && held.has(products[step.product]!.itemName)) typed.add(products[step.product]!.itemName)
  }
  return typed
}
