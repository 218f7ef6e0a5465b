/*
 * Takes management groups through their whole life in a real store: saved, filled with animals,
 * changed, deleted, sent and refused. storeGroup writes the group and a waiting row for the
 * practice, then reloads groups; membersOf combines those with the animals that updateLookup has
 * brought. Session, client, lookup and both tables are shared by the tests, so they are put back
 * before each one, except for the user, whom a test that changes it must restore.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import { session } from '@/core/session'
import type { AnimalRecord } from '@/data/contract/animals'
import type { GroupRecord } from '@/data/contract/groups'
import { openStore } from '@/data/opening'
import { refusals, tellRefusals } from '@/data/refusals'
import { write } from '@/data/store'
import { Management_Groups, Sync_Management_Groups } from '@/data/tables'
import { _getPermissions } from '@/data/user/permissions'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { conditionFields } from '@/static/conditions'
import { solutions } from '@/static/modules'
import { emptyLookup, updateLookup } from './animals'
import { Client } from './Client'
import { currentClient } from './current'
import { deleteGroup, groupQueue, storeGroup } from './groupExchange'
import { groupRecord, groups, loadGroups, membersOf, offeredGroups, totals } from './groups'
import { ruleOn } from './rules'

const system = (number: number): string => `00000000-0000-0000-0000-0000000000${String(number).padStart(2, '0')}`
/**
 * Takes a single digit, or the ID gets too long. Digits also look the same in upper case, in which
 * the tables keep their keys.
 */
const cow = (number: number): string => `00000000-0000-4000-8000-00000000000${number}`
const animal = (ID: string, fields: Partial<AnimalRecord> = {}) =>
  ({ ID, ManagementID: ID.slice(-1), AnimalID: `UK ${ID}`, Sex: 'Female', Status: 'Live', ...fields }) as AnimalRecord
/**
 * Joins the last digits of the members' IDs, so that '12' tells both who is in the group and in
 * what order.
 */
const numbers = (group: string): string => membersOf(group).map(({ ManagementID }) => ManagementID).join('')

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await openStore('vet', { base: 'https://practice.example/', live: 'https://live.example/' })
  // As a vet, the client comes from currentClient, and waiting rows include the visible groups of
  // colleagues.
  Object.assign(session, { currentUser: 'VET', isBrisvo: true })
})

beforeEach(async () => {
  await write([Management_Groups, Sync_Management_Groups].map(({ name }) => ({ sql: `DELETE FROM ${name}`, params: [] })), '')
  session.mySolutions = []
  // A new client each time, because the first test changes the limit on it. The tables hold its
  // UserID in upper case, as 'FARMER'.
  currentClient.value = Object.assign(new Client(), { ID: 'C', UserID: 'farmer' })
  emptyLookup()
  await loadGroups()
})

test('every farm has the same groups, worked out with its own limits', async () => {
  const recorded = (Result: number) => ({ ICSCCStats: [{ DateAdded: localText(), Result } as AnimalRecord['ICSCCStats'][number]] })
  const born = (days: number) => ({ DOB: localText(dayjs().subtract(days, 'day')) })
  updateLookup([
    animal(cow(1), { ...recorded(150), ...born(900) }),
    animal(cow(2), { ...recorded(250), ...born(10) }),
    animal(cow(3), { Sex: 'Bull', ...born(60) }),
  ])
  expect(groups.value.filter(({ isSystem }) => isSystem)).toHaveLength(15)
  expect([1, 4, 5, 6, 9].map((number) => numbers(system(number)))).toEqual(['2', '1', '3', '2', '2'])
  // The new limit counts at the next call, without loading anything again: 250 is above the
  // client's initial limit but below 300, and at 100 the cow with 150 joins in. The totals may
  // follow later, hence the poll.
  currentClient.value!.SCC_Threshold = 300
  expect(numbers(system(9))).toBe('')
  currentClient.value!.SCC_Threshold = 100
  expect(numbers(system(9))).toBe('12')
  await expect.poll(() => totals.value.get(system(9))).toBe(2)
  expect(offeredGroups.value.map(({ Name }) => Name)).toEqual([
    'CalfHealth',
    'CalfWatch',
    'FemalesOver24Months',
    'FemalesUnder24Months',
    'HighScc',
    'MalesAndBulls',
    'Neonates',
    'YoungStock',
  ])
  // The group leaves the list as soon as the user has the CalfWatch solution.
  session.mySolutions = [solutions.CalfWatch]
  expect(groups.value.some(({ ID }) => ID === system(6))).toBe(false)
})

test('picked animals stay in their group, whatever a download or another holding brings', async () => {
  updateLookup([1, 2, 3].map((number) => animal(cow(number))))
  // Cow 7 isn't in the lookup, so she doesn't show among the members, but she must stay in the
  // saved list.
  const picked = groupRecord({ name: 'Lame', Basic: true, UserID: 'farmer', animals: [cow(1), cow(2), cow(7)] })
  const id = await storeGroup(picked, groupRecord({ UserID: 'farmer' }))
  // This brings cows 1 and 3 alone; cow 2 must remain, as updateLookup adds to what is there and
  // emptyLookup is what clears it.
  updateLookup([animal(cow(1)), animal(cow(3))])
  expect(numbers(id)).toBe('12')

  const { record } = groups.value.find(({ ID }) => ID === id)!
  await storeGroup({ ...record, animals: [cow(2), cow(3), cow(7)] }, record)
  // Two changes of one group leave a single waiting row with the latest data.
  const [row, ...others] = await Sync_Management_Groups.load('VET')
  expect([numbers(id), others, (JSON.parse(row!.Data) as GroupRecord).animals]).toEqual(['23', [], [cow(2), cow(3), cow(7)]])

  // Deleting is storing with Historic set: the group vanishes from the screen, while its row stays
  // to tell the practice.
  await deleteGroup(groups.value.find(({ ID }) => ID === id)!.record)
  expect([
    membersOf(id),
    groups.value.some(({ ID }) => ID === id),
    (await Sync_Management_Groups.load('VET')).map(({ Data }) => (JSON.parse(Data) as GroupRecord).Historic),
  ]).toEqual([[], false, [true]])
})

