/*
 * Checks how medicine and feed records become list lines, and how these are grouped, ordered and
 * searched. The clock stands still, so that expiry is judged against one known day.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { _setRes } from '@/core/texts'
import { Feed, startOfDay } from '@/models/farm/feed'
import { Medicine } from '@/models/farm/medicine'
import { feedLine, medicineLine, stockGroups } from './stockLines'

beforeAll(() => _setRes('en'))
// Half an hour before the month ends, 05/27 must still count as good and 04/27 must not.
beforeEach(() => void vi.useFakeTimers({ now: new Date('2027-05-31T23:30:00') }))
afterEach(() => void vi.useRealTimers())

const bottle = (ID: string, Name: string, Expiration: string, Quantity = 5) =>
  medicineLine(new Medicine({ ID, Name, Expiration, Quantity, StartQuantity: 50, Unit: 'ml' }))

test('what expires first comes first, what is used up last, and the last day of a month is a good one', () => {
  const lines = [
    bottle('later', 'Abc', '06/27'),
    bottle('used up', 'Abc', '04/27', 0),
    bottle('today', 'abc ', '05/27'),
    bottle('gone', 'Aaa', '', 0),
    bottle('old', 'Äbc', '04/27', -2),
    bottle('expired', 'Xyz', '04/27', 2.5),
  ]
  const shown = stockGroups(lines, '').map((group) => group.map(({ key, quantity, expired }) => [key, quantity, expired].join(' ').trim()))
  // Case, accents and outer spaces don't part a name, so four bottles share the first group. Its
  // two empty ones expire alike and keep the order in which they were given. "Aaa" would lead by
  // name, but nothing of it is left.
  expect(shown).toEqual([
    ['TODAY 5 of 50 ml', 'LATER 5 of 50 ml', 'USED UP 0 of 50 ml Expired 04/27', 'OLD -2 of 50 ml Expired 04/27'],
    ['EXPIRED 2.5 of 50 ml Expired 04/27'],
    ['GONE 0 of 50 ml'],
  ])
  expect(stockGroups(lines, 'xy')).toHaveLength(1)
})

test('a feed is good on the day of its expiry, and a premix names its medicine', () => {
  const feed = (day: string) => feedLine(new Feed({ Name: 'Nuts', Expiration: startOfDay(day), isMedicine: true, Medicine: 'Monensin' }))
  expect([feed('2027-05-31'), feed('2027-05-30')].map(({ expired, medicine }) => [expired, medicine])).toEqual([
    ['', 'Monensin'],
    ['Expired 30/05/2027', 'Monensin'],
  ])
})
