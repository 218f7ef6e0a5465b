import type { jsPDF } from 'jspdf'

type Share = 'half' | 'quarter' | 'threequarters' | 'full'
export type Across = number | 'left' | 'right' | Share
export type Width = number | 'toleft' | 'toright' | 'tohalf' | Share

interface Fit {
  /** Largest and smallest size of the letters; the largest that suits the text is taken. */
  size?: number
  least?: number
  lines?: number
  /** A number turns the text by that many degrees. */
  align?: 'left' | 'center' | 'right' | number
  baseline?: 'top' | 'middle' | 'bottom'
  /** What has to stay readable at the end of a text that is cut off. */
  keep?: RegExp
}

/** At the end of a legend: "(12)" or "(12.5%)". */
export const rxLegendNumInParens = /\(\d+([.,]\d+)?%?\)$/
/** At the end of a legend: " 12 (45%)". */
export const rxLegend2Nums = / \d+([.,]\d+)?%? \(\d+([.,]\d+)?%?\)$/

const margin = 20
const shares: Record<Share, number> = { half: 0.5, quarter: 0.25, threequarters: 0.75, full: 1 }

export function calculateX(x: Across, page: number): number {
  if (typeof x === 'number') return x
  if (x === 'left') return margin
  return x === 'right' ? page - margin : page * shares[x]
}

export function calculateWidth(width: Width, x: number, page: number): number {
  if (typeof width === 'number') return width
  if (width === 'toleft') return x - margin
  if (width === 'toright') return page - margin - x
  if (width === 'tohalf') return x > page / 2 ? x - page / 2 : page / 2 - margin - x
  return page * shares[width] - (width === 'full' ? 2 * margin : margin)
}

export const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0)

const fitsWhole = 1_100_000

/** Whole words count most, then that everything is there, then how much is. */
export function calculateSplitTextRank(text: string, split: readonly string[], room: number): number {
  const words = text.split(' ')
  const shown = room > 1 ? split.slice(0, room - 1).join(' ').split(' ') : []
  const isBroken = shown.some((word, index) => word !== words[index])
  const letters = sum(split.slice(0, room).map((line) => line.replace(' ', '').length))
  return (split.length > room ? letters - 1_000_003 : 1_000_000) + (isBroken ? -100_000 : 100_000)
}

/** Shortens a line until it fits with three dots, and with the part of the text that has to stay. */
export function addEllipsis(doc: jsPDF, line: string, width: number, text: string, keep?: RegExp): string {
  const tail = keep?.exec(text)?.[0] ?? ''
  let shortened = line
  for (let cut = tail.length; cut <= tail.length + 3; cut++) {
    shortened = `${line.slice(0, Math.max(0, line.length - cut))}...${tail}`
    if (doc.getTextWidth(shortened) <= width) break
  }
  return shortened
}

interface Split {
  size: number
  lines: string[]
  room: number
}

function bestSplit(doc: jsPDF, text: string, width: number, { size, least, lines }: Required<Pick<Fit, 'size' | 'least' | 'lines'>>): Split {
  let best: (Split & { rank: number }) | undefined
  for (let tried = size;; tried -= 0.5) {
    const split = doc.setFontSize(tried).splitTextToSize(text, width) as string[]
    const room = Math.floor((lines * size) / tried)
    const rank = calculateSplitTextRank(text, split, room)
    if (!best || rank > best.rank) best = { size: tried, lines: split, room, rank }
    if (best.rank === fitsWhole || tried <= least) return best
  }
}

/** For a name that has to stand there whole: where it is too long for one line, it takes as many small ones as it needs. */
export function wholeText(
  doc: jsPDF,
  text: string,
  width: number,
  { size, least }: Record<'size' | 'least', number>,
): Required<Pick<Fit, 'size' | 'least' | 'lines'>> {
  if (doc.setFontSize(least).getTextWidth(text) <= width) return { size, least, lines: 1 }
  return { size: 9, least: 9, lines: (doc.setFontSize(9).splitTextToSize(text, width) as string[]).length }
}

/** Writes a text into a box, as large as it fits; what doesn't fit at the smallest size ends in three dots. */
export function writePdfLines(doc: jsPDF, text: string, x: Across, y: number, width: Width, fit: Fit = {}): void {
  const { size = 14, least = 8, lines = 1, align = 'left', baseline = 'middle', keep } = fit
  const page = doc.internal.pageSize.getWidth()
  const left = calculateX(x, page)
  const box = calculateWidth(width, left, page) || page - 2 * margin
  const best = bestSplit(doc, text, box, { size, least, lines })
  const written = best.lines.slice(0, best.room)
  doc.setFontSize(best.size)
  if (best.lines.length > best.room) written.push(addEllipsis(doc, written.pop() ?? '', box, text, keep))
  for (const [index, line] of written.entries()) {
    const place = typeof align === 'number' ? { angle: align } : { align, baseline }
    doc.text(line, left, y + index * best.size, place)
  }
  doc.setFontSize(size)
}
