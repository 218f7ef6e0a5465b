/*
 * Runs the client store against a real local database, with a scripted platform and a `fetch` that
 * plays the practice. Most tests hand a list of clients to `receive`, change something through
 * `saveClient` or directly in the row, and then look at the rows, at the objects in memory or at
 * what `drain` sent. Uploads fail until a test sets `offline` to false, so unsent changes stay put
 * as long as they are needed. The tests share one database and one session, which is why the
 * tables and switches are reset before each.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { localText } from '@/core/dates'
import { upper } from '@/core/ids'
import { session } from '@/core/session'
import { searchClients } from '@/data/clients'
import type { ClientRecord } from '@/data/contract/clients'
import { downloadAll } from '@/data/exchange'
import { editsOf } from '@/data/fields'
import { openStore } from '@/data/opening'
import { drain } from '@/data/outbox'
import { inBatch, read, write } from '@/data/store'
import { Animals, ClientData, Clients, GlobalInfo, Modified_Animals } from '@/data/tables'
import { animalsMark } from '@/data/worker/animals'
import { _getPermissions } from '@/data/user/permissions'
import { settings, useSettings, SettingsModel } from '@/data/user/settings'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { ClientCats } from '@/static/clients'
import { viewModel } from '../user/TaskManager'
import { clientOfTask, currentClient, TamselClient } from './current'
import { figuresOfVisit } from './herdData'
import { Holding } from './Holding'
import { HoldingForm } from './HoldingForm'
import { _getClient, _getClientViaHoldings, addBulls, changedClients, clientsDownload, deleteAnimals, saveClient } from './store'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  // The store has to be open before permissions are read and before any test touches a table.
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentPractice: 'P', currentUser: 'VET', isBrisvo: true })
  useSettings(new SettingsModel())
  await _getPermissions()
})

/** What the practice got, and what happens while its answer is on the way. */
let sent: ClientRecord[] = []
let meanwhile = async (): Promise<void> => {}
let offline = true
/**
 * ID of the client whose upload is refused. It is not reset before each test, so whoever sets it
 * must empty it again.
 */
let unwanted = ''

beforeEach(async () => {
  // Only these three tables are emptied; rows that a test puts into others, such as Tasks or
  // GlobalInfo, stay for the tests after it.
  await write(['Clients', 'Animals', 'Modified_Animals'].map((table) => ({ sql: `DELETE FROM ${table}`, params: [] })), '')
  // The farmer's test switches this off.
  Object.assign(session, { isBrisvo: true })
  currentClient.value = null
  sent = []
  offline = true
  meanwhile = async () => {}
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, request) => {
    if (offline) throw new TypeError('offline')
    const isUpload = String(address).endsWith('SyncClients')
    // Noted before any answer, so a refused client is in `sent` as well. The form field holds JSON
    // that was URI-encoded once more, hence the extra decoding.
    if (isUpload) sent.push(...(JSON.parse(decodeURIComponent((request!.body as URLSearchParams).get('clients')!)) as { Clients: ClientRecord[] }).Clients)
    // The change is noted and not yet answered: here a test can save again in the middle of an
    // upload.
    if (isUpload) await meanwhile()
    // Looks at the last client noted, so a refusal hits the right one as long as each request
    // carries a single client.
    if (isUpload && sent.at(-1)!.ID === unwanted) return Response.json({ practice: 1, refused: 'request', message: '' }, { status: 400 })
    return Response.json({ practice: 1, accepted: true, time: '2027-02-01T00:00:00.000Z', Clients: [], DeletedClients: [] })
  })
})
afterEach(() => void vi.restoreAllMocks())

/**
 * `more` comes last and replaces whole fields: given `Holdings` take the place of the default one.
 */
const record = (ID: string, more: Partial<ClientRecord> = {}) =>
  ({ ID, Forename: 'Ann', Surname: 'Byrne', Phone: '1', Holdings: [{ ID: `${ID}-h`, Name: 'Home', Animals: 3 }], Animals: 3, ...more }) as ClientRecord
