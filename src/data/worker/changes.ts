import { emptyGuid, sameId, upper } from '@/core/ids'

// What two sides have made of the same record since they last had it in common.

export type Json = Record<string, unknown>

export const isRecord = (value: unknown): value is Json => typeof value === 'object' && value !== null && !Array.isArray(value)

const saysNothing = (value: unknown): boolean =>
  value === undefined || value === null || value === '' || value === false || (Array.isArray(value) && !value.length)

export const isSame = (one: unknown, other: unknown): boolean => (saysNothing(one) && saysNothing(other)) || JSON.stringify(one) === JSON.stringify(other)

/** What is special about the records of a list. Others go by their own IDs. */
export interface Lines {
  /** What tells them apart; undefined for one that has only its ID. */
  keyOf?: (record: Json) => unknown
  /** Whether one changes as a whole: a dose tells nothing without its unit. Without a word, what has a `DataID` does. */
  isWhole?: boolean
  /** One of which both sides have changed a part, where only its kind knows its parts. */
  united?: (held: Json, sent: Json, base: unknown) => Json | undefined
}

/** By the names of the lists, wherever within a record they lie. */
export type Lists = Readonly<Partial<Record<string, Lines>>>

/** An animal of the herd may still lack its official number. */
export const herdAnimals: Lines = { keyOf: ({ UID }) => (sameId(String(UID), emptyGuid()) ? undefined : UID || undefined) }

/** Field by field, and lists line by line. Where both sides have changed the same, the one that the practice hears of last counts. */
export function changed(held: unknown, sent: unknown, base: unknown, lists: Lists = {}, list = ''): unknown {
  if (isSame(sent, base)) return held
  if (isSame(held, base)) return sent
  if (Array.isArray(held) && Array.isArray(sent)) return changedLines(held, sent, Array.isArray(base) ? base : [], lists, lists[list])
  if (!isRecord(held) || !isRecord(sent)) return sent
  const before = isRecord(base) ? base : {}
  const fields = Object.keys({ ...held, ...sent }).map((name) => [name, changed(held[name], sent[name], before[name], lists, name)] as const)
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined))
}

function changedLines(held: unknown[], sent: unknown[], base: unknown[], lists: Lists, lines: Lines = {}): unknown[] {
  const keyOf = (item: unknown): string => {
    const key = isRecord(item) ? (lines.keyOf?.(item) ?? item.DataID ?? item.ID) : undefined
    return key === undefined || key === null ? JSON.stringify(item) : upper(String(key))
  }
  const byKey = (list: unknown[]): ReadonlyMap<string, unknown> => new Map(list.map((item) => [keyOf(item), item]))
  const [there, now, before] = [byKey(held), byKey(sent), byKey(base)]
  return [...new Set([...there.keys(), ...now.keys()])].map((key) => changedLine(there.get(key), now.get(key), before.get(key), lists, lines))
    .filter((item) => item !== undefined)
}

function changedLine(held: unknown, sent: unknown, base: unknown, lists: Lists, { isWhole, united }: Lines): unknown {
  if (!isRecord(sent) || !(isWhole ?? 'DataID' in sent) || isSame(sent, base)) return changed(held, sent, base, lists)
  return (isRecord(held) && united?.(held, sent, base)) || sent
}
