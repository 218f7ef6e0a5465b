// Enters a planned visit as a vet would: by the app's own forms.
import { dayEnd, dayjs, localText, type WallTime } from '@/core/dates'
import { emptyGuid, newGuid, sameId, upper } from '@/core/ids'
import type { AnimalRecord } from '@/data/contract/animals'
import { practiceProductsLookup } from '@/data/libraries/lookups'
import { removeCase } from '@/logic/cases/caseDeletion'
import { removeEntry } from '@/logic/entries/forms'
import { caseSetup, Laboratory } from '@/logic/laboratory/laboratory'
import { chooseActivity } from '@/logic/notes/activity'
import { editNote, openNote } from '@/logic/notes/follow'
import { useTreatment } from '@/logic/treatments/treatmentDialog'
import { caseEntry, casesOf, newCase, unknownAnimal } from '@/models/cases/case'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { AnimalForm, madeFor } from '@/models/entries/AnimalForm'
import { BeefFertility } from '@/models/entries/beef/beefFertility'
import { NewBeefFertility } from '@/models/entries/beef/newBeefFertility'
import { BCS_Form } from '@/models/entries/breeding/bodyCondition'
import { Fertility_Form } from '@/models/entries/breeding/scanning'
import { CalfHealth } from '@/models/entries/calves/calfHealth'
import { Lameness_Form } from '@/models/entries/feet/claws'
import { VetTech_Wrap } from '@/models/entries/herdVisit/herdVisit'
import { VetTech_Product, VisitScan } from '@/models/entries/herdVisit/herdVisitParts'
import { Udder_DryOff } from '@/models/entries/udder/dryingOff'
import { dryOffStart } from '@/models/entries/udder/given'
import { Udder_Treatment } from '@/models/entries/udder/treatment'
import { noTreatment, type LabResult } from '@/models/laboratory/case'
import { fieldsOf, linesOf, removeProducts, saveProduct, twinsOf } from '@/models/notes/edits'
import { groupsOf, newProduct } from '@/models/notes/note'
import { rulesOf } from '@/models/notes/rules'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, findDataEntry, payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { chosenForResult, hostFrom, resultFields, TreatmentChoice } from '@/models/treatments/choice'
import { DiagnosisTreatment, Note_Service } from '@/models/treatments/DiagnosisTreatment'
import { hasPracticeProducts } from '@/models/treatments/mode'
import { trackedTreatments, updateOf } from '@/models/treatments/scheduled'
import { saveUpdates } from '@/models/treatments/tracker'
import { DT_Treatment } from '@/models/treatments/TreatmentLine'
import { DataEntryFormTypes as types } from '@/static/forms'
import { blankAnimal } from '../../practice/demo/herds'
import { client, library, useDevice } from './device'
import { planned, sharersOf, unknownOnes } from './expected'
import { isAdded, products, protocols, services, type Form, type Given, type Line, type Order, type Recorded, type Step } from './plan'
import { Refused } from './shrink'

/**
 * Places 0 to 7 are known cows: the one at place 2 has an ID ending in 3, the tag "UK 740001 102"
 * and the management ID "13". A number from 8 on stands for a typed animal, so `nameOf(8)` is
 * "901".
 */
export const cows: readonly AnimalRecord[] = Array.from({ length: 8 }, (_, place) => ({
  ...blankAnimal,
  ...{ ID: `C0000000-0000-0000-0000-00000000000${place + 1}`, AnimalID: `UK 740001 ${100 + place}`, ManagementID: String(11 + place) },
  ...{ Sex: 'Female', DOB: '2022-03-01T00:00:00.0000000' },
}))
/** The others were typed, and no herd knows them. */
export const nameOf = (animal: number): string => cows[animal]?.AnimalID ?? String(901 + animal - cows.length)

/**
 * Cow and dose are the last two digits, so dose 1 of the cow at place 2 ends in 21. The ID keeps
 * its length only while both numbers have one digit.
 */
const trackedID = (animal: number, dose: number): string => `D0000000-0000-0000-0000-0000000000${animal}${dose}`

