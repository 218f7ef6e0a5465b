import { readDate, utcText, type UtcTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { alertKinds } from '@/static/alertKinds'
import type { AlertRecord, AskedTreatment, ReceivedAlert } from '../contract/alerts'
import { Alerts, Alerts_Data, Treatments } from '../tables'
import type { TaskDatabase } from './jobs'
import { mergeRows } from './merge'

export interface AlertsMerge {
  owner: string
  /** What the practice has taken away. */
  redundant: readonly string[]
}

/** The key of an item's picture, which lies beside its other data. */
export const pictureKey = (alert: string): string => `${upper(alert)} Image`

/** Takes over the practice's items. What was done here and not sent yet stays done. */
export function* mergeAlerts(database: TaskDatabase, items: ArrayBuffer, { owner, redundant }: AlertsMerge, blank: AlertRecord): Generator<void, number> {
  function put(alert: string, key: string, data: unknown, date: string): void {
    const text = JSON.stringify(data)
    // A picture comes with every change of its item, and takes far longer to write than to compare.
    if (database.query('SELECT 1 FROM Alerts_Data WHERE ID = ? AND Data = ?', [key, text]).length) return
    database.run(Alerts_Data.insertion(Alerts_Data.columns).sql, [alert, key, text, date])
  }
  const came = yield* mergeRows(database, Alerts, items, blank, {
    owner,
    // Lists find and order them by that text. Without a date, no list would ever show them.
    settle: (alert) => ({ ...alert, Date: utcText(readDate(alert.Date) ?? readDate(alert.DateModified) ?? undefined) }),
    // What is done and was cleaned away here doesn't come again.
    isNews: (theirs, before) => !theirs.IsComplete || !!before || hasNewReport(theirs),
    keep(alert, before, received) {
      keepOwn(alert, before, received)
      keepDecisions(database, owner, alert, received)
    },
    more({ Data, Image, DateModified }: ReceivedAlert, ID) {
      if (Data !== undefined && Data !== null) put(ID, ID, Data, DateModified ?? '')
      if (Image) put(ID, pictureKey(ID), Image, DateModified ?? '')
    },
  })
  for (const id of redundant) database.run('DELETE FROM Alerts WHERE TaskManagerID = ? AND UPPER(ID) = ?', [owner, upper(id)])
  dropUnowned(database)
  return came.size + redundant.length
}

const hasNewReport = ({ IsLabResult, ImageLocation, CompletedImageLocation }: AlertRecord): boolean => IsLabResult && ImageLocation !== CompletedImageLocation

/**
 * What never goes up, and so never comes back; strokes count until another device has changed the signature. Another report of the
 * laboratory's is unread, and opens a result again that was completed here before the practice knew.
 */
function keepOwn(alert: AlertRecord, before: AlertRecord | null, received: ReceivedAlert): void {
  if (!before) return
  const isSignedAnew = typeof received.SignatureImage === 'string' && alert.SignatureImage !== before.SignatureImage
  alert.Signature = isSignedAnew ? '' : before.Signature
  alert.IsReported ||= before.IsReported
  if (!alert.IsLabResult || !before.ImageLocation || !alert.ImageLocation || alert.ImageLocation === before.ImageLocation) return
  alert.Read = false
  if (alert.IsComplete && !received.IsComplete) Object.assign(alert, { IsComplete: false, CompletedDate: null, IsReopenedWithNewReport: true })
}

/** A treatment list comes as the user has decided on it, which the practice may not know yet, and is complete with the last decision. */
function keepDecisions(database: TaskDatabase, owner: string, alert: AlertRecord, received: ReceivedAlert): void {
  if (!alert.IsTreatment || !Array.isArray(received.Data) || !received.Data.length) return
  const rows = database.query<{ ID: string; Data: string }>(`SELECT ID, Data FROM ${Treatments.name} WHERE ${Treatments.owner} = ?`, [owner])
  const decisions = new Map(rows.map(({ ID, Data }) => [upper(ID), JSON.parse(Data) as Partial<AskedTreatment>]))
  const treatments = (received.Data as AskedTreatment[]).map((treatment) => ({ ...treatment, ...decisions.get(upper(treatment.TreatmentID)) }))
  received.Data = treatments
  alert.IsComplete = !!received.IsComplete || treatments.every(({ Confirmed, Rejected }) => Confirmed || Rejected)
  alert.CompletedDate = alert.IsComplete ? alert.CompletedDate || utcText() : null
}

/** Somebody else on this device may still have the item. */
const dropUnowned = (database: TaskDatabase): void => database.run('DELETE FROM Alerts_Data WHERE UPPER(AlertID) NOT IN (SELECT UPPER(ID) FROM Alerts)')

export interface AlertLimits {
  /** Until when the practice has heard what was done here. */
  sent: UtcTime
  /** The first day that counts, by the column of each kind; null for those that stay. */
  oldest: Readonly<Partial<Record<string, UtcTime>>>
}

/** Frees the device of old items and of those that are done. What waits to be sent stays, and so does a new report that nobody has read. Gives how many went. */
export function* cleanAlerts(database: TaskDatabase, user: string, { sent, oldest }: AlertLimits): Generator<void, number> {
  const unread = "(IsLab = 'true' AND Data ->> 'ImageLocation' <> Data ->> 'CompletedImageLocation' AND Data ->> 'Read' IS NOT 1)"
  const expired = alertKinds.filter(({ flag }) => oldest[flag]).map(({ column, flag }) => ({ sql: `(${column} = 'true' AND Date < ?)`, date: oldest[flag]! }))
  // Of a treatment list, only what was decided goes up.
  const isSent = `(IsTre = 'false' OR NOT EXISTS (SELECT 1 FROM Alerts_Data AS list, json_each(list.Data) AS asked, Treatments
    WHERE list.ID = Alerts.ID AND Treatments.UserID = Alerts.TaskManagerID AND Treatments.ID = UPPER(asked.value ->> 'TreatmentID')))`
  // What was rejected here alone would come back with the next change of the item.
  const isKnown = "(IsArchive IS NOT 'true' OR Edited ->> 'IsArchive' IS NULL)"
  const gone = database.query<{ ID: string }>(
    `SELECT ID FROM Alerts WHERE TaskManagerID = ? AND Dirty IS NOT 'true' AND ${isSent} AND (
      ((IsArchive = 'true' OR Complete = 'true') AND DateModified < ? AND ${isKnown} AND NOT ${unread}) OR ${
        expired.map(({ sql }) => sql).join(' OR ') || 'FALSE'
      })`,
    [user, sent, ...expired.map(({ date }) => date)],
  )
  for (const { ID } of gone) database.run('DELETE FROM Alerts WHERE TaskManagerID = ? AND ID = ?', [user, ID])
  if (gone.length) dropUnowned(database)
  yield
  return gone.length
}
