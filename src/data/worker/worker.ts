import { StoreFailure, type Failure } from '../failures'
import type { Value } from '../statements'
import { Database, isQuota, refusal, type StoredRow } from './database'
import { Files } from './files'
import { bytesIn, type Message, type OpenSettings, type PackedStatements, type Request } from './messages'
import { Owner } from './owner'
import { recover } from './recovery'
import { applySchema, storedBase } from './schema'
import { beginAnew, bringAlong, keepPresent, readStaying, type Staying } from './staying'
import { tasks, type Task } from './jobs'
import { backupRestored, dropUnreadable, jsonColumns } from './unreadable'

let owner: Owner | undefined
let files: Files | undefined
let database: Database | undefined
/** With which the files were opened. */
let lastSettings: OpenSettings | undefined
/** Set while files are opened or replaced: another window has to wait for the end. */
let replacing = false
let wanted = false

const send = (message: Message, transfer: Transferable[] = []): void => postMessage(message, { transfer })

const opened = (): Database => {
  if (!database) throw new StoreFailure('closed', 'The database is not open')
  return database
}

function close(): void {
  database?.close()
  database = undefined
}

function letGo(): void {
  wanted = replacing
  if (replacing) return
  close()
  files?.pool.pauseVfs()
  files = undefined
  owner?.letGo()
  send({ event: 'taken' })
}

function whileReplacing<T>(work: (files: Files, settings: OpenSettings) => Promise<T>): Promise<T> {
  const [present, settings] = [files, lastSettings]
  return !present || !settings || replacing
    ? Promise.reject(new StoreFailure('closed', 'The files are not at hand'))
    : undisturbed(() => work(present, settings))
}

/** A window that wants the database meanwhile gets it right afterwards. */
async function undisturbed<T>(work: () => Promise<T>): Promise<T> {
  replacing = true
  try {
    return await work()
  } finally {
    replacing = false
    if (wanted) letGo()
  }
}

/** Lets the messages in that have come meanwhile. */
const turn = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })

let lastTask: Promise<unknown> = Promise.resolve()

const isUnreadable = (failure: unknown): boolean => failure instanceof SyntaxError || String(failure).includes('malformed JSON')

/** Rows that can't be read count as missing: without them, what failed because of them is done once more. */
function dropRows(failure: unknown, sql?: string): void {
  const lost = isUnreadable(failure) ? opened().transaction(() => dropUnreadable(opened(), sql)) : null
  if (!lost) throw failure
  send({ event: 'lost', lost })
}

/** Throws for rows over which the page would stumble. */
function readable(rows: StoredRow[]): StoredRow[] {
  const columns = jsonColumns.filter((column) => rows[0] && column in rows[0])
  for (const column of columns) {
    for (const { [column]: text } of rows) if (text && typeof text === 'string') JSON.parse(text)
  }
  return rows
}

async function runTask(task: Task, args: never[]): Promise<unknown> {
  try {
    return await runSlices(task, args)
  } catch (failure) {
    dropRows(failure)
    return runSlices(task, args)
  }
}

async function runSlices(task: Task, args: never[]): Promise<unknown> {
  const slices = task({ query: (sql, params) => opened().query(sql, params), run: (sql, params) => opened().run(sql, params) }, ...args)
  for (;;) {
    const slice = opened().lazily(() => slices.next())
    if (slice.done) return slice.value
    await turn()
  }
}

