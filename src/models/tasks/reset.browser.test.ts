/*
 * Runs resets and restores against a store on a scripted platform that is offline, and checks
 * which records the user is warned about and what survives. Rows go straight into the tables,
 * answers to dialogs are queued on a mock before emptyDevice or restoreCopy runs, and the outcome
 * is read back from the tables. Once the records have been replaced, the store is opened again
 * before it is read. All tests begin with the same visits, e-mail and client; the later two delete
 * them so that nothing is unsent.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import { session } from '@/core/session'
import { openStore } from '@/data/opening'
import { read, storeState, write } from '@/data/store'
import { _archiveDB, listArchives } from '@/data/archive'
import {
  Clients,
  DataEntries,
  Emails,
  Modified_Animals,
  TaskManagers,
  Tasks,
  Users,
  Users_Static,
  UserSettings,
  VetTechs_Templates,
  type Table,
} from '@/data/tables'
import { _getPermissions } from '@/data/user/permissions'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import '../queues'
import { emptyDevice, restoreCopy } from './reset'

const servers = { base: 'https://practice.example/', live: 'https://practice.example/' }
/**
 * Plays the user: it resolves to the position of the chosen button. For restoreCopy 0 is Restore
 * and goes ahead, while in the questions of replaceRecords 0 keeps the records and 1 goes on.
 */
const asked = vi.fn<typeof speaker.ask>()
speaker.ask = asked

/**
 * Insertion takes its values by position, so they follow the table's own columns: one that the row
 * leaves out becomes null, and a missing Data becomes {}. Taking the method off its table loses
 * `this`, hence the call.
 */
const put = (table: unknown, row: Record<string, unknown>) => {
  const { columns, insertion } = table as Table
  return insertion.call(table, columns.map((column) => (column === 'Data' ? JSON.stringify(row.Data ?? {}) : ((row[column] as string | undefined) ?? null))))
}
const visit = (user: string, Title: string, row: object = {}) =>
  put(Tasks, {
    TaskManagerID: user,
    ID: Title.toUpperCase(),
    Complete: 'false',
    Dirty: 'false',
    Data: { Title, ScheduledStartDate: '2027-01-05T09:00:00.0000000' },
    ...row,
  })
const entry = (TaskID: string) => put(DataEntries, { TaskID: TaskID.toUpperCase(), ID: `of ${TaskID}`, Data: { ID: '1' } })

beforeEach(async () => {
  usePlatform(scriptedPlatform({ connectionType: () => 'none' }))
  await openStore('vet', servers)
  await write([Tasks, DataEntries, Emails, Clients, Modified_Animals, Users, UserSettings].map(({ name }) => ({ sql: `DELETE FROM ${name}`, params: [] })), '')
  // Of the four visits only Herd visit may turn up in a question: one has no entry, Accepted has a
  // SyncDate, and the Copies of the last already name its entry 1 as recorded.
  await write([
    ...['Ann', 'Ben'].map((Name) => put(Users, { ID: Name.toUpperCase(), Name })),
    visit('ANN', 'Herd visit'),
    entry('Herd visit'),
    visit('ANN', 'Nothing recorded'),
    visit('ANN', 'Accepted', { Complete: 'true', SyncDate: '2027-01-05' }),
    entry('Accepted'),
    visit('ANN', 'Sent by a reset', { Copies: JSON.stringify({ reset: { recorded: { DataEntries: [{ ID: '1' }], DeliveryNotes: null }, isHeld: true } }) }),
    entry('Sent by a reset'),
    put(Emails, { UserID: 'ANN', ID: 'E', Data: { emails: 'a@farm.example' } }),
    put(Clients, { PracticeID: 'P', ID: 'C', FullName: 'Carol Hill', Dirty: 'true', Data: { UserID: 'farmer' } }),
  ], '')
  asked.mockReset()
})

/**
 * The client's line stands apart because it isn't in every question. With copy 'none' and somebody
 * else's records on the device, replaceRecords lists just the records of other users, which leaves
 * the client out for a colleague but not for a farmer.
 */
const ofAnn = ['Ann', '• Herd visit, 05/01/27', '• a@farm.example']
const client = '• Carol Hill'

/** `asks`: what stands in the questions, line by line. */
test.each(
  [
    { where: 'offline, own records', user: 'ANN', answers: [0], asks: [[...ofAnn, client]], isLeft: true },
    { where: 'offline, own records, read', user: 'ANN', answers: [1], asks: [[...ofAnn, client]], isLeft: false },
    { where: 'offline, a colleague’s records', user: 'BEN', answers: [0], asks: [ofAnn], isLeft: true },
    { where: 'nobody logged in', user: '', answers: [0], asks: [ofAnn], isLeft: true },
    { where: 'nobody logged in, after a copy', user: '', copy: 'sent', answers: [1], asks: [[...ofAnn, client]], isLeft: false },
    { where: 'another server’s data', user: '', copy: 'impossible', answers: [0], asks: [[...ofAnn, client]], isLeft: true },
    { where: 'a farmer, beside another', user: 'BEN', isBrisvo: false, answers: [0], asks: [[...ofAnn, client]], isLeft: true },
    { where: 'records that can’t be read', user: 'ANN', phase: 'failed', answers: [0], asks: [[]], isLeft: true },
  ] as const,
)('$where: a reset names what would be lost, and to whom it belongs', async ({ user, answers, asks, isLeft, ...more }) => {
  const { copy = 'none', isBrisvo = true, phase = 'open' } = more as { copy?: 'sent'; isBrisvo?: boolean; phase?: 'open' }
  Object.assign(session, { currentUser: user, currentPractice: user && 'P', isBrisvo })
  useSettings(new SettingsModel())
  await _getPermissions()
  for (const answer of answers) asked.mockResolvedValueOnce(answer)
  // Set only after settings and permissions have been loaded, and put back to open before the last
  // read, so that just the reset meets the failed phase.
  storeState.phase = phase
  await emptyDevice(copy)
  expect(asked.mock.calls.map(([text]) => text.split('\n').filter((line) => line.startsWith('•') || line === 'Ann'))).toEqual(asks)
  if (!isLeft) await openStore('vet', servers)
  storeState.phase = 'open'
  expect((await read('SELECT 1 FROM Tasks')).length > 0).toBe(isLeft)
})

