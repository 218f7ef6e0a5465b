/*
 * Drives a practice over real HTTP, as devices do, and checks both its answers and what it holds
 * afterwards. Every test gets a temporary folder and a server of its own; `restart` opens the same
 * folder again, so what is found after it has come back from the disk. `device` logs a demo user
 * in and returns the calls that carry its token, and `newTask` gives the smallest task that tests
 * build upon. Many tests send an upload twice, which stands for an answer that was lost on its
 * way, and pass the `time` of one answer as the `since` of a later request.
 */
import { appendFile, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { dayjs } from '@/core/dates'
import { emptyGuid, newGuid } from '@/core/ids'
import { encodedFields, type Action, type ActionAnswer, type ActionRequest } from '@/data/contract/actions'
import type { GroupRecord } from '@/data/contract/groups'
import type { AnimalRecord, AnimalsPayload } from '@/data/contract/animals'
import type { ClientRecord } from '@/data/contract/clients'
import { userType } from '@/data/contract/login'
import type { EmailRecord } from '@/data/contract/queues'
import type { DataEntryRecord, FarmEventRecord, TaskRecord } from '@/data/contract/tasks'
import { taskKey } from '@/data/taskRow'
import { DataEntryFormTypes } from '@/static/forms'
import { startPractice, type Practice, type PracticeOptions } from './server'
import { demoLogins } from './settings'
import { Store } from './store'

/**
 * Replaced by each `start`. The helpers read it when they are called, so a device that logged in
 * before a restart goes on with its token at the new address.
 */
let practice: Practice
let dataDir: string

/**
 * Port 0 lets the system choose a free one, so the address has to be taken from `practice.url`.
 * The given options are spread last and win over these, as `tokenLife` and `appDir` do further
 * down.
 */
const start = async (
  options: Partial<PracticeOptions> = {},
): Promise<Practice> => (practice = await startPractice({ port: 0, dataDir, remember: true, ...options }))
/**
 * The old server has to be closed first, because the new one opens the same folder. Options of an
 * earlier `start` aren't carried over.
 */
const restart = async (): Promise<void> => {
  await practice.close()
  await start()
}

// `mkdtemp` adds random characters to the name, so tests never share a folder, even when they run
// side by side.
beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'practice-test-'))
  await start()
})
// Closes whatever stands in `practice`, so a test that closes the server itself has to start
// another. The folder goes last, when nothing writes into it any more.
afterEach(async () => {
  await practice.close()
  await rm(dataDir, { recursive: true })
})

/**
 * Partial, so that a test can name just the fields it is about.
 */
type Sent<A extends Action> = Partial<ActionRequest<A>>

/**
 * Every field becomes one form value. Those named in `encodedFields` go as JSON that is
 * percent-encoded once more, beneath the encoding that `URLSearchParams` adds; the others go as
 * plain text, where null and undefined become an empty one. An object under a name outside that
 * set would arrive as `[object Object]`.
 */
async function send(action: Action, fields: Record<string, unknown>, token = ''): Promise<Response> {
  const body = new URLSearchParams(
    Object.entries(fields).map(([name, value]) => [name, encodedFields.has(name) ? encodeURIComponent(JSON.stringify(value)) : String(value ?? '')]),
  )
  return fetch(`${practice.url}/practice/${action}`, { method: 'POST', body, headers: { Authorization: `Bearer ${token}` } })
}

/**
 * Reads the answer without looking at its status, so it suits log-ins that succeed. Tests of a
 * refused one call `send` themselves.
 */
const logIn = async (login: { username: string; password: string }): Promise<ActionAnswer<'LogMeIn'>> =>
  (await (await send('LogMeIn', { ...login, culture: 'en-gb' })).json()) as ActionAnswer<'LogMeIn'>

/** A device on which this user has logged in. */
async function device(role: keyof typeof demoLogins) {
  // `time` comes with the answer to the log-in. Passed on as `since`, it leaves out the demo's own
  // records, and a test sees just what has changed after it.
  const { token, payload, time } = await logIn(demoLogins[role])
  // `post` is for tests that look at the status, `ask` for those that read the answer. Both carry
  // the token of this log-in, so two calls of `device` with one role make two devices of the same
  // user.
  const post = <A extends Action>(action: A, fields: Sent<A>): Promise<Response> => send(action, fields, token)
  const ask = async <A extends Action>(action: A, fields: Sent<A>): Promise<ActionAnswer<A>> => (await (await post(action, fields)).json()) as ActionAnswer<A>
  return { token, payload, time, post, ask }
}

/**
 * `ID` and `Brisvo` start out the same, as on a device that has no number from the practice yet.
 * `fields` is spread last, so a test can override anything, the `ID` too.
 */
const newTask = (Brisvo: string, fields: Partial<TaskRecord> = {}): TaskRecord => ({
  ID: Brisvo,
  Brisvo,
  UserID: '',
  ClientID: '',
  Title: 'Lame cow',
  ScheduledStartDate: '2027-03-01T09:00:00.0000000',
  Complete: false,
  Dirty: true,
  ...fields,
})

test('only a valid log-in gets a token, and only a valid token gets an answer', async () => {
  const vet = demoLogins.vet
  // A wrong and an empty password, an unknown and an empty name: the four get the same status and
  // the same body, so the answer doesn't tell which half was wrong.
  for (const login of [{ ...vet, password: 'wrong' }, { ...vet, password: '' }, { ...vet, username: 'nobody' }, { ...vet, username: '' }]) {
    const response = await send('LogMeIn', login)
    expect([response.status, await response.json()]).toMatchObject([401, { practice: 1, refused: 'login' }])
  }

  // The password is right in all four rows, and the edition decides: a farmer gets 403 in the
  // vets' edition, a vet gets 403 in the farmers'.
  const editions = [[demoLogins.farmer, true, 403], [demoLogins.farmer, false, 200], [vet, false, 403], [vet, true, 200]] as const
  for (const [login, isBrisvo, status] of editions)
    expect((await send('LogMeIn', { ...login, isBrisvo })).status, `${login.username} in the ${isBrisvo ? 'vets’' : 'farmers’'} edition`).toBe(status)

  const { token, payload, post } = await device('vet')
  // A second log-in of the same user. Its log-out must end its own token and leave the first one,
  // which is used again after the restart.
  const phone = await device('vet')
  await phone.post('LogOut', {})
  expect((await phone.post('GetTasks', {})).status, 'after the log-out').toBe(401)
  expect(payload).toMatchObject({ UserType: userType.Vet, MyBranch: { Name: expect.any(String) as string } })
  await restart()
  expect((await post('GetTasks', {})).status, 'a token outlives the server').toBe(200)
  // The token was still accepted after the restart although its text doesn't stand in the journal.
  expect(await readFile(join(dataDir, 'journal.jsonl'), 'utf8')).not.toContain(token)

  // Revoking goes by the user's name. The token that worked a moment ago then gets the same answer
  // as an empty or a made-up one.
  await practice.revoke(vet.username)
  for (const refused of ['', 'made-up', token]) {
    const response = await send('GetTasks', {}, refused)
    expect([response.status, await response.json()]).toMatchObject([401, { practice: 1, refused: 'token' }])
  }

  await practice.close()
  // With a negative life a token has expired as soon as it is given out, so the test needs neither
  // to wait nor to move the clock.
  await start({ tokenLife: -1 })
  expect((await (await device('vet')).post('GetTasks', {})).status, 'an expired token').toBe(401)
})

test('a farmer reaches only their own client, whatever user the request names', async () => {
  const vet = await device('vet')
  const farmer = await device('farmer')
  const [own] = farmer.payload.MyClients.Clients
  // Has to be somebody else's client with a herd, because one of its cows is needed below.
  const other = vet.payload.MyClients.Clients.find((client) => client.ID !== own!.ID && client.Animals > 20)!
  expect(farmer.payload.MyClients.Clients).toHaveLength(1)

  // The requests that carry this name the vet as their user while the token stays the farmer's.
  // What they get must follow the token.
  const asVet = { userID: vet.payload.UserID }
  const { Clients } = await farmer.ask('GetClients', asVet as Sent<'GetClients'>)
  expect(Clients.map((client) => client.ID)).toEqual([own!.ID])
  // Asking for a foreign client beside one's own isn't refused as a whole: the answer leaves that
  // client's animals out.
  const { AnimalsList } = await farmer.ask('GetAnimals', { clients: [own!.ID, other.ID], full: true, culture: 'en' })
  expect(new Set(AnimalsList.map((entry) => entry.ClientID))).toEqual(new Set([own!.ID]))
  expect((await farmer.ask('GetTasks', asVet as Sent<'GetTasks'>)).Tasks.every((task) => task.UserID === own!.UserID)).toBe(true)

  // Writing is stricter than reading: naming a foreign client in an upload gets a 403.
  expect((await farmer.post('SyncClients', { ...asVet, clients: { Clients: [{ ...other, Phone: '1' }] } })).status).toBe(403)
  const theirCow = (await vet.ask('GetAnimals', { clients: [other.ID], full: true, culture: 'en' })).AnimalsList[0]!.Animals[0]!
  expect((await farmer.post('AutoSyncAnimal', { animal: theirCow })).status).toBe(403)
  await vet.post('AutoSyncAnimal', { animal: theirCow })
  // She now comes with the farmer's own holding, so the record sent looks harmless by itself. The
  // refusal has to come from where the practice already has her.
  expect((await farmer.post('AutoSyncAnimal', { animal: { ...theirCow, HoldingID: own!.Holdings[0]!.ID } })).status, 'taking over a cow').toBe(403)

  const note = { IsFinalised: true, Products: [], Services: [], ClinicalNotes: [] }
  // Three visits: one to another client, one to the farmer's own whose delivery note names the
  // other, and one whose note names nobody. `forbidOthersClients` lets an empty ID pass, so the
  // first two are refused and the third is kept.
  const visits = [{ ClientID: other.ID }, { ClientID: own!.ID, DeliveryNotes: { ...note, ClientID: other.ID } }, { ClientID: own!.ID, DeliveryNotes: note }]
    .map((fields, index) => newTask(`visit${index}`, { ...fields, Complete: true }))
  // Each visit goes through both actions that save tasks, since a rule kept by one of them alone
  // would leave the other way open.
  for (const [index, task] of visits.entries()) {
    const answers = [await farmer.post('AutoSyncTasks', { tasks: [task] }), await farmer.post('SyncAllCompleted', { taskList: { Tasks: [task] } })]
    expect(answers.map(({ status }) => status), 'recording for another client').toEqual(index < 2 ? [403, 403] : [200, 200])
  }

  // As another's holding, and under another's ID.
  const Holdings = [...other.Holdings, { ...own!.Holdings[0]!, ID: other.ID }].map((holding) => ({ ...holding, CTS_Password: 'stolen-hay-1' }))
  // The status isn't looked at here. What counts is what the farmer's client looks like
  // afterwards, and that the user ID of the vet hasn't been taken over with it.
  await farmer.post('SyncClients', { clients: { Clients: [{ ...own!, UserID: vet.payload.UserID, Holdings }] } })
  const [after] = (await farmer.ask('GetClients', {})).Clients
  expect(after!.UserID, 'nobody turns into another user').toBe(own!.UserID)
  expect(after!.Holdings.map(({ ID }) => ID), 'taking over a holding').not.toContain(other.Holdings[0]!.ID)
  // The upload carried a password on at least two holdings, yet a single one is held in the end.
  expect(practice.held('password')).toHaveLength(1)
})

