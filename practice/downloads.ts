/*
 * Answers a device's requests for what it lacks: visits, clients, herds, libraries, settings and
 * texts. Answers that depend on age take `since`, a time in milliseconds, and compare it with when
 * things changed, so `-Infinity` brings the whole. Clients and animals are put together afresh for
 * each request: a client carries its finished visits and farm events, an animal its corrections,
 * plans, history and answers. The animals of today build on two other answers: `tasksFor` says
 * which clients are visited, and `animalsFor` then sends their herds in full.
 */
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { AnimalRecord, AnimalsPayload, HoldingEntry } from '@/data/contract/animals'
import type { Culture } from '@/data/contract/answers'
import type { ClientRecord, ClientsPayload } from '@/data/contract/clients'
import type { GroupRecord } from '@/data/contract/groups'
import type { Libraries, Library } from '@/data/contract/libraries'
import type { ModuleLists, UserDetails } from '@/data/contract/login'
import type { AbsencesPayload, FarmEventRecord, TaskRecord, TasksPayload } from '@/data/contract/tasks'
import { utcText } from '@/core/dates'
import { upper } from '@/core/ids'
import { getAllResCodes, libraryCulture, type TextKey } from '@/core/texts'
import { groupBy } from '@/core/values'
import { asClientEvent } from '@/data/farmEvents'
import { taskKey } from '@/data/taskRow'
import { entriesIn } from '@/data/worker/recorded'
import type { User } from './accounts'
import { notesInSummary } from './clientNotes'
import { blankAnimal } from './demo/herds'
import { dayOfVisit, listedHerd, recordedOn, withHistory, withPlans } from './histories/histories'
import { clientsOf, type Office } from './office'
import { answersFor, asPlanned, updatesFor, withAnswers } from './planned'
import type { Held, Kind, Kinds } from './store'
import { withoutRecords } from './recorded'

/** The user's records that changed after the moment, and those their devices must let go of. */
function changesOf<K extends Kind>({ store }: Office, kind: K, user: User, since: number): { changed: Kinds[K][]; deleted: Kinds[K][]; taken: Kinds[K][] } {
  const isOwn = (held: Held<Kinds[K]>): boolean => held.owner === user.id
  const all = [...store.all(kind)]
  const recent = all.filter((held) => held.changed > since)
  // A record that has passed to somebody else comes under `taken` by the moment at which it left
  // this user, not by its own last change. One that was never theirs counts as `-Infinity`, and as
  // the comparison is strict, it stays out even of a full download.
  return {
    changed: recent.filter((held) => isOwn(held) && !held.deleted).map(({ value }) => value),
    deleted: recent.filter((held) => isOwn(held) && held.deleted).map(({ value }) => value),
    taken: all.filter((held) => !isOwn(held) && (held.left?.[user.id] ?? -Infinity) > since).map(({ value }) => value),
  }
}

/**
 * A changed visit goes through `withoutRecords` unless at least two of its copies have content.
 * Deleted and reassigned ones are told by their IDs alone.
 */
export function tasksFor(office: Office, user: User, since: number): TasksPayload {
  const { changed, deleted, taken } = changesOf(office, 'task', user, since)
  // The names of the copies that the office holds go along for deleted and taken visits, too. A
  // visit without copies gets no entry.
  const copies = [...changed, ...deleted, ...taken].map((task) => [taskKey(task), Object.keys(office.store.get('task', task.Brisvo)?.copies ?? {})] as const)
  return {
    Tasks: changed.map((task) => (isUnited(office, task) ? task : withoutRecords(task))),
    DeletedTasks: deleted.flatMap(namesOf),
    ReassignedTasks: taken.flatMap(namesOf),
    Copies: Object.fromEntries(copies.filter(([, names]) => names.length)),
  }
}

/** A device may have an entry as it was before another one corrected it. */
const isUnited = ({ store }: Office, { Brisvo }: TaskRecord): boolean => Object.values(store.get('task', Brisvo)?.copies ?? {}).filter(Boolean).length > 1

/**
 * Both IDs go into one flat list, so two deleted visits give four entries.
 */
const namesOf = ({ ID, Brisvo }: TaskRecord): (number | string)[] => [ID, Brisvo]

/**
 * A client is sent again when its own record, one of its finished visits or one of its farm events
 * has changed, because all three are folded into the one record that the device gets. The lookups
 * use upper-case IDs on both sides.
 */
