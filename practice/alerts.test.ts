import { jsPDF } from 'jspdf'
import { beforeEach, expect, test } from 'vitest'
import { newGuid } from '@/core/ids'
import type { AskedTreatment, ReceivedAlert } from '@/data/contract/alerts'
import { Accounts, type User } from './accounts'
import { alertsFor, openAlertDesk, syncAlerts, syncTreatments } from './alerts'
import { makeDemo } from './demo'
import { animalsFor } from './downloads'
import { sendEmails } from './emails'
import { clientsOf, type Office } from './office'
import { demoLogins } from './settings'
import { Store } from './store'

let office: Office
let [vet, colleague, farmer]: User[] = []

beforeEach(async () => {
  const store = new Store()
  office = { store, accounts: new Accounts(store, 1), demo: makeDemo(false), dataDir: undefined }
  await office.demo.fill(store, office.accounts, demoLogins)
  ;[vet, colleague, farmer] = (['vet', 'vet2', 'farmer'] as const).map((role) => office.accounts.byName(demoLogins[role].username)!)
})

const itemsOf = (user: User | undefined, since = -Infinity): ReceivedAlert[] => alertsFor(office, user!, since).Alerts
const itemOf = (user: User | undefined, id: string): ReceivedAlert | undefined => itemsOf(user).find(({ ID }) => ID === id)

/** As a device sends it: with edits of what it keeps to itself, too. */
const change = (user: User | undefined, alert: ReceivedAlert, changes: Partial<ReceivedAlert>, unsent: readonly string[] = []): Promise<void> =>
  syncAlerts(office, user!, {
    alerts: { Alerts: { Alerts: [JSON.parse(JSON.stringify({ ...alert, Title: undefined, IsReported: undefined, ...changes }))] } },
    edits: { [alert.ID]: Object.fromEntries([...Object.keys(changes), ...unsent].map((field) => [field, newGuid()])) },
  })

test('what a farmer has decided on a treatment list holds, completes it with the last one, and is known of the cows', async () => {
  const list = itemsOf(farmer).find(({ IsTreatment, IsComplete }) => IsTreatment && !IsComplete)!
  const [tube, calcium, heat, pain] = list.Data as AskedTreatment[]
  const decide = (...Treatments: Partial<AskedTreatment>[]) => syncTreatments(office, farmer!, { treatments: { Treatments } })
  const stand = () => {
    const { Data, IsComplete } = itemOf(farmer, list.ID)!
    return [(Data as AskedTreatment[]).map(({ Confirmed, Rejected }) => (Confirmed ? 'given' : Rejected ? 'rejected' : 'open')).join(), IsComplete]
  }
  await decide({ TreatmentID: tube!.TreatmentID, Confirmed: true }, { TreatmentID: heat!.TreatmentID, Rejected: true, RejectedReason: 'Sold' })
  await openAlertDesk(office).change(list.ID, { Data: [tube, calcium, heat, { ...pain, Quantity: 20 }] })
  expect(stand()).toEqual(['given,open,rejected,open', false])

  const line = { TID: 'line', TreatmentName: 'Calcium bolus', Dosage: 2, Unit: 'bolus' }
  const EditPayload = JSON.stringify({ EventDate: '2027-01-02T00:00:00.0000000', TreatedAnimalResults: [line] })
  await decide({ ...calcium!, Confirmed: true, Edited: true, EditPayload })
  await decide({ TreatmentID: pain!.TreatmentID, Confirmed: true })
  expect(stand()).toEqual(['given,given,rejected,given', true])

  const { AnimalsList } = animalsFor(office, vet!, clientsOf(office, farmer!), -Infinity, 'en')
  const known = new Map(AnimalsList.flatMap(({ Animals }) => Animals).flatMap(({ Treatments }) => Treatments).map((treatment) => [treatment.ID, treatment]))
  expect([tube, calcium, heat, pain].map((asked) => known.get(asked!.TreatmentID)).map((given) => given && [given.Treatment, given.Volume, given.Source]))
    .toEqual([[tube!.Name, '1', 'Farm'], ['Calcium bolus', '2', 'Farm'], undefined, [pain!.Name, '20', 'Farm']])
})

