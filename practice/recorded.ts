import type { DeliveryNoteRecord, NoteLine, TaskRecord } from '@/data/contract/tasks'
import { upper } from '@/core/ids'
import { rounded } from '@/core/values'
import { recordedKinds } from '@/data/worker/recorded'

/** A visit as one device had it, with all that was recorded. */
export type Copy = Partial<TaskRecord>

export type Copies = Record<string, Copy | null>

// Several devices record on one visit. Each sends all that it has; what it has changed since the copy that it started from
// counts, and nothing else.

const slots = recordedKinds.map(({ slot }) => slot)

export const copyOf = (task: Copy): Copy => Object.fromEntries(['Complete', ...slots].map((name) => [name, task[name]]))

export const isSameCopy = (one: Copy, other: Copy): boolean => slots.every((slot) => isSame(one[slot], other[slot]))

/** A finished visit's records are the practice's now: nobody's mobile data has to carry them back. */
export const withoutRecords = (task: TaskRecord): TaskRecord => (task.SyncDate ? { ...task, ...Object.fromEntries(slots.map((slot) => [slot, undefined])) } : task)

/** What the practice holds, with what a device has changed between `base` and the copy that it sends. Without a base all of that is new. */
export const unite = (held: Copy, sent: Copy, base: Copy = {}): Copy =>
  Object.fromEntries(recordedKinds.map(({ slot, line }) => [slot, (slot === 'DeliveryNotes' ? uniteNotes(held, sent, base) : changed(held[slot], sent[slot], base[slot], line)) ?? sent[slot]]))

/** Records that are new or other than before, by their IDs. */
export const changedEntries = (before: Copy, after: Copy): string[] => {
  const known = new Set(entriesOf(before).map((entry) => JSON.stringify(entry)))
  return entriesOf(after).filter((entry) => !known.has(JSON.stringify(entry))).map(({ ID }) => upper(ID))
}

const entriesOf = ({ DataEntries }: Copy): { ID: string }[] => (DataEntries ?? []) as { ID: string }[]

type Json = Record<string, unknown>

const isRecord = (value: unknown): value is Json => typeof value === 'object' && value !== null && !Array.isArray(value)

const saysNothing = (value: unknown): boolean => value === undefined || value === null || value === '' || value === false || (Array.isArray(value) && !value.length)

const isSame = (one: unknown, other: unknown): boolean => (saysNothing(one) && saysNothing(other)) || JSON.stringify(one) === JSON.stringify(other)

/** Field by field, and lists line by line. Where two devices have changed the same, the one that the practice hears of last counts. */
function changed(held: unknown, sent: unknown, base: unknown, line: string): unknown {
  if (isSame(sent, base)) return held
  if (isSame(held, base)) return sent
  if (Array.isArray(held) && Array.isArray(sent)) return changedLines(held, sent, Array.isArray(base) ? base : [], line)
  if (!isRecord(held) || !isRecord(sent)) return sent
  const before = isRecord(base) ? base : {}
  const fields = Object.keys({ ...held, ...sent }).map((name) => [name, (added.has(name) ? addedUp : changed)(held[name], sent[name], before[name], line)] as const)
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined))
}

function changedLines(held: unknown[], sent: unknown[], base: unknown[], line: string): unknown[] {
  const keyOf = (item: unknown): string => (isRecord(item) ? upper(String(item[line])) : JSON.stringify(item))
  const byKey = (list: unknown[]): ReadonlyMap<string, unknown> => new Map(list.map((item) => [keyOf(item), item]))
  const [there, now, before] = [byKey(held), byKey(sent), byKey(base)]
  return [...new Set([...there.keys(), ...now.keys()])].map((key) => changedLine(there.get(key), now.get(key), before.get(key), line)).filter((item) => item !== undefined)
}

/** An entry's payload tells of its animal too: it only changes as a whole. */
const changedLine = (held: unknown, sent: unknown, base: unknown, line: string): unknown =>
  isRecord(sent) && 'Payload' in sent && !isSame(sent, base) ? sent : changed(held, sent, base, line)