test('a vet changes neither a colleague’s records nor who somebody is', async () => {
  const vet = await device('vet')
  const colleague = await device('vet2')
  const secret = 'new-broom-44'
  // Copied from an existing client, but with an ID of its own and the user ID of the colleague.
  // Were that user ID believed, the new farmer would log in as a vet.
  const newClient = {
    ...vet.payload.MyClients.Clients[3]!,
    ID: 'new-client',
    UserID: colleague.payload.UserID,
    Username: 'somebody',
    Password: secret,
    Holdings: [],
  }
  await vet.post('SyncClients', { clients: { Clients: [newClient] } })
  // The name and the password from the upload open an account at once: it is a farmer's, and its
  // user ID isn't the colleague's.
  expect((await logIn({ username: 'somebody', password: secret })).payload).toMatchObject({
    UserType: userType.Farmer,
    UserID: expect.not.stringMatching(colleague.payload.UserID) as string,
  })

  const task = await practice.tasks.create('vet2', newClient.ID, { Title: 'Theirs' })
  const [alert] = (await device('farmer')).payload.MyAlerts.Alerts
  // Names the colleague's user ID, but the vet is the one who sends it. Further down the vet is
  // treated as its owner.
  const group = { id: 'g1', name: 'Heifers', UserID: newClient.UserID, DateModified: '', Historic: false } as GroupRecord
  await vet.post('SyncManagementGroups', { groups: { Groups: [group] } })
  // Four ways to somebody else's record: the task under its own key, the same number under a new
  // key, a farmer's alert that is claimed with the vet's user ID, and a group that moves to
  // another user.
  const refused = [
    await vet.post('AutoSyncTasks', { tasks: [{ ...task, Title: 'Mine' }] }),
    await vet.post('AutoSyncTasks', { tasks: [newTask('other-key', { ID: task.ID })] }),
    await vet.post('SyncAlerts', { alerts: { Alerts: { Alerts: [{ ID: alert!.ID, UserID: vet.payload.UserID, IsDeleted: true }] } } }),
    await vet.post('SyncManagementGroups', { groups: { Groups: [{ ...group, UserID: 'another' }] } }),
  ]
  expect(refused.map(({ status }) => status)).toEqual([403, 403, 403, 403])
  // A group belongs to whoever keeps it to themselves, and to nobody while all may see it.
  const save = async (user: typeof vet, fields: Partial<GroupRecord>) =>
    (await user.post('SyncManagementGroups', { groups: { Groups: [{ ...group, ...fields }] } })).status
  // The calls run one after the other, and each builds on the last. While the vet keeps the group
  // private, the colleague gets 403. Once it is visible, the colleague may change it, and by
  // making it private again becomes its owner, so the vet's last save gets 403.
  expect([
    await save(colleague, { name: 'Mine' }),
    await save(vet, { Visible: true }),
    await save(colleague, { Visible: true, name: 'Ours' }),
    await save(colleague, { Visible: false }),
    await save(vet, {}),
  ]).toEqual([403, 200, 200, 200, 403])
  // The status of this deletion isn't checked: what counts is that the task is held unchanged and
  // still belongs to the colleague.
  await vet.post('SyncAllCompleted', { taskList: { DeletedTasks: [task.ID] } })
  expect(practice.held('task').find(({ ID }) => ID === task.ID)).toMatchObject({ Title: 'Theirs', UserID: colleague.payload.UserID })
})

test('a record with a field of the wrong type is refused, a task without a start is not, and everybody still logs in', async () => {
  const { payload, post } = await device('vet')
  const [client] = payload.MyClients.Clients
  // Each row breaks the type of one field, some of them deep inside: a number as a holding's name,
  // an object as a holding's ID, the text 'true' in place of the boolean.
  const wrong: [Action, object][] = [
    ['SyncClients', { clients: { Clients: [{ ...client, Holdings: 'none' }] } }],
    ['SyncClients', { clients: { Clients: [{ ...client, Holdings: [{ ID: 'h', Name: 5 }] }] } }],
    ['AutoSyncAnimal', { animal: { ID: 'a', HoldingID: {} } }],
    ['AutoSyncTasks', { tasks: [newTask('t1', { ScheduledStartDate: 20270301 as unknown as null })] }],
    ['AutoSyncTasks', { tasks: [{ ...newTask('t2'), Complete: 'true' }] }],
    ['SendSignature', { signature: { Signature: ['x'] } }],
  ]
  // The action is compared along with the status, so that a failure names the row it comes from.
  for (const [action, fields] of wrong) expect([action, (await post(action, fields)).status]).toEqual([action, 400])
  expect((await post('AutoSyncTasks', { tasks: [newTask('t3', { ScheduledStartDate: null })] })).status).toBe(200)
  // A log-in delivers the user's tasks, so it has to cope with one that has no start. A failure
  // there would keep the vet out altogether.
  expect((await device('vet')).payload.MyTasks.Tasks.map(({ Brisvo }) => Brisvo)).toContain('t3')
})

test('what one device sends, another finds after a restart, and nothing else', async () => {
  const first = await device('vet')
  const second = await device('vet2')
  const [client, untouched] = first.payload.MyClients.Clients as [ClientRecord, ClientRecord]
  // Holds signs that mean something in a form or in percent-encoding, such as `&`, `%` and `+`,
  // besides letters outside ASCII and quotes. Decoding once too often or too seldom would change
  // the name.
  const name = 'Größe & Söhne 100 % +1 "à la ferme"'
  const holding = { ...client.Holdings[0]!, ID: 'new-holding', Name: 'Second yard' }
  await first.post('SyncClients', { clients: { Clients: [{ ...client, Surname: name, Holdings: [...client.Holdings, holding] }] } })
  // This copy was made before the new holding was known and comes without it. The holding must
  // stay all the same, while the new phone number is taken over.
  await second.post('SyncClients', { clients: { Clients: [{ ...client, Surname: name, Phone: '5' }] } })
  const { AnimalsList } = await first.ask('GetAnimals', { clients: [client.ID], full: true, culture: 'en' })
  const [cow, sold] = AnimalsList[0]!.Animals
  // `Criteria` is JSON inside a text. The group's list of animals and the `Groups` of the animals
  // themselves must tell the same, in the same order.
  const [list] = AnimalsList[0]!.Groups.map((group) => JSON.parse(group.Criteria) as { id: string; animals: string[] })
  expect(AnimalsList.flatMap((entry) => entry.Animals).filter((animal) => animal.Groups.includes(list!.id)).map(({ ID }) => ID)).toEqual(list!.animals)
  // Comes without any treatments. The download below expects those she had before, so an upload
  // doesn't empty them.
  await first.post('AutoSyncAnimal', { animal: { ...cow!, ManagementID: '4711', Treatments: [] } })
  // A sold animal leaves the herd: the other device gets her ID among the historic ones, and not
  // her record.
  await first.post('AutoSyncAnimal', { animal: { ...sold!, Status: 'Sold' } })
  const group = { id: 'g1', name: 'Heifers', UserID: client.UserID, DateModified: '', Historic: false, Visible: true } as GroupRecord
  // One group is for everybody, the other for the vet alone. The second vet gets the private one
  // as historic and without its name, so that a device which once had it can drop it.
  await first.post('SyncManagementGroups', { groups: { Groups: [group, { ...group, id: 'g2', name: 'Mine alone', Visible: false }] } })
  await practice.remove('client', untouched.ID)

  await practice.close()
  // Half a line, as a power cut would leave it. `Journal.open` has to cut it off, or it could
  // neither be parsed nor be followed by another line.
  await appendFile(join(dataDir, 'journal.jsonl'), '{"kind":"client","id":"half')
  await start()
  // Written right after the broken line was cut off. If it had been glued to the remains, the
  // restart that follows would fail to read the journal.
  await first.post('SyncErrors', { errors: { Errors: [{ ID: 'e1', Name: '', Message: '', EventDate: '' }] } })
  await restart()

  const changes = await second.ask('GetClients', { since: second.time })
  expect(changes.Clients.map(({ Surname, Phone, Holdings }) => ({ Surname, Phone, holdings: Holdings.map((kept) => kept.ID) })))
    .toEqual([{ Surname: name, Phone: '5', holdings: [...client.Holdings.map((kept) => kept.ID), 'new-holding'] }])
  expect(changes.DeletedClients).toEqual([untouched.ID])
  // The `time` of an answer serves as the next `since`, and what has been delivered doesn't come
  // again.
  expect((await second.ask('GetClients', { since: changes.time })).Clients).toEqual([])
  // Has the form in which devices write their dates, without a zone. `since` refuses it, because
  // it could be read as the wrong hour and hide changes.
  expect((await second.post('GetClients', { since: '2027-01-31T09:05:00.0000000' })).status, 'a time without its zone').toBe(400)

  const herd = await second.ask('GetAnimals', { clients: [client.ID], since: second.time, full: false, culture: 'en' })
  // Compared whole: apart from the number, everything about her is as it was, with her treatments.
  expect(herd.AnimalsList.flatMap((entry) => entry.Animals)).toEqual([{ ...cow!, ManagementID: '4711' }])
  expect(herd.PreviousHistoricAnimals).toEqual([{ ID: sold!.ID }])
  const groupsIn = (answer: AnimalsPayload) => answer.AnimalsList.flatMap((entry) => entry.Groups.map(({ Criteria }) => JSON.parse(Criteria) as object))
  const visible = [group, { id: 'g2', UserID: client.UserID, DateModified: '', Historic: true }]
  expect(groupsIn(herd)).toEqual(visible)
  // With the time of the last answer no group is new, so none comes. `allGroups` brings them in
  // spite of `since`.
  const news = { clients: [client.ID], since: herd.time, full: false, culture: 'en' }
  expect([await second.ask('GetAnimals', news), await second.ask('GetAnimals', { ...news, allGroups: true })].map(groupsIn)).toEqual([[], visible])
})

