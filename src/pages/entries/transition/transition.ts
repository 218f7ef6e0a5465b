/*
 * Registers the monitoring of cows around calving as an animal form, with its words, columns,
 * report and findings. readingOf is the shared piece: label, told words, result column and ketosis
 * tests all take the measured value from it, so they agree on which field counts. The report reads
 * those tests back through findings.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { dateWords, scoreWords } from '@/logic/entries/breeding/words'
import { findings } from '@/logic/entries/findings'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import { eventsOnDates, type TestedCow } from '@/models/entries/findings'
import type { TCM_Form } from '@/models/entries/breeding/transition'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { optionText } from '@/static/options'
import { diseaseGroups } from '@/static/transition'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

const samples = [{ value: 'Blood', keyValue: 'Blood' }, { value: 'Milk', keyValue: 'Milk' }] as const

/**
 * The sample decides which field counts: Blood with BHBA 1.2 gives "1.2", Milk gives Result as it
 * is. Without a sample the text is empty even if one of the fields holds a value. A BHBA of 0 is
 * kept as "0", since only null and undefined become empty.
 */
function readingOf({ SampleType, BHBA, Result }: Readonly<TCM_Form>): string {
  if (SampleType === 'Blood') return String(BHBA ?? '')
  return SampleType === 'Milk' ? Result : ''
}

export const transition = registerAnimalForm<TCM_Form>({
  type: DataEntryFormTypes.TCM,
  title: 'TransitionCowMonitoring',
  route: '#TCM',
  isAvailable: () => isAccessible(solutions.TCM),
  async load() {
    // The class has to come from this import, because the one at the top brings only its type. All
    // three are fetched at once when load is called.
    const [{ TCM_Form }, { default: fields }, { default: facts }] = await Promise.all([
      import('@/models/entries/breeding/transition'),
      import('./Transition.vue'),
      import('./TransitionFacts.vue'),
    ])
    return { make: (payload) => new TCM_Form(payload), fields, facts }
  },
  // The score goes before the reading, and the tick stands for an entry that has neither.
  label: (payload) => payload.BCS || readingOf(payload) || '✓',
  records: {
    ...ownEntries(DataEntryFormTypes.TCM),
    // Sample and reading become one phrase, such as "Blood 1.2". The inner filter avoids a stray
    // blank when one is missing, and the outer one drops the phrase when both are. Diseases are
    // told only where the payload has them set.
    told: (payload) => [
      ...scoreWords(payload.BCS),
      ...[[optionText(samples, payload.SampleType ?? ''), readingOf(payload)].filter(Boolean).join(' ')].filter(Boolean),
      ...diseaseGroups.flatMap(({ diseases }) => diseases.flatMap(({ name, text }) => (payload[name] ? [res[text]] : []))),
      ...dateWords({ 'Calving': payload.CalvingDates, 'Dry Off': payload.DryDates }),
      ...(payload.Preventions ?? []).map(({ Name }) => Name),
      ...(payload.Comments ? [payload.Comments] : []),
    ],
    columns: () => [
      { key: 'SampleType', label: res.Sample, value: ({ payload }) => optionText(samples, payload.SampleType ?? '') },
      { key: 'Result', label: res.Result, kind: 'number', value: ({ payload }) => readingOf(payload) },
    ],
  },
  report: defineReport<TestedCow>({
    type: reportType.TCM,
    name: 'TransitionCowMonitoring',
    route: '#TCMReport',
    orientation: 'l',
    title: (texts) => texts.TransitionCowMonitoringReport,
    rows: (task) => findings(task, 'ketosisTests'),
    load: () => import('@/logic/reports/transition'),
  }),
  tells: {
    findings: {
      // An entry without a score yields no finding; otherwise BCS is handed on under the name
      // Score.
      conditionScores: ({ BCS, ...payload }) => (BCS ? [{ ...payload, Score: BCS }] : []),
      breedingEvents: (payload) => eventsOnDates(payload, { 'Calving': payload.CalvingDates, 'Dry Off': payload.DryDates }),
      // Gives one test per entry, even when no sample was taken; Reading is then empty.
      ketosisTests: (payload) => [{ ...payload, Reading: readingOf(payload) }],
    },
  },
})
