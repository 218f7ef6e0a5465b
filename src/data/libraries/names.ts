import type { Ref } from 'vue'
import { upper } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import type { LibraryName } from './list'
import { idInMemory, nameInMemory } from './lookups'

/** What a list calls its entries, by ID in upper case. Read when somebody asks for one. */
export type Names = Readonly<Ref<Readonly<Record<string, string | null>>>>

const translated = new WeakMap<Texts, ReadonlyMap<LibraryName, Names>>()

/** From now on, whoever has these texts can ask for the names of their language. Those on screen answer from the lists in memory. */
export const addNames = (texts: Texts, names: ReadonlyMap<LibraryName, Names>): void => void translated.set(texts, names)

type Lists = LibraryName | readonly LibraryName[]

/** What the practice's lists call an entry in the language of the texts, else on the screen; undefined when none of them has it. */
export function getNameFromId(lists: Lists, id: string | null | undefined, texts: Texts = res): string | undefined {
  if (!id) return undefined
  const [all, key, names] = [[lists].flat(), upper(id), translated.get(texts)]
  return all.map((list) => names?.get(list)?.value[key]).find(Boolean) ?? all.map((list) => nameInMemory(list, key)).find(Boolean)
}

type Chosen = readonly (string | null)[]

/** Of entries that a record names by their IDs and, as they were called on its day, by their names. */
export const getNamesFromIds = (lists: Lists, ids: Chosen = [], stored: Chosen = [], texts: Texts = res): string[] =>
  Array.from({ length: Math.max(ids.length, stored.length) }, (_, place) => getNameFromId(lists, ids[place], texts) ?? stored[place] ?? '').filter(Boolean)

/** Of an entry that a record has by its name alone, from the list on the screen. */
export const getNameFromName = (
  list: LibraryName,
  name: string,
  texts: Texts = res,
): string => (texts === res || !name ? name : (getNameFromId(list, idInMemory(list, name), texts) ?? name))

/** The names of the chosen comments and the typed note, as people read them. IDs that the list doesn't hold are left out. */
export const commentWords = (ids: readonly string[], note: string, list: LibraryName, texts: Texts = res, between = ', '): string =>
  [...getNamesFromIds(list, ids, [], texts), note].filter(Boolean).join(between)

/** The same as some records store it, joined by ",". */
export const mergeLookupComments = (ids: readonly string[], note: string, list: LibraryName): string => commentWords(ids, note, list, res, ',')
