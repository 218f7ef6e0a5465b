/*
 * Checks how a visit's records are spread over rows, come back from them and are carried on under
 * another key. storeRecorded and readRecorded are tested as a round trip, while newSince compares
 * two states of a visit and gives the additions alone, or null. Lab results and billing are then
 * stored under a second key, to see that the first visit keeps its own. Each test starts on a
 * fresh database in memory.
 */
import { beforeEach, expect, test } from 'vitest'
import { Database, loadEngine } from './database'
import { entriesIn, movable, newSince, readRecorded, storeRecorded, type Recorded } from './recorded'
import { applySchema } from './schema'

let database: Database
const now = '2027-01-05T10:00:00.0000000'

beforeEach(async () => {
  const engine = await loadEngine()
  database = new Database(new engine.oo1.DB(':memory:'))
  applySchema(database, { edition: 'vet', base: '', live: '', culture: 'en', takeOver: false })
})

const dated = { UdderDateModified: now }
/**
 * The tests share this object and spread it into copies, since a change in place would reach the
 * tests after it. CMTs list c before b, so a read sorted by ID would fail the round trip.
 */
const visit: Recorded = {
  DataEntries: [],
  Udder: {
    Examinations: [{ DataID: 'a', Diagnosis: 'Mastitis', ...dated }],
    ICSCCs: [],
    CMTs: [{ DataID: 'c', FL: 2, ...dated }, { DataID: 'b', FL: 'T', ...dated }],
    Treatments: [],
    DryOffs: [],
    Lab: { DataID: 'l', Tests: [{ ID: 't' }], ...dated, Results: [{ DataID: 'r', SampleID: '1', ...dated }] },
    Protocols: [{ DataID: 'p', ...dated, Steps: [{ DataID: 's', ParentID: 'P', ...dated }] }, { DataID: 'q', ...dated, Steps: [] }],
  },
  LabTest: {
    DataID: 'k',
    Tests: [{ ID: 't' }],
    LabCaseDataDateModified: now,
    Results: [{ DataID: 'm', LabCaseDataDateModified: now }, { DataID: 'n', LabCaseDataDateModified: now }],
  },
  VetTech: { ID: 'V', EventDate: now, AllVetTechs: [{ ID: 'W', VetTechDateModified: now }] },
  SyndromicCases: [{ ID: 'D', Name: 'Case 1', Data: { ID: 'D', Name: 'Case 1', Animals: [{ AnimalID: 'Pen 3', Quantity: 5 }] } }],
  DeliveryNotes: null,
  ExDxTxPx: { EventDate: '2027-01-04', AllCases: [{ ID: 'F', EventDate: now }, { ID: 'G', EventDate: '2027-01-04' }] },
  Billing: {
    ID: 'H',
    ScriptID: '050127-1',
    AssignedVet: { FullName: 'Jo' },
    VetSignature: 'ink',
    DeliveryNoteProducts: [{ ID: 'I' }],
    BillingAdvice: [{ ID: 'J' }],
  },
}

test('records with a table of their own go up by their kinds, and come back as they were', () => {
  expect(readRecorded(database, 'VISIT')).toEqual({
    DataEntries: [],
    Udder: null,
    LabTest: null,
    VetTech: null,
    SyndromicCases: [],
    DeliveryNotes: null,
    ExDxTxPx: null,
    Billing: null,
  })
  // The same IDs are stored twice: the second call moves them from VISIT to OTHER instead of
  // doubling them.
  for (const key of ['VISIT', 'OTHER']) storeRecorded(database, key, visit, now)
  expect([readRecorded(database, 'OTHER'), readRecorded(database, 'VISIT').Udder], 'each lies on one visit').toEqual([visit, null])
  expect(database.query('SELECT Type, ID FROM Udder_Data WHERE Type IN (0, 2) ORDER BY ID')).toEqual([
    { Type: 0, ID: 'A' },
    { Type: 2, ID: 'B' },
    { Type: 2, ID: 'C' },
  ])
  // Keys are in upper case and follow the record's order, C before B. Step s and test t have none,
  // as they stay inside the protocol and the lab case.
  expect([...entriesIn(visit).keys()]).toEqual(['A', 'C', 'B', 'L', 'R', 'P', 'Q', 'K', 'M', 'N', 'V', 'W', 'D', 'F', 'G', 'H', 'I', 'J'])
})

