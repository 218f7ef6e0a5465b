/*
 * Tests a database inside the browser that one window holds at a time: what it keeps when the
 * browser is killed, another window takes over, the device is full or bytes of its files are
 * wrong, and whether it answers during long work. One server, shared by the tests, serves a page
 * whose global `page` gives access to the store, and the tests call it from within the browser.
 * Each test opens a profile of its own, so they can run side by side at the same address. Where
 * rows could be lost, the proof is a count of them, compared with the saves that were
 * acknowledged.
 */
import type { Page } from 'playwright'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { kill, loaded, newProfile, openPage, openProfile, reaches, serveStorePage } from './fixtures/storeServer'

let server: Awaited<ReturnType<typeof serveStorePage>>

beforeAll(async () => {
  // The five are the addresses in `server.others`. The browser keeps a separate store for each
  // origin, so the crash test fills five databases at once.
  server = await serveStorePage(5)
})
afterAll(() => server.close())

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/**
 * SQL takes no parameter in place of a table's name, so it becomes part of the statement. Pass
 * fixed names only.
 */
const count = (tab: Page, table: string): Promise<number> =>
  tab.evaluate(async (name) => (await page.read<{ count: number }>(`SELECT count(*) AS count FROM ${name}`))[0]!.count, table)

/**
 * Without a size the override ends, and the browser's own quota holds again.
 */
const setQuota = async (tab: Page, quotaSize?: number) =>
  (await tab.context().newCDPSession(tab)).send('Storage.overrideQuotaForOrigin', { origin: new URL(server.address).origin, quotaSize })

/** Rare losses show after many tries, for which `.ci/run` has the time. */
const isThorough = !!process.env.THOROUGH
const crashes = isThorough ? 5 : 1
const takeovers = isThorough ? 17 : 4

/** Saves a record in two tables, one after the other, until the browser is gone. */
const saveOn = (tab: Page, first: number) =>
  tab.evaluate(async (from) => {
    // Has no end of its own. When the browser is killed, `evaluate` rejects, and the empty `catch`
    // takes that as the normal way out.
    for (let save = from;; save++) {
      // Both rows go into one batch, so after a crash either both are there or neither. The test
      // relies on this when it compares the two counts.
      await page.inBatch('', (batch) => {
        // Texts of 0 to 19,000 characters in turn: save 19 writes 19,000, save 20 none. The kills
        // so meet records of many lengths.
        page.tables.Errors.put(['U', `${save}`, JSON.stringify({ text: 'x'.repeat((save % 20) * 1000) }), ''], batch)
        page.tables.Emails.put(['U', `${save}`, '{}', ''], batch)
      })
      // Reached only after the batch has resolved. The number that the test holds may lag behind
      // the store, but can't run ahead of it.
      await (globalThis as unknown as { saved(where: string, save: number): Promise<void> }).saved(location.host, save)
    }
  }, first).catch(() => {})

