import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { findings, registerForm, type AnimalEntryForm } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import { BCS_Form, type ConditionScore } from '@/models/entries/bodyCondition'
import { eventsOnDates } from '@/models/entries/findings'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'

export const bodyCondition = registerForm<AnimalEntryForm<BCS_Form>>({
  type: DataEntryFormTypes.BCS,
  title: 'BodyConditionScoring',
  route: '#BCS',
  page: () => import('./BodyCondition.vue'),
  isAvailable: () => isAccessible(solutions.BCS),
  make: (payload) => new BCS_Form(payload),
  label: ({ Score }) => Score ?? '–',
  columns: () => [{ key: 'Score', label: res.Score, kind: 'number', value: ({ payload }) => payload.Score }],
  report: defineReport<ConditionScore>({
    type: reportType.BCS,
    name: 'BodyConditionScoring',
    route: '#BCSReport',
    orientation: 'l',
    title: (texts) => texts.BodyConditionScoringReport,
    rows: (task) => findings(task, 'conditionScores'),
    load: () => import('@/logic/reports/bodyCondition'),
  }),
  tells: {
    conditionScores: (payload) => (payload.Score ? [payload] : []),
    breedingEvents: (payload) => eventsOnDates({ ...payload, BCS: payload.Score }, { 'Calving': payload.CalvingDates, 'Dry Off': payload.DryDates }),
  },
})
