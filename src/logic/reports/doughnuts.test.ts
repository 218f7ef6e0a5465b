import { expect, it } from 'vitest'
import { percentages } from './doughnuts'

it.each<[counts: number[], percents: number[], whole?: number]>([
  [[1, 1, 1], [34, 33, 33]],
  [[1, 2, 3], [17, 33, 50]],
  // 57.5 and 42.5: the larger part gets what is left.
  [[17, 23], [42, 58]],
  // 28.57, 28.57 and 42.86.
  [[2, 2, 3], [29, 28, 43]],
  [[0, 0], [0, 0]],
  [[0, 5], [0, 100]],
  // The parts of a group of 58%.
  [[1, 1, 1], [20, 19, 19], 58],
])('%j make up a whole', (counts, percents, whole) => {
  expect(percentages(counts, whole)).toEqual(percents)
})
