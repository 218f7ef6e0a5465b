/*
 * Checks how a record edited here is merged with the practice's copy of it. Each case starts from
 * `farm`, changes it on both sides, expects `changedParts` to name what changed here, and passes
 * those names to `mergeRecord` as edits. Named parts keep the value from here, and the rest comes
 * from there.
 */
import { expect, test } from 'vitest'
import { changedParts, mergeRecord } from './edits'

/**
 * Takes one digit, which fills the last group of the ID to twelve characters.
 */
const cow = (number: number): string => `00000000-0000-4000-8000-00000000000${number}`
const farm = {
  Phone: '1',
  Email: 'a',
  Favourite: false,
  Address: { Line1: 'Lane', Line2: '' },
  Solutions: [1, 2],
  animals: [cow(1), cow(2)],
  children: [{ value: { data: cow(1) } }],
  Holdings: [{ ID: 'h1', Name: 'Home', Area: 'East' }, { ID: 'h2', Name: 'Hill', Area: '' }],
  DateModified: 'before',
  Dirty: false,
}
type Farm = typeof farm
const [home, hill] = farm.Holdings as [Farm['Holdings'][0], Farm['Holdings'][0]]
const barn = { ID: 'new', Name: 'Barn', Area: '' }

// A part is a path, with a record in a list named by its ID in capitals rather than by its
// position, so `h2` gives `Holdings.H2.Name` even where the other side has another order. A
// removed entry is named like an added one: going from cows 1 and 2 to 2 and 3 names 1 and 3. In
// the merged lists, what is kept from here comes first and additions from there follow.
test.each<[what: string, here: Partial<Farm>, parts: string[], there: Partial<Farm>, merged: Partial<Farm>]>([
  ['a field each', { Phone: '2' }, ['Phone'], { Email: 'b' }, { Phone: '2', Email: 'b' }],
  ['the same field', { Phone: '2' }, ['Phone'], { Phone: '3' }, { Phone: '2' }],
  [
    'a line of the address each',
    { Address: { Line1: 'Road', Line2: '' } },
    ['Address.Line1'],
    { Address: { Line1: 'Lane', Line2: 'Cork' } },
    { Address: { Line1: 'Road', Line2: 'Cork' } },
  ],
  [
    'a field of a holding each, in another order',
    { Holdings: [home, { ...hill, Name: 'Mill' }] },
    ['Holdings.H2.Name'],
    { Holdings: [{ ...hill, Area: 'West' }, home] },
    { Holdings: [home, { ...hill, Name: 'Mill', Area: 'West' }] },
  ],
  [
    'a new holding each',
    { Holdings: [home, hill, barn] },
    ['Holdings.NEW'],
    { Holdings: [home, hill, { ...barn, ID: 'x' }] },
    { Holdings: [home, hill, barn, { ...barn, ID: 'x' }] },
  ],
  [
    'a holding is edited here and dropped there',
    { Holdings: [{ ...home, Name: 'Yard' }, hill] },
    ['Holdings.H1.Name'],
    { Holdings: [] },
    { Holdings: [{ ...home, Name: 'Yard' }] },
  ],
  ['a holding is removed here and edited there', { Holdings: [home] }, ['Holdings.H2'], { Holdings: [home, { ...hill, Name: 'Mill' }] }, { Holdings: [home] }],
  [
    'of a list of IDs one is added here, one there, and one taken out',
    { animals: [cow(2), cow(3)] },
    [`animals.${cow(1)}`, `animals.${cow(3)}`],
    { animals: [cow(1), cow(2), cow(4)] },
    { animals: [cow(2), cow(3), cow(4)] },
  ],
  [
    'a rule for an animal each',
    { children: [...farm.children, { value: { data: cow(2) } }] },
    [`children.${cow(2)}`],
    { children: [...farm.children, { value: { data: cow(3) } }] },
    { children: [cow(1), cow(2), cow(3)].map((data) => ({ value: { data } })) },
  ],
  ['a list without records changes as a whole', { Solutions: [1] }, ['Solutions'], { Solutions: [1, 2, 3], Phone: '3' }, { Solutions: [1], Phone: '3' }],
])('%s', (_, here, parts, there, merged) => {
  // Replaces whole top-level fields, so a case that changes one line of `Address` has to give the
  // other line too.
  const own = { ...farm, ...here }
  expect(changedParts(farm, own)).toEqual(parts)
  const edits = Object.fromEntries(parts.map((part) => [part, 'save']))
  // No edit names these two fields, yet the merged record has to keep them as they are here, not
  // `there` and false.
  const stamps = { DateModified: 'here', Dirty: true }
  expect(mergeRecord({ ...own, ...stamps }, { ...farm, ...there, DateModified: 'there' }, edits)).toEqual({ ...farm, ...merged, ...stamps })
})

test('without edits the practice’s record counts, and a new one goes whole', () => {
  const theirs = { ...farm, Phone: '3', DateModified: 'there' }
  // With no edits even `DateModified` comes from there, unlike in the cases above.
  expect(mergeRecord({ ...farm, Phone: '2' }, theirs, {})).toEqual(theirs)
  // With this edit the record from here stays entire: `Phone` is `2` and `DateModified` still
  // `before`.
  expect(mergeRecord({ ...farm, Phone: '2' }, theirs, { '': 'save' })).toEqual({ ...farm, Phone: '2' })
})
