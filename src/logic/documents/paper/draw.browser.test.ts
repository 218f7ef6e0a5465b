/*
 * Draws papers, reads the finished PDF back with pdf.js and checks where words and pictures ended
 * up. `read` fills in a minimal portrait A4 paper, and `readPages` turns the file into pages of
 * texts and pictures, in points from the left and the bottom edge. Several tests put a filler
 * picture above a block and vary its height in steps, so that the block meets the end of the page
 * at different spots. Canvas and workers come from the browser that the tests run in.
 */
import { jsPDF } from 'jspdf'
import { getDocument, GlobalWorkerOptions, OPS, PDFWorker } from 'pdfjs-dist'
import reader from 'pdfjs-dist/build/pdf.worker.min.mjs?url'
import { expect, test, vi } from 'vitest'
import { outlets } from '@/core/errors'
import type { Paper, PaperLine, Section } from '../content'
import { draw } from './draw'
import { rxLegend2Nums, rxLegendNumInParens, writePdfLines } from './fitting'

GlobalWorkerOptions.workerSrc = reader
/**
 * One worker reads the files of all tests. It starts here, before the first test replaces the
 * global `Worker`, and so isn't touched by that.
 */
const worker = new PDFWorker()

/**
 * `bottom` counts upwards from the lower edge of the page, as PDF does: of two texts, the higher
 * one has the larger value.
 */
interface Written {
  text: string
  left: number
  right: number
  bottom: number
  size: number
}

interface Picture {
  width: number
  height: number
  left: number
}

interface Page {
  width: number
  texts: Written[]
  pictures: Picture[]
}

async function readPages(file: Blob): Promise<Page[]> {
  const document = await getDocument({ data: await file.arrayBuffer(), worker }).promise
  const pages: Page[] = []
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number)
    const { items } = await page.getTextContent()
    const { fnArray, argsArray } = await page.getOperatorList()
    // Items of nothing but blanks are dropped, so an empty cell leaves no gap in the list. The
    // rest keeps the order in which it was drawn, which many tests rely on when they look at the
    // last words of a page or at neighbours.
    const texts = items.flatMap((item) =>
      'str' in item && item.str.trim()
        ? [{
          text: item.str,
          left: item.transform[4] as number,
          right: (item.transform[4] as number) + item.width,
          bottom: item.transform[5] as number,
          size: item.height,
        }]
        : []
    )
    const pictures = fnArray.flatMap((operation, index) => {
      if (operation !== OPS.paintImageXObject) return []
      // A PDF paints an image as a square of one by one, scaled and moved by the matrix set before
      // it. The nearest transform before the paint operation therefore holds the size and the
      // place: its first and fourth numbers are width and height, its fifth the left edge.
      const [width, , , height, left] = argsArray[fnArray.lastIndexOf(OPS.transform, index)] as number[]
      return [{ width: width!, height: height!, left: left! }]
    })
    pages.push({ width: page.view[2]!, texts, pictures })
  }
  return pages
}

/**
 * The given paper is laid over the defaults one level deep: a test that passes a `head` replaces
 * the whole head, and has to name the branch and the addresses itself.
 */
const read = async (paper: Partial<Paper>): Promise<Page[]> =>
  readPages(await draw({ format: 'a4', orientation: 'p', head: { branch: 'Hill Vets', branchAddress: [], clientAddress: [] }, sections: [], ...paper }))

const wordsOf = ({ texts }: Page): string[] => texts.map(({ text }) => text)

/**
 * Its size in pixels is what the tests of proportions count on. It is filled so that there is
 * something opaque to paint.
 */
function png(width: number, height: number): string {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d')!.fillRect(0, 0, width, height)
  return canvas.toDataURL()
}

/**
 * Of these 60 characters, 22 are the prefix of the data URL. The other 38 hold 28 whole bytes,
 * which end inside the header of the PNG: it still says that it is a picture, but has no pixels.
 */
const corrupt = png(60, 20).slice(0, 60)

