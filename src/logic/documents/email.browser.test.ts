import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import { outlets } from '@/core/errors'
import { session } from '@/core/session'
import { _setRes, resCode } from '@/core/texts'
import { branch } from '@/data/branch'
import type { BranchRecord } from '@/data/contract/login'
import type { EmailRecord } from '@/data/contract/queues'
import { openStore } from '@/data/opening'
import { read, write } from '@/data/store'
import { Clients, Emails } from '@/data/tables'
import { _getPermissions } from '@/data/user/permissions'
import { reportLanguages } from '@/data/user/reportLanguages'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { _getClient } from '@/models/clients/store'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask, saveTask } from '@/models/tasks/store'
import { tasksDownload } from '@/models/tasks/exchange'
import { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { solutions } from '@/static/modules'
import type { Paper } from './content'
import { openNote } from '../notes/follow'
import { deleteTaskConfirm } from '../tasks/menu'
import { documentDialog, email, emailDataReport, exportReport, openExportDialog, openMultiEmailModal, publishReport } from './email'
import type { DocumentKind } from './kinds'
import { letter, setClientReport } from './letter'
import { draw } from './paper/draw'
import { shownDocument } from './viewer'

// Vitest lifts this call above the imports, so the modules under test get this draw as well. It
// has no behaviour until beforeEach gives it one.
vi.mock('./paper/draw', () => ({ draw: vi.fn() }))
const papers: Paper[] = []
const toasts: string[] = []

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  speaker.toast = (_kind, text) => void toasts.push(text)
  // Errors land in the same list as toasts, so a test that counts messages counts both.
  outlets.showError = (text) => void toasts.push(text)
  await _setRes('en')
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentPractice: 'P', currentUser: 'VET', isBrisvo: true })
  await _getPermissions()
  branch.value = { Name: 'Fell Vets' } as BranchRecord
  const fetching = globalThis.fetch
  // The test server's own scripts still load. Other requests are rejected with a TypeError, as
  // fetch does without a network, so e-mails stay in the outbox where the tests can read them.
  vi.spyOn(globalThis, 'fetch').mockImplementation((
    address,
    options,
  ) => (String(address).startsWith('/scripts/') ? fetching(address, options) : Promise.reject(new TypeError('offline'))))
})

beforeEach(async () => {
  // Rows of an earlier test would otherwise turn up in the outbox and in the queries that name no
  // visit.
  await write(['Tasks', 'Clients', 'Emails'].map((table) => ({ sql: `DELETE FROM ${table}`, params: [] })), '')
  const row = { PracticeID: 'P', ID: 'HILL', Data: JSON.stringify({ ID: 'HILL', Surname: 'Hill', Email: 'hill@example.org' }) } as Record<string, string>
  // The values must follow the order of the table's columns, so they are laid out along
  // Clients.columns, with null for what the row doesn't name.
  await Clients.put(Clients.columns.map((column) => row[column] ?? null) as never)
  useSettings(new SettingsModel())
  viewModel.OfficeEmails = 'office@example.org'
  const task = new Task()
  Object.assign(task, { Title: 'Routine visit', Notes: 'Hello' })
  task.setClient((await _getClient('HILL'))!)
  await addTask(task)
  taskModel.value = task
  shownDocument.value = null
  papers.length = toasts.length = 0
  // Set anew each time, which also undoes the rejection that one of the tests puts in its place.
  vi.mocked(draw).mockImplementation(async (paper) => {
    papers.push(paper)
    // The type has a file name in it, yet the expected attachment doesn't: attachmentOf wraps the
    // file in a new blob of the plain type.
    return new Blob(['%PDF'], { type: 'application/pdf;filename=a.pdf' })
  })
  // Comes last, because the dialog takes its addresses and notes from the client, the office and
  // the open visit set above.
  setClientReport()
})

const outbox = async () => (await Emails.load('VET')).map(({ Data }) => JSON.parse(Data) as EmailRecord)
/**
 * The mark on the visit in memory, then on the one read back from the store. Both must agree.
 */
const isReported = async () => [taskModel.value!.IsReported, (await _getTaskModel(taskModel.value!.getID()))!.IsReported]

