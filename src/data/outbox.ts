import { computed, reactive } from 'vue'
import { whileSaving } from '@/core/progress'
import { session } from '@/core/session'
import { format, res, type TextKey } from '@/core/texts'
import type { Value } from './statements'
import { commsErrorHandler, ServerFailure } from './server'
import { forgetRefusals, noteRefusals, refusals, tellRefusals } from './refusals'
import type { Row as StoredRow, Table } from './tables'
import { afterWrite, read, write } from './store'
import { permissions, type PermissionField } from './user/permissions'

export interface SentRow {
  ID: string | number | null
  DateModified: string | number | null
}

/** A row, and whose log-in sends it: empty when anybody's does. */
export type Owned<Row> = Row & { Owner: string }

/** What one kind of upload needs. The loop around it is the same for all. */
export interface Queue<Row extends SentRow = SentRow> {
  /** Asked of the permissions, and told when they refuse. */
  operation: string
  permission: PermissionField
  /** Asked instead when the user sends; null when that makes no difference. */
  permissionByHand?(): PermissionField | null
  /** What the header shows while a request is out. */
  text?: TextKey
  /** Shared with the downloads of the same records: none of them overlaps an upload, after which its older answer would undo what was sent. */
  turn?: string
  /** Makes ready what is to go because the user sends, and not by itself. */
  gather?(): Promise<void>
  /** Fetches and merges what others have changed, before a run sends the first row. */
  news?(): Promise<void>
  /** The rows of the next request; none ends the run. Without those that the practice has just refused, so that the others pass. */
  next(refused: readonly SentRow['ID'][]): Promise<Row[]>
  send(rows: Row[]): Promise<unknown>
  /** Deletes the sent rows or marks them clean, each only if it is still as it was sent. */
  accepted(rows: Row[]): Promise<void>
  /** What the user calls a record that the practice doesn't accept. */
  name?(row: Row): string
  /** Takes back on the device what the practice will never take, where the next download doesn't. */
  givenUp?(row: Row): Promise<void>
  /** What waits of everybody who uses this device: a reset would lose it. */
  everybodys?(): Promise<Owned<Row>[]>
  /** Once, after a run that sent something. */
  finished?(): Promise<void> | void
  /** How many of the user's records wait, for the header. Left out for usage data, which is none of their business. */
  count?(): Promise<number>
}

export interface Run {
  sent: number
  /** Why rows are left, if any are. */
  stopped: null | 'permission' | 'failure'
  failure?: unknown
}

/** What is remembered of a queue while the app runs. */
class Line {
  run: Promise<Run> | null = null
  /** The user waits for the run. */
  isByHand = false
  /** Runs that failed one after the other, each begun by the one before. */
  failures = 0
  retry: ReturnType<typeof setTimeout> | undefined
  /** Rows that the practice holds but that couldn't be removed yet: they are not sent again. */
  readonly accepted = new Set<string>()
  /** Rows that were sent and not refused: without an answer, nobody knows whether they have arrived. */
  readonly sent = new Set<SentRow['ID']>()
}

const lines = new Map<string, Line>()
const firstWait = 2000
const longestWait = 15 * 60_000

function lineOf({ operation }: Pick<Queue, 'operation'>): Line {
  const line = lines.get(operation) ?? new Line()
  lines.set(operation, line)
  return line
}

/** Sends all that waits, request by request. A second call joins the run that is under way. By hand, the user is told why something is left. */
export async function drain<Row extends SentRow>(queue: Queue<Row>, byHand = false): Promise<Run> {
  if (byHand && !isPermitted(queue, true, true)) return { sent: 0, stopped: 'permission' }
  const run = await drainQuietly(queue, byHand)
  if (byHand) explain(queue, run)
  return run
}

/** Leaves it to the caller to tell why something is left. */
export function drainQuietly<Row extends SentRow>(queue: Queue<Row>, byHand: boolean): Promise<Run> {
  const line = lineOf(queue)
  // Something new to send, or a network that is back: the waits grow from the start again.
  line.failures = 0
  line.isByHand ||= byHand
  return begin(queue, line)
}

/** Tells the user why something is left. */
export function explain<Row extends SentRow>(queue: Queue<Row>, { stopped, failure }: Run): void {
  if (stopped === 'permission') isPermitted(queue, true, true)
  if (stopped !== 'failure') return
  if (isFinal(failure) && refusals.value.length) void tellRefusals()
  else commsErrorHandler(failure, true)
}

const isPermitted = (
  { operation, permission, permissionByHand }: Pick<Queue, 'operation' | 'permission' | 'permissionByHand'>,
  byHand: boolean,
  told = false,
): boolean => !!permissions?.getPermission(operation, permissions[(byHand && permissionByHand?.()) || permission], told)

