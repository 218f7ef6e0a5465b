// Makes random lists of steps, goes through them, and shrinks those that show a fault to the fewest that still do.

export interface Fault {
  place: string
  what: readonly string[]
}

export interface Outcome<Step> {
  faults: readonly Fault[]
  /** The steps that could be done. */
  done: readonly Step[]
}

/** Nobody can do that: the app won't take it, or what it is about is gone. */
export class Refused extends Error {}

/** What can't be done is left out. `compare` tells what is wrong after each step. */
export async function goThrough<Step extends { does: string }>(
  steps: readonly Step[],
  perform: (step: Step, before: readonly Step[]) => Promise<void>,
  compare: (done: readonly Step[]) => Promise<readonly Fault[]> = async () => [],
): Promise<Outcome<Step>> {
  let done: readonly Step[] = []
  for (const step of steps) {
    const now = [...done, step]
    try {
      await perform(step, done)
      const faults = await compare(now)
      if (faults.length) return { faults, done: now }
      done = now
    } catch (failure) {
      if (!(failure instanceof Refused)) return { faults: [{ place: `${step.does} fails`, what: [String((failure as Error).stack)] }], done: now }
    }
  }
  return { faults: [], done }
}

/** The same choices for the same seed. */
export class Chance {
  constructor(private state: number) {}

  private next(): number {
    this.state = (this.state + 0x6d2b79f5) | 0
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }

  whole = (least: number, most: number): number => least + Math.floor(this.next() * (most - least + 1))
  is = (part: number): boolean => this.next() < part
  pick = <Value>(list: readonly Value[]): Value => list[this.whole(0, list.length - 1)]!
  several = <Value>(count: number, make: (place: number) => Value): Value[] => Array.from({ length: count }, (_, place) => make(place))
}

/** "1-200", as `npm run long` was given it. */
export function seeds(usual: string): number[] {
  const [first = 1, last = first] = (process.env.SEEDS ?? usual).split('-').map(Number)
  return Array.from({ length: last - first + 1 }, (_, place) => first + place)
}

/** What a step can do without. */
const spare = ['order', 'batch', 'delay', 'course', 'standard', 'cascade', 'meat', 'daysAgo', 'open', 'said']

/** A step with less in it: without one of these, or with one of several things. */
function* simpler<Value>(value: Value): Generator<Value> {
  if (Array.isArray(value)) {
    if (value.length > 1) { for (const one of value as unknown[]) yield [one] as Value }
    for (const [place, one] of (value as unknown[]).entries()) { for (const less of simpler(one)) yield (value as unknown[]).with(place, less) as Value }
  } else if (value && typeof value === 'object') {
    for (const [name, field] of Object.entries(value)) {
      if (spare.includes(name)) yield Object.fromEntries(Object.entries(value).filter(([other]) => other !== name)) as Value
      for (const less of simpler(field)) yield { ...value, [name]: less }
    }
  }
}

async function shrink<Step>({ faults: [fault], done }: Outcome<Step>, run: (steps: readonly Step[]) => Promise<Outcome<Step>>): Promise<Outcome<Step>> {
  const shows = async (steps: readonly Step[]): Promise<boolean> => (await run(steps)).faults[0]?.place === fault!.place
  let least = done
  for (let place = least.length - 1; place >= 0; place--) {
    const fewer = least.toSpliced(place, 1)
    if (await shows(fewer)) least = fewer
  }
  for (let place = 0; place < least.length; place++) {
    for (const less of simpler(least[place]!)) {
      if (!(await shows(least.with(place, less)))) continue
      least = least.with(place--, less)
      break
    }
  }
  return run(least)
}

const inWords = <Step>({ faults, done }: Outcome<Step>): string =>
  [...done.map((step) => JSON.stringify(step)), ...faults.flatMap(({ place, what }) => [`${place}:`, ...what.slice(0, 8).map((one) => `  ${one}`)])].join('\n')

/** Of each kind of fault the smallest list of steps that shows it. */
export async function faultsOf<Step>(
  all: readonly number[],
  make: (seed: number) => readonly Step[],
  run: (steps: readonly Step[]) => Promise<Outcome<Step>>,
): Promise<string[]> {
  const found = new Map<string, string>()
  for (const seed of all) {
    const outcome = await run(make(seed))
    const place = outcome.faults[0]?.place
    if (place && !found.has(place)) found.set(place, `seed ${seed}\n${inWords(await shrink(outcome, run))}`)
  }
  return [...found.values()]
}

// ---------------------------------------------------------------- comparing

export type Sums = ReadonlyMap<string, number>

export function sumsOf<One>(list: readonly One[], key: (one: One) => string, quantity: (one: One) => number): Sums {
  const sums = new Map<string, number>()
  for (const one of list) sums.set(key(one), (sums.get(key(one)) ?? 0) + quantity(one))
  return sums
}

export const keyIn = ({ key }: { key: string }): string => key
export const quantityIn = ({ quantity }: { quantity: number }): number => quantity

/** Collects what differs. Papers round: `apart` is how far two sums may be. */
export class Comparison {
  readonly faults: Fault[] = []

  sums(place: string, expected: Sums, found: Sums, apart = 0.006): void {
    const keys = [...new Set([...expected.keys(), ...found.keys()])].filter((key) => Math.abs((expected.get(key) ?? 0) - (found.get(key) ?? 0)) > apart)
    if (keys.length) this.faults.push({ place, what: keys.map((key) => `${key}: expected ${expected.get(key) ?? 0}, found ${found.get(key) ?? 0}`) })
  }

  same(place: string, expected: unknown, found: unknown): void {
    const [one, other] = [inOrder(expected), inOrder(found)]
    if (one === other) return
    const from = [...one].findIndex((letter, at) => letter !== other[at])
    this.faults.push({ place, what: [one, other].map((text) => text.slice(Math.max(0, from - 150), from + 150)) })
  }
}

/** The order of fields says nothing. */
const inOrder = (value: unknown): string =>
  JSON.stringify(
    value,
    (
      _,
      one: unknown,
    ) => (one && typeof one === 'object' && !Array.isArray(one) ? Object.fromEntries(Object.entries(one).sort(([a], [b]) => (a < b ? -1 : 1))) : one),
  ) ?? ''
