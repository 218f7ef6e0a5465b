/*
 * Sends made-up libraries through the real storing and loading code and a real database, on a
 * scripted platform. `libraryIn` writes one text, mostly the name of a language, into each list.
 * The tests store that with `receive`, change the language or open a page, and then look for the
 * text in the refs of lookups.ts and in the rows of the tables. Database, session and lookups are
 * shared by all tests, so `beforeEach` puts them back to the same start.
 */
import { isRef } from 'vue'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { session } from '@/core/session'
import { _setRes, textsOf } from '@/core/texts'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import type { Libraries, Library } from '../contract/libraries'
import { download } from '../exchange'
import { openStore } from '../opening'
import { read, write } from '../store'
import { _getPermissions } from '../user/permissions'
import { reportLanguages, toggleReportLanguage } from '../user/reportLanguages'
import { SettingsModel, settings, useSettings } from '../user/settings'
import { libraries as sources, libraryNames, staticData } from './list'
import { _addEntryToUsersStatic, _getStaticCultures, _getStaticData, readNames, withOwnEntry, withoutOwnEntry } from './load'
import * as lookups from './lookups'
import { getNameFromId } from './names'
import { applyDatabaseDataForPage } from './pages'
import { GetLibrary, GetReportingLanguageLibraries, updateMyLibrary } from './update'
import { currentVet, practiceVets } from './vets'

/**
 * Includes the two former libraries. Asking for them does no harm: they just have no rows here.
 */
const all = Object.values(staticData)
/** The practice no longer sends these. */
const former = ['ProductsServices_Library', 'DorVex_Symptoms']

/** Each list holds one entry, which says its language. */
function libraryIn(text: string): Library {
  // Carries the fields of several kinds of entry at once, so that one array can serve most lists.
  // The nested arrays are empty but present, for code that goes through them.
  const one = [{ ID: 'a', Name: text, IsArchived: false, Species: 'Cattle', HoldingTypes: [], Categories: [], Tests: [] }]
  const products = [{ productId: 'p', itemName: text }]
  const billing = {
    StandardProducts: products,
    StandardServices: products,
    PracticeProducts: products,
    PracticeServices: products,
    DeliveryNoteServices: products,
  }
  const items = {
    StandardProductsActiveSubstances: [{ StdProductID: 'p', Name: text }],
    PracticeProductBatches: one,
    StockLocations: one,
    StockLocationsBranchLocations: one,
    Units: one,
    Route: one,
    StandardProductPresentations: [{ PresentationID: 'p', Name: text }],
    ServiceUnits: one,
  }
  // Some values are chosen for the tests below: the vets come unsorted and with IDs in small
  // letters, and each package is JSON text of its own, which list.ts parses.
  return {
    VetQuarvelSupportEmail: 'help@practice.example',
    Mobility: { Comments: one },
    Lameness: { CommonDiagnosis: one, OtherDiagnosis: one, Treatments: one, CowComments: one, LimbComments: one },
    Categories: { CategoriesOne: one, CategoriesTwo: one, CategoriesThree: one, CategoriesFour: one },
    PracticeVets: { VetDetails: [{ UserID: 'x', VetID: 'v1', FullName: 'Zoe' }, { UserID: 'user', VetID: 'v2', FullName: 'Ann' }] },
    Fertility: { Ovaries: one, UterusVagina: one, CowComments: one, TreatmentProtocols: one },
    Billing: { ...billing, ...items, StandardProductRouteWithdrawals: [{ StdProductID: 'p', RouteID: 'r', Comment: text }] } as unknown as Library['Billing'],
    Animal: { DisposalMethods: one },
    HeightsWeights: { Stages: one },
    LabTest: {
      SampleReasons: one,
      MastitisProtocols: one,
      DryOffProtocols: one,
      Packages: one.map((item) => JSON.stringify(item)),
      Labs: one,
      Protocols: [{ ID: 'g', Key: 'k', Name: text, Protocols: [] }],
      Samples: one,
      Categories: one,
    },
    Task: { Types: [{ ID: 1, Name: text }] },
    DorVex: { DorVexData: [{ dxId: 'd', dxName: text, symptoms: [] }] },
    Diagnoses: { Peverel: one, Treatments: one, Diagnoses: one, CalfHealth: one },
    DxTx: { DxTxDiagnosesData: [{ dxId: 'd', dxName: text, dorVexId: null }] },
    CalfHealth: { ColostrumPurposeData: one, ColostrumMethodData: one },
    Syndrome: { Syndromes: one },
    SyndromicStage: { SyndromicStages: one },
    Holding: { SpeciesHoldingTypes: one },
  }
}

