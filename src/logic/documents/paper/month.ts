/*
 * Lays a month out as a calendar of seven columns and draws it on the sheet. Days first become
 * wrapped lines at each letter size, which gives the weeks their heights; then the weeks are
 * shared out among pages, stretched and drawn. Measuring and drawing use the same insets and
 * leading, so they must change together. All drawing starts from `sheet.y`, which moves down after
 * the weekday names and after each week.
 */
import { format } from '@/core/format'
import type { PaperDay, PaperLine, PaperMonth, PaperTable } from '../content'
import { sum, writePdfLines } from './fitting'
import { edge, muted, pageBottom, slate, type Fonts, type Sheet } from './sheet'

const inset = 4
const headHeight = 20
const numberHeight = 14
/** The largest letters with which a month fits on its page are taken. */
const sizes = [8, 7]
const leading = 1.2
/** A day with more lines would fill a page alone, and goes to the addendum. */
const mostLines = 46

/**
 * One line of a cell: whole when it goes into `wrap`, and short enough for the column when it
 * comes out.
 */
interface Written {
  text: string
  style: keyof Fonts
  colour: string
  /** An animal has a box before it, to be ticked by hand unless it has got its dose. */
  hasBox?: boolean
  isTicked?: boolean
  indent?: number
}

interface Cell {
  day: PaperDay
  lines: readonly Written[]
  /**
   * The lines hold just the hint, and the treatments belong in the addendum.
   */
  isFull: boolean
}

interface Week {
  cells: readonly Cell[]
  height: number
}

const widthOf = (sheet: Sheet): number => (sheet.width - 2 * edge) / 7

/**
 * Measures with the font and size that are set on the document, so both are set before the split.
 * Later pieces keep the indent but lose the box: an animal has one box, however many lines its
 * text takes.
 */
function wrap(sheet: Sheet, size: number, line: Written): Written[] {
  const indent = line.hasBox ? size : 0
  sheet.style(line.style)
  const texts = sheet.doc.setFontSize(size).splitTextToSize(line.text, widthOf(sheet) - 2 * inset - indent) as string[]
  return texts.map((text, index) => ({ ...line, text, indent, hasBox: line.hasBox && !index }))
}

const linesOf = (sheet: Sheet, size: number, { due }: PaperDay): Written[] =>
  due.flatMap(({ time, name, dose, animals, given }, index) => [
    ...(index ? [{ text: '', style: 'normal', colour: muted } as const] : []),
    ...wrap(sheet, size, { text: `${time} ${name}`.trim(), style: 'bold', colour: slate }),
    ...(dose ? wrap(sheet, size, { text: dose, style: 'normal', colour: muted }) : []),
    ...animals.flatMap((text) => wrap(sheet, size, { text, style: 'normal', colour: '#000000', hasBox: true, isTicked: !!given })),
  ])

function countAnimals(days: readonly PaperDay[], words: string): string {
  // An animal counts once, however many treatments or days name it.
  const { size } = new Set(days.flatMap(({ due }) => due.flatMap(({ animals }) => animals)))
  return format(words, size)
}

function cellOf(sheet: Sheet, size: number, day: PaperDay, { hint, animals }: PaperMonth['addendum']): Cell {
  const lines = linesOf(sheet, size, day)
  if (lines.length <= mostLines) return { day, lines, isFull: false }
  return { day, lines: wrap(sheet, size, { text: `${hint} (${countAnimals([day], animals)})`, style: 'bold', colour: slate }), isFull: true }
}

function weeksOf(sheet: Sheet, size: number, { weeks, addendum }: PaperMonth): Week[] {
  return weeks.map((days) => {
    const cells = days.map((day) => cellOf(sheet, size, day, addendum))
    // The fullest day decides for the whole week: ten lines at size 8 give 14 + 10 × 8 × 1.2 + 4 =
    // 114 points.
    return { cells, height: numberHeight + Math.max(...cells.map(({ lines }) => lines.length)) * size * leading + inset }
  })
}

/** The weeks of each page; none is cut. */
function pagesOf(weeks: readonly Week[], first: number, later: number): Week[][] {
  const pages: Week[][] = [[]]
  let left = first
  for (const week of weeks) {
    // A week too high for an empty page stays there all the same, or a page without weeks would
    // come before it.
    if (week.height > left && pages.at(-1)!.length) {
      pages.push([])
      left = later
    }
    pages.at(-1)!.push(week)
    left -= week.height
  }
  return pages
}

/** Low weeks grow until all of them fill the page together. */
function stretch(weeks: readonly Week[], room: number): readonly Week[] {
  // Tries to raise all weeks to one level, then all but the highest, and so on, until the level
  // reaches each week it should raise. Heights of 100, 200 and 300 in a room of 750: three would
  // get 250, less than 300; two get (750 − 300) / 2 = 225, so the result is 225, 225 and 300.
  // Weeks that already exceed the room stay as they are.
  const rising = weeks.map(({ height }) => height).sort((one, other) => one - other)
  for (let low = rising.length; low > 0; low--) {
    const level = (room - sum(rising.slice(low))) / low
    if (level >= rising[low - 1]!) return weeks.map((week) => ({ ...week, height: Math.max(week.height, level) }))
  }
  return weeks
}

