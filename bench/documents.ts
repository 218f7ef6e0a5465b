/*
 * Measures two costs of making documents: drawing a long table, and reading the product names for
 * a paper in another language. For the first, the drawing code is built as a module of its own,
 * served from a temporary folder and called in an empty page. For the second, a store page is
 * filled with a German library and reads its names while a timer watches for pauses. The second
 * starts only after the drawing has been timed.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, preview } from 'vite'
import type { Paper } from '../src/logic/documents/content'
import { makeLibrary } from '../practice/demo/library'
import { libraries, libraryNames } from '../src/data/libraries/list'
import { openPage, openProfile, serveStorePage } from '../test/fixtures/storeServer'
import { median } from './app'
import type { Figure } from './print'

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url))

/** Nothing but the drawing of documents, as a module at /draw.js. */
async function serveDrawing(outDir: string) {
  // Both the build and the server get these settings, so that the server offers the folder just
  // built. The project's own configuration is not loaded, which is why the alias is repeated
  // below.
  const shared = { configFile: false, root: path('..'), logLevel: 'warn', build: { outDir } } as const
  // The strict signature keeps the module's exports, and the fixed file name lets the page import
  // it as /draw.js.
  await build({
    ...shared,
    resolve: { alias: { '@': path('../src') } },
    worker: { format: 'es' },
    build: {
      outDir,
      emptyOutDir: true,
      target: 'es2022',
      copyPublicDir: false,
      rolldownOptions: { input: path('../src/logic/documents/paper/draw.ts'), preserveEntrySignatures: 'strict', output: { entryFileNames: 'draw.js' } },
    },
  })
  return preview({ ...shared, preview: { port: 0, host: '127.0.0.1' } })
}

/**
 * 3,000 cells, each with a text of its own, from "Cell 0.0" to "Cell 299.9".
 */
const rows = Array.from({ length: 300 }, (_, row) => ({ cells: Array.from({ length: 10 }, (_cell, column) => ({ text: `Cell ${row}.${column}` })) }))
const table: Paper = {
  format: 'a4',
  orientation: 'l',
  head: { branch: 'Hill Vets', branchAddress: ['Hill Vets', '12 Market Street'], clientAddress: ['Siân Hill'] },
  title: 'Report',
  sections: [{ kind: 'table', columns: Array.from({ length: 10 }, (_, column) => ({ label: `Column ${column}`, align: 'left' })), lines: rows }],
  page: 'Page',
}

/** What a paper in another language costs a large practice before it is made, and how long the screen stands still for it. */
async function translation(): Promise<Figure[]> {
  const server = await serveStorePage()
  const context = await openProfile()
  try {
    const german = makeLibrary('de-de', [], true, new Date())
    // A library that the demo lacks is stored as an empty list.
    const lists = libraryNames.map((name) => [libraries[name].id, JSON.stringify(libraries[name].from(german) ?? [])] as const)
    const tab = await openPage(context, server.address)
    const [whole, pause] = await tab.evaluate(async ([stored, product]) => {
      await page.open()
      await page.write(stored.map(([id, data]) => page.tables.Static.insertion([id, 'de-de', data, ''])))
      // From here on requests get an empty object at once, so that no network time is measured.
      globalThis.fetch = async () => Response.json({})
      let [longest, last] = [0, performance.now()]
      const tick = (): void => {
        const now = performance.now()
        ;[longest, last] = [Math.max(longest, now - last), now]
      }
      // Without a delay the timer fires as often as the browser allows, and a long gap between two
      // ticks is a pause of the screen.
      const clock = setInterval(tick)
      const texts = await page.textsOf('de')
      const start = performance.now()
      await page.readNames(texts)
      // The last product in the list is looked up, to prove that the names were really read.
      if (!page.getNameFromId('PracticeProducts_Library', product, texts)) throw new Error('A product has no name')
      const took = performance.now() - start
      // A pause that lasts until the end has let no timer fire, so this tick by hand records it.
      tick()
      clearInterval(clock)
      return [took, longest] as const
    }, [lists, german.Billing!.PracticeProducts.at(-1)!.productId] as const)
    return [
      { name: 'Names of 40,000 products for a paper in another language', figure: whole, unit: 'ms', limit: 1000, beside: 'aim' },
      { name: 'The longest pause of the screen meanwhile', figure: pause, unit: 'ms', limit: 100, beside: 'aim' },
    ]
  } finally {
    await context.close()
    await server.close()
  }
}

export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'documents-'))
  const server = await serveDrawing(folder)
  const context = await openProfile(join(folder, 'profile'))
  try {
    const page = await context.newPage()
    // Opening the script itself gives the page the server's origin, from which the import below is
    // allowed.
    await page.goto(`${server.resolvedUrls!.local[0]}draw.js`)
    const times = await page.evaluate(async (paper) => {
      const { draw } = (await import(`${location.origin}/draw.js`)) as { draw: (drawn: Paper) => Promise<Blob> }
      const measured: number[] = []
      // The first round is reported apart, since it carries whatever is loaded only once. The
      // other five give the median.
      for (let round = 0; round < 6; round++) {
        const start = performance.now()
        await draw(paper)
        measured.push(performance.now() - start)
      }
      return measured
    }, table)
    return [
      { name: 'A table of 300 x 10 as the first document', figure: times[0]!, unit: 'ms', limit: 2000, beside: 'aim' },
      { name: 'The same again', figure: median(times.slice(1)), unit: 'ms', limit: 2000, beside: 'aim' },
      ...(await translation()),
    ]
  } finally {
    // The browser's profile lies inside the folder, so the browser has to close before the folder
    // is removed.
    await context.close()
    await server.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
