/*
 * Describes the back fat form to the app: when it is available, what it loads, how an entry is
 * labelled and listed, and which report it has. Registering happens on import. Page parts and the
 * report's code load only when they are asked for.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import type { BackFat } from '@/models/entries/breeding/backFat'
import { payloadOf } from '@/models/tasks/DataEntry'
import { entriesOf } from '@/models/tasks/entries'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

export const backFat = registerAnimalForm<BackFat>({
  type: DataEntryFormTypes.BackFat,
  title: 'BackFat',
  route: '#BackFat',
  isAvailable: () => isAccessible(solutions.BackFat),
  async load() {
    const [{ BackFat }, { default: fields }, { default: facts }, { totals }] = await Promise.all([
      import('@/models/entries/breeding/backFat'),
      import('./BackFat.vue'),
      import('./BackFatFacts.vue'),
      import('./totals'),
    ])
    // The totals go in as a function, so the form reads the counts as they are at that moment, not
    // as they were when it was made.
    return { make: (payload) => new BackFat(payload, () => totals.value), fields, facts }
  },
  label: ({ Result }) => String(Result || '–'),
  records: {
    ...ownEntries(DataEntryFormTypes.BackFat),
    columns: () => [{ key: 'Result', label: res.Result, kind: 'number', value: ({ payload }) => payload.Result }],
  },
  report: defineReport<Readonly<BackFat>>({
    type: reportType.BackFat,
    name: 'BackFat',
    route: '#BackFatReport',
    orientation: 'l',
    title: (texts) => texts.BackFatReport,
    // Entries without a result are left out of the report.
    rows: (task) => entriesOf(task, DataEntryFormTypes.BackFat).map((entry) => payloadOf<BackFat>(entry)).filter(({ Result }) => Result),
    load: () => import('@/logic/reports/backFat'),
  }),
})
