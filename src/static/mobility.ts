import { isAccessible } from '@/core/session'
import type { TextKey } from '@/core/texts'
import { solutions } from './modules'

/** How well a cow walks: from sound to severely lame. */
export interface MobilityScore {
  /** As records store it. */
  dataKey: string
  res: TextKey
  /** Beside the scores of other forms. */
  color: `#${string}`
  /** On its own button, and in the mobility report. */
  button: `#${string}`
}

/** What a cow's last scores together say. */
export interface MobilityCategory {
  dataKey: string
  res: TextKey
  color: `#${string}`
  /** How many of her scores it is judged on, this one included. */
  previousCount: number
}

export interface MobilityScale {
  outOf: number
  scores: readonly MobilityScore[]
  /** In the order of legends. */
  categories: readonly MobilityCategory[]
  /** Whether the report's doughnut has a part for cows without a category. Either way they count among all. */
  showsUnknown: boolean
  /** The key of a category; null when none fits. Told the scores newest first, null for a day on which she had none. */
  calculateFromScores(scores: readonly (number | null)[]): string | null
}

const category = (key: TextKey, color: `#${string}`, previousCount: number): MobilityCategory => ({ dataKey: key, res: key, color, previousCount })

/** Days without a score are passed over: the cow is judged on those that she has. */
export const InternationalMobilityScoring: MobilityScale = {
  outOf: 5,
  scores: [
    { dataKey: '1', res: 'Score1', color: '#5bc0de', button: '#5bc0de' },
    { dataKey: '2', res: 'Score2', color: '#5cb85c', button: '#5cb85c' },
    { dataKey: '3', res: 'Score3', color: '#d8b689', button: '#d8b689' },
    { dataKey: '4', res: 'Score4', color: '#ec971f', button: '#ec971f' },
    { dataKey: '5', res: 'Score5', color: '#d9534f', button: '#d9534f' },
  ],
  categories: [
    category('StayedSound', '#5bc0de', 2),
    category('RepeatLame', '#ec971f', 3),
    category('NewLame', '#337ab7', 2),
    category('Chronic', '#d9534f', 2),
    category('Recovered', '#5cb85c', 2),
  ],
  showsUnknown: false,
  calculateFromScores(scores) {
    const [now = 0, before, earlier = 1] = scores.filter((score) => score !== null)
    if (before === undefined) return now > 1 ? 'NewLame' : 'StayedSound'
    if (now < 1 || before < 1) return null
    if (before > 1) return now > 1 ? 'Chronic' : 'Recovered'
    if (now === 1) return 'StayedSound'
    return earlier > 1 ? 'RepeatLame' : 'NewLame'
  },
}

/** Up to 1 a cow counts as sound, and so does one who wasn't scored on the herd's day. */
export const StandardMobilityScoring: MobilityScale = {
  outOf: 3,
  scores: [
    { dataKey: '0', res: 'Score0', color: '#5bc0de', button: '#5bc0de' },
    { dataKey: '1', res: 'Score1', color: '#5cb85c', button: '#5cb85c' },
    { dataKey: '2', res: 'Score2', color: '#d8b689', button: '#ec971f' },
    { dataKey: '3', res: 'Score3', color: '#ec971f', button: '#d9534f' },
  ],
  categories: [
    category('StayedSound', '#5bc0de', 5),
    category('Recovered', '#5cb85c', 5),
    category('NewLame', '#337ab7', 5),
    category('RepeatLame', '#ec971f', 5),
    category('Chronic', '#d9534f', 5),
  ],
  showsUnknown: true,
  calculateFromScores(scores) {
    const [now, before, ...earlier] = scores.map((score) => (score ?? 0) > 1)
    if (before === undefined) return null
    if (before) return now ? 'Chronic' : 'Recovered'
    if (!now) return 'StayedSound'
    return earlier.includes(true) ? 'RepeatLame' : 'NewLame'
  },
}

/** The scale of the practice, for every form that takes a mobility score. */
export const getMobilityScoringToUse =
  (): MobilityScale => (isAccessible(solutions.InternationalMobility) ? InternationalMobilityScoring : StandardMobilityScoring)
