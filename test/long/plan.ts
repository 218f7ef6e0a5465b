// Random visits as plain data.
import { charging, library } from './device'
import { Chance } from './shrink'

const { StandardProducts, PracticeProducts, StandardServices, Units } = library.Billing!
const routes = {
  'Amoxicillin 150': 'Intramuscular',
  'Meloxicam': 'Subcutaneous',
  'Tulathromycin': 'Subcutaneous',
  'Cloxacillin 200': 'Intramammary',
  'Oxytetracycline 200': 'Intramuscular',
  'Ketoprofen': 'Intramuscular',
}
export const ownsOf = (id: string) => PracticeProducts.filter(({ StdProductID }) => StdProductID === id)
export const products = Object.entries(routes).map(([name, route]) => {
  const product = StandardProducts.find(({ itemName }) => itemName.startsWith(name))!
  return { ...product, own: ownsOf(product.productId)[0]!.productId, unit: Units.find(({ ID }) => ID === product.StandardUnitId)!, route }
})
const groups = library.LabTest!.Protocols
export const protocols = groups.flatMap(({ Protocols }) => Protocols).filter(({ IsArchived, Steps }) => !IsArchived && Steps.length)
const allProtocols = [...protocols.keys()]
const fertility = allProtocols.filter((place) => groups[0]!.Protocols.includes(protocols[place]!))
export const services = StandardServices.slice(0, 3).map(({ productId, itemName }) => ({ data: productId, value: itemName }))

export type Order = 'Administered' | 'Dispensed' | 'ToBeDelivered' | 'Other'
export interface Line {
  product: number
  quantity: number
  order?: Order
  batch?: string
  /** Days until the first dose. */
  delay?: number
  course?: { every: number; unit: 'Days' | 'Hours'; for: number }
  /** In a practice with products of its own, one of the list that all have. */
  standard?: boolean
  /** Used otherwise than its label says. */
  cascade?: boolean
  /** A withdrawal period that the vet has typed. */
  meat?: number
}
/** `dose`: of those that the practice has planned for the animal. */
export interface Given {
  line?: Line
  protocol?: { place: number; delay?: number }
  procedure?: { service: number; quantity: number }
  dose?: { place: number; order: Order; batch?: string }
}

/** Those of the second line are treatments that were added to a score, a calf's record, a trimming, or a suckler cow's record. */
export const forms = [
  ...[
    'treatment',
    'treatment',
    'treatment',
    'scan',
    'beef',
    'newBeef',
    'udder',
    'dryOff',
    'herdVisit',
    'sample',
    'unknown',
    'case',
    'case',
    'tracker',
  ] as const,
  ...['onScore', 'onCalf', 'onClaws', 'onClaws', 'onBeef'] as const,
]
export type Form = (typeof forms)[number]
export const isAdded = (form: Form): boolean => form.startsWith('on')
/** An animal has one of these on a visit. */
const single: readonly Form[] = ['scan', 'beef', 'newBeef', 'herdVisit', 'sample']

/** Eight cows of the herd, then numbers that were typed. */
export const animals = 12
/** Where the same ones are to come again and again: two of each. */
export const fewAnimals = [6, 7, 8, 9] as const
export interface Recorded {
  form: Form
  animal: number
  daysAgo?: number
  given: readonly Given[]
  /** Nobody knows yet when it begins. */
  open?: boolean
  /** Chosen on the note's activity panel. */
  said?: Order
  /** What it was added to is gone. */
  alone?: boolean
}

export type Step =
  & { id: number }
  & (
    | { does: 'record'; one: Recorded }
    /** `given`, `animal`, `daysAgo` or `said` is another one now, or it is `alone`. Without any it is saved as it is. */
    | { does: 'change'; to: Partial<Recorded> }
    | { does: 'delete' }
    /** The app is closed and opened again. */
    | { does: 'reopen' }
    /** On the note itself. */
    | { does: 'byHand'; product: number; quantity: number }
    | { does: 'typeBatch'; product: number }
  )

