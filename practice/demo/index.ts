import { readFileSync } from 'node:fs'
import type { AnimalRecord, HerdSummary } from '@/data/contract/animals'
import type { GroupRecord } from '@/data/contract/groups'
import type { Culture } from '@/data/contract/answers'
import type { ClientDataRecord, ClientRecord } from '@/data/contract/clients'
import type { Library, VetRecord } from '@/data/contract/libraries'
import type { BranchRecord, ModuleLists } from '@/data/contract/login'
import type { AbsenceRecord } from '@/data/contract/tasks'
import { getID } from '@/data/farmLists'
import { solutions } from '@/static/modules'
import { hashPassword, type Accounts, type User } from '../accounts'
import type { Login } from '../settings'
import type { Store } from '../store'
import { alertOn, ofNobody } from './alerts'
import { isDairy, makeClientData, makeClients } from './clients'
import { farmRecords } from './farm'
import { addDays, Calendar, dateText, dayNumber, startOfWeek } from './days'
import { makeGroups } from './groups'
import { makeHerd, summarise } from './herds'
import { makeLibrary } from './library'
import { mainLocation } from './products'
import { idOf } from './texts'
import { absencesOf, tasksOn } from './visits'

export interface Demo {
  practiceID: string
  branch: BranchRecord
  /** Local date of the start. */
  today: string
  /** The herds' histories are counted from the week's Monday: from then on they change only by what devices send. */
  begun: number
  /** When the stock was last counted. */
  counted: number
  /** Fills the store with the clients, tasks and alerts that it lacks, and opens the accounts. */
  fill(store: Store, accounts: Accounts, logins: Record<'vet' | 'vet2' | 'farmer', Login>): Promise<void>
  herd(client: ClientRecord, culture: Culture): AnimalRecord[]
  groups(client: ClientRecord, herd: readonly AnimalRecord[]): GroupRecord[]
  summary(animals: AnimalRecord[]): HerdSummary
  clientData(client: ClientRecord): ClientDataRecord[]
  library(culture: Culture): Library
  modules(userID: string): ModuleLists
  notes: NoteSettings
  absences(userID: string): AbsenceRecord[]
  prescriptionPrefix(userID: string): string
  officialVetID(vet: VetRecord): string
}

const vets: VetRecord[] = ['Maeve Thornbury', 'Camille Vauclair', 'Jonas Birkmoor', 'Edwin Sallow'].map((FullName) => ({
  FullName,
  UserID: idOf(`user ${FullName}`),
  VetID: idOf(`vet ${FullName}`),
}))
const [firstVet, secondVet] = vets.map(({ UserID }) => UserID)

/** How the practice works with delivery notes. */
export interface NoteSettings {
  /** 1 to 4: how much of it the second vet's notes do by themselves. 0: they write the older billing form. */
  level: number
  SubAccountRequired: boolean
  MapUnchargedTreatments: boolean
  SameProductAsBranch: boolean
  /** The second vet charges for disease cases alone. */
  casesOnly: boolean
  /** The second vet works as in France. */
  france: boolean
}

const levels: number[] = [solutions.OperatorDeliveryNote, solutions.CommunicatorDeliveryNote, solutions.AdvisorDeliveryNote, solutions.AdvocateDeliveryNote]

/** Forms that farmers don't have. */
const vetsOnly: number[] = [
  solutions.VetTech,
  solutions.ExDxTxPx,
  solutions.CalfHealth,
  solutions.BackFat,
  solutions.DiagnosisTreatments,
  solutions.StandingIndex,
  solutions.SyndromicSurveillance,
  solutions.SyndromicSurveillanceTreatments,
  solutions.TreatmentTracker,
]

/**
 * The second vet charges the practice's own products and scores mobility from 1 to 5, everybody else charges standard ones and scores as
 * the practice does. The first vet records lesions on the zones of the claws, everybody else trims in sessions, and scores comfort on
 * the longer scale. The second vet goes through suckler herds task by task, and charges for disease cases. Farmers have fewer forms.
 */