// The stub starts a script that throws at once, whatever script was asked for. The first paper
// must fail with that very error instead of waiting for ever; the second, drawn with the real
// `Worker` again, shows that the dead one isn't used any longer.
test('a worker that dies fails its document, not the next one', async () => {
  const BrowserWorker = Worker
  vi.stubGlobal(
    'Worker',
    class extends BrowserWorker {
      constructor() {
        super('data:text/javascript,throw new Error("Out of memory")')
      }
    },
  )
  await expect(read({})).rejects.toThrow('Out of memory')
  vi.unstubAllGlobals()
  expect(wordsOf((await read({}))[0]!)).toEqual(['Hill Vets'])
})

// Beside letters of many languages, the text has what needs replacing: a tab becomes a blank, a W
// with a separate circumflex becomes one letter, the control character vanishes, the two signs
// become the words given in `signs`, and the cow, for which there is neither, becomes a box.
test('a letter holds every letter that was typed, each block in its place', async () => {
  const typed = 'Ŵyn, Größe, cœur, ação, mañana, één, Łódź, 5 € ≥ 3'
  const [page, ...more] = await read({
    head: { branch: 'Hill Vets', branchAddress: ['Hill Vets', 'Llanŵyn'], clientAddress: ['Siân Hill'] },
    sections: [{ kind: 'text', text: `Hello\n${typed}\nafter\ta tab and W\u0302yn\u0007!\nSex ♀ or ♂ unclear 🐄` }],
    signs: { '♀': 'female', '♂': 'male' },
  })
  expect(more).toEqual([])
  const find = (text: string): Written | undefined => page!.texts.find((written) => written.text === text)
  expect(find('Hello')?.left).toBeCloseTo(15)
  expect(find('Siân Hill')?.left).toBeCloseTo(35)
  // The branch's address is aligned to the right, so its right end is checked, to within half a
  // point, against the margin of 15.
  expect(find('Llanŵyn')?.right).toBeCloseTo(page!.width - 15, 0)
  expect(wordsOf(page!)).toEqual(expect.arrayContaining([typed, 'after a tab and Ŵyn!', 'Sex female or male unclear □']))
})

test('a long name stands there whole', async () => {
  const [vet, client] = ['Dr. med. vet. Andreas Kirchner', 'Agrargenossenschaft Oberes Vogtland eG, Milchviehanlage Großkirchheim-Oberwittelsbach']
  const facts = ['Date', 'Arrive', 'Depart', 'Duration'].map((label) => ({ label, value: '9' }))
  const [page] = await read({
    head: { branch: 'Hill Vets', branchAddress: [], clientAddress: [client, 'Hill Farm'] },
    sections: [
      { kind: 'facts', facts: [{ label: 'Vet', value: vet }, ...facts] },
      { kind: 'text', text: 'below' },
      { kind: 'boxes', boxes: [{ lines: [] }, { lines: [{ label: client.toUpperCase(), text: '' }] }] },
    ],
  })
  // The names must wrap, as none may run over the right edge. Joining the words of the page with
  // blanks puts the wrapped lines together again, so the names can be looked for whole.
  for (const { right } of page!.texts) expect(right).toBeLessThan(page!.width)
  const words = wordsOf(page!).join(' ')
  // The upper case tells the label in the box from the address in the head, which has the same
  // name.
  for (const text of [vet, `${client} Hill Farm`, client.toUpperCase()]) expect(words).toContain(text)
  // The end of the vet's name is found as a text of its own, so it did wrap. What follows the
  // facts must stand more than 12 points below that second line, and not beside or on it.
  const [name, below] = ['Kirchner', 'below'].map((text) => page!.texts.find((written) => written.text === text)!)
  expect(name!.bottom - below!.bottom).toBeGreaterThan(12)
})

