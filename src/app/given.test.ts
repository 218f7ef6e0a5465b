/*
 * Builds finished visits from recorded treatments and compares lines of the papers made from them.
 * Each case names a country, the entries and the lines expected on some of the papers. Small
 * builders put every treatment into its stored JSON form, visit joins the entries to a task with
 * its note, and papers turns that task into lines of text, among which the test looks for the
 * expected ones. Products, routes and units come from shared lookups that beforeAll fills, so
 * nothing may ask for them earlier. The session's list of modules is shared too, and is set anew
 * for each case.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { session } from '@/core/session'
import { _setRes, res } from '@/core/texts'
import { libraries, libraryNames, staticData } from '@/data/libraries/list'
import { mapLibrary, routeJSON, stdProductsLookup, unitsJSON } from '@/data/libraries/lookups'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { aboutClient } from '@/logic/documents/about'
import type { Section } from '@/logic/documents/content'
import { deliveryNote } from '@/logic/documents/deliveryNote'
import type { DocumentKind } from '@/logic/documents/kinds'
import { prescribedRecords, prescriptionDocument } from '@/logic/documents/prescription'
import { visitPrescription } from '@/logic/documents/visitPrescription'
import { placeEntries } from '@/logic/notes/follow'
import { generateMultipleZPLLabels } from '@/logic/notes/labels'
import { medicineBook } from '@/logic/reports/medicineBook'
import { documentOf } from '@/logic/reports/report'
import { Client } from '@/models/clients/Client'
import { currentClient } from '@/models/clients/current'
import { newNote } from '@/models/notes/note'
import { prescribe } from '@/models/notes/prescriptions'
import { rulesOf } from '@/models/notes/rules'
import { dataEntry, type DataEntry } from '@/models/tasks/DataEntry'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { Task } from '@/models/tasks/Task'
import { DT_Treatment } from '@/models/treatments/TreatmentLine'
import { viewModel } from '@/models/user/TaskManager'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes as forms } from '@/static/forms'
import { solutions } from '@/static/modules'
import { makeLibrary } from '../../practice/demo/library'
import { treatmentsIn } from '../../practice/histories/treatments'
import './forms'

// What was given, and what each paper says of it: a farmer acts on every one of them.

const day = '2027-01-05T09:00:00.0000000'
/** Written up later, without an hour. */
const yesterday = '2027-01-04T23:59:00.0000000'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  // Just enough of a page for code that asks for colours: no root element, and black for every
  // property.
  vi.stubGlobal('document', { documentElement: null })
  vi.stubGlobal('getComputedStyle', () => ({ getPropertyValue: () => '#000000' }))
  await _setRes('en')
  useSettings(new SettingsModel())
  currentClient.value = new Client({ ID: 'C' })
  // The book names who gave a dose: the "Ana Vet" that ends an expected row comes from here.
  viewModel.FullName = 'Ana Vet'
  const payload = makeLibrary('en', [], false, new Date(day))
  // Fills the lookups that product, route and planned search. A library that the payload lacks is
  // mapped as an empty list.
  for (const name of libraryNames) mapLibrary(staticData[name], libraries[name].from(payload) ?? [])
})

type Country = 'France' | 'elsewhere'

/**
 * Opens every module except four kinds of delivery note, and the French one only for France. The
 * whole list is replaced, so no case inherits the modules of the one before.
 */
function workIn(country: Country): void {
  const { FrenchDeliveryNotes, OperatorDeliveryNote, CommunicatorDeliveryNote, AdvisorDeliveryNote, AdvocateDeliveryNote } = solutions
  const others: readonly number[] = [OperatorDeliveryNote, CommunicatorDeliveryNote, AdvisorDeliveryNote, AdvocateDeliveryNote]
  session.myAccessibleSolutions = Object.values(solutions).filter((module) =>
    !others.includes(module) && (country === 'France' || module !== FrenchDeliveryNotes)
  )
}

