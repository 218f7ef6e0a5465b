import type { Statement, Value } from './statements'
import type { Table } from './tables'

/**
 * Changes single fields of a stored record, and the columns that repeat them. What others have written to the record in
 * the meantime stays, which a row that was read and written back would undo.
 */
export function changeFields(table: Table, id: Value, fields: object, columns: Readonly<Record<string, Value>>): Statement {
  const changed = Object.entries(fields)
  const paths = changed.map(() => ', ?, json(?)').join('')
  const copies = Object.keys(columns).map((column) => `, ${column} = ?`).join('')
  return {
    sql: `UPDATE ${table.name} SET Data = json_set(Data${paths})${copies} WHERE UPPER(ID) = UPPER(?)`,
    params: [...changed.flatMap(([name, value]) => [`$.${name}`, JSON.stringify(value ?? null)]), ...Object.values(columns), id],
  }
}
