/*
 * Checks without any screen how treatment records become lines to charge on a delivery note, and
 * how the note's location decides which practice products are offered. Small builders make entries
 * whose payload is JSON, placeEntries puts them on a note, choose applies what the vet decides,
 * and rows turns the result into a short text to compare. The libraries are filled once for all
 * tests. The user's settings are changed by some of them and therefore reset before each one.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { branch } from '@/data/branch'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { placeEntries, recordedIn } from '@/logic/notes/follow'
import { choose, isTreatable, type ActivityChoice } from '@/models/notes/activity'
import { readItem, storedItem } from '@/models/notes/activityRow'
import { groupsOf, newNote, newProduct, newService, type Note } from '@/models/notes/note'
import type { NoteRules } from '@/models/notes/rules'
import {
  defaultLocation,
  findLocation,
  isDefaultLocationValid,
  LocationPracticeProductLookup,
  productChoices,
  shouldProductsHaveSameBranch,
  withLocation,
} from '@/models/notes/stock'
import { dataEntry, type DataEntry } from '@/models/tasks/DataEntry'
import { viewModel } from '@/models/user/TaskManager'
import { withOrderType } from '@/models/treatments/treating'
import { DataEntryFormTypes } from '@/static/forms'
import '../entries/herdVisit/herdVisit'
import '../entries/diagnosisTreatments/diagnosisTreatments'

const rules: NoteRules = {
  mode: 'Practice',
  level: 3,
  isPractice: true,
  isFed: true,
  isDecided: true,
  mustMap: false,
  isSyndromic: false,
  isForCasesAlone: false,
}
/**
 * The ID is the name in capitals, so "Own iodine" finds the library product OWN IODINE.
 */
const pair = (name: string) => ({ data: name.toUpperCase(), value: name })

// The mix matters: IODINE has one practice product, SALT has two and so needs a decision, and Hay
// needs no batches. A batch names one of the two codes of its product, and the Salt large batch
// has quantity 0, which doesn't count as stock.
beforeAll(() => {
  const product = (itemName: string, StdProductID: string, more = {}) => ({
    productId: itemName.toUpperCase(),
    itemName,
    StdProductID,
    code: `${itemName}1, ${itemName}2`,
    ...more,
  })
  mapLibrary(staticData.PracticeProducts_Library, [
    product('Own iodine', 'IODINE'),
    product('Salt small', 'SALT'),
    product('Salt large', 'SALT'),
    product('Hay', 'FEED', { IsBatchless: true }),
  ])
  mapLibrary(
    staticData.PracticeProducts_Batches,
    [['Own iodine1', 'WEST', 3], ['Salt small2', 'EAST', 2], ['Salt large1', 'EAST', 0]].map(([productCode, batchLocationID, quantity]) => ({
      productCode,
      batchLocationID,
      quantity,
    })),
  )
  mapLibrary(staticData.StandardServices_Library, ['Scan', 'Trim'].map((itemName) => ({ productId: itemName.toUpperCase(), itemName })))
  mapLibrary(staticData.PracticeServices_Library, [{ productId: 'OWN SCAN', itemName: 'Own scan', StdServiceID: 'SCAN' }])
  mapLibrary(
    staticData.Practice_StockLocationsBranchLocations,
    [['West', 'Hill'], ['East', 'Dale']].map(([location, branchName]) => ({ location, stockLocationID: location!.toUpperCase(), branchName })),
  )
  // The step names its products in small letters while the library has capitals, so the match must
  // ignore case. Of the two salts it settles on Salt large.
  mapLibrary(staticData.LabTest_Protocols, [{ Protocols: [{ ID: 'P', Steps: [{ ID: 'A', StandardProductID: 'salt', PracticeProductID: 'salt large' }] }] }])
  branch.value = { BranchLocationName: 'West', BranchLocationID: 'WEST' } as typeof branch.value
})

// Some tests switch these on or choose a favourite, which would change what the next one is
// offered.
beforeEach(() => void Object.assign(viewModel, { InStockSaved: false, SameProductAsBranch: false, FavouriteLocation: '', FavouriteLocationID: '' }))

