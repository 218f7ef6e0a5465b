/*
 * Plays a herd's way through a store on a scripted platform: a made-up answer is merged into the
 * tables, read into the shared lookup, corrected and saved again. Before each test the tables of
 * animals and groups are emptied and the client's row is written afresh. The lookup, the session's
 * user, the recorded animals and the current client are module state that outlives a test, so a
 * test that changes one of the last three puts it back. Answers carry IDs in small letters and the
 * tables return them in capitals; the tests ask with either.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { dayjs, utcText } from '@/core/dates'
import { session } from '@/core/session'
import type { AnimalRecord, AnimalsPayload, HoldingEntry } from '@/data/contract/animals'
import type { GroupRecord } from '@/data/contract/groups'
import { editsOf } from '@/data/fields'
import { openStore } from '@/data/opening'
import { fetchKind } from '@/data/exchange'
import { allRows, waitingRows } from '@/data/outbox'
import { read, work, write } from '@/data/store'
import { Animals, Clients, GlobalInfo, Management_Groups, Modified_Animals, Sync_Management_Groups, type Row } from '@/data/tables'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { animalsMark } from '@/data/worker/animals'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { todaysAnimals } from './animalExchange'
import { _getAnimal, animalsLookup } from './animals'
import {
  _getAnimalFromDB,
  expectAnimals,
  findTagElsewhere,
  getAnimalsLastModifiedDate,
  loadLookup,
  lookupLoaded,
  lookupState,
  readOtherFarms,
  refreshLookup,
} from './animalStore'
import { Client } from './Client'
import { Client_Animal } from './Client_Animal'
import { clientOfTask, currentClient } from './current'
import { loadGroups } from './groups'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  // The same user whom merge passes on. Waiting rows are counted for the current user, so a test
  // that switches to 'OTHER' has to switch back before it ends.
  session.currentUser = 'VET'
  await openStore('vet', { base: 'https://practice.example/', live: 'https://live.example/' })
})

beforeEach(async () => {
  // Clients isn't among the emptied tables: the row written below replaces the one that the test
  // before has left.
  await write(
    [Animals, Modified_Animals, Management_Groups, Sync_Management_Groups, GlobalInfo].map(({ name }) => ({ sql: `DELETE FROM ${name}`, params: [] })),
  )
  // No herd below has 9 animals, so a 2 or a 0 read later must come from a merge. The number
  // stands in the JSON and in a column of its own, and a merge has to change both.
  const client = { ID: 'c1', Surname: 'Edited here', Animals: 9, Holdings: [] }
  await write([{
    sql: "INSERT OR REPLACE INTO Clients (PracticeID, ID, Data, Animals, Dirty) VALUES ('P', 'C1', ?, 9, 'true')",
    params: [JSON.stringify(client)],
  }])
})

/**
 * The ID also makes the numbers: 'a' gets the management ID 'a', the official ID 'UK a' and the
 * tag '826a'. IDs must therefore differ within a test, unless the same animal is meant.
 */
const animal = (ID: string, fields: Partial<AnimalRecord> = {}) =>
  ({
    ID,
    HoldingID: 'h',
    ManagementID: ID,
    AnimalID: `UK ${ID}`,
    Status: 'Live',
    RFID: `826${ID}`,
    DateModified: '2027-01-02T00:00:00.0000000',
    ...fields,
  }) as AnimalRecord
/**
 * What an answer says of one holding. A second farm needs an entry of its own, with its HoldingID
 * repeated in the animals, because the lookup filters by the animal's own column.
 */
const entry = (animals: AnimalRecord[], fields: Partial<HoldingEntry> = {}): HoldingEntry => ({
  ClientID: 'c1',
  HoldingID: 'h',
  Animals: animals,
  Summary: null,
  Groups: [],
  ...fields,
})

/**
 * Counts on across the tests, so that no two merges share a SaveDate. refreshLookup picks its rows
 * by that mark and would otherwise read those of an earlier merge too.
 */
let downloads = 0
/**
 * Hands the answer over as the bytes of its JSON. With full, a live animal that the answer lacks
 * is removed unless a correction waits; without it, absence means nothing. The returned saveDate
 * is what refreshLookup asks for.
 */
