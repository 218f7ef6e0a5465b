import { shallowRef } from 'vue'
import type { UtcTime } from '@/core/dates'
import { session } from '@/core/session'
import { alertKinds } from '@/static/alertKinds'
import type { AlertRecord } from './contract/alerts'
import type { Value } from './statements'
import { read } from './store'

/** Changes whenever stored items of the inbox have changed; lists then read them anew. */
export const alertsChanged = shallowRef(0)

const texts = [
  'UserID',
  'VetID',
  'VetName',
  'ClientName',
  'HoldingName',
  'Title',
  'TitleKeyValue',
  'Description',
  'DescriptionXlation',
] as const satisfies (keyof AlertRecord)[]
const flags = ['Read', 'IsReported', 'IsClientContacted', 'IsDeleted'] as const satisfies (keyof AlertRecord)[]

/** An item as lists show it: plain data from its row. */
export interface AlertLine
  extends Pick<AlertRecord, (typeof texts)[number] | (typeof flags)[number] | 'ID' | 'ClientID' | 'Date' | 'IsComplete' | 'IsArchive'>
{
  /** The number of its kind, in `alertKinds`. */
  type: number
  isSigned: boolean
  /** How many treatments a list asks for. */
  treatments: number
  /** Of which nobody has said yet what became of them. */
  undecided: number
}

const paths = [...texts, ...flags].map((name) => `'$.${name}'`).join(', ')
const isSigned = "coalesce(Alerts.Data ->> 'Signature', '') <> '' OR coalesce(Alerts.Data ->> 'SignatureImage', '') <> ''"
/** In one value, as a line of tasks. */
const lineJSON = `json_array(Alerts.ID, Alerts.ClientID, Alerts.Date, Alerts.Complete, Alerts.IsArchive, Alerts.Type, ${isSigned},
  iif(Alerts.IsTre = 'true', (SELECT count(*) || ' ' || count(*) FILTER (WHERE NOT (coalesce(value ->> 'Confirmed', 0) OR coalesce(value ->> 'Rejected', 0)))
    FROM Alerts_Data, json_each(Alerts_Data.Data) WHERE UPPER(Alerts_Data.ID) = Alerts.ID), NULL), json_extract(Alerts.Data, ${paths}))`

type LineValues = [string, string, UtcTime, string, string, number, number, string | null, unknown[]]

function lineOf(text: string): AlertLine {
  const [ID, ClientID, Date, Complete, IsArchive, type, signed, treatments, values] = JSON.parse(text) as LineValues
  const [all, undecided] = (treatments ?? '0 0').split(' ').map(Number) as [number, number]
  return {
    ...Object.fromEntries(texts.map((name, index) => [name, values[index] ?? ''])),
    ...Object.fromEntries(flags.map((name, index) => [name, !!values[texts.length + index]])),
    ID,
    ClientID,
    Date,
    IsComplete: Complete === 'true',
    IsArchive: IsArchive === 'true',
    type,
    isSigned: !!signed,
    treatments: all,
    undecided,
  } as AlertLine
}

/** The user's items that fit, the newest first. */
async function readLines(condition: string, params: readonly Value[]): Promise<AlertLine[]> {
  const rows = await read<{ line: string }>(`SELECT ${lineJSON} AS line FROM Alerts WHERE TaskManagerID = ? AND ${condition} ORDER BY Date DESC, ID`, [
    session.currentUser,
    ...params,
  ])
  return rows.map(({ line }) => lineOf(line))
}

export const alertsBetween = (start: UtcTime, end: UtcTime): Promise<AlertLine[]> => readLines('Date >= ? AND Date < ?', [start, end])

export const alertsOfClient = (client: string): Promise<AlertLine[]> => readLines("coalesce(ClientID, '') <> '' AND UPPER(ClientID) = UPPER(?)", [client])

/** How many items wait, by the names of their counters: all, and the open ones of each kind. What was rejected or deleted doesn't. */
export async function countAlerts(): Promise<Record<'Alerts' | (typeof alertKinds)[number]['counter'], number>> {
  const open = alertKinds.map(({ type, counter }) => `sum(Type = ${type} AND Complete = 'false') AS ${counter}`).join(', ')
  const [counts] = await read<Record<string, number | null>>(
    `SELECT count(*) AS Alerts, ${open} FROM Alerts WHERE TaskManagerID = ? AND IsArchive = 'false' AND Data ->> 'IsDeleted' IS NOT 1`,
    [session.currentUser],
  )
  return Object.fromEntries(Object.entries(counts!).map(([name, count]) => [name, count ?? 0])) as Awaited<ReturnType<typeof countAlerts>>
}
