/*
 * Completes visits through `CompleteTask` with the note's check and last step registered, and
 * looks at what was stored and what is waiting to be sent. Drawing the document is mocked, so that
 * a test can let it fail or succeed. The tests share `speaker.ask`: the first relies on the answer
 * that the setup gives, and the second puts its own in place, which stays for whatever runs after
 * it.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import type { EmailRecord } from '@/data/contract/queues'
import { Emails } from '@/data/tables'
import { _getPermissions } from '@/data/user/permissions'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { Client } from '@/models/clients/Client'
import { signed, withHeader } from '@/models/notes/consent'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { solutions } from '@/static/modules'
import { openApp } from '../../../test/fixtures/app'
import { email } from '../documents/email'
import { draw } from '../documents/paper/draw'
import { CompleteTask } from '../tasks/completion'
import { completeWithNote } from './completion'
import { editNote, openNote } from './follow'

// Vitest moves this call above the imports, so the modules that draw get the mock as well.
vi.mock('../documents/paper/draw', () => ({ draw: vi.fn() }))

beforeAll(async () => {
  await openApp({ currentUser: 'SIGNED', myAccessibleSolutions: [solutions.NewDeliveryNotes] })
  useSettings(new SettingsModel())
  await _getPermissions()
  speaker.ask = async (_text, buttons) => buttons.indexOf('Complete')
  completeWithNote()
})

test('with the visit the client gets what was signed, once, and never without the document', async () => {
  const task = (taskModel.value = new Task())
  task.setClient(new Client({ ID: 'HILL', Email: 'hill@example.org' }))
  await addTask(task)
  await openNote(task)
  // Finalised and signed, the note passes the draft and consent checks. A question from either
  // would find no 'Complete' among its buttons and keep the visit open.
  await editNote(task, (note) =>
    signed(
      withHeader(note, { IsFinalised: true, ServiceConsentDataEntries: ['E'] }),
      { ClientSignatureImage: 'data:image/png;base64,AA==' },
      { HasServiceConsent: true, IsOver18: true, HasOwnersConsent: false, HasCascadeWithdrawalConsent: false },
    ))
  const outbox = async () =>
    (await Emails.load('SIGNED')).map(({ Data }) => JSON.parse(Data) as EmailRecord).map((
      { reportType, clientID, emails, notes },
    ) => [reportType, clientID, emails, notes])
  // Fetches the task anew by its ID, since the object in hand could differ from what was saved.
  const stored = async () => {
    const { Complete, Note } = (await _getTaskModel(task.getID()))!
    return [Complete, Note!.header.IsConsentFormSent]
  }

  // When the document can't be drawn, the last step fails: the visit stays open, the form does not
  // count as sent and no email is queued.
  vi.mocked(draw).mockRejectedValue(new Error('No font'))
  expect(await CompleteTask(task)).toBe(false)
  expect([await stored(), await outbox()]).toEqual([[false, false], []])

  // Somebody was writing a letter to another client.
  Object.assign(email, { client: { ticked: true, address: 'other@example.org' }, notes: 'Dear Tom' })
  vi.mocked(draw).mockResolvedValue(new Blob(['%PDF']))
  // The first round queues the email and sets `IsConsentFormSent`; the next two find it set and
  // add nothing. The single email has this client's address and empty notes, so nothing of the
  // other letter got into it.
  for (let times = 0; times < 3; times++) expect(await CompleteTask(task)).toBe(true)
  expect([await stored(), await outbox()]).toEqual([[true, true], [['ConsentForm', 'HILL', 'hill@example.org', '']]])
})

test('the question before a visit is completed says that its note is no longer what the client has signed', async () => {
  const questions: string[] = []
  // `push` gives the new length, so the answers are 1 and then 2, never the first button. The
  // visit thus stays open and can be tried a second time.
  speaker.ask = async (text) => questions.push(text)
  const task = (taskModel.value = new Task())
  await addTask(task)
  await openNote(task)
  for (const IsChangedSinceSigned of [false, true]) {
    // `IsFinalised` keeps the draft question away, which would otherwise be counted among the
    // questions.
    await editNote(task, (note) => withHeader(note, { IsFinalised: true, IsChangedSinceSigned }))
    expect(await CompleteTask(task)).toBe(false)
  }
  expect(questions.map((text) => text.includes('Changed since signed'))).toEqual([false, true])
})
