/*
 * Checks what animals were given, by whom and when, in the vets' report, the farmers' report, the
 * calendar and the printed document. taskOf wraps payloads as entries of one form type; read and
 * calendar then run the same partsOf over the task, one for its tables and the other for its due
 * days. The clock stands at 14:00 on 10 May 2027, four hours after the default EventDate, and the
 * calendar tells due from done against that. The product library and the animals are shared
 * lookups that single tests fill.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { emptyGuid } from '@/core/ids'
import { _setRes, res, textsOf, type Texts } from '@/core/texts'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { aboutOpenTask } from '@/logic/documents/about'
import { monthsOf } from '@/logic/reports/months'
import { farmTreatmentsReport } from '@/logic/reports/farmTreatments'
import { documentOf, partsOf, placeOf, type ReportTable } from '@/logic/reports/report'
import { animalsLookup, type Animal } from '@/models/clients/animals'
import { newNote, newProduct } from '@/models/notes/note'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import { arrange, cellText } from '@/ui/tableRows'
import { diagnosisTreatments } from '../entries/diagnosisTreatments/diagnosisTreatments'
import '../entries/farmTreatments/farmTreatments'

const { DiagnosisTreatments, SyndromicSurveillance, TreatmentTracker } = DataEntryFormTypes
const treatmentReport = diagnosisTreatments.report!
const { parts } = await treatmentReport.load()
const visit = '2027-05-10T10:00:00.0000000'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // Date alone is faked: the day stands still while timers and promises run as usual.
  vi.useFakeTimers({ now: new Date('2027-05-10T14:00:00'), toFake: ['Date'] })
})

type Payload = { ID?: string } & Record<string, unknown>

/**
 * Entries get the IDs E0, E1 and so on, in the order of the payloads. A payload with an EventDate
 * of its own replaces the visit's.
 */
const taskOf = (payloads: readonly Payload[], type: number = DiagnosisTreatments): Task =>
  Object.assign(new Task(), {
    DataEntries: payloads.map((payload, index) =>
      dataEntry(type, { UID: '', ID: payload.ID ?? '', toPayload: () => JSON.stringify({ EventDate: visit, ...payload }) }, `E${index}`)
    ),
  })

function inWords({ title, columns, ...table }: ReportTable): string[] {
  const shown = columns.filter(({ key }) => key !== table.groupBy)
  const lines = arrange(table.rows, columns, table).map(({ heading, row }) =>
    heading ?? shown.map((column) => cellText(column, row!)).join('|').replaceAll('\u00a0', ' ')
  )
  return [...(title ? [title] : []), shown.map(({ label }) => label).join('|'), ...lines]
}

/**
 * A part without tables stays in the result with an empty list, as Calendar does.
 */
const read = (task: Task, texts: Texts = res): Record<string, string[]> =>
  Object.fromEntries(partsOf(treatmentReport, parts, task, texts).map(({ title, tables = [] }) => [title, tables.flatMap(inWords)]))

/** "05-10 08:00 Iodine 5 ml: 9, 10", and "✓" behind what was given. */
const calendar = (task: Task): string[] =>
  partsOf(treatmentReport, parts, task, res).flatMap(({ calendar: days = [] }) =>
    days.flatMap(({ day, due }) =>
      due.map(({ time, name, dose, animals, given }) =>
        `${[day.slice(5), time, name, dose].filter(Boolean).join(' ')}: ${animals.join(', ').replaceAll('\u00a0', ' ')}${given ? ' ✓' : ''}`
      )
    )
  )

const ml = { ID: 'u1', Name: 'ml' }
const iodine = { Product: 'Iodine <b>', Quantity: 5, Units: ml, TreatmentMode: 'T' }
/**
 * Every 2 days for 6 days makes three doses, on days 0, 2 and 4; day 6 is no longer one. The
 * numbers are text here and plain numbers in other payloads, and both are read.
 */
const everyOtherDay = { Course: true, Course_Every: '2', Course_Every_Duration: 'Days', Course_For: '6', Course_For_Duration: 'Days' }
const step = (Name: string, Days: number, more = {}) => ({
  ID: `s${Days}`,
  Name,
  Days,
  Hours: 0,
  Volume: 2,
  Unit: 'ml',
  UnitID: '',
  Route: 'Oral',
  RouteID: 'r',
  Dispensed: null,
  ...more,
})
/**
 * The argument goes into the third step alone, so one call can give just the last dose another
 * batch.
 */
