import { sameId } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { speciesHoldingTypesJSON, syndromesJSON, syndromicAnimalStagesJSON } from '@/data/libraries/lookups'
import { getNameFromId } from '@/data/libraries/names'

// What there is to say about a case. The practice's lists name it, and records hold its IDs.

/** The sign that is described in words. */
export const otherSign = 'E6200D44-6BD6-4614-B296-0CD09FF9F658'

const otherStages = ['9D3E494C-B587-4576-A827-30B7B0931180', '518BD0AD-8F0D-44D7-9356-2313ACBB179F', 'F6E725E5-A4BE-4FF1-B6C5-EBD1AA812B1C']
/** A stage that is described in words. */
export const isOtherStage = (id: string): boolean => otherStages.some((other) => sameId(other, id))

interface Sex {
  ID: 'Bull' | 'Ram' | 'Bore' | 'Male' | 'Female' | 'Mixed'
  /** Of one species alone. */
  species?: string
}

const sexes: readonly Sex[] = [
  { ID: 'Bull', species: 'Cattle' },
  { ID: 'Ram', species: 'Sheep' },
  { ID: 'Bore', species: 'Pigs' },
  { ID: 'Male' },
  { ID: 'Female' },
  { ID: 'Mixed' },
]
export const sexesOf = (of: string): readonly Sex[] => sexes.filter(({ species }) => !species || sameId(species, of))
export const sexName = (id: string, texts: Texts): string => texts[sexes.find(({ ID }) => ID === id)?.ID ?? 'Unknown']

export const signs = (): readonly Named[] => syndromesJSON.value

const speciesWith = (key: string) => speciesHoldingTypesJSON.value.find(({ Species }) => sameId(Species, key))
export const speciesOffered = (): readonly Named[] => speciesHoldingTypesJSON.value.map(({ Species: ID, Name }) => ({ ID, Name }))
export const speciesName = (key: string, texts: Texts = res): string => getNameFromId('SpeciesHoldingTypes', key, texts) ?? key
export const holdingTypesOf = (species: string) => speciesWith(species)?.HoldingTypes ?? []

const stagesNamed = (species: string): readonly Named[] => syndromicAnimalStagesJSON.value.filter(({ Species }) => sameId(Species, species))
/** Rarer species share theirs. */
export function stagesOf(species: string): readonly Named[] {
  const own = stagesNamed(species)
  return (own.length ? own : stagesNamed('Other')).toSorted((one, other) => one.Name.localeCompare(other.Name))
}

/** As the list writes it: others may write an ID in small letters. */
export const idIn = (list: readonly { ID: string }[], id: string): string => list.find(({ ID }) => sameId(ID, id))?.ID ?? ''
export const nameIn = (list: readonly Named[], id: string): string => list.find(({ ID }) => sameId(ID, id))?.Name ?? ''
