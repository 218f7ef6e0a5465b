import { format, type Texts } from '@/core/texts'
import type { Task } from '@/models/tasks/Task'
import { arrange, cellText, type Arrangement, type Column, type Line } from '@/ui/tableRows'
import { paperTable, type Section } from '../documents/content'
import type { DocumentKind } from '../documents/kinds'

/** What a task's records say, as a table on the screen and as a document. A form names its report; page, menu and document come from here. */
export interface Report<Row extends object = object> extends Omit<DocumentKind, 'sections'>, Arrangement {
  route: `#${string}`
  rows: (task: Task) => readonly Row[]
  /** The texts are told, because a document can be in another language than the screen. */
  columns: (texts: Texts) => readonly Column<Row>[]
  /** Of the table in the document. */
  heading?: (texts: Texts) => string
  /** What all rows together say. It stands above the table and no search changes it. */
  above?: (rows: readonly Row[], texts: Texts) => readonly Above[]
}

export type Above = Extract<Section, { kind: 'heading' | 'facts' | 'picture' }>

/** Forgets the kind of rows, so that reports can stand in one list. */
export const defineReport = <Row extends object>(report: Report<Row>): Report => report as unknown as Report

/** The report as a document, with these lines when somebody has searched and sorted on the screen. */
export const documentOf = <Row extends object>(report: Report<Row>, task: Task, shown?: readonly Line<Row>[]): DocumentKind => ({
  ...report,
  sections: ({ texts }) => sectionsOf(report, report.rows(task), texts, shown),
})

function sectionsOf<Row extends object>(report: Report<Row>, rows: readonly Row[], texts: Texts, shown?: readonly Line<Row>[]): Section[] {
  if (!rows.length) return []
  const columns = report.columns(texts)
  const lines = shown ?? arrange(rows, columns, report)
  const count = lines.filter(({ row }) => row).length
  const title = [report.heading?.(texts), count < rows.length && format(texts.FORMATO0FORMATCOfFORMATO1FORMATCRecords, count, rows.length)].filter(Boolean).join(' · ')
  const group = columns.find(({ key }) => key === report.groupBy)
  return [
    ...(report.above?.(rows, texts) ?? []),
    paperTable(columns.filter((column) => column !== group), group ? reworded(lines, group) : lines, title || undefined),
  ]
}

/** The groups' headings in the document's language: those of the screen are in its own. */
const reworded = <Row>(lines: readonly Line<Row>[], group: Column<Row>): Line<Row>[] =>
  lines.map((line, index) => (line.heading === undefined ? line : { ...line, heading: cellText(group, lines[index + 1]!.row!) }))
