import { autoTable, type CellDef, type CellHookData, type Row, type RowInput, type Styles, type UserOptions } from 'jspdf-autotable'
import type { PaperCell, PaperLine, PaperTable } from '../content'
import { headingsOver } from '@/ui/tableRows'
import { addEllipsis } from './fitting'
import { edge, slate, type Sheet } from './sheet'

/** As shares of the letters' size, so that a table with small letters is narrow as a whole. */
const beside = 0.8
/** A coloured square before the text, as on the screen. */
const mark = { size: 0.75, gap: 0.5 }
const headHeight = 28
const gapBelow = 28
/** One of four feet, and the turn of a heading over a narrow column. */
const foot = 1.3
const slant = 60
/** How far the table's library writes figures above the middle of their line. */
const raised = 0.09

const cellsIn = ({ lines }: PaperTable, column: number): PaperCell[] =>
  lines.flatMap((line) => (line.heading === undefined && line.cells[column] ? [line.cells[column]] : []))

const hasFeet = (table: PaperTable, column: number): boolean => cellsIn(table, column).some(({ feet }) => feet)

const isMarked = (table: PaperTable, column: number): boolean => cellsIn(table, column).some(({ colour }) => colour)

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

/** Wide tables get smaller letters, so that words stay whole and sentences have room. */
function sizeFor(sheet: Sheet, table: PaperTable): number {
  sheet.style('bold')
  const widths = table.columns.map(({ label, slanted }, column) => {
    if (hasFeet(table, column)) return 2 * foot + beside
    const texts = cellsIn(table, column).map(({ text }) => text)
    const words = longestWord(sheet, [slanted ? '' : label, table.totals?.[column] ?? '', ...texts])
    return Math.max(words, Math.min(sentence, longestLine(sheet, texts))) + 2 * beside + (isMarked(table, column) ? mark.size + mark.gap : 0)
  })
  sheet.style('normal')
  const fitting = (sheet.width - 2 * edge) / widths.reduce((sum, width) => sum + width, 0)
  return Math.min(9, Math.max(5, Math.floor(fitting * 4) / 4))
}

/** At most, as if all columns were equally wide: those of long texts are wider. */
export function heightOf(sheet: Sheet, table: PaperTable): number {
  const { columns, lines, totals } = table
  const width = (sheet.width - 2 * edge) / columns.length - 2 * beside * 9
  sheet.doc.setFontSize(9)
  const rows = lines.map((line) => (line.heading === undefined ? 8 + 11 * Math.max(...line.cells.map(({ text, feet }) => (feet ? 2 : Math.ceil(sheet.doc.getTextWidth(text) / width) || 1))) : 58))
  return rows.reduce((sum, height) => sum + height, headHeightOf(sheet, table, 9) + (headingsOver(columns).length ? 20 : 0) + (totals ? 20 : 0))
}

const aligned = (texts: readonly string[], { columns }: PaperTable): CellDef[] =>
  texts.map((content, index) => ({ content, styles: { halign: columns[index]?.align } }))

