/*
 * Adds weights and heights to an animal's `HeightWeights` and keeps them sorted by day. A birth
 * weight takes a stricter way: it is checked against what is known, clears its day and then goes
 * through the same `withWeighings`.
 */
import { chosenDay, sameDay } from '@/core/dates'
import type { AnimalRecord } from '@/data/contract/animals'
import { birthWeightOf, firstWeightOf } from '@/models/clients/growth'
import type { CalfForm } from '@/models/entries/calves/calfForm'
import type { Words } from './histories'

interface Weighing {
  WeighDate: string
  Weight: string | number
  Height?: string | number
  Stage: string
  Notes: string
}

/** Heights alone count too. */
export function withWeighings(animal: AnimalRecord, weighings: readonly Weighing[], { say, source }: Words): AnimalRecord {
  // An empty weight with a height of 90 is stored as weight 0 and height 90; a row with neither is
  // dropped.
  const added = weighings.filter(({ Weight, Height }) => Number(Weight) || Number(Height)).map(({ WeighDate, Weight, Height, Stage, Notes }) => ({
    WeighDate,
    Weight: Number(Weight) || 0,
    Height: Number(Height) || null,
    Stage: say(Stage),
    Note: Notes,
    Source: source,
  }))
  return { ...animal, HeightWeights: [...animal.HeightWeights, ...added].sort((one, other) => (one.WeighDate < other.WeighDate ? -1 : 1)) }
}

/** A weight at birth that somebody has typed takes the place of the one before. Records also repeat what the herd's list has. */
export function withBirthWeight(
  animal: AnimalRecord,
  { DOB, BirthWeight, Notes = '' }: { DOB?: string; BirthWeight?: string | number; Notes?: string },
  words: Words,
): AnimalRecord {
  // A date of birth in the record goes before the one that the animal has.
  const WeighDate = DOB || chosenDay(animal.DOB)
  const weight = Number(BirthWeight) || 0
  if (!WeighDate || !weight || [birthWeightOf(animal), firstWeightOf(animal)].includes(weight)) return animal
  // Clears all weighings of that day, whatever their stage.
  const HeightWeights = animal.HeightWeights.filter((known) => !sameDay(known.WeighDate, WeighDate))
  return withWeighings({ ...animal, HeightWeights }, [{ WeighDate, Weight: weight, Stage: 'Birth', Notes }], words)
}

/**
 * `as const` keeps the type a literal instead of any string.
 */
export const calvingsIn = ({ CALVINGS }: Pick<CalfForm, 'CALVINGS'>) => CALVINGS.map((calving) => ({ ...calving, Type: 'Calving' as const }))
