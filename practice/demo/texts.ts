import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Named } from '@/core/values'
import type { Culture } from '@/data/contract/answers'

/** In which the data files are written. */
const languages = ['en', 'fr', 'de']

/** One row of a data file: the text in each language, and what follows it. */
export interface Row {
  texts: string[]
  rest: string[]
}

export const columns = (line: string): string[] => line.split('|').map((column) => column.trim())

export function readRow(line: string): Row {
  const all = columns(line)
  return { texts: all.slice(0, languages.length), rest: all.slice(languages.length) }
}

/** The sections of a data file by their heading. The lines above the first heading explain the file. */
export function readSections(file: string): Map<string, string[]> {
  const sections = new Map<string, string[]>()
  let lines: string[] = []
  for (const line of readFileSync(new URL(`./${file}`, import.meta.url), 'utf8').split(/\r?\n/)) {
    if (line.startsWith('# ')) sections.set(line.slice(2), lines = [])
    else if (line.trim()) lines.push(line)
  }
  return sections
}

/** An ID that is the same at every start. */
export function idOf(text: string): string {
  const hex = createHash('sha1').update(text).digest('hex').toUpperCase()
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-A${hex.slice(17, 20)}-${hex.slice(20, 32)}`
}

const lists = new Map([...readSections('lists.txt')].map(([name, lines]) => [name, lines.map(readRow)]))

export const rowsOf = (name: string): Row[] => lists.get(name) ?? []

/** The text in a culture's language; English where there is no translation. */
export const textOf = (row: Row, culture: Culture): string => row.texts[languages.indexOf(culture.slice(0, 2))] || row.texts[0]!

export const listOf = (name: string, culture: Culture): Named[] =>
  rowsOf(name).map((row) => ({ ID: row.rest[0] ?? idOf(`${name}/${row.texts[0]}`), Name: textOf(row, culture) }))

const dictionary = new Map([...lists.values(), [...readSections('history.txt').values()].flat().map(readRow)].flat().map((row) => [row.texts[0]!, row]))

/** A text that is known by its English. */
export function say(english: string, culture: Culture): string {
  const row = dictionary.get(english)
  return row ? textOf(row, culture) : english
}