function drawMark({ doc }: Sheet, cell: CellHookData['cell'], colour: string): void {
  const { fontSize, halign } = cell.styles
  const { x, y } = cell.getTextPos()
  const width = doc.getTextWidth(cell.text[0] ?? '')
  const size = mark.size * fontSize
  const start = { left: x, justify: x, center: x - width / 2, right: x - width }[halign] - mark.gap * fontSize - size
  const firstLine = y - ((cell.text.length - 1) * doc.getLineHeight()) / 2 - raised * fontSize
  doc.setFillColor(colour).setDrawColor(255).setLineWidth(0.5).roundedRect(start, firstLine - size / 2, size, size, size / 4, size / 4, 'DF')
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

function look(sheet: Sheet, table: PaperTable, fontSize: number): UserOptions {
  const columns = table.columns.map(({ align }, column) => {
    const hasRoom = hasFeet(table, column) && { cellWidth: (2 * foot + beside) * fontSize, minCellHeight: 2 * foot * fontSize + 5 }
    return [column, { halign: align, cellPadding: paddingOf(fontSize, isMarked(table, column)), ...hasRoom }]
  })
  return {
    theme: 'plain',
    styles: { font: 'Inter', fontSize, textColor: 0, cellPadding: paddingOf(fontSize, false), minCellHeight: 18, valign: 'middle' },
    headStyles: { fillColor: slate, textColor: 255, fontStyle: 'bold', minCellHeight: headHeightOf(sheet, table, fontSize), lineColor: slate, lineWidth: 0.5 },
    bodyStyles: { fillColor: 255, lineColor: '#d3d9de', lineWidth: { bottom: 0.5 } },
    alternateRowStyles: { fillColor: 245 },
    footStyles: { fontStyle: 'bold', lineColor: slate, lineWidth: { top: 1 } },
    columnStyles: Object.fromEntries(columns),
  }
}

function rowOf(line: PaperLine, { columns }: PaperTable, fontSize: number): RowInput {
  if (line.heading === undefined) return line.cells.map(({ text }) => text)
  const styles: Partial<Styles> = { fillColor: slate, textColor: 255, fontStyle: 'bold', halign: 'left', minCellHeight: 22, lineColor: 255, lineWidth: { top: 1 } }
  return [{ content: line.heading || '–', colSpan: columns.length, styles: { ...styles, cellPadding: paddingOf(fontSize, !!line.colour) } }]
}

type GroupLine = Extract<PaperLine, { heading: string }>
const isHeading = (line: PaperLine | undefined): line is GroupLine => line?.heading !== undefined

/** The group that goes on with this line. */
const groupGoingOn = (lines: readonly PaperLine[], next: number): GroupLine | undefined =>
  next < lines.length && !isHeading(lines[next]) ? lines.slice(0, next).findLast(isHeading) : undefined

/** The last rows ask for the room of what stands below the table, too: they go along to the next page. */
function askForEnd(body: readonly Row[], totals: readonly Row[], { below, height }: Sheet): void {
  let asked = below + gapBelow + totals.reduce((sum, row) => sum + row.height, 0)
  for (const row of body.slice(-3).toReversed()) {
    asked += row.height
    // Rows that together fill half a page would only leave another page half empty.
    if (asked > height / 2) return
    row.cells[0]!.height = asked
  }
}

function inOneLine({ doc }: Sheet, text: string, cell: CellHookData['cell']): string {
  const width = cell.width - cell.padding('horizontal')
  const [line = '', ...more] = doc.splitTextToSize(text, width) as string[]
  return more.length ? addEllipsis(doc, line, width, text) : line
}

/** A table over as many pages as it takes, each with the headings of its columns and of the group that it goes on with. */
export function drawTable(sheet: Sheet, table: PaperTable): void {
  const fontSize = sizeFor(sheet, table)
  const group = table.lines.find(isHeading)
  const isGroup = ({ section, index }: Row): boolean => section === 'body' && isHeading(table.lines[index])
  const over = headingsOver(table.columns)
  const isRepeated = ({ section, index }: Row): boolean => section === 'head' && index === (over.length ? 2 : 1)
  let next = 0
  let goingOn: GroupLine | undefined
  autoTable(sheet.doc, {
    ...look(sheet, table, fontSize),
    startY: sheet.y,
    margin: { top: 20, bottom: 20, left: edge, right: edge },
    rowPageBreak: 'avoid',
    showFoot: 'lastPage',
    head: [...(over.length ? [over.map(({ text, span }): CellDef => ({ content: text, colSpan: span, styles: { halign: 'center', minCellHeight: 20 } }))] : []), aligned(table.columns.map(({ label, slanted }) => (slanted ? '' : label)), table), ...(group ? [rowOf(group, table, fontSize)] : [])],
    body: table.lines.map((line) => rowOf(line, table, fontSize)),
    foot: table.totals ? [aligned(table.totals, table)] : [],
    willDrawPage: ({ table: { head, body, foot: totals } }) => {
      // The heading of a group asks for the room of two more rows, or it would end a page alone.
      for (const row of body.filter(isGroup)) row.cells[0]!.height = row.height + 36
      if (sheet.below) askForEnd(body, totals, sheet)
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
      const { colour, feet } = isHeading(line) ? { colour: line.colour } : (line?.cells[column.index] ?? {})
      if (colour) drawMark(sheet, cell, colour)
      if (feet) drawFeet(sheet, cell, feet)
      if (section === 'head' && row.index === Number(over.length > 0) && column.index === table.columns.length - 1) drawSlanted(sheet, table, row)
    },
    didDrawPage: ({ cursor }) => {
      sheet.y = cursor!.y + gapBelow
    },
  })
}
