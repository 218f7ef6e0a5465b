import type { BreedingDate, Found } from './findings'

type Whose = Pick<Found, 'UID' | 'ID'>

/** What records ask of the open visit, whose entries only their forms can read: these answer. */
export const visit = {
  /** What it tells of an animal's breeding, but for the forms of one type. */
  tells: (_animal: Whose, _besides?: number): readonly BreedingDate[] => [],
  /** Whether the forms of a type have recorded the animal. */
  has: (_animal: Whose, _type: number): boolean => false,
}
