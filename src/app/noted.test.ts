/*
 * Each row of the table at the end builds a `Visit` by a chain of steps, and `told` boils the
 * finished task down to four short strings that the row is compared with. Recording, removing and
 * tracking pass one change to both the note and the entries, while typing and ordering touch only
 * the note and opening again only the entries. All rows share the cow, the lists and the fixed
 * date from `beforeAll`. `elsewhere.rows` stands for what the store would return and has to be
 * emptied before a visit is built, since a step of the chain may fill it.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { upper } from '@/core/ids'
import { _setRes, res } from '@/core/texts'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { placeEntries, recordedIn } from '@/logic/notes/follow'
import { generateMultipleZPLLabels } from '@/logic/notes/labels'
import { animalRows } from '@/logic/notes/rows'
import { medicineBook } from '@/logic/reports/medicineBook'
import { partsFor, partsOf } from '@/logic/reports/report'
import { updateLookup } from '@/models/clients/animals'
import { choose } from '@/models/notes/activity'
import { fieldsOf, saveProduct } from '@/models/notes/edits'
import { getGroupKey, groupsOf, newNote } from '@/models/notes/note'
import type { NoteRules } from '@/models/notes/rules'
import { dataEntry, type DataEntry } from '@/models/tasks/DataEntry'
import { applied } from '@/models/tasks/entries'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { Task } from '@/models/tasks/Task'
import { updateOf, type TrackedTreatment } from '@/models/treatments/scheduled'
import { DataEntryFormTypes as forms } from '@/static/forms'
import { blankAnimal } from '../../practice/demo/herds'
import './forms'
import { standardRules } from '../../test/fixtures/noteRules'

// What was given, however it was recorded and corrected since, and what everybody reads of it: the delivery note, the bottle's
// label, and the calendar in the medicine book.

const elsewhere = vi.hoisted(() => ({ rows: [] as { Data: string }[] }))
// Only `read` is replaced, whatever it is asked for. It looks up `elsewhere.rows` at each call, so
// giving that field a new array takes effect. `vi.hoisted` is needed because this factory runs
// before the module's other constants exist.
vi.mock('@/data/store', async (original) => ({ ...(await original<object>()), read: async () => elsewhere.rows }))

const now = '2027-05-10T12:00:00.0000000'
const practice = { ...standardRules, mode: 'Practice', level: 2, isPractice: true, isDecided: true } as const

const penicillin = { data: 'PEN', value: 'Penicillin' }
/**
 * `StartDate` is written day first. Volume and unit are plain strings and numbers here; `track`
 * puts objects with an ID and a name over some of them.
 */
const planned = (TreatmentID: string, StartDate: string) => ({
  ...{ TreatmentID, StartDate, AnimalID: 'COW', TreatmentText: 'Ketoprofen', StandardProductID: 'KETO', Volume: 5, VolumeType: 'ml', Route: 'Oral' },
  ...{ confirmed: false, IsProduct: true, Dispensed: '', BatchNo: '', Expiration: '', WithdrawalMeat: '4', WithdrawalMilk: '0', PersonAdministered: '' },
})

beforeAll(async () => {
  // Only `Date` is faked, so real timers still run for whatever is awaited. The fixed day lies
  // between the two planned treatments: LATE was due two days before, DUE comes two days after.
  vi.useFakeTimers({ now: new Date('2027-05-10T12:00:00'), toFake: ['Date'] })
  await _setRes('en')
  mapLibrary(staticData.StandardProducts_Library, [{ productId: 'PEN', itemName: 'Penicillin', withdrawalMeat: '10', withdrawalMilk: '60' }])
  // The practice's own product points to the standard one by `StdProductID`, so the same name
  // stands under two IDs, OWN and PEN. The payloads name PEN.
  mapLibrary(staticData.PracticeProducts_Library, [{ productId: 'OWN', itemName: 'Penicillin', StdProductID: 'PEN', code: 'P' }])
  mapLibrary(staticData.Units, [{ ID: 'ML', Name: 'ml' }])
  const cow = {
    ...blankAnimal,
    ID: 'COW',
    AnimalID: 'UK 1',
    ManagementID: '12',
    TrackedTreatments: [planned('LATE', '08/05/2027'), planned('DUE', '12/05/2027')],
  }
  updateLookup([cow as never])
})

