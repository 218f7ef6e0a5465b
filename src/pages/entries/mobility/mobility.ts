/*
 * Registers mobility scoring as two forms, one for the standard and one for the international
 * scale, simply by being imported. They share their title, order, label and findings, and differ
 * in type, route, scale and report. A report takes its scored cows from the findings of the whole
 * visit, whichever form they come from, and `formOn` decides which of the two each belongs to. One
 * completion check serves both.
 */
import { isPhone } from '@/core/screen'
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { ownEntries, registerForm, type Records } from '@/logic/entries/forms'
import { findings } from '@/logic/entries/findings'
import type { MobilityForm } from '@/logic/entries/feet/mobility'
import { isRowScored } from '@/logic/entries/feet/mobilityQueue'
import { defineReport, type Report } from '@/logic/reports/report'
import { registerCompletionCheck } from '@/logic/tasks/completion'
import { madeFor } from '@/models/entries/AnimalForm'
import type { ScoredCow } from '@/models/entries/findings'
import { getMobilityHoof, International_Mobility_Form, Mobility_Form } from '@/models/entries/feet/mobility'
import type { DataEntry } from '@/models/tasks/DataEntry'
import type { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { getMobilityScoringToUse, InternationalMobilityScoring, StandardMobilityScoring, type MobilityScale } from '@/static/mobility'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'

const shared: Pick<MobilityForm, 'title' | 'order' | 'label' | 'libraries' | 'tells'> = {
  title: 'MobilityScoring',
  order: [0, 10],
  // An empty score shows as a dash. The limbs are left out on a phone, and the filter drops that
  // gap so that no space trails behind.
  label: (record) => [record.Score || '–', !isPhone() && getMobilityHoof(record)].filter(Boolean).join(' '),
  libraries: 'Mobility',
  tells: { findings: { mobilityScores: (payload) => [payload] } },
}

const recordsOf = (type: number): Records<Mobility_Form> => ({
  ...ownEntries(type),
  // The labels are read from `res` at each call and not once on import, so they follow the texts
  // loaded at that time.
  columns: () => [
    { key: 'Score', label: res.Score, kind: 'number', value: ({ payload }) => payload.Score },
    { key: 'Hoof', label: res.Limbs, value: ({ payload }) => getMobilityHoof(payload) },
    { key: 'Group', label: res.Group, value: ({ payload }) => payload.Group },
  ],
})

/**
 * Typed as plain numbers, so that `includes` accepts the type of any entry.
 */
const ownForms: readonly number[] = [DataEntryFormTypes.Mobility, DataEntryFormTypes.InternationalMobility]

/** Scores from other forms join those of the visit's own; without any, those on the scale in use. */
function formOn(task: Task, { DataEntryType }: DataEntry): number {
  if (ownForms.includes(DataEntryType)) return DataEntryType
  // The first of the visit's own entries decides. With an international one in the visit, a score
  // from another form joins the international report, whatever scale is in use now.
  const own = task.DataEntries.find((entry) => ownForms.includes(entry.DataEntryType))?.DataEntryType
  return own ?? (getMobilityScoringToUse() === InternationalMobilityScoring ? DataEntryFormTypes.InternationalMobility : DataEntryFormTypes.Mobility)
}

/**
 * Builds the report for one scale. `form` selects the rows and `scale` the parts, so the two have
 * to belong together.
 */
const reportOn = (scale: MobilityScale, form: number, kind: Pick<Report, 'type' | 'route'>): Report =>
  defineReport<ScoredCow>({
    ...kind,
    name: 'Mobility',
    orientation: 'p',
    title: (texts) => texts.MobilityScoringReport,
    // `formOn` gives one form for each entry, so a finding is never in both reports of a visit.
    rows: (task) => findings(task, 'mobilityScores').filter(({ entry }) => formOn(task, entry) === form),
    // The parts are imported only when the report is loaded, not when the forms are registered.
    load: async () => ({ parts: (await import('@/logic/reports/mobility')).partsOn(scale) }),
  })

export const mobility = registerForm<MobilityForm>({
  ...shared,
  type: DataEntryFormTypes.Mobility,
  records: recordsOf(DataEntryFormTypes.Mobility),
  route: '#Mobility',
  page: () => import('./Mobility.vue'),
  // Who scores on the international scale does so only.
  isAvailable: () => isAccessible(solutions.Mobility) && !isAccessible(solutions.InternationalMobility),
  make: (payload) => madeFor(DataEntryFormTypes.Mobility, () => new Mobility_Form(payload)),
  report: reportOn(StandardMobilityScoring, DataEntryFormTypes.Mobility, { type: reportType.Mobility, route: '#MobilityReport' }),
  scale: StandardMobilityScoring,
})

export const internationalMobility = registerForm<MobilityForm>({
  ...shared,
  type: DataEntryFormTypes.InternationalMobility,
  records: recordsOf(DataEntryFormTypes.InternationalMobility),
  route: '#InternationalMobility',
  page: () => import('./InternationalMobility.vue'),
  // Whoever has both solutions gets this form alone; with only `Mobility` it is the standard one,
  // and with neither there is none.
  isAvailable: () => isAccessible(solutions.InternationalMobility),
  make: (payload) => madeFor(DataEntryFormTypes.InternationalMobility, () => new International_Mobility_Form(payload)),
  report: reportOn(InternationalMobilityScoring, DataEntryFormTypes.InternationalMobility, {
    type: reportType.InternationalMobility,
    route: '#InternationalMobilityReport',
  }),
  scale: InternationalMobilityScoring,
})

// Registered once for both forms. It is what asks about cows still without a score before a visit
// is completed.
registerCompletionCheck(isRowScored)
