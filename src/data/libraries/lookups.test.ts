/*
 * Fills libraries through mapLibrary, as entries or as JSON text, and checks what the refs and
 * functions derive from them. The libraries are held by the module, so what one test maps is still
 * there for the next. The test of a renewed library needs this: it expects the standard products
 * mapped by the first test to be in memory, and fails when run alone.
 */
import { expect, test } from 'vitest'
import { libraryNames, staticData } from './list'
import {
  clearStaleLibraryGlobals,
  labTestProtocols,
  mapLibrary,
  practiceProductsJSON,
  practiceProductsLookup,
  practiceProductVersion,
  removeRedundantStaticData,
  staleLibraries,
  stdProductRouteWithdrawalsJSONUpperMap,
  stdProductsJSON,
  stdProductsJSONUpperMap,
  stdProductsLookup,
  stdProductsLookupUpperMap,
} from './lookups'
import { mergeLookupComments } from './names'

/**
 * 'a1' and 'A1' are one ID once in upper case, so three entries make two keys.
 */
const products = [{ productId: 'a1', itemName: 'First' }, { productId: 'B2', itemName: 'Second' }, { productId: 'A1', itemName: 'Again' }]

test('a catalogue offers its newest products first and finds them whatever the case of the ID', () => {
  mapLibrary(staticData.StandardProducts_Library, JSON.stringify(products))
  expect(stdProductsLookup.value.map((pair) => pair.value)).toEqual(['Again', 'Second', 'First'])
  expect(stdProductsJSONUpperMap.value.get('A1')).toMatchObject({ itemName: 'Again' })
  // In both maps the later duplicate wins, but the pairs are built from the reversed list: there
  // 'First' comes last, while the map of whole entries ends on 'Again'.
  expect(stdProductsLookupUpperMap.value.get('A1')).toEqual({ value: 'First', data: 'a1' })
  mapLibrary(999, products)
  expect(stdProductsJSON.value).toEqual(products)
})

// A number used twice would shrink the set, and mapLibrary could reach only one of the two
// libraries.
test('each library has a number of its own', () => expect(new Set(Object.values(staticData)).size).toBe(libraryNames.length))

test('comments are joined with the note', () => {
  mapLibrary(staticData.Mobility_Comments, [{ ID: 'a', Name: 'A' }, { ID: 'b', Name: 'B' }])
  const merged = (ids: string[], note: string): string => mergeLookupComments(ids, note, 'Mobility_Comments')
  expect([merged(['a', 'B'], 'N'), merged(['a', 'b'], ''), merged(['gone'], 'N'), merged([], '')]).toEqual(['A,B,N', 'A,B', 'N', ''])
})

test('a renewed library is empty until it is read again, while its names stay known', () => {
  mapLibrary(staticData.PracticeProducts_Library, products)
  const before = practiceProductVersion
  // Units holds nothing here, so it is cleared too but missing from the numbers returned.
  staleLibraries.add('PracticeProducts_Library').add('Units')
  expect(clearStaleLibraryGlobals()).toEqual([staticData.PracticeProducts_Library])
  expect(practiceProductsJSON.value).toEqual([])
  expect(practiceProductsLookup.value).toHaveLength(3)
  expect(practiceProductVersion).toBe(before + 1)
  // The cleared library counts as empty although its names remain; the standard products are still
  // filled, and 999 belongs to no library.
  expect(removeRedundantStaticData([staticData.PracticeProducts_Library, staticData.StandardProducts_Library, 999])).toEqual([
    staticData.PracticeProducts_Library,
  ])
  expect(clearStaleLibraryGlobals()).toEqual([])
})

test('withdrawal periods are found by product and route', () => {
  const rows = [['p1', 'r1', '1'], ['P1', 'R1', '2'], ['p1', 'r2', '3']].map(([StdProductID, RouteID, Comment]) => ({ StdProductID, RouteID, Comment }))
  mapLibrary(staticData.StandardProducts_RouteWithdrawals, rows)
  expect(stdProductRouteWithdrawalsJSONUpperMap.value.get('P1')?.get('R1')?.map((row) => row.Comment)).toEqual(['1', '2'])
})

test('a protocol of the library has no batch of its own', () => {
  mapLibrary(staticData.LabTest_Protocols, [{ ID: 'g', Protocols: [{ ID: 'p', Steps: [{ ID: 's', BN: '42', Exp: '01/27', Volume: 2 }] }] }])
  // The blank fields are spread over the step, so '42' and '01/27' give way to '' while Volume
  // stays 2.
  expect(labTestProtocols.value[0]?.Protocols[0]?.Steps).toEqual([{ ID: 's', Volume: 2, BN: '', Exp: '', ChildPrescription: '', Administer: '' }])
})
