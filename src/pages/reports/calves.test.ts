/*
 * Checks the reports on calves and on weights, from recorded entries to rows, shares, legends and
 * chart points. Records are filled in through the real models or as plain payloads, then go
 * through report(), which builds a task and the parts of the form's report; small readers take
 * from those parts what a test compares. The animals lookup is shared state that reports also
 * read, so it is rebuilt before each test. Animals are born on 1 March and mostly seen on 10 May,
 * at 70 days.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { _setRes, res } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { reportingForms } from '@/logic/entries/forms'
import { partsOf, type ReportPart } from '@/logic/reports/report'
import { _getAnimal, emptyLookup, updateLookup } from '@/models/clients/animals'
import { CalfHealth } from '@/models/entries/calves/calfHealth'
import { CalfWatch } from '@/models/entries/calves/calfWatch'
import { BF_CALVING } from '@/models/entries/breeding/calving'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes as types } from '@/static/forms'
import { cellText, type Column } from '@/ui/tableRows'
import { blankAnimal } from '../../../practice/demo/herds'
import '../entries/calfHealth/calfHealth'
import '../entries/calfWatch/calfWatch'
import '../entries/heightsWeights/heightsWeights'
import '../entries/diagnosisTreatments/diagnosisTreatments'

const on = (day: string): string => `2027-${day}T00:00:00.0000000`

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // The stage is stored as A1, while the weighing test refers to it as a1 and under another name.
  // Its rows still say Weaning, so the match ignores case and the library's name wins.
  mapLibrary(staticData.HW_Stages, [{ ID: 'A1', Name: 'Weaning' }])
})

beforeEach(() => {
  emptyLookup()
  // Cloning gives each animal its own nested objects, so a change to one can't reach blankAnimal
  // or the other two. Refilling matters because the last test gives animal 1 a history of weights.
  updateLookup(['1', '2', '3'].map((ID) => structuredClone<AnimalRecord>({ ...blankAnimal, ID, AnimalID: `UK ${ID}`, ManagementID: ID, DOB: on('03-01') })))
})

/**
 * The form has to be registered before it can be found by its type, which is what the entry pages
 * imported for their effects are needed for. The report's parts are loaded on demand, hence the
 * await before partsOf.
 */
async function report(type: number, entries: readonly { type: number; payload: object }[]): Promise<ReportPart[]> {
  const form = reportingForms().find((one) => one.type === type)!
  const DataEntries = entries.map((entry) => dataEntry(entry.type, { UID: '', ID: '', toPayload: () => JSON.stringify(entry.payload) }))
  return partsOf(form.report, (await form.report.load()).parts, Object.assign(new Task(), { DataEntries }), res)
}

/** The filled cells of each row, by their columns. */
const rowsOf = ([part]: readonly ReportPart[]) =>
  part!.tables!.flatMap(({ rows, columns }) =>
    rows.map((row) =>
      Object.fromEntries((columns as readonly Column<object>[]).map((column) => [column.key, cellText(column, row)]).filter(([, text]) => text))
    )
  )
/**
 * Looks at the first part only and skips what is not of the kind 'shares'; place counts among the
 * shares alone, from 0.
 */
const sharesOf = ([part]: readonly ReportPart[], place: number) =>
  part!.above!.flatMap((one) => (one.kind === 'shares' ? [one.parts.map(({ text }) => text)] : []))[place]
/**
 * Gives the title of the first chart, followed by its categories; a drawing without categories
 * leaves just the title.
 */
const legendOf = ([part]: readonly ReportPart[]) =>
  part!.above!.flatMap((one) => (one.kind === 'charts' ? one.charts : [])).map(({ title, drawing }) => [title, ...(drawing.categories ?? [])])[0]

function begun<Form extends CalfHealth | CalfWatch>(record: Form, ID: string): Form {
  record.moveTo(on('05-10'))
  record.addAnimal(_getAnimal(ID))
  return record
}