const bytes = (libraries: object): ArrayBuffer => new TextEncoder().encode(JSON.stringify(libraries)).buffer
const receive = (libraries: Libraries): Promise<void> => updateMyLibrary(bytes(libraries))

/**
 * Keeps the sections but empties each array in them: `{ Mobility: { Comments: [...] } }` becomes
 * `{ Mobility: { Comments: [] } }`.
 */
const withoutEntries = (library: Library): Library => JSON.parse(JSON.stringify(library, (_, value: unknown) => (Array.isArray(value) ? [] : value))) as Library

/** The text of everything that screens can read, by its name. */
const onOffer = (): Record<string, string> =>
  Object.fromEntries(
    Object.entries(lookups).flatMap((
      [name, lookup],
    ) => (isRef(lookup) ? [[name, JSON.stringify(lookup.value, (_, value: unknown) => (value instanceof Map ? [...value] : value))]] : [])),
  )

/**
 * Searches the JSON of each lookup, so a text counts at any depth. The texts given to `libraryIn`
 * within one test must therefore not contain one another.
 */
const inLanguage = (text: string): string[] => Object.entries(onOffer()).filter(([, content]) => content.includes(text)).map(([name]) => name)

/**
 * The fixed order lets two snapshots be compared with `toEqual`. `SELECT *` brings the dates into
 * the comparison as well.
 */
const rows = async (): Promise<Record<string, unknown>[]> => [
  ...(await read('SELECT * FROM Static ORDER BY ID, Culture')),
  ...(await read('SELECT * FROM Users_Static ORDER BY ID, Culture')),
]

// One database serves all the tests; only its tables are emptied between them.
beforeAll(async () => {
  usePlatform(scriptedPlatform())
  expect(await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })).toBe('ready')
  // In capitals, because the queries in load.ts compare `UPPER(UserID)` with this value as it is.
  Object.assign(session, { currentUser: 'USER', currentPractice: 'PRACTICE' })
})

beforeEach(async () => {
  // Before the change of language, which makes load.ts read again what was in memory: it then
  // finds nothing of the previous test.
  await write(['Static', 'Users_Static', 'Vets'].map((table) => ({ sql: `DELETE FROM ${table}`, params: [] })))
  await _setRes('en-ie')
  // Needed even if user and language are the same as before, since `_getStaticData` forgets by
  // itself only when one of them differs.
  lookups.forgetLibraries()
  useSettings(new SettingsModel())
})

test('each language has its own lists, and every list follows the language', async () => {
  await receive({ en: libraryIn('english'), 'fr-fr': libraryIn('français') })
  const stored = await rows()
  // Two cultures with 50 libraries each, 100 rows: a library whose `from` gives null gets no row.
  expect(stored).toHaveLength(2 * (libraryNames.length - former.length))
  expect(await _getStaticCultures()).toEqual(['en', 'fr-fr'])
  expect(settings.VetQuarvelSupportEmail).toBe('help@practice.example')

  await _getStaticData(all)
  const lists = Object.keys(onOffer()).filter((name) => !['productsJSON', 'DorVexSymptomsJSON'].includes(name))
  // Compares the complete sets of names. A new lookup fails here until a library fills it and
  // `libraryIn` has an entry for it.
  expect(inLanguage('english').sort()).toEqual(lists.sort())
  expect(inLanguage('français')).toEqual([])

  // Neither empty lists nor a section that is null may replace what is stored, or mark anything as
  // stale.
  await receive({ en: withoutEntries(libraryIn('')), 'fr-fr': { Lameness: null } })
  expect(await rows()).toEqual(stored)
  expect([...lookups.staleLibraries]).toEqual([])

  await _setRes('fr-fr')
  // The listener in load.ts reads the new language without anyone awaiting it, hence the polling.
  await expect.poll(() => inLanguage('français').sort()).toEqual(lists.sort())
  expect(inLanguage('english')).toEqual([])

  // There is no German library: no other language stands in for it.
  await _setRes('de-de')
  // Awaited, not polled: the lists are empty as soon as the old language is forgotten, so a poll
  // would succeed before anything was read.
  await _getStaticData(all)
  expect([...inLanguage('français'), ...inLanguage('english')]).toEqual([])
})

