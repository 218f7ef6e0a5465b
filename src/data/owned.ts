import { sameId } from '@/core/ids'
import { connection, type Statement, type Value } from './statements'
import { tables, type Table } from './tables'

// What belongs to a row lies in other tables, which name it as their owner. Nothing goes or moves along by itself.

const childrenOf = (table: Pick<Table, 'name'>): Table[] => tables.filter(({ options }) => options.parent === table.name)

interface Part {
  table: Table
  /** Its parameter is the key of the outermost row. */
  where: string
}

/** Everything that belongs to a row, table by table, the innermost first and the row itself last. */
const partsOf = (table: Table): Part[] => [...below(table, 'UPPER(?)'), { table, where: 'UPPER(ID) = UPPER(?)' }]

function below(parent: Table, keys: string): Part[] {
  return childrenOf(parent).flatMap((table) => {
    const where = `UPPER(${table.owner}) IN (${keys})`
    return [...below(table, `SELECT UPPER(ID) FROM ${table.name} WHERE ${where}`), { table, where }]
  })
}

/** Deletes a row with everything that belongs to it. */
export const deletionWithOwned = (table: Table, key: string): Statement[] =>
  partsOf(table).map((part) => ({ sql: `DELETE FROM ${part.table.name} WHERE ${part.where}`, params: [key] }))

/** Gives everything that belongs to one row to another. Some records have their owner's key as their own: it changes with it. */
export const moveOwned = (table: Table, from: string, to: string): Statement[] =>
  below(table, 'NULL').flatMap((part) => [renaming(part.table, part.table.owner, from, to), renaming(part.table, 'ID', from, to)])

/** A record that is there under the new key already is older. */
const renaming = ({ name }: Table, column: string, from: string, to: string): Statement => ({
  sql: `UPDATE OR REPLACE ${name} SET ${column} = ? WHERE UPPER(${column}) = UPPER(?)`,
  params: [to, from],
})

/** A condition that holds for what belongs to one row, also through a row between them. Its parameter is that row's key in capitals. */
export const belongsTo = (top: Table, { owner, options }: Table): string => {
  const parent = tables.find(({ name }) => name === options.parent)
  return !parent || parent.name === top.name
    ? `UPPER(${owner}) = ?`
    : `UPPER(${owner}) IN (SELECT UPPER(ID) FROM ${parent.name} WHERE ${belongsTo(top, parent)})`
}

/** A condition that holds for rows to which anything belongs that somebody has recorded. */
export const ownsAnything = (table: Table): string =>
  `(${
    childrenOf(table).map((child) => `EXISTS (SELECT 1 FROM ${child.name} WHERE UPPER(${child.owner}) = UPPER(${table.name}.ID)${onlyIfMade(child)})`).join(
      ' OR ',
    )
  })`

const onlyIfMade = (table: Table): string => (table.options.made ? ` AND (${ownsAnything(table)} OR ${table.options.made})` : '')

/** A row and everything that belongs to it, by the names of their tables. */
export type OwnedRows = Readonly<Record<string, readonly Readonly<Record<string, Value>>[]>>

export async function readWithOwned(table: Table, key: string): Promise<OwnedRows> {
  const found = await Promise.all(
    partsOf(table).map(async (part) =>
      [part.table.name, (await connection.read(`SELECT * FROM ${part.table.name} WHERE ${part.where}`, [key])) as OwnedRows[string]] as const
    ),
  )
  return Object.fromEntries(found.filter(([, rows]) => rows.length))
}

/** Gives what once belonged to one row to another. What has a place of its own by now stays there. */
export const restoringOwned = (table: Table, rows: OwnedRows, from: string, to: string): Statement[] =>
  below(table, 'NULL').flatMap(({ table: { name, owner, columns } }) => (rows[name] ?? []).map((row): Statement => ({
    sql: `INSERT OR IGNORE INTO ${name} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
    params: columns.map((column) => ([owner, 'ID'].includes(column) && sameId(String(row[column]), from) ? to : row[column])),
  })))
