/*
 * Checks both mobility reports, on the standard and the international scale: which one a visit
 * offers, and how a cow's new score and her history make her sound, recovered, newly, repeatedly
 * or chronically lame. Cows are described once as Cow objects; entry() makes the visit's score of
 * one, and animal() the practice's knowledge of her. tables() places that knowledge in the shared
 * animals lookup before the parts are built, since the history is read from there.
 */
import { session } from '@/core/session'
import { beforeAll, expect, test } from 'vitest'
import { _setRes, res, textsOf, type Texts } from '@/core/texts'
import { mobilityCommentsJson } from '@/data/libraries/lookups'
import { ReportMenuItems } from '@/logic/entries/forms'
import { partsOf, type Report } from '@/logic/reports/report'
import { animalsLookup, type Animal } from '@/models/clients/animals'
import { dataEntry, type DataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import { arrange, cellText } from '@/ui/tableRows'
import type { ScoredCow } from '@/models/entries/findings'
import { solutions } from '@/static/modules'
import { internationalMobility, mobility } from '../entries/mobility/mobility'

const { Mobility, InternationalMobility } = DataEntryFormTypes

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  mobilityCommentsJson.value = [{ ID: 'C1', Name: 'Long claws' }]
})

/** With what the practice knows of her; without that she isn't one of the herd. */
type Cow = Partial<ScoredCow> & { ID: string; past?: Record<string, string>; farm?: string }

/**
 * The ID begins with uid- here and with UID- in the entry, so the report has to match them without
 * regard to case. Without a past the scores stay undefined; an empty past gives an empty list,
 * which still makes her one of the herd.
 */
const animal = ({ ID, past, farm: HoldingID }: Cow) =>
  ({
    HoldingID,
    ID: `uid-${ID}`,
    MobilityScores: past && Object.entries(past).map(([day, Score]) => ({ ScoreDate: `${day}T00:00:00.0000000`, Score })),
  }) as unknown as Animal

/**
 * The past and the farm are taken out of the payload, as the entry must not carry what only the
 * lookup should tell. The cow's own EventDate replaces the default of 10 March because it is
 * spread last.
 */
const entry = (type: number, { past: _, farm: _farm, ...cow }: Cow) =>
  dataEntry(type, { UID: '', ID: '', toPayload: () => JSON.stringify({ UID: `UID-${cow.ID}`, EventDate: '2027-03-10T00:00:00.0000000', ...cow }) })
const taskOf = (DataEntries: DataEntry[]) => Object.assign(new Task(), { DataEntries })

async function tables(report: Report, type: number, cows: readonly Cow[], texts: Texts) {
  const { parts: build } = await report.load()
  // An empty list of scores is truthy and passes this filter, while a cow without a past drops out
  // and counts as unknown on the standard scale.
  animalsLookup.value = cows.map(animal).filter(({ MobilityScores }) => MobilityScores)
  const parts = partsOf(report, build, taskOf(cows.map((cow) => entry(type, cow))), texts)
  return Object.fromEntries(parts.map(({ title, above = [], tables: [table] = [] }) => {
    const charts = above.flatMap((one) => (one.kind === 'charts' ? one.charts.map(({ drawing }) => drawing.categories!.join('|')) : []))
    // Hidden columns and the grouping column are skipped; the latter's value is already the
    // heading of its rows.
    const columns = (table?.columns ?? []).filter(({ key, hidden }) => !hidden && key !== table!.groupBy)
    const lines = table
      ? arrange(table.rows, table.columns, table).map((line) => line.heading ?? columns.map((column) => cellText(column, line.row!)).join('|'))
      : []
    return [title, [...charts, ...(table ? [columns.map(({ label }) => label).join('|')] : []), ...lines]]
  }))
}

test('a visit offers one report, on the scale on which it was scored', () => {
  session.myAccessibleSolutions = [solutions.InternationalMobility]
  const offered = (...types: number[]) =>
    ReportMenuItems(taskOf(types.map((type) => entry(type, { ID: 'UK 1', Score: '2' })))).map(({ form: { report }, count }) => `${report.route} ${count}`)
  // With nothing scored, the practice's module decides the report. Once there are scores their own
  // scale does, so standard scores get the standard report although only the international module
  // is accessible.
  expect([offered(), offered(Mobility), offered(InternationalMobility)]).toEqual([
    ['#InternationalMobilityReport 0'],
    ['#MobilityReport 1'],
    ['#InternationalMobilityReport 1'],
  ])
})

