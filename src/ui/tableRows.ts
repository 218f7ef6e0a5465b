import { readDate } from '@/core/dates'
import { resCode } from '@/core/texts'
import { fold, patternFor } from './matching'

interface Shared {
  label: string
  align?: 'left' | 'center' | 'right'
}

/** A column over a field of the rows. The same list serves the screen and the documents. */
export type Column<T> =
  | { [K in keyof T & string]: Shared & {
      key: K
      /** `hidden` ones are there to group and to sort by. */
      kind?: 'text' | 'number' | 'date' | 'hidden'
      /** The text of the cell; by default the value, and DD/MM/YYYY for dates. */
      format?: (value: T[K], row: T) => string
      /** False for none; a function gives what to sort by instead of the value. */
      sort?: false | ((row: T) => string | number | null)
    } }[keyof T & string]
  | (Shared & { key: 'actions'; kind: 'actions' })

export interface Order {
  key: string
  descending?: boolean
}

export const isSortable = <T>(column: Column<T>): boolean => column.kind !== 'actions' && column.sort !== false

export function cellText<T>(column: Column<T>, row: T): string {
  if (column.kind === 'actions') return ''
  const value = row[column.key]
  if (column.format) return column.format(value, row)
  if (column.kind === 'date') return readDate(value as string | null)?.format('DD/MM/YYYY') ?? ''
  return value == null ? '' : String(value)
}

function sortValue<T>(column: Column<T>, row: T): string | number | null {
  if (column.kind === 'actions') return null
  if (column.sort) return column.sort(row)
  const value: unknown = row[column.key]
  if (column.kind === 'date') return readDate(value as string | null)?.valueOf() ?? null
  if (column.kind === 'number') return value == null || value === '' || Number.isNaN(Number(value)) ? null : Number(value)
  return cellText(column, row) || null
}

/** The rows in order, by the first of the orders and within it by the next. Cells without a value come last, either way. */
export function sortRows<T>(rows: readonly T[], columns: readonly Column<T>[], orders: readonly Order[]): T[] {
  const collator = new Intl.Collator(resCode, { numeric: true, sensitivity: 'base' })
  const used = orders.flatMap((order) => {
    const column = columns.find(({ key }) => key === order.key)
    return column ? [{ column, sign: order.descending ? -1 : 1 }] : []
  })
  const keyed = rows.map((row) => ({ row, keys: used.map(({ column }) => sortValue(column, row)) }))
  const compare = (one: string | number, other: string | number) => (typeof one === 'number' && typeof other === 'number' ? one - other : collator.compare(String(one), String(other)))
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

/** What a search looks through: the cells on show. */
export const searchText = <T>(columns: readonly Column<T>[], row: T): string =>
  fold(columns.filter(({ kind }) => kind !== 'hidden').map((column) => cellText(column, row)).join('|'))

/** Fits rows that hold every typed word, in any cell and order. */
export function rowFilter(typed: string): (text: string) => boolean {
  const patterns = typed.split(/\s+/).flatMap((word) => patternFor(word) ?? [])
  return (text) => patterns.every((pattern) => text.search(pattern) >= 0)
}
