/*
 * Checks the charts and tables of the transition and body condition reports. Each test enters
 * records of several form types, puts what the practice knows into animalsLookup where it matters,
 * and lets partsFor build the parts from both. The helpers spots and average then reduce a chart
 * to plain numbers. Dates are counted back from a fixed today, which is why the clock is set
 * before each test. Three forms are imported for their side effects alone, and records of these
 * forms are read as well.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { _setRes, res, textsOf, type Texts } from '@/core/texts'
import { partsOf, rowsIn, type Report, type ReportChart } from '@/logic/reports/report'
import { animalsLookup, type Animal } from '@/models/clients/animals'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import type { Point } from '@/ui/chart'
import { arrange, cellText, totalsOf } from '@/ui/tableRows'
import { bodyCondition } from '../entries/bodyCondition/bodyCondition'
import '../entries/breedingEvents/breedingEvents'
import '../entries/herdVisit/herdVisit'
import '../entries/scanning/scanning'
import { transition } from '../entries/transition/transition'

const { BCS, Fertility, HeatService, TCM, VetTech } = DataEntryFormTypes
const on = (day: string): string => `${day}T00:00:00.0000000`
/**
 * Month 3 is April, and a day of zero or less rolls back into earlier months: ago(12) is day -2,
 * which is 29 March 2027. UTC on both sides keeps the date from shifting with the time zone.
 */
const ago = (days: number): string => on(new Date(Date.UTC(2027, 3, 10 - days)).toISOString().slice(0, 10))

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})
beforeEach(() => {
  // Noon of the day that ago(0) gives; the two dates have to move together. The lookup below is
  // shared, so without the reset one test's herd would reach the next.
  vi.setSystemTime('2027-04-10T12:00:00')
  animalsLookup.value = []
})

type Entered = [type: number, payload: { ID: string } & Record<string, unknown>]

const taskOf = (entered: readonly Entered[]): Task => Object.assign(new Task(), {
  DataEntries: entered.map(([type, payload]) => dataEntry(type, {
    UID: '',
    ID: '',
    // The defaults come first, so a payload can replace each of them. A value of undefined
    // replaces too and then vanishes in the JSON, which is how a test leaves a field out.
    toPayload: () =>
      JSON.stringify({
        UID: `uid-${payload.ID}`,
        ManagementID: '',
        EventDate: ago(0),
        CalvedDate: '',
        DryDate: '',
        CalvingDates: [],
        DryDates: [],
        ServiceDates: [],
        Comments: '',
        Stage: 'Fresh Calved',
        BCS: null,
        SampleType: null,
        ...payload,
      }),
  })),
})

/** What the practice knows: when the cow calved, and her scores by how many days ago they were. */
const known = (ID: string, calved: number, scores: Record<number, number>) =>
  ({
    ID: `UID-${ID}`,
    AnimalID: ID,
    BCSStats: { Calved: ago(calved), DryOff: null, Scores: Object.entries(scores).map(([days, Score]) => ({ Date: ago(Number(days)), Score })) },
  }) as unknown as Animal

async function partsFor({ report }: { report?: Report }, entered: readonly Entered[], texts: Texts = res) {
  const parts = partsOf(report!, (await report!.load()).parts, taskOf(entered), texts)
  const part = (title: string) => parts.find((one) => one.title === title)
  const charts = (title: string) => (part(title)?.above ?? []).flatMap((one) => (one.kind === 'charts' ? one.charts : []))
  return { part, charts }
}

/**
 * The first series holds the dots: x, score and the number of records behind each. Sorting by x
 * frees the expectations from the order in which the chart lists them.
 */
const spots = ({ drawing: { series: [scores] } }: ReportChart) =>
  scores!.points!.map(({ x, y, of }) => [x, y, of!.length]).sort((one, other) => one[0]! - other[0]!)
/**
 * The second series is the line of averages, rounded so that 10 / 3 compares as 3.33.
 */
const average = ({ drawing: { series: [, line] } }: ReportChart) => line!.points!.map(({ x, y }) => [x, Number(y.toFixed(2))])

