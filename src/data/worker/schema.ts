import { Clients, tables, type Table } from '../tables'
import type { Database } from './database'
import type { OpenSettings } from './messages'

/** Set in `GlobalInfo` while a table's rows still have to be rewritten. */
export const rewriteMark = (table: string): string => `Rewrite ${table}`

/** A copy of the file's own list of tables, for the day on which that is damaged. */
export const catalogKey = 'Catalog'

const createTable = (table: Table): string => {
  const columns = table.columns.map((column) => (column === 'Data' ? 'Data json' : column))
  const cascade = table.options.cascade ? ' ON DELETE CASCADE ON UPDATE CASCADE' : ''
  const parent = table.options.parent && `FOREIGN KEY (${table.owner}) REFERENCES ${table.options.parent} (ID)${cascade}`
  return `CREATE TABLE IF NOT EXISTS ${table.name} (${
    [...columns, table.options.uniqueID && 'UNIQUE (ID)', `PRIMARY KEY (${table.key.join(', ')})`, parent].filter(Boolean).join(', ')
  })`
}

function createIndexes(table: Table): string[] {
  // Keys are compared in upper case; a key that must match exactly is served by the primary key.
  const keys = new Set([table.owner, ...(table.options.exact ? [] : [table.key.at(-1)!])])
  return [
    ...[...keys].map((column) => `CREATE INDEX IF NOT EXISTS upper_${table.name}_${column} ON ${table.name} (UPPER(${column}))`),
    ...(table.options.indexes ?? []).map((columns) =>
      `CREATE INDEX IF NOT EXISTS by_${table.name}_${columns.replace(/\W+/g, '_')} ON ${table.name} (${columns})`
    ),
  ]
}

/** Brings the file up to date. Changes nothing in one that is. */
export function applySchema(database: Database, settings: OpenSettings): void {
  // In memory alone: which visit is on the screen, for jobs that find out long after they were asked for.
  database.run('CREATE TEMP TABLE IF NOT EXISTS OpenTask AS SELECT NULL AS ID')
  database.transaction(() => {
    const changed = tables.filter((table) => bringUpToDate(database, table, settings))
    for (const { name } of changed.filter((table) => table.options.copies)) setInfo(database, rewriteMark(name), 0)
    if (settings.edition === 'vet' && changed.includes(Clients)) fetchAllClients(database)
    database.run('CREATE INDEX IF NOT EXISTS idx_PracticeID ON Clients (PracticeID)')
    // A file that has users but names no server is from before it was written down.
    database.run(
      "INSERT INTO GlobalInfo (ID, Value) SELECT 'BaseUrl', ? WHERE NOT EXISTS (SELECT 1 FROM Users) AND NOT EXISTS (SELECT 1 FROM GlobalInfo WHERE ID = 'BaseUrl')",
      [settings.base],
    )
    saveCatalog(database)
  })
}

const setInfo = (database: Database, id: string, value: string | number): void =>
  database.run('INSERT OR REPLACE INTO GlobalInfo (ID, Value) VALUES (?, ?)', [id, value])

/** True when a table that was there has gained columns. */
function bringUpToDate(database: Database, table: Table, settings: OpenSettings): boolean {
  const columns = database.query<{ name: string; pk: number }>(`PRAGMA table_info(${table.name})`)
  const present = columns.map((column) => column.name.toLowerCase())
  const missing = table.columns.filter((column) => !present.includes(column.toLowerCase()))
  const key = columns.filter(({ pk }) => pk).map((column) => column.name.toLowerCase())
  const isKeyed = key.length === table.key.length && table.key.every((column) => key.includes(column.toLowerCase()))
  const isInKey = (column: string): boolean => table.key.includes(column)
  if (!present.length) database.run(createTable(table))
  else {
    addColumns(database, table, missing.filter((column) => !isInKey(column)))
    if (!isKeyed) rebuild(database, table, missing.filter(isInKey), settings)
  }
  for (const sql of createIndexes(table)) database.run(sql)
  return present.length > 0 && missing.length > 0
}

function addColumns(database: Database, table: Table, missing: string[]): void {
  for (const column of missing) database.run(`ALTER TABLE ${table.name} ADD COLUMN ${column}`)
  // A flag that the file had is kept: it tells what still has to be sent.
  if (missing.includes('Dirty')) database.run(`UPDATE ${table.name} SET Dirty = 'false'`)
  // Nobody knows any more what was edited in records that wait: they go as they are.
  if (missing.includes('Edited'))
    database.run(`UPDATE ${table.name} SET Edited = json_object('', hex(randomblob(16)))${table.columns.includes('Dirty') ? " WHERE Dirty = 'true'" : ''}`)
}

/** Without the date of the last download, the next one brings every client. */
function fetchAllClients(database: Database): void {
  database.run("UPDATE UserSettings SET Data = json_set(Data, '$.LastGetClientsDate', NULL) WHERE json_valid(Data)")
}

function saveCatalog(database: Database): void {
  const roots = database.query<{ name: string; rootpage: number }>(
    "SELECT name, rootpage FROM sqlite_schema WHERE type = 'table' OR name LIKE 'sqlite_autoindex%' ORDER BY rowid",
  )
  const catalog = JSON.stringify(Object.fromEntries(roots.map(({ name, rootpage }) => [name, rootpage])))
  const [known] = database.query<{ Value: string }>('SELECT Value FROM GlobalInfo WHERE ID = ?', [catalogKey])
  if (known?.Value !== catalog) setInfo(database, catalogKey, catalog)
}

/** A primary key can't be changed in place. The only column that a key has ever gained is the culture. */
function rebuild(database: Database, table: Table, missing: string[], settings: OpenSettings): void {
  const columns = table.columns.join(', ')
  const values = table.columns.map((column) => (missing.includes(column) ? '?' : column)).join(', ')
  database.run(`DROP TABLE IF EXISTS old_${table.name}`)
  database.run(`ALTER TABLE ${table.name} RENAME TO old_${table.name}`)
  database.run(createTable(table))
  database.run(`INSERT OR REPLACE INTO ${table.name} (${columns}) SELECT ${values} FROM old_${table.name} ORDER BY rowid`, missing.map(() => settings.culture))
  database.run(`DROP TABLE old_${table.name}`)
}

/** The server that the database belongs to. */
export function storedBase(database: Database, live: string): string {
  const [row] = database.query<{ Value: string | null }>("SELECT Value FROM GlobalInfo WHERE ID = 'BaseUrl'")
  return row?.Value || live
}
