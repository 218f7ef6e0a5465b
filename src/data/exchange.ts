import { isSetBack, readDate, utcText, type UtcTime } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { whileSaving } from '@/core/progress'
import { res, type TextKey } from '@/core/texts'
import type { Download } from './contract/answers'
import { countQueue, drainQuietly, explain, inTurn, type Queue, type Run, type SentRow } from './outbox'
import { commsErrorHandler } from './server'
import type { ReceivedPayload } from './user/login'
import { permissions, type PermissionField } from './user/permissions'
import { forgotten, settings, type SyncDate } from './user/settings'

/** A kind of data that the practice sends: with the log-in, and by itself later. */
export interface Incoming<Payload = never> {
  operation: string
  permission: PermissionField
  /** Shown while it is fetched and stored. */
  text?: TextKey
  /** The date of the last complete one. Without it, everything comes each time. */
  date?: SyncDate
  /** The date only says when it was last fetched, by the device's clock: nobody asks the practice by it. */
  isOwnTime?: true
  /** Shared with the upload of the same records: see `Queue`. */
  turn?: string
  /** How often it is fetched by itself: every hour when not given. */
  every?: 'hour' | 'day'
  /** Left out where that is false: not every edition has everything. */
  isWanted?(): boolean
  fetch(since: UtcTime | null): Promise<Payload & Download>
  /** Its part of the log-in's payload. */
  fromLogin?(payload: ReceivedPayload): Payload | null
  /** Stores it completely, or throws. With no date, it is everything that there is. */
  store(payload: Payload, since: UtcTime | null): Promise<void>
}

const registered: Incoming<unknown>[] = []
const incoming = (): Incoming<unknown>[] => registered.filter(({ isWanted }) => isWanted?.() ?? true)
const outgoing: Queue[] = []
const loaders: (() => Promise<void>)[] = []

/** Joins the log-in, the downloads and the update routines, in the order of registration. */
export const registerIncoming = <Payload>(kind: Incoming<Payload>): Incoming<Payload> => {
  registered.push(kind as Incoming<unknown>)
  return kind
}

/** Joins the update routines. */
export const registerOutgoing = <Row extends SentRow>(queue: Queue<Row>): Queue<Row> => {
  outgoing.push(queue as unknown as Queue)
  countQueue(queue as unknown as Queue)
  return queue
}

/** Runs whenever a user is loaded, after the settings and permissions. */
export const registerLoader = (load: () => Promise<void>): void => void loaders.push(load)

export async function loadUserData(): Promise<void> {
  for (const load of loaders) await load()
}

export const incomingOf = (operation: string): Incoming<unknown> | undefined => incoming().find((kind) => kind.operation === operation)
export const outgoingOf = (operation: string): Queue | undefined => outgoing.find((queue) => queue.operation === operation)

/** A stored date in the one form that the practice takes. */
export function practiceTime(date: string | null | undefined): UtcTime | null {
  const time = readDate(date)
  return time && utcText(time)
}

const lastTime = (kind: Incoming<never> | Incoming<unknown>): UtcTime | null => (kind.date ? practiceTime(settings[kind.date]) : null)

/** The dates that went with a log-in, so that only news came back. */
export type Asked = Partial<Record<SyncDate, UtcTime | null>>

/** Stores what came with the log-in. A kind that fails keeps its old date, and so is fetched again. */
export async function storeLoginPayload(payload: ReceivedPayload, time: UtcTime, asked: Asked): Promise<void> {
  for (const kind of incoming()) {
    const part = kind.fromLogin?.(payload)
    const from = (kind.date && asked[kind.date]) ?? null
    // A date that was cleared since the log-in asked wants everything anew, and this is only a part.
    if (part) await keep(kind, part, from, time, () => from === null || lastTime(kind) === from).catch(RecordError)
  }
}

async function keep<Payload>(kind: Incoming<Payload>, payload: Payload, from: UtcTime | null, time: UtcTime, counts: () => boolean): Promise<void> {
  await kind.store(payload, from)
  if (!kind.date || !counts()) return
  await (!kind.isOwnTime && isSetBack(time, from) ? settings.clear(kind.date) : settings.stamp(kind.date, time))
}

const running = new Map<string, Promise<unknown>>()
/** When kinds were last fetched, for those without a stored date. */
const fetched = new Map<string, number>()

/** Fetches one kind of data. True when it is stored. By hand, the user is told why it isn't. */
export async function download<Payload>(kind: Incoming<Payload>, byHand = false): Promise<boolean> {
  if (!permissions?.getPermission(kind.operation, permissions[kind.permission], byHand)) return false
  const work = running.get(kind.operation) ?? inTurn(kind.turn, () => fetchKind(kind))
  running.set(kind.operation, work)
  try {
    await work
    fetched.set(kind.operation, Date.now())
    return true
  } catch (failure) {
    commsErrorHandler(failure, byHand)
    return false
  } finally {
    running.delete(kind.operation)
  }
}

/** Fetches and stores what is new of a kind, or throws. The screen stays free: what comes is merged while the user works. */
export function fetchKind<Payload>(kind: Incoming<Payload>): Promise<void> {
  const from = lastTime(kind)
  const before = forgotten
  // Even a complete one may have been asked for in the languages of before.
  const work = kind.fetch(from).then((answer) => keep(kind, answer, from, answer.time, () => forgotten === before))
  return whileSaving(kind.text ? res[kind.text] : '', work)
}

const hours = { hour: 1, day: 24 }

/** Whether a kind's time has come again. */
function isDue(kind: Incoming<unknown>): boolean {
  const last = kind.date ? readDate(settings[kind.date])?.valueOf() : fetched.get(kind.operation)
  const age = Date.now() - (last ?? -Infinity)
  // A date in the future comes from a clock that was wrong.
  return age < 0 || age >= hours[kind.every ?? 'hour'] * 3_600_000
}

/** Sends everything that waits. By hand, the user is told what keeps their records here. */
export async function sendAll(byHand = false): Promise<void> {
  const left: [Queue, Run][] = []
  if (byHand) { for (const queue of outgoing) await queue.gather?.() }
  for (const queue of outgoing) {
    const run = await drainQuietly(queue, byHand)
    if (run.stopped && queue.count) left.push([queue, run])
  }
  if (byHand && left[0]) explain(...left[0])
}

/** A record that only this device has. */
export interface Unsent {
  /** Whose log-in sends it; empty when anybody's does. */
  user: string
  name: string
}

/** What waits in the queues of everybody who uses this device. */
export async function unsentOfAll(): Promise<Unsent[]> {
  const lists = await Promise.all(
    outgoing.map(async (queue) => ((await queue.everybodys?.()) ?? []).map((row) => ({ user: row.Owner, name: queue.name?.(row) ?? queue.operation }))),
  )
  return lists.flat()
}

/** Fetches what is due, or everything of these kinds. */
export async function downloadAll(every: 'hour' | 'day', force = false): Promise<void> {
  for (const kind of incoming()) if ((kind.every ?? 'hour') === every && (force || isDue(kind))) await download(kind)
}

/** Kinds that the device has never had. */
export const neverFetched = (): Incoming<unknown>[] => incoming().filter((kind) => kind.date && !settings[kind.date])

/** Sends what waits, then fetches what is new: in this order, so that the practice's copies hold the device's changes. */
export async function exchangeAll(): Promise<void> {
  await sendAll()
  await downloadAll('day')
  await downloadAll('hour')
}
