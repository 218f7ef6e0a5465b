import { sameId } from '@/core/ids'
import type { Value } from '../statements'
import { TaskManagers, tables, Users, type Table } from '../tables'
import { Database } from './database'
import type { Files } from './files'
import type { OpenSettings } from './messages'
import type { Pages } from './pages'
import { readRows } from './recovery'
import { applySchema } from './schema'

// What nobody else has and nothing sends outlives the file in which it lies.

type Row = Readonly<Record<string, Value>>
export type Staying = readonly (readonly [table: Table, row: Row])[]

/** What an older copy must not take back: see `keepPresent`. */
const present: readonly Table[] = [Users, TaskManagers]

/** Of everybody who uses the device, in their old order. */
export const readStaying = (pages: Pages): Staying =>
  [...readRows(pages, tables.filter((table) => table.options.stays || present.includes(table)))].flatMap(({ table, rows }) =>
    rows.toSorted((one, other) => one.rowid - other.rowid).map(({ values }) =>
      [table, Object.fromEntries(table.columns.map((column, index) => [column, values[index] as Value]))] as const
    )
  )

/** Adds them to another file. The practice's entries of a list stay as they are there. */
export function bringAlong(database: Database, staying: Staying): void {
  database.transaction(() => {
    for (const [table, row] of staying) {
      const { stays } = table.options
      if (!stays) continue
      const values = typeof stays === 'string' ? withMarked(database, table, row, stays) : row
      if (!values) continue
      const { sql, params } = table.insertion(table.columns.map((column) => values[column]))
      database.run(sql, params)
    }
  })
}

/**
 * In an older copy, nobody gets in by a password that was changed since, and no prescription number is given out twice. Whom the
 * present file doesn't know logs in at the practice.
 */
export function keepPresent(database: Database, staying: Staying): void {
  const rowsOf = ({ name }: Pick<Table, 'name'>): Row[] => staying.flatMap(([table, row]) => (table.name === name ? [row] : []))
  database.transaction(() => {
    database.run('UPDATE Users SET Password = NULL')
    for (const { ID, Password } of rowsOf(Users)) database.run('UPDATE Users SET Password = ? WHERE UPPER(ID) = UPPER(?)', [Password, ID])
    for (const { ID, Data } of rowsOf(TaskManagers))
      database.run(
        `UPDATE TaskManagers SET Data = json_set(Data, '$.PrescriptionRev', max(coalesce(Data ->> 'PrescriptionRev', 0), coalesce(? ->> 'PrescriptionRev', 0)))
          WHERE UPPER(ID) = UPPER(?) AND json_valid(Data)`,
        [Data, ID],
      )
  })
}

interface Entry {
  ID: string
  [name: string]: unknown
}

const entriesIn = (Data: Value): Entry[] => {
  const entries = JSON.parse(String(Data ?? '[]')) as unknown
  return Array.isArray(entries) ? (entries as Entry[]) : []
}

function withMarked(database: Database, { name, key }: Table, row: Row, mark: string): Row | null {
  const own = entriesIn(row.Data).filter((entry) => entry[mark])
  if (!own.length) return null
  const [there] = database.query(`SELECT Data FROM ${name} WHERE ${key.map((column) => `${column} = ?`).join(' AND ')}`, key.map((column) => row[column]))
  const others = entriesIn(there?.Data).filter(({ ID }) => !own.some((one) => sameId(one.ID, ID)))
  return { ...row, Data: JSON.stringify([...others, ...own]) }
}

/** Puts a new database in the place of the present one, which must be closed. */
export async function beginAnew(files: Files, settings: OpenSettings, staying: Staying): Promise<void> {
  try {
    build(files, files.rebuilt, settings, staying)
  } catch {
    // A full device has no room for both.
    files.remove(files.rebuilt)
    return build(files, files.live, settings, staying)
  }
  await files.replace()
}

function build(files: Files, path: string, settings: OpenSettings, staying: Staying): void {
  files.remove(path)
  const database = Database.open(files.pool, path)
  try {
    applySchema(database, settings)
    bringAlong(database, staying)
  } finally {
    database.close()
  }
}