// Four of the nine records have no usable test: 3 lacks the reading, 4 the threshold, 8 the result
// and 9 the sample, so 4 / 9 = 44.44%. A reading equal to the threshold is positive, and the
// number 0 is a reading, unlike an empty text.
test('a test without its reading or its threshold counts as none', async () => {
  const blood = (ID: string, Threshold: string, BHBA: unknown): Entered => [TCM, { ID, SampleType: 'Blood', Threshold, BHBA }]
  const milk = (ID: string, Result: string): Entered => [TCM, { ID, SampleType: 'Milk', Result }]
  const { part, charts } = await partsFor(transition, [
    blood('1', '1.2', '1.2'),
    blood('2', '1.2', '1.1'),
    blood('3', '1.2', ''),
    blood('4', '', '1.4'),
    blood('5', '1.2', 0),
    milk('6', '200'),
    milk('7', '100'),
    milk('8', ''),
    [TCM, { ID: '9', BCS: '2.50' }],
  ])
  const signs = (title: string) => {
    const { rows, columns } = part(title)!.tables![0]!
    return rows.map((row) => cellText(columns.find(({ key }) => key === 'Sign')!, row))
  }
  expect([signs('BloodKetoneResults'), signs('MilkKetoTestResults')]).toEqual([['+', '-', '', '', '-'], ['+', '-', '']])
  expect(charts('Overview')[1]!.drawing.categories).toEqual(['Not tested - 44.44%', 'Positive - 22.22%', 'Negative - 33.33%'])
})

// Cow 1 dried off 70 days ago and calved 10 days ago: a dry period of 60 days, now over. Cow 2
// dried off after her last calving, so she counts 20 days dry and no days calved. Preventions are
// listed by date, not as entered.
test('the overview shows equal scores as one, the dry period, and how often each disease was seen', async () => {
  const { part, charts } = await partsFor(transition, [
    [TCM, { ID: '1', BCS: '2.50', Twins: true, CalvedDate: ago(10), DryDate: ago(70) }],
    [TCM, { ID: '2', BCS: '2.5', Twins: true, Mastitis: true, CalvedDate: ago(300), DryDate: ago(20) }],
    [TCM, { ID: '3', DryDate: ago(60), Preventions: [{ Name: 'Bolus', Date: ago(1) }, { Name: 'Drench', Date: ago(5) }] }],
  ])
  expect([charts('Overview')[0]!.title, charts('Overview')[0]!.drawing.categories]).toEqual(['Body Condition Scores (3 animals)', [
    '2.50 - 66.67%',
    'Not scored - 33.33%',
  ]])
  const cells = (keys: string[]) => {
    const { rows, columns } = part('AnimalOverview')!.tables![0]!
    return rows.map((row) => keys.map((key) => cellText(columns.find((column) => column.key === key)!, row)).join('|'))
  }
  expect(cells(['DaysDry', 'DaysCalved', 'DryPeriod', 'Preventions'])).toEqual(['|10|60|', '20|||', '60|||05/04/2027 - Drench, 09/04/2027 - Bolus'])
  const { rows, columns } = part('DiagnosesOverview')!.tables![0]!
  // Number(total) drops the columns whose total is empty or zero, so what is left names each
  // disease that was seen.
  const totals = totalsOf(rows, columns)!.flatMap((total, index) => (Number(total) ? `${columns[index]!.under} ${columns[index]!.label} ${total}` : []))
  expect(totals).toEqual(['Calving Twins 2', 'Immune suppression Mastitis 1'])
})

