import { shallowRef } from 'vue'
import { session } from '@/core/session'
import { ClientCats } from '@/static/clients'
import { mayBePostcode, searchText } from './searchText'
import type { Value } from './statements'
import { read } from './store'

/** A line of the client list, read from its row without building the record. */
export interface ClientLine {
  ID: string
  Forename: string
  Surname: string
  FullName: string
  Address: string
  /** Each with its animals: "Home (120), Hill (35)". */
  Holdings: string
  Phone: string
  Favourite: 'true' | 'false'
  Dirty: 'true' | 'false'
}

export interface ClientSearch {
  text: string
  /** One of `ClientCats`. */
  category: number
  /** Narrows a long list without a search text. */
  letter: string
  /** What the single parts must hold: surname, forename, holdings, address. They don't count while there is a text. */
  parts: readonly [string, string, string, string]
}

export interface FoundClients {
  lines: ClientLine[]
  /** How many fit, also those beyond the lines. */
  count: number
  /** The initials from which to choose; none when all clients are shown or a text was searched. */
  letters: string[]
  letter: string
}

/** A search gives its best so many. Without a search text, a longer list shows one letter. */
export const enoughClients = 100

/** Changes whenever stored clients have changed; lists then read them anew. */
export const clientsChanged = shallowRef(0)

const categories: Record<number, string> = {
  [ClientCats.All]: '',
  [ClientCats.Holdings]: " AND Holdings <> ''",
  [ClientCats.NoHoldings]: " AND Holdings = ''",
  [ClientCats.Animals]: ' AND Animals > 0',
  [ClientCats.NoAnimals]: ' AND Animals = 0',
  [ClientCats.Favourites]: " AND Favourite = 'true'",
  [ClientCats.NoFavourites]: " AND Favourite = 'false'",
}

/** The practice's clients whose row holds the typed words, best ones first, or those of a letter. `limit` is for searches. */
export function searchClients(search: ClientSearch, limit = enoughClients): Promise<FoundClients> {
  // Lists write a surname with a comma.
  const words = searchText(search.text).split(/[ ,]+/).filter(Boolean)
  return words.length ? findWords(words, search.category, limit) : listClients(search)
}

async function findWords(words: string[], category: number, limit: number): Promise<FoundClients> {
  const lines = await readLines(foundByWords(words, category, limit), 'rank, name', [session.currentPractice, ...words])
  return { lines, count: lines[0]?.count ?? 0, letters: [], letter: '' }
}

/** Its parameters are the practice and the words. */
export function foundByWords(words: string[], category: number, limit: number): string {
  const rank = words.map((_, index) => rankOf(`?${index + 2}`)).join(' + ')
  const fitting = `FROM Clients WHERE PracticeID = ?1${categories[category]}${words.map(holds).join('')}`
  // Counting apart is twice as fast as in the same pass, which would have to keep every row.
  return `SELECT rowid AS row, Search AS name, ${rank} AS rank, (SELECT count(*) ${fitting}) AS count ${fitting} ORDER BY rank, name LIMIT ${limit}`
}

const holds = (word: string, index: number): string => {
  const found = `instr(Search, ?${index + 2})`
  return mayBePostcode(word) ? ` AND (${found} OR instr(replace(Search, ' ', ''), ?${index + 2}))` : ` AND ${found}`
}

/** 0 at the start of the surname, 1 of the forename, 2 of any other word, 3 within one. */
const rankOf = (word: string): string =>
  `CASE instr(Search, char(10) || ${word}) WHEN 1 THEN 0 WHEN 0 THEN CASE WHEN instr(Search, ' ' || ${word}) OR instr(Search, char(9) || ${word}) THEN 2 ELSE 3 END ELSE 1 END`

async function listClients({ category, letter, parts }: ClientSearch): Promise<FoundClients> {
  const patterns = parts.flatMap(patternOf)
  const fits = `PracticeID = ?${categories[category]}${patterns.map(fitsPattern).join('')}`
  const params: Value[] = [session.currentPractice, ...patterns]
  const initials = await read<{ letter: string; count: number }>(
    `SELECT substr(Search, 2, 1) AS letter, count(*) AS count FROM Clients WHERE ${fits} GROUP BY 1 ORDER BY 1`,
    params,
  )
  const count = initials.reduce((sum, initial) => sum + initial.count, 0)
  const letters = count > enoughClients ? initials.map((initial) => initial.letter) : []
  const chosen = letters.includes(searchText(letter)) ? searchText(letter) : (letters[0] ?? '')
  const found = `SELECT rowid AS row, Search AS name FROM Clients WHERE ${fits}${letters.length ? ' AND substr(Search, 2, 1) = ?' : ''}`
  return { lines: await readLines(found, 'name', letters.length ? [...params, chosen] : params), count, letters, letter: chosen }
}

/** None of the marks is a blank. */
const fitsPattern = (pattern: string): string => ` AND ${mayBePostcode(pattern) ? "replace(Search, ' ', '')" : 'Search'} LIKE ? ESCAPE '\\'`

const marks = ['\n', '\n', '\t', '\t']

/** Each part of the column has its mark before it and nowhere else, so the pattern finds the text in that part only. */
function patternOf(text: string, part: number): string[] {
  const words = searchText(text).replace(/[%_\\]/g, '\\$&')
  const typed = mayBePostcode(words) ? words.replaceAll(' ', '') : words
  return typed ? [`${marks.slice(0, part + 1).join('%')}%${typed}%${marks.slice(part + 1).map((mark) => `${mark}%`).join('')}`] : []
}

/** `found` reads the index alone; only the rows that will be shown are looked up. */
const readLines = (found: string, order: string, params: Value[]): Promise<(ClientLine & { count?: number })[]> =>
  read(
    `SELECT found.*, ID, FullName, Favourite, Dirty, Data ->> 'Forename' AS Forename, Data ->> 'Surname' AS Surname, Data ->> 'Phone' AS Phone,
    concat_ws(', ', nullif(Data ->> '$.Address.Line1', ''), nullif(Data ->> '$.Address.Postcode', '')) AS Address,
    (SELECT group_concat((value ->> 'Name') || ' (' || (value ->> 'Animals') || ')', ', ') FROM json_each(Data, '$.Holdings')) AS Holdings
    FROM (${found}) AS found CROSS JOIN Clients ON Clients.rowid = found.row ORDER BY ${order}`,
    params,
  )

/** How many clients the practice has on this device. */
export async function countClients(): Promise<number> {
  const [row] = await read<{ count: number }>('SELECT count(*) AS count FROM Clients WHERE PracticeID = ?', [session.currentPractice])
  return row?.count ?? 0
}
