/*
 * Reports measured animals as a table by stage and as two charts of weight, against age and
 * against stage. Each measurement first becomes a row with the place of its stage and all known
 * weighings of the animal, and the table and both charts share these rows. The charts attach the
 * row to each point, so that pointing at one can tell the animal's story. The age chart also draws
 * the target growth of the task's client.
 */
import { ageWords, calendarDays, long, sameDay } from '@/core/dates'
import { localeOf, type Texts } from '@/core/texts'
import { _getAnimal } from '@/models/clients/animals'
import { animalName } from '@/models/clients/names'
import { growthOf, stageID, stageName, targetLine, targetOf, weighed, weightIn, type Weighing } from '@/models/clients/growth'
import type { Measured } from '@/models/entries/findings'
import type { Task } from '@/models/tasks/Task'
import { counted } from '@/static/units'
import { seriesColour, type Drawing, type Point, type Series, type Story } from '@/ui/chart'
import { whole } from '@/ui/tableRows'
import { animalColumns, tableOf, type Parts } from './report'

/** Behind the IDs of all stages. */
const noStage = 'ZZZZZZZZZZ'

/**
 * A measurement with what the table and the charts need besides, worked out once in rowsOf.
 */
interface Row extends Measured {
  /** The place of its stage, from 1. */
  stage: number
  stageName: string
  /** What the practice knows, and this weighing, the oldest first. */
  weighings: readonly Weighing[]
}

function weighingsOf({ UID, DOB, EventDate, Weight }: Measured): Weighing[] {
  // This weighing joins the others only if it has a weight and the animal has a date of birth.
  const own = DOB && weightIn(Weight) ? [{ WeighDate: EventDate, Weight }] : []
  // The practice may have sent it back since.
  const known = (_getAnimal(UID)?.HeightWeights ?? []).filter((weighing) =>
    !own.some((one) => weightIn(one.Weight) === weightIn(weighing.Weight) && sameDay(one.WeighDate, weighing.WeighDate))
  )
  // The filter above has dropped known weighings with the same weight on the same day as this one,
  // which would otherwise appear twice.
  return weighed<Weighing>([...known, ...own])
}

function rowsOf(found: readonly Measured[], texts: Texts): Row[] {
  // The ID wins, then the one found by the stage's name, then the placeholder that sorts last.
  // Upper case makes IDs that differ only in case one stage.
  const stageOf = ({ Stage, StageId }: Measured): string => (StageId || stageID(Stage ?? '') || noStage).toUpperCase()
  // Only stages that occur get a place, so the numbers run from 1 without gaps. With the IDs B, A
  // and none, A is 1, B is 2 and none is 3. The axis words in byStage rely on this.
  const order = [...new Set(found.map(stageOf))].sort()
  return found.map((one) => ({
    ...one,
    stage: order.indexOf(stageOf(one)) + 1,
    stageName: stageName(one.StageId || stageID(one.Stage), one.Stage, texts) || texts.Unknown,
    weighings: weighingsOf(one),
  }))
}

/**
 * Rows take turns: the 1st, 11th and 21st share the first colour. With fewer than ten rows there
 * are as many series as rows.
 */
const coloursInUse = 10

/** One series for each colour: a chart of thousands of series takes seconds. */
const inColours = (rows: readonly Row[], pointsOf: (row: Row) => readonly Point[]): Series[] =>
  Array.from({ length: Math.min(coloursInUse, rows.length) }, (_, colour) => ({
    shows: 'points',
    colour: seriesColour(colour),
    points: rows.filter((__, place) => place % coloursInUse === colour).flatMap((row) => pointsOf(row).map((point) => ({ ...point, of: [row] }))),
  }))

/**
 * Both charts have the same fixed scale, so heights can be compared between them.
 */
const inKilos = (texts: Texts) => ({ title: texts.WeightKg, min: 0, max: 1000, step: 100 })