const route = (name: string) => routeJSON.value.find(({ Name }) => Name === name)!

interface Dose {
  by?: string
  batch?: string
  /** "12 Hours 2": every 12 hours for 2 days. */
  course?: string
  /**
   * Days until the first dose. With 2, a course of every 12 hours for 2 days begins on 7 January,
   * and its fourth and last dose falls 36 hours later, on the evening of the 8th. With 120 hours
   * for milk that gives the evening of the 13th, 156 hours after the first dose.
   */
  delay?: number
  /** By which route the second dose is given. */
  second?: string
  /** Nobody knows yet when it begins. */
  isOpen?: boolean
}

/** As the form stores it. */
function dose(name: string, Quantity: number, { by, batch = '', course, delay = 0, second, isOpen = false }: Dose = {}): object {
  // Goes through the real model instead of a literal, so that the stored line holds what choosing
  // a product brings along. Meloxicam without a named route, for example, is subcutaneous on the
  // papers.
  const line = new DT_Treatment()
  line.chooseProduct(product(name))
  if (by) line.chooseRoute(route(by))
  Object.assign(line, { Quantity, BatchNo: batch, Delay: delay, Dispensed: 'Dispensed' })
  // The line is always reckoned from day. A case that passes another EventDate to cow changes only
  // the entry around it.
  const record = { EventDate: day, UnknownDelay: isOpen }
  if (course) {
    // "12 Hours 2" splits into 12, Hours and 2, all still text. The length is in days, whatever
    // the unit of the interval.
    const [every, unit, many] = course.split(' ')
    Object.assign(line, { Course_Every: every, Course_Every_Duration: unit, Course_For: many, Course_For_Duration: 'Days' })
    line.confirmCourse(record)
  }
  // Index 1 is the second dose, so this needs a course of at least two. Sulfadoxine into the vein
  // on the 5th asks for 48 hours of milk, into the muscle on the 6th for 72. The later end counts:
  // 24 + 72 = 96 hours after the first dose.
  if (second) line.CourseSteps[1]!.Route = route(second)
  // The way through JSON leaves plain data, as after storing: no class instances, and no fields
  // that are undefined.
  return JSON.parse(JSON.stringify(line.toStored(record))) as object
}

/**
 * What is in more comes last in the payload and so replaces EventDate where both name it. The
 * entry's ID is made from the animal's, so cows of one visit need different IDs.
 */
const cow = (ID: string, MultiTreatments: object[], more: object = {}): DataEntry =>
  dataEntry(forms.DiagnosisTreatments, { UID: '', ID, toPayload: () => JSON.stringify({ UID: '', ID, EventDate: day, MultiTreatments, ...more }) }, `E-${ID}`)

/** By a protocol whose last dose is due after 9 days and 8 hours, unless other times are named. */
const synchronised = (ID: string, EventDate: string, times = [[9, 8]]): DataEntry => {
  // Each pair in times is days and hours after EventDate. From 5 January 09:00, 9 days and 8 hours
  // lead to the 14th at 17:00. From 4 January 23:59, which means no hour, the papers must say the
  // 13th: the 8 hours may not push the dose into the next day.
  const { data, value } = product('Gonadorelin')
  const Steps = times.map(([Days, Hours], place) => ({
    ID: `S${place}`,
    Name: value,
    StandardProductID: data,
    Days,
    Hours,
    Volume: 2,
    Unit: 'ml',
    Dispensed: 'Dispensed',
    WithdrawalMeat: 0,
    WithdrawalMilk: 0,
  }))
  return cow(ID, [], { EventDate, Protocols: [{ ID: 'P', Name: 'Ovsynch', Steps }] })
}

/**
 * Takes the first product whose name begins like this, so the short name must be unambiguous in
 * the library. A miss gives undefined, which the exclamation mark hides from the type check.
 */
const product = (name: string) => stdProductsLookup.value.find(({ value }) => value.startsWith(name))!

