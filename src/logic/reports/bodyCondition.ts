import type { Texts } from '@/core/texts'
import { getStageNumber, stages, tryTranslateKey } from '@/models/clients/lactation'
import type { ConditionScore } from '@/models/entries/bodyCondition'
import { reportType } from '@/static/reports'
import { findings } from '../entries/forms'
import { whole } from '@/ui/tableRows'
import { defineReport, tableOf } from './report'

const stageOf = ({ Stage }: ConditionScore): number => getStageNumber(Stage ?? '')

/** The average of each stage that has scores. */
const averages = (scores: readonly ConditionScore[], texts: Texts): { label: string; value: string }[] =>
  stages.flatMap((stage) => {
    const values = scores.filter((score) => stageOf(score) === stage.num).map(({ Score }) => Number(Score)).filter(Number.isFinite)
    return values.length ? [{ label: texts[stage.res], value: (values.reduce((sum, value) => sum + value, 0) / values.length).toFixed(2) }] : []
  })

export const bodyConditionReport = defineReport<ConditionScore>({
  type: reportType.BCS,
  name: 'BodyConditionScoring',
  route: '#BCSReport',
  orientation: 'l',
  subject: (texts) => texts.BodyConditionScoringReport,
  title: (texts) => texts.BodyConditionScoringReport,
  rows: (task) => findings(task, 'conditionScores'),
  parts: (scores, texts) => [{
    title: 'AnimalOverview',
    above: [{ kind: 'heading', text: texts.AverageScore }, { kind: 'facts', facts: averages(scores, texts) }],
    tables: [tableOf<ConditionScore>({
      rows: scores,
      groupBy: 'Stage',
      orders: [{ key: 'ID' }],
      columns: [
        { key: 'Stage', label: texts.Stage, kind: 'number', value: stageOf, text: ({ Stage }) => tryTranslateKey(Stage || 'Unknown', texts) },
        { key: 'ManagementID', label: texts.ManagementID },
        { key: 'ID', label: texts.AnimalID, text: ({ ID }) => whole(ID) },
        { key: 'Score', label: texts.BCS, kind: 'number', main: true },
        { key: 'DryDate', label: texts.DryOff, kind: 'date' },
        { key: 'CalvedDate', label: texts.Calved, kind: 'date' },
        { key: 'Comments', label: texts.Comments, wide: true },
        { key: 'EventDate', label: texts.EventDate, kind: 'date' },
      ],
    })],
  }],
})
