/*
 * Runs outbox queues through drain on a scripted phone, with a mocked fetch in place of the
 * practice's server. Tests put rows into the store's tables, choose what the server answers, and
 * then look at the requests, the messages shown and the rows that are left. The store, the log-in
 * and the recording arrays are shared, so the tests depend on the reset before each one. The last
 * two tests hand drain a queue of their own, kept in local variables, to reach timings and
 * failures that the tables don't produce.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { localText } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import { Error as ErrorRecord } from '@/core/errors'
import { session } from '@/core/session'
import { openStore } from '@/data/opening'
import { drain, waiting, type Queue, type SentRow } from '@/data/outbox'
import { inBatch } from '@/data/store'
import { Breadcrumbs, Emails, Treatments } from '@/data/tables'
import { _getPermissions } from '@/data/user/permissions'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { breadcrumbQueue, emailQueue, errorQueue, isEmailWaiting, takeBackEmails, treatmentQueue } from './queues'

const phone = scriptedPlatform()
const toasts: string[] = []
/**
 * Set by toasts alone: a question adds its text to toasts too, but leaves this as it was.
 */
let lastKind = ''
let requests: { action: string; fields: URLSearchParams }[] = []
let answer: (action: string) => Response | Promise<Response>

/**
 * The practice field marks an answer as the practice's own. Without it, even a 200 with accepted:
 * true counts as a failure, as the stranger's JSON below shows.
 */
const accepted = () => Response.json({ practice: 1, accepted: true })
/**
 * URLSearchParams has already decoded the field once when get returns it. The records are
 * percent-encoded inside it as well, hence the second decoding before the parse.
 */
const recordsOf = (index: number, field: string) => JSON.parse(decodeURIComponent(requests[index]!.fields.get(field)!))

beforeAll(async () => {
  usePlatform(phone)
  speaker.toast = (kind, text) => {
    toasts.push(text)
    lastKind = kind
  }
  // The first button, which only closes the message.
  speaker.ask = async (text) => (toasts.push(text), 0)
  // The request is recorded before answer is called, so an answer can look at requests to learn
  // which one it is replying to.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, options) => {
    const action = String(address).split('/').at(-1)!
    requests.push({ action, fields: options!.body as URLSearchParams })
    return answer(action)
  })
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  session.currentUser = 'ANN'
  await _getPermissions()
  useSettings(new SettingsModel())
})

// Only ANN's rows are cleared. A test that queues for another user has to drain those rows itself.
beforeEach(async () => {
  requests = []
  toasts.length = 0
  answer = accepted
  phone.network = 'wifi'
  for (const table of [Breadcrumbs, Emails, Treatments]) await table.removeOf('ANN')
})

/**
 * The refID differs from the ID, for example "about A" for A, so that a test can tell a search by
 * one from a search by the other.
 */
const queueEmails = async (...ids: string[]) => {
  for (const id of ids) await Emails.put(['ANN', id, `{"emails":"farm@example.com","refID":"about ${id}"}`, localText()])
}

test('120 breadcrumbs leave in requests of 50, 50 and 20, each once', async () => {
  const ids = Array.from({ length: 120 }, (_, index) => `C${index}`)
  // The ampersand, quotes, umlaut and percent sign would come back changed, or fail to decode, if
  // the encoding had one layer too many or too few.
  for (const ID of ids) await Breadcrumbs.put(['ANN', ID, JSON.stringify({ ID, Name: 'Tap', Params: 'ä & "50 %"', Date: '' }), localText()])
  await drain(breadcrumbQueue)
  const sent = requests.map((_, index) => recordsOf(index, 'telemetry').Breadcrumbs as { ID: string; Params: string }[])
  expect(sent.map((crumbs) => crumbs.length)).toEqual([50, 50, 20])
  expect(sent.flat().map(({ ID }) => ID)).toEqual(ids)
  expect(sent[0]![0]!.Params).toBe('ä & "50 %"')
  expect(await Breadcrumbs.load('ANN')).toEqual([])
})

