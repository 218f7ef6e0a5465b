import { calendarDays, startOfToday } from '@/core/dates'
import { format, onLanguage, res, storedWords, type TextKey, type Texts } from '@/core/texts'
import words from '../../locale/measures.json'
import { withItsComma } from './figures'

/** Ages of pooled samples and lines of older bills hold the word of their unit. */
export const measureOf = storedWords(words, { Weeks: ['Woche(n)'], Months: ['Monat(e)'], Years: ['Jahr(e)'] })

/** "12 hours", "1 day", "2.5 days", as they stand within a sentence. */
export const counted = (count: number | string, unit: 'Minutes' | 'Hours' | 'Days' | 'Weeks' | 'Months' | 'Years' | 'Animals', texts: Texts = res): string =>
  format(texts[`FORMATO0FORMATC${unit}`], withItsComma(String(typeof count === 'number' ? Number(count.toFixed(2)) : count)))

/** The time from a date to a day, "351 days"; null without one, and for one that is still to come then. */
export function daysSince(date: string | null | undefined, day = startOfToday()): string | null {
  const days = calendarDays(date, day)
  return days === null || days < 0 ? null : counted(days, 'Days')
}

/** What practices count products and services in, as they name it. */
const countedUnits = [
  'FORMATO0FORMATCUnits',
  'FORMATO0FORMATCPacks',
  'FORMATO0FORMATCProcedures',
  'FORMATO0FORMATCTubes',
  'FORMATO0FORMATCBoluses',
  'FORMATO0FORMATCTablets',
  'FORMATO0FORMATCSachets',
  'FORMATO0FORMATCDoses',
  'FORMATO0FORMATCDevices',
  'FORMATO0FORMATCCans',
  'FORMATO0FORMATCLitres',
  'FORMATO0FORMATCHours',
  'FORMATO0FORMATCAnimals',
  'FORMATO0FORMATCVisits',
  'FORMATO0FORMATCKilometres',
  'FORMATO0FORMATCBottles',
  'FORMATO0FORMATCSyringes',
] as const satisfies readonly TextKey[]

/** Found once for each language: a table of doses asks for each cell. */
const known = new WeakMap<Texts, Map<string, string>>()
onLanguage(() => void known.delete(res))

/** "20 tubes" of the unit "tube". One that nobody knows, such as "ml", is the same for any number. */
export function countedIn(count: string, unit: string, texts: Texts): string {
  // Older bills count services in "units".
  const texted = known.get(texts)
    ?? new Map([[texts.Units, texts.FORMATO0FORMATCUnits], ...countedUnits.map((key) => [format(texts[key], 1).slice(2), texts[key]] as const)])
  known.set(texts, texted)
  const text = texted.get(unit)
  return text && count ? format(text, count) : `${count} ${unit}`.trim()
}