/** What stands after these steps, by their IDs. */
export function stateAfter<One = Recorded>(steps: readonly { id: number; does: string; one?: One; to?: Partial<One> }[]): Map<number, One> {
  const now = new Map<number, One>()
  for (const { id, does, one, to } of steps) {
    if (does === 'record') now.set(id, one!)
    else if (does === 'delete') now.delete(id)
    else if (does === 'change') now.set(id, { ...now.get(id)!, ...to })
  }
  return now
}

// ---------------------------------------------------------------- by chance

const courses = [{ every: 1, unit: 'Days', for: 3 }, { every: 12, unit: 'Hours', for: 2 }, { every: 2, unit: 'Days', for: 6 }] as const

const plainLine = (chance: Chance): Line => ({
  product: chance.whole(0, products.length - 1),
  quantity: chance.pick([5, 10, 12.5, 20]),
  ...(chance.is(0.5) && { batch: chance.pick(['A1', 'B2']) }),
})

const line = (chance: Chance): Line => ({
  ...plainLine(chance),
  ...(chance.is(0.7) && { order: chance.pick(['Administered', 'Administered', 'Dispensed', 'ToBeDelivered', 'Other']) }),
  ...(chance.is(0.15) && { delay: 2 }),
  ...(chance.is(0.3) && { course: chance.pick(courses) }),
  ...(chance.is(0.15) && { standard: true }),
  ...(chance.is(0.15) && chance.pick([{ cascade: true }, { meat: 40 }])),
})

const protocolOf = (chance: Chance, from: readonly number[], mayWait = true): Given => ({
  protocol: { place: chance.pick(from), ...(mayWait && chance.is(0.25) && { delay: 2 }) },
})

function givenBy(form: Form, chance: Chance, daysAgo = 0): Given[] {
  switch (form) {
    case 'scan':
    case 'beef':
    case 'newBeef':
      return [protocolOf(chance, fertility)]
    // Nobody plans a drying off for a day that is over.
    case 'dryOff':
      return [protocolOf(chance, allProtocols, !daysAgo)]
    case 'udder':
    case 'sample':
      return [chance.is(0.6) ? { line: { ...line(chance), delay: 0, standard: true } } : protocolOf(chance, allProtocols, false)]
    case 'herdVisit':
      return [{ line: plainLine(chance) }, { line: plainLine(chance) }, protocolOf(chance, fertility)].slice(chance.whole(0, 2))
    case 'case':
      return [...new Set(chance.several(chance.whole(1, 3), () => chance.whole(0, products.length - 1)))].map((product) => ({
        line: { product, quantity: chance.pick([5, 10, 20]) },
      }))
    case 'tracker':
      return [{ dose: { place: chance.whole(0, 1), order: chance.pick(['Administered', 'Administered', 'Dispensed', 'ToBeDelivered']) } }]
    default: {
      const given: Given[] = chance.several(chance.whole(0, 2), () => ({ line: line(chance) }))
      if (chance.is(0.3) || !given.length) given.push(protocolOf(chance, allProtocols))
      if (chance.is(0.2)) given.push({ procedure: { service: chance.whole(0, 2), quantity: chance.whole(1, 2) } })
      return given
    }
  }
}

/** One thing is corrected, or everything is entered anew. */
function corrected({ form, given, daysAgo }: Recorded, chance: Chance): readonly Given[] {
  if (form === 'tracker') return [{ dose: { ...given[0]!.dose!, order: chance.pick(['Administered', 'Dispensed', 'ToBeDelivered']) } }]
  if (chance.is(0.2) && form !== 'case') return givenBy(form, chance, daysAgo)
  const place = chance.whole(0, given.length - 1)
  const { line: old } = given[place]!
  if (!old) return given
  const field = form === 'case'
    ? 'quantity'
    : chance.pick(['quantity', 'batch', 'product', ...(form === 'herdVisit' ? [] : ['order', 'course'] as const)] as const)
  const next = { ...old, [field]: line(chance)[field] }
  // An emptied field takes no batch from the doses of a course.
  return given.with(place, { line: old.course && !next.batch ? { ...next, batch: old.batch } : next })
}

