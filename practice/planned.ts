import type { AnimalRecord, ScheduledTreatment, TreatmentTrackerRecord, TrackedTreatmentDTO } from '@/data/contract/animals'
import type { Culture } from '@/data/contract/answers'
import type { ClientRecord } from '@/data/contract/clients'
import type { DataEntryRecord } from '@/data/contract/tasks'
import { upper } from '@/core/ids'
import { groupBy } from '@/core/values'
import { DataEntryFormTypes } from '@/static/forms'
import { wordsFor } from './histories/histories'
import { plannedTreatment } from './histories/treatments'
import { finishedVisits, type Office } from './office'

interface Said {
  update: TrackedTreatmentDTO
  /** When the practice heard of it. */
  changed: number
  isFarmers: boolean
}

/**
 * What finished visits have said of the treatments planned for a client's animals, by the animals' IDs. Of each treatment the one
 * that the practice heard of last counts: the devices' clocks may be wrong.
 */
export function updatesFor(office: Office, client: ClientRecord): ReadonlyMap<string, readonly Said[]> {
  const visits = finishedVisits(office, client).map((visit) => ({ ...visit, isFarmers: !!office.accounts.byID(visit.owner)?.clientID }))
  const entries = visits.flatMap(({ value, changed, heard, isFarmers }) =>
    (value.DataEntries as DataEntryRecord[]).map((entry) => ({ entry, changed: heard?.[upper(entry.ID)] ?? changed, isFarmers }))
  ).filter(({ entry }) => entry.DataEntryType === DataEntryFormTypes.TreatmentTracker)
  const inOrder = entries.sort((one, other) => one.changed - other.changed || (one.entry.DateTimeStamp < other.entry.DateTimeStamp ? -1 : 1))
  const last = new Map(inOrder.flatMap(({ entry, ...said }) => updatesIn(entry).map((update) => [upper(update.TreatmentID), { ...said, update }] as const)))
  return groupBy(last.values(), ({ update }) => upper(update.AnimalID))
}

/** None in a record that can't be read: the herd still has to reach its vets. */
function updatesIn({ Payload }: DataEntryRecord): readonly TrackedTreatmentDTO[] {
  try {
    return (JSON.parse(Payload) as Partial<TreatmentTrackerRecord>).UpdatedTreatments ?? []
  } catch {
    return []
  }
}

/** An animal with its planned treatments as they stand now, and those that were given among its others; and when that last changed. */
export function asPlanned(animal: AnimalRecord, culture: Culture, said: readonly Said[] = []): { animal: AnimalRecord; changed: number } {
  if (!said.length) return { animal, changed: -Infinity }
  const updates = new Map(said.map(({ update }) => [upper(update.TreatmentID), update]))
  const TrackedTreatments = (animal.TrackedTreatments ?? []).map((treatment) => ({ treatment, update: updates.get(upper(treatment.TreatmentID)) })).map((
    { treatment, update },
  ) => (update ? updated(treatment, update) : treatment))
  const given = said.filter(({ update }) => update.Confirmed).map(({ update, isFarmers }) => plannedTreatment(update, wordsFor(culture, isFarmers)))
  return { animal: { ...animal, TrackedTreatments, Treatments: [...animal.Treatments, ...given] }, changed: Math.max(...said.map(({ changed }) => changed)) }
}

/** Who it is for, what is given and when it is due stay as they were planned. */
const updated = (
  treatment: ScheduledTreatment,
  { Route, VolumeType, BatchNo, Expiration, WithdrawalMeat, WithdrawalMilk, PersonAdministered, Dispensed, Confirmed }: TrackedTreatmentDTO,
): ScheduledTreatment => ({
  ...treatment,
  Route,
  VolumeType: VolumeType?.Name ?? '',
  BatchNo,
  Expiration,
  WithdrawalMeat,
  WithdrawalMilk,
  PersonAdministered,
  Dispensed,
  confirmed: Confirmed,
})
