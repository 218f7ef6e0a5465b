/*
 * Writes what was found on feet into an animal's history, from two kinds of record. Dermatitis
 * scores add rows to `DDS`, and a mobility score if there is one. A trimming session is first
 * brought into the layout by limbs that `withLimbs` takes, then handed over with its day and
 * comment.
 */
import type { AnimalRecord } from '@/data/contract/animals'
import type { Dermatitis_Form } from '@/models/entries/feet/dermatitis'
import { trimmingIn, type SessionCow } from '@/models/entries/feet/sessionRecords'
import { limbFields, limbs } from '@/static/limbs'
import { withLimbs } from './feet'
import type { Words } from './histories'

/** Each foot that was scored has its row. */
export const withDermatitis = ({ DDS, MobilityScores }: AnimalRecord, record: Dermatitis_Form, { say, source }: Words): Partial<AnimalRecord> => ({
  DDS: [
    ...DDS,
    ...limbs.flatMap((limb) => {
      // Without a score a foot gets no row, even if details, size or comments were filled in.
      const { Score, Details, ActualSize, Comments } = record[limbFields[limb]]
      const size = ActualSize ? `${ActualSize} cm` : ''
      return Score
        ? [{ Date: record.EventDate, Foot: `${limb}Hoof`, Score, Details: Details.map(({ Name }) => say(Name)).join(', '), ActualSize: size, Comments }]
        : []
    }),
  ],
  MobilityScores: record.MobilityScore
    ? [...MobilityScores, { ScoreDate: record.EventDate, Score: record.MobilityScore, Feet: '', FeetList: [], Source: source }]
    : MobilityScores,
})

/** A trimming session knows no zones: each foot has one area for all that was found and done. */
export function withSession(animal: AnimalRecord, cow: SessionCow, words: Words): Partial<AnimalRecord> {
  // The feet carry no names here: their place in the list picks the limb, so it must follow the
  // order of `limbs`.
  const { feet, recheckDate } = trimmingIn(cow)
  const trimmed = feet.flatMap(({ areas, trim }, place) => {
    // The trim comes first, and is translated below as a whole phrase, with its `Trim`.
    const given = [...(trim ? [`${trim} Trim`] : []), ...areas.flatMap(({ treatments }) => treatments.map(({ Name }) => Name))]
    const found = areas.flatMap(({ lesions }) => lesions.map(({ Name, Score }) => ({ Name: words.say(Name), Score: String(Score) })))
    return given.length || found.length
      ? [{ Limb: limbs[place]!, Recheck: recheckDate || null, LamenessAreas: [{ Name: '', Diagnoses: found, Treatments: given.map(words.say) }] }]
      : []
  })
  return withLimbs(animal, cow.EventDate, cow.CowComment, trimmed, words)
}
