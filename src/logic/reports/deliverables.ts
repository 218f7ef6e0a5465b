import type { Texts } from '@/core/texts'
import type { Task } from '@/models/tasks/Task'
import { clientRows, productColumns } from '../documents/deliveryNote'
import type { NoteRow } from '../notes/rows'
import { tableOf, type ReportTable } from './report'

/** What was delivered for a disease case, as the delivery note says it. */
export const deliverables = ({ Note }: Task, caseID: string, texts: Texts): ReportTable =>
  tableOf<NoteRow>({
    title: texts.CaseDeliverables,
    search: false,
    fixed: true,
    rows: Note ? clientRows(Note, texts, caseID) : [],
    columns: [{ key: 'name', label: texts.ProductsServices }, ...productColumns(texts, false)],
  })
