/*
 * Checks that the target line runs to the second milestone past the oldest age, that a client's
 * first holding decides the target, and that weighings become points by age.
 */
import { expect, it } from 'vitest'
import type { Client } from './Client'
import { growthOf, oldestOf, targetLine, targetOf } from './growth'

const client = (...targets: (object | null)[]) => ({ Holdings: targets.map((TargetGrowthRate) => ({ TargetGrowthRate })) }) as unknown as Client

it.each([
  [0, 270],
  [179, 270],
  [180, 450],
  [269, 450],
  [270, 730],
  [450, 1100],
  [730, 2000],
  [2000, 2000],
  [2001, 2100],
  [2345, 2400],
])('draws the target for an animal of %i days up to %i days', (oldest, end) => {
  // An age on a milestone counts as past it: at 180 the next is 270, so the line ends at 450.
  // Beyond 2000 the end rounds up to a full hundred.
  expect(targetLine(targetOf(null), oldest).at(-1)).toEqual({ x: end, y: { 270: 280, 450: 420, 730: 630 }[end] ?? 700 })
})

it('aims for what the first holding says, and places weighings by age', () => {
  const own = { Birth: 40, Day180: 185, Day270: 260, Day450: 400, Day730: 560, Adult: 660 }
  expect([client(own, null), client(null, own), client()].map((one) => targetOf(one).Adult)).toEqual([660, 700, 700])
  // An empty weight reads as 0 and drops out.
  const weighings = [{ WeighDate: '2027-03-15', Weight: '52.5' }, { WeighDate: '2027-03-01T08:00:00', Weight: 40 }, { WeighDate: '2027-03-20', Weight: '' }]
  const points = growthOf(weighings, '2027-03-01T23:00:00')
  expect([points, oldestOf(points), growthOf(weighings, '')]).toEqual([[{ x: 0, y: 40 }, { x: 14, y: 52.5 }], 14, []])
})
