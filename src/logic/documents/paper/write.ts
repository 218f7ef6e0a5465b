/*
 * Draws a paper from top to bottom into one PDF. `write` makes the sheet and draws the head, then
 * the sections in their order, then the signature, and the frame last. The sections share the
 * cursor `sheet.y`: they draw at it and move it below what they drew, after asking `sheet.need`
 * for the room. Before a section is drawn, `sheet.below` is set to the height that what follows
 * its end must still find on the page. A logo or signature that cannot be read adds a line to
 * `troubles` and the drawing goes on.
 */
import type { Doughnut, Head, Paper, PaperTable, Section } from '../content'
import { inkOn } from '@/ui/shares'
import { drawBoxes, heightOfBoxes } from './boxes'
import { calculateWidth, rxLegend2Nums, sum, wholeText, writePdfLines, type Width } from './fitting'
import { besideNumber, drawFrame, makeRoom } from './frame'
import { printablePaper } from './letters'
import { drawMonth } from './month'
import { edge, muted, pageBottom, scaleWidthOverHeightRatio, Sheet, slate, type Fonts } from './sheet'
import { drawTable, gapBelow, heightOf } from './table'

type Of<Kind extends Section['kind']> = Extract<Section, { kind: Kind }>

/** What the practice should know of a document that was drawn all the same. */
type Troubles = string[]

/** Below less than this, nothing new begins on a page. */
const least = 160
const lineHeight = 15
const headingHeight = 28
const legendHeight = 13

/** False without one that can be read. */
function drawLogo(sheet: Sheet, { logo, branch }: Head, troubles: Troubles, x = 35, room = sheet.width / 2 - x): boolean {
  if (!logo) return false
  try {
    const natural = sheet.sizeOf(logo)
    // Both limits are capped at the natural size, so a small logo is not blown up; a large one
    // gets at most `room` wide and 100 high.
    const fitting = scaleWidthOverHeightRatio(natural.width / natural.height, Math.min(natural.width, room), Math.min(natural.height, 100))
    const [width, height] = [Math.trunc(fitting.width), Math.trunc(fitting.height)]
    sheet.place(logo, { x, y: 10, width, height })
    // Moved only after the logo was placed: if that throws, the cursor is still where the name of
    // the branch expects it.
    sheet.y += height + 25
    return true
  } catch {
    troubles.push(`${branch}: Logo Corrupt or too BIG.`)
    return false
  }
}

function drawBranch(sheet: Sheet, head: Head, troubles: Troubles): void {
  if (drawLogo(sheet, head, troubles)) return
  sheet.style('bold', slate)
  // The name stands in for a logo. It starts at 35, the place of the logo, if there was one that
  // failed, and at 10 if there was none.
  writePdfLines(sheet.doc, head.branch, head.logo ? 35 : 10, 10, 'tohalf', { size: 20, least: 11, baseline: 'top' })
  sheet.style('normal')
  sheet.y += 90
}

/**
 * Returns the y below the last line and leaves `sheet.y` alone, so that the caller can compare
 * columns; without lines it returns `y` as given. A line that had to be broken moves the next one
 * down by its size for each further line: 3 lines at size 7 take 15 + 2 * 7 = 29.
 */
function drawAddress(sheet: Sheet, lines: readonly string[], x: number, y: number, align: 'left' | 'right', width: Width = 'tohalf'): number {
  const room = calculateWidth(width, x, sheet.width)
  return lines.reduce((top, line) => {
    const whole = wholeText(sheet.doc, line, room, { size: 12, least: 7 })
    writePdfLines(sheet.doc, line, x, top, room, { ...whole, align, baseline: 'top' })
    return top + lineHeight + (whole.lines - 1) * whole.size
  }, y)
}

function drawTitle(sheet: Sheet, title: string): void {
  sheet.style('bold', slate)
  writePdfLines(sheet.doc, title, 'half', sheet.y + 5, 'full', { size: 20, least: 11, align: 'center' })
  sheet.style('normal')
  sheet.y += 28
}

