import { localText } from '@/core/dates'
import { editsOf } from '../fields'
import type { SyncDate } from '../user/settings'
import {
  Absences,
  Alerts,
  Alerts_Data,
  Animals,
  AnimalSummaries,
  Branches,
  ClientData,
  Clients,
  Deleted_Feedings,
  Deleted_Feeds,
  Deleted_Medicines,
  DeliveryNote,
  Disposed_Feeds,
  Disposed_Medicines,
  FeedingSchedule,
  Feeds,
  Management_Groups,
  Medicines,
  NewDeliveryNote,
  Purchases,
  Static,
  tables,
  TaskManagers,
  Tasks,
  Unreadable,
  Users_Static,
  Vets,
  VetTechs,
  type Table,
} from '../tables'
import type { Value } from '../statements'
import { copiesIn } from '../taskRow'
import type { Database, StoredRow } from './database'
import type { TaskDatabase } from './jobs'
import { storeRecorded } from './recorded'

const libraryDates = ['LastGetLibraryDate', 'LastGetBillingLibraryDate', 'LastGetMultiLanguageLibraryDate', 'LastGetMultiLanguageBillingLibraryDate'] as const

/** The downloads that bring a table's rows once more. What no other device has is made anew, or comes with every exchange. */
const sources = new Map<Table, readonly SyncDate[]>([
  [Clients, ['LastGetClientsDate']],
  [Animals, ['LastGetAnimalsDate']],
  [AnimalSummaries, ['LastGetAnimalsDate']],
  [Management_Groups, ['LastGetAnimalsDate']],
  [ClientData, ['LastGetClientsDate']],
  // What was recorded lies in other tables under the task's key, and finds it again.
  [Tasks, ['LastGetTasksDate']],
  [Alerts, ['LastGetAlertsDate']],
  [Alerts_Data, ['LastGetAlertsDate']],
  [Absences, ['LastGetAbsencesDate']],
  [Branches, ['LastGetBranchDate']],
  [TaskManagers, ['LastGetBranchDate', 'LastUserDetailsDate']],
  ...[Vets, Static, Users_Static].map((table) => [table, libraryDates] as const),
  ...[Medicines, Deleted_Medicines, Disposed_Medicines, Purchases].map((table) => [table, ['LastGetMedicineCupboardDate']] as const),
  ...[Feeds, Deleted_Feeds, Disposed_Feeds, FeedingSchedule, Deleted_Feedings].map((table) => [table, ['LastGetFeedStoreDate']] as const),
])

/** What became of rows that couldn't be read. */
export interface Lost {
  /** The downloads that bring back what the practice has. */
  dates: SyncDate[]
  /** What it hasn't, in the user's words. */
  records: string[]
}

/**
 * Takes out the rows whose text a wrong byte has made unreadable: one of them would stop every search, download and start.
 * Gives null when there are none. Looks only at the tables that a statement names, or at all.
 */
export function dropUnreadable(database: TaskDatabase, sql?: string): Lost | null {
  const isNamed = ({ name }: Table): boolean => !sql || new RegExp(`\\b(FROM|JOIN|INTO|UPDATE) ${name}\\b`).test(sql)
  // What becomes of a record, its visit's row tells.
  const isAsked = (table: Table): boolean => table.columns.includes('Data') && (table === Tasks || isNamed(table))
  const records = new Set<string>()
  const damaged = tables.filter((table) => isAsked(table) && [dropFrom(database, table, records), mendBeside(database, table)].includes(true))
  const dates = [...new Set(damaged.flatMap((table) => sources.get(table) ?? []))]
  if (dates.length) forgetDownloads(database, dates)
  return damaged.length ? { dates, records: [...records] } : null
}

/** Set on a copy of what only the practice may still have. */
const lostMark = 'IsLost'

