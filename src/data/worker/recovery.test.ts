/*
 * Builds one database in memory, exports its bytes as `sound`, and recovers rows from copies in
 * which chosen pages are overwritten. The setup runs once and also notes which rowids lie on which
 * page, as `dbstat` tells it. Each case turns its damaged pages into the set of rows that must be
 * lost, then compares that with what `readRows` and `lostRows` give. The copies keep the cases
 * apart, as the exported bytes are shared by all of them.
 */
import { beforeAll, expect, test } from 'vitest'
import { DataEntries, Tasks } from '../tables'
import { Database, loadEngine } from './database'
import type { OpenSettings } from './messages'
import { Pages } from './pages'
import { lostRows, readRows } from './recovery'
import { applySchema } from './schema'

const settings: OpenSettings = { edition: 'vet', base: 'https://practice.example/', live: '', culture: 'en', takeOver: false }
/**
 * Must equal the page size of the exported file, or the damage would hit other pages than those
 * `dbstat` named. Pages count from 1: page 3 is bytes 16384 to 24575.
 */
const pageSize = 8192

interface Leaf {
  page: number
  rowids: number[]
}

let sound: Uint8Array<ArrayBuffer>
let all: number[]
let leaves: Leaf[]
let pagesOf: (table: string, kind: string) => number[]

beforeAll(async () => {
  const engine = await loadEngine()
  const database = new Database(new engine.oo1.DB(':memory:'))
  applySchema(database, settings)
  database.transaction(() => {
    for (let index = 0; index < 14_000; index++) {
      // Every hundredth is too long for its page.
      const text = String(index % 10).repeat(index % 100 ? 560 : 20_000)
      const { sql, params } = DataEntries.insertion([`task ${index % 50}`, `entry ${index}`, JSON.stringify({ text }), 'now'])
      database.run(sql, params)
    }
  })
  // What was deleted still lies in free pages, and must not come back.
  database.run("DELETE FROM DataEntries WHERE UPPER(TaskID) = 'TASK 7' OR rowid BETWEEN 5000 AND 5200")
  database.run(...(Object.values(Tasks.insertion(['U', 'T', '{"a":"é"}', '', -5, 1.5, 2 ** 40, null, '', false, null, null, null, null])) as [string, []]))
  // Rowids are one above the index. Of 14,000 rows, 280 go with the task and 201 with the range, 4
  // of them in both, so 13,523 are left.
  all = database.query<{ row: number }>('SELECT rowid AS row FROM DataEntries ORDER BY rowid').map(({ row }) => row)
  const stat = database.query<{ name: string; pagetype: string; pageno: number; ncell: number }>(
    'SELECT name, pagetype, pageno, ncell FROM dbstat ORDER BY name, path',
  )
  pagesOf = (table, kind) => stat.filter(({ name, pagetype }) => name === table && pagetype === kind).map(({ pageno }) => pageno)
  let from = 0
  // Sorted by path, the leaves come in rowid order, so each takes the next `ncell` rowids. With 13
  // and then 12 cells, the slices are 0 to 13 and 13 to 25. The root comes first among the inner
  // pages for the same reason.
  leaves = stat.filter(({ name, pagetype }) => name === 'DataEntries' && pagetype === 'leaf').map(({ pageno, ncell }) => ({
    page: pageno,
    rowids: all.slice(from, from += ncell),
  }))
  sound = engine.capi.sqlite3_js_db_export(database.connection.pointer!) as Uint8Array<ArrayBuffer>
})

function recoverFrom(damaged: number[], fill: number): { entries: number[]; tasks: unknown[][]; missed: number[] } {
  const file = sound.slice()
  for (const page of damaged) file.fill(fill, (page - 1) * pageSize, page * pageSize)
  const pages = new Pages(file)
  const found = [...readRows(pages)]
  const rowsOf = (name: string) => found.filter(({ table }) => table.name === name).flatMap(({ rows }) => rows)
  // Rows found by searching come after those reached through the table, so their order says
  // nothing.
  const entries = rowsOf('DataEntries').map(({ rowid }) => rowid).sort((one, other) => one - other)
  const missed = lostRows(pages, new Map([[DataEntries, new Set(entries)]])).map(({ row }) => Number(row)).sort((one, other) => one - other)
  return { entries, tasks: rowsOf('Tasks').map(({ values }) => values), missed }
}

// The choices are functions because this list is made before `beforeAll` has filled `leaves` and
// `pagesOf`. Only the second case hits pages of rows; the others must lose none.
test.each([
  ['nothing', () => []],
  ['some pages of rows', () => [leaves[0]!, leaves[300]!, leaves[301]!, leaves.at(-1)!].map(({ page }) => page)],
  ['a page between the root and the rows', () => pagesOf('DataEntries', 'internal').slice(1, 2)],
  ['the root of the table', () => pagesOf('DataEntries', 'internal').slice(0, 1)],
  ['the list of tables', () => [1, ...pagesOf('sqlite_schema', 'leaf')]],
])('damage to %s costs only the rows that lay there', (_what, choose) => {
  const damaged = choose()
  const lost = new Set(leaves.filter(({ page }) => damaged.includes(page)).flatMap(({ rowids }) => rowids))
  for (const fill of [0, 0x5a, 0xff]) {
    const { entries, tasks, missed } = recoverFrom(damaged, fill)
    // An exact match also shows that no deleted row came back and that none was found twice.
    expect(entries).toEqual(all.filter((rowid) => !lost.has(rowid)))
    expect(missed, 'what the practice must not take for deleted').toEqual([...lost])
    expect(tasks).toEqual([['U', 'T', '{"a":"é"}', '', -5, 1.5, 2 ** 40, null, '', 'false', null, null, null, null]])
  }
})
