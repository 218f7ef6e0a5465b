import sqlite3InitModule, {
  type Database as Connection,
  type PreparedStatement,
  type SAHPoolUtil,
  type SqlValue,
  type Sqlite3Static,
} from '@sqlite.org/sqlite-wasm'
import { mergeRecord, type Edits } from '@/core/edits'
import { StoreFailure } from '../failures'
import type { Statement, Value } from '../statements'

export type StoredRow = Record<string, string | number | null>

/** The engine calls every refused write an "I/O error". Why the browser refused it goes only to the engine's log. */
export const refusal = { isFull: false }

function log(...parts: unknown[]): void {
  if (parts.some(isQuota)) refusal.isFull = true
  console.error(...parts)
}

export const isQuota = (failure: unknown): boolean => failure instanceof DOMException && failure.name === 'QuotaExceededError'

let engine: Promise<Sqlite3Static> | undefined

export function loadEngine(): Promise<Sqlite3Static> {
  Object.assign(globalThis, { sqlite3ApiConfig: { error: log } })
  return (engine ??= sqlite3InitModule())
}

/** An open database file. Everything here is synchronous: whoever calls has the database to himself until he returns. */
export class Database {
  private prepared = new Map<string, PreparedStatement>()

  constructor(readonly connection: Connection) {
    connection.createFunction('merge_record', mergeTexts, { deterministic: true })
  }

  static open(pool: SAHPoolUtil, path: string): Database {
    const connection = new pool.OpfsSAHPoolDb(path)
    try {
      // Without shared memory the log needs the exclusive mode, and any other statement before it fails.
      connection.exec('PRAGMA locking_mode = exclusive')
      connection.exec('PRAGMA journal_mode = wal; PRAGMA synchronous = full; PRAGMA journal_size_limit = 16000000')
      // Enforced references would delete a task's records whenever the task is written anew.
      connection.exec('PRAGMA foreign_keys = off; PRAGMA temp_store = memory; PRAGMA cache_size = -16000')
      return new Database(connection)
    } catch (failure) {
      connection.close()
      throw failure
    }
  }

  query<Row = StoredRow>(sql: string, params: readonly Value[] = []): Row[] {
    const statement = this.prepare(sql, params)
    try {
      if (!statement.step()) return []
      const names = statement.getColumnNames()
      const rows: Row[] = []
      do {
        const row: Record<string, unknown> = {}
        for (let index = 0; index < names.length; index++) row[names[index]!] = statement.get(index)
        rows.push(row as Row)
      } while (statement.step())
      return rows
    } finally {
      statement.reset(true)
    }
  }

  /** Bytes are stored as they are; `CAST(? AS TEXT)` makes a text of them that nobody had to decode. */
  run(sql: string, params: readonly (Value | Uint8Array)[] = []): void {
    const statement = this.prepare(sql, params)
    try {
      while (statement.step());
    } finally {
      statement.reset(true)
    }
  }

  /** All or nothing; on disk when it returns. */
  transaction<T>(work: () => T): T {
    this.connection.exec('BEGIN IMMEDIATE')
    try {
      const result = work()
      this.connection.exec('COMMIT')
      return result
    } catch (failure) {
      // Some failures, a full disk among them, have ended the transaction already.
      if (!this.connection.pointer) throw failure
      try {
        this.connection.exec('ROLLBACK')
      } catch {}
      throw failure
    }
  }

  /**
   * The same without waiting for the disk, in half the time. A crash may take back the newest of these, in their order;
   * every `transaction` after them brings them to disk too.
   */
  lazily<T>(work: () => T): T {
    this.connection.exec('PRAGMA synchronous = normal')
    try {
      return this.transaction(work)
    } finally {
      if (this.connection.pointer) this.connection.exec('PRAGMA synchronous = full')
    }
  }

  write(statements: Iterable<Statement>): void {
    this.transaction(() => {
      for (const { sql, params, isNeeded } of statements) {
        if (!isNeeded) this.run(sql, params)
        else if (!this.query(sql, params).length) throw new StoreFailure('outdated', `Not there any more: ${params.join(', ')}`)
      }
    })
  }

  /**
   * Throws when the file is damaged. A check that can't even run means damage too. The quick one goes through all
   * pages but doesn't compare each row with its indexes, which takes twice the time.
   */
  check(check: 'quick_check' | 'integrity_check'): void {
    let answer: string
    try {
      answer = String(this.query(`PRAGMA ${check}(1)`)[0]?.[check])
    } catch (failure) {
      answer = String(failure)
    }
    if (answer !== 'ok') throw new StoreFailure('damaged', answer)
  }

  /** Moves what the log holds into the file, so that the file alone is the database. */
  checkpoint(): void {
    this.connection.exec('PRAGMA wal_checkpoint(truncate)')
  }

  close(): void {
    for (const statement of this.prepared.values()) statement.finalize()
    this.prepared.clear()
    this.connection.close()
  }

  private prepare(sql: string, params: readonly (Value | Uint8Array)[]): PreparedStatement {
    const known = this.prepared.get(sql)
    if (!known && this.prepared.size >= 100) this.forgetOldest()
    const statement = known ?? this.connection.prepare(sql)
    if (!known) this.prepared.set(sql, statement)
    if (params.length) statement.bind(params.map(toStored))
    return statement
  }

  private forgetOldest(): void {
    const [sql, statement] = this.prepared.entries().next().value!
    statement.finalize()
    this.prepared.delete(sql)
  }
}

/** For statements that save some parts of a record: `merge_record(own, theirs, edits)`. */
const mergeTexts = (_: number, own: SqlValue, theirs: SqlValue, edits: SqlValue): string =>
  JSON.stringify(mergeRecord(JSON.parse(String(own)) as object, JSON.parse(String(theirs)) as object, JSON.parse(String(edits)) as Edits))

const toStored = (value: Value | Uint8Array): string | number | Uint8Array | null => (typeof value === 'boolean' ? String(value) : (value ?? null))