test('new results go on in a case of their own, with the tests that they name', () => {
  storeRecorded(database, 'VISIT', visit, now)
  expect(newSince(visit, visit)).toBe(null)
  // m was known and n is missing here, so the only addition is new. A missing result is not taken
  // as deleted.
  const more = {
    ...visit,
    LabTest: { ...(visit.LabTest as object), Results: [{ DataID: 'm', LabCaseDataDateModified: now }, { DataID: 'new', LabCaseDataDateModified: now }] },
  }
  storeRecorded(database, 'OWN', newSince(visit, more)!, now)
  expect(readRecorded(database, 'OWN').LabTest).toMatchObject({ Tests: [{ ID: 't' }], Results: [{ DataID: 'new' }] })
  expect(readRecorded(database, 'VISIT').LabTest, 'the others stay').toEqual(visit.LabTest)
})

test('what was supplied since goes on in a form without the number and the signature of the one before', () => {
  storeRecorded(database, 'VISIT', visit, now)
  const Billing = { ...(visit.Billing as object), DeliveryNoteProducts: [{ ID: 'I' }, { ID: 'K' }] }
  storeRecorded(database, 'OWN', newSince(visit, { ...visit, Billing })!, now)
  // J was on the form before, so no advice goes along. toMatchObject compares the length of lists
  // too, so K must be the only product.
  expect(readRecorded(database, 'OWN').Billing).toMatchObject({
    ScriptID: null,
    VetSignature: null,
    AssignedVet: { FullName: 'Jo' },
    DeliveryNoteProducts: [{ ID: 'K' }],
    BillingAdvice: [],
  })
  expect(readRecorded(database, 'VISIT').Billing).toEqual(visit.Billing)
})

test('advice moves with a new line alone: on one that was there before, it stays', () => {
  const form = visit.Billing as object
  // DNID i means product I, whatever the case of the letter. That line was there before, so its
  // advice, though new, starts no follow-up.
  const written = { ...visit, Billing: { ...form, BillingAdvice: [{ ID: 'J' }, { ID: 'old', DNID: 'i' }] } }
  expect(newSince(visit, movable(visit, written))).toBe(null)
  const BillingAdvice = [{ ID: 'old', DNID: 'i' }, { ID: 'new', DNID: 'K' }]
  const supplied = { ...visit, Billing: { ...form, DeliveryNoteProducts: [{ ID: 'I' }, { ID: 'K' }], BillingAdvice } }
  expect(newSince(visit, movable(visit, supplied))!.Billing).toMatchObject({ DeliveryNoteProducts: [{ ID: 'K' }], BillingAdvice: [{ ID: 'new' }] })
})

test('a line that was added to a known disease case goes on with a copy of it, in which no animal is ill a second time', () => {
  const note = (...Products: object[]): Recorded => ({ DeliveryNotes: { IsFinalised: false, Products, Services: [], ClinicalNotes: [] } as never })
  // The case's ID stands in three fields, in one of them amid other text, and a copied case must
  // change them all.
  const line = (ID: string) => ({ ID, CaseID: 'CASE-1', _CaseID: 'CASE-1', GroupKey: 'Iodine|CASE-1|' })
  const before = { ...note(line('OLD')), SyndromicCases: [{ ID: 'CASE-1', Name: 'Case 1', Data: { Animals: [{ AnimalID: 'Pen 3', Quantity: 5 }] } }] }
  const { SyndromicCases, DeliveryNotes } = newSince(before, { ...before, ...note(line('OLD'), line('NEW')) })!
  const [{ ID, Name, Data }] = SyndromicCases as [{ ID: string; Name: string; Data: object }]
  // The copy's ID isn't known beforehand, so it is taken from the result and then expected in Data
  // and in the new line.
  expect([ID === 'CASE-1', Name, Data]).toEqual([false, 'Case 1', { ID, Animals: [] }])
  expect(DeliveryNotes!.Products).toEqual([{ ID: 'NEW', CaseID: ID, _CaseID: ID, GroupKey: `Iodine|${ID}|` }])
})

test('the cows of two visits that became one go up together', () => {
  // Both go under one key: the later head V2 replaces V1, but cow A stays beside B.
  for (const [ID, cow] of [['V1', 'A'], ['V2', 'B']] as const)
    storeRecorded(database, 'VISIT', { VetTech: { ID, AllVetTechs: [{ ID: cow, VetTechDateModified: now }] } }, now)
  expect(readRecorded(database, 'VISIT').VetTech).toMatchObject({ ID: 'V2', AllVetTechs: [{ ID: 'A' }, { ID: 'B' }] })
})