// Generous, for machines on which more is going on.
describe.concurrent('the database', { timeout: 300_000 }, () => {
  // Each crash hits five databases, each in the middle of saves of its own: fifty in all when it is thorough.
  test.each([1, 2])('keeps every acknowledged save when the browser is killed (%i of 2)', { retry: 0 }, async () => {
    const folder = newProfile()
    // The last acknowledged save by host. It is kept outside the browser, so it survives the
    // kills.
    const saved = new Map<string, number>()
    // Each round first checks what the kill before it left. With `crashes` at 1 there are two
    // rounds: the first starts from nothing, the second checks the first kill.
    for (let round = 0; round <= crashes; round++) {
      const context = await openProfile(folder, '--process-per-site')
      await context.exposeFunction('saved', (where: string, save: number) => void saved.set(where, save))
      await Promise.all(server.others.map(async (address) => {
        // Saves that are acknowledged before they are on disk fail in this page.
        const tab = await openPage(context, `${address}?watched`)
        expect(await tab.evaluate(() => page.open())).toBe('ready')
        const errors = await count(tab, 'Errors')
        expect(errors).toBe(await count(tab, 'Emails'))
        // Saves are numbered from 0, so an acknowledged save 6 asks for at least 7 rows, and none
        // acknowledged asks for 0. More are fine, as a save may be on disk before its
        // acknowledgement gets out.
        expect(errors).toBeGreaterThanOrEqual((saved.get(new URL(address).host) ?? -1) + 1)
        // Not awaited, as it runs until the kill. It numbers on from the count of rows, so no key
        // is used twice.
        void saveOn(tab, errors)
      }))
      // Between 100 and 400 ms by chance, so that the kills hit different moments of a save.
      await pause(100 + Math.random() * 300)
      kill(folder)
      await context.close().catch(() => {})
    }
    // Makes sure that there was something to lose: even the slowest database has to have got past
    // save 2 with one crash, and past save 10 with five.
    expect(Math.min(...saved.values())).toBeGreaterThan(2 * crashes)
  })

  test.each(['closing', 'busy', 'silent'])('is taken over from a %s window again and again and stays right', { retry: 0 }, async (manner) => {
    const context = await openProfile()
    let owner = await openPage(context, server.address)
    await owner.evaluate(() => page.open())
    let saved = 0
    for (let round = 0; round < takeovers; round++) {
      // Ten saves that are awaited, and a hundred under way when the other window comes.
      await owner.evaluate((from) => Promise.all(Array.from({ length: 10 }, (_, index) => page.tables.Errors.put(['U', `${from} ${index}`, '{}', '']))), round)
      saved += 10
      // Gives the number of these saves that succeeded, which only the old window can tell. A
      // closed one couldn't, so in that manner none are begun.
      const underway = manner === 'closing' ? Promise.resolve(0) : owner.evaluate(async ([from, how]) => {
        // Three million made-up rows keep the old window's database at work when the other window
        // asks for it. The result isn't used.
        if (how === 'silent')
          void page.read('WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000000) SELECT count(*) FROM n').catch(() => {})
        const saves = Array.from({ length: 100 }, (_, index) => page.tables.Errors.put(['U', `${from} more ${index}`, '{}', '']))
        // Holds the page's own thread for half a second. A timer would leave it free to answer.
        if (how === 'busy') { for (const end = Date.now() + 500; Date.now() < end;); }
        // The takeover may refuse some of the hundred, so only the fulfilled ones count.
        return (await Promise.allSettled(saves)).filter(({ status }) => status === 'fulfilled').length
      }, [round, manner] as const)

      const next = await openPage(context, server.address)
      // Not awaited yet, since it may stay pending until this window is told to go on.
      const opened = next.evaluate(() => page.open())
      if (manner === 'closing') void owner.close()
      // If the old window is gone in time, the new one opens by itself; otherwise it first says
      // that the database is elsewhere. Only then is `continueHere` needed.
      await reaches(next, 'elsewhere', 'open')
      if (await next.evaluate(() => page.storeState.phase === 'elsewhere')) await next.evaluate(() => page.continueHere())
      expect(await opened).toBe('ready')
      saved += await underway
      // Has to be exact: fewer rows would be lost saves, more would be saves that were reported as
      // failed and stored all the same.
      expect(await count(next, 'Errors')).toBe(saved)
      if (manner !== 'closing') {
        // The old window has to know that it lost the database, and to refuse a read instead of
        // answering it.
        expect(await owner.evaluate(() => page.storeState.phase)).toBe('taken')
        expect(await owner.evaluate(() => page.tables.Errors.load('U').then(() => 'read', (failure) => failure.kind))).toBe('elsewhere')
        await owner.close()
      }
      owner = next
    }
    await context.close()
  })

  // The second one may still be opening the files when the third asks for them.
  test.each([60, 120])('goes to the window that asks last, %i ms after another', async (between) => {
    const context = await openProfile()
    const owner = await openPage(context, server.address)
    await owner.evaluate(() => page.open())
    await owner.evaluate(() => page.tables.Errors.put(['U', 'kept', '{}', '']))
    const [second, last] = [await openPage(context, server.address), await openPage(context, server.address)]
    // The second window's result isn't checked. The `catch` keeps its failure, for instance when
    // the context closes, from failing the test.
    const opened = [second, last].map((tab) => tab.evaluate(() => page.open()).catch(() => 'closed'))
    await Promise.all([second, last].map((tab) => reaches(tab, 'elsewhere')))
    await second.evaluate(() => page.continueHere())
    await pause(between)
    // Its user taps again whenever the screen offers it.
    const tapping = last.evaluate(async () => {
      // Tries every 200 ms for a minute at most, but leaves the window alone while it is opening.
      for (const end = Date.now() + 60_000; Date.now() < end && !['open', 'failed'].includes(page.storeState.phase);) {
        if (page.storeState.phase !== 'opening') page.continueHere()
        await new Promise((resolve) => setTimeout(resolve, 200))
      }
      return page.storeState.phase
    })
    expect(await tapping).toBe('open')
    expect(await opened[1]).toBe('ready')
    await last.evaluate(() => page.tables.Errors.put(['U', 'new', '{}', '']))
    // One row from the first window and one from the last: the database came whole through the
    // changes of hand.
    expect(await count(last, 'Errors')).toBe(2)
    expect(await second.evaluate(() => page.storeState.phase)).toMatch(/taken|elsewhere/)
    await context.close()
  })

  test('says so when the other window never answers, and opens once that is gone', async () => {
    const context = await openProfile()
    const owner = await openPage(context, server.address)
    await owner.evaluate(() => page.open())
    // Without a limit the recursion doesn't end, so this window's database stays busy until the
    // window is closed.
    void owner.evaluate(() => page.read('WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n')).catch(() => {})
    const other = await openPage(context, server.address)
    const opened = other.evaluate(() => page.open())
    await reaches(other, 'elsewhere')
    await other.evaluate(() => page.continueHere())
    await reaches(other, 'silent')
    await owner.close()
    // The first `open()` is still pending. Asking again, now that the other window is gone, is
    // what lets it finish.
    await other.evaluate(() => page.continueHere())
    expect(await opened).toBe('ready')
    await context.close()
  })

  test('tells that nothing was saved on a full device, and saves again once there is space', async () => {
    const context = await openProfile()
    const tab = await openPage(context, server.address)
    await tab.evaluate(() => page.open())
    await setQuota(tab, 8e6)
    const save = () => tab.evaluate(async () => {
      // About 1 MB a save, so twenty of them can't fit into the 8 MB set above.
      const data = JSON.stringify('x'.repeat(1e6))
      for (let index = 0; index < 20; index++) {
        const failure = await page.tables.Errors.put(['U', crypto.randomUUID(), data, '']).catch((reason) => reason.kind as string)
        // `index` starts at 0, so a failure at index 3 means that three were saved. `splice(0)`
        // also empties the list of messages.
        if (failure) return { failure, saved: index, told: page.told.splice(0) }
      }
      return { saved: 20 }
    })
    const full = await save()
    expect(full).toMatchObject({ failure: 'full', told: ['NothingWasSavedBecauseTheDeviceIsFull'] })
    // The save that failed must have left no row.
    expect(await count(tab, 'Errors')).toBe(full.saved)
    await setQuota(tab)
    expect(await save()).toEqual({ saved: 20 })
    expect(await count(tab, 'Errors')).toBe(full.saved + 20)
    await context.close()
  })

  test('is repaired at 70 MB, all but the damaged pages, and the old file stays until that has worked', async () => {
    const context = await openProfile()
    let tab = await openPage(context, server.address)
    await tab.evaluate(async () => {
      await page.open()
      const data = JSON.stringify({ text: 'x'.repeat(560) })
      // Ten batches of 10,500 rows make 105,000, spread evenly over 100 tasks.
      for (let part = 0; part < 10; part++) {
        await page.inBatch('', (batch) => {
          for (let index = 0; index < 10_500; index++) page.tables.DataEntries.put([`task ${index % 100}`, `${part} ${index}`, data, ''], batch)
        })
      }
    })
    // Nothing may hold the file open while the next window writes to it directly.
    await tab.close()

    tab = await openPage(context, server.address)
    // The first damaged page starts at 4096 + 8192 × 4000 = 32,772,096, and each next one lies 50
    // pages further. The last is page 5950, at about 48.7 MB, well inside a file of over 70 MB.
    const damagedPages = 40
    const size = await tab.evaluate(async (damaged) => {
      const { file, handle } = await page.storedFile('VetQUARVEL.db')
      const stream = await page.openForWriting(handle)
      // Behind the pool's own header, from the middle on: there are only rows and their indexes.
      for (let index = 0; index < damaged; index++)
        await stream.write({ type: 'write', position: 4096 + 8192 * (4000 + index * 50), data: new Uint8Array(8192).fill(0x5a) })
      // The stream writes to a copy, and closing it puts the changes into the file.
      await stream.close()
      return file.size
    }, damagedPages)
    expect(size).toBeGreaterThan(70e6)

    // The repair needs room for a second file beside the old one, and 20 MB more than the old
    // one's size is too little. It has to give up without harming what is there, as the next
    // attempt starts from it.
    await setQuota(tab, size + 20e6)
    expect(await tab.evaluate(() => page.open())).toBe('failed')
    expect(await tab.evaluate(() => page.storeState.failure?.kind)).toBe('full')
    await setQuota(tab)
    await tab.reload()
    await loaded(tab)
    // Listens before `open()` is called, because a repair ends in a reload of the page. That
    // reload also cuts off the `evaluate`, hence the empty `catch`.
    const reloaded = tab.waitForEvent('framenavigated')
    await tab.evaluate(() => page.open()).catch(() => {})
    await reloaded
    await loaded(tab)
    expect(await tab.evaluate(() => page.open())).toBe('ready')
    const rows = await count(tab, 'DataEntries')
    expect(rows).toBeLessThan(105_000)
    // The data of a row alone is 571 characters, so a page of 8192 bytes holds about 13. Forty
    // pages may cost 40 × 13 = 520 rows, which leaves at least 104,480.
    expect(rows).toBeGreaterThanOrEqual(105_000 - damagedPages * 13)
    await context.close()
  })

  // SQLite's log has a header of 32 bytes, then frames of 24 bytes and a page each, here 24 + 8192
  // = 8216. Place 20 is in the header, and 32 + 3 × 8216 + 5000 = 29,680 lies within the page of
  // the fourth frame.
  test.each([
    ['its header', 20],
    ['a frame', 32 + 3 * 8216 + 5000],
  ])('keeps the saves behind a wrong byte in %s of its log', async (_where, place) => {
    const context = await openProfile()
    let tab = await openPage(context, server.address)
    await tab.evaluate(async () => {
      await page.open()
      for (let index = 0; index < 40; index++) await page.tables.Errors.put(['U', `${index}`, JSON.stringify('x'.repeat(2000)), ''])
    })
    await tab.close()
    tab = await openPage(context, server.address)
    await tab.evaluate(async (at) => {
      const { file, handle } = await page.storedFile('VetQUARVEL.db-wal')
      const [byte] = new Uint8Array(await file.slice(4096 + at, 4097 + at).arrayBuffer())
      const stream = await page.openForWriting(handle)
      // Flipping one bit changes the byte whatever it was, while a fixed value might be there
      // already. The 4096 skips the pool's header.
      await stream.write({ type: 'write', position: 4096 + at, data: new Uint8Array([byte! ^ 1]) })
      await stream.close()
    }, place)
    const repaired = tab.waitForEvent('framenavigated')
    await tab.evaluate(() => page.open()).catch(() => {})
    await repaired
    await loaded(tab)
    expect(await tab.evaluate(() => page.open())).toBe('ready')
    // One of the forty saves may be lost. SQLite by itself stops reading a log at the first frame
    // whose checksum is wrong, which would drop the later saves too.
    expect(await count(tab, 'Errors')).toBeGreaterThanOrEqual(39)
    await context.close()
  })

  test('answers while a long task runs', async () => {
    const context = await openProfile()
    const tab = await openPage(context, server.address)
    const { longest, all, rewritten } = await tab.evaluate(async () => {
      await page.open()
      await page.tables.GlobalInfo.put(['Rewrite Alerts', 0])
      await page.inBatch('', (batch) => {
        for (let index = 0; index < 20_000; index++)
          batch.add({ sql: 'INSERT INTO Alerts (TaskManagerID, ID, Data) VALUES (?, ?, ?)', params: ['U', `A${index}`, '{"IsTreatment":true}'] })
      })
      // Not awaited, so that the reads below run beside it. `done` can change while the loop
      // awaits a read.
      const task = page.work('rewriteRows')
      let done = false
      void task.then(() => (done = true))
      const waits: number[] = []
      while (!done) {
        const asked = performance.now()
        await page.read('SELECT 1')
        waits.push(performance.now() - asked)
      }
      return { longest: Math.max(...waits), all: waits.reduce((sum, wait) => sum + wait), rewritten: await task }
    })
    expect(rewritten).toBe(20_000)
    // Had the task blocked the reads, one of them would have waited for nearly the whole time. If
    // the waits add up to 2000 ms, none may reach 500, so at least five reads have to get through.
    expect(longest).toBeLessThan(all / 4)
    await context.close()
  })
})
