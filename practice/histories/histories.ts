import type { AnimalRecord } from '@/data/contract/animals'
import type { Culture } from '@/data/contract/answers'
import type { ClientRecord } from '@/data/contract/clients'
import type { DataEntryRecord, TaskRecord } from '@/data/contract/tasks'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { say } from '../demo/texts'
import { finishedVisits, type Office } from '../office'
import { forms } from './forms'

/** In the language in which the animals are asked for. */
export interface Words {
  say(english: string): string
  /** Who recorded it. */
  source: string
}

/** One record about one animal, as `forms` names it. */
interface Entry extends Pick<DataEntryRecord, 'ID' | 'UID' | 'Payload' | 'DateTimeStamp'> {
  kind: string | number
}

interface Recorded {
  entry: Entry
  isFarmers: boolean
}

interface Told {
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
      const { UID } = (record.Animal ?? record) as { UID: string }
      const written = record.UdderDateModified ?? record.LabCaseDataDateModified ?? record.VetTechDateModified ?? ''
      return { kind, ID: String(record.DataID ?? record.ID), UID, Payload: JSON.stringify(record), DateTimeStamp: written as string }
    })
  })
}

const entriesOf = (task: TaskRecord): Entry[] => [...(task.DataEntries as DataEntryRecord[]).map((entry) => ({ ...entry, kind: entry.DataEntryType })), ...besideEntries(task)]

/** What finished visits have recorded on a client's animals, by their IDs. */
export function recordedOn(office: Office, client: ClientRecord): ReadonlyMap<string, Told> {
  const animals = new Map<string, Told>()
  for (const { value, owner, changed } of finishedVisits(office, client)) {
    const isFarmers = !!office.accounts.byID(owner)?.clientID
    for (const entry of entriesOf(value)) {
      if (!forms[entry.kind] || !entry.UID || sameId(entry.UID, emptyGuid())) continue
      const told = animals.get(upper(entry.UID)) ?? { records: [], changed }
      animals.set(upper(entry.UID), { records: [...told.records, { entry, isFarmers }], changed: Math.max(told.changed, changed) })
    }
  }
  return animals
}

/** An animal with all that was recorded on it since, the oldest first. */
export const withHistory = (animal: AnimalRecord, { records }: Told, culture: Culture): AnimalRecord =>
  records.toSorted((one, other) => (one.entry.DateTimeStamp < other.entry.DateTimeStamp ? -1 : 1)).reduce((known, recorded) => withRecord(known, recorded, culture), animal)

function withRecord(animal: AnimalRecord, { entry, isFarmers }: Recorded, culture: Culture): AnimalRecord {
  const inLanguage = (english: string): string => say(english, culture)
  try {
    return { ...animal, ...forms[entry.kind]!(animal, JSON.parse(entry.Payload) as never, { say: inLanguage, source: inLanguage(isFarmers ? 'Farm' : 'Practice') }) }
  } catch (error) {
    // The herd still has to reach its vets.
    console.error(`Entry ${entry.ID} can't be read: ${String(error)}`)
    return animal
  }
}
