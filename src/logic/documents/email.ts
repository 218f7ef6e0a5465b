import { reactive, shallowRef, toRaw, triggerRef } from 'vue'
import { tell, toast } from '@/core/dialogs'
import { sameId } from '@/core/ids'
import { session } from '@/core/session'
import { format, res, textsOf, type TextKey } from '@/core/texts'
import { convertBlobToBase64, validateEmails } from '@/core/values'
import { Batch } from '@/data/store'
import { reportLanguages } from '@/data/user/reportLanguages'
import { settings } from '@/data/user/settings'
import { saveClient } from '@/models/clients/store'
import { withHeader, withoutOldDocuments } from '@/models/notes/consent'
import type { Header, Note } from '@/models/notes/note'
import { queueEmail } from '@/models/queues'
import { finishedElsewhere } from '@/models/tasks/current'
import { inTaskTurn } from '@/models/tasks/entries'
import { isAsKnown, markReported, savingOn, storeBegun } from '@/models/tasks/store'
import { viewModel } from '@/models/user/TaskManager'
import { changeNote, editNote } from '../notes/follow'
import { aboutOpenTask, type About } from './about'
import { subjectOf, type DocumentKind } from './kinds'
import { nameOf, produce } from './produce'
import { showDocument } from './viewer'

export interface Recipient {
  ticked: boolean
  /** Several are parted by ";". */
  address: string
}

/** What stands in the e-mail dialog. It outlives the dialog: what was typed for a document is still there when it opens again. */
export const email = reactive({
  client: { ticked: true, address: '' } as Recipient,
  office: { ticked: true, address: '' } as Recipient,
  copy: { ticked: true, address: '' } as Recipient,
  subject: '',
  notes: '',
  /** The document that the practice has sent goes along. */
  original: false,
  /** How often the user wanted to send it. From the first time on, what is wrong with the addresses shows. */
  tries: 0,
})

export interface EmailDialog {
  kind: DocumentKind
  about: About
  /** These can go in the same e-mail. */
  others?: readonly DocumentKind[]
  title?: TextKey
  /** Above the fields: what becomes of what is written. */
  message?: TextKey
  /** Told when the user has written something. */
  written?: (notes: string) => void
}

/** The dialog about a document that is open. */
export const documentDialog = shallowRef<(EmailDialog & { for: 'email' | 'export' }) | null>(null)

let filledFor = ''
/** Whether the original was ticked for the user, who may have said otherwise since. */
let offered = false

/** Addresses and texts for a document. What the user typed for the same one stays, unless the client's address or the texts have changed since. */
export function initEmailClient(kind: Pick<DocumentKind, 'type' | 'id' | 'recipient' | 'original'>, { client, ref }: About, subject = '', notes = ''): void {
  const addresses = kind.recipient ? ['', ''] : [client?.Email ?? '', viewModel.OfficeEmails]
  const about = JSON.stringify([kind.type, kind.id, kind.recipient, client?.ID, ref, addresses, subject, notes])
  email.tries = 0
  if (about === filledFor) return
  filledFor = about
  const [own, office, copy] = [...addresses, ''].map((address): Recipient => ({ ticked: true, address }))
  offered = kind.original === 'always'
  Object.assign(email, { client: own, office, copy, subject, notes, original: offered })
}

/** Opens the dialog that e-mails a document. `original` ticks the practice's own document, where that is offered. */
export function openEmailModal(
  kind: DocumentKind,
  { subject, notes, original, about = aboutOpenTask(), ...dialog }: Partial<Omit<EmailDialog, 'kind'>> & {
    subject?: string
    notes?: string
    original?: boolean
  } = {},
): void {
  initEmailClient(kind, about, subject, notes)
  if (original !== undefined && original !== offered) email.original = offered = original
  documentDialog.value = { for: 'email', kind, about, ...dialog }
}

/** Opens the dialog that e-mails documents together, the first of them ticked. The client gets none without a tick, be it a single one. */
export const openMultiEmailModal = ([kind, ...others]: readonly [DocumentKind, ...DocumentKind[]]): void => openEmailModal(kind, { others })

