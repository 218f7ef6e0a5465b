import { autoTable, type CellDef, type CellHookData, type Row, type RowInput, type Styles, type UserOptions } from 'jspdf-autotable'
import type { PaperCell, PaperLine, PaperTable } from '../content'
import { headingsOver } from '@/ui/tableRows'
import { addEllipsis, sum } from './fitting'
import { edge, muted, pageBottom, slate, type Sheet } from './sheet'

/** Of the letters. */
const largest = 9
/** As shares of the letters' size, so that a table with small letters is narrow as a whole. */
const beside = 0.8
/** A coloured square before the text, as on the screen. */
const mark = { size: 0.75, gap: 0.5 }
const headHeight = 28
export const gapBelow = 28
/** What the headings and both edges of a page take at most, but for turned ones. */
const aroundRows = 130
/** One of four feet, and the turn of a heading over a narrow column. */
const foot = 1.3
const footWidth = 2 * foot + beside
const slant = 60
/** How far the table's library writes figures above the middle of their line. */
const raised = 0.09

const cellsIn = ({ lines }: PaperTable, column: number): PaperCell[] =>
  lines.flatMap((line) => (line.heading === undefined && !line.isRemark && line.cells[column] ? [line.cells[column]] : []))

const hasFeet = (table: PaperTable, column: number): boolean => cellsIn(table, column).some(({ feet }) => feet)

const isMarked = (table: PaperTable, column: number): boolean => cellsIn(table, column).some(({ colour, colours }) => colour ?? colours?.length)

/** The width of the longest word, as a share of the letters' size. What a hard space holds together is one. */
function longestWord(sheet: Sheet, texts: readonly string[]): number {
  const words = new Set(texts.flatMap((text) => text.split(/[ \n]+/)))
  return [...words].reduce((widest, word) => Math.max(widest, sheet.doc.getStringUnitWidth(word)), 0)
}

/** What a sentence asks for, as a share of the letters' size: with room for single words alone, a remark would take a dozen lines. */
const sentence = 18

function longestLine(sheet: Sheet, texts: readonly string[]): number {
  const lines = new Set(texts.flatMap((text) => text.split('\n')))
  return [...lines].reduce((widest, line) => Math.max(widest, sheet.doc.getStringUnitWidth(line)), 0)
}

/** What a column asks for, as shares of the letters' size: at least, for cells without a broken line, and for such a heading. */
type Wish = readonly [least: number, cells: number, heading: number]

function wishesOf(sheet: Sheet, table: PaperTable): Wish[] {
  sheet.style('bold')
  const wishes = table.columns.map(({ label, slanted }, column): Wish => {
    if (hasFeet(table, column)) return [footWidth, footWidth, footWidth]
    const texts = cellsIn(table, column).map(({ text }) => text)
    const headings = [slanted ? '' : label, table.totals?.[column] ?? '']
    const longest = longestLine(sheet, texts)
    const around = 2 * beside + (isMarked(table, column) ? mark.size + mark.gap : 0)
    const least = Math.max(longestWord(sheet, [...headings, ...texts]), Math.min(sentence, longest))
    const cells = Math.max(least, longest)
    return [least + around, cells + around, Math.max(cells, longestLine(sheet, headings)) + around]
  })
  sheet.style('normal')
  return wishes
}

/** Wide tables get smaller letters, so that words stay whole and sentences have room. */
const sizeFor = (wishes: readonly Wish[], room: number): number =>
  Math.min(largest, Math.max(5, Math.floor((room / sum(wishes.map(([least]) => least))) * 4) / 4))

/** All columns come as near to what they ask for as there is room. */
function grant(widths: readonly number[], asked: readonly number[], room: number): number[] {
  const share = Math.min(1, Math.max(0, room - sum(widths)) / Math.max(1, sum(asked) - sum(widths)))
  return widths.map((width, column) => width + share * (asked[column]! - width))
}

function widthsFor(wishes: readonly Wish[], fontSize: number, room: number): number[] {
  const [least, cells, headings] = [0, 1, 2].map((step) => wishes.map((wish) => wish[step]! * fontSize)) as [number[], number[], number[]]
  const widths = grant(grant(least, cells, room), headings, room)
  const isFixed = (column: number): boolean => wishes[column]![0] === footWidth
  const growing = sum(widths.filter((_, column) => !isFixed(column)))
  return widths.map((width, column) => (isFixed(column) ? width : width + ((room - sum(widths)) * width) / growing))
}