/**
 * `since` is null for a complete list and a date for news only. Passing undefined gives the
 * default date, so such a call means news.
 */
const receive = (clients: ClientRecord[], since: string | null = '2027-01-01T00:00:00.000Z', DeletedClients: string[] = []) =>
  clientsDownload.store({ Clients: new TextEncoder().encode(JSON.stringify(clients)).buffer, DeletedClients }, since)
/**
 * The rows hold IDs in capitals, although the records arrive with small letters and go up with
 * them.
 */
const ids = async () => (await read<{ ID: string }>('SELECT ID FROM Clients ORDER BY ID')).map(({ ID }) => ID)

test('the practice’s copy replaces a known one, less what was changed here and is still to be sent', async () => {
  await receive([record('a'), record('b')], null)
  expect(viewModel.Clients).toBe(2)
  const client = (await _getClient('A'))!
  await saveClient(client, { Phone: '2' })
  // Only the phone was edited here, so the practice's older phone is turned away while its new
  // surname is taken.
  await receive([record('a', { Phone: 'old', Surname: 'Burke' }), record('b', { Phone: '3' })])
  expect(await _getClient('a')).toMatchObject({ Phone: '2', Surname: 'Burke', Dirty: true })
  expect((await _getClient('b'))!.Phone).toBe('3')
  offline = false
  await drain(changedClients)
  expect(sent.map(({ ID, Phone }) => [ID, Phone])).toEqual([['a', '2']])
  // Nothing is left to send, so a second run must not repeat the upload.
  await drain(changedClients)
  expect(sent).toHaveLength(1)
})

test('a change made while its upload runs goes up too', async () => {
  await receive([record('a')])
  const client = (await _getClient('a'))!
  await saveClient(client, { Phone: '2' })
  offline = false
  meanwhile = async () => {
    // Disarms itself first; otherwise the upload of the second change would save yet again.
    meanwhile = async () => {}
    await saveClient(client, { Phone: '3' })
  }
  // A single run sends both: the answer to the first upload must not mark the later phone as sent.
  await drain(changedClients)
  expect(sent.map(({ Phone }) => Phone)).toEqual(['2', '3'])
  expect(await changedClients.count!()).toBe(0)
})

test('a save writes its own fields, and leaves what others have written since', async () => {
  await receive([record('a')])
  const client = (await _getClient('a'))!
  // Changes the row behind the back of the loaded object, which still has 3 animals and no e-mail.
  // Writing that whole object back would undo this.
  await write([{ sql: "UPDATE Clients SET Animals = 0, Data = json_set(Data, '$.Animals', 0, '$.Email', 'new@farm.example')", params: [] }])
  await saveClient(client, { Surname: 'Müller' })
  expect(await _getClient('a')).toMatchObject({ Surname: 'Müller', Email: 'new@farm.example', Animals: 0, Dirty: true })
  // The search finds Müller as "muller", and among clients without animals, so the save renewed
  // the search text and left the count at 0.
  expect((await searchClients({ text: 'muller', category: ClientCats.NoAnimals, letter: '', parts: ['', '', '', ''] })).lines).toMatchObject([{
    FullName: 'Ann Müller',
    Dirty: 'true',
  }])
})

test('an edited holding keeps what has come since its form was opened, and is saved even if the practice dropped it', async () => {
  await receive([record('a')])
  const client = (currentClient.value = await _getClient('a'))!
  // The form is opened on the holding as it is at this moment; saving comes later, after other
  // news has arrived.
  const edit = (Name: string): HoldingForm => {
    const form = new HoldingForm(client, client.Holdings[0])
    form.pending.Name = form.pending.Address.Line1 = Name
    return form
  }
  const hill = edit('Hill')
  await receive([record('a', { Holdings: [{ ID: 'a-h', Name: 'Home', Area: 'East', Animals: 9, Address: { Line1: 'Lane', Line2: 'Cork' } }] as never })])
  await hill.save()
  // Name and first address line come from the form; area, count and second line came in while it
  // was open. The address is therefore merged line by line.
  expect((await _getClient('a'))!.Holdings).toMatchObject([{ Name: 'Hill', Area: 'East', Animals: 9, Address: { Line1: 'Hill', Line2: 'Cork' } }])

  // Puts the client back to having nothing to send, so that the list without holdings meets no
  // unsent edit.
  await write([{ sql: "UPDATE Clients SET Dirty = 'false'", params: [] }])
  const mill = edit('Mill')
  await receive([record('a', { Holdings: [] })])
  await mill.save()
  // The form still knows the holding that the practice dropped, and its area comes back with it.
  expect((await _getClient('a'))!.Holdings).toMatchObject([{ ID: 'A-H', Name: 'Mill', Area: 'East' }])
})

