import { shallowRef } from 'vue'
import { dayjs, localText, type WallTime } from '@/core/dates'
import { session } from '@/core/session'
import type { TaskFields } from './contract/tasks'
import { countedRows, recorded, uncountedTypes, type RecordCounts, type RecordedRows } from './recorded'
import type { Value } from './statements'
import { read } from './store'
import { entryType, Tasks } from './tables'

/** Changes whenever stored tasks have changed; lists then read them anew. */
export const tasksChanged = shallowRef(0)

/** The table that names the visit, which rows have to go, and which of these count as data. The animals of a herd visit lie below its record. */
function source(rows: RecordedRows): { visits: string; task: string; others: string; going: string; isData: string } {
  const { name, owner, options } = rows.table
  const types = uncountedTypes(rows)
  const going = types.length ? `AND ${name}.Type NOT IN (${types.join(', ')})` : ''
  const isData = rows.silent ? `${entryType} NOT IN (${rows.silent.join(', ')})` : 'TRUE'
  return options.parent === Tasks.name
    ? { visits: name, task: owner, others: '', going, isData }
    : { visits: options.parent!, task: 'TaskID', others: `JOIN ${name} ON UPPER(${name}.${owner}) = UPPER(${options.parent}.ID)`, going, isData }
}

const counts: Readonly<Record<string, string>> = {
  ...Object.fromEntries(
    countedRows().map((rows) => {
      const { visits, others, going, isData } = source(rows)
      return [rows.counted, `FROM ${visits} ${others} WHERE UPPER(${visits}.TaskID) = Tasks.ID ${going} AND ${isData}`]
    }),
  ),
  _DeliveryNotes: 'FROM DeliveryNote_Products WHERE UPPER(DeliveryNoteID) = Tasks.ID',
}

/** As the note shows them: a product that left the practice in several ways is one row, and a deleted service may stay hidden. */
const shown = {
  Product: "count(DISTINCT coalesce(iif(json_valid(Data), Data ->> 'GroupKey', NULL), ID))",
  Service: "count(iif(json_valid(Data) AND Data ->> 'IsHidden' IS 1, NULL, 1))",
  ClinicalNote: 'count(*)',
}
const noteLines = Object.entries(shown).map(([kind, count]) => `(SELECT ${count} FROM NewDeliveryNote_${kind} WHERE UPPER(DeliveryNoteID) = Tasks.ID)`)
  .join(' + ')

/** Of what still has to go: only that can have been forgotten. */
const latestRecord = `iif(coalesce(Tasks.SyncDate, '') = '', (SELECT max(DateModified) FROM (${
  Object.values(recorded).map(source).map(({ visits, task }) => `SELECT DateModified FROM ${visits} WHERE UPPER(${task}) = Tasks.ID`).join(' UNION ALL ')
})), NULL)`

/** What entries tell of beyond the first thing. Only of these the long texts have to be read. */
const severalInTask = Object.entries(recorded.DataEntries.several).map((
  [type, list],
) => ` + coalesce((SELECT sum(iif(json_valid(Data ->> 'Payload'), json_array_length(Data ->> 'Payload', '$.${list}'), 1) - 1)
    FROM DataEntries WHERE UPPER(TaskID) = Tasks.ID AND ${entryType} = ${type}), 0)`).join('')

/** How much lies in a task's tables, by the names that screens use. */
const countsJSON = `json_object(${
  Object.entries(counts).map(([name, from]) => `'${name}', (SELECT count(*) ${from})${name === recorded.DataEntries.counted ? severalInTask : ''}`).join(', ')
}, '_NewDeliveryNotes', ${noteLines}, '_LastRecorded', ${latestRecord})`

/** As the database gives them, with the time of the latest record. */
type Counted = RecordCounts & { _LastRecorded: WallTime | null }

const split = ({ _LastRecorded: lastRecorded, ...all }: Counted): { counts: RecordCounts; lastRecorded: WallTime | null } => ({ counts: all, lastRecorded })