// The first colon gets the blank it lacks, the second has one and gets no other, and those within
// the time and the address stay as they are.
test('a French colon has its blank, a time and an address have none', async () => {
  const [page] = await read({ isFrench: true, sections: [{ kind: 'text', text: 'Lait: 3 jours, viande : 08:30, https://vet.example' }] })
  // The blank may be one that doesn't break, so both kinds are made equal before comparing.
  expect(wordsOf(page!).map((words) => words.replaceAll('\u00a0', ' '))).toContain('Lait : 3 jours, viande : 08:30, https://vet.example')
})

test('a long table goes on with its headings, loses no row and ends no page with the heading of a group', async () => {
  // Of such groups, the first page has room for seven and a heading.
  const groups = Array.from({ length: 40 }, (_, group): PaperLine[] => [
    { heading: `Group ${group}` },
    ...Array.from({ length: 4 }, (_row, row) => ({ cells: [{ text: `${group}-${row}`, colour: '#0d5b46' }, { text: 'fine' }] })),
  ])
  const pages = await read({
    sections: [{
      kind: 'table',
      columns: [{ label: 'Animal', align: 'right' }, { label: 'State', align: 'left' }],
      lines: groups.flat(),
      totals: ['160 animals', ''],
    }],
    page: 'Page',
  })
  const words = pages.map(wordsOf)
  expect(pages.length).toBeGreaterThan(3)
  // Compared as a list and not as a set: a row that is lost, doubled or out of order fails.
  expect(words.flat().filter((text) => /^\d+-\d$/.test(text))).toEqual(
    groups.flat().flatMap((line) => (line.heading === undefined ? [line.cells[0]!.text] : [])),
  )
  expect(words.flat().filter((text) => text === '160 animals')).toHaveLength(1)
  for (const [index, page] of words.entries()) {
    expect(page).toContain('Animal')
    // The page number is drawn last, so the text before it is the last of the table on that page,
    // and that mustn't be the heading of a group.
    expect(page.at(-1)).toBe(`Page ${index + 1} / ${pages.length}`)
    expect(page.at(-2)).not.toMatch(/^Group/)
    // The first row of a page has the heading of its group right before it, also where the group
    // began on the page before: `7-2` at the top needs `Group 7` above it.
    const first = page.findIndex((text) => /^\d+-\d$/.test(text))
    expect(page[first - 1]).toBe(`Group ${page[first]!.split('-')[0]}`)
  }
})

test('each page has the number and the notice, and nothing else in their place, and no animal of a large herd is missing', async () => {
  // The full stop ends each name, so that a name cut short or run together with the next isn't
  // taken for a whole one.
  const herd = Array.from({ length: 230 }, (_, index) => `UK${index}.`)
  const pages = await read({
    orientation: 'l',
    head: { branch: 'Hill Vets', branchAddress: ['Hill Vets'], clientAddress: ['Siân Hill'], isSided: true, number: { label: 'No.', value: 'RX-1' } },
    notice: 'To be kept',
    sections: [
      { kind: 'boxes', boxes: [{ title: 'Who', lines: herd.map((text) => ({ text })) }, { lines: [{ label: 'Date:', text: 'today' }] }] },
      {
        kind: 'table',
        columns: [{ label: 'Animals', align: 'left' }, { label: 'Dose', align: 'left' }],
        lines: [['first', ''], [herd.join('\n'), ''], ['last', '']].flatMap((texts): PaperLine[] => [
          { cells: texts.map((text) => ({ text })) },
          { isRemark: true, cells: [{ text: `Notice of ${texts[0]!.slice(0, 5)}`, span: 2 }] },
        ]),
      },
    ],
  })
  const words = pages.map(wordsOf)
  // The number and the notice are the last three texts of each page, which is why the check of
  // positions below leaves out just these.
  for (const page of words) expect(page.slice(-3)).toEqual(['No.', 'RX-1', 'To be kept'])
  // Twice, as the herd stands once in the box and once in the table.
  for (const id of herd) expect(words.flat().filter((text) => text === id)).toHaveLength(2)
  for (const { texts } of pages)
    for (const { text, bottom, left } of texts.slice(0, -3)) {
      // Everything else keeps more than 36 points above the lower edge, where the notice is, and
      // out of the upper right corner, where the number is. The text is compared along with the
      // results so that a failure names it.
      expect([text, bottom > 36, left < 700 || bottom < 550]).toEqual([text, true, true])
    }
  // A remark belongs to the row above it and mustn't be parted from it by the end of a page.
  expect(words.find((page) => page.includes('last'))).toContain('Notice of last')
})