/**
 * The branch stands left of the middle, the logo and the client to the right of it. `drawLogo`
 * moves the cursor below the logo, so it has to run before the client's address takes its start
 * from `sheet.y`; without a logo that start is at least 15. The head ends one line below the
 * longer column.
 */
function drawSides(sheet: Sheet, head: Head, troubles: Troubles): void {
  const { branchAddress, clientAddress } = head
  const [middle, room] = [sheet.width / 2, sheet.width / 2 - edge - besideNumber(head)]
  const end = drawAddress(sheet, branchAddress, edge, 15, 'left', middle - edge - 10)
  drawLogo(sheet, head, troubles, middle, room)
  sheet.y = Math.max(end, drawAddress(sheet, clientAddress, middle, Math.max(15, sheet.y), 'left', room)) + lineHeight
}

function drawHead(sheet: Sheet, { head, title, isAddressFirst }: Paper, troubles: Troubles): void {
  if (head.isSided) {
    drawSides(sheet, head, troubles)
    if (title) drawTitle(sheet, title)
    return
  }
  drawBranch(sheet, head, troubles)
  // The address stands beside the logo or name, so what comes next starts below whichever of the
  // two ends lower.
  sheet.y = Math.max(sheet.y, drawAddress(sheet, head.branchAddress, sheet.width - 15 - besideNumber(head), 10, 'right'))
  if (title && !isAddressFirst) drawTitle(sheet, title)
  if (head.clientAddress.length) sheet.y = drawAddress(sheet, head.clientAddress, 35, sheet.y, 'left') + lineHeight
  if (title && isAddressFirst) drawTitle(sheet, title)
}

/**
 * `room` counts the heading together with what must follow it on the same page, so that a heading
 * does not end a page alone.
 */
function drawHeading(sheet: Sheet, text: string, room = least): void {
  sheet.need(room)
  sheet.style('bold', slate)
  writePdfLines(sheet.doc, text, edge, sheet.y, sheet.width - 2 * edge, { size: 17, least: 11, baseline: 'top' })
  sheet.style('normal')
  sheet.y += headingHeight
}

function drawText(sheet: Sheet, text: string): void {
  // The size is set before the split, because jsPDF breaks lines by the current font size.
  const lines = sheet.doc.setFontSize(12).splitTextToSize(text, sheet.width - 2 * edge) as string[]
  for (const [index, line] of lines.entries()) {
    // The flag marks the end of the text at its last line but one: index 3 of 5 lines, index 0 of
    // one or two. What goes along with the end thus keeps more than a single line above it.
    sheet.need(42, index === Math.max(0, lines.length - 2))
    sheet.doc.text(line, edge, sheet.y, { baseline: 'top' })
    sheet.y += lineHeight
  }
  sheet.y += lineHeight
}

function drawFacts(sheet: Sheet, { facts }: Of<'facts'>): void {
  const room = sheet.width - 2 * edge
  // A column is at least 110 wide. The rows are counted first and the facts then spread evenly
  // over them: in a room of 525 there is space for 4 columns, so 5 facts take 2 rows, and these
  // become 3 and 2 rather than 4 and 1.
  const rows = Math.ceil(facts.length / Math.floor(room / 110))
  const across = Math.ceil(facts.length / rows)
  const width = room / across
  sheet.style('normal')
  // One label too wide for its column lowers the values of the whole section from 12 to 21, so
  // that a second line of a label has room and the values stay level.
  const top = facts.some(({ label }) => sheet.doc.setFontSize(9).getTextWidth(label) > width - 10) ? 21 : 12
  for (let first = 0; first < facts.length; first += across) {
    // Set before the values are measured, as they are drawn in bold too.
    sheet.style('bold')
    const row = facts.slice(first, first + across).map((fact) => ({ ...fact, whole: wholeText(sheet.doc, fact.value, width - 10, { size: 13, least: 8 }) }))
    // The value with the most lines sets the height of its row: with 2 lines at size 8 and `top`
    // at 12 it is 26 + 12 + 8 = 46.
    const height = 26 + top + Math.max(...row.map(({ whole }) => (whole.lines - 1) * whole.size))
    sheet.need(height + 22, first + across >= facts.length)
    for (const [index, { label, value, whole }] of row.entries()) {
      const x = edge + index * width
      sheet.style('normal', muted)
      writePdfLines(sheet.doc, label, x, sheet.y, width - 10, { size: 9, least: 7, lines: 2, baseline: 'top' })
      sheet.style('bold')
      writePdfLines(sheet.doc, value, x, sheet.y + top, width - 10, { ...whole, baseline: 'top' })
    }
    sheet.y += height
  }
  sheet.y += 10
  sheet.style('normal')
}