async function merge(payload: Partial<AnimalsPayload>, full = false) {
  const answer = { practice: 1, time: '2027-01-02T00:00:00.000Z', AnimalsList: [], HistoricList: [], PreviousHistoricAnimals: [], Culture: 'en', ...payload }
  const saveDate = `download ${++downloads}`
  const merged = await work('mergeAnimals', new TextEncoder().encode(JSON.stringify(answer)).buffer, {
    clients: ['C1'],
    full,
    user: 'VET',
    saveDate,
    now: 'now',
  })
  return { ...merged, saveDate }
}

/**
 * One text per row, such as 'A new 0': ID, management ID, and 1 for a historic animal or 0 for a
 * live one.
 */
const stored = async () =>
  (await read<{ line: string }>("SELECT ID || ' ' || ManagementID || ' ' || Historic AS line FROM Animals ORDER BY ID")).map(({ line }) => line)

test('a full download removes what it lacks, but neither historic animals nor corrections that wait', async () => {
  await merge({ AnimalsList: [entry([animal('a'), animal('b'), animal('c')])], HistoricList: [entry([animal('old', { Status: 'Sold' })])] })
  const edited = new Client_Animal(await _getAnimalFromDB('C'))
  edited.pending.ManagementID = 'mine'
  await edited.Save()
  // The practice has the older copy of c, and no longer knows b.
  const { counts } = await merge({ AnimalsList: [entry([animal('a', { ManagementID: 'new' }), animal('c', { Colour: 'theirs', Status: 'Sold' })])] }, true)
  // B is gone, as the full answer lacks it. OLD is missing there as well but is historic. C keeps
  // the management ID that waits to be sent, and counts as live although its Status is 'Sold': the
  // list in which it came decides.
  expect(await stored()).toEqual(['A new 0', 'C mine 0', 'OLD old 1'])
  expect(counts).toEqual([{ ClientID: 'C1', Animals: 2 }])
  // Field by field: the corrected management ID is the device's, while colour and status, which
  // nobody touched here, come from the practice.
  expect(await _getAnimalFromDB('C')).toMatchObject({ ManagementID: 'mine', Colour: 'theirs', Status: 'Sold' })
  // The number alone is changed in the client's row: the rest may have been edited meanwhile.
  expect(JSON.parse((await Clients.find(['c1']))!.Data)).toEqual({ ID: 'c1', Surname: 'Edited here', Animals: 2, Holdings: [], LastGetAnimals: 'now' })

  // An empty full answer clears the herd down to what is protected: C by its waiting correction,
  // OLD by being historic.
  await merge({}, true)
  expect(await stored()).toEqual(['C mine 0', 'OLD old 1'])
})

test('a sold animal leaves the herd, the last one too', async () => {
  await merge({ AnimalsList: [entry([animal('a'), animal('b')])] })
  await loadLookup('C1')
  // Both are named as having left, but a record comes for a alone. Its row turns historic, while
  // b, of which nothing more is known, loses its row.
  const sold = await merge({ HistoricList: [entry([animal('a', { Status: 'Sold' })])], PreviousHistoricAnimals: [{ ID: 'a' }, { ID: 'b' }] })
  expect(await stored()).toEqual(['A a 1'])
  expect(sold.counts).toEqual([{ ClientID: 'C1', Animals: 0 }])
  // The merge wrote no live row, so this reads no records and empties the lookup solely by finding
  // that none of its animals is live any more.
  await refreshLookup(sold.saveDate)
  expect(animalsLookup.value).toEqual([])
  expect((await Clients.find(['c1']))!.Animals).toBe(0)
})

