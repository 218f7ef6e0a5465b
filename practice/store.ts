import { join } from 'node:path'
import type { AskedTreatment, ReceivedAlert } from '@/data/contract/alerts'
import type { AnimalRecord } from '@/data/contract/animals'
import type { FarmRecord } from '@/data/contract/farm'
import type { GroupRecord } from '@/data/contract/groups'
import type { ClientRecord } from '@/data/contract/clients'
import type { SignatureRecord } from '@/data/contract/login'
import type { EmailRecord, ErrorRecord, TreatmentDecision } from '@/data/contract/queues'
import type { FarmEventRecord, TaskRecord } from '@/data/contract/tasks'
import type { FarmList } from '@/data/farmLists'
import type { AlertMark } from './alerts'
import { Journal } from './journal'
import type { Copies } from './recorded'

/** What the practice keeps, by kind. Animals hold only what was corrected. */
export interface Kinds {
  client: ClientRecord
  animal: Partial<AnimalRecord>
  task: TaskRecord
  alert: ReceivedAlert
  /** What a user has done with an item for themselves, by both IDs. */
  alertMark: AlertMark
  group: GroupRecord
  /** A treatment that a farmer was asked for, with their decision. */
  treatment: TreatmentDecision & Partial<AskedTreatment>
  signature: SignatureRecord
  email: EmailRecord
  error: Partial<ErrorRecord>
  feedback: Partial<ErrorRecord> & { comments: string }
  breadcrumb: { ID: string; Name: string }
  farmEvent: FarmEventRecord
  /** What a farmer has in the cupboard and the feed store, or had: with the list in which it lies. */
  farmRecord: { list: FarmList; record: FarmRecord }
  /** Salted hashes of what clients log in with. */
  password: { hash: string }
  /** The same of the holdings' passwords for cattle tracing: no holding's ID can reach a client's. */
  holdingPassword: { hash: string }
  token: { userID: string; expires: number }
  /** The day on which it first opened. */
  practice: { day: string }
  /** The last prescription number of each device, by its place among them. */
  user: { culture?: string; prescriptionRevs?: Record<number, number> }
}

export type Kind = keyof Kinds

export interface Held<T> {
  value: T
  changed: number
  /** The user it belongs to; empty when it is the whole practice's. */
  owner: string
  deleted?: boolean
  /** Users it was taken from, and when: their devices must let go of it. */
  left?: Record<string, number>
  /** The devices' latest saves that it holds: one that comes again after a lost answer would undo what others did since. */
  saves?: string[]
  /** Of a task: what each device had recorded, by the names of their copies, in the order in which they came. Null for one that brought nothing new, or never came. */
  copies?: Copies
  /** When each of a task's entries was changed last, as the practice heard it: devices' clocks may be wrong. */
  heard?: Record<string, number>
  /** Of a group that not everybody may see: who keeps it to themselves. */
  maker?: string
}

export interface Change<K extends Kind = Kind> {
  kind: K
  id: string
  value: Kinds[K]
  owner?: string
  deleted?: boolean
  /** The devices' saves that it brings. */
  saves?: readonly string[]
  copies?: Copies
  /** Entries that it changes. */
  entries?: readonly string[]
  maker?: string
}

/** A device that was away for long may still send again what the practice had then. */
const savesKept = 200

interface Entry {
  kind: Kind
  id: string
  held: Held<unknown>
}

const upper = (id: string): string => id.toUpperCase()

/** All records by their upper-case IDs, with the time of their last change. */
export class Store {
  private readonly shelves = new Map<Kind, Map<string, Held<unknown>>>()
  private journal: Journal | undefined
  private queue: Promise<unknown> = Promise.resolve()
  private lastTime = 0
  /** The moment before the changes that are being written down: nobody sees them yet. */
  private before: number | null = null

  async open(dataDir: string | undefined): Promise<void> {
    if (!dataDir) return
    const { journal, entries } = await Journal.open(join(dataDir, 'journal.jsonl'))
    this.journal = journal
    for (const entry of entries as Entry[]) this.keep(entry)
  }

  /** The moment of a snapshot. Every later change is later than it, even within the same millisecond. */
  now(): number {
    return this.before ?? (this.lastTime = Math.max(this.lastTime, Date.now()))
  }

  get<K extends Kind>(kind: K, id: string): Held<Kinds[K]> | undefined {
    return this.shelf(kind).get(upper(id))
  }

  all<K extends Kind>(kind: K): Iterable<Held<Kinds[K]>> {
    return this.shelf(kind).values()
  }

  entries<K extends Kind>(kind: K): Iterable<[string, Held<Kinds[K]>]> {
    return this.shelf(kind)
  }

  /** Puts in what the practice had before anybody sent anything. */
  seed<K extends Kind>(kind: K, id: string, value: Kinds[K], changed: number, owner = ''): void {
    if (!this.get(kind, id)) this.shelf(kind).set(upper(id), { value, changed, owner })
  }

  /**
   * Writes the changes down, then shows them to others. `plan` sees the state after all earlier changes,
   * so that two devices can't overwrite what neither has seen.
   */
  save(plan: () => Change[]): Promise<void> {
    const work = this.queue.then(async () => {
      this.before = this.now()
      try {
        const entries = plan().map((change) => this.entryOf(change))
        if (!entries.length) return
        await this.journal?.append(entries)
        for (const entry of entries) this.keep(entry)
      } finally {
        this.before = null
      }
    })
    this.queue = work.catch(() => undefined)
    return work
  }

  async close(): Promise<void> {
    await this.queue
    await this.journal?.close()
  }

  private entryOf({ kind, id, value, owner = '', deleted, saves = [], copies, entries = [], maker }: Change): Entry {
    const before = this.get(kind, id)
    const changed = (this.lastTime = Math.max(this.lastTime + 1, Date.now()))
    const left = { ...before?.left }
    if (before?.owner && before.owner !== owner) left[before.owner] = changed
    const known = [...new Set([...(before?.saves ?? []), ...saves])].slice(-savesKept)
    const heard = { ...before?.heard, ...Object.fromEntries(entries.map((entry) => [entry, changed])) }
    return {
      kind,
      id: upper(id),
      held: { value, changed, owner, deleted, left, ...(known.length && { saves: known }), copies: copies ?? before?.copies, heard, maker },
    }
  }

  private keep({ kind, id, held }: Entry): void {
    this.lastTime = Math.max(this.lastTime, held.changed)
    this.shelf(kind).set(id, held as Held<Kinds[Kind]>)
  }

  private shelf<K extends Kind>(kind: K): Map<string, Held<Kinds[K]>> {
    let shelf = this.shelves.get(kind)
    if (!shelf) this.shelves.set(kind, shelf = new Map())
    return shelf as Map<string, Held<Kinds[K]>>
  }
}
