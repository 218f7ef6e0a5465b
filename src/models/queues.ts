import { ask, tell, toast } from '@/core/dialogs'
import { Error as ErrorRecord, outlets, RecordError, tryAddBreadcrumb } from '@/core/errors'
import { localText, type WallTime } from '@/core/dates'
import { newGuid, sameId, upper } from '@/core/ids'
import { load } from '@/core/model'
import { layout } from '@/core/screen'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import type { EmailRecord, ErrorRecord as SentError, TelemetryRecord, TreatmentDecision } from '@/data/contract/queues'
import { registerOutgoing } from '@/data/exchange'
import { drain, mayHaveArrived, removeSent, rowsOfAll, waitingRows, type Run, type SentRow } from '@/data/outbox'
import { post } from '@/data/server'
import { Batch, read, write } from '@/data/store'
import { Breadcrumbs, Emails, Errors, Treatments, type Row } from '@/data/tables'
import { settings } from '@/data/user/settings'
import { platform } from '@/platform'
import { sendStockFirst } from './farm/cupboard'
import { envelope } from './user/envelope'
import { viewModel } from './user/TaskManager'

/** Errors and breadcrumbs go many to a request. */
const batchSize = 50

/** A record with the ID by which the practice knows it when it comes twice. */
const dataOf = <T extends { ID: string }>({ ID, Data }: { ID: SentRow['ID']; Data: string }): T => ({ ID: String(ID), ...(JSON.parse(Data) as object) }) as T

// ---------------------------------------------------------------- e-mails

const emailOf = (row: Row<typeof Emails.columns>): EmailRecord => ({ ...(JSON.parse(row.Data) as EmailRecord), ID: String(row.ID) })

const waitingEmails = waitingRows(Emails)

export const emailQueue = registerOutgoing<Row<typeof Emails.columns>>({
  operation: 'SendEmails',
  permission: 'SyncEmails',
  text: 'SendingEmails',
  next: waitingEmails.next,
  async send(rows) {
    const emails = rows.map(emailOf)
    tryAddBreadcrumb('SendEmails', emails[0]?.emails)
    await post('SendEmails', { emails: { Emails: emails } })
    for (const { emails: recipients } of emails) {
      tryAddBreadcrumb('SendEmails', `Success - ${recipients ?? ''}`)
      toast.success(recipients ? `${res.EmailSentTo} ${recipients}` : res.ReportPublished)
    }
  },
  accepted: (rows) => removeSent(Emails, rows),
  name(row) {
    const { emails, subject } = emailOf(row)
    return emails || subject
  },
  everybodys: () => rowsOfAll(Emails),
  async count() {
    return (viewModel.Emails = await waitingEmails.count())
  },
})

const plainEmail = {
  refID: null,
  attachment: null,
  clientID: null,
  sendToClient: false,
  payloadData: null,
  incOriginal: false,
  secondaryAttachment: null,
  sendDeliveryNote: false,
  sendAdviceScript: false,
} satisfies Partial<EmailRecord>

export type NewEmail = Omit<EmailRecord, 'ID' | 'userID' | 'isBrisvo' | keyof typeof plainEmail> & Partial<EmailRecord>

/** Puts an e-mail into the outbox, with what becomes true by that. It goes at once if the connection allows, and the user hears whether it did. */
export async function queueEmail(email: NewEmail, batch = new Batch()): Promise<void> {
  const record = { ...plainEmail, ...email, userID: session.currentUser, isBrisvo: session.isBrisvo } satisfies Omit<EmailRecord, 'ID'>
  const key = [session.currentUser, upper(newGuid())] as const
  Emails.put([...key, JSON.stringify(record), localText()], batch)
  await write(batch.take())
  void drain(emailQueue).then(() => tellIfWaiting(key)).catch(RecordError)
}

async function tellIfWaiting(key: readonly [user: string, id: string]): Promise<void> {
  if (await Emails.find(key)) toast.info(res.TheEmailWaitsInTheOutbox)
}

const waitingFor = async (isMeant: (email: EmailRecord) => boolean): Promise<EmailRecord[]> =>
  (await Emails.load(session.currentUser)).map(emailOf).filter(isMeant)

/** Adds to a batch what takes e-mails out of the outbox. Gives those that nobody can have got. */
export async function takeBackEmails(isMeant: (email: EmailRecord) => boolean, batch: Batch): Promise<EmailRecord[]> {
  const emails = await waitingFor(isMeant)
  for (const { ID } of emails) Emails.remove([session.currentUser, ID], batch)
  return emails.filter(({ ID }) => !mayHaveArrived(emailQueue, ID))
}

/** What somebody may have got can only be put right by telling them. */
export function tellTakenBack(isTakenBack: boolean): void {
  if (isTakenBack) toast.success(res.TheEmailWasTakenBack)
  else void tell(res.TheEmailMayHaveArrivedAlreadyTellThoseWhoGotIt, res.OK)
}

