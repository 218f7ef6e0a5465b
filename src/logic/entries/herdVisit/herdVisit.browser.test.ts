/*
 * Runs the choices, entries, moves and corrections of a herd visit against a real store in the
 * browser, on a scripted platform. The store, the session and the current entry time are shared by
 * all tests, so each test makes its own task and reads it back by its ID. Entries go in through
 * `changeEntries`, and a task fetched afresh with `_getTaskModel` shows what was stored and not
 * just what the object in memory holds.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { dayEnd, localText, minusDays, startOfToday } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import { entryState, setCurrentDateTime, updateCurrentDateTime } from '@/core/entryState'
import { session } from '@/core/session'
import { _setRes } from '@/core/texts'
import { openStore } from '@/data/opening'
import { ownsAnything } from '@/data/owned'
import { read, write } from '@/data/store'
import { Tasks, VetTechs, VetTechs_DataEntries } from '@/data/tables'
import { VetTech_Wrap, type StoredAnimal } from '@/models/entries/herdVisit/herdVisit'
import { dataEntry, payloadOf } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { storingHerdVisit } from '@/models/tasks/herdVisit'
import { changeHerdVisit, herdVisitEntries } from '@/models/tasks/herdVisitStore'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { goOnWithDay, moveHerdVisit } from './day'
import { withKind, withoutProduct, withProduct } from './templates'

const at = (time: string): string => `2026-11-${time}:00.0000000`

// The store has to be open before a test touches a task, and the session names the practice and
// user for whom entries are made.
beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentPractice: 'P', currentUser: 'VET', isBrisvo: true })
})

/** On each of them a scan that its cow's pregnancy protocol follows. */
function scanned(ID: string, EventDate: string) {
  const Scanning = [{ UID: ID, ID, EventDate, Pregnant: false }]
  return { after: dataEntry(15, new VetTech_Wrap({ Animal: { UID: ID, ID, ManagementID: '' }, EventDate, Scanning } as never)) }
}

test('a choice alone is no work on a visit; its first animal says when it was, and all move together, also what was recorded past midnight', async () => {
  // This task isn't in the store yet, which the null below confirms. The first choice has to store
  // it, otherwise reading it back by its key would find nothing.
  const begun = Object.assign(new Task(), { isStored: false })
  const key = begun.getID()
  const isWorkedOn = async (): Promise<unknown> => (await read<{ is: number }>(`SELECT ${ownsAnything(Tasks)} AS "is" FROM Tasks WHERE ID = ?`, [key]))[0]?.is
  expect(await _getTaskModel(key)).toBeNull()
  // Tapped faster than the disk writes.
  await Promise.all(['Mobility', 'Scanning', 'Mobility', 'Dry Off'].map((name) => changeHerdVisit(begun, (visit) => withKind(visit, name)!)))
  const task = (await _getTaskModel(key))!
  // Mobility was tapped twice and so is gone again, while the other two stay in the order of
  // tapping. With no animal there is no date yet, and the visit doesn't count as something owned.
  expect([task.HerdVisit.TaskTemplate.TechSelectionGroup, task.HerdVisit.EventDate, await isWorkedOn()]).toEqual([['Scanning', 'Dry Off'], null, 0])

  await changeEntries(task, [scanned('A', at('03T22:00'))])
  await changeEntries(task, [scanned('B', at('04T00:10'))])
  expect([task.HerdVisit.EventDate, task.counts._VetTech, await isWorkedOn()]).toEqual([at('03T22:00'), 2, 1])

  // From 3 to 1 November is two calendar days, and each record goes back by these two days:
  // 03T22:00 becomes 01T22:00, and 04T00:10 becomes 02T00:10, still the night after.
  await moveHerdVisit(task, at('01T00:00'))
  const again = (await _getTaskModel(key))!
  const days = herdVisitEntries(again).map((entry) => payloadOf<StoredAnimal>(entry)).map(({ EventDate, Scanning }) => [EventDate, Scanning![0]!.EventDate])
  expect(days).toEqual([[at('01T22:00'), at('01T22:00')], [at('02T00:10'), at('02T00:10')]])
  expect(again.HerdVisit.EventDate).toBe(at('01T22:00'))
  setCurrentDateTime()
  expect(entryState.currentDateTime).toBe(at('01T00:00'))
})

test('what was given on another day counts from its end, and the next animals stay with that day when the app has been closed', async () => {
  const task = new Task()
  await addTask(task)
  await changeEntries(task, [scanned('A', localText())])
  const yesterday = minusDays(startOfToday(), 1)!
  await moveHerdVisit(task, yesterday)
  const again = (await _getTaskModel(task.getID()))!
  // The entry was made at the present hour, yet after the move it has the end of yesterday. By
  // that time `goOnWithDay` recognises a day that was chosen.
  expect(again.HerdVisit.EventDate).toBe(dayEnd(yesterday))

  // Clears the day that the move had set, as if the app had started anew. What follows can then
  // come from the stored visit alone.
  updateCurrentDateTime(null)
  goOnWithDay(again)
  setCurrentDateTime()
  expect(entryState.currentDateTimeExact).toBe(dayEnd(yesterday))
})