test('what is edited on two devices and in the office holds, whatever comes twice or late', async () => {
  const tablet = await device('vet')
  const phone = await device('vet2')
  const [client, gone] = tablet.payload.MyClients.Clients as [ClientRecord, ClientRecord]
  const [cow] = (await tablet.ask('GetAnimals', { clients: [client.ID], full: true, culture: 'en' })).AnimalsList[0]!.Animals as [AnimalRecord]
  const now = async () => (await phone.ask('GetClients', {})).Clients.find(({ ID }) => ID === client.ID)!
  // `edits` gives, for each record, the changed fields and a name for each change. By that name
  // the practice recognises a change it already has, and fields that aren't named there don't
  // overwrite anything.
  const save = (from: typeof tablet, record: ClientRecord, edits: Record<string, string>) =>
    from.post('SyncClients', { clients: { Clients: [record] }, edits: { [record.ID]: edits } })

  const first = { ...client, Phone: '1', Address: { ...client.Address, Line1: 'Tablet' } }
  await save(tablet, first, { 'Phone': 'a', 'Address.Line1': 'a' })
  // The phone's copy still has the old first line of the address. As it names `Address.Line2`
  // alone, the tablet's first line survives; the phone number was changed by both, and the later
  // upload wins.
  await save(phone, { ...client, Phone: '2', Address: { ...client.Address, Line2: 'Phone' } }, { 'Phone': 'b', 'Address.Line2': 'b' })
  // The names of the edits have to outlast a restart as well, or the repeated upload below would
  // count as new.
  await restart()
  const before = await phone.ask('GetClients', {})
  // The answer was lost: it comes again, with a new edit.
  await save(tablet, { ...first, Email: 'new' }, { 'Phone': 'a', 'Address.Line1': 'a', 'Email': 'c' })
  expect(await now()).toMatchObject({ Phone: '2', Email: 'new', Address: { Line1: 'Tablet', Line2: 'Phone' } })
  // Nothing in this upload is new, and the tablet still shows its own number. The client is among
  // its next changes, which brings it the one that holds.
  await save(tablet, first, { Phone: 'a' })
  expect((await tablet.ask('GetClients', { since: before.time })).Clients.map(({ ID }) => ID), 'the next download settles it').toEqual([client.ID])

  await tablet.post('AutoSyncAnimal', { animal: { ...cow, Status: 'Sold' }, edits: { [cow.ID]: { Status: 'd' } } })
  // The phone hasn't heard of the sale and writes the holding's ID in lower case. She must keep
  // the status from the tablet and take the colour from the phone, and her holding must still be
  // recognised.
  await phone.post('AutoSyncAnimal', { animal: { ...cow, HoldingID: cow.HoldingID.toLowerCase(), Colour: 'Red' }, edits: { [cow.ID]: { Colour: 'e' } } })
  const { HistoricList } = await phone.ask('GetAnimals', { clients: [client.ID], since: before.time, full: false, culture: 'en' })
  expect(HistoricList.flatMap(({ Animals }) => Animals)).toMatchObject([{ ID: cow.ID, Status: 'Sold', Colour: 'Red' }])

  // An edit that arrives after the office has removed the client doesn't bring the client back:
  // its ID is still reported as deleted.
  await practice.remove('client', gone.ID)
  await save(tablet, { ...gone, Phone: '3' }, { Phone: 'f' })
  expect(await tablet.ask('GetClients', { since: before.time })).toMatchObject({ Clients: [{ ID: client.ID }], DeletedClients: [gone.ID] })
})

// Works on a `Store` of its own, without a server, because the moment between the start of a save
// and its end can't be hit reliably from outside.
test('a download that misses a change which is just being written down gets it the next time', async () => {
  const store = new Store()
  await store.open(join(dataDir, 'other'))
  // Not awaited, so that the loop below runs while the record is being written down.
  const saved = store.save(() => [{ kind: 'farmEvent', id: 'calving', value: { ID: 'calving' } as FarmEventRecord }])
  // Each round takes the time that a download would hand out, then looks, then lets the event loop
  // go on. If the record turns up after a look that missed it, its `changed` must lie after that
  // time; otherwise a device that asks from there would never get it. While it is still absent,
  // `Infinity` lets the round pass.
  while (!store.get('farmEvent', 'calving')) {
    const time = store.now()
    const seen = store.get('farmEvent', 'calving')
    await new Promise(setImmediate)
    if (!seen) expect(store.get('farmEvent', 'calving')?.changed ?? Infinity).toBeGreaterThan(time)
  }
  // Makes a failed save fail the test, and keeps the store open until the writing is done.
  await saved
  await store.close()
})

/**
 * Looks into the practice itself, because a download leaves out the entries of a finished visit.
 * The ID is the one the practice has given, and an unknown one makes the test fail here.
 */
const entriesAt = (id: number | string) => practice.held('task').find((task) => task.ID === id)!.DataEntries

test('a task is numbered once, finished once, and follows its vet', async () => {
  const { ask, post, time, payload } = await device('vet')
  const colleague = await device('vet2')
  const entries = [{ ID: 'entry', Payload: '{}' }]
  const [client] = payload.MyClients.Clients
  await post('AutoSyncTasks', { tasks: [newTask('t1', { ClientID: client!.ID }), newTask('t2'), newTask('t3')] })
  // Answers with the three new tasks alone, in the order in which they were sent, and each has a
  // number in place of the device's ID.
  const [t1, t2, t3] = (await ask('GetTasks', { since: time })).Tasks
  expect([t1, t2, t3].map((task) => typeof task!.ID)).toEqual(['number', 'number', 'number'])
  expect(new Set([t1!.ID, t2!.ID, t3!.ID]).size).toBe(3)
  expect(t1!.Dirty, 'or every device would send it back').toBe(false)

  await post('SyncAllCompleted', { taskList: { Tasks: [{ ...t1!, Complete: true, DataEntries: entries }], DeletedTasks: [t2!.ID] } })
  // Both come from a device that is behind: the open copy of `t1` must not undo its completion or
  // change its title, while handing `t3` to the colleague is a change that counts.
  await post('AutoSyncTasks', { tasks: [{ ...newTask('t1'), Title: 'An old copy' }, { ...t3!, UserID: colleague.payload.UserID }] })
  await restart()
  const changed = await ask('GetTasks', { since: time })
  // A task that has gone is reported by its number and by its key, because the device that made it
  // knew it by the key first.
  expect(changed).toMatchObject({
    Tasks: [{ ID: t1!.ID, Title: 'Lame cow', Complete: true, SyncDate: expect.any(String) as string }],
    DeletedTasks: [t2!.ID, 't2'],
    ReassignedTasks: [t3!.ID, 't3'],
  })
  expect(changed.Tasks[0]!.DataEntries, 'the practice has them').toBeUndefined()
  expect(entriesAt(t1!.ID)).toEqual(entries)
  // Finishing a visit also changes the client's summary. The new visit stands first there, with
  // the count of its entries in place of the entries, and no other client comes again.
  const [visited, ...others] = (await ask('GetClients', { since: time })).Clients
  expect([visited!.Tasks![0], visited!.Tasks!.length, others.length], 'their summary tells of it').toEqual([
    expect.objectContaining({ Name: 'Lame cow', DataEntries: 1 }),
    client!.Tasks!.length + 1,
    0,
  ])
  expect((await colleague.ask('GetTasks', { since: time })).Tasks).toMatchObject([{ ID: t3!.ID }])
})

test('what the office does with a task reaches its vets, whatever copies still come from devices', async () => {
  const vet = await device('vet')
  const colleague = await device('vet2')
  const client = vet.payload.MyClients.Clients[0]!
  // Three tasks of the same vet, one for each fate: moved to the colleague, finished, and deleted.
  const [moved, finished, gone] = [
    await practice.tasks.create('vet', client.ID),
    await practice.tasks.create('vet', client.ID),
    await practice.tasks.create('vet', client.ID),
  ]
  // From here on `Tasks` are the copies on the device, taken before the office changes anything.
  // They are sent back later as old ones.
  const { Tasks, time } = await vet.ask('GetTasks', { since: vet.time })
  expect(Tasks).toEqual([moved, finished, gone])

  await practice.tasks.change(moved.ID, { Notes: 'Ring first' })
  // By its key this time, where the other calls take the number: `findTask` accepts both.
  await practice.tasks.reassign(moved.Brisvo, 'vet2')
  await practice.tasks.complete(finished.ID)
  await practice.tasks.delete(gone.ID)
  const entries = (...ids: string[]) => ids.map((ID) => ({ ID, Payload: '{}' }))
  // The signature is put on the phone's note alone, so that the joined note can show whether it
  // was kept.
  const noteOf = (...ids: string[]) => ({
    IsFinalised: true,
    Products: ids.map((ID) => ({ ID })),
    Services: [],
    ClinicalNotes: [],
    ClientSignatureImage: ids[0] === 'phone' ? 'phone' : null,
  })
  // `name` stands for this copy of the visit, and `follows` lists the copies it was made from. By
  // these the practice can tell a correction of something it has from the work of another device.
  const finish = (task: TaskRecord, name: string, follows: string[], ...ids: string[]) =>
    vet.post('SyncAllCompleted', {
      taskList: { Tasks: [{ ...task, Complete: true, DataEntries: entries(...ids), DeliveryNotes: noteOf(ids[0]!) }] },
      copies: { [taskKey(task)]: { name, follows } },
    })
  // The second round sends everything again, and must not change what the first has left.
  for (let times = 0; times < 2; times++) {
    expect((await vet.post('AutoSyncTasks', { tasks: Tasks.map((task) => ({ ...task, Title: 'Old copy' })) })).status).toBe(200)
    // Neither copy follows the other, so two devices have worked independently, and the entries of
    // both are kept side by side.
    for (const made of ['phone', 'tablet']) await finish(finished, made, [], made)
  }
  expect(await vet.ask('GetTasks', { since: time })).toMatchObject({
    Tasks: [{ ID: finished.ID, Title: finished.Title }],
    DeletedTasks: [gone.ID, gone.Brisvo],
    ReassignedTasks: [moved.ID, moved.Brisvo],
  })
  expect(entriesAt(finished.ID), 'two devices finished it, each with its own').toEqual(entries('phone', 'tablet'))
  expect(practice.held('task').find(({ ID }) => ID === finished.ID)!.DeliveryNotes).toEqual({ ...noteOf('phone', 'tablet'), ClientSignatureImage: 'phone' })
  // Follows the tablet's copy and therefore takes its place: `tablet` is there again, `later` is
  // new, and the phone's entry isn't touched because this copy never knew of it.
  await finish(finished, 'again', ['tablet'], 'tablet', 'later')
  expect(entriesAt(finished.ID), 'the tablet has opened it again, and completed it anew').toEqual(entries('phone', 'tablet', 'later'))
  // Follows both earlier copies of the tablet, and one that the practice never received, which
  // does no harm. Their entries `tablet` and `later` are gone, because this copy has neither, and
  // `right cow` takes their place beside the phone's.
  await finish(finished, 'once more', ['tablet', 'again', 'never arrived'], 'right cow')
  expect(entriesAt(finished.ID), 'all deleted and recorded anew after a lost answer').toEqual(entries('phone', 'right cow'))
  expect((await colleague.ask('GetTasks', { since: time })).Tasks).toMatchObject([{ ID: moved.ID, Title: moved.Title, Notes: 'Ring first' }])

  const copy = newTask('twice', { DateModified: '2027-03-01T09:00:00.0000000' })
  await vet.post('AutoSyncTasks', { tasks: [copy] })
  await practice.tasks.change('twice', { Title: 'Two lame cows' })
  // The same copy with the same `DateModified` brings nothing new. If it were taken as a change,
  // the title from the office would be lost.
  await vet.post('AutoSyncTasks', { tasks: [copy] })
  expect(practice.held('task').find(({ Brisvo }) => Brisvo === 'twice')!.Title, 'what the office changed, after the same upload once more').toBe(
    'Two lame cows',
  )

  // The vet had been there before the device heard of the colleague.
  await vet.post('SyncAllCompleted', { taskList: { Tasks: [{ ...moved, Complete: true, DataEntries: entries('done') }] } })
  expect((await colleague.ask('GetTasks', { since: time })).ReassignedTasks).toEqual([moved.ID, moved.Brisvo])
  // Or that the office had deleted the visit.
  await finish(gone, 'calved', [], 'calving')
  expect((await vet.ask('GetTasks', { since: time })).DeletedTasks).toEqual([])
  expect(practice.held('task').find(({ ID }) => ID === gone.ID)).toMatchObject({ Complete: true, DataEntries: entries('calving') })
  // What it deletes then stays deleted, though the answer was lost and the visit comes again.
  await practice.tasks.delete(gone.ID)
  // This copy follows `calved`, which the practice had when the office deleted the visit, so it is
  // no news and the deletion holds. `Copies` tells the device which of its copies had arrived.
  await finish(gone, 'calved again', ['calved'], 'calving')
  expect(await vet.ask('GetTasks', { since: time })).toMatchObject({ DeletedTasks: [gone.ID, gone.Brisvo], Copies: { [taskKey(gone)]: ['calved'] } })

  // Planned for a colleague. The answer was lost, so the correction comes with what the practice has already.
  const planned = newTask('PLANNED', { UserID: colleague.payload.UserID, CreatedByUserID: vet.payload.UserID, DateModified: '1' })
  await vet.post('AutoSyncTasks', { tasks: [planned], edits: { PLANNED: { '': 'a' } } })
  await practice.tasks.change('PLANNED', { Notes: 'Ring first' })
  // Brings the first edit `a` again together with the new `b`. Just the title is applied, so the
  // note that the office has added in between remains.
  await vet.post('AutoSyncTasks', { tasks: [{ ...planned, Title: 'Corrected', DateModified: '2' }], edits: { PLANNED: { '': 'a', 'Title': 'b' } } })
  expect((await colleague.ask('GetTasks', { since: time })).Tasks).toMatchObject([{ Title: 'Corrected', Notes: 'Ring first' }])
})

