/*
 * Registers the body condition form and turns each scored entry into findings. The report takes
 * its rows from the task's `conditionScores`, the same name under which this form tells its own.
 * Calving and dry-off dates go out separately as breeding events.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { dateWords, scoreWords } from '@/logic/entries/breeding/words'
import { findings } from '@/logic/entries/findings'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import type { BCS_Form, ConditionScore } from '@/models/entries/breeding/bodyCondition'
import { eventsOnDates } from '@/models/entries/findings'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

export const bodyCondition = registerAnimalForm<BCS_Form>({
  type: DataEntryFormTypes.BCS,
  title: 'BodyConditionScoring',
  route: '#BCS',
  isAvailable: () => isAccessible(solutions.BCS),
  async load() {
    const [{ BCS_Form }, { default: fields }, { default: facts }] = await Promise.all([
      import('@/models/entries/breeding/bodyCondition'),
      import('./BodyCondition.vue'),
      import('./BodyConditionFacts.vue'),
    ])
    return { make: (payload) => new BCS_Form(payload), fields, facts }
  },
  // Just null and undefined become the dash.
  label: ({ Score }) => Score ?? '–',
  records: {
    ...ownEntries(DataEntryFormTypes.BCS),
    // The keys `Calving` and `Dry Off` are the same type names that the breeding events below use.
    told: ({ Score, Comments, CalvingDates, DryDates }) => [
      ...scoreWords(Score),
      ...dateWords({ 'Calving': CalvingDates, 'Dry Off': DryDates }),
      ...(Comments ? [Comments] : []),
    ],
    columns: () => [{ key: 'Score', label: res.Score, kind: 'number', value: ({ payload }) => payload.Score }],
  },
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
    findings: {
      // The payload itself serves as the finding; without a score there is none, so the report
      // gets no row for it.
      conditionScores: (payload) => (payload.Score ? [payload] : []),
      // The score is handed on as `BCS`, next to the dates it was recorded with.
      breedingEvents: (payload) => eventsOnDates({ ...payload, BCS: payload.Score }, { 'Calving': payload.CalvingDates, 'Dry Off': payload.DryDates }),
    },
  },
})
