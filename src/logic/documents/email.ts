import { reactive, shallowRef } from 'vue'
import { session } from '@/core/session'
import { textsOf, type TextKey } from '@/core/texts'
import { convertBlobToBase64, validateEmails } from '@/core/values'
import { Batch } from '@/data/store'
import { settings } from '@/data/user/settings'
import { getCurrentClient } from '@/models/clients/current'
import { saveClient } from '@/models/clients/store'
import { queueEmail } from '@/models/queues'
import { taskModel } from '@/models/tasks/current'
import { markReported } from '@/models/tasks/store'
import { viewModel } from '@/models/tasks/TaskManager'
import type { DocumentKind } from './kinds'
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
  /** How often the user wanted to send it. From the first time on, what is wrong with the addresses shows. */
  tries: 0,
})

export interface EmailDialog {
  kind: DocumentKind
  title?: TextKey
  /** Told when the user has written something. */
  written?: (notes: string) => void
}

/** The dialog about a document that is open. */
export const documentDialog = shallowRef<(EmailDialog & { for: 'email' | 'export' }) | null>(null)

let filledFor = ''

/** Addresses and texts for a document. What the user typed for the same one stays, unless the client's address or the texts have changed since. */
export function initEmailClient(kind: DocumentKind, subject = '', notes = ''): void {
  const client = getCurrentClient()
  const addresses = [client?.Email ?? '', viewModel.OfficeEmails]
  const about = JSON.stringify([kind.type, client?.ID, taskModel.value?.getID(), addresses, subject, notes])
  email.tries = 0
  if (about === filledFor) return
  filledFor = about
  const [own, office, copy] = [...addresses, ''].map((address): Recipient => ({ ticked: true, address }))
  Object.assign(email, { client: own, office, copy, subject, notes })
}

/** Opens the dialog that e-mails a document. */
export function openEmailModal(kind: DocumentKind, { subject, notes, ...dialog }: Omit<EmailDialog, 'kind'> & { subject?: string; notes?: string } = {}): void {
  initEmailClient(kind, subject, notes)
  documentDialog.value = { for: 'email', kind, ...dialog }
}

/** Opens the dialog that shows a document, and publishes it on demand. */
export function openExportDialog(kind: DocumentKind): void {
  initEmailClient(kind)
  documentDialog.value = { for: 'export', kind }
}

/** Where it goes, joined by ";". Null when one of the addresses is not valid. */
export const recipients = (): string | null => validateEmails([email.client, email.office, email.copy].filter(({ ticked }) => ticked).map(({ address }) => address))

export const isValid = ({ ticked, address }: Recipient): boolean => !ticked || validateEmails([address]) !== null

/** E-mails the document and publishes it to the client. False when it stays with the user, who has been told why. */
export async function emailDataReport(kind: DocumentKind): Promise<boolean> {
  email.tries++
  return !!recipients() && !!(await send(kind))
}

/** The same, also without any address, and shows the document. */
export async function publishReport(kind: DocumentKind): Promise<boolean> {
  email.tries++
  const file = recipients() !== null && (await send(kind))
  if (file) showDocument(file, await nameOf(kind))
  return !!file
}

/** Shows the document as it would be sent. */
export async function exportReport(kind: DocumentKind): Promise<boolean> {
  const [file] = (await produce([kind], email.notes, 'PrintReport')) ?? []
  if (file) showDocument(file, await nameOf(kind))
  return !!file
}

/** Puts the document into the outbox. The visit counts as reported from the same moment on: without a document, nothing does. */
async function send(kind: DocumentKind): Promise<Blob | null> {
  // The back button works meanwhile: somebody else may be on screen when the document is ready.
  const [task, client, emails, { subject, notes }] = [taskModel.value, getCurrentClient(), recipients()!, { ...email }]
  await keepAddresses()
  const [file] = (await produce([kind], notes, 'EmailReport')) ?? []
  if (!file) return null
  const batch = new Batch()
  const finish = task && markReported(task, batch)
  const record = {
    refID: task && (task.Brisvo || String(task.ID)),
    emails,
    subject: subject.trim() || kind.subject(await textsOf(settings.ReportRes)),
    attachment: await convertBlobToBase64(new Blob([file], { type: 'application/pdf' })),
    clientID: client?.ID ?? null,
    sendToClient: true,
    notes,
    reportType: kind.name,
  }
  await queueEmail(record, batch)
  filledFor = ''
  await finish?.()
  return file
}

/** The next document goes to the same addresses. */
async function keepAddresses(): Promise<void> {
  const client = getCurrentClient()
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
