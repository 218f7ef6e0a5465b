import type { TaskRecord } from '../contract/tasks'
import { newGuid, sameId, upper } from '@/core/ids'
import type { Value } from '../statements'
import { settledBilling } from '../billing'
import { belongsTo } from '../owned'
import { recorded as listed, type RecordedRows } from '../recorded'
import { DeliveryNote, DeliveryNote_Advice, Tasks, VetTechs, type Table } from '../tables'
import { bookOf, readCases, storeCases, type SentCase } from './cases'
import { herdAnimals, isRecord, isSame, type Lists } from './changes'
import { readNote, storeNote } from './notes'
import { unitedSamples } from './samples'
import { tellersIn, type Entries } from './tellers'
import type { TaskDatabase } from './jobs'

// What is recorded on a visit lies beside its own row. It goes up once the visit is complete, or before the device is reset.

type Line = Readonly<Record<string, unknown>>

/** How one kind of records travels. */
export interface Way {
  /** The lists within one of its records that hold records of the visit, too. */
  held?: readonly string[]
  /** Its own fields only say what was chosen: work is what it holds. */
  isChoice?: true
  /** Its own fields that don't go along when what is new goes on in another one, such as a signature. */
  stays?: readonly string[]
  /** The field in which what it holds names another of its records, about which it says more. */
  about?: string
  /** As the practice gets it; null or an empty list without any. */
  read: (database: TaskDatabase, key: string) => unknown
  /** What is special about the lists in it, once several devices have changed them. */
  lists?: Lists
  /** What follows from its records, once those of several devices have become one. */
  settle?: (recorded: never) => unknown
  /** Takes back what `read` has given. A record that another visit has moves to this one. */
  store: (database: TaskDatabase, key: string, recorded: never, now: string) => void
}

export interface RecordedKind extends Way {
  /** Its name in uploads. */
  slot: string
  /** What tells its records apart. */
  line: string
}

/** Where records lie as the `Data` of rows. */
interface Rows {
  table: Table
  /** What tells them apart. */
  line: string
  /** Of a table with several kinds. */
  type?: number
  /** The field in which a record tells when it was written. */
  dated?: string
  /** The lists within each record, which have rows of their own. */
  lists?: Readonly<Record<string, Rows & { /** Its field with the record's ID, where a visit has several. */ of?: string }>>
}

function readRows(database: TaskDatabase, { table, line, type, dated, lists = {} }: Rows, key: string): Line[] {
  const ofType = type === undefined ? '' : ` AND Type = ${type}`
  const rows = database.query<{ ID: string; Data: string; DateModified: string }>(
    `SELECT ID, Data, DateModified FROM ${table.name} WHERE ${belongsTo(Tasks, table)} AND Data IS NOT NULL${ofType} ORDER BY rowid`,
    [key],
  )
  return rows.map(({ ID, Data, DateModified }) => {
    const stored = JSON.parse(Data) as Line
    const record = { ...stored, ...(line in stored ? {} : { [line]: ID }), ...(dated ? { [dated]: DateModified } : {}) }
    const within = Object.entries(lists).map(([list, { of, ...held }]) =>
      [list, readRows(database, held, key).filter((one) => !of || sameId(String(one[of]), ID))] as const
    )
    return { ...record, ...Object.fromEntries(within) }
  })
}

function storeRows(database: TaskDatabase, rows: Rows, key: string, records: readonly Line[], now: string): void {
  const { table, line, type: Type, dated = 'DateTimeStamp', lists = {} } = rows
  for (const record of records) {
    const ID = upper(String(record[line]))
    const own = Object.fromEntries(Object.entries(record).filter(([name]) => !(name in lists)))
    const values: Readonly<Record<string, Value>> = { [table.owner]: key, ID, Type, Data: JSON.stringify(own), DateModified: String(record[dated] ?? now) }
    const { sql, params } = table.insertion(table.columns.map((column) => values[column]))
    database.run(sql, params)
    for (const [list, held] of Object.entries(lists)) storeRows(database, held, ownerOf(held, key, ID), (record[list] ?? []) as Line[], now)
  }
}

/** Most rows name their visit, the cows of a herd visit its record. */
const ownerOf = ({ table: { options } }: Rows, visit: string, record: string): string => (options.parent === Tasks.name ? visit : record)

/** A table of the visit's own, which travels as a list. */
export const listOf = (rows: Rows): Way => ({
  read: (database, key) => readRows(database, rows, key),
  store: (database, key, records: readonly Line[], now) => storeRows(database, rows, key, records, now),
})

/** A record of which a visit has one. Of several, the one written last counts, and holds what all have. */
const oneOf = (rows: Rows): Way => ({
  held: Object.keys(rows.lists ?? {}),
  read: (database, key) => readRows(database, rows, key).at(-1) ?? null,
  store: (database, key, record: Line, now) => storeRows(database, rows, key, [record], now),
})

