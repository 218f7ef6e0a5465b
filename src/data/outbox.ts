import { computed, reactive } from 'vue'
import { whileSaving } from '@/core/progress'
import { session } from '@/core/session'
import { format, res, type TextKey } from '@/core/texts'
import { pause } from '@/core/values'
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

/** What one kind of upload needs. The loop around it is the same for all. */
export interface Queue<Row extends SentRow = SentRow> {
  /** Asked of the permissions, and told when they refuse. */
  operation: string
  permission: PermissionField
  /** What the header shows while a request is out. */
  text?: TextKey
  /** The rows of the next request; none ends the run. Without those that the practice has just refused for good, so that the others pass. */
  next(refused: readonly SentRow['ID'][]): Promise<Row[]>
  send(rows: Row[]): Promise<unknown>
  /** Deletes the sent rows or marks them clean, each only if it is still as it was sent. */
  accepted(rows: Row[]): Promise<void>
  /** What the user calls a record that the practice doesn't accept. */
  name?(row: Row): string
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
  /** Failures since the last request that was accepted. */
  failures = 0
  /** Rows that the practice holds but that couldn't be removed yet: they are not sent again. */
  readonly accepted = new Set<string>()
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
  if (byHand && !isPermitted(queue, true)) return { sent: 0, stopped: 'permission' }
  const line = lineOf(queue)
  const run = await (line.run ??= send(queue, line).finally(() => (line.run = null)))
  if (byHand) explain(queue, run)
  return run
}

/** Tells the user why something is left. */
export function explain<Row extends SentRow>(queue: Queue<Row>, { stopped, failure }: Run): void {
  if (stopped === 'permission') isPermitted(queue, true)
  if (stopped !== 'failure') return
  if (failure instanceof ServerFailure && failure.isFinal && refusals.value.length) void tellRefusals()
  else commsErrorHandler(failure, true)
}

const isPermitted = (queue: Pick<Queue, 'operation' | 'permission'>, byHand = false): boolean =>
  !!permissions?.getPermission(queue.operation, permissions[queue.permission], byHand)

async function send<Row extends SentRow>(queue: Queue<Row>, line: Line): Promise<Run> {
  const run: Run = { sent: 0, stopped: null }
  try {
    await sendRows(queue, line, run)
    if (run.sent) await queue.finished?.()
  } catch (failure) {
    Object.assign(run, { stopped: 'failure', failure })
    commsErrorHandler(failure)
    if (!(failure instanceof ServerFailure) || failure.passing) void retry(queue, line)
  }
  return run
}

async function sendRows<Row extends SentRow>(queue: Queue<Row>, line: Line, run: Run): Promise<void> {
  const refused = new Set<SentRow['ID']>()
  forgetRefusals(queue.operation)
  for (let again = false; ; ) {
    const rows = await queue.next([...refused])
    if (!rows.length || rows.some(({ ID }) => refused.has(ID))) break
    const unsent = rows.filter((row) => !line.accepted.has(markOf(row)))
    if (!unsent.length && again) throw new Error(`${queue.operation}: a sent row could not be removed`)
    again = !unsent.length
    if (unsent.length) {
      if (!isPermitted(queue)) return void (run.stopped = 'permission')
      const failure = await offer(queue, unsent)
      if (failure) {
        // The others must not wait for what the practice will never take. The next run tries it again.
        for (const { ID } of unsent) refused.add(ID)
        if (queue.name) noteRefusals(queue.operation, unsent.map(queue.name))
        Object.assign(run, { stopped: 'failure', failure })
        continue
      }
      for (const row of unsent) line.accepted.add(markOf(row))
      run.sent += unsent.length
      line.failures = 0
    }
    await queue.accepted(rows)
  }
  line.accepted.clear()
}

/** Gives the failure when the practice can't take these rows at all. */
async function offer<Row extends SentRow>(queue: Queue<Row>, rows: Row[]): Promise<ServerFailure | null> {
  try {
    await whileSaving(queue.text ? res[queue.text] : '', queue.send(rows))
    return null
  } catch (failure) {
    if (!(failure instanceof ServerFailure) || !failure.isFinal) throw failure
    commsErrorHandler(failure)
    return failure
  }
}

const markOf = (row: SentRow): string => `${row.ID} ${row.DateModified}`

/** After a failure the run starts again by itself: after two seconds, then at growing intervals. */
async function retry<Row extends SentRow>(queue: Queue<Row>, line: Line): Promise<void> {
  const failures = ++line.failures
  await pause(Math.min(firstWait * 2 ** (failures - 1), longestWait))
  if (line.failures === failures) await drain(queue)
}

/** The user's oldest rows in a queue's table, without those refused. */
export const waitingRows = <Columns extends readonly string[]>(table: Table<Columns>, limit: number, refused: readonly SentRow['ID'][]): Promise<StoredRow<Columns>[]> =>
  read(`SELECT * FROM ${table.name} WHERE UPPER(${table.owner}) = ? AND ID NOT IN (SELECT value FROM json_each(?)) ORDER BY rowid LIMIT ${limit}`, [session.currentUser, JSON.stringify(refused)])

export async function countRows(table: Table): Promise<number> {
  const [row] = await read<{ count: number }>(`SELECT COUNT(*) AS count FROM ${table.name} WHERE UPPER(${table.owner}) = ?`, [session.currentUser])
  return row?.count ?? 0
}

/** Removes sent rows, but keeps one that was written again while its request was out. */
export function removeSent(table: Table, rows: readonly (SentRow & Record<string, Value>)[]): Promise<void> {
  const conditions = [...table.key, 'DateModified'].map((column) => `${column} IS ?`).join(' AND ')
  return write(rows.map((row) => ({ sql: `DELETE FROM ${table.name} WHERE ${conditions}`, params: [...table.key.map((column) => row[column]), row.DateModified] })), '')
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
