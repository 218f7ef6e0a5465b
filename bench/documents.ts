import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, preview } from 'vite'
import type { Paper } from '../src/logic/documents/content'
import { openProfile } from '../test/fixtures/storeServer'
import { median } from './app'
import type { Figure } from './print'

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url))

/** Nothing but the drawing of documents, as a module at /draw.js. */
async function serveDrawing(outDir: string) {
  const shared = { configFile: false, root: path('..'), logLevel: 'warn', build: { outDir } } as const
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

const rows = Array.from({ length: 300 }, (_, row) => ({ cells: Array.from({ length: 10 }, (_cell, column) => ({ text: `Cell ${row}.${column}` })) }))
const table: Paper = {
  format: 'a4',
  orientation: 'l',
  head: { branch: 'Hill Vets', branchAddress: ['Hill Vets', '12 Market Street'], clientAddress: ['Siân Hill'] },
  title: 'Report',
  sections: [{ kind: 'table', columns: Array.from({ length: 10 }, (_, column) => ({ label: `Column ${column}`, align: 'left' })), lines: rows }],
  page: 'Page',
}

export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'documents-'))
  const server = await serveDrawing(folder)
  const context = await openProfile(join(folder, 'profile'))
  try {
    const page = await context.newPage()
    await page.goto(`${server.resolvedUrls!.local[0]}draw.js`)
    const times = await page.evaluate(async (paper) => {
      const { draw } = (await import(`${location.origin}/draw.js`)) as { draw: (drawn: Paper) => Promise<Blob> }
      const measured: number[] = []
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
    ]
  } finally {
    await context.close()
    await server.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
