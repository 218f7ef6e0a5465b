/*
 * Finds the holdings that a group of animals belongs to, and turns holdings into the numbers and
 * the species that a document prints.
 */
import { sameId, upper } from '@/core/ids'
import type { Texts } from '@/core/texts'
import { _getAnimal } from '@/models/clients/animals'
import type { Client } from '@/models/clients/Client'
import type { Holding } from '@/models/clients/Holding'
import { holdingSpeciesJSON } from '@/static/clients'

/** Where these animals live. Of those that nobody knows, the client's only holding. */
export function holdingsOf(client: Client | null, animals: readonly { UID: string }[]): Holding[] {
  const all = client?.Holdings ?? []
  // Unknown animals and those without a holding drop out here, so an empty set means that nobody
  // knows. A single holding then stands in for the answer; of several, the filter leaves none
  // rather than a guess.
  const ids = new Set(animals.map(({ UID }) => upper(_getAnimal(UID)?.HoldingID)).filter(Boolean))
  return ids.size || all.length > 1 ? all.filter(({ ID }) => ids.has(upper(ID))) : all
}

export const numbersOf = (holdings: readonly Holding[], texts: Texts): string =>
  holdings.map(({ Number: number }) => number).filter(Boolean).join(', ') || texts.NotSpecified

/** "Cattle"; nothing where different ones live, or nobody knows. */
export function speciesIn(holdings: readonly Holding[], texts: Texts): string {
  const species = new Set(holdings.map(({ Species }) => Species))
  const known = species.size === 1 && holdingSpeciesJSON.find(({ ID }) => sameId(ID, holdings[0]!.Species))
  return known ? texts[known.Name] : ''
}
