/*
 * Checks the text that ends up in single fields of a printed ZPL label. Small treatment records
 * are placed on a new note, a case may then alter that note, and the label made from the resulting
 * task is searched for one numbered field. Nothing goes through a store: tasks are put together in
 * memory, while platform, texts and client are set anew before each test. The last test looks at
 * the labels of a whole visit, how they are joined and what the printed code holds.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { _setRes } from '@/core/texts'
import { placeEntries } from '@/logic/notes/follow'
import { generateMultipleZPLLabels, generateZPLLabel } from '@/logic/notes/labels'
import { Client } from '@/models/clients/Client'
import { currentClient } from '@/models/clients/current'
import { newNote, newProduct, type Note } from '@/models/notes/note'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import '../entries/diagnosisTreatments/diagnosisTreatments'
import { standardRules } from '../../../test/fixtures/noteRules'

type Line = [cow: string, Quantity: number, fields?: object]

/**
 * The tilde and the underscore in the name are there on purpose. The label announces `_` as its
 * hex marker, so both have to arrive as codes: `Ear ~ mark_3` becomes `Ear _7E mark_5F3`.
 */
const iodine = { Product: 'Ear ~ mark_3', BatchNo: 'B7', Dispensed: 'Dispensed', Units: { ID: '', Name: 'ml' } }

/** Each is a record of its own, and `change` is what the vet has done to the note. */
function visit(lines: readonly Line[], change: (note: Note) => Note = (note) => note): Task {
  const entries = lines.map(([ID, Quantity, fields], index) =>
    dataEntry(DataEntryFormTypes.DiagnosisTreatments, {
      UID: '',
      ID,
      // `fields` is spread last, so a case can replace anything from `iodine`, including `Product`
      // and `Dispensed`, or add a withdrawal period or a course.
      toPayload: () => JSON.stringify({ ID, EventDate: '2027-01-05T10:00:00.0000000', MultiTreatments: [{ ...iodine, Quantity, ...fields }] }),
    }, `E${index}`)
  )
  // `change` runs after the entries are placed, so quantities it sets stand as typed and are not
  // worked out again from the records.
  const Note = change(placeEntries(newNote(), entries.map((after) => ({ after })), standardRules))
  return Object.assign(new Task(), { DataEntries: entries, Note })
}

/** What the printer puts into a field. */
const fieldOf = (label: string, field: number): string | undefined => new RegExp(`\\^FN${field}\\^FH_\\^FD(.*?)\\^FS`).exec(label)?.[1]
/**
 * Sets the same total on every product line, as if typed by hand. What was administered still
 * comes off it: 50 typed with 8 used leaves 42.
 */
const delivered = (GroupDeliveredQuantity: number) => (note: Note): Note => ({
  ...note,
  Products: note.Products.map((line) => ({ ...line, GroupDeliveredQuantity })),
})

beforeEach(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // A client without holdings gives the wording "bovine". It is set again before each test because
  // the sheep test below replaces it.
  currentClient.value = new Client({ ID: 'C' })
})

/**
 * An administered quantity counts as used and is left off the label's `Qty`: 8 administered and 20
 * dispensed print 20 ml.
 */
const given = { Dispensed: 'Administered' }