/** What the practice has planned for a cow: two doses, two days apart. */
const plannedFor = ({ ID: AnimalID }: AnimalRecord, animal: number) =>
  animal % 2 ? [] : [0, 1].map((dose) => {
    // Only cows at even places come here, and the others have nothing planned. Dose 0 starts
    // today, dose 1 the day after tomorrow.
    const { product: { itemName, productId, own, unit, route, withdrawalMeat, withdrawalMilk }, quantity } = planned(animal, dose)
    return {
      ...{ AnimalID, TreatmentID: trackedID(animal, dose), TreatmentText: { value: itemName, data: productId }, StandardProductID: productId },
      ...{ ProdProcCode: own, ProdProcName: itemName, IsProduct: true, Volume: quantity, VolumeType: unit.Name, Route: route },
      ...{ WithdrawalMeat: withdrawalMeat, WithdrawalMilk: withdrawalMilk, StartDate: dayjs().add(dose * 2, 'day').format('DD/MM/YYYY') },
      ...{ BatchNo: '', Expiration: '', PersonAdministered: '', Dispensed: 'ToBeDelivered', confirmed: false },
    }
  })

/**
 * An empty object means that the form accepts what was entered. With any key in it the step ends
 * in `Refused`, which carries the problems as JSON.
 */
export function refuse(problems: object): void {
  if (Object.keys(problems).length) throw new Refused(JSON.stringify(problems))
}

// ---------------------------------------------------------------- what is typed into forms

const linesIn = (given: readonly Given[]): Line[] => given.flatMap(({ line }) => line ?? [])
const protocolsIn = (given: readonly Given[]): string[] => given.flatMap(({ protocol }) => (protocol ? protocols[protocol.place]!.ID : []))
/**
 * Only the first protocol is asked: all protocols of one record share one start. Without a
 * protocol, or without a delay on it, this is 0.
 */
const delayIn = (given: readonly Given[]): number => given.find(({ protocol }) => protocol)?.protocol!.delay ?? 0
/**
 * Compared as text, so lists count as equal when they hold the same in the same order. For a new
 * record `before` is empty, and then no protocols and a delay of 0 count as unchanged and are not
 * entered.
 */
const hasOther = <Value>(read: (given: readonly Given[]) => Value, now: readonly Given[], before: readonly Given[]): boolean =>
  String(read(now)) !== String(read(before))

/**
 * Enters one product as a vet would. `before` is what the same line held earlier. Product, batch
 * and order are entered only where they differ from it, while quantity, delay and course are
 * entered each time.
 */
function fillLine(line: DT_Treatment, given: Line, before: Line | undefined, record: { EventDate: WallTime; UnknownDelay: boolean }): void {
  const { itemName: value, productId, own, route, unit } = products[given.product]!
  // With another product nothing of the earlier line counts as known, so all is entered as on a
  // new line.
  const known = before?.product === given.product ? before : undefined
  if (!known) {
    if (hasPracticeProducts() && !given.standard) line.choosePracticeProduct({ value, data: own })
    else line.chooseProduct({ value, data: productId })
  }
  if (!line.Route) line.chooseRoute(library.Billing!.Route.find(({ Name }) => Name === route))
  if (line.packs.length) line.PackSize ||= line.packs[0]!
  // A product may come with several pairs of withdrawal periods. The first is taken, but only when
  // the product has just been chosen and no period stands there yet.
  if (!known && line.periods.length > 1 && !line.WithdrawalMeat && !line.WithdrawalMilk) line.choosePair(line.periods[0]!)
  line.Units ??= unit
  line.Quantity = String(given.quantity)
  if (!known || known.batch !== given.batch) line.BatchNo = given.batch ?? ''
  if (!known || known.order !== given.order) line.Dispensed = given.order ?? null
  if (given.order === 'Other') line.ChildPrescription = 'X9'
  // On a new line without a period of its own both sides are undefined, so what came with the
  // product stays. When a correction takes the period away, the line goes back to its own
  // withdrawal.
  if (known?.meat !== given.meat) {
    // The cascade is switched off while the period is typed. The comparison below switches it on
    // again if `given` asks for it.
    if (line.IsCascadeWithdrawal) line.toggleIsCascadeWithdrawal()
    line.changeWithdrawal({ WithdrawalMeat: given.meat ? String(given.meat) : line.ownWithdrawal.meat })
  }
  // There is only a toggle, so the wanted state is compared with the present one first. Without
  // that, a second correction would turn it round.
  if (!!given.cascade !== line.IsCascadeWithdrawal) line.toggleIsCascadeWithdrawal()
  line.Delay = given.delay ?? 0
  if (given.course) {
    const { every, unit: Course_Every_Duration, for: days } = given.course
    Object.assign(line, { Course_Every: String(every), Course_Every_Duration, Course_For: String(days), Course_For_Duration: 'Days' })
    // The course is confirmed last, when quantity, unit and delay are on the line already.
    line.confirmCourse(record)
  } else if (line.Course) line.removeCourse()
}

