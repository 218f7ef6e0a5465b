/*
 * Registers the form for general notes, with its list column and its report. Model, component and
 * report code are imported only when needed.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import type { GeneralNotes_Form } from '@/models/entries/generalNotes'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

export const generalNotes = registerAnimalForm<GeneralNotes_Form>({
  type: DataEntryFormTypes.GeneralNotes,
  title: 'GeneralNotes',
  route: '#GeneralNotes',
  // Access to the solution is the sole condition; the kind of session plays no part.
  isAvailable: () => isAccessible(solutions.GeneralNotes),
  async load() {
    const [{ GeneralNotes_Form }, { default: fields }] = await Promise.all([import('@/models/entries/generalNotes'), import('./GeneralNotes.vue')])
    return { make: (payload) => new GeneralNotes_Form(payload), fields }
  },
  // Shows the first eight characters, so "Limping left" becomes "Limping " with its space. Empty
  // notes show a dash instead of a blank label.
  label: ({ Notes }) => Notes.slice(0, 8) || '–',
  records: { ...ownEntries(DataEntryFormTypes.GeneralNotes), columns: () => [{ key: 'Notes', label: res.Notes, value: ({ payload }) => payload.Notes }] },
  report: defineReport<Readonly<GeneralNotes_Form>>({
    type: reportType.GeneralNotes,
    name: 'GeneralNotes',
    route: '#GeneralReport',
    orientation: 'l',
    subject: (texts) => texts.GeneralReport,
    title: (texts) => texts.GeneralNotesReport,
    // The imported module itself serves as the loaded report, so its exports have to fit what
    // `defineReport` expects.
    load: () => import('@/logic/reports/generalNotes'),
  }),
})