/** Null when the task has just left the device. */
export async function countRecords(key: string): Promise<ReturnType<typeof split> | null> {
  const [row] = await read<{ counts: string }>(`SELECT ${countsJSON} AS counts FROM Tasks WHERE ID = ?`, [key])
  return row ? split(JSON.parse(row.counts) as Counted) : null
}

const fields = [
  'UserID',
  'ClientName',
  'ClientAddress',
  'Title',
  'ScheduledStartDate',
  'OverdueDateTime',
  'ActualStartDate',
  'ActualFinishDate',
  'DurationType',
  'DurationValue',
  'DateTimeComplete',
  'Notes',
  'Brisvo',
  'Type',
] as const satisfies (keyof TaskFields)[]
const flags = ['Unscheduled', 'Complete', 'IsServerCompletePending', 'IsReported'] as const satisfies (keyof TaskFields)[]

/** A task as lists and the calendar show it: plain data from its row, without its records. */
export interface TaskLine
  extends Pick<TaskFields, (typeof fields)[number] | (typeof flags)[number] | 'ID' | 'SyncDate' | 'DateModified' | 'ClientID' | 'Dirty'>
{
  key: string
  counts: RecordCounts
  lastRecorded: WallTime | null
  /** The client, when the device has it. */
  client: LineClient | null
  herd: { Animals: number; LastGetAnimals: WallTime | null } | null
}

export interface LineClient {
  Phone: string
  Line1: string
  Postcode: string
  Latitude: string | number
  Longitude: string | number
}

const valuesOf = (data: string, paths: readonly string[]): string => `json_extract(${data}, ${paths.map((path) => `'$.${path}'`).join(', ')})`

/** A line in one value: a month of a large practice with a column for each field takes six times as long. */
const lineJSON = `json_array(
  Tasks.ID, Tasks.TaskID, Tasks.SyncDate, Tasks.DateModified, Tasks.ClientID, Tasks.Dirty, ${countsJSON},
  ${valuesOf('Tasks.Data', [...fields, ...flags])}, Clients.Animals, ${
    valuesOf('Clients.Data', ['LastGetAnimals', 'Phone', 'Address.Line1', 'Address.Postcode', 'Address.Latitude', 'Address.Longitude'])
  })`

type LineValues = [
  key: string,
  ID: string,
  SyncDate: WallTime | null,
  DateModified: WallTime,
  ClientID: string,
  Dirty: 'true' | 'false',
  counts: Counted,
  values: unknown[],
  Animals: number,
  client: [WallTime | null, string, string, string, string | number, string | number] | null,
]

function lineOf(text: string): TaskLine {
  const [key, ID, SyncDate, DateModified, ClientID, Dirty, counted, values, Animals, client] = JSON.parse(text) as LineValues
  const line: Record<string, unknown> = { key, ID, SyncDate, DateModified, ClientID, Dirty: Dirty === 'true', ...split(counted), client: null, herd: null }
  fields.forEach((name, index) => (line[name] = values[index]))
  flags.forEach((name, index) => (line[name] = !!values[fields.length + index]))
  if (client) {
    const [LastGetAnimals, Phone, Line1, Postcode, Latitude, Longitude] = client
    line.client = { Phone, Line1, Postcode, Latitude, Longitude }
    line.herd = { Animals, LastGetAnimals }
  }
  return line as unknown as TaskLine
}

/** The tasks that fit, in the order of their dates. `?1` is the user. */
async function readLines(condition: string, params: readonly Value[], order = 'coalesce(Due, Scheduled)', limit = -1): Promise<TaskLine[]> {
  const rows = await read<{ line: string }>(
    `SELECT ${lineJSON} AS line FROM Tasks LEFT JOIN Clients ON UPPER(Clients.ID) = Tasks.ClientID WHERE ${condition} ORDER BY ${order}, Tasks.rowid LIMIT ${limit}`,
    [session.currentUser, ...params],
  )
  return rows.map(({ line }) => lineOf(line))
}