/** Several kinds under one name. */
function together(kinds: Readonly<Record<string, Way>>): Way {
  const holdsAny = (found: unknown): boolean => (Array.isArray(found) ? found.length > 0 : !!found)
  return {
    held: Object.values(kinds).flatMap(({ held = [] }) => held),
    read(database, key) {
      const found = Object.entries(kinds).map(([name, { read }]) => [name, read(database, key)] as const)
      return found.some(([, records]) => holdsAny(records)) ? Object.fromEntries(found) : null
    },
    store(database, key, found: Readonly<Record<string, unknown>>, now) {
      for (const [name, { store }] of Object.entries(kinds)) if (found[name]) store(database, key, found[name] as never, now)
    },
  }
}

const rowsOf = ({ table, line = 'ID', dated, types }: RecordedRows, type = '', lists?: Rows['lists']): Rows => ({
  table,
  line,
  dated,
  type: types?.[type],
  lists,
})
const udder = (type: keyof typeof listed.Udder.types, lists?: Rows['lists']): Rows => rowsOf(listed.Udder, type, lists)
const laboratory = (type: keyof typeof listed.LabTest.types, lists?: Rows['lists']): Rows => rowsOf(listed.LabTest, type, lists)

/** Kinds that travel or are united in a way of their own. */
const ways: Readonly<Partial<Record<string, Way>>> = {
  DataEntries: { ...listOf(rowsOf(listed.DataEntries)), lists: { DataEntries: { isWhole: true, united: unitedSamples } } },
  Udder: {
    ...together({
      Examinations: listOf(udder('Examination')),
      ICSCCs: listOf(udder('ICSCC')),
      CMTs: listOf(udder('CMT')),
      Treatments: listOf(udder('Treatment')),
      DryOffs: listOf(udder('DryOff')),
      Lab: oneOf(udder('Lab', { Results: udder('Lab_Result') })),
      Protocols: listOf(udder('Protocol', { Steps: { ...udder('Protocol_Step'), of: 'ParentID' } })),
    }),
    // Their steps are records of their own.
    lists: { Protocols: { isWhole: false } },
  },
  LabTest: oneOf(laboratory('Lab', { Results: laboratory('Lab_Result') })),
  VetTech: {
    isChoice: true,
    ...oneOf({ table: VetTechs, line: 'ID', lists: { AllVetTechs: rowsOf(listed.VetTech) } }),
    lists: { Animals: herdAnimals, Treatments: { isWhole: true }, DataSelectionProducts: { isWhole: true } },
  },
  SyndromicCases: { read: readCases, store: storeCases },
  DeliveryNotes: { read: readNote, store: storeNote },
  ExDxTxPx: bookOf(listOf(rowsOf(listed.ExDxTxPx))),
  Billing: {
    ...oneOf({
      table: DeliveryNote,
      line: 'ID',
      lists: { DeliveryNoteProducts: rowsOf(listed.Billing), BillingAdvice: { table: DeliveryNote_Advice, line: 'ID' } },
    }),
    stays: [
      ...['ScriptID', 'ScriptIDFull', 'IsNoteSent', 'ClientSignature', 'ClientSignatureImage', 'VetSignature', 'VetSignatureImage'],
      'IsChangedSinceSigned',
    ],
    about: 'DNID',
    lists: { BillingAdvice: { isWhole: true } },
    settle: settledBilling,
  },
} satisfies Partial<Record<keyof typeof listed, Way>>

/** All others travel as a list of their rows, or as one for each type. */
const usualWay = (rows: RecordedRows): Way =>
  rows.types ? together(Object.fromEntries(Object.keys(rows.types).map((type) => [type, listOf(rowsOf(rows, type))]))) : listOf(rowsOf(rows))

/** Devices send and bring back by this list, and the practice unites by it what several devices have recorded. */
export const recordedKinds: readonly RecordedKind[] = Object.entries<RecordedRows>(listed).flatMap(([slot, rows]) =>
  rows.line ? [{ slot, line: rows.line, ...(ways[slot] ?? usualWay(rows)) }] : []
)

/** All that was recorded on a visit, by its slots. */
export type Recorded = Partial<TaskRecord>

export const readRecorded = (database: TaskDatabase, key: string): Recorded =>
  Object.fromEntries(recordedKinds.map(({ slot, read }) => [slot, read(database, key)]))

/** A copy that was noted by an older version lacks the kinds that came later. */
export const isSameRecorded = (one: Recorded, other: Recorded): boolean => recordedKinds.every(({ slot }) => isSame(one[slot], other[slot]))

/** What somebody has done, apart from what was merely chosen for it. */
export const workIn = (recorded: Recorded): Recorded =>
  Object.fromEntries(recordedKinds.map(({ slot, isChoice, held = [] }) => {
    const found = recorded[slot]
    return [slot, isChoice && isRecord(found) ? held.flatMap((list) => found[list] ?? []) : found]
  }))

