import { reactive } from 'vue'
import type english from '../../public/scripts/locale/en.json'
import { platform } from '@/platform'
import { feedback, RecordError } from './errors'
import { format } from './format'
import { session } from './session'

export { format }

/** The key of a text: its English words in upper camel case, placeholders spelled FORMATO0FORMATC. */
export type TextKey = keyof typeof english

export type Texts = Readonly<Record<TextKey, string>>

/** The texts of the language on screen. A key without a text gives the key itself, so that the fault shows. */
export const res: Texts = new Proxy(reactive({} as Record<string, string>), {
  get: (texts, key, receiver) => Reflect.get(texts, key, receiver) ?? (typeof key === 'string' ? key : undefined),
}) as Record<TextKey, string>

/** The locale on screen, one of the country IDs below. */
export let resCode = 'en-gb'

export interface Country {
  ID: string
  Name: TextKey
}

export interface Language {
  Name: TextKey
  /** Whoever can't read the language on screen finds theirs by it. */
  OwnName: string
  Code: string
  Countries: readonly Country[]
}

/** A new one also needs its texts in `locale/`, and its place in `scripts/texts.mjs`, `app/language.ts` and `ui/language.ts`. */
export const availableLanguages: readonly Language[] = [
  { Name: 'Dutch', OwnName: 'Nederlands', Code: 'nl', Countries: [{ ID: 'nl-be', Name: 'Belgium' }, { ID: 'nl-nl', Name: 'Netherlands' }] },
  {
    Name: 'English',
    OwnName: 'English',
    Code: 'en',
    Countries: [{ ID: 'en-gb', Name: 'UK' }, { ID: 'en-ie', Name: 'Ireland' }, { ID: 'en-au', Name: 'Australia' }, { ID: 'en-nz', Name: 'NewZealand' }],
  },
  {
    Name: 'French',
    OwnName: 'Français',
    Code: 'fr',
    Countries: [{ ID: 'fr-fr', Name: 'France' }, { ID: 'fr-ch', Name: 'Switzerland' }, { ID: 'fr-be', Name: 'Belgium' }],
  },
  {
    Name: 'German',
    OwnName: 'Deutsch',
    Code: 'de',
    Countries: [{ ID: 'de-de', Name: 'Germany' }, { ID: 'de-at', Name: 'Austria' }, { ID: 'de-ch', Name: 'Switzerland' }],
  },
  { Name: 'Portuguese', OwnName: 'Português', Code: 'pt', Countries: [{ ID: 'pt-pt', Name: 'Portugal' }] },
  { Name: 'Spanish', OwnName: 'Español', Code: 'es', Countries: [{ ID: 'es-es', Name: 'Spain' }] },
]

/** A language gives its first country; a country must be one of ours, or the texts are British. */
export function getDefaultLanguageCode(code: string | null | undefined): string {
  const wanted = (code || 'en-gb').toLowerCase()
  if (wanted.length === 2) return availableLanguages.find((language) => language.Code === wanted)?.Countries[0]?.ID ?? 'en-gb'
  return availableLanguages.some((language) => language.Countries.some((country) => country.ID === wanted)) ? wanted : 'en-gb'
}

/** Libraries and dictionaries have one English for all its countries. */
export const libraryCulture = (code = resCode): string => (code.startsWith('en') ? 'en' : code)

/** Every culture in which the practice keeps its libraries, joined by ",". */
export const getAllResCodes = (): string =>
  [...new Set(availableLanguages.flatMap((language) => language.Countries.map((country) => libraryCulture(country.ID))))].join(',')

const afterChange = new Set<(code: string) => void>()
/** Runs after every change of language, for what keeps translated texts of its own. */
export const onLanguage = (told: (code: string) => void): void => void afterChange.add(told)

/** Loads the texts for a language or country. Throws when there are none to be had; those on screen then stay. */
export async function _setRes(code: string | null | undefined): Promise<void> {
  const locale = getDefaultLanguageCode(code)
  const texts = await readTexts(locale)
  resCode = locale
  const target = res as Record<string, string>
  for (const key of Object.keys(target)) if (!(key in texts)) delete target[key]
  Object.assign(target, texts)
  for (const told of afterChange) told(locale)
}

async function readTexts(locale: string): Promise<Record<string, string>> {
  const texts = (await downloadedTexts(locale)) ?? (await shippedTexts(libraryCulture(locale)))
  return session.isBrisvo ? texts : inWordsOfFarmers(texts)
}

