/*
 * Registers calf watch through the registration it shares with calf health, borrowing that form's
 * facts component. It takes no treatments and brings its own model, fields, weight and report.
 */
import type { CalfWatch } from '@/models/entries/calves/calfWatch'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerCalfForm } from '../calfHealth/registerCalfForm'

registerCalfForm<CalfWatch>({
  type: DataEntryFormTypes.CalfWatch,
  title: 'CalfWatch',
  route: '#CalfWatch',
  module: solutions.CalfWatch,
  takesTreatments: false,
  async load() {
    const [{ CalfWatch }, { default: fields }, { default: facts }] = await Promise.all([
      import('@/models/entries/calves/calfWatch'),
      import('./CalfWatch.vue'),
      import('../calfHealth/CalfFacts.vue'),
    ])
    return { make: (payload) => new CalfWatch(payload), fields, facts }
  },
  // There is one weight and no list of weighings; a missing section or weight becomes an empty
  // string.
  weightOf: ({ HW }) => String(HW?.Weight ?? ''),
  report: { type: reportType.CalfWatch, route: '#CalfWatchReport', title: (texts) => texts.CalfWatchReport, load: () => import('@/logic/reports/calfWatch') },
})