// ---------------------------------------------------------------- what a vet does

type Form = 'treatment' | 'udder' | 'herd visit'
/** "10 A1 Administered": how much, from which batch, and how it left the practice. */
function payloadOf(form: Form, given: string): object {
  // "10 A1" gives quantity 10, batch A1 and null for how it left. In "10 - Administered" the
  // hyphen is taken out, which leaves two spaces in a row; splitting then yields 10, an empty
  // batch and Administered.
  const [Quantity, BatchNo = '', Dispensed = null] = given.replace('-', '').split(' ')
  const about = { UID: 'COW', ID: 'UK 1', ManagementID: '12', EventDate: now }
  const line = { Product: penicillin, Quantity, BatchNo, Dispensed, WithdrawalMeat: '10', WithdrawalMilk: '60' }
  // The same dose takes a different shape for each form: here a list of lines with the unit as an
  // object, for the udder flat fields with `UnitId`, and for the herd visit `BN`, `UnitID` and
  // `Outer`.
  if (form === 'treatment') return { ...about, MultiTreatments: [{ ...line, Units: { ID: 'ML', Name: 'ml' } }] }
  const check = { Name: 'Check', StandardServiceID: 'CHECK', Days: 0, Hours: 0, Volume: 1, Dispensed: 'Delivered' }
  if (form === 'udder' && given === 'check') return { ...about, IsProtocol: true, Protocols: [{ ID: 'P', Name: 'Check', Steps: [{ ID: 'S', ...check }] }] }
  if (form === 'udder') return { ...about, ...line, IsProtocol: false, UnitId: 'ML', Units: 'ml' }
  // A herd visit's line carries no `Dispensed`. The table still expects it to read as Administered
  // and to print no label, unlike the treatment form, where the same "10" counts as left with the
  // farmer.
  const Treatments = [{
    ID: 'T',
    IsTreated: true,
    IsProduct: true,
    Description: 'Penicillin',
    ProductId: 'PEN',
    Quantity,
    BN: BatchNo,
    UnitID: 'ML',
    Outer: 'ml',
  }]
  return { Animal: about, EventDate: now, Treatments }
}
const types = { 'treatment': forms.DiagnosisTreatments, 'udder': forms.Udder, 'herd visit': forms.VetTech }

/**
 * The methods return the visit itself so that steps can be chained. `Object.assign` writes the
 * `readonly` task field, and it is the same `Task` object throughout, changed in place.
 */
class Visit {
  readonly task = Object.assign(new Task(), { ScheduledStartDate: now, Note: newNote() })
  constructor(private readonly rules: NoteRules = standardRules) {}

  /**
   * No `before` means an added entry, no `after` a deleted one, and both a correction. The note
   * and the entries must get the same pair, or they would tell of different doses.
   */
  private change(before: DataEntry | undefined, after: DataEntry | undefined): this {
    const note = placeEntries(this.task.Note, [{ before, after }], this.rules)
    return Object.assign(this, { task: Object.assign(this.task, { Note: note, DataEntries: applied(this.task.DataEntries, [{ before, after }]) }) })
  }
  /**
   * Both sides are compared in upper case because `openAgain` changes the IDs of the entries: "a"
   * must still find the entry that is now "A".
   */
  private find = (id: string): DataEntry | undefined => this.task.DataEntries.find(({ ID }) => upper(ID) === upper(id))