/**
 * Lines are matched by their place. If a correction turns A, B, C into A, C, the third line is cut
 * off and the second changes its product from B to C. Lines beyond those on the record are added
 * at the end.
 */
function fillTreatment(record: DiagnosisTreatment, given: readonly Given[], before: readonly Given[] = []): void {
  const [lines, old] = [linesIn(given), linesIn(before)]
  record.MultiTreatments = record.MultiTreatments.slice(0, lines.length)
  for (const [place, line] of lines.entries()) fillLine(record.MultiTreatments[place] ?? record.addTreatment(), line, old[place], record)
  if (hasOther(protocolsIn, given, before)) record.chooseProtocols(protocolsIn(given))
  if (hasOther(delayIn, given, before)) record.changeStart(() => (record.ProtocolDelay = delayIn(given)))
  // Procedures are not compared with `before`. The whole list is built anew, so one that is no
  // longer given disappears.
  record.Services = given.flatMap(({ procedure }) => (procedure ? new Note_Service({ ...services[procedure.service]!, Quantity: procedure.quantity }) : []))
}

type Scan = Pick<Fertility_Form, 'chooseProtocols' | 'setDelay'>
function fillScan(scan: Scan, given: readonly Given[], before: readonly Given[]): void {
  if (hasOther(protocolsIn, given, before)) scan.chooseProtocols(protocolsIn(given))
  if (hasOther(delayIn, given, before)) scan.setDelay(delayIn(given))
}

function fillBeef({ SCAN }: BeefFertility | NewBeefFertility, given: readonly Given[], before: readonly Given[]): void {
  // `null` means that no result was told yet. A result that is already there stays, so that a
  // correction touches only protocols and delay.
  if (SCAN.Pregnant === null) SCAN.setResult(false)
  fillScan(SCAN, given, before)
}

/**
 * How one form is handled: `type` is the number under which its entries are stored, `make` builds
 * an empty form or one from a stored payload, and `fill` enters what is given. For a new record
 * `before` is an empty list.
 */
interface Filled {
  type: number
  make: (payload?: object) => AnimalForm
  fill: (record: AnimalForm, given: readonly Given[], before: readonly Given[]) => void
}
/**
 * The cast hides which class `fill` expects, so that different forms fit into one table. It holds
 * only while `fill` gets a record that came from `make` of the same entry.
 */
const filled = <Record extends AnimalForm>(
  type: number,
  Kind: new(payload?: object) => Record,
  fill: (record: Record, given: readonly Given[], before: readonly Given[]) => void,
): Filled => ({ type, make: (payload) => new Kind(payload), fill: fill as Filled['fill'] })

/**
 * Also serves each form that the table below does not have, such as 'unknown', and the treatment
 * that was added to a score.
 */
