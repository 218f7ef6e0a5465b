/*
 * Times the logic behind a visit's note without a browser: placing records, correcting one,
 * charging a product differently, prescribing by the French rules and printing labels. Each part
 * makes its own data entries from the mapped libraries, places them into a new note and times a
 * step on it. The libraries are shared state, so run has to map them before any part begins. Whole
 * herds are timed once, single corrections 21 times with the median taken.
 */
import { makeLibrary } from '../practice/demo/library'
import { libraries, libraryNames, staticData } from '../src/data/libraries/list'
import { mapLibrary, practiceServicesLookup, stdProductsLookup } from '../src/data/libraries/lookups'
import { treatingOf } from '../src/logic/entries/findings'
import { placeEntries, recordedIn } from '../src/logic/notes/follow'
import { generateMultipleZPLLabels } from '../src/logic/notes/labels'
import { choose } from '../src/models/notes/activity'
import { newNote, type Note } from '../src/models/notes/note'
import { prescribe } from '../src/models/notes/prescriptions'
import type { NoteRules } from '../src/models/notes/rules'
import { dataEntry, type DataEntry } from '../src/models/tasks/DataEntry'
import { Task } from '../src/models/tasks/Task'
import '../src/pages/entries/diagnosisTreatments/diagnosisTreatments'
import { DataEntryFormTypes } from '../src/static/forms'
import { median } from './app'
import type { Figure } from './print'
import { standardRules } from '../test/fixtures/noteRules'

const practice: NoteRules = {
  mode: 'Practice',
  level: 3,
  isPractice: true,
  isFed: true,
  isDecided: true,
  mustMap: true,
  isSyndromic: false,
  isForCasesAlone: false,
}

/** Three applications: two products out of some dozens, from several batches, and a procedure. */
function treated(index: number, Quantity = 5): DataEntry {
  const line = (product: number) => ({ Product: stdProductsLookup.value[product], Quantity, BatchNo: `B${index % 7}`, Dispensed: 'Administered' })
  // The two products come from separate ranges, 0 to 29 and 30 to 49, so they never coincide.
  // Index 37 gets products 7 and 47, both from batch B2, and service 7.
  const payload = {
    EventDate: '2027-05-10T10:00:00.0000000',
    MultiTreatments: [line(index % 30), line(30 + (index % 20))],
    Services: [{ ...practiceServicesLookup.value[index % 10], Quantity: 1 }],
  }
  // The ID depends on the index alone, so a record made again with another quantity counts as the
  // same record, which the corrections rely on.
  return dataEntry(DataEntryFormTypes.DiagnosisTreatments, { UID: `U${index}`, ID: `UK ${index}`, toPayload: () => JSON.stringify(payload) }, `E${index}`)
}

function timed<T>(work: () => T): [number, T] {
  const start = performance.now()
  const result = work()
  return [performance.now() - start, result]
}

function measure(name: string, rules: NoteRules): Figure[] {
  // An entry with only an after is a new record. The note that results is the starting point of
  // the corrections.
  const [whole, note] = timed(() => placeEntries(newNote(), Array.from({ length: 300 }, (_, index) => ({ after: treated(index) })), rules))
  // Corrects the records 0 to 20 in turn, from 5 to 6 of each product. Each starts from the same
  // full note and its result is dropped, so the corrections don't build on each other.
  const changed = median(
    Array.from({ length: 21 }, (_, index) => timed(() => placeEntries(note, [{ before: treated(index), after: treated(index, 6) }], rules))[0]),
  )
  return [
    { name: `${name}: 300 records with 3 applications each`, figure: whole, unit: 'ms', limit: 1500, beside: 'aim' },
    { name: `${name}: one of them corrected`, figure: changed, unit: 'ms', limit: 50, beside: 'aim' },
  ]
}

/** One tap on what all doses of a product are charged as. */
function mapping(): Figure {
  // Multiples of 30 give every animal product 0 as its first, since index * 30 % 30 is 0, while
  // the IDs E0, E30, E60 stay distinct.
  const entries = Array.from({ length: 300 }, (_, index) => treated(index * 30))
  const note = placeEntries(newNote(), entries.map((after) => ({ after })), practice)
  const records = new Map(entries.map((entry) => [entry.ID, entry]))
  const items = note.ActivityItems.filter(({ Type, TreatmentProtocolID }) => Type === 'Product' && TreatmentProtocolID === 'treatment')
  // The function given to choose finds the record for an entry's ID, as the note's items are asked
  // for by entry.
  const [figure] = timed((): Note => choose(note, items, { practice: { data: 'OTHER', value: 'Other' } }, (entry) => recordedIn(records.get(entry)), practice))
  return { name: 'One product of 300 animals charged as another', figure, unit: 'ms', limit: 500, beside: 'aim' }
}

