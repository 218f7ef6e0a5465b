/*
 * Registers hoof trimming as an animal form whose payload holds its findings limb by limb. The
 * label and columns read the limbs directly, while trimmingIn turns the payload into the one
 * trimming that the form tells. The report gathers such trimmings through findings.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { findings } from '@/logic/entries/findings'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import type { Trimming } from '@/models/entries/findings'
import { feetOf, trimmingIn, wordsOn, worstOn } from '@/models/entries/feet/sessionRecords'
import type { FarmDynamic } from '@/models/entries/feet/trimmingSession'
import { DataEntryFormTypes } from '@/static/forms'
import { limbs } from '@/static/limbs'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

export const trimmingSession = registerAnimalForm<FarmDynamic>({
  type: DataEntryFormTypes.FarmDynamic,
  title: 'HoofTrimming',
  order: [2, 10],
  route: '#FarmDynamic',
  isAvailable: () => isAccessible(solutions.FarmDynamic),
  async load() {
    // Besides the fields this form brings soFar, a component of its own, and no facts. The modules
    // are fetched together on the first need.
    const [{ FarmDynamic }, { default: fields }, { default: soFar }] = await Promise.all([
      import('@/models/entries/feet/trimmingSession'),
      import('./TrimmingSession.vue'),
      import('./SessionCows.vue'),
    ])
    return { make: (payload) => new FarmDynamic(payload), fields, soFar }
  },
  // Shows the worst foot: values of 2, 0, 3 and 1 give "3". If the worst is 0, a tick stands in
  // its place.
  label: (payload) => String(Math.max(...feetOf(payload).map(worstOn)) || '✓'),
  records: {
    ...ownEntries(DataEntryFormTypes.FarmDynamic),
    // Makes one column for each limb, with the words on it below each other in the cell.
    columns: () => limbs.map((limb) => ({ key: limb, label: res[limb], value: ({ payload }) => wordsOn(payload[limb]).join('\n') })),
  },
  // A limb has treatments of its own.
  takesTreatments: false,
  report: defineReport<Trimming>({
    type: reportType.FarmDynamic,
    name: 'Lameness',
    logged: 'FarmDynamic',
    route: '#FarmDynamicReport',
    orientation: 'p',
    title: (texts) => texts.HoofTrimmingReport,
    // Trimmings may be told by other forms as well, so only those whose entry is of this form's
    // type go into the report.
    rows: (task) => findings(task, 'trimmings').filter(({ entry }) => entry.DataEntryType === DataEntryFormTypes.FarmDynamic),
    load: () => import('@/logic/reports/trimmingSession'),
  }),
  tells: { findings: { trimmings: (payload) => [trimmingIn(payload)] } },
})
