/*
 * Tests the summary of a client's herd, first as charts and counts on the screen, then as a
 * document for the client. The setup fills two shared places: the animal lookup and the current
 * client. Dates are reckoned back from one moment, so ages and periods come out the same on
 * whichever day the tests run. The first test changes the client's cell count limit and doesn't
 * restore it, so later checks can't count on 200.
 */
import { beforeAll, expect, test } from 'vitest'
import { localText, minusDays, minusMonths, type WallTime } from '@/core/dates'
import { session } from '@/core/session'
import { _setRes, res, textsOf } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import type { HoldingRecord } from '@/data/contract/clients'
import { aboutClient } from '@/logic/documents/about'
import { partsOfSummary, summarise, summaryDocument } from '@/logic/reports/summary'
import { updateLookup } from '@/models/clients/animals'
import { Client } from '@/models/clients/Client'
import { currentClient } from '@/models/clients/current'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'

const now = localText()
/**
 * Goes back by whole years first and then by days: ago(2, 8) is 96 months and 2 days ago, an age
 * just over 8.
 */
const ago = (days: number, years = 0): WallTime => minusDays(minusMonths(now, 12 * years), days)!

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  session.isBrisvo = true
  const animal = (ID: string, Sex: string, DOB: WallTime | null, fields: Partial<AnimalRecord> = {}) =>
    ({ ID, Sex, DOB, BreedCode: 'FR', BreedType: 'Suckler/Beef', ...fields }) as AnimalRecord
  // Three males and a female. Animal 3 has neither a birth date nor a breed type, to show what
  // becomes of gaps, and animal 4 has one cell count of 250.
  updateLookup([
    animal('1', 'Male', ago(2, 8)),
    animal('2', 'Male', ago(364), { BreedCode: 'AA' }),
    animal('3', 'Male', null, { BreedType: undefined }),
    animal('4', 'Female', ago(0, 20), { ICSCCStats: [{ DateAdded: ago(9), Result: 250 }] as AnimalRecord['ICSCCStats'] }),
  ])
  const holding = (ID: string, Animals: number) => ({ ID, Name: `Yard ${ID}`, Animals }) as HoldingRecord
  const past = (Date: WallTime, Name: string) => ({ Date, Name, Type: 'Fertility', Vet: 'Maeve', DataEntries: 3 })
  // The holdings add up to the client's 11 animals. Of the two visits one is 400 days old, outside
  // twelve months, the other 20 days.
  currentClient.value = new Client({
    ID: 'C',
    Animals: 11,
    SCC_Threshold: 200,
    Holdings: [holding('a', 4), holding('b', 7)],
    Tasks: [past(ago(400), 'Long ago'), past(ago(20), 'Lately')],
    Events: [past(ago(500), 'Sold')],
  })
})

test('the charts tell the herd by sex, use, age and breed, and the counts follow the client’s limits', () => {
  const client = currentClient.value!
  const summary = summarise(client, null)
  const [overview] = partsOfSummary(summary, res, '')
  // Flattens each chart to its categories followed by the values of each series, which is all that
  // is compared.
  const charts = overview!.above!.flatMap((one) => (one.kind === 'charts' ? one.charts : [])).map((
    { drawing: { categories, series } },
  ) => [categories, ...series.map(({ values }) => values)])
  // Three of four are male, hence 75.00%. By use, the animal without a breed type becomes Unknown.
  // By age it is missing altogether: males at 364 days and 8 years, and the female at 20, make
  // three. By breed, males come first: two FR and one AA, then one FR female.
  expect(charts).toEqual([
    [['Male - 75.00% (3)', 'Female - 25.00% (1)'], [3, 1]],
    [['Suckler/Beef - 75.00% (3)', 'Unknown - 25.00% (1)'], [3, 1]],
    [['0-1', '1-2', '2-3', '3-4', '4-5', '5-6', '6-7', '7-8', '8+'], [1, 0, 0, 0, 0, 0, 0, 0, 1], [0, 0, 0, 0, 0, 0, 0, 0, 1]],
    [['FR', 'AA'], [2, 1], [1, 0]],
  ])
  // Summarises again on each call, so a changed limit takes effect: 250 is above 200 but not above
  // 300.
  const highCounts = () => summarise(client, null).counts.find(({ name }) => name === 'HighScc')!.count
  expect(highCounts()).toBe(1)
  client.SCC_Threshold = 300
  expect(highCounts()).toBe(0)
})

test('the client’s copy has all charts, the holdings of the visit and the last twelve months, in the client’s language', async () => {
  const client = currentClient.value!
  // The visit names holding A where the client has a, so the two must match whatever the case. Its
  // notes have twelve lines, more than the document takes.
  const task = Object.assign(new Task(), {
    Title: 'Check',
    Type: 99,
    HoldingIDs: ['A'],
    Notes: Array.from({ length: 12 }, (_, line) => `line ${line + 1}`).join('\n'),
  })
  // The app itself is in English, so German labels show that the texts passed in were used.
  const texts = await textsOf('de')
  const inputs = { about: aboutClient(client, task), texts, locale: 'de', notes: '' }
  const sections = await summaryDocument(summarise(client, task)).sections(inputs)

  expect(sections.map(({ kind }) => kind)).toEqual(['text', 'heading', 'text', 'facts', 'doughnuts', 'charts', 'table'])
  const [visit, , where, facts, doughnuts, charts, visits] = sections
  expect(visit).toMatchObject({ text: expect.stringMatching(/^Titel: Check\nNotizen: line 1\n[^]*line 8$/) })
  // They may be about the client.
  const [visitOutside] = await summaryDocument(summarise(client, task)).sections({ ...inputs, isOut: true })
  expect(visitOutside).toEqual({ kind: 'text', text: 'Titel: Check' })
  expect(where).toMatchObject({ text: 'Yard a' })
  // The 4 animals of Yard a, the holding visited, not the client's 11.
  expect(facts).toMatchObject({ facts: expect.arrayContaining([{ label: 'Tiere', value: '4' }]) })
  const picture = { image: expect.stringContaining('data:image/jpeg') }
  expect([doughnuts, charts]).toMatchObject([{ doughnuts: [picture, picture] }, { charts: [picture, picture] }])
  // Arrays must match in length here too, so the single line proves that the visit of 400 days ago
  // is left out. The last cell is the number of days since the visit.
  expect(visits).toMatchObject({
    title: texts.Tasks,
    lines: [{ cells: [{}, { text: 'Lately' }, { text: texts.Fertility }, { text: 'Maeve' }, { text: '3' }, { text: '20' }] }],
  })
})
