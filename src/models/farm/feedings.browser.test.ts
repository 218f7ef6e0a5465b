/*
 * Plans, ends and deletes feedings against the app's store and checks that stock and schedule
 * follow. Before each test the tables are emptied, and 100 kg of feed and 50 of a medicine arrive
 * through the merge that also takes in the practice's lists. Later merges play the part of another
 * phone.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { dayjs, localText, utcText } from '@/core/dates'
import { farmLists, type FarmList } from '@/data/farmLists'
import { read, work, write } from '@/data/store'
import type { FarmRecord, FeedingRecord, FeedRecord, MedicineRecord } from '@/data/contract/farm'
import { useSettings, SettingsModel } from '@/data/user/settings'
import { openApp } from '../../../test/fixtures/app'
import { loadCupboard, medicines } from './cupboard'
import { Feed } from './feed'
import { Feeding } from './feeding'
import { deleteFeeding, endFeeding, findFeeding, planFeeding } from './feedings'
import { feeds, loadFeedStore } from './feedStore'
import { Medicine } from './medicine'
import { loadSchedule, schedule } from './schedule'

const plain = <T>(record: T): T => JSON.parse(JSON.stringify(record)) as T
const blanks = () => plain({ Feeds: new Feed(), Medicines: new Medicine(), FeedingSchedule: new Feeding() })
/**
 * `Moves` is undefined, so JSON drops it and the record arrives with its quantities alone.
 * `fields` come last and win.
 */
const stock = <T extends FarmRecord>(record: T, fields: object): T => ({
  ...plain(record),
  Unit: 'kg',
  DateModified: '2027-01-01T09:00:00.000Z',
  Moves: undefined,
  ...fields,
})

/** What the practice sends. */
async function receive(lists: Partial<Record<FarmList, object[]>>): Promise<void> {
  const bytes = (records: object[]) => new TextEncoder().encode(JSON.stringify(records)).buffer as ArrayBuffer
  const came = Object.fromEntries(Object.entries(lists).map(([list, records]) => [list, bytes(records)]))
  await work('mergeFarmLists', { owner: 'FARMER', lists: came, blanks: blanks() })
  // `left` looks at the records in memory, so both lists are read again after the merge.
  await Promise.all([loadCupboard(), loadFeedStore()])
}

const left = (): number[] => [feeds.records.value, medicines.records.value].flatMap((records) => records.map(({ Quantity }) => Quantity))
const today = dayjs().startOf('day')

// The date of the last fetch serves as the practice's clock: without it `isOver` finds no feeding
// to be over, and none would leave the schedule.
beforeEach(async () => {
  await openApp({ currentUser: 'FARMER', isBrisvo: false })
  useSettings(Object.assign(new SettingsModel(), { LastGetFeedStoreDate: utcText() }))
  await write(Object.values(farmLists).map(({ name }) => ({ sql: `DELETE FROM ${name}`, params: [] })), '')
  await receive({
    Feeds: [stock<FeedRecord>(new Feed(), { ID: 'F', Name: 'Hay', BatchNo: 'H1', Quantity: '100', StartQuantity: 300 })],
    Medicines: [stock<MedicineRecord>(new Medicine(), { ID: 'M', Name: 'Abc', BatchNo: 'M1', Quantity: 50, StartQuantity: 50 })],
  })
})

/** 20 kg with 1 ml, every 3 days for 3 weeks. */
async function plan(): Promise<string> {
  const Animals = [{ ID: 'A', AnimalID: 'UK 1', ManagementID: '12' }]
  const chosen = { Feed: { ...feeds.records.value[0]!, Moves: undefined }, Medicine: { ...medicines.records.value[0]!, Moves: undefined } }
  const course = { Course_Every: 3, Course_For: 3, Course_For_Duration: 'w' } as const
  await planFeeding(new Feeding({ ...chosen, isMedicine: true, Quantity: 20, MedicineQuantity: '1', Animals, ...course }))
  return schedule.value.at(-1)!.key
}

const tenthDay = localText(today.add(9, 'day'))