function dropFrom(database: TaskDatabase, table: Table, records: Set<string>): boolean {
  const rows = database.query<StoredRow & { row: number }>(`SELECT rowid AS row, * FROM ${table.name} WHERE NOT json_valid(Data)`)
  for (const { row, ...values } of rows) {
    if (table === Animals) forgetHerd(database, String(values.ClientID))
    // They come with the herds.
    if (table === Management_Groups) forgetHerd(database, '%')
    const visit = visitOf(database, table, values)
    const former = visit && sentBefore(database, table, values, visit)
    // For whoever looks into the file to see what happened, and what it was.
    const copy = Unreadable.insertion([table.name, row, JSON.stringify({ ...values, [lostMark]: !!visit && !former }), localText()])
    database.run(copy.sql, copy.params)
    const read = heads.has(table) ? { ...(former && (JSON.parse(former.Data) as object)), ...readableIn(values) } : null
    const kept = table === TaskManagers ? identityIn(database, values) : table === Tasks ? taskIn(values) : read
    // In place: a row that is written anew would become the newest of its list.
    if (kept) database.run(`UPDATE ${table.name} SET Data = ? WHERE rowid = ?`, [JSON.stringify(kept), row])
    else if (former) database.run(`UPDATE ${table.name} SET Data = ?, DateModified = ? WHERE rowid = ?`, [former.Data, former.DateModified, row])
    else database.run(`DELETE FROM ${table.name} WHERE rowid = ?`, [row])
    if (visit && !visit.SyncDate && !kept) records.add([readableIn(values).Name, nameOf(visit)].filter(Boolean).join(', '))
  }
  return rows.length > 0
}

/** The visit on which a row was recorded. */
function visitOf(database: TaskDatabase, { owner, options }: Table, row: StoredRow): StoredRow | null {
  const parent = tables.find(({ name }) => name === options.parent)
  const [above] = parent ? database.query(`SELECT * FROM ${parent.name} WHERE UPPER(ID) = UPPER(?)`, [row[owner]]) : []
  if (!parent || !above) return null
  return parent === Tasks ? above : visitOf(database, parent, above)
}

function nameOf(visit: StoredRow): string {
  const { Title, ClientName } = readableIn(visit)
  return [Title, ClientName].filter(Boolean).join(', ')
}

/** A row as it was when the device last had the visit in common with the practice. Without it, the next copy would delete the record there. */
function sentBefore(database: TaskDatabase, { name }: Table, { ID }: StoredRow, visit: StoredRow): { Data: string; DateModified: string } | undefined {
  const [{ Copies } = { Copies: null }] = database.query('SELECT Copies FROM Tasks WHERE ID = ? AND json_valid(Copies)', [visit.ID])
  const recorded = Object.values(copiesIn(Copies)).findLast((copy) => copy.recorded)?.recorded
  if (!recorded) return
  // Only its kind knows how a record lies in its rows: all are written for a moment.
  database.run('SAVEPOINT before')
  try {
    storeRecorded(database, String(visit.ID), recorded, String(visit.DateModified))
    return database.query<{ Data: string; DateModified: string }>(`SELECT Data, DateModified FROM ${name} WHERE UPPER(ID) = UPPER(?) AND json_valid(Data)`, [
      ID,
    ])[0]
  } finally {
    database.run('ROLLBACK TO before')
    database.run('RELEASE before')
  }
}

/** Of a rebuilt database: records that lay on damaged pages, and by whose IDs only an index still knows. */
export function noteLost(database: TaskDatabase, { name }: Table, { row, ID }: { row: Value; ID: Value }): void {
  const { sql, params } = Unreadable.insertion([name, row, JSON.stringify({ ID, [lostMark]: true }), localText()])
  database.run(sql, params)
}

/** Records that the device has lost since the practice had them: a copy that lacks them deletes none. */
export const lostRecords = (database: TaskDatabase): string[] =>
  database.query<{ ID: string }>(`SELECT Row ->> 'ID' AS ID FROM Unreadable WHERE Row ->> '${lostMark}'`).map(({ ID }) => ID)

/** Those that the practice has brought back: whoever deletes one from now on means it. */
export function forgetFound(database: TaskDatabase): void {
  for (const { Name, Place, ID } of database.query(`SELECT Name, Place, Row ->> 'ID' AS ID FROM Unreadable WHERE Row ->> '${lostMark}'`)) {
    const table = tables.find(({ name }) => name === Name)
    // Of a head, some fields may still be missing.
    if (!table || heads.has(table) || !database.query(`SELECT 1 FROM ${table.name} WHERE UPPER(ID) = UPPER(?)`, [ID]).length) continue
    database.run(`UPDATE Unreadable SET Row = json_set(Row, '$.${lostMark}', json('false')) WHERE Name = ? AND Place = ?`, [Name, Place])
  }
}