// ---------------------------------------------------------------- delivery notes

/** How much was done in all, to which each device adds. */
const added: ReadonlySet<string> = new Set(['Quantity', 'AutoQuantity', '_Quantity', '_AutoQuantity'])

const total = (held: unknown, sent: unknown, base: unknown): number => rounded(Math.max(0, (Number(held) || 0) + (Number(sent) || 0) - (Number(base) || 0)))

const addedUp = (held: unknown, sent: unknown, base: unknown, line: string): unknown => (isSame(sent, base) || isSame(held, base) ? changed(held, sent, base, line) : total(held, sent, base))

const isDiscarded = ({ Complete, DeliveryNotes }: Copy): boolean => !!Complete && !!DeliveryNotes && !DeliveryNotes.IsFinalised

/** A note that the device has discarded since: without its lines, but for those on which others have gone on. */
function withdrawn(note: DeliveryNoteRecord, held: DeliveryNoteRecord): DeliveryNoteRecord {
  const lists = (['Products', 'Services', 'ClinicalNotes'] as const).map((name) => {
    const untouched = new Set(held[name].map((line) => JSON.stringify(line)))
    return [name, note[name].filter((line) => !untouched.has(JSON.stringify(line)))]
  })
  return { ...note, ...Object.fromEntries(lists) }
}

/** Nothing is charged of a note that was discarded, unless they all were. */
function uniteNotes(held: Copy, sent: Copy, before: Copy): DeliveryNoteRecord | null | undefined {
  const [there, now] = [held.DeliveryNotes, sent.DeliveryNotes]
  // What was discarded with an earlier copy counts again from now on.
  const base = isDiscarded(before) && now?.IsFinalised ? undefined : before.DeliveryNotes
  if (!there || !now || isSame(now, base) || isSame(there, base)) return changed(there, now, base, 'ID') as DeliveryNoteRecord | null
  if (isDiscarded(held) && now.IsFinalised) return now
  const isWithdrawn = isDiscarded(sent) && there.IsFinalised
  if (isWithdrawn && !base?.IsFinalised) return there
  const counted = isWithdrawn && base ? withdrawn(base, there) : now
  return withTotals(changed(there, counted, base, 'ID') as DeliveryNoteRecord, there, counted, base)
}

const groupQuantities = ['GroupDeliveredQuantity', 'AutoFullPackGroupDeliveredQuantity'].flatMap((name) => [name, `_${name}`])
const texts = ['ClientNotes', 'PracticeNotes']

/** Each line names what is charged for its whole group: now for that of all devices. Nobody's text takes the place of another's. */
function withTotals(note: DeliveryNoteRecord, ...[held, sent, base]: (DeliveryNoteRecord | null | undefined)[]): DeliveryNoteRecord {
  const groupOf = (from: DeliveryNoteRecord | null | undefined, { GroupKey }: NoteLine): NoteLine | undefined => from?.Products.find((line) => line.GroupKey === GroupKey)
  const withGroup = (line: NoteLine): NoteLine => {
    const groups = [held, sent, base].map((from) => groupOf(from, line))
    if (!line.GroupKey || groups.filter(Boolean).length < 2) return line
    return { ...line, ...Object.fromEntries(groupQuantities.filter((name) => name in line).map((name) => [name, total(...(groups.map((group) => group?.[name]) as [unknown, unknown, unknown]))])) }
  }
  const joined = texts.filter((name) => note[name]).map((name) => [name, joinedText(...[held, sent, base].map((from) => String(from?.[name] ?? '')) as [string, string, string])])
  return { ...note, ...Object.fromEntries(joined), Products: note.Products.map(withGroup) }
}

function joinedText(held: string, sent: string, base: string): string {
  if (sent === base || held.includes(sent)) return held
  return base && held.includes(base) ? held.replace(base, () => sent) : held + sent
}
