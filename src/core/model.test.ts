/*
 * Checks that records work out values, load stored data and tell screens of changes, and that a
 * `Draft` keeps edits apart until the commit. `Shed` and `Farm` are small records, one inside the
 * other, so that most cases also cover nesting. Their constructors take stored data because a
 * draft copies a record by passing its JSON to the constructor.
 */
import { watchEffect } from 'vue'
import { expect, test } from 'vitest'
import { derived, Draft, dropNames, load, Model, subscribeChanged } from './model'

class Shed extends Model {
  Name = ''
  Animals = 0
  /**
   * `Model`'s constructor returns the reactive proxy, so `this` is that proxy here and the fields
   * read are tracked.
   */
  readonly Label = derived(() => `${this.Name} (${this.Animals})`)
  constructor(stored?: object) {
    super()
    // Must come after `super()`, when the fields have their defaults: `load` skips names that the
    // record doesn't have yet, and defaults set later would overwrite the stored values.
    load(this, stored)
  }
}

class Farm extends Model {
  ID = 'f'
  Sheds: Shed[] = []
  readonly Total = derived(() => this.Sheds.reduce((sum, shed) => sum + shed.Animals, 0))
  constructor(stored?: { Sheds: object[] }) {
    super()
    this.Sheds = (stored?.Sheds ?? []).map((shed) => new Shed(shed))
  }
}

const farm = () => new Farm({ Sheds: [{ Name: 'North', Animals: 3 }, { Name: 'South', Animals: 4 }] })

test('fields and worked-out values are written in the order in which they stand, without the dropped names at any depth', () => {
  expect(JSON.stringify(farm())).toBe(
    '{"ID":"f","Sheds":[{"Name":"North","Animals":3,"Label":"North (3)"},{"Name":"South","Animals":4,"Label":"South (4)"}],"Total":7}',
  )
  expect(JSON.stringify(farm(), dropNames(['Label', 'ID']))).toBe('{"Sheds":[{"Name":"North","Animals":3},{"Name":"South","Animals":4}],"Total":7}')
})

test('a stored worked-out value is not taken over, nor a field that the record lacks, nor a null', () => {
  const shed = new Shed({ Name: 'West', Animals: null, Label: 'old', Extra: 1 })
  expect(shed.Animals).toBe(0)
  shed.Animals = 2
  expect(JSON.parse(JSON.stringify(shed))).toEqual({ Name: 'West', Animals: 2, Label: 'West (2)' })
})

test('screens follow a change anywhere in the record', () => {
  const record = farm()
  const seen: number[] = []
  // With `sync` the effect runs within the assignment. Otherwise 13, from 3 + 10, would not be
  // there yet when the next line looks.
  watchEffect(() => seen.push(record.Total), { flush: 'sync' })
  record.Sheds[1]!.Animals = 10
  expect(seen).toEqual([7, 13])
})

test('edits count once they are committed', () => {
  const record = farm()
  const draft = new Draft(record, ['ID'])
  const changes: string[][] = []
  subscribeChanged(() => record.ID, (now, before) => changes.push([before, now]))
  draft.pending.ID = 'g'
  expect([record.ID, draft.isChanged()]).toEqual(['f', true])
  draft.cancel()
  expect(draft.pending.ID).toBe('f')
  draft.pending.ID = 'h'
  draft.commit()
  // A single change is told, from "f" to "h": the dropped "g" never reached the record.
  expect([record.ID, draft.isChanged(), changes]).toEqual(['h', false, [['f', 'h']]])
})

test('the totals of a drafted record follow its edits, those of the record their commit', () => {
  const record = farm()
  const draft = new Draft(record)
  const totals = () => [draft.pending.Total, record.Total]
  draft.pending.Sheds[0]!.Animals = 10
  draft.pending.Sheds.push(new Shed({ Animals: 1 }))
  // The draft has 10 + 4 + 1, the record still 3 + 4. `Total` differs too, but is no edit, being
  // worked out.
  expect([totals(), Object.keys(draft.changes())]).toEqual([[15, 7], ['Sheds']])
  draft.cancel()
  expect([totals(), draft.isChanged()]).toEqual([[7, 7], false])
  draft.pending.Sheds[1]!.Animals = 5
  draft.commit()
  expect(totals()).toEqual([8, 8])
})

test('a screen that asks for edits while it is drawn builds no record, which would have it drawn anew', () => {
  let built = 0
  class Hut extends Shed {
    constructor(stored?: object) {
      super(stored)
      built++
    }
  }
  const draft = new Draft({ Huts: [new Hut()] })
  draft.pending.Huts[0]!.Name = 'West'
  // Taken after the draft has made its copies, which run the constructor as well. The list below
  // is evaluated in order, so `isChanged` is done before the second count.
  const before = built
  expect([draft.isChanged(), built - before]).toEqual([true, 0])
})

test('an edit of a record within a record reaches nobody before the commit, and takes only its own fields along', () => {
  class Gate extends Model {
    Code = ''
    constructor(stored?: object) {
      super()
      load(this, stored)
    }
  }
  // Takes no stored data, which is enough here: with its fields named, the draft copies those and
  // never builds a `Yard`.
  class Yard extends Model {
    Name = 'Yard'
    Phone = '1'
    Gates = [new Gate({ Code: 'a' })]
  }
  const record = new Yard()
  const draft = new Draft(record, ['Name', 'Phone', 'Gates'])
  draft.pending.Gates[0]!.Code = 'b'
  expect(record.Gates[0]!.Code).toBe('a')
  // Comes from elsewhere while the dialog is open.
  record.Phone = '2'
  // `pending` still has Phone "1", as when the edit began, so it is no edit and the commit leaves
  // the newer "2" alone. The commit ends by reading the record again, which brings "2" into
  // `pending`.
  expect(Object.keys(draft.changes())).toEqual(['Gates'])
  draft.commit()
  expect([record.Gates[0]!.Code, record.Gates[0] instanceof Gate, record.Phone, draft.pending.Phone]).toEqual(['b', true, '2', '2'])
})
