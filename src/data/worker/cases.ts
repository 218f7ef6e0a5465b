import type { WallTime } from '@/core/dates'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { withWords, type ToldCase } from '../caseBook'
import { SyndromicCases } from '../tables'
import type { Lists } from './changes'
import type { TaskDatabase } from './jobs'
import type { Way } from './recorded'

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

/** The cases of the case book travel as one record, under the day on which the first was begun. */
interface Book {
  EventDate?: WallTime
  AllCases: readonly Readonly<ToldCase & { ID: string; EventDate?: WallTime }>[]
}

const dated = ({ AllCases }: Book): Book => ({ EventDate: AllCases.map(({ EventDate = '' }) => EventDate).filter(Boolean).sort()[0] ?? '', AllCases })

/** Two devices may choose, measure or give the same. An animal of the herd may still lack its official number. */
const lists: Lists = {
  Animals: { keyOf: ({ UID }) => (sameId(String(UID), emptyGuid()) ? undefined : UID || undefined) },
  Diagnoses: { keyOf: ({ Name }) => Name },
  Products: { keyOf: ({ ProductId }) => ProductId, isWhole: true },
  Treatments: { keyOf: ({ ProductId }) => ProductId, isWhole: true },
  Parameters: { keyOf: ({ Name }) => Name, isWhole: true },
}

/** `rows`: one for each case. */
export const bookOf = (rows: Way): Way => ({
  read(database, key) {
    const AllCases = rows.read(database, key) as Book['AllCases']
    return AllCases.length ? dated({ AllCases }) : null
  },
  lists,
  settle: ({ AllCases }: Book) => dated({ AllCases: AllCases.map(withWords) }),
  // An older one says its day for all its cases.
  store: (database, key, { EventDate, AllCases }: Partial<Book>, now) =>
    rows.store(database, key, (AllCases ?? []).map((one) => ({ EventDate, ...one })) as never, now),
})
