/*
 * Registers the scoring of digital dermatitis as a form with one record per animal and one score
 * per limb. The model and the fields are imported together when the form is loaded. Label and
 * columns both read the scores of the limbs, the label boiling four down to one and the columns
 * showing each, while the report is imported separately.
 */
import { sameId } from '@/core/ids'
import { isAccessible, session } from '@/core/session'
import { res } from '@/core/texts'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import type { Dermatitis_Form } from '@/models/entries/feet/dermatitis'
import { dermatitisScoreHelper, worstStage } from '@/static/dermatitis'
import { DataEntryFormTypes } from '@/static/forms'
import { limbFields, limbs, shortLimb } from '@/static/limbs'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

/** One practice has a name of its own for it; a setting of the build says which. */
function hasOwnTitle(): boolean {
  // If the build doesn't set this, the answer is false before any IDs are compared.
  const practice = import.meta.env.VITE_GALVEN_PRACTICE as string | undefined
  return !!practice && sameId(practice, session.currentPractice)
}

export const dermatitis = registerAnimalForm<Dermatitis_Form>({
  type: DataEntryFormTypes.Dermatitis,
  title: 'DigitalDermatitisScoring',
  // Worked out when the title is wanted, because the current practice and the language can differ
  // from those at import.
  pageTitle: () => res[hasOwnTitle() ? 'GalvenDigitalDermatitisScoring' : 'DigitalDermatitisScoring'],
  route: '#Dermatitis',
  isAvailable: () => isAccessible(solutions.DDS),
  async load() {
    const [{ Dermatitis_Form }, { default: fields }] = await Promise.all([import('@/models/entries/feet/dermatitis'), import('./Dermatitis.vue')])
    return { make: (payload) => new Dermatitis_Form(payload), fields }
  },
  label({ LF, RF, LH, RH }) {
    const scores = [LF, RF, LH, RH].map(({ Score }) => Score)
    const worst = worstStage(scores)
    // A stage found by worstStage comes first, then M0 if at least one limb has it. The tick is
    // left for a record with neither, so scores of M0 and three blanks show M0.
    return worst ? res[worst.short] : scores.includes('M0') ? res.M0 : '✓'
  },
  records: {
    ...ownEntries(DataEntryFormTypes.Dermatitis),
    // One column per limb in the order of limbs. The limb is the key of the column, and limbFields
    // turns it into the field of the payload that holds the score.
    columns: () =>
      limbs.map((limb) => ({
        key: limb,
        label: shortLimb(limb),
        value: ({ payload }) => dermatitisScoreHelper.tryTranslateFromName(payload[limbFields[limb]].Score),
      })),
  },
  report: defineReport<Readonly<Dermatitis_Form>>({
    type: reportType.Dermatitis,
    name: 'Dermatitis',
    route: '#DermatitisReport',
    format: 'a3',
    orientation: 'l',
    title: (texts) => texts.DigitalDermatitisScoringReport,
    load: () => import('@/logic/reports/dermatitis'),
  }),
})