const treatment = filled(types.DiagnosisTreatments, DiagnosisTreatment, fillTreatment)
const filledForms: Partial<Record<Form, Filled>> = {
  treatment,
  scan: filled(types.Fertility, Fertility_Form, (record, given, before) => {
    if (record.Pregnant === null) record.setSection('NotPregnant')
    fillScan(record, given, before)
  }),
  beef: filled(types.BeefFertility, BeefFertility, fillBeef),
  newBeef: filled(types.NewBeefFertility, NewBeefFertility, fillBeef),
  udder: filled(types.Udder, Udder_Treatment, ({ choice, EventDate }, given, before) => {
    // This form takes either one product or protocols. The first line decides, and further lines
    // are not entered.
    const [line] = linesIn(given)
    choice.IsProtocol = !line
    if (line) fillLine(choice.Line, line, linesIn(before)[0], { EventDate, UnknownDelay: false })
    else if (hasOther(protocolsIn, given, before)) choice.chooseProtocols(protocolsIn(given), { delay: 0, EventDate })
  }),
  dryOff: filled(types.Udder, Udder_DryOff, (record, given, before) => {
    // Protocols count from the dry-off date where there is one. On a new record there is none yet,
    // so they start from the day of the event without delay.
    const start = record.Date ? hostFrom(dryOffStart(record)) : { delay: 0, EventDate: record.EventDate }
    if (hasOther(protocolsIn, given, before)) record.choice.chooseProtocols(protocolsIn(given), start)
    // A new record needs a date even with a delay of 0, and later it changes only with the delay.
    // It is counted from midnight: an event on 3 May at 14:20 with a delay of 2 gives 5 May, 0:00.
    if (!record.Date || hasOther(delayIn, given, before)) record.changeDate(localText(dayjs(record.EventDate).startOf('day').add(delayIn(given), 'day')))
  }),
  herdVisit: filled(types.VetTech, VetTech_Wrap, (record, given) => {
    // Products that are there already are used again by place, so fields that are not set here
    // survive a correction. The list ends up as long as the given lines.
    record.Treatments = linesIn(given).map(({ product, quantity, batch = '' }, place) => {
      const { itemName: Description, productId: ProductId, unit } = products[product]!
      return Object.assign(record.Treatments[place] ?? new VetTech_Product(), {
        ...{ Description, ProductId, IsProduct: true, IsTreated: true, Quantity: String(quantity), UnitID: unit.ID, Outer: unit.Name, BN: batch },
      })
    })
    // A visit has one scan if protocols are given and none otherwise. An earlier scan is used
    // again, so that a result told before stays.
    const scan = record.Scanning[0] ?? new VisitScan()
    record.Scanning = protocolsIn(given).length ? [scan] : []
    if (record.Scanning.length) {
      scan.tell(record)
      if (scan.Pregnant === null) scan.setSection('NotPregnant')
      scan.chooseProtocols(protocolsIn(given))
      scan.setDelay(delayIn(given))
    }
    record.joined()
  }),
}

/** What a treatment can be added to. */
const scores: Partial<Record<Form, Filled>> = {
  onScore: filled(types.BCS, BCS_Form, (record) => (record.Score = '3.00')),
  onCalf: filled(types.CalfHealth, CalfHealth, () => {}),
  onClaws: filled(types.Lameness, Lameness_Form, (record) => record.setScore('1')),
  onBeef: filled(types.NewBeefFertility, NewBeefFertility, (record) => (record.HW.Weight = 500)),
}

/** Of a day that is over, only the day is known. */
export const timeOf = (daysAgo = 0): WallTime => (daysAgo ? dayEnd(localText(dayjs().subtract(daysAgo, 'day')))! : localText())
/**
 * Midnight at the start of the day, while `timeOf` gives the present moment for today and the end
 * of the day for an earlier one.
 */
const dayAgo = (daysAgo = 0): WallTime => localText(dayjs().subtract(daysAgo, 'day').startOf('day'))

/**
 * For a typed animal there is no record to hand over, so the form gets null and the name alone.
 */
export function chooseAnimal(record: AnimalForm, animal: number): void {
  record.addAnimal(cows[animal] ? _getAnimal(cows[animal].ID) : null, nameOf(animal))
}

/** As forms for several animals ask for one. */
export const whoIs = (animal: number) => ({ UID: cows[animal]?.ID ?? emptyGuid(), ID: nameOf(animal) })

/** A product as the practice sells it. */
export function supplied(product: number) {
  const { value, data: id } = practiceProductsLookup.value.find(({ data }) => data === products[product]!.own)!
  return { value, data: { id, isProduct: true } }
}

/**
 * For forms with a single animal: only the first payload of `forEachAnimal` becomes an entry. With
 * an ID, the result takes the place of the entry stored under it.
 */
