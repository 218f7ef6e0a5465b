/*
 * Checks the herd visit report, which gathers several kinds of findings on each animal into one
 * overview and adds a part for each kind. report() turns a map of animal IDs and their lists into
 * entries of one task and builds the parts; linesOf() then reads one table as text. The herd's
 * calving dates come from the animals lookup, filled once together with a fixed clock, and decide
 * the stage of lactation that the scores are grouped by.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { _setRes, res } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { partsOf, type ReportPart } from '@/logic/reports/report'
import { updateLookup } from '@/models/clients/animals'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import { cellText, type Column } from '@/ui/tableRows'
import { blankAnimal } from '../../../practice/demo/herds'
import { herdVisit } from '../entries/herdVisit/herdVisit'

const on = (day: string): string => `2027-${day}T09:00:00.0000000`

beforeAll(async () => {
  // The calendar shows what is still to come.
  vi.setSystemTime(new Date('2027-05-01T10:00'))
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // On the visit of 10 May the first cow is 9 days calved and the others 115, which puts them into
  // Fresh Calved and Peak Lactation.
  const calvings = { 1: on('05-01'), 2: on('01-15'), 3: on('01-15') }
  updateLookup(
    Object.entries(calvings).map(([ID, Calved]) =>
      structuredClone({
        ...blankAnimal,
        ID,
        AnimalID: `UK ${ID}`,
        ManagementID: ID,
        Sex: 'Female',
        BCSStats: { Calved },
        FertilityStats: { Calved },
      }) as unknown as AnimalRecord
    ),
  )
})

/** Each animal of the visit, with what was recorded on it. */
async function report(animals: Readonly<Record<string, object>>): Promise<readonly ReportPart[]> {
  const DataEntries = Object.entries(animals).map(([ID, lists]) =>
    dataEntry(DataEntryFormTypes.VetTech, {
      UID: ID,
      ID: `UK ${ID}`,
      // The lists are spread last, beside the animal and the day, so a test can also replace
      // either of those.
      toPayload: () => JSON.stringify({ Animal: { UID: ID, ID: `UK ${ID}`, ManagementID: ID }, EventDate: on('05-10'), ...lists }),
    })
  )
  return partsOf(herdVisit.report!, (await herdVisit.report!.load()).parts, Object.assign(new Task(), { DataEntries }), res)
}

const linesOf = (parts: readonly ReportPart[], title: string, table = 0): string[] => {
  const { rows, columns } = parts.find((part) => part.title === title)!.tables![table]!
  return rows.map((row) => (columns as readonly Column<object>[]).map((column) => cellText(column, row)).join(' | '))
}

test('tells of each animal and of the herd, kind by kind', async () => {
  const walked = (Score: string, more = {}) => ({ Mobility: [{ Score, ...more }] })
  const parts = await report({
    1: walked('2', { vtLF: true, Comments: 'Slow' }),
    2: {
      ...walked('3'),
      HeatService: [{ HeatDate: on('05-08') }],
      Treatments: [{ Description: 'Iodine', Quantity: '20', Outer: 'tube', IsTreated: true }, { Description: 'Drench', IsTreated: false }],
    },
    3: walked('3'),
  })
  expect(parts.map(({ title }) => title), 'mobility alone brings no table of the whole herd').toEqual([
    'Overview',
    'Treatments',
    'Mobility',
    'Calendar',
    'HeatsServices',
  ])
  // Findings follow the report's order of kinds, not that of the payload, where mobility came
  // first. The drench that was not given is left out. The 2 days run from the heat to the visit of
  // 10 May, not to the clock, which stands at 1 May.
  expect(linesOf(parts, 'Overview')).toEqual([
    '1 (UK 1) | Mobility Scoring | Score: 2 (LF) | Slow',
    '2 (UK 2) | Treatments | Iodine, Quantity: 20 tubes | ',
    '2 (UK 2) | Heats & Services | Heat: 08/05/2027 (2 days) | ',
    '2 (UK 2) | Mobility Scoring | Score: 3 | ',
    '3 (UK 3) | Mobility Scoring | Score: 3 | ',
  ])
  expect(linesOf(parts, 'Mobility')).toEqual(['Fresh Calved | 2 | 33.33% (1)', 'Peak Lactation | 3 | 66.67% (2)'])
  // The second table has a line for each animal; between score and comment stands a column for the
  // one limb that was marked.
  expect(linesOf(parts, 'Mobility', 1)[0]).toBe('1 | UK\u00a01 | 2 | Yes | Slow')

  // A second kind of score brings the table of the whole herd, with gaps where an animal lacks a
  // kind. Without the heat there is no calendar either.
  const scored = await report({ 1: { ...walked('2'), Cleanliness: [{ Score: '1' }] }, 2: { VetTechBCS: [{ Score: '2.5' }] } })
  expect(scored.map(({ title }) => title)).toEqual(['Overview', 'BodyConditionScoring', 'Mobility', 'Cleanliness', 'HerdScoring'])
  expect(linesOf(scored, 'HerdScoring')).toEqual(['1 | UK\u00a01 |  | 2 | 1', '2 | UK\u00a02 | 2.5 |  | '])
})
