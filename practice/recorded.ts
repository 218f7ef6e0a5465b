import { compare, pick } from '@/core/values'
import type { DeliveryNoteRecord, TaskRecord } from '@/data/contract/tasks'
import { upper } from '@/core/ids'
import { recorded as listed, recordingTimes, type RecordedRows } from '@/data/recorded'
import { changed, isRecord, isSame } from '@/data/worker/changes'
import { entriesIn, recordedKinds } from '@/data/worker/recorded'
import { unitedNote } from '@/data/worker/unitedNotes'
import { DataEntryFormTypes as types } from '@/static/forms'
import { withIDsOf } from './sameThing'

/** A visit as one device had it, with all that was recorded. */
export type Copy = Partial<TaskRecord>

export type Copies = Record<string, Copy | null>

// Several devices record on one visit. Each sends all that it has; what it has changed since the copy that it started from
// counts, and nothing else.

const slots = recordedKinds.map(({ slot }) => slot)

export const copyOf = (task: Copy): Copy => pick(task, ['Complete', ...slots])

export const isSameCopy = (one: Copy, other: Copy): boolean => slots.every((slot) => isSame(one[slot], other[slot]))

/** A finished visit's records are the practice's now: nobody's mobile data has to carry them back. */
export const withoutRecords = (
  task: TaskRecord,
): TaskRecord => (task.SyncDate ? { ...task, ...Object.fromEntries(slots.map((slot) => [slot, undefined])) } : task)

/** What the practice holds, with what a device has changed between `base` and the copy that it sends. Without a base all of that is new. */
export function unite(held: Copy, theirs: Copy, before: Copy = {}): Copy {
  const [sent, base] = withIDsOf(held, theirs, before)
  const kinds = recordedKinds.filter(({ slot }) => slot !== 'DeliveryNotes')
  const united: Copy = Object.fromEntries(kinds.map(({ slot, lists, settle }) => {
    const left = sent[slot] ?? (isSame(held[slot], base[slot]) ? sent[slot] : emptied(base[slot]))
    // What others have emptied stays empty, though this device still has it.
    const there = held[slot] ?? (isSame(left, base[slot]) ? undefined : emptied(base[slot]))
    const found = changed(there, left, base[slot], lists, slot) ?? (isSame(sent[slot], null) ? sent[slot] : undefined)
    const ordered = inOrder(found, [held[slot], sent[slot]], (listed as Readonly<Record<string, RecordedRows>>)[slot]!.dated)
    return [slot, ordered && settle ? settle(ordered as never) : ordered]
  }))
  return { ...united, DeliveryNotes: uniteNotes(held, sent, base, united) ?? sent.DeliveryNotes }
}

const idOf = (record: unknown): string => (isRecord(record) ? upper(String(record.DataID ?? record.ID)) : '')

/**
 * What was recorded last counts, and devices tell that by the order: a correction brings a later time, and no other place. So what comes from
 * another device goes where it belongs.
 */
function inOrder(found: unknown, lists: readonly unknown[], dated = 'DateTimeStamp'): unknown {
  if (isRecord(found)) {
    const within = (name: string): unknown[] => lists.map((one) => isRecord(one) && one[name])
    return Object.fromEntries(Object.entries(found).map(([name, value]) => [name, Array.isArray(value) ? inOrder(value, within(name), dated) : value]))
  }
  if (!Array.isArray(found)) return found
  const times = new Map(
    lists.toReversed().flatMap((list) => {
      const own = Array.isArray(list) ? (list as unknown[]).filter(isRecord) : []
      const recorded = recordingTimes(own.map((record) => String(record[dated] ?? '')))
      return own.map((record, index) => [idOf(record), recorded[index]!] as const)
    }),
  )
  const ordered = found.toSorted((one, other) => compare(times.get(idOf(one)) ?? '', times.get(idOf(other)) ?? ''))
  const heard = found.filter(isAnswer).values()
  return ordered.map((record) => (isAnswer(record) ? heard.next().value : record) as unknown)
}

/** What was said of planned treatments. Of two answers, the one that the practice has heard of last counts: they keep their order. */
const isAnswer = (record: unknown): boolean => isRecord(record) && [types.TreatmentTracker, types.UdderFarm_Task].some((type) => type === record.DataEntryType)

/** Once the last record of a kind was deleted, nothing is left of it. What others have added meanwhile stays. */
const emptied = (before: unknown): unknown =>
  isRecord(before) ? Object.fromEntries(Object.entries(before).map(([name, value]) => [name, Array.isArray(value) ? [] : emptied(value)])) : before

/**
 * What a device sends, with the records that it could no longer read: it hasn't deleted them. Of one that holds others, a field that is
 * missing was lost, too.
 */
export function withLost(sent: Copy, base: Copy, lost: readonly string[]): Copy {
  if (!lost.length) return sent
  const all = upper(JSON.stringify(base))
  const own = lost.map(upper).filter((id) => all.includes(id))
  const isLost = (value: unknown): boolean => {
    const text = upper(JSON.stringify(value ?? ''))
    return own.some((id) => text.includes(id))
  }
  const mended = (now: unknown, before: unknown): unknown => {
    if (!isLost(before)) return now
    if (Array.isArray(now) && Array.isArray(before)) {
      const known = new Map(before.map((record) => [idOf(record), record]))
      const there = new Set(now.map(idOf))
      return [...now.map((record) => mended(record, known.get(idOf(record)))), ...before.filter((record) => !there.has(idOf(record)) && isLost(idOf(record)))]
    }
    if (!isRecord(before)) return now
    return Object.fromEntries(
      Object.entries({ ...before, ...((now ?? emptied(before)) as object) }).map(([name, value]) => [name, mended(value, before[name])]),
    )
  }
  const found: Copy = Object.fromEntries(slots.map((slot) => [slot, mended(sent[slot], base[slot])]))
  return { ...sent, ...found, ...(found.DeliveryNotes && { DeliveryNotes: { ...base.DeliveryNotes, ...found.DeliveryNotes } }) }
}

/** Records that are new or other than before, by their IDs. */
export const changedEntries = (before: Copy, after: Copy): string[] => {
  const known = new Set(entriesOf(before).map((entry) => JSON.stringify(entry)))
  return entriesOf(after).filter((entry) => !known.has(JSON.stringify(entry))).map(({ ID }) => upper(ID))
}

const entriesOf = ({ DataEntries }: Copy): { ID: string }[] => (DataEntries ?? []) as { ID: string }[]

// ---------------------------------------------------------------- delivery notes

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
function uniteNotes(held: Copy, sent: Copy, before: Copy, united: Copy): DeliveryNoteRecord | null | undefined {
  const [there, now] = [held.DeliveryNotes, sent.DeliveryNotes]
  if (!there || !now) return changed(there, now, before.DeliveryNotes) as DeliveryNoteRecord | null
  if (isSameCopy(sent, before)) return there
  if (isSameCopy(held, before) || (isDiscarded(held) && now.IsFinalised)) return now
  // What was discarded with an earlier copy counts again from now on.
  const base = isDiscarded(before) && now.IsFinalised ? undefined : before.DeliveryNotes
  const isWithdrawn = isDiscarded(sent) && there.IsFinalised
  if (isWithdrawn && !base?.IsFinalised) return there
  return unitedNote([there, isWithdrawn && base ? withdrawn(base, there) : now, base], [entriesIn(held), entriesIn(sent), entriesIn(before), entriesIn(united)])
}