test('a visit to one farm knows whom it has recorded of another one or has seen sold, and counts neither', async () => {
  const herd = () => animalsLookup.value.map(({ ID }) => ID).sort()
  // The blanks in the tags matter: '826 0 0001' has to be found by its digits 82600001.
  const elsewhere = ['x', 'y'].map((id, index) => animal(id, { HoldingID: 'other', RFID: `826 0 000${index}` }))
  await merge({ AnimalsList: [entry([animal('a'), animal('b')]), entry(elsewhere, { HoldingID: 'other' })] })
  clientOfTask.recorded = () => ['X', 'A']
  await loadLookup('C1', ['H'])
  // X is recorded and lives on the other farm, so it is found by its ID without joining the herd.
  // A is recorded too but is already in the herd. Y is neither, hence null.
  expect([herd(), _getAnimal('x')?.ManagementID, _getAnimal('y')]).toEqual([['a', 'b'], 'x', null])
  expect((await readOtherFarms()).map(({ ID }) => ID)).toEqual(['X', 'Y'])
  expect([(await findTagElsewhere('LA 82600001'))?.ID, await findTagElsewhere('82600002')]).toEqual(['y', null])

  const sold = await merge({ HistoricList: [entry([animal('a', { Status: 'Sold' })])], PreviousHistoricAnimals: [{ ID: 'a' }] })
  await refreshLookup(sold.saveDate)
  // A has left the herd, yet the visit has recorded it. The refresh therefore reads its historic
  // row and keeps it beside the lookup, where its new status shows.
  expect([herd(), _getAnimal('a')?.Status, _getAnimal('x')?.ManagementID]).toEqual([['b'], 'Sold', 'x'])
  clientOfTask.recorded = () => []
})

test('a herd counts as empty only once neither the device nor the practice can have more of it', async () => {
  const loading = loadLookup('c1')
  expect(lookupState.value).toBe('loading')
  let arrive = () => {}
  // The promise runs its function at once, so arrive is already the real resolver when this line
  // ends.
  expectAnimals('c1', new Promise<void>((done) => (arrive = done)))
  await loading
  // The device has been read and had nothing, but the download is still expected; 'empty' would be
  // premature.
  expect(lookupState.value).toBe('loading')
  arrive()
  await lookupLoaded()
  expect(lookupState.value).toBe('empty')

  // What is still on its way for one client holds up nobody who waits for another.
  expectAnimals('c1', new Promise(() => {}))
  await merge({ AnimalsList: [entry([animal('a')], { ClientID: 'c2' })] })
  // Not awaited, so that lookupLoaded does the waiting. Opening c2 drops what was expected for c1;
  // otherwise the promise above, which never settles, would block this test for good.
  void loadLookup('c2')
  await lookupLoaded()
  expect([lookupState.value, animalsLookup.value.length]).toEqual(['ready', 1])
})

test('a correction keeps the electronic tag, waits once, and shows in the lookup', async () => {
  await merge({ AnimalsList: [entry([animal('a')])] })
  await loadLookup('c1')
  for (const ManagementID of ['7', '8']) {
    const edited = new Client_Animal(await _getAnimalFromDB('a'))
    edited.pending.ManagementID = ManagementID
    // News that comes while the form is open is not undone by its save.
    await write([{ sql: "UPDATE Animals SET Data = json_set(Data, '$.Colour', ?)", params: [`news ${ManagementID}`] }])
    await edited.Save()
  }
  const [mine] = await Modified_Animals.load('vet')
  // A second vet on the same phone.
  session.currentUser = 'OTHER'
  const edited = new Client_Animal(await _getAnimalFromDB('a'))
  edited.pending.Sex = 'Female'
  await edited.Save()
  session.currentUser = 'VET'
  const queue = await read<Row<typeof Modified_Animals.columns>>('SELECT * FROM Modified_Animals')
  // Three saves by two users leave one row, since they concern the same animal.
  expect(queue).toHaveLength(1)
  // The second user's field joins those already noted, and none of the first user's is lost.
  expect(JSON.parse(String(queue[0]!.Edited))).toEqual({ ...(JSON.parse(String(mine!.Edited)) as object), Sex: expect.any(String) as string })
  expect(JSON.parse(queue[0]!.Data)).toMatchObject({ ManagementID: '8', RFID: '826a', Colour: 'news 8', Sex: 'Female' })
  expect(await _getAnimalFromDB('A')).toEqual(JSON.parse(queue[0]!.Data))
  // The lookup follows a save without a refresh: management ID 8 gives the short tag '0008'.
  expect(_getAnimal('A')).toMatchObject({ MGT: '0008', Name: '8 (UK a)' })
})

