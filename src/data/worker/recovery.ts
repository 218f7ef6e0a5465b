import { tables, Tasks, type Table } from '../tables'
import { Database } from './database'
import type { Files } from './files'
import type { OpenSettings } from './messages'
import type { Cell, Pages, Record } from './pages'
import { applySchema, catalogKey } from './schema'
import { forgetDownloads, noteLost } from './unreadable'

/** Where each table and its primary key's index begin. */
interface Place {
  table: Table
  root: number
  index: number
}

interface Broken extends Place {
  found: Set<number>
}

/**
 * Every row that is not on a damaged page, by table. Rows whose page has lost its place in the table are found by
 * searching the file, and told by the index of the primary key.
 */
export function* readRows(pages: Pages, wanted: readonly Table[] = tables): Generator<{ table: Table; rows: Record[] }> {
  const reached = pages.free()
  const broken: Broken[] = []
  for (const place of findPlaces(pages).filter(({ table }) => wanted.includes(table))) {
    const { leaves, isBroken } = pages.leaves(place.root)
    const rows = leaves.flatMap((leaf) => pages.records(leaf)).filter((row) => isSound(place.table, row))
    for (const leaf of leaves) reached.add(leaf)
    if (isBroken) broken.push({ ...place, found: new Set(rows.map(({ rowid }) => rowid)) })
    yield { table: place.table, rows }
  }
  if (broken.length) yield* readStrays(pages, broken, reached)
}

/** Whether its rows are recorded on visits. */
const isRecorded = ({ options }: Table): boolean => tables.some((table) => table.name === options.parent && (table === Tasks || isRecorded(table)))

interface Lost {
  table: Table
  row: Cell
  ID: Cell
}

/** What was recorded on visits and can't be found any more: the index of the primary key still names it. */
export const lostRows = (pages: Pages, found: ReadonlyMap<Table, ReadonlySet<number>>): Lost[] =>
  findPlaces(pages).filter(({ table, index }) => index && isRecorded(table)).flatMap(({ table, index }) =>
    pages.leaves(index).leaves.flatMap((page) => pages.records(page)).map(({ values }) => ({ table, ID: values.at(-2)!, row: values.at(-1)! }))
      .filter(({ row }) => !found.get(table)?.has(Number(row)))
  )

function* readStrays(pages: Pages, broken: Broken[], reached: Set<number>): Generator<{ table: Table; rows: Record[] }> {
  const strays: Record[] = []
  for (let number = 2; number <= pages.count; number++) if (!reached.has(number) && pages.isTableLeaf(number)) strays.push(...pages.records(number))
  for (const { table, index, found } of broken) {
    const known = new Set(pages.leaves(index).leaves.flatMap((page) => pages.records(page)).map(({ values }) => JSON.stringify(values)))
    const keys = table.key.map((column) => table.columns.indexOf(column))
    const isKnown = ({ rowid, values }: Record) => known.has(JSON.stringify([...keys.map((key) => values[key]), rowid]))
    yield { table, rows: strays.filter((row) => !found.has(row.rowid) && isSound(table, row) && isKnown(row)) }
  }
}

function isSound(table: Table, { values }: Record): boolean {
  // Rows from before a column was added are shorter.
  if (!values.length || values.length > table.columns.length || (table.key.length > 1 && values.length < table.columns.length)) return false
  const data = values[table.columns.indexOf('Data')]
  if (!data || typeof data !== 'string') return true
  try {
    JSON.parse(data)
    return true
  } catch {
    return false
  }
}

function findPlaces(pages: Pages): Place[] {
  const roots = new Map<Cell, Cell>(Object.entries(readCatalog(pages)))
  for (const leaf of pages.leaves(1).leaves) for (const { values } of pages.records(leaf)) roots.set(values[1]!, values[3]!)
  return tables.flatMap((table) => {
    const root = Number(roots.get(table.name) ?? 0)
    return root ? [{ table, root, index: Number(roots.get(`sqlite_autoindex_${table.name}_1`) ?? 0) }] : []
  })
}

/** The file's own list of tables may be damaged; a copy lies in one of the tables. */
function readCatalog(pages: Pages): { [name: string]: number } {
  for (let number = 2; number <= pages.count; number++) {
    if (!pages.isTableLeaf(number)) continue
    const row = pages.records(number).find(({ values }) => values.length === 2 && values[0] === catalogKey)
    if (row) return JSON.parse(String(row.values[1]))
  }
  return {}
}

const rowsAtOnce = 5000

/** Builds a sound database beside the damaged one from all that can be read. Gives the number of rows. */
export async function recover(files: Files, settings: OpenSettings, progress: (percent: number) => void): Promise<number> {
  const pages = files.read(files.live)
  files.remove(files.rebuilt)
  const database = Database.open(files.pool, files.rebuilt)
  try {
    applySchema(database, settings)
    let count = 0
    let done = 0
    const found = new Map<Table, Set<number>>()
    for (const { table, rows } of readRows(pages)) {
      // In their old order, which lists go by.
      rows.sort((one, other) => one.rowid - other.rowid)
      for (let from = 0; from < rows.length; from += rowsAtOnce) insert(database, table, rows.slice(from, from + rowsAtOnce))
      found.set(table, new Set([...(found.get(table) ?? []), ...rows.map(({ rowid }) => rowid)]))
      count += rows.length
      progress(Math.min(99, (++done / tables.length) * 100))
    }
    // What lay on the damaged pages comes from the practice again.
    database.transaction(() => {
      forgetDownloads(database)
      for (const { table, row, ID } of lostRows(pages, found)) noteLost(database, table, { row: Number(row), ID: String(ID) })
    })
    database.check('integrity_check')
    return count
  } finally {
    database.close()
  }
}

function insert(database: Database, table: Table, rows: Record[]): void {
  const sql = `INSERT OR REPLACE INTO ${table.name} (rowid, ${table.columns.join(', ')}) VALUES (?${', ?'.repeat(table.columns.length)})`
  database.transaction(() => {
    for (const { rowid, values } of rows)
      database.run(sql, [rowid, ...table.columns.map((_, index) => (values[index] instanceof Uint8Array ? null : values[index] as string))])
  })
}
