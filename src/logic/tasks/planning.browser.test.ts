/*
 * Exercises the planning form and the way into Enter Data against the device's own Tasks table,
 * with fetch made to fail. Expectations compare three places: the form, the open task in
 * `taskModel`, and the rows that were really written. These share module-level state (open task,
 * menu, holdings question, settings), which outlives a test and is therefore reset before each
 * one. Cases that loop inside a single test have to do that reset themselves.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { localText } from '@/core/dates'
import { session } from '@/core/session'
import { read, write } from '@/data/store'
import { _getPermissions } from '@/data/user/permissions'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { Client } from '@/models/clients/Client'
import { taskModel } from '@/models/tasks/current'
import { dataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { refreshOpenTask } from '@/models/tasks/exchange'
import { closeTask, openTask } from '@/models/tasks/open'
import { TaskCompleteInFlightMap } from '@/models/tasks/state'
import { _getTaskModel, addTask, deleteTask, saveTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { openApp } from '../../../test/fixtures/app'
import { attachHoldings } from './dialogs'
import { createDataEntry, navigateToEnterData } from './enterData'
import { taskMenu } from './menu'
import { usePlanning } from './planning'

beforeAll(async () => {
  await openApp({ currentPractice: 'P' })
  useSettings(new SettingsModel())
  await _getPermissions()
  // Comes last, so that only what follows the opening of the app and the permissions has to manage
  // without the network.
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('offline'))
})

beforeEach(async () => {
  await write([{ sql: 'DELETE FROM Tasks', params: [] }], '')
  closeTask()
  attachHoldings.value = null
  taskMenu.open = viewModel.SubAccountRequired = false
})

const holdings = [{ ID: 'A', Name: 'Home' }, { ID: 'B', Name: 'Hill' }] as Client['Holdings']
const accounts = [{ ID: 'D', Name: 'Dairy' }, { ID: 'E', Name: 'Beef' }]
/**
 * `more` is spread last, so a test can replace even the ID.
 */
const farm = (more: Partial<Client> = {}) => new Client({ ID: 'farm', Surname: 'Mill', ...more })
/**
 * Gives the parsed JSON of the rows, not `Task` instances; an open visit without a row doesn't
 * show up here.
 */
const stored = async () => (await read<{ Data: string }>('SELECT Data FROM Tasks')).map(({ Data }) => JSON.parse(Data) as Task)

type Form = ReturnType<typeof usePlanning>
test.each<[string, (form: Form) => void, object]>([
  ['as it is proposed', () => {}, {}],
  ['a client that was cleared', (form) => form.setClient(null), { ClientID: 'ClientIsRequired' }],
  ['no title but a blank', ({ pending }) => (pending.Title = ' '), { Title: 'TitleIsRequired' }],
  ['half an hour as a fraction', ({ pending }) => (pending.DurationValue = 0.5), {}],
  ['a duration that is no number', ({ pending }) => (pending.DurationValue = NaN), { DurationValue: 'DurationIsAWholeNumber' }],
  ['no time, but a due date', (form) => {
    // This copies the start into `OverdueDateTime`, so it has to precede the clearing of the
    // start, which would otherwise leave nothing to copy.
    form.setUnscheduled(true)
    form.pending.ScheduledStartDate = ''
  }, {}],
  ['a client with two sub-accounts, of which none is chosen', (form) => form.setClient(farm({ AnimalReferences: accounts })), {
    SubAccount: 'SubAccountIsRequired',
  }],
  ['a client with one', (form) => form.setClient(farm({ AnimalReferences: accounts.slice(1) })), {}],
])('a new task is judged when it is saved: %s', async (_, change, problems) => {
  // Has to be set before the form is made: `newTask` already picks a client's only sub-account by
  // it.
  viewModel.SubAccountRequired = true
  const form = usePlanning({ mode: 'add', client: farm() })
  change(form)
  // The values may be wrong by now, but nothing is reported before a save is tried.
  expect(form.problems.value).toEqual({})
  const isRight = !Object.keys(problems).length
  // Array elements are evaluated in order, so the problems are read after `save` has judged the
  // form.
  expect([await form.save(), form.problems.value]).toEqual([isRight, problems])
  expect(await stored()).toHaveLength(isRight ? 1 : 0)
})