test('whoever has the texts of a language can name the entries of every list, and what only the screen knows', async () => {
  const english = libraryIn('english')
  // The English stages have an entry 'new' that the French ones lack, for the last check of this
  // test.
  await receive({ en: { ...english, HeightsWeights: { Stages: [{ ID: 'new', Name: 'english' }] } }, 'fr-fr': libraryIn('français') })
  // The English lists must be in memory, as names missing in French are taken from there.
  await _getStaticData(all, true)
  const french = await textsOf('fr')
  await readNames(french)
  // The entries that 'a' or 'p' wouldn't find. The type of a task has the number 1 but is asked
  // for as '1', and 'cattle' has to find 'Cattle'.
  const ids = { LabTest_Protocols: 'g', Task_Types: '1', SpeciesHoldingTypes: 'cattle', DorVex_Diagnoses: 'd', DxTx_Diagnoses: 'd' } as const
  const named = libraryNames.filter((name) => sources[name].named !== false)
  // `ServiceUnits` doesn't match the pattern, which wants "Services", and so rightly gets 'a'.
  const nameIn = (name: (typeof named)[number]) => getNameFromId(name, ids[name as keyof typeof ids] ?? (/Products|Services/.test(name) ? 'p' : 'a'), french)
  // Filtering down to an empty list makes a failure show the names of the libraries concerned.
  expect(named.filter((name) => nameIn(name) !== 'français')).toEqual([])
  expect([getNameFromId('HW_Stages', 'NEW', french), getNameFromId('HW_Stages', 'gone', french)]).toEqual(['english', undefined])
})

test('a screen that opens while the language changes gets the new language', async () => {
  await receive({ en: libraryIn('english'), 'fr-fr': libraryIn('français') })
  lookups.forgetLibraries()
  // Keeps the database busy until the language has changed.
  const busy = read('WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000000) SELECT max(i) FROM n')
  // Not awaited: its query asks for 'en' and waits behind the busy one. When the rows arrive,
  // `_getStaticData` sees that the culture is no longer the one it asked for, drops them and reads
  // again.
  const opening = applyDatabaseDataForPage('Mobility')
  await _setRes('fr-fr')
  await busy
  await opening
  expect(lookups.mobilityCommentsJson.value[0]?.Name).toBe('français')
})

test('the next screen shows a renewed library; task types and vets count at once', async () => {
  await receive({ en: libraryIn('old') })
  await applyDatabaseDataForPage('Mobility')
  await receive({ en: libraryIn('new'), 'fr-fr': libraryIn('français') })
  // Comments stay as they were on the open screen, while task types are marked `atOnce` in
  // list.ts.
  expect([lookups.mobilityCommentsJson, lookups.taskTypesLookup].map((list) => list.value[0]?.Name)).toEqual(['old', 'new'])
  // Opening a page that is about other libraries renews the stale comments too.
  await applyDatabaseDataForPage('HeightsWeights')
  expect([lookups.mobilityCommentsJson, lookups.hwStages].map((list) => list.value[0]?.Name)).toEqual(['new', 'new'])
  expect(practiceVets.value.map((vet) => vet.FullName)).toEqual(['Ann', 'Zoe'])
  // The vet with the user ID 'user' belongs to 'USER', and the ID 'v2' is given in capitals.
  expect(currentVet.value).toBe('V2')
})

test('a damaged language changes nothing, and costs no other', async () => {
  const en = libraryIn('english')
  // `'{'` fails in `JSON.parse` when the packages are taken from the payload. The other French
  // lists are fine, yet none of them may be stored, while English is.
  await expect(receive({ en, 'fr-fr': { ...en, LabTest: { ...en.LabTest!, Packages: ['{'] } } })).rejects.toThrow()
  expect(await _getStaticCultures()).toEqual(['en'])
})