const ovsynch = (more = {}) => ({
  ID: 'p1',
  Name: 'Ovsynch',
  Steps: [step('GnRH', 0, { Administer: 'Ana' }), step('PGF', 7, { Administer: 'Ana', WithdrawalMeat: 1 }), step('GnRH', 9, { Administer: 'Tom', ...more })],
})

// UK 9 gets three equal doses and so one line with three dates. The doses of UK 10 differ, so each
// has its own line with the days since the first. A dose takes what CourseSteps sets for it and
// the rest from the treatment, hence 7 ml between two doses of 5 ml. A withdrawal of '0' prints as
// 0, a missing one as Unknown. The number in a heading counts lines, here 1 + 3 = 4, and the
// treatment without a product adds none.
test('the report says what ailed each animal and what it was given, dose by dose', () => {
  const mastitis = { data: 'd1', value: 'Mastitis' }
  const doses = [{ Id: 0, BN: 'A1', Administer: 'Ana', Route: { ID: 'x', Name: 'Oral' } }, { Id: 1, Quantity: 7 }, { Id: 2 }]
  expect(read(taskOf([
    {
      ID: 'UK 10',
      ManagementID: '10',
      Diagnoses: [mastitis],
      Notes: 'clots',
      MultiTreatments: [{ ...iodine, ...everyOtherDay, WithdrawalMeat: '0', CourseSteps: doses }, { Product: null }],
      Temp: true,
      Celsius: true,
      Temperature: 39.5,
      HeartRate: 90,
    },
    { ID: 'UK 9', ManagementID: '9', MultiTreatments: [{ ...iodine, ...everyOtherDay, TreatmentMode: 'P', Reason: { ID: 'gone', Name: 'Lice' } }] },
    { ID: 'UK 8', ManagementID: '8' },
  ]))).toEqual({
    Diagnoses: [
      'Management ID|Animal ID|Notes|Treatment|Person Administering',
      'Mastitis (1)',
      '10|UK 10|clots|Iodine <b>|Ana',
      'None (2)',
      '8|UK 8|||',
      '9|UK 9||Iodine <b>|',
    ],
    Treatments: [
      'Management ID|Animal ID|Route|Batch|Dosage|Date|Course|Reason|Meat Withdrawal (Days)|Milk Withdrawal (Hours)|Person Administering',
      'Iodine <b> (4)',
      '9|UK 9|||5 ml|10/05/2027, 12/05/2027, 14/05/2027|Every 2 days for 6 days|Prevention: Lice|Unknown|Unknown|',
      '10|UK 10|Oral|A1|5 ml|10/05/2027|After 0 days|Treatment|0|Unknown|Ana',
      '10|UK 10|||7 ml|12/05/2027|After 2 days|Treatment|0|Unknown|',
      '10|UK 10|||5 ml|14/05/2027|After 4 days|Treatment|0|Unknown|',
    ],
    ClinicalNotes: ['Management ID|Animal ID|Temperature', '10|UK 10|39.5 °C'],
    Calendar: [],
  })
})

