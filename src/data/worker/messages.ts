import type { Failure } from '../failures'
import type { Value } from '../statements'
import type { Lost } from './unreadable'

export type Edition = 'vet' | 'farm'

/** Statements with each text sent once: a bulk write repeats the same one thousands of times. */
export interface PackedStatements {
  texts: string[]
  statements: [text: number, params: readonly Value[], isNeeded?: boolean][]
}

export interface OpenSettings {
  edition: Edition
  /** The server that a new database will belong to. */
  base: string
  /** The server of a database from before this was written down. */
  live: string
  /** Of the reference libraries that an old file holds. */
  culture: string
  /** Makes another window let go. */
  takeOver: boolean
}

export interface Request {
  id: number
  name: string
  args: unknown[]
}

export type Message =
  | { id: number; value: unknown }
  | { id: number; failure: Failure }
  /** Of a recovery or a copy, in per cent. */
  | { event: 'progress'; percent: number }
  /** Another window has the database now. */
  | { event: 'taken' }
  /** Rows couldn't be read, and are gone. */
  | { event: 'lost'; lost: Lost }

const bytesOf = (
  value: unknown,
): ArrayBuffer[] | null => (value instanceof ArrayBuffer ? [value] : value instanceof Uint8Array ? [value.buffer as ArrayBuffer] : null)

/**
 * The bytes among these values, in their lists and in the records there. They change hands: copying the tasks of a large
 * practice would hold up the screen for more than a second.
 */
export const bytesIn = (...values: unknown[]): ArrayBuffer[] => {
  const found = values.flat(2).flatMap((value) =>
    bytesOf(value) ?? (value instanceof Object ? Object.values(value).flatMap((inner) => bytesOf(inner) ?? []) : [])
  )
  // An answer may hold the same bytes twice, which the browser refuses.
  return [...new Set(found)]
}
