/*
 * Checks the documents that the report menu leads to, for body condition and general notes. Each
 * menu item of a task is turned into a German document, and its sections into lines of text under
 * the report's title and count. The entries are deliberately uneven, with missing scores, odd
 * dates and a score that is no number. Drawing of charts is replaced by a stub, as there is no
 * browser to draw in.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { session } from '@/core/session'
import { _setRes, textsOf } from '@/core/texts'
import { aboutOpenTask } from '@/logic/documents/about'
import type { Section } from '@/logic/documents/content'
import { ReportMenuItems } from '@/logic/entries/forms'
import { documentOf } from '@/logic/reports/report'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import '../entries/bodyCondition/bodyCondition'
import '../entries/generalNotes/generalNotes'

// Only browsers draw.
vi.mock('@/ui/chart', async (original) => ({ ...(await original<object>()), chartPicture: async () => '' }))

const { BCS, GeneralNotes, Mobility } = DataEntryFormTypes

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // Both modules keep their report in the menu even when it has nothing to tell, which the last
  // expectation relies on.
  session.myAccessibleSolutions = [solutions.BCS, solutions.GeneralNotes]
})

const taskWith = (...entries: [type: number, payload: object][]): Task =>
  Object.assign(new Task(), { DataEntries: entries.map(([type, payload]) => dataEntry(type, { UID: '', ID: '', toPayload: () => JSON.stringify(payload) })) })

/**
 * Sections other than facts and tables yield nothing. A line is a heading whenever heading is
 * defined, even if it is blank; otherwise its cells are joined, with non-breaking spaces made
 * plain so that expected texts can be typed normally.
 */
function inWords(section: Section): string[] {
  if (section.kind === 'facts') return section.facts.map(({ label, value }) => `${label}: ${value}`)
  if (section.kind !== 'table') return []
  return [
    section.columns.map(({ label }) => label),
    ...section.lines.map((line) => (line.heading === undefined ? line.cells.map(({ text }) => text.replaceAll('\u00a0', ' ')) : [line.heading])),
  ].map((cells) => cells.join('|'))
}

/** What a German client reads of each report in the menu, while the screen is English. */
async function germanDocuments(task: Task): Promise<Record<string, string[]>> {
  const texts = await textsOf('de')
  const read = async ({ form, count }: ReturnType<typeof ReportMenuItems>[number]) => [
    `${form.title} ${count}`,
    (await documentOf(form.report, task).sections({ about: aboutOpenTask(), texts, locale: 'de', notes: '' })).flatMap(inWords),
  ]
  // The documents are built side by side, but Promise.all keeps the order of the menu. The count
  // is part of the key, so a wrong count fails the comparison as well.
  return Object.fromEntries(await Promise.all(ReportMenuItems(task).map(read)))
}

test('a report tells what the entries hold, half-filled ones and those of animals that have left too', async () => {
  const visit = taskWith(
    [BCS, {
      ID: 'UK 10',
      ManagementID: '10',
      EventDate: '2027-04-10T00:00:00.0000000',
      Score: '3.00',
      CalvedDate: '2027-04-01T00:00:00.0000000',
      DryDate: '',
      Comments: '',
      Stage: 'Fresh Calved',
    }],
    [GeneralNotes, { ID: 'UK 9', ManagementID: '9', EventDate: '2027-04-10T00:00:00.0000000', Notes: 'Lame <b>left</b>\nhind' }],
    [BCS, { ID: 'typed', EventDate: '', Score: 'thin', Stage: null }],
    [BCS, { ID: 'UK 11', ManagementID: '11', Score: null, Comments: 'to be scored', Stage: 'Fresh Calved' }],
    [BCS, {
      ID: 'UK 9',
      ManagementID: '9',
      EventDate: '10-04-2027',
      Score: '2.50',
      CalvedDate: null,
      DryDate: '2026-12-01',
      Comments: 'thin',
      Stage: 'Fresh Calved',
    }],
    [Mobility, { ID: 'UK 9', Score: '2' }],
    [GeneralNotes, { ID: '', ManagementID: '12', EventDate: '2027-04-09T00:00:00.0000000' }],
  )
  // The average is (3.00 + 2.50) / 2 = 2.75: "thin" is no number and stays out of it, yet has its
  // row and counts. A null score does not count, even with a comment, while a general note without
  // text does. Within a stage, 9 comes before 10, so numbers sort by value and not as text. The
  // mobility entry adds no document here.
  expect(await germanDocuments(visit)).toEqual({
    'BodyConditionScoring 3': [
      'Frisch gekalbt: 2.75',
      'Stallnummer|Ohrmarkennummer|BCS|Trockengestellt|Gekalbt|Bemerkungen|Datum',
      'Unbekannt',
      '|typed|thin||||',
      'Frisch gekalbt',
      '9|UK 9|2.50|01/12/2026||thin|10/04/2027',
      '10|UK 10|3.00||01/04/2027||10/04/2027',
    ],
    'GeneralNotes 2': ['Datum|Ohrmarkennummer|Notizen', '10/04/27|UK 9|Lame <b>left</b>\nhind', '09/04/27|12|'],
  })
  // An entry without a score leaves the report empty: not even column labels are written.
  expect(await germanDocuments(taskWith([BCS, { ID: 'UK 11' }]))).toEqual({ 'BodyConditionScoring 0': [], 'GeneralNotes 0': [] })
})