/** `Date` is how the form stores a day for which it is only planned. */
const dryOff = (ID: string, Date: string): DataEntry => {
  const { data, value } = product('Cloxacillin')
  const step = {
    ID: 'S',
    Name: value,
    StandardProductID: data,
    Days: 0,
    Hours: 0,
    Volume: 4,
    Unit: 'tube',
    Dispensed: 'Dispensed',
    WithdrawalMeat: 28,
    WithdrawalMilk: 96,
  }
  // EventDate is when it was recorded, Date when it is to be done. The 96 hours for milk run from
  // the end of 8 January to the evening of the 12th, not from the morning of the 5th.
  const payload = { UID: '', ID, EventDate: day, Date, Protocols: [{ ID: 'P', Name: 'Dry', Steps: [step] }] }
  return dataEntry(forms.Udder, { UID: '', ID, Row: udderDataTypes.DryOff, toPayload: () => JSON.stringify(payload) }, `E-${ID}`)
}

/** What the practice had planned, and the visit has given. */
function planned(name: string, Volume: number): DataEntry {
  const { data, value } = product(name)
  const update = {
    AnimalID: 'P',
    TreatmentID: 'T',
    TreatmentText: value,
    StandardProductID: data,
    StartDate: day,
    Route: 'Subcutaneous',
    Volume,
    IsProduct: true,
  }
  const VolumeType = unitsJSON.value.find(({ Name }) => Name === 'ml')
  // This dose belongs to animal P. It must not be added to another cow's amount, so the note is
  // expected to show 10 ml and 15 ml on separate rows.
  const UpdatedTreatments = [{ ...update, VolumeType, BatchNo: '', Expiration: '', Dispensed: 'Administered', Confirmed: true }]
  return dataEntry(forms.TreatmentTracker, { UID: '', ID: '', toPayload: () => JSON.stringify({ EventDate: day, UpdatedTreatments }) }, 'E-planned')
}

function visit(country: Country, entries: readonly DataEntry[]): Task {
  const task = Object.assign(new Task(), { ClientName: 'Hill', Type: 1, Title: 'Visit', ScheduledStartDate: day, DataEntries: entries, Complete: true })
  const Note = placeEntries(newNote({ ProcessMode: country === 'France' ? 'France' : '' }), entries.map((after) => ({ after })), rulesOf()!)
  // prescribedRecords gets a task that has its entries but no note yet. The function gives every
  // prescription the ID RX, which the French rows of the book repeat. Elsewhere nothing is
  // prescribed here.
  task.Note = country === 'France' ? prescribe(Note, prescribedRecords(task), () => 'RX') : Note
  return task
}

/**
 * Gives one string for each line that a reader sees. A table line with a heading yields the
 * heading alone. Line breaks within a cell become blanks, or the row would fall apart when the
 * test splits the text. Kinds of section not named here yield nothing.
 */
const wordsIn = (section: Section): string[] => {
  if (section.kind === 'table') return section.lines.map((line) => line.heading ?? line.cells.map(({ text }) => text.replaceAll('\n', ' ')).join(' | '))
  if (section.kind === 'boxes') return section.boxes.flatMap(({ lines }) => lines.map(({ label = '', text }) => `${label} ${text}`.trim()))
  // Each due item stays JSON, so that a case compares its time, name, dose and animals at once.
  if (section.kind === 'month') return section.weeks.flat().flatMap(({ date, due }) => due.map((one) => `${date} ${JSON.stringify(one)}`))
  return section.kind === 'text' ? [section.text] : []
}

async function read(task: Task, kind: DocumentKind): Promise<string> {
  const sections = await kind.sections({ about: aboutClient(new Client(), task), texts: res, locale: 'en-gb', notes: '' })
  // Non-breaking spaces become plain ones, so that the expected lines can be typed with ordinary
  // spaces.
  return sections.flatMap(wordsIn).join('\n').replaceAll('\u00a0', ' ')
}