// Cows 4 and 5 share day and score and become one dot of two. 'thin' is no number, and cow 7 comes
// from a BCS form, so neither is drawn. Days 5 and 9 fall into the window at 0: (4.00 + 3.50) / 2
// = 3.75. Days 12 and 30 have dots but no average.
test('the visit’s graph tells its scores around calving, with an average of each window that has some', async () => {
  const scored = (ID: string, calved: number, score: string): Entered => [TCM, { ID, BCS: score, CalvedDate: ago(calved) }]
  const { charts } = await partsFor(transition, [
    scored('1', 5, '4.00'),
    scored('2', 9, '3.50'),
    scored('3', 30, '2.00'),
    scored('4', 12, '2.75'),
    scored('5', 12, '2.75'),
    scored('6', 12, 'thin'),
    [BCS, { ID: '7', Score: '1.00', CalvedDate: ago(5) }],
  ])
  const [chart] = charts('BodyConditionScores') as [ReportChart]
  expect([spots(chart), average(chart)]).toEqual([[[5, 4, 1], [9, 3.5, 1], [12, 2.75, 2], [30, 2, 1]], [[0, 3.75]]])
  const spot = chart.drawing.series[0]!.points!.find(({ x }) => x === 12)!
  expect(chart.drawing.story!(spot, chart.drawing.series[0]!).map(({ title, lines }) => [title, ...lines.flat()])).toEqual(
    ['4', '5'].map((ID) => [ID, '29/03/2027', 'Calving', '10/04/2027', 'BCS: 2.75']),
  )
})

test('the visit’s graph has the scores of a herd visit, too, where that notes a calving', async () => {
  const visited = (ID: string, more: object): Entered => [VetTech, {
    ID,
    Stage: undefined,
    Animal: { UID: ID, ID, ManagementID: '' },
    VetTechBCS: [{ Score: '3' }],
    ...more,
  }]
  // Cow 3 has a score but no calving to count her days from, so she gets no dot.
  const { charts } = await partsFor(transition, [
    [TCM, { ID: '1', BCS: '2.00', CalvedDate: ago(9) }],
    visited('2', { CalvingDate: [{ CalveDate: ago(4) }] }),
    visited('3', {}),
  ])
  expect(spots(charts('BodyConditionScores')[0]!)).toEqual([[4, 3, 1], [9, 2, 1]])
})

// A score stands at its days after calving: 'fresh' calved 20 days ago and was scored 15 days ago,
// so her dot is at 5. 'late' (120 - 115 = 5) and 'again' (200 - 190 = 10) get no dots but count in
// the averages: (3 + 4 + 3) / 3 = 3.33 at 0. The 3.5 of 'fresh', from 200 days before her calving,
// counts at -90.
test('the herd’s graph draws a cow whole or not at all, with her last score of this visit', async () => {
  animalsLookup.value = [known('fresh', 20, { 15: 3, 220: 3.5 }), known('late', 120, { 115: 4, 60: 2 }), known('again', 200, { 190: 3 })]
  const historic = async (...entered: Entered[]) => {
    // The extra record has no score; it keeps the task from being empty when nothing else is
    // entered.
    const { charts } = await partsFor(transition, [...entered, [TCM, { ID: 'other' }]])
    const [chart] = charts('HistoricBodyConditionScores') as [ReportChart]
    return chart
  }
  const scanned: Entered = [Fertility, { ID: 'fresh', BCS: '2.25', CalvedDate: ago(20) }]
  const monitored: Entered = [TCM, { ID: 'fresh', BCS: '3.25', CalvedDate: ago(20) }]
  const before = await historic()
  expect([spots(before), average(before)], 'the averages count the others too').toEqual([[[5, 3, 1]], [[-90, 3.5], [0, 3.33], [60, 2]]])
  expect(spots(await historic(scanned, monitored))).toEqual([[5, 3, 1], [20, 3.25, 1]])
  // A later record without a score does not wipe the earlier one, so the 2.25 of the scan stays.
  expect(spots(await historic(scanned, [TCM, { ID: 'fresh' }]))).toEqual([[5, 3, 1], [20, 2.25, 1]])
  expect(spots(await historic([BCS, { ID: 'again', Score: '2.00', CalvedDate: ago(3) }])), 'from the calving that the form knows').toEqual([
    [3, 2, 1],
    [5, 3, 1],
  ])
  // The practice has sent the visit's scores back, and the last one was corrected since.
  animalsLookup.value = [known('fresh', 20, { 0: 2.25, 15: 3 })]
  expect(spots(await historic(scanned, monitored))).toEqual([[5, 3, 1], [20, 3.25, 1]])

  // A and B share one UID and are still two cows: the dot at 7 has two records behind it.
  const strangers = await historic(
    ...['A', 'B'].map((ID): Entered => [TCM, { ID, UID: '00000000-0000-0000-0000-000000000000', BCS: '2.00', CalvedDate: ago(7) }]),
  )
  // The dot is made by hand with one cow behind it. Her path runs through her scores at 5 and 20,
  // and her lines are the calving and these two scores.
  const { path, lines } = strangers.drawing.story!(
    { x: 5, y: 3, of: [strangers.drawing.series[0]!.points!.find(({ x }) => x === 5)!.of![0]!] },
    strangers.drawing.series[0]!,
  )[0]!
  expect([spots(strangers), path!.map(({ x }) => x), lines.length]).toEqual([[[5, 3, 1], [7, 2, 2], [20, 2.25, 1]], [5, 20], 3])
})

