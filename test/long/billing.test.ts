// The older billing form, for practices without delivery notes: its two papers and what the farmer has bought have to tell the same, also
// once two devices have gone on with it.
import { beforeAll, expect, test } from 'vitest'
import { localText } from '@/core/dates'
import { sameId } from '@/core/ids'
import { session } from '@/core/session'
import type { BillingRecord } from '@/data/contract/billing'
import { editBilling } from '@/logic/billing/billing'
import { billingNote, scriptOf } from '@/logic/billing/documents'
import { AdviceSheet, adviceOf, firstSheet, sheetFor } from '@/models/billing/adviceSheet'
import { adviceFor, billingOf, lineFor, withAdvice, withLine, withoutLine } from '@/models/billing/form'
import { solutions } from '@/static/modules'
import { animalIn, number, rowsIn, sent, startApp, written } from './device'
import { chooseAnimal, nameOf, refuse, supplied, Visit, whoIs } from './entering'
import { officeWith, purchases } from './office'
import { fewAnimals, products, stateAfter } from './plan'
import { Chance, Comparison, faultsOf, goThrough, quantityIn, Refused, seeds, sumsOf, type Fault, type Outcome } from './shrink'
import { onTwoDevices, type Shared } from './two'

interface Line {
  product: number
  quantity: number
  batch?: string
}
interface Advised {
  /** By its ID. */
  line: number
  dose: number
}
type Step =
  & { id: number }
  & (
    | { does: 'record'; one: Line }
    | { does: 'change'; to: Partial<Line> }
    | { does: 'delete' }
    | { does: 'reopen' }
    /** What an animal gets of these lines, in place of what was said of her before. */
    | { does: 'advise'; animal: number; doses: readonly Advised[] }
  )

function formFor(seed: number): Step[] {
  const chance = new Chance(seed)
  const steps: Step[] = []
  for (let id = 1, last = chance.whole(3, 14); id <= last; id++) {
    const lines = [...stateAfter<Line>(steps).keys()]
    const said = { quantity: chance.pick([1, 5, 12.5, 100]), batch: chance.pick(['', 'A1', 'B2']) }
    if (!lines.length || chance.is(0.35)) {
      steps.push({ does: 'record', id, one: { product: chance.whole(0, products.length - 1), ...said } })
      continue
    }
    const doses = lines.filter(() => chance.is(0.7)).map((line) => ({ line, dose: chance.pick([1, 2.5, 15]) }))
    const advise: Step = { does: 'advise', id: 0, animal: chance.pick(fewAnimals), doses }
    steps.push(chance.pick<Step>([
      ...[advise, advise, advise],
      { does: 'change', id: chance.pick(lines), to: said },
      { does: 'delete', id: chance.pick(lines) },
      { does: 'reopen', id: 0 },
    ]))
  }
  return steps
}

/** The last word on each animal counts, as far as the lines are still there. */
function advisedAfter(steps: readonly Step[]) {
  const lines = stateAfter<Line>(steps)
  const last = new Map(steps.flatMap((step) => (step.does === 'advise' ? [[step.animal, step.doses] as const] : [])))
  return [...last].flatMap(([animal, doses]) =>
    doses.filter(({ line }) => lines.has(line)).map((one) => ({ ...one, animal, product: lines.get(one.line)!.product }))
  )
}

class Form {
  readonly visit = new Visit()
  private readonly lines = new Map<number, string>()

  idOf = (line: string): number => [...this.lines].find(([, ID]) => sameId(ID, line))![0]

  async begin(): Promise<this> {
    await this.visit.begin()
    return this
  }

  perform = async (step: Step, before: readonly Step[]): Promise<void> => {
    const { task } = this.visit
    const ID = this.lines.get(step.id)!
    if (step.does === 'reopen') return this.visit.reopen()
    if (step.does === 'advise') return this.advise(step)
    if (step.does === 'record') {
      const { product, quantity: Quantity, batch: BN = '' } = step.one
      const line = { ...lineFor(supplied(product)), Quantity, BN, Outer: products[product]!.unit.Name }
      this.lines.set(step.id, line.ID)
      return editBilling(task, (now) => withLine(now, line))
    }
    if (!stateAfter<Line>(before).has(step.id)) throw new Refused('It is gone')
    if (step.does === 'delete') return editBilling(task, (now) => withoutLine(now, { ID }))
    const { quantity: Quantity, batch: BN = '' } = step.to
    const line = billingOf(task).DeliveryNoteProducts.find((one) => sameId(one.ID, ID))!
    return editBilling(task, (now) => withLine(now, { ...line, ...(Quantity && { Quantity }), BN }))
  }

  private async advise({ animal, doses }: Extract<Step, { does: 'advise' }>): Promise<void> {
    const { task } = this.visit
    const billing = billingOf(task)
    const whom = whoIs(animal)
    const hers = adviceFor(billing, whom)
    const fresh = new AdviceSheet(firstSheet(billing, localText()))
    const sheet = hers.length ? new AdviceSheet(sheetFor(hers, fresh)) : fresh
    if (!hers.length) chooseAnimal(sheet, animal)
    for (const one of sheet.Products) {
      const said = doses.find(({ line }) => line === this.idOf(one.DNID))
      Object.assign(one, { isTicked: !!said, ...(said && { Dosage: said.dose }) })
    }
    if (!hers.length && sheet.isBlank()) throw new Refused('Nothing is said of her')
    refuse(sheet.problems())
    await editBilling(task, (now) => ({ ...withAdvice(now, sheet, adviceOf(sheet, now)), DNAEventDate: sheet.EventDate }))
  }
}