test('what farmers give has a report of its own, with the periods of each medicine, also of those that were typed', async () => {
  const cow = { UID: 'C7', ID: 'UK 7', ManagementID: '7', TreatmentDate: '2027-05-10T08:30', Administer: 'Ana', Unit: 'ml', UnitId: null }
  const tube = {
    ...cow,
    TreatmentID: 'CLOX',
    TreatmentName: 'Cloxacillin',
    WithdrawalMeat: '7',
    WithdrawalMilk: '72',
    BatchNo: 'B1',
    Expiration: '08/28',
    Dosage: 5,
  }
  // Herbs and Salve share this TreatmentID, so their names have to keep them apart.
  const typed = { ...cow, TreatmentID: emptyGuid(), TreatmentName: 'Herbs', WithdrawalMeat: '', WithdrawalMilk: '', Dosage: 2.5 }
  const mastitis = { Reason: 'Mastitis', MastitisMode: true, MastitisLF: true, MastitisRH: true, MastitisScore: '2', MastitisMilk: 'Watery' }
  const course = { Course: true, Course_Every: 12, Course_Every_Duration: '2', Course_For: 3, Course_For_Duration: '2' }
  // UK 7 is in two records, yet her treatments stand under one heading. The periods are listed
  // once for each medicine and person: Ana gave Cloxacillin to two cows and has one line, Tom has
  // another. A MastitisMilk of '0' adds no reason.
  const records = [
    [{ ...tube, ...mastitis, ...course }],
    [typed, { ...typed, TreatmentName: 'Salve', WithdrawalMeat: 0 }, { ...tube, UID: 'C8', ID: 'UK 8', ManagementID: '8', MastitisMilk: '0' }],
    [{ ...tube, UID: emptyGuid(), ID: 'Calf', ManagementID: '', Administer: 'Tom' }],
  ]
  const task = taskOf(records.map((TreatedAnimalResults) => ({ TreatedAnimalResults })), DataEntryFormTypes.Treatments)
  const [given, periods] = partsOf(farmTreatmentsReport, (await farmTreatmentsReport.load()).parts, task, res).map(({ tables }) => tables!.flatMap(inWords))
  expect(given).toEqual([
    'Treatment|Batch No.|Expiry Date|Start Date|Dosage|Course|Reason',
    '7 (UK\u00a07)',
    'Cloxacillin|B1|08/28|10/05/2027 08:30|5 ml|Every 12 hours for 3 days|Mastitis - Quarters: FL, BR - Score: 2 milk and udder affected - Milk Signs: Watery',
    'Herbs|||10/05/2027 08:30|2.5 ml||',
    'Salve|||10/05/2027 08:30|2.5 ml||',
    '8 (UK\u00a08)',
    'Cloxacillin|B1|08/28|10/05/2027 08:30|5 ml||',
    'Calf',
    'Cloxacillin|B1|08/28|10/05/2027 08:30|5 ml||',
  ])
  expect(periods).toEqual([
    'Person Administering|Meat Withdrawal (Days)|Milk Withdrawal (Hours)',
    'Cloxacillin',
    'Ana|7|72',
    'Tom|7|72',
    'Herbs',
    'Ana|Unknown|Unknown',
    'Salve',
    'Ana|0|Unknown',
  ])
  // 1 + 2 + 1 = 4: UK 7 counts in both records that have her, but once in the record that gives
  // her two medicines.
  expect(farmTreatmentsReport.count!(task), 'animals, record by record').toBe(4)

  // The reports share a task but not its entries: what farmers gave adds nothing to the vets'
  // tables, alone or beside a vet's entry.
  const both = Object.assign(new Task(), { DataEntries: [...task.DataEntries, ...taskOf([{ Notes: 'Quiet', ID: 'UK 9' }]).DataEntries] })
  expect([read(task), read(both)], 'the vets’ report').toEqual([{}, { Diagnoses: ['Animal ID|Notes', 'None (1)', 'UK 9|Quiet'] }])
})

// 60 ml over 1 + 1 + 2 = 4 animals is 15 ml each, so the line for two calves says 30 ml. Without
// UK 9 three are left: 20 ml each, and 40 ml for the two. The empty milk period of the product
// reads as Unknown.
test('each animal of a disease case has its share of what was delivered, with the periods of the product', () => {
  mapLibrary(staticData.StandardProducts_Library, [{ productId: 'FLOR', itemName: 'Florfenicol', withdrawalMeat: '44', withdrawalMilk: '' }])
  const animals = [{ AnimalID: 'UK 7', Quantity: 1 }, { AnimalID: 'UK 9', Quantity: 1 }, { AnimalID: 'Calf', Quantity: 2, IsUnknown: true }]
  // CaseID names the entry that taskOf calls E0 and differs from it in the capital letter alone.
  const delivered = newProduct({ Product: { data: 'FLOR', value: 'Florfenicol' }, Units: ml, BatchNo: 'F1', GroupDeliveredQuantity: 60, CaseID: 'e0' })
  // The case was seen before the visit: no period may begin there.
  const outbreak = (Animals: object[]): Task =>
    Object.assign(taskOf([{ EventDate: '2027-05-02T10:00:00.0000000', Animals }], SyndromicSurveillance), {
      ScheduledStartDate: visit,
      Note: { ...newNote(), Products: [delivered] },
    })
  const rows = (Animals: object[]) => read(outbreak(Animals)).Treatments
  expect(rows(animals)).toEqual([
    'Animal ID|Batch|Dosage|Meat Withdrawal (Days)|Milk Withdrawal (Hours)',
    'Florfenicol (3)',
    '2 × Calf|F1|30 ml|44|Unknown',
    'UK 7|F1|15 ml|44|Unknown',
    'UK 9|F1|15 ml|44|Unknown',
  ])
  expect(rows(animals.toSpliced(1, 1))!.slice(2).map((row) => row.split('|')[2])).toEqual(['40 ml', '20 ml'])
})

