import type { MobilityForm } from '@/logic/entries/mobility'
import { registerForm } from '@/logic/entries/forms'
import { internationalMobilityReport, mobilityReport } from '@/logic/reports/mobility'
import { isAccessible } from '@/core/session'
import { isPhone } from '@/core/screen'
import { res } from '@/core/texts'
import { getMobilityHoof, International_Mobility_Form, Mobility_Form } from '@/models/entries/mobility'
import { DataEntryFormTypes } from '@/static/forms'
import { InternationalMobilityScoring, StandardMobilityScoring } from '@/static/mobility'
import { solutions } from '@/static/modules'

const shared: Pick<MobilityForm, 'title' | 'order' | 'label' | 'columns' | 'libraries' | 'tells'> = {
  title: 'MobilityScoring',
  order: [0, 10],
  label: (record) => [record.Score || '–', !isPhone() && getMobilityHoof(record)].filter(Boolean).join(' '),
  columns: () => [
    { key: 'Score', label: res.Score, kind: 'number', value: ({ payload }) => payload.Score },
    { key: 'Hoof', label: res.Limbs, value: ({ payload }) => getMobilityHoof(payload) },
    { key: 'Group', label: res.Group, value: ({ payload }) => payload.Group },
  ],
  libraries: 'Mobility',
  tells: { mobilityScores: (payload) => [payload] },
}

export const mobility = registerForm<MobilityForm>({
  ...shared,
  type: DataEntryFormTypes.Mobility,
  route: '#Mobility',
  page: () => import('./Mobility.vue'),
  // Who scores on the international scale does so only.
  isAvailable: () => isAccessible(solutions.Mobility) && !isAccessible(solutions.InternationalMobility),
  make: (payload) => new Mobility_Form(payload),
  report: mobilityReport,
  scale: StandardMobilityScoring,
})

export const internationalMobility = registerForm<MobilityForm>({
  ...shared,
  type: DataEntryFormTypes.InternationalMobility,
  route: '#InternationalMobility',
  page: () => import('./InternationalMobility.vue'),
  isAvailable: () => isAccessible(solutions.InternationalMobility),
  make: (payload) => new International_Mobility_Form(payload),
  report: internationalMobilityReport,
  scale: InternationalMobilityScoring,
})
