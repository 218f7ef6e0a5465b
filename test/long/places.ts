// What each place tells of a visit, compared with what follows from it.
import { deliveryNote } from '@/logic/documents/deliveryNote'
import { prescribedRecords } from '@/logic/documents/prescription'
import { visitPrescription } from '@/logic/documents/visitPrescription'
import { res } from '@/core/texts'
import { applicationsIn } from '@/logic/entries/findings'
import { openNote, placeEntries } from '@/logic/notes/follow'
import { generateMultipleZPLLabels } from '@/logic/notes/labels'
import { medicineBook } from '@/logic/reports/medicineBook'
import { documentOf } from '@/logic/reports/report'
import { _getAnimal } from '@/models/clients/animals'
import { groupsOf, newNote, quantityOf, type DN_Product, type Note } from '@/models/notes/note'
import { printed } from '@/models/notes/printed'
import { rulesOf } from '@/models/notes/rules'
import { _getTaskModel } from '@/models/tasks/store'
import type { Task } from '@/models/tasks/Task'
import { hasCaseDeliverables } from '@/models/treatments/mode'
import { cases } from '@/pages/entries/cases/cases'
import { diagnosisTreatments } from '@/pages/entries/diagnosisTreatments/diagnosisTreatments'
import { charging, library, number, rowsIn, sent, words, written, type Row } from './device'
import { cows, nameOf, type Visit } from './entering'
import { byHand, dayOf, dosesAfter, isCharged, isHandedOver, sharersOf, withTypedBatch, type Dose } from './expected'
import { cards, officeWith, purchases } from './office'
import { stateAfter, type Step } from './plan'
import { Comparison, keyIn, quantityIn, sumsOf, type Fault, type Sums } from './shrink'

/**
 * The name comes from groupsOf() itself, so that single lines and the groups of a note are
 * compared under the same names.
 */
export const nameIn = (line: DN_Product): string => groupsOf({ Products: [line] })[0]!.name
const isProcedure = (name: string): boolean => library.Billing!.StandardServices.some(({ itemName }) => itemName === words(name))
const whoseIs = ({ whose, animal }: Dose): string => whose ?? nameOf(animal)

/** Some papers have a column for both. */
const productOn = (row: Row): string => (row.Product ?? row['Products / Services'] ?? row['Products/Services'] ?? '').split('\n')[0]!

/**
 * Gathered once for each comparison and handed to every place, so that all are measured by the
 * same doses and the same moment. The faults of all places collect in the one Comparison.
 */
interface Told {
  task: Task
  note: Note
  steps: readonly Step[]
  doses: readonly Dose[]
  charged: readonly Dose[]
  now: Date
  batchOf: (dose: Dose) => string
  compare: Comparison
}

/** By their products, with what was put onto the note by hand. */
const handedOver = ({ charged, steps }: Told, counts: (dose: Dose) => boolean = isHandedOver): Sums =>
  sumsOf([...charged.filter(counts), ...byHand(steps)], ({ product }) => product, quantityIn)

/** What the animals of a herd visit got there is used up. */
const isLeft = ({ order, form, isProtocol }: Dose): boolean => order === 'Dispensed' && (form !== 'herdVisit' || isProtocol)

function compareRecords({ task, doses, compare }: Told): void {
  // What is recorded for a group rather than for one animal has no AnimalID and goes under the
  // name of its entry.
  const recorded = task.DataEntries.flatMap((entry) =>
    applicationsIn(entry).filter(({ kind }) => kind === 'product').map((dose) => ({
      key: `${dose.name} | ${dose.animal?.AnimalID ?? entry.Name}`,
      quantity: dose.totalQuantity,
    }))
  )
  const expected = sumsOf(doses.filter(({ form }) => form !== 'case'), (dose) => `${dose.product} | ${whoseIs(dose)}`, quantityIn)
  compare.sums('records', expected, sumsOf(recorded, keyIn, quantityIn))
}

/**
 * Sorted by ID, because the order of lines may differ between the stored note and the open one
 * without meaning anything.
 */
