/*
 * Follows a laboratory report from the dialog to the stored e-mail, with only the drawing of the
 * paper mocked. Before each test, beforeEach sets up two clients, an open visit to HILL and a
 * laboratory item of DALE, so a mix-up between the visit's client and the item's would show.
 * writeReport fills the shared documentDialog and email state, the test changes it as a user
 * would, and emailDataReport sends from it. The results are then read back from the tables, while
 * papers and questions collect what was drawn and asked.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import type { ReceivedAlert } from '@/data/contract/alerts'
import type { EmailRecord } from '@/data/contract/queues'
import { write } from '@/data/store'
import { Clients, Emails } from '@/data/tables'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { findAlert } from '@/models/alerts/store'
import { _getClient } from '@/models/clients/store'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import type { Paper } from '../documents/content'
import { documentDialog, email, emailDataReport } from '../documents/email'
import { draw } from '../documents/paper/draw'
import { receiveAlerts } from '../../../test/fixtures/alerts'
import { openApp } from '../../../test/fixtures/app'
import { aboutAlert, sendPrescription } from './documents'
import { CompleteAlert } from './item'
import { writeReport } from './labReport'

// Vitest hoists this above the imports, so the e-mail code gets the mock as well. It returns
// nothing useful until beforeEach gives it an implementation.
vi.mock('../documents/paper/draw', () => ({ draw: vi.fn() }))
const papers: Paper[] = []
const questions: string[] = []
const framed = 'data:image/png;base64,AAAA'

async function addClient(ID: string, Surname: string): Promise<void> {
  const row = { PracticeID: 'P', ID, Data: JSON.stringify({ ID, Forename: 'Ann', Surname, Email: `${Surname.toLowerCase()}@example.org` }) } as Record<
    string,
    string
  >
  // The values go in by position, in the order of Clients.columns; a column that the row does not
  // name becomes null.
  await Clients.put(Clients.columns.map((column) => row[column] ?? null) as never)
}

beforeEach(async () => {
  await openApp({ currentPractice: 'P' })
  // Notes the question down and answers it with 0. Set again before each test, because one of them
  // replaces it.
  speaker.ask = (question) => (questions.push(question), Promise.resolve(0))
  speaker.toast = () => {}
  useSettings(new SettingsModel())
  await write(['Tasks', 'Clients', 'Emails', 'Alerts'].map((table) => ({ sql: `DELETE FROM ${table}`, params: [] })), '')
  await addClient('HILL', 'Hill')
  await addClient('DALE', 'Dale')
  const visit = new Task()
  visit.setClient((await _getClient('HILL'))!)
  await addTask(visit)
  // The open visit is HILL's, whereas the item below names DALE.
  taskModel.value = visit
  const item: ReceivedAlert = { ID: 'LAB', IsLabResult: true, Title: 'Milk', ClientID: 'DALE', LabResultGroupID: 'GROUP', Date: '2027-01-02T07:00:00.000Z' }
  await receiveAlerts([item])
  // Emptied after the setup, so that only what the test itself asks and draws is counted.
  papers.length = questions.length = 0
  vi.mocked(draw).mockImplementation(async (paper) => {
    papers.push(paper)
    return new Blob(['%PDF'])
  })
})

const outbox = async () => (await Emails.load('VET')).map(({ Data }) => JSON.parse(Data) as EmailRecord)
/**
 * Both are looked up anew, the item first and the visit second: [true, false] means that only the
 * item counts as reported.
 */
const reported = async () => [(await findAlert('LAB'))!.IsReported, (await _getTaskModel(taskModel.value!.getID()))!.IsReported]

