// Random visits, recorded by the app's own forms, corrected, moved, deleted and opened again: after each step all places have to tell
// what follows from them. `npm run long -- oracle --seeds 1-200` tries more of them than `npm test`.
import { beforeAll, expect, test, vi } from 'vitest'
import { upper } from '@/core/ids'
import { load } from '@/core/model'
import { openNote } from '@/logic/notes/follow'
import { groupsOf, newProduct, quantityOf } from '@/models/notes/note'
import { chargeBy, startApp, wayNames } from './device'
import { Visit } from './entering'
import { dosesAfter, isCharged, isHandedOver } from './expected'
import { comparePlaces, nameIn } from './places'
import { isAdded, stateAfter, visitOf, type Form, type Step } from './plan'
import { Comparison, faultsOf, goThrough, quantityIn, Refused, seeds, sumsOf, type Outcome } from './shrink'
import { onTwoDevices, type Shared } from './two'

// Only browsers draw.
vi.mock('@/ui/chart', async (original) => ({ ...(await original<object>()), chartPicture: async () => '' }))

beforeAll(startApp, 120_000)

function perform(visit: Visit, step: Step, done: readonly Step[]): Promise<void> {
  const before = stateAfter(done).get(step.id)
  if (step.id && step.does !== 'record' && !before) throw new Refused('It is gone')
  return visit.perform(step, before)
}

/** Of a visit whose record is saved as it was, the note stays, too, in whatever letters it names the record. */
const lastingOf = async ({ task }: Visit): Promise<unknown> =>
  JSON.parse(
    JSON.stringify(
      await openNote(task),
      (name, value: unknown) =>
        ['DataID', 'DateModified'].includes(name) ? undefined : Array.isArray(value) ? value.toSorted((one, other) => (one?.ID < other?.ID ? -1 : 1)) : value,
    ).replace(/[\da-f-]{36}/gi, upper),
  )

async function onOne(steps: readonly Step[]): Promise<Outcome<Step>> {
  const visit = await new Visit().begin()
  const kept = new Comparison()
  const enter = async (step: Step, done: readonly Step[]): Promise<void> => {
    if (step.does !== 'change' || Object.keys(step.to).length) return perform(visit, step, done)
    const before = await lastingOf(visit)
    await perform(visit, step, done)
    kept.same('saved as it was', before, await lastingOf(visit))
  }
  return goThrough(steps, enter, async (done) => [...kept.faults, ...(await comparePlaces(visit, done))])
}

test.each(wayNames)('all places tell the same of a visit that is charged by "%s"', async (way) => {
  chargeBy(way)
  expect(await faultsOf(seeds('1-3'), visitOf, onOne)).toEqual([])
}, 3_600_000)

// ---------------------------------------------------------------- two devices go on with one visit

/** Each changes records of its own. Whoever hears of an animal's scan twice can't say which holds. */
function visitOnTwo(seed: number): Shared<Step>[] {
  const ownForms: readonly Form[] = ['treatment', 'udder', 'dryOff', 'sample', 'newBeef']
  const steps = visitOf(seed).filter((step) =>
    step.does === 'record'
      ? !['tracker', 'unknown', 'case'].includes(step.one.form)
      : step.does === 'delete' || (step.does === 'change' && !step.to.said && !step.to.alone)
  )
  return steps.flatMap((step, place): Shared<Step>[] => {
    if (place < steps.length / 2) return [step]
    return step.does !== 'record' || ownForms.includes(step.one.form) || isAdded(step.one.form) ? [{ ...step, device: step.id % 2 ? 'phone' : 'tablet' }] : []
  })
}

async function onTwo(steps: readonly Shared<Step>[]): Promise<Outcome<Shared<Step>>> {
  const visit = await new Visit().begin()
  const enter = async (step: Step, before: readonly Step[]): Promise<void> => {
    await perform(visit, step, before)
    await openNote(visit.task)
  }
  return onTwoDevices(visit, steps, enter, ({ DeliveryNotes }, done) => {
    const doses = dosesAfter(done, new Date()).filter(isCharged)
    const compare = new Comparison()
    const lines = (DeliveryNotes?.Products ?? []).map((line) => load(newProduct(), line))
    const onNote = sumsOf(lines, (line) => `${nameIn(line)} | ${line.Dispensed}`, quantityOf)
    compare.sums('united note', sumsOf(doses, ({ product, order }) => `${product} | ${order}`, quantityIn), onNote)
    const delivered = sumsOf(groupsOf({ Products: lines }), ({ name }) => name, (group) => group.delivered)
    compare.sums('united note, delivered', sumsOf(doses.filter(isHandedOver), ({ product }) => product, quantityIn), delivered)
    return compare.faults
  })
}

test.each(['standard', 'level3'] as const)('what two devices have recorded on one visit is charged once, by "%s"', async (way) => {
  chargeBy(way)
  expect(await faultsOf(seeds('1-5'), visitOnTwo, onTwo)).toEqual([])
}, 3_600_000)