// 14:05:00 is 40 seconds before the arrival and still accepted, since both lie in the same minute;
// 13:05:00 is an hour too early.
test.each([
  ['13:05:00', false],
  ['14:05:00', true],
])('a visit that began at 14:05:40 ends at %s: %s', async (end, isRight) => {
  const task = Object.assign(new Task(), { ActualStartDate: '2027-01-05T14:05:40.0000000' })
  await addTask(task)
  const form = usePlanning({ mode: 'edit', task, advanced: true })
  form.pending.ActualFinishDate = `2027-01-05T${end}.0000000`
  expect([await form.save(), form.problems.value.ActualFinishDate]).toEqual([isRight, isRight ? undefined : 'DepartureDateCannotBeBeforeArrivalDate'])
  // A refused save must leave the task as it was, here with an empty departure.
  expect((await _getTaskModel(task.ID))!.ActualFinishDate).toBe(isRight ? form.pending.ActualFinishDate : '')
})

test('what is cancelled changes nothing, and a save takes nothing back that has come meanwhile', async () => {
  const task = new Task()
  await addTask(task)
  const cancelled = usePlanning({ mode: 'edit', task, advanced: false })
  cancelled.pending.Title = 'Scan'
  cancelled.draft.cancel()
  expect([task.Title, cancelled.pending.Title]).toEqual(['Data Entry', 'Data Entry'])

  const form = usePlanning({ mode: 'edit', task, advanced: false })
  form.pending.Title = 'Scan'
  // Changed on the task itself while the form is open. `save` hands over only the draft's changes,
  // so the title is written and these notes stay.
  task.Notes = 'ring first'
  await form.save()
  expect(task).toMatchObject({ Title: 'Scan', Notes: 'ring first' })
})

/**
 * Records one entry on the open task, which must exist. Each call makes a new entry, so two calls
 * count as two records despite the equal ID.
 */
const score = () => changeEntries(taskModel.value!, [{ after: dataEntry(0, { UID: '', ID: '12', toPayload: () => '{}' }) }])

test('who looks into Enter Data and goes leaves no visit behind, also when news of others come meanwhile', async () => {
  const client = farm()
  await navigateToEnterData(client)
  const begun = taskModel.value!
  // A visit without a row must survive this refresh; the identity check below would fail if it
  // were dropped or replaced by a copy.
  await refreshOpenTask()
  await navigateToEnterData(client)
  expect([taskModel.value === begun, await stored()]).toEqual([true, []])
  await deleteTask(begun)
  expect([taskModel.value, viewModel.DeletedTasks]).toEqual([null, []])
})

test('two taps on Enter Data begin one visit, which is stored with its first record and goes on until the practice is about to have it', async () => {
  const client = farm()
  // Both calls start before either has finished, so the second can't rely on a visit that the
  // first has completed setting up.
  await Promise.all([navigateToEnterData(client), navigateToEnterData(client)])
  expect(taskMenu).toEqual({ open: true, page: 'Enter Data' })
  // Three writes compete to store the visit for the first time. Exactly one row may result,
  // holding the notes and both entries.
  await Promise.all([score(), score(), saveTask(taskModel.value!, { Notes: 'ring first' })])
  expect(await stored()).toMatchObject([{ ClientID: 'farm', Title: 'Data Entry', Notes: 'ring first' }])
  const first = taskModel.value!.getID()
  expect((await _getTaskModel(first))!.DataEntries).toHaveLength(2)

  closeTask()
  // The visit was closed, so it has to be found again by its client, whose ID matches regardless
  // of upper or lower case.
  await navigateToEnterData(farm({ ID: 'FARM' }))
  expect(taskModel.value!.getID()).toBe(first)

  // Once its completion is marked as under way, the visit takes no more records and the next call
  // begins another.
  TaskCompleteInFlightMap.set(first, localText())
  await navigateToEnterData(client)
  expect(taskModel.value!.getID()).not.toBe(first)
})