function drawShares(sheet: Sheet, { title, parts, scale = [] }: Of<'shares'>): void {
  const room = sheet.width - 2 * edge
  // Title, bar and legend are asked for at once, so that the bar is not parted from its legend: 4
  // parts take 90 + 4 * 13 = 142.
  sheet.need(90 + parts.length * legendHeight, true)
  drawHeading(sheet, title)
  if (scale.length) drawScale(sheet, scale, room)
  // A share is a percentage of the bar. A text goes inside if it leaves 8 of its part free: in a
  // room of 525 a share of 10 is 52.5 wide and holds a text of up to 44.5. The others can still be
  // read in the legend, which lists every part.
  const inside = new Set(parts.filter(({ text, share }) => sheet.doc.setFontSize(10).getTextWidth(text) + 8 <= (room * share) / 100))
  let x = edge
  // In grey, the gaps alone tell one part from the next.
  sheet.doc.setDrawColor(255).setLineWidth(1.5)
  for (const part of parts) {
    const width = (room * part.share) / 100
    // 'FD' fills and strokes; the white stroke makes the gaps.
    sheet.doc.setFillColor(part.colour).rect(x, sheet.y, width, 24, 'FD')
    sheet.style('bold', inkOn(part.colour))
    if (inside.has(part)) writePdfLines(sheet.doc, part.text, x + width / 2, sheet.y + 12, width, { size: 10, least: 10, align: 'center' })
    x += width
  }
  sheet.y += 32
  sheet.style('normal')
  for (const part of parts) {
    sheet.doc.setFillColor(part.colour).roundedRect(edge, sheet.y, 7, 7, 1, 1, 'F')
    writePdfLines(sheet.doc, `${part.label}: ${part.text}`, edge + 12, sheet.y - 1, room - 12, { size: 9, least: 7, baseline: 'top' })
    sheet.y += legendHeight
  }
  sheet.y += lineHeight
}

/** Words over a bar: the first at its left end, the last at its right, the others between them. */
function drawScale(sheet: Sheet, words: readonly string[], room: number): void {
  sheet.style('normal', muted)
  for (const [index, word] of words.entries()) {
    const align = index === 0 ? 'left' : index === words.length - 1 ? 'right' : 'center'
    // The words are spread evenly: three in a room of 525 stand at 0, 262.5 and 525. `Math.max`
    // keeps a single word from dividing by zero, and it stays at the left end.
    writePdfLines(sheet.doc, word, edge + (room * index) / Math.max(1, words.length - 1), sheet.y, room / words.length, {
      size: 9,
      least: 7,
      align,
      baseline: 'top',
    })
  }
  sheet.y += 14
}

/** A picture that would just not fit is made that much smaller: half an empty page looks worse. */
const leastScale = 0.75

function drawPicture(sheet: Sheet, { title, image, width, height, shrinks }: Of<'picture'>): void {
  const around = 20 + (title ? headingHeight : 0) + sheet.below
  const natural = sheet.sizeOf(image)
  const ratio = natural.width / natural.height
  const room = Math.min(width, sheet.width - 2 * edge, shrinks ? natural.width : Infinity)
  // Also limited to what an empty page can hold beside the title and what goes along below;
  // otherwise no page would have the room that is asked for further down.
  const wanted = Math.min(height, room / ratio, sheet.height - sheet.top - pageBottom - around)
  const left = sheet.height - sheet.y - around
  // With 400 wanted, 320 left is enough, as 0.75 * 400 = 300, and the picture is drawn 320 high.
  // With 290 left it keeps its 400, and `need` then asks for more than the page has. One that
  // `shrinks` is content with 160, or with its wanted height if that is less.
  const fits = left >= (shrinks ? Math.min(least, wanted) : leastScale * wanted)
  const size = scaleWidthOverHeightRatio(ratio, room, fits ? Math.min(wanted, left) : wanted)
  sheet.need(size.height + around)
  if (title) drawHeading(sheet, title)
  sheet.place(image, { ...size, x: (sheet.width - size.width) / 2, y: sheet.y })
  sheet.y += size.height + 25
}

