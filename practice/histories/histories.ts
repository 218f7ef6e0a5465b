import type { AnimalRecord } from '@/data/contract/animals'
import type { Culture } from '@/data/contract/answers'
import type { ClientRecord } from '@/data/contract/clients'
import type { DataEntryRecord } from '@/data/contract/tasks'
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

interface Recorded {
  entry: DataEntryRecord
  isFarmers: boolean
}

interface Told {
  records: Recorded[]
  /** When the practice last heard something of the animal. */
  changed: number
}

/** What finished visits have recorded on a client's animals, by their IDs. */
export function recordedOn(office: Office, client: ClientRecord): ReadonlyMap<string, Told> {
  const animals = new Map<string, Told>()
  for (const { value, owner, changed } of finishedVisits(office, client)) {
    const isFarmers = !!office.accounts.byID(owner)?.clientID
    for (const entry of value.DataEntries as DataEntryRecord[]) {
      if (!forms[entry.DataEntryType] || !entry.UID || sameId(entry.UID, emptyGuid())) continue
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
    return { ...animal, ...forms[entry.DataEntryType]!(animal, JSON.parse(entry.Payload) as never, { say: inLanguage, source: inLanguage(isFarmers ? 'Farm' : 'Practice') }) }
  } catch (error) {
    // The herd still has to reach its vets.
    console.error(`Entry ${entry.ID} can't be read: ${String(error)}`)
    return animal
  }
}
