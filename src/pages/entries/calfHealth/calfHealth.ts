/*
 * Registers calf health through the shared calf registration, adding its model, components, weight
 * and report. The weight is that of the first displayed weighing; if that is empty or missing, the
 * single weight is used, and failing both an empty string.
 */
import type { CalfHealth } from '@/models/entries/calves/calfHealth'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerCalfForm } from './registerCalfForm'

registerCalfForm<CalfHealth>({
  type: DataEntryFormTypes.CalfHealth,
  title: 'CalfHealth',
  route: '#CalfHealth',
  module: solutions.CalfHealth,
  // The class is fetched here; the import above brings in just its type.
  async load() {
    const [{ CalfHealth }, { default: fields }, { default: facts }] = await Promise.all([
      import('@/models/entries/calves/calfHealth'),
      import('./CalfHealth.vue'),
      import('./CalfFacts.vue'),
    ])
    return { make: (payload) => new CalfHealth(payload), fields, facts }
  },
  // Older records have one weight alone.
  weightOf: ({ HW }) => String(HW?._NewWeighingsToDisplay?.[0]?.Weight || ((HW as { Weight?: string } | undefined)?.Weight ?? '')),
  report: {
    type: reportType.CalfHealth,
    route: '#CalfHealthReport',
    title: (texts) => texts.CalfHealthReport,
    load: () => import('@/logic/reports/calfHealth'),
  },
})