const listsOf = ({ Products, Services, ActivityItems }: Note) =>
  [Products, Services, ActivityItems].map((list) => list.toSorted((one, other) => (one.ID < other.ID ? -1 : 1)))

async function compareNote(told: Told): Promise<void> {
  const { task, note, charged, compare } = told
  // Doses of cases and what was put on by hand are left out of this sum, but handedOver() counts
  // both. They are thus expected among the delivered quantities and not among the quantities of
  // the lines.
  const byKind = sumsOf(charged.filter(({ form }) => form !== 'case'), ({ product, order }) => `${product} | ${order}`, quantityIn)
  const kindsOn = ({ Products }: Pick<Note, 'Products'>): Sums => sumsOf(Products, (line) => `${nameIn(line)} | ${line.Dispensed}`, quantityOf)
  compare.sums('note', byKind, kindsOn(note))
  compare.sums('note, delivered', handedOver(told), sumsOf(groupsOf(note), ({ name }) => name, ({ delivered }) => delivered))
  // Reads the task once more from the store, so a change that reached the open note but was not
  // saved shows up here.
  compare.same('note as stored', listsOf((await _getTaskModel(task.getID()))!.Note!), listsOf(note))
  const rules = rulesOf()!
  // Builds a second note from nothing but the entries. The open note was changed step by step, and
  // both ways have to end with the same products and services. Under rules that don't feed the
  // note, no entries are placed.
  const anew = placeEntries(newNote({ ProcessMode: note.header.ProcessMode }), rules.isFed ? task.DataEntries.map((after) => ({ after })) : [], rules)
  compare.sums('note made anew', kindsOn(anew), kindsOn(note))
  const services = ({ Services }: Note): Sums => sumsOf(Services, ({ Service }) => String(Service?.value), ({ Quantity }) => Number(Quantity))
  compare.sums('services made anew', services(anew), services(note))
  if (charging.way === 'france') return
  const rows = rowsIn(await written(deliveryNote, task)).map((row) => ({
    key: productOn(row),
    quantity: number(row['Delivered Quantity'] ?? row.Quantity),
  }))
  // Services share the table with products, so rows that name a standard service are dropped, as
  // are rows without a name.
  compare.sums('note on paper', handedOver(told), sumsOf(rows.filter(({ key }) => key && !isProcedure(key)), keyIn, quantityIn))
}

// ---------------------------------------------------------------- reports

const periodsIn = (row: Row): string =>
  `${row.Batch ?? row.BN ?? ''} | ${row['Meat Withdrawal (Days)'] ?? ''} | ${(row['Milk Withdrawal (Hours)'] ?? '').replace(/ h \(.*/, '')}`

/** Doses stand under their product; those of a protocol in a table after that of its animals. */
function treatedIn(sections: Awaited<ReturnType<typeof written>>): Sums {
  // Other sections are dropped first, so that the place before a table is the table before it,
  // whatever stood between them. The keys made here have the same order as in compareReports():
  // product, animal, batch, meat, milk.
  const tables = sections.filter(({ kind }) => kind === 'table').map((table) => rowsIn([table]))
  const rows = tables.flatMap((lines, place) => {
    const title = lines[0]?.title ?? ''
    if (title.startsWith('Treatments')) {
      return lines.map((row) => ({
        key: `${row.heading} | ${row['Animal ID']} | ${periodsIn(row)}`,
        quantity: number(row.Dosage) * (row.Date?.split(', ').length ?? 1),
      }))
    }
    // The steps of a protocol don't name their animals, which stand in the table before. Each step
    // is therefore counted once for each of them: two steps for three animals make six rows, each
    // with the full dosage of its step. This relies on the report keeping these two tables in that
    // order.
    if (!title.includes(' · Steps (')) return []
    return lines.filter(({ Treatment }) => !isProcedure(Treatment!)).flatMap((step) =>
      tables[place - 1]!.map((animal) => ({ key: `${step.Treatment} | ${animal['Animal ID']} | ${periodsIn(step)}`, quantity: number(step.Dosage) }))
    )
  })
  return sumsOf(rows, keyIn, quantityIn)
}