// Runs twice: with the visit still open at the colleague's, and with the colleague having finished
// it and added an entry.
test.each([false, true])(
  'what a vet had corrected before they heard of the colleague changes the records there, and nothing else (complete: %s)',
  async (isComplete) => {
    const [vet, colleague] = [await device('vet'), await device('vet2')]
    // The key names the animal and the value is the dose, so `{ cow: '12' }` becomes one entry
    // with the ID `cow`. The entries keep the order in which they are written here.
    const doses = (texts: Record<string, string>) => Object.entries(texts).map(([ID, Payload]) => ({ ID, Payload }))
    const task = newTask('SHARED')
    const copies = (name: string, ...follows: string[]) => ({ copies: { SHARED: { name, follows } } })
    // The starting point that both vets share: a cow with 12 and a calf with 20, under the copy
    // name `reset`.
    await vet.post('ResetSync', { taskList: { Tasks: [{ ...task, DataEntries: doses({ cow: '12', calf: '20' }) }] }, ...copies('reset') })
    await practice.tasks.reassign('SHARED', 'vet2')
    if (isComplete)
      await colleague.post('SyncAllCompleted', {
        taskList: { Tasks: [{ ...task, Complete: true, DataEntries: doses({ cow: '12', calf: '20', bull: '1' }) }] },
        ...copies('colleague', 'reset'),
      })
    // Compared with `reset`, the cow's dose goes from 12 to 8 and the calf is gone. The title
    // differs too, but the task is the colleague's by now.
    const corrected = { ...task, Title: 'Mine', DataEntries: doses({ cow: '8' }) }
    // The correction, the same once more, and a copy that follows something unknown. The last must
    // not add its cow a second time.
    for (const [name, follows] of [['corrected', 'reset'], ['corrected', 'reset'], ['of nothing', 'unknown']] as const)
      await vet.post('SyncAllCompleted', { taskList: { Tasks: [corrected] }, ...copies(name, follows) })
    // The cow has 8, the calf is removed, and the bull that the colleague added stays, because the
    // corrected copy never knew of it. Title and completion remain as they were.
    expect((await colleague.ask('GetTasks', { since: colleague.time })).Tasks).toMatchObject([{
      Title: task.Title,
      Complete: isComplete,
      DataEntries: doses({ cow: '8', ...(isComplete && { bull: '1' }) }),
    }])
    // The office has given it back before the next one arrives.
    await practice.tasks.reassign('SHARED', 'vet')
    // The vet owns the task again, so here `edits` decides about its fields: it names the entries
    // alone, and the title `Mine` is still not taken over. The dose goes from 8 to 9, as this copy
    // follows `corrected`.
    await vet.post('SyncAllCompleted', {
      taskList: { Tasks: [{ ...corrected, DataEntries: doses({ cow: '9' }) }] },
      ...copies('later', 'corrected'),
      edits: { SHARED: { DataEntries: 'later' } },
    })
    expect(practice.held('task').find(({ Brisvo }) => Brisvo === 'SHARED')).toMatchObject({
      Title: task.Title,
      DataEntries: doses({ cow: '9', ...(isComplete && { bull: '1' }) }),
    })
  },
)

test('a device deletes no more of a visit than it knows', async () => {
  const { ask, post, time } = await device('vet')
  // Named after what happens to them before the deletion. The next line takes the keys out in the
  // same order.
  const tasks = ['untouched', 'completed', 'reset', 'reopened'].map((id) => newTask(id.toUpperCase()))
  const [untouched, completed, reset, reopened] = tasks.map(({ Brisvo }) => Brisvo)
  await post('AutoSyncTasks', { tasks })
  const copies = (task: string) => ({ copies: { [task]: { name: `copy of ${task}`, follows: [] } } })
  // Two visits are finished, each under a copy name of its own. The device that deletes them below
  // will know one of these names.
  for (const task of [completed!, reopened!]) await post('SyncAllCompleted', { taskList: { Tasks: [newTask(task, { Complete: true })] }, ...copies(task) })
  // Not finished, but with an entry: that is enough for the practice to keep it from a device that
  // doesn't know of it.
  await post('ResetSync', { taskList: { Tasks: [newTask(reset!, { DataEntries: [{ ID: 'score', Payload: '{}' }] })] }, ...copies(reset!) })
  // `known` names the copies that the device has seen. It has that of `reopened`, so it may delete
  // this one, and `untouched` has nothing recorded. The other two are kept and reported in
  // `KeptTasks`, the second time as well.
  for (let times = 0; times < 2; times++) {
    const answer = await ask('SyncAllCompleted', {
      taskList: { DeletedTasks: tasks.map(({ Brisvo }) => Brisvo) },
      known: { [reopened!]: [`copy of ${reopened}`] },
    })
    expect(answer.KeptTasks).toEqual([completed, reset])
  }
  const { Tasks, DeletedTasks } = await ask('GetTasks', { since: time })
  // `DeletedTasks` mixes numbers and keys; the filter leaves the keys, which can be compared with
  // the names above.
  expect([Tasks.map(({ Brisvo }) => Brisvo), DeletedTasks.filter((id) => typeof id === 'string')]).toEqual([[completed, reset], [untouched, reopened]])
})

test('the notes of two devices become one that agrees with itself, without what was discarded', async () => {
  const { post } = await device('vet')
  // Each note has a product in a group that both share and one in a group of its own.
  // `GroupDeliveredQuantity` is the amount of the whole group, so after joining, the lines of a
  // group have to show the same sum.
  const noteOf = (ID: string, quantity: number, IsFinalised: boolean) => ({
    IsFinalised,
    ClientNotes: `${ID}. `,
    ClinicalNotes: [{ ID: `note ${ID}`, Note: ID }],
    Services: [],
    Products: [{ ID, GroupKey: 'Iodine B7', GroupDeliveredQuantity: quantity }, { ID: `own ${ID}`, GroupKey: ID, GroupDeliveredQuantity: 1 }],
  })
  const complete = (task: string, ID: string, quantity: number, isFinalised: boolean) =>
    post('SyncAllCompleted', {
      taskList: {
        Tasks: [{ ...newTask(task), Complete: true, DateTimeComplete: ID, DataEntries: [{ ID }], DeliveryNotes: noteOf(ID, quantity, isFinalised) }],
      },
    })
  const charged = (Brisvo: string) => {
    const { Products, ClientNotes } = practice.held('task').find((task) => task.Brisvo === Brisvo)!.DeliveryNotes!
    return [ClientNotes, ...Products.map(({ ID, GroupDeliveredQuantity }) => `${ID} ${String(GroupDeliveredQuantity)}`)]
  }
  // In the first case both devices have finalised their notes, in the second the tablet has not.
  for (const [task, isFinalised] of [['both', true], ['one', false]] as const) {
    await complete(task, 'phone', 2.2, true)
    // Its first answer was lost.
    for (let times = 0; times < 2; times++) await complete(task, 'tablet', 4.4, isFinalised)
  }
  // 2.2 and 4.4 make 6.6 on both lines of the shared group. Plain addition of these two gives
  // 6.6000000000000005 in JavaScript, so the sum has to be rounded to match. The products with a
  // group of their own keep their 1.
  expect(charged('both')).toEqual(['phone. tablet. ', 'phone 6.6', 'own phone 1', 'tablet 6.6', 'own tablet 1'])
  // The note that wasn't finalised adds nothing, neither its products nor its text, and the
  // phone's quantity stays at 2.2.
  expect(charged('one')).toEqual(['phone. ', 'phone 2.2', 'own phone 1'])
})

test('a device that is emptied gets back what was recorded on its open visits, and undoes nothing', async () => {
  const { ask, post, time } = await device('vet')
  const task = newTask('t1', { DateModified: '2027-03-01T09:00:00.0000000' })
  await post('AutoSyncTasks', { tasks: [task] })
  // Makes the practice's task newer than the copy that the device still holds.
  await practice.tasks.change('t1', { Notes: 'Ring first' })
  const DataEntries = ['score', 'note'].map((ID) => ({ ID, Payload: '{}' }))
  // What is recorded doesn't change the task itself.
  for (let times = 0; times < 2; times++) await post('ResetSync', { taskList: { Tasks: [{ ...task, DataEntries }] } })
  // The visit is still open, so its entries come with the download: the emptied device has no
  // other copy of them.
  expect((await ask('GetTasks', { since: time })).Tasks).toMatchObject([{ Notes: 'Ring first', Complete: false, DataEntries }])
})