const calls = {
  /** Opens, checks and updates the database. Gives the server that it belongs to. */
  async open(settings: OpenSettings): Promise<string> {
    lastSettings = settings
    const lock = `store-${settings.edition}`
    owner ??= new Owner(lock, letGo)
    if (!files) {
      // A page that is loaded anew meets its own former self, which is gone in a moment.
      const owned = settings.takeOver ? await owner.takeOver(10_000) : await owner.acquire(1500)
      if (!owned) throw new StoreFailure(settings.takeOver ? 'silent' : 'elsewhere', 'Another window has the database')
      await undisturbed(async () => {
        files = await Files.open(settings.edition)
      })
    }
    if (!files) throw new StoreFailure('elsewhere', 'Another window took over at once')
    close()
    files.checkLog()
    database = Database.open(files.pool, files.live)
    database.check('quick_check')
    applySchema(database, settings)
    return storedBase(database, settings.live)
  },

  /** `isLong`: who has asked looks for damaged rows. */
  read(sql: string, params: readonly Value[], isLong = false) {
    try {
      const rows = opened().query(sql, params)
      return isLong ? rows : readable(rows)
    } catch (failure) {
      dropRows(failure, sql)
      return opened().query(sql, params)
    }
  },

  write({ texts, statements }: PackedStatements): void {
    const all = statements.map(([text, params, isNeeded]) => ({ sql: texts[text]!, params, isNeeded }))
    const current = opened()
    try {
      current.write(all)
    } catch (failure) {
      if (['damaged', 'outdated'].includes(describe(failure).kind)) throw failure
      if (isUnreadable(failure)) dropRows(failure, texts.join(' '))
      current.write(all)
    }
  },

  task(name: keyof typeof tasks, args: never[]): Promise<unknown> {
    const result = lastTask.then(() => runTask(tasks[name] as Task, args))
    lastTask = result.catch(() => {})
    return result
  },

  /** Builds a sound database from what can be read of the damaged one, which stays until that has worked. */
  recover: (settings: OpenSettings) =>
    whileReplacing(async (present) => {
      close()
      const rows = await recover(present, settings, (percent) => send({ event: 'progress', percent }))
      await present.replace()
      return rows
    }),

  /** The whole file. */
  exportFile(): Uint8Array<ArrayBuffer> {
    if (!files) throw new StoreFailure('closed', 'The files are not at hand')
    database?.checkpoint()
    return files.read(files.live).toFile()
  },

  /** Replaces the database by another file, if that one is sound. The page has to start anew afterwards. `mayLose`: see `wipe`. */
  importFile: (file: Blob, mayLose: boolean) =>
    whileReplacing(async (present, settings) => {
      const reader = file.stream().getReader()
      await present.pool.importDb(present.rebuilt, async () => (await reader.read()).value)
      prepareCandidate(present, settings, stayingIn(present, mayLose))
      close()
      await present.replace()
    }),

  /** Puts a new database in the place of this one, with what nothing sends. `mayLose`: the user knows that it may be unreadable. */
  wipe: (mayLose: boolean) =>
    whileReplacing(async (present, settings) => {
      const staying = stayingIn(present, mayLose)
      close()
      await beginAnew(present, settings, staying)
    }),
}

export type Calls = typeof calls

function stayingIn(present: Files, mayLose: boolean): Staying {
  try {
    return readStaying(present.read(present.live))
  } catch (failure) {
    if (mayLose) return []
    throw failure
  }
}

/** Damage in a file that isn't the database is no reason to repair the database. */
function prepareCandidate({ pool, rebuilt }: Files, settings: OpenSettings, staying: Staying): void {
  let candidate: Database | undefined
  try {
    candidate = Database.open(pool, rebuilt)
    candidate.check('integrity_check')
    applySchema(candidate, settings)
    if (storedBase(candidate, settings.live) !== settings.base) throw new Error('It belongs to another server')
    bringAlong(candidate, staying)
    keepPresent(candidate, staying)
    backupRestored(candidate)
  } catch (failure) {
    throw new StoreFailure('failed', describe(failure).message)
  } finally {
    candidate?.close()
  }
}

/** The engine's result codes. */
const damage = [11, 26]
const notWritten = 10
const diskFull = 13

function describe(failure: unknown): Failure {
  const message = failure instanceof Error ? failure.message : String(failure)
  if (failure instanceof StoreFailure) return { kind: failure.kind, message }
  const code = ((failure as { resultCode?: number } | null)?.resultCode ?? 0) & 0xff
  if (damage.includes(code)) return { kind: 'damaged', message }
  if (code === diskFull || isQuota(failure) || (code === notWritten && refusal.isFull)) return { kind: 'full', message }
  return { kind: 'failed', message }
}

onmessage = async ({ data: { id, name, args } }: MessageEvent<Request>) => {
  refusal.isFull = false
  try {
    const call = calls[name as keyof Calls] as (...args: unknown[]) => unknown
    const result = call(...args)
    // Without waiting for what is ready: answers keep the order of the questions.
    const value = result instanceof Promise ? await result : result
    send({ id, value }, bytesIn(value))
  } catch (failure) {
    send({ id, failure: describe(failure) })
  }
}
