import type { Option } from './options'

/** How well a calf was supplied by its first milk, from the best to the worst. */
export const calfHealthInterpretations = [
  { value: 'high (adequate passive transfer)', keyValue: 'HighAdequatePassiveTransfer' },
  { value: 'medium (moderately adequate passive transfer)', keyValue: 'MediumModeratelyAdequatePassiveTransfer' },
  { value: 'low (failure of passive transfer)', keyValue: 'LowFailureOfPassiveTransfer' },
] as const satisfies readonly Option[]

export const disposalMethods = [
  { value: 'Sold', keyValue: 'Sold' },
  { value: 'Dead', keyValue: 'Dead' },
  { value: 'Unknown', keyValue: 'Unknown' },
] as const satisfies readonly Option[]

/** Of which calves die, and for which they are treated. */
export const calfDiseases = [
  { value: 'Pneumonia', keyValue: 'Pneumonia' },
  { value: 'Scour', keyValue: 'Scour' },
] as const satisfies readonly Option[]

export const treatmentReasons = [{ value: 'Other', keyValue: 'Other' }, ...calfDiseases] as const satisfies readonly Option[]

/** Under which the practice's list of diagnoses has the two diseases. */
export const diseaseIDs: Readonly<Record<string, string>> = { Scour: '389', Pneumonia: '388' }

export const sexes = [
  { value: 'Bull', keyValue: 'Bull' },
  { value: 'Female', keyValue: 'Female' },
  { value: 'Male', keyValue: 'Male' },
] as const satisfies readonly Option[]