const papers = {
  prescription: async (task: Task) => {
    // A note with prescriptions has one document for each of them; without any, a single one
    // covers the visit.
    const kinds = task.Note!.Prescriptions.length ? task.Note!.Prescriptions.map(({ ID }) => prescriptionDocument(task, ID, null)) : [visitPrescription]
    return (await Promise.all(kinds.map((kind) => read(task, kind)))).join('\n')
  },
  note: (task: Task) => read(task, deliveryNote),
  book: (task: Task) => read(task, documentOf(medicineBook, task)),
  // In ZPL the printed texts stand between ^FD and ^FS. The lazy match stops at the nearest ^FS,
  // so that two fields on one line stay apart.
  label: (task: Task) => [...generateMultipleZPLLabels(task).matchAll(/\^FD(.*?)\^FS/g)].map(([, field]) => field).join('\n'),
  // The card's lines are put together here from start day, name and number of doses. An unknown
  // start leaves the day empty, so that line begins with a blank.
  card: (task: Task) =>
    prescribedRecords(task).flatMap((record) => treatmentsIn(record, { source: '' } as never)).map((one) =>
      `${one.StartDate.slice(0, 10)} ${one.Treatment} × ${one.Recurrances}`
    ).join('\n'),
}

type Says = Partial<Record<keyof typeof papers, string[]>>

const meloxicam = 'Meloxicam 20 mg/ml, injection'
const gonadorelin = 'Gonadorelin 50 µg/ml, injection'
const sulfadoxine = 'Sulfadoxine and trimethoprim 240 mg/ml, injection'

