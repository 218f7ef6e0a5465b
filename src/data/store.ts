import { reactive } from 'vue'
import { toast } from '@/core/dialogs'
import { whileSaving } from '@/core/progress'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { platform } from '@/platform'
import { StoreFailure, type Failure } from './failures'
import { Batch, connection, type Statement, type Value } from './statements'
import type { SyncDate } from './user/settings'
import { bytesIn, type Message, type PackedStatements, type Request } from './worker/messages'
import type { WorkerTasks } from './worker/jobs'
import type { Lost } from './worker/unreadable'
import type { Calls } from './worker/worker'

export { StoreFailure } from './failures'
export { Batch, type Statement, type Value } from './statements'

/** What a page shows while the database can't be used. */
export const storeState = reactive({
  phase: 'closed' as 'closed' | 'opening' | 'open' | 'recovering' | 'elsewhere' | 'silent' | 'taken' | 'failed',
  /** Of a recovery. */
  percent: 0,
  /** Why it can't be opened. */
  failure: null as Failure | null,
})

/** True while the page StoreState has to stand in for every other. */
export const isStoreBlocked = (): boolean => !['closed', 'opening', 'open'].includes(storeState.phase)

/** What happens when damage shows while the app is in use; set by whoever can mend it. */
export const repair = {
  start: (_report: string): void => {},
  /** These downloads have to bring everything once more. */
  fetch: (_dates: SyncDate[]): void => {},
  /** Rows couldn't be read. */
  lost: (_lost: Lost | null): void => {},
}

interface Waiting {
  resolve(value: never): void
  reject(failure: StoreFailure): void
}

let worker: Worker | undefined
let lastId = 0
const waiting = new Map<number, Waiting>()

function startWorker(): Worker {
  const started = new Worker(new URL('./worker/worker.ts', import.meta.url), { type: 'module', name: 'store' })
  started.onmessage = ({ data }: MessageEvent<Message>) => receive(data)
  started.onerror = (event) => {
    // It would never answer; the next question starts another.
    started.terminate()
    worker = undefined
    rejectAll(new StoreFailure('failed', event.message || 'The database could not be loaded'))
  }
  return started
}

function rejectAll(failure: StoreFailure): void {
  for (const { reject } of waiting.values()) reject(failure)
  waiting.clear()
}

function receive(message: Message): void {
  if ('event' in message) {
    if (message.event === 'progress') storeState.percent = message.percent
    else if (message.event === 'lost') repair.lost(message.lost)
    else {
      storeState.phase = 'taken'
      rejectAll(new StoreFailure('elsewhere', 'The app was continued in another window'))
    }
    return
  }
  const asked = waiting.get(message.id)
  waiting.delete(message.id)
  if ('value' in message) return asked?.resolve(message.value as never)
  if (message.failure.kind === 'damaged' && storeState.phase === 'open') repair.start(message.failure.message)
  asked?.reject(new StoreFailure(message.failure.kind, message.failure.message))
}

/** Asks the worker. Its answers come in the order of the questions. */
export function call<Name extends keyof Calls>(name: Name, ...args: Parameters<Calls[Name]>): Promise<Awaited<ReturnType<Calls[Name]>>> {
  if (storeState.phase === 'taken') return Promise.reject(new StoreFailure('elsewhere', 'The app was continued in another window'))
  return new Promise((resolve, reject) => {
    const id = ++lastId
    waiting.set(id, { resolve, reject })
    worker ??= startWorker()
    worker.postMessage({ id, name, args } satisfies Request, bytesIn(...args))
  })
}

/**
 * Rows that a wrong byte has made unreadable are taken out first. With herds and libraries, looking for them takes longer than reading: `isLong`
 * leaves it out, and who stumbles over one asks again without it.
 */
export const read = <Row = Record<string, unknown>>(sql: string, params: readonly Value[] = [], isLong = false): Promise<Row[]> =>
  call('read', sql, params, isLong) as Promise<Row[]>

/** Told of everything that was written: what is counted stays true. */
export const afterWrite = new Set<(statements: readonly Statement[]) => void>()

/**
 * Writes all statements or none, and tries once more as a whole before it fails. Resolves when they are on disk.
 * An empty text shows nothing in the header, and no message when the device is full.
 */
export async function write(statements: readonly Statement[], text: string = res.Saving): Promise<void> {
  if (!statements.length) return
  try {
    await whileSaving(text, call('write', pack(statements)))
    for (const told of afterWrite) told(statements)
  } catch (failure) {
    if ((failure as StoreFailure).kind !== 'outdated') keepForSupport(statements)
    if (text && (failure as StoreFailure).kind === 'full') toast.error(res.NothingWasSavedBecauseTheDeviceIsFull)
    throw failure
  }
}

/** Everything that `fill` adds to the batch is written together. If it throws, nothing is written. */
export async function inBatch(text: string, fill: (batch: Batch) => void | Promise<void>): Promise<void> {
  const batch = new Batch()
  await fill(batch)
  await write(batch.take(), text)
}

const enough = 10

/** For long lists: writes whenever some statements wait, never with half a record. */
export async function inBatches<T>(text: string, records: Iterable<T>, add: (record: T, batch: Batch) => void): Promise<void> {
  const batch = new Batch()
  for (const record of records) {
    add(record, batch)
    if (batch.size >= enough) await write(batch.take(), text)
  }
  await write(batch.take(), text)
}

type TaskArguments<Task> = Task extends (database: never, ...args: infer Args) => unknown ? Args : never
type TaskResult<Task> = Task extends (...args: never[]) => Generator<unknown, infer Result> ? Result : never

/** Parses and merges in the worker, while reads and saves go on. */
export function work<Name extends keyof WorkerTasks>(name: Name, ...args: TaskArguments<WorkerTasks[Name]>): Promise<TaskResult<WorkerTasks[Name]>> {
  return call('task', name, args as never[]) as Promise<TaskResult<WorkerTasks[Name]>>
}

function pack(statements: readonly Statement[]): PackedStatements {
  const texts = new Map<string, number>()
  const packed = statements.map(({ sql, params, isNeeded }): PackedStatements['statements'][number] => {
    const known = texts.get(sql)
    const text = known ?? texts.size
    if (known === undefined) texts.set(sql, text)
    return [text, params, isNeeded]
  })
  return { texts: [...texts.keys()], statements: packed }
}

/** Their rows hold password hashes and people's addresses, which belong in no log. */
const confidential = /\b(Users|Clients|ClientData)\b/

/** What support needs to bring back data that couldn't be saved. */
export const describeStatements = (statements: readonly Statement[]): string =>
  statements.map(({ sql, params }) => `${sql} /n ${confidential.test(sql) ? '' : params.join(',')}\n`).join('')

function keepForSupport(statements: readonly Statement[]): void {
  const text = describeStatements(statements.slice(0, 100))
  if (platform.debug) console.debug('Not written:', text)
  else void platform.files.append(`SqlFail_${session.currentUser}`, text).catch(() => {})
}

connection.read = read
connection.write = (statements, text) => write(statements, text && res[text])