export function clientsFor(office: Office, user: User, since: number): ClientsPayload {
  const { store } = office
  const visits = visitsByClient(office)
  const visitsTo = ({ value }: Held<ClientRecord>): readonly Held<TaskRecord>[] => visits.get(value.ID.toUpperCase()) ?? []
  const events = groupBy(store.all('farmEvent'), ({ value }) => upper(value.ClientID))
  const eventsOf = ({ value }: Held<ClientRecord>): readonly Held<FarmEventRecord>[] => events.get(upper(value.ID)) ?? []
  // A farmer gets at most their own client. If the store has none under that ID, the list holds
  // `undefined`, which the next filter drops.
  const held = user.clientID ? [store.get('client', user.clientID)] : [...store.all('client')]
  const recent = held.filter((client) => client && [client, ...visitsTo(client), ...eventsOf(client)].some(({ changed }) => changed > since)) as Held<
    ClientRecord
  >[]
  return {
    // What the office was asked for is not for devices to ask again.
    Clients: recent.filter((client) => !client.deleted).map((client) => ({
      ...client.value,
      ResetPassword: false,
      Tasks: [...visitsTo(client).map((visit) => inSummary(office, visit)), ...(client.value.Tasks ?? [])],
      DeliveryNotes: [...visitsTo(client).flatMap((visit) => notesInSummary(office, visit)), ...client.value.DeliveryNotes],
      Events: [...eventsOf(client).map(({ value }) => asClientEvent(value)), ...client.value.Events],
    })),
    DeletedClients: recent.filter((client) => client.deleted).map(({ value }) => value.ID),
  }
}

/** Those that vets have finished on their devices. */
function visitsByClient({ store, accounts }: Office): Map<string, Held<TaskRecord>[]> {
  // A visit needs both a `SyncDate` and entries to count as finished. Visits owned by an account
  // with a `clientID`, which means a farmer's own, stay out of the summary.
  const finished = [...store.all('task')].filter(({ value, owner, deleted }) =>
    !deleted && value.SyncDate && value.DataEntries && !accounts.byID(owner)?.clientID
  )
  return groupBy(finished, ({ value }) => String(value.ClientID).toUpperCase())
}

/** By the practice's types of visits, from 1. */
const visitTexts: readonly TextKey[] = [
  'ClinicalExaminations',
  'ClinicalExaminations',
  'Routine',
  'Fertility',
  'CalfHealth',
  'HoofTrimming',
  'Routine',
  'LabTests',
  'Routine',
]

/**
 * Types count from 1 and the list from 0, so type 4 reads index 3, 'Fertility'. A type that is
 * missing, no number or out of range finds nothing and becomes 'Routine'.
 */
const inSummary = ({ accounts }: Office, { value, owner }: Held<TaskRecord>): NonNullable<ClientRecord['Tasks']>[number] => ({
  Date: dayOfVisit(value),
  Type: visitTexts[Number(value.Type) - 1] ?? 'Routine',
  Name: value.Title,
  Vet: accounts.byID(owner)?.fullName ?? '',
  DataEntries: entriesIn(value).size,
})

// ---------------------------------------------------------------- animals

export function animalsFor(office: Office, user: User, clients: ClientRecord[], since: number, culture: Culture, allGroups = false): AnimalsPayload {
  const herds = clients.map((client) => herdOf(office, user, client, culture, since, allGroups))
  return {
    AnimalsList: herds.flatMap((herd) => herd.live),
    HistoricList: herds.flatMap((herd) => herd.historic),
    PreviousHistoricAnimals: since === -Infinity ? [] : herds.flatMap((herd) => herd.historic.flatMap((entry) => entry.Animals.map(({ ID }) => ({ ID })))),
    Culture: culture,
  }
}

