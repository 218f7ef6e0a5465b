import { isLater, type WallTime } from '@/core/dates'
import type { BreedingDate, Findings, Found } from './findings'

export type Whose = Pick<Found, 'UID' | 'ID'>

/** What records ask of the open visit, whose entries only their forms can read: these answer. */
export const visit = {
  /** What it tells of an animal, in the order in which that was recorded, but for the forms of one type. */
  tells: <Kind extends keyof Findings>(_animal: Whose, _kind: Kind, _besides?: number): readonly Findings[Kind][] => [],
  /** Whether the forms of a type have recorded the animal. */
  has: (_animal: Whose, _type?: number): boolean => false,
}

export const breedingDates = (animal: Whose, besides?: number): readonly BreedingDate[] => [
  ...visit.tells(animal, 'breedingEvents', besides),
  ...visit.tells(animal, 'otherBreedingDates', besides),
]

/** Kinds that say when something was found. */
type FoundKind = { [Kind in keyof Findings]: Findings[Kind] extends Found ? Kind : never }[keyof Findings]

/** What was found of an animal until the end of a day. */
export const foundBy = <Kind extends FoundKind>(day: WallTime, animal: Whose, kind: Kind, besides?: number): readonly Findings[Kind][] =>
  visit.tells(animal, kind, besides).filter(({ EventDate }) => !isLater(EventDate, day))

/** The last one of the latest day. Some records have no hour. */
export function latestOf<Finding extends Found>(findings: readonly Finding[]): Finding | undefined {
  return findings.reduce<Finding | undefined>((latest, one) => (latest && isLater(latest.EventDate, one.EventDate) ? latest : one), undefined)
}
