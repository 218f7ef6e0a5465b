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
  Disposed_Feeds,
  Disposed_Medicines,
  FeedingSchedule,
  Feeds,
  Management_Groups,
  Medicines,
  Purchases,
  Static,
  tables,
  TaskManagers,
  Tasks,
  Unreadable,
  Users_Static,
  Vets,
  type Table,
} from '../tables'
import type { Database, StoredRow } from './database'
import type { TaskDatabase } from './jobs'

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

/**
 * Takes out the rows whose text a wrong byte has made unreadable: one of them would stop every search, download and start.
 * Gives the downloads that bring them back, or null when there are none. Looks only at the tables that a statement names, or
 * at all.
 */
export function dropUnreadable(database: TaskDatabase, sql?: string): SyncDate[] | null {
  const isAsked = ({ name, columns }: Table): boolean => columns.includes('Data') && (!sql || new RegExp(`\\b(FROM|JOIN|INTO|UPDATE) ${name}\\b`).test(sql))
  const damaged = tables.filter((table) => isAsked(table) && [dropFrom(database, table), mendBeside(database, table)].includes(true))
  const dates = [...new Set(damaged.flatMap((table) => sources.get(table) ?? []))]
  if (dates.length) forgetDownloads(database, dates)
  return damaged.length ? dates : null
}

function dropFrom(database: TaskDatabase, table: Table): boolean {
  const rows = database.query<StoredRow & { row: number }>(`SELECT rowid AS row, * FROM ${table.name} WHERE NOT json_valid(Data)`)
  for (const { row, ...values } of rows) {
    // For whoever looks into the file to see what happened, and what it was.
    const copy = Unreadable.insertion([table.name, row, JSON.stringify(values), localText()])
    database.run(copy.sql, copy.params)
    database.run(`DELETE FROM ${table.name} WHERE rowid = ?`, [row])
    if (table === Animals) forgetHerd(database, String(values.ClientID))
    // They come with the herds.
    if (table === Management_Groups) forgetHerd(database, '%')
    if (table === TaskManagers) keepIdentity(database, values)
  }
  return rows.length > 0
}

/** The columns with a row's JSON. The record can do without all but the first. */
export const jsonColumns = ['Data', 'Line', 'Copies', 'Edited'] as const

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

/** Only the log-in brings all of it: what can still be read goes on, wherever the wrong byte is. */
function keepIdentity(database: TaskDatabase, { ID, Data, DateModified }: StoredRow): void {
  const readable = identity.flatMap((name) => {
    const [, value] = new RegExp(`"${name}":("[^"\\\\\\p{Cc}]*"|\\d+)[,}]`, 'u').exec(String(Data)) ?? []
    return value ? [[name, JSON.parse(value) as unknown]] : []
  })
  const [client] = database.query('SELECT PracticeID FROM Clients LIMIT 1')
  const { sql, params } = TaskManagers.insertion([
    String(ID),
    JSON.stringify({ PracticeID: client?.PracticeID, UserID: ID, ...Object.fromEntries(readable) }),
    DateModified,
  ])
  database.run(sql, params)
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
