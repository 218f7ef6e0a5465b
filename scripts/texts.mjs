// Makes the dictionaries that the app loads (public/scripts/locale) from the texts in locale/, where each key
// has all its languages side by side. Fails when a language or a placeholder is missing.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const path = (relative) => fileURLToPath(new URL(relative, import.meta.url))
// Countries that share a language's texts; "de-ch" and others may differ in single keys.
export const locales = ['en', 'de-at', 'de-ch', 'de-de', 'es-es', 'fr-be', 'fr-ch', 'fr-fr', 'nl-be', 'nl-nl', 'pt-pt']
const languages = [...new Set(locales.map((locale) => locale.slice(0, 2)))]

const placeholders = (text) => [...new Set(text.match(/\{\d\}/g) ?? [])].sort().join(' ')

/** A text that puts an address together has a name of its own, and all parts of an address in each language's order. */
const named = { AddressLayout: '{0} {1} {2} {3} {4} {5}' }

/** What is wrong with one key's texts, in words. */
export function problemsOf(key, texts) {
  const expected = named[key] ?? [...new Set([...key.matchAll(/FORMATO(\d)FORMATC/g)].map(([, number]) => `{${number}}`))].sort().join(' ')
  return Object.entries({ ...Object.fromEntries(languages.map((language) => [language, texts[language]])), ...texts }).flatMap(([language, text]) => {
    if (!languages.includes(language) && !locales.includes(language)) return [`${key}: there is no language "${language}"`]
    if (typeof text !== 'string' || !text.trim()) return [`${key}: no text in "${language}"`]
    if (placeholders(text) !== expected) return [`${key}: the placeholders in "${language}" are "${placeholders(text)}", not "${expected}"`]
    return []
  })
}

/** All texts of locale/*.json in one, and the keys that two files give differently. */
export function readTexts(folder = path('../locale/')) {
  const all = {}
  const problems = []
  for (const file of readdirSync(folder).filter((name) => name.endsWith('.json')).sort()) {
    for (const [key, texts] of Object.entries(JSON.parse(readFileSync(folder + file, 'utf8')))) {
      if (all[key] && JSON.stringify(all[key]) !== JSON.stringify(texts)) problems.push(`${key}: ${file} and another file give different texts`)
      else problems.push(...problemsOf(key, texts))
      all[key] = texts
    }
  }
  return { all, problems }
}

const filesIn = (folder) => readdirSync(path(folder), { recursive: true }).filter((file) => /(?<!\.test)\.(ts|vue|html|js)$/.test(file)).map((file) => readFileSync(path(folder) + file, 'utf8'))

/** The keys that no code reads. Some are put together: from the words of a list, with a unit, or with the name of an edition's readers. */
export function unreadTexts() {
  const code = [...['../src/', '../practice/', '../vet/', '../public/scripts/'].flatMap(filesIn), readFileSync(path('../index.html'), 'utf8')].join('\n')
  const known = new Set([
    ...code.match(/\w+/g),
    ...(code.match(/'[^'\n]+'/g) ?? []).map((name) => name.replace(/[^A-Za-z]/g, '')),
    ...Object.keys(JSON.parse(readFileSync(path('../locale/releaseNotes.json'), 'utf8'))),
  ])
  const isRead = (key) => [key, key.replace(/ForFarmers$/, ''), key.replace(/(Minutes|Hours|Days|Weeks|Months|Years)$/, '')].some((one) => known.has(one))
  return Object.keys(readTexts().all).filter((key) => !isRead(key))
}

/** No line begins with "?" or "»", and 0 and 1.5 take the singular: "{0<2:jour|jours}". */
const inFrench = (text) => text.replace(/ (?=[?!:;%»])/g, '\u00a0').replace(/(?<=«) /g, '\u00a0').replace(/\{(\d):/g, '{$1<2:')

export function textOf(texts, locale) {
  const language = locale.slice(0, 2)
  const text = texts[locale] ?? texts[language]
  if (language === 'fr') return inFrench(text)
  return locale === 'de-ch' ? text.replaceAll('ß', 'ss') : text
}

export function writeDictionaries() {
  const { all, problems } = readTexts()
  if (problems.length) throw new Error(`The texts are not complete:\n${problems.join('\n')}`)
  const folder = path('../public/scripts/locale/')
  mkdirSync(folder, { recursive: true })
  const keys = Object.keys(all).sort()
  for (const locale of locales) {
    writeFileSync(`${folder}${locale}.json`, JSON.stringify(Object.fromEntries(keys.map((key) => [key, textOf(all[key], locale)])), null, 1))
  }
  return keys.length
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  try {
    console.log(`${writeDictionaries()} texts in ${languages.length} languages`)
  } catch (failure) {
    console.error(failure.message)
    process.exit(1)
  }
}
