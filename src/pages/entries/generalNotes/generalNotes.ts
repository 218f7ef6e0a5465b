import { registerForm, type AnimalEntryForm } from '@/logic/entries/forms'
import { generalNotesReport } from '@/logic/reports/generalNotes'
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { GeneralNotes_Form } from '@/models/entries/generalNotes'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'

export const generalNotes = registerForm<AnimalEntryForm<GeneralNotes_Form>>({
  type: DataEntryFormTypes.GeneralNotes,
  title: 'GeneralNotes',
  route: '#GeneralNotes',
  page: () => import('./GeneralNotes.vue'),
  isAvailable: () => isAccessible(solutions.GeneralNotes),
  make: (payload) => new GeneralNotes_Form(payload),
  label: ({ Notes }) => Notes.slice(0, 8) || '–',
  columns: () => [{ key: 'Notes', label: res.Notes, value: ({ payload }) => payload.Notes }],
  report: generalNotesReport,
})