test('what one phone has given outlives a plain answer of another one, and what comes again after a lost answer', async () => {
  const { ID, Data } = itemsOf(farmer).find(({ IsTreatment, IsComplete }) => IsTreatment && !IsComplete)!
  const [{ TreatmentID }] = Data as [AskedTreatment]
  const given = (EditPayload: string | null) => ({ Confirmed: true, Edited: true, EditPayload })
  const plain = { Confirmed: true, Edited: false, EditPayload: null }
  const stands = async (save: string, decision: Partial<AskedTreatment>) => {
    await syncTreatments(office, farmer!, { treatments: { Treatments: [{ TreatmentID, ...decision }] }, edits: { [TreatmentID]: { '': save } } })
    const [asked] = itemOf(farmer, ID)!.Data as [AskedTreatment]
    return asked.EditPayload ?? (asked.Rejected ? 'rejected' : 'as asked')
  }
  expect([
    await stands('1', plain),
    await stands('2', given('2 ml')),
    await stands('3', plain),
    await stands('4', given('3 ml')),
    await stands('2', given('2 ml')),
    await stands('5', { ...plain, Confirmed: false, Rejected: true, Edited: true }),
  ]).toEqual(['as asked', '2 ml', '2 ml', '3 ml', '3 ml', 'rejected'])
})

test('an e-mail reports the item that it is about, takes its report along, and lies in the client’s inbox, however often it comes', async () => {
  const report = itemsOf(vet).find(({ IsLabResult, IsComplete, ClientID }) => IsLabResult && !IsComplete && ClientID)!
  const email = {
    ID: 'mail',
    refID: report.LabResultGroupID!,
    clientID: farmer!.clientID!,
    subject: 'Your milk samples',
    attachment: 'data:application/pdf;base64,JVBERi0x',
    sendToClient: true,
    incOriginal: true,
  }
  for (let time = 0; time < 2; time++) await sendEmails(office, vet!, { emails: { Emails: [email] } })
  // The device has marked it too, which it doesn't send.
  for (const changes of [{}, { IsClientContacted: true }]) await change(vet, report, changes, ['IsReported'])
  expect(itemOf(colleague, report.ID)).toMatchObject({ IsReported: true, IsClientContacted: true, Title: report.Title })
  const published = itemsOf(farmer).filter(({ Title }) => Title === 'Your milk samples')
  expect(published.map(({ IsDocument, Image }) => [IsDocument, Image])).toEqual([[true, 'JVBERi0x'], [true, report.Image]])
})

test('documents that were sent together keep their names in the client’s inbox, and a signed prescription is signed there', async () => {
  const titles = ['Lieferschein (05/01/2027)', 'Carnet sanitaire – ♀ (n° 1)']
  const attachment = titles.map((title) => new jsPDF().setDocumentProperties({ title }).output('datauristring'))
  const email = { ID: 'both', clientID: farmer!.clientID!, subject: 'Both', attachment, reportType: ['NewDeliveryNote', 'MedicineBook'], sendToClient: true }
  await sendEmails(office, vet!, { emails: { Emails: [email] } })
  expect(itemsOf(farmer).map(({ Title }) => Title)).toEqual(expect.arrayContaining(titles))

  const asked = itemsOf(vet).find(({ IsPrescription, IsComplete, ClientID }) => IsPrescription && !IsComplete && ClientID)!
  const SignatureImage = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNgAAAAAgABSK+kcQAAAABJRU5ErkJggg=='
  await change(vet, asked, { IsComplete: true, EmailPrescription: true, PublishPrescription: true, PrescriptionSubject: 'Signed', SignatureImage })
  const papers = [...office.store.all('alert')].filter(({ value: { Title } }) => Title === 'Signed').map(({ value: { Image } }) => atob(Image!))
  expect(papers.map((paper) => paper.match(/\/Subtype \/Image/g)?.length)).toEqual([2])
})

test.each([['as it was seen', false], ['after another report has come', true]])('a result that is completed %s', async (_, isOld) => {
  const result = itemsOf(vet).find(({ IsLabResult, IsComplete }) => IsLabResult && !IsComplete)!
  if (isOld) await openAlertDesk(office).report(result.ID, 'BBBB')
  await change(vet, result, { IsComplete: true, CompletedDate: '2027-01-02T09:00:00.000Z', CompletedImageLocation: result.ImageLocation, Read: true })
  for (const user of [vet, colleague])
    expect(itemOf(user, result.ID)).toMatchObject({ IsComplete: !isOld, Read: !isOld && user === vet, ...(isOld && { IsReopenedWithNewReport: true }) })
})
