// The farm edition: two phones give from one cupboard, and hear of each other only now and then. What the records say was given has to
// be what has left the cupboard, on both phones and at the practice.
import { beforeAll, expect, test } from 'vitest'
import { dayjs } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import type { Edits } from '@/core/edits'
import { session } from '@/core/session'
import type { FarmRecord } from '@/data/contract/farm'
import { work } from '@/data/store'
import { documentOf } from '@/logic/reports/report'
import { madeFor } from '@/models/entries/AnimalForm'
import { Treatments_Form, type FarmTreatments } from '@/models/entries/farmTreatments'
import { TreatmentMedicine } from '@/models/entries/TreatmentMedicine'
import { cupboard, loadCupboard, medicineQueue, medicines, purchases } from '@/models/farm/cupboard'
import { hasEnough } from '@/models/farm/doses'
import { Medicine } from '@/models/farm/medicine'
import { batchesOf } from '@/models/farm/stock'
import { dataEntry, findDataEntry, payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { farmTreatments } from '@/pages/entries/farmTreatments/farmTreatments'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { cupboardLists, farmDownload, syncStore } from '../../practice/farm'
import { syncEnvelope } from '../../practice/uploads'
import { animalIn, number, plain, rowsIn, sent, startApp, tablesNow, useDevice, written } from './device'
import { chooseAnimal, cows, nameOf, timeOf, Visit, whoIs } from './entering'
import { cards, farmer, openOffice } from './office'
import { animals, stateAfter } from './plan'
import { Chance, Comparison, faultsOf, goThrough, keyIn, quantityIn, Refused, seeds, sumsOf, type Fault, type Outcome, type Sums } from './shrink'

const type = DataEntryFormTypes.Treatments

/** What lies in the cupboard. The last two are one thing to the farmer: nobody has written a batch on it. */
const bottles = [
  { Name: 'Amoxicillin', BatchNo: 'A1', quantity: 5000, WithdrawalMeat: 18, WithdrawalMilk: 60 },
  { Name: 'Amoxicillin', BatchNo: 'B2', quantity: 5000, WithdrawalMeat: 18, WithdrawalMilk: 60 },
  { Name: 'Calcium', BatchNo: '', quantity: 18, WithdrawalMeat: 7, WithdrawalMilk: 0 },
  { Name: 'Calcium', BatchNo: '', quantity: 5000, WithdrawalMeat: 7, WithdrawalMilk: 0 },
]
/** What waits to be confirmed: more of the first, and something new. */
const bought = [{ ...bottles[0]!, quantity: 50 }, { ...bottles[1]!, Name: 'Meloxicam', quantity: 20 }]

const usual = { Unit: 'ml', Expiration: '12/28' }
/**
 * Twelve hours apart for two days makes four doses, which is the 4 that `dosesOf` puts in `times`.
 */
const every12Hours = { Course: true, Course_Every: 12, Course_Every_Duration: 2, Course_For: 2, Course_For_Duration: 2 }

interface Dose {
  /**
   * A place in `bottles`. Steps name only 0 to 2: the fourth bottle is reached through the third,
   * which has the same name and the same empty batch.
   */
  medicine: number
  /**
   * In ml for each animal, so that 5 for three animals takes 15 from the cupboard.
   */
  dose: number
  /** Every 12 hours for 2 days. The cupboard lacks what was given at once. */
  course?: true
}
interface Treated {
  /**
   * Places in the herd. The form is filled in for the first, and `give` makes an entry for each of
   * the others from it.
   */
  animals: readonly number[]
  daysAgo?: number
  given: readonly Dose[]
}

/** `phone`: on which of two, once they have parted. */
type Step =
  & { id: number; phone?: number }
  & (
    | { does: 'record'; one: Treated }
    | { does: 'change'; to: Partial<Treated> }
    | { does: 'delete' | 'reopen' }
    /** What was found on the shelf. */
    | { does: 'count'; medicine: number; by: number }
    /** The second batch was the first one after all. */
    | { does: 'merge' }
    | { does: 'confirm'; purchase: number }
    /** The phone is online for a moment. */
    | { does: 'meet' }
  )

/**
 * Makes up an event from a seed. Every change or deletion is drawn from `stateAfter` of the steps
 * so far, so it names a record that is still there at that point. The last record is never
 * deleted, since `pick` needs one to choose from. Steps that belong to no record carry id 0.
 */
function eventOf(seed: number): Step[] {
  const chance = new Chance(seed)
  // Each call draws anew, from 0.1 to 20 ml. A dose of 20 is more than the 18 in the smaller
  // Calcium bottle, so that one bottle cannot always cover it.
  const given = (): Dose[] =>
    chance.pick([[0], [1], [2], [2], [0, 2], [2, 1]]).map((medicine) => ({
      ...{ medicine, dose: chance.whole(1, 200) / 10 },
      ...(chance.is(0.3) && { course: true }),
    }))
  const steps: Step[] = []
  // The number of records, 4 to 12, is drawn once at the start of the loop. Ids begin at 1 because
  // 0 stands for no record.
  for (let id = 1, last = chance.whole(4, 12); id <= last; id++) {
    const first = chance.whole(0, animals - 1)
    const many = chance.is(0.3) ? chance.whole(2, 4) : 1
    // Several animals are neighbours in the herd, and the remainder leads from the last place back
    // to 0, so the places stay within it.
    const one = { animals: chance.several(many, (place) => (first + place) % animals), given: given(), ...(chance.is(0.15) && { daysAgo: 2 }) }
    steps.push({ does: 'record', id, one })
    // An even chance each time, so a record is followed by one further step on average, and often
    // by none.
    while (chance.is(0.5)) {
      const [meant, old] = chance.pick([...stateAfter<Treated>(steps)])
      // The choices are functions, so only the one picked is worked out and draws from `chance`. A
      // record of several animals is never given another animal: `corrected` would put that same
      // animal into every one of its entries.
      steps.push(
        chance.pick<() => Step>([
          () => ({ does: 'change', id: meant, to: { given: given() } }),
          () => ({ does: 'change', id: meant, to: { given: old.given.map((dose) => ({ ...dose, dose: chance.whole(1, 200) / 10 })) } }),
          () => ({ does: 'change', id: meant, to: old.animals.length > 1 ? {} : { animals: [chance.whole(0, animals - 1)] } }),
          () => ({ does: 'change', id: meant, to: { daysAgo: chance.whole(0, 3) } }),
          () => (stateAfter(steps).size > 1 ? { does: 'delete', id: meant } : { does: 'reopen', id: 0 }),
          () => ({ does: 'reopen', id: 0 }),
          () => ({ does: 'count', id: 0, medicine: chance.whole(0, 2), by: chance.pick([-5, 10]) }),
          () => (chance.is(0.3) ? { does: 'merge', id: 0 } : { does: 'meet', id: 0 }),
          () => ({ does: 'confirm', id: 0, purchase: chance.whole(0, 1) }),
        ])(),
      )
    }
  }
  return steps
}

/** What there is of each medicine after these steps, with these treatments. */
function stockAfter(steps: readonly Step[], treated: Iterable<Treated>): Sums {
  const of = (medicine: number, quantity: number) => ({ ...bottles[medicine]!, quantity })
  // A set, because both phones may confirm the same purchase before they hear of each other, and
  // it must still count once.
  const confirmed = new Set(steps.flatMap((step) => (step.does === 'confirm' ? step.purchase : [])))
  // Plain addition: what lay there, what was confirmed, what counting found, less dose times
  // animals. Calcium starts at 18 + 5000 = 5018; 10 ml for two animals leaves 4998, and a count of
  // -5 leaves 4993. Of a course only the first dose is taken off.
  const moves = [
    ...bottles,
    ...[...confirmed].map((purchase) => bought[purchase]!),
    ...steps.flatMap((step) => (step.does === 'count' ? of(step.medicine, step.by) : [])),
    ...[...treated].flatMap((one) => one.given.map(({ medicine, dose }) => of(medicine, -dose * one.animals.length))),
  ]
  // Summed by name alone. That is why a merge needs no move of its own: it shifts Amoxicillin from
  // one batch to another and leaves the total as it was.
  return sumsOf(moves, ({ Name }) => Name, ({ quantity }) => quantity)
}

/** As it lies on the shelf: gone once it has become part of another batch. */
function batchOf(medicine: number) {
  const { Name, BatchNo } = bottles[medicine]!
  const batch = batchesOf(cupboard.records).find(({ records: [one] }) => one!.Name === Name && one!.BatchNo === BatchNo)
  if (!batch) throw new Refused('It is gone')
  return batch
}

/**
 * Serves both counting and merging: a count keeps the batch number and changes the quantity, a
 * merge passes 0 and another number. The difference goes onto the first record of the batch, so -5
 * on 5000 saves 4995.
 */
async function retype(medicine: number, by: number, BatchNo = bottles[medicine]!.BatchNo): Promise<void> {
  const [record] = batchOf(medicine).records
  await cupboard.save(new Medicine({ ...record, BatchNo }), record!.Quantity + by, record)
}

/**
 * Puts these doses on the form in place of those it had. It throws before anything of the event is
 * saved, so a refused step leaves the entries alone.
 */
function fill(record: Treatments_Form, given: readonly Dose[]): void {
  record.ChosenProducts = given.map(({ medicine, dose, course }) => {
    const { Name, BatchNo } = bottles[medicine]!
    const known = record.ChosenProducts.find((one) => one.Name === Name && one.BatchNo === BatchNo)
    // A line already on the form is kept, and only a new medicine has to be found on the shelf.
    // `Course` is set to false first, so that a course from an earlier version or a carried over
    // record does not linger when the new dose has none.
    return Object.assign(known ?? TreatmentMedicine.from(batchOf(medicine)), { Dosage: dose, Course: false, ...(course && every12Hours) })
  })
  const { before, after } = record.doses(1)
  if (!hasEnough(before, after)) throw new Refused('The cupboard lacks it')
}

const asBytes = (records: unknown): ArrayBuffer => new TextEncoder().encode(JSON.stringify(records)).buffer

/**
 * Works on a form parsed afresh from the payload and returns an entry with the old ID, so that it
 * replaces the old one. An empty change saves the record as it was.
 */
function corrected(before: DataEntry, { animals: whose, given, daysAgo }: Partial<Treated>): DataEntry {
  const record = madeFor(type, () => new Treatments_Form(JSON.parse(before.Payload) as object)).opened()
  if (whose) chooseAnimal(record, whose[0]!)
  // Compared with undefined because 0 is a real change: it moves the treatment to today.
  if (daysAgo !== undefined) record.moveTo(timeOf(daysAgo))
  if (given) fill(record, given)
  return dataEntry(type, record.forEachAnimal()[0]!, before.ID)
}

/**
 * One practice and the phone in use, played through step by step. `begin` has to come first, as it
 * fills the cupboard and fetches the purchases. `perform` changes only what is on the phone; the
 * practice hears of the cupboard through `meet` and of the event through `tell`.
 */
class Farm {
  readonly office = openOffice()
  readonly visit = new Visit()
  /**
   * The entry IDs of each record step, one for each animal. IDs rather than entries, since the
   * visit is reopened in between and the entries have to be looked up in its present task.
   */
  private readonly entries = new Map<number, readonly string[]>()
  private last?: Treatments_Form

  async begin(): Promise<this> {
    await this.visit.begin()
    await loadCupboard()
    for (const [place, { quantity, ...bottle }] of bottles.entries())
      await cupboard.save(new Medicine({ ...bottle, ...usual, TransactionDate: `2026-12-0${place + 1}T00:00:00.000Z` }), quantity)
    // Purchases are put into the practice's store and not into the phone's, so the phone knows
    // nothing of them until the `meet` below.
    for (const [place, { quantity, ...bottle }] of bought.entries()) {
      const ID = `B0000000-0000-0000-0000-00000000000${place}`
      const own = { ID, PurchaseID: ID, Quantity: quantity, StartQuantity: quantity, Moves: undefined }
      const record = plain({ ...new Medicine({ ...bottle, ...usual }), ...own })
      await this.office.store.save(() => [{ kind: 'farmRecord', id: ID, value: { list: 'Purchases', record }, owner: farmer.id }])
    }
    await this.meet()
    return this
  }

  /** What was changed goes up first, then comes what the practice has made of it. */
  meet = async (): Promise<void> => {
    // Sends one row at a time. `accepted` has to follow each upload: it takes the row off the
    // queue, and without it `next` would yield the same row again and the loop would not end.
    for (let [row] = await medicineQueue.next([]); row; [row] = await medicineQueue.next([])) {
      const { List, ID, Data, Edited } = row
      await syncStore(this.office, farmer, { store: { [List]: [JSON.parse(Data) as FarmRecord] }, edits: { [ID]: JSON.parse(Edited) as Edits } })
      await medicineQueue.accepted([row])
    }
    const lists = Object.entries(farmDownload(this.office, farmer, 0, cupboardLists)).map(([name, records]) => [name, asBytes(records)])
    const blank = plain(new Medicine())
    await work('mergeFarmLists', { owner: farmer.id, lists: Object.fromEntries(lists), blanks: { Medicines: blank, Purchases: blank } })
    await loadCupboard()
  }

  /** The event goes up as this copy. */
  async tell(name: string, follows: readonly string[]): Promise<void> {
    // `follows` names the copies that this one was built on. Two copies that follow the same one,
    // and not each other, were made apart.
    const { task } = this.visit
    await syncEnvelope(this.office, farmer, { taskList: { Tasks: [sent(task)] }, copies: { [task.getID()]: { name, follows } } })
  }

  perform = async (step: Step, before: readonly Step[]): Promise<void> => {
    if (step.does === 'reopen') return this.visit.reopen()
    if (step.does === 'meet') return this.meet()
    if (step.does === 'record') return this.give(step.id, step.one)
    if (step.does === 'count') return retype(step.medicine, step.by)
    // Writes the first batch's number on the second. From then on no batch carries the old number,
    // so a second merge on the same phone is refused.
    if (step.does === 'merge') return retype(1, 0, 'A1')
    if (step.does === 'confirm') {
      const purchase = purchases.records.value.find(({ Name }) => Name === bought[step.purchase]!.Name)
      if (!purchase) throw new Refused('It is confirmed')
      return cupboard.confirm(purchase, new Medicine(purchase), purchase.Quantity)
    }
    // The record may be missing because its own step was refused, because it was deleted, or
    // because it was made on the other phone.
    if (!stateAfter<Treated>(before).has(step.id)) throw new Refused('It is gone')
    const entries = this.entries.get(step.id)!.map((id) => findDataEntry(this.visit.task, id)!)
    // All entries of the record go in one call. An entry without `after` is deleted, and one
    // without `before`, as in `give`, is new.
    return changeEntries(this.visit.task, entries.map((entry) => ({ before: entry, ...(step.does === 'change' && { after: corrected(entry, step.to) }) })))
  }

  private async give(id: number, { animals: [first, ...others], given, daysAgo }: Treated): Promise<void> {
    // As often as not, what the animal before got is there already.
    const record = madeFor(type, () => new Treatments_Form(id % 2 ? this.last?.carriedOver() : {}))
    record.moveTo(timeOf(daysAgo))
    chooseAnimal(record, first!)
    fill(record, given)
    const all = [first!, ...others].map(whoIs)
    const entries = record.forEachAnimal(all).map((one) => dataEntry(type, one))
    await changeEntries(this.visit.task, entries.map((after) => ({ after })))
    // Kept only once the entries are saved, so a refused step leaves neither IDs nor a `last` to
    // carry over from.
    this.entries.set(id, entries.map(({ ID }) => ID))
    this.last = record
  }
}

// ---------------------------------------------------------------- what each place tells

const stockIn = (records: readonly { Name: string; Quantity: number }[]): Sums => sumsOf(records, ({ Name }) => Name, ({ Quantity }) => Quantity)

const linesOf = (entries: readonly DataEntry[]) => entries.flatMap((entry) => payloadOf<FarmTreatments>(entry).TreatedAnimalResults)

/** Each dose that an animal got. */
const dosesOf = (treated: readonly Treated[]) =>
  treated.flatMap(({ animals: all, given, daysAgo = 0 }) =>
    all.flatMap((animal) =>
      given.map(({ medicine, dose: quantity, course }) => {
        // The batch comes from `bottles`, so a later merge does not alter what is expected of a
        // record.
        const { Name, BatchNo, WithdrawalMeat, WithdrawalMilk } = bottles[medicine]!
        const day = dayjs().subtract(daysAgo, 'day').format('YYYY-MM-DD')
        return {
          animal,
          quantity,
          name: Name,
          key: `${nameOf(animal)} | ${Name} ${BatchNo} | ${day}`,
          day,
          times: course ? 4 : 1,
          periods: `${WithdrawalMeat} | ${WithdrawalMilk}`,
        }
      })
    )
  )

/**
 * Cards are expected for cows only, and count the whole course: 5 ml with `times` 4 makes 20 here,
 * while the cupboard has lost only the first 5. Batches of one medicine on one day add up.
 */
const cardsOf = (treated: readonly Treated[]): Sums =>
  sumsOf(
    dosesOf(treated).filter(({ animal }) => cows[animal]),
    ({ animal, name, day }) => `${name} | ${nameOf(animal)} | ${day}`,
    ({ quantity, times }) => quantity * times,
  )

/**
 * Holds every place against the same list of treatments. The cupboard is compared twice: first as
 * the phone reckons it alone, then after the practice has received the event.
 */
async function comparePlaces(farm: Farm, steps: readonly Step[]): Promise<readonly Fault[]> {
  const { office, visit: { task } } = farm
  const compare = new Comparison()
  const treated = [...stateAfter<Treated>(steps).values()]
  const stock = stockAfter(steps, treated)
  compare.sums('cupboard', stock, stockIn(medicines.records.value))
  await farm.meet()
  // The event was complete before, and is corrected.
  await farm.tell(String(steps.length), steps.map((_, place) => String(place)))
  // Fetches the cupboard again now that the practice knows the event. A dose taken off by both
  // phone and practice would show here as too little stock.
  await farm.meet()
  compare.sums('cupboard, once the practice knows', stock, stockIn(medicines.records.value))
  compare.sums('cards of the next visit', cardsOf(treated), sumsOf(cards(office), keyIn, quantityIn))

  const doses = dosesOf(treated)
  const recorded = linesOf(task.DataEntries).map(({ ID, TreatmentName, BatchNo, TreatmentDate, WithdrawalMeat, WithdrawalMilk, Dosage }) => ({
    key: `${ID} | ${TreatmentName} ${BatchNo} | ${TreatmentDate.slice(0, 10)} | ${WithdrawalMeat} | ${WithdrawalMilk}`,
    quantity: Number(Dosage),
  }))
  compare.sums('records', sumsOf(doses, ({ key, periods }) => `${key} | ${periods}`, quantityIn), sumsOf(recorded, keyIn, quantityIn))
  const rows = rowsIn(await written(documentOf(farmTreatments.report!, task), task))
  // The report writes the day first and the year last, so the parts are turned round to match the
  // keys of `dosesOf`. A course shows as 4, so a lost course is a fault even where the dose is
  // right.
  const reported = rows.filter(({ title }) => title === 'Treatments').map((row) => {
    const day = row['Start Date']!.slice(0, 10).split('/').reverse().join('-')
    return { key: `${animalIn(row.heading)} | ${row.Treatment} ${row['Batch No.'] ?? ''} | ${day} | ${row.Course ? 4 : 1}`, quantity: number(row.Dosage) }
  })
  compare.sums('report', sumsOf(doses, ({ key, times }) => `${key} | ${times}`, quantityIn), sumsOf(reported, keyIn, quantityIn))
  const waits = rows.filter(({ title }) => title === 'Withdrawal')
  const periods = waits.map((row) => `${row.heading} | ${row['Meat Withdrawal (Days)']} | ${row['Milk Withdrawal (Hours)']}`)
  // One row is expected for each medicine and not for each dose: both Amoxicillin batches have 18
  // and 60 and fall together. Sorting both sides leaves the order of the rows out of it.
  compare.same('report, withdrawal periods', [...new Set(doses.map((dose) => `${dose.name} | ${dose.periods}`))].sort(), periods.sort())
  return compare.faults
}

beforeAll(async () => {
  await startApp()
  Object.assign(session, { isBrisvo: false, currentUser: farmer.id, myAccessibleSolutions: Object.values(solutions) })
  // Every question is answered at once with 0, so that no step waits for somebody to tap.
  speaker.ask = async () => 0
}, 120_000)

/**
 * Each run gets a farm of its own, so that no earlier row of steps has taken anything from its
 * cupboard.
 */
async function onOne(steps: readonly Step[]): Promise<Outcome<Step>> {
  const farm = await new Farm().begin()
  return goThrough(steps, farm.perform, (done) => comparePlaces(farm, done))
}

test('what was given on a farm has left its cupboard, and everybody hears of it', async () => {
  expect(await faultsOf(seeds('1-5'), eventOf, onOne)).toEqual([])
}, 3_600_000)

// ---------------------------------------------------------------- two phones

function eventOnTwo(seed: number): Step[] {
  // Of a record that is saved as it was, nobody can say who has changed it last.
  const steps = eventOf(seed).filter((step) => step.does !== 'change' || step.to.given)
  const chance = new Chance(seed)
  return steps.flatMap((step, place): Step[] => {
    // The first third happens before the phones part: of nine steps, places 0 to 2. A step without
    // `phone` belongs to both, and `arriving` performs all of those first.
    if (place < steps.length / 3 || step.does === 'reopen') return [step]
    const phone = chance.whole(0, 1)
    if (!['change', 'confirm', 'merge'].includes(step.does) || chance.is(0.5)) return [{ ...step, phone }]
    // Both do it, and give another dose.
    const more = step.does === 'change' && { to: { given: step.to.given!.map((one) => ({ ...one, dose: one.dose + 1 })) } }
    // The other phone does the same step, with 1 ml more where it is a change: 5 on one and 6 on
    // the other. The difference tells whose version was kept.
    return [{ ...step, phone }, { ...step, ...more, phone: 1 - phone } as Step]
  })
}

/** `isAtOnce`: both send at the same time, so that of one the cupboard arrives first, and of the other the event. */
async function arriving(steps: readonly Step[], order: readonly number[], isAtOnce: boolean): Promise<Outcome<Step>> {
  const farm = await new Farm().begin()
  const common = await goThrough(steps.filter(({ phone }) => phone === undefined), farm.perform)
  await farm.meet()
  await farm.tell('common', [])
  // Both phones begin with the same tables, taken after the practice has heard of the common
  // steps.
  const phones = [tablesNow(), tablesNow()]
  const on = async (phone: number, go: () => Promise<void>): Promise<void> => {
    // There is one app for two phones, so its tables are swapped, and the cupboard and the visit
    // are read again. Otherwise the step would work on what the other phone had in memory.
    useDevice(phones[phone])
    await loadCupboard()
    await farm.visit.reopen()
    await go()
    phones[phone] = tablesNow()
  }
  const later = await goThrough(
    steps.filter(({ phone }) => phone !== undefined),
    (step, before) => on(step.phone!, () => farm.perform(step, [...common.done, ...before.filter(({ phone }) => phone === step.phone)])),
  )
  const done = [...common.done, ...later.done]
  // The phone whose event comes last sends its cupboard first. With the order 1, 0 the practice
  // gets the cupboard of phone 0, then cupboard and event of phone 1, then the event of phone 0.
  if (isAtOnce) await on(order[1]!, farm.meet)
  for (const phone of order) {
    await on(phone, async () => {
      await farm.meet()
      // Both copies follow only the common one, since neither phone has seen the other's event.
      await farm.tell(`phone ${phone}`, ['common'])
    })
  }
  // What both have changed is as the last one says.
  const [first, last] = order.map((phone) => stateAfter<Treated>(done.filter((step) => (step.phone ?? phone) === phone)))
  const isLasts = (id: number): boolean => later.done.some((step) => step.id === id && step.phone === order[1])
  // A record that the last phone touched counts as it has it, and any other as the first has it,
  // since the last phone still holds the common version. If the last one deleted it, nothing is
  // left to count.
  const treated = [...new Set([...first!.keys(), ...last!.keys()])].flatMap((id) => (isLasts(id) ? last! : first!).get(id) ?? [])
  const compare = new Comparison()
  compare.sums(`cards of the next visit, when phone ${order[0]} arrives first`, cardsOf(treated), sumsOf(cards(farm.office), keyIn, quantityIn))
  // Both meet once more, because the phone that arrived first has not yet heard what the other
  // sent.
  for (const phone of order) {
    await on(phone, farm.meet)
    // Counts from both phones add up: -5 on one and 10 on the other make 5 more.
    compare.sums(`cupboard on phone ${phone}, when ${order[0]} arrives first`, stockAfter(done, treated), stockIn(medicines.records.value))
  }
  return { faults: [...common.faults, ...later.faults, ...compare.faults], done }
}

async function onTwo(steps: readonly Step[]): Promise<Outcome<Step>> {
  const outcome = await arriving(steps, [0, 1], false)
  // The second order starts again with a new farm, and is tried only if the first shows no fault.
  return outcome.faults.length ? outcome : arriving(steps, [1, 0], true)
}

test('two phones that give from one cupboard agree on what is left', async () => {
  expect(await faultsOf(seeds('1-3'), eventOnTwo, onTwo)).toEqual([])
}, 3_600_000)
