import type { WallTime } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { upper } from '@/core/ids'
import { format, type TextKey, type Texts } from '@/core/texts'
import { groupBy, pause, type Named } from '@/core/values'
import { inWords } from '@/models/clients/names'
import type { Task } from '@/models/tasks/Task'
import { readElsewhere } from '@/models/treatments/tracker'
import { chartPicture, isEmptyDrawing, type Drawing } from '@/ui/chart'
import { arrange, groupKeyOf, groupLines, whole, type Arrangement, type Colour, type Column, type Line } from '@/ui/tableRows'
import { paint, paperTable, type Section } from '../documents/content'
import type { DocumentKind, Inputs } from '../documents/kinds'
import type { CalendarDay } from './calendar'
import { monthsOf } from './months'

/** What a task's records say, on the screen and as a document. A form names its report; page, menu and document come from here. */
export interface Report<Row extends object = object> extends Omit<DocumentKind, 'sections'> {
  route: `#${string}`
  /** What it tells of: without any there is no report. */
  rows: (task: Task) => readonly Row[]
  /** The day that stands behind its title, where that isn't the task's. */
  dayOf?: (task: Task) => WallTime
  /** What the menu counts, where one record gives several rows. */
  count?: (task: Task) => number
  /** It tells what the practice has planned, too. */
  hasCalendar?: true
  /** Loaded when the report is first opened: most visits open few. */
  load: () => Promise<{ parts: Parts<Row> }>
}

/** A form's report tells of the form's payloads, unless it has `rows` of its own: `registerForm` adds them. */
type Described<Row extends object> = Omit<Report<Row>, 'rows'> & Partial<Pick<Report<Row>, 'rows'>>

/** Tabs on the screen, one below the other on paper. The texts are told, because a document can be in another language than the screen. */
export type Parts<Row extends object = object> = (rows: readonly Row[], texts: Texts, task: Task) => readonly ReportPart[]

/** One without content doesn't show. */
export interface ReportPart {
  /** Names the tab, and on paper a table without a heading of its own. */
  title: TextKey
  /** Tells of this alone, whose name stands in place of the title and begins a page. Users may give a name twice. */
  about?: Named
  /** What all rows together say. It stands above the tables and no search changes it. */
  above?: readonly Above[]
  tables?: readonly ReportTable[]
  /** What is due on which day. */
  calendar?: readonly CalendarDay[]
  /** Of its pages: a table of many columns needs their long side. Without one it goes on where the part before it ends. */
  orientation?: 'p' | 'l'
}

/** A part as it stands among the others. */
export const tabOf = ({ title, about }: ReportPart, texts: Texts): Named => about ?? { ID: title, Name: texts[title] }

export type Above = Extract<Section, { kind: 'heading' | 'text' | 'facts' | 'shares' }> | { kind: 'charts'; charts: readonly ReportChart[] }

/** The parts of a doughnut are named beside it, the series of other charts within it. */
export interface ReportChart {
  title: string
  drawing: Drawing
  /** Has a landscape page of its own on paper. */
  large?: true
  /** Stands beside another one where there is room. */
  half?: true
  /** Beside a doughnut, when more than its parts. */
  legend?: Legend
}

/** A total over the next parts has no colour. */
type Legend = readonly { text: string; colour?: string }[]

/** What stands beside a doughnut. */
export const legendOf = ({ drawing, legend }: ReportChart): Legend =>
  legend ?? (drawing.categories ?? []).map((text, index) => ({ text, colour: drawing.series[0]!.colours![index]! }))

export interface ReportTable<Row extends object = object> extends Arrangement {
  /** Its own heading, where the part's title says too little of it. */
  title?: string
  /** What its columns leave unsaid. */
  note?: string
  /** False for a few lines in which nobody looks for one. */
  search?: boolean
  /** The order of its rows says something: nobody changes it. */
  fixed?: boolean
  /** Its rows may be short: on paper, they then stand side by side. */
  isList?: boolean
  /** Shows more of a row that was tapped on the screen. */
  open?: (row: Row) => void
  /** As many in every language, in the same order: a document finds those that were searched on the screen by their places. */
  rows: readonly Row[]
  columns: readonly Column<Row>[]
  /** Stand above the table and show the rows that its search leaves. */
  charts?: (shown: readonly Row[]) => readonly ReportChart[]
}

