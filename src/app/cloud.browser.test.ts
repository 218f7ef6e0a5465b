/*
 * Sends a farm's events to a simulated cloud and checks which of them become complete, in the
 * store and in what was sent. The store is opened once for the file, while fetch and the toasts
 * are replaced by functions that fill two shared arrays. Each test creates events through the
 * models, runs the action or loads the user's data, and then reads the events again by their IDs.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { dayjs, localText, utcText } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import { session } from '@/core/session'
import { userType } from '@/data/contract/login'
import type { TaskRecord } from '@/data/contract/tasks'
import { loadUserData } from '@/data/exchange'
import { openStore } from '@/data/opening'
import { inBatch, write } from '@/data/store'
import { _getPermissions } from '@/data/user/permissions'
import { settings, SettingsModel, useSettings } from '@/data/user/settings'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { medicineQueue } from '@/models/farm/cupboard'
import { Medicine } from '@/models/farm/medicine'
import { filing } from '@/models/farm/shelf'
import { viewModel } from '@/models/user/TaskManager'
import { cloudActions } from './cloud'
import '@/models/tasks/completion'
import { taskModel } from '@/models/tasks/current'
import { dataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'

const sent: TaskRecord[] = []
const toasts: string[] = []

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  speaker.toast = (_kind, text) => void toasts.push(text)
  await openStore('farm', { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentPractice: 'P', currentUser: 'FARMER', isBrisvo: false })
  useSettings(new SettingsModel())
  await _getPermissions()
  // One reply serves every address: accepted, with nothing new for the farm. The task list is
  // encoded once more inside the form, hence the second decoding; a body without one gives null,
  // which is read only for SyncAllCompleted.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, request) => {
    const body = new URLSearchParams(await new Response(request!.body).text())
    const list = JSON.parse(decodeURIComponent(body.get('taskList') ?? 'null')) as { Tasks: TaskRecord[] } | null
    if (String(address).endsWith('SyncAllCompleted')) sent.push(...list!.Tasks)
    return Response.json({ practice: 1, accepted: true, time: utcText(), Tasks: [], DeletedTasks: [], ReassignedTasks: [] })
  })
})

// The store outlives each test, so its events and records are deleted here. The arrays are emptied
// in place because the replaced functions hold on to them, and the user type and AutoSync return
// to what the last test changes.
beforeEach(async () => {
  await write(['Tasks', 'DataEntries'].map((table) => ({ sql: `DELETE FROM ${table}`, params: [] })), '')
  sent.length = toasts.length = 0
  viewModel.UserType = userType.Farmer
  settings.AutoSync = true
})

/**
 * A change with only an "after" adds a record.
 */
const record = (ID: string) => ({ after: dataEntry(0, { UID: '', ID, toPayload: () => '{}' }) })

/**
 * Hours count from now, so -25 starts the event yesterday or earlier and 24 puts it a day ahead.
 * With 33 records their IDs run from "0" to "32".
 */
async function event(Title: string, hours: number, records = 0): Promise<Task> {
  const task = Object.assign(new Task(), { Title, ScheduledStartDate: localText(dayjs().add(hours, 'hour')) })
  await addTask(task)
  await changeEntries(task, Array.from({ length: records }, (_, index) => record(String(index))))
  return task
}

const sendEvents = () => cloudActions().find(({ label }) => label === 'SynchroniseEvents')!.go()
/**
 * Looks at the stored events, not at the objects in hand, and answers in the order given.
 */
const isComplete = async (tasks: Task[]) => Promise.all(tasks.map(async (task) => (await _getTaskModel(task.getID()))!.Complete))

test('sending completes the events that hold records, and no others', async () => {
  // Only the first qualifies: the second has no records, and the third has one but starts
  // tomorrow.
  const events = [await event('Scoring', 0, 33), await event('Vaccination', 0), await event('Notes for the next one', 24, 1)]
  await sendEvents()
  expect(sent.map(({ Title, DataEntries, DateTimeComplete }) => [Title, (DataEntries as unknown[]).length, dayjs().diff(DateTimeComplete, 'minute')])).toEqual([
    ['Scoring', 33, 0],
  ])
  expect(await isComplete(events)).toEqual([true, false, false])
  // With nothing left to send, the count stays at 1 and the toast says so.
  await sendEvents()
  expect([sent.length, toasts.at(-1)]).toEqual([1, 'AlreadySynchronised'])
  // The farm's stores go along.
  await inBatch('', (batch) => void batch.add(filing('Medicines', new Medicine({ ID: 'M', Name: 'Abc' }))))
  await sendEvents()
  expect([await medicineQueue.count!(), toasts.at(-1)]).toEqual([0, 'SynchroniseEvents: Done'])
})

test.each([
  ['has arrived', true],
  ['waits for a signal', false],
])('what a form records after its event was sent begins a new one, whether the event %s', async (_name, isOnline) => {
  const open = (taskModel.value = await event('Scoring', 0, 2))
  const before = open.getID()
  // The next two requests fail and later ones get the usual reply. The event must be complete on
  // the device all the same.
  if (!isOnline) vi.mocked(fetch).mockRejectedValueOnce(new TypeError('offline')).mockRejectedValueOnce(new TypeError('offline'))
  await sendEvents()
  expect(open.Complete).toBe(true)
  // The open task moves on to a new event under a new ID, which is why the old ID was kept above:
  // the sent event still has its 2 records, and the new one has just the later one.
  await changeEntries(open, [record('later')])
  const stored = await Promise.all([before, open.getID()].map(_getTaskModel))
  expect(stored.map((task) => [task!.Title, task!.Complete, task!.DataEntries.length])).toEqual([['Scoring', true, 2], ['Scoring', false, 1]])
  taskModel.value = null
})

test.each([
  ['a farmer’s', userType.Farmer, true, true],
  ['a farmer’s who completes them by hand', userType.Farmer, false, false],
  ['those of a vet in the farm edition', userType.Vet, true, false],
])('past events complete themselves: %s', async (_name, UserType, AutoSync, completes) => {
  // The two events lie on either side of a day: 25 hours after its start an event completes
  // itself, after 23 it doesn't yet. Loading the user's data sets this off, without the send
  // action.
  const events = [await event('Overdue', -25), await event('Yesterday evening', -23)]
  viewModel.UserType = UserType
  settings.AutoSync = AutoSync
  await loadUserData()
  expect(await isComplete(events)).toEqual([completes, false])
})
