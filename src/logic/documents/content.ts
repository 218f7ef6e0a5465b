import type { Shares } from '@/ui/shares'
import { alignOf, cellText, totalsOf, type Colour, type Column, type Line } from '@/ui/tableRows'

/** A document as plain data: the worker that draws it gets nothing else. Sizes are in points, 1/72 inch. */
export interface Paper {
  format: 'a4' | 'a3'
  orientation: 'p' | 'l'
  head: Head
  title?: string
  /** The client's address stands above the title. */
  isAddressFirst?: boolean
  sections: readonly Section[]
  /** The user's own, below the last section. */
  signature?: { image: string; title: string }
  /** The word for "Page": every page then gets its number. */
  page?: string
  /** What the law wants at the foot of every page. */
  notice?: string
  /** What stands in place of signs that the font lacks. */
  signs?: Readonly<Record<string, string>>
  /** French has a blank before a colon. */
  isFrench?: boolean
}

export interface Head {
  /** A PNG as a data URL. Without one, or when it can't be read, the branch's name stands in its place. */
  logo?: string
  branch: string
  branchAddress: readonly string[]
  clientAddress: readonly string[]
  /** The practice's address stands at the left, the logo and the client at the right. */
  isSided?: true
  /** In a box in the upper right corner of every page: "Prescription No." and the number. */
  number?: { label: string; value: string }
}

export type Section =
  | { kind: 'heading'; text: string }
  /** Wrapped over the width of the page, and over as many pages as it takes. */
  | { kind: 'text'; text: string }
  /** Short values with what they mean, side by side. */
  | { kind: 'facts'; facts: readonly { label: string; value: string }[] }
  | ({ kind: 'table' } & PaperTable)
  | Shares
  /**
   * A PNG or JPEG as a data URL, as large as fits into the box. Its title stays with it. One that `shrinks` is never larger than
   * its own dots, and stays on a page with any room for it.
   */
  | { kind: 'picture'; title?: string; image: string; width: number; height: number; shrinks?: true }
  /** Two side by side, each with its parts named beside it. */
  | { kind: 'doughnuts'; doughnuts: readonly Doughnut[] }
  /** Two side by side under their titles. */
  | { kind: 'charts'; charts: readonly { title: string; image: string }[] }
  /** Side by side, with a line around each, over the width of the page unless they have their own. What doesn't fit goes on in boxes on the next page. */
  | { kind: 'boxes'; boxes: readonly Box[]; width?: number }
  /** Side by side, each over its line. */
  | { kind: 'signatures'; signatures: readonly Signature[] }
  | ({ kind: 'month' } & PaperMonth)
  /** With the document's head, if this page goes to somebody by itself. */
  | { kind: 'page'; orientation?: 'p' | 'l'; hasHead?: boolean }

export interface Box {
  title?: string
  lines: readonly BoxLine[]
}

export interface BoxLine {
  /** Stands before the text, in bold. */
  label?: string
  text: string
}

export interface Signature {
  name: string
  title: string
  /** Without one there is room to sign on paper. */
  image: string | null
}

export interface Doughnut {
  title: string
  image: string
  /** Totals have no colour. */
  legend: readonly { text: string; colour?: string }[]
}

/** A page of a calendar. Days that hold too much for it stand in a table after it. */
export interface PaperMonth {
  title: string
  /** From Monday on. */
  weekdays: readonly string[]
  weeks: readonly (readonly PaperDay[])[]
  addendum: {
    title: string
    /** Sends the reader of a full day there, with the number of its animals. */
    hint: string
    /** "{0} {0:animal|animals}" */
    animals: string
    /** Of time, name, dose and animals. */
    columns: readonly string[]
  }
}

export interface PaperDay {
  number: number
  date: string
  /** Of the month before or after. */
  isOutside: boolean
  /** What was given says so, and has ticked boxes. */
  due: readonly { time: string; name: string; dose: string; animals: readonly string[]; given?: string }[]
}

export interface PaperTable {
  title?: string
  /** Between the title and the table. */
  note?: string
  columns: readonly { label: string; under?: string; align: 'left' | 'center' | 'right'; slanted?: true }[]
  lines: readonly PaperLine[]
  /** Has no groups, and may stand side by side with itself where its lines are short. */
  isList?: boolean
  totals?: readonly string[] | null
}

/** The heading of a group, or a row. Colours are "#0d5b46". */
export type PaperLine =
  | { heading: string; colour?: string }
  | {
    heading?: undefined
    cells: readonly PaperCell[]
    /** Says more about the row above, and stays with it. */
    isRemark?: true
  }

export interface PaperCell {
  text: string
  /** Of a remark: how many columns it takes. */
  span?: number
  colour?: string
  /** One for each line of the text. */
  colours?: readonly (string | undefined)[]
  /** Stand two by two in place of the text. */
  feet?: readonly ({ text: string; colour?: string } | null)[]
}

/** Paper is light: the page's root has the light theme's colours, whatever its body shows. */
export const paint = (colour: Colour | null | undefined): string | undefined =>
  colour?.startsWith('--') ? getComputedStyle(document.documentElement).getPropertyValue(colour).trim() || undefined : (colour ?? undefined)

/** The rows of a table in the order in which they stand on the screen. */
export function paperTable<T>(columns: readonly Column<T>[], lines: readonly Line<T>[], above: Pick<PaperTable, 'title' | 'note' | 'isList'>): Section {
  const visible = columns.filter(({ hidden }) => !hidden)
  const rows = lines.flatMap(({ row }) => (row ? [row] : []))
  const cellOf = (column: Column<T>, row: T): PaperCell => ({
    text: column.feet ? '' : cellText(column, row),
    colour: paint(column.colour?.(row)),
    colours: column.colours?.(row).map(paint),
    feet: column.feet?.(row).map((mark) => mark && { text: mark.text, colour: paint(mark.colour) }),
  })
  return {
    kind: 'table',
    ...above,
    columns: visible.map((column) => ({ label: column.label, under: column.under, align: alignOf(column), slanted: column.slanted })),
    lines: lines.map((line): PaperLine =>
      line.heading === undefined
        ? { cells: visible.map((column) => cellOf(column, line.row)) }
        : { heading: line.heading, colour: paint(line.colour) }
    ),
    totals: totalsOf(rows, visible),
  }
}
