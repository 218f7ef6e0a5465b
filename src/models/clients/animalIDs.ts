import { isPhone } from '@/core/screen'
import { removeHyphensSpacesAndLowerCase } from '@/core/values'
import { animalsLookup } from './animals'

const withoutZeros = (text: string): string => text.replace(/\b0+/g, '')

const count = <T>(list: readonly T[], fits: (item: T) => boolean): number => list.reduce((sum, item) => sum + (fits(item) ? 1 : 0), 0)

/** Whether a short typed text is the management ID of exactly one animal; leading zeros only count when it is nobody's as typed. */
export function doesUnknownIDMatchExistingAnimalManagementGroup(text: string): boolean {
  const known = animalsLookup.value.flatMap(({ ManagementID }) => (ManagementID == null ? [] : [ManagementID]))
  const same = count(known, (id) => id.toLowerCase() === text)
  if (same) return same === 1
  const bare = withoutZeros(text)
  return !!bare && count(known, (id) => withoutZeros(removeHyphensSpacesAndLowerCase(id)) === bare) === 1
}

/** Whether a longer typed text ends the official ID of exactly one animal. Its own beginning is dropped until one fits. */
export function doesUnknownIDMatchExistingAnimalID(text: string): boolean {
  const known = animalsLookup.value.flatMap(({ AnimalID }) => (AnimalID == null ? [] : [removeHyphensSpacesAndLowerCase(AnimalID)]))
  let found = count(known, (id) => id === text)
  for (let ending = text; !found && ending.length > 4; ending = ending.slice(1)) found = count(known, (id) => id.endsWith(ending))
  return found === 1
}

/** Whether an animal that is about to be recorded as unknown is a known one. */
export function doesUnknownIDMatchExistingAnimal(typed: unknown): boolean {
  if (isPhone() || typeof typed !== 'string') return false
  const text = removeHyphensSpacesAndLowerCase(typed)
  if (!text) return false
  return text.length <= 4 ? doesUnknownIDMatchExistingAnimalManagementGroup(text) : doesUnknownIDMatchExistingAnimalID(text)
}
