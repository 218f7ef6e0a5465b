import type { TaskRecord } from '../contract/tasks'
import { upper } from '@/core/ids'
import type { Value } from '../statements'
import { DataEntries, type Table } from '../tables'
import { readNote, storeNote } from './notes'
import type { TaskDatabase } from './jobs'

// What is recorded on a visit lies beside its own row. It goes up with the completed visit.

type Line = Readonly<Record<string, unknown>>

/** One kind of what belongs to a visit. Each kind is one line of the list below. */
export interface RecordedKind {
  /** Its name in uploads. */
  slot: string
  /** What tells its records apart. */
  line: string
  /** As the practice gets it; null or an empty list without any. */
  read: (database: TaskDatabase, key: string) => unknown
  /** Takes back what `read` has given. A record that another visit has moves to this one. */
  store: (database: TaskDatabase, key: string, recorded: never, now: string) => void
}

function readRows(database: TaskDatabase, { name, owner }: Table, key: string, type?: number): Line[] {
  const ofType = type === undefined ? '' : ` AND Type = ${type}`
  return database.query<{ Data: string }>(`SELECT Data FROM ${name} WHERE UPPER(${owner}) = ? AND json_valid(Data)${ofType} ORDER BY rowid`, [key]).map(({ Data }) => JSON.parse(Data) as Line)
}

function storeRow(database: TaskDatabase, table: Table, row: Readonly<Record<string, Value>>): void {
  const { sql, params } = table.insertion(table.columns.map((column) => row[column]))
  database.run(sql, params)
}

/**
 * A table of the visit's own, whose rows have a record as their `Data`. It travels as a list, or as a list for each `Type` of row
 * under its name, as udder records do: `{ slot: 'Udder', ...rowsOf(Udder_Data, 'DataID', { Examinations: 0, CMTs: 2 }) }`.
 */
export function rowsOf(table: Table, line: string, types?: Readonly<Record<string, number>>): Omit<RecordedKind, 'slot'> {
  const store = (database: TaskDatabase, key: string, records: readonly Line[], now: string, Type?: number): void => {
    for (const record of records) {
      storeRow(database, table, { [table.owner]: key, ID: upper(String(record[line])), Type, Data: JSON.stringify(record), DateModified: String(record.DateTimeStamp ?? now) })
    }
  }
  if (!types) return { line, read: (database, key) => readRows(database, table, key), store }
  return {
    line,
    read(database, key) {
      const lists = Object.entries(types).map(([name, type]) => [name, readRows(database, table, key, type)] as const)
      return lists.some(([, records]) => records.length) ? Object.fromEntries(lists) : null
    },
    store(database, key, lists: Readonly<Record<string, readonly Line[]>>, now) {
      for (const [name, type] of Object.entries(types)) store(database, key, lists[name] ?? [], now, type)
    },
  }
}

/** Devices send and bring back by this list, and the practice unites by it what several devices have recorded. */
export const recordedKinds: readonly RecordedKind[] = [
  { slot: 'DataEntries', ...rowsOf(DataEntries as unknown as Table, 'ID') },
  { slot: 'DeliveryNotes', line: 'ID', read: readNote, store: storeNote },
]

/** All that was recorded on a visit, by its slots. */
export type Recorded = Partial<TaskRecord>

export const readRecorded = (database: TaskDatabase, key: string): Recorded => Object.fromEntries(recordedKinds.map(({ slot, read }) => [slot, read(database, key)]))

/** Everything but the delivery note, by its IDs: what the note charges comes from there. */
export function entriesIn(recorded: Recorded): ReadonlyMap<string, string> {
  const lines = ({ slot, line }: RecordedKind): [string, string][] => {
    const found = recorded[slot] ?? []
    return ((Array.isArray(found) ? found : Object.values(found).flat()) as Line[]).map((record) => [upper(String(record[line])), JSON.stringify(record)])
  }
  return new Map(recordedKinds.filter(({ slot }) => slot !== 'DeliveryNotes').flatMap(lines))
}

export function storeRecorded(database: TaskDatabase, key: string, recorded: Recorded, now: string): void {
  for (const { slot, store } of recordedKinds) if (recorded[slot]) store(database, key, recorded[slot] as never, now)
}

const isRecord = (value: unknown): value is Line => typeof value === 'object' && value !== null && !Array.isArray(value)

const holdsRecords = (value: unknown): boolean => (Array.isArray(value) ? value.some(isRecord) : isRecord(value) && Object.values(value).some(holdsRecords))

/**
 * The records that are new since `before`, or with `changed` also those that are other than they were; null without any. Nothing
 * else of a note goes along: it gets a number of its own, and its quantities are worked out anew.
 */
export function newSince(before: Recorded, now: Recorded, changed = false): Recorded | null {
  const found = Object.fromEntries(recordedKinds.map(({ slot, line }) => [slot, newLines(before[slot], now[slot], line, changed)]))
  return holdsRecords(found) ? found : null
}

function newLines(before: unknown, now: unknown, line: string, changed: boolean): unknown {
  if (Array.isArray(now)) {
    const keyOf = (item: unknown): unknown => (isRecord(item) ? item[line] : item)
    const known = new Map((Array.isArray(before) ? before : []).map((item) => [keyOf(item), JSON.stringify(item)]))
    return now.filter((item) => !known.has(keyOf(item)) || (changed && known.get(keyOf(item)) !== JSON.stringify(item)))
  }
  if (!isRecord(now)) return null
  const lists = Object.entries(now).filter(([, field]) => Array.isArray(field) || holdsRecords(field))
  return Object.fromEntries(lists.map(([name, list]) => [name, newLines(isRecord(before) ? before[name] : null, list, line, changed)]))
}
