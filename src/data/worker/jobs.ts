import { StoreFailure } from '../failures'
import { tables } from '../tables'
import { cleanAlerts, mergeAlerts } from './alerts'
import { mergeAnimals } from './animals'
import { mergeClients } from './clients'
import { join, takeApart } from './cut'
import type { Database, StoredRow } from './database'
import { mergeFarmLists } from './farm'
import { storeLibraries } from './libraries'
import { rewrites } from './rewrites'
import { rewriteMark } from './schema'
import { dropUnreadable, type Lost } from './unreadable'
import { unsentVisits, visitsTaken } from './unsent'
import { cleanTasks, mergeTasks, restoreTask } from './visits'
import { encodeTasks, nameCopies } from './wholeTask'

/** What a task may do with the database. Each slice is one transaction. */
export type TaskDatabase = Pick<Database, 'query' | 'run'>

/**
 * Work that would hold up the screen: parsing and merging. A task is a generator: each `yield` ends a slice, writes it
 * and lets waiting reads and saves in. A task that fails loses its present slice and keeps those before.
 * Keep a slice under 50 ms, and read anew after a `yield` what others may have changed.
 */
export type Task = (database: TaskDatabase, ...args: never[]) => Generator<void, unknown>

const slice = 100

/** Fills the columns that a table has gained. The mark goes with the last rows, so that a start after a crash goes on. */
function* rewriteRows(database: TaskDatabase): Generator<void, number> {
  let count = 0
  for (const [table, rewrite] of Object.entries(rewrites)) {
    const [mark] = database.query<{ Value: string }>('SELECT Value FROM GlobalInfo WHERE ID = ?', [rewriteMark(table)])
    if (!mark) continue
    let last = Number(mark.Value)
    for (;;) {
      const rows = database.query<StoredRow & { row: number }>(`SELECT rowid AS row, * FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT ${slice}`, [last])
      if (!rows.length) break
      for (const row of rows) {
        const values = rewrite(JSON.parse(String(row.Data)), row)
        // In place: a row that is written anew would become the newest of its list.
        database.run(`UPDATE ${table} SET ${Object.keys(values).map((column) => `${column} = ?`).join(', ')} WHERE rowid = ?`, [
          ...Object.values(values),
          row.row,
        ])
        last = row.row
      }
      database.run('UPDATE GlobalInfo SET Value = ? WHERE ID = ?', [last, rewriteMark(table)])
      count += rows.length
      yield
    }
    database.run('DELETE FROM GlobalInfo WHERE ID = ?', [rewriteMark(table)])
  }
  return count
}

/**
 * Compares every row with its indexes, and looks whether it can be read, for which there is no time at the start. Gives what
 * was lost.
 */
function* checkTables(database: TaskDatabase): Generator<void, Lost | null> {
  for (const { name } of tables) {
    const answer = database.query(`PRAGMA integrity_check(${name})`)[0]?.integrity_check
    if (answer !== 'ok') throw new StoreFailure('damaged', String(answer))
    yield
  }
  return dropUnreadable(database)
}

/** For answers that would hold up the screen, in the pieces in which they arrived. Needs no database. */
function* takeAnswerApart(_database: TaskDatabase, answer: readonly Uint8Array[], names: readonly string[]): Generator<void, ReturnType<typeof takeApart>> {
  return takeApart(join(answer), names)
}

/** Every task under the name by which `work` starts it. */
export const tasks = {
  rewriteRows,
  checkTables,
  mergeClients,
  mergeAnimals,
  mergeFarmLists,
  mergeAlerts,
  cleanAlerts,
  mergeTasks,
  cleanTasks,
  restoreTask,
  encodeTasks,
  nameCopies,
  unsentVisits,
  visitsTaken,
  storeLibraries,
  takeAnswerApart,
} satisfies Record<string, Task>

export type WorkerTasks = typeof tasks