test('only a group that is kept up to date follows its rules; others go by their list, or by what the animals name', async () => {
  const children = [ruleOn(conditionFields.find(({ label }) => label === 'BreedCode')!, '==', 'HF')]
  const tree = { children, UserID: 'farmer' }
  // What a new group is compared with makes no difference: storeGroup marks it as new as a whole
  // instead of looking for changed parts.
  const none = groupRecord({})
  const follows = await storeGroup(groupRecord({ ...tree, name: 'a', UptoDate: true }), none)
  const listed = await storeGroup(groupRecord({ ...tree, name: 'b', animals: [cow(2)] }), none)
  const named = await storeGroup(groupRecord({ ...tree, name: 'c' }), none)
  // The animals come last because cow 3 must name the ID that storeGroup has just given. Cow 1
  // fits the rule of all three groups, but is a member of the one with UptoDate alone.
  updateLookup([animal(cow(1), { BreedCode: 'HF' }), animal(cow(2)), animal(cow(3), { Groups: [named] })])
  expect([follows, listed, named].map(numbers)).toEqual(['1', '2', '3'])
})

test('a group that a vet keeps to themselves goes up with their own log-in alone', async () => {
  const none = groupRecord({})
  await storeGroup(groupRecord({ name: 'mine', UserID: 'farmer', animals: [cow(1)] }), none)
  await storeGroup(groupRecord({ name: 'ours', UserID: 'farmer', animals: [cow(1)], Visible: true }), none)
  const waiting = async () => (await groupQueue.next!([])).map((row) => groupQueue.name!(row))
  // An empty Owner means that whoever is logged in may send the row; 'VET' ties it to that user.
  expect([await groupQueue.count!(), (await groupQueue.everybodys!()).map(({ Owner }) => Owner)]).toEqual([2, ['VET', '']])
  const read = async () => (await loadGroups(), groups.value.filter(({ isSystem }) => !isSystem).map(({ Name }) => Name))
  expect(await read()).toEqual(['mine', 'ours'])
  session.currentUser = 'COLLEAGUE'
  expect(await read()).toEqual(['ours'])
  expect([await groupQueue.count!(), await waiting()]).toEqual([1, ['ours']])
  // beforeEach leaves the user as it is, so the next test would run as the colleague.
  session.currentUser = 'VET'
})

test('a change of a group that a colleague keeps to themselves by now goes on in one of the vet’s own, and what is refused for good can be given up', async () => {
  await _getPermissions()
  useSettings(new SettingsModel())
  const theirs = groupRecord({ id: cow(8), name: 'Lame', UserID: 'farmer', animals: [cow(1)], Visible: true })
  // Put straight into the table, the group has no waiting row and counts as known. Its change is
  // then sent as edited parts, which is what lets a refusal lead to a copy.
  await Management_Groups.put(['FARMER', cow(8), JSON.stringify(theirs), '', null])
  const sent: GroupRecord[] = []
  let isClosed = false
  const fetching = vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, request) => {
    // Other requests fail as they would without a network, so nothing but the sending of groups
    // gets an answer.
    if (!String(address).endsWith('SyncManagementGroups')) throw new TypeError('offline')
    const body = new URLSearchParams(await new Response(request!.body).text())
    const { Groups: [group] } = JSON.parse(decodeURIComponent(body.get('groups')!)) as { Groups: [GroupRecord] }
    const isRefused = isClosed || group.id === theirs.id
    if (!isRefused) sent.push(group)
    return Response.json({ practice: 1, ...(isRefused ? { refused: 'forbidden', message: '' } : { accepted: true }) }, { status: isRefused ? 403 : 200 })
  })
  // The practice refuses cow(8) as forbidden; makeOwn drops that group and stores the change under
  // a new ID with Visible off. The copy is accepted, so sent holds it alone and both rows leave
  // the queue.
  await storeGroup({ ...theirs, name: 'Lame cows' }, theirs)
  await expect.poll(() => sent.map(({ name, animals, Visible }) => [name, animals, Visible])).toEqual([['Lame cows', [cow(1)], false]])
  await expect.poll(() => groupQueue.count!()).toBe(0)
  expect(groups.value.filter(({ isSystem }) => !isSystem).map(({ ID }) => ID)).toEqual([sent[0]!.id])

  isClosed = true
  // A new group has nothing to be copied from: send throws the failure on, and the group is listed
  // as refused by its name.
  await storeGroup(groupRecord({ name: 'Calves', UserID: 'farmer', animals: [cow(1)] }), groupRecord({}))
  await expect.poll(() => refusals.value).toEqual(['Calves'])
  // The questions get 1 and then 0. Afterwards the row has been given up, which also removes the
  // group from the device.
  const answers = [1, 0]
  speaker.ask = async () => answers.shift()!
  await tellRefusals()
  expect([refusals.value, await groupQueue.count!(), groups.value.some(({ Name }) => Name === 'Calves')]).toEqual([[], 0, false])
  fetching.mockRestore()
})