// Growth is (82 - 40) / 70 days = 0.60 kg a day. The sold calf shows its scour but not the reason
// given for its disposal. The blank record gets no row, and neither does the dam: her stillborn
// calf gets one instead, with the calving's day as its day of birth, while her healthy calf gets
// none.
test('tells how calves have grown, what ailed them, and which were born dead', async () => {
  const [weighed, blank, dam] = ['1', '2', '3'].map((ID) => begun(new CalfHealth(), ID)) as [CalfHealth, CalfHealth, CalfHealth]
  weighed.HW.BirthWeight = '40'
  weighed.HW.NewWeighings[0]!.Weight = '82'
  Object.assign(weighed.ZST, { Result: '12' })
  Object.assign(weighed.DEATHS, { Method: 'Sold', Reason: 'Pneumonia', DateOut: on('05-10') })
  weighed.TREATMENT.Date = on('05-08')
  weighed.TREATMENT.Diagnosis = { ID: '389', Name: 'Scour' }
  dam.CALVINGS = [{ CalfHealth: 'Born dead / still born', CalfID: '77' }, { CalfHealth: 'Healthy' }].map((calving) =>
    new BF_CALVING({ ...calving, Date: on('05-09') }).tell(dam)
  )
  const parts = await report(
    types.CalfHealth,
    [weighed, blank, dam].map((record) => ({ type: types.CalfHealth, payload: JSON.parse(record.toPayload()) as object })),
  )

  expect(parts.map(({ title }) => title)).toEqual(['Overview'])
  expect(rowsOf(parts)).toEqual([
    {
      ManagementID: '1',
      ID: 'UK\u00a01',
      DOB: '01/03/2027',
      Age: '70',
      Early: '40',
      Late: '82',
      DLWG: '0.60',
      Weights: '40, 82',
      ZST: '12',
      Diagnoses: '08/05/2027: Scour',
    },
    { ManagementID: '77', Dam: 'UK 3', DOB: '09/05/2027', Diagnoses: 'Stillborn' },
  ])
  // Shares are taken of the three records, not of the two rows, so the blank calf and the dam both
  // count among those without a figure.
  expect(sharesOf(parts, 1)).toEqual(['0% (0)', '33.3% (1)', '0% (0)', '66.7% (2)'])
  expect(legendOf(parts)).toEqual([
    'Daily Live Weight Gain (Average: 0.60kg/day)',
    'Excellent (>0.8kg/day) - 0% (0)',
    'Fair (0.6-0.8kg/day) - 33.33% (1)',
    'Poor (<0.6kg/day) - 0% (0)',
    'Not Collected - 66.67% (2)',
  ])

  // A blood test alone brings the calf's day of birth from the herd's list.
  blank.PROTEIN.Result = '6'
  // The payloads of the first report were taken before this change, so only the report below sees
  // it. The colostrum result also adds a second part, which the first report lacked.
  Object.assign(blank.COLOSTRUM, { Result: '85', PurposeID: 'P' })
  const tested = await report(types.CalfHealth, [{ type: types.CalfHealth, payload: JSON.parse(blank.toPayload()) as object }])
  expect([tested.map(({ title }) => title), rowsOf(tested)]).toEqual([
    ['Overview', 'Colostrum'],
    [{ ManagementID: '2', ID: 'UK\u00a02', DOB: '01/03/2027', Age: '70', Protein: '6', Colostrum: '85' }],
  ])
})

test('what a cow has gained as a calf is no gain of the calves, and a weight of the third week none of the ninth', async () => {
  // What is passed as more is spread last, so it can replace the day of the record as well as add
  // calvings.
  const calf = (ID: string, DLWG: string, more: object = {}) => ({
    type: types.CalfWatch,
    payload: { ...JSON.parse(begun(new CalfWatch(), ID).toPayload()) as object, First: 40, Last: 55, DLWG, ...more },
  })
  const parts = await report(types.CalfWatch, [
    calf('1', '0.90'),
    calf('2', '0.70', { EventDate: on('03-17') }),
    calf('3', '0.50', { CALVINGS: [{ CalfHealth: 'Healthy' }] }),
  ])
  // The average is (0.90 + 0.70) / 2 = 0.80. With the cow's 0.50 it would be 0.70; she counts as
  // not collected, neither as poor nor towards the average.
  expect(legendOf(parts)).toEqual([
    'Daily Live Weight Gain (Average: 0.80kg/day)',
    'Excellent (>0.8kg/day) - 33.33% (1)',
    'Fair (0.6-0.8kg/day) - 33.33% (1)',
    'Poor (<0.6kg/day) - 0% (0)',
    'Not Collected - 33.33% (1)',
  ])
  // On 17 March the second calf is 16 days old, so its last weight is left out, though its daily
  // gain still counts above. The cow has no row.
  expect(rowsOf(parts).map(({ ID, First, Last }) => [ID, First, Last])).toEqual([['UK\u00a01', '40', '55'], ['UK\u00a02', '40', undefined]])
})

