import { jsPDF } from 'jspdf'
import type { ReceivedAlert } from '@/data/contract/alerts'
import type { EmailRecord } from '@/data/contract/queues'
import { utcText } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import { typeOfFile } from '@/core/values'
import type { User } from './accounts'
import { idOf } from './demo/texts'
import type { Fields } from './http'
import { forbid, hasItem, object, records, type Office } from './office'
import { emailShape } from './shapes'
import type { Change, Held } from './store'
import { clientsAmong } from './uploads'

/** A document goes to the client that it names: that has to be one of the sender's. Who sends it, the log-in says. */
export async function sendEmails(office: Office, user: User, fields: Fields): Promise<void> {
  const emails = records<EmailRecord>(object(fields.emails, 'emails').Emails, 'ID', emailShape)
  forbid(emails.every(({ clientID }) => !clientID || clientsAmong(office, user, [clientID]).length > 0))
  await office.store.save(() =>
    emails.filter(({ ID }) => !office.store.get('email', ID)).flatMap((email) => {
      const items = itemsNamed(office, user, email.refID)
      const originals = email.incOriginal ? items.flatMap(({ value: { Image } }) => (Image ? [asFile(Image)] : [])) : []
      return [
        ...post(office, user, originals.length ? { ...email, attachment: [email.attachment ?? [], originals].flat() } : email),
        ...items.map(({ value, owner }): Change => ({
          kind: 'alert',
          id: value.ID,
          value: { ...value, IsReported: true, DateModified: utcText() },
          owner,
        })),
      ]
    })
  )
}

/** The items of the inbox that an e-mail is about: a laboratory's go by their group. */
const itemsNamed = ({ store }: Office, user: User, name: string | null): Held<ReceivedAlert>[] =>
  [...store.all('alert')].filter((held) =>
    !!name && !held.deleted && hasItem(user, held) && [held.value.ID, held.value.LabResultGroupID].some((id) => !!id && sameId(id, name))
  )

const asFile = (base64: string): string => `data:${typeOfFile(base64)};base64,${base64}`

/** As the document itself says, in the language in which it is written. */
function titleOf(file: string): string {
  const [, title = ''] = /\/Title \(((?:\\.|[^\\)])*)\)/s.exec(Buffer.from(file.slice(file.indexOf(',') + 1), 'base64').toString('latin1')) ?? []
  const bytes = Buffer.from(title.replace(/\\(.)/gs, '$1'), 'latin1')
  return bytes[0] === 0xfe && bytes.length % 2 === 0 ? bytes.swap16().toString('utf16le', 2) : bytes.toString('latin1')
}

/** Keeps an e-mail. Each file of one that is published becomes a document in the client's inbox. */
function post({ store }: Office, user: User, email: EmailRecord): Change[] {
  const client = email.sendToClient && email.clientID ? store.get('client', email.clientID)?.value : undefined
  const published = [email.attachment ?? []].flat().map(String)
  const time = utcText()
  const documentOf = (file: string, index: number): ReceivedAlert => ({
    ID: idOf(`published ${upper(email.ID)} ${index}`),
    UserID: client!.UserID,
    VetID: user.vet?.VetID ?? '',
    VetName: user.fullName,
    ClientID: client!.ID,
    ClientName: `${client!.Forename} ${client!.Surname}`,
    // Those that were sent together share the subject.
    Title: (Array.isArray(email.reportType) && titleOf(file)) || email.subject,
    Date: time,
    DateModified: time,
    IsDocument: true,
    HasImage: true,
    Image: file.slice(file.indexOf(',') + 1),
  })
  return [
    { kind: 'email', id: email.ID, value: { ...email, userID: user.id, isBrisvo: !user.clientID }, owner: user.id },
    ...(client ? published.map(documentOf) : []).map((value): Change => ({ kind: 'alert', id: value.ID, value, owner: upper(client!.UserID) })),
  ]
}

/** The picture of a prescription with the signature below it. What is no picture stays as it is, and the signature goes beside it. */
function signed(paper: string, signature: string): string[] {
  try {
    const doc = new jsPDF({ unit: 'pt', format: 'a4', compress: true })
    const place = (picture: string, y: number, room: number): void => {
      const { width, height } = doc.getImageProperties(picture)
      const scale = Math.min(535 / width, room / height)
      doc.addImage(picture, 30, y, scale * width, scale * height)
    }
    place(paper, 30, 690)
    place(signature, 735, 80)
    return [doc.output('datauristring')]
  } catch {
    return [paper, signature]
  }
}

/** A prescription that a vet has just signed and sent goes to the addresses that they have chosen, and to the client's inbox. */
export function postPrescription(office: Office, user: User, alert: ReceivedAlert, before: ReceivedAlert): Change[] {
  const isSent = ({ IsPrescription, IsComplete, EmailPrescription, SignatureImage }: ReceivedAlert): boolean =>
    !!(IsPrescription && IsComplete && EmailPrescription && SignatureImage)
  if (!user.vet || !before.IsPrescription || !isSent(alert) || isSent(before)) return []
  const paper = alert.Image ? signed(asFile(alert.Image), alert.SignatureImage!) : []
  const email: EmailRecord = {
    ID: idOf(`prescription ${upper(alert.ID)}`),
    refID: alert.ID,
    emails: alert.EmailPrescriptionAddresses ?? '',
    subject: alert.PrescriptionSubject || alert.Title || '',
    attachment: paper,
    clientID: alert.ClientID || null,
    userID: user.id,
    sendToClient: !!alert.PublishPrescription,
    notes: alert.PrescriptionBody ?? '',
    reportType: 'Prescription',
    payloadData: null,
    incOriginal: false,
    isBrisvo: true,
    secondaryAttachment: null,
    sendDeliveryNote: false,
    sendAdviceScript: false,
  }
  return post(office, user, email)
}