// The rows found are from the English screen, while the chart is made by the German table. The dot
// shows cow 2 alone, but the average stays (2.00 + 3.00) / 2 = 2.5; 'thin' counts in neither.
// 'Fresh Calved' stands at x = 4, and words[3] is the fourth word.
test('a search in the score report leaves the average of all, in the document’s language too', async () => {
  const scored = (ID: string, Score: string): Entered => [BCS, { ID, Score }]
  const entered = [scored('1', '2.00'), scored('2', '3.00'), scored('3', 'thin')]
  const { part } = await partsFor(bodyCondition, entered, await textsOf('de'))
  const table = part('AnimalOverview')!.tables![0]!
  // Rows of the screen: the document reads its own.
  const screen = (await partsFor(bodyCondition, entered)).part('AnimalOverview')!.tables![0]!
  const found = rowsIn(arrange(screen.rows, screen.columns, {})).filter((row) => (row as { ID: string }).ID === '2')
  const [chart] = table.charts!(found) as [ReportChart]
  expect([spots(chart), average(chart), chart.drawing.x!.words![3]]).toEqual([[[4, 3, 1]], [[4, 2.5]], 'Frisch gekalbt'])
  expect(chart.drawing.series[0]!.points!.flatMap(({ of }: Point) => of)).toEqual(found)
})

// Cow 2 has an empty score and gets no row. Cow 1 is placed by the calving in her entry, not by
// the default stage that taskOf adds. Her story runs from the oldest event on: both calvings stay,
// 70 and 60 days ago, and today's 2.75 takes the place of the 4 that the practice has for the same
// day.
test('an older entry of breeding events tells its cow’s score, and whoever taps a cow reads her earlier ones', async () => {
  const FertilityStats = null
  animalsLookup.value = [{ ...known('1', 60, { 0: 4, 30: 3.5, 200: 3 }), FertilityStats } as Animal]
  const { part } = await partsFor(bodyCondition, [
    [HeatService, { ID: '1', BCS: '2.75', Comment: 'thin', Data: [{ Type: 'Calving', Date: ago(70) }] }],
    [HeatService, { ID: '2', BCS: '', Data: [] }],
    [BCS, { ID: '3', Score: '2.00' }],
    [BCS, { ID: '3', Score: '3.00' }],
  ])
  const { rows, charts } = part('AnimalOverview')!.tables![0]!
  expect(rows.map((row) => (row as { Score: string }).Score)).toEqual(['2.75', '2.00', '3.00'])
  const [{ drawing }] = charts!(rows) as [ReportChart]
  // 70 days after calving she is at her peak. Of the cow that was scored twice, the last score counts.
  expect(drawing.series[1]!.points).toEqual([{ x: 4, y: 3 }, { x: 5, y: 2.75 }])
  const spot = drawing.series[0]!.points!.find(({ y }) => y === 2.75)!
  expect(drawing.story!(spot, drawing.series[0]!)[0]!.lines.map(([, event]) => event)).toEqual(['BCS: 3.00', 'Calving', 'Calving', 'BCS: 3.50', 'BCS: 2.75'])
})