/** Under the same key, with this at its end: farmers have events where vets have tasks and visits. */
const forFarmers = 'ForFarmers'

function inWordsOfFarmers(texts: Record<string, string>): Record<string, string> {
  const own = Object.entries(texts).filter(([key]) => key.endsWith(forFarmers)).map(([key, text]) => [key.slice(0, -forFarmers.length), text])
  return { ...texts, ...Object.fromEntries(own) }
}

const locales = new WeakMap<Texts, string>()

/** The locale that these texts are in. */
export const localeOf = (texts: Texts): string => locales.get(texts) ?? resCode

/** For a document in another language than the app's. Throws when there are no such texts. */
export async function textsOf(code: string | null | undefined): Promise<Texts> {
  const locale = getDefaultLanguageCode(code)
  if (locale === resCode) return res
  const texts = (await readTexts(locale)) as Texts
  locales.set(texts, locale)
  return texts
}

/** A dictionary that the practice sent wins over the shipped one; a damaged one is reported and passed over. */
async function downloadedTexts(locale: string): Promise<Record<string, string> | null> {
  try {
    const file = await platform.files.read(`Brisvo/Resources/${locale}.json`)
    return file && { ...(await shippedTexts(libraryCulture(locale))), ...JSON.parse(await file.text()) }
  } catch (failure) {
    feedback(failure, 'Error reading contents of res json file from filesystem')
    return null
  }
}

async function shippedTexts(culture: string): Promise<Record<string, string>> {
  const answer = await fetch(`/scripts/locale/${culture}.json`).catch((failure: unknown) => failure)
  if (answer instanceof Response && answer.ok) return (await answer.json()) as Record<string, string>
  feedback(answer instanceof Response ? answer.statusText : answer, 'Error getting res json via http')
  throw new Error(`No texts for ${culture}`)
}

/** A word of a label within a sentence. German nouns keep their capitals. */
export const withinSentence = (word: string, texts: Texts): string => (localeOf(texts).startsWith('de') ? word : word.toLowerCase())

/** What a field says that has to be filled in: "Weight is required". */
export const missing = (name: string): string => format(res.FORMATO0FORMATCIsRequired, name)

/**
 * Some records hold a text as it stood on a screen. Finds its key by the words of any language; `former` has those that we have worded
 * better since.
 */
export function storedWords<Key extends TextKey>(
  words: Readonly<Record<Key, Readonly<Record<string, string>>>>,
  former: Readonly<Partial<Record<TextKey, readonly string[]>>> = {},
): (stored: string) => Key | undefined {
  const plain = (text: string): string => text.trim().toLowerCase().replaceAll('ß', 'ss').replaceAll('\u00a0', ' ')
  const known = new Map(
    (Object.keys(words) as Key[]).flatMap((key) => [...Object.values(words[key]), ...(former[key] ?? [])].map((text) => [plain(text), key])),
  )
  return (stored) => known.get(plain(stored))
}

/** In the language of a paper or screen. What nobody knows stays as it is. */
export function restated<Key extends TextKey>(stored: string, find: (stored: string) => Key | undefined, texts: Texts = res): string {
  const key = find(stored)
  return key ? texts[key] : stored
}

export const hasText = (key: string): key is TextKey => Object.hasOwn(res, key)

export const tryGetRes = (key: string | null | undefined, fallback: TextKey = 'Unknown'): string => (key && hasText(key) ? res[key] : res[fallback])

/** A text sent by the practice: either the text itself or the key of one of ours, with the texts for its placeholders. */
export interface Xlation {
  Type: string
  Value: string
  Xlations?: Xlation[] | null
}

/** The text in the language on screen. A key that we don't have gives "", or throws when strict. */
export function translateXlation(xlation: Xlation | null | undefined, strict = false): string {
  if (!xlation) return ''
  if (xlation.Type === 'Value') return xlation.Value
  if (xlation.Type === 'KeyValue' && hasText(xlation.Value))
    return format(res[xlation.Value], ...(xlation.Xlations ?? []).map((part) => translateXlation(part, strict)))
  if (xlation.Type !== 'KeyValue') RecordError(`Type attribute on Xlation object should be Value or KeyValue ${new Error().stack}`)
  if (strict) throw new Error('invalid')
  return xlation.Type === 'KeyValue' ? '' : xlation.Value
}

export function translateXlationWithFallback(xlation: Xlation | null | undefined, fallback: string): string {
  try {
    return translateXlation(xlation, true)
  } catch {
    return fallback
  }
}