function begin<Row extends SentRow>(queue: Queue<Row>, line: Line): Promise<Run> {
  clearTimeout(line.retry)
  return (line.run ??= send(queue, line))
}

async function send<Row extends SentRow>(queue: Queue<Row>, line: Line): Promise<Run> {
  const run: Run = { sent: 0, stopped: null }
  try {
    // What is saved once the last row has gone needs a run of its own.
    await sendWaiting(queue, line, run).finally(() => Object.assign(line, { run: null, isByHand: false }))
    if (run.sent) await queue.finished?.()
  } catch (failure) {
    Object.assign(run, { stopped: 'failure', failure })
    commsErrorHandler(failure)
    // A bad line that lets some through is worth another try soon.
    if (run.sent) line.failures = 0
  }
  if (run.stopped === 'failure' && isPassing(run.failure)) retry(queue, line)
  return run
}

/** What goes out first: see `sendAfter`. */
let first: Promise<unknown> = Promise.resolve()

/** Sends nothing while this runs. A log-in's answer that is stored after an upload would undo here what was sent. */
export function sendAfter<T>(work: Promise<T>): Promise<T> {
  first = work.catch(() => {})
  return work
}

async function sendWaiting<Row extends SentRow>(queue: Queue<Row>, line: Line, run: Run): Promise<void> {
  await first
  forgetRefusals(queue.operation)
  // Who has nothing to send needn't wait for a slow download.
  if ((await queue.next([])).length) await inTurn(queue.turn, () => sendRows(queue, line, run))
}

async function sendRows<Row extends SentRow>(queue: Queue<Row>, line: Line, run: Run): Promise<void> {
  const refused = new Set<SentRow['ID']>()
  let { news } = queue
  for (let again = false;;) {
    const rows = await queue.next([...refused])
    if (!rows.length || rows.some(({ ID }) => refused.has(ID))) break
    if (news) {
      if (!isPermitted(queue, line.isByHand)) return void (run.stopped = 'permission')
      // Records that can't be fetched or merged must not keep others from leaving.
      await tryOut(news())
      news = undefined
      continue
    }
    const unsent = rows.filter((row) => !line.accepted.has(markOf(row)))
    if (!unsent.length && again) throw new Error(`${queue.operation}: a sent row could not be removed`)
    again = !unsent.length
    if (unsent.length) {
      if (!isPermitted(queue, line.isByHand)) return void (run.stopped = 'permission')
      const failure = await tryOut(whileSaving(queue.text ? res[queue.text] : '', sendOnce(queue, line, unsent)))
      if (failure) {
        // The others must not wait for what the practice can't take. The next run tries it again.
        for (const { ID } of unsent) refused.add(ID)
        const { name } = queue
        const giveUp = async (row: Row): Promise<void> => (await queue.accepted([row]), await queue.givenUp?.(row))
        if (name && isFinal(failure.cause)) noteRefusals(queue.operation, unsent.map((row) => ({ name: name(row), giveUp: () => giveUp(row) })))
        // One that may still pass is worth another run.
        if (!run.failure || isPassing(failure.cause)) Object.assign(run, { stopped: 'failure', failure: failure.cause })
        continue
      }
      for (const row of unsent) line.accepted.add(markOf(row))
      run.sent += unsent.length
    }
    await queue.accepted(rows)
    for (const { ID } of rows) line.sent.delete(ID)
  }
  line.accepted.clear()
}

async function sendOnce<Row extends SentRow>(queue: Queue<Row>, line: Line, rows: Row[]): Promise<void> {
  for (const { ID } of rows) line.sent.add(ID)
  try {
    await queue.send(rows)
  } catch (failure) {
    const isRefused = !(failure instanceof ServerFailure && failure.isUnanswered)
    for (const { ID } of isRefused ? rows : []) line.sent.delete(ID)
    throw failure
  }
}

/** Whether the practice may have a row that still waits here. */
export const mayHaveArrived = ({ operation }: Pick<Queue, 'operation'>, id: SentRow['ID']): boolean => lineOf({ operation }).sent.has(id)

/** No answer, no valid log-in, too many requests, closed. */
const endsRun: ReadonlySet<number> = new Set([0, 401, 429, 503])

/** Gives the failure when it is about these records. One of the line, the practice or the log-in would meet the others too, and ends the run. */
async function tryOut(work: Promise<unknown>): Promise<{ cause: unknown } | null> {
  try {
    await work
    return null
  } catch (failure) {
    if (failure instanceof ServerFailure && (failure.reason === 'stranger' || endsRun.has(failure.status))) throw failure
    commsErrorHandler(failure)
    return { cause: failure }
  }
}