function entryOf(record: AnimalForm, type: number, ID?: string): DataEntry {
  refuse(record.problems())
  return dataEntry(type, record.forEachAnimal()[0]!, ID)
}

// ---------------------------------------------------------------- the visit

export class Visit {
  /**
   * `reopen` puts another object here, so a reference to the task that was taken before it no
   * longer follows the visit.
   */
  task = new Task()
  /** The entries of what was recorded, and the score to which a treatment was added. */
  private readonly entries = new Map<number, string[]>()
  private readonly parents = new Map<number, string>()

  /** On a device of its own. */
  async begin(): Promise<this> {
    // First of all, since `useDevice` replaces the database in which `addTask` stores the visit
    // below. The animal lookup lies outside that database and has to be emptied on its own, or
    // animals of an earlier visit would stay in it.
    useDevice()
    emptyLookup()
    updateLookup(cows.map((cow, place) => ({ ...cow, TrackedTreatments: plannedFor(cow, place) })) as never)
    Object.assign(this.task, {
      ...{ ClientID: client.ID, ClientName: 'Hill', Title: 'Visit', ScheduledStartDate: localText(dayjs().startOf('hour')), ActualStartDate: localText() },
    })
    taskModel.value = this.task
    await addTask(this.task)
    return this
  }

  /** As it lies on this device. */
  async reopen(): Promise<void> {
    // One assignment for both, so that the visit here and the app's current one stay the same
    // object.
    this.task = taskModel.value = (await _getTaskModel(this.task.getID()))!
  }

  /**
   * The way back from a stored entry to the number of the step that recorded it. Undefined for
   * entries that are not in the map, such as a score to which a treatment was added.
   */
  recordOf = (entry: string): number | undefined => [...this.entries].find(([, ids]) => ids.some((id) => sameId(id, entry)))?.[0]

  /**
   * Only the first entry, which is enough for cases and samples, as they have just one. It fails
   * for a number under which nothing was stored.
   */
  private stored = (id: number): DataEntry => findDataEntry(this.task, this.entries.get(id)![0]!)!

  /**
   * What is left after the first five tests is a change to something recorded, and `alone` and
   * `said` are looked at before the rest since they are not entered in the record's form. Deleting
   * and correcting need `before`, the state ahead of this step.
   */
  async perform(step: Step, before: Recorded | undefined): Promise<void> {
    if (step.does === 'reopen') return this.reopen()
    if (step.does === 'byHand') return this.addByHand(step)
    if (step.does === 'typeBatch') return this.typeBatch(step.product)
    if (step.does === 'record') return this.record(step.id, step.one)
    if (step.does === 'delete') return this.remove(step.id, before!.form)
    // Removes the score only. The treatment added to it stays in `entries`, and later corrections
    // go to it directly.
    if (step.to.alone) return removeEntry(this.task, findDataEntry(this.task, this.parents.get(step.id)!)!)
    if (step.to.said) return this.order(step.id, step.to.said)
    return this.correct(step.id, step.to, before!)
  }

  private async record(id: number, one: Recorded): Promise<void> {
    const { form, animal, given, daysAgo, open } = one
    if (form === 'tracker') return this.track(one)
    if (form === 'sample') return this.storeSample(id, one)
    if (form === 'case') return this.storeCase(id, one)
    if (isAdded(form)) return this.addToScore(id, one)
    const { type, make, fill } = filledForms[form] ?? treatment
    const record = madeFor(type, () => make())
    // The day comes before the filling, because courses, protocols and the dry-off date are worked
    // out from the EventDate of the record.
    record.moveTo(timeOf(daysAgo))
    if (form === 'unknown') (record as DiagnosisTreatment).startBatch(unknownOnes)
    else chooseAnimal(record, animal)
    // Set before `fill`, which hands the record with its UnknownDelay on to `confirmCourse`.
    if (open) (record as DiagnosisTreatment).changeStart(() => ((record as DiagnosisTreatment).UnknownDelay = true))
    fill(record, given, [])
    refuse(record.problems())
    // A batch of unknown animals gives one entry for each of them, so a single step may own
    // several IDs.
    const all = record.forEachAnimal().map((animals) => dataEntry(type, animals))
    this.entries.set(id, all.map(({ ID }) => ID))
    // `after` alone adds an entry, `before` alone takes one away, and both together change one.
    // The other methods use `changeEntries` in the same way.
    return changeEntries(this.task, all.map((after) => ({ after })))
  }

