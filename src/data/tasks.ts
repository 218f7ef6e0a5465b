import { shallowRef } from 'vue'
import { dayjs, localText, type WallTime } from '@/core/dates'
import { session } from '@/core/session'
import type { TaskFields } from './contract'
import type { Value } from './statements'
import { read } from './store'

/** Changes whenever stored tasks have changed; lists then read them anew. */
export const tasksChanged = shallowRef(0)

const counts = {
  _DataEntries: 'FROM DataEntries WHERE UPPER(TaskID) = Tasks.ID',
  _VetTech: 'FROM VetTechs JOIN VetTechs_DataEntries ON UPPER(VetTechID) = UPPER(VetTechs.ID) WHERE UPPER(TaskID) = Tasks.ID',
  _ExamTreat: 'FROM ExamTreat WHERE UPPER(TaskID) = Tasks.ID',
  _SyndromicCases: 'FROM SyndromicCases WHERE UPPER(TaskID) = Tasks.ID',
  // Neither the laboratory's own record nor the steps of protocols count.
  _Udder: 'FROM Udder_Data WHERE UPPER(TaskID) = Tasks.ID AND Type NOT IN (5, 8)',
  _LabTest: 'FROM LabCase_Data WHERE UPPER(TaskID) = Tasks.ID AND Type <> 0',
  _DeliveryNotes: 'FROM DeliveryNote_Products WHERE UPPER(DeliveryNoteID) = Tasks.ID',
} as const

const noteLines = ['Product', 'Service', 'ClinicalNote'].map((kind) => `(SELECT count(*) FROM NewDeliveryNote_${kind} WHERE UPPER(DeliveryNoteID) = Tasks.ID)`).join(' + ')

/** How much lies in a task's tables, by the names that screens use. */
const countColumns = `${Object.entries(counts).map(([name, from]) => `(SELECT count(*) ${from}) AS ${name}`).join(', ')}, ${noteLines} AS _NewDeliveryNotes`

const countNames = [...Object.keys(counts), '_NewDeliveryNotes'] as (keyof TaskCounts)[]

export type TaskCounts = Record<keyof typeof counts | '_NewDeliveryNotes', number>

export async function countRecords(key: string): Promise<TaskCounts> {
  const [row] = await read<TaskCounts>(`SELECT ${countColumns} FROM Tasks WHERE ID = ?`, [key])
  if (!row) throw new Error(`There is no task ${key}`)
  return row
}

const fields = [
  'UserID', 'ClientName', 'ClientAddress', 'Title', 'ScheduledStartDate', 'OverdueDateTime', 'ActualStartDate', 'ActualFinishDate', 'DurationType', 'DurationValue',
  'DateTimeComplete', 'Notes', 'Brisvo', 'Type',
] as const satisfies (keyof TaskFields)[]
const flags = ['Unscheduled', 'Complete', 'IsServerCompletePending', 'IsReported'] as const satisfies (keyof TaskFields)[]

/** A task as lists and the calendar show it: plain data from its row, without its records. */
export interface TaskLine extends Pick<TaskFields, (typeof fields)[number] | (typeof flags)[number] | 'ID' | 'SyncDate' | 'DateModified' | 'ClientID' | 'Dirty'> {
  key: string
  counts: TaskCounts
  /** The client, when the device has it. */
  client: LineClient | null
  herd: { Animals: number; LastGetAnimals: WallTime | null } | null
}

interface LineClient {
  Phone: string
  Line1: string
  Postcode: string
  Latitude: string | number
  Longitude: string | number
}

type Row = TaskLine & TaskCounts & LineClient & { hasClient: 0 | 1; Animals: number; LastGetAnimals: WallTime | null }