// The first two cows have equal steps, so one table of animals and one of steps serve both. The
// batch on the last step sets the third cow apart, with tables of her own and a Batch column that
// the first pair lacks. Neighbouring steps of one person are joined: 1-2 for Ana, 3 for Tom.
test('animals that got the same protocol stand together; another batch is another matter', () => {
  const cows = [ovsynch(), ovsynch(), ovsynch({ BN: 'B7' })].map((protocol, index) => ({ ID: `UK ${index}`, Protocols: [protocol], TreatmentMode: 'T' }))
  const columns = 'Milk Withdrawal (Hours)|Meat Withdrawal (Days)'
  const steps = ['1|GnRH|0|0|Oral|2 ml|Unknown|Unknown', '2|PGF|7|0|Oral|2 ml|Unknown|1', '3|GnRH|9|0|Oral|2 ml|Unknown|Unknown']
  const persons = 'Treatment|Steps 1-2: Ana, Step 3: Tom'
  expect(read(taskOf(cows)).Protocols).toEqual([
    'Ovsynch · Animals (2)',
    'Animal ID|Reason|Person Administering',
    `UK 0|${persons}`,
    `UK 1|${persons}`,
    'Ovsynch · Steps (3)',
    `Step|Treatment|Days|Hours|Route|Dosage|${columns}`,
    ...steps,
    'Ovsynch · Animals (1)',
    'Animal ID|Reason|Person Administering',
    `UK 2|${persons}`,
    'Ovsynch · Steps (3)',
    `Step|Treatment|Days|Hours|Route|Dosage|Batch|${columns}`,
    '1|GnRH|0|0|Oral|2 ml||Unknown|Unknown',
    '2|PGF|7|0|Oral|2 ml||Unknown|1',
    '3|GnRH|9|0|Oral|2 ml|B7|Unknown|Unknown',
  ])
})

// Ten minutes past midnight puts UK 2 on 11 May, a day after UK 1. With that each line carries a
// date, also the one of UK 1, and UnknownDelay puts a text where the date would be.
test('as soon as one dose is due on another day than the one that the report names, all say when', () => {
  const night = { EventDate: '2027-05-11T00:10:00.0000000', TreatmentMode: 'T' }
  const { Treatments, Protocols } = read(
    taskOf([
      { ID: 'UK 1', MultiTreatments: [iodine] },
      { ID: 'UK 2', ...night, MultiTreatments: [iodine], Protocols: [ovsynch()] },
      { ID: 'UK 3', ...night, UnknownDelay: true, MultiTreatments: [iodine] },
    ]),
  )
  expect(Treatments!.slice(2).map((line) => line.split('|').slice(0, 3))).toEqual([
    ['UK 1', '5 ml', '10/05/2027'],
    ['UK 2', '5 ml', '11/05/2027'],
    ['UK 3', '5 ml', res.StartNotKnownYet],
  ])
  // Index 2 is the first animal, after the title and the labels.
  expect(Protocols![2]).toContain('UK 2|11/05/2027|')
})

