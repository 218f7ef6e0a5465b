import { beforeAll, beforeEach, expect, test } from 'vitest'
import { session } from '@/core/session'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { ClientCats } from '@/static/clients'
import { clientColumns } from './clientRow'
import { foundByWords, searchClients, type ClientSearch } from './clients'
import { openStore } from './opening'
import { inBatch, read, write } from './store'
import { Clients } from './tables'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  // Searches filter by this practice, so it must equal the `PracticeID` that `store` writes, or
  // nothing would be found.
  session.currentPractice = 'P'
})
beforeEach(() => write([{ sql: 'DELETE FROM Clients', params: [] }], ''))

interface Given {
  forename?: string
  surname: string
  holding?: string
  line1?: string
  animals?: number
  favourite?: boolean
}

const store = (clients: Given[]) =>
  inBatch('', (batch) => clients.forEach(({ forename = '', surname, holding, line1 = '', animals = 0, favourite = false }, index) => {
    const client = {
      Forename: forename,
      Surname: surname,
      Address: { Line1: line1 },
      Holdings: holding ? [{ ID: `h${index}`, Name: holding, Animals: animals }] : [],
      Animals: animals,
      Favourite: favourite,
      Phone: '',
    } as never
    const row = { ...clientColumns(client), PracticeID: 'P', ID: `C${index}`, Data: JSON.stringify(client), DateModified: '', Dirty: false }
    // The values go in by position, so they are put in the order of `Clients.columns`.
    Clients.put(Clients.columns.map((column) => row[column as keyof typeof row]) as never, batch)
  }))

/**
 * Names keep the order of the lines, so expectations cover the ranking too.
 */
const find = async (search: Partial<ClientSearch>) => {
  const { lines, count, letter } = await searchClients({ text: '', category: ClientCats.All, letter: 'a', parts: ['', '', '', ''], ...search })
  return { names: lines.map((line) => line.FullName), count, letter }
}

const many = (count: number, surname: (index: number) => string): Given[] =>
  Array.from({ length: count }, (_, index) => ({ forename: `F${index}`, surname: surname(index) }))

test('a long list shows one letter, a short one everybody, and a search looks through all', async () => {
  // Five initials with 50 clients each: 250 exceeds `enoughClients`, so only one letter is listed
  // while the count stays 250.
  await store(many(250, (index) => `${'abcde'[index % 5]}x`))
  expect(await find({ letter: 'c' })).toMatchObject({ count: 250, letter: 'c', names: { length: 50 } })
  // Nobody is filed under "z", so the first initial there is, "a", takes its place.
  expect(await find({ letter: 'z' })).toMatchObject({ letter: 'a', names: { length: 50 } })
  // A text makes the letter irrelevant: "ex" finds the 50 under "e" although "c" was asked for.
  expect(await find({ letter: 'c', text: 'ex' })).toMatchObject({ count: 50, names: { length: 50 } })
  // Leaves C0 to C79. With 80 clients there is no choice of letters, and "c" no longer narrows the
  // list.
  await write([{ sql: 'DELETE FROM Clients WHERE CAST(substr(ID, 2) AS INTEGER) >= 80', params: [] }], '')
  expect(await find({ letter: 'c' })).toMatchObject({ count: 80, names: { length: 80 } })
  await store(many(150, () => 'Walsh'))
  // The count goes beyond the lines: 150 fit, but a search returns at most 100.
  expect(await find({ letter: 'c', text: 'walsh' })).toMatchObject({ count: 150, names: { length: 100 } })
})

const people: Given[] = [
  { forename: 'Seán', surname: 'Müller', holding: 'Côte', line1: 'Nord 5%', animals: 3, favourite: true },
  { forename: 'Ann', surname: "O'Brien", holding: 'Home', line1: 'Mullingar' },
  { forename: 'Muldoon', surname: 'Gray', line1: 'Slane_Road' },
  { forename: '<b>x</b>', surname: '', animals: 1 },
  { forename: 'Fiona', surname: 'Simulant', line1: 'BT47 1AB' },
]
/**
 * Parts are numbered surname, forename, holdings, address. Those left out become empty text, which
 * adds no condition.
 */
const all = (parts: Partial<Record<0 | 1 | 2 | 3, string>>) => ({ parts: [0, 1, 2, 3].map((part) => parts[part as 0] ?? '') as never })

// The first case has one client for each rank of "mul": Müller starts a surname (0), Muldoon a
// forename (1), Mullingar another word (2), and Simulant has it inside (3). Without a text, order
// follows the search column, where "<b>x</b>", lacking a surname, is filed under its forename and
// sorts before the letters.
test.each<[string, Partial<ClientSearch>, string[]]>([
  ['surnames first, then forenames, other words and parts of words', { text: 'mul' }, ['Seán Müller', 'Muldoon Gray', "Ann O'Brien", 'Fiona Simulant']],
  ['accents on either side', { text: 'SEAN mü' }, ['Seán Müller']],
  ['words in any order, in any place', { text: 'home ann' }, ["Ann O'Brien"]],
  ['a name as lists write it', { text: 'Simulant, Fiona' }, ['Fiona Simulant']],
  ['a postcode without its blank', { text: 'bt471ab' }, ['Fiona Simulant']],
  ['a postcode without its blank, as an address', all({ 0: 'sim', 3: 'bt471ab' }), ['Fiona Simulant']],
  ['apostrophes or none', { text: 'obrien' }, ["Ann O'Brien"]],
  ['signs of the pattern language as they are', { text: '5%' }, ['Seán Müller']],
  ['markup as text', { text: '<b>' }, ['<b>x</b>']],
  ['a part only where it stands', all({ 3: 'mul' }), ["Ann O'Brien"]],
  ['several parts at once', all({ 0: 'mul', 1: 'sean', 2: 'cote' }), ['Seán Müller']],
  ['a wild card typed into a part', all({ 3: '_' }), ['Muldoon Gray']],
  ['no parts beside a text', { ...all({ 0: 'gray' }), text: 'home' }, ["Ann O'Brien"]],
  ['with holdings', { category: ClientCats.Holdings }, ['Seán Müller', "Ann O'Brien"]],
  ['without holdings', { category: ClientCats.NoHoldings }, ['<b>x</b>', 'Muldoon Gray', 'Fiona Simulant']],
  ['with animals', { category: ClientCats.Animals }, ['<b>x</b>', 'Seán Müller']],
  ['without animals, by a text', { category: ClientCats.NoAnimals, text: 'mul' }, ['Muldoon Gray', "Ann O'Brien", 'Fiona Simulant']],
  ['favourites', { category: ClientCats.Favourites }, ['Seán Müller']],
  ['others', { category: ClientCats.NoFavourites, text: 'gray' }, ['Muldoon Gray']],
])('finds %s', async (_, search, names) => {
  await store(people)
  expect((await find(search)).names).toEqual(names)
})

test('a search reads its index alone', async () => {
  const plan = await read<{ detail: string }>(`EXPLAIN QUERY PLAN ${foundByWords(['a'], ClientCats.NoHoldings, 100)}`, ['P', 'a'])
  // Fails once the inner query needs a column outside this index, for instance through a new
  // category condition. Whole rows should be looked up only for the lines shown.
  expect(plan.map((step) => step.detail).join()).toContain('USING COVERING INDEX by_Clients_PracticeID_Search')
})