const columns = `
  Tasks.ID AS key, Tasks.TaskID AS ID, Tasks.SyncDate, Tasks.DateModified, Tasks.ClientID, Tasks.Dirty = 'true' AS Dirty,
  ${[...fields, ...flags].map((name) => `Tasks.Data ->> '${name}' AS ${name}`).join(', ')},
  Clients.ID IS NOT NULL AS hasClient, Clients.Animals, Clients.Data ->> 'LastGetAnimals' AS LastGetAnimals, Clients.Data ->> 'Phone' AS Phone,
  ${['Line1', 'Postcode', 'Latitude', 'Longitude'].map((name) => `Clients.Data ->> '$.Address.${name}' AS ${name}`).join(', ')},
  ${countColumns}`

/** The user's tasks that fit, in the order of their dates. */
async function readLines(condition: string, params: readonly Value[], order = 'coalesce(Due, Scheduled)', limit = -1): Promise<TaskLine[]> {
  const rows = await read<Row>(
    `SELECT ${columns} FROM Tasks LEFT JOIN Clients ON UPPER(Clients.ID) = Tasks.ClientID WHERE Tasks.TaskManagerID = ? AND ${condition} ORDER BY ${order}, Tasks.rowid LIMIT ${limit}`,
    [session.currentUser, ...params],
  )
  return rows.map(lineOf)
}

function lineOf(row: Row): TaskLine {
  const { hasClient, Animals, LastGetAnimals, Phone, Line1, Postcode, Latitude, Longitude, ...line } = row
  for (const flag of [...flags, 'Dirty'] as const) line[flag] = !!line[flag]
  return {
    ...line,
    counts: Object.fromEntries(countNames.map((name) => [name, row[name]])) as TaskCounts,
    client: hasClient ? { Phone, Line1, Postcode, Latitude, Longitude } : null,
    herd: hasClient ? { Animals, LastGetAnimals } : null,
  }
}

/** What a list of these days shows: tasks planned for them, and open ones without an appointment whenever they were written down. */
export const tasksBetween = (start: WallTime, end: WallTime): Promise<TaskLine[]> =>
  readLines("((Due IS NULL AND Scheduled >= ? AND Scheduled < ?) OR (Due IS NOT NULL AND (Complete = 'false' OR (Due >= ? AND Due < ?))))", [start, end, start, end])

/** What the first screen needs to know. None of it depends on the days that the calendar shows. */
export interface TaskOverview {
  /** The visit that the vet is at, else the next one of today, else the next of all. */
  next: TaskLine | null
  today: TaskLine[]
  /** Due without an appointment, or planned for an earlier day and neither done nor called off. The newest first. */
  overdue: TaskLine[]
  overdueCount: number
}

const open = "Complete = 'false' AND coalesce(SyncDate, '') = ''"
/** Who has not got to it in a month will not find it here. */
const overdueDays = 30

export async function taskOverview(now = dayjs(), most = 5): Promise<TaskOverview> {
  const [today, tomorrow, monthAgo, moment] = [now.startOf('day'), now.add(1, 'day').startOf('day'), now.subtract(overdueDays, 'day'), now].map((date) => localText(date))
  const late = `${open} AND ((Due IS NOT NULL AND Due < ?) OR (Due IS NULL AND Scheduled >= ? AND Scheduled < ?))`
  const lateParams = [moment!, monthAgo!, today!]
  const [ofToday, [coming], overdue, [count]] = await Promise.all([
    readLines('Scheduled >= ? AND Scheduled < ? AND Due IS NULL', [today!, tomorrow!]),
    readLines(`${open} AND Due IS NULL AND Scheduled >= ?`, [tomorrow!], 'Scheduled', 1),
    readLines(late, lateParams, 'coalesce(Due, Scheduled) DESC', most),
    read<{ count: number }>(`SELECT count(*) AS count FROM Tasks WHERE TaskManagerID = ? AND ${late}`, [session.currentUser, ...lateParams]),
  ])
  const left = ofToday.filter((task) => !task.Complete)
  const next = left.find((task) => task.ActualStartDate && !task.ActualFinishDate) ?? left.find((task) => !task.ActualFinishDate) ?? coming ?? null
  return { next, today: ofToday, overdue, overdueCount: count!.count }
}