test('no page ends with the headings of a table whose rows are on the next', async () => {
  const table: Section = {
    kind: 'table',
    title: 'Scores',
    columns: [{ label: 'Animal', align: 'left' }],
    lines: [{ heading: 'Pen 1' }, { cells: [{ text: 'UK 1' }] }],
  }
  // Fillers from 646 to 660 points, two apart, take the table across the point where it no longer
  // fits below them.
  const above = Array.from({ length: 8 }, (_, index) => 646 + 2 * index)
  const pages = await read({
    sections: above.flatMap((height): Section[] => [{ kind: 'page' }, { kind: 'picture', image: png(10, height), width: 10, height }, table]),
  })
  // A page ends with the row, or has the filler alone and no words at all. Both must occur: if
  // they didn't, the fillers would have missed the point where the table moves. The first page has
  // nothing but the head and is left out.
  expect(new Set(pages.slice(1).map((page) => wordsOf(page).at(-1)))).toEqual(new Set([undefined, 'UK 1']))
})

test('the remarks on 150 cows have room beside their figures', async () => {
  const labels = [
    'Management ID',
    'Animal ID',
    'Event Date',
    'Days Calved',
    'Last Heat',
    'Last Service',
    'Services',
    'Left Ovary',
    'Right Ovary',
    'Days Pregnant',
    'Notes',
    'Recheck Required',
    'Due Date',
  ]
  // Seven cows of ten have this remark, 105 of the 150, so the width of its column decides how
  // many pages the table takes.
  const remark =
    'Cyst on the left side last time, gone by now. Was seen in heat twice by the farmer, who wants to know whether she should be served again or sold before winter comes.'
  // The blanks within the animal's ID and before `Days` don't break, so these columns can't be
  // squeezed down to single words.
  const lines = Array.from({ length: 150 }, (_, cow): PaperLine => {
    const texts = [
      String(cow),
      `UK\u00a0123456\u00a0${600000 + cow}`,
      '15/03/2027',
      '85',
      '01/03/2027 (14\u00a0Days)',
      '01/03/2027 (14\u00a0Days)',
      '2',
      'Corpus luteum',
      'Follicle',
      '',
      cow % 10 < 7 ? remark : '',
      'No',
      '',
    ]
    return { cells: texts.map((text) => ({ text })) }
  })
  const pages = await read({
    orientation: 'l',
    sections: [{ kind: 'table', title: 'Not pregnant', columns: labels.map((label) => ({ label, align: 'left' })), lines }],
  })
  // The two limits hold each other in check: fewer pages could be had with tiny letters, and
  // larger letters with more pages.
  expect(pages.length).toBeLessThanOrEqual(16)
  expect(Math.min(...pages.flatMap(({ texts }) => texts.map(({ size }) => size)))).toBeGreaterThanOrEqual(6)
})

const signed = { image: png(300, 100), title: 'Vet' }