test('alerts, treatment decisions and signature reach the user’s other device', async () => {
  const tablet = await device('farmer')
  const vet = await device('vet')
  // An alert whose `Data` is a list of treatments, each with its own decision.
  const list = tablet.payload.MyAlerts.Alerts.find((alert) => alert.IsTreatment)!
  const [first, second] = list.Data as { TreatmentID: string }[]
  // Sends one treatment and not the alert. The practice has to find the alert by the treatment's
  // ID and change that one place in its list.
  await tablet.post('AutoSyncTreatments', { treatments: { Treatments: [{ ...first!, Rejected: true, RejectedReason: 'Sold' }] } })

  const alert = vet.payload.MyAlerts.Alerts.find((one) => one.IsPrescription)!
  const gone = vet.payload.MyAlerts.Alerts.find((one) => one.IsDocument)!
  // A device sends neither title nor date.
  for (const change of [{ ID: alert.ID, UserID: alert.UserID, IsComplete: true, Dirty: true }, { ID: gone.ID, UserID: gone.UserID, IsDeleted: true }]) {
    expect((await vet.post('SyncAlerts', { alerts: { Alerts: { Alerts: [change] } } })).status).toBe(200)
  }
  await vet.post('SendSignature', { signature: { Signature: 'data:image/png;base64,AA', SignatureModified: '2027-02-01T10:00:00.0000000', Title: 'Vet' } })
  await restart()

  // The list comes back with its four treatments in their order: the first is rejected, and the
  // second shows that its neighbour was left alone.
  expect((await tablet.ask('GetAlerts', { since: tablet.time })).Alerts).toMatchObject([{
    ID: list.ID,
    Data: [{ TreatmentID: first!.TreatmentID, Rejected: true }, { TreatmentID: second!.TreatmentID, Rejected: false }, {}, {}],
  }])
  // The completed alert keeps its title and date; the deleted one is named among the redundant
  // ones, so that the device can drop it.
  expect(await vet.ask('GetAlerts', { since: vet.time })).toMatchObject({
    Alerts: [{ ID: alert.ID, Title: alert.Title, Date: alert.Date, IsComplete: true }],
    RedundantAlerts: [{ ID: gone.ID }],
  })
  // A log-in after the restart, so the signature has come from the disk.
  const phone = await device('vet')
  expect(phone.payload.Signature).toBe('data:image/png;base64,AA')
})

test('no two devices of a vet give out the same prescription number, with a signal or without', async () => {
  const [phone, tablet] = [await device('vet'), await device('vet')]
  // The device tells the last number it has used and is told after which one to go on.
  const goesOnAfter = async (prescriptionRev: number) => (await phone.ask('SyncUserDetails', { prescriptionRev })).Details.PrescriptionRev
  // Every new device gets a range of its own, a thousand numbers apart, so both can go on counting
  // without a signal.
  expect([phone, tablet].map(({ payload }) => payload.PrescriptionRev)).toEqual([0, 1000])
  // The phone's numbers lie below 1000. 12 is remembered, 1001 lies in the tablet's range and is
  // left as it is, and the older 7 is answered with 12, the highest known from the phone's own
  // range. Going on after 7 would give out numbers twice.
  expect([await goesOnAfter(0), await goesOnAfter(12), await goesOnAfter(1001), await goesOnAfter(7)], 'also from an older copy of its data').toEqual([
    0,
    12,
    1001,
    12,
  ])
  await restart()
  // 950 is close to the end of the phone's range, so it gets the next free one. The tablet has the
  // range from 1000, hence 2000, and the ranges given out before the restart are still known.
  expect(await goesOnAfter(950), 'before its own run out').toBe(2000)
  expect((await device('vet')).payload.PrescriptionRev).toBe(3000)
  // `lastGetTasksDate` tells that this device has its data already. It gets 0 in place of a new
  // range.
  const again = await send('LogMeIn', { ...demoLogins.vet, lastGetTasksDate: phone.time })
  expect(((await again.json()) as ActionAnswer<'LogMeIn'>).payload.PrescriptionRev, 'it counts on by itself').toBe(0)
})

test('planned treatments come with the animals, and a finished visit says what has become of them', async () => {
  const vet = await device('vet')
  const farmer = await device('farmer')
  const herds = new Set(vet.payload.MyAnimals.AnimalsList.map(({ ClientID }) => ClientID))
  // Needs a client whose animals come with the vet's log-in, and not the farmer's own, since the
  // farmer has to be refused below.
  const client = vet.payload.MyClients.Clients.find(({ ID }) => ID !== farmer.payload.MyClients.Clients[0]!.ID && herds.has(ID))!
  const plansOf = (entries: AnimalsPayload['AnimalsList']) =>
    entries.flatMap(({ Animals }) => Animals.flatMap(({ TrackedTreatments = [] }) => TrackedTreatments))
  const { AnimalsList, time } = await vet.ask('GetAnimals', { clients: [client.ID], full: true, culture: 'en' })
  const [given, ...others] = plansOf(AnimalsList)
  // The demo's dates move with the calendar: among the planned treatments there are some for
  // yesterday, today and tomorrow, whenever the test runs.
  const due = plansOf(vet.payload.MyAnimals.AnimalsList).map(({ StartDate }) => StartDate)
  expect(due).toEqual(expect.arrayContaining([-1, 0, 1].map((days) => dayjs().add(days, 'day').format('DD/MM/YYYY'))))

  // A finished visit with one tracker entry, whose payload is JSON in a text. The time on the
  // device is the same in each, so a test that needs another sets it afterwards.
  const visit = (ID: string, ...said: object[]) => newTask(ID, {
    ClientID: client.ID,
    Complete: true,
    DataEntries: [{
      ID,
      DataEntryType: DataEntryFormTypes.TreatmentTracker,
      DateTimeStamp: '2027-03-01T09:00:00.0000000',
      Payload: JSON.stringify({ UpdatedTreatments: said }),
    }],
  })
  expect((await farmer.post('SyncAllCompleted', { taskList: { Tasks: [visit('stranger', { ...others[0], Confirmed: true })] } })).status).toBe(403)
  // Tells of the same treatment twice, first as not confirmed and then as given. `updatesFor`
  // files them by the treatment's ID, so the last one holds.
  await vet.post('SyncAllCompleted', {
    taskList: {
      Tasks: [
        visit(
          'visit',
          { ...given, Confirmed: false },
          { ...given, BatchNo: 'B7', VolumeType: { ID: '', Name: 'ml' }, Confirmed: true, Dispensed: 'Administered' },
        ),
      ],
    },
  })
  const news = async () =>
    plansOf((await vet.ask('GetAnimals', { clients: [client.ID], since: time, full: false, culture: 'en' })).AnimalsList).filter(({ confirmed }) => confirmed)
  // What was planned stays, and what the visit has said is laid over it: `Confirmed` arrives as
  // `confirmed`, and of the volume type just its name `ml` remains.
  expect(await news()).toEqual([{ ...given, BatchNo: 'B7', VolumeType: 'ml', confirmed: true, Dispensed: 'Administered' }])

  // Corrected by a device whose clock is right again. The answer to the first visit was lost, so it comes once more.
  const corrected = visit('later', { ...given, BatchNo: 'B8', Confirmed: true })
  // One day earlier than the first visit by the device's clock, although it reaches the practice
  // later. `heardOf` sorts by when the practice heard of an entry, so this correction has to win.
  Object.assign((corrected.DataEntries as DataEntryRecord[])[0]!, { DateTimeStamp: '2027-02-28T09:00:00.0000000' })
  await vet.post('SyncAllCompleted', { taskList: { Tasks: [corrected] } })
  // The changed `Notes` make the task itself newer, but its entry keeps the moment at which it was
  // first heard. Sorted by the task's last change, it would push the batch back from B8 to B7.
  await vet.post('SyncAllCompleted', {
    taskList: {
      Tasks: [{
        ...visit(
          'visit',
          { ...given, Confirmed: false },
          { ...given, BatchNo: 'B7', VolumeType: { ID: '', Name: 'ml' }, Confirmed: true, Dispensed: 'Administered' },
        ),
        Notes: 'Rang',
      }],
    },
  })
  expect((await news()).map(({ BatchNo }) => BatchNo)).toEqual(['B8'])
  const treated = (await vet.ask('GetAnimals', { clients: [client.ID], since: time, full: false, culture: 'en' })).AnimalsList.flatMap(({ Animals }) => Animals)
  // Three uploads speak of the treatment, and `updatesFor` leaves one of them, so it stands once
  // among those she was given.
  expect(treated.map(({ ID, Treatments }) => [ID, Treatments.filter((one) => one.ID === given!.TreatmentID).length]), 'she was given it once').toEqual([[
    given!.AnimalID,
    1,
  ]])
})

test('what a farmer says of a due treatment reaches their other phone with the animals, whichever phone said it last', async () => {
  const farmer = await device('farmer')
  const clientID = farmer.payload.MyClients.Clients[0]!.ID
  const treatmentsIn = ({ AnimalsList }: AnimalsPayload) =>
    AnimalsList.flatMap(({ Animals }) => Animals.flatMap(({ ID, Treatments }) => Treatments.map((treatment) => ({ AnimalID: ID, ...treatment }))))
  // `Success` is null as long as nobody has said how the treatment went, which makes it one that
  // the farmer can still answer.
  const asked = treatmentsIn(farmer.payload.MyAnimals).find(({ Success }) => Success === null)!
  // Both answers carry the same time of the device, so the order in which they arrive has to
  // decide between them.
  const say = (ID: string, Value: boolean) => {
    const Payload = JSON.stringify({ AnimalID: asked.AnimalID, TreamentID: asked.ID, Task: 'Outcome', Value })
    const DataEntries = [{ ID, DataEntryType: DataEntryFormTypes.UdderFarm_Task, DateTimeStamp: '2027-03-01T09:00:00.0000000', Payload }]
    return farmer.post('SyncAllCompleted', { taskList: { Tasks: [newTask(ID, { ClientID: clientID, Complete: true, DataEntries })] } })
  }
  await say('one', true)
  await say('other', false)
  const news = await farmer.ask('GetAnimals', { clients: [clientID], since: farmer.time, full: false, culture: 'en' })
  // The later answer holds, and the rest of the treatment is as it was at the log-in.
  expect(treatmentsIn(news).filter(({ ID }) => ID === asked.ID)).toEqual([{ ...asked, Success: false }])
})