  record(id: string, form: Form, given: string): this {
    const before = this.find(id)
    const Row = form === 'udder' ? udderDataTypes.Treatment : undefined
    // Recording under a known ID is a correction. It keeps the ID as the entry has it now, so
    // after `openAgain` the new version of "a" is stored as "A", while the note was last written
    // with "a".
    return this.change(
      before,
      dataEntry(types[form], { UID: 'COW', ID: 'UK 1', Row, toPayload: () => JSON.stringify(payloadOf(form, given)) }, before?.ID ?? id),
    )
  }
  remove = (id: string): this => this.change(this.find(id), undefined)
  /** Rows of some tables come back under their keys. */
  openAgain = (): this =>
    Object.assign(this, { task: Object.assign(this.task, { DataEntries: this.task.DataEntries.map((entry) => ({ ...entry, ID: upper(entry.ID) })) }) })
  /** What somebody types on the first line of the note. */
  type(GroupDeliveredQuantity: number): this {
    // Saves the quantity for the whole group of the first line. In the row with three cows, batch
    // A1 has 10 + 10 and is typed up to 25; moving cow entry "a" to B1 then takes 10 along, which
    // leaves 15 of A1 and makes 20 of B1.
    const line = this.task.Note.Products[0]!
    return Object.assign(this, {
      task: Object.assign(this.task, { Note: saveProduct(this.task.Note, getGroupKey(line), { ...fieldsOf(line), GroupDeliveredQuantity }) }),
    })
  }
  order(delivery: string): this {
    const { Note } = this.task
    const items = Note.ActivityItems.filter(({ Type }) => Type === 'Product')
    return Object.assign(this, {
      task: Object.assign(this.task, { Note: choose(Note, items, { delivery }, (entry) => recordedIn(this.find(entry)), this.rules) }),
    })
  }
  /**
   * A confirmed treatment is sent as Administered, an unconfirmed one as Dispensed. With
   * `isElsewhere` the entry does not reach this task at all: it becomes a row of the mocked store,
   * as if another visit had saved it.
   */
  track(TreatmentID: string, Confirmed: boolean, isElsewhere = false): this {
    const said = {
      ...planned(TreatmentID, ''),
      TreatmentText: { data: 'KETO', value: 'Ketoprofen' },
      Route: { ID: 'O', Name: 'Oral' },
      VolumeType: { ID: 'ML', Name: 'ml' },
    }
    const update = updateOf({ ...said, Confirmed, Dispensed: Confirmed ? 'Administered' : 'Dispensed' } as unknown as TrackedTreatment, now)
    const entry = dataEntry(forms.TreatmentTracker, { UID: '', ID: '', toPayload: () => JSON.stringify({ EventDate: now, UpdatedTreatments: [update] }) }, 'T')
    if (!isElsewhere) return this.change(undefined, entry)
    elsewhere.rows = [{ Data: JSON.stringify(entry) }]
    return this
  }
}

// ---------------------------------------------------------------- what everybody reads

async function told({ task }: Visit): Promise<{ note: string; animals: string; label: string; calendar: string }> {
  const { Products, Services } = task.Note
  // An empty batch adds nothing to the text, so "10 ml" stands alone and "20 ml of B7" names its
  // batch. Of the services only procedures are listed.
  const charged = [
    ...groupsOf({ Products }).map(({ batch, delivered }) => `${delivered} ml${batch && ` of ${batch}`}`),
    ...Services.filter(({ IsProcedure }) => IsProcedure).map(({ Service, Quantity }) => `${Quantity} × ${Service!.value}`),
  ]
  const label = generateMultipleZPLLabels(task)
  // Cuts the text of one numbered field out of the label's ZPL, up to the first `^FS`. A field
  // that is absent, or a label that is empty, gives an empty string.
  const field = (place: number): string => new RegExp(`\\^FN${place}\\^FH_\\^FD(.*?)\\^FS`).exec(label)?.[1] ?? ''
  // The defaults cover a book without a calendar part, which then reads as an empty calendar
  // instead of throwing.
  const [{ calendar = [] } = {}] = partsOf(medicineBook, await partsFor(medicineBook, task), task, res).filter((part) => part.calendar)
  return {
    note: charged.join(', '),
    animals: animalRows(task, Products).map(({ animal, quantity }) => `${animal}: ${quantity}`).join(', '),
    label: label && [field(5), /\d+ ml.*/.exec(field(10))?.[0], field(7)].filter(Boolean).join(', '),
    calendar: calendar.flatMap(({ day, due }) => due.map(({ name, given = 'open' }) => `${day.slice(8)} ${name} ${given}`)).join(', '),
  }
}

