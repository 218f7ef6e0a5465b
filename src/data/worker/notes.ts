import { sameId } from '@/core/ids'
import type { DeliveryNoteRecord, NoteLine } from '../contract/tasks'
import {
  NewDeliveryNote,
  NewDeliveryNote_ActivityItem,
  NewDeliveryNote_ClinicalNote,
  NewDeliveryNote_Prescription,
  NewDeliveryNote_Product,
  NewDeliveryNote_Service,
  NewDeliveryNote_SubService,
  type Table,
} from '../tables'
import type { TaskDatabase } from './jobs'

// A delivery note travels as one record with its lines in it. On the device each line has a row of its own.

const tables = {
  Products: NewDeliveryNote_Product,
  Services: NewDeliveryNote_Service,
  ClinicalNotes: NewDeliveryNote_ClinicalNote,
  Prescriptions: NewDeliveryNote_Prescription,
  ActivityItems: NewDeliveryNote_ActivityItem,
  SubServices: NewDeliveryNote_SubService,
} as unknown as Readonly<Record<string, Table>>

/** Rows hold these twice. The practice knows the other copy. */
const unsent = new Set(['_Product', '_Expiration', '_PracticeProduct', '_Service', '_PackSize', '_DataEntries'])

const linesIn = (database: TaskDatabase, { name, owner }: Table, key: string): NoteLine[] =>
  database.query<{ Data: string }>(`SELECT Data FROM ${name} WHERE UPPER(${owner}) = ? AND Data IS NOT NULL ORDER BY rowid`, [key])
    .map(({ Data }) => JSON.parse(Data, (field, value: unknown) => (unsent.has(field) ? undefined : value)) as NoteLine)

/** A task's note as the practice gets it; null when it has none. */
export function readNote(database: TaskDatabase, key: string): DeliveryNoteRecord | null {
  const [row] = database.query<{ Data: string }>("SELECT coalesce(Data, '{}') AS Data FROM NewDeliveryNote WHERE UPPER(ID) = ?", [key])
  if (!row) return null
  const { ActivityItems = [], SubServices = [], ...lines } = Object.fromEntries(
    Object.entries(tables).map(([name, table]) => [name, linesIn(database, table, key)]),
  )
  const Services = lines.Services!.map((line) => ({ ...line, SubServices: SubServices.filter(({ ParentID }) => sameId(ParentID as string, line.ID)) }))
  const header = JSON.parse(row.Data) as Pick<DeliveryNoteRecord, 'IsFinalised'>
  // Whoever never decided has a draft.
  return {
    ...header,
    IsFinalised: !!header.IsFinalised,
    ...(lines as Pick<DeliveryNoteRecord, 'Products' | 'ClinicalNotes'>),
    Services,
    ActivityManager: { ActivityItems },
  }
}

/** Puts another note in place of a task's. */
export function replaceNote(database: TaskDatabase, key: string, note: DeliveryNoteRecord, now: string): void {
  for (const { name, owner } of Object.values(tables)) database.run(`DELETE FROM ${name} WHERE UPPER(${owner}) = ?`, [key])
  storeNote(database, key, note, now)
}

/** Takes back a note that the practice kept for an open task. */
export function storeNote(database: TaskDatabase, key: string, { ActivityManager, ...note }: DeliveryNoteRecord, now: string): void {
  const put = (table: Table, ID: string, record: Readonly<Record<string, unknown>>): void => {
    const row: Readonly<Record<string, string | undefined>> = {
      [table.owner]: key,
      ParentID: record.ParentID as string | undefined,
      ID,
      Data: JSON.stringify(record),
      DateModified: now,
    }
    const { sql, params } = table.insertion(table.columns.map((column) => row[column]))
    database.run(sql, params)
  }
  const Services = note.Services?.map(({ SubServices: _, ...line }) => line)
  const SubServices = note.Services?.flatMap((line) => ((line.SubServices ?? []) as NoteLine[]).map((one) => ({ ...one, ParentID: line.ID })))
  const lines: Readonly<Record<string, unknown>> = { ...note, Services, SubServices, ActivityItems: ActivityManager?.ActivityItems }
  put(NewDeliveryNote, key, Object.fromEntries(Object.entries(note).filter(([name]) => !(name in tables))))
  for (const [name, table] of Object.entries(tables)) for (const line of (lines[name] ?? []) as NoteLine[]) put(table, line.ID, line)
}
