import { jsPDF } from 'jspdf'
import type { Paper } from '../content'

/** Font files as binary text, which is how the library takes them. */
export type Fonts = Record<'normal' | 'bold', string>

/** Of everything below the head, on both sides. */
export const edge = 15
export const slate = '#34495e'
export const muted = '#55655e'
/** What all pages after the first leave free above. */
const pageTop = 20
/** What all of them leave free at their end. */
export const pageBottom = 20

interface Box {
  x: number
  y: number
  width: number
  height: number
}

/** The largest size of a picture inside a box, and how far that moves it from the box's corner to stand in the middle. */
export function scaleWidthOverHeightRatio(ratio: number, width: number, height: number): Box {
  const size = width / ratio <= height ? { width, height: width / ratio } : { width: height * ratio, height }
  return { ...size, x: (width - size.width) / 2, y: (height - size.height) / 2 }
}

/** A document that is written from top to bottom. Sizes are in points, from the upper left corner of the page. */
export class Sheet {
  readonly doc: jsPDF
  /** The upper edge of what comes next. */
  y = 0
  /** What the last section leaves free below itself: a signature never has a page to itself. */
  below = 0
  /** Where the pages after the first begin, below what stands at the head of each. */
  top = pageTop
  /** What stands at the foot of each page takes this much of it. */
  foot = 0

  constructor({ format, orientation }: Pick<Paper, 'format' | 'orientation'>, fonts: Fonts) {
    this.doc = new jsPDF({ format, orientation, unit: 'pt', compress: true, putOnlyUsedFonts: true })
    for (const [style, file] of Object.entries(fonts)) {
      this.doc.addFileToVFS(`${style}.ttf`, file)
      this.doc.addFont(`${style}.ttf`, 'Inter', style)
    }
    this.style('normal')
  }

  get width(): number {
    return this.doc.internal.pageSize.getWidth()
  }

  /** Down to the foot of the page. */
  get height(): number {
    return this.doc.internal.pageSize.getHeight() - this.foot
  }

  style(style: keyof Fonts, colour = '#000000'): void {
    this.doc.setFont('Inter', style).setTextColor(colour)
  }

  /** For the letters that are set. A letter that the font lacks has no sign of its own. */
  has(letter: string): boolean {
    const { metadata } = this.doc.getFont() as unknown as { metadata: { characterToGlyph(code: number): number } }
    return metadata.characterToGlyph(letter.codePointAt(0)!) > 0
  }

  /** The next pages turn too. */
  newPage(orientation?: 'p' | 'l'): void {
    this.doc.addPage(undefined, orientation)
    this.y = this.top
  }

  /** Goes on at the next page when fewer points are left on this one. `isEnd`: nothing else of the section follows. */
  need(points: number, isEnd = false): void {
    if (this.y > this.top && this.height - this.y < points + (isEnd ? this.below : 0)) this.newPage()
  }

  place(image: string, { x, y, width, height }: Box): void {
    this.doc.addImage(image, x, y, width, height, undefined, 'FAST')
  }

  /** In its own dots. Fails when the picture can't be read. */
  sizeOf(image: string): { width: number; height: number } {
    return this.doc.getImageProperties(image)
  }
}