test('a bull named here stays beside the practice’s, and nothing goes up for it', async () => {
  const holdings = (...Bulls: string[]) => ({ Holdings: [{ ID: 'a-h', Name: 'Home', Bulls }, { ID: 'a-i', Name: 'Hill' }] }) as never
  await receive([record('a', holdings('Duke'))])
  const client = (await _getClient('a'))!
  // `void` drops the result, so the batch callback returns nothing.
  await inBatch('', (batch) => void addBulls(client, ['Rex', 'Ré "2"'], batch))
  expect(await changedClients.count!()).toBe(0)
  const bulls = async () => (await _getClient('a'))!.Holdings.map(({ Bulls }) => Bulls)
  // With two holdings the names go to the first. The quotes and the accent show that they pass
  // through the stored JSON unharmed.
  expect(await bulls()).toEqual([['Duke', 'Rex', 'Ré "2"'], []])
  await receive([record('a', holdings('Duke', 'Max'))], null)
  await saveClient(client, { Phone: '2' })
  await receive([record('a', holdings('Max'))])
  // Duke is no longer in the last list and stays all the same: lists of bulls are joined, not
  // replaced. Sorted, because the order is of no concern here.
  expect((await bulls())[0]!.toSorted()).toEqual(['Duke', 'Max', 'Rex', 'Ré "2"'])
})

test('passwords lie sealed in the row, reach the practice once, and are then forgotten', async () => {
  await receive([record('a', { Password: 'old secret', Holdings: [{ ID: 'a-h', Name: 'Home', CTS_Password: 'old secret' }] as never })])
  // Read from the table itself, since `_getClient` would hand the password out opened.
  expect((await Clients.find(['a']))!.Data).not.toContain('secret')
  const client = (await _getClient('a'))!
  const [holding] = client.Holdings
  await saveClient(client, {
    Password: 'farm secret',
    ConfirmedPassword: 'farm secret',
    ResetPassword: true,
    Holdings: [new Holding({ ...holding, CTS_Password: 'cattle secret' })],
  })
  const stored = async () => String((await Clients.find(['a']))!.Data)
  expect(await stored()).not.toContain('secret')
  expect((await _getClient('a'))!.Password).toBe('farm secret')
  offline = false
  await drain(changedClients)
  // The practice receives the passwords as they were typed, not in their sealed form.
  expect(sent[0]).toMatchObject({ Password: 'farm secret', ResetPassword: true, Holdings: [{ CTS_Password: 'cattle secret' }] })
  // Every sealed password begins with this word, so its absence means that none is left in the row
  // after the upload.
  expect(await stored()).not.toContain('sealed')
  // Another correction must not bring back a password that was replaced elsewhere.
  await saveClient((await _getClient('a'))!, { Phone: '5' })
  await drain(changedClients)
  // An empty password means unchanged, and the wish to reset it went up only once.
  expect(sent[1]).toMatchObject({ Phone: '5', Password: '', ResetPassword: false, Holdings: [{ CTS_Password: '' }] })
})

test('clients that left the practice go, unless they hold unsent changes', async () => {
  await receive([record('a'), record('b'), record('c'), record('d')], null)
  await saveClient((await _getClient('b'))!, { Phone: '2' })
  await receive([], undefined, ['a', 'b'])
  // Both were reported as gone, but b has a phone number that the practice hasn't received.
  expect(await ids()).toEqual(['B', 'C', 'D'])
  // A complete list names everybody who is left; an empty one is a mistake.
  await receive([record('c')], null)
  // d goes because the complete list doesn't name it; b is kept again for its unsent change.
  expect(await ids()).toEqual(['B', 'C'])
  await receive([], null)
  expect(await ids()).toEqual(['B', 'C'])
})