test('the next visit finds on its animals what the last ones have recorded', async () => {
  const vet = await device('vet')
  // The largest herd, so that three cows in the state needed below can be found in it.
  const client = vet.payload.MyClients.Clients.reduce((one, other) => (other.Animals > one.Animals ? other : one)).ID
  // Without `since` the whole herd comes, with it what has changed. The culture is French, so the
  // expected texts show which words are translated.
  const herd = async (since?: string) =>
    (await vet.ask('GetAnimals', { clients: [client], full: !since, since, culture: 'fr-fr' } as Sent<'GetAnimals'>)).AnimalsList.flatMap(({ Animals }) =>
      Animals
    )
  const { time } = vet
  // Three pregnant cows that have figures from an earlier calving: one is scored and treated, one
  // is served again, and one calves.
  const [scored, served, calved] = (await herd()).filter(({ FertilityStats: stats, TCMStats }) => stats?.Result === '+' && TCMStats) as [
    AnimalRecord,
    AnimalRecord,
    AnimalRecord,
  ]
  // Midnight of the day that many days ago. A negative number lies ahead: `day(-2)` is the day
  // after tomorrow.
  const day = (ago: number) => `${dayjs().subtract(ago, 'day').format('YYYY-MM-DD')}T00:00:00.0000000`
  let count = 0
  // The counter gives each entry its ID and its seconds: the first is `e1` at 00:00:01, the second
  // `e2` at 00:00:02. So the device's times rise in the order in which the entries are written
  // here.
  const entry = (DataEntryType: number, { ID: UID }: AnimalRecord, payload: object) => ({
    ID: `e${++count}`,
    DataEntryType,
    UID,
    DateTimeStamp: `${day(0).slice(0, 17)}${String(count).padStart(2, '0')}.0000000`,
    Payload: JSON.stringify({ UID, EventDate: day(0), Comments: '', ...payload }),
  })
  const visit = (ID: string, ...DataEntries: object[]) =>
    vet.post('SyncAllCompleted', { taskList: { Tasks: [newTask(ID, { ClientID: client, Complete: true, DataEntries })] } })
  // The lists that several forms carry, empty. An entry spreads them first and then fills the one
  // it is about.
  const none = { CalvingDates: [], ServiceDates: [], HeatDates: [], DryDates: [] }

  // One visit with many forms for three cows, so that their effects meet. The last entry has a
  // payload that breaks off in the middle: it must be skipped without keeping the others from
  // being read. The weighing without a weight must leave nothing behind either.
  await visit(
    'first',
    entry(DataEntryFormTypes.BCS, scored, { ...none, Score: '2.75', DryDates: [day(1)] }),
    entry(DataEntryFormTypes.Mobility, scored, { Score: '2', LF: true, RH: true }),
    entry(DataEntryFormTypes.CalfHealth, scored, {
      HW: { NewWeighings: [{ WeighDate: day(3), Weight: '520.5', Stage: 'Adult', Notes: '' }, { WeighDate: day(0), Weight: '' }] },
      CALVINGS: [],
    }),
    entry(DataEntryFormTypes.HeatService, served, { Data: [{ Type: 'Service', Date: day(0), BullName: 'Rex' }] }),
    // Told in the wrong order, and the calving by two forms.
    entry(DataEntryFormTypes.Fertility, calved, { ...none, Pregnant: null, ServiceDates: [day(2)], CalvingDates: [day(60)], RecheckRequired: true }),
    entry(DataEntryFormTypes.HeatService, calved, { Data: [{ Type: 'Calving', Date: day(60) }] }),
    // At night, her number was typed without the herd on the device.
    Object.assign(
      entry(
        DataEntryFormTypes.DiagnosisTreatments,
        { ...scored, ID: emptyGuid() },
        {
          Diagnoses: [{ value: 'Mastitis', data: 'm' }],
          Temp: true,
          Celsius: true,
          Temperature: 39.8,
          MultiTreatments: [{
            Product: { value: 'Udderol', data: 'u' },
            Quantity: 1,
            Dispensed: 'Administered',
            Course: true,
            Course_Every: 1,
            Course_Every_Duration: 'Days',
            Course_For: 3,
            Course_For_Duration: 'Days',
          }],
        },
      ),
      { Name: `0${scored.ManagementID}` },
    ),
    entry(DataEntryFormTypes.Lameness, scored, {
      Score: '1',
      CowComments: [],
      CowCommentNote: 'Lame',
      LF: { Name: 'FL', Area: [] },
      RH: {
        Name: 'BR',
        Area: [{ ID: 'z', Name: 'Sole (4)', Diagnoses: [{ ID: 'u', Name: 'Sole ulcer', Score: 3 }], Treatments: [{ ID: 'b', Name: 'Block' }] }],
      },
    }),
    { ...entry(DataEntryFormTypes.BCS, scored, {}), Payload: '{"UID":' },
  )
  await restart()
  const changed = new Map((await herd(time)).map((animal) => [animal.ID, animal]))
  // The visit touched three cows, and a download of changes must not bring the rest of the herd
  // again.
  expect([...changed.keys()].sort(), 'nobody else comes again').toEqual([scored.ID, served.ID, calved.ID].sort())
  // The treatment was entered under `0` and her number, with an empty ID, and is found on her all
  // the same. A dose a day for three days, from today, ends the day after tomorrow and makes 3.
  // The score 2.75 has turned from text into a number, the foot without a finding is left out of
  // the lameness record, and the lameness form adds a mobility score as well.
  expect(changed.get(scored.ID)).toMatchObject({
    BCSStats: { LatestScores: [{ Date: day(0), Score: 2.75, Source: 'Cabinet' }], DryOff: day(1) },
    FertilityStats: { DryOff: day(1), Result: '+' },
    FertilityStatus: 'Tarissement',
    HeightWeights: [...scored.HeightWeights, { WeighDate: day(3), Weight: 520.5, Height: null, Stage: 'Adulte' }],
    MobilityScores: [...scored.MobilityScores, { ScoreDate: day(0), Score: '2', FeetList: ['FL', 'BR'] }, { ScoreDate: day(0), Score: '1', FeetList: [] }],
    LamenessScores: [...scored.LamenessScores, {
      ScoreDate: day(0),
      CowComment: 'Lame',
      LamenessScoreLimbs: [{
        Limb: 'BR',
        LamenessAreas: [{ Name: 'Sole (4)', Diagnoses: [{ Name: 'Ulcère de la sole', Score: '3' }], Treatments: ['Talonnette'] }],
      }],
    }],
    Treatments: [...scored.Treatments, {
      Treatment: 'Udderol',
      TreatmentReason: 'Mastitis',
      StartDate: day(0),
      EndDate: day(-2),
      Recurrances: 3,
      Confirmed: true,
    }],
    ClinicalExaminations: [...scored.ClinicalExaminations, { DiagnosesList: ['Mastitis'], TreatmentList: ['Udderol'], Temp: 39.8, Heart: null }],
  })
  // A new service ends the pregnancy that was known before: the result and the conception are
  // emptied, and the count of services goes up by one.
  expect(changed.get(served.ID)!.FertilityStats, 'served again, she isn’t pregnant from before').toMatchObject({
    Result: '',
    Conception: null,
    LastService: day(0),
    Services: served.FertilityStats!.Services + 1,
  })
  const { FertilityStats: stats, TCMStats } = changed.get(calved.ID)!
  // The calving lies 60 days back and the service two, so just that service belongs to the new
  // lactation, although the form lists it first. Two forms tell of the calving, and the lactation
  // still goes up by one.
  expect([stats!.Calved, stats!.ServiceDates, stats!.Result, stats!.RecheckRequired, TCMStats!.Lactation]).toEqual([
    day(60),
    [day(2)],
    '',
    true,
    calved.TCMStats!.Lactation + 1,
  ])
  expect(stats!.FertilityEvents.filter(({ Date }) => Date === day(60))).toHaveLength(1)

  await visit(
    'second',
    entry(DataEntryFormTypes.Fertility, served, { ...none, Pregnant: true, Days: 40, Sex: [{ ID: 'F' }, { ID: 'M' }], RecheckRequired: false }),
  )
  // 40 days pregnant puts the conception 40 days back. The new scan stands before the older ones,
  // with the sexes `F` and `M` written out.
  expect((await herd(time)).find(({ ID }) => ID === served.ID)!.FertilityStats).toMatchObject({
    Result: '+',
    DaysPregnant: 40,
    Conception: day(40),
    Scans: [{ Multiple: ['Female', 'Male'] }, ...served.FertilityStats!.Scans!],
  })

  // Follows a calving ten days ago for two of the cows. The form of the second still names the
  // lactation that the first visit brought her to, although she has calved since.
  await visit(
    'third',
    entry(DataEntryFormTypes.TCM, scored, {
      ...none,
      CalvedDate: day(10),
      Lactation: 5,
      BCS: null,
      SampleType: 'Blood',
      Threshold: '1.2',
      BHBA: '1.4',
      Twins: true,
      Preventions: [{ Name: 'Bolus', Date: day(1) }],
    }),
    entry(DataEntryFormTypes.TCM, calved, {
      ...none,
      CalvingDates: [day(10)],
      CalvedDate: day(10),
      Lactation: calved.TCMStats!.Lactation + 1,
      BCS: null,
      Preventions: [],
    }),
    entry(DataEntryFormTypes.BackFat, scored, { Result: '12.5', LastCalved: 10 }),
  )
  const followed = (await herd(time)).find(({ ID }) => ID === scored.ID)!
  expect(followed.TCMStats).toMatchObject({ Lactation: 5, Historic_Twins: true })
  // From the figure at the start, the calving 60 days ago made one more and the one ten days ago
  // another. The lower number that the form gives must not hold her back.
  expect((await herd(time)).find(({ ID }) => ID === calved.ID)!.TCMStats!.Lactation, 'she has calved once more').toBe(calved.TCMStats!.Lactation + 2)
  // `DIM` counts from the calving ten days ago: today's sample gets 10 and yesterday's bolus 9.
  // The ketone values have become numbers, and the twins appear among the diagnoses.
  expect([followed.TCMStats!.KetoTable.at(-1), followed.TCMStats!.Preventions.at(-1), followed.TCMStats!.Diagnoses.at(-1)]).toMatchObject([
    { Date: day(0), Result: 1.4, Threshold: 1.2, DIM: 10 },
    { Date: day(1), Name: 'Bolus', DIM: 9 },
    { Name: 'Jumeaux' },
  ])
  expect([followed.LastBackFat, followed.BCSStats!.BackFat!.at(-1)]).toEqual([12.5, { Score: 12.5, DIM: 10 }])

  // One form with several parts at once. The second heat has no date and must be passed over, so
  // the one five days ago stays the latest.
  const noted = {
    BCS: { Score: '3.00' },
    HW: { Weight: '612', Stage: '', Notes: '' },
    SCAN: { Pregnant: true, Days: 40, Sex: [{ ID: 'F' }] },
    HEAT: [{ Date: day(5) }, { Date: '' }],
    DRY: [{ Date: day(1) }],
  }
  await visit('fourth', entry(DataEntryFormTypes.BeefFertility, calved, noted))
  // Every part has reached its own place, and the weight without a date of its own is filed under
  // the day of the visit.
  expect((await herd(time)).find(({ ID }) => ID === calved.ID)).toMatchObject({
    BCSStats: { LatestScores: [{ Score: 3 }] },
    FertilityStats: { Heat: day(5), DryOff: day(1), Result: '+', DaysPregnant: 40 },
    HeightWeights: [...calved.HeightWeights, { WeighDate: day(0), Weight: 612 }],
  })
})

