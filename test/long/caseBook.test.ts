// The case book: all animals of a case get a medicine, or some of them. The cases themselves, their report and the next visit have to tell
// the same, also once two devices have gone on with them.
import { beforeAll, expect, test } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import { sameId } from '@/core/ids'
import { documentOf } from '@/logic/reports/report'
import { bookEntry, bookOf, changeAnimal, newBookCase, storedCase, withAnimals, withoutAnimals, type BookCase } from '@/models/caseBook/case'
import {
  doseOf,
  givenTo,
  givingIn,
  givingOf,
  giveToAll,
  givingProblems,
  productIn,
  treated,
  untreated,
  withoutProduct,
  withProduct,
} from '@/models/caseBook/treatments'
import { _getAnimal } from '@/models/clients/animals'
import { findDataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { caseBook } from '@/pages/entries/caseBook/caseBook'
import { chargeBy, rowsIn, sent, startApp, written } from './device'
import { cows, nameOf, refuse, supplied, Visit } from './entering'
import { cards, officeWith } from './office'
import { fewAnimals, products } from './plan'
import { Chance, Comparison, faultsOf, goThrough, keyIn, quantityIn, Refused, seeds, sumsOf, type Fault, type Outcome, type Sums } from './shrink'
import { onTwoDevices, type Shared } from './two'

interface Dose {
  product: number
  quantity: number
  batch?: string
  /** Once a day for 3 days. */
  course?: true
}
type Step =
  & { id: number }
  & (
    | { does: 'record'; animals: readonly number[] }
    | { does: 'join' | 'leave'; animal: number }
    /** To each animal of the case, shared out among them, or to one. */
    | { does: 'give'; to: 'Replicate' | 'Split' | number; dose: Dose }
    /** From one animal, or from all. */
    | { does: 'takeBack'; product: number; animal?: number }
    | { does: 'move'; daysAgo: number }
    | { does: 'delete' | 'reopen' }
  )

const anyDose = (chance: Chance, product: number): Dose => ({
  ...{ product, quantity: chance.pick([5, 10, 60]) },
  ...(chance.is(0.5) && { batch: 'A1' }),
  ...(chance.is(0.3) && { course: true }),
})

function bookFor(seed: number): Step[] {
  const chance = new Chance(seed)
  const steps: Step[] = []
  for (let id = 1, last = chance.whole(1, 3); id <= last; id++) {
    steps.push({ does: 'record', id, animals: [...new Set(chance.several(chance.whole(1, 5), () => chance.pick(fewAnimals)))] })
    for (let left = chance.whole(2, 12); left; left--) {
      const [animal, product, at] = [chance.pick(fewAnimals), chance.whole(0, products.length - 1), { id: chance.whole(1, id) }]
      const dose = anyDose(chance, product)
      steps.push(chance.pick<Step>([
        { does: 'give', ...at, to: 'Replicate', dose },
        { does: 'give', ...at, to: 'Split', dose },
        { does: 'give', ...at, to: animal, dose },
        { does: 'takeBack', ...at, product, ...(chance.is(0.7) && { animal }) },
        { does: 'join', ...at, animal },
        { does: 'leave', ...at, animal },
        { does: 'move', ...at, daysAgo: chance.whole(0, 3) },
        chance.is(0.3) ? { does: 'delete', ...at } : { does: 'reopen', id: 0 },
      ]))
    }
  }
  return steps
}

// ---------------------------------------------------------------- what follows from it

interface Case {
  animals: readonly number[]
  daysAgo: number
  given: readonly (Dose & { animal: number })[]
}

function changed(one: Case, step: Step): Case {
  const { animals: all, given } = one
  const without = (isGone: (dose: Case['given'][number]) => boolean) => given.filter((dose) => !isGone(dose))
  if (step.does === 'join') return { ...one, animals: [...new Set([...all, step.animal])] }
  if (step.does === 'leave') return { ...one, animals: all.filter((animal) => animal !== step.animal), given: without(({ animal }) => animal === step.animal) }
  if (step.does === 'move') return { ...one, daysAgo: step.daysAgo }
  if (step.does === 'takeBack') return { ...one, given: without(({ animal, product }) => product === step.product && animal === (step.animal ?? animal)) }
  if (step.does !== 'give') return one
  const { to, dose } = step
  const whom = typeof to === 'number' ? [to] : all
  const quantity = to === 'Split' ? dose.quantity / all.length : dose.quantity
  const others = without(({ animal, product }) => product === dose.product && whom.includes(animal))
  return { ...one, given: [...others, ...whom.map((animal) => ({ ...dose, quantity, animal }))] }
}

function casesAfter(steps: readonly Step[]): Map<number, Case> {
  const now = new Map<number, Case>()
  for (const step of steps) {
    if (step.does === 'record') now.set(step.id, { animals: step.animals, daysAgo: 0, given: [] })
    else if (step.does === 'delete') now.delete(step.id)
    else if (now.has(step.id)) now.set(step.id, changed(now.get(step.id)!, step))
  }
  return now
}

const dosesAfter = (steps: readonly Step[]) =>
  [...casesAfter(steps)].flatMap(([id, { daysAgo, given }]) =>
    given.map((dose) => ({ ...dose, id, day: dayjs().subtract(daysAgo, 'day').format('YYYY-MM-DD') }))
  )

// ---------------------------------------------------------------- as a vet enters it

const keyOf = (animal: number): string => cows[animal]?.ID ?? nameOf(animal)
const knownOrTyped = (animal: number) => (cows[animal] ? _getAnimal(cows[animal].ID)! : nameOf(animal))

class Book {
  readonly visit = new Visit()
  private readonly entries = new Map<number, string>()

  idOf = (entry: string): number => [...this.entries].find(([, ID]) => sameId(ID, entry))![0]

  async begin(): Promise<this> {
    await this.visit.begin()
    return this
  }

  perform = async (step: Step, before: readonly Step[]): Promise<void> => {
    const { task } = this.visit
    if (step.does === 'reopen') return this.visit.reopen()
    if (step.does === 'record') {
      const begun = newBookCase(bookOf(task).map(({ Name }) => Name))
      const after = bookEntry({ ...withAnimals(begun, step.animals.map(knownOrTyped)), EventDate: localText(dayjs().startOf('day')) })
      this.entries.set(step.id, after.ID)
      return changeEntries(task, [{ after }])
    }
    const one = casesAfter(before).get(step.id)
    if (!one) throw new Refused('It is gone')
    if (step.does === 'delete') return caseBook.records.remove(task, this.entries.get(step.id)!)
    const entry = findDataEntry(task, this.entries.get(step.id)!)!
    const now = bookOf(task).find(({ ID }) => sameId(ID, entry.ID))!
    await changeEntries(task, [{ before: entry, after: bookEntry(edited(now, step, one)) }])
  }
}

function edited(now: BookCase, step: Step, { animals: all }: Case): BookCase {
  if (step.does === 'join') return withAnimals(now, [knownOrTyped(step.animal)])
  if (step.does === 'leave') return withoutAnimals(now, [keyOf(step.animal)])
  if (step.does === 'move') return { ...now, EventDate: localText(dayjs().subtract(step.daysAgo, 'day').startOf('day')) }
  if (step.does === 'takeBack') {
    const line = productIn(now, supplied(step.product))
    if (!line || !all.includes(step.animal ?? all[0]!)) throw new Refused('Nobody has it')
    return step.animal === undefined ? withoutProduct(now, line) : changeAnimal(now, keyOf(step.animal), (animal) => untreated(animal, now, line))
  }
  if (step.does !== 'give') return now
  const { to, dose: { product, quantity: Quantity, batch: BatchNo = '', course } } = step
  const [Course_Every, Course_Every_Duration, Course_For, Course_For_Duration] = course ? [1, 'Days', 3, 'Days'] as const : ['', '', '', ''] as const
  const how = { Quantity, BatchNo, Expiration: '', Course_Every, Course_Every_Duration, Course_For, Course_For_Duration }
  const next = withProduct(now, supplied(product))
  const line = productIn(next, supplied(product))!
  if (typeof to === 'number') {
    if (!all.includes(to)) throw new Refused('She is well')
    return changeAnimal(next, keyOf(to), (animal) => treated(animal, next, line, { ...givingIn(animal, line), ...how }))
  }
  const giving = { ...givingOf(line), ...how }
  refuse(givingProblems(line, giving, to, all.length))
  return giveToAll(next, line, giving, to)
}

// ---------------------------------------------------------------- what each place tells

const nameFor = ({ product }: Dose): string => supplied(product).value

const givenIn = (cases: readonly BookCase[], idOf: Book['idOf']): Sums => {
  const given = cases.flatMap((one) =>
    one.Animals.flatMap((animal) =>
      givenTo(animal).map((dose) => ({ key: `${idOf(one.ID)} | ${animal.ID} | ${dose.ProductDescription}`, quantity: doseOf(dose) }))
    )
  )
  return sumsOf(given, keyIn, quantityIn)
}

async function comparePlaces({ visit: { task }, idOf }: Book, steps: readonly Step[]): Promise<readonly Fault[]> {
  const compare = new Comparison()
  const doses = dosesAfter(steps)
  compare.sums('cases', sumsOf(doses, (dose) => `${dose.id} | ${nameOf(dose.animal)} | ${nameFor(dose)}`, quantityIn), givenIn(bookOf(task), idOf))
  const rows = rowsIn(await written(documentOf(caseBook.report!, task), task))
  const reported = rows.flatMap(({ Treatments = '', ...row }) =>
    [...Treatments.matchAll(/^(.+) ([\d.]+) \S+\n(.*)/gm)].map(([, name, quantity, details]) => ({
      key: `${row['Animal ID']} | ${name} | ${/ A1 /.test(details!)} | ${/ for 3 days/.test(details!)} | ${
        /Withdrawal (\w+) .*Withdrawal (\w+)/.exec(details!)?.slice(1).join()
      }`,
      quantity: Number(quantity),
    }))
  )
  const told = (dose: Dose & { animal: number }): string => {
    const { withdrawalMeat, withdrawalMilk } = products[dose.product]!
    return `${nameOf(dose.animal)} | ${nameFor(dose)} | ${!!dose.batch} | ${!!dose.course} | ${withdrawalMeat || 'Unknown'},${withdrawalMilk || 'Unknown'}`
  }
  compare.sums('report', sumsOf(doses, told, quantityIn), sumsOf(reported, keyIn, quantityIn), 0.03)
  compare.sums(
    'cards of the next visit',
    sumsOf(
      doses.filter(({ animal }) => cows[animal]),
      (dose) => `${nameFor(dose)} | ${nameOf(dose.animal)} | ${dose.day}`,
      ({ quantity, course }) => quantity * (course ? 3 : 1),
    ),
    sumsOf(cards(await officeWith(sent(task))), keyIn, quantityIn),
    0.03,
  )
  return compare.faults
}

beforeAll(async () => {
  await startApp()
  chargeBy('standard')
}, 120_000)

async function onOne(steps: readonly Step[]): Promise<Outcome<Step>> {
  const book = await new Book().begin()
  return goThrough(steps, book.perform, (done) => comparePlaces(book, done))
}

test('case book, report and next visit tell the same', async () => {
  expect(await faultsOf(seeds('1-5'), bookFor, onOne)).toEqual([])
}, 3_600_000)

/** Each gives to animals of its own, or a product of its own to all. The phone alone adds animals, to which the tablet gives nothing. */
function bookOnTwo(seed: number): Shared<Step>[] {
  const chance = new Chance(seed)
  const later = chance.several(chance.whole(2, 8), (): Shared<Step> => {
    const [id, animal] = [chance.whole(1, 2), chance.pick(fewAnimals)]
    const device = animal % 2 ? 'phone' : 'tablet'
    if (chance.is(0.2)) return { does: 'join', id, animal, device: 'phone' }
    if (chance.is(0.2)) return { does: 'give', id, to: 'Replicate', dose: anyDose(chance, device === 'phone' ? 4 : 5), device }
    return { does: 'give', id, to: animal, dose: anyDose(chance, chance.whole(0, 1)), device }
  })
  return [...bookFor(seed), ...later]
}

async function onTwo(steps: readonly Shared<Step>[]): Promise<Outcome<Shared<Step>>> {
  const book = await new Book().begin()
  return onTwoDevices(book.visit, steps, book.perform, ({ ExDxTxPx }, done) => {
    const compare = new Comparison()
    const doses = dosesAfter(done.toSorted((one, other) => Number(one.device === 'phone') - Number(other.device === 'phone')))
    const { AllCases = [] } = (ExDxTxPx ?? {}) as { AllCases?: readonly BookCase[] }
    const wanted = sumsOf(doses, (dose) => `${dose.id} | ${nameOf(dose.animal)} | ${nameFor(dose)}`, quantityIn)
    compare.sums('united cases', wanted, givenIn(AllCases.map(storedCase), book.idOf))
    return compare.faults
  })
}

test('what two devices have given in one case was given once', async () => {
  expect(await faultsOf(seeds('1-5'), bookOnTwo, onTwo)).toEqual([])
}, 3_600_000)