const noon = '2027-05-10T12:00:00.0000000'
/** "Salt 5 Dispensed". */
const dose = (text: string) => {
  // Without a third word the dose counts as Dispensed. The quantity stays text, as split returns
  // it.
  const [name, Quantity, Dispensed = 'Dispensed'] = text.split(' ')
  return { Product: pair(name!), Quantity, Dispensed }
}
/**
 * Each call gives entry E of UK 1, so a later record is a new version of the same entry and not
 * another one. Empty text means no treatment lines, and more can replace the date as well.
 */
const record = (text: string, more: object = {}): DataEntry =>
  dataEntry(DataEntryFormTypes.DiagnosisTreatments, {
    UID: 'U',
    ID: 'UK 1',
    toPayload: () => JSON.stringify({ EventDate: noon, MultiTreatments: text ? [dose(text)] : [], ...more }),
  }, 'E')
/**
 * The Volume of 2 is what ends up as the quantity on the note, unless the step passed in has its
 * own.
 */
const inProtocol = (step: object) => ({
  Protocols: [{ ID: 'P', Name: 'Three days', Steps: [{ ID: 'A', Days: 0, Hours: 0, Volume: 2, Unit: '', UnitID: '', Dispensed: 'Dispensed', ...step }] }],
})
const onVisit = (given: object): DataEntry => {
  const Treatments = [{ ProductId: 'SCAN', Description: 'Scan', IsProduct: false, Quantity: '1', ...given }]
  const animal = { Animal: { UID: 'U', ID: 'UK 1', ManagementID: '' }, EventDate: noon, Treatments }
  return dataEntry(DataEntryFormTypes.VetTech, { UID: 'U', ID: 'UK 1', toPayload: () => JSON.stringify(animal) }, 'E')
}
const service = (name: string) => ({ Services: [{ ...pair(name), Quantity: 1 }] })

/**
 * Products come first, summed by group, then services, with commas between them: "Salt small 5". A
 * note with nothing to charge gives empty text.
 */
const rows = ({ Products, Services }: Note): string =>
  [...groupsOf({ Products }).map(({ name, total }) => `${name} ${total}`), ...Services.map(({ Service, Quantity }) => `${Service!.value} ${Quantity}`)].join()
const as = (name: string): ActivityChoice => ({ practice: pair(name) })
const isRecord = (step: DataEntry | ActivityChoice): step is DataEntry => 'Payload' in step

