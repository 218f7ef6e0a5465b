import type { AnimalRecord } from '@/data/contract/animals'
import type { Culture } from '@/data/contract/answers'
import type { ClientRecord } from '@/data/contract/clients'
import type { DataEntryRecord, TaskRecord } from '@/data/contract/tasks'
import type { WallTime } from '@/core/dates'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { recordingTimes } from '@/data/recorded'
import { ownersIn } from '@/models/clients/wearers'
import { visitDate } from '@/models/tasks/state'
import { visitArrival } from '@/models/treatments/course'
import { DataEntryFormTypes as types } from '@/static/forms'
import { say } from '../demo/texts'
import { finishedVisits, type Office } from '../office'
import { calfID, calvesBeside, withoutStrangers } from './calves'
import { examinedInBook, givenToCases } from './cases'
import { ofEachAnimal } from './farm'
import { forms, treating } from './forms'
import { plannedIn, treatmentsIn } from './treatments'

/** In the language in which the animals are asked for. */
export interface Words {
  say(english: string): string
  /** Who recorded it. */
  source: string
}

export const wordsFor = (culture: Culture, isFarmers: boolean): Words => {
  const inLanguage = (english: string): string => say(english, culture)
  return { say: inLanguage, source: inLanguage(isFarmers ? 'Farm' : 'Practice') }
}

/** One record about one animal, as `forms` names it. */
interface Entry extends DataEntryRecord {
  kind: string | number
}

export interface Recorded {
  entry: Entry
  visit: Partial<TaskRecord>
  isFarmers: boolean
  /** For an animal that the device didn't know: the number that somebody has typed. */
  typed?: string
}

export interface Told {
  records: Recorded[]
  /** When the practice last heard something of the animal. */
  changed: number
}

type Line = Readonly<Record<string, unknown>>

/** Some records lie beside the entries of a visit, such as cell counts: `Udder.ICSCCs` is the list with this name in its slot. */
function besideEntries(task: TaskRecord): Entry[] {
  const lists = Object.keys(forms).filter((kind) => kind.includes('.'))
  return lists.flatMap((kind) => {
    const names = kind.split('.')
    const holder = names.slice(0, -1).reduce<unknown>((value, name) => (value as Line | null | undefined)?.[name], task) as Line | null | undefined
    return ((holder?.[names.at(-1)!] ?? []) as Line[]).map((one): Entry => {
      // What was found in a sample has the day on which that was taken.
      const record: Line = { EventDate: holder!.EventDate, ...one }
      const { UID, ID: Name } = (record.Animal ?? record) as { UID: string; ID: string }
      const written = record.UdderDateModified ?? record.LabCaseDataDateModified ?? record.VetTechDateModified ?? ''
      return {
        kind,
        DataEntryType: 0,
        ID: String(record.DataID ?? record.ID),
        UID,
        Name,
        Known: true,
        Payload: JSON.stringify(record),
        DateTimeStamp: written as string,
      }
    })
  })
}

/** When it took place, as the visit's own papers say it. */
export function dayOfVisit(visit: TaskRecord): WallTime {
  if (visit.ActualStartDate) return visit.ActualStartDate
  const cases = ((visit.SyndromicCases ?? []) as { Data: unknown }[]).map(({ Data }) => ({
    DataEntryType: types.SyndromicSurveillance,
    DateTimeStamp: '',
    Payload: JSON.stringify(Data),
  }))
  const DataEntries = [...((visit.DataEntries ?? []) as DataEntryRecord[]), ...cases, ...besideEntries(visit)]
  return visitDate({ ...visit, DataEntries, Note: visit.DeliveryNotes ?? null })
}

/** Each with the time at which it was recorded, not corrected. */
const inTheirTime = (entries: readonly DataEntryRecord[]): DataEntryRecord[] => {
  const times = recordingTimes(entries.map(({ DateTimeStamp }) => DateTimeStamp))
  return entries.map((entry, index) => ({ ...entry, DateTimeStamp: times[index]! }))
}

const entriesOf = (task: TaskRecord): Entry[] => [
  ...[...inTheirTime(task.DataEntries as DataEntryRecord[]).flatMap(ofEachAnimal), ...givenToCases(task, dayOfVisit(task)), ...examinedInBook(task)].map((
    entry,
  ) => ({
    ...entry,
    kind: entry.DataEntryType,
  })),
  ...besideEntries(task),
]