function drawWeekdays(sheet: Sheet, names: readonly string[]): void {
  const width = widthOf(sheet)
  sheet.doc.setFillColor(slate).rect(edge, sheet.y, 7 * width, headHeight, 'F')
  sheet.style('bold', '#ffffff')
  for (const [index, name] of names.entries())
    writePdfLines(sheet.doc, name, edge + (index + 0.5) * width, sheet.y + headHeight / 2, width - 4, { size: 10, least: 7, align: 'center' })
  sheet.y += headHeight
}

function drawCell(sheet: Sheet, size: number, { day, lines }: Cell, x: number, height: number): void {
  const { doc, y } = sheet
  const width = widthOf(sheet)
  doc.setDrawColor('#bac2c8').setLineWidth(0.5).setFillColor(day.isOutside ? '#f5f5f5' : '#ffffff').rect(x, y, width, height, 'FD')
  sheet.style('bold', day.isOutside ? '#969696' : '#000000')
  doc.setFontSize(11).text(String(day.number), x + width - inset, y + inset, { align: 'right', baseline: 'top' })
  // The day's number was set at 11 points, so the size for the lines has to come after it.
  doc.setFontSize(size).setDrawColor(muted)
  for (const [index, { text, style, colour, indent = 0, hasBox, isTicked }] of lines.entries()) {
    const top = y + numberHeight + index * size * leading
    if (hasBox) doc.rect(x + inset, top + 0.1 * size, 0.7 * size, 0.7 * size)
    if (hasBox && isTicked)
      doc.setLineWidth(1.2).lines([[0.2 * size, 0.25 * size], [0.4 * size, -0.65 * size]], x + inset + 0.12 * size, top + 0.42 * size).setLineWidth(0.5)
    sheet.style(style, colour)
    if (text) doc.text(text, x + inset + indent, top, { baseline: 'top' })
  }
}

/** Draws a month over as many pages as it takes, with no week cut. Days that hold too much for it are given back as a table. */
export function drawMonth(sheet: Sheet, month: PaperMonth): PaperTable | null {
  const roomBelow = (y: number): number => sheet.height - pageBottom - y - headHeight - sheet.below
  const room = roomBelow(sheet.y)
  const tried = sizes.map((size) => ({ size, weeks: weeksOf(sheet, size, month) }))
  // When no size gets the month onto this page, it needs several anyway, and the larger letters
  // are kept.
  const { size, weeks } = tried.find((one) => sum(one.weeks.map(({ height }) => height)) <= room) ?? tried[0]!
  // Taken from the weeks at the chosen size, as larger letters break into more lines and may fill
  // more days.
  const addendum = addendumOf(weeks.flatMap(({ cells }) => cells).filter(({ day, isFull }) => isFull && !day.isOutside).map(({ day }) => day), month.addendum)
  for (const [page, own] of pagesOf(weeks, room, roomBelow(sheet.top)).entries()) {
    if (page) sheet.newPage()
    drawWeekdays(sheet, month.weekdays)
    // The weekday names are already drawn and `roomBelow` takes their height off again, hence the
    // correction.
    for (const { cells, height } of stretch(own, roomBelow(sheet.y - headHeight))) {
      for (const [index, cell] of cells.entries()) drawCell(sheet, size, cell, edge + index * widthOf(sheet), height)
      sheet.y += height
    }
  }
  sheet.style('normal')
  return addendum
}

/** In a row of the addendum: one row for a whole herd would leave no page room for anything else. */
const mostAnimals = 24

/** Each names the treatment: the next one may begin a page. */
function rowsOf({ time, name, dose, animals, given }: PaperDay['due'][number]): PaperLine[] {
  // Where each row starts: 50 animals give 0, 24 and 48. Without animals there is no row.
  const firsts = animals.flatMap((_, place) => (place % mostAnimals ? [] : place))
  const what = [time, name, [dose, given].filter(Boolean).join(' · ')]
  return firsts.map((first) => ({ cells: [...what, animals.slice(first, first + mostAnimals).join(', ')].map((text) => ({ text })) }))
}

function addendumOf(days: readonly PaperDay[], { title, animals: words, columns }: PaperMonth['addendum']): PaperTable | null {
  if (!days.length) return null
  return {
    title: `${title} (${countAnimals(days, words)})`,
    columns: columns.map((label) => ({ label, align: 'left' })),
    lines: days.flatMap(({ date, due }): PaperLine[] => [{ heading: date }, ...due.flatMap(rowsOf)]),
  }
}
