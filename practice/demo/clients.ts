/*
 * Makes the demo practice's clients with their addresses and holdings, and a year of herd figures
 * for the dairy ones. makeClients settles each herd's size first, and makeClient then spreads
 * those animals over the holdings. The kind of a holding is not stored as a flag but read from its
 * ID by isDairy, so the ID decides its type and whether it gets figures. Draws come from a Chance
 * seeded by client, herd or holding, so their order within one seed is part of the result.
 */
import type { AddressRecord, ClientDataRecord, ClientRecord, HoldingRecord } from '@/data/contract/clients'
import { Chance } from './chance'
import type { Calendar } from './days'
import { makePast } from './past'
import { idOf, readSections, rowsOf } from './texts'

const names = readSections('names.txt')
const [forenames, surnames, farms, villages] = ['Forenames', 'Surnames', 'Farms', 'Villages'].map((section) => names.get(section)!) as [
  string[],
  string[],
  string[],
  string[],
]

/** The farmer's own holding, with the largest herd. */
const mainHolding = idOf('holding 0/0')

/**
 * The first hex digit decides: 0 to 9 means dairy, A to F does not, which makes about ten holdings
 * in sixteen dairy. The main holding is dairy whatever its ID starts with, and is compared in
 * upper case so that a lower-case ID matches too.
 */
export const isDairy = (holdingID: string): boolean => holdingID.toUpperCase() === mainHolding || parseInt(holdingID[0]!, 16) < 10

/** Herd sizes of ten neighbours, again and again: with 5,000 clients they make 30,000 animals. */
const smallHerds = [4, 0, 10, 1, 6, 3, 15, 2, 8, 5]

export function makeClients(large: boolean, calendar: Calendar): ClientRecord[] {
  const count = large ? 5000 : 300
  const clients = Array.from({ length: count }, (_, index) => makeClient(index, herdSize(index, large), calendar))
  if (!large) return clients
  // The small herds add up to 54 per ten clients. That is 27,000 for 5,000 clients, less the 4
  // that client 0 would have had, plus its 3,000: 29,996. The missing 4 go to client 2, whose 10
  // animals become 14.
  const missing = 30_000 - clients.reduce((sum, client) => sum + client.Animals, 0)
  clients[2]!.Animals += missing
  // The client's total and the holding's must grow together, as the herd is made from the
  // holdings. Client 2 has animals, so the first holding exists.
  clients[2]!.Holdings[0]!.Animals += missing
  return clients
}

function herdSize(index: number, large: boolean): number {
  if (index === 0) return large ? 3000 : 200
  if (large) return smallHerds[index % smallHerds.length]!
  // A seed of its own keeps the herd's size from shifting the draws in makeClient. One client in
  // ten has no animals.
  const chance = new Chance(`herd ${index}`)
  return chance.is(0.1) ? 0 : chance.whole(12, 140)
}

function makeClient(index: number, animals: number, calendar: Calendar): ClientRecord {
  // All that is drawn below comes from this one sequence; a draw added in the middle changes every
  // value after it.
  const chance = new Chance(`client ${index}`)
  const forename = chance.pick(forenames)
  const surname = chance.pick(surnames)
  const address = makeAddress(chance)
  const holdings = makeHoldings(index, animals, address, chance)
  return {
    ID: idOf(`client ${index}`),
    UserID: idOf(`client user ${index}`),
    PMSClientID: String(10_000 + index),
    Forename: forename,
    Surname: surname,
    Zone: chance.pick(['North', 'South', 'Hills', 'River']),
    Address: address,
    // Numbers and addresses that are set aside for inventions.
    Phone: `01632 960${String(index % 1000).padStart(3, '0')}`,
    Email: `${forename}.${surname}${index}@farm.example`.toLowerCase().replaceAll("'", ''),
    Holdings: holdings,
    AnimalReferences: chance.is(0.1) ? ['Dairy', 'Beef'].map((name) => ({ ID: idOf(`account ${index} ${name}`), Name: name })) : [],
    Animals: animals,
    Favourite: chance.is(0.05),
    Username: '',
    Terms: true,
    CIS: chance.is(0.6),
    NMR: chance.is(0.5),
    QMMS: chance.is(0.3),
    Signature: null,
    SignatureImage: null,
    VWP: 42,
    SCC_Threshold: 200,
    AGP: 282,
    ...makePast(index, animals, calendar),
    Solutions: [27, 30],
    DateModified: calendar.ago(chance.whole(7, 300)),
  }
}

