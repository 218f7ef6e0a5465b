import { readFileSync } from 'node:fs'
import type { ReceivedAlert } from '@/data/contract/alerts'
import type { AnimalRecord } from '@/data/contract/animals'
import type { ClientRecord } from '@/data/contract/clients'
import { utcText } from '@/core/dates'
import type { User } from '../accounts'
import { Chance } from './chance'
import { dateText } from './days'
import { productID, productName } from './products'
import { idOf, listOf } from './texts'

const reportImage = readFileSync(new URL('./report.png', import.meta.url)).toString('base64')
/** The kind of herd alert that lists cell counts. */
const cellCounts = '6F5F0A00-94D4-4676-811A-3EAE2BC43B74'

type Herd = (client: ClientRecord) => AnimalRecord[]
type Maker = (chance: Chance, client: ClientRecord, herd: Herd, date: Date) => Partial<ReceivedAlert>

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
    AlertID: cellCounts,
    Title: 'High cell counts',
    Description: 'New results from milk recording',
    Data: cellCountData(client, herd(client)),
  }),
  () => ({ IsAlert: true, Title: 'Calf mortality rising', Description: 'Three calves lost this month' }),
  (chance) => ({
    IsPrescription: true,
    Title: 'Prescription to sign',
    Description: productName('Cloxacillin', 'en'),
    PrescriptionID: chance.id(),
    PublishPrescription: true,
    EmailPrescription: false,
  }),
  () => ({ IsOpportunity: true, Title: 'Vaccination due', Description: 'Last leptospirosis vaccination a year ago' }),
  () => ({ IsDocument: true, Title: 'Document', Description: 'Herd health plan' }),
]

const forFarmers: Maker[] = [
  (chance, client, herd, date) => ({ IsTreatment: true, Title: 'Treatments due', Description: '', Data: treatmentsDue(chance, herd(client), date) }),
  () => ({ IsDocument: true, Title: 'Document', Description: 'Medicine book' }),
]

/** One item of a day. Like tasks, it depends on that day alone; the kinds follow one another. */
export function alertOn(date: Date, number: number, user: User, clients: ClientRecord[], herd: Herd, opened: string): ReceivedAlert {
  const day = dateText(date)
  const chance = new Chance(`alert ${day} ${user.id}`)
  const makers = user.clientID ? forFarmers : forVets
  const client = user.clientID ? clients.find(({ ID }) => ID === user.clientID)! : chance.pick(clients)
  const done = day < opened && chance.is(0.6)
  const time = utcText(new Date(date.getTime() + 7 * 3_600_000))
  return {
    ID: idOf(`alert ${day} ${user.id}`),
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
}

function cellCountData(client: ClientRecord, herd: AnimalRecord[]): unknown {
  const recorded = herd.filter((animal) => animal.Status === 'Live' && animal.ICSCCStats.length > 1).slice(0, 60)
  return {
    Threshold: client.SCC_Threshold,
    ICSCCs: recorded.map((animal) => {
      const [last, previous] = animal.ICSCCStats.slice(-2).reverse()
      return {
        ID: animal.ID,
        ManagementID: animal.ManagementID,
        AnimalID: animal.AnimalID,
        MilkID: animal.ManagementID,
        LastDate: last!.DateAdded,
        LastResult: last!.Result,
        PreviousDate: previous!.DateAdded,
        PreviousResult: previous!.Result,
        LastDryOffDate: animal.FertilityStats?.DryOff ?? null,
      }
    }),
  }
}

function treatmentsDue(chance: Chance, herd: AnimalRecord[], date: Date): unknown {
  return herd.filter((animal) => animal.Status === 'Live').slice(0, 4).map((animal) => ({
    TreatmentID: idOf(`treatment ${dateText(date)} ${animal.ID}`),
    AnimalUID: animal.ID,
    AnimalID: animal.AnimalID,
    ManagementID: animal.ManagementID,
    Date: `${dateText(date)}T00:00:00.0000000`,
    Name: productName('Cloprostenol', 'en'),
    Dosage: '2',
    Route: 'Intramuscular',
    Admin: '',
    Reason: 'Heat synchronisation',
    Withdrawal: '',
    Comment: '',
    Confirmed: false,
    Rejected: false,
    RejectedReason: '',
    Edited: false,
    Quantity: 2,
    StandardProductID: productID('Cloprostenol') ?? null,
    BatchNo: `L${chance.whole(10_000, 99_999)}`,
  }))
}
