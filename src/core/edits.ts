import { upper } from './ids'

/**
 * What was edited here since the practice last had a record: each part with the ID of the save that changed it last.
 * A part is a field, "Phone", a field of a record inside, "Address.Line1", or of one in a list, which its ID finds:
 * "Holdings.<ID>.Name". In a list of IDs each is a part, "animals.<ID>", and so is each rule that names an animal,
 * and each named set of rules. The empty part is the record itself.
 */
export type Edits = Readonly<Record<string, string>>

/** The parts in which two versions of a record differ. */
export function changedParts(before: unknown, after: unknown, part = ''): string[] {
  const [old, now] = [insideOf(before), insideOf(after)]
  if (!old || !now) return isSame(before, after) ? [] : [part]
  return union(old, now).flatMap((name) => {
    const inner = join(part, name)
    return old.has(name) && now.has(name) ? changedParts(old.get(name), now.get(name), inner) : isSame(old.get(name), now.get(name)) ? [] : [inner]
  })
}

/** The practice's record with what was edited here. While something is, the stamps are the device's own, if it has any: a quiet edit brings none. */
export function mergeRecord<T extends object>(own: T, theirs: T, edits: Edits): T {
  const parts = Object.keys(edits)
  const stamps = ['DateModified', 'Dirty'].filter((name) => name in own)
  return parts.length ? (mergePart(own, theirs, new Set([...parts, ...stamps]), '') as T) : theirs
}

function mergePart(own: unknown, theirs: unknown, edited: ReadonlySet<string>, part: string): unknown {
  if (edited.has(part)) return own
  const mine = insideOf(own)
  if (!mine) return theirs
  const within = new Set([...edited].filter((one) => one.startsWith(part && `${part}.`)))
  if (!within.size) return theirs
  const others = insideOf(theirs)
  // What was edited here is kept, though it is gone at the practice.
  if (!others) return own
  const merged = union(mine, others).map((name) => [name, mergePart(mine.get(name), others.get(name), within, join(part, name))] as const)
  const kept = merged.filter(([, value]) => value !== undefined)
  return Array.isArray(own) ? kept.map(([, value]) => value) : Object.fromEntries(kept)
}

type Inside = ReadonlyMap<string, unknown>

const guid = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i

/** An ID in a list of IDs is its own. A rule goes by the animal that was chosen for it, a set of rules by its name. */
const idOf = (item: unknown): string => {
  if (typeof item === 'string') return guid.test(item) ? upper(item) : ''
  const { ID, value, name } = (item ?? {}) as { ID?: string | number; value?: { data?: string } | null; name?: string }
  return upper(String(ID ?? value?.data ?? name ?? ''))
}

/** The fields of a record, or what a list holds by its IDs. Null for everything that only changes as a whole. */
function insideOf(value: unknown): Inside | null {
  if (!value || typeof value !== 'object') return null
  if (!Array.isArray(value)) return new Map(Object.entries(value))
  const byID = new Map(value.map((item: unknown) => [idOf(item), item]))
  return byID.size === value.length && !byID.has('') ? byID : null
}

const union = (one: Inside, other: Inside): string[] => [...new Set([...one.keys(), ...other.keys()])]

const join = (part: string, name: string): string => (part ? `${part}.${name}` : name)

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)