// On the standard scale, "repeat" goes 3, 0, 2 and is lame again; her score of 20 March lies after
// the visit and is ignored. The 3 of "new" is from 2 November, the sixth latest day, and the
// history reaches back five, so she is newly lame. "yesterday" has the visit's own score in her
// past too; it must not count as an earlier one, or her 1 followed by 2 would look chronic.
test.each<[string, Report, number, Cow[], object]>([
  ['standard', mobility.report!, Mobility, [
    {
      ID: 'repeat',
      Score: '2',
      Group: 'Pen 10',
      LH: true,
      RF: true,
      CommentIDs: ['c1'],
      CommentNote: 'slow',
      past: { '2027-03-20': '3', '2027-02-01': '0', '2027-01-04': '3' },
    },
    { ID: 'new', Score: '3', Group: 'Pen 2', Comments: 'as before', CommentIDs: ['c1'], past: { '2026-11-02': '3' } },
    { ID: 'sound', Score: '1', Group: 'Pen 2', past: {} },
    { ID: 'typed', Score: '2' },
    { ID: 'yesterday', Score: '2', EventDate: '2027-03-09T00:00:00.0000000', past: { '2027-03-09': '2', '2027-02-01': '1', '2026-12-01': '0' } },
  ], {
    Overview: [
      'Weiterhin gesund - 20.00% (1)|Erholt - 0% (0)|Neu lahm - 40.00% (2)|Wieder lahm - 20.00% (1)|Chronisch - 0% (0)|Unbekannt - 20.00% (1)',
      'Note 0 - 0% (0)|Note 1 - 20.00% (1)|Note 2 - 60.00% (3)|Note 3 - 20.00% (1)',
    ],
    GroupScores: [
      'Note 0|Note 1|Note 2|Note 3',
      'Gruppe|Note 0|Note 1|Note 2|Note 3',
      'Pen 2|0% (0)|50.00% (1)|0% (0)|50.00% (1)',
      'Pen 10|0% (0)|0% (0)|100.00% (1)|0% (0)',
      '–|0% (0)|0% (0)|100.00% (2)|0% (0)',
    ],
    CurrentScores: [
      'Stallnummer|Ohrmarkennummer|Beine|Note|Bemerkungen|Datum',
      'Pen 2',
      '|new||3|as before|10/03/2027',
      '|sound||1||10/03/2027',
      'Pen 10',
      '|repeat|VR, HL|2|Long claws, slow|10/03/2027',
      '',
      '|typed||2||10/03/2027',
      '|yesterday||2||09/03/2027',
    ],
    HistoricScores: [
      'Stallnummer|Ohrmarkennummer|10/03/27|09/03/27|01/02/27|04/01/27|01/12/26',
      'Neu lahm',
      '|new|3||||',
      '|yesterday|2||1||0',
      'Wieder lahm',
      '|repeat|2||0|3|',
      'Weiterhin gesund',
      '|sound|1||||',
    ],
  }],
  ['international', internationalMobility.report!, InternationalMobility, [
    { ID: 'repeat', Score: '3', past: { '2027-02-01': '1', '2026-12-01': '4', '2026-11-02': '5' } },
    { ID: 'sound', Score: '1', past: { '2027-02-01': '1', '2027-01-04': '5' } },
    { ID: 'chronic', Score: '5', past: { '2027-01-04': '2' } },
    { ID: 'typed', Score: '2' },
  ], {
    Overview: [
      'Weiterhin gesund - 25.00% (1)|Wieder lahm - 25.00% (1)|Neu lahm - 0% (0)|Chronisch - 25.00% (1)|Erholt - 0% (0)',
      'Note 1 - 25.00% (1)|Note 2 - 25.00% (1)|Note 3 - 25.00% (1)|Note 4 - 0% (0)|Note 5 - 25.00% (1)',
    ],
    CurrentScores: [
      'Stallnummer|Ohrmarkennummer|Beine|Note|Bemerkungen|Datum',
      '|chronic||5||10/03/2027',
      '|repeat||3||10/03/2027',
      '|typed||2||10/03/2027',
      '|sound||1||10/03/2027',
    ],
    HistoricScores: [
      'Stallnummer|Ohrmarkennummer|10/03/27|01/02/27|04/01/27|01/12/26|02/11/26',
      'Chronisch',
      '|chronic|5||2||',
      'Wieder lahm',
      '|repeat|3|1||4|',
      'Weiterhin gesund',
      '|sound|1|1|||',
    ],
  }],
])('%s scores', async (_, report, type, cows, expected) => {
  // Pen 2 comes before Pen 10, so groups sort by number, and cows without a group come last;
  // inside a group the higher scores come first. With no groups at all, as in the international
  // case, the part on groups is absent. A typed comment takes the place of the chosen ones, while
  // a note is added to them.
  expect(await tables(report, type, cows, await textsOf('de'))).toEqual(expected)
})

test('a cow is judged by the days of her own farm, and counts once', async () => {
  // These four days and the visit fill the five days of farm f1. Counted across both farms, 4
  // January would be the sixth day, and the cow of the other farm would lose her earlier 3 and no
  // longer be chronic.
  const often = { '2027-02-01': '0', '2027-02-08': '0', '2027-02-15': '0', '2027-02-22': '0' }
  const { Overview, GroupScores, HistoricScores } = await tables(mobility.report!, Mobility, [
    { ID: 'here', Score: '0', Group: 'A', farm: 'f1', past: often },
    { ID: 'there', Score: '2', Group: 'B', farm: 'F2', past: { '2027-01-04': '3' } },
    { ID: 'here', Score: '1', Group: 'A', farm: 'f1' },
  ], res)
  expect(Overview![0]).toContain('Stayed Sound - 50.00% (1)|Recovered - 0% (0)|New Lame - 0% (0)|Repeat Lame - 0% (0)|Chronic - 50.00% (1)')
  // The first two lines, chart categories and column labels, are skipped. Group A holds one cow
  // with score 1, so of her two entries the later one counts.
  expect(GroupScores!.slice(2)).toEqual(['A|0% (0)|100.00% (1)|0% (0)|0% (0)', 'B|0% (0)|0% (0)|100.00% (1)|0% (0)'])
  expect(HistoricScores!.at(-4)).toBe('|there|2|||||3')
})
