import type { AnimalRecord, Limb } from '@/data/contract/animals'
import type { Mobility_Form } from '@/models/entries/mobility'
import { unscored } from './breeding'
import type { Words } from './histories'

export function withCondition(animal: AnimalRecord, day: string, score: string | null, { source }: Words): AnimalRecord {
  if (!Number(score)) return animal
  const stats = animal.BCSStats ?? unscored
  const before = stats.Scores.findLast(({ Date }) => Date < day)
  const added = { Date: day, Score: Number(score), Variance: before ? Number((Number(score) - before.Score).toFixed(2)) : null, Source: source }
  const Scores = [...stats.Scores, added].sort((one, other) => (one.Date < other.Date ? -1 : 1))
  return { ...animal, BCSStats: { ...stats, Scores, LatestScores: Scores.slice(-1) } }
}

/** The practice's names of the feet. */
const limbs = { LF: 'FL', RF: 'FR', LH: 'BL', RH: 'BR' } as const satisfies Partial<Record<keyof Mobility_Form, Limb>>

export function withMobility({ MobilityScores }: AnimalRecord, record: Mobility_Form, { source }: Words): Partial<AnimalRecord> {
  if (!record.Score) return {}
  const FeetList = Object.entries(limbs).flatMap(([foot, limb]) => (record[foot as keyof typeof limbs] ? [limb] : []))
  return { MobilityScores: [...MobilityScores, { ScoreDate: record.EventDate, Score: record.Score, Feet: FeetList.join(', '), FeetList, Source: source }] }
}