const isFinal = (failure: unknown): boolean => failure instanceof ServerFailure && failure.isFinal

const isPassing = (failure: unknown): boolean => !(failure instanceof ServerFailure) || failure.passing

const markOf = (row: SentRow): string => `${row.ID} ${row.DateModified}`

/** After a failure the run starts again by itself: after two seconds, then at growing intervals. */
function retry<Row extends SentRow>(queue: Queue<Row>, line: Line): void {
  clearTimeout(line.retry)
  line.retry = setTimeout(() => void begin(queue, line), Math.min(firstWait * 2 ** line.failures++, longestWait))
}

const turns = new Map<string, Promise<unknown>>()

/** One after the other, in the order in which they ask. Without a name there is nothing to wait for. */
export function inTurn<T>(name: string | undefined, work: () => Promise<T>): Promise<T> {
  if (!name) return work()
  const result = (turns.get(name) ?? Promise.resolve()).then(work)
  turns.set(name, result.catch(() => {}))
  return result
}

/** Which rows of a table go, as a condition on them. */
export interface Selection {
  sql: string
  params: readonly Value[]
}

export const ownRows = ({ owner }: Pick<Table, 'owner'>): Selection => ({ sql: `UPPER(${owner}) = ?`, params: [session.currentUser] })
/** Also what others have left behind on the device. */
export const allRows = (): Selection => ({ sql: 'TRUE', params: [] })

/** What a queue needs to know of the rows in its table: the oldest ones, `most` for each request, and how many there are. They are the user's own unless it selects others. */
export function waitingRows<Columns extends readonly string[]>(table: Table<Columns>, select: (table: Pick<Table, 'owner'>) => Selection = ownRows, most = 1) {
  return {
    next(refused: readonly SentRow['ID'][]): Promise<StoredRow<Columns>[]> {
      const { sql, params } = select(table)
      return read(`SELECT * FROM ${table.name} WHERE (${sql}) AND ID NOT IN (SELECT value FROM json_each(?)) ORDER BY rowid LIMIT ${most}`, [
        ...params,
        JSON.stringify(refused),
      ])
    },
    async count(): Promise<number> {
      const { sql, params } = select(table)
      const [row] = await read<{ count: number }>(`SELECT count(*) AS count FROM ${table.name} WHERE ${sql}`, params)
      return row?.count ?? 0
    },
  }
}

/** All rows in a queue's table. `isShared`: anybody's log-in sends them. */
export const rowsOfAll = <Columns extends readonly string[]>(table: Table<Columns>, isShared = false): Promise<Owned<StoredRow<Columns>>[]> =>
  read(`SELECT *, ${isShared ? "''" : `UPPER(${table.owner})`} AS Owner FROM ${table.name} ORDER BY rowid`)

/** Removes sent rows, but keeps one that was written again while its request was out. */
export function removeSent(table: Table, rows: readonly (SentRow & Record<string, Value>)[]): Promise<void> {
  const conditions = [...table.key, 'DateModified'].map((column) => `${column} IS ?`).join(' AND ')
  return write(
    rows.map((row) => ({ sql: `DELETE FROM ${table.name} WHERE ${conditions}`, params: [...table.key.map((column) => row[column]), row.DateModified] })),
    '',
  )
}

// ---------------------------------------------------------------- what waits

const counts = reactive(new Map<string, number>())
const counted: Queue[] = []
let due: ReturnType<typeof setTimeout> | undefined

/** Records of the user's that have not reached the practice. */
export const waiting = computed(() => [...counts.values()].reduce((sum, count) => sum + count, 0))

/** The same in words; empty when nothing waits. */
export const waitingText = computed(() => {
  if (!waiting.value) return ''
  return format(refusals.value.length < waiting.value ? res.FORMATO0FORMATCToSend : res.FORMATO0FORMATCNotAccepted, waiting.value)
})

/** What keeps them here, where it is the connection: the first reason. */
export function obstacle(): string {
  const reasons = counted.map(({ operation, permission }) => (counts.get(operation) && permissions?.obstacle(permissions[permission])) || '')
  return reasons.find(Boolean) ?? ''
}

export function countQueue(queue: Queue): void {
  if (queue.count) counted.push(queue)
}

export async function countWaiting(): Promise<void> {
  for (const queue of counted) counts.set(queue.operation, (await queue.count?.()) ?? 0)
}

// One count after many writes: a download may make thousands.
afterWrite.add((statements) => {
  if (statements.length === 1 && statements[0]!.sql.includes('Breadcrumbs')) return
  clearTimeout(due)
  // A failure must not be recorded: that would write, and count again.
  due = setTimeout(() => void countWaiting().catch((failure: unknown) => console.debug('Not counted:', failure)), 200)
})