// Two e-mails are queued in each case, yet one message is expected: the run reports its failure
// once, not per row. A 200 alone proves nothing, since hotel networks answer with it too.
test.each([
  ['a hotel’s page', () => new Response('<h1>Welcome</h1>', { status: 200 }), 'error'],
  ['a stranger’s JSON', () => Response.json({ accepted: true }), 'error'],
  ['a refusal', () => Response.json({ practice: 1, refused: 'request', message: '' }, { status: 400 }), 'error'],
  ['a line that goes dead', () => Promise.reject(new TypeError('Failed to fetch')), 'info'],
])('%s takes nothing out of the queue, and is told once to who asked, in red only if somebody answered', async (_name, reply, kind) => {
  answer = reply
  await queueEmails('A', 'B')
  expect(await drain(emailQueue, true)).toMatchObject({ sent: 0, stopped: 'failure' })
  expect(await Emails.load('ANN')).toHaveLength(2)
  expect([toasts.length, lastKind]).toEqual([1, kind])
})

// The last column is how many e-mails takeBackEmails returns as surely unseen. A refusal gives 1.
// A dead line or a 504 gives 0, because the request may have arrived before the answer was lost.
// The row leaves the queue either way.
test.each([
  ['the practice has refused', () => Response.json({ practice: 1, refused: 'request', message: '' }, { status: 400 }), 1],
  ['was sent without an answer', () => Promise.reject(new TypeError('Failed to fetch')), 0],
  ['a gateway has waited for in vain', () => new Response('<h1>Gateway Timeout</h1>', { status: 504 }), 0],
])('an e-mail that %s is taken back, and its sender learns whether anybody may have it', async (_name, reply, unseen) => {
  answer = reply
  await queueEmails('A')
  await drain(emailQueue)
  expect([await isEmailWaiting('ABOUT A'), await isEmailWaiting('', 'B')]).toEqual([true, false])
  await inBatch('', async (batch) => expect(await takeBackEmails(({ emails }) => emails === 'farm@example.com', batch)).toHaveLength(unseen))
  expect(await Emails.load('ANN')).toEqual([])
  expect(await isEmailWaiting('ABOUT A')).toBe(false)
})

test('a decision that changes while the old one is out goes too', async () => {
  const decide = (Confirmed: boolean, at: string) => Treatments.put(['ANN', 'T', JSON.stringify({ Confirmed }), at])
  await decide(false, '1')
  // Saves the newer decision while the first request is still unanswered. Accepting the row
  // stamped '1' must not remove the one now stamped '2', or the confirmation would be lost.
  answer = async () => {
    if (requests.length === 1) await decide(true, '2')
    return accepted()
  }
  await drain(treatmentQueue)
  expect(requests.map((_, index) => recordsOf(index, 'treatments').Treatments[0])).toEqual([
    { TreatmentID: 'T', Confirmed: false },
    { TreatmentID: 'T', Confirmed: true },
  ])
  expect(await Treatments.load('ANN')).toEqual([])
})

test('errors go in an envelope of the practice’s own form, without their stacks', async () => {
  await new ErrorRecord({ ID: 'e1', Name: 'TypeError', Message: 'no cow', Stack: 'private', EventDate: '2027' }).save()
  await drain(errorQueue)
  const envelope = recordsOf(0, 'errors')
  expect(envelope.Errors).toEqual([{ ID: 'e1', Name: 'TypeError', Message: 'no cow', EventDate: '2027' }])
  // Joined into one string, the keys are compared in order as well, so a field that is added,
  // dropped or moved in the envelope fails here.
  expect(Object.keys(envelope).join(' ')).toBe(
    'ID Version OfficeEmails BranchID SubAccountRequired MapUnchargedTreatments PracticeID UserID Username FullName OfficialVetID Device UserType Emails DateModified '
      + 'PrescriptionPrefix PrescriptionRev Tasks Errors DeletedTasks Alerts FarmEvents Territories FavouriteLocation FavouriteLocationID InStockSaved UnexpiredStockSaved '
      + 'SameProductAsBranch TaskOrder TaskView AlertType AlertDuration Animals TamselAnimals TamselGroups LastLoggedIn _Tasks _UncompletedTasks _CompletedTasks CalendarStart '
      + 'CalendarEnd _Alerts MenuType SubMenuType Hash Res IsBot UncompletedTasks UncompletedAlerts DataEntryMenuItems AlertStart AlertEnd SolutionVersion',
  )
})

test('two runs at once send each e-mail once', async () => {
  await queueEmails('A', 'B', 'C')
  await Promise.all([drain(emailQueue), drain(emailQueue, true)])
  expect(requests.map((_, index) => recordsOf(index, 'emails').Emails[0].ID)).toEqual(['A', 'B', 'C'])
})

