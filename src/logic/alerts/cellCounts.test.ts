/*
 * Puts six cows through the sorting by threshold and compares what comes out as bars, as tables on
 * screen and as sections of the client's document. Two shorter tests cover where the threshold is
 * taken from and what a herd without cows shows. The English texts are loaded once before, as the
 * expected titles are in that language; the document gets German ones of its own.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { _setRes, res, textsOf } from '@/core/texts'
import type { CellCounts } from '@/data/contract/alerts'
import { AlertModel } from '@/models/alerts/AlertModel'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { cellText } from '@/ui/tableRows'
import type { ReportPart } from '../reports/report'
import { cellCountDocument, countsFrom, partsOfCounts, type CountedCow } from './cellCounts'

// Only browsers draw.
vi.mock('@/ui/chart', async (original) => ({ ...(await original<object>()), chartPicture: async () => '' }))

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

const cow = (number: number, LastResult: number | null, PreviousResult: number | null): CountedCow => ({
  ID: `C${number}`,
  ManagementID: String(number),
  AnimalID: `UK 1 ${number}`,
  MilkID: ` 00 ${number}`,
  LastDate: '2027-03-01T00:00:00',
  LastResult,
  PreviousDate: PreviousResult === null ? null : '2027-02-01T00:00:00',
  PreviousResult,
  LastDryOffDate: null,
})

/**
 * At a threshold of 240, cow 9 reaches it exactly with its last count and cow 4 with its previous
 * one. Both counts are high, which makes 9 chronic and 4 cured. Cow 6 has no previous count, which
 * isn't high, so it is clear.
 */
const counts: CellCounts = {
  Threshold: 240,
  ICSCCs: [cow(10, 310, 90), cow(2, 265, 480), cow(9, 240, 700), cow(4, 120, 240), cow(5, 60, 75), cow(6, 35, null)],
}

const bars = (parts: readonly ReportPart[]) =>
  parts.flatMap(({ above = [] }) => above).flatMap((one) => (one.kind === 'charts' ? one.charts : [])).map(({ title, drawing: { categories, series } }) => [
    title,
    categories,
    series[0]!.values,
  ])

test('bars, tables and the client’s copy tell the same of each cow, also at the threshold and after a single recording', async () => {
  // The callback has to be there: without one, the cases that have no note, Cured and
  // FreeOfInfection, are left out, as in the client's copy below.
  const parts = partsOfCounts(counts, res, () => {})
  expect(bars(parts)).toEqual([[
    'ICSCC Results For Animals Tested On 01/03/2027 Against Previous Recording Threshold : 240)',
    ['Chronic (2)', 'New infection (1)', 'Cured (1)', 'Clear (2)'],
    [2, 1, 1, 2],
  ]])
  const cowsIn = ({ title, tables = [] }: ReportPart) => [title, ...tables.flatMap(({ rows, columns }) => rows.map((row) => cellText(columns[0]!, row)))]
  expect(parts.map(cowsIn)).toEqual([
    ['Overview'],
    ['NewCases', '10'],
    ['PotentialChronicCases', '2', '9'],
    ['Cured', '4'],
    ['FreeOfInfection', '5', '6'],
  ])

  const about = { client: null, date: '2027-03-02T00:00:00', ref: 'A', task: null }
  const inputs = { about, texts: await textsOf('de'), locale: 'de', notes: 'Bitte trockenstellen', subject: 'Zellzahlen' }
  const sections = await cellCountDocument(new AlertModel(), counts).sections(inputs)
  const inWords = sections.flatMap((section): string[] => {
    if (section.kind === 'heading' || section.kind === 'text') return [section.text]
    if (section.kind !== 'table') return [section.kind]
    return [section.title!, ...section.lines.flatMap((line) => (line.heading === undefined ? line.cells.map(({ text }) => text).join('|') : []))]
  })
  // Spaces in AnimalID become non-breaking and those in MilkID go: ' 00 10' turns into 0010. Each
  // row ends in a bar because LastDryOffDate is null.
  expect(inWords).toEqual([
    'Zellzahlen',
    'Bitte trockenstellen',
    'Geprüfte Tiere (insgesamt: 6)',
    'picture',
    'Neue Fälle',
    '10|UK\u00a01\u00a010|0010|01/03/2027|310|01/02/2027|90|',
    'Möglicherweise chronische Fälle',
    '2|UK\u00a01\u00a02|002|01/03/2027|265|01/02/2027|480|',
    '9|UK\u00a01\u00a09|009|01/03/2027|240|01/02/2027|700|',
  ])
})

// Number makes 240 of '240', 0 of null and NaN of what is missing. Neither of the last two is
// above 0, so the next source counts.
test.each([
  ['the practice’s', { Threshold: '240' as never }, { SCC_Threshold: 150 }, 240],
  ['the client’s, where the practice has none', { Threshold: null as never }, { SCC_Threshold: 150 }, 150],
  ['the usual one of a client whom nobody knows', {}, null, 200],
])('the threshold is %s', (_, data, client, threshold) => {
  expect(countsFrom({ ...data, ICSCCs: [] }, client)).toEqual({ Threshold: threshold, ICSCCs: [] })
})

// The arrays must be equally long, so the cases without rows may leave no part behind.
test('an alert without cows says so', () => {
  expect(partsOfCounts({ Threshold: 240, ICSCCs: [] }, res)).toMatchObject([{ above: [{ text: 'Animals Tested (Total: 0)' }, { text: 'ICSCC Results' }] }])
})
