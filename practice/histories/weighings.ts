import type { AnimalRecord } from '@/data/contract/animals'
import type { CalfForm } from '@/models/entries/calfForm'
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
  const added = weighings.filter(({ Weight, Height }) => Number(Weight) || Number(Height)).map(({ WeighDate, Weight, Height, Stage, Notes }) => ({
    WeighDate, Weight: Number(Weight) || 0, Height: Number(Height) || null, Stage: say(Stage), Note: Notes, Source: source,
  }))
  return { ...animal, HeightWeights: [...animal.HeightWeights, ...added].sort((one, other) => (one.WeighDate < other.WeighDate ? -1 : 1)) }
}

export const calvingsIn = ({ CALVINGS }: Pick<CalfForm, 'CALVINGS'>) => CALVINGS.map((calving) => ({ ...calving, Type: 'Calving' as const }))
