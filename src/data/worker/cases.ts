import { upper } from '@/core/ids'
import { SyndromicCases } from '../tables'
import type { TaskDatabase } from './jobs'

/** A disease case travels as its name with its record beside it. */
export interface SentCase {
  ID: string
  Name: string
  Data: unknown
}

export const readCases = (database: TaskDatabase, key: string): SentCase[] =>
  database.query<SentCase & { Data: string }>('SELECT ID, Name, Data FROM SyndromicCases WHERE UPPER(TaskID) = ? AND json_valid(Data) ORDER BY rowid', [key])
    .map(({ ID, Name, Data }) => ({ ID, Name, Data: JSON.parse(Data) as unknown }))

export function storeCases(database: TaskDatabase, key: string, cases: readonly SentCase[], now: string): void {
  for (const { ID, Name, Data } of cases) {
    const { sql, params } = SyndromicCases.insertion([key, upper(ID), Name, typeof Data === 'string' ? Data : JSON.stringify(Data), now])
    database.run(sql, params)
  }
}