/** The more stand side by side, the smaller they are. */
const rings = [{ across: 4, ring: 56 }, { across: 3, ring: 60 }, { across: 2, ring: 84 }] as const
const besideRing = 18
const gap = 8

/** As many side by side as leave room for what is written beside them. */
function ringsFor(sheet: Sheet, doughnuts: readonly Doughnut[], room: number): (typeof rings)[number] {
  sheet.doc.setFontSize(8)
  const widest = Math.max(...doughnuts.flatMap(({ legend }) => legend.map(({ text }) => sheet.doc.getTextWidth(text))))
  // Tried from four across down to two. In a room of 525 with a widest text of 60, four would need
  // 56 + 18 + 60 + 8 = 142 of 131.25 each, while three need 146 of 175 and are taken. An entry for
  // more than there are doughnuts is passed over, and the last one serves where none fits, also
  // for a single doughnut.
  return rings.find(({ across, ring }) => across <= doughnuts.length && ring + besideRing + widest + gap <= room / across) ?? rings.at(-1)!
}

/**
 * Leaves `sheet.y` where it is, since its neighbours in the row start from the same height;
 * `drawDoughnuts` moves it once for the row.
 */
function drawDoughnut(sheet: Sheet, { title, image, legend }: Doughnut, { x, width, ring, top }: Record<'x' | 'width' | 'ring' | 'top', number>): void {
  sheet.style('bold', slate)
  writePdfLines(sheet.doc, title, x, sheet.y, width - gap, { size: 13, least: 8, lines: 2, baseline: 'top' })
  sheet.place(image, { x, y: sheet.y + top, width: ring, height: ring })
  for (const [index, { text, colour }] of legend.entries()) {
    const y = sheet.y + top + 2 + index * legendHeight
    if (colour) sheet.doc.setFillColor(colour).roundedRect(x + ring + 8, y, 7, 7, 1, 1, 'F')
    sheet.style(colour ? 'normal' : 'bold')
    // A line without a colour has no square before it, so it starts in the place of the square.
    const left = ring + (colour ? besideRing : 8)
    writePdfLines(sheet.doc, text, x + left, y - 1, width - left - gap, { size: 9, least: 7, baseline: 'top', keep: rxLegend2Nums })
  }
}

function drawDoughnuts(sheet: Sheet, { doughnuts }: Of<'doughnuts'>): void {
  const room = sheet.width - 2 * edge
  const { across, ring } = ringsFor(sheet, doughnuts, room)
  const width = room / across
  sheet.style('bold')
  const isWrapped = doughnuts.some(({ title }) => sheet.doc.setFontSize(13).getTextWidth(title) > width - gap)
  // One title that wraps lowers the rings of the whole section, which keeps them level.
  const top = isWrapped ? 32 : 20
  for (let first = 0; first < doughnuts.length; first += across) {
    const row = doughnuts.slice(first, first + across)
    // The longer of ring and legend counts: 6 lines of legend take 78 beside a ring of 60, so with
    // `top` at 20 the row is 78 + 20 + 14 = 112 high.
    const height = Math.max(ring, ...row.map(({ legend }) => legend.length * legendHeight)) + top + 14
    sheet.need(height, first + across >= doughnuts.length)
    for (const [index, doughnut] of row.entries()) drawDoughnut(sheet, doughnut, { x: edge + index * width, width, ring, top })
    sheet.y += height
  }
}