function changeOf(one: Recorded, chance: Chance, isTaken: (animal: number) => boolean): Partial<Recorded> | null {
  const { form, given, daysAgo = 0 } = one
  switch (chance.pick(['given', 'given', 'animal', 'same', 'day', 'alone', 'said', 'said'])) {
    case 'given':
      // The choice on the panel belongs to what was recorded then.
      return one.said ? null : { given: corrected(one, chance) }
    case 'animal': {
      const animal = chance.whole(0, animals - 1)
      return ['tracker', 'sample', 'unknown'].includes(form) || isTaken(animal) ? null : { animal }
    }
    case 'same':
      return ['tracker', 'case'].includes(form) ? null : {}
    case 'day':
      return ['tracker', 'sample', 'dryOff', 'case'].includes(form) ? null : { daysAgo: chance.pick([1, 2, 3].filter((day) => day !== daysAgo)) }
    case 'alone':
      return isAdded(form) && !one.alone ? { alone: true } : null
    default:
      // Elsewhere the choice lives on the note alone.
      return (form === 'treatment' || isAdded(form)) && given.every(({ line: held }) => held && !held.course)
        ? { said: chance.pick(['ToBeDelivered', 'Dispensed', 'Administered']) }
        : null
  }
}

const withoutBatches = (steps: readonly Step[]): Step[] =>
  JSON.parse(JSON.stringify(steps, (name, value: unknown) => (name === 'batch' ? undefined : value))) as Step[]

export function visitOf(seed: number): Step[] {
  const chance = new Chance(seed)
  // They are typed with the animals, or on the note's lines.
  const isOnLines = chance.is(0.3)
  const steps: Step[] = []
  for (let id = 1, last = chance.whole(5, 20); id <= last; id++) {
    const form = chance.pick(forms)
    const alive = (): [number, Recorded][] => [...stateAfter(steps)]
    const isTaken = (kind: Form, animal: number): boolean =>
      single.includes(kind) && alive().some(([, other]) => other.form === kind && other.animal === animal)
    const daysAgo = form !== 'tracker' && chance.is(0.1) ? 2 : 0
    const one: Recorded = {
      form,
      // Every other cow of the herd has planned treatments.
      animal: form === 'tracker' ? 2 * chance.whole(0, 3) : chance.whole(0, animals - 1),
      given: givenBy(form, chance, daysAgo),
      ...(daysAgo && { daysAgo }),
      ...(form === 'treatment' && chance.is(0.1) && { open: true }),
    }
    const isTracked = alive().some(([, other]) =>
      form === 'tracker' && other.animal === one.animal && other.given[0]!.dose?.place === one.given[0]!.dose!.place
    )
    // French notes know no disease cases.
    if (isTracked || isTaken(form, one.animal) || (form === 'case' && charging.way === 'france')) continue
    steps.push({ does: 'record', id, one })
    if (chance.is(0.05)) steps.push({ does: 'reopen', id: 0 })
    if (chance.is(0.05)) steps.push({ does: 'byHand', id: 0, product: chance.whole(0, products.length - 1), quantity: chance.pick([5, 50]) })
    if (isOnLines && chance.is(0.15)) steps.push({ does: 'typeBatch', id: 0, product: chance.whole(0, products.length - 1) })
    while (chance.is(0.35) && alive().length) {
      const [meant, old] = chance.pick(alive())
      if (chance.is(0.1)) {
        if (old.form !== 'tracker') steps.push({ does: 'delete', id: meant })
        continue
      }
      const to = changeOf(old, chance, (animal) => isTaken(old.form, animal))
      if (to) steps.push({ does: 'change', id: meant, to })
    }
  }
  return isOnLines ? withoutBatches(steps) : steps
}