/** Of a table with few lines. */
export function heightOf(sheet: Sheet, table: PaperTable): number {
  const { columns, lines, totals } = table
  const room = sheet.width - 2 * edge
  const wishes = wishesOf(sheet, table)
  const fontSize = sizeFor(wishes, room)
  const widths = widthsFor(wishes, fontSize, room).map((width) => width - 2 * beside * fontSize)
  sheet.doc.setFontSize(fontSize)
  const linesOf = ({ text, feet, span }: PaperCell, column: number): number =>
    feet ? 2 * foot : (sheet.doc.splitTextToSize(text, span ? (room * span) / columns.length : widths[column]!) as string[]).length
  const rows = lines.map((line) => {
    if (line.heading !== undefined) return 58
    return Math.max(18, 8 + sheet.doc.getLineHeightFactor() * fontSize * Math.max(...line.cells.map(linesOf)))
  })
  return sum(rows) + headHeightOf(sheet, table, fontSize) + (headingsOver(columns).length ? 20 : 0) + (totals ? 20 : 0)
}

const aligned = (texts: readonly string[], { columns }: PaperTable): CellDef[] =>
  texts.map((content, index) => ({ content, styles: { halign: columns[index]?.align } }))

/** On which lines of a cell its paragraphs begin: the table's library has broken long ones. */
function paragraphsIn({ text, raw }: CellHookData['cell']): number[] {
  const lettersOf = (words: string): number => words.replace(/\s/g, '').length
  let [line, left] = [0, 0]
  return String((raw as CellDef | null)?.content ?? raw).split('\n').map((paragraph) => {
    const start = line
    for (left += lettersOf(paragraph); left > 0 && line < text.length; line++) left -= lettersOf(text[line]!)
    return start
  })
}

function drawMark({ doc }: Sheet, cell: CellHookData['cell'], colour: string, line = 0): void {
  const { fontSize, halign } = cell.styles
  const { x, y } = cell.getTextPos()
  const width = doc.getTextWidth(cell.text[line] ?? '')
  const size = mark.size * fontSize
  const start = { left: x, justify: x, center: x - width / 2, right: x - width }[halign] - mark.gap * fontSize - size
  const middle = y - ((cell.text.length - 1) / 2 - line) * doc.getLineHeight() - raised * fontSize
  doc.setFillColor(colour).setDrawColor(255).setLineWidth(0.5).roundedRect(start, middle - size / 2, size, size, size / 4, size / 4, 'DF')
}

/** Two by two, each in its colour. */
function drawFeet({ doc }: Sheet, { x, y, width, height, styles: { fontSize } }: CellHookData['cell'], feet: NonNullable<PaperCell['feet']>): void {
  if (!feet.some(Boolean)) return
  const size = foot * fontSize
  const [left, top] = [x + width / 2 - size, y + height / 2 - size]
  doc.setDrawColor('#b5bec6').setLineWidth(0.4)
  for (const [place, found] of feet.entries()) {
    const [boxX, boxY] = [left + (place % 2) * size, top + Math.floor(place / 2) * size]
    doc.setFillColor(found?.colour ?? '#ffffff').rect(boxX, boxY, size, size, 'DF')
    if (found) doc.text(found.text, boxX + size / 2, boxY + size / 2 + raised * fontSize, { align: 'center', baseline: 'middle' })
  }
}

/** Once the row has its ground: a long word lies over the next columns. */
function drawSlanted({ doc }: Sheet, { columns }: PaperTable, { cells, height }: Row): void {
  for (const [column, { label, slanted }] of columns.entries()) {
    const cell = cells[column]
    if (slanted && cell) doc.text(label, cell.x + (cell.width + cell.styles.fontSize) / 2, cell.y + height - 4, { angle: slant })
  }
}

/** Of the longest heading that is turned. */
function headHeightOf(sheet: Sheet, { columns }: PaperTable, fontSize: number): number {
  const longest = Math.max(0, ...columns.map(({ label, slanted }) => (slanted ? sheet.doc.getStringUnitWidth(label) * fontSize : 0)))
  return Math.max(headHeight, longest * Math.sin((slant * Math.PI) / 180) + 12)
}