test('a holding that is gone takes its animals along, but not a correction on its way', async () => {
  await receive([record('a')])
  await inBatch('', (batch) => {
    for (const id of ['1', '2'])
      Animals.put(Animals.columns.map((column) => ({ ClientID: 'A', HoldingID: 'A-H', ID: id, Data: '{}' })[column as string] ?? null) as never, batch)
    // The second animal has a correction waiting for upload; the first has none.
    Modified_Animals.put(['VET', '2', '{}', '', editsOf()], batch)
  })
  await receive([record('a', { Holdings: [{ ID: 'new', Name: 'New' }] as never })])
  expect((await read('SELECT ID FROM Animals')).map(({ ID }) => ID)).toEqual(['2'])
  // The old holding no longer leads to its client either.
  expect([(await _getClientViaHoldings('new'))?.ID, await _getClientViaHoldings('a-h')]).toEqual(['a', null])
})

test('the open client follows the practice, and is closed when it left', async () => {
  await receive([record('a')])
  const open = (currentClient.value = await _getClient('a'))
  await receive([record('a', { Phone: '9' })])
  // The same object is updated in place, so a screen that holds it needs no new one.
  expect([currentClient.value, open!.Phone]).toEqual([open, '9'])
  await receive([], undefined, ['a'])
  expect(currentClient.value).toBeNull()
})

test('a client is one record for the open visit, the screen and the search, until nobody holds it', async () => {
  await receive([record('a')])
  // `toBe` compares identity: both spellings of the ID must lead to one shared object, or two
  // holders would overwrite each other's view.
  const [ofVisit, onScreen] = [(await _getClient('a'))!, (await _getClient('A'))!]
  expect(onScreen).toBe(ofVisit)
  // The first task is still unsent, with no `SyncDate`; the second has already been synchronised.
  await write([{
    sql: "INSERT INTO Tasks (TaskManagerID, ID, ClientID, SyncDate, Data) VALUES ('VET', 'T', 'A', NULL, ?), ('VET', 'THERE', 'A', '2027', ?)",
    params: ['Ann Byrne - Hill', 'Ann Byrne'].map((ClientName) => JSON.stringify({ ClientName })),
  }])
  await saveClient(onScreen, { Surname: 'Müller', SCC_Threshold: 150 })
  await saveClient(ofVisit, { Email: 'new@farm.example' })
  expect(ofVisit).toMatchObject({ FullName: 'Ann Müller', SCC_Threshold: 150 })
  const found = async (text: string) => (await searchClients({ text, category: ClientCats.All, letter: '', parts: ['', '', '', ''] })).count
  expect([await found('muller'), await found('byrne')]).toEqual([1, 0])
  // Only the unsent task takes the new name, and keeps the farm behind it. The other stays as it
  // went out.
  expect((await read("SELECT Data ->> 'ClientName' AS name FROM Tasks ORDER BY ID")).map(({ name }) => name)).toEqual(['Ann Müller - Hill', 'Ann Byrne'])
  // Another client is on screen when the practice has news.
  await receive([record('b')])
  currentClient.value = await _getClient('b')
  // The open visit now holds the client that the screen has let go, so news must still reach that
  // object.
  clientOfTask.client = () => ofVisit
  await receive([record('a', { Phone: '9' })])
  // Reset before the check, so that a failure here doesn't leave the visit open for later tests.
  clientOfTask.client = () => null
  expect([ofVisit.Phone, currentClient.value!.ID]).toEqual(['9', 'b'])
})

