import { utcText } from '@/core/dates'
import { changedParts } from '@/core/edits'
import { upper } from '@/core/ids'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { alertColumns } from '@/data/alertRow'
import { alertsChanged } from '@/data/alerts'
import type { AlertRecord } from '@/data/contract/alerts'
import { editQuietly, editRecord } from '@/data/fields'
import { drain } from '@/data/outbox'
import { inBatch, read, write, type Batch } from '@/data/store'
import { Alerts, Alerts_Data } from '@/data/tables'
import { pictureKey } from '@/data/worker/alerts'
import { AlertModel } from './AlertModel'
import { alertQueue } from './exchange'

/** The item with this ID, if the user has it. */
export async function findAlert(id: string): Promise<AlertModel | null> {
  const row = await Alerts.find([session.currentUser, id])
  return row && new AlertModel(JSON.parse(row.Data) as AlertRecord)
}

/** What came with an item: its treatments or cell counts. */
export const dataOf = <T>({ ID }: Pick<AlertRecord, 'ID'>): Promise<T | null> => stored<T>(upper(ID))

/** Its picture, as base64 text. */
export const pictureOf = ({ ID }: Pick<AlertRecord, 'ID'>): Promise<string | null> => stored<string>(pictureKey(ID))

async function stored<T>(key: string): Promise<T | null> {
  const row = await Alerts_Data.find([key])
  return row && (JSON.parse(row.Data) as T)
}

type Changes = Partial<AlertRecord>

/**
 * Adds what the user has changed on an item to a batch, which sends it to the practice. Gives what brings the item up to date
 * once that is on disk. Farmers send their documents alone: of all else, the practice hears by their treatments.
 */
export function addAlertChanges(alert: AlertModel, changes: Changes, batch: Batch): () => void {
  const before = Object.fromEntries(Object.keys(changes).map((field) => [field, alert[field as keyof AlertRecord]]))
  if (!changedParts(before, changes).length) return () => {}
  // With those that happened to be so already: a holding belongs to its client, and a colleague's would come in between.
  const parts = Object.keys(changes)
  const key = [session.currentUser, upper(alert.ID)]
  const columns = alertColumns({ ...alert, ...changes })
  const isSent = session.isBrisvo || alert.IsDocument
  const DateModified = utcText()
  batch.add(isSent ? editRecord(Alerts, key, changes, parts, columns, DateModified) : editQuietly(Alerts, key, { ...changes, DateModified }, parts, columns))
  return () => {
    Object.assign(alert, changes, { DateModified, ...(isSent && { Dirty: true }) })
    alertsChanged.value++
    if (isSent) void drain(alertQueue)
  }
}

export const changeAlert = (alert: AlertModel, changes: Changes): Promise<void> => changeAlerts([alert], changes)

/** The same change on several items. */
export async function changeAlerts(alerts: readonly AlertModel[], changes: Changes): Promise<void> {
  const done: (() => void)[] = []
  await inBatch(res.Saving, (batch) => void done.push(...alerts.map((alert) => addAlertChanges(alert, changes, batch))))
  for (const finish of done) finish()
}

/** Opening an item is no news for the practice: it hears of it with the next change. */
export async function markRead(alert: AlertModel): Promise<void> {
  if (alert.Read) return
  await write([editQuietly(Alerts, [session.currentUser, upper(alert.ID)], { Read: true }, ['Read'])], '')
  alert.Read = true
  alertsChanged.value++
}

/** Of several items, as the lists have chosen them. */
export async function findAlerts(ids: readonly string[]): Promise<AlertModel[]> {
  const rows = await read<{ Data: string }>('SELECT Data FROM Alerts WHERE TaskManagerID = ? AND ID IN (SELECT value FROM json_each(?))', [
    session.currentUser,
    JSON.stringify(ids.map(upper)),
  ])
  return rows.map(({ Data }) => new AlertModel(JSON.parse(Data) as AlertRecord))
}