  /**
   * Entries of an 'unknown' batch go together in one change. The other forms have one entry, so
   * the first is all of it. Cases and samples have ways of their own, as the app does more for
   * them than drop an entry.
   */
  private async remove(id: number, form: Form): Promise<void> {
    const all = this.entries.get(id)!.map((entry) => findDataEntry(this.task, entry)!)
    if (form === 'case') return removeCase(this.task, all[0]!.ID)
    if (form === 'sample') return new Laboratory(this.task, caseSetup).changeResults([], [payloadOf<LabResult>(all[0]!) as LabResult])
    if (form === 'unknown') return changeEntries(this.task, all.map((before) => ({ before })))
    return removeEntry(this.task, all[0]!)
  }

  /**
   * `to` holds only what changes, and what it lacks is not touched in the form. `old` is needed in
   * full, since filling compares with what was given before.
   */
  private async correct(id: number, to: Partial<Recorded>, old: Recorded): Promise<void> {
    const now = { ...old, ...to }
    if (old.form === 'tracker') return this.track(now)
    if (old.form === 'sample') return this.storeSample(id, now, old)
    if (old.form === 'case') return to.given ? this.chargeCase(id, now, old) : this.storeCase(id, now)
    // Where a score goes, what was added to it goes too.
    const isWithScore = isAdded(old.form) && !old.alone && !to.given && Object.keys(to).length > 0
    // A new day or animal goes through the form of the score, as long as the treatment still
    // belongs to one. A change to what was given goes through the form of the treatment itself.
    const { type, make, fill } = isWithScore ? scores[old.form]! : (filledForms[old.form] ?? treatment)
    const all = isWithScore ? [this.parents.get(id)!] : this.entries.get(id)!
    // The list is complete before anything is stored. If the form of one entry has problems,
    // `entryOf` throws, and the other entries of the batch stay as they were too.
    return changeEntries(
      this.task,
      all.map((entry) => {
        const before = findDataEntry(this.task, entry)!
        // The form is built from the stored payload, not from the plan, so a correction starts
        // from what the visit really holds.
        const record = madeFor(type, () => make(JSON.parse(before.Payload) as object)).opened()
        if (to.animal !== undefined) chooseAnimal(record, to.animal)
        if (to.daysAgo !== undefined) this.moveTo(record, to.daysAgo, isWithScore)
        if (to.given) fill(record, to.given, old.given)
        return { before, after: entryOf(record, type, before.ID) }
      }),
    )
  }

  /** Some forms ask for the day of the treatment, which may be another one than their own. */
  private moveTo(record: AnimalForm, daysAgo = 0, isScore = false): void {
    // With a TREATMENT part the day goes there and the score keeps its own. Other scores move to
    // midnight of that day, except that one with a time of its own gets the present moment if the
    // day is today.
    if (isScore && 'TREATMENT' in record) Object.assign(record.TREATMENT as object, { Date: dayAgo(daysAgo) })
    else record.moveTo(isScore && !(record.UseTime && !daysAgo) ? dayAgo(daysAgo) : timeOf(daysAgo))
  }

