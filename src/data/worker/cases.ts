import type { WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { doseOf, withWords, type ToldCase } from '../caseBook'
import { SyndromicCases } from '../tables'
import { herdAnimals, isRecord, type Json, type Lines, type Lists } from './changes'
import type { TaskDatabase } from './jobs'
import type { Way } from './recorded'

/** A disease case travels as its name with its record beside it. */
export interface SentCase {
  ID: string
  Name: string
  Data: unknown
}

export const readCases = (database: TaskDatabase, key: string): SentCase[] =>
  database.query<SentCase & { Data: string }>('SELECT ID, Name, Data FROM SyndromicCases WHERE UPPER(TaskID) = ? AND Data IS NOT NULL ORDER BY rowid', [key])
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

/** What a device has only on its list, with nothing said of it, takes away nothing that another one has said. */
function unlessSaid(isSaid: (record: Json) => unknown): Lines['united'] {
  return (held, sent, base) => (isSaid(sent) || (isRecord(base) && isSaid(base)) ? undefined : held)
}

/** Two devices may choose, measure or give the same. */
const lists: Lists = {
  Animals: herdAnimals,
  Diagnoses: { keyOf: ({ Name }) => Name },
  Products: { keyOf: ({ ProductId }) => ProductId, isWhole: true, united: unlessSaid(({ Quantity }) => Quantity) },
  // Each animal has one for each product on the list. One that was taken back is `Confirmed`, too.
  Treatments: { keyOf: ({ ProductId }) => ProductId, isWhole: true, united: unlessSaid((one) => one.Confirmed || doseOf(one)) },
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