/** What the client has decided on treatments that the practice has asked for. */
const decidedBy = ({ store }: Office, client: ClientRecord): (Recorded & Pick<Told, 'changed'>)[] =>
  [...store.all('treatment')].filter(({ owner, value }) => sameId(owner, client.UserID) && value.AnimalUID).map(({ value, changed }) => {
    const { TreatmentID: ID, AnimalUID: UID = '', AnimalID: Name = '', Date: DateTimeStamp = '' } = value
    const entry = { kind: 'AskedTreatment', DataEntryType: types.Treatments, ID, UID, Name, Known: true, Payload: JSON.stringify(value), DateTimeStamp }
    return { entry, visit: {}, isFarmers: true, changed }
  })

/** What finished visits have recorded on a client's animals, and what was decided on treatments that they were to get, by the animals' IDs. */
export function recordedOn(office: Office, client: ClientRecord): ReadonlyMap<string, Told> {
  const animals = new Map<string, Told>()
  let herd: readonly AnimalRecord[] | undefined
  const ofVisits = finishedVisits(office, client).flatMap(({ value: visit, owner, changed }) => {
    const isFarmers = !!office.accounts.byID(owner)?.clientID
    return entriesOf(visit).filter(({ kind }) => forms[kind]).map((entry) => ({ entry, visit, isFarmers, changed }))
  })
  for (const { changed, ...recorded } of [...ofVisits, ...decidedBy(office, client)]) {
    const { UID, Name } = recorded.entry
    const number = !UID || sameId(UID, emptyGuid()) ? Name || '' : undefined
    if (number === '') continue
    // The device didn't have the herd yet.
    const [hers, ...others] = number ? ownersIn(herd ??= office.demo.herd(client, 'en'), number) : []
    const isHers = !!hers && !others.length
    const typed = isHers ? undefined : number
    const id = isHers ? upper(hers.ID) : typed ? calfID(client, typed) : upper(UID)
    const told = animals.get(id) ?? { records: [], changed }
    animals.set(id, { records: [...told.records, { ...recorded, typed }], changed: Math.max(told.changed, changed) })
  }
  return new Map(
    [...animals].map(([id, told]) => [id, { ...told, records: withoutStrangers(told.records) }] as const).filter(([, { records }]) => records.length),
  )
}

/** The client's animals, as the practice has them without their news. */
export function listedHerd({ demo }: Office, client: ClientRecord, culture: Culture, recorded: ReadonlyMap<string, Told>): AnimalRecord[] {
  const herd = demo.herd(client, culture)
  return [...herd, ...calvesBeside(herd, client, recorded)]
}

/** Doses of a day without an hour count from the arrival, as on the device. */
const arriveOn = (visit: Recorded['visit']): void => void (visitArrival.now = () => visit.ActualStartDate || null)

/** An animal with what vets have still planned for it. */
export function withPlans(animal: AnimalRecord, records: readonly Recorded[] = []): AnimalRecord {
  const planned = records.filter(({ isFarmers }) => !isFarmers).flatMap(({ entry, visit }) => {
    arriveOn(visit)
    try {
      return treating[entry.kind]?.(entry).flatMap((record) => plannedIn(record, animal.ID)) ?? []
    } catch {
      // `withEntry` names it.
      return []
    }
  })
  return planned.length ? { ...animal, TrackedTreatments: [...(animal.TrackedTreatments ?? []), ...planned] } : animal
}

/** An animal with all that was recorded on it since, the oldest first. */
export const withHistory = (animal: AnimalRecord, { records }: Told, culture: Culture): AnimalRecord =>
  records.toSorted((one, other) => (one.entry.DateTimeStamp < other.entry.DateTimeStamp ? -1 : 1)).reduce(
    (known, { entry, isFarmers, visit }) => {
      arriveOn(visit)
      return withEntry(known, entry, wordsFor(culture, isFarmers))
    },
    animal,
  )

export function withEntry(animal: AnimalRecord, entry: Entry, words: Words): AnimalRecord {
  try {
    const known = { ...animal, ...forms[entry.kind]!(animal, JSON.parse(entry.Payload) as never, words) }
    const told = treating[entry.kind]?.(entry).flatMap((record) => treatmentsIn(record, words)) ?? []
    // A planned one that was given since says so itself.
    const given = told.filter(({ ID }) => !known.Treatments.some((one) => one.ID === ID))
    return given.length ? { ...known, Treatments: [...known.Treatments, ...given] } : known
  } catch (error) {
    // The herd still has to reach its vets.
    console.error(`Entry ${entry.ID} can't be read: ${String(error)}`)
    return animal
  }
}