test('management groups follow the practice unless they were changed here', async () => {
  // A group's Criteria is JSON inside the answer's JSON and needs its own stringify.
  const group = (id: string, name: string, Historic = false) => ({
    Criteria: JSON.stringify({ id, name, UserID: 'farmer', DateModified: 'd', Historic } as GroupRecord),
  })
  await Management_Groups.put(['FARMER', 'G1', '{"name":"old"}', '', null])
  await Management_Groups.put(['FARMER', 'G2', '{"name":"mine"}', '', null])
  await Sync_Management_Groups.put(['VET', 'G2', '{"name":"mine"}', '', editsOf(['name'])])
  // G1 is historic and goes, G2 has a waiting change of its name and stays 'mine', G3 is added.
  await merge({ AnimalsList: [entry([], { Groups: [group('g1', '', true), group('g2', 'theirs'), group('g3', 'new')] })] })
  expect((await Management_Groups.load('farmer')).map(({ ID, Data }) => [ID, (JSON.parse(Data) as { name: string }).name])).toEqual([
    ['G2', 'mine'],
    ['G3', 'new'],
  ])
  // For whom they are gone, a colleague may still keep one to themselves.
  await write(
    ['{"name":"private"}', '{"name":"once visible","Visible":true}'].map((data, index) =>
      Management_Groups.insertion(['FARMER', `G${index + 4}`, data, '', 'COLLEAGUE'])
    ),
  )
  await merge({ AnimalsList: [entry([], { Groups: [group('g4', '', true), group('g5', '', true)] })] })
  // G4 and G5 both carry a colleague's name, but G5 is marked visible and goes with the practice's
  // news. G2 and G3 stay although this answer doesn't mention them.
  expect((await Management_Groups.load('farmer')).map(({ ID }) => ID).sort()).toEqual(['G2', 'G3', 'G4'])
  // They belong to the farmer, and the vet's device sends them.
  session.currentUser = 'OTHER'
  expect([await waitingRows(Sync_Management_Groups).count(), (await waitingRows(Sync_Management_Groups, allRows, 9).next([])).map(({ ID }) => ID)]).toEqual([
    0,
    ['G2'],
  ])
  session.currentUser = 'VET'
})

// The newest, G5, is written between the older two, so neither the first nor the last written wins
// by chance. G7 and G8 differ in the case of their name alone and both stay: the name is compared
// exactly.
test('of each routine group only the newest stays on the device', async () => {
  const name = 'Routine Lameness Animal Selector'
  const groups = {
    G4: ['2027-01-01', name],
    G5: ['2027-01-03', name],
    G6: ['2027-01-02', name],
    G7: ['2027-01-01', name.toLowerCase()],
    G8: ['2027-01-02', name.toLowerCase()],
  }
  for (const [id, [DateModified, text]] of Object.entries(groups))
    await Management_Groups.put(['ROUTINE', id, JSON.stringify({ id, name: text, DateModified, Historic: false }), DateModified!, null])
  // loadGroups takes no argument and finds the farmer through the current client, so this has to
  // be set first.
  currentClient.value = Object.assign(new Client(), { UserID: 'routine' })
  await loadGroups()
  expect((await Management_Groups.load('routine')).map(({ ID }) => ID).sort()).toEqual(['G5', 'G7', 'G8'])
  currentClient.value = null
})

test('an answer of somebody else changes nothing, and a marked row has the herd fetched anew', async () => {
  await merge({ AnimalsList: [entry([animal('a')])] })
  expect(await GlobalInfo.find([animalsMark('c1', 'en')])).toMatchObject({ Value: '2027-01-02T00:00:00.000Z' })
  // Asked for in full and without animals, this answer would remove A if it were let through.
  await expect(merge({ practice: 0 } as Partial<AnimalsPayload>, true)).rejects.toThrow()
  expect(await stored()).toEqual(['A a 0'])
  expect(await getAnimalsLastModifiedDate('c1')).toBe('2027-01-02T00:00:00.0000000')
  await write([{ sql: "UPDATE Animals SET DateModified = '2010-01-01T00:00:00.0000000'", params: [] }])
  // The stamped day means that no date can be relied on, so null asks for the whole herd.
  expect(await getAnimalsLastModifiedDate('c1')).toBeNull()
})

test('a clock that is behind the practice’s has no whole herds fetched after each log-in', async () => {
  // Seen from the device, the last fetch lies three hours ahead. The fetch may move this date but
  // must not empty it.
  const settings = useSettings(new SettingsModel({ LastGetAnimalsDate: utcText(dayjs().add(3, 'hour')) }))
  await fetchKind(todaysAnimals)
  expect(settings.LastGetAnimalsDate).toBeTruthy()
})
