/*
 * Carries alerts between the practice's server and the local table. What comes down is merged in a
 * store job, and rows marked as Dirty go up one to a request. Both ways share one turn and one
 * counter, `alertsChanged`: it has to go up after a write has finished, because the tiles are
 * counted again from then on. The date stamped at the end of an upload is read again by the
 * clean-up of old alerts and by the next upload.
 */
import { watch } from 'vue'
import { localText, readDate, utcText } from '@/core/dates'
import type { Edits } from '@/core/edits'
import { RecordError, tryAddBreadcrumb } from '@/core/errors'
import { dropNames } from '@/core/model'
import { isOn, session } from '@/core/session'
import { alertsChanged, countAlerts } from '@/data/alerts'
import type { AlertRecord, AlertsPayload } from '@/data/contract/alerts'
import { fetchKind, practiceTime, registerIncoming, registerLoader, registerOutgoing } from '@/data/exchange'
import { editsAccepted } from '@/data/fields'
import { waitingRows, type Selection } from '@/data/outbox'
import { post, postInParts, type InParts } from '@/data/server'
import { read, work, write } from '@/data/store'
import { Alerts, type Row } from '@/data/tables'
import { settings } from '@/data/user/settings'
import { alertKinds } from '@/static/alertKinds'
import { solutions } from '@/static/modules'
import { TaskManager, viewModel } from '../user/TaskManager'
import { AlertModel, titleOf } from './AlertModel'

const turn = 'alerts'

// The tiles of the first screen follow whatever changes.
watch(alertsChanged, () => void countAlerts().then((counts) => (viewModel._Alerts = counts)).catch(RecordError))

/**
 * The number itself means nothing. Several bumps in the same tick lead to one recount.
 */
const alertsWereStored = (): void => void alertsChanged.value++

export const alertsDownload = registerIncoming<InParts<AlertsPayload, 'Alerts'>>({
  operation: 'GetAlerts',
  permission: 'GetAlerts',
  text: 'UpdatingAlerts',
  date: 'LastGetAlertsDate',
  turn,
  isWanted: () => isOn(solutions.Alerts),
  fetch: (since) => postInParts('GetAlerts', { since }, ['Alerts']),
  fromLogin: ({ MyAlerts }) => MyAlerts,
  async store({ Alerts: list, RedundantAlerts }) {
    // The round trip through JSON leaves plain data, without the methods of the model.
    const blank = JSON.parse(JSON.stringify(new AlertModel())) as AlertRecord
    // An answer without RedundantAlerts counts as an empty list. If the merge fails, the counter
    // stays as it is.
    await work('mergeAlerts', list, { owner: session.currentUser, redundant: (RedundantAlerts ?? []).map(({ ID }) => ID) }, blank)
    alertsWereStored()
  },
})

/** By the practice's clock: what a wrong one here deletes would not come again. */
async function deleteOldAlerts(): Promise<void> {
  const [today, sent] = [readDate(settings.LastGetAlertsDate), readDate(settings.LastSyncAlertDate)]
  // Before the first download there is no date to count back from, so nothing is deleted.
  if (!today) return
  // Kinds without an expiry are left out. With a setting of 30 days and a last download on 31
  // March, the limit for that flag is 1 March.
  const oldest = Object.fromEntries(alertKinds.flatMap(({ flag, expiry }) => (expiry ? [[flag, utcText(today.subtract(settings[expiry], 'day'))]] : [])))
  // If nothing has been sent yet, one year before the last download takes the place of that date.
  const gone = await work('cleanAlerts', session.currentUser, { sent: utcText(sent ?? today.subtract(1, 'year')), oldest })
  if (gone) alertsWereStored()
}

registerLoader(async () => {
  alertsWereStored()
  // Loading doesn't wait for this, and a failure is only recorded.
  void deleteOldAlerts().catch(RecordError)
})

/** What the practice knows better, or needn't know. */
const notSent = [
  'VetName',
  'ClientName',
  'ClientPhone',
  'ClientEmail',
  'HoldingName',
  'PracticeID',
  'PracticeName',
  'Title',
  'Description',
  'Date',
  'Link',
  'HasImage',
  'AlertID',
  'IsAlert',
  'IsOpportunity',
  'IsTreatment',
  'IsDocument',
  'IsReported',
  'Signature',
  'CategoriesChanged',
  'Vet',
  'Client',
  'Holding',
  'Data',
  'DataFilter',
  'RelativeImagePath',
  'AbsoluteImagePath',
  'GroupedData',
  'DateModified',
  'IsSelected',
  'CurrentAnimal',
  'Header',
  'href',
  'DescriptionEllipsis',
  'TitleEllipsis',
  'Information',
]

/** An item as it travels: in an envelope that lacks the same names. */
function sentAlert(alert: AlertModel): { Alerts: { Alerts: Partial<AlertRecord>[] } } {
  // A spread copies an object's own fields alone, so these two are read by name to be there in any
  // case.
  const { IsReadOnly, SubHeader } = alert
  const envelope = Object.assign(new TaskManager(), { Alerts: [{ ...alert, IsReadOnly, SubHeader }] })
  return JSON.parse(JSON.stringify({ Alerts: envelope }, dropNames(notSent))) as { Alerts: { Alerts: Partial<AlertRecord>[] } }
}

/**
 * A function, so that the user is read at each call. Dirty is compared as the text 'true'.
 */
const changed = (): Selection => ({ sql: "TaskManagerID = ? AND Dirty = 'true'", params: [session.currentUser] })

/** How many went since somebody asked. */
export const syncedAlertIds = new Set<string>()

/** Items that the user has changed, one for each request. */
export const alertQueue = registerOutgoing<Row<(typeof Alerts)['columns']>>({
  operation: 'SyncAlerts',
  permission: 'SyncAlerts',
  text: 'SyncingAlerts',
  turn,
  news: () => fetchKind(alertsDownload),
  ...waitingRows(Alerts, changed),
  async send([row]) {
    const alert = new AlertModel(JSON.parse(row!.Data) as AlertRecord)
    tryAddBreadcrumb('SyncAlerts', alert.ID)
    await post('SyncAlerts', {
      alerts: sentAlert(alert),
      edits: { [alert.ID]: JSON.parse(String(row!.Edited)) as Edits },
      userID: session.currentUser,
      lastUpdateDate: practiceTime(settings.LastSyncAlertDate),
      practiceID: viewModel.PracticeID,
      deviceID: viewModel.Device,
      lastGetTasksDate: practiceTime(settings.LastGetTasksDate),
      lastGetClientsDate: practiceTime(settings.LastGetClientsDate),
      lastGetAlertsDate: practiceTime(settings.LastGetAlertsDate),
    })
    // Reached only when the request has succeeded. An item that goes twice counts once.
    syncedAlertIds.add(String(row!.ID))
  },
  accepted: async ([row]) => {
    await write(editsAccepted(Alerts, row!), '')
    alertsWereStored()
  },
  name: ({ Data }) => titleOf(JSON.parse(Data) as AlertRecord),
  // Unlike `changed`, this takes in the rows of all users on the device.
  everybodys: () => read("SELECT *, UPPER(TaskManagerID) AS Owner FROM Alerts WHERE Dirty = 'true' ORDER BY rowid"),
  finished: () => settings.stamp('LastSyncAlertDate', localText()),
})