test('a question names the cows whose events would come after a visit that is moved', async () => {
  await _setRes('en')
  const task = new Task()
  await addTask(task)
  const Animal = { UID: 'B', ID: 'UK 22', ManagementID: '22' }
  const served = new VetTech_Wrap({ Animal, EventDate: at('04T09:00'), HeatService: [{ ServiceDate: at('04T00:00') }] } as never)
  await changeEntries(task, [scanned('A', at('04T09:00')), { after: dataEntry(15, served) }])
  // The answers are the positions of the buttons: 1 is Cancel and leaves the visit where it is, 0
  // is OK and moves it.
  const asked = vi.spyOn(speaker, 'ask').mockResolvedValue(1)
  const movedTo = async (day: string) => {
    await moveHerdVisit(task, at(`${day}T00:00`))
    return task.HerdVisit.EventDate!.slice(8, 10)
  }
  // The service on 4 November lies before the 5th, so nothing is asked. It lies after the 2nd, so
  // the second move asks, naming cow 22 and not the one without such dates.
  expect([await movedTo('05'), asked.mock.calls.length]).toEqual(['05', 0])
  expect([await movedTo('02'), asked.mock.calls[0]![0]]).toEqual(['05', expect.stringMatching(/: 22\./)])
  asked.mockResolvedValue(0)
  expect(await movedTo('02')).toBe('02')
})

test('a correction on the open visit loses no cow that came with another device’s record of it', async () => {
  const open = Object.assign(new Task(), { isStored: false })
  await changeEntries(open, [scanned('A', '03T22:00')])
  const visit = { ...open.HerdVisit, ID: 'OTHERS' }
  // Puts the same visit in the store under another ID and hands the entries over to it, while
  // `open` in memory still knows its old ID.
  await write([VetTechs.deletion(['ID'], [open.HerdVisit.ID]), storingHerdVisit(open.getID(), visit), {
    sql: `UPDATE ${VetTechs_DataEntries.name} SET VetTechID = 'OTHERS' WHERE VetTechID = UPPER(?)`,
    params: [open.HerdVisit.ID],
  }])
  const united = (await _getTaskModel(open.getID()))!
  await changeEntries(united, [scanned('B', '03T22:10')])

  const [before] = herdVisitEntries(open)
  // Passing on the old entry's ID makes this a correction of A. `open` has never seen B, so B must
  // survive a change made from a list that lacks it.
  await changeEntries(open, [{ before, after: dataEntry(15, new VetTech_Wrap(payloadOf(before!)), before!.ID) }])
  expect(herdVisitEntries((await _getTaskModel(open.getID()))!).map(({ Name }) => Name)).toEqual(['A', 'B'])
})

test('ten things can be chosen, and two products with the same name leave one by one', () => {
  const product = (ID: string) => ({
    ID,
    Description: 'Penicillin procaine 300 mg/ml',
    ProductId: 'P',
    IsProduct: true,
    IsTreated: false,
    OriginalIsTreated: false,
  })
  const both = withProduct(withProduct(new Task().HerdVisit, product('1'))!, product('2'))!
  expect(both.TaskTemplate.TechSelectionGroup).toEqual(['Penicillin procaine 300 ...', 'Penicillin procaine 300 ...'])
  // Two products and eight kinds make ten. `full` is used again in the checks below, which works
  // because each call returns a new visit and leaves this one as it was.
  const full = Array.from({ length: 8 }, (_, index) => `Kind ${index}`).reduce((visit, name) => withKind(visit, name)!, both)
  // An eleventh kind or product gives null. Choosing Kind 7 again takes it away, which leaves
  // nine.
  expect([withKind(full, 'Eleventh'), withProduct(full, product('3')), withKind(full, 'Kind 7')?.TaskTemplate.TechSelectionGroup.length]).toEqual([
    null,
    null,
    9,
  ])
  // A product whose ID is there already is replaced in its place, so the limit doesn't stop it.
  expect(withProduct(full, { ...product('2'), Description: 'Iodine' })!.TaskTemplate, 'corrected, though there are ten').toMatchObject({
    DataSelectionProducts: [{ ID: '1' }, { ID: '2', Description: 'Iodine' }],
    TechSelectionGroup: { length: 10 },
  })
  // Both products have the same shortened name in the selection, but just one of the names may go
  // with product 1.
  expect(withoutProduct(full, product('1')).TaskTemplate).toMatchObject({ DataSelectionProducts: [{ ID: '2' }], TechSelectionGroup: { length: 9 } })
})
