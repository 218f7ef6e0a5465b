/*
 * Registers the case book as an entry form whose records are the cases that bookOf reads from a
 * task, with no animal of their own. Each case travels as the payload of an item, and the columns
 * draw their cells from that payload. The page and the report module come in by dynamic import, so
 * registering the form loads neither.
 */
import { isTablet } from '@/core/screen'
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { deletionQuestion } from '@/logic/cases/caseDeletion'
import { ownEntries, registerForm, type EntryForm } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import { bookOf, type BookCase } from '@/models/caseBook/case'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'

export const caseBook = registerForm<EntryForm<BookCase>>({
  type: DataEntryFormTypes.ExDxTxPx,
  title: 'ExaminationTreatment',
  route: '#ExDxTxPx',
  page: () => import('./CaseBook.vue'),
  // Both conditions must hold, and they are asked at each call, since access and screen aren't
  // settled when this module is imported.
  isAvailable: () => isAccessible(solutions.ExDxTxPx) && isTablet(),
  onTablets: true,
  libraries: 'CaseBook',
  records: {
    ...ownEntries(DataEntryFormTypes.ExDxTxPx),
    hasAnimal: false,
    items: (task) => bookOf(task).map((one) => ({ ID: one.ID, payload: one })),
    deletion: (one) => deletionQuestion(one),
    // A function, so that the labels are read from res when the columns are wanted and not at
    // import.
    columns: () => [
      { key: 'Name', label: res.Case, value: ({ payload }) => payload.Name },
      { key: 'Animals', label: res.Animals, kind: 'number', value: ({ payload }) => payload.Animals.length },
      { key: 'Products', label: res.Products, kind: 'number', value: ({ payload }) => payload.Products.length },
      { key: 'Notes', label: res.Notes, wide: true, value: ({ payload }) => payload.Notes },
    ],
  },
  report: defineReport<BookCase>({
    type: reportType.ExDxTxPx,
    name: 'ExDxTxPx',
    route: '#ExDxTxPxReport',
    orientation: 'p',
    title: (texts) => texts.ExaminationTreatmentReport,
    load: () => import('@/logic/reports/caseBook'),
  }),
})
