import { shallowRef, watch } from 'vue'
import { localText, readDate } from '@/core/dates'
import { ask, toast } from '@/core/dialogs'
import { BrisvoErrorHandler } from '@/core/errors'
import { sameId, upper } from '@/core/ids'
import { appRouting, type RouteContext } from '@/core/routing'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { alertsChanged, type AlertLine } from '@/data/alerts'
import { titleOf, type AlertModel } from '@/models/alerts/AlertModel'
import { changeAlert, findAlert, markRead } from '@/models/alerts/store'
import { addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { askWhetherComplete, reopen } from './documents'
import { rejection } from './inbox'

/** The item on screen, wherever it shows: beside the inbox, on a page of its own, or over a client's summary. */
export const currentAlert = shallowRef<AlertModel | null>(null)

/** Shows an item, which is read from then on. False when the user has it no more. */
export async function showAlert(id: string): Promise<boolean> {
  const alert = await findAlert(id)
  currentAlert.value = alert
  if (alert) await markRead(alert)
  else toast.warning(res.NoAlertsAvailable)
  return !!alert
}

// What others have done to it shows at once. Who edits something in a dialog has a copy of their own.
watch(alertsChanged, () => void refresh().catch(BrisvoErrorHandler))

async function refresh(): Promise<void> {
  const shown = currentAlert.value
  const now = shown && (await findAlert(shown.ID))
  if (shown && shown === currentAlert.value) {
    if (now) Object.assign(shown, now)
    else currentAlert.value = null
  }
}

/**
 * The item before or after this one in a list, which begins anew after its last one; null when there is no other. An item may have
 * left the list by being opened, as that of the unread ones: it goes on from where that stood, by the list's order.
 */
export function neighbourOf(list: readonly Pick<AlertLine, 'ID' | 'Date'>[], alert: AlertModel, by: 1 | -1): string | null {
  const place = list.findIndex(({ ID }) => sameId(ID, alert.ID))
  const later = list.findIndex(({ ID, Date }) => Date < alert.Date || (Date === alert.Date && ID > upper(alert.ID)))
  const following = place >= 0 ? place + 1 : later >= 0 ? later : list.length
  const next = list[((by > 0 ? following : (place >= 0 ? place : following) - 1) + list.length) % list.length]
  return next && !sameId(next.ID, alert.ID) ? next.ID : null
}

/** Completes it, or opens it again as long as the practice doesn't know. */
export async function CompleteAlert(alert: AlertModel): Promise<boolean> {
  if (!alert.IsComplete) return askWhetherComplete(alert)
  await reopen(alert)
  return false
}

/** Takes it out of this user's inbox. */
export async function AddToArchive(alert: AlertModel): Promise<boolean> {
  if (!(await ask(rejection(), res.Reject, res.Cancel))) return false
  await changeAlert(alert, { IsArchive: true })
  return true
}

/** Takes it out of everybody's. */
export async function DeleteAlert(alert: AlertModel): Promise<boolean> {
  if (!(await ask(res.AreYouSureYouWantToDeleteThisItemThisWillRemoveTheItemFromVetquarvelForAllUsers, res.Delete, res.Cancel))) return false
  // What was sent and hasn't gone is deleted, too.
  await changeAlert(alert, { IsDeleted: true, IsArchive: true, ...(alert.Dirty && { EmailPrescription: false }) })
  return true
}

/** Plans a visit about the item, in the calendar of whoever has it. */
export async function CreateTask(alert: AlertModel): Promise<void> {
  const task = Object.assign(new Task(), {
    Title: titleOf(alert),
    ...(session.isBrisvo && {
      ClientID: alert.ClientID,
      ClientName: alert.ClientName,
      HoldingID: alert.HoldingID,
      HoldingName: alert.HoldingName,
      HoldingIDs: alert.HoldingID ? [alert.HoldingID] : [],
    }),
    ScheduledStartDate: localText(readDate(alert.Date) ?? undefined),
    UserID: upper(alert.UserID) || session.currentUser,
  })
  await addTask(task)
  if (sameId(task.UserID, session.currentUser)) await appRouting.run(`#TaskActions/${task.getID()}`)
  else toast.success(`${res.TaskCreated}: ${alert.VetName}`)
}

/** The page of an item on a phone. */
export async function openAlert(id: string | null, { redirect }: RouteContext): Promise<void> {
  if (!(await showAlert(id ?? ''))) redirect('#Alerts')
}