test('during a visit, another client gets their report: the item counts as reported, the visit doesn’t', async () => {
  const sent = vi.fn()
  await writeReport((await findAlert('LAB'))!, framed, sent)
  expect(documentDialog.value!.about.client!.FullName).toBe('Ann Dale')
  Object.assign(email, { subject: 'Your milk', notes: 'All is well' })

  // The part after the semicolon is no address, so the whole e-mail is refused: no row, no mark,
  // and no call of sent.
  email.copy.address = 'vet@example.org;nobody'
  expect(await emailDataReport(documentDialog.value!.kind)).toBe(false)
  expect([await outbox(), await reported(), sent.mock.calls.length]).toEqual([[], [false, false], 0])

  email.copy.address = ''
  expect(await emailDataReport(documentDialog.value!.kind)).toBe(true)
  // The notes stay out of the row because they are printed on the paper instead, as its third
  // section.
  expect(await outbox()).toMatchObject([{
    refID: 'GROUP',
    emails: 'dale@example.org',
    subject: 'Your milk',
    clientID: 'DALE',
    sendToClient: true,
    notes: '',
    reportType: 'Laboratory Test Reports',
    incOriginal: false,
  }])
  expect(papers[0]).toMatchObject({
    head: { clientAddress: ['Ann Dale'] },
    sections: [{ text: 'Your milk' }, { image: framed }, { text: 'All is well' }],
  })
  // One call of sent and one question are the totals over both attempts.
  expect([await reported(), sent.mock.calls.length, questions.length]).toEqual([[true, false], 1, 1])
})

test('a letter goes to nobody whose item it is no more: the new address is read first', async () => {
  await writeReport((await findAlert('LAB'))!, framed)
  // The same ID arrives again, now with HILL as its client, while the dialog still stands open for
  // DALE.
  await receiveAlerts([{ ID: 'LAB', IsLabResult: true, Title: 'Milk', ClientID: 'HILL', LabResultGroupID: 'GROUP', Date: '2027-01-02T07:00:00.000Z' }])
  const send = async () => [await emailDataReport(documentDialog.value!.kind), (await outbox()).map(({ emails, clientID }) => [emails, clientID])]
  // The first attempt stops without a row. The elements are evaluated in order, so the question
  // count is read after that attempt.
  expect([await send(), questions.length]).toEqual([[false, []], 1])
  expect(await send()).toEqual([true, [['hill@example.org', 'HILL']]])
})

test('without a frame the whole report goes along, unless the user says otherwise, also without any address', async () => {
  const alert = (await findAlert('LAB'))!
  const open = async (part: string | null): Promise<boolean> => {
    await writeReport(alert, part)
    return email.original
  }
  // The original is offered with a tick just where no part is framed.
  expect([await open(framed), await open(null)]).toEqual([false, true])
  email.original = false
  // The removed tick outlasts opening again without a frame. Once a framed report has come
  // between, the next one without a frame starts ticked again.
  expect([await open(null), await open(framed), await open(null)]).toEqual([false, false, true])
  email.client.ticked = email.office.ticked = false
  expect(await emailDataReport(documentDialog.value!.kind)).toBe(true)
  // With both recipients unticked, the row is still written, with an empty address list, since the
  // kind sets needsNoAddress.
  expect(await outbox()).toMatchObject([{ emails: '', incOriginal: true, sendToClient: true }])
  expect(papers[0]!.sections).toEqual([])
})

test('opened again before it has gone, an item takes its e-mail back: a letter if its vet says so, a signed prescription always', async () => {
  const alert = (await findAlert('LAB'))!
  // One answer for each round: 0 takes the letter back and leaves 0 rows, 1 lets it go and leaves
  // 1.
  const answers = [0, 1]
  for (const left of [0, 1]) {
    await writeReport(alert, framed)
    expect(await emailDataReport(documentDialog.value!.kind)).toBe(true)
    // The item may become complete only after emailDataReport has resolved, hence the polling.
    await vi.waitFor(() => expect(alert.IsComplete).toBe(true))
    speaker.ask = async () => answers.shift()!
    await CompleteAlert(alert)
    // `left` serves twice, as the number of rows in the outbox and, turned into a boolean, as the
    // reported mark. The item is open again in both rounds.
    expect([(await outbox()).length, await findAlert('LAB')]).toMatchObject([left, { IsComplete: false, IsReported: !!left }])
    speaker.ask = async () => 0
  }

  await receiveAlerts([{ ID: 'TUBES', IsPrescription: true, ClientID: 'DALE', SignatureImage: 'data:image/png;base64,AAAA', Date: '2027-01-02T07:00:00.000Z' }])
  const prescription = (await findAlert('TUBES'))!
  expect(await sendPrescription(prescription, await aboutAlert(prescription))).toBe(true)
  await CompleteAlert(prescription)
  // Taking the prescription back also clears its e-mail mark and its reported mark.
  expect(await findAlert('TUBES')).toMatchObject({ IsComplete: false, EmailPrescription: false, IsReported: false })
})