// Unlike the calf health report, this one keeps a row for a blank record. The disease columns hold
// the day of death: the first calf was treated for scour on 2 May but died of pneumonia on 10 May,
// so only pneumonia is dated. A reason without a method of disposal fills nothing.
test('lists every calf of calf watch, with the disease of which it died', async () => {
  const [ill, blank, tested] = ['1', '2', '3'].map((ID) => begun(new CalfWatch(), ID)) as [CalfWatch, CalfWatch, CalfWatch]
  Object.assign(ill.TREATMENT, { Date: on('05-02'), Reason: 'Scour' })
  Object.assign(ill.DEATHS, { Method: 'Dead', DateOut: on('05-10'), Reason: 'Pneumonia' })
  tested.ZST.Result = '25'
  // Left from a disposal that was taken back.
  tested.DEATHS.Reason = 'Scour'
  const parts = await report(
    types.CalfWatch,
    [ill, blank, tested].map((record) => ({ type: types.CalfWatch, payload: JSON.parse(record.toPayload()) as object })),
  )
  expect(rowsOf(parts).map(({ ManagementID, Pneumonia, Scour, ZST }) => [ManagementID, Pneumonia, Scour, ZST])).toEqual([
    ['1', '10/05/2027', undefined, undefined],
    ['2', undefined, undefined, undefined],
    ['3', undefined, undefined, '25'],
  ])
  expect(sharesOf(parts, 1)).toEqual(['33.33% (1)', '0% (0)', '0% (0)', '66.67% (2)'])
})

test('weighs animals of all forms against age and stage, each weighing once', async () => {
  const weighing = { WeighDate: on('05-10'), Weight: 82, Height: null, Stage: '', Note: '', Source: '' }
  // The history already holds the 82 of 10 May that is measured again below, so the two must merge
  // into one point.
  updateLookup([{ ..._getAnimal('1')!, HeightWeights: [{ ...weighing, WeighDate: on('03-01'), Weight: 40 }, weighing] }])
  const measured = (ID: string, Weight: string) => ({
    type: types.HeightsWeights,
    payload: {
      UID: ID,
      ID: `UK ${ID}`,
      ManagementID: ID,
      EventDate: on('05-10'),
      DOB: on('03-01'),
      Height: '',
      Weight,
      Stage: 'Absetzen',
      StageId: 'a1',
      Notes: '',
    },
  })
  const treated = (Weight: string | null) => ({
    type: types.DiagnosisTreatments,
    payload: { UID: '3', ID: 'UK 3', ManagementID: '3', EventDate: on('05-10'), Weight },
  })
  const parts = await report(types.HeightsWeights, [measured('2', '90'), treated('480'), measured('1', '82'), treated('0'), treated(null)])
  // Rows follow the order of the entries. A weight of 0 or null is no weighing and gets no row; a
  // treatment that does carry a weight is listed with an unknown stage.
  expect(rowsOf(parts).map(({ Stage, ID, Weight }) => [Stage, ID, Weight])).toEqual([
    ['Weaning', 'UK\u00a02', '90'],
    ['Unknown', 'UK\u00a03', '480'],
    ['Weaning', 'UK\u00a01', '82'],
  ])
  const [byAge, byStage] = parts.slice(1).map(({ above }) => (above![0] as Extract<(typeof above & object)[number], { kind: 'charts' }>).charts[0]!.drawing)
  expect(byStage!.x!.words).toEqual(['Weaning', 'Unknown'])
  const points = byAge!.series.slice(1).map(({ points: all }) => all!.map(({ x, y }) => [x, y]))
  // Each point is the age in days and the weight. Animal 1 has two points, not three, since the
  // weighing of 10 May is both in its history and on the visit.
  expect(points).toEqual([[[70, 90]], [], [[0, 40], [70, 82]]])
  const [series] = byAge!.series.slice(3)
  // The story lists the weighings latest first, while its path runs from the earliest to the
  // latest.
  expect(byAge!.story!(series!.points![0]!, series!)[0]).toMatchObject({
    title: '1 (UK 1)',
    lines: [['10/05/2027', '82'], ['01/03/2027', '40']],
    path: [{ x: 0, y: 40 }, { x: 70, y: 82 }],
  })
})
