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

/**
 * Whom a typed number may mean: those who wear it, those who wear it with other leading zeros, or those whose official number ends
 * like it. Its beginning is dropped until one fits, or no more than `shortestEnding` is left: countries are written in many ways.
 */
export function wearersIn<One extends Wearer>(herd: readonly One[], typed: string): One[] {
  const text = plain(typed)
  const numbers = numbersIn(herd)
  const those = (fits: (worn: string, official: string) => boolean): One[] => herd.filter((_, place) => fits(...numbers[place]!))
  if (!text) return []
  const bare = withoutZeros(text)
  let found = those((worn) => worn === text)
  if (!found.length && bare) found = those((worn) => withoutZeros(worn) === bare)
  for (let start = 0; !found.length && text.length - start >= shortestEnding; start++) found = those((_, official) => official.endsWith(text.slice(start)))
  return found
}

const digits = (number: unknown): string => String(number ?? '').replace(/\D/g, '')

/**
 * The same, for records that go to their animal by themselves. Animals of all herds are numbered alike: a whole official number that says
 * another herd is somebody else's.
 */
export const ownersIn = <One extends Wearer>(herd: readonly One[], typed: string): One[] =>
  wearersIn(herd, typed).filter(({ ManagementID, AnimalID }) => {
    const [said, official] = [digits(typed), digits(AnimalID)]
    const isWorn = withoutZeros(plain(String(ManagementID ?? ''))) === withoutZeros(plain(typed))
    return isWorn || said.endsWith(official) || official.endsWith(said)
  })
