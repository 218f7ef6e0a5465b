import { localText } from '@/core/dates'
import type { Edits } from '@/core/edits'
import { newGuid } from '@/core/ids'
import type { Statement, Value } from './statements'

type Table = Readonly<{ name: string; columns: readonly string[]; key: readonly string[] }>

/** For the column `Edited`: these parts, changed by one save. Without any, the whole record is new. */
export const editsOf = (parts: readonly string[] = ['']): string => {
  const save = newGuid()
  return JSON.stringify(Object.fromEntries(parts.map((part) => [part, save])) satisfies Edits)
}

/** A row's ID, or all that its key consists of, where several users may have the same record. */
type Key = Value | readonly Value[]

const isRow = (table: Table, key: Key): string => (Array.isArray(key) ? table.key : ['ID']).map((column) => `UPPER(${column}) = UPPER(?)`).join(' AND ')

/**
 * Writes the changed parts of a record, given with the fields that hold them, and the columns that repeat them. What others
 * have written to the record in the meantime stays, which a row that was read and written back would undo.
 */
export const editRecord = (
  table: Table,
  key: Key,
  fields: object,
  parts: readonly string[],
  columns: Readonly<Record<string, Value>> = {},
  DateModified: string = localText(),
): Statement => writeParts(table, key, { ...fields, DateModified, Dirty: true }, parts, { ...columns, DateModified, Dirty: true })

/** The same for what needn't go to the practice by itself: it goes with the next change. */
export const editQuietly = (table: Table, key: Key, fields: object, parts: readonly string[], columns: Readonly<Record<string, Value>> = {}): Statement =>
  writeParts(table, key, fields, parts, columns)

function writeParts(table: Table, key: Key, fields: object, parts: readonly string[], columns: Readonly<Record<string, Value>>): Statement {
  const edits = editsOf(parts)
  const copies = Object.keys(columns).map((column) => `, ${column} = ?`).join('')
  return {
    sql: `UPDATE ${table.name} SET Data = merge_record(?, json(Data), ?), Edited = json_patch(COALESCE(Edited, '{}'), ?)${copies} WHERE ${isRow(table, key)}`,
    params: [JSON.stringify(fields), edits, edits, ...Object.values(columns), ...[key].flat()],
  }
}

/**
 * Puts an edited record into the queue of its table, with the parts of it that wait there already, whoever edited them.
 * Everything else of it is as the table has it.
 */
export function queueEdits(
  table: Table,
  queue: Table,
  [user, id]: readonly [user: string, id: string],
  record: string,
  parts: readonly string[],
  DateModified: string,
): Statement[] {
  return [
    {
      sql:
        `INSERT OR REPLACE INTO ${queue.name} (UserID, ID, Data, DateModified, Edited) VALUES (?, ?, ?, ?, json_patch(COALESCE((SELECT Edited FROM ${queue.name} WHERE UPPER(ID) = UPPER(?)), '{}'), ?))`,
      params: [user, id, record, DateModified, id, editsOf(parts)],
    },
    { sql: `DELETE FROM ${queue.name} WHERE UPPER(ID) = UPPER(?) AND UserID <> ?`, params: [id, user] },
    ...applyQueued(table, queue, id),
  ]
}

/** Brings a record and its copy in the queue to the same state: the queue's edits, and the rest from the table. */
export const applyQueued = (table: Table, queue: Table, id: string): Statement[] => [
  {
    sql:
      `UPDATE ${table.name} SET Data = merge_record(json(own.Data), json(${table.name}.Data), own.Edited) FROM ${queue.name} AS own WHERE UPPER(own.ID) = UPPER(?1) AND UPPER(${table.name}.ID) = UPPER(?1)`,
    params: [id],
  },
  {
    sql: `UPDATE ${queue.name} SET Data = merged.Data FROM ${table.name} AS merged WHERE UPPER(merged.ID) = UPPER(?1) AND UPPER(${queue.name}.ID) = UPPER(?1)`,
    params: [id],
  },
]

/** The practice has the parts that were sent with this row. Those edited again since then still have to go. */
export function editsAccepted(table: Table, row: { ID: Value; Edited: Value } & Readonly<Record<string, Value>>): Statement[] {
  const isSent = table.key.map((column) => `${column} = ?`).join(' AND ')
  const key = table.key.map((column) => row[column])
  return [
    {
      sql:
        `UPDATE ${table.name} SET Edited = (SELECT json_group_object(key, value) FROM json_each(${table.name}.Edited) AS part WHERE NOT EXISTS (SELECT 1 FROM json_each(?) AS sent WHERE sent.key = part.key AND sent.value = part.value)) WHERE ${isSent}`,
      params: [row.Edited, ...key],
    },
    table.columns.includes('Dirty')
      ? { sql: `UPDATE ${table.name} SET Dirty = 'false', Data = json_set(Data, '$.Dirty', json('false')) WHERE ${isSent} AND Edited = '{}'`, params: key }
      : { sql: `DELETE FROM ${table.name} WHERE ${isSent} AND Edited = '{}'`, params: key },
  ]
}
