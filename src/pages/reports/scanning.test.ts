/*
 * Checks the scanning report from raw form payloads to the words a client reads. Payloads become
 * the data entries of a task, partsOf turns the task into parts in the language asked for, and
 * inWords flattens each part into lines joined with '|', so that a case can hold a whole report as
 * text. The cases share the loaded parts and a few base records, which are spread and never
 * changed. Platform and English texts have to be set before a report is read.
 */
import { beforeAll, expect, test } from 'vitest'
import { session } from '@/core/session'
import { _setRes, textsOf } from '@/core/texts'
import { partsOf, type ReportPart } from '@/logic/reports/report'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { arrange, cellText } from '@/ui/tableRows'
import { scanning } from '../entries/scanning/scanning'

// Vitest collects the file first, so the awaited load below is done before this hook runs. What
// needs the platform or the texts has to wait for a test.
beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

const { parts } = await scanning.report!.load()
const day = '2025-03-01T10:30:00.0000000'
/**
 * A list whose one item is null counts as empty: a table that finds nothing else in its records
 * shows no column for it.
 */
const none = [null]
/**
 * A record without a result: Pregnant is null, so it ends up under NotScanned in spite of its
 * status PDNegative. A LastHeat or LastService of '0' with no date beside it prints as an empty
 * cell.
 */
const scan = {
  EventDate: day,
  Pregnant: null,
  NotScannedType: '',
  Status: 'PDNegative',
  CalvedDate: '',
  Calved: 0,
  LastHeat: '0',
  LastService: '0',
  Services: 0,
  BCS: null,
  Comments: '',
  CowCommentNames: none,
  TreatmentProtocolNames: none,
  RecheckRequired: false,
}
/**
 * The IDs in Sex are added to the number: Multiple 1 with U reads '1 (U)', and 2 with F and M
 * reads '2 (FM)'.
 */
const pregnant = { ...scan, Pregnant: true, Days: 60, Viability: 'Good', Multiple: 1, Sex: [{ ID: 'U' }] }
/**
 * Pregnant false puts a record under NotPregnant, and its status then picks the group in that
 * table. Even the status FreshCow does not move it to the FreshCow table.
 */
const open = { ...scan, Pregnant: false, LeftOvaryNames: none, RightOvaryNames: none, UterusVaginaNames: none, Delay: '' }
const freshCow = { ...open, Pregnant: null, NotScannedType: 'FreshCow', Status: 'FreshCow' }

function inWords({ title, above = [], tables: [table] = [] }: ReportPart): [string, string[]] {
  const figures = above.flatMap((one) => (one.kind === 'charts' ? one.charts.map((chart) => [chart.title, ...chart.drawing.categories!].join('|')) : []))
  // A part of charts alone ends here; going on would read the columns of a table that is missing.
  if (!table?.rows.length) return [title, figures]
  const columns = table.columns.filter(({ key }) => key !== table.groupBy)
  // Each line has either a heading or a row. No-break spaces are replaced in rows alone, so an
  // expected heading would have to keep them.
  const lines = arrange(table.rows, table.columns, table).map(({ heading, row }) =>
    heading ?? columns.map((column) => cellText(column, row!)).join('|').replaceAll('\u00a0', ' ')
  )
  return [title, [...figures, ...(table.note ? [table.note] : []), columns.map(({ label }) => label).join('|'), ...lines]]
}

/** What a client reads, each in a language of its own while the screen is English. */
async function read(language: string, ...payloads: object[]): Promise<Record<string, string[]>> {
  // Each payload travels as JSON text, so nothing behind it can change the shared base records.
  // The entry's own IDs stay empty, which leaves the ID in the payload to tell the cow.
  const task = Object.assign(new Task(), {
    DataEntries: payloads.map((payload) => dataEntry(DataEntryFormTypes.Fertility, { UID: '', ID: '', toPayload: () => JSON.stringify(payload) })),
  })
  return Object.fromEntries(partsOf(scanning.report!, parts, task, await textsOf(language)).map(inWords))
}

/**
 * In the first case the last service, 60 days before 1 March 2025, is 31/12/24; 90 - 60 leaves 30
 * days from calving to conception, and 282 days after that service is 09/10/25. Cow 9 comes before
 * 10, by number and not by text. A cow scanned twice has a row for each scan but counts once in
 * the figures, by her last result; a later record without one neither changes it nor wipes her
 * score of 2.50. Pregnancy outweighs a reason not to scan in either order. Three equal shares
 * print as 34, 33 and 33, which adds up to 100.
 */
