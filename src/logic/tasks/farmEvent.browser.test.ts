/*
 * Checks the form for farm events, and the planning of a task beside it, against the app's own
 * store, while a stubbed fetch plays the server. Saving puts events, client and tasks into tables,
 * from which the stored JSON is read back; draining the queue then carries waiting events into
 * `sent`. The tests share `client`, `isOnline` and `sent`, so these are set anew before each one,
 * together with the tables.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { FarmEventRecord, TaskRecord } from '@/data/contract/tasks'
import { drain } from '@/data/outbox'
import { read, write } from '@/data/store'
import { _getPermissions } from '@/data/user/permissions'
import { SettingsModel, useSettings } from '@/data/user/settings'
import type { Client } from '@/models/clients/Client'
import { _getClient } from '@/models/clients/store'
import { farmEventQueue } from '@/models/farm/event'
import { openApp } from '../../../test/fixtures/app'
import { useFarmEvent } from './farmEvent'
import { usePlanning } from './planning'

const sent: FarmEventRecord[] = []
let isOnline = false

const dataIn = async <T>(table: string): Promise<T[]> => (await read<{ Data: string }>(`SELECT Data FROM ${table}`)).map(({ Data }) => JSON.parse(Data) as T)
const waiting = () => dataIn<FarmEventRecord>('FarmEvents')

let client: Client

beforeAll(async () => {
  await openApp({ currentPractice: 'P' })
  useSettings(new SettingsModel())
  await _getPermissions()
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, request) => {
    if (!isOnline) throw new TypeError('offline')
    // A Response reads the body whatever its type. `get` undoes one layer of encoding, and
    // decodeURIComponent below a second one, just for SyncAllCompleted, so other requests need not
    // carry a list.
    const list = new URLSearchParams(await new Response(request!.body).text()).get('taskList')
    if (String(address).endsWith('SyncAllCompleted')) sent.push(...(JSON.parse(decodeURIComponent(list!)) as { FarmEvents: FarmEventRecord[] }).FarmEvents)
    return Response.json({ practice: 1, accepted: true, time: '2027-02-01T00:00:00.000Z', Clients: [], DeletedClients: [] })
  })
})

beforeEach(async () => {
  isOnline = false
  sent.length = 0
  const Data = JSON.stringify({ ID: 'FARM', Surname: 'Mill', Phone: '1', Email: '', Holdings: [{ ID: 'H', Name: 'Home' }] })
  // The client belongs to practice P, which openApp has made the current one. Corrections are
  // measured against its phone 1 and its empty email.
  await write([
    ...['Tasks', 'FarmEvents', 'Clients'].map((table) => ({ sql: `DELETE FROM ${table}`, params: [] })),
    { sql: "INSERT INTO Clients (PracticeID, ID, Data, Edited) VALUES ('P', 'FARM', ?, '{}')", params: [Data] },
  ], '')
  client = (await _getClient('FARM'))!
})

test('an event with an alert waits for a signal, goes up once, and brings the client the number that was typed', async () => {
  const { event, problems, save } = useFarmEvent(client, null)
  event.Alert = true
  // A blank counts as nothing typed, so both fields are reported although neither is empty.
  event.ClientPhone = event.Name = ' '
  event.EmailMethod = true
  expect([await save(), problems.value]).toEqual([false, {
    Name: 'Name is Required!',
    ClientPhone: 'Phone number is Required!',
    ClientEmail: 'Email is Required!',
  }])
  expect([await waiting(), client.Phone], 'nothing changes while it is typed').toEqual([[], '1'])

  Object.assign(event, { Name: 'BVD', Type: 2, ClientPhone: '2', ClientEmail: 'mill@', EmailMethod: true })
  expect([await save(), problems.value]).toEqual([false, { ClientEmail: 'Please enter a Valid Email.' }])
  // Without the email method the half-typed address no longer matters: it is neither checked nor
  // taken over, so the client keeps its empty email while the phone goes from 1 to 2.
  event.EmailMethod = false
  expect(await save()).toBe(true)
  expect([await waiting(), await dataIn('Clients')]).toMatchObject([[{ Name: 'BVD', HoldingID: 'H', AlertClient: true }], [{ Phone: '2', Email: '' }]])
  await vi.waitFor(() => expect(client.Events).toEqual([{ Date: event.Start, Type: 'Vaccine', Name: 'BVD' }]))

  isOnline = true
  await drain(farmEventQueue)
  // A second run must not send the event again: `sent` still holds it once.
  await drain(farmEventQueue)
  expect([sent.map(({ ID, ClientPhone }) => [ID, ClientPhone]), await waiting()]).toEqual([[[event.ID, '2']], []])
  expect(sent[0]).not.toHaveProperty('FutureTask')
})

// 10:00 to 11:00 stays an hour long when moved to 12:30 or 08:00. 10:00 to 15:00 moved to 08:00
// keeps its end, since that still lies after the start.
test.each([
  ['later than its end', '10:00', '11:00', '12:30', '13:30'],
  ['earlier, with the usual hour', '10:00', '11:00', '08:00', '09:00'],
  ['earlier, with a length of its own', '10:00', '15:00', '08:00', '15:00'],
])('an event that begins %s ends after it has begun', (_name, start, finish, moved, end) => {
  const at = (time: string) => `2027-03-01T${time}:00.0000000`
  const { event } = useFarmEvent(client, null)
  Object.assign(event, { Start: at(start), Finish: at(finish) })
  event.setStart(at(moved))
  expect(event.Finish).toBe(at(end))
})

test('what comes again every year still does when it begins in a later month', () => {
  const [plan, { event }] = [usePlanning({ mode: 'add', client }), useFarmEvent(client, null)]
  const until = () => [plan.pending, event].map(({ Expiration }) => Expiration.slice(0, 10))
  const begin = (day: string) => [plan, event].forEach((one) => one.setStart(`${day}T10:00:00.0000000`))
  begin('2031-05-01')
  expect(until()).toEqual(['2032-05-01', '2032-05-01'])
  // An end that was set and still lies after the new start is left alone: 1 December 2031 stays,
  // where a year from the new start would be 1 June 2032.
  for (const one of [plan.pending, event]) one.Expiration = '2031-12-01T00:00:00.0000000'
  begin('2031-06-01')
  expect(until()).toEqual(['2031-12-01', '2031-12-01'])
})

test('a task can be the farmer’s event too, and an event somebody’s task', async () => {
  const plan = usePlanning({ mode: 'add', client, start: '2027-03-01T10:00:00.0000000' })
  // From 10:00, a duration of 3 gives the event a Finish of 13:00.
  Object.assign(plan.pending, { Title: 'Vaccinate', DurationValue: 3, FarmEvent: true })
  await plan.save()
  const { event, save } = useFarmEvent(client, null)
  Object.assign(event, { Name: 'Weigh', Description: 'All calves', FutureTask: true, TaskUserID: 'ANN' })
  await save()
  expect((await waiting()).map(({ Name, ClientID, Finish }) => [Name, ClientID, Finish])).toEqual([
    ['Vaccinate', 'FARM', '2027-03-01T13:00:00.0000000'],
    ['Weigh', 'FARM', event.Finish],
  ])
  // Description becomes Notes, TaskUserID becomes UserID, and the client's single holding, which
  // nobody had to pick, becomes the list HoldingIDs.
  expect(await dataIn<TaskRecord>('Tasks')).toMatchObject([{ Title: 'Vaccinate' }, { Title: 'Weigh', Notes: 'All calves', UserID: 'ANN', HoldingIDs: ['H'] }])
})