/** Forget the kind of rows, so that reports can stand in one list, and tables of one report beside each other. */
export const defineReport = <Row extends object>(report: Described<Row>): Report => report as unknown as Report
export const tableOf = <Row extends object>(table: ReportTable<Row>): ReportTable => table as unknown as ReportTable

interface Identified {
  ID: string
  ManagementID: string
}

/** Which animal a row is about, in every table. */
export const animalColumns = (texts: Texts) =>
  [
    { key: 'ManagementID', label: texts.ManagementID },
    { key: 'ID', label: texts.AnimalID, text: ({ ID }: Identified) => whole(inWords(ID ?? '', texts)) },
  ] as const satisfies readonly Column<Identified>[]

export const byAnimal = [{ key: 'ManagementID' }, { key: 'ID' }] as const

/** How often each of them stands there, in the order in which they first do. */
export function tally<Value>(values: Iterable<Value>): Map<Value, number> {
  const counts = new Map<Value, number>()
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1)
  return counts
}

export interface Used extends Named {
  count: number
}

/** The same for what has an ID: two may have one name in a single language. What was typed goes by its name. */
export function tallyByID(entries: readonly Named[]): Used[] {
  const keyOf = ({ ID, Name }: Named): string => upper(ID) || Name
  const first = new Map(entries.toReversed().map((entry) => [keyOf(entry), entry]))
  return [...tally(entries.map(keyOf))].map(([key, count]) => ({ ...first.get(key)!, count }))
}

/** Names a table among all of a report. */
export const placeOf = ({ title, about }: ReportPart, table: number): string => `${about?.ID ?? title} ${table}`

/** All rows of a table on the screen, and its lines as somebody has searched and sorted them. */
export interface ShownTable {
  rows: readonly object[]
  lines: readonly Line<object>[]
}

/** By its place. */
export type Shown = ReadonlyMap<string, ShownTable>

/** What there is to show of a report, once its parts are loaded. */
export function partsOf({ rows: rowsOf }: Report, parts: Parts, task: Task, texts: Texts): ReportPart[] {
  const rows = rowsOf(task)
  return rows.length ? withContent(parts(rows, texts, task)) : []
}

export const withContent = (parts: readonly ReportPart[]): ReportPart[] =>
  parts.map(withoutBlanks).filter(({ above, tables, calendar }) => above?.length || tables?.length || calendar?.length)

function withoutBlanks(part: ReportPart): ReportPart {
  const above = part.above?.map((one) => (one.kind === 'charts' ? { ...one, charts: one.charts.filter(({ drawing }) => !isEmptyDrawing(drawing)) } : one))
  return { ...part, above: above?.filter((one) => one.kind !== 'charts' || one.charts.length), tables: part.tables?.filter(({ rows }) => rows.length) }
}

/** Reads what a report's parts need. What other visits have given of the planned treatments is not to be given again. */
export async function partsFor(report: Report, task: Task): Promise<Parts> {
  const [{ parts }] = await Promise.all([report.load(), report.hasCalendar && readElsewhere(task).catch(RecordError)])
  return parts
}

/** The report as a document, its tables as they stand on the screen. */
export const documentOf = (report: Report, task: Task, shown?: Shown): DocumentKind =>
  documentFrom(report, async (texts) => partsOf(report, await partsFor(report, task), task, texts), shown)

/** Parts as a document, one below the other. */
export const documentFrom = (
  kind: Omit<DocumentKind, 'sections'>,
  partsIn: (texts: Texts, inputs: Inputs) => Promise<readonly ReportPart[]>,
  shown?: Shown,
): DocumentKind => ({
  ...kind,
  async sections(inputs) {
    // A large report leaves the screen its turns, so that the spinner goes on.
    await pause()
    const parts = await partsIn(inputs.texts, inputs)
    const sections: Section[] = []
    let side = kind.orientation
    for (const part of parts) {
      await pause()
      const { orientation = side } = part
      if (orientation !== side || (part.about && sections.length)) sections.push({ kind: 'page', orientation })
      if (part.about) sections.push({ kind: 'heading', text: part.about.Name })
      side = orientation
      sections.push(...(await sectionsOf(part, side, parts.length > 1 || !!part.above, inputs, shown)))
    }
    return withoutEmptyPages(sections)
  },
})

type Side = 'p' | 'l'

/** The rows of lines that stand on show. */
export const rowsIn = <Row>(lines: readonly Line<Row>[]): Row[] => lines.flatMap(({ row }) => row ?? [])

