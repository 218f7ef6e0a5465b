/*
 * Reports body condition scores as a doughnut, an average for each stage, and a table by stage
 * with a graph. The table lists all the scores, while the doughnut and the averages are given only
 * the latest of each cow. Stages are compared by number, so that grouping and averages agree on
 * where a score belongs.
 */
import type { Texts } from '@/core/texts'
import { getStageNumber, stages, tryTranslateKey } from '@/models/clients/lactation'
import type { ConditionScore } from '@/models/entries/breeding/bodyCondition'
import { latestOfEach } from '../entries/findings'
import { withItsComma } from '@/static/figures'
import { conditionDoughnut } from './doughnuts'
import { animalColumns, tableOf, type Above, type Parts } from './report'
import { byStage, scoreGraph } from './scoreGraph'

const stageOf = ({ Stage }: ConditionScore): number => getStageNumber(Stage ?? '')

/** The average of each stage that has scores. */
const averages = (scores: readonly ConditionScore[], texts: Texts): { label: string; value: string }[] =>
  stages.flatMap((stage) => {
    // A score that is no finite number would spoil the whole average, so it is left out.
    const values = scores.filter((score) => stageOf(score) === stage.num).map(({ Score }) => Number(Score)).filter(Number.isFinite)
    // Scores of 3 and 3.5 give 6.5 / 2, shown as 3.25 with the decimal sign set last, on the
    // finished text. A stage without scores gets no line, which also avoids dividing by zero.
    return values.length ? [{ label: texts[stage.res], value: withItsComma((values.reduce((sum, value) => sum + value, 0) / values.length).toFixed(2)) }] : []
  })

const figures = (scores: readonly ConditionScore[], texts: Texts): Above[] => [
  { kind: 'charts', charts: [conditionDoughnut(texts.BodyConditionScoresFORMATO0FORMATCAnimals, scores.map(({ Score }) => ({ BCS: Score })))] },
  { kind: 'heading', text: texts.AverageScore },
  { kind: 'facts', facts: averages(scores, texts) },
]

export const parts: Parts<ConditionScore> = (scores, texts) => [{
  title: 'AnimalOverview',
  // A cow counts once, here and in the graph's line.
  above: figures(latestOfEach(scores), texts),
  tables: [tableOf<ConditionScore>({
    rows: scores,
    groupBy: 'Stage',
    orders: [{ key: 'ID' }],
    // The latest scores are taken from the whole list and not from those shown, so that part of
    // the graph's data is the same for any selection.
    charts: (shown) => [scoreGraph(byStage(texts), texts, latestOfEach(scores), shown)],
    columns: [
      { key: 'Stage', label: texts.Stage, kind: 'number', value: stageOf, text: ({ Stage }) => tryTranslateKey(Stage || 'Unknown', texts) },
      ...animalColumns(texts),
      { key: 'Score', label: texts.BCS, kind: 'number', main: true },
      { key: 'DryDate', label: texts.DryOff, kind: 'date' },
      { key: 'CalvedDate', label: texts.Calved, kind: 'date' },
      { key: 'Comments', label: texts.Comments, wide: true },
      { key: 'EventDate', label: texts.EventDate, kind: 'date' },
    ],
  })],
}]