function paddingOf(fontSize: number, marked: boolean): Record<'top' | 'bottom' | 'left' | 'right', number> {
  const left = marked ? beside + mark.size + mark.gap : beside
  return { top: 3 + 2 * raised * fontSize, bottom: 3, left: left * fontSize, right: beside * fontSize }
}

function look(sheet: Sheet, table: PaperTable, fontSize: number, widths: readonly number[]): UserOptions {
  const columns = table.columns.map(({ align }, column) => {
    const hasRoom = hasFeet(table, column) && { minCellHeight: 2 * foot * fontSize + 5 }
    return [column, { halign: align, cellWidth: widths[column], cellPadding: paddingOf(fontSize, isMarked(table, column)), ...hasRoom }]
  })
  // Turned headings lean over what stands above the next ones.
  const isSlanted = table.columns.some(({ slanted }) => slanted)
  return {
    theme: 'plain',
    styles: { font: 'Inter', fontSize, textColor: 0, cellPadding: paddingOf(fontSize, false), minCellHeight: 18, valign: 'middle' },
    headStyles: {
      fillColor: slate,
      textColor: 255,
      fontStyle: 'bold',
      minCellHeight: headHeightOf(sheet, table, fontSize),
      lineColor: slate,
      lineWidth: 0.5,
      valign: isSlanted ? 'bottom' : 'middle',
    },
    bodyStyles: { fillColor: 255, lineColor: '#d3d9de', lineWidth: { bottom: 0.5 } },
    alternateRowStyles: { fillColor: 245 },
    footStyles: { fontStyle: 'bold', lineColor: slate, lineWidth: { top: 1 } },
    columnStyles: Object.fromEntries(columns),
  }
}

const remarkOf = (cells: readonly PaperCell[]): CellDef[] =>
  cells.map(({ text, span = 1 }) => ({ content: text, colSpan: span, styles: { halign: 'left', textColor: muted, fillColor: 255 } }))

function rowOf(line: PaperLine, { columns }: PaperTable, fontSize: number): RowInput {
  if (line.heading === undefined) return line.isRemark ? remarkOf(line.cells) : line.cells.map(({ text }) => text)
  const styles: Partial<Styles> = {
    fillColor: slate,
    textColor: 255,
    fontStyle: 'bold',
    halign: 'left',
    minCellHeight: 22,
    lineColor: 255,
    lineWidth: { top: 1 },
  }
  return [{ content: line.heading || '–', colSpan: columns.length, styles: { ...styles, cellPadding: paddingOf(fontSize, !!line.colour) } }]
}

type GroupLine = Extract<PaperLine, { heading: string }>
const isHeading = (line: PaperLine | undefined): line is GroupLine => line?.heading !== undefined
const isRemark = (line: PaperLine | undefined): boolean => line?.heading === undefined && !!line?.isRemark

/** The group that goes on with this line. */
const groupGoingOn = (lines: readonly PaperLine[], next: number): GroupLine | undefined =>
  next < lines.length && !isHeading(lines[next]) ? lines.slice(0, next).findLast(isHeading) : undefined

/** The last rows ask for the room of what stands below the table, too: they go along to the next page. */
function askForEnd(body: readonly Row[], totals: readonly Row[], { below, height }: Sheet): void {
  let asked = below + gapBelow + sum(totals.map((row) => row.height))
  for (const [place, row] of body.slice(-3).toReversed().entries()) {
    asked += row.height
    // More than one that together fill half a page would only leave another page half empty.
    if (asked > (place ? height / 2 : height - aroundRows)) return
    row.cells[0]!.height = asked
  }
}

/** The heading of a group goes along with its first row, or it would end a page alone. So does a row with its remark. */
function askForNextRow(body: readonly Row[], goesAlong: (row: Row) => boolean, { height }: Sheet): void {
  for (const [place, row] of [...body.entries()].toReversed()) {
    if (!goesAlong(row)) continue
    const asked = row.height + Math.max(36, body[place + 1]?.cells[0]!.height ?? 0)
    row.cells[0]!.height = Math.max(row.cells[0]!.height, Math.min(asked, height - aroundRows))
  }
}