function herdOf(
  office: Office,
  user: User,
  client: ClientRecord,
  culture: Culture,
  since: number,
  allGroups: boolean,
): { live: HoldingEntry[]; historic: HoldingEntry[] } {
  // Everything that can alter an animal is gathered before the herd is built, so that a client
  // without news since the last download costs no more than these lookups.
  const corrections = correctionsOf(office, client)
  const groups = [...office.store.all('group')].filter((group) => group.owner === client.UserID.toUpperCase() && (allGroups || group.changed > since))
  // A demo begun after the device's last download makes the whole herd new to it, even animals
  // that have no change of their own.
  const isNew = office.demo.begun > since
  const updates = updatesFor(office, client)
  const recorded = recordedOn(office, client)
  const answers = answersFor(office, client)
  const news = [...corrections.values(), ...[...updates.values()].flat(), ...recorded.values(), ...answers.values()]
  if (!isNew && !groups.length && !news.some(({ changed }) => changed > since)) return { live: [], historic: [] }

  const herd = listedHerd(office, client, culture, recorded)
  const known = new Set(herd.map((animal) => animal.ID))
  // A correction whose ID the listed herd doesn't know is an animal that was added. It may hold
  // only some of the fields, so `blankAnimal` fills in the others.
  const added = [...corrections].filter(([id]) => !known.has(id)).map(([, held]) => ({ ...blankAnimal, ...held.value }))
  const planned = [...herd.map((animal) => ({ ...animal, ...corrections.get(animal.ID)?.value })), ...added].map((animal) => {
    const id = animal.ID.toUpperCase()
    const [told, said] = [recorded.get(id), answers.get(id)]
    // The order counts, as each step works on the result of the one before: corrections are
    // already laid over the animal, then come plans, updates, history and, last, answers.
    const { animal: treated, changed } = asPlanned(withPlans(animal, told?.records), culture, updates.get(id))
    const taught = told ? withHistory(treated, told, culture) : treated
    // The latest of the moments decides. History from 300 and an answer from 500 give 500, so a
    // device that last asked at 400 gets the animal. Without any news it stays at `-Infinity`;
    // corrections are weighed in below.
    return {
      animal: said ? withAnswers(taught, said) : taught,
      changed: Math.max(changed, told?.changed ?? -Infinity, said?.changed ?? -Infinity),
    }
  })
  // The full list is kept beside the recent one, because a holding's summary has to cover animals
  // that are not sent this time.
  const animals = planned.map(({ animal }) => animal)
  const recent = isNew
    ? animals
    : planned.filter(({ animal, changed }) => Math.max(changed, corrections.get(animal.ID.toUpperCase())?.changed ?? -Infinity) > since).map(({ animal }) =>
      animal
    )
  // A group that the store already holds under the same ID is left out here, so that the demo's
  // form of it doesn't go out beside the stored one.
  const first = isNew ? office.demo.groups(client, herd).filter(({ id }) => !office.store.get('group', id)) : []
  const criteria = [...first, ...groups.map((group) => groupFor(user, group))].map((group) => ({ Criteria: JSON.stringify(group) }))
  return {
    live: client.Holdings.flatMap((holding, index) => {
      const live = recent.filter((animal) => animal.HoldingID === holding.ID && animal.Status === 'Live')
      // Groups belong to the client and not to a holding, so they travel with the first holding
      // alone. That one is sent for their sake even if it has no live animal to tell of.
      const own = index === 0 ? criteria : []
      if (!live.length && !own.length) return []
      return [{
        ClientID: client.ID,
        HoldingID: holding.ID,
        Animals: live,
        Summary: office.demo.summary(animals.filter((animal) => animal.HoldingID === holding.ID)),
        Groups: own,
      }]
    }),
    historic: client.Holdings.flatMap((holding) => {
      // An animal that is no longer 'Live' moves from the live entries to these by its status
      // alone, so one change takes it from one list to the other.
      const gone = recent.filter((animal) => animal.HoldingID === holding.ID && animal.Status !== 'Live')
      return gone.length ? [{ ClientID: client.ID, HoldingID: holding.ID, Animals: gone, Summary: null, Groups: [] }] : []
    }),
  }
}

/** Whoever may not see a group, any more perhaps, has it taken away. */
function groupFor(user: User, { value, maker }: Held<GroupRecord>): Partial<GroupRecord> {
  // The stub keeps the ID, by which a device can find the group, and none of its other contents
  // beyond owner and date.
  const { id, UserID, DateModified, Visible } = value
  return Visible || maker === user.id ? value : { id, UserID, DateModified, Historic: true }
}

/**
 * Corrections name a holding, not a client, so they are found through the client's holdings.
 */