test('a vet finds what the farmer has given to each animal, once, and as given', async () => {
  const [vet, farmer] = [await device('vet'), await device('farmer')]
  const client = farmer.payload.MyClients.Clients[0]!.ID
  const herd = async () => (await vet.ask('GetAnimals', { clients: [client], full: true, culture: 'en-gb' } as Sent<'GetAnimals'>)).AnimalsList[0]!.Animals
  const [one, other] = await herd() as [AnimalRecord, AnimalRecord]
  const EventDate = '2027-01-05T00:00:00.0000000'
  const given = { TreatmentID: 'M', TreatmentName: 'Meloxicam', Dosage: 5, TreatmentDate: '2027-01-05T08:30' }
  // From this course the test expects an end on 9 January, four days after its start, and a count
  // of 3.
  const course = { Course: true, Course_Every: 2, Course_Every_Duration: '4', Course_For: 1, Course_For_Duration: '4' }
  // One entry holds treatments of two animals. The entry itself names the first animal, but each
  // treatment has to go to the animal in its own `UID`, so `T2` belongs to the other.
  const TreatedAnimalResults = [
    { ...given, TID: 'T1', UID: one.ID, Reason: 'Lame' },
    { ...given, TID: 'T2', UID: other.ID },
    { ...given, TID: 'T3', UID: one.ID, ...course },
  ]
  const entry = {
    ID: 'E',
    DataEntryType: DataEntryFormTypes.Treatments,
    UID: one.ID,
    Known: false,
    DateTimeStamp: EventDate,
    Payload: JSON.stringify({ EventDate, TreatedAnimalResults }),
  }
  const event = newTask('event', { ClientID: client, Complete: true, DataEntries: [entry] })
  // The same visit twice: the treatments below must still be there once.
  for (const time of ['first', 'second']) expect((await farmer.post('SyncAllCompleted', { taskList: { Tasks: [event] } })).status, time).toBe(200)
  // Cuts off as many treatments as she had before the visit. This relies on new ones being added
  // at the end.
  const treatmentsOf = async ({ ID, Treatments }: AnimalRecord) => (await herd()).find((animal) => animal.ID === ID)!.Treatments.slice(Treatments.length)
  const StartDate = '2027-01-05T08:30:00.0000000'
  const once = { Treatment: 'Meloxicam', Volume: '5', StartDate, EndDate: StartDate, Confirmed: true, Success: null, Source: 'Farm' }
  // The start is the treatment's own time, 08:30, and not the midnight of the entry, filled up to
  // the usual length. Without a course, the treatment ends when it starts.
  expect(await treatmentsOf(one)).toMatchObject([
    { ...once, ID: 'T1', TreatmentReason: 'Lame' },
    { ...once, ID: 'T3', EndDate: '2027-01-09T08:30:00.0000000', Recurrances: 3 },
  ])
  expect(await treatmentsOf(other)).toMatchObject([{ ...once, ID: 'T2' }])
})

test('a calf that two devices have met without a signal joins the herd once, with what all forms know of her, and leaves it when she is sold', async () => {
  const vet = await device('vet')
  const farmer = await device('farmer')
  const { ID: client, Holdings: [farm] } = farmer.payload.MyClients.Clients[0]!
  const herd = () => vet.ask('GetAnimals', { clients: [client], since: vet.time, full: false, culture: 'en' })
  // Looks for the digits alone, since the forms write her number in three ways. Two records for
  // her would both be found.
  const calves = async () => (await herd()).AnimalsList.flatMap(({ Animals }) => Animals).filter(({ ManagementID }) => ManagementID.includes('903'))
  const day = (ago: number) => `${dayjs().subtract(ago, 'day').format('YYYY-MM-DD')}T00:00:00.0000000`
  // With an empty ID as its default, since nobody has found the animal on the device: the name
  // that was typed is all there is to go by.
  const entry = (DataEntryType: number, ago: number, Name: string, payload: object, UID = emptyGuid()) => ({
    ID: newGuid(),
    DataEntryType,
    UID,
    Name,
    DateTimeStamp: day(ago),
    Payload: JSON.stringify({ UID, ID: Name, EventDate: day(ago), ...payload }),
  })
  const visit = (...DataEntries: object[]) =>
    vet.post('SyncAllCompleted', { taskList: { Tasks: [newTask(newGuid(), { ClientID: client, HoldingID: farm!.ID, Complete: true, DataEntries })] } })
  const given = (Quantity: number) => ({ MultiTreatments: [{ Product: { value: 'Electrolytes', data: 'E' }, Quantity, Dispensed: 'Administered' }] })
  const weighed = (Weight: string) => ({ HW: { NewWeighings: [{ WeighDate: day(1), Weight }] }, CALVINGS: [] })

  // Nine days ago, while the calf is born three days ago according to the form below. This dose of
  // 99 was for another animal with the same number and must not appear among hers.
  await visit(entry(DataEntryFormTypes.DiagnosisTreatments, 9, 'C-903', given(99)))
  await visit(entry(DataEntryFormTypes.DiagnosisTreatments, 1, 'c903', given(5)))
  expect(await calves(), 'nobody has said that she is a calf').toEqual([])
  // `UNKNOWN` describes an animal that the herd doesn't have, and from it she is made. The number
  // is spelled differently from the one in the treatment, and the two must still meet.
  await visit(
    entry(DataEntryFormTypes.CalfHealth, 1, 'C 903', { ...weighed('41'), UNKNOWN: { Sex: 'Female', DOB: day(3), DAM_ID: 'UK 7', DAM_UID: emptyGuid() } }),
  )
  const [calf, ...others] = await calves()
  expect(others).toEqual([])
  // Of the two treatments just the one after her birth is hers, beside the weight from her own
  // form. She stands on the holding of the visit.
  expect(calf).toMatchObject({
    HoldingID: farm!.ID,
    ManagementID: 'C 903',
    Sex: 'Female',
    DOB: day(3),
    DamID: 'UK 7',
    HeightWeights: [{ Weight: 41 }],
    Treatments: [{ Treatment: 'Electrolytes', Volume: '5' }],
  })

  // From here on she is also a record that a user has saved. She must keep her ID and not appear a
  // second time beside the one made from the forms.
  expect((await farmer.post('AutoSyncAnimal', { animal: { ...calf!, AnimalID: 'UK 903' } })).status, 'the farmer gives her a tag').toBe(200)
  expect(await calves()).toMatchObject([{ ID: calf!.ID, AnimalID: 'UK 903' }])
  // Now by her ID and with an empty name. The death moves her from the herd to the historic list,
  // and the weight from the same form still joins the 41 from before.
  await visit(entry(DataEntryFormTypes.CalfHealth, 0, '', { ...weighed('45'), DEATHS: { Method: 'Dead', DateOut: day(0), Reason: 'Scour' } }, calf!.ID))
  expect(await calves()).toEqual([])
  expect((await herd()).HistoricList.flatMap(({ Animals }) => Animals)).toMatchObject([{
    ID: calf!.ID,
    Status: 'Dead',
    ReasonDisposal: 'Scour',
    HeightWeights: [{ Weight: 41 }, { Weight: 45 }],
  }])
})

test('an upload whose answer was lost is held once, however often it comes', async () => {
  const { post } = await device('vet')
  const breadcrumbs = Array.from({ length: 50 }, (_, index) => ({ ID: `b${index}`, Name: 'Home', Params: '', Date: '' }))
  const upload = (): Promise<Response> => post('SendBreadcrumbs', { telemetry: { User: '', Device: '', DeviceSize: '', Breadcrumbs: breadcrumbs } })

  // The fault can be given for each action: uploads of breadcrumbs lose their answer, while
  // `GetTasks` still gets one.
  practice.faults.dropAnswers = (action) => (action === 'SendBreadcrumbs' ? 1 : 0)
  await expect(upload()).rejects.toThrow()
  expect((await post('GetTasks', {})).status).toBe(200)
  practice.faults.dropAnswers = 0
  // Two at the same time, after one that was already kept. Each breadcrumb has an ID, so 150
  // arrivals leave 50 records, also when the journal is read again.
  await Promise.all([upload(), upload()])
  await restart()
  expect(practice.held('breadcrumb')).toHaveLength(50)

  // The upload gets a web page with a form where the practice's answer should be, as in a network
  // that wants a log-in first.
  practice.faults.hotel = true
  expect(await (await upload()).text()).toContain('<form>')
  Object.assign(practice.faults, { hotel: false, refuse: 503 })
  expect((await upload()).status).toBe(503)
  // The restart has begun a new record of what was received, and neither of the two uploads since
  // then has got into it.
  expect(practice.received('SendBreadcrumbs')).toEqual([])
})

test('what a vet puts into a client’s calendar is there on each of its days, once, and among the client’s own events', async () => {
  const [vet, farmer] = await Promise.all([device('vet'), device('farmer')])
  const [client] = farmer.payload.MyClients.Clients
  // The client's ID comes in lower case and has to be recognised nevertheless. The repetition
  // starts on the last day of a month, which not every month has.
  const event = {
    ID: newGuid(),
    Name: 'BVD',
    Type: 2,
    ClientID: client!.ID.toLowerCase(),
    Start: '2027-01-31T09:00:00.0000000',
    Finish: '2027-01-31T10:30:00.0000000',
    Repeat: true,
    RecurrenceType: '1',
    RecurrenceIncrement: '3',
    Expiration: '2027-03-31T00:00:00.0000000',
  } as FarmEventRecord
  // Sent twice, the event must be planned once. The third has a client that doesn't exist, and is
  // refused.
  const plan = ({ post }: typeof vet, record = event) => post('SyncAllCompleted', { taskList: { FarmEvents: [record] } })
  expect([await plan(vet), await plan(vet), await plan(vet, { ...event, ID: newGuid(), ClientID: newGuid() })].map(({ status }) => status)).toEqual([
    200,
    200,
    403,
  ])
  const other = vet.payload.MyClients.Clients.find(({ ID }) => ID !== client!.ID)!
  expect((await plan(farmer, { ...event, ID: newGuid(), ClientID: other.ID })).status, 'a farmer’s for somebody else').toBe(403)

  const { Tasks } = await farmer.ask('GetTasks', { since: farmer.time })
  // A month after 31 January is 28 February, but March has its 31st again: the days are counted
  // from the start and not from the one before. The last day still belongs to it, and from 9:00 to
  // 10:30 makes 90 minutes.
  expect(Tasks.map(({ Title, ScheduledStartDate, DurationValue }) => [Title, ScheduledStartDate!.slice(0, 16), DurationValue])).toEqual([
    ['BVD', '2027-01-31T09:00', 90],
    ['BVD', '2027-02-28T09:00', 90],
    ['BVD', '2027-03-31T09:00', 90],
  ])
  expect(new Set(Tasks.map(({ ID }) => ID)).size).toBe(3)

  // The farmer's own comes again in the same way. The first answer was lost.
  const weekly = { Repeat: true, RecurrenceType: '2', RecurrenceIncrement: '2', Expiration: '2027-03-20T00:00:00.0000000' }
  // Starts on 1 March, the default of `newTask`. Every two weeks gives the 1st and the 15th; the
  // 29th lies behind the end on the 20th. Sent twice, it still makes two tasks.
  for (let times = 0; times < 2; times++) await farmer.post('AutoSyncTasks', { tasks: [newTask('bath', { ClientID: client!.ID, Title: 'Bath', ...weekly })] })
  const own = (await farmer.ask('GetTasks', { since: farmer.time })).Tasks.filter(({ Title }) => Title === 'Bath')
  expect([own.map(({ ScheduledStartDate }) => ScheduledStartDate!.slice(0, 10)), new Set(own.map(({ ID }) => ID)).size]).toEqual([
    ['2027-03-01', '2027-03-15'],
    2,
  ])
  const { Clients } = await vet.ask('GetClients', { since: vet.time })
  // The event itself appears once in the client's own list, with its type as a word, and no other
  // client has changed.
  expect(Clients.map(({ ID, Events }) => [ID, Events[0]])).toEqual([[client!.ID, { Date: event.Start, Type: 'Vaccine', Name: 'BVD' }]])
})

