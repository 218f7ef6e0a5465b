/*
 * Checks both mobility scales against tables of scores, newest first, with the category each
 * should give. The same scores may be judged differently: a lone 2 is newly lame on the
 * international scale and has no category on the standard one.
 */
import { expect, test } from 'vitest'
import { InternationalMobilityScoring, StandardMobilityScoring, type MobilityScale } from './mobility'

/**
 * A day without a score.
 */
const _ = null

test.each<[MobilityScale, ...(readonly [scores: (number | null)[], category: string | null])[]]>([
  [
    InternationalMobilityScoring,
    [[3], 'NewLame'],
    [[1], 'StayedSound'],
    [[1, _, _, _, _], 'StayedSound'],
    [[2, _, 1, 3, _], 'RepeatLame'],
    [[2, 1], 'NewLame'],
    [[2, 1, 1, 4], 'NewLame'],
    [[1, 4], 'Recovered'],
    [[4, 5, 1], 'Chronic'],
    [[0, 1], null],
    [[2, 0], null],
  ],
  [
    StandardMobilityScoring,
    [[2], null],
    [[2, 0, 3, _, _], 'RepeatLame'],
    [[2, _, _, _, 2], 'RepeatLame'],
    [[2, 1, 0, _, _], 'NewLame'],
    [[1, _, _, _, _], 'StayedSound'],
    [[0, 2, _, _, _], 'Recovered'],
    [[3, 2, 0, _, _], 'Chronic'],
  ],
])('a cow is judged on her last scores', (scale, ...cases) => {
  // The scores stand on both sides so that a failure shows which case it was.
  for (const [scores, category] of cases) expect([scores, scale.calculateFromScores(scores)]).toEqual([scores, category])
})
