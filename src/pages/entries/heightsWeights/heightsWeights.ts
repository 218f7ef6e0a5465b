/*
 * Registers the animal form for heights and weights, along with its record list, its report and
 * the findings it passes on. Registration happens as soon as the module is imported, while the
 * model class, the fields and the parts of the report come through dynamic imports when their load
 * functions run. Either measure may be missing, so the label chooses between them and the findings
 * turn a missing one into an empty string.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { isEntered } from '@/core/values'
import { findings } from '@/logic/entries/findings'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import type { Measured } from '@/models/entries/findings'
import type { HeightsAndWeight_Form } from '@/models/entries/heightsWeights'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

registerAnimalForm<HeightsAndWeight_Form>({
  type: DataEntryFormTypes.HeightsWeights,
  title: 'HeightsWeights',
  route: '#HeightsWeights',
  isAvailable: () => isAccessible(solutions.HeightsWeights),
  libraries: 'HeightsWeights',
  async load() {
    const [{ HeightsAndWeight_Form }, { default: fields }] = await Promise.all([import('@/models/entries/heightsWeights'), import('./HeightsWeights.vue')])
    return { make: (payload) => new HeightsAndWeight_Form(payload), fields }
  },
  // Weight goes before height: 600 and 140 together give "600 kg", 140 alone gives "140 cm", and a
  // record with neither still gets a tick.
  label: ({ Weight, Height }) => (isEntered(Weight) ? `${Weight} kg` : isEntered(Height) ? `${Height} cm` : '✓'),
  records: {
    ...ownEntries(DataEntryFormTypes.HeightsWeights),
    columns: () => [
      { key: 'Height', label: res.HeightCm, kind: 'number', value: ({ payload }) => payload.Height },
      { key: 'Weight', label: res.WeightKg, kind: 'number', value: ({ payload }) => payload.Weight },
      { key: 'Stage', label: res.Stage, value: ({ payload }) => payload.Stage },
    ],
  },
  report: defineReport<Measured>({
    type: reportType.HeightsWeights,
    name: 'HeightsWeights',
    route: '#HWReport',
    orientation: 'l',
    title: (texts) => texts.HeightsAndWeightsReport,
    rows: (task) => findings(task, 'weighings'),
    load: () => import('@/logic/reports/heightsWeights'),
  }),
  tells: { findings: { weighings: ({ Height, Weight, ...payload }) => [{ ...payload, Height: String(Height ?? ''), Weight: String(Weight ?? '') }] } },
})
