/*
 * Checks how layoutFor sorts screen sizes, with pairs on both sides of its limits.
 */
import { expect, test } from 'vitest'
import { layoutFor } from './screen'

// Upright tablets narrower than 1000, like 600 x 960, get a phone's screens but stay landscape;
// 1024 x 1366 is wide enough to remain lg.
test.each([
  [320, 399, 'xs', 'xs', 'portrait'],
  [412, 400, 'xs', 'xls', 'portrait'],
  [915, 412, 'xs', 'xls', 'portrait'],
  [600, 959, 'xs', 'xls', 'portrait'],
  [1040, 480, 'xs', 'xls', 'portrait'],
  [960, 600, 'md', 'sm', 'landscape'],
  [600, 960, 'xs', 'xls', 'landscape'],
  [1007, 640, 'md', 'sm', 'landscape'],
  [1008, 640, 'md', 'md', 'landscape'],
  [1199, 800, 'md', 'md', 'landscape'],
  [1200, 800, 'lg', 'lg', 'landscape'],
  [800, 1200, 'xs', 'xls', 'landscape'],
  [1024, 1366, 'lg', 'lg', 'landscape'],
])(
  '%i x %i is %s/%s, held %s',
  (width, height, deviceType, _deviceType, orientation) => expect(layoutFor(width, height)).toMatchObject({ deviceType, _deviceType, orientation }),
)

test('only small tablets are shown smaller', () => {
  // (600 - 78) / 670 = 0.7791. Held upright, the same tablet has zoom 1.
  expect(layoutFor(960, 600).zoom).toBeCloseTo(0.7791, 4)
  expect([layoutFor(1008, 640).zoom, layoutFor(412, 915).zoom, layoutFor(600, 960).zoom]).toEqual([1, 1, 1])
})