test('a letter about a visit waits in the outbox, in the language chosen for reports, and the visit counts as reported', async () => {
  reportLanguages.ReportRes = 'de-de'
  // An empty subject makes send use the usual one, here in the language of the reports.
  email.subject = ''
  expect(await emailDataReport(letter)).toBe(true)
  expect(await outbox()).toEqual([{
    refID: taskModel.value!.Brisvo,
    emails: 'office@example.org;hill@example.org',
    subject: 'Fell Vets Bericht',
    attachment: `data:application/pdf;base64,${btoa('%PDF')}`,
    clientID: 'HILL',
    userID: 'VET',
    sendToClient: true,
    notes: 'Hello',
    reportType: 'Client',
    payloadData: null,
    incOriginal: false,
    isBrisvo: true,
    secondaryAttachment: null,
    sendDeliveryNote: false,
    sendAdviceScript: false,
  }])
  // The page word is German while resCode stays English: the language of reports leaves that of
  // the screen alone.
  expect([papers[0]!.page, papers[0]!.sections, resCode]).toEqual(['Seite', [{ kind: 'text', text: 'Hello' }], 'en-gb'])
  expect(await isReported()).toEqual([true, true])
  // The message may come after emailDataReport has returned, so the test waits for it.
  await vi.waitFor(() => expect(toasts).toEqual(['The email waits in the outbox.']))
  // Answers the question that comes before the deletion.
  speaker.ask = async () => 0
  await deleteTaskConfirm(taskModel.value!)
  expect(await outbox(), 'of a visit that is no more').toEqual([])
})

// Each case changes the dialog and names only what differs from the defaults below. Without
// `sent`, emailDataReport must refuse, and isPublished tells whether publishReport goes through
// all the same.
test.each<[string, () => void, { sent?: string; client?: string; office?: string; isPublished?: boolean }]>([
  ['one of two copies has no valid address', () => (email.copy.address = 'x@example.org;bad'), { isPublished: false }],
  [
    'only the office is ticked, without an address',
    () => Object.assign(email, { client: { ticked: false, address: '' }, copy: { ticked: false, address: '' }, office: { ticked: true, address: '' } }),
    { isPublished: true },
  ],
  ['the client has a new address', () => (email.client.address = 'new@example.org'), { sent: 'office@example.org;new@example.org', client: 'new@example.org' }],
  ['a new address isn’t ticked', () => (email.client = { ticked: false, address: 'new@example.org' }), {
    sent: 'office@example.org',
    client: 'new@example.org',
  }],
  [
    'what isn’t ticked isn’t valid',
    () =>
      Object.assign(email, {
        client: { ticked: false, address: 'new@' },
        office: { ticked: false, address: 'off' },
        copy: { ticked: true, address: 'x@example.org' },
      }),
    { sent: 'x@example.org' },
  ],
  ['the client’s address was emptied', () => (email.client.address = ''), { sent: 'office@example.org' }],
  ['the office has two', () => (email.office.address = 'a@example.org; b@example.org'), {
    sent: 'b@example.org;a@example.org;hill@example.org',
    office: 'a@example.org; b@example.org',
  }],
])('%s', async (_name, type, { sent, client = 'hill@example.org', office = 'office@example.org', isPublished }) => {
  type()
  expect(await emailDataReport(letter)).toBe(!!sent)
  // The addresses come out in reverse of the dialog's order: the client hill and the office's a
  // and b give b, a, hill.
  expect((await outbox()).map(({ emails }) => emails)).toEqual(sent ? [sent] : [])
  // What is remembered doesn't depend on the ticks: a new client address is kept even when nothing
  // goes there. An emptied or invalid one leaves the client's old address in place.
  expect([(await _getClient('HILL'))!.Email, viewModel.OfficeEmails]).toEqual([client, office])
  expect(await isReported()).toEqual([!!sent, !!sent])
  if (sent) return
  // publishReport stops only at an invalid address. With no address at all it still queues the
  // document for the client and shows it.
  expect(await publishReport(letter)).toBe(isPublished)
  expect([(await outbox()).length, !!shownDocument.value]).toEqual([Number(isPublished), isPublished])
})

// The draft is typed in the e-mail dialog, but the document is published from the export dialog,
// which sends neither subject nor notes. The subject falls back to the usual one and the paper's
// text is empty.
test('what somebody has given up in one dialog goes nowhere from the next', async () => {
  Object.assign(email, { subject: 'Draft', notes: 'He still owes us' })
  openExportDialog({ ...letter, name: 'Report' })
  expect(await publishReport(letter)).toBe(true)
  expect(await outbox()).toMatchObject([{ subject: 'Fell Vets Report', notes: '' }])
  expect(papers[0]!.sections).toEqual([{ kind: 'text', text: '' }])
})

// A count of 1 matters because a dialog opened with `others` follows the client's tick even for a
// single document. In a plain dialog, sendToClient stays true without the tick.
test.each([1, 2])('of %i documents that could go together, the client gets none without a tick', async (count) => {
  const [first, second] = ['A', 'B'].map((name): DocumentKind => ({ ...letter, name })) as [DocumentKind, DocumentKind]
  openMultiEmailModal([first, second])
  email.client.ticked = false
  expect(await emailDataReport(...[first, second].slice(0, count))).toBe(true)
  expect(await outbox()).toMatchObject([{ emails: 'office@example.org', sendToClient: false }])
})

