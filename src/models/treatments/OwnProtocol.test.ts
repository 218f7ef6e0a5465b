/*
 * Checks how the steps of a written protocol become doses at a day and an hour, and how such a
 * protocol gets through saving. The first cases build stored steps from short texts. The last one
 * saves a protocol into a task, reads it back, reorders its steps and saves again.
 */
import { beforeAll, expect, test } from 'vitest'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { DataEntryFormTypes } from '@/static/forms'
import { ownProtocolGroups } from '@/static/protocols'
import { findDataEntry, payloadOf, type DataEntry } from '../tasks/DataEntry'
import { Task } from '../tasks/Task'
import { dosesOf, timings, type StoredOwnStep } from './listedProtocols'
import { changesOf, protocolIn, Udder_Protocol } from './OwnProtocol'
import { PD_Protocol } from './protocols'

const tube = { value: 'Tube', data: 'T' }

beforeAll(() => {
  mapLibrary(staticData.StandardProducts_Library, [{ productId: 'T', itemName: 'Tube', StandardUnitId: 'U', withdrawalMeat: '7', withdrawalMilk: '96' }])
  mapLibrary(staticData.Units, [{ ID: 'U', Name: 'tube' }])
})

/** "2 Days after x3 12 Hours" */
function step(text: string, Order: number): StoredOwnStep {
  // A leading space leaves Timing empty, and parts left out at the end count as empty too.
  const [Timing = '', unit, from, times = '', Interval = '', intervalUnit] = text.split(' ')
  return {
    ParentID: 'p',
    DataID: `s${Order}`,
    Order,
    Timing,
    Timing_Type: unit === 'Hours' ? 'Hours' : 'Days',
    Timing_From: from === 'after' ? timings.afterLast : timings.fromStart,
    Treatment: tube,
    Quantity: '1',
    Unit: '',
    UnitID: null,
    Route: '',
    RouteID: null,
    Interval,
    Interval_Type: intervalUnit === 'Hours' ? 'Hours' : 'Days',
    Reccurance: times.slice(1),
    Reason: '',
    ReasonID: null,
  }
}

// Expected are ID, days and hours. "After" counts from the first dose of the step before: doses on
// day 1, 12 hours apart, are followed on day 2. "0 40" is 24 + 10 + 6, all in hours.
test.each([
  ['two from the start and one after them', ['1 Days start', '2 Days start', '1 Days after'], ['s0 1 0', 's1 2 0', 's2 3 0']],
  ['one after the other', ['0 Days start', '2 Days after', '3 Days after', '1 Days after'], ['s0 0 0', 's1 2 0', 's2 5 0', 's3 6 0']],
  ['hours before days', ['10 Hours start', '1 Days after', '6 Hours after'], ['s0 0 10', 's1 1 10', 's2 0 40']],
  ['three doses, the next step counted from the first', ['1 Days start x3 12 Hours', '1 Days after'], ['s0 1 0', 's0+2 1 12', 's0+3 1 24', 's1 2 0']],
  ['a single dose', ['1 Days start x1 12 Hours', ' Days start x3 0 Days'], ['s0 1 0', 's1 0 0']],
])('%s', (_, steps, expected) => {
  // Handed over backwards, so that Order and not the place in the array has to decide.
  expect(dosesOf(steps.map(step).toReversed()).map(({ ID, Days, Hours }) => [ID, Days, Hours].join(' '))).toEqual(expected)
})

test('what is given in one hour stays in the order in which it was written', () => {
  // Sorted by ID these would read 00, 88, FF.
  const steps = ['FF', '00', '88'].map((end, index) => ({ ...step('0 Days start', index), DataID: `00000000-0000-0000-0000-0000000000${end}` }))
  expect(new PD_Protocol({ Steps: dosesOf(steps) }).Steps.map(({ ID }) => ID.slice(-2))).toEqual(['FF', '00', '88'])
})

test('a protocol is stored as it stands, and loses the steps that were taken out', () => {
  const task = new Task()
  // Stands in for saving: entries named by a change are taken out, and each "after" is appended. A
  // removed step has only a "before", so nothing takes its place.
  const store = (record: Udder_Protocol): void => {
    const changes = changesOf(task, record)
    const changed = changes.map(({ before, after }) => (after ?? before)!.ID)
    task.DataEntries = [...task.DataEntries.filter(({ ID }) => !changed.includes(ID)), ...changes.flatMap(({ after }): DataEntry[] => (after ? [after] : []))]
  }
  const written = new Udder_Protocol({ Name: ' Mine ', Type: ownProtocolGroups.DryOff })
  expect(Object.keys(written.problems())).toEqual(['Steps'])
  mapLibrary(staticData.LabTest_DryOffProtocols, [{ ID: 'theirs', Name: 'Mine', Steps: [] }])
  expect(written.problems().Name, 'nobody could tell it from the practice’s').toBeTruthy()
  // Marked IsOwn, the same name is no clash: the loop below expects no Name problem.
  mapLibrary(staticData.LabTest_DryOffProtocols, [{ ID: 'own', Name: 'Mine', Steps: [], IsOwn: true }])
  for (const Quantity of [1, 2, 3]) {
    const added = written.addStep()
    expect(Object.keys(written.problems())).toEqual([`${added.DataID}.Product`])
    added.chooseProduct(tube)
    // Set after the product, because choosing one empties the quantity.
    added.Quantity = Quantity
  }
  store(written)

  const again = protocolIn(task, findDataEntry(task, written.DataID)!)
  expect([again.toStored(), again.Steps[0]!.WithdrawalMilk]).toEqual([written.toStored(), '96'])
  // Quantities 1, 2, 3 become 1, 3, 2, then 3, 2 without the first, numbered afresh as 0 and 1.
  again.moveStep(again.Steps[2]!, -1)
  again.removeStep(again.Steps[0]!)
  store(again)
  const rows = task.DataEntries.map((entry) =>
    [entry.DataEntryType, entry.Row, payloadOf<StoredOwnStep>(entry).Order, payloadOf<StoredOwnStep>(entry).Quantity].join()
  )
  expect(rows).toEqual([`${DataEntryFormTypes.Udder},7,,`, `${DataEntryFormTypes.Udder},8,0,3`, `${DataEntryFormTypes.Udder},8,1,2`])
})
