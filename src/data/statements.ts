import type { TextKey } from '@/core/texts'

/** What a column takes. Booleans are stored as the texts "true" and "false", a missing value as NULL. */
export type Value = string | number | boolean | null | undefined

export interface Statement {
  sql: string
  params: readonly Value[]
  /** A query that has to find something, or nothing of what it is written with counts. */
  isNeeded?: boolean
}

/** Statements that will be written together, or not at all. */
export class Batch {
  private statements: Statement[] = []

  add(statement: Statement): void {
    this.statements.push(statement)
  }

  get size(): number {
    return this.statements.length
  }

  /** Hands the statements over and starts afresh. */
  take(): Statement[] {
    const taken = this.statements
    this.statements = []
    return taken
  }
}

const closed = (): never => {
  throw new Error('The database is not open')
}

/** How the tables reach the database. The store sets it; the worker knows the tables, but not the store. */
export const connection = {
  read: closed as (sql: string, params: readonly Value[]) => Promise<Record<string, unknown>[]>,
  /** With the key of what the header shows meanwhile; an empty one shows nothing. */
  write: closed as (statements: readonly Statement[], text: TextKey | '') => Promise<void>,
}
