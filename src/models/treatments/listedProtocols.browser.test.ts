/*
 * Takes a vet's own protocol through writing, correction, loss of the stored lists and deletion,
 * and compares what the mastitis and dry-off lists offer after each step. Changes to entries reach
 * the lists through followProtocols, while offerStoredProtocols rebuilds them from the visits'
 * records. The stages build on each other, so their order matters.
 */
import { beforeAll, expect, test } from 'vitest'
import { staticData } from '@/data/libraries/list'
import { _getStaticData } from '@/data/libraries/load'
import { forgetLibraries, labTestDryOffProtocols, labTestMastitisProtocols, labTestProtocols } from '@/data/libraries/lookups'
import { write } from '@/data/store'
import { ownProtocolGroups } from '@/static/protocols'
import { openApp } from '../../../test/fixtures/app'
import { changeEntries, followEntries } from '../tasks/entries'
import { udderDataTypes } from '../tasks/ownTables'
import { _getTaskModel, addTask } from '../tasks/store'
import { Task } from '../tasks/Task'
import { changesOf, Udder_Protocol } from './OwnProtocol'
import { followProtocols, offerStoredProtocols } from './listedProtocols'

beforeAll(async () => {
  await openApp()
  followEntries(followProtocols)
})

/**
 * Mastitis first, then dry-off. Steps holds one item for each dose, so the number counts doses,
 * not the steps that were typed.
 */
const offered = () =>
  [labTestMastitisProtocols, labTestDryOffProtocols].map((list) =>
    list.value.filter(({ IsArchived }) => !IsArchived).map(({ Name, Steps }) => `${Name} ${Steps?.length}`).join()
  )

test('what can be chosen follows what is written, corrected and deleted, and comes back with its visit', async () => {
  const task = new Task()
  await addTask(task)
  const mine = new Udder_Protocol({ Name: 'Mine' })
  mine.addStep().chooseProduct({ value: 'Tube', data: 'T' })
  await changeEntries(task, changesOf(task, mine))
  // Polled, because followProtocols reloads the lists after the write without anyone waiting for
  // it. offerStoredProtocols awaits its reload, so its results are compared at once.
  await expect.poll(offered).toEqual(['Mine 1', ''])

  Object.assign(mine, { Name: 'For dry cows', Type: ownProtocolGroups.DryOff })
  // An interval above zero makes Reccurance count: one step becomes three doses.
  Object.assign(mine.Steps[0]!, { Interval: 1, Reccurance: 3 })
  await changeEntries(task, changesOf(task, mine))
  await expect.poll(offered).toEqual(['', 'For dry cows 3'])
  // The mastitis group, now empty, isn't listed at all.
  expect(labTestProtocols.value.map(({ ID, Protocols }) => [ID, Protocols.length])).toEqual([[ownProtocolGroups.DryOff, 1]])

  // A device that was emptied, and got its visits again.
  await write([{ sql: 'DELETE FROM Users_Static', params: [] }])
  // The lists in memory have to go too, or they would still show what the table has lost.
  forgetLibraries()
  const another = new Task()
  await addTask(another)
  await offerStoredProtocols(another)
  expect(offered()).toEqual(['', 'For dry cows 3'])

  // Another device of the vet has corrected it.
  await write([{ sql: "UPDATE Udder_Data SET Data = json_set(Data, '$.Reccurance', '2') WHERE Type = ?", params: [udderDataTypes.Protocol_Step] }])
  // Written past changeEntries, so followProtocols hears nothing of it. The text '2' is parsed as
  // a number and gives two doses.
  await offerStoredProtocols(another)
  expect(offered()).toEqual(['', 'For dry cows 2'])

  // That visit has gone up: it is written again, with the right dose.
  const right = new Udder_Protocol({ Name: 'For Dry Cows ', Type: ownProtocolGroups.DryOff })
  // Names are compared trimmed and in lower case, so this one takes the place of the older
  // protocol despite its different ID.
  right.addStep().chooseProduct({ value: 'Tube', data: 'T' })
  await changeEntries(another, changesOf(another, right))
  await expect.poll(offered).toEqual(['', 'For Dry Cows 1'])
  await offerStoredProtocols(another)
  expect(offered()).toEqual(['', 'For Dry Cows 1'])
  // A change with no after is a deletion.
  await changeEntries(another, another.DataEntries.map((before) => ({ before })))
  // The wrong dose doesn't come back with it.
  await offerStoredProtocols(another)
  expect(offered()).toEqual(['', ''])

  const again = (await _getTaskModel(task.getID()))!
  await changeEntries(again, again.DataEntries.map((before) => ({ before })))
  await offerStoredProtocols(another)
  // With no stored rows left, offerStoredProtocols returns before it loads anything, so the list
  // is reloaded here.
  await _getStaticData([staticData.LabTest_DryOffProtocols], true)
  expect(offered()).toEqual(['', ''])
})