/** A large chart leaves its page as it found the others, also when nothing comes after it. */
const withoutEmptyPages = (sections: readonly Section[]): Section[] =>
  sections.filter(({ kind }, index) => kind !== 'page' || (index < sections.length - 1 && sections[index + 1]!.kind !== 'page'))

async function sectionsOf(part: ReportPart, side: Side, isNamed: boolean, inputs: Inputs, shown?: Shown): Promise<Section[]> {
  const { above = [], tables = [], calendar = [] } = part
  const { texts } = inputs
  const figures = await Promise.all(above.map((one) => aboveSections(one, side)))
  const tableSections = await Promise.all(tables.map(async (table, index) => {
    const lines = linesAsShown(table, shown?.get(placeOf(part, index)))
    const charts = table.charts?.(lines ? rowsIn(lines) : table.rows) ?? []
    return [
      ...(await chartSections(charts.filter(({ drawing }) => !isEmptyDrawing(drawing)), side)),
      tableSection(table, table.title ?? (isNamed ? tabOf(part, texts).Name : ''), texts, lines),
    ]
  }))
  return [...figures.flat(), ...tableSections.flat(), ...monthsOf(calendar, inputs)]
}

async function aboveSections(one: Above, side: Side): Promise<Section[]> {
  if (one.kind === 'charts') return chartSections(one.charts, side)
  if (one.kind !== 'shares') return [one]
  return [{ ...one, parts: one.parts.map((part) => ({ ...part, colour: paint(part.colour) as Colour })) }]
}

const usualBox = { width: 555, height: 240 }
const largeBox = { width: 811, height: 400 }
const halfBox = { width: 270, height: 180 }

async function plainChart({ title, drawing, large }: ReportChart, side: Side): Promise<Section[]> {
  const box = large ? largeBox : usualBox
  const picture: Section = { kind: 'picture', title, image: (await chartPicture(drawing, box))!, ...box }
  return large && side === 'p' ? [{ kind: 'page', orientation: 'l' }, picture, { kind: 'page', orientation: side }] : [picture]
}

async function chartSections(charts: readonly ReportChart[], side: Side): Promise<Section[]> {
  const isRound = ({ drawing }: ReportChart): boolean => drawing.kind === 'doughnut'
  const round = await Promise.all(
    charts.filter(isRound).map(async (chart) => ({
      title: chart.title,
      image: (await chartPicture({ ...chart.drawing, legend: false }, { width: 170, height: 170 }))!,
      legend: legendOf(chart),
    })),
  )
  const halves = await Promise.all(
    charts.filter(({ half }) => half).map(async ({ title, drawing }) => ({ title, image: (await chartPicture(drawing, halfBox))! })),
  )
  const others = await Promise.all(charts.filter((chart) => !isRound(chart) && !chart.half).map((chart) => plainChart(chart, side)))
  return [
    ...(round.length ? [{ kind: 'doughnuts' as const, doughnuts: round }] : []),
    ...(halves.length ? [{ kind: 'charts' as const, charts: halves }] : []),
    ...others.flat(),
  ]
}

/** The document's own rows, in its own words. When something was recorded meanwhile, all of them. */
function linesAsShown({ rows, columns, groupBy: key }: ReportTable, shown?: ShownTable): Line<object>[] | undefined {
  if (shown?.rows.length !== rows.length) return undefined
  const places = new Map(shown.rows.map((row, place) => [row, place]))
  const left = rowsIn(shown.lines).flatMap((row) => rows[places.get(row) ?? -1] ?? [])
  const group = columns.find((column) => column.key === key)
  return group
    ? [...groupBy(left, (row) => groupKeyOf(group, row)).values()].flatMap((rowsOfGroup) => groupLines(group, rowsOfGroup))
    : left.map((row) => ({ row }))
}

function tableSection({ rows, columns, note, isList, ...arrangement }: ReportTable, title: string, texts: Texts, shown?: readonly Line<object>[]): Section {
  const lines = shown ?? arrange(rows, columns, arrangement)
  const count = lines.filter(({ row }) => row).length
  const heading = [title, count < rows.length && format(texts.FORMATO0FORMATCOfFORMATO1FORMATCRecords, count, rows.length)].filter(Boolean).join(' · ')
  const group = columns.find(({ key }) => key === arrangement.groupBy)
  return paperTable(columns.filter((column) => column !== group), lines, { title: heading || undefined, note, isList })
}