function drawCharts(sheet: Sheet, { charts }: Of<'charts'>): void {
  const room = (sheet.width - 2 * edge) / 2
  const width = room - 2 * gap
  for (let first = 0; first < charts.length; first += 2) {
    const row = charts.slice(first, first + 2).map((chart) => ({ ...chart, natural: sheet.sizeOf(chart.image) }))
    // The charts have one width but keep their own proportions, so the tallest sets the height of
    // the row: at a width of 240, an image of 800 by 400 is 120 high.
    const height = Math.max(...row.map(({ natural }) => (width * natural.height) / natural.width))
    // The 34 are 20 from the title to the picture and 14 below it.
    sheet.need(height + 34, first + 2 >= charts.length)
    for (const [index, { title, image, natural }] of row.entries()) {
      const x = edge + index * room
      sheet.style('bold', slate)
      writePdfLines(sheet.doc, title, x, sheet.y, width, { size: 13, least: 8, baseline: 'top' })
      sheet.place(image, { x, y: sheet.y + 20, width, height: (width * natural.height) / natural.width })
    }
    sheet.style('normal')
    sheet.y += height + 34
  }
}

/** Below less than this, the signatures of a document begin on the next page. */
const signaturesHeight = 125

function drawSignatures(sheet: Sheet, { signatures }: Of<'signatures'>, troubles: Troubles): void {
  sheet.need(signaturesHeight, true)
  // A single signature gets half the width, not the whole line.
  const width = (sheet.width - 2 * edge) / Math.max(2, signatures.length)
  for (const [index, { name, title, image }] of signatures.entries()) {
    const x = edge + index * width
    if (image) drawSigned(sheet, image, { x, y: sheet.y, height: 75 }, troubles)
    // Drawn with or without a picture, so that a document can still be signed by hand. It stops 30
    // before the next place.
    sheet.doc.setDrawColor(muted).setLineWidth(0.5).line(x, sheet.y + 84, x + width - 30, sheet.y + 84)
    sheet.style('bold')
    writePdfLines(sheet.doc, name, x, sheet.y + 90, width - 30, { size: 11, least: 7, baseline: 'top' })
    sheet.style('normal', muted)
    writePdfLines(sheet.doc, title, x, sheet.y + 106, width - 30, { size: 9, least: 7, baseline: 'top' })
    sheet.style('normal')
  }
  sheet.y += 140
}

/** An unreadable one leaves its place empty. */
function drawSigned(sheet: Sheet, image: string, { x, y, height }: { x: number; y: number; height: number }, troubles: Troubles): void {
  try {
    const natural = sheet.sizeOf(image)
    const size = scaleWidthOverHeightRatio(natural.width / natural.height, 200, height)
    sheet.place(image, { ...size, x, y: y + 5 + size.y })
  } catch {
    troubles.push('The signature could not be read')
  }
}

function drawPage(sheet: Sheet, { orientation, hasHead }: Of<'page'>, paper: Paper, troubles: Troubles): void {
  sheet.newPage(orientation)
  if (!hasHead) return
  // The head adds its height to the cursor, so it has to start from the upper edge of the page.
  sheet.y = 0
  drawHead(sheet, paper, troubles)
}

function drawTitledTable(sheet: Sheet, table: PaperTable): void {
  // All rows of a short one may go along with the signature, and would leave their headings behind.
  const goesAlong = sheet.below > 0 && table.lines.length <= 4
  // A short one may still fit below the last.
  const height = table.lines.length > 10 ? Infinity : heightOf(sheet, table) + (table.title ? 50 : gapBelow)
  // A table of more than 10 lines counts as endless and asks for 160, or 190 with a note; a short
  // one asks for its own height if that is less. One that goes along with the signature may ask
  // for up to half a page, and adds what stands below it.
  const room = Math.min(goesAlong ? sheet.height / 2 : least, height) + (table.note ? 2 * lineHeight : 0) + (goesAlong ? sheet.below + pageBottom : 0)
  sheet.need(room)
  // Given the same room, because the default of 160 could send a short table to the next page
  // though it fits here.
  if (table.title) drawHeading(sheet, table.title, room)
  if (table.note) drawText(sheet, table.note)
  drawTable(sheet, table)
}

function drawCalendar(sheet: Sheet, month: Of<'month'>): void {
  // No page has this much left, so a month does not begin below something else.
  sheet.need(Infinity)
  drawHeading(sheet, month.title)
  // A table that comes back is drawn on a page of its own.
  const addendum = drawMonth(sheet, month)
  if (!addendum) return
  sheet.newPage()
  drawTitledTable(sheet, addendum)
}