// Each case is a title and a series of steps on one note, with the expected rows after each step.
// A step is either the next version of the record or a choice by the vet. Salt 5 charges nothing
// at first, since two products match; choosing Salt small gives "Salt small 5", and a dose of 7
// then gives "Salt small 7" without asking again. Changing the day, the product or the order type
// drops that choice.
test.each<[string, ...[DataEntry | ActivityChoice, string][]]>([
  ['what the practice has once is charged as that', [record('Iodine 10'), 'Own iodine 10'], [record('Iodine 12'), 'Own iodine 12'], [record(''), '']],
  [
    'of two the vet chooses, and the choice outlasts another dose',
    [record('Salt 5'), ''],
    [as('Salt small'), 'Salt small 5'],
    [record('Salt 7'), 'Salt small 7'],
    [{ practice: null }, ''],
  ],
  [
    'another day, product or order type is something new',
    [record('Salt 5'), ''],
    [as('Salt small'), 'Salt small 5'],
    [record('Salt 5', { EventDate: '2027-05-11T12:00:00.0000000' }), ''],
    [as('Salt large'), 'Salt large 5'],
    [record('Salt 5 Administered', { EventDate: '2027-05-11T12:00:00.0000000' }), ''],
    [record('Iodine 5'), 'Own iodine 5'],
  ],
  [
    'the same moment in UTC is the same day',
    [record('Salt 5'), ''],
    [as('Salt small'), 'Salt small 5'],
    [record('Salt 5', { EventDate: new Date(noon.slice(0, 19)).toISOString() }), 'Salt small 5'],
  ],
  [
    'what the client doesn’t have yet isn’t charged',
    [record('Iodine 10 ToBeDelivered'), ''],
    [{ delivery: 'Administered' }, 'Own iodine 10'],
    [{ delivery: 'Other' }, ''],
  ],
  ['a protocol names the product', [record('', inProtocol({ StandardProductID: 'SALT', Name: 'Salt' })), 'Salt large 2']],
  [
    'a procedure of a protocol is charged once it is done',
    [record('', inProtocol({ StandardServiceID: 'SCAN', Name: 'Scan' })), ''],
    [{ delivery: 'Delivered' }, 'Own scan 2'],
    [record('', inProtocol({ StandardServiceID: 'SCAN', Name: 'Scan', Volume: 3 })), 'Own scan 3'],
    [record('', inProtocol({ StandardServiceID: 'SCAN', Name: 'Scan', Dispensed: 'ToBeDelivered' })), ''],
  ],
  [
    'or where its record says that it was',
    [record('', inProtocol({ StandardServiceID: 'SCAN', Name: 'Scan', Dispensed: 'Administered' })), 'Own scan 2'],
    [record('', inProtocol({ StandardServiceID: 'SCAN', Name: 'Scan', Dispensed: 'Dispensed' })), ''],
  ],
  ['and so was what a cow got on a herd visit', [onVisit({ IsTreated: true }), 'Own scan 1'], [onVisit({ IsTreated: false }), '']],
  [
    'one beside the diagnosis was done there',
    [record('', service('Own scan')), 'Own scan 1'],
    [record('', service('Scan')), 'Own scan 1'],
    [record('', service('Trim')), ''],
    [as('Own scan'), 'Own scan 1'],
  ],
])('%s', (_, ...steps) => {
  // Both carry over from step to step, because the cases are about what outlasts a change.
  let note = newNote()
  let now: DataEntry | undefined
  for (const [step, expected] of steps) {
    if (isRecord(step)) {
      // On the first step there is no earlier version, and the entry counts as added. After that,
      // before is the version placed last.
      note = placeEntries(note, [{ before: now, after: step }], rules)
      now = step
    } else note = choose(note, note.ActivityItems.filter(isTreatable), step, () => recordedIn(now), rules)
    expect(rows(note)).toBe(expected)
    // After each step the items must come back unchanged from their stored form and from JSON, or
    // a reopened note would have lost a choice.
    expect(note.ActivityItems.map((item) => readItem(JSON.parse(JSON.stringify(storedItem(item))) as object))).toEqual(note.ActivityItems)
  }
  const again = placeEntries(note, [{ before: now, after: now }], rules)
  // Compares identity, not content: placing an unchanged record has to return the very same array.
  expect(again.ActivityItems).toBe(note.ActivityItems)
  // A change without after is a deletion, and takes along the lines and the items with the choices
  // made for them.
  expect(placeEntries(note, [{ before: now }], rules)).toMatchObject({ Products: [], Services: [], ActivityItems: [] })
})

// Trim is a standard service without a counterpart in the practice's list, so no row appears, yet
// the record is already listed for consent.
test('an operation needs consent also while nobody knows what to charge for it', () => {
  const note = placeEntries(newNote(), [{ after: record('', { Services: [{ ...pair('Trim'), Quantity: 1, IsConsentRequired: true }] }) }], rules)
  expect([rows(note), note.header.ServiceConsentDataEntries]).toEqual(['', ['E']])
})

test('a protocol that two scans of a cow begin is charged for both', () => {
  const scans = [{ ...inProtocol({ Name: 'Salt', StandardProductID: 'SALT' }), ID: 'UK 1' }]
  // The same protocol stands under both kinds of scan. Each has a step with volume 2, so the total
  // is 2 + 2 = 4 instead of one of them being taken for a duplicate.
  const animal = { Animal: { UID: 'U', ID: 'UK 1', ManagementID: '' }, EventDate: noon, Scanning: scans, FreshCow: scans }
  const after = dataEntry(DataEntryFormTypes.VetTech, { UID: 'U', ID: 'UK 1', toPayload: () => JSON.stringify(animal) }, 'E')
  expect(groupsOf(placeEntries(newNote(), [{ after }], { ...rules, isDecided: false })).map(({ total }) => total)).toEqual([4])
})