test('a colleague’s e-mails wait for the colleague’s log-in', async () => {
  await queueEmails('A')
  // Written directly, because queueEmails stores for ANN only.
  await Emails.put(['BEN', 'B', '{"emails":"farm@example.com"}', localText()])
  const sent = () => requests.map((_, index) => recordsOf(index, 'emails').Emails[0].ID as string)
  await drain(emailQueue)
  expect(sent()).toEqual(['A'])
  session.currentUser = 'BEN'
  // The user is restored even if the run throws, since later tests share this session.
  await drain(emailQueue).finally(() => (session.currentUser = 'ANN'))
  expect(sent()).toEqual(['A', 'B'])
})

test.each(
  [
    ['cellular', 'WaitsForWIFI'],
    ['none', 'NoSignalSavedOnThisDevice'],
  ] as const,
)('without permission for "%s" nothing goes; only who asked for it is told', async (network, told) => {
  phone.network = network
  await queueEmails('A')
  expect(await drain(emailQueue)).toEqual({ sent: 0, stopped: 'permission' })
  expect(toasts).toEqual([])
  await drain(emailQueue, true)
  expect(toasts).toEqual([told])
  expect(requests).toEqual([])
  // The count may catch up only after drain has returned, so it is polled.
  await vi.waitFor(() => expect(waiting.value).toBe(1))
})

// With 400 or 500 for A, the run goes on to B and C: 2 sent, A left. With 503 it ends at A: 0
// sent, 3 left.
test.each([
  ['what the practice will never take holds up nobody', 400, 'request', ['A']],
  ['what the practice fails on holds up nobody', 500, 'server', ['A']],
  ['a practice that is closed gets no more requests', 503, 'server', ['C', 'B', 'A']],
])('%s, and is tried again by the next run', async (_name, status, refused, left) => {
  await queueEmails('A', 'B', 'C')
  answer = () => (recordsOf(requests.length - 1, 'emails').Emails[0].ID === 'A' ? Response.json({ practice: 1, refused, message: '' }, { status }) : accepted())
  expect(await drain(emailQueue)).toMatchObject({ sent: 3 - left.length, stopped: 'failure' })
  // load lists the latest row first, while the queue sends the oldest first; hence C, B, A.
  expect((await Emails.load('ANN')).map(({ ID }) => ID)).toEqual(left)
  answer = accepted
  expect(await drain(emailQueue)).toEqual({ sent: left.length, stopped: null })
})

test('what is saved while a run only fetches what has changed goes at once', async () => {
  let left = ['A']
  const sent: string[] = []
  const queue: Queue = {
    operation: 'Closing',
    permission: 'Login',
    next: async () => left.slice(0, 1).map((ID) => ({ ID, DateModified: '1' })),
    send: async ([row]) => sent.push(String(row!.ID)),
    accepted: async () => void left.shift(),
    // Runs again after B has gone, when sent holds 2, and then returns at once. The inner drain
    // has to start sending afresh: if it merely waited for the outer run, which is itself waiting
    // here, neither would end.
    async finished() {
      if (sent.length > 1) return
      left = ['B']
      await drain(queue)
    },
  }
  await drain(queue)
  expect(sent).toEqual(['A', 'B'])
})

// Each run reaches accepted once: the first throws, the second leaves the row in place, the third
// removes it. The later runs must therefore retry the removal without calling send, which is why
// sent still holds one row after three runs.
test('a row that was accepted but can’t be removed is not sent again', async () => {
  const sent: SentRow[] = []
  let removals = 0
  let rows: SentRow[] = [{ ID: 'A', DateModified: '1' }]
  const queue: Queue = {
    operation: 'Stuck',
    permission: 'Login',
    next: async () => rows,
    send: async (row) => sent.push(...row),
    async accepted() {
      // The device is full at first, then the row stays without a word, then it goes.
      if (++removals === 1) throw new Error('full')
      if (removals > 2) rows = []
    },
  }
  expect((await drain(queue)).stopped).toBe('failure')
  expect((await drain(queue)).stopped).toBe('failure')
  expect((await drain(queue)).stopped).toBe(null)
  expect(sent).toHaveLength(1)
})