function correctionsOf({ store }: Office, client: ClientRecord): Map<string, Held<Partial<AnimalRecord>>> {
  const holdings = new Set(client.Holdings.map((holding) => holding.ID.toUpperCase()))
  return new Map([...store.entries('animal')].filter(([, held]) => holdings.has(String(held.value.HoldingID).toUpperCase())))
}

/** The animals of the clients whom the user visits today; a farmer's whole herd. */
export function animalsOfToday(office: Office, user: User, culture: Culture): AnimalsPayload {
  if (user.clientID) return animalsFor(office, user, clientsOf(office, user), -Infinity, culture)
  // The full list of the user's visits is needed here, since one planned long ago may fall on
  // today. Completed visits don't count.
  const visited = new Set(
    tasksFor(office, user, -Infinity).Tasks.filter((task) => !task.Complete && dayOf(task) === office.demo.today).map((task) => task.ClientID),
  )
  return animalsFor(office, user, clientsOf(office, user).filter((client) => visited.has(client.ID)), -Infinity, culture)
}

/**
 * An unscheduled visit goes by its overdue date if it has one. The first ten characters are the
 * day, '2027-01-04' of '2027-01-04T09:00:00', compared as text without any shift of time zone.
 */
const dayOf = ({ Unscheduled, OverdueDateTime, ScheduledStartDate }: TaskRecord): string | undefined =>
  ((Unscheduled && OverdueDateTime) || ScheduledStartDate)?.slice(0, 10)

// ---------------------------------------------------------------- libraries and settings

/** Stock is counted every night: whoever has today's libraries gets empty lists. */
export function librariesFor({ demo }: Office, cultures: string, since: number, billing: boolean): Libraries {
  // Going through the known cultures below, and not through the wanted ones, drops unknown names
  // and duplicates.
  const wanted = new Set(cultures.toLowerCase().split(',').map(libraryCulture))
  return Object.fromEntries(
    getAllResCodes().split(',').filter((culture) => wanted.has(culture)).map((culture) => {
      const library = demo.library(culture)
      // Billing is asked for by itself: an answer holds either that part or all the others, never
      // both.
      const { Billing, ...lists } = library
      const part: Library = billing ? { Billing } : lists
      return [culture, since >= demo.counted ? emptied(part) : part]
    }),
  )
}

/**
 * Each array becomes an empty one while the objects around it keep their keys, so the device finds
 * the shape it expects. The work is done on a copy, which leaves the demo's library as it was.
 */
const emptied = (library: Library): Library => JSON.parse(JSON.stringify(library, (_, value: unknown) => (Array.isArray(value) ? [] : value))) as Library

export const absencesFor = ({ demo }: Office, user: User, since: number): AbsencesPayload => ({
  Absences: since >= demo.begun ? [] : demo.absences(user.id),
  DeletedAbsences: [],
})

export const modulesOf = ({ demo }: Office, user: User): ModuleLists => demo.modules(user.id)

export const detailsOf = ({ demo }: Office, user: User, PrescriptionRev: number): UserDetails => ({
  PrescriptionPrefix: demo.prescriptionPrefix(user.id),
  PrescriptionRev,
  SubAccountRequired: demo.notes.SubAccountRequired,
  MapUnchargedTreatments: demo.notes.MapUnchargedTreatments,
  SameProductAsBranch: demo.notes.SameProductAsBranch,
  Territories: [],
})

/** Changed texts lie as `texts/<locale>.json` in the practice's data folder. */
export async function textsFor({ dataDir }: Office, cultures: string, since: number): Promise<Record<string, Record<string, string>>> {
  // The locale becomes part of a file name, so only forms such as 'en' or 'en-gb' pass. They are
  // in lower case by now, and the files have to be named likewise. Without a data folder there are
  // no changed texts.
  const locales = dataDir ? cultures.toLowerCase().split(',').filter((locale) => /^[a-z]{2}(-[a-z]{2})?$/.test(locale)) : []
  const found = await Promise.all(locales.map(async (locale) => {
    const path = join(dataDir!, 'texts', `${locale}.json`)
    // A file that isn't there counts as `-Infinity`, which is not later than any `since`, so it is
    // never read.
    const changed = (await stat(path).catch(() => null))?.mtimeMs ?? -Infinity
    return changed > since ? [[locale, JSON.parse(await readFile(path, 'utf8')) as Record<string, string>] as const] : []
  }))
  return Object.fromEntries(found.flat())
}

export const timeText = (time: number): string => utcText(new Date(time))
