/*
 * Compares the app's store with a writer in memory and one for the browser's own database, then
 * times how long the filled store takes to open. The callbacks of `evaluate` run in the tab, where
 * `page` is a global of the store page, and they send back plain numbers. The second tab belongs
 * to the same context, so it opens what the first has written.
 */
import { openPage, openProfile, serveStorePage } from '../test/fixtures/storeServer'
import type { Figure } from './print'

/** Rounds of the same work in the store, in memory and in the browser's own database, one after the other. */
export async function run(): Promise<Figure[]> {
  const server = await serveStorePage()
  const context = await openProfile()
  try {
    const tab = await openPage(context, server.address)
    const writing = await tab.evaluate(async () => {
      await page.open()
      const store = (rows: string[][]) =>
        page.inBatch('', (batch) => rows.forEach((row) => page.tables.DataEntries.put(row as [string, string, string, string], batch)))
      const writers = { store, memory: await page.memoryWriter(), browser: await page.browserWriter() }
      const data = JSON.stringify({ text: 'x'.repeat(560) })
      // The round is part of the second column, so no two rounds give the same row: five bulk
      // rounds make 5 x 20,000 = 100,000 rows, and 5 x 40 single ones make the 200 writes of the
      // report.
      const rows = (count: number, round: string) => Array.from({ length: count }, (_, index) => [`task ${index % 100}`, `${round} ${index}`, data, ''])
      // Sorts in place and takes the upper middle: index 2 of the 5 bulk times, index 100 of the
      // 200 single ones.
      const median = (times: number[]) => times.sort((one, other) => one - other)[times.length >> 1]!
      const times = {
        store: { bulk: [] as number[], single: [] as number[] },
        memory: { bulk: [] as number[], single: [] as number[] },
        browser: { bulk: [] as number[], single: [] as number[] },
      }
      for (let round = 0; round < 5; round++) {
        for (const name of ['store', 'memory', 'browser'] as const) {
          const many = rows(20_000, `many ${round}`)
          let start = performance.now()
          await writers[name](many)
          times[name].bulk.push(performance.now() - start)
          for (const row of rows(40, `one ${round}`)) {
            start = performance.now()
            await writers[name]([row])
            times[name].single.push(performance.now() - start)
          }
        }
      }
      return Object.fromEntries(Object.entries(times).map(([name, { bulk, single }]) => [name, { bulk: median(bulk), single: median(single) }])) as Record<
        keyof typeof times,
        { bulk: number; single: number }
      >
    })
    // Closed first, so that the opening below isn't timed beside a tab that still has the store
    // open.
    await tab.close()

    const again = await openPage(context, server.address)
    const opening = await again.evaluate(async () => {
      const start = performance.now()
      await page.open()
      return performance.now() - start
    })
    const { store, memory, browser } = writing
    return [
      { name: '20,000 rows in one transaction', figure: store.bulk, unit: 'ms', limit: memory.bulk * 1.5, beside: '1.5 x memory' },
      { name: '20,000 rows in one transaction', figure: store.bulk, unit: 'ms', limit: browser.bulk, beside: 'IndexedDB' },
      { name: 'one durable write, of 200', figure: store.single, unit: 'ms', limit: 2, beside: `memory ${memory.single.toFixed(2)} ms, aim` },
      { name: 'one durable write, of 200', figure: store.single, unit: 'ms', limit: browser.single, beside: 'IndexedDB' },
      { name: 'opening with 100,000 rows, checked', figure: opening, unit: 'ms', limit: 500, beside: 'aim' },
    ]
  } finally {
    await context.close()
    await server.close()
  }
}