  /**
   * There are two ways to the same end: an odd number may store the score first and treat from it
   * in the dialog, otherwise the treatment is stored first and the score names it. Either way
   * `entries` then holds the treatment and `parents` the score.
   */
  private async addToScore(id: number, { form, animal, given, daysAgo }: Recorded): Promise<void> {
    const { type, make, fill } = scores[form]!
    const parent = madeFor(type, () => make())
    parent.moveTo('TREATMENT' in parent && !parent.UseTime ? dayAgo() : timeOf())
    this.moveTo(parent, daysAgo, true)
    chooseAnimal(parent, animal)
    fill(parent, given, [])
    // As often as not, the score is stored before somebody treats the animal.
    if (id % 2 && (form === 'onClaws' || form === 'onBeef')) {
      const score = entryOf(parent, type)
      await changeEntries(this.task, [{ after: score }])
      this.parents.set(id, score.ID)
      // The dialog gets the score as it was stored and opened again, not the form that has just
      // been filled.
      const stored = madeFor(type, () => make(JSON.parse(score.Payload) as object)).opened()
      const dialog = useTreatment({ parent: stored, stored: score.ID, andThen: { label: '', go: () => {} } })
      fillTreatment(dialog.record.value, given)
      if (!(await dialog.save())) refuse(dialog.problems.value)
      return void this.entries.set(id, [dialog.entry.value!.ID])
    }
    const record = madeFor(treatment.type, () => new DiagnosisTreatment())
    record.moveTo(timeOf(daysAgo))
    chooseAnimal(record, animal)
    fillTreatment(record, given)
    const added = entryOf(record, treatment.type)
    // Stored before the score, which refers to it by ID in ChildDataEntries.
    await changeEntries(this.task, [{ after: added }])
    parent.ChildDataEntries = [{ Type: treatment.type, DataEntryID: added.ID }]
    const score = entryOf(parent, type)
    await changeEntries(this.task, [{ after: score }])
    this.entries.set(id, [added.ID])
    this.parents.set(id, score.ID)
  }

  /** Says what became of a dose that the practice has planned. */
  private async track({ animal, given: [given] }: Recorded): Promise<void> {
    const { place, order, batch = '' } = given!.dose!
    // The list is built for this one cow, and `place` picks the dose from it.
    const dose = trackedTreatments([_getAnimal(cows[animal]!.ID)!], null, new Map())[place]!
    // Only a dose that was administered counts as confirmed. Nothing goes into `entries`, so a
    // correction simply says once more what became of the dose.
    const said = { ...dose, Dispensed: order, Confirmed: order === 'Administered', BatchNo: batch, PersonAdministered: 'Maeve Thornbury' }
    await saveUpdates(this.task, dayAgo(), [updateOf(said, localText())])
  }

  /**
   * Serves new samples and corrections alike. For a correction, `before` makes it read the stored
   * result, whose treatment is the starting point for the choice.
   */
  private async storeSample(id: number, { animal, given, daysAgo }: Recorded, before?: Recorded): Promise<void> {
    const old = before && (payloadOf<LabResult>(this.stored(id)) as LabResult)
    const choice = new TreatmentChoice(old?.Treatment ? chosenForResult(old.Treatment) : {})
    // A treatment that is already there keeps its time, so `daysAgo` counts only where there is
    // none yet.
    const EventDate = old?.Treatment?.EventDate ?? timeOf(daysAgo)
    const [line] = linesIn(given)
    choice.IsProtocol = !line
    if (line) fillLine(choice.Line, line, before && linesIn(before.given)[0], { EventDate, UnknownDelay: false })
    else choice.chooseProtocols(protocolsIn(given), { delay: 0, EventDate })
    choice.confirmCourse(EventDate)
    refuse(choice.problems())
    // `old` is spread after the fresh fields, so a correction keeps the DataID, animal and other
    // details of the stored result. Treatment comes last and is always replaced by what was just
    // chosen.
    const result = {
      ...{ DataID: newGuid(), IsPooled: false, SampleID: '1', TestID: 'T', Data: { Text: 'clear', Value: '' }, Template: 'lab-test-template' },
      ...{ NumberSampled: '', AgeFrom: '', AgeFrom_Type: '', AgeTo: '', AgeTo_Type: '' },
      ...{ UID: cows[animal]?.ID ?? emptyGuid(), ID: nameOf(animal), ...old },
      Treatment: { ...noTreatment, ...resultFields(choice, EventDate), EventDate, DateModified: localText() },
    } as LabResult
    // The entry of a result is found under its DataID in capitals, so that is what `stored` and
    // `remove` look for.
    this.entries.set(id, [upper(result.DataID)])
    await new Laboratory(this.task, caseSetup).changeResults([result])
  }

  // ---- disease cases: what was delivered for them stands on the note alone

