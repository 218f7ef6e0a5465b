/*
 * Adds body condition, back fat and mobility scores to an animal. The first two share `withScore`,
 * which puts a score in its place by date, so that records may arrive in any order and the last of
 * the list is still the latest. Mobility scores are simply appended.
 */
import type { AnimalRecord, DatedScore } from '@/data/contract/animals'
import type { BackFat } from '@/models/entries/breeding/backFat'
import type { ScoredCow } from '@/models/entries/findings'
import { limbFields, limbs, type LimbField } from '@/static/limbs'
import { unscored } from './breeding'
import type { Words } from './histories'

/** Oldest first, each with what has changed since the one before. */
function withScore(scores: readonly DatedScore[], Date: string, Score: number, Source: string): DatedScore[] {
  // Needs the list sorted, oldest first. With 3 on 1 May and 3.5 on 1 June, a 3.25 of 15 May gets
  // a variance of 0.25; the one of June keeps its own.
  const before = scores.findLast((one) => one.Date < Date)
  const added = { Date, Score, Variance: before ? Number((Score - before.Score).toFixed(2)) : null, Source }
  return [...scores, added].sort((one, other) => (one.Date < other.Date ? -1 : 1))
}

export function withCondition(animal: AnimalRecord, day: string, score: string | null, { source }: Words): AnimalRecord {
  // No score, an empty one and `0` all leave the animal as it is.
  if (!Number(score)) return animal
  const stats = animal.BCSStats ?? unscored
  const Scores = withScore(stats.Scores, day, Number(score), source)
  return { ...animal, BCSStats: { ...stats, Scores, LatestScores: Scores.slice(-1) } }
}

export function withBackFat(animal: AnimalRecord, { EventDate, Result, LastCalved }: BackFat, { source }: Words): Partial<AnimalRecord> {
  // Here the text `0` is a result; negative numbers and other texts aren't.
  if (!Result || !(Number(Result) >= 0)) return {}
  const stats = animal.BCSStats ?? unscored
  const AllBackFat = withScore(stats.AllBackFat, EventDate, Number(Result), source)
  // Read after sorting: a result entered late doesn't replace a newer one.
  const { Score: LastBackFat, Date: LastBackFatDate } = AllBackFat.at(-1)!
  return {
    LastBackFat,
    LastBackFatDate,
    BCSStats: { ...stats, AllBackFat, LastBackFat, BackFat: [...(stats.BackFat ?? []), { Score: Number(Result), DIM: LastCalved }] },
  }
}

export function withMobility(
  { MobilityScores }: AnimalRecord,
  record: Pick<ScoredCow, 'Score' | 'EventDate' | LimbField>,
  { source }: Words,
): Partial<AnimalRecord> {
  if (!record.Score) return {}
  const FeetList = limbs.filter((limb) => record[limbFields[limb]])
  return { MobilityScores: [...MobilityScores, { ScoreDate: record.EventDate, Score: record.Score, Feet: FeetList.join(', '), FeetList, Source: source }] }
}