test('what is written in a letter about a visit goes to its notes, until the practice has the visit', async () => {
  const notes = async () => (await _getTaskModel(taskModel.value!.getID()))!.Notes
  documentDialog.value!.written!('Ring first')
  // The callback gives nothing to await, so the store is asked until the text has arrived.
  await vi.waitFor(async () => expect(await notes()).toBe('Ring first'))
  await saveTask(taskModel.value!, { Notes: 'From the office' })
  // The same text a second time must not overwrite what was saved in between.
  documentDialog.value!.written!('Ring first')
  expect(await notes()).toBe('From the office')
  // With a SyncDate the practice has the visit, and from then on writing in the letter leaves its
  // notes alone.
  taskModel.value!.SyncDate = '2027-01-05T10:01'
  documentDialog.value!.written!('Too late')
  expect(await notes()).toBe('From the office')
})

test('without a document nothing is sent or marked, and the user hears why', async () => {
  // send gives up as soon as there is no document, before it builds a batch. So the outbox and
  // both marks stay untouched, and the user gets exactly one message.
  vi.mocked(draw).mockRejectedValue(new Error('No font'))
  expect(await emailDataReport(letter)).toBe(false)
  expect([await outbox(), await isReported(), toasts.length]).toEqual([[], [false, false], 1])
})

test('a visit stays reported when the practice’s older copy comes, and the practice hears of it', async () => {
  const { Brisvo } = taskModel.value!
  await emailDataReport(letter)
  const older = { ID: 7, Brisvo, UserID: 'vet', ClientID: 'HILL', Title: 'Routine visit', IsReported: false }
  // The older copy is turned into bytes at each call, so changes made to it further down are part
  // of the next download.
  const receive = () =>
    tasksDownload.store(
      {
        DeletedTasks: [],
        ReassignedTasks: [],
        Copies: { [taskModel.value!.getID()]: ['copy'] },
        Tasks: new TextEncoder().encode(JSON.stringify([older])).buffer,
      } as never,
      null,
    )
  // This first time the visit still has its own unsent edit to hold against the copy.
  await receive()
  // Once the practice has the edit, only the merge keeps it.
  await write([{ sql: "UPDATE Tasks SET Edited = '{}', Dirty = 'false'", params: [] }], '')
  await receive()
  expect((await _getTaskModel(Brisvo))!.IsReported).toBe(true)

  // Sent after the visit had gone, and before its confirmation.
  await write([{ sql: "UPDATE Tasks SET Complete = 'true', Copies = json_object('copy', json_object('completed', DateModified))", params: [] }], '')
  // Now the practice's copy is complete and confirmed, but still says that nothing was reported.
  Object.assign(older, { Complete: true, DateTimeComplete: '2027-01-05T10:00', SyncDate: '2027-01-05T10:01' })
  await receive()
  const [task] = await read<{ Dirty: string; Edited: string }>('SELECT Dirty, Edited FROM Tasks')
  // The visit must be due for sending again, with the mark as its only edited field.
  expect([task!.Dirty, Object.keys(JSON.parse(task!.Edited) as object)]).toEqual(['true', ['IsReported']])
})

test('documents go together in one e-mail, and the note knows of each from the same moment on', async () => {
  session.myAccessibleSolutions = [solutions.NewDeliveryNotes]
  const task = taskModel.value!
  // The visit needs a note here, since without one there is nowhere to keep what onNote returns.
  await openNote(task)
  // The first kind keeps only its file and the second only its sent mark, so the header shows
  // whether both reached it.
  const [first, second] = ['A', 'B'].map((name): DocumentKind => ({
    ...letter,
    name,
    onNote: (file, isSent) => (name === 'A' ? { DeliveryNoteReportPdf: file } : { IsConsentFormSent: isSent }),
  })) as [DocumentKind, DocumentKind]
  // The note in memory, then the stored one. The first 20 characters of a file are exactly
  // "data:application/pdf".
  const noted = async () =>
    [task.Note!, (await _getTaskModel(task.getID()))!.Note!].map(({ header }) => [header.DeliveryNoteReportPdf.slice(0, 20), header.IsConsentFormSent])
  // Showing a document passes false for isSent, so the mark stays unset, and the first kind has no
  // file yet.
  await exportReport(second)
  expect(await noted()).toEqual([['', false], ['', false]])
  Object.assign(email, { subject: '', client: { ticked: false, address: '' } })
  expect(await emailDataReport(first, second)).toBe(true)
  // Two documents travel as lists in one record, where a single one would be a plain string.
  expect(await outbox()).toMatchObject([{
    reportType: ['A', 'B'],
    attachment: [expect.stringMatching('^data:'), expect.stringMatching('^data:')],
    subject: 'Fell Vets Report',
    emails: 'office@example.org',
    sendToClient: false,
  }])
  expect(await noted()).toEqual([['data:application/pdf', true], ['data:application/pdf', true]])
})
