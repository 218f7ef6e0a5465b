/*
 * Checks what a client record keeps, fills in and hides: the round trip from stored data to JSON,
 * the form that is sent, the defaults, the names made from it, and the sealing of its passwords.
 * The tests share one filled record, so none may change it. They also share the module's texts,
 * one of which is overwritten halfway through and stays so for the tests after it.
 */
import { expect, test } from 'vitest'
import { res } from '@/core/texts'
import type { ClientRecord } from '@/data/contract/clients'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { Client } from './Client'
import { Holding } from './Holding'
import { openPasswords, sealPasswords } from './secrets'

usePlatform(scriptedPlatform())

/**
 * A new object with each call, so the client and its holding don't share one. The position is in
 * numbers and has to come back as numbers.
 */
const address = (place: string) => ({
  Line1: place,
  Line2: 'Duleek',
  Line3: '',
  Postcode: 'A92 NY76',
  County: 'Meath',
  Country: 'Ireland',
  Latitude: 53.65,
  Longitude: -6.42,
})

/** Every field is filled, in the order in which it is stored. */
const sample: Required<ClientRecord> = {
  ID: '3F2504E0-4F89-11D3-9A0C-0305E82C3301',
  UserID: 'a7d5-user',
  PMSClientID: '10457',
  Forename: 'Ann',
  Surname: 'Byrne',
  Zone: 'North',
  Address: address('Kilmore Farm'),
  Phone: '01632 960001',
  Email: 'ann@farm.example',
  Holdings: [{
    ID: 'H-1',
    Name: 'Home',
    Animals: 120,
    VWP: 50,
    TargetGrowthRate: { Birth: 40, Day180: 185, Day270: 260, Day450: 400, Day730: 560, Adult: 660 },
    Bulls: ['Marl Duke'],
    IsSelected: false,
    Species: 'Pigs',
    Area: 'East',
    Number: 'UK120034',
    CustomerID: 'cu',
    BusinessID: 'bu',
    Type: '557eb2a4-d2db-4a9c-843a-c40a16ca075f',
    Address: address('Outfarm'),
    Sloc: 'sl',
    CTS_UserID: 'trace',
    CTS_Password: 'cattle secret',
    CTS_ConfirmedPassword: 'cattle secret',
  }],
  AnimalReferences: [{ ID: 'REF-1', Name: 'Dairy' }],
  Animals: 120,
  LastGetAnimals: '2027-01-30T08:00:00.0000000',
  Favourite: true,
  Username: 'annbyrne',
  ResetPassword: false,
  Password: 'farm secret',
  ConfirmedPassword: 'farm secret',
  Terms: true,
  CIS: true,
  NMR: true,
  QMMS: true,
  Signature: '[[1,2]]',
  SignatureImage: 'data:image/png;base64,AA==',
  VWP: 45,
  SCC_Threshold: 250,
  AGP: 280,
  Events: [{ Date: '2027-01-02T00:00:00.0000000', Type: 'Calving', Name: 'Heifer calf' }],
  Tasks: [{ Date: '2027-01-03T00:00:00.0000000', Type: 'Fertility', Name: 'Visit', Vet: 'Maeve', DataEntries: 4 }],
  Solutions: [27, 30],
  DeliveryNotes: [{ DeliveryNoteID: 'd', DateCreated: '', TaskDate: '', Task: '', TaskType: '', VetName: '', Items: [] }],
  DateModified: '2027-01-31T09:05:00.0000000',
  Dirty: true,
  Data: {
    LatestSCC: [],
    SCCRanges: [],
    Chronics: [],
    Pathogens: [],
    MastitisCasesPer100CowsLastYear: 20,
    Tubes: { LactatingTubes: 1, DryCowTubes: 2, TeatSealant: 3 },
  },
}

test('a stored client comes back whole, and goes to the practice without what came from there', () => {
  const client = new Client(sample)
  // Comparing the strings also compares the order of the fields, which `toEqual` would let pass.
  expect(JSON.stringify(client)).toBe(JSON.stringify(sample))
  // A deep copy, because the deletes below reach into the first holding; with a shallow one they
  // would strip `sample` for the later tests.
  const sent: ClientRecord = structuredClone(sample)
  delete sent.Tasks
  delete sent.Holdings[0]!.TargetGrowthRate
  delete sent.Holdings[0]!.Bulls
  expect(JSON.stringify(client.sent())).toBe(JSON.stringify(sent))
})