// The signature comes in two ways: as a property of the paper, or as a section after the table.
// The test puts the sections of the case behind its own table and passes on the rest as it is.
test.each<[string, Partial<Paper>]>([
  ['a report', { signature: signed }],
  ['a prescription', { sections: [{ kind: 'text', text: 'Milk: Monday' }, { kind: 'signatures', signatures: [{ ...signed, name: 'Ana' }] }] }],
])('no page of %s has nothing but the signature', async (_paper, { sections = [], ...end }) => {
  const rows = (count: number): PaperLine[] => Array.from({ length: count }, (_, row) => ({ cells: [{ text: `Cow ${row}` }] }))
  // Tables of 30 to 41 rows, one row apart, so that the signature meets the end of the page with
  // more and with less room left.
  const lengths = Array.from({ length: 12 }, (_, index) => 30 + index)
  const ends = await Promise.all(lengths.map(async (count) => {
    const pages = await read({ ...end, sections: [{ kind: 'table', columns: [{ label: 'Animal', align: 'left' }], lines: rows(count) }, ...sections] })
    expect(pages.flatMap(wordsOf).filter((text) => text.startsWith('Cow'))).toHaveLength(count)
    return pages.at(-1)!
  }))
  // The last page ends with the signer's title, has the one picture and at least one cow: where
  // the signature needs a new page, rows have to go along.
  for (const page of ends) expect([wordsOf(page).at(-1), page.pictures.length, wordsOf(page).some((text) => text.startsWith('Cow'))]).toEqual(['Vet', 1, true])
})

test('a short table takes its headings along when it goes with the signature', async () => {
  const table: Section = {
    kind: 'table',
    title: 'Scores',
    columns: [{ label: 'Animal', align: 'left' }],
    lines: [{ heading: 'Pen 1' }, { cells: [{ text: 'UK 1' }] }],
  }
  // Fillers from 480 to 700 points: below the low ones there is more room for table and signature,
  // below the high ones less.
  const above = Array.from({ length: 12 }, (_, index) => 480 + 20 * index)
  const papers = await Promise.all(
    above.map((height) => read({ signature: signed, sections: [{ kind: 'picture', image: png(10, height), width: 10, height }, table] })),
  )
  // Whichever page is the last, it ends with the whole table and the signature. Looking at the
  // last five texts leaves open whether a head stands above them.
  for (const pages of papers) expect(wordsOf(pages.at(-1)!).slice(-5)).toEqual(['Scores', 'Animal', 'Pen 1', 'UK 1', 'Vet'])
})

test('a prescription takes no second page for what fits on one, and leaves no headings behind', async () => {
  const dose = 'Amoxicillin 150 mg/ml, suspension for injection (Amoxicillin) 100 ml (Administered), 20 ml by route intramuscular on 05/01/2027 10:00'
  const sections: Section[] = [
    {
      kind: 'table',
      columns: ['Medicine', 'Quantity', 'Milk', 'Meat'].map((label) => ({ label, align: 'left' })),
      lines: [1, 2, 3].map((row) => ({ cells: [dose, `${row}`, '3 days', '18 days'].map((text) => ({ text })) })),
    },
    { kind: 'text', text: 'Milk: Monday' },
    { kind: 'signatures', signatures: [{ ...signed, name: 'Ana' }] },
  ]
  // Fillers from 300 to 600 points, 20 apart.
  const above = Array.from({ length: 16 }, (_, index) => 300 + 20 * index)
  const papers = await Promise.all(above.map((height) => read({ sections: [{ kind: 'picture', image: png(10, height), width: 10, height }, ...sections] })))
  // The three rows are known by their quantities. Headings, rows, text and signature are all on
  // the last page, so what doesn't fit moves as one.
  for (const pages of papers) expect(wordsOf(pages.at(-1)!)).toEqual(expect.arrayContaining(['Medicine', '1', '2', '3', 'Milk: Monday', 'Vet']))
  // With 380 points taken, the rest still fits on the first page and mustn't be moved too early.
  expect(papers[above.indexOf(380)]).toHaveLength(1)
})

