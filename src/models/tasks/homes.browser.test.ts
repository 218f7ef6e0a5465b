import { beforeAll, expect, test } from 'vitest'
import { session } from '@/core/session'
import { openStore } from '@/data/opening'
import { Udder_Data } from '@/data/tables'
import { tasksBetween } from '@/data/tasks'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { dataEntry, payloadOf } from './DataEntry'
import { changeEntries } from './entries'
import { registerHome } from './homes'
import { _getTaskModel, addTask } from './store'
import { Task } from './Task'

const milking = 901
/** Counts as protocols' steps do there: not at all. */
const step = 8

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await openStore('vet', () => {}, { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentPractice: 'P', currentUser: 'VET', isBrisvo: true })
  registerHome(milking, {
    table: Udder_Data,
    owner: (task) => task.getID(),
    count: ({ Row }) => (Row === step ? null : '_Udder'),
    animal: (payload) => ({ UID: (payload as { Cow: string }).Cow, ID: 'UK 1' }),
  })
})

test('records with a table of their own are saved, corrected, deleted and found again like all others', async () => {
  const task = new Task()
  await addTask(task)
  const record = (litres: number, Row: number) => ({ UID: 'A1', ID: 'UK 1', Row, toPayload: () => JSON.stringify({ Cow: 'A1', litres }) })
  const [first, second, hidden] = [dataEntry(milking, record(20, 1)), dataEntry(milking, record(30, 2)), dataEntry(milking, record(0, step))]
  await changeEntries(task, [{ after: first }, { after: second }, { after: hidden }, { after: dataEntry(0, record(1, 0)) }])
  await changeEntries(task, [{ before: first, after: dataEntry(milking, record(25, 1), first.ID) }, { before: second }])

  const again = (await _getTaskModel(task.getID()))!
  for (const one of [task, again]) {
    expect(
      one.DataEntries.filter(({ DataEntryType }) => DataEntryType === milking).map((
        entry,
      ) => [entry.UID, entry.Name, entry.Known, entry.Row, payloadOf<{ litres: number }>(entry).litres]),
    ).toEqual([['A1', 'UK 1', true, 1, 25], ['A1', 'UK 1', true, step, 0]])
    expect([one.counts._Udder, one.counts._DataEntries]).toEqual([1, 1])
  }
  const line = (await tasksBetween('2000', '3000')).find(({ key }) => key === task.getID())
  expect([line!.counts._Udder, line!.counts._DataEntries]).toEqual([1, 1])
})

test('a visit with such records alone knows when the last one was made, and so is none that was forgotten', async () => {
  const task = new Task()
  await addTask(task)
  await changeEntries(task, [{ after: dataEntry(milking, { UID: 'A1', ID: 'UK 1', toPayload: () => '{"Cow":"A1"}' }) }])
  const line = (await tasksBetween('2000', '3000')).find(({ key }) => key === task.getID())
  expect(line!.lastRecorded).toBeTruthy()
})