const isAbout = (ids: readonly string[]) => ({ refID }: Pick<EmailRecord, 'refID'>): boolean => !!refID && ids.some((id) => sameId(id, refID))

/** Whether an e-mail about something hasn't left the outbox. Its documents have megabytes, and stay there. */
export async function isEmailWaiting(...ids: readonly string[]): Promise<boolean> {
  const rows = await read<{ refID: string | null }>(`SELECT Data ->> 'refID' AS refID FROM Emails WHERE ${Emails.owner} = ?`, [session.currentUser])
  return rows.some(isAbout(ids))
}

/**
 * Asks whether what waits about something that is no more, or not done yet, shall go nowhere, and what becomes true by that: `also`
 * gets the e-mails that nobody can have got. It may be right all the same.
 */
export async function offerToTakeBack(ids: readonly string[], also: (batch: Batch, unseen: readonly EmailRecord[]) => () => void): Promise<void> {
  const { length } = await waitingFor(isAbout(ids))
  if (!length || !(await ask(res.ItsEmailStillWaitsInTheOutboxTakeItBackToo, res.Yes, res.No))) return
  const batch = new Batch()
  const emails = await takeBackEmails(isAbout(ids), batch)
  const finish = also(batch, emails)
  await write(batch.take())
  finish()
  tellTakenBack(emails.length === length)
}

export interface WaitingEmail {
  ID: string
  recipients: string
  subject: string
  since: WallTime
}

/** What hasn't left the outbox, the oldest first. */
export async function listEmails(): Promise<WaitingEmail[]> {
  const rows = await Emails.load(session.currentUser)
  return rows.reverse().map((row) => {
    const { ID, emails, subject } = emailOf(row)
    return { ID, recipients: emails.split(';').filter(Boolean).join(', '), subject, since: String(row.DateModified) }
  })
}

/** The user wants the e-mails to go now, and is told how it ended. */
export async function _getEmails(): Promise<Run> {
  const run = await drain(emailQueue, true)
  if (!run.stopped && !run.sent) toast.info(res.NothingToSend)
  return run
}

// ---------------------------------------------------------------- treatments

/** Treatments sent during the alert exchange that runs. */
export const syncedTreatmentIds = new Set<string>()

const waitingTreatments = waitingRows(Treatments)
export const getDirtyTreatmentCount = waitingTreatments.count

export const treatmentQueue = registerOutgoing<Row<typeof Treatments.columns>>({
  operation: 'AutoSyncTreatments',
  permission: 'SyncAlerts',
  text: 'SyncingTreatments',
  // An older answer would bring back the list as it was before.
  turn: 'alerts',
  ...waitingTreatments,
  async send(rows) {
    await sendStockFirst()
    tryAddBreadcrumb('AutoSyncTreatments', rows.map(({ ID }) => ID).join())
    const decisions = rows.map(({ ID, Data }) => ({ TreatmentID: String(ID), ...(JSON.parse(Data) as object) }) as TreatmentDecision)
    const edits = Object.fromEntries(decisions.map(({ TreatmentID }, place) => [TreatmentID, { '': String(rows[place]!.DateModified) }]))
    await post('AutoSyncTreatments', { treatments: { Treatments: decisions }, edits, userID: session.currentUser })
    for (const { ID } of rows) syncedTreatmentIds.add(upper(String(ID)))
  },
  accepted: (rows) => removeSent(Treatments, rows),
  name: () => res.Treatment,
  everybodys: () => rowsOfAll(Treatments),
})

// ---------------------------------------------------------------- what support needs

/** Errors that nobody caught. Their stacks stay here. */
export const errorQueue = registerOutgoing<Row<typeof Errors.columns>>({
  operation: 'SyncErrors',
  permission: 'General',
  next: waitingRows(Errors, undefined, batchSize).next,
  send: (rows) => post('SyncErrors', { errors: envelope({ Errors: rows.map((row) => load(new ErrorRecord(), dataOf<SentError>(row))) }) }),
  accepted: (rows) => removeSent(Errors, rows),
})

export const breadcrumbQueue = registerOutgoing<Row<typeof Breadcrumbs.columns>>({
  operation: 'SendBreadcrumbs',
  permission: 'Telemetry',
  next: waitingRows(Breadcrumbs, undefined, batchSize).next,
  async send(rows) {
    const telemetry: TelemetryRecord = {
      User: session.currentUser,
      Device: JSON.stringify(platform.device),
      DeviceSize: layout.deviceType,
      Breadcrumbs: rows.map((row) => dataOf<TelemetryRecord['Breadcrumbs'][number]>(row)),
    }
    await post('SendBreadcrumbs', { telemetry, userID: session.currentUser })
  },
  accepted: (rows) => removeSent(Breadcrumbs, rows),
  finished: () => settings.stamp('LastSyncTelemetryDate'),
})

outlets.saveError = (record) => Errors.put([session.currentUser, upper(record.ID), record._JSONify(), record.EventDate])