// The tasks in this table are built while the tests are being collected, before `beforeEach` has
// run; only the label itself is made afterwards. A row that needs the client or the texts while
// its note is being built would therefore not find them. 10.3 less 4.1 is 6.200000000000001 in
// floating point, hence the row that expects 6.2.
it.each<[string, number, string | undefined, Task]>([
  ['without what the vet has used', 5, 'Qty: 20 ml', visit([['1', 8, given], ['1', 20]])],
  ['and of what was typed', 5, 'Qty: 42 ml', visit([['1', 8, given], ['1', 20]], delivered(50))],
  ['without a tail of digits', 5, 'Qty: 6.2 ml', visit([['1', 4.1, given]], delivered(10.3))],
  ['the printer’s own characters as they were typed', 12, 'Ear _7E mark_5F3', visit([['1', 1]])],
  ['as much of a batch as fits', 8, `Batch: ${'X'.repeat(26)}...`, visit([['1', 1, { BatchNo: 'X'.repeat(30) }]])],
  ['cows that got the same, of two records one', 10, 'For the treatment of 2 bovine animals:\\&10 ml 05/01/2027: A, B', visit([['A', 10], ['B', 10]])],
  [
    'what to do with a herd, and who got something else',
    10,
    'For the treatment of 151 bovine animals:\\&10 ml 05/01/2027: 150 animals\\&20 ml 05/01/2027: B',
    visit([...Array.from({ length: 150 }, (_, cow): Line => [`UK ${cow}`, 10]), ['B', 20]]),
  ],
  [
    'from where to where doses go, if there is no room for each',
    10,
    'For the treatment of 25 bovine animals:\\&5.5 – 29.5 ml 05/01/2027: 25 animals',
    visit(Array.from({ length: 25 }, (_, cow): Line => [`UK 123456 70000${cow}`, cow + 5.5])),
  ],
  [
    'what two devices have made two lines of',
    10,
    'For the treatment of 2 bovine animals:\\&10 ml 05/01/2027: A, B',
    visit([['A', 10], ['B', 10]], (note) => ({
      ...note,
      Products: Object.entries(note.Products[0]!.AnimalTreatMap).map(([entry, part], index) => ({
        ...note.Products[0]!,
        ID: `line ${index}`,
        DataEntries: [entry],
        AnimalTreatMap: { [entry]: part },
      })),
    })),
  ],
  ['a cow with two records once', 10, 'For the treatment of 1 bovine animal:\\&1 ml 05/01/2027, 2 ml 05/01/2027: A', visit([['A', 1], ['A', 2]])],
  [
    'each dose of a course',
    10,
    'For the treatment of 1 bovine animal:\\&5 ml 05/01/2027, 06/01/2027: A',
    visit([['A', 5, { Course: true, Course_Every: 1, Course_Every_Duration: 'Days', Course_For: 2, Course_For_Duration: 'Days' }]]),
  ],
  ['the longest period', 7, 'Withhold Meat: 12 days', visit([['A', 1, { WithdrawalMeat: 5 }], ['B', 1, { WithdrawalMeat: 12 }]])],
  ['none that nobody knows', 16, 'Withhold Milk: Unknown', visit([['A', 1, { WithdrawalMilk: 96 }], ['B', 1]])],
  ['no period where there is none', 16, 'Withhold Milk: ', visit([['A', 1]])],
  [
    'how to give what nobody got yet',
    10,
    'Administrative Instructions: Twice a day, with food',
    visit([], (note) => ({ ...note, Products: [newProduct({ Product: 'Drench', GroupDeliveredQuantity: 1, Advice: 'Twice a day,\nwith food' })] })),
  ],
])('a label tells %s', (_what, field, text, task) => {
  // The last product line is taken. In the case of two devices that is the line holding only B's
  // record, and still the label has to name A and B, so lines of the same product must be gathered
  // before printing.
  expect(fieldOf(generateZPLLabel(task, task.Note!.Products.at(-1)!.ID), field)).toBe(text)
})

it('names the species that the farm keeps', () => {
  currentClient.value = new Client({ ID: 'C', Holdings: [{ ID: 'H', Species: 'Sheep' } as Client['Holdings'][number]] })
  const task = visit([['A', 1]])
  expect(fieldOf(generateZPLLabel(task, task.Note!.Products[0]!.ID), 10)).toContain('For the treatment of 1 animal (Sheep):')
})

it('prints a label for each product of which something stays at the farm, with a code that holds none of the printer’s commands', () => {
  vi.stubEnv('VITE_PRESCRIPTIONS', 'https://practice.example')
  const lines: Line[] = [['A', 1], ['A', 2, { Product: 'Drench' }], ['A', 3, { Product: 'Vaccine', ...given }]]
  const task = visit(lines, (note) => ({ ...note, header: { ...note.header, PrescriptionNo: 'RX~1^2/3' } }))
  const labels = generateMultipleZPLLabels(task)
  // A label ends in `^XZ` and a line break, and one more line break separates two labels. The
  // lookbehind keeps the ending with its label, so both patterns can check it. The vaccine was
  // administered in full and gets no label.
  expect(labels.split(/(?<=\^XZ\r\n)\r\n/)).toEqual([
    expect.stringMatching(/^\^XA[^]*mark[^]*\^XZ\r\n$/),
    expect.stringMatching(/^\^XA[^]*Drench[^]*\^XZ\r\n$/),
  ])
  // `encodeURIComponent` leaves `~` as it is, but the printer would read it as the start of a
  // command, so `%7E` needs a step of its own.
  expect(labels).toContain(`^FN2^FDQA,https://practice.example/prescriptions/RX%7E1%5E2%2F3?P=${task.Note!.Products[0]!.ID}^FS`)
  expect(generateMultipleZPLLabels(visit([]))).toBe('')
  vi.unstubAllEnvs()
})