  private async storeCase(id: number, one: Recorded): Promise<void> {
    // Each animal starts as an unknown one with its count. A known cow then gets her own ID and
    // tag, while others keep the name that was typed.
    const Animals = sharersOf(id, one).map(({ animal, count, whose }) => {
      const cow = cows[animal]
      const unknown = { ...unknownAnimal(whose ?? nameOf(animal), 'S'), Quantity: count }
      return cow ? { ...unknown, ID: cow.ID, AnimalID: cow.AnimalID, IsUnknown: false } : unknown
    })
    // An ID from an earlier step means a correction: the stored case is taken over, and only its
    // animals change.
    const before = this.entries.has(id) ? this.stored(id) : undefined
    const stored = before
      ? casesOf(this.task).find(({ ID }) => sameId(ID, before.ID))!
      : { ...newCase(casesOf(this.task).map(({ Name }) => Name)), EventDate: localText() }
    const after = caseEntry({ ...stored, Animals })
    this.entries.set(id, [after.ID])
    await changeEntries(this.task, [{ before, after }])
    // Products come onto the note only with a new case, and after it is stored, since they carry
    // its ID. Later changes to them go through `chargeCase`.
    if (!before) { for (const line of linesIn(one.given)) await this.addByHand(line, after.ID) }
  }

  /**
   * Goes through the products the case had before. If one went from 5 to 3, its group is saved
   * with 3 and its other fields as they were. If it is no longer given, its lines are removed.
   */
  private async chargeCase(id: number, { given }: Recorded, before: Recorded): Promise<void> {
    const { ID } = this.stored(id)
    // The note is opened anew for each product, so that the key of the group comes from the note
    // as the last edit left it. The ID of the case tells its lines from others with the same
    // product.
    const onNote = async ({ product }: Line) =>
      groupsOf((await openNote(this.task))!).find(({ name, lines }) => name === products[product]!.itemName && sameId(lines[0]!.CaseID, ID))
    for (const old of linesIn(before.given)) {
      const group = (await onNote(old))!
      const next = linesIn(given).find(({ product }) => product === old.product)
      await editNote(this.task, (note) =>
        next
          ? saveProduct(note, group.key, { ...fieldsOf(group.lines[0]!), GroupDeliveredQuantity: next.quantity })
          : removeProducts(note, linesOf(note, group.key).map((line) => line.ID), rulesOf()!))
    }
  }

  // ---- on the note itself

  private async addByHand({ product: place, quantity: GroupDeliveredQuantity }: { product: number; quantity: number }, CaseID = ''): Promise<void> {
    await openNote(this.task)
    const { own, productId, itemName: value } = products[place]!
    // This line is never stored. It only lets the choice of a product bring its unit and packs,
    // which the note needs as fields.
    const line = new DT_Treatment()
    if (hasPracticeProducts()) line.choosePracticeProduct({ data: own, value })
    else line.chooseProduct({ data: productId, value })
    const { Product, PracticeProduct, Units = null, packs: [PackSize = null] } = line
    const fields = fieldsOf(newProduct({ Product, PracticeProduct, Units, PackSize, GroupDeliveredQuantity, CaseID }))
    // If the note has a group that matches these fields, its key goes along. Otherwise the key is
    // undefined.
    await editNote(this.task, (note) => saveProduct(note, null, fields, twinsOf(note, null, fields)[0]?.key))
  }

  private async typeBatch(product: number): Promise<void> {
    // Lines that belong to a case are passed over, even if they hold the same product.
    const group = groupsOf((await openNote(this.task))!).find(({ name, lines }) => name === products[product]!.itemName && !lines[0]!.CaseID)
    if (!group) throw new Refused('It has no line')
    await editNote(this.task, (note) => saveProduct(note, group.key, { ...fieldsOf(group.lines[0]!), BatchNo: 'Z9' }))
  }

  /** On the panel beside the note. */
  private async order(id: number, delivery: Order): Promise<void> {
    // The panel lists products by entry, and `recordOf` leads back to the step. All products of
    // that step get the same delivery, also when it has several lines or animals.
    const items = (await openNote(this.task))!.ActivityItems.filter(({ Type, DataEntryID }) => Type === 'Product' && this.recordOf(DataEntryID) === id)
    if (!items.length) throw new Refused('The panel lacks it')
    await chooseActivity(this.task, items, { delivery })
  }
}