function byAge(rows: readonly Row[], texts: Texts, task: Task): Drawing {
  // Keyed by the row object itself, so the series and the stories below must be given these same
  // rows.
  const curves = new Map(rows.map((row) => [row, growthOf(row.weighings, row.DOB)]))
  const target = targetOf(task.Client)
  // The last point of a curve is taken as its oldest. A row without a curve counts as 0.
  const oldest = [...curves.values()].reduce((age, curve) => Math.max(age, curve.at(-1)?.x ?? 0), 0)
  // The target line runs on to the next full thousand days: an oldest point at 731 gives 1000, one
  // at 1200 gives 2000.
  const line: Series = { label: texts.TargetGrowthRate, colour: '--muted', shows: 'line', points: targetLine(target, Math.ceil(oldest / 1000) * 1000) }
  // Six names, in the same order as the six target weights in the story below, which are matched
  // by place.
  const aims = [texts.Birth, ...[180, 270, 450, 730].map((days) => counted(days, 'Days', texts)), texts.Adult]
  return {
    kind: 'scatter',
    series: [line, ...inColours(rows, (row) => curves.get(row)!)],
    x: { title: texts.AgeDays, min: 0 },
    y: inKilos(texts),
    // The target line is known by its identity, as its points carry no row. It tells the aims,
    // while the other series tell each animal under the pointer and hand over its whole path.
    story: ({ of }, series): Story[] =>
      series === line
        ? [{
          title: texts.TargetGrowthRate,
          headings: [texts.Age, texts.WeightKg],
          lines: [target.Birth, target.Day180, target.Day270, target.Day450, target.Day730, target.Adult].map((
            weight,
            place,
          ) => [aims[place]!, String(weight)]),
        }]
        : (of as readonly Row[]).map((row) => ({ ...storyOf(row, texts), path: curves.get(row)!, colour: series.colour })),
  }
}

/**
 * Weighings are kept oldest first and turned round here, so the latest is on top.
 */
const storyOf = ({ ManagementID, ID, weighings }: Row, texts: Texts): Story => ({
  title: animalName({ ManagementID, AnimalID: ID }),
  headings: [texts.Date, texts.WeightKg],
  lines: weighings.toReversed().map(({ WeighDate, Weight }) => [long(WeighDate) ?? '', String(Weight)]),
})

/**
 * The place of the stage is the x value, and a row without a weight has no point. The words are
 * found by counting up from 1, which needs places without gaps. Without rows the highest place is
 * minus infinity, which makes an empty list.
 */
const byStage = (rows: readonly Row[], texts: Texts): Drawing => ({
  kind: 'scatter',
  series: inColours(rows, ({ stage, Weight }) => (weightIn(Weight) ? [{ x: stage, y: weightIn(Weight) }] : [])),
  x: {
    title: '',
    words: Array.from({ length: Math.max(...rows.map(({ stage }) => stage)) }, (_, place) => rows.find(({ stage }) => stage === place + 1)!.stageName),
  },
  y: inKilos(texts),
  // Shows the one weighing of this visit instead of the whole history that storyOf gives.
  story: ({ of }) => (of as readonly Row[]).map((row) => ({ ...storyOf(row, texts), lines: [[long(row.EventDate) ?? '', row.Weight]] })),
})

type Aged = Pick<Row, 'DOB' | 'EventDate'>
/**
 * Null when there is no age to count; ageText then leaves the cell blank.
 */
const ageOf = ({ DOB, EventDate }: Aged): number | null => calendarDays(DOB, EventDate)

/** "2 years (731 days)". In their first weeks, the words would only repeat the days. */
function ageText(row: Aged, texts: Texts): string {
  const days = ageOf(row)
  if (days === null) return ''
  const inDays = whole(counted(days, 'Days', texts))
  // Day 27 is told in days alone, and from day 28 the words come first with the days in brackets.
  // The language is the first two letters of the locale.
  return days < 28 ? inDays : `${ageWords(row.DOB, row.EventDate, localeOf(texts).slice(0, 2))} (${inDays})`
}

/**
 * The rows are made once for all three parts, so the stage numbers in the table and on the axis
 * are the same.
 */
export const parts: Parts<Measured> = (found, texts, task) => {
  const rows = rowsOf(found, texts)
  return [
    {
      title: 'Overview',
      tables: [tableOf<Row>({
        rows,
        groupBy: 'Stage',
        orders: [{ key: 'ID' }],
        columns: [
          { key: 'Stage', label: texts.Stage, kind: 'number', value: ({ stage }) => stage, text: (row) => row.stageName },
          ...animalColumns(texts),
          { key: 'DOB', label: texts.Dob, kind: 'date' },
          { key: 'Age', label: texts.Age, kind: 'number', align: 'left', value: ageOf, text: (row) => ageText(row, texts) },
          { key: 'Height', label: texts.HeightCm, kind: 'number' },
          { key: 'Weight', label: texts.WeightKg, kind: 'number', main: true },
          { key: 'Notes', label: texts.Notes, wide: true },
          { key: 'EventDate', label: texts.EventDate, kind: 'date' },
        ],
      })],
    },
    { title: 'WeightVsAge', above: [{ kind: 'charts', charts: [{ title: texts.WeightVsAge, drawing: byAge(rows, texts, task), large: true }] }] },
    { title: 'WeightVsStage', above: [{ kind: 'charts', charts: [{ title: texts.WeightVsStage, drawing: byStage(rows, texts), large: true }] }] },
  ]
}