test('the client gets the tables that were open on the screen in another language, wide ones on wide pages, and the calendar last', async () => {
  const task = taskOf([{
    ID: 'UK 1',
    MultiTreatments: [{ ...iodine, ...everyOtherDay, CourseSteps: [{ Id: 0 }] }, { ...iodine, TreatmentMode: 'P' }],
    Protocols: [ovsynch()],
    TreatmentMode: 'T',
  }])
  // Holds the rows and lines of each English table under its place, the key by which the document
  // can find them.
  const shown = new Map(
    partsOf(treatmentReport, parts, task, res).flatMap((part) =>
      (part.tables ?? []).map((table, index) => [placeOf(part, index), { rows: table.rows, lines: arrange(table.rows, table.columns, table) }])
    ),
  )
  const inputs = { about: aboutOpenTask(), texts: await textsOf('de'), locale: 'de-de', notes: '' }
  // Diagnoses, treatments, and the animals and steps of the one protocol; the calendar has no
  // table to show.
  expect(shown.size).toBe(4)
  const sections = await documentOf(treatmentReport, task, shown).sections(inputs)
  // Handing over the English tables changes nothing here: the German document equals the one that
  // is made without them.
  expect(sections).toEqual(await documentOf(treatmentReport, task).sections(inputs))
  // A page section gives its orientation and a titled one its title, so the 'l' marks where the
  // pages turn wide, just before the treatments.
  expect(sections.map((section) => (section.kind === 'page' ? section.orientation : 'title' in section && section.title))).toEqual([
    'Diagnosen',
    'l',
    'Behandlungen',
    'Ovsynch · Tiere (1)',
    'Ovsynch · Schritte (3)',
    'Behandlungskalender Mai 2027',
  ])
})

/**
 * The course lasts one day, so every(8) makes 24 / 8 = 3 doses.
 */
const every = (hours: number) => ({ Course: true, Course_Every: hours, Course_Every_Duration: 'Hours', Course_For: 1, Course_For_Duration: 'Days' })
const daily = { ...everyOtherDay, Course_Every: 1, Course_For: 3 }
const scan = { data: 's', value: 'Scan', Quantity: 1 }
/**
 * The visit starts half an hour before the day of the default EventDate, and the calendar still
 * begins on 10 May.
 */
const beforeMidnight = '2027-05-09T23:30:00.0000000'

// Doses that repeat by hours have a time, and those without one come first on their day: every 8
// hours from 10:00 gives 10:00, 18:00 and 02:00 the next day. Procedures of the visit's day are
// left out, later ones stay. 'Administered' ticks the doses of UK 1 and UK 3 at the visit, but
// neither the 18:00 dose of UK 3 nor the dose of UK 2 two days later. A delay of 25 days moves the
// first step from 10 May to 4 June, and the others follow 7 and 9 days after it.
test.each<[string, Payload[], string[]]>([
  [
    'a dose a day, without a time',
    [{ ID: 'UK 1', MultiTreatments: [{ ...iodine, ...daily }] }],
    ['05-10 Iodine <b> 5 ml: UK 1', '05-11 Iodine <b> 5 ml: UK 1', '05-12 Iodine <b> 5 ml: UK 1'],
  ],
  [
    'doses every few hours with theirs',
    [{ ID: 'UK 1', MultiTreatments: [{ ...iodine, ...every(8) }] }],
    ['05-10 10:00 Iodine <b> 5 ml: UK 1', '05-10 18:00 Iodine <b> 5 ml: UK 1', '05-11 02:00 Iodine <b> 5 ml: UK 1'],
  ],
  [
    'animals together that get the same',
    [['UK A', '10', 5], ['UK B', '9', 5], ['UK C', '', 6]].map(([ID, ManagementID, Quantity]) => ({
      ID: String(ID),
      ManagementID,
      MultiTreatments: [{ ...iodine, Quantity }],
    })),
    ['05-10 Iodine <b> 5 ml: UK B (9), UK A (10)', '05-10 Iodine <b> 6 ml: UK C'],
  ],
  ['nothing of which nobody knows the beginning', [{ ID: 'UK 1', UnknownDelay: true, Protocols: [ovsynch()] }], []],
  [
    'only procedures that are still to be done',
    [
      {
        ID: 'UK 1',
        Services: [scan],
        Protocols: [{
          ID: 'p2',
          Name: 'Check',
          Steps: [0, 3].map((day) => step('Sample', day, { StandardServiceID: 's', Volume: 1, Unit: '', Route: '', RouteID: '' })),
        }],
      },
      { ID: 'UK 2', EventDate: '12-05-2027', Services: [scan] },
    ],
    ['05-12 Scan: UK 2', '05-13 Sample: UK 1'],
  ],
  [
    'what the vet has given as done, and what is left to the farmer as due',
    [
      { ID: 'UK 1', MultiTreatments: [{ ...iodine, ...daily, Dispensed: 'Administered' }, { ...iodine, Quantity: 8, Dispensed: 'Dispensed' }] },
      { ID: 'UK 2', EventDate: '2027-05-12T10:00:00.0000000', MultiTreatments: [{ ...iodine, Dispensed: 'Administered' }] },
      { ID: 'UK 3', MultiTreatments: [{ ...iodine, Quantity: 9, ...every(8), CourseSteps: [0, 1, 2].map((Id) => ({ Id, Dispensed: 'Administered' })) }] },
    ],
    [
      '05-10 Iodine <b> 5 ml: UK 1 ✓',
      '05-10 Iodine <b> 8 ml: UK 1',
      '05-10 10:00 Iodine <b> 9 ml: UK 3 ✓',
      '05-10 18:00 Iodine <b> 9 ml: UK 3',
      '05-11 Iodine <b> 5 ml: UK 1',
      '05-11 02:00 Iodine <b> 9 ml: UK 3',
      '05-12 Iodine <b> 5 ml: UK 1, UK 2',
    ],
  ],
  [
    'a protocol that begins later',
    [{ ID: 'UK 1', ProtocolDelay: 25, Protocols: [ovsynch()] }],
    ['06-04 GnRH 2 ml Oral: UK 1', '06-11 PGF 2 ml Oral: UK 1', '06-13 GnRH 2 ml Oral: UK 1'],
  ],
])('the calendar shows %s', (_what, payloads, days) => {
  expect(calendar(Object.assign(taskOf(payloads), { ActualStartDate: beforeMidnight }))).toEqual(days)
})

