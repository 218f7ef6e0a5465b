/*
 * Lists general notes in one table, a row for each, with date, animal and text; an empty official
 * ID gives way to the management ID, and a date that short cannot tell stays blank.
 */
import { short } from '@/core/dates'
import type { GeneralNotes_Form } from '@/models/entries/generalNotes'
import { whole } from '@/ui/tableRows'
import { tableOf, type Parts } from './report'

export const parts: Parts<Readonly<GeneralNotes_Form>> = (notes, texts) => [{
  title: 'GeneralNotes',
  tables: [tableOf<Readonly<GeneralNotes_Form>>({
    rows: notes,
    columns: [
      { key: 'EventDate', label: texts.EventDate, kind: 'date', text: ({ EventDate }) => short(EventDate) ?? '' },
      // A calf may still be without its official ID.
      { key: 'AnimalID', label: texts.AnimalID, value: ({ ID, ManagementID }) => whole(ID || ManagementID) },
      { key: 'Notes', label: texts.Notes, wide: true },
    ],
  })],
}]