test('a chart stands below its title, and a little smaller where that saves a page', async () => {
  const chart: Section = { kind: 'picture', title: 'Graph', image: png(500, 400), width: 500, height: 400 }
  const pages = await read({
    sections: [300, 420, 460].flatMap((height): Section[] => [{ kind: 'page' }, { kind: 'picture', image: png(10, height), width: 10, height }, chart]),
  })
  const charts = pages.flatMap((page) =>
    page.pictures.filter(({ width }) => width > 10).map(({ height }) => [Math.round(height), wordsOf(page).includes('Graph'), page.pictures.length])
  )
  // Below 300 points the chart has its full height. Below 420 it shrinks to 329, about 82 percent,
  // and stays. Below 460 there would be some 40 points less, about 72 percent, so it goes to a
  // page of its own at full size, with its title.
  expect(charts).toEqual([[400, true, 2], [329, true, 2], [400, true, 1]])
})

test('what was cut out of a report only gets smaller: by the width of the page, and by what is left of it', async () => {
  // Width and height are the most it may take here, not its size: that comes from the pixels of
  // the image.
  const cut = (width: number, height: number): Section => ({ kind: 'picture', image: png(width, height), width: 530, height: 800, shrinks: true })
  const sizes = (pages: Page[]): number[][] => pages.map(({ pictures }) => pictures.map(({ width, height }) => [Math.round(width), Math.round(height)])).flat()
  // 1060 by 360 is halved to the width of 530. 300 by 120 is within the limits already and isn't
  // enlarged.
  expect(sizes(await read({ sections: [cut(1060, 360), cut(300, 120)] }))).toEqual([[530, 180], [300, 120]])
  // The limits alone would make this one 400 by 800. It has to get smaller still to stay on the
  // first page with its heading, and the text after it goes to the second.
  const [first, second] = await read({ sections: [{ kind: 'heading', text: 'Milk' }, cut(1000, 2000), { kind: 'text', text: 'All is well' }] })
  expect([wordsOf(first!), first!.pictures.length, wordsOf(second!)]).toEqual([['Hill Vets', 'Milk'], 1, ['All is well']])
})

test('a small visit has its charts and short tables on one page', async () => {
  const doughnuts = (count: number): Section => ({
    kind: 'doughnuts',
    doughnuts: Array.from({ length: count }, (_, index) => ({
      title: `Cows ${index}`,
      image: png(10, 10),
      legend: [{ text: '2.75 - 1 (50%)', colour: '#0d5b46' }, { text: '3.00 - 1 (50%)', colour: '#b7410e' }],
    })),
  })
  const table: Section = { kind: 'table', title: 'Not pregnant', columns: [{ label: 'Animal', align: 'left' }], lines: [{ cells: [{ text: 'UK 1' }] }] }
  const pages = await read({ title: 'Scanning', sections: [doughnuts(3), table, doughnuts(4), table, table, table] })
  // One entry means one page; its seven pictures are the three and the four doughnuts.
  expect(pages.map(({ pictures }) => pictures.length)).toEqual([7])
})

