import { emptyGuid, sameId, upper } from '@/core/ids'
import { DataEntryFormTypes } from '@/static/forms'

// What two sides have made of the same record since they last had it in common.

export type Json = Record<string, unknown>

export const isRecord = (value: unknown): value is Json => typeof value === 'object' && value !== null && !Array.isArray(value)

const saysNothing = (value: unknown): boolean =>
  value === undefined || value === null || value === '' || value === false || (Array.isArray(value) && !value.length)

export const isSame = (one: unknown, other: unknown): boolean => (saysNothing(one) && saysNothing(other)) || JSON.stringify(one) === JSON.stringify(other)

/** Field by field, and lists line by line: `line` tells these apart. Where both sides have changed the same, the one that the practice hears of last counts. */
export function changed(held: unknown, sent: unknown, base: unknown, line: string): unknown {
  if (isSame(sent, base)) return held
  if (isSame(held, base)) return sent
  if (Array.isArray(held) && Array.isArray(sent)) return changedLines(held, sent, Array.isArray(base) ? base : [], line)
  if (!isRecord(held) || !isRecord(sent)) return sent
  const before = isRecord(base) ? base : {}
  const fields = Object.keys({ ...held, ...sent }).map((name) => [name, changed(held[name], sent[name], before[name], line)] as const)
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined))
}

/** An animal of a case may lack its official number, a typed diagnosis has only its place, and a product is given to an animal once. */
function keyInCase({ UID, ManagementID, Symptoms, TxRoute, ProductId }: Json): unknown {
  if (TxRoute !== undefined) return ProductId
  const isKnown = !!UID && !sameId(String(UID), emptyGuid())
  return isKnown && (ManagementID ?? Symptoms) !== undefined ? UID : undefined
}

function changedLines(held: unknown[], sent: unknown[], base: unknown[], line: string): unknown[] {
  // Lists within a record go by their own IDs.
  const keyOf = (item: unknown): string => {
    const key = isRecord(item) ? (item.DataID ?? keyInCase(item) ?? item[line] ?? item.ID) : undefined
    return key === undefined || key === null ? JSON.stringify(item) : upper(String(key))
  }
  const byKey = (list: unknown[]): ReadonlyMap<string, unknown> => new Map(list.map((item) => [keyOf(item), item]))
  const [there, now, before] = [byKey(held), byKey(sent), byKey(base)]
  return [...new Set([...there.keys(), ...now.keys()])].map((key) => changedLine(there.get(key), now.get(key), before.get(key), line)).filter((item) =>
    item !== undefined
  )
}

function changedLine(held: unknown, sent: unknown, base: unknown, line: string): unknown {
  if (!isRecord(sent) || !isWhole(sent) || isSame(sent, base)) return changed(held, sent, base, line)
  return isRecord(held) && sent.DataEntryType === DataEntryFormTypes.LabSamples ? unitedList(held, sent, base, line) : sent
}

/** Whoever takes a sample adds it to the laboratory's list: one entry for all. */
function unitedList(held: Json, sent: Json, base: unknown, line: string): Json {
  const opened = (entry: Json): Json => ({ ...entry, Payload: JSON.parse(String(entry.Payload)) as unknown })
  const united = changed(opened(held), opened(sent), isRecord(base) ? opened(base) : undefined, line) as Json
  return { ...united, Payload: JSON.stringify(united.Payload) }
}

/** What was found or given at one time only changes as a whole: a dose tells nothing without its unit. The steps of a protocol are records of their own. */
const isWhole = (record: Json): boolean =>
  'Payload' in record || 'IsTreated' in record || 'TxRoute' in record || 'DNID' in record || ('DataID' in record && !('Steps' in record))