/** What was recorded lies under their rows: without them, nobody would find it, and nothing would send it. */
const heads: ReadonlySet<Table> = new Set([Tasks, NewDeliveryNote, VetTechs, DeliveryNote])

const text = /"(?:[^"\\\p{Cc}]|\\(?:["\\/bfnrt]|u[\dA-Fa-f]{4}))*"/u.source
const plain = `${text}|-?(?:0|[1-9]\\d*)(?:\\.\\d+)?|true|false|null`
const parts = new RegExp(`"(?<name>\\w+)":(?<value>${plain})(?=[,}])|${text}(?=[,:}\\]])|(?<opens>[{[])|[}\\]]`, 'gu')

/** The plain fields of a damaged record that can still be read, wherever the wrong byte is. */
function readableIn({ Data }: StoredRow): Record<string, unknown> {
  const found: Record<string, unknown> = {}
  let depth = 0
  for (const { 0: part, groups: { name, value, opens } = {} } of String(Data).slice(1).matchAll(parts)) {
    if (name && value) {
      if (!depth && !(name in found)) found[name] = JSON.parse(value)
    } else if (opens) depth++
    else if (!part.startsWith('"')) depth = Math.max(0, depth - 1)
  }
  return found
}

/** Its columns know whose it is, and how far it is. */
const taskIn = (row: StoredRow): Record<string, unknown> => ({
  Brisvo: row.ID,
  ...readableIn(row),
  ID: Number(row.TaskID) || row.TaskID,
  UserID: row.TaskManagerID,
  ClientID: row.ClientID ?? '',
  ScheduledStartDate: row.Scheduled ?? '',
  Complete: row.Complete === 'true',
  SyncDate: row.SyncDate,
})

/** The columns with a row's JSON. The record can do without all but the first. */
export const jsonColumns = ['Data', 'Line', 'Copies', 'Edited', 'Withdrawn'] as const

function mendBeside(database: TaskDatabase, { name, columns }: Table): boolean {
  const damaged = jsonColumns.slice(1).filter((column) => columns.includes(column)).filter((column) => {
    // Nobody knows any more what was edited in a record that waits: it goes as it is.
    const edited = columns.includes('Dirty') ? `iif(Dirty = 'true', '${editsOf()}', NULL)` : `'${editsOf()}'`
    database.run(`UPDATE ${name} SET ${column} = ${column === 'Edited' ? edited : 'NULL'} WHERE NOT json_valid(${column})`)
    return database.query('SELECT 1 WHERE changes()').length > 0
  })
  return damaged.length > 0
}

/** Without these, users find no clients, and their prescriptions have no numbers. */
const identity = ['Version', 'BranchID', 'PracticeID', 'Username', 'FullName', 'OfficialVetID', 'UserType', 'PrescriptionPrefix', 'PrescriptionRev']

/** Only the log-in brings all of it. */
function identityIn(database: TaskDatabase, row: StoredRow): Record<string, unknown> {
  const [client] = database.query('SELECT PracticeID FROM Clients LIMIT 1')
  const known = Object.entries(readableIn(row)).filter(([name]) => identity.includes(name))
  return { PracticeID: client?.PracticeID, UserID: row.ID, ...Object.fromEntries(known) }
}

const forgetHerd = (database: TaskDatabase, client: string): void =>
  database.run("DELETE FROM GlobalInfo WHERE ID LIKE 'Animals ' || UPPER(?) || ' %'", [client])

/** The restored data are older than the last exchanges, of everybody who uses the device. */
export const backupRestored = (database: Database): void =>
  database.transaction(() => {
    forgetDownloads(database)
    // Who was logged in then may be somebody else than who restores it.
    database.run("UPDATE Users SET Active = 'false'")
  })

/** The next downloads bring everything: all, or those of some dates. */
export function forgetDownloads(database: TaskDatabase, dates?: readonly SyncDate[]): void {
  for (const { row, Data } of database.query<{ row: number; Data: string }>('SELECT rowid AS row, Data FROM UserSettings WHERE json_valid(Data)')) {
    const settings = JSON.parse(Data) as Record<string, unknown>
    for (const date of dates ?? Object.keys(settings).filter((name) => name.startsWith('LastGet'))) settings[date] = null
    database.run('UPDATE UserSettings SET Data = ? WHERE rowid = ?', [JSON.stringify(settings), row])
  }
  if (!dates) forgetHerd(database, '%')
}
