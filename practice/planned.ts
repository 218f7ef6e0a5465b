import type { AnimalRecord, ScheduledTreatment, TreatmentTrackerRecord, TrackedTreatmentDTO } from '@/data/contract/animals'
import type { ClientRecord } from '@/data/contract/clients'
import type { DataEntryRecord } from '@/data/contract/tasks'
import { upper } from '@/core/ids'
import { DataEntryFormTypes } from '@/static/forms'
import { finishedVisits, type Office } from './office'

interface Said {
  update: TrackedTreatmentDTO
  /** When the practice heard of it. */
  changed: number
}

/**
 * What finished visits have said of the treatments planned for a client's animals, by `TreatmentID`. The one that the practice
 * heard of last counts: the devices' clocks may be wrong.
 */
export function updatesFor(office: Office, client: ClientRecord): ReadonlyMap<string, Said> {
  const visits = finishedVisits(office, client)
  const entries = visits.flatMap(({ value, changed, heard }) => (value.DataEntries as DataEntryRecord[]).map((entry) => ({ entry, changed: heard?.[upper(entry.ID)] ?? changed }))).filter(({ entry }) => entry.DataEntryType === DataEntryFormTypes.TreatmentTracker)
  const inOrder = entries.sort((one, other) => one.changed - other.changed || (one.entry.DateTimeStamp < other.entry.DateTimeStamp ? -1 : 1))
  return new Map(inOrder.flatMap(({ entry, changed }) => updatesIn(entry).map((update) => [upper(update.TreatmentID), { update, changed }] as const)))
}

/** None in a record that can't be read: the herd still has to reach its vets. */
function updatesIn({ Payload }: DataEntryRecord): readonly TrackedTreatmentDTO[] {
  try {
    return (JSON.parse(Payload) as Partial<TreatmentTrackerRecord>).UpdatedTreatments ?? []
  } catch {
    return []
  }
}

/** An animal with its planned treatments as they stand now, and when that last changed. */
export function asPlanned(animal: AnimalRecord, updates: ReadonlyMap<string, Said>): { animal: AnimalRecord; changed: number } {
  const known = (animal.TrackedTreatments ?? []).map((treatment) => ({ treatment, said: updates.get(upper(treatment.TreatmentID)) }))
  const changed = Math.max(-Infinity, ...known.map(({ said }) => said?.changed ?? -Infinity))
  if (changed === -Infinity) return { animal, changed }
  return { animal: { ...animal, TrackedTreatments: known.map(({ treatment, said }) => (said ? updated(treatment, said.update) : treatment)) }, changed }
}

/** Who it is for, what is given and when it is due stay as they were planned. */
const updated = (treatment: ScheduledTreatment, { Route, VolumeType, BatchNo, Expiration, WithdrawalMeat, WithdrawalMilk, PersonAdministered, Dispensed, Confirmed }: TrackedTreatmentDTO): ScheduledTreatment =>
  ({ ...treatment, Route, VolumeType: VolumeType?.Name ?? '', BatchNo, Expiration, WithdrawalMeat, WithdrawalMilk, PersonAdministered, Dispensed, confirmed: Confirmed })