/** Opens the dialog that shows a document, and publishes it on demand. */
export function openExportDialog(kind: DocumentKind, about = aboutOpenTask()): void {
  initEmailClient(kind, about)
  documentDialog.value = { for: 'export', kind, about }
}

/** Of the dialog that is open: the user may go elsewhere while documents are made. */
const aboutNow = (): About => documentDialog.value?.about ?? aboutOpenTask()

/** Where it goes, joined by ";". Null when one of the addresses is not valid. */
export const recipients = (): string | null =>
  validateEmails([email.client, email.office, email.copy].filter(({ ticked }) => ticked).map(({ address }) => address))

export const isValid = ({ ticked, address }: Recipient): boolean => !ticked || validateEmails([address]) !== null

/** E-mails documents and publishes them to the client. False when they stay with the user, who has been told why. */
export async function emailDataReport(...kinds: DocumentKind[]): Promise<boolean> {
  email.tries++
  const addresses = recipients()
  const isReady = addresses === '' ? kinds.every(({ needsNoAddress }) => needsNoAddress) : addresses !== null
  return isReady && !!(await sendTyped(kinds))
}

/** The same, also without any address, and shows the document. */
export async function publishReport(kind: DocumentKind): Promise<boolean> {
  email.tries++
  const about = aboutNow()
  const [file] = (recipients() !== null && (await sendTyped([kind]))) || []
  if (file) showDocument(file, await nameOf(kind, about))
  return !!file
}

/** Sends a document to the client and the office without a dialog: what somebody is writing in it belongs to another one. */
export async function publishQuietly(kind: DocumentKind): Promise<boolean> {
  const about = aboutOpenTask()
  return !!(await send([kind], { about, emails: validateEmails([viewModel.OfficeEmails, about.client?.Email ?? '']) ?? '', subject: '', notes: '' }))
}

/** Shows the document as it would be sent. */
export async function exportReport(kind: DocumentKind): Promise<boolean> {
  const about = aboutNow()
  const { task } = about
  const told = task?.Note ?? null
  const [file] = (await produce([kind], about, { ...typed(), isOut: !isForExport() }, 'PrintReport')) ?? []
  if (!file) return false
  showDocument(file, await nameOf(kind, about))
  const attachment = await attachmentOf(file)
  // Another device may have completed the visit meanwhile: whoever looks at its papers begins none of their own.
  if (task && kind.onNote && !finishedElsewhere.has(toRaw(task)))
    await editNote(task, (note) => withDocuments(told, note, notedOf([kind], [attachment], false)))
  await kind.shown?.(attachment)
  return true
}

const attachmentOf = (file: Blob): Promise<string> => convertBlobToBase64(new Blob([file], { type: 'application/pdf' }))

/** What the delivery note keeps of documents. */
const notedOf = (kinds: readonly DocumentKind[], files: readonly string[], isSent: boolean): Partial<Header> =>
  Object.assign({}, ...kinds.map(({ onNote }, index) => onNote?.(files[index]!, isSent))) as Partial<Header>

/** They tell of the note as it was when they were begun. */
const withDocuments = (
  told: Note | null,
  note: Note,
  noted: Partial<Header>,
): Note => (Object.keys(noted).length ? withoutOldDocuments(told, withHeader(note, noted)) : note)

interface Message {
  about: About
  emails: string
  subject: string
  notes: string
}

const isForExport = (): boolean => documentDialog.value?.for === 'export'

/** What the open dialog shows. A text that somebody has given up in another one goes nowhere. */
const typed = (): Pick<Message, 'subject' | 'notes'> => (isForExport() ? { subject: '', notes: '' } : { subject: email.subject, notes: email.notes })

const areOfferedTogether = (kinds: readonly DocumentKind[]): boolean => kinds.length > 1 || !!documentDialog.value?.others

async function sendTyped(kinds: readonly DocumentKind[]): Promise<Blob[] | null> {
  const message: Message = { about: aboutNow(), emails: recipients()!, ...typed() }
  const isForClient = !kinds.some(({ recipient }) => recipient)
  if (isForClient && !(await isStillFor(message.about))) return null
  const sendToClient = isForClient && !kinds.some(({ unpublished }) => unpublished) && (!areOfferedTogether(kinds) || email.client.ticked)
  if (isForClient) await keepAddresses(message.about)
  const files = await send(kinds, message, sendToClient)
  if (files) filledFor = ''
  return files
}

