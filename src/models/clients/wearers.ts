import { removeHyphensSpacesAndLowerCase as plain } from '@/core/values'

type Wearer = { readonly [Field in 'ManagementID' | 'AnimalID']?: unknown }

/** Official IDs are told apart by their ends: a whole herd shares the beginning. */
export const shortestEnding = 5

export const withoutZeros = (text: string): string => text.replace(/^0+/, '')

const prepared = new WeakMap<readonly Wearer[], readonly [worn: string, official: string][]>()

/** The texts that are compared, made once for each list. */
function numbersIn(herd: readonly Wearer[]): readonly [worn: string, official: string][] {
  const known = prepared.get(herd) ?? herd.map(({ ManagementID, AnimalID }) => [plain(String(ManagementID ?? '')), plain(String(AnimalID ?? ''))])
  prepared.set(herd, known)
  return known
}

/** So much of a whole number has to fit before a record is given to an animal: a bought-in cow often ends like one of the herd's own in five digits. */
const surelyHers = 8

/** To whom records belong that were made under a typed number. */
export const ownersIn = <One extends Wearer>(herd: readonly One[], typed: string): One[] => wearersIn(herd, typed, surelyHers)

/**
 * Whom a typed number may mean: those who wear it, those who wear it with other leading zeros, or those whose official number ends
 * like it. Its beginning is dropped until one fits, or no more than `least` is left: countries are written in many ways.
 */
export function wearersIn<One extends Wearer>(herd: readonly One[], typed: string, least = shortestEnding): One[] {
  const text = plain(typed)
  const numbers = numbersIn(herd)
  const those = (fits: (worn: string, official: string) => boolean): One[] => herd.filter((_, place) => fits(...numbers[place]!))
  if (!text) return []
  const bare = withoutZeros(text)
  let found = those((worn) => worn === text)
  if (!found.length && bare) found = those((worn) => withoutZeros(worn) === bare)
  for (let start = 0; !found.length && text.length - start >= (start ? least : shortestEnding); start++)
    found = those((_, official) => official.endsWith(text.slice(start)))
  return found
}