function modulesOf(userID: string, { level, casesOnly, france }: Pick<NoteSettings, 'level' | 'casesOnly' | 'france'>): number[] {
  const {
    FrenchDeliveryNotes,
    InternationalMobility,
    FarmDynamic,
    InternationalComfortHygiene,
    NewBeefFertility,
    NewDeliveryNotes,
    SyndromicSurveillance,
    SyndromicSurveillanceTreatments,
  } = solutions
  const usual = Object.values(solutions).filter((module) => ![...levels, FrenchDeliveryNotes, InternationalMobility, NewBeefFertility].includes(module))
  const without = (...left: number[]): number[] => usual.filter((module) => !left.includes(module))
  if (userID === firstVet) return without(FarmDynamic, InternationalComfortHygiene)
  if (!vets.some(({ UserID }) => UserID === userID)) return without(...vetsOnly)
  if (userID !== secondVet) return usual
  const own = [...without(SyndromicSurveillanceTreatments), InternationalMobility, NewBeefFertility]
  if (france) return [...own, FrenchDeliveryNotes]
  if (casesOnly) return own.filter((module) => module !== NewDeliveryNotes)
  // Disease cases alone would bring the newer notes.
  return level ? [...own, levels[level - 1]!] : own.filter((module) => module !== NewDeliveryNotes && module !== SyndromicSurveillance)
}

const logo = readFileSync(new URL('./logo.png', import.meta.url)).toString('base64')

const branch: BranchRecord = {
  ID: idOf('branch'),
  Name: 'Fellbridge Farm Vets',
  Branch: 'Fellbridge',
  Line1: '4 Market Yard',
  Line2: 'Fellbridge',
  Line3: '',
  County: 'Marlshire',
  Postcode: 'ZZ1 1AB',
  Telephone: '01632 960001',
  Telephone2: '01632 960002',
  Logo: logo,
  PracticeContactEmail: 'office@practice.example',
  BranchLocationID: mainLocation.stockLocationID,
  BranchLocationName: mainLocation.location,
}

export function makeDemo(large: boolean, settings: Partial<NoteSettings> = {}): Demo {
  const notes: NoteSettings = {
    level: 3,
    SubAccountRequired: false,
    MapUnchargedTreatments: false,
    SameProductAsBranch: false,
    casesOnly: false,
    france: false,
    ...settings,
  }
  const now = new Date()
  const today = addDays(now, 0)
  const week = startOfWeek(now)
  const calendar = new Calendar(week)
  const clients = makeClients(large, calendar)
  const libraries = new Map<Culture, Library>()
  const herd = (client: ClientRecord, culture: Culture): AnimalRecord[] =>
    makeHerd(client, culture.startsWith('en') ? 'en' : culture, calendar, large && client.ID === clients[0]!.ID)

  return {
    practiceID: idOf('practice'),
    branch,
    today: dateText(now),
    begun: week.getTime(),
    counted: today.getTime(),
    herd,
    groups: (client, animals) => makeGroups(client, animals, calendar),
    summary: summarise,
    clientData: (client) => makeClientData(client, calendar),
    library(culture) {
      if (!libraries.has(culture)) libraries.set(culture, makeLibrary(culture, vets, large, today))
      return libraries.get(culture)!
    },
    modules: (userID) => ({ Solutions: [], AccessibleSolutions: modulesOf(userID, notes) }),
    notes,
    absences: (userID) => vets.filter((vet) => vet.UserID === userID).flatMap((vet) => absencesOf(userOf(vet), week)),
    prescriptionPrefix: (userID) => `RX${userID.slice(0, 3)}`,
    officialVetID: (vet) => `V${parseInt(vet.VetID.slice(0, 6), 16) % 100_000}`,

    async fill(store, accounts, logins) {
      const farmer = clients[0]!
      farmer.Username = logins.farmer.username
      for (const client of clients) store.seed('client', client.ID, client, week.getTime())
      store.seed('password', farmer.ID, { hash: await hashPassword(logins.farmer.password) }, week.getTime())
      await Promise.all([accounts.addVet(vets[0]!, logins.vet), accounts.addVet(vets[1]!, logins.vet2)])

      const herds = new Map<string, AnimalRecord[]>()
      const knownHerd = (client: ClientRecord): AnimalRecord[] => {
        if (!herds.has(client.ID)) herds.set(client.ID, herd(client, 'en'))
        return herds.get(client.ID)!
      }
      const opened = await openingDay(store, today)
      const users = [...vets.map(userOf), { id: farmer.UserID, username: '', fullName: `${farmer.Forename} ${farmer.Surname}`, clientID: farmer.ID }]
      users.forEach((user, place) => fillDiary(store, user, place, large && place === 0, clients, today, opened))
      const calves = knownHerd(farmer).filter(({ DOB }) => DOB > dateText(addDays(today, -90))).slice(0, 6)
      const fed = calves.map(({ ID, AnimalID, ManagementID }) => ({ ID, AnimalID, ManagementID }))
      for (const value of farmRecords(fed, new Date(`${opened}T00:00`))) store.seed('farmRecord', getID(value.record), value, week.getTime(), farmer.UserID)
      for (const user of [users[0]!, users[1]!, users.at(-1)!]) fillInbox(store, user, clients, knownHerd, today, opened)
      if (large) fillYear(store, users[0]!, clients, knownHerd, today, opened)
    },
  }
}