function inOneLine({ doc }: Sheet, text: string, cell: CellHookData['cell']): string {
  const width = cell.width - cell.padding('horizontal')
  const [line = '', ...more] = doc.splitTextToSize(text, width) as string[]
  return more.length ? addEllipsis(doc, line, width, text) : line
}

/** Some lines of a list become one. */
function sideBySide(table: PaperTable, wishes: readonly Wish[], room: number): PaperTable {
  const rows = table.lines.flatMap((line) => (line.heading === undefined ? [line.cells] : []))
  const times = Math.min(Math.floor(room / (largest * sum(wishes.map(([, , heading]) => heading)))), Math.ceil(rows.length / 5))
  if (times < 2) return table
  const copies = Array.from({ length: times }, (_, copy) => copy)
  const blank = table.columns.map(() => ({ text: '' }))
  const lineFrom = (first: number): PaperLine => ({ cells: copies.flatMap((copy) => rows[first + copy] ?? blank) })
  return { ...table, columns: copies.flatMap(() => table.columns), lines: rows.flatMap((_, first) => (first % times ? [] : lineFrom(first))) }
}

/** A table over as many pages as it takes, each with the headings of its columns and of the group that it goes on with. */
export function drawTable(sheet: Sheet, given: PaperTable): void {
  const room = sheet.width - 2 * edge
  const table = given.isList ? sideBySide(given, wishesOf(sheet, given), room) : given
  const wishes = wishesOf(sheet, table)
  const fontSize = sizeFor(wishes, room)
  const group = table.lines.find(isHeading)
  const isGroup = ({ section, index }: Row): boolean => section === 'body' && isHeading(table.lines[index])
  const hasRemark = ({ index }: Row): boolean => isRemark(table.lines[index + 1])
  const over = headingsOver(table.columns)
  const isRepeated = ({ section, index }: Row): boolean => section === 'head' && index === (over.length ? 2 : 1)
  let next = 0
  let goingOn: GroupLine | undefined
  autoTable(sheet.doc, {
    ...look(sheet, table, fontSize, widthsFor(wishes, fontSize, room)),
    startY: sheet.y,
    margin: { top: sheet.top, bottom: pageBottom + sheet.foot, left: edge, right: edge },
    rowPageBreak: 'avoid',
    showFoot: 'lastPage',
    head: [
      ...(over.length ? [over.map(({ text, span }): CellDef => ({ content: text, colSpan: span, styles: { halign: 'center', minCellHeight: 20 } }))] : []),
      aligned(table.columns.map(({ label, slanted }) => (slanted ? '' : label)), table),
      ...(group ? [rowOf(group, table, fontSize)] : []),
    ],
    body: table.lines.map((line) => rowOf(line, table, fontSize)),
    foot: table.totals ? [aligned(table.totals, table)] : [],
    willDrawPage: ({ table: { head, body, foot: totals } }) => {
      if (sheet.below) askForEnd(body, totals, sheet)
      askForNextRow(body, (row) => isGroup(row) || hasRemark(row), sheet)
      goingOn = groupGoingOn(table.lines, next)
      for (const row of head.filter(isRepeated)) row.height = goingOn ? row.cells[0]!.height : 0
    },
    willDrawCell: ({ row, cell }) => {
      if (row.section === 'body') cell.height = row.height
      if (!isRepeated(row)) return
      if (!goingOn) return false
      cell.text = [inOneLine(sheet, goingOn.heading || '–', cell)]
    },
    didDrawCell: ({ section, row, column, cell }) => {
      if (section === 'body') next = Math.max(next, row.index + 1)
      const line = isRepeated(row) ? goingOn : section === 'body' ? table.lines[row.index] : undefined
      const { colour, colours, feet }: Partial<PaperCell> = isHeading(line) ? { colour: line.colour } : (line?.cells[column.index] ?? {})
      if (colour) drawMark(sheet, cell, colour)
      if (colours) { for (const [place, start] of paragraphsIn(cell).entries()) if (colours[place]) drawMark(sheet, cell, colours[place], start) }
      if (feet) drawFeet(sheet, cell, feet)
      if (section === 'head' && row.index === Number(over.length > 0) && column.index === table.columns.length - 1) drawSlanted(sheet, table, row)
    },
    didDrawPage: ({ cursor }) => {
      sheet.y = cursor!.y + gapBelow
    },
  })
}
