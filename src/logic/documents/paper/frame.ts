import type { Head, Paper } from '../content'
import { writePdfLines } from './fitting'
import { edge, muted, type Sheet } from './sheet'

/** What stands on every page: the document's number at the head, a notice and the page's own number at the foot. */
type Frame = Pick<Paper, 'head' | 'notice' | 'page'>

const box = { top: 10, width: 110, height: 36, gap: 10 }
const noticeHeight = 26
/** Below a notice, or alone. */
const pageNumber = 10

/** How much the number's box takes of the width at the head. */
export const besideNumber = ({ number }: Head): number => (number ? box.width + box.gap : 0)

/** Keeps the sections off it. */
export function makeRoom(sheet: Sheet, { head, notice }: Frame): void {
  if (head.number) sheet.top = box.top + box.height + box.gap
  if (notice) sheet.foot = noticeHeight
}

function drawNumber({ doc, width }: Sheet, { label, value }: NonNullable<Head['number']>): void {
  const x = width - edge - box.width
  doc.setDrawColor(muted).setLineWidth(0.75).roundedRect(x, box.top, box.width, box.height, 3, 3)
  writePdfLines(doc, label, x + 6, box.top + 5, box.width - 12, { size: 9, least: 6, baseline: 'top' })
  writePdfLines(doc, value, x + 6, box.top + 18, box.width - 12, { size: 13, least: 7, baseline: 'top' })
}

function drawNotice({ doc, width, height }: Sheet, notice: string): void {
  const y = height - pageNumber
  doc.setDrawColor(muted).setLineWidth(0.5).line(edge, y, width - edge, y)
  writePdfLines(doc, notice, 'half', y + 4, width - 2 * edge, { size: 9, least: 7, lines: 2, align: 'center', baseline: 'top' })
}

function drawPageNumber({ doc, width }: Sheet, text: string): void {
  const y = doc.internal.pageSize.getHeight() - pageNumber
  doc.setDrawColor(200).setLineWidth(0.5).line(10, y, width - 10, y)
  writePdfLines(doc, text, width - 10, y + 1, width - 20, { size: 7, least: 6, align: 'right', baseline: 'top' })
}

export function drawFrame(sheet: Sheet, { head: { number }, notice, page: word }: Frame): void {
  const pages = sheet.doc.getNumberOfPages()
  for (let page = 1; page <= pages; page++) {
    sheet.doc.setPage(page)
    sheet.style('normal')
    if (number) drawNumber(sheet, number)
    if (notice) drawNotice(sheet, notice)
    if (word) drawPageNumber(sheet, `${word} ${page} / ${pages}`)
  }
}