const userOf = (vet: VetRecord): User => ({ id: vet.UserID, username: '', fullName: vet.FullName, vet })

/** The day of the first start, which later starts must not move. */
async function openingDay(store: Store, today: Date): Promise<string> {
  await store.save(() => (store.get('practice', 'opened') ? [] : [{ kind: 'practice', id: 'opened', value: { day: dateText(today) } }]))
  return store.get('practice', 'opened')!.value.day
}

/** The weeks around today; in the large practice the first vet's year and a half, 20,000 tasks. */
function fillDiary(store: Store, user: User, place: number, large: boolean, clients: ClientRecord[], today: Date, opened: string): void {
  const [before, after, count] = large ? [365, 185, 51] : [10, 14, user.clientID ? 1 : 7]
  const farms = user.clientID ? clients.filter((client) => client.ID === user.clientID) : clients.filter((client) => client.Animals > (large ? 0 : 20))
  const days = Array.from({ length: before + after }, (_, index) => addDays(today, index - before))
  const tasks = days.flatMap((date) =>
    tasksOn(date, user, place, count, farms.length ? farms : clients, opened).map((task) => ({ task, planned: addDays(date, -after) }))
  )
  const week = startOfWeek(today).getTime()
  for (const { task, planned } of tasks.slice(0, 20_000)) store.seed('task', task.Brisvo, task, Math.max(week, planned.getTime()), user.id)
}

const dairiesOf = (clients: ClientRecord[]): ClientRecord[] =>
  clients.filter((client) => client.Holdings.some((holding) => holding.Animals > 3 && isDairy(holding.ID)))

/** One item every other day, for the last two months. */
function fillInbox(store: Store, user: User, clients: ClientRecord[], herd: (client: ClientRecord) => AnimalRecord[], today: Date, opened: string): void {
  const dairies = dairiesOf(clients)
  for (let days = 0; days < 60; days++) {
    const date = addDays(today, -days)
    const number = dayNumber(date)
    if (number % 2) continue
    const alert = alertOn(date, number / 2, user, dairies, herd, opened)
    // The second vet's laboratory doesn't say whose samples it had.
    if (alert.IsLabResult && user.id === secondVet) Object.assign(alert, ofNobody)
    store.seed('alert', alert.ID, alert, date.getTime(), user.clientID ? user.id : '')
  }
}

/** 2,000 more items for the vets of the large practice. Those of today are about its largest herd, and only the latest have their pictures. */
function fillYear(store: Store, user: User, clients: ClientRecord[], herd: (client: ClientRecord) => AnimalRecord[], today: Date, opened: string): void {
  const dairies = dairiesOf(clients)
  for (let index = 0; index < 2000; index++) {
    const date = addDays(today, -Math.floor(index / 6))
    const alert = alertOn(date, index, user, index < 6 ? clients.slice(0, 1) : dairies, herd, opened, 1 + (index % 6))
    store.seed('alert', alert.ID, index < 400 ? alert : { ...alert, Image: undefined, HasImage: false }, date.getTime())
  }
}