test('a month has its animals in their days, and a day that is too full in a table after it', async () => {
  const animals = (count: number, day: number): string[] => Array.from({ length: count }, (_, index) => `UK${day}-${index}`)
  // How many animals are due on each weekday. 3, 40 and 1 must find room in the day itself, 210
  // must not.
  const herd = [3, 40, 210, 0, 1, 0, 0]
  // The five weeks run from 1 to 35, so four days lie outside the month. One of them, 33, has an
  // animal, which is expected in the grid like the others.
  const weeks = Array.from({ length: 5 }, (_, week) => herd.map((count, index) => {
    const number = 7 * week + index + 1
    return {
      number,
      date: `${number}/03/2027`,
      isOutside: number > 31,
      due: count ? [{ time: '', name: 'Iodine', dose: '5 ml', animals: animals(count, number) }] : [],
    }
  }))
  const weekdays = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday']
  const pages = await read({
    orientation: 'l',
    sections: [{
      kind: 'month',
      title: 'March',
      weekdays,
      weeks,
      addendum: { title: 'Addendum', hint: 'See there', animals: '{0} {0:animal|animals}', columns: ['Time', 'Treatment', 'Dose', 'Animals'] },
    }],
  })
  const [grid, addendum] = ['Monday', 'Treatment'].map((heading) => pages.filter((page) => wordsOf(page).includes(heading))) as [Page[], Page[]]
  // Several animals may share one line of a day, so they are picked out by pattern instead of
  // comparing whole texts.
  const words = (some: Page[]): string[] => some.flatMap(wordsOf).flatMap((text) => text.match(/UK\d+-\d+/g) ?? [])
  // 50 merely parts the small days from the large ones of this herd; it isn't the limit that the
  // drawing uses. Sorting makes the order on the pages irrelevant.
  const due = (count: (animals: readonly string[]) => boolean): string[] =>
    weeks.flat().flatMap((day) => day.due.flatMap((one) => (count(one.animals) ? one.animals : []))).toSorted()
  expect(grid).toHaveLength(5)
  expect(words(grid).toSorted()).toEqual(due(({ length }) => length < 50))
  expect(words(addendum).toSorted()).toEqual(due(({ length }) => length > 50))
  // The empty time leaves no text, so treatment and dose are the two before the first animal. As
  // this holds for each page of the addendum, a list that goes on says again what the animals get.
  for (const page of addendum.map(wordsOf)) expect(page.indexOf('Iodine'), 'what they get').toBe(page.findIndex((text) => text.startsWith('UK')) - 2)
  // The day refers to the addendum and gives the count, with the plural chosen by the pattern
  // above. The words are joined first, as the hint may wrap in its narrow day.
  expect(wordsOf(grid[0]!).join(' ')).toContain('See there (210 animals)')
})

// 30 columns are far too many for their headings to stand side by side at full size on a portrait
// page, yet neither edge may be crossed.
test('a table of many columns stays on the page', async () => {
  const columns = Array.from({ length: 30 }, (_, index) => ({ label: `Measurement ${index}`, align: 'right' as const }))
  const pages = await read({ sections: [{ kind: 'table', columns, lines: [{ cells: columns.map(() => ({ text: '1234.5' })) }] }] })
  for (const { texts, width } of pages) for (const { left, right } of texts) expect([left >= 0, right <= width]).toEqual([true, true])
})

// The logo of 300 by 120 becomes 250 by 100. The wide one is ten times as wide as high and ends at
// 35 + 262 = 297, about half of the 595 points of the page. The square signature becomes 50 by 50.
test.each([
  { name: 'a logo', logo: png(300, 120), expected: { left: 35, width: 250, height: 100 } },
  { name: 'a wide logo, which leaves the right half to the address', logo: png(1200, 120), expected: { left: 35, width: 262, height: 26 } },
  { name: 'a square signature', signature: png(300, 300), expected: { left: 15, width: 50, height: 50 } },
])('$name keeps its shape', async ({ logo, signature, expected }) => {
  const [page] = await read({
    head: { logo, branch: 'Hill Vets', branchAddress: [], clientAddress: [] },
    signature: signature ? { image: signature, title: 'Vet' } : undefined,
  })
  expect(page!.pictures).toEqual([expected])
})

test('a picture that can’t be read costs the picture, not the document, and the practice hears of it', async () => {
  // Takes the place of the function that reports, so that the message can be checked.
  const told = (outlets.breadcrumb = vi.fn())
  const [page] = await read({
    head: { logo: corrupt, branch: 'Hill Vets', branchAddress: [], clientAddress: [] },
    signature: { image: corrupt, title: 'Emily Hill MRCVS' },
  })
  // The name of the branch and the signer's title are still written, though neither picture could
  // be drawn.
  expect(wordsOf(page!)).toEqual(['Hill Vets', 'Emily Hill MRCVS'])
  expect(told).toHaveBeenCalledWith('Error', 'Hill Vets: Logo Corrupt or too BIG.')
})

const legend = 'Digital dermatitis in the early stages 12 (45%)'

