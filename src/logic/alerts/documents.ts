import { localText, readDate, utcText } from '@/core/dates'
import { ask, toast } from '@/core/dialogs'
import { BrisvoErrorHandler, RecordError } from '@/core/errors'
import { upper } from '@/core/ids'
import { res } from '@/core/texts'
import { drain, mayHaveArrived } from '@/data/outbox'
import type { AlertModel } from '@/models/alerts/AlertModel'
import { alertQueue } from '@/models/alerts/exchange'
import { addAlertChanges, changeAlert, findAlert } from '@/models/alerts/store'
import { _getClient } from '@/models/clients/store'
import { offerToTakeBack, tellTakenBack } from '@/models/queues'
import { reportType } from '@/static/reports'
import type { About } from '../documents/about'
import { email, isStillFor, keepAddresses, openEmailModal, recipients } from '../documents/email'
import { branchSubject, type DocumentKind } from '../documents/kinds'

/** What a document about an item of the inbox is about: its client, whatever visit is open. */
export async function aboutAlert(alert: AlertModel, ref = alert.ID): Promise<About> {
  return {
    client: alert.ClientID ? await _getClient(alert.ClientID) : null,
    date: localText(readDate(alert.Date) ?? undefined),
    ref,
    task: null,
    now: async () => aboutAlert((await findAlert(alert.ID)) ?? alert, ref),
  }
}

/** For a document about an item: with its e-mail, the item counts as reported. Then the user is asked whether that was all. */
export const reportsAlert = (alert: AlertModel, follow?: () => void): DocumentKind['queued'] => (_, batch) => {
  const finish = addAlertChanges(alert, { IsReported: true }, batch)
  return () => {
    finish()
    follow?.()
    void askWhetherComplete(alert).catch(BrisvoErrorHandler)
  }
}

/** Done for everybody, once the user agrees: when the practice has it, nothing takes it back. False when it stays open. */
export async function askWhetherComplete(alert: AlertModel): Promise<boolean> {
  if (alert.IsComplete) return false
  if (!(await ask(res.CompleteAlertYouWillNotBeAbleToEditItAgainOnceItIsCompletedAndSynced, res.Yes, res.No))) return false
  await changeAlert(alert, completed(alert))
  return true
}

/** What a finished item says. Of a laboratory's result, also which report it was about. */
const completed = ({ ImageLocation }: AlertModel) => ({
  IsComplete: true,
  IsReopenedWithNewReport: false,
  CompletedDate: utcText(),
  CompletedImageLocation: ImageLocation,
})

/** Opens a finished item again, of which the practice doesn't know yet, and takes back what was sent about it. */
export async function reopen(alert: AlertModel): Promise<void> {
  const open = { IsComplete: false, CompletedDate: null }
  if (!alert.EmailPrescription) {
    await changeAlert(alert, open)
    return offerToTakeBack([alert.ID, alert.LabResultGroupID], (batch) => addAlertChanges(alert, { IsReported: false }, batch))
  }
  // A signed prescription goes with its item.
  const isTakenBack = !mayHaveArrived(alertQueue, upper(alert.ID))
  await changeAlert(alert, { ...open, EmailPrescription: false, IsReported: false })
  tellTakenBack(isTakenBack)
}

/** A letter to the client about a document of the practice's, which goes along. */
const coverLetter = (alert: AlertModel): DocumentKind => ({
  type: reportType.AlertDocument,
  name: 'AlertDocument',
  subject: branchSubject,
  orientation: 'p',
  unpublished: true,
  original: 'always',
  sections: ({ texts, notes }) => [{ kind: 'text', text: [notes, texts.ThisReportWasSentToYouFromBrisvo].filter(Boolean).join('\n\n') }],
  queued: reportsAlert(alert),
})

/** False without a client whom this device knows: there would be nobody to write to. */
export async function sendAlertDocument(alert: AlertModel): Promise<boolean> {
  const about = await aboutAlert(alert)
  if (!about.client) return false
  openEmailModal(coverLetter(alert), {
    about,
    title: 'WriteReport',
    message: 'TheNoteYouEnterHereWillAlsoFormACoverLetterWhenTheEmailIsSentItWillIncludeThisLetterAsTheFirstPageOfTheReport',
  })
  return true
}

/** Has the practice send a signed prescription: with that, it is done. False when an address has to be corrected or read first. */
export async function sendPrescription(alert: AlertModel, about: About): Promise<boolean> {
  email.tries++
  const addresses = recipients()
  if (addresses === null || !(await isStillFor(about))) return false
  await keepAddresses(about)
  await changeAlert(alert, {
    PrescriptionSubject: email.subject,
    PrescriptionBody: email.notes,
    EmailPrescriptionAddresses: addresses,
    EmailPrescription: true,
    PublishPrescription: true,
    IsReported: true,
    ...completed(alert),
  })
  void drain(alertQueue).then(() => tellWhetherSent(alert, addresses)).catch(RecordError)
  return true
}

/** It goes with the item, not by the outbox, which tells it of all other e-mails. */
async function tellWhetherSent({ ID }: AlertModel, addresses: string): Promise<void> {
  const alert = await findAlert(ID)
  if (!alert?.EmailPrescription) return
  if (alert.Dirty) toast.info(`${res.Prescription}: ${res.NotSentYet}`)
  else toast.success(addresses ? `${res.EmailSentTo} ${addresses}` : res.ReportPublished)
}
