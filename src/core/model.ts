import { computed, isRef, reactive, toRaw, watch } from 'vue'
import { changedParts, mergeRecord } from './edits'

/**
 * A record whose fields screens can bind to. Fields are plain properties; worked-out values are `readonly` and
 * made by `derived`. Both are written to JSON in the order in which they stand.
 * Keep one in `shallowRef`, and send its JSON: a copy made by the browser loses its worked-out values.
 * Rows that only lie in a lookup, such as a herd's animals, stay plain data.
 */
export abstract class Model {
  constructor() {
    return reactive(this) as this
  }
}

/** A worked-out value: computed when first read, kept until a field that it read changes. */
export const derived = <T>(work: () => T): T => computed(work) as unknown as T

/** For JSON.stringify: leaves out the named fields, at every depth. */
export function dropNames(names: readonly string[]): (key: string, value: unknown) => unknown {
  const dropped = new Set(names)
  return (key, value) => (dropped.has(key) ? undefined : value)
}

/** What a record stores and a user may edit: all but the worked-out values. */
const isField = (record: object, key: string): boolean => Object.hasOwn(record, key) && !isRef((toRaw(record) as Record<string, unknown>)[key])

/**
 * What somebody has entered, as JSON to compare. Worked-out values may change by themselves, when their sources do. A typed text that
 * is no number counts: JSON alone has null for it, as for nothing.
 */
export const enteredIn = (typed: unknown): string =>
  JSON.stringify(typed, function(this: object, key, value: unknown) {
    if (isRef((toRaw(this) as Record<string, unknown>)[key])) return undefined
    return Number.isNaN(value) ? 'NaN' : value
  })

/**
 * Gives a new record the stored values of its fields. Where nothing is stored, or null, the field keeps its default.
 * Worked-out values lie in stored data too; they are worked out anew.
 */
export function load<T extends object>(record: T, data: object | null | undefined): T {
  for (const [key, value] of Object.entries(data ?? {})) {
    if (value !== null && value !== undefined && isField(record, key)) record[key as keyof T] = value as T[keyof T]
  }
  return record
}

/**
 * Edits that only count once they are committed: dialogs bind to `pending`, everybody else reads the record.
 * With fields, `pending` holds these alone. Without, it is a record of its own, whose worked-out values follow the edits.
 * Records among the fields are copied too; their constructors take stored data.
 */
export class Draft<T extends object, K extends keyof T = keyof T> {
  readonly pending: Pick<T, K>
  private readonly fields: readonly K[]
  /** What the fields held when the edit began, as JSON. */
  private before = new Map<K, string>()

  constructor(
    private readonly record: T,
    fields?: readonly K[],
  ) {
    this.fields = fields ?? (Object.keys(record).filter((key) => isField(record, key)) as K[])
    this.pending = reactive(fields ? {} : copyOf(record)) as Pick<T, K>
    this.cancel()
  }

  /** Drops the edits, and takes the record's present values when a dialog opens. */
  cancel(): void {
    for (const field of this.fields) {
      this.pending[field] = copyOf(this.record[field])
      this.before.set(field, enteredIn(this.pending[field]))
    }
  }

  /** The edited fields alone: in the others the record may have newer values by now. So may the copy of it that is given. */
  changes(record: Pick<T, K> = this.record): Partial<Pick<T, K>> {
    const edited = this.fields.filter((field) => this.isEdited(field))
    return Object.fromEntries(edited.map((field) => [field, this.onTopOf(record, field)])) as Partial<Pick<T, K>>
  }

  /** A record inside the record, such as an address, is edited field by field too. */
  private onTopOf(record: Pick<T, K>, field: K): T[K] {
    const edited = copyOf(this.pending[field])
    if (!(edited instanceof Model)) return edited
    const [own, now] = [edited, record[field]].map((value) => JSON.parse(JSON.stringify(value)) as object)
    const parts = changedParts(JSON.parse(this.before.get(field)!), own)
    return another(edited, mergeRecord(own!, now!, Object.fromEntries(parts.map((part) => [part, '']))))
  }

  commit(): void {
    Object.assign(this.record, this.changes())
    this.cancel()
  }

  /** Screens ask while they are drawn. A record that is built then changes what is drawn, and they never end. */
  isChanged(): boolean {
    return this.fields.some((field) => this.isEdited(field))
  }

  private isEdited(field: K): boolean {
    return enteredIn(this.pending[field]) !== this.before.get(field)
  }
}

// An edit must not reach the record before its commit, nor a later one afterwards.
function copyOf<V>(value: V): V {
  if (Array.isArray(value)) return value.map(copyOf) as V
  if (!value || typeof value !== 'object') return value
  const data = JSON.parse(JSON.stringify(value)) as V & object
  return value instanceof Model ? another(value, data) : data
}

/** A record of the same kind. */
const another = <V extends object>(record: V, data: object): V => new (record.constructor as new(stored: object) => V)(data)

/** Tells the new value and the one before, at once after each change. */
export const subscribeChanged = <T>(read: () => T, told: (now: T, before: T) => void): () => void => watch(read, told, { flush: 'sync' })