test('what is missing or empty keeps its default', () => {
  // Three kinds of gap: fields left out, fields that are null, and text where a number belongs,
  // once readable ("7") and once not ("soon").
  const stored = {
    ID: 'c',
    Surname: null,
    Holdings: [{ ID: 'h-2', Animals: '7', VWP: 'soon', Address: null }],
    Animals: null,
    ResetPassword: true,
    Password: 'p',
  }
  const client = new Client(stored as unknown as ClientRecord)
  // The client's count stays 0 although its holding has 7 animals, so it isn't summed up from the
  // holdings. A stored `ResetPassword` doesn't survive loading, and the confirmation is filled
  // from the password.
  expect(client).toMatchObject({
    FullName: '',
    VWP: 42,
    SCC_Threshold: 200,
    AGP: 282,
    Animals: 0,
    ResetPassword: false,
    ConfirmedPassword: 'p',
    FullAddress: '',
  })
  expect(client.Holdings[0]).toMatchObject({ ID: 'H-2', Animals: 7, VWP: 42, Species: 'Cattle', Type: '', IsSelected: true, Bulls: [] })
  // Of these three only sheep start with a type; the others stay empty until one is given.
  expect(['Sheep', 'Goats', 'Cattle'].map((Species) => new Holding({ Species }).Type)).toEqual(['d2e1b96c-022c-496b-9b77-e40aca41865d', '', ''])
})

test('the names that lists and letters show', () => {
  const client = new Client({ ...sample, Holdings: [...sample.Holdings, { ...sample.Holdings[0]!, ID: 'H-2', Name: 'Hill', Animals: 35 }] })
  expect([client.FullName, client.FullAddress, client.AllHoldings, client.AllHoldingsNoAnimals, client.HoldingIDs]).toEqual([
    'Ann Byrne',
    'Kilmore Farm, Duleek, A92 NY76, Meath, Ireland',
    'Home (120), Hill (35)',
    'Home, Hill',
    'H-1, H-2',
  ])
  // The doubled backslash leaves a backslash and an "n" in the text, which
  // `getAddressLayoutString` turns into a line break. {5} is the county and {4} the postcode, so
  // "Meath" comes before "A92 NY76".
  Object.assign(res, { AddressLayout: '{0}\\n{1}\\n{2}\\n{3}\\n{5}\\n{4}' })
  // The layout has no place for the country, yet it is expected at the end. The empty third line
  // leaves no gap.
  expect(client.NameAddressLocalised).toBe('Ann Byrne, Kilmore Farm, Duleek, Meath, A92 NY76, Ireland')
  expect(new Client({ Surname: 'Gray', Address: { ...address('Mill'), Line2: ' ', Postcode: '', Country: '' } }).NameAddressLocalised).toBe('Gray, Mill, Meath')
  expect([new Client({ Forename: 'Hill Farm Ltd' }).FullName, new Client({ Surname: 'Gray' }).FullName]).toEqual(['Hill Farm Ltd', ' Gray'])
  // IDs match in either case, and an empty one finds null, not undefined.
  expect([client.findHolding('h-2')?.Name, client.findHolding('')]).toEqual(['Hill', null])
})

test('passwords are unreadable in the row, and readable again in the record', async () => {
  const sealed = await sealPasswords(sample)
  // Both passwords contain "secret", so this covers the holding's as well as the client's own.
  expect(JSON.stringify(sealed)).not.toMatch(/secret/)
  expect(Object.keys(sealed)).toEqual(Object.keys(sample))
  expect(await openPasswords(sealed)).toEqual(sample)
  // From an older version, which kept them as they were typed.
  expect(await openPasswords(sample)).toEqual(sample)
  // Under a key that is gone: empty leaves the practice's password as it is.
  expect(await openPasswords({ Password: 'sealed:%' })).toEqual({ Password: '' })
})
