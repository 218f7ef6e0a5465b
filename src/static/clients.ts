import type { TextKey } from '@/core/texts'

/** The categories by which the client list is filtered. */
export const ClientCats = { All: 0, Holdings: 1, NoHoldings: 2, Animals: 3, NoAnimals: 4, Favourites: 5, NoFavourites: 6 } as const

/** What a farm event is about. `Name` is the key of the text. */
export const farmEventTypesJSON = [{ ID: 1, Name: 'General' }, { ID: 2, Name: 'Vaccine' }, { ID: 3, Name: 'HealthPlan' }] as const satisfies {
  ID: number
  Name: TextKey
}[]

/** What a download of a client's animals does to the screen: nothing, a refresh, or a wait behind a spinner. */
export const ANIMALLOAD = { NONE: 1, UPDATE: 2, AFTER_WITH_SPINNER: 3 } as const

/** The kinds of animals that a holding can keep. `Name` is the key of the text. */
export const holdingSpeciesJSON = (['Camelids', 'Cattle', 'Goats', 'Horses', 'Pigs', 'Poultry', 'Sheep'] as const satisfies TextKey[]).map((name) => ({
  ID: name as string,
  Name: name,
}))

export const holdingTypeJSON: readonly { ID: string; Name: TextKey }[] = [
  { ID: 'dd733d24-4698-4b1e-9c89-737ad4b920ee', Name: 'BeefUnit' },
  { ID: '8fc3eead-d4c8-4a81-bc1b-0d2eed63fa0f', Name: 'BuffaloHerd' },
  { ID: 'e60509d6-0a1d-4beb-b041-f520ad238217', Name: 'CalfRearingUnit' },
  { ID: 'bf921109-e379-4179-995a-112a5dccf765', Name: 'DairyHerd' },
  { ID: '1865bffd-5f06-4255-8295-b43919ff32dd', Name: 'EquineYard' },
  { ID: '8891c904-7fc6-4add-9e86-ac021c5c9e87', Name: 'HeiferRearing' },
  { ID: '557eb2a4-d2db-4a9c-843a-c40a16ca075f', Name: 'Other' },
  { ID: 'bbe6e3e1-7440-4ac9-ad9a-0e5241152f35', Name: 'PigHerd' },
  { ID: 'b2c17d2e-c5f5-469a-9222-3481fe619b48', Name: 'PoultryBarn' },
  { ID: '13137ef3-8f80-4a86-94a5-a437d9bd6043', Name: 'PoultryEnrichedCage' },
  { ID: 'c379379c-5d91-4fee-9e7e-c848b8d27021', Name: 'PoultryFreeRange' },
  { ID: '0f99a25e-114b-4a04-8fc7-f83b9d5d12d4', Name: 'PoultryOrganic' },
  { ID: 'a2237f64-01af-46dc-a56a-c9808accf7fd', Name: 'PoultryRearing' },
  { ID: '2b54e3df-6465-4b8a-a47b-5da5a057f41f', Name: 'PoultryUnit' },
  { ID: 'd2e1b96c-022c-496b-9b77-e40aca41865d', Name: 'SheepFlock' },
  { ID: 'f2ca2412-1aa3-4d3e-9388-2a97ea48ed2a', Name: 'SucklerHerd' },
  { ID: 'ad757fec-ef6e-4c4c-8929-40c9a5a1961f', Name: 'YoungStock' },
]

/** The other species say nothing about the type. */
const usualHoldingType: Readonly<Record<string, TextKey>> = {
  Cattle: 'DairyHerd',
  Horses: 'DairyHerd',
  Pigs: 'PigHerd',
  Poultry: 'PoultryUnit',
  Sheep: 'SheepFlock',
}

/** The ID of the type that a holding of this species usually has. */
export const holdingTypeOf = (species: string): string | undefined => holdingTypeJSON.find(({ Name }) => Name === usualHoldingType[species])?.ID