test('an older copy lets nobody in by a password of then, and gives out no prescription number twice', async () => {
  Object.assign(session, { currentUser: '', currentPractice: '', isBrisvo: true })
  const ann = (Password: string, PrescriptionRev: number) => [
    put(Users, { ID: 'ANN', Name: 'Ann', Password, Active: 'true' }),
    put(TaskManagers, { ID: 'ANN', Data: { PrescriptionRev, PrescriptionPrefix: 'A' } }),
  ]
  await write([...ann('old', 1004), put(Users, { ID: 'BEN', Name: 'Ben', Password: 'old' })], '')
  await _archiveDB()
  // With no visit, entry, e-mail or client left, nothing is unsent, so restoreCopy's own question
  // is the only one. Ben goes too and can come back only from the copy, where his password must
  // not follow him.
  await write([
    ...ann('new', 1009),
    ...[Tasks, DataEntries, Emails, Clients, Users].map(({ name }) => ({ sql: `DELETE FROM ${name} WHERE ID <> 'ANN'`, params: [] })),
  ], '')

  asked.mockResolvedValueOnce(0)
  await restoreCopy((await listArchives())[0]!)
  await openStore('vet', servers)
  expect(await read('SELECT ID, Password, Active FROM Users ORDER BY ID')).toEqual([
    { ID: 'ANN', Password: 'new', Active: 'false' },
    { ID: 'BEN', Password: null, Active: 'false' },
  ])
  // The device's counter stays at 1009. Back at the copy's 1004, the numbers in between could be
  // given out again.
  expect(JSON.parse((await TaskManagers.find(['ANN']))!.Data)).toEqual({ PrescriptionRev: 1009, PrescriptionPrefix: 'A' })
})

test('what nothing sends outlives a reset and an older copy, and once all is sent no copy stays', async () => {
  const library = (Data: object[]) => put(Users_Static, { UserID: 'ANN', ID: '7', Culture: 'en', Data })
  const selection = (ID: string) => put(VetTechs_Templates, { TaskManagerID: 'BEN', ID, Name: ID, Data: { ID } })
  const staying = async () => [
    (await VetTechs_Templates.load('BEN')).map(({ ID }) => ID).sort(),
    (await Users_Static.load('ANN')).map(({ Data }) => (JSON.parse(Data) as { ID: string }[]).map(({ ID }) => ID)),
  ]
  const isThere = async (table: string) => (await read(`SELECT 1 FROM ${table}`)).length > 0
  Object.assign(session, { currentUser: '', currentPractice: '', isBrisvo: true })
  await write([
    library([{ ID: 'listed' }, { ID: 'older', IsOwn: true }]),
    selection('A'),
    put(UserSettings, { ID: 'ANN', Data: { LastGetClientsDate: '2027-01-05', Theme: 'dark' } }),
    put(Users, { ID: 'ANN', Name: 'Ann', Active: 'true' }),
  ], '')
  await _archiveDB()
  // The copy lacks B and own, and the device's library now lacks older. Finding them all after the
  // restore shows that both sides were joined.
  await write([
    ...[Tasks, DataEntries, Emails, Clients].map(({ name }) => ({ sql: `DELETE FROM ${name}`, params: [] })),
    library([{ ID: 'listed' }, { ID: 'own', IsOwn: true }]),
    selection('B'),
  ], '')

  const [archive] = await listArchives()
  asked.mockResolvedValueOnce(0)
  await restoreCopy(archive!)
  await openStore('vet', servers)
  expect([await staying(), await isThere('Clients')]).toEqual([[['A', 'B'], [['listed', 'older', 'own']]], true])
  expect((await Users.find(['ANN']))!.Active).toBe('false')
  expect(JSON.parse((await UserSettings.find(['ANN']))!.Data)).toMatchObject({ LastGetClientsDate: null, Theme: 'dark' })

  // The restore brought back the copy's unsent visits and client. Without them emptyDevice has no
  // question to ask, and only an empty list of unsent records makes it delete the archives.
  await write([Tasks, DataEntries, Emails, Clients].map(({ name }) => ({ sql: `DELETE FROM ${name}`, params: [] })), '')
  await emptyDevice()
  await openStore('vet', servers)
  // Of the library just the items with IsOwn outlive the reset: listed goes, older and own stay.
  expect([await staying(), await isThere('Users'), await listArchives()]).toEqual([[['A', 'B'], [['older', 'own']]], false, []])
})