test('a client with several holdings is asked first, unless an animal was chosen; the visit names those that were picked', async () => {
  const client = farm({ Holdings: holdings })
  await navigateToEnterData(client)
  expect([attachHoldings.value, await stored()]).toEqual([client, []])
  // With Home (A) deselected only Hill (B) is left, which gives both the single holding ID and the
  // suffix of the name.
  client.Holdings[0]!.IsSelected = false
  await createDataEntry(client)
  expect(taskModel.value).toMatchObject({ ClientName: `${client.FullName} - Hill`, HoldingIDs: ['B'] })

  attachHoldings.value = null
  // `false` leaves out the question, so both holdings are taken. Home counts again, though it was
  // deselected on the other client built from the same array.
  await navigateToEnterData(farm({ ID: 'other', Holdings: holdings }), false)
  expect(attachHoldings.value).toBeNull()
  expect(taskModel.value).toMatchObject({ ClientID: 'other', HoldingIDs: ['A', 'B'] })
})

test('new records go on in the visit that is meant now, and an event that was only looked at keeps its day', async () => {
  // It is 00:40 on 6 January, so work from last night carries yesterday's date: the calving begun
  // at 23:20 is only 80 minutes old. Only `Date` is faked; real timers keep running for the
  // asynchronous store.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 0, 6, 0, 40) })
  const at = (day: number, time: string) => `2027-01-0${day}T${time}:00.0000000`
  // Both errands have the same start today, so only the due date can tell them apart: the 8th
  // leads to a new visit, the 6th to the errand.
  const errand = (OverdueDateTime: string) => ({ Unscheduled: true, ScheduledStartDate: at(6, '00:10'), OverdueDateTime })
  const morning = { Title: 'morning', ScheduledStartDate: at(6, '09:00') }
  // An empty `opened` means that no task is open beforehand. `meant` is the title of the task that
  // must be open at the end; "Data Entry" is the title of a newly begun one.
  const cases: [what: string, isBrisvo: boolean, planned: Partial<Task>[], opened: string, meant: string][] = [
    ['an errand for another day', true, [{ Title: 'errand', ...errand(at(8, '09:00')) }], '', 'Data Entry'],
    ['one for today', true, [{ Title: 'errand', ...errand(at(6, '09:00')) }], '', 'errand'],
    [
      'the vet is there since last night',
      true,
      [morning, { Title: 'calving', ScheduledStartDate: at(5, '23:00'), ActualStartDate: at(5, '23:20') }],
      '',
      'calving',
    ],
    ['a visit that is written up later', true, [morning, { Title: 'late', ScheduledStartDate: at(4, '09:00') }], 'late', 'late'],
    ['tomorrow’s event', false, [{ Title: 'tomorrow', ScheduledStartDate: at(7, '09:00') }], 'tomorrow', 'Data Entry'],
    ['yesterday’s', false, [morning, { Title: 'yesterday', ScheduledStartDate: at(5, '09:00') }], 'yesterday', 'morning'],
  ]
  for (const [what, isBrisvo, planned, opened, meant] of cases) {
    session.isBrisvo = isBrisvo
    // `beforeEach` doesn't run between these cases, so an open task or row of the previous one
    // would otherwise be found again.
    closeTask()
    await write([{ sql: 'DELETE FROM Tasks', params: [] }], '')
    const client = farm()
    const tasks = planned.map((fields) => Object.assign(new Task(), { ClientID: client.ID, ...fields }))
    for (const task of tasks) await addTask(task)
    if (opened) await openTask(tasks.find(({ Title }) => Title === opened)!.getID())
    await navigateToEnterData(client)
    // `what` stands on both sides only so that a failure names its case.
    expect([what, taskModel.value!.Title]).toEqual([what, meant])
  }
  // `beforeEach` resets neither the session nor the clock.
  session.isBrisvo = true
  vi.useRealTimers()
})
