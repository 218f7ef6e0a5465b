/*
 * Runs the tables, batches, archives and upload against a real store in the browser, with only the
 * platform and the messages to the user replaced. One database is opened before the tests and
 * shared by them, so rows stay from test to test and each test writes under owners of its own.
 * Tests that reopen or restore the store leave it open for the same server, because those after
 * them go on using it.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import { progress } from '@/core/progress'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { _archiveDB, listArchives, restoreDB, transfer, uploadDatabase } from './archive'
import { openStore, storageWarning } from './opening'
import { describeStatements, inBatch, inBatches } from './store'
import { Absences, Breadcrumbs, DataEntries, Errors, GlobalInfo, Users } from './tables'

const servers = { base: 'https://practice.example/', live: 'https://live.example/' }
const phone = scriptedPlatform()
const told = vi.fn()

beforeAll(async () => {
  usePlatform(phone)
  speaker.toast = told
  expect(await openStore('vet', servers)).toBe('ready')
})

// Without this, the upload test would also count messages that earlier tests caused.
beforeEach(() => told.mockClear())

const idsOf = async (owner: string) => (await DataEntries.load(owner)).map(({ ID }) => ID)

// Writing "a" again replaces its row and gives it a new rowid, so it moves to the front: a, c, b.
test("a table gives an owner's rows, the one written last first, whatever the case of the keys", async () => {
  for (const id of ['a', 'b', 'c', 'a']) await DataEntries.put(['Task1', id, '{}', true])
  await DataEntries.put(['Task2', 'd', '{}', undefined])
  expect(await idsOf('TASK1')).toEqual(['a', 'c', 'b'])
  expect((await DataEntries.find(['A']))?.DateModified).toBe('true')
  expect((await DataEntries.find(['D']))?.DateModified).toBeNull()
  await DataEntries.remove(['C'])
  expect(await idsOf('task1')).toEqual(['a', 'b'])
  await DataEntries.removeOf('TASK1')
  expect(await idsOf('task1')).toEqual([])
  expect(await idsOf('task2')).toEqual(['d'])

  // Absences compares its ID exactly, so removing "X" leaves "x"; the owner is still found in
  // either case.
  await Absences.put(['U', 'x', '{}', ''])
  await Absences.remove(['X'])
  expect(await Absences.load('u')).toHaveLength(1)
})

test('a batch is written as a whole or not at all, and its writer hears of it', async () => {
  const half = inBatch('Saving', (batch) => {
    for (let index = 0; index < 12; index++) Errors.put(['half', `${index}`, '{}', ''], batch)
    // Adding only collects: the missing table shows when the batch is written, and the twelve good
    // rows before it must go too.
    batch.add({ sql: 'INSERT INTO Nowhere VALUES (1)', params: [] })
  })
  await expect(half).rejects.toThrow(/Nowhere/)
  // Here the filling itself throws, so nothing reaches the database at all.
  const thrown = inBatch('Saving', (batch) => {
    Errors.put(['half', 'x', '{}', ''], batch)
    throw new Error('No')
  })
  await expect(thrown).rejects.toThrow('No')
  expect(await Errors.load('half')).toEqual([])
  expect(progress.text.value).toBeNull()

  // Two flows at once keep their statements apart.
  await Promise.all(['one', 'two'].map((owner) => inBatch('', async (batch) => {
    Errors.put([owner, `${owner} 1`, '{}', ''], batch)
    // The pause lets the other flow add its first row in between; a batch shared by both would mix
    // their statements.
    await new Promise((resolve) => setTimeout(resolve, 5))
    Errors.put([owner, `${owner} 2`, '{}', ''], batch)
  })))
  expect([...(await Errors.load('one')), ...(await Errors.load('two'))]).toHaveLength(4)
})

test('long lists are written in pieces that never hold half a record', async () => {
  const sizes: number[] = []
  await inBatches('', Array.from({ length: 12 }, (_, index) => index), (record, batch) => {
    sizes.push(batch.size)
    for (const part of ['a', 'b']) Errors.put(['long', `${record}${part}`, '{}', ''], batch)
  })
  // Sizes are noted before each record adds its two statements. The fifth record brings the batch
  // to 10, which is written, so the sixth starts at 0; the last two records go out after the loop.
  expect(sizes).toEqual([0, 2, 4, 6, 8, 0, 2, 4, 6, 8, 0, 2])
  expect(await Errors.load('long')).toHaveLength(24)
})

test('what support gets to see holds no passwords and no addresses', () => {
  // The values of Users are left out as a whole, while those of Errors are kept and joined by
  // commas.
  const text = describeStatements([Users.insertion(['U', 'Ann', 'ann', 'secret-hash', true]), Errors.insertion(['U', 'E', '{}', ''])])
  expect(text).not.toMatch(/secret-hash|ann/)
  expect(text).toContain('/n U,E,{},')
})

test('a database of another server lets nobody in', async () => {
  expect(await openStore('vet', { ...servers, base: 'https://test.example/' })).toBe('other-environment')
  expect(await openStore('vet', servers)).toBe('ready')
})

test('an archive brings the data back, and a damaged one changes nothing', async () => {
  await Breadcrumbs.put(['kept', '1', '{}', ''])
  await _archiveDB()
  const [archive] = await listArchives()
  expect(archive?.label).toMatch(/^\d\d\/\d\d\/\d\d \d\d:\d\d$/)
  await Breadcrumbs.put(['kept', '2', '{}', ''])

  const path = `Brisvo/Archives/${archive!.name}.db`
  const sound = (await phone.files.read(path))!
  const bytes = new Uint8Array(await sound.arrayBuffer())
  // Overwrites bytes 16384 up to 327680, or to the end of a shorter file, in a copy.
  await phone.files.write(path, new Blob([bytes.slice().fill(0x5a, 8192 * 2, 8192 * 40)]))
  await restoreDB(archive!.name)
  expect(phone.reloads).toBe(0)
  expect(await Breadcrumbs.load('kept')).toHaveLength(2)

  await phone.files.write(path, sound)
  await restoreDB(archive!.name)
  expect(phone.reloads).toBe(1)
  // The restored database has to be opened again before it is read. It holds one row, as the
  // second was written after archiving.
  await openStore('vet', servers)
  expect(await Breadcrumbs.load('kept')).toHaveLength(1)
})

test('an upload succeeds only when the server says so', async () => {
  const questions: string[] = []
  // The question is pushed before the length is read: the first gets 0, any further one 1.
  speaker.ask = async (text) => (questions.push(text), questions.length === 1 ? 0 : 1)
  // This page's own server refuses it.
  await uploadDatabase(null, false)
  expect(questions).toHaveLength(1)
  expect(told.mock.calls.map(([kind]) => kind)).toEqual(['error'])
  expect(transfer.heading).toBe('')
  // The refused upload must leave the database in place, with the server it belongs to.
  expect(await GlobalInfo.find(['BaseUrl'])).not.toBeNull()
})

// On iOS the missing installation counts even where storage would be kept; on Android only the
// refusal to keep it does.
test.each(
  [
    ["an iPhone's browser", 'iOS', false, true, 'not installed'],
    ["an iPhone's home screen", 'iOS', true, true, null],
    ['a browser that keeps the data', 'Android', false, true, null],
    ["one that doesn't", 'Android', false, false, 'refused'],
  ] as const,
)('on %s the user hears whether records are safe', async (_where, system, installed, keeps, expected) => {
  usePlatform(
    scriptedPlatform({
      device: { ...phone.device, platform: system },
      storage: { keep: async () => keeps, installer: () => null, installed: () => installed, free: async () => 1 },
    }),
  )
  expect(await storageWarning()).toBe(expected)
  usePlatform(phone)
})
