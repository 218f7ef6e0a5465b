import { computed, shallowRef } from 'vue'
import { localText } from '@/core/dates'
import { upper } from '@/core/ids'
import { removeHyphensSpacesAndLowerCase } from '@/core/values'
import type { AnimalRecord } from '@/data/contract/animals'
import { addFlatAnimalStats, type Animal } from './animalStats'

export type { Animal } from './animalStats'

/**
 * The live animals of the client open now, as plain data. A change replaces the list, never an entry's place in it:
 * whatever is worked out from it follows once.
 */
export const animalsLookup = shallowRef<readonly Animal[]>([])

/** The same as entries of a type-ahead list. */
export const _animalsLookup = computed(() => animalsLookup.value.map(({ Name, ID }) => ({ value: Name, data: ID })))

const plain = (text: string | null | undefined): string => removeHyphensSpacesAndLowerCase(text ?? '')

/** A wand reads the digits of an electronic tag; some put letters or blanks between them. */
export const digits = (tag: string): string => tag.replace(/\D/g, '')

const maps = computed(() => {
  const byID = new Map<string, Animal>()
  const byManagementID = new Map<string, Animal[]>()
  const byTag = new Map<string, Animal>()
  for (const animal of animalsLookup.value) {
    byID.set(upper(animal.ID), animal)
    const management = plain(animal.ManagementID)
    if (management) byManagementID.set(management, [...(byManagementID.get(management) ?? []), animal])
    if (animal.RFID) byTag.set(digits(animal.RFID), animal)
  }
  return { byID, byManagementID, byTag }
})

/** One of the lookup. */
export const inLookup = (id: string | null | undefined): Animal | null => maps.value.byID.get(upper(id)) ?? null

/**
 * Animals with which a visit deals although they aren't in the lookup: those of the client's other farms, and those that have
 * left. Groups, counts and graphs don't know them.
 */
const beside = shallowRef<ReadonlyMap<string, Animal>>(new Map())

export const animalsBeside = (): string[] => [...beside.value.keys()]

/** Has them found by their IDs, whichever farm is theirs. */
export function keepBeside(records: readonly AnimalRecord[]): void {
  if (records.length) beside.value = new Map([...beside.value, ...records.map((record) => [upper(record.ID), addFlatAnimalStats(record)] as const)])
}

export const _getAnimal = (id: string | null | undefined): Animal | null => inLookup(id) ?? beside.value.get(upper(id)) ?? null

/** All animals with this management ID, blanks, hyphens and case apart: nothing keeps a farm from giving one twice. */
export const getAnimalsByManagementID = (id: string): readonly Animal[] => maps.value.byManagementID.get(plain(id)) ?? []

/** The animal that wears this electronic tag. */
export const getAnimalByTag = (tag: string): Animal | null => (digits(tag) && maps.value.byTag.get(digits(tag))) || null

export const getOfficialAnimalIDFromID = (id: string): string => _getAnimal(id)?.AnimalID || 'Unknown'

/** Enters records, each in place of the one with its ID, and takes out those that have left. */
export function updateLookup(records: readonly AnimalRecord[], gone: (id: string) => boolean = () => false): void {
  const now = localText()
  const entered = new Map(records.map((record) => [upper(record.ID), record]))
  const kept = animalsLookup.value.filter(({ ID }) => !entered.has(upper(ID)) && !gone(upper(ID)))
  animalsLookup.value = [...kept, ...[...entered.values()].map((record) => addFlatAnimalStats(record, now))]
}

export function emptyLookup(): void {
  animalsLookup.value = []
  beside.value = new Map()
}

type Identity = Pick<Animal, 'ManagementID' | 'AnimalID'>
const collator = new Intl.Collator('en', { numeric: true })

/** By management ID, then by official ID, 2 before 10. Animals without a management ID come last. */
export function inOrder<T extends { [Field in keyof Identity]: unknown }>(list: readonly T[]): T[] {
  const text = (value: unknown): string => String(value ?? '')
  const compare = (one: T, other: T): number =>
    Number(!one.ManagementID) - Number(!other.ManagementID) || collator.compare(text(one.ManagementID), text(other.ManagementID))
    || collator.compare(text(one.AnimalID), text(other.AnimalID))
  return [...list].sort(compare)
}

const prepared = new WeakMap<readonly object[], string[]>()

/** The texts that a search compares, made once for all keys: management ID and official ID, divided by a line break. */
function textsOf(list: readonly { [Field in keyof Identity]: unknown }[]): string[] {
  const known = prepared.get(list) ?? list.map((animal) => `${plain(String(animal.ManagementID ?? ''))}\n${plain(String(animal.AnimalID ?? ''))}`)
  prepared.set(list, known)
  return known
}

const ranks = { none: -1, beginsManagementID: 0, inManagementID: 1, endsOfficialID: 2, inOfficialID: 3 } as const

function rankOf(ids: string, typed: string): number {
  const place = ids.indexOf(typed)
  if (place <= 0) return place
  if (place < ids.indexOf('\n')) return ranks.inManagementID
  return ids.endsWith(typed) ? ranks.endsOfficialID : ranks.inOfficialID
}

/** Tells by its place in the list whether an animal's management or official ID holds the typed text, blanks, hyphens and case apart. */
export function idFilter(list: readonly { [Field in keyof Identity]: unknown }[], text: string, managementOnly: boolean): (index: number) => boolean {
  const typed = plain(text)
  const texts = textsOf(list)
  if (!typed) return () => true
  return (index) => {
    const rank = rankOf(texts[index]!, typed)
    return rank > ranks.none && (!managementOnly || rank < ranks.endsOfficialID)
  }
}

const orders = new WeakMap<readonly Animal[], Animal[]>()

/** The animals in the order in which lists show them, sorted once. */
function ordered(records: readonly Animal[]): readonly Animal[] {
  const known = orders.get(records) ?? inOrder(records)
  orders.set(records, known)
  return known
}

/**
 * The animals that fit the typed text, which counts from its second character on; the first ten unless all are wanted.
 * Those whose management ID begins with it come first: the next digit is then one tap.
 */
export function getFilteredAnimals(text: string, managementOnly = false, all = false, records: readonly Animal[] = animalsLookup.value): Animal[] {
  const herd = ordered(records)
  const texts = textsOf(herd)
  const typed = plain(text).length > 1 ? plain(text) : ''
  const limit = all ? Infinity : 10
  const found: Animal[][] = [[], [], [], []]
  for (let index = 0; index < herd.length && found[0]!.length < limit; index++) {
    const animal = herd[index]!
    const rank = rankOf(texts[index]!, typed)
    if (rank === ranks.none || (managementOnly && rank >= ranks.endsOfficialID)) continue
    if (found[rank]!.length < limit) found[rank]!.push(animal)
  }
  return found.flat().slice(0, limit)
}

/** The animals of the lookup whose IDs fit, given as the management ID, a line break and the official ID. */
export function animalsWithIDs(fit: (ids: string) => boolean): Animal[] {
  const herd = ordered(animalsLookup.value)
  const texts = textsOf(herd)
  return herd.filter((_, index) => fit(texts[index]!))
}
