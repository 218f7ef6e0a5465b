/*
 * Draws framed boxes side by side on a sheet, with an optional title above each. `drawBoxes` first
 * wraps the lines of all boxes to their width, then deals them out page by page, moving `sheet.y`
 * down as it goes. The drawing helpers read `sheet.y` and leave it alone, so it has to be right
 * before they are called.
 */
import type { Box, BoxLine } from '../content'
import { writePdfLines } from './fitting'
import { edge, muted, pageBottom, slate, type Sheet } from './sheet'

const size = 10
const lineHeight = 13
const inset = 8
const gap = 10
const titleHeight = 20

/** As it fits into its box. */
interface Written {
  label: string
  text: string
  indent: number
}

/**
 * The last line of a label shares its line with the start of the text: a label of two lines and a
 * text of three make four lines.
 */
function wrap(sheet: Sheet, { label = '', text }: BoxLine, width: number): Written[] {
  sheet.style('bold')
  // A name stands there as a label alone, and may be longer than the box is wide.
  const labels = label ? (sheet.doc.setFontSize(size).splitTextToSize(label, width) as string[]) : ['']
  const last = labels.pop()!
  // Measured while the font is still bold, as the label is drawn in bold. The blank keeps the text
  // off the label.
  const indent = last ? sheet.doc.getTextWidth(`${last} `) : 0
  sheet.style('normal')
  const lines = text ? (sheet.doc.setFontSize(size).splitTextToSize(text, width - indent) as string[]) : ['']
  return [
    ...labels.map((line) => ({ label: line, text: '', indent: 0 })),
    ...lines.map((line, index) => ({ label: index ? '' : last, text: line, indent })),
  ]
}

function drawTitle(sheet: Sheet, title: string, x: number, width: number): void {
  sheet.doc.setFillColor('#e9e9e9').setDrawColor(muted).setLineWidth(0.75).roundedRect(x, sheet.y, width, titleHeight - 4, 4, 4, 'FD')
  sheet.style('bold', slate)
  writePdfLines(sheet.doc, title, x + width / 2, sheet.y + (titleHeight - 4) / 2, width - 2 * inset, { size: 11, least: 7, align: 'center' })
  sheet.style('normal')
}

function drawLines(sheet: Sheet, lines: readonly Written[], x: number): void {
  for (const [index, { label, text, indent }] of lines.entries()) {
    const y = sheet.y + inset + index * lineHeight
    sheet.style('bold')
    if (label) sheet.doc.setFontSize(size).text(label, x, y, { baseline: 'top' })
    sheet.style('normal')
    if (text) sheet.doc.setFontSize(size).text(text, x + indent, y, { baseline: 'top' })
  }
}

/** Of boxes whose lines need no second one. */
export const heightOfBoxes = ({ boxes }: { boxes: readonly Box[] }): number =>
  Math.max(...boxes.map(({ title, lines }) => (title ? titleHeight : 0) + lines.length * lineHeight)) + 2 * inset + gap

/** Side by side, all as high as the longest, and over as many pages as that takes. */
export function drawBoxes(sheet: Sheet, boxes: readonly Box[], width = (sheet.width - 2 * edge - gap * (boxes.length - 1)) / boxes.length): void {
  const places = boxes.map((box, index) => ({
    title: box.title,
    x: edge + index * (width + gap),
    lines: box.lines.flatMap((line) => wrap(sheet, line, width - 2 * inset)),
  }))
  // At least one, so that boxes without lines are still drawn: 13 + 16 = 29 high.
  const longest = Math.max(1, ...places.map(({ lines }) => lines.length))
  const hasTitle = boxes.some(({ title }) => title)
  // Three lines are enough to begin here, since the loop below carries the rest over to further
  // pages.
  sheet.need((hasTitle ? titleHeight : 0) + Math.min(longest, 3) * lineHeight + 2 * inset + pageBottom, longest <= 3)
  for (let first = 0; first < longest;) {
    if (first) sheet.newPage()
    for (const { title, x } of places) if (title) drawTitle(sheet, title, x, width)
    if (hasTitle) sheet.y += titleHeight
    // Never less than one line, or `first` would stand still and the loop wouldn't end.
    const room = Math.max(1, Math.floor((sheet.height - sheet.y - 2 * inset - pageBottom) / lineHeight))
    const count = Math.min(room, longest - first)
    const height = count * lineHeight + 2 * inset
    for (const { x, lines } of places) {
      sheet.doc.setDrawColor(muted).setLineWidth(0.75).roundedRect(x, sheet.y, width, height, 6, 6)
      drawLines(sheet, lines.slice(first, first + count), x + inset)
    }
    sheet.y += height
    first += count
  }
  sheet.y += gap
}
