/*
 * Builds the lameness and mobility fields of a cow from a stored trimming. The comments and feet
 * are first put into the practice's words, then appended as one dated score to those she already
 * has. The functions return only the fields that change and leave the given animal as it is, so
 * the caller has to merge the result.
 */
import type { WallTime } from '@/core/dates'
import { sameId } from '@/core/ids'
import type { AnimalRecord, LamenessScore } from '@/data/contract/animals'
import type { Lameness_Form } from '@/models/entries/feet/claws'
import { feetOf, hasData, type StoredTrimming } from '@/models/entries/feet/clawRecords'
import { limbs } from '@/static/limbs'
import { listOf } from '../demo/texts'
import type { Words } from './histories'
import { withMobility } from './scores'

type TrimmedLimb = LamenessScore['LamenessScoreLimbs'][number]

/** Adds what was found and done on a cow's feet on one day. */
export function withLimbs(
  { LamenessScores }: AnimalRecord,
  ScoreDate: WallTime,
  CowComment: string,
  LamenessScoreLimbs: TrimmedLimb[],
  { source }: Words,
): Partial<AnimalRecord> {
  // Without a limb nothing changes, even if there is a comment.
  return LamenessScoreLimbs.length ? { LamenessScores: [...LamenessScores, { ScoreDate, Initials: '', CowComment, Source: source, LamenessScoreLimbs }] } : {}
}

export function withClaws(animal: AnimalRecord, record: Pick<Lameness_Form, 'Score'> & StoredTrimming, words: Words): Partial<AnimalRecord> {
  // The stored IDs are looked up in the English list and only then translated. An ID that the list
  // doesn't have drops out, as flatMap flattens the empty array away.
  const comments = (record.CowComments ?? []).flatMap((id) => listOf('Lameness.CowComments', 'en').find(({ ID }) => sameId(ID, id))?.Name ?? []).map(words.say)
  // The place in feetOf's list picks the name of the limb, so both lists must keep the same order.
  // Feet without data are skipped inside flatMap, since filtering them out beforehand would shift
  // the places.
  const trimmed = feetOf(record).flatMap((foot, place): TrimmedLimb[] => (!hasData(foot) ? [] : [{
    Limb: limbs[place]!,
    Recheck: record.RecheckDate || null,
    LamenessAreas: foot.Area!.map(({ Name, Diagnoses, Treatments }) => ({
      Name: words.say(Name),
      Diagnoses: Diagnoses.map((one) => ({ Name: words.say(one.Name), Score: String(one.Score) })),
      Treatments: Treatments.map((one) => words.say(one.Name)),
    })),
  }]))
  return {
    ...withLimbs(animal, record.EventDate, [...comments, record.CowCommentNote].filter(Boolean).join(','), trimmed, words),
    ...withMobility(animal, { Score: record.Score, EventDate: record.EventDate }, words),
  }
}
