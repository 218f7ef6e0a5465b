import type { Value } from '../statements'
import type { SyncDate } from '../user/settings'
import { Absences, Alerts, Alerts_Data, Animals, AnimalSummaries, Branches, ClientData, Clients, Static, Tasks, Users_Static, Vets } from '../tables'
import type { Database } from './database'
import type { TaskDatabase } from './jobs'

const libraryDates = ['LastGetLibraryDate', 'LastGetBillingLibraryDate', 'LastGetMultiLanguageLibraryDate', 'LastGetMultiLanguageBillingLibraryDate'] as const

/** What the practice can send once more, with the downloads that bring it. */
const sources: readonly (readonly [table: string, dates: readonly SyncDate[]])[] = [
  [Clients.name, ['LastGetClientsDate']],
  [Animals.name, ['LastGetAnimalsDate']],
  [AnimalSummaries.name, ['LastGetAnimalsDate']],
  [ClientData.name, ['LastGetClientsDate']],
  // What was recorded lies in other tables under the task's key, and finds it again.
  [Tasks.name, ['LastGetTasksDate']],
  [Alerts.name, ['LastGetAlertsDate']],
  [Alerts_Data.name, ['LastGetAlertsDate']],
  [Absences.name, ['LastGetAbsencesDate']],
  [Branches.name, ['LastGetBranchDate']],
  [Vets.name, libraryDates],
  [Static.name, libraryDates],
  [Users_Static.name, libraryDates],
]

/**
 * Takes out the rows whose text a wrong byte has made unreadable: one of them would stop every search and download. Gives
 * the downloads that bring them back. Looks only at the tables that a statement names, or at all.
 */
export function dropUnreadable(database: TaskDatabase, sql?: string): SyncDate[] {
  const lost = sources.filter(([table]) => (!sql || new RegExp(`\\b(FROM|JOIN|INTO|UPDATE) ${table}\\b`).test(sql)) && dropFrom(database, table))
  const dates = [...new Set(lost.flatMap(([, ofTable]) => ofTable))]
  if (dates.length) forgetDownloads(database, dates)
  return dates
}

function dropFrom(database: TaskDatabase, table: string): boolean {
  const rows = database.query<{ row: Value; ClientID?: string }>(`SELECT rowid AS row, * FROM ${table} WHERE NOT json_valid(Data)`)
  for (const { row, ClientID } of rows) {
    database.run(`DELETE FROM ${table} WHERE rowid = ?`, [row])
    if (table === Animals.name) forgetHerd(database, String(ClientID))
  }
  return rows.length > 0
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