function calendarIn(sections: Awaited<ReturnType<typeof written>>): Sums {
  // Weeks at the edge of a month also show days of its neighbours. Those are left out, or else a
  // dose could be counted in two months.
  const days = sections.flatMap((section) => (section.kind === 'month' ? section.weeks.flat().filter(({ isOutside }) => !isOutside) : []))
  // The date is turned round to match dayOf(), 05/03/2024 becoming 2024-03-05, and a number in
  // brackets after an animal's name is cut off. One entry for several animals counts its dose for
  // each of them.
  const due = days.flatMap(({ date, due: all }) =>
    all.filter(({ name }) => !isProcedure(name)).flatMap(({ name, dose, animals, given }) =>
      animals.map((animal) => ({
        key: `${date.split('/').reverse().join('-')} | ${words(name)} | ${words(animal).replace(/ \(\d+\)$/, '')} | ${given ? 'given' : 'due'}`,
        quantity: number(dose),
      }))
    )
  )
  return sumsOf(due, keyIn, quantityIn)
}

function calendarOf({ doses, now }: Told): Sums {
  // A dose that has just been recorded may lie a little after the moment taken here, so a second
  // is allowed. A dose for a whole day counts as over from the start of that day.
  const isOver = ({ time, isWholeDay }: Dose): boolean => +time <= +now + 1000 || (isWholeDay && dayOf(time) === dayOf(now))
  // On a herd visit, doses outside a protocol count as given whatever their order; elsewhere it
  // takes "Administered". In both cases their time must have come, otherwise they are due.
  const isGiven = (dose: Dose): boolean => ((dose.form === 'herdVisit' && !dose.isProtocol) || dose.order === 'Administered') && isOver(dose)
  // Doses of cases and doses that are still open have no place in the calendar, and those of the
  // tracker appear when they were administered.
  const shown = doses.filter(({ form, open, order }) => (form === 'tracker' ? order === 'Administered' : form !== 'case' && !open))
  // What was given is no longer planned.
  const planned = cows.flatMap(({ ID, AnimalID }, animal) =>
    (_getAnimal(ID)!.TrackedTreatments ?? []).map(({ TreatmentText, StartDate, Volume }) => ({
      animal,
      quantity: Number(Volume),
      key: `${StartDate.split('/').reverse().join('-')} | ${typeof TreatmentText === 'string' ? TreatmentText : TreatmentText.value} | ${AnimalID} | due`,
    }))
  ).filter((one) => !shown.some(({ form, animal, quantity }) => form === 'tracker' && animal === one.animal && quantity === one.quantity))
  return sumsOf(
    [
      ...shown.map((dose) => ({
        key: `${dayOf(dose.time)} | ${dose.product} | ${whoseIs(dose)} | ${isGiven(dose) ? 'given' : 'due'}`,
        quantity: dose.quantity,
      })),
      ...planned,
    ],
    keyIn,
    quantityIn,
  )
}

async function compareReports(told: Told): Promise<void> {
  const { task, doses, batchOf, compare } = told
  const isFrance = charging.way === 'france'
  // The word that the papers print where a period is missing. It is part of the key, so a dose
  // without a period and one with a period of 0 don't fall together.
  const none = isFrance ? 'Forbidden' : 'Unknown'
  // What the tracker only hands over doesn't stand there.
  const treated = sumsOf(
    doses.filter((dose) => dose.form !== 'tracker' || isHandedOver(dose)),
    (dose) => [dose.product, whoseIs(dose), batchOf(dose), dose.meat || none, dose.milk || none].join(' | '),
    quantityIn,
  )
  for (const report of [medicineBook, diagnosisTreatments.report!]) {
    // A report that has no rows for this visit is skipped, so nothing is expected of it.
    if (!report.rows(task).length) continue
    const sections = await written(documentOf(report, task), task)
    const name = report === medicineBook ? 'medicine book' : 'report'
    compare.sums(`${name}, treatments`, treated, treatedIn(sections), 0.016)
    compare.sums(`${name}, calendar`, calendarOf(told), calendarIn(sections), 0.016)
    if (report !== medicineBook || isFrance) continue
    const products = rowsIn(sections).filter(({ title }) => title === 'Products')
    compare.sums(`${name}, products`, handedOver(told), sumsOf(products, ({ Product }) => Product!, ({ Quantity }) => number(Quantity)))
  }
}