/**
 * The cow's DUE treatment shows in every calendar until it is given, so most expectations end with
 * it. LATE appears only in the row that corrects it, moved to the 10th.
 */
const due = '12 Ketoprofen open'
const left = 'Qty: 10 ml, 10 ml 10/05/2027: UK 1 (12), Withhold Meat: 10 days'

// The visits are functions so that each is built inside its own test, after `beforeAll` and the
// reset. A row names only the strings it cares about; the others are not compared.
test.each<[string, () => Visit, Partial<Awaited<ReturnType<typeof told>>>]>([
  ['left with the farmer', () => new Visit().record('a', 'treatment', '10'), { note: '10 ml', label: left, calendar: `10 Penicillin open, ${due}` }],
  ['injected by the vet', () => new Visit().record('a', 'treatment', '10 - Administered'), {
    note: '10 ml',
    label: '',
    calendar: `10 Penicillin Administered, ${due}`,
  }],
  ['injected on a herd visit', () => new Visit().record('a', 'herd visit', '10'), { note: '10 ml', label: '', calendar: `10 Penicillin Administered, ${due}` }],
  ['a herd visit opened again', () => new Visit().record('a', 'herd visit', '10').openAgain().record('a', 'herd visit', '20 B7'), {
    note: '20 ml of B7',
    animals: '12 (UK 1): 20',
  }],
  ['an udder, in a visit that was opened again', () => new Visit().record('a', 'udder', '10').openAgain(), {
    note: '10 ml',
    animals: '12 (UK 1): 10',
    label: left,
  }],
  ['a procedure, corrected after that', () => new Visit().record('a', 'udder', 'check').openAgain().record('a', 'udder', 'check'), { note: '1 × Check' }],
  ['a procedure, deleted after that', () => new Visit().record('a', 'udder', 'check').openAgain().record('a', 'udder', 'check').remove('a'), { note: '' }],
  ['by the note’s panel, injected', () => new Visit(practice).record('a', 'udder', '10').order('Administered'), {
    note: '10 ml',
    label: '',
    calendar: `10 Penicillin Administered, ${due}`,
  }],
  ['by the panel, not yet delivered', () => new Visit(practice).record('a', 'udder', '10 - Administered').order('ToBeDelivered'), {
    note: '',
    label: '',
    calendar: `10 Penicillin open, ${due}`,
  }],
  [
    'with 5 ml more, and one of two cows gets another batch',
    () =>
      new Visit().record('a', 'treatment', '10 A1').record('b', 'treatment', '10 A1').record('c', 'treatment', '10 B1').type(25).record(
        'a',
        'treatment',
        '10 B1',
      ),
    { note: '15 ml of A1, 20 ml of B1' },
  ],
  ['an overdue treatment, corrected and not given', () => new Visit().track('LATE', false), { calendar: `10 Ketoprofen open, ${due}` }],
  ['a planned treatment, given early', () => new Visit().track('DUE', true), { calendar: '10 Ketoprofen Administered' }],
  ['a planned treatment, given on another visit', () => new Visit().record('a', 'treatment', '10').track('DUE', true, true), {
    calendar: '10 Penicillin open',
  }],
])('note, label and calendar tell of a dose: %s', async (_, visit, expected) => {
  elsewhere.rows = []
  expect(await told(visit())).toMatchObject(expected)
})
