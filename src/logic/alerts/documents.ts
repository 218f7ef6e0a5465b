import { localText, readDate, utcText } from '@/core/dates'
import { ask } from '@/core/dialogs'
import { BrisvoErrorHandler } from '@/core/errors'
import { res } from '@/core/texts'
import type { AlertModel } from '@/models/alerts/AlertModel'
import { addAlertChanges, changeAlert } from '@/models/alerts/store'
import { _getClient } from '@/models/clients/store'
import type { About } from '../documents/about'
import type { DocumentKind } from '../documents/kinds'

/** What a document about an item of the inbox is about: its client, whatever visit is open. */
export async function aboutAlert(alert: AlertModel, ref = alert.ID): Promise<About> {
  return { client: alert.ClientID ? await _getClient(alert.ClientID) : null, date: localText(readDate(alert.Date) ?? undefined), ref, task: null }
}

/** For a document about an item: with its e-mail, the item counts as reported. Then the user is asked whether that was all. */
export const reportsAlert = (alert: AlertModel): DocumentKind['queued'] => (_, batch) => {
  const finish = addAlertChanges(alert, { IsReported: true }, batch)
  return () => {
    finish()
    void askWhetherComplete(alert).catch(BrisvoErrorHandler)
  }
}

export async function askWhetherComplete(alert: AlertModel): Promise<void> {
  if (alert.IsComplete) return
  if (!(await ask(res.CompleteAlertYouWillNotBeAbleToEditItAgainOnceItIsCompletedAndSynced, res.Yes, res.No))) return
  await changeAlert(alert, completed(alert))
}

/** What a finished item says. Of a laboratory's result, also which report it was about. */
export const completed = ({ ImageLocation }: AlertModel) => ({
  IsComplete: true,
  IsReopenedWithNewReport: false,
  CompletedDate: utcText(),
  CompletedImageLocation: ImageLocation,
})