// Entries come as functions because the lookups are still empty when this table is built. Dates
// count from 5 January 09:00: one dose of Meloxicam with 120 hours for milk ends on the morning of
// the 10th, with 15 days for meat on the 20th. A part of a day rounds up for meat: a last dose
// after 36 hours plus 28 days makes 30 days, so 4 February.
test.each<[string, Country, () => DataEntry[], Says]>([
  [
    'a single dose',
    'France',
    () => [cow('A', [dose('Meloxicam', 10)])],
    {
      prescription: [
        'Milk: Sunday, 10 January 2027, morning (120 hours)',
        'Meat: Wednesday, 20 January 2027',
        `1/ | ${meloxicam} (Meloxicam) 100 ml (Dispensed) 10 ml by route subcutaneous on 05/01/2027 (morning) | 0,1 | 120 h (5 days) | 15 days`,
      ],
      book: ['A | RX | Subcutaneous | 10 ml | Treatment | 15 | 120'],
    },
  ],
  [
    'tubes, every 12 hours: a begun day of meat counts whole',
    'France',
    () => [cow('A', [dose('Cloxacillin', 4, { course: '12 Hours 2' })])],
    {
      prescription: ['Milk: Sunday, 10 January 2027, evening (132 hours)', 'Meat: Thursday, 04 February 2027'],
      note: ['Cloxacillin benzathine 600 mg, dry cow tube |  |  | 12 tubes | 0,5 × 24 tube | Dispensed'],
    },
  ],
  [
    'two routes that the book knows: each dose has its own periods, and the last of them counts',
    'France',
    () => [cow('A', [dose('Sulfadoxine', 10, { by: 'Intravenous', course: '1 Days 2', second: 'Intramuscular' })])],
    {
      prescription: ['Milk: Saturday, 09 January 2027, morning (96 hours)', 'Meat: Thursday, 21 January 2027'],
      book: [
        'A | RX | Intravenous | 10 ml | 05/01/2027 | After 0 days | Treatment | 12 | 48 | Ana Vet',
        'A | RX | Intramuscular | 10 ml | 06/01/2027 | After 1 day | Treatment | 15 | 72 | ',
      ],
    },
  ],
  [
    'a second route that the book lacks: forbidden, as the same dose alone',
    'France',
    () => [cow('A', [dose('Sulfadoxine', 10, { by: 'Intravenous', course: '1 Days 2', second: 'Subcutaneous' })])],
    {
      prescription: [
        'Milk: Forbidden',
        'Meat: Forbidden',
        `2/ | ${sulfadoxine} (Sulfadoxine and trimethoprim) 100 ml (Dispensed) 10 ml by route subcutaneous on 06/01/2027 (morning) | 0,1 | Forbidden | Forbidden`,
      ],
      book: ['A | RX | Subcutaneous | 10 ml | 06/01/2027 | After 1 day | Treatment | Forbidden | Forbidden | '],
    },
  ],
  [
    'a course of 12 hours, begun two days later',
    'France',
    () => [cow('A', [dose('Meloxicam', 10, { course: '12 Hours 2', delay: 2 })])],
    {
      prescription: ['Milk: Wednesday, 13 January 2027, evening (156 hours)', 'Meat: Sunday, 24 January 2027'],
      card: [`2027-01-07 ${meloxicam} × 4`],
    },
  ],
  [
    'a drying off that is planned for a day counts from its end',
    'France',
    () => [dryOff('A', '2027-01-08T23:59:00.0000000')],
    { prescription: ['Milk: Tuesday, 12 January 2027, evening (96 hours)'] },
  ],
  [
    'a start that nobody knows has no dates',
    'France',
    () => [cow('A', [dose('Meloxicam', 10, { course: '2 Days 6', isOpen: true })], { UnknownDelay: true })],
    {
      prescription: [
        'Milk: 216 hours',
        'Meat: 19 days',
        `1/ | ${meloxicam} (Meloxicam) 100 ml (Dispensed) 10 ml by route subcutaneous on day 1 every 2 days for 3 treatments | 0,3 | 120 h (5 days) | 15 days`,
      ],
    },
  ],
  [
    'doses a day and a half apart',
    'France',
    () => [synchronised('A', day, [[0, 0], [1, 12], [3, 0]])],
    {
      prescription: [
        `1/ | ${gonadorelin} (Gonadorelin) (Dispensed) 2 ml on 05/01/2027 09:00 every 36 hours for 3 treatments until 08/01/2027 (morning) | 6 ml | 0 | 0`,
      ],
    },
  ],
  [
    'the same elsewhere',
    'elsewhere',
    () => [cow('A', [dose('Meloxicam', 10, { course: '2 Days 6', isOpen: true })], { UnknownDelay: true })],
    {
      prescription: [
        `${meloxicam} | 1 animal, A | Day 1 | 10 ml | 30 ml |  |  | Subcutaneous 10 ml 3 treatments: Day 1, Day 3, Day 5 | 10 ml 3 treatments: Day 1, Day 3, Day 5 | 120 hours | 15 days`,
      ],
      label: ['For the treatment of 1 bovine animal:\\&10 ml Subcutaneous Day 1, Day 3, Day 5: A'],
      book: ['A | Subcutaneous | 10 ml | Start not known yet | After 4 days | Treatment | 15 | 120'],
      card: [` ${meloxicam} × 3`],
    },
  ],
  [
    'a day without an hour: later doses have the same day on every paper',
    'France',
    () => [synchronised('A', yesterday), cow('B', [dose('Meloxicam', 10, { course: '12 Hours 2' })], { EventDate: yesterday })],
    {
      prescription: [
        `1/ | ${gonadorelin} (Gonadorelin) (Dispensed) 2 ml on 13/01/2027 | 2 ml | 0 | 0`,
        `2/ | ${meloxicam} (Meloxicam) 100 ml (Dispensed) 10 ml by route subcutaneous on 05/01/2027 every 12 hours for 3 treatments until 06/01/2027 | 0,3 | 120 h (5 days) | 15 days`,
      ],
      book: [`13/01/2027 {"time":"","name":"${gonadorelin}","dose":"2 ml","animals":["A"]}`],
    },
  ],
  [
    'cows on a protocol, one after the other: each dose is one row',
    'elsewhere',
    () => [synchronised('A', day), synchronised('B', day.replace('09:00', '09:40'))],
    {
      prescription: [`${gonadorelin} | 2 animals, A B | 14.01.2027 | 2 ml | 4 ml |  |  | 14.01.2027 17:00 – 17:40 2 ml |  | 0 hours | 0 days`],
      book: [`14/01/2027 {"time":"17:00 – 17:40","name":"${gonadorelin}","dose":"2 ml","animals":["A","B"]}`],
    },
  ],
  [
    'days of an unknown start count from the first, whenever it was recorded',
    'elsewhere',
    () => [cow('A', [dose('Meloxicam', 10, { course: '12 Hours 2', isOpen: true })], { EventDate: day.replace('09:00', '15:00'), UnknownDelay: true })],
    {
      prescription: [
        `${meloxicam} | 1 animal, A | Day 1 | 10 ml | 40 ml |  |  | Subcutaneous 10 ml 4 treatments: Day 1, Day 1, Day 2, Day 2 | 10 ml 4 treatments: Day 1, Day 1, Day 2, Day 2 | 120 hours | 15 days`,
      ],
      label: ['For the treatment of 1 bovine animal:\\&10 ml Subcutaneous Day 1, Day 1, Day 2, Day 2: A'],
    },
  ],
  [
    'two batches, and a dose without one',
    'elsewhere',
    () => [cow('A', [dose('Meloxicam', 10)]), cow('B', [dose('Meloxicam', 10, { batch: 'B7' })]), cow('C', [dose('Meloxicam', 10, { batch: 'C8' })])],
    {
      prescription: [['A', ''], ['B', 'B7'], ['C', 'C8']].map(([one, batch]) =>
        `${meloxicam} | 1 animal, ${one} | 05.01.2027 | 10 ml | 10 ml |  | ${batch} | 05.01.2027 Subcutaneous 10 ml |  | 120 hours | 15 days`
      ),
      note: [`${meloxicam} | B7 10 ml without batch |  | 20 ml | 20 ml | Dispensed`, `${meloxicam} | C8 |  | 10 ml | 10 ml | Dispensed`],
      book: ['A | Subcutaneous |  | 10 ml | Treatment | 15 | 120', 'B | Subcutaneous | B7 | 10 ml | Treatment | 15 | 120'],
    },
  ],
  [
    'what is still to be delivered is no part of what the client got without a batch',
    'elsewhere',
    () => [cow('A', [{ ...dose('Meloxicam', 30), Dispensed: 'ToBeDelivered' }]), cow('B', [dose('Meloxicam', 10, { batch: 'B7' })])],
    { book: [`${meloxicam} | B7 | 10 ml`] },
  ],
  [
    'what the practice had planned for another cow isn’t this one’s, and a calf goes by the number that she wears',
    'elsewhere',
    () => [cow('', [dose('Meloxicam', 10)], { ManagementID: '78' }), planned('Meloxicam', 15)],
    {
      prescription: [`${meloxicam} | 1 animal, 78 | 05.01.2027 | 10 ml | 10 ml |  |  | 05.01.2027 Subcutaneous 10 ml |  | 120 hours | 15 days`],
      note: [`${meloxicam} |  |  | 10 ml | 10 ml | Dispensed`, `${meloxicam} |  |  | 15 ml | 15 ml | Administered`],
    },
  ],
])('%s', async (_, country, given, says) => {
  // Comes first, so that the entries, the note and the papers are all made under this case's
  // modules.
  workIn(country)
  const task = visit(country, given())
  for (const [paper, lines] of Object.entries(says)) {
    const told = await papers[paper as keyof typeof papers](task)
    // Soft, so that one wrong paper does not hide the next. The expected lines may stand in any
    // order and among others, so a case shows what a paper says, not that it says nothing more.
    expect.soft(told.split('\n'), paper).toEqual(expect.arrayContaining(lines))
  }
})
