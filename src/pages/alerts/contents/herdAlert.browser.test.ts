/*
 * Tests, in a browser at phone size, a cell count alert about one client while a visit to another
 * is open. The setup stores client and alert, makes the alert current and shows its page once.
 * Both tests work on that page and share the captured papers and the open visit. One follows a tap
 * on a cow to her history, the other sends the report by email; both check that the open visit is
 * left as it was.
 */
import '@/ui/theme.css'
import { page } from 'vitest/browser'
import { beforeAll, expect, test, vi } from 'vitest'
import { h } from 'vue'
import { speaker } from '@/core/dialogs'
import { addRoute, appRouting } from '@/core/routing'
import type { CellCounts, ReceivedAlert } from '@/data/contract/alerts'
import type { AnimalRecord } from '@/data/contract/animals'
import type { EmailRecord } from '@/data/contract/queues'
import { write } from '@/data/store'
import { Clients, Emails } from '@/data/tables'
import { historyDialog } from '@/logic/clients/history'
import { documentDialog, email, emailDataReport } from '@/logic/documents/email'
import type { Paper } from '@/logic/documents/content'
import { currentAlert, showAlert } from '@/logic/alerts/item'
import { findAlert } from '@/models/alerts/store'
import { GetAnimalsForClientsQueue } from '@/models/clients/animalExchange'
import { animalsLookup, updateLookup } from '@/models/clients/animals'
import { taskModel } from '@/models/tasks/current'
import { Task } from '@/models/tasks/Task'
import { alertTypes } from '@/static/alertKinds'
import { receiveAlerts } from '../../../../test/fixtures/alerts'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import AlertItem from '../AlertItem.vue'

/**
 * Vitest moves vi.mock above the imports, so the array that its factory uses has to be hoisted as
 * well.
 */
const papers = vi.hoisted((): Paper[] => [])
// Keeps the content of each paper instead of drawing it, so that a test can compare sections
// rather than a PDF.
vi.mock('@/logic/documents/paper/draw', () => ({ draw: async (paper: Paper) => (papers.push(paper), new Blob(['%PDF'])) }))

const cow = (number: number, LastResult: number, PreviousResult: number) =>
  ({ ID: `C${number}`, ManagementID: String(number), LastDate: '2027-03-01T00:00:00', LastResult, PreviousResult }) as CellCounts['ICSCCs'][number]

/**
 * With a threshold of 240, cow 31 has newly crossed it, from 90 to 310, while cow 32 was above it
 * both times, with 480 and then 265. That gives each of the two tabs one cow.
 */
const alert: ReceivedAlert = {
  ID: 'A',
  IsAlert: true,
  AlertID: alertTypes.ICSCC.toLowerCase(),
  ClientID: 'HILL',
  Title: 'High cell counts',
  Date: '2027-03-02T07:00:00.000Z',
  Data: { Threshold: 240, ICSCCs: [cow(31, 310, 90), cow(32, 265, 480)] } satisfies CellCounts,
}

const addAnimal = (ID: string): Promise<void> =>
  write([{ sql: "INSERT INTO Animals (ClientID, ID, Historic, Data) VALUES ('HILL', ?, 0, ?)", params: [ID, JSON.stringify({ ID })] }], '')

beforeAll(async () => {
  await page.viewport(412, 915)
  await openApp()
  // Every question is answered with 0 at once, so no step waits for a tap.
  speaker.ask = async () => 0
  await write([Clients, Emails].map(({ name }) => ({ sql: `DELETE FROM ${name}`, params: [] })), '')
  await write([{ sql: "INSERT INTO Clients (PracticeID, ID, Data) VALUES ('P', 'HILL', ?)", params: [JSON.stringify({ ID: 'HILL', Surname: 'Hill' })] }], '')
  await receiveAlerts([alert])

  // A visit to somebody else is open.
  taskModel.value = Object.assign(new Task(), { ClientID: 'OTHER' })
  // The lookup belongs to the open visit. Its one animal lets the first test see whether another
  // herd has replaced it.
  updateLookup([{ ID: 'theirs' } as AnimalRecord])
  // The page reads currentAlert without a check for null, so the alert has to be current before
  // the route is run.
  await showAlert('A')
  addRoute('#Alert', { page: async () => ({ default: () => h(AlertItem, { alert: currentAlert.value! }) }) })
  showScreens()
  await appRouting.run('#Alert')
})

test('a tap on a cow shows her recordings, and first fetches a herd that isn’t on the device; that of the open visit stays', async () => {
  await write([{ sql: 'DELETE FROM Animals', params: [] }], '')
  const shown: string[] = []
  historyDialog.show = ({ ID }, client, view) => void shown.push(`${ID} ${client?.Surname} ${view}`)
  // Replaces the download: both cows are written to the table and success is reported, so the
  // second tap finds the herd on the device.
  const fetched = vi.spyOn(GetAnimalsForClientsQueue, 'addByHand').mockImplementation(async () => (await addAnimal('C31'), await addAnimal('C32'), true))
  for (const [tab, number] of [['New Cases', '31'], ['Potential Chronic Cases', '32']] as const) {
    await page.getByRole('tab', { name: tab }).click()
    await page.getByText(number, { exact: true }).click()
    await expect.poll(() => shown.at(-1)).toBe(`C${number} Hill Milk`)
  }
  // Two taps, but one fetch: cow 32 came with the herd that was fetched for cow 31.
  expect(fetched.mock.calls).toEqual([['HILL']])
  expect(animalsLookup.value.map(({ ID }) => ID)).toEqual(['theirs'])
})

test('the report goes to the client of the alert, with what the vet wrote on paper alone, and the alert is reported and complete', async () => {
  await page.getByRole('button', { name: 'Write Report' }).click()
  await expect.poll(() => documentDialog.value?.about.client?.Surname).toBe('Hill')
  Object.assign(email, { subject: 'Your cows', notes: 'Dry off 32' })
  expect(await emailDataReport(documentDialog.value!.kind)).toBe(true)

  const [sent] = (await Emails.load('VET')).map(({ Data }) => JSON.parse(Data) as EmailRecord)
  expect(sent).toMatchObject({ refID: 'A', emails: '', subject: 'Your cows', notes: '', clientID: 'HILL', sendToClient: true, reportType: 'Other Documents' })
  // The notes are empty in the email record above, yet they follow the subject as text on the
  // paper.
  expect(papers[0]!.sections.slice(0, 2)).toEqual([{ kind: 'heading', text: 'Your cows' }, { kind: 'text', text: 'Dry off 32' }])
  await expect.poll(() => findAlert('A')).toMatchObject({ IsReported: true, IsComplete: true })
  // Sending marks the alert, not the visit to the other client that happens to be open.
  expect(taskModel.value!.IsReported).toBe(false)
})