test('a device that was freed of a herd doesn’t count it, and fetches it before the next visit', async () => {
  await receive([record('a')])
  const client = (await _getClient('a'))!
  await write([
    { sql: "UPDATE Clients SET Data = json_set(Data, '$.LastGetAnimals', '2027-01-05T09:00:00.0000000')", params: [] },
    GlobalInfo.insertion([animalsMark('a', 'en'), '2027-01-05T09:00:00.000Z']),
    GlobalInfo.insertion([animalsMark('b', 'en'), '2027-01-05T09:00:00.000Z']),
  ])
  // Reading again brings the date from the row into the object that is already held.
  await _getClient('a')
  expect(client.LastGetAnimals).toBeTruthy()
  await deleteAnimals(client)
  expect([client.LastGetAnimals, (await _getClient('a'))!.LastGetAnimals]).toEqual([null, null])
  // Only the mark of this client's herd goes; the other herd needn't be fetched again.
  expect([await GlobalInfo.find([animalsMark('a', 'en')]), !!(await GlobalInfo.find([animalsMark('b', 'en')]))]).toEqual([null, true])
})

test('a farmer has the own client, also on a device that others use', async () => {
  await receive([record('a', { UserID: 'other' }), record('b', { UserID: 'vet' })])
  session.isBrisvo = false
  await receive([record('b', { UserID: 'vet', Phone: '7' })], null)
  expect(TamselClient.value).toMatchObject({ ID: 'b', Phone: '7' })
  // The complete list names only b, yet the other client's row survives, as it may belong to
  // somebody else on this device.
  expect([viewModel.TamselAnimals, await ids()]).toEqual([3, ['A', 'B']])
  await write([{ sql: "UPDATE Clients SET Dirty = 'true'", params: [] }])
  // Both rows are marked as changed, but only the farmer's own client counts and goes up.
  expect(await changedClients.count!()).toBe(1)
  offline = false
  await drain(changedClients)
  expect(sent.map(({ ID }) => ID)).toEqual(['b'])
})

test('a clock that was set back doesn’t keep the news away', async () => {
  offline = false
  // Asked a moment ago, there is no need to ask again. A date in 2099 can't be true, and waiting
  // for it would stop downloads for decades.
  for (const [LastGetClientsDate, isAsked] of [[localText(), false], ['2099-01-01T00:00:00.000Z', true]] as const) {
    Object.assign(settings, { LastGetClientsDate })
    // Forgets the earlier calls but keeps the scripted answers.
    vi.mocked(fetch).mockClear()
    await downloadAll('hour')
    expect(vi.mocked(fetch).mock.calls.some(([address]) => String(address).endsWith('GetClients'))).toBe(isAsked)
  }
})

test('a client that the practice never takes holds up no other', async () => {
  await receive([record('a'), record('b')])
  await write([{ sql: "UPDATE Clients SET Dirty = 'true'", params: [] }])
  offline = false
  unwanted = 'a'
  await drain(changedClients)
  unwanted = ''
  expect(sent.map(({ ID }) => ID)).toEqual(['a', 'b'])
  // The refused client still counts as unsent, though b went up after it.
  expect(await changedClients.count!()).toBe(1)
})

// `north` gets 1 case and `south` 2, by their place in the list. A visit without a holding takes
// the figures only if there is a single farm; one whose holding has none gets nothing rather than
// a neighbour's.
test.each<[visit: string, farms: string[], HoldingIDs: string[], cases: number | undefined]>([
  ['of the only farm', ['north'], [], 1],
  ['of the second farm', ['north', 'south'], ['SOUTH'], 2],
  ['of a farm without figures', ['north'], ['south'], undefined],
  ['of nobody knows which', ['north', 'south'], [], undefined],
])('a visit %s shows the figures of its own herd', async (_visit, farms, HoldingIDs, cases) => {
  await receive([record('C')])
  // Figures of the previous row of the table would otherwise still be there.
  await write([
    { sql: 'DELETE FROM ClientData', params: [] },
    ...farms.map((farm, place) => ClientData.insertion(['C', upper(farm), JSON.stringify({ MastitisCasesPer100CowsLastYear: place + 1 }), ''])),
  ], '')
  expect((await figuresOfVisit({ ClientID: 'c', HoldingIDs }))?.MastitisCasesPer100CowsLastYear).toBe(cases)
})
