import { toRaw } from 'vue'

/** An entry of a type-ahead list: the text on show and what it stands for, mostly an ID. */
export interface LookupItem<D = string> {
  value: string
  data: D
}

const folded = new Map<string, string>([['æ', 'a'], ['Æ', 'a'], ['œ', 'o'], ['Œ', 'o'], ['ø', 'o'], ['Ø', 'o']])

function foldLetter(letter: string): string {
  let plain = folded.get(letter)
  if (plain === undefined) {
    // An accent that stands for itself becomes a blank, which the search passes over.
    plain = /\p{M}/u.test(letter) ? ' ' : letter.normalize('NFD').charAt(0).toLowerCase()
    folded.set(letter, plain)
  }
  return plain
}

/** Lower case without accents, letter for letter: a place in the result is the same place in the text. */
export const fold = (text: string): string => text.replace(/[^\0-\x7f]/g, foldLetter).toLowerCase()

const literally = (letter: string): string => letter.replace(/[.*+?^${}()|[\]\\]/, '\\$&')

/** Finds the typed letters in a folded text, also with blanks between them; a typed blank has to be there. */
export function patternFor(typed: string): RegExp | null {
  const words = fold(typed).split(/\s+/).filter(Boolean)
  return words.length ? new RegExp(words.map((word) => [...word].map(literally).join('\\s*')).join('\\s+'), 'g') : null
}

const prepared = new WeakMap<object, string[]>()

/** Folds a list once, not at every key. A list that has grown or shrunk is folded anew. */
export function foldedTexts(list: readonly LookupItem<unknown>[]): string[] {
  const lookup = toRaw(list)
  const known = prepared.get(lookup)
  if (known?.length === lookup.length) return known
  const texts = lookup.map((item) => fold(item.value ?? ''))
  prepared.set(lookup, texts)
  return texts
}

/** The entries that fit the typed text: equal ones first, then those that begin with it (15 before 150), then those with a word that does. */
export function bestMatches<D>(list: readonly LookupItem<D>[], typed: string, limit = 100): LookupItem<D>[] {
  const lookup = toRaw(list)
  const pattern = patternFor(typed)
  if (!pattern) return lookup.slice(0, limit)
  const whole = fold(typed).trim()
  const ranks: LookupItem<D>[][] = [[], [], [], [], []]
  foldedTexts(lookup).forEach((text, index) => {
    const place = text.search(pattern)
    if (place < 0) return
    const begins = text.startsWith(whole) && !/\w/.test(text.charAt(whole.length)) ? 1 : 2
    const rank = ranks[text === whole ? 0 : place === 0 ? begins : /\W/.test(text.charAt(place - 1)) ? 3 : 4]
    if (rank && rank.length < limit) rank.push(lookup[index]!)
  })
  return ranks.flat().slice(0, limit)
}

/** The only entry with exactly this text, whatever its case. */
export function exactMatch<D>(list: readonly LookupItem<D>[], typed: string): LookupItem<D> | null {
  const wanted = typed.trim().toLowerCase()
  const found = toRaw(list).filter((item) => item.value?.toLowerCase() === wanted)
  return found.length === 1 ? found[0]! : null
}

/** The text cut where the typed letters begin and end; every second piece is a found one. */
export function cutAtMatches(text: string, typed: string): string[] {
  const pattern = patternFor(typed)
  const pieces: string[] = []
  let end = 0
  for (const match of pattern ? fold(text).matchAll(pattern) : []) {
    pieces.push(text.slice(end, match.index), text.slice(match.index, end = match.index + match[0].length))
  }
  return [...pieces, text.slice(end)]
}
