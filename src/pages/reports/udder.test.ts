/*
 * Builds a task with udder records in memory, lets the report of the udder form turn it into
 * sections, and compares the tables with plain text. The app runs in English while the paper is
 * asked for in German, so a word taken from the wrong set of texts shows up at once. Nothing is
 * stored or rendered: entries go in as JSON payloads and come out as titles, group headings and
 * cells.
 */
import { expect, test } from 'vitest'
import { _setRes, textsOf } from '@/core/texts'
import { aboutOpenTask } from '@/logic/documents/about'
import { reportingForms } from '@/logic/entries/forms'
import { documentOf } from '@/logic/reports/report'
import { dataEntry } from '@/models/tasks/DataEntry'
import { udderDataTypes as rows } from '@/models/tasks/ownTables'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import '../entries/udder/treatment'
import '../entries/udder/examination'

/**
 * The payload is spread last, so a record can bring its own EventDate. UID and ID of the entry
 * stay empty because the animal is named inside the payload.
 */
const entry = (Row: number, payload: object) =>
  dataEntry(DataEntryFormTypes.Udder, { UID: '', ID: '', Row, toPayload: () => JSON.stringify({ EventDate: '2027-04-10T08:00:00.0000000', ...payload }) })

test('each kind of record has its table, grouped by words in the language of the paper', async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  const task = Object.assign(new Task(), {
    DataEntries: [
      entry(rows.Examination, {
        ID: 'UK 9',
        ManagementID: '9',
        Diagnosis: 'SummerMastitis',
        FL: true,
        BR: true,
        MastitisScore: '2',
        MilkSigns: 'Watery',
        Temperature: null,
      }),
      // Of an older version, and of an animal that nobody knows.
      entry(rows.Examination, { ID: 'X1', Diagnosis: 'SummerMastitis', MastitisScore: '0', SampleID: '7' }),
      entry(rows.Treatment, {
        ID: 'UK 9',
        ManagementID: '9',
        IsProtocol: true,
        Protocols: [{ ID: 'P', Name: 'Three tubes' }],
        Quantity: '4',
        Route: 'Intramammary',
      }),
      entry(rows.Treatment, {
        ID: 'UK 9',
        ManagementID: '9',
        IsProtocol: false,
        Product: { data: 'M', value: 'Meloxicam' },
        Quantity: '20',
        Units: 'ml',
        Withdrawal: 'none',
      }),
      entry(rows.Protocol, { Name: 'Own' }),
    ],
  })

  const { report } = reportingForms().find(({ type }) => type === DataEntryFormTypes.Udder)!
  const sections = await documentOf(report, task).sections({ about: aboutOpenTask(), texts: await textsOf('de'), locale: 'de', notes: '' })
  // Each table shrinks to its title and its lines. A heading stands alone, other lines have their
  // cells joined by "|", and no-break spaces become plain ones so that "20 ml" compares equal.
  const tables = sections.flatMap((
    section,
  ) => (section.kind === 'table'
    ? [[section.title, ...section.lines.map((line) => line.heading ?? line.cells.map(({ text }) => text).join('|').replaceAll('\u00A0', ' '))]]
    : [])
  )
  // FL and BR become "VL, HR", and a score of 0 prints as nothing. X1 has no ManagementID, so its
  // ID moves to the first column. Meloxicam stands before Three tubes although it was entered
  // later, and the Protocol entry gets no table.
  expect(tables).toEqual([
    ['Untersuchung und Diagnose', 'Sommermastitis', '10/04/27|9|UK 9||VL, HR|2|Wässrig||', '10/04/27|X1||7|||||'],
    ['Behandlung', 'Meloxicam', '10/04/27|9|UK 9|||20 ml||none|', 'Three tubes', '10/04/27|9|UK 9||||||'],
  ])
})