test('an order type goes into the record where that holds it', () => {
  const payload = { MultiTreatments: [{ Quantity: 1 }, dose('Salt 1'), dose('Iodine 2')], ...inProtocol({}) }
  // The number counts just the lines that have a product: Salt is 0 and Iodine is 1, although
  // Iodine is third in the array. The line without a product must not gain an order type either.
  expect(withOrderType(payload, 'treatment1', 'treatment', 'Other').MultiTreatments.map((line) => 'Dispensed' in line && line.Dispensed)).toEqual([
    false,
    'Dispensed',
    'Other',
  ])
  expect(withOrderType(payload, 'P', 'A', 'Other').Protocols[0]!.Steps[0]!.Dispensed).toBe('Other')
  // Where the address leads to no order type, the payload itself comes back and not a copy, so a
  // caller can tell that nothing changed.
  for (const [protocol, step] of [['treatment1', '0'], ['dataEntry', '0'], ['P', 'B']] as const)
    expect(withOrderType(payload, protocol, step, 'Other')).toBe(payload)
})

test('the vet is offered what the note’s location has, and never nothing', () => {
  const [west, east] = ['WEST', 'EAST'].map((DefaultStockLocationID) => ({ DefaultStockLocationID }))
  const offered = (list: readonly { value: string; inStock: boolean }[]): string => list.map(({ value, inStock }) => (inStock ? `${value} ✔` : value)).join()
  // With InStockSaved off, stock at another location counts too: Salt small is ticked for West
  // although its batch is in East. Salt large is offered without a tick.
  expect(offered(LocationPracticeProductLookup(west!))).toBe('Hay ✔,Salt large,Salt small ✔,Own iodine ✔')
  viewModel.InStockSaved = true
  // With the setting on, the list shrinks to what the location has. Salt large stays at the end,
  // because it is the product already chosen.
  expect([west!, east!].map((header) => offered(LocationPracticeProductLookup(header, pair('Salt large'))))).toEqual([
    'Hay ✔,Own iodine ✔,Salt large',
    'Salt small ✔,Salt large',
  ])
  // East has only one of the two salts, so that one is offered. Its iodine is in West but is
  // offered all the same, as the only match, and a product without any match falls back to what
  // East has.
  expect(['Salt', 'Iodine', 'Unknown'].map((name) => offered(productChoices(east!, pair(name))))).toEqual(['Salt small ✔', 'Own iodine ✔', 'Salt small ✔'])
  // Salt would need a decision elsewhere. Here only Salt small is in stock, so it is charged at
  // once.
  expect(rows(placeEntries(newNote(east), [{ after: record('Salt 5') }], rules))).toBe('Salt small 5')
})

test('a note has a location, and with it one branch where the practice wants that', () => {
  // The result holds just the location fields to fill in, so an empty object means that no
  // location was found.
  const missing = (DefaultLocation: string | null) => defaultLocation({ DefaultLocation, DefaultStockLocationID: null })
  expect(missing(null)).toEqual({ DefaultLocation: 'West', DefaultStockLocationID: 'WEST' })
  // The favourite goes before the branch, and is found although its ID is written in small
  // letters.
  viewModel.FavouriteLocationID = 'east'
  // A location given by name gets the ID that belongs to it. "Gone" isn't in the library and isn't
  // replaced by the favourite.
  expect([null, 'East', 'Gone'].map(missing)).toEqual([
    { DefaultLocation: 'East', DefaultStockLocationID: 'EAST' },
    { DefaultLocation: 'East', DefaultStockLocationID: 'EAST' },
    {},
  ])

  // The second product has no location, which the moves below must leave as it is.
  const note = { ...newNote(), Products: [newProduct({ Location: 'West', StockLocationID: 'WEST' }), newProduct()] }
  const [west, east] = [findLocation('west')!, findLocation('east')!]
  const moved = (): (string | null)[] => withLocation(note, east).Products.map(({ Location }) => Location)
  expect([shouldProductsHaveSameBranch(note, east), moved(), isDefaultLocationValid(note, rules)]).toEqual([false, ['West', null], true])
  viewModel.SameProductAsBranch = true
  // With one branch for all, the product in West clashes with East but not with West, and the move
  // takes it to East. The note's own location is now required as well.
  expect([shouldProductsHaveSameBranch(note, east), shouldProductsHaveSameBranch(note, west), moved(), isDefaultLocationValid(note, rules)]).toEqual([
    true,
    false,
    ['East', null],
    false,
  ])
  // Switched off again, so that the result below comes from the service alone: with only products
  // the same note was valid.
  viewModel.SameProductAsBranch = false
  expect(isDefaultLocationValid({ ...note, Services: [newService()] }, rules)).toBe(false)
})
