import { RecordError } from '@/core/errors'
import { emptyGuid } from '@/core/ids'
import { belongsTo } from '@/data/owned'
import { recorded, recordedIn, uncountedTypes, type RecordCounts, type RecordedRows } from '@/data/recorded'
import type { Statement, Value } from '@/data/statements'
import { read } from '@/data/store'
import { DataEntries, Tasks, type Table } from '@/data/tables'
import { markRaw } from 'vue'
import { _JSONify, entryKey, payloadOf, type DataEntry } from './DataEntry'
import type { Task } from './Task'

// Some kinds of records lie in tables of their own, under which the practice knows them. Everybody else finds them among
// the entries of their task.

/** Where the entries of a type lie that have their own table. */
export interface Home {
  /** One of those in `data/recorded.ts`, by which its rows count. Its `Data` is the payload alone. */
  table: Table
  /** The visit's key, or that of a record of the visit. */
  owner: (task: Task) => string
  /** Where the payload itself doesn't name its animal. */
  animal?: (payload: object) => { UID: string; ID: string }
  /** Adds to a payload from elsewhere what only its visit says. */
  complete?: (payload: object, task: Task) => object
  /** The entry without which these would never reach the practice, where a visit has none yet. */
  head?: { type: number; make: () => DataEntry }
  /** The ID of the entry about which a payload says more. It stays with that one. */
  about?: (payload: object) => string
}

const homes = new Map<number, Home & { rows: RecordedRows }>()

export function registerHome(type: number, home: Home): void {
  const rows = recordedIn(home.table)
  // Its records would never leave the device, and a reset would lose them.
  if (!rows?.line) throw new Error(`data/recorded.ts doesn't say how records in ${home.table.name} go up`)
  homes.set(type, { ...home, rows })
}

/** In which the entries of a type lie. */
export const tableOf = (type: number): Table => homes.get(type)?.table ?? DataEntries

/** Null for what only belongs to others, or is no data by itself. */
function countOf({ DataEntryType, Row }: DataEntry): keyof RecordCounts | null {
  const { rows, table } = homes.get(DataEntryType) ?? {}
  if (!rows) return recorded.DataEntries.silent.some((type) => type === DataEntryType) ? null : recorded.DataEntries.counted
  const isBeside = table !== rows.table || (Row !== undefined && uncountedTypes(rows).includes(Row))
  return isBeside ? null : ((rows.counted ?? rows.charged ?? null) as keyof RecordCounts | null)
}

/** The ID of the one about which an entry says more, if any. */
export const entryMeant = (entry: DataEntry): string | undefined => homes.get(entry.DataEntryType)?.about?.(payloadOf(entry))

/** False for what only belongs to other records, such as the case of a laboratory's samples, for answers to a question, and for what is charged. */
export const isCounted = (entry: DataEntry): boolean => countOf(entry) !== null && !homes.get(entry.DataEntryType)?.rows.charged

/** What entries need beside them, and none of these is. */
export function headsFor(added: readonly DataEntry[], all: readonly DataEntry[]): DataEntry[] {
  const heads = new Map(added.flatMap(({ DataEntryType }) => homes.get(DataEntryType)?.head ?? []).map((head) => [head.type, head]))
  return [...heads.values()].filter(({ type }) => !all.some(({ DataEntryType }) => DataEntryType === type)).map(({ make }) => make())
}

/** Of how many things it tells. */
function sizeOf(entry: DataEntry): number {
  const list = !homes.has(entry.DataEntryType) && recorded.DataEntries.several[entry.DataEntryType as keyof typeof recorded.DataEntries.several]
  return list ? (payloadOf<Record<string, readonly unknown[] | undefined>>(entry)[list]?.length ?? 1) : 1
}

/** Adds up entries where they count. */
export function withEntries(others: RecordCounts, entries: readonly DataEntry[], sign: 1 | -1 = 1): RecordCounts {
  const counts = { ...others }
  for (const entry of entries) {
    const name = countOf(entry)
    if (name) counts[name] += sign * sizeOf(entry)
  }
  return counts
}

function rowOf(task: Task, entry: DataEntry): { table: Table; values: Record<string, Value> } {
  const home = homes.get(entry.DataEntryType)
  const shared = { ID: entryKey(entry), DateModified: entry.DateTimeStamp }
  if (!home) return { table: DataEntries, values: { ...shared, TaskID: task.getID(), Data: _JSONify(entry) } }
  return { table: home.table, values: { ...shared, [home.table.owner]: home.owner(task), Type: entry.Row ?? null, Name: entry.Name, Data: entry.Payload } }
}

/**
 * Adds or corrects an entry. A correction keeps its place in the order: the animal after the one recorded last comes next. It also
 * stays with its owner, which may have gone on under another key while it was being saved.
 */
export function storing(task: Task, entry: DataEntry): Statement {
  const { table: { name, columns, owner }, values } = rowOf(task, entry)
  const updates = columns.filter((column) => column !== 'ID' && column !== owner).map((column) => `${column} = excluded.${column}`)
  return {
    sql: `INSERT INTO ${name} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')}) ON CONFLICT (ID) DO UPDATE SET ${updates.join(', ')}`,
    params: columns.map((column) => values[column] ?? null),
  }
}

export function deletion(entry: DataEntry): Statement {
  return tableOf(entry.DataEntryType).deletion(['ID'], [entryKey(entry)])
}

interface Row {
  ID: string
  Type?: number
  Data: string
  DateModified: string
}

/** One that can't be read is left out: the others must not be lost from view with it. */
function entryFrom(type: number, { ID, Type, Data, DateModified }: Row, { animal, complete }: Home, task: Task): DataEntry[] {
  try {
    const stored = JSON.parse(Data) as object
    const payload: { UID?: string; ID?: string } = complete?.(stored, task) ?? stored
    const { UID = '', ID: Name = '' } = animal?.(payload) ?? payload
    return [
      markRaw({
        ID,
        DataEntryType: type,
        Payload: payload === stored ? Data : JSON.stringify(payload),
        DateTimeStamp: DateModified,
        Known: !!UID && UID !== emptyGuid(),
        Name,
        UID,
        Row: Type,
      }),
    ]
  } catch (failure) {
    RecordError(failure)
    return []
  }
}

type RowsIn = (table: Table) => Promise<Row[]>

const storedOf = (task: Task): RowsIn => (table) => read(`SELECT * FROM ${table.name} WHERE ${belongsTo(Tasks, table)} ORDER BY rowid`, [task.getID()])

/** What a task holds in tables of their own, each in the order in which it was recorded. */
export async function loadFromHomes(task: Task, rowsIn = storedOf(task)): Promise<DataEntry[]> {
  const found = await Promise.all([...homes].map(async ([type, home]) => (await rowsIn(home.table)).flatMap((row) => entryFrom(type, row, home, task))))
  return found.flat()
}
