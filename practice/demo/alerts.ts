/*
 * Makes one demo alert for a given day, user and place. alertOn seeds a Chance from these three,
 * settles the client and whether the item is done, then lets one maker from the vets' or the
 * farmers' list fill in what sets its kind apart. The makers return partial records that are laid
 * over a full set of defaults, and those that need animals fetch the herd through a function. Cell
 * counts are read from the animals' recordings, while treatments due pair a fixed list with the
 * first live animals. Nothing is stored between calls except the images, which are loaded once.
 */
import { readFileSync } from 'node:fs'
import type { AskedTreatment, CellCounts, ReceivedAlert } from '@/data/contract/alerts'
import type { AnimalRecord } from '@/data/contract/animals'
import type { ClientRecord } from '@/data/contract/clients'
import { utcText } from '@/core/dates'
import type { Named } from '@/core/values'
import { alertTypes } from '@/static/alertKinds'
import type { User } from '../accounts'
import { Chance } from './chance'
import { dateText } from './days'
import { plannedProduct, productName } from './products'
import { idOf, listOf } from './texts'

/**
 * Read synchronously while the module loads, so a missing picture stops the import and not a later
 * call. The names on the left must stay in the order of the list on the right.
 */
const [reportImage, prescriptionImage, documentImage] = ['report', 'prescription', 'document'].map((name) =>
  readFileSync(new URL(`./${name}.png`, import.meta.url)).toString('base64')
)
const document = { IsDocument: true, Title: 'Document', Description: 'Herd health plan', Image: documentImage, HasImage: true }

/**
 * A function instead of a list, so that a herd is worked out just for the makers that look at
 * animals.
 */
type Herd = (client: ClientRecord) => AnimalRecord[]
/**
 * Returns the fields that differ from the defaults in alertOn; Title and Description stay empty if
 * a maker leaves them out.
 */
type Maker = (chance: Chance, client: ClientRecord, herd: Herd, date: Date) => Partial<ReceivedAlert>

/**
 * The order counts, because alertOn takes the entry at number % 6: number 7 gives entry 1, the
 * high cell counts. Adding or moving an entry changes the kind of existing items.
 */
const forVets: Maker[] = [
  (chance) => ({
    IsLabResult: true,
    Title: 'Laboratory report',
    Description: chance.pick(['Bulk milk', 'Milk samples, 6 cows', 'Blood samples', 'Faecal samples, calves']),
    Image: reportImage,
    ImageLocation: `reports/${chance.whole(1000, 9999)}.png`,
    HasImage: true,
    LabResultGroupID: chance.id(),
    CategoryOne: listOf('Categories.CategoriesOne', 'en')[0]!.ID,
    CategoryTwo: '',
    CategoryThree: '',
    CategoryFour: '',
  }),
  (_chance, client, herd) => ({
    IsAlert: true,
    AlertID: alertTypes.ICSCC,
    Title: 'High cell counts',
    Description: 'New results from milk recording',
    Data: cellCountData(client, herd(client)),
  }),
  () => ({ IsAlert: true, Title: 'Calf mortality rising', Description: 'Three calves lost this month' }),
  (chance) => ({
    IsPrescription: true,
    Title: 'Prescription to sign',
    Description: productName('Cloxacillin', 'en'),
    Image: prescriptionImage,
    HasImage: true,
    PrescriptionID: chance.id(),
    PublishPrescription: true,
    EmailPrescription: false,
  }),
  () => ({ IsOpportunity: true, Title: 'Vaccination due', Description: 'Last leptospirosis vaccination a year ago' }),
  () => document,
]

const forFarmers: Maker[] = [
  (_chance, client, herd, date) => ({ IsTreatment: true, Title: 'Treatments due', Description: '', Data: treatmentsDue(herd(client), date) }),
  () => document,
]

/** What an item lacks that came without its client. */
export const ofNobody = { ClientID: '', ClientName: '', ClientPhone: '', ClientEmail: '', HoldingID: '', HoldingName: '' }

