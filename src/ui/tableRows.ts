import { long, readDate } from '@/core/dates'
import { resCode } from '@/core/texts'
import { withItsComma } from '@/static/figures'
import { limbs, shortLimb } from '@/static/limbs'
import { fold, patternFor } from './fields/matching'

export type Cell = string | number | null | undefined

/** A variable of the theme, "--due", or a colour of the record's own, "#0d5b46". */
export type Colour = `--${string}` | `#${string}`

/** For a style on the screen. */
export const paint = (colour: Colour | null | undefined): string | undefined => (colour?.startsWith('--') ? `var(${colour})` : (colour ?? undefined))

/** A few letters, on a ground of their own colour where they have one. */
export interface Mark {
  text: string
  colour?: Colour
}

interface Shown<T> {
  /** The heading. */
  label: string
  /** A heading over all neighbours that name the same one. */
  under?: string
  /** Numbers and dates stand in the order of their values, texts in the order in which they read. */
  kind?: 'text' | 'number' | 'date'
  /** What the cell says when that isn't the value itself, or for dates DD/MM/YYYY. Text, never markup; it may hold line breaks. */
  text?: (row: T) => string
  align?: 'left' | 'center' | 'right'
  /** What the table is read for: where each row is a block, it stands large beside the first column. */
  main?: true
  /** Holds sentences, and needs the room of three. */
  wide?: true
  /** A long heading over a narrow column. */
  slanted?: true
  /** What there is on each foot, in the order of `limbs`. They stand two by two, as on the cow. */
  feet?: (row: T) => readonly (Mark | null)[]
  /** Marks the cell; in the column that the rows are grouped by, the heading of the group. */
  colour?: (row: T) => Colour | null
  /** Marks each line of the cell by itself. */
  colours?: (row: T) => readonly Colour[]
  /** What stands below the column, in a last row that no search and no order moves. Told the rows on show. */
  total?: (rows: readonly T[]) => string
  /** Not on show: there to group or to sort by. */
  hidden?: boolean
  /** The headings of its groups say how many rows stand below: "Mastitis (3)". */
  counted?: true
  /** What a group goes by, where two may read the same. */
  groupKey?: (row: T) => string
}

type CellField<T> = { [K in keyof T]-?: T[K] extends Cell ? K : never }[keyof T] & string

/** A column over a field of the rows, or over a value worked out from them. One list serves the screen and the documents. */
export type Column<T> =
  & Shown<T>
  & ({ key: CellField<T>; value?: undefined } | { key: string; value: (row: T) => Cell } | {
    key: string
    value?: undefined
    feet: NonNullable<Shown<T>['feet']>
  })

export interface Order {
  key: string
  descending?: boolean
}

/** A line of a table as it stands on a screen or a page: the heading of a group with its first row, or a row. */
export type Line<T> = { heading: string; colour: Colour | null; count: number; first: T; row?: undefined } | { row: T; heading?: undefined }

export interface Arrangement {
  /** The first counts most. An order of the grouping column puts the groups in order. */
  orders?: readonly Order[]
  /** The column whose equal texts stand together under a heading. */
  groupBy?: string
}

const valueOf = <T>(column: Column<T>, row: T): Cell => (column.value ? column.value(row) : (row[column.key as keyof T] as Cell))

/** "LF 3, RH 1": for searches, and where there is no room for the cell. */
const feetText = (marks: readonly (Mark | null)[]): string =>
  limbs.flatMap((limb, place) => (marks[place] ? `${shortLimb(limb)} ${marks[place].text}` : [])).join(', ')

/** The worst foot decides where the row stands. */
function worstOf(marks: readonly (Mark | null)[]): number | null {
  const scores = marks.flatMap((mark) => (mark ? Number(mark.text) || 0 : []))
  return scores.length ? Math.max(...scores) : null
}

export function cellText<T>(column: Column<T>, row: T): string {
  if (column.feet && !column.text) return feetText(column.feet(row))
  const text = column.text?.(row) ?? String(valueOf(column, row) ?? '')
  if (column.kind === 'number') return withItsComma(text)
  return column.kind === 'date' && !column.text ? (long(text) ?? '') : text
}

export const alignOf = <T>({ align, kind }: Column<T>): 'left' | 'center' | 'right' => align ?? (kind === 'number' ? 'right' : 'left')

function sortValue<T>(column: Column<T>, row: T): string | number | null {
  if (column.feet) return worstOf(column.feet(row))
  if (!column.kind || column.kind === 'text') return cellText(column, row) || null
  const value = valueOf(column, row)
  if (value == null || value === '') return null
  const number = column.kind === 'date' ? readDate(String(value))?.valueOf() : Number(value)
  return number === undefined || Number.isNaN(number) ? null : number
}