/** A French herd, of which many cows are treated alike. */
function prescribing(): Figure[] {
  const cow = (index: number, Quantity = 5): DataEntry => {
    // Products come from 0 to 9, from 10 to 16, and always 20. Cow 12 gets 2, 15 and 20, and so
    // does cow 82: the pattern repeats every 70 cows, so among 200 many are treated alike.
    const line = (product: number) => ({ Product: stdProductsLookup.value[product], Quantity, StartDate: '2027-05-10T10:00:00.0000000', WithdrawalMeat: 28 })
    const payload = { EventDate: '2027-05-10T10:00:00.0000000', MultiTreatments: [line(index % 10), line(10 + (index % 7)), line(20)] }
    return dataEntry(DataEntryFormTypes.DiagnosisTreatments, { UID: `U${index}`, ID: `UK ${index}`, toPayload: () => JSON.stringify(payload) }, `E${index}`)
  }
  const entries = Array.from({ length: 200 }, (_, index) => cow(index))
  // Counts on through all calls, so no prescription number is given out twice, in the corrections
  // either.
  let number = 0
  const prescribed = (note: Note, all: readonly DataEntry[]): Note => prescribe(note, all.flatMap(treatingOf), () => `RX-${++number}`)
  const placed = placeEntries(newNote({ ProcessMode: 'France' }), entries.map((after) => ({ after })), standardRules)
  // The placing is done beforehand and isn't timed here, whereas each correction below times
  // placing and prescribing together.
  const [whole, note] = timed(() => prescribed(placed, entries))
  const corrections = Array.from({ length: 21 }, (_, index) => {
    const after = cow(index, 6)
    // The copy made by with leaves entries as they were, so the next correction again starts from
    // the uncorrected herd.
    return timed(() => prescribed(placeEntries(note, [{ before: entries[index], after }], standardRules), entries.with(index, after)))[0]
  })
  return [
    { name: 'France: prescriptions for 200 cows with 3 doses each', figure: whole, unit: 'ms', limit: 1000, beside: 'aim' },
    { name: 'France: one of them corrected', figure: median(corrections), unit: 'ms', limit: 50, beside: 'aim' },
  ]
}

/** Each cow got three of them, and all of it stays at the farm. */
function labels(): Figure {
  const entries = Array.from({ length: 300 }, (_, cow) => {
    // Steps of 20 within 60 products keep a cow's three apart: cow 45 gets 45, 5 and 25. Over 300
    // cows each product comes up 15 times.
    const products = [0, 20, 40].map((step) => stdProductsLookup.value[(cow + step) % 60])
    const payload = { EventDate: '2027-05-10T10:00:00.0000000', MultiTreatments: products.map((Product) => ({ Product, Quantity: 5, Dispensed: 'Dispensed' })) }
    return dataEntry(DataEntryFormTypes.DiagnosisTreatments, { UID: `U${cow}`, ID: `UK ${cow}`, toPayload: () => JSON.stringify(payload) }, `E${cow}`)
  })
  const Note = placeEntries(newNote(), entries.map((after) => ({ after })), standardRules)
  const task = Object.assign(new Task(), { DataEntries: entries, Note })
  const [figure, text] = timed(() => generateMultipleZPLLabels(task))
  // Splitting at 60 labels gives 61 pieces, so this checks that doses of the same product share
  // one label.
  if (text.split('^XFE').length !== 61) throw new Error('Each product has a label')
  return { name: 'Labels of 60 products for 300 cows', figure, unit: 'ms', limit: 200, beside: 'aim' }
}

export function run(): Promise<Figure[]> {
  const library = makeLibrary('en', [], true, new Date())
  // A library that the demo data lacks is mapped as an empty list. Products are read by position
  // in these lists, so they must be filled before the parts below are called.
  for (const name of libraryNames) mapLibrary(staticData[name], libraries[name].from(library) ?? [])
  return Promise.resolve([...measure('Standard', standardRules), ...measure('Practice', practice), mapping(), ...prescribing(), labels()])
}