/** An item of a day: as a rule, it has one. Like tasks, they depend on that day alone; the kinds follow one another. */
export function alertOn(date: Date, number: number, user: User, clients: ClientRecord[], herd: Herd, opened: string, place = 0): ReceivedAlert {
  const day = dateText(date)
  // Place 0 adds nothing to the name, while later places are appended. The name seeds the draws
  // and the ID, so changing its form gives every item a new identity.
  const name = `alert ${day} ${user.id}${place || ''}`
  const chance = new Chance(name)
  const makers = user.clientID ? forFarmers : forVets
  // A farmer's clientID has to be in the list, and a vet's list must not be empty: both results
  // are used unchecked. The vet's client is drawn before anything else, so it stays the same
  // whether or not the day has passed.
  const client = user.clientID ? clients.find(({ ID }) => ID === user.clientID)! : chance.pick(clients)
  // Both days are written year first with padded parts, so comparing the texts compares the dates.
  // Days from the opening day on are left undone.
  const done = day < opened && chance.is(0.6)
  // Seven hours after the given moment and one more for each place: from midnight, place 2 lands
  // at nine hours.
  const time = utcText(new Date(date.getTime() + (7 + place) * 3_600_000))
  // The maker's fields come last and so replace the defaults. The number must be whole and not
  // negative, or no maker is found and the call throws.
  const item: ReceivedAlert = {
    ID: idOf(name),
    UserID: user.id,
    VetID: user.vet?.VetID ?? '',
    VetName: user.vet?.FullName ?? '',
    ClientID: client.ID,
    ClientName: `${client.Forename} ${client.Surname}`,
    ClientPhone: client.Phone,
    ClientEmail: client.Email,
    HoldingID: client.Holdings[0]?.ID ?? '',
    HoldingName: client.Holdings[0]?.Name ?? '',
    Title: '',
    Description: '',
    Date: time,
    AlertID: '',
    IsAlert: false,
    IsLabResult: false,
    IsOpportunity: false,
    IsPrescription: false,
    IsTreatment: false,
    IsDocument: false,
    IsArchive: false,
    IsDeleted: false,
    IsReported: false,
    IsComplete: done,
    CompletedDate: done ? time : null,
    IsClientContacted: done,
    Read: done,
    DateModified: time,
    Data: null,
    ...makers[number % makers.length]!(chance, client, herd, date),
  }
  if (done && item.IsLabResult) item.CompletedImageLocation = item.ImageLocation
  // Farmers' treatments start unconfirmed; a finished item shows them all as confirmed.
  if (done && item.IsTreatment) item.Data = (item.Data as AskedTreatment[]).map((treatment) => ({ ...treatment, Confirmed: true }))
  return item
}

function cellCountData(client: ClientRecord, herd: AnimalRecord[]): CellCounts {
  // Dropping animals without a recording is what makes last! below hold.
  const recorded = herd.filter((animal) => animal.Status === 'Live' && animal.ICSCCStats.length)
  return {
    Threshold: client.SCC_Threshold,
    ICSCCs: recorded.map((animal) => {
      // Recordings run from oldest to newest. slice copies the last two before reverse turns them
      // round, so the animal's own list keeps its order. With a single recording, previous is
      // undefined and its fields become null.
      const [last, previous] = animal.ICSCCStats.slice(-2).reverse()
      return {
        ID: animal.ID,
        ManagementID: animal.ManagementID,
        AnimalID: animal.AnimalID,
        MilkID: animal.ManagementID,
        LastDate: last!.DateAdded,
        LastResult: last!.Result,
        PreviousDate: previous?.DateAdded ?? null,
        PreviousResult: previous?.Result ?? null,
        LastDryOffDate: animal.FertilityStats?.DryOff ?? null,
      }
    }),
  }
}

/** The farmer has a batch of the first one, keeps the second in another unit and has none of the third. The last leaves batch and withdrawal to them. */
const asked: readonly [substance: string, quantity: number, unit: string, reason: string, batch: string | null][] = [
  ['Penethamate', 1, 'tube', 'Mastitis', 'B77012'],
  ['Calcium borogluconate', 1, 'pack', 'Milk fever', 'M90155'],
  ['Cloprostenol', 2, 'ml', 'Heat synchronisation', 'L30418'],
  ['Meloxicam', 15, 'ml', 'Lameness', null],
]

function treatmentsDue(herd: AnimalRecord[], date: Date): AskedTreatment[] {
  const cows = herd.filter((animal) => animal.Status === 'Live')
  return asked.map(([substance, Quantity, unit, Reason, BatchNo], index) => {
    // Rows and live animals are paired by position, so the herd needs at least as many live
    // animals as asked has rows.
    const animal = cows[index]!
    const { StandardProductID, Route, WithdrawalMeat, WithdrawalMilk } = plannedProduct(substance, 'en')
    // Matches the English name exactly. A route or unit that is not in its list fails at .ID, so
    // new rows in asked must use listed names.
    const named = (list: string, name: string): Named => listOf(list, 'en').find(({ Name }) => Name === name)!
    // One animal gets one row, which keeps the IDs made from day and animal apart. A null batch
    // makes both withdrawal fields null too, through the && below.
    return {
      TreatmentID: idOf(`treatment ${dateText(date)} ${animal.ID}`),
      AnimalUID: animal.ID,
      AnimalID: animal.AnimalID,
      ManagementID: animal.ManagementID,
      Date: `${dateText(date)}T00:00:00.0000000`,
      Name: productName(substance, 'en'),
      Dosage: `${Quantity} ${unit}`,
      Route,
      Admin: '',
      Reason,
      Withdrawal: '',
      Comment: '',
      Confirmed: false,
      Rejected: false,
      RejectedReason: '',
      Edited: false,
      WithdrawalMilk: BatchNo && WithdrawalMilk,
      WithdrawalMeat: BatchNo && WithdrawalMeat,
      IsPreventative: false,
      Quantity,
      ReasonID: null,
      RouteID: named('Billing.Route', Route).ID,
      UnitID: named('Billing.Units', unit).ID,
      UnitName: unit,
      StandardProductID,
      EditPayload: null,
      BatchNo,
      Expiration: null,
    }
  })
}
