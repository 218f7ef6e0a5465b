/*
 * Pins the two lines of the back-fat band on chosen days, and the scores at its edges and for
 * invalid input.
 */
import { expect, it } from 'vitest'
import { backFatScore, maxBFLine, minBFLine } from './backFat'

it.each([
  [0, 15.56, 17.56],
  [15, 14.37, 16.37],
  [30, 13.4, 15.4],
  [106, 11.26, 13.26],
  [115, 11.26, 13.26],
  [200, 12.84, 14.84],
  [342, 16.19, 18.19],
  [360, 16.14, 18.14],
])('on day %i a cow should carry %f to %f mm', (day, least, most) => {
  // Compared without tolerance, so the lines must hold exact hundredths.
  expect([minBFLine.data[day], maxBFLine.data[day]]).toEqual([{ x: day, y: least }, { x: day, y: most }])
})

// Both edges count as 'TARGET'. Day 360 has a point on each line but no score.
it.each([
  [106, 11.25, 'BELOW'],
  [106, 11.26, 'TARGET'],
  [106, 13.26, 'TARGET'],
  [106, 13.27, 'ABOVE'],
  [15, 16.37, 'TARGET'],
  [0, 0, 'BELOW'],
  [359, 30, 'ABOVE'],
  [360, 17, null],
  [-1, 17, null],
  [NaN, 17, null],
  [106, -1, null],
  [106, NaN, null],
])('on day %f a depth of %f mm scores %s', (day, depth, score) => {
  expect(backFatScore(day, depth)).toBe(score)
})