const makeAddress = (chance: Chance): AddressRecord => ({
  Line1: chance.pick(farms),
  Line2: chance.pick(villages),
  Line3: '',
  Postcode: `ZZ${chance.whole(1, 40)} ${chance.whole(1, 9)}${chance.pick(['AB', 'DL', 'NR', 'XW'])}`,
  County: 'Marlshire',
  Country: '',
  Latitude: chance.around(54.2, 0.4, 5),
  Longitude: chance.around(-2.5, 0.5, 5),
})

function makeHoldings(index: number, animals: number, address: AddressRecord, chance: Chance): HoldingRecord[] {
  // About half of the clients without animals have no holding at all, so callers must cope with an
  // empty list. The draw is made just for them.
  if (!animals && chance.is(0.5)) return []
  // Some keep cattle on two yards.
  const away = index % 20 === 4 ? Math.floor(animals / 3) : 0
  // The first yard keeps the remainder, so both add up to the total: client 4 with 6 animals has 4
  // here and 2 on the hill. Under 3 animals nothing is left for a second yard.
  const first = makeHolding(idOf(`holding ${index}/0`), address, chance, 'Cattle', animals - away)
  if (away) return [first, { ...makeHolding(idOf(`holding ${index}/2`), address, chance, 'Cattle', away), Name: `${address.Line1}, hill` }]
  return chance.is(0.15) ? [first, makeHolding(idOf(`holding ${index}/1`), address, chance, 'Sheep', 0)] : [first]
}

function makeHolding(id: string, address: AddressRecord, chance: Chance, species: 'Cattle' | 'Sheep', animals: number): HoldingRecord {
  const types = rowsOf(`HoldingTypes.${species}`)
  // Row 1 is for cattle that are not dairy; dairy cattle and sheep both take row 0 of their own
  // list.
  const type = types[species === 'Cattle' && !isDairy(id) ? 1 : 0]!
  return {
    ID: id,
    Name: species === 'Cattle' ? address.Line1 : `${address.Line1}, sheep`,
    Animals: animals,
    VWP: 42,
    TargetGrowthRate: species === 'Cattle' ? { Birth: 40, Day180: 185, Day270: 260, Day450: 400, Day730: 560, Adult: 660 } : null,
    Bulls: species === 'Cattle' ? ['Marl Duke', 'Fell Ranger'] : [],
    IsSelected: true,
    Species: species,
    Area: 'Marlshire',
    Number: `99/${chance.whole(100, 999)}/${String(parseInt(id.slice(0, 4), 16) % 10_000).padStart(4, '0')}`,
    CustomerID: '',
    BusinessID: '',
    Type: type.rest[0]!.toLowerCase(),
    Address: address,
    Sloc: '',
    CTS_UserID: '',
  }
}

/** A year of figures on each dairy herd. */
export function makeClientData(client: ClientRecord, calendar: Calendar): ClientDataRecord[] {
  return client.Holdings.filter((holding) => holding.Animals && isDairy(holding.ID)).map((holding) => {
    const chance = new Chance(`figures ${holding.ID}`)
    // Oldest first: month 0 lies 11 * 30 + 3 = 333 days back, month 11 just 3.
    const months = Array.from({ length: 12 }, (_, month) => calendar.ago((11 - month) * 30 + 3))
    const monthly = (middle: number, spread: number) => months.map((Captured) => ({ Captured, Result: chance.around(middle, spread) }))
    return {
      ClientID: client.ID,
      HoldingID: holding.ID,
      DateModified: calendar.ago(3),
      Data: {
        LatestSCC: monthly(180, 70),
        SCCRanges: months.flatMap((Captured) => {
          // The third share is what remains of 100. With at most 78 and 20 here, at least 2 is
          // left, so it cannot turn negative.
          const [low, middle] = [chance.around(72, 6), chance.around(16, 4)]
          return Object.entries({ Under200: low, Between200And400: middle, Over400: 100 - low - middle }).map(([Criteria, Value]) => ({
            Captured,
            Criteria,
            Value,
          }))
        }),
        Chronics: monthly(11, 5),
        Pathogens: [
          { Pathogen: 'Streptococcus uberis', Value: chance.whole(4, 14) },
          { Pathogen: 'Staphylococcus aureus', Value: chance.whole(1, 8) },
          { Pathogen: 'Escherichia coli', Value: chance.whole(2, 9) },
        ],
        MastitisCasesPer100CowsLastYear: chance.whole(15, 55),
        Tubes: { LactatingTubes: chance.around(1.4, 0.8, 1), DryCowTubes: chance.around(2.2, 1, 1), TeatSealant: chance.around(3.4, 0.6, 1) },
      },
    }
  })
}