test('each download asks for its languages, and its date counts only once everything is stored', async () => {
  await _getPermissions()
  const time = '2027-01-01T00:00:00.000Z'
  // Used up in this order, one for each request: one without `practice` and `time`, one with a
  // damaged package, and a good one. Later requests get an empty set of libraries.
  const answers = [
    { Libraries: { en: libraryIn('a stranger’s') } },
    { practice: 1, time, Libraries: { en: { LabTest: { Packages: ['{'] } } } },
    { practice: 1, time, Libraries: { en: libraryIn('english') } },
  ]
  const asked: (string | null)[] = []
  const network = vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, request) => {
    asked.push((request?.body as URLSearchParams).get('cultures'))
    return Response.json(answers.shift() ?? { practice: 1, time, Libraries: {} })
  })
  // `fetch` is replaced globally, so it has to be restored even when an expectation fails.
  try {
    for (const answer of ['a stranger’s', 'damaged'])
      expect([await download(GetLibrary), settings.LastGetLibraryDate, await rows()], answer).toEqual([false, null, []])
    expect([await download(GetLibrary), settings.LastGetLibraryDate]).toEqual([true, time])
    // Succeeds without a request, as the three in `asked` are those of the downloads above.
    expect(await GetReportingLanguageLibraries()).toBe(true)
    expect(asked).toEqual(['en', 'en', 'en'])
    // 'en-gb' isn't asked for: the user's own English library covers it. The one call sends two
    // requests, both for 'fr-fr,'.
    reportLanguages.ReportLanguages = ['fr-fr', 'en-gb']
    await GetReportingLanguageLibraries()
    expect(asked.slice(3)).toEqual(['fr-fr,', 'fr-fr,'])
    // What comes for the languages of before is no complete set for those chosen meanwhile, which are fetched next.
    await toggleReportLanguage('de-de')
    // Left running while another language is chosen. The last two requests must then name all
    // three languages before the date is set.
    const running = GetReportingLanguageLibraries()
    await toggleReportLanguage('nl-nl')
    await running
    expect([asked.slice(-2), settings.LastGetMultiLanguageLibraryDate]).toEqual([Array(2).fill('fr-fr,de-de,nl-nl,'), time])
  } finally {
    network.mockRestore()
  }
})

test("entries of the user's own are added in every language, also two at once, and stay until the practice has them", async () => {
  const id = staticData.LabTest_DryOffProtocols
  const names = () => lookups.labTestDryOffProtocols.value.map((protocol) => protocol.Name)
  const english = libraryIn('english')
  await receive({ en: english })
  const [one, two] = [{ ID: 'x', Name: "Dry cow's 1", Steps: [{ ID: 's', Name: 'Tube' }] }, { ID: 'y', Name: 'Two' }]
  // Both change the same rows. Each appends within its SQL statement instead of writing back a
  // list read earlier, so neither loses the other's entry.
  await Promise.all([one, two].map((entry) => _addEntryToUsersStatic(id, entry)))
  expect(names()).toEqual(['english', "Dry cow's 1", 'Two'])

  // The next day's lists.
  await receive({ en: libraryIn('new'), 'fr-fr': libraryIn('français') })
  // 'Y' removes the entry 'y'. The corrected entry replaces 'x' and lands after the practice's
  // own, at index 1 in French as well.
  await write([withoutOwnEntry(id, 'Y'), ...withOwnEntry(id, { ...one, Name: 'Corrected' })])
  await _getStaticData([id], true)
  expect([names(), await read("SELECT Data ->> '$[1].Name' AS Name FROM Users_Static WHERE ID = ? AND Culture = 'fr-fr'", [id])]).toEqual([
    ['new', 'Corrected'],
    [{ Name: 'Corrected' }],
  ])
  // The user's protocol is offered here together with its one step, hence 'Corrected,1'.
  expect(lookups.labTestProtocols.value.flatMap(({ Protocols }) => Protocols.map(({ Name, Steps }) => [Name, Steps.length].join()))).toContain('Corrected,1')
  await _setRes('nl-be')
  await _getStaticData([id])
  // No library has come for this culture, but own entries are written for every language of the
  // app.
  expect(names()).toEqual(['Corrected'])

  // The practice has archived it, and says no more of it.
  const { LabTest } = libraryIn('new')
  const listed = { ID: 'X', Name: 'Of the practice', IsArchived: false, Steps: [], WithdrawalMeat: '', WithdrawalMilk: '' }
  // Listed as archived, but not among the protocols with steps, which decide whether the practice
  // has it. The user's entry therefore stays and takes over `IsArchived`.
  await receive({ 'nl-be': { LabTest: { ...LabTest!, DryOffProtocols: [{ ID: 'X', Name: 'Corrected', IsArchived: true }] } } })
  await _getStaticData([id], true)
  expect(lookups.labTestDryOffProtocols.value).toEqual([expect.objectContaining({ Name: 'Corrected', IsArchived: true, IsOwn: true })])

  // With its steps, the practice has it for good.
  await receive({ 'nl-be': { LabTest: { ...LabTest!, DryOffProtocols: [listed], Protocols: [{ ...LabTest!.Protocols[0]!, Protocols: [listed] }] } } })
  // Neither statement has an effect in this culture: the practice's 'X' has no `IsOwn` to be
  // removed by, and its ID keeps 'x' from being appended.
  await write([withoutOwnEntry(id, 'x'), ...withOwnEntry(id, one)])
  await _getStaticData([id], true)
  expect(names()).toEqual(['Of the practice'])
})
