import type { AnimalRecord } from '@/data/contract/animals'
import type { ScoredCow } from '@/models/entries/findings'
import { limbFields, limbs, type LimbField } from '@/static/limbs'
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

export function withMobility({ MobilityScores }: AnimalRecord, record: Pick<ScoredCow, 'Score' | 'EventDate' | LimbField>, { source }: Words): Partial<AnimalRecord> {
  if (!record.Score) return {}
  const FeetList = limbs.filter((limb) => record[limbFields[limb]])
  return { MobilityScores: [...MobilityScores, { ScoreDate: record.EventDate, Score: record.Score, Feet: FeetList.join(', '), FeetList, Source: source }] }
}
