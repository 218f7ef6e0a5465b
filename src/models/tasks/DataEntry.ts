import { markRaw } from 'vue'
import { localText } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { emptyGuid, newGuid, sameId, upper } from '@/core/ids'
import type { DataEntryRecord } from '@/data/contract/tasks'

/** One recorded form of a task. It never changes: a correction puts another one in its place. */
export type DataEntry = Readonly<
  DataEntryRecord & {
    /** The column `Type` of the table in which it lies, if that has one. */
    Row?: number
  }
>

/** An entry that is added (`before` is missing), corrected, or deleted (`after` is missing). */
export interface EntryChange {
  before?: DataEntry
  after?: DataEntry
}

/** What an entry needs to know of the form's record. */
export interface EntrySource {
  /** The animal's record; the empty ID for one that isn't known. */
  UID: string
  /** The animal's official number, or what was typed. */
  ID: string
  /** What kind of row it is, in a table that holds several. */
  Row?: number
  /** As JSON. `entry`: the ID under which it is stored. */
  toPayload(entry?: string): string
}

/** Makes an entry of a form's record: a new one, or the newer state of the one with this ID. */
export const dataEntry = (type: number, record: EntrySource, ID: string = newGuid()): DataEntry =>
  markRaw({
    ID,
    DataEntryType: type,
    Payload: record.toPayload(ID),
    DateTimeStamp: localText(),
    Known: !!record.UID && record.UID !== emptyGuid(),
    Name: record.ID,
    UID: record.UID,
    Row: record.Row,
  })

/** From its row. None when that can't be read: the others must not be lost from view with it. */
export function storedEntry(json: string): DataEntry[] {
  try {
    return [markRaw(JSON.parse(json) as DataEntry)]
  } catch (failure) {
    RecordError(failure)
    return []
  }
}

/** As it lies in its row and goes to the practice: the payload is text within the text. */
export const _JSONify = ({ ID, DataEntryType, Payload, DateTimeStamp, Known, Name, UID }: DataEntry): string =>
  JSON.stringify({ ID, DataEntryType, Payload, DateTimeStamp, Known, Name, UID })

export const entryKey = ({ ID }: Pick<DataEntry, 'ID'>): string => upper(ID)

const parsed = new WeakMap<DataEntry, object>()

/** An entry's record, parsed when it is first asked for: a payload embeds its whole animal, and a visit has hundreds. */
export function payloadOf<Payload extends object>(entry: DataEntry): Readonly<Payload> {
  const payload = parsed.get(entry) ?? markRaw(JSON.parse(entry.Payload) as Payload)
  parsed.set(entry, payload)
  return payload as Payload
}

interface Holder {
  DataEntries: readonly DataEntry[]
}

/** The newest entry with this ID. */
export const findDataEntry = ({ DataEntries }: Holder, id: string): DataEntry | undefined => DataEntries.findLast((entry) => sameId(entry.ID, id))

/** Of a type, or of one of its kinds alone. */
export const entriesOf = ({ DataEntries }: Holder, type: number, row?: number | null): DataEntry[] =>
  DataEntries.filter((entry) => entry.DataEntryType === type && (row === undefined || entry.Row === row))