function drawSection(sheet: Sheet, section: Section, paper: Paper, troubles: Troubles): void {
  switch (section.kind) {
    case 'heading':
      return drawHeading(sheet, section.text)
    case 'text':
      return drawText(sheet, section.text)
    case 'facts':
      return drawFacts(sheet, section)
    case 'shares':
      return drawShares(sheet, section)
    case 'picture':
      return drawPicture(sheet, section)
    case 'doughnuts':
      return drawDoughnuts(sheet, section)
    case 'charts':
      return drawCharts(sheet, section)
    case 'boxes':
      return drawBoxes(sheet, section.boxes, section.width)
    case 'signatures':
      return drawSignatures(sheet, section, troubles)
    case 'page':
      return drawPage(sheet, section, paper, troubles)
    case 'month':
      return drawCalendar(sheet, section)
    case 'table':
      return drawTitledTable(sheet, section)
  }
}

/** Its picture gets smaller where that saves a page. Below it stand the title and what hangs below its letters. */
const signature = { height: 50, least: 30, title: 40 }

function drawSignature(sheet: Sheet, { image, title }: NonNullable<Paper['signature']>, troubles: Troubles): void {
  sheet.need(signature.least + signature.title)
  // After `need` at least 30 is left for the picture: with 80 left on the page it gets 80 - 40 =
  // 40, and from 90 on its full 50.
  const height = Math.min(signature.height, sheet.height - sheet.y - signature.title)
  drawSigned(sheet, image, { x: edge, y: sheet.y, height }, troubles)
  sheet.y += height + 16
  writePdfLines(sheet.doc, title, edge, sheet.y, sheet.width - 2 * edge)
}

/** What a short section takes of a page; null for one that may be long. */
function shortHeight(sheet: Sheet, section: Section): number | null {
  if (section.kind === 'signatures') return signaturesHeight
  if (section.kind === 'boxes') return heightOfBoxes(section)
  if (section.kind !== 'text') return null
  // Must break the text as `drawText` does, with the same size and width, and count its empty line
  // at the end: 3 lines take 4 * 15 = 60.
  return lineHeight * ((sheet.doc.setFontSize(12).splitTextToSize(section.text, sheet.width - 2 * edge) as string[]).length + 1)
}

/** What goes along with the end of a section: nobody signs a page on which nothing else stands. */
function roomBelow(sheet: Sheet, { sections, signature: own }: Paper, index: number): number {
  // With a signature of its own, a paper keeps 30 + 40 = 70 free below its last section and
  // nothing below the others. Otherwise it has to end with a `signatures` section: if a text of 2
  // lines and the signatures follow, 45 + 125 = 170 is kept free, provided that is at most half
  // the page. A section that may be long counts as Infinity, which makes the answer 0.
  const after = sections.slice(index + 1)
  if (own) return after.length ? 0 : signature.least + signature.title
  if (after.at(-1)?.kind !== 'signatures') return 0
  const heights = after.map((section) => shortHeight(sheet, section) ?? Infinity)
  const room = sum(heights)
  return room <= sheet.height / 2 ? room : 0
}

export function write(given: Paper, fonts: Fonts): { file: Blob; troubles: Troubles } {
  const sheet = new Sheet(given, fonts)
  const paper = printablePaper(given, sheet)
  const troubles: Troubles = []
  if (paper.title) sheet.doc.setDocumentProperties({ title: paper.title })
  makeRoom(sheet, paper)
  drawHead(sheet, paper, troubles)
  for (const [index, section] of paper.sections.entries()) {
    // Set before drawing, because pictures and tables read it to work out their room.
    sheet.below = roomBelow(sheet, paper, index)
    drawSection(sheet, section, paper, troubles)
  }
  if (paper.signature) drawSignature(sheet, paper.signature, troubles)
  // Comes last, when the pages it frames have all been begun.
  drawFrame(sheet, paper)
  return { file: sheet.doc.output('blob'), troubles }
}
