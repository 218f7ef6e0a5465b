import { isPhone } from '@/core/screen'
import { format, res } from '@/core/texts'
import { removeHyphensSpacesAndLowerCase } from '@/core/values'
import { type Animal, animalsLookup, animalsWithIDs } from './animals'
import { shortestEnding, wearersIn, withoutZeros } from './wearers'

/** Whether an animal that isn't in the lookup has the typed text as its management ID, leading zeros apart, or at the end of its official one. */
export function wears({ ManagementID, AnimalID }: { [Field in 'ManagementID' | 'AnimalID']: unknown }, typed: string): boolean {
  const [worn, official, text] = [ManagementID, AnimalID, typed].map((id) => removeHyphensSpacesAndLowerCase(String(id ?? ''))) as [string, string, string]
  return (!!worn && withoutZeros(worn) === withoutZeros(text)) || (text.length >= shortestEnding && official.endsWith(text))
}

/** Says who else of a herd has a management ID that is being typed: two cows may have it for a while, but mostly it is a slip. */
export function alsoWorn(herd: readonly { ManagementID: unknown; AnimalID: unknown }[], number: string, besides: string): string | undefined {
  const typed = removeHyphensSpacesAndLowerCase(number)
  const other = typed
    && herd.find(({ ManagementID, AnimalID }) => AnimalID !== besides && removeHyphensSpacesAndLowerCase(String(ManagementID ?? '')) === typed)
  return other ? format(res.WornByFORMATO0FORMATCToo, String(other.AnimalID)) : undefined
}

const onlyOne = (animals: readonly Animal[]): Animal | null => (animals.length === 1 ? animals[0]! : null)

/** Leading zeros only count when the number is nobody's as typed. */
function withManagementID(text: string): Animal | null {
  const same = text ? animalsWithIDs((ids) => ids.startsWith(`${text}\n`)) : []
  const number = `${withoutZeros(text)}\n`
  if (same.length || number === '\n') return onlyOne(same)
  return onlyOne(animalsWithIDs((ids) => (ids.startsWith('0') ? withoutZeros(ids) : ids).startsWith(number)))
}

const withOfficialID = (ending: string): Animal[] => (ending.length < shortestEnding ? [] : animalsWithIDs((ids) => ids.endsWith(ending)))

/** The one animal that a typed text names: by its management ID, or by the end of its official ID. */
export function findTypedAnimal(typed: string): Animal | null {
  const text = removeHyphensSpacesAndLowerCase(typed)
  return withManagementID(text) ?? onlyOne(withOfficialID(text))
}

/** Whether an animal that is about to be recorded as unknown is a known one; tablets refuse it then. */
export const doesUnknownIDMatchExistingAnimal = (typed: string): boolean => !isPhone() && wearersIn(animalsLookup.value, typed).length === 1