/** The rows in order, by the first of the orders and within it by the next. Cells without a value come last, either way. */
export function sortRows<T>(rows: readonly T[], columns: readonly Column<T>[], orders: readonly Order[]): T[] {
  const collator = new Intl.Collator(resCode, { numeric: true, sensitivity: 'base' })
  const used = orders.flatMap((order) => {
    const column = columns.find(({ key }) => key === order.key)
    return column ? [{ column, sign: order.descending ? -1 : 1 }] : []
  })
  const keyed = rows.map((row) => ({ row, keys: used.map(({ column }) => sortValue(column, row)) }))
  const compare = (
    one: string | number,
    other: string | number,
  ) => (typeof one === 'number' && typeof other === 'number' ? one - other : collator.compare(String(one), String(other)))
  keyed.sort((one, other) => {
    for (const [index, { sign }] of used.entries()) {
      const a = one.keys[index] ?? null
      const b = other.keys[index] ?? null
      if (a === b) continue
      if (a === null || b === null) return a === null ? 1 : -1
      const result = compare(a, b) * sign
      if (result) return result
    }
    return 0
  })
  return keyed.map(({ row }) => row)
}

/** Those in which something stands: wide tables stay legible. */
export const filledColumns = <T>(rows: readonly T[], columns: readonly Column<T>[]): Column<T>[] =>
  columns.filter((column) => column.hidden || rows.some((row) => cellText(column, row)))

/** Of a group with that many rows, one of which is given. */
const headingOf = <T>(column: Column<T>, row: T, count: number): string => cellText(column, row) + (column.counted ? ` (${count})` : '')

/** Which rows belong to one group. */
export const groupKeyOf = <T>(column: Column<T>, row: T): string => column.groupKey?.(row) ?? cellText(column, row)

/** Those of one group, under their heading. */
export const groupLines = <T>(column: Column<T>, rows: readonly T[]): Line<T>[] => [{
  heading: headingOf(column, rows[0]!, rows.length),
  colour: column.colour?.(rows[0]!) ?? null,
  count: rows.length,
  first: rows[0]!,
}, ...rows.map((row) => ({ row }))]

/** The rows in order, those of a group together under its heading. */
export function arrange<T>(rows: readonly T[], columns: readonly Column<T>[], { orders = [], groupBy }: Arrangement): Line<T>[] {
  const column = columns.find(({ key }) => key === groupBy)
  const inOrder = sortRows(rows, columns, orders.filter(({ key }) => key !== groupBy))
  if (!column) return inOrder.map((row) => ({ row }))

  const groups = new Map<string, T[]>()
  for (const row of inOrder) {
    const key = groupKeyOf(column, row)
    const group = groups.get(key)
    if (group) group.push(row)
    else groups.set(key, [row])
  }
  const firsts = sortRows([...groups.values()].map(([first]) => first!), columns, [orders.find(({ key }) => key === groupBy) ?? { key: column.key }])
  return firsts.flatMap((first) => groupLines(column, groups.get(groupKeyOf(column, first))!))
}

/** The headings over columns, each with how many it stands over; none for a table without. */
export function headingsOver(columns: readonly { under?: string }[]): { text: string; span: number }[] {
  if (!columns.some(({ under }) => under)) return []
  const groups: { text: string; span: number }[] = []
  for (const { under: text = '' } of columns) {
    const last = groups.at(-1)
    if (last && last.text === text) last.span++
    else groups.push({ text, span: 1 })
  }
  return groups
}

/** The texts of the last row, one for each column; null for a table without totals. */
export const totalsOf = <T>(rows: readonly T[], columns: readonly Column<T>[]): string[] | null =>
  columns.some(({ total }) => total) ? columns.map(({ total }) => total?.(rows) ?? '') : null

/** No line ends within it: an official ID is read in one go. */
export const whole = (text: string): string => text.replaceAll(' ', '\u00a0')

/** What a search looks through: the cells on show. */
export const searchText = <T>(columns: readonly Column<T>[], row: T): string =>
  fold(columns.filter(({ hidden }) => !hidden).map((column) => cellText(column, row)).join('|'))

/** Fits rows that hold every typed word, in any cell and order. */
export function rowFilter(typed: string): (text: string) => boolean {
  const patterns = typed.split(/\s+/).flatMap((word) => patternFor(word) ?? [])
  return (text) => patterns.every((pattern) => text.search(pattern) >= 0)
}