test('received e-mails can be read with their documents, as text, by whoever knows the address', async () => {
  const [vet, farmer] = [await device('vet'), await device('farmer')]
  const [own, other] = [farmer.payload.MyClients.Clients[0]!.ID, vet.payload.MyClients.Clients.at(-1)!.ID]
  // Claims to come from the vet and from the vets' edition, while a farmer sends it. Both fields
  // have to be set by the log-in.
  const email = (ID: string, clientID: string) => ({
    emails: {
      Emails: [
        {
          ID,
          clientID,
          userID: vet.payload.UserID,
          isBrisvo: true,
          emails: 'hill@example.org',
          subject: '<b>Feet</b>',
          attachment: `data:application/pdf;base64,${btoa('%PDF-1')}`,
        } as EmailRecord,
      ],
    },
  })
  // The second names a client that isn't the farmer's and is refused, so the page below has a
  // single article.
  expect([(await farmer.post('SendEmails', email('e1', own))).status, (await farmer.post('SendEmails', email('e2', other))).status]).toEqual([200, 403])
  expect(practice.held('email'), 'the log-in says who sends it').toMatchObject([{ ID: 'e1', userID: farmer.payload.UserID, isBrisvo: false }])

  const page = await (await fetch(practice.inbox)).text()
  // The subject has markup in it, which must arrive on the page as text: `<` stands there as
  // `&#60;`.
  expect([page.includes('<b>'), page.includes('&#60;b&#62;Feet'), page.match(/<article>/g)]).toEqual([false, true, ['<article>']])
  // The link on the page is relative, so it is resolved against the inbox's address, as a browser
  // would do it.
  const file = await fetch(new URL(/href="(.+?)"/.exec(page)![1]!, practice.inbox))
  expect([file.headers.get('Content-Type'), await file.text()]).toEqual(['application/pdf', '%PDF-1'])
  // Without the random part of the path nothing is there.
  expect((await fetch(`${practice.url}/emails/`)).status).toBe(404)
})

test('passwords only go up, an empty one changes nothing, and a new one opens the farm edition', async () => {
  const { token, payload, post, ask } = await device('vet')
  const client = payload.MyClients.Clients[5]!
  const holding = client.Holdings[0]!
  const secret = 'hay-and-silage-9'
  // Has a password for the client and one for the holding, each with its confirmation, so that all
  // four fields are tried.
  const sent = {
    ...client,
    Username: 'newfarmer',
    Password: secret,
    ConfirmedPassword: secret,
    Holdings: [{ ...holding, CTS_Password: secret, CTS_ConfirmedPassword: secret }],
  }
  await post('SyncClients', { clients: { Clients: [sent] } })
  // The same client with empty passwords, as a device sends it when nobody has typed one. Both
  // that were set must go on working.
  await post('SyncClients', { clients: { Clients: [{ ...sent, Password: '', ConfirmedPassword: '', Holdings: [holding] }] } })
  // Holdings can come inside a task as well, and their passwords must be taken out there too.
  await post('AutoSyncTasks', { tasks: [newTask('t1', { Holdings: sent.Holdings })] })
  await restart()

  // The practice can tell whether a password is right, by the ID of the client or of the holding,
  // without giving it out.
  expect([await practice.holdsPassword(client.ID, secret), await practice.holdsPassword(holding.ID, secret), await practice.holdsPassword(client.ID, 'x')])
    .toEqual([true, true, false])
  // Every place in which the text could turn up: two downloads, the recorded requests, and the
  // journal on the disk.
  const everything = [await ask('GetClients', {}), await ask('GetTasks', {}), practice.received(), await readFile(join(dataDir, 'journal.jsonl'), 'utf8')]
  expect(JSON.stringify(everything)).not.toContain(secret)
  // The name is written with capitals here and without them in the upload; the log-in doesn't
  // distinguish them.
  expect((await logIn({ username: 'NewFarmer', password: secret })).payload).toMatchObject({ UserType: userType.Farmer, UserID: client.UserID })

  const farmer = await logIn({ username: 'newfarmer', password: secret })
  const farmerAsks = async (): Promise<number> => (await send('GetClients', {}, farmer.token)).status
  // Sending the same password again must not log the farmer out, as devices repeat their uploads.
  // A different one ends the token that was given out before.
  await post('SyncClients', { clients: { Clients: [sent] } })
  expect(await farmerAsks(), 'the same password once more').toBe(200)
  await post('SyncClients', { clients: { Clients: [{ ...sent, Password: 'straw-and-oats-3' }] } })
  expect(await farmerAsks(), 'a new password').toBe(401)

  // The name is the vet's. It isn't taken over, and the client keeps the one it had.
  const taken = { ...client, Username: demoLogins.vet.username }
  await post('SyncClients', { clients: { Clients: [taken] } })
  expect((await ask('GetClients', {})).Clients.find(({ ID }) => ID === client.ID)!.Username, 'a name that somebody has').toBe('newfarmer')
  const isFree = async (username: string): Promise<unknown> =>
    (await fetch(`${practice.url}/practice/CheckUsername?username=${username}`, { headers: { Authorization: `Bearer ${token}` } })).json()
  expect([await isFree('newfarmer'), await isFree('nobody')]).toEqual([false, true])
})

test('a database arrives whole, however the network cuts it up', async () => {
  // Begins and ends with what looks like the start of the boundary `--edge` but breaks off. A
  // reader that takes these for the end, or drops them, changes the file. The 200,000 bytes
  // between them are more than one piece of the network's data.
  const content = Buffer.concat([Buffer.from('SQLite\r\n--ed'), Buffer.alloc(200_000, 7), Buffer.from('\r\n--edg')])
  // An ordinary field comes before the file and must not get into it. The file's name points out
  // of the folder, yet the file has to end up inside `databases`.
  const body = (end: string): Buffer => Buffer.concat([
    Buffer.from(
      '--edge\r\nContent-Disposition: form-data; name="User"\r\n\r\nSomebody\r\n--edge\r\nContent-Disposition: form-data; name="file"; filename="../../x.db"\r\n\r\n',
    ),
    content,
    Buffer.from(end),
  ])
  // Uses Node's `request`, because the test has to decide itself where the body is cut into
  // pieces.
  const upload = (bytes: Buffer): Promise<number | undefined> => new Promise((resolve, reject) => {
    const outgoing = request(
      `${practice.url}/practice/upload`,
      { method: 'POST', headers: { 'Content-Type': 'multipart/form-data; boundary=edge' } },
      (response) => resolve(response.resume().statusCode),
    ).on('error', reject)
    // Without this, small pieces could be held back and sent together, and the cuts would be lost.
    outgoing.setNoDelay(true)
    // Cuts lie inside the first boundary, inside the header of the file, and around the closing
    // boundary. That ending has 12 bytes, so the last cuts come right before it, after `--e` and
    // after `--edg`.
    const cuts = [0, 3, 90, 171, bytes.length - 12, bytes.length - 7, bytes.length - 5, bytes.length]
    cuts.slice(1).forEach((cut, index) => setTimeout(() => outgoing.write(bytes.subarray(cuts[index], cut)), index * 5))
    // 40 ms, while the last piece goes out at 30: the end has to come after all of them.
    setTimeout(() => outgoing.end(), cuts.length * 5)
  })
  const folder = join(dataDir, 'databases')
  expect(await upload(body('\r\n--edge--\r\n'))).toBe(200)
  // The same content a second time is accepted, but leaves no second file.
  expect(await upload(body('\r\n--edge--\r\n'))).toBe(200)
  const [file, ...more] = await readdir(folder)
  expect(more).toEqual([])
  expect((await readFile(join(folder, file!))).equals(content)).toBe(true)
  // The closing boundary never comes, so the upload is refused, and the folder shows no half of a
  // file.
  expect(await upload(body('')), 'cut off half-way').toBe(400)
  expect(await readdir(folder)).toEqual([file])
})

test('the app is served from its folder and nothing beside it', async () => {
  const appDir = join(dataDir, 'app')
  await mkdir(join(appDir, 'vet'), { recursive: true })
  await mkdir(join(appDir, 'assets'))
  await writeFile(join(appDir, 'vet/index.html'), 'vet')
  await writeFile(join(appDir, 'assets/engine.wasm'), 'x'.repeat(5000))
  // Lies right beside the app's folder, where a path that climbs up one step would find it.
  await writeFile(join(dataDir, 'secret.txt'), 'secret')
  await practice.close()
  await start({ appDir })

  // Reports the status and two headers; the body isn't read.
  const get = (path: string): Promise<{ status: number | undefined; type: string | undefined; cache: string | undefined }> => new Promise((resolve, reject) => {
    // Unlike fetch, this sends the path as it stands.
    request(
      { port: new URL(practice.url).port, host: '127.0.0.1', path },
      ({ statusCode, headers }) => resolve({ status: statusCode, type: headers['content-type'], cache: headers['cache-control'] }),
    ).on('error', reject).end()
  })
  for (const path of ['/vet', '/vet/', '/vet?source=icon', '/vet/?x#Home'])
    expect(await get(path), path).toMatchObject({ status: 200, type: 'text/html; charset=utf-8', cache: 'no-cache' })
  expect(await get('/assets/engine.wasm')).toMatchObject({ status: 200, type: 'application/wasm', cache: expect.stringContaining('immutable') as string })
  // Climbing up in plain and in encoded form, a zero byte, a double slash and a name that doesn't
  // exist. `/%00` is treated as `/`, and as this app has no index page at its root, that is a 404
  // as well.
  for (const path of ['/../secret.txt', '/..%2fsecret.txt', '/%2e%2e/secret.txt', '/vet/../../secret.txt', '/%00', '//etc/passwd', '/none'])
    expect((await get(path)).status, path).toBe(404)

  const fresh = await fetch(`${practice.url}/vet/`)
  // Sends the tag of the first answer back, and gets a 304 without a body because the file hasn't
  // changed.
  const known = await fetch(`${practice.url}/vet/`, { headers: { 'If-None-Match': fresh.headers.get('ETag')! } })
  expect(known.status).toBe(304)
  // This folder has no `headers.json`, so the headers come from `headersFor`. The 304 has to carry
  // them too, since the copy in a browser may have older ones.
  for (const { headers } of [fresh, known]) expect(headers.get('Content-Security-Policy')).toContain("frame-ancestors 'none'")
})
