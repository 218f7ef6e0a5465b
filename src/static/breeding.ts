import type { Option } from './options'

/** What happens to a cow between two calvings, the commonest first. */
export const breedingEventTypes = [
  { value: 'Heat', keyValue: 'Heat' },
  { value: 'Service', keyValue: 'Service' },
  { value: 'Calving', keyValue: 'Calving' },
  { value: 'Dry Off', keyValue: 'DryOff' },
] as const satisfies readonly Option[]

export type BreedingEventType = (typeof breedingEventTypes)[number]['value']

export const serviceMethods: readonly Option[] = [
  { value: 'Bull', keyValue: 'Bull' },
  { value: 'AI', keyValue: 'Ai' },
]

/** The lists of scans in what a herd visit records of a cow. */
export const herdVisitScans = ['Scanning', 'FreshCow', 'RepeatBreederNotSeenBulling'] as const
