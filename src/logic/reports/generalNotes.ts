import { short } from '@/core/dates'
import type { GeneralNotes_Form } from '@/models/entries/generalNotes'
import { payloadOf } from '@/models/tasks/DataEntry'
import { entriesOf } from '@/models/tasks/entries'
import { DataEntryFormTypes } from '@/static/forms'
import { reportType } from '@/static/reports'
import { whole } from '@/ui/tableRows'
import { defineReport, tableOf } from './report'

export const generalNotesReport = defineReport<Readonly<GeneralNotes_Form>>({
  type: reportType.GeneralNotes,
  name: 'GeneralNotes',
  route: '#GeneralReport',
  orientation: 'l',
  subject: (texts) => texts.GeneralReport,
  title: (texts) => texts.GeneralNotesReport,
  rows: (task) => entriesOf(task, DataEntryFormTypes.GeneralNotes).map((entry) => payloadOf<GeneralNotes_Form>(entry)),
  parts: (notes, texts) => [{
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
  }],
})
