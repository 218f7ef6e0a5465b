import type { AnimalRecord, ScheduledTreatment, TreatmentAnswer, TreatmentTrackerRecord, TrackedTreatmentDTO } from '@/data/contract/animals'
import type { Culture } from '@/data/contract/answers'
import type { ClientRecord } from '@/data/contract/clients'
import type { DataEntryRecord } from '@/data/contract/tasks'
import { upper } from '@/core/ids'
import { groupBy } from '@/core/values'
import { answered, answersFrom, type Answers } from '@/models/treatments/due'
import { DataEntryFormTypes } from '@/static/forms'
import { wordsFor } from './histories/histories'
import { plannedTreatment } from './histories/treatments'
import { finishedVisits, type Office } from './office'

interface Heard {
  /** When the practice heard of it. */
  changed: number
  isFarmers: boolean
}

interface Said extends Heard {
  update: TrackedTreatmentDTO
}

/** The entries of a type on finished visits, with the one that the practice heard of last at the end: the devices' clocks may be wrong. */
function heardOf(office: Office, client: ClientRecord, type: number): (Heard & { entry: DataEntryRecord })[] {
  const visits = finishedVisits(office, client).map((visit) => ({ ...visit, isFarmers: !!office.accounts.byID(visit.owner)?.clientID }))
  const entries = visits.flatMap(({ value, changed, heard, isFarmers }) =>
    (value.DataEntries as DataEntryRecord[]).map((entry) => ({ entry, changed: heard?.[upper(entry.ID)] ?? changed, isFarmers }))
  ).filter(({ entry }) => entry.DataEntryType === type)
  return entries.sort((one, other) => one.changed - other.changed || (one.entry.DateTimeStamp < other.entry.DateTimeStamp ? -1 : 1))
}

/** Nothing in a record that can't be read: the herd still has to reach its vets. */
function payloadOf<Payload>({ Payload }: DataEntryRecord): Partial<Payload> {
  try {
    return JSON.parse(Payload) as Partial<Payload>
  } catch {
    return {}
  }
}

/** What finished visits have said last of the treatments planned for a client's animals, by the animals' IDs. */
export function updatesFor(office: Office, client: ClientRecord): ReadonlyMap<string, readonly Said[]> {
  const last = new Map(
    heardOf(office, client, DataEntryFormTypes.TreatmentTracker).flatMap(({ entry, ...said }) =>
      (payloadOf<TreatmentTrackerRecord>(entry).UpdatedTreatments ?? []).map((update) => [upper(update.TreatmentID), { ...said, update }] as const)
    ),
  )
  return groupBy(last.values(), ({ update }) => upper(update.AnimalID))
}

interface Answered extends Pick<Heard, 'changed'> {
  answers: Answers
}

/** What farmers have said of treatments that were due, by the animals' IDs. */
export function answersFor(office: Office, client: ClientRecord): ReadonlyMap<string, Answered> {
  const heard = heardOf(office, client, DataEntryFormTypes.UdderFarm_Task).map(({ entry, changed }) => ({ answer: payloadOf<TreatmentAnswer>(entry), changed }))
  return new Map(
    [...groupBy(heard, ({ answer }) => upper(answer.AnimalID))].map(([id, said]) => [
      id,
      { answers: answersFrom(said.map(({ answer }) => answer)), changed: Math.max(...said.map(({ changed }) => changed)) },
    ]),
  )
}

/** An animal with what was said of its treatments, whichever form has recorded these. */
export const withAnswers = (animal: AnimalRecord, { answers }: Answered): AnimalRecord => ({
  ...animal,
  Treatments: animal.Treatments.map((treatment) => answered(animal, treatment, answers)),
})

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
