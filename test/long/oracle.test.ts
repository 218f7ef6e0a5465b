// Random visits, recorded by the app's own forms, corrected, moved, deleted and opened again: after each step all places have to tell
// what follows from them. `npm run long -- oracle --seeds 1-200` tries more of them than `npm test`.
import { beforeAll, expect, test, vi } from 'vitest'
import { load } from '@/core/model'
import { openNote } from '@/logic/notes/follow'
import { groupsOf, newProduct, quantityOf } from '@/models/notes/note'
import { unite } from '../../practice/recorded'
import { chargeBy, copyOf, startApp, tablesNow, useDevice, wayNames } from './device'
import { Refused, Visit } from './entering'
import { dosesAfter, isCharged, isHandedOver } from './expected'
import { comparePlaces, nameIn, quantityIn } from './places'
import { isAdded, stateAfter, visitOf, type Form, type Step } from './plan'
import { Comparison, faultsOf, seeds, sumsOf, type Outcome } from './shrink'

// Only browsers draw.
vi.mock('@/ui/chart', async (original) => ({ ...(await original<object>()), chartPicture: async () => '' }))

// Starting the app may take up to two minutes before the first test runs.
beforeAll(startApp, 120_000)

/** Whether it could be done, after these. */
async function perform(visit: Visit, step: Step, done: readonly Step[]): Promise<boolean> {
  const before = stateAfter(done).get(step.id)
  // A correction or deletion needs a record that still stands after the earlier steps. When steps
  // are left out, one may refer to a record that was not made, and then it is passed over instead
  // of failing. Steps with an id of 0 or none skip this check.
  if (step.id && step.does !== 'record' && !before) return false
  try {
    await visit.perform(step, before)
    return true
  } catch (failure) {
    // A refusal by the form means that a user could not have done this either, so the step just
    // doesn't count. Any other error goes on to the caller, where onOne() turns it into a fault.
    if (failure instanceof Refused) return false
    throw failure
  }
}

/** Of a visit whose record is saved as it was, the note stays, too. */
const lastingOf = async ({ task }: Visit): Promise<unknown> =>
  JSON.parse(
    JSON.stringify(
      await openNote(task),
      (name, value: unknown) =>
        ['DataID', 'DateModified'].includes(name) ? undefined : Array.isArray(value) ? value.toSorted((one, other) => (one?.ID < other?.ID ? -1 : 1)) : value,
    ),
  )

async function onOne(steps: readonly Step[]): Promise<Outcome<Step>> {
  useDevice()
  const visit = await new Visit().begin()
  const done: Step[] = []
  for (const step of steps) {
    try {
      // A change without any fields opens a record and saves it untouched. The note has to be read
      // before the step for this, since afterwards there is nothing left to compare it with.
      const isSavedAsItWas = step.does === 'change' && !Object.keys(step.to).length
      const before = isSavedAsItWas && (await lastingOf(visit))
      // A step that could not be done stays out of the list, because all that is expected of the
      // places is worked out from the steps done.
      if (!(await perform(visit, step, done))) continue
      done.push(step)
      const compare = new Comparison()
      if (isSavedAsItWas) compare.same('saved as it was', before, await lastingOf(visit))
      const faults = [...compare.faults, ...(await comparePlaces(visit, done))]
      if (faults.length) return { faults, done }
    } catch (failure) {
      // An error becomes a fault like a wrong sum, also when it comes from reading the places
      // rather than from the step itself.
      return { faults: [{ place: `${step.does} fails`, what: [String((failure as Error).stack)] }], done: [...done, step] }
    }
  }
  return { faults: [], done }
}

test.each(wayNames)('all places tell the same of a visit that is charged by "%s"', async (way) => {
  chargeBy(way)
  expect(await faultsOf(seeds('1-3'), visitOf, onOne)).toEqual([])
}, 3_600_000)

// ---------------------------------------------------------------- two devices go on with one visit

/** Without a device it comes before they part. */
type Shared = Step & { device?: 'phone' | 'tablet' }

/** Each changes records of its own. Whoever hears of an animal's scan twice can't say which holds. */
function visitOnTwo(seed: number): Shared[] {
  const ownForms: readonly Form[] = ['treatment', 'udder', 'dryOff', 'sample', 'newBeef']
  // Deletions and most changes stay even if the record they belong to was filtered out here:
  // perform() then finds no such record and passes over them.
  const steps = visitOf(seed).filter((step) =>
    step.does === 'record'
      ? !['tracker', 'unknown', 'case'].includes(step.one.form)
      : step.does === 'delete' || (step.does === 'change' && !step.to.said && !step.to.alone)
  )
  return steps.flatMap((step, place): Shared[] => {
    if (place < steps.length / 2) return [step]
    // Of nine steps, places 0 to 4 are shared and 5 to 8 are divided. The parity of the id decides
    // the device, 7 for the phone and 8 for the tablet, so all later steps on one record land on
    // the same device and the two don't change the same one.
    return step.does !== 'record' || ownForms.includes(step.one.form) || isAdded(step.one.form) ? [{ ...step, device: step.id % 2 ? 'phone' : 'tablet' }] : []
  })
}

async function onTwo(steps: readonly Shared[]): Promise<Outcome<Shared>> {
  useDevice()
  const visit = await new Visit().begin()
  // The steps already known are passed in so that a device can correct records from before the
  // parting. The tablet is given the common steps alone, not those of the phone.
  const go = async (device: Shared['device'], known: readonly Shared[]): Promise<Shared[]> => {
    const own: Shared[] = []
    for (const step of steps.filter((one) => one.device === device)) if (await perform(visit, step, [...known, ...own])) own.push(step)
    await openNote(visit.task)
    return own
  }
  const common = await go(undefined, [])
  // Tables and copy have to be taken at the same moment: both devices start from these tables, and
  // the copy is the common ancestor against which unite() tells what each has changed.
  const [tables, base] = [tablesNow(), copyOf(visit.task.getID())]
  const copies = []
  const done = [...common]
  for (const device of ['phone', 'tablet'] as const) {
    useDevice(tables)
    // The visit still holds the task as the previous device had it, so it is read anew from the
    // tables just put in place.
    await visit.reopen()
    done.push(...(await go(device, common)))
    copies.push(copyOf(visit.task.getID()))
  }
  const doses = dosesAfter(done, new Date()).filter(isCharged)
  const compare = new Comparison()
  // The copies are united in both orders, since the note must not depend on which device sends
  // first. Each time the base itself is the starting point, and also what both copies are measured
  // against.
  for (const [first, second] of [copies, copies.toReversed()]) {
    const lines = (unite(unite(base, first!, base), second!, base).DeliveryNotes?.Products ?? []).map((line) => load(newProduct(), line))
    const onNote = sumsOf(lines, (line) => `${nameIn(line)} | ${line.Dispensed}`, quantityOf)
    compare.sums('united note', sumsOf(doses, ({ product, order }) => `${product} | ${order}`, quantityIn), onNote)
    const delivered = sumsOf(groupsOf({ Products: lines }), ({ name }) => name, (group) => group.delivered)
    compare.sums('united note, delivered', sumsOf(doses.filter(isHandedOver), ({ product }) => product, quantityIn), delivered)
  }
  return { faults: compare.faults, done }
}

test.each(['standard', 'level3'] as const)('what two devices have recorded on one visit is charged once, by "%s"', async (way) => {
  chargeBy(way)
  expect(await faultsOf(seeds('1-5'), visitOnTwo, onTwo)).toEqual([])
}, 3_600_000)