test('a feeding takes its whole course, also beyond the stock; what it doesn’t need any more comes back', async () => {
  const key = await plan()
  // Three weeks at every 3 days make 7 times: 7 × 20 kg takes 140 from 100, 7 × 1 ml takes 7 from
  // 50. Stock may go below zero.
  expect([left(), schedule.value.map((line) => [line.Name, line.Feed, line.Medicine])]).toEqual([[-40, 43], [['12 (UK 1)', 'Hay', 'Abc']]])
  expect(await findFeeding(key)).not.toHaveProperty('Feed.Moves')

  // Days 1, 4, 7 and 10 remain, so 80 kg and 4 ml stay taken. `Course_For` becomes 12: 4 times 3
  // days.
  await endFeeding((await findFeeding(key))!, tenthDay)
  expect(left()).toEqual([20, 46])
  // The same after a restart.
  await Promise.all([loadCupboard(), loadFeedStore()])
  expect([left(), schedule.value[0]!.Course_For]).toEqual([[20, 46], 12])

  await deleteFeeding((await findFeeding(key))!)
  expect([left(), schedule.value]).toEqual([[100, 50], []])
  expect(await read("SELECT ID FROM Deleted_Feedings WHERE Dirty = 'true'")).toEqual([{ ID: key }])
})

test('deleted here and ended early on another phone, it takes nothing; deleted there, it goes here too', async () => {
  const key = await plan()
  const [hay] = feeds.records.value
  const feeding = await findFeeding(key)
  await deleteFeeding(feeding!)
  await write([{ sql: "UPDATE Feeds SET Edited = '{}', Dirty = 'false'", params: [] }], '')
  const DateModified = utcText(dayjs().add(1, 'minute'))
  // `hay` was read before the deletion and still holds the move of -140, which the early end on
  // the other phone turns into -80.
  await receive({ Feeds: [{ ...hay, DateModified, Moves: [...hay!.Moves.filter(({ ID }) => ID !== key), { ID: key, by: -80, start: 0 }] }] })
  // The watcher on the stock lists gives this back in the background, with no promise to await,
  // hence the polling.
  await expect.poll(left).toEqual([100, 50])

  const other = { ...feeding!, Tamsel: 'OTHER' }
  await receive({ FeedingSchedule: [other] })
  expect(schedule.value.map((one) => one.key)).toEqual(['OTHER'])
  await receive({ DeletedFeedings: [other] })
  expect(schedule.value).toEqual([])
})

test('one that was over long ago goes, once the practice has it, and gives nothing back', async () => {
  const key = await plan()
  const old = { ...(await findFeeding(key))!, Date: utcText(today.subtract(49, 'day')) }
  // The seventh and last time falls 18 days after the start, so these ended 31, 30 and 29 days
  // ago. At a limit of 30 days, the thirtieth already counts as over.
  await receive({ FeedingSchedule: [31, 30, 29].map((days) => ({ ...old, Tamsel: `OVER ${days}`, Date: utcText(today.subtract(days + 18, 'day')) })) })
  expect(schedule.value.map((one) => one.key)).toEqual([key, 'OVER 29'])
  // Without a WHERE this moves both feedings that are left, to a last time 31 days ago. `OVER 29`
  // goes, while the planned one stays because it is still unsent.
  await write([{ sql: 'UPDATE FeedingSchedule SET Line = json_set(Line, ?, ?)', params: ['$.Date', old.Date] }], '')
  await loadSchedule()
  expect([schedule.value.map((one) => one.key), left()]).toEqual([[key], [-40, 43]])
})

test('a device whose clock is a year ahead loses no feeding', async () => {
  await receive({ FeedingSchedule: [stock<FeedingRecord>(new Feeding(), { Tamsel: 'K' })] })
  // Only `Date` is faked, so real timers go on running. `isOver` counts from the last fetch, not
  // from this clock.
  vi.useFakeTimers({ toFake: ['Date'], now: today.add(1, 'year').toDate() })
  await loadSchedule()
  vi.useRealTimers()
  expect(schedule.value.map(({ key }) => key)).toEqual(['K'])
})