const cases: [what: string, language: string, payloads: object[], report: Record<string, string[]>][] = [
  [
    'who is in calf and since when, and when she calves',
    'en',
    [
      { ...pregnant, ID: 'UK 10', ManagementID: '10', CalvedDate: '2024-12-01', Calved: 90, LastService: 60 },
      { ...pregnant, ID: 'UK 9', ManagementID: '9', Days: '', Multiple: 2, Sex: [{ ID: 'F' }, { ID: 'M' }] },
    ],
    {
      Overview: [
        'Pregnancy Diagnoses (2 animals)|PD Positive - 2 (100%)|PD Negative - 0 (0%)',
        'Scanning & PD Results (2 animals)|PD Positive - 2 (100%)|PD Negative - 0 (0%)|Fresh Cow - 0 (0%)|Not Seen Bulling - 0 (0%)',
      ],
      Pregnant: [
        '*Calving due date based on 282 days Gestation.',
        'Management ID|Animal ID|Event Date|Days Calved|Last Service|Days Pregnant|Viability|Multiple|Recheck Required|Calving to Conception|Calving Due Date*',
        '9|UK 9|01/03/25||||Good|2 (FM)|No||',
        '10|UK 10|01/03/25|90|31/12/24 (60 days)|60|Good|1 (U)|No|30 days|09/10/25',
      ],
    },
  ],
  [
    'how the herd stands',
    'en',
    [
      ...['1', '2', '3'].map((ID) => ({ ...pregnant, ID, BCS: '2.50' })),
      ...['4', '5'].map((ID) => ({
        ...open,
        ID,
        BCS: ID === '4' ? '3.00' : null,
        TreatmentProtocolNames: ['Ovsynch', 'Presynch'].slice(0, Number(ID) - 3),
        Delay: 3,
      })),
      { ...freshCow, ID: '6', SampleType: 'Blood', Threshold: '1.2', TestResult: '1.4' },
    ],
    {
      Overview: [
        'Pregnancy Diagnoses (5 animals)|PD Positive - 3 (60%)|PD Negative - 2 (40%)',
        'Scanning & PD Results (6 animals)|PD Positive - 3 (50%)|PD Negative - 2 (33%)|Fresh Cow - 1 (17%)|Not Seen Bulling - 0 (0%)',
        'Body Condition Scores (4 animals)|2.50 - 3 (75%)|3.00 - 1 (25%)',
        'Treatment Protocol|Number Used',
        'Ovsynch|2',
        'Presynch|1',
      ],
      BodyConditionScoring: ['PD Positive|2.50 - 3 (100%)', 'PD Negative|3.00 - 1 (100%)'],
      Pregnant: expect.any(Array) as string[],
      NotPregnant: [
        'Animal ID|Event Date|BCS|Services|Treatment Protocols|Recheck Required',
        'PD Negative',
        '4|01/03/25|3.00|0|Ovsynch (Delay 3 days)|No',
        '5|01/03/25||0|Ovsynch, Presynch (Delay 3 days)|No',
      ],
      FreshCow: ['Animal ID|Event Date|Services|Keto Test|Result|Recheck Required', '6|01/03/25|0|Blood (1.2 mmol/l)|1.4 mmol/l|No'],
    },
  ],
  [
    'a cow that was scanned twice in all tables, and in the figures as she was found last',
    'en',
    [{ ...pregnant, ID: '1', BCS: '2.50' }, { ...pregnant, ID: '2' }, { ...open, ID: '1' }, { ...scan, ID: '1', Comments: 'lame' }],
    {
      Overview: [
        'Pregnancy Diagnoses (2 animals)|PD Positive - 1 (50%)|PD Negative - 1 (50%)',
        'Scanning & PD Results (2 animals)|PD Positive - 1 (50%)|PD Negative - 1 (50%)|Fresh Cow - 0 (0%)|Not Seen Bulling - 0 (0%)',
        'Body Condition Scores (1 animal)|2.50 - 1 (100%)',
      ],
      Pregnant: expect.objectContaining({ length: 4 }) as string[],
      NotPregnant: expect.objectContaining({ length: 3 }) as string[],
      NotScanned: expect.objectContaining({ length: 2 }) as string[],
    },
  ],
  [
    'a cow as pregnant, whatever was noted before as the reason not to scan her, or after',
    'en',
    [{ ...pregnant, ID: '1' }, { ...freshCow, ID: '1' }, { ...freshCow, ID: '2', NotScannedType: 'RepeatBreederNotSeenBulling' }, { ...pregnant, ID: '2' }],
    {
      Overview: [
        'Pregnancy Diagnoses (2 animals)|PD Positive - 2 (100%)|PD Negative - 0 (0%)',
        'Scanning & PD Results (2 animals)|PD Positive - 2 (100%)|PD Negative - 0 (0%)|Fresh Cow - 0 (0%)|Not Seen Bulling - 0 (0%)',
      ],
      Pregnant: expect.objectContaining({ length: 4 }) as string[],
      FreshCow: expect.objectContaining({ length: 2 }) as string[],
      RepeatBreeder: expect.objectContaining({ length: 2 }) as string[],
    },
  ],
  [
    'a heat and a service of the day itself, but none that never was',
    'en',
    [{ ...open, ID: '1', Services: 2, HeatDate: day, ServiceDates: [day] }, { ...open, ID: '2' }],
    {
      Overview: expect.any(Array) as string[],
      NotPregnant: [
        'Animal ID|Event Date|Last Heat|Last Service|Services|Recheck Required',
        'PD Negative',
        '1|01/03/25|01/03/25 (0 days)|01/03/25 (0 days)|2|No',
        '2|01/03/25|||0|No',
      ],
    },
  ],
  [
    'what was found, by status in the client’s language, and every record that has no result',
    'de',
    [
      { ...open, ID: '1', Status: 'NotSeenBulling', LeftOvaryNames: ['Zyste', 'Gelbkörper'], RecheckRequired: true },
      { ...open, ID: '2', Status: null, Comments: 'tritt <b>' },
      { ...open, ID: '3', Status: 'FreshCow' },
      { ID: '4', Comments: 'nicht gefunden' },
      { Pregnant: true, Days: 40 },
    ],
    {
      Overview: [
        'Trächtigkeitsdiagnosen (1 Tier)|Trächtig - 1 (100%)|Nicht trächtig - 0 (0%)',
        'Untersuchungsergebnisse (3 Tiere)|Trächtig - 1 (34%)|Nicht trächtig - 0 (0%)|Frisch gekalbt - 1 (33%)|Keine Brunst gesehen - 1 (33%)',
      ],
      Pregnant: ['*Kalbetermin bei 282 Tagen Trächtigkeit.', 'Tage trächtig|Nachkontrolle nötig', '40|Nein'],
      NotPregnant: [
        'Ohrmarkennummer|Datum|Belegungen|Linker Eierstock|Notizen|Nachkontrolle nötig',
        'Frisch gekalbt',
        '3|01/03/25|0|||Nein',
        'Keine Brunst gesehen',
        '1|01/03/25|0|Zyste, Gelbkörper||Ja',
        '',
        '2|01/03/25|0||tritt <b>|Nein',
      ],
      NotScanned: ['Ohrmarkennummer|Notizen|Nachkontrolle nötig', '4|nicht gefunden|Nein'],
    },
  ],
]

test.each(cases)('the report tells %s', async (_what, language, payloads, report) => {
  // toEqual also fails on a part that the case does not list. Where a case gives just a length, it
  // counts lines: 4 for Pregnant is the note, the labels and two rows.
  expect(await read(language, ...payloads)).toEqual(report)
})

// The language is still English: the decimal comma comes from the solution in the session, and the
// dates keep their form.
test('in France, all figures have a comma', async () => {
  session.myAccessibleSolutions = [solutions.FrenchDeliveryNotes]
  const { FreshCow } = await read('en', { ...freshCow, ID: '6', BCS: '2.50', SampleType: 'Blood', Threshold: '1.2', TestResult: '1.4' })
  // Emptied before the expectation, so a failed match cannot leave the comma to a later test.
  session.myAccessibleSolutions = []
  expect(FreshCow!.at(-1)).toBe('6|01/03/25|2,50|0|Blood (1,2 mmol/l)|1,4 mmol/l|No')
})
