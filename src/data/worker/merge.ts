import { mergeRecord, type Edits } from '@/core/edits'
import { upper } from '@/core/ids'
import { passwordFields } from '../clientRow'
import type { Value } from '../statements'
import type { Table } from '../tables'
import { itemsOf } from './cut'
import { rewrites } from './rewrites'
import type { TaskDatabase } from './jobs'

const slice = 100
/** Rows with pictures take their time to be written: as many bytes end a slice too. */
const sliceBytes = 500_000
const decoder = new TextDecoder()

/** A record that lies in a row of its own. */
interface Stored {
  ID: string
  DateModified?: string
  Dirty?: boolean
}

interface Settling<T> {
  /** Whose rows they are: the table's first column. */
  owner: string
  /** Takes over into the merged record what only this device knows. `came` is as the practice has sent it. */
  keep?: (merged: T, before: T | null, came: T) => void
  /** Under which key its row lies: its ID as a rule. */
  keyOf?: (record: T) => string
  /** Works out what hangs on other fields: of what came, and of what both sides have made of it. */
  settle?: (record: T) => T
  /** Whether the practice's copy is news. Asked where nothing was edited here. */
  isNews?: (theirs: T, before: T | null) => boolean
  /** Stores what came with it for other tables. */
  more?: (came: T, ID: string) => void
}

/**
 * Takes over the practice's copies, less what was edited here and not sent yet. What is stored has exactly the fields of
 * `blank`, in their order; a list there shows by its only item what those of the record have. Gives the IDs that came.
 */
export function* mergeRows<T extends Stored>(
  database: TaskDatabase,
  table: Table,
  items: ArrayBuffer,
  blank: T,
  { owner, keep, keyOf = ({ ID }) => upper(ID), settle = (record) => record, isNews = () => true, more }: Settling<T>,
): Generator<void, ReadonlySet<string>> {
  const came = new Set<string>()
  // Several users of the device may have the same record, each with edits of their own.
  const isShared = table.key.includes(table.owner)
  let bytes = 0
  for (const item of itemsOf(new Uint8Array(items))) {
    const record = JSON.parse(decoder.decode(item)) as T
    const theirs = { ...filled(blank, settle(record)), Dirty: false }
    const ID = keyOf(theirs)
    const [known] = database.query<{ Data: string; Edited: string | null }>(
      `SELECT Data, Edited FROM ${table.name} WHERE UPPER(ID) = ?${isShared ? ` AND ${table.owner} = ?` : ''}`,
      isShared ? [ID, owner] : [ID],
    )
    const before = known ? (JSON.parse(known.Data) as T) : null
    const edits = JSON.parse(known?.Edited ?? '{}') as Edits
    came.add(ID)
    if (!Object.keys(edits).length && !isNews(theirs, before)) continue
    const merged = before ? settle(mergeRecord(before, theirs, edits)) : theirs
    keep?.(merged, before, record)
    const { DateModified, Dirty } = merged
    const own: Record<string, Value> = { [table.owner]: owner, ID, Data: JSON.stringify(merged), DateModified, Dirty, Edited: known?.Edited }
    const row = { ...rewrites[table.name]?.(merged as unknown as Record<string, Value>, own), ...own }
    database.run(table.insertion(table.columns).sql, table.columns.map((column) => row[column]))
    more?.(record, ID)
    bytes += item.length
    if (came.size % slice && bytes < sliceBytes) continue
    bytes = 0
    yield
  }
  return came
}

/** Passwords never come from the practice. */
const filled = <T extends object>(blank: T, record: T): T =>
  Object.fromEntries(
    Object.entries(blank).map(([name, value]) => [name, passwordFields.includes(name) ? value : filledField(value, record[name as keyof T])]),
  ) as T

function filledField(blank: unknown, value: unknown): unknown {
  if (!Array.isArray(blank) || !blank.length) return value ?? blank
  return ((value ?? []) as object[]).map((item) => filled(blank[0] as object, item))
}