/** Puts documents into the outbox. From the same moment on the visit counts as reported, and its note knows: without a document, nothing does. */
async function send(kinds: readonly DocumentKind[], { about, emails, subject, notes }: Message, sendToClient = true): Promise<Blob[] | null> {
  const { task, client, ref } = about
  const told = task?.Note ?? null
  const files = await produce(kinds, about, { notes, subject, isOut: true }, 'EmailReport')
  if (!files) return null
  const attachments = await Promise.all(files.map(attachmentOf))
  const usualSubject = subjectOf(kinds, await textsOf(reportLanguages.ReportRes))
  const record = {
    refID: ref,
    emails,
    subject: subject.trim() || usualSubject,
    attachment: oneOrAll(attachments),
    clientID: client?.ID ?? null,
    sendToClient,
    notes: kinds.every(({ notesOnPaper }) => notesOnPaper) ? '' : notes,
    ...kinds[0]!.carries?.(about),
    incOriginal: kinds.some(({ original }) => original) && email.original,
    reportType: oneOrAll(kinds.map(({ name }) => name)),
  }
  const queue = async (): Promise<boolean> => {
    if (task) await storeBegun(task)
    for (const { holds } of kinds) if (holds && !(await holds())) return false
    const batch = new Batch()
    if (task) batch.add(isAsKnown(task))
    const noted = notedOf(kinds, attachments, true)
    const finish = task && kinds.some(({ queued }) => !queued) && markReported(task, batch, Object.keys(noted))
    const others = await Promise.all(kinds.map(({ queued }, index) => queued?.(about, batch, attachments[index]!)))
    const finishNote = task?.Note && Object.keys(noted).length > 0 && changeNote(task, withDocuments(told, task.Note, noted), batch)
    await queueEmail(record, batch)
    if (finishNote) finishNote()
    for (const follow of others) follow?.()
    if (finish) await finish()
    return true
  }
  const isSent = await inTaskTurn(() => (task ? savingOn(task, queue) : queue()))
  if (!isSent) toast.again('warning', res.TreatmentsHaveChangedMeanwhileNothingWasSent)
  return isSent ? files : null
}

/** A single one doesn't travel in a list. */
const oneOrAll = (texts: string[]): string | string[] => (texts.length === 1 ? texts[0]! : texts)

/** A colleague may have given the item or the visit to another client while somebody was writing. Nothing goes before the user has read the new address. */
export async function isStillFor(about: About): Promise<boolean> {
  const now = about.now ? await about.now() : { ...about, client: about.task?.Client ?? about.client }
  const [before, client] = [about.client, now.client]
  if (!before || !client || sameId(before.ID, client.ID)) return true
  Object.assign(about, now)
  triggerRef(documentDialog)
  email.client = { ...email.client, address: client.Email }
  await tell(format(res.ThisIsNowForFORMATO0FORMATCNotFORMATO1FORMATCNothingWasSentYet, client.FullName, before.FullName), res.OK)
  return false
}

/** The next document goes to the same addresses. */
export async function keepAddresses({ client }: About): Promise<void> {
  const [own, office] = [email.client, email.office].map(({ address }) => address.trim()) as [string, string]
  if (client && own !== client.Email && validateEmails([own])) await saveClient(client, { Email: own })
  if (office === viewModel.OfficeEmails || validateEmails([office]) === null) return
  viewModel.OfficeEmails = office
  await viewModel.save()
}

/** Writes to support. What the practice has set as its address wins over that of this build. */
export const sendContactUs = (subject: string, message: string): Promise<void> =>
  queueEmail({
    emails: settings.VetQuarvelSupportEmail || import.meta.env.VITE_SUPPORT_EMAIL || 'support@brisvo.example',
    subject: `${session.isBrisvo ? 'Brisvo' : 'Tamsel'}: ${subject}`,
    notes: message,
    reportType: 'Contact Us',
  })