async function compareCases({ task, doses, steps, compare }: Told): Promise<void> {
  const ofCases = doses.filter(({ form }) => form === 'case')
  // Without doses on cases, or where cases carry no deliverables, there is no table to compare.
  if (!ofCases.length || !hasCaseDeliverables()) return
  const rows = rowsIn(await written(documentOf(cases.report!, task), task))
  const deliverables = rows.filter(({ title }) => title.includes('Deliverables'))
  // The heading of this column varies, so it is looked up in the first row by the word it
  // contains. Without rows the name doesn't matter, as nothing is summed.
  const column = Object.keys(deliverables[0] ?? {}).find((name) => name.includes('Quantity')) ?? ''
  compare.sums('report on cases', sumsOf(ofCases, ({ product }) => product, quantityIn), sumsOf(deliverables, productOn, (row) => number(row[column])))
  const sharers = [...stateAfter(steps)].flatMap(([id, one]) => (one.form === 'case' ? sharersOf(id, one) : []))
  // Takes tables titled "Animals" or "Animals (…", but not those whose title merely begins with
  // that word.
  const animals = rows.filter(({ title }) => /^Animals($| \()/.test(title))
  compare.sums(
    'animals of cases',
    sumsOf(sharers, ({ animal, whose }) => whose ?? nameOf(animal), ({ count }) => count),
    sumsOf(animals, (row) => row['Animal ID']!, ({ Quantity }) => number(Quantity)),
  )
}

// ---------------------------------------------------------------- prescriptions and labels

async function comparePrescription(told: Told): Promise<void> {
  const { task, doses, steps, compare } = told
  const prescribed = doses.filter(({ form }) => form !== 'tracker' && form !== 'case')
  if (!prescribed.length) return
  const rows = rowsIn(await written(visitPrescription, task))
  const listed = rows.flatMap((row) => {
    // The first line of the cell is no animal, and lines that end in " kg" are weights. What
    // remains is one animal for each line.
    const animals = row['Quantity, species, identity, weight of animals']!.split('\n').slice(1).filter((text) => !text.endsWith(' kg'))
    // A course of "3 treatments" with an application quantity of 10 comes to 30 for each animal.
    // Where the text names no number, it is a single treatment.
    const times = Number(/(\d+) treatments/.exec(row['Treatment begin, dose, route, course']!)?.[1] ?? 1)
    return animals.map((animal) => ({
      key: `${row['Product Information']} | ${animal} | ${number(row['Withhold Meat'])} | ${number(row['Withhold Milk'])}`,
      quantity: number(row['Application quantity']) * times,
    }))
  })
  // The periods are compared as numbers, because the paper may print a unit with them and the
  // doses hold the bare value.
  const expected = sumsOf(prescribed, (dose) => `${dose.product} | ${whoseIs(dose)} | ${Number(dose.meat)} | ${Number(dose.milk)}`, quantityIn)
  compare.sums('prescription', expected, sumsOf(listed, keyIn, quantityIn), 0.016)
  // What the tracker, a case or somebody by hand has of a product is shared out among the others.
  const shared = new Set([...doses.filter(({ form }) => form === 'tracker' || form === 'case'), ...byHand(steps)].map(({ product }) => product))
  // Here the sum goes by product alone, over doses that are charged and also handed over. Products
  // shared with others are left out on both sides, or the two sums could not match.
  compare.sums(
    'prescription, dispensed',
    sumsOf(prescribed.filter((dose) => isCharged(dose) && isHandedOver(dose) && !shared.has(dose.product)), ({ product }) => product, quantityIn),
    sumsOf(rows.filter((row) => !shared.has(row['Product Information']!)), (row) => row['Product Information']!, (row) => number(row['Dispensed quantity'])),
    0.06,
  )
}

const hour = 3_600_000

/** Meat and milk are free when the last dose of all is: days are counted on the calendar, hours as time that passes. */
function comparePrescriptions({ task, note, doses, compare }: Told, recordOf: Visit['recordOf']): void {
  // Unlike in comparePrescription(), doses of cases are expected here, too.
  const prescribed = doses.filter(({ form }) => form !== 'tracker')
  const records = prescribedRecords(task)
  // Each product of a prescription holds for each of its animals, and its quantity is that for one
  // animal: two products and three animals give six lines.
  const lines = note.Prescriptions.flatMap(({ KeySet, AnimalInfoMap }) =>
    KeySet.flatMap(({ Product, Quantity }) =>
      Object.values(AnimalInfoMap).map(({ ID }) => ({ key: `${typeof Product === 'object' ? Product?.value : Product} | ${ID}`, quantity: Number(Quantity) }))
    )
  )
  compare.sums('prescriptions', sumsOf(prescribed, (dose) => `${dose.product} | ${whoseIs(dose)}`, quantityIn), sumsOf(lines, keyIn, quantityIn))
  const numbers = note.Prescriptions.map(({ PrescriptionNo }) => PrescriptionNo)
  // A Set drops repeated numbers, so the two lists differ as soon as one number was given twice.
  compare.same('numbers of prescriptions', [...new Set(numbers)], numbers)
  for (const one of note.Prescriptions) {
    const says = printed(note, records, one, task.ActualStartDate, res)!
    // The entries of a prescription are led back to the ids of the plan, which is how its own
    // doses are found among all.
    const own = prescribed.filter(({ id }) => one.DataEntries.some((entry) => recordOf(entry) === id))
    // While a dose is open its time isn't settled, so no end of the waiting period can be
    // expected.
    if (own.some(({ open }) => open)) continue
    for (const kind of ['meat', 'milk'] as const) {
      // setDate() counts calendar days and runs over into the next month: a dose on 30 March at
      // 14:00 with 3 days ends on 2 April at 14:00, even if the clocks change in between. Milk
      // adds the bare time instead, 36 hours being 36 times 3,600,000 ms. Doses with a period of 0
      // or none add nothing.
      const waits = own.filter((dose) => Number(dose[kind])).map((dose) =>
        kind === 'meat' ? new Date(dose.time).setDate(dose.time.getDate() + Number(dose.meat)) : +dose.time + Number(dose.milk) * hour
      )
      // The last period to end decides, not the longest one: 2 days after a late dose may outlast
      // 5 days after an early dose. If none has to wait, the time of the first dose stands in. A
      // prescription to which no dose belongs gets Infinity here, fits no date and is thus
      // reported.
      const end = Math.max(Math.min(...own.map(({ time }) => +time)), ...waits)
      const late = +new Date(says[kind].date.slice(0, 23)) - end
      // A single dose without a period leaves the whole prescription without one. Otherwise the
      // printed end may be up to three minutes early, and late by up to 25 hours for meat or 2
      // hours for milk.
      const isRight = own.some((dose) => !dose[kind]) ? says[kind].period === null : late >= -hour / 20 && late <= (kind === 'meat' ? 25 : 2) * hour
      // Reached when the check has already failed. The two values differ in form, so same() serves
      // to report the doses beside what was printed.
      if (!isRight) compare.same(`prescription, ${kind}`, own.map((dose) => `${dose.product}, ${dose.time.toString()}, ${dose[kind]}`), says[kind])
    }
  }
}

function compareLabels(told: Told): void {
  const { task, charged, batchOf, compare } = told
  // Every label starts with ^XA, so the piece before the first one is dropped.
  const labels = generateMultipleZPLLabels(task).split('^XA').slice(1).map((label) => {
    // Reads the text between the field's ^FD and the next caret. A field that isn't on the label
    // gives an empty text.
    const field = (place: number): string => new RegExp(`\\^FN${place}\\^FH_\\^FD([^^]*)`).exec(label)?.[1] ?? ''
    // An unknown period counts as longer than any number, so that Math.max() lets it win over
    // known ones.
    const period = (text: string): number => (text.includes('Unknown') ? Infinity : number(text))
    return { key: field(12), quantity: number(field(5)), meat: period(field(7)), milk: period(field(16)) }
  })
  compare.sums('labels', handedOver(told, isLeft), sumsOf(labels, keyIn, quantityIn))
  // Each batch has a label of its own: the longest period of a product stands on one of them.
  const left = charged.filter((dose) => isLeft(dose) && dose.form !== 'case')
  // Looks at the longest period for each product, since the doses can be spread over several
  // labels.
  for (const product of new Set(left.map((dose) => dose.product))) {
    const own = left.filter((dose) => dose.product === product)
    for (const kind of ['meat', 'milk'] as const) {
      // A dose without a batch joins the line of one that has one.
      const longest = [false, true].map((joins) =>
        Math.max(...own.map((dose) => {
          const isSameLine = (other: Dose): boolean => batchOf(other) === batchOf(dose) || (joins && !(batchOf(other) && batchOf(dose)))
          // A missing period is unknown if another dose on the same line has one. If none has, it
          // counts as 0.
          return dose[kind] ? Number(dose[kind]) : own.some((other) => other[kind] && isSameLine(other)) ? Infinity : 0
        }))
      )
      // Without a label for the product this is -Infinity, which is not among the expected values,
      // so a missing label is reported as well.
      const found = Math.max(...labels.filter(({ key }) => key === product).map((label) => label[kind]))
      if (!longest.includes(found)) compare.same(`label, ${kind}`, { product, longest }, found)
    }
  }
}

// ---------------------------------------------------------------- the practice

async function comparePractice(told: Told): Promise<void> {
  const { task, doses, compare } = told
  // The practice gets the visit as it is sent, not the task in memory, so whatever is lost in
  // sending shows in the two sums below.
  const office = await officeWith(sent(task))
  if (charging.way !== 'france') {
    compare.sums('purchases', handedOver(told, isLeft), sumsOf(purchases(office), ({ Name }) => String(Name), ({ Quantity }) => Number(Quantity)))
  }
  // Nobody knows on which day a dose is due that waits for a sign.
  const unsure = new Set(doses.filter(({ open }) => open).map(({ animal }) => nameOf(animal)))
  // Cards belong to single known cows, so doses for a named group or for an animal outside the
  // herd can't be found there. An animal with one open dose is left out altogether, here and among
  // the cards.
  const known = doses.filter(({ animal, form, whose }) => !whose && cows[animal] && form !== 'tracker' && !unsure.has(nameOf(animal)))
  compare.sums(
    'cards of the next visit',
    sumsOf(known, (dose) => `${dose.product} | ${nameOf(dose.animal)} | ${dayOf(dose.begin)}`, quantityIn),
    sumsOf(cards(office).filter(({ cow }) => !unsure.has(cow)), keyIn, quantityIn),
    0.016,
  )
}

export async function comparePlaces({ task, recordOf }: Visit, steps: readonly Step[]): Promise<readonly Fault[]> {
  // Taken once, so that a dose can't be due for one place and already given for the next.
  const now = new Date()
  const doses = dosesAfter(steps, now)
  const typed = withTypedBatch(steps, now)
  const told: Told = {
    ...{ task, note: (await openNote(task))!, steps, doses, charged: doses.filter(isCharged), now, compare: new Comparison() },
    // A batch typed onto the note replaces that of the dose wherever the product is charged,
    // except on cases. Reports and labels are both expected to show it.
    batchOf: (dose) => (dose.form !== 'case' && typed.has(dose.product) && isCharged(dose) ? 'Z9' : dose.batch),
  }
  compareRecords(told)
  await compareNote(told)
  await compareReports(told)
  await compareCases(told)
  // Here prescriptions are read from the note, one by one. Otherwise the visit has a single
  // prescription on paper, and labels besides.
  if (charging.way === 'france') comparePrescriptions(told, recordOf)
  else {
    await comparePrescription(told)
    compareLabels(told)
  }
  await comparePractice(told)
  // No comparison stops those after it, so one step can bring faults from several places at once.
  return told.compare.faults
}