/** The user's tasks with an appointment and those without, each found by an index of its own: a common condition would look at every task. */
const eitherOf = (planned: string, due: string): string =>
  `Tasks.rowid IN (SELECT rowid FROM Tasks WHERE TaskManagerID = ?1 AND Due IS NULL AND ${planned} UNION ALL SELECT rowid FROM Tasks WHERE TaskManagerID = ?1 AND ${due})`

/** What a list of these days shows: tasks planned for them, and open ones without an appointment whenever they were written down. */
export const tasksBetween = (start: WallTime, end: WallTime): Promise<TaskLine[]> =>
  readLines(eitherOf('Scheduled >= ?2 AND Scheduled < ?3', "Due IS NOT NULL AND (Complete = 'false' OR (Due >= ?2 AND Due < ?3))"), [start, end])

/** What the first screen needs to know. None of it depends on the days that the calendar shows. */
export interface TaskOverview {
  /** Planned for today, or due later today. */
  today: TaskLine[]
  /** The first one planned for a later day. */
  coming: TaskLine | null
  /** Due without an appointment, or planned for an earlier day and neither done nor called off. The newest first. */
  overdue: TaskLine[]
  overdueCount: number
  /** Open tasks with records, which the practice gets with the completed task. The oldest first. */
  unfinished: UnfinishedTask[]
}

export interface UnfinishedTask extends Pick<TaskFields, 'Title' | 'ClientName' | 'ScheduledStartDate'> {
  key: string
  /** How many records, as its line says it: none where it holds answers alone. */
  count: number
}

const open = "Complete = 'false' AND coalesce(SyncDate, '') = ''"
/** From the records to their tasks: there are many more tasks than records. */
const unfinished =
  `SELECT Tasks.ID AS key, Tasks.Data ->> 'Title' AS Title, Tasks.Data ->> 'ClientName' AS ClientName, coalesce(Due, Scheduled) AS ScheduledStartDate, sum(records.count)${severalInTask} AS count
  FROM (${
    countedRows().map(source).map(({ visits, others, going, isData }) =>
      `SELECT UPPER(${visits}.TaskID) AS task, sum(${isData}) AS count FROM ${visits} ${others} WHERE TRUE ${going} GROUP BY 1`
    ).join(' UNION ALL ')
  }) AS records
  CROSS JOIN Tasks ON Tasks.ID = records.task WHERE Tasks.TaskManagerID = ?1 AND ${open} GROUP BY Tasks.ID ORDER BY Scheduled`
/** Open tasks on which somebody has recorded: they wait on this device alone. */
export const unfinishedTasks = (): Promise<UnfinishedTask[]> => read<UnfinishedTask>(unfinished, [session.currentUser])

/** Who has not got to it in a month will not find it here. */
const overdueDays = 30

export async function taskOverview(now = dayjs(), most = 5): Promise<TaskOverview> {
  const [today, tomorrow, monthAgo, moment] = [now.startOf('day'), now.add(1, 'day').startOf('day'), now.subtract(overdueDays, 'day'), now].map((date) =>
    localText(date)
  )
  const ofDay = eitherOf('Scheduled >= ?2 AND Scheduled < ?3', "Due >= ?2 AND Due < ?3 AND (Complete = 'true' OR Due >= ?4)")
  const late = eitherOf(`Scheduled >= ?2 AND Scheduled < ?3 AND ${open}`, `Due < ?4 AND ${open}`)
  const lateParams = [monthAgo!, today!, moment!]
  const [ofToday, [coming], overdue, [count], left] = await Promise.all([
    readLines(ofDay, [today!, tomorrow!, moment!]),
    readLines(`TaskManagerID = ?1 AND Scheduled >= ?2 AND Due IS NULL AND ${open}`, [tomorrow!], 'Scheduled', 1),
    readLines(late, lateParams, 'coalesce(Due, Scheduled) DESC', most),
    read<{ count: number }>(`SELECT count(*) AS count FROM Tasks WHERE ${late}`, [session.currentUser, ...lateParams]),
    unfinishedTasks(),
  ])
  return { today: ofToday, coming: coming ?? null, overdue, overdueCount: count!.count, unfinished: left }
}