// Planned dates are written day first. 'Missed' lies before today and is left out. Updates find
// their plan by TreatmentID whatever the capitals: 'Given' moves from 13 May to the visit's day
// with a tick, and the last of its two updates counts, 2 ml. 'Later' is not confirmed, so it stays
// on 12 May but takes the new route.
test('the calendar shows what is planned from today on, and what a visit has dealt with on its own day', () => {
  const planned = (TreatmentID: string, StartDate: string) => ({
    AnimalID: 'u1',
    TreatmentID,
    TreatmentText: { value: TreatmentID, data: '' },
    StartDate,
    Volume: 3,
    VolumeType: 'ml',
    Route: 'Oral',
  })
  const TrackedTreatments = [planned('Missed', '09/05/2027'), planned('Today', '10/05/2027'), planned('Later', '12/05/2027'), planned('Given', '13/05/2027')]
  animalsLookup.value = [{ ID: 'u1', AnimalID: 'UK 1', ManagementID: '7', TrackedTreatments } as unknown as Animal]
  const update = { ...planned('GIVEN', visit), TreatmentText: 'Given', VolumeType: ml, Confirmed: true }
  const task = taskOf([{
    UpdatedTreatments: [{ ...update, Volume: 1 }, { ...update, Volume: 2 }, { ...update, TreatmentID: 'LATER', Confirmed: false, Route: 'Vaginal' }],
  }], TreatmentTracker)
  expect(calendar(task)).toEqual(['05-10 Today 3 ml Oral: UK 1 (7)', '05-10 Given 2 ml Oral: UK 1 (7) ✓', '05-12 Later 3 ml Vaginal: UK 1 (7)'])
  // The lookup is shared, so the animal must not stay for the next test.
  animalsLookup.value = []
})

// Weeks run from Monday to Sunday, so 30 April and 2 May lie in one week, which both months print;
// the day outside the month is in brackets here. February and March have nothing due and are left
// out. May 2027 begins on a Saturday and ends on a Monday, which takes six weeks.
test('on paper each month with something due has its whole weeks, in the client’s language', async () => {
  const due = [{ time: '', name: 'Iodine', dose: '', animals: ['UK 1'] }]
  const months = monthsOf(['2027-01-31', '2027-04-30', '2027-05-02'].map((day) => ({ day, due })), { texts: await textsOf('de'), locale: 'de-de' })
  expect(months.map((month) =>
    month.kind === 'month' && [
      month.title,
      month.weekdays[0],
      month.weeks.length,
      ...month.weeks.flat().filter((day) => day.due.length).map(({ number, isOutside }) => (isOutside ? `(${number})` : number)),
    ]
  )).toEqual([
    ['Behandlungskalender Januar 2027', 'Montag', 5, 31],
    ['Behandlungskalender April 2027', 'Montag', 5, 30, '(2)'],
    ['Behandlungskalender Mai 2027', 'Montag', 6, '(30)', 2],
  ])
})
