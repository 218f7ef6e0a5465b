/** A new random ID in lower case. Keys are stored and compared in upper case. */
export const newGuid = (): string => crypto.randomUUID()

/** Stands for no animal, or not set. */
export const emptyGuid = (): string => '00000000-0000-0000-0000-000000000000'

export const sameId = (one: string | null | undefined, other: string | null | undefined): boolean => upper(one) === upper(other)

/** A practice may send a number where we keep a text. */
export const upper = (id: string | null | undefined): string => String(id ?? '').toUpperCase()

/** The key of an ID in a record of records: it may have been written in other letters. */
export const keyIn = (record: object, id: string): string => [id, upper(id), id.toLowerCase()].find((key) => Object.hasOwn(record, key)) ?? id

export const splitByPair = (text: string): string[] => text.match(/../g) ?? []

/** A text that sorts as the practice's database sorts its IDs: last group first, the first three byte by byte from the back. */
export function convertGuidToSqlServerOrderable(guid: string): string {
  const pairs = splitByPair(upper(guid).replaceAll('-', ''))
  return [10, 11, 12, 13, 14, 15, 8, 9, 7, 6, 5, 4, 3, 2, 1, 0].map((index) => pairs[index]).join('')
}