beforeAll(async () => {
  await startApp()
  const { NewDeliveryNotes, OperatorDeliveryNote, CommunicatorDeliveryNote, AdvisorDeliveryNote, AdvocateDeliveryNote } = solutions
  const { FrenchDeliveryNotes, SyndromicSurveillance, SyndromicSurveillanceTreatments } = solutions
  const newer: readonly number[] = [
    ...[NewDeliveryNotes, OperatorDeliveryNote, CommunicatorDeliveryNote, AdvisorDeliveryNote, AdvocateDeliveryNote],
    ...[FrenchDeliveryNotes, SyndromicSurveillance, SyndromicSurveillanceTreatments],
  ]
  session.myAccessibleSolutions = Object.values(solutions).filter((module) => !newer.includes(module))
}, 120_000)

const withPeriods = (product: number): string => {
  const { withdrawalMeat, withdrawalMilk } = products[product]!
  return `${supplied(product).value} | ${withdrawalMeat} | ${withdrawalMilk}`
}

async function comparePlaces({ visit: { task } }: Form, steps: readonly Step[]): Promise<readonly Fault[]> {
  const compare = new Comparison()
  const lines = [...stateAfter<Line>(steps).values()]
  const onPaper = sumsOf(lines, ({ product, batch }) => `${supplied(product).value} | ${batch}`, quantityIn)
  const note = rowsIn(await written(billingNote, task))
  compare.sums('note on paper', onPaper, sumsOf(note, (row) => `${row['Product/Service']} | ${row['Batch No.']}`, (row) => number(row['Quantity (Units)'])))
  const script = rowsIn(await written(scriptOf(task), task))
  const [left, advised] = [script.filter(({ Qty }) => Qty), script.filter((row) => row['Animal ID'])]
  compare.sums('prescription, supplied', onPaper, sumsOf(left, (row) => `${row.heading.split(' · ')[0]} | ${row['Batch No.']}`, ({ Qty }) => number(Qty)))
  compare.sums(
    'prescription, doses',
    sumsOf(advisedAfter(steps), ({ animal, product }) => `${nameOf(animal)} | ${withPeriods(product)}`, ({ dose }) => dose),
    sumsOf(
      advised,
      (row) =>
        [animalIn(row['Animal ID']), row.Product, ...[...row['Withdrawal Instructions']!.matchAll(/Withdrawal (\d*)/g)].map(([, period]) => period)].join(
          ' | ',
        ),
      (row) => number(row['Dose Instructions']),
    ),
  )
  compare.sums(
    'purchases',
    sumsOf(lines, ({ product, batch }) => `${withPeriods(product)} | ${batch}`, quantityIn),
    sumsOf(
      purchases(await officeWith(sent(task))),
      ({ Name, BatchNo, WithdrawalMeat, WithdrawalMilk }) => `${Name} | ${WithdrawalMeat} | ${WithdrawalMilk} | ${BatchNo}`,
      ({ Quantity }) => Number(Quantity),
    ),
  )
  return compare.faults
}

async function onOne(steps: readonly Step[]): Promise<Outcome<Step>> {
  const form = await new Form().begin()
  return goThrough(steps, form.perform, (done) => comparePlaces(form, done))
}

test('the older form’s papers and the farmer’s purchases tell the same', async () => {
  expect(await faultsOf(seeds('1-5'), formFor, onOne)).toEqual([])
}, 3_600_000)

/** Each has lines and animals of its own. Whether a line stays that one deletes and the other advises on, nobody can say. */
function formOnTwo(seed: number): Shared<Step>[] {
  const steps = formFor(seed)
  const common = stateAfter<Line>(steps.slice(0, steps.length / 2))
  return steps.flatMap((step, place): Shared<Step>[] => {
    if (place < Math.floor(steps.length / 2)) return [step]
    if (step.does === 'delete' || step.does === 'reopen') return []
    const whose = step.does === 'advise' ? step.animal : step.id
    const doses = step.does === 'advise' ? step.doses.filter(({ line }) => common.has(line) || line % 2 === whose % 2) : []
    return [{ ...step, ...(step.does === 'advise' && { doses }), device: whose % 2 ? 'phone' : 'tablet' }]
  })
}

async function onTwo(steps: readonly Shared<Step>[]): Promise<Outcome<Shared<Step>>> {
  const form = await new Form().begin()
  return onTwoDevices(form.visit, steps, form.perform, ({ Billing }, done) => {
    const compare = new Comparison()
    const { DeliveryNoteProducts = [], BillingAdvice = [] } = (Billing ?? {}) as Partial<BillingRecord>
    compare.sums(
      'united form',
      sumsOf([...stateAfter<Line>(done)], ([id]) => String(id), ([, { quantity }]) => quantity),
      sumsOf(DeliveryNoteProducts, ({ ID }) => String(form.idOf(ID)), ({ Quantity }) => Quantity),
    )
    compare.sums(
      'united form, doses',
      sumsOf(advisedAfter(done), ({ line, animal }) => `${line} | ${nameOf(animal)}`, ({ dose }) => dose),
      sumsOf(BillingAdvice, ({ DNID, AnimalID }) => `${form.idOf(DNID)} | ${AnimalID}`, ({ Dosage }) => Dosage),
    )
    return compare.faults
  })
}

test('what two devices have put onto the older form is charged once', async () => {
  expect(await faultsOf(seeds('1-5'), formOnTwo, onTwo)).toEqual([])
}, 3_600_000)