// What a case has beyond its name, text, width and result goes to `writePdfLines` as its options.
// The order of preference shows in the results: full size first, then smaller letters, and dots
// once 8 is reached. Where a pattern is given to keep, the dots go before the part that it
// matches, so that the end of the legend survives.
test.each([
  { name: 'as large as allowed when it fits', text: 'Short', width: 200, expected: ['14 Short'] },
  { name: 'smaller when that makes it fit', text: 'A title of some length', width: 110, expected: ['11.5 A title of some length'] },
  { name: 'with whole words before large ones', text: 'Dermatological observation', width: 80, lines: 2, expected: ['12 Dermatological', '12 observation'] },
  { name: 'cut off with dots', text: legend, width: 100, expected: ['8 Digital dermatitis in the ea...'] },
  { name: 'with its numbers kept', text: legend, width: 100, keep: rxLegend2Nums, expected: ['8 Digital dermatitis ... 12 (45%)'] },
  { name: 'with its share kept', text: legend, width: 100, keep: rxLegendNumInParens, expected: ['8 Digital dermatitis in t...(45%)'] },
])('a text in a box is written $name', async ({ text, width, expected, ...fit }) => {
  const doc = new jsPDF({ unit: 'pt' })
  writePdfLines(doc, text, 20, 50, width, fit)
  const [page] = await readPages(doc.output('blob'))
  // Size and text are put into one string, so that a failure shows both.
  expect(page!.texts.map((written) => `${written.size} ${written.text}`)).toEqual(expected)
})

test('a page that somebody gets by itself has the head again, and who signed stands below the signature', async () => {
  // The second picture can't be read: its name and title must be there all the same.
  const signatures = [{ name: 'Maeve Thornbury', title: 'Vet', image: png(500, 200) }, { name: 'Jack Hill', title: 'Client', image: corrupt }]
  const [first, second] = await read({
    title: 'Consent',
    sections: [{ kind: 'signatures', signatures }, { kind: 'page', hasHead: true }, { kind: 'text', text: 'Dehorning' }],
  })
  expect(wordsOf(first!)).toEqual(['Hill Vets', 'Consent', 'Maeve Thornbury', 'Vet', 'Jack Hill', 'Client'])
  // One picture is left, in its proportion of 5 to 2: 188 wide means about 75 high.
  expect(first!.pictures.map(({ width }) => Math.round(width))).toEqual([188])
  expect(wordsOf(second!)).toEqual(['Hill Vets', 'Consent', 'Dehorning'])
})

test('four feet stand two by two below turned headings, also those of 300 cows', async () => {
  const lesions = Array.from({ length: 22 }, (_, index) => `Interdigital lesion ${index}`)
  const columns = [
    { label: 'Animal', align: 'left' as const },
    ...lesions.map((label) => ({ label, align: 'left' as const, slanted: true as const })),
    { label: 'Comments', align: 'left' as const },
    { label: 'Recheck', align: 'left' as const },
  ]
  // The third foot has nothing, yet keeps its place: the fourth must not move up into it.
  const feet = ['1', '2', null, '4'].map((text) => text && { text, colour: '#f0ad4e' }) as { text: string }[]
  const lines = Array.from({ length: 300 }, (_, cow): PaperLine => ({
    cells: [{ text: `UK${cow}` }, ...lesions.map(() => ({ text: '', feet })), { text: 'Lame behind' }, { text: '' }],
  }))
  const pages = await read({ orientation: 'l', sections: [{ kind: 'table', columns, lines }] })
  expect(pages.flatMap(wordsOf).filter((text) => text.startsWith('UK')).length).toBe(300)
  // The second page has the turned headings again, each in one piece.
  expect(wordsOf(pages[1]!)).toEqual(expect.arrayContaining(lesions))
  // The animals are called `UK1` and so on, so a bare number on the page is a foot.
  const [first, second, last] = ['1', '2', '4'].map((text) => pages[0]!.texts.find((written) => written.text === text)!.left)
  expect(second! - first!).toBeGreaterThan(5)
  // The fourth foot has the same left edge as the second, to within half a point: it stands below
  // it, in the right one of two columns.
  expect(last).toBeCloseTo(second!, 0)
})