/** Everything but the delivery note, by its IDs: what the note charges comes from there. */
export const entriesIn = (recorded: Recorded): Entries =>
  new Map(
    recordedKinds.filter(({ slot }) => slot !== 'DeliveryNotes').flatMap((kind) =>
      recordsIn(recorded[kind.slot], kind).map((record) => [upper(String(record[kind.line])), tellersIn(record)] as const)
    ),
  )

function recordsIn(found: unknown, kind: RecordedKind): Line[] {
  if (Array.isArray(found)) return found.flatMap((one) => recordsIn(one, kind))
  if (!isRecord(found)) return []
  if (!(kind.line in found)) return Object.values(found).flatMap((one) => recordsIn(one, kind))
  return [found, ...(kind.held ?? []).flatMap((list) => recordsIn(found[list], kind))]
}

/** Without what says more about a record that was there before: it stays with that one. */
export const movable = (before: Recorded, now: Recorded): Recorded => ({
  ...now,
  ...Object.fromEntries(
    recordedKinds.filter(({ slot, about }) => about && isRecord(now[slot])).map((kind) => {
      const known = new Set(recordsIn(before[kind.slot], kind).map((record) => upper(String(record[kind.line]))))
      const found = now[kind.slot] as Line
      const left = kind.held!.map((list) => [list, ((found[list] ?? []) as Line[]).filter((record) => !known.has(upper(String(record[kind.about!]))))])
      return [kind.slot, { ...found, ...Object.fromEntries(left) }]
    }),
  ),
})

export function storeRecorded(database: TaskDatabase, key: string, recorded: Recorded, now: string): void {
  for (const { slot, store } of recordedKinds) if (recorded[slot]) store(database, key, recorded[slot] as never, now)
}

const holdsRecords = (value: unknown): boolean => (Array.isArray(value) ? value.some(isRecord) : isRecord(value) && Object.values(value).some(holdsRecords))

/**
 * The records that are new since `before`; null without any. Nothing else of a note goes along: it gets a number of its own,
 * and its quantities are worked out anew.
 */
export function newSince(before: Recorded, now: Recorded): Recorded | null {
  const found = Object.fromEntries(recordedKinds.map((kind) => [kind.slot, newLines(before[kind.slot], now[kind.slot], kind)]))
  return holdsRecords(workIn(found)) ? withCases(found, now) : null
}

/**
 * A line of a disease case stays with it, though the practice has the case already: it goes along under another ID. Its animals
 * don't, or they would fall ill twice.
 */
function withCases(found: Recorded, now: Recorded): Recorded {
  const [own, all] = [found, now].map(({ SyndromicCases }) => (SyndromicCases ?? []) as SentCase[]) as [SentCase[], SentCase[]]
  const charged = new Set(Object.values(found.DeliveryNotes ?? {}).flat().filter(isRecord).map(({ CaseID }) => String(CaseID ?? '')))
  const copies = [...charged].filter((id) => !own.some(({ ID }) => sameId(ID, id))).flatMap((id) => {
    const ID = upper(newGuid())
    return all.filter((one) => sameId(one.ID, id)).map((one) => ({ id, copy: { ...one, ID, Data: { ...(one.Data as object), ID, Animals: [] } } }))
  })
  if (!copies.length) return found
  // Lines name their case in several fields.
  const note = copies.reduce((text, { id, copy }) => text.replaceAll(id, copy.ID), JSON.stringify(found.DeliveryNotes))
  return { ...found, SyndromicCases: [...own, ...copies.map(({ copy }) => copy)], DeliveryNotes: JSON.parse(note) as Recorded['DeliveryNotes'] }
}

/** They stay with their note: two of them must not give out the same. */
const freeNumbers = 'RedundantPrescriptionNos'

function newLines(before: unknown, now: unknown, kind: RecordedKind): unknown {
  if (Array.isArray(now)) {
    const keyOf = (item: unknown): unknown => (isRecord(item) ? item[kind.line] : item)
    const known = new Set((Array.isArray(before) ? before : []).map(keyOf))
    return now.filter((item) => !known.has(keyOf(item)))
  }
  if (!isRecord(now)) return null
  if (kind.held && kind.line in now) return newHeld(isRecord(before) ? before : null, now, kind)
  const lists = Object.entries(now).filter(([name, field]) => name !== freeNumbers && (Array.isArray(field) || holdsRecords(field)))
  return Object.fromEntries(lists.map(([name, list]) => [name, newLines(isRecord(before) ? before[name] : null, list, kind)]))
}

/** What came to a record that holds others goes on in one of its own: the one before stays with the others. */
function newHeld(before: Line | null, now: Line, kind: RecordedKind): Line | null {
  if (!before) return now
  const held = Object.fromEntries(kind.held!.filter((list) => list in now).map((list) => [list, newLines(before[list], now[list], kind)]))
  const staying = (kind.stays ?? []).filter((field) => isSame(before[field], now[field])).map((field) => [field, null])
  return holdsRecords(held) ? { ...now, ...Object.fromEntries(staying), ...held, [kind.line]: newGuid() } : null
}
