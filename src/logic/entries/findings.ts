import { computed } from 'vue'
import { dayStart, isLater, localText, type WallTime } from '@/core/dates'
import { sameId } from '@/core/ids'
import { compare, groupBy } from '@/core/values'
import type { AnimalRecord, AnimalTreatment } from '@/data/contract/animals'
import { recordingTimes } from '@/data/recorded'
import { addFlatAnimalStats, givenOn, type Animal } from '@/models/clients/animalStats'
import type { Findings, Found } from '@/models/entries/findings'
import { visit } from '@/models/entries/visit'
import { taskModel } from '@/models/tasks/current'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { waitingElsewhere } from '@/models/tasks/elsewhere'
import { tableOf } from '@/models/tasks/homes'
import type { Task } from '@/models/tasks/Task'
import { applicationsOf, type Application, type Treating } from '@/models/treatments/treating'
import { animalKey, isSomebody, type Chosen } from './animalSelector'
import { formOf } from './forms'

// What entries say of their animals, whichever form recorded them. Reports, the delivery note and other forms read it here.

type Finding<Kind extends keyof Findings> = Findings[Kind] & { readonly entry: DataEntry }

/** What one entry tells. */
export const findingsIn = <Kind extends keyof Findings>(entry: DataEntry, kind: Kind): Finding<Kind>[] =>
  (formOf(entry)?.tells?.findings?.[kind]?.(payloadOf(entry)) ?? []).map((finding) => ({ ...finding, entry }))

/** What all entries of a task tell, in their order, whichever form recorded them. */
export const findings = <Kind extends keyof Findings>(task: Task, kind: Kind): Finding<Kind>[] => task.DataEntries.flatMap((entry) => findingsIn(entry, kind))

/** By when each was recorded, of entries in their order. Each table has one of its own. */
const recordedBy = (entries: readonly DataEntry[]): ReadonlyMap<DataEntry, WallTime> =>
  new Map(
    [...groupBy(entries, ({ DataEntryType }) => tableOf(DataEntryType).name).values()].flatMap((own) => {
      const times = recordingTimes(own.map(({ DateTimeStamp }) => DateTimeStamp))
      return own.map((entry, index) => [entry, times[index]!] as const)
    }),
  )

type Told = Found & { readonly entry?: DataEntry }

const whose = (one: Told): unknown => (isSomebody(one) ? animalKey(one) : one)

/** What was found last of each animal: in figures, one that stands on two forms is one animal. */
export function latestOfEach<One extends Told>(found: readonly One[]): One[] {
  const latest = new Map<unknown, One>()
  const recorded = recordedBy(found.flatMap(({ entry }) => entry ?? []))
  const moment = ({ EventDate, entry }: One): string => `${dayStart(EventDate) ?? ''} ${(entry && recorded.get(entry)) ?? ''}`
  for (const one of found) {
    const before = latest.get(whose(one))
    if (!before || moment(before) <= moment(one)) latest.set(whose(one), one)
  }
  return [...latest.values()]
}

/** The same where not each record says something of it: one without counts for an animal of which no other says more. */
export function latestTold<One extends Told>(found: readonly One[], tells: (one: One) => boolean): One[] {
  const told = latestOfEach(found.filter(tells))
  const known = new Set(told.map(whose))
  return [...told, ...latestOfEach(found.filter((one) => !known.has(whose(one))))]
}

const aboutWhom = ({ UID, Name }: DataEntry): string => animalKey({ UID, ID: Name })

/** Of the open visit. */
const byAnimal = computed(() => groupBy(taskModel.value?.DataEntries ?? [], aboutWhom))
const waitingByAnimal = computed(() => groupBy(waitingElsewhere.value, aboutWhom))

const recorded = computed(() => recordedBy(taskModel.value?.DataEntries ?? []))

const entriesAbout = (animal: Chosen): readonly DataEntry[] => (isSomebody(animal) && byAnimal.value.get(animalKey(animal))) || []

visit.has = (animal, type) => entriesAbout(animal).some(({ DataEntryType }) => DataEntryType === type)
visit.tells = (animal, kind, besides) =>
  entriesAbout(animal)
    .filter(({ DataEntryType }) => DataEntryType !== besides)
    .toSorted((one, other) => compare(recorded.value.get(one) ?? '', recorded.value.get(other) ?? ''))
    .flatMap((entry) => findingsIn(entry, kind))

/** The medicines that entries say were given by now. */
const medicinesIn = (entries: readonly DataEntry[]): Application[] =>
  entries.flatMap(applicationsIn).filter(({ kind, Dispensed, time }) => kind === 'product' && Dispensed !== 'ToBeDelivered' && !isLater(time, localText()))

/** What the practice hasn't heard of an animal: on other visits, and on entries of this one besides one. */
const newsOf = (animal: Chosen, besides?: string): DataEntry[] => [
  ...((isSomebody(animal) && waitingByAnimal.value.get(animalKey(animal))) || []),
  ...entriesAbout(animal).filter(({ ID }) => !sameId(ID, besides)),
]

/** The medicines that she has got there, each when she got it last: whoever treats her next has to know. */
export const medicinesGiven = (animal: Chosen, besides?: string): readonly Application[] =>
  medicinesIn(newsOf(animal, besides)).map((dose) => ({ ...dose, time: dose.courseDates?.findLast((time) => time <= localText()) ?? dose.time }))

/** An animal's record as it will be once the practice has heard of these entries. */
export function withMedicines(animal: AnimalRecord, entries: readonly DataEntry[]): AnimalRecord {
  const own = animalKey({ UID: animal.ID, ID: animal.AnimalID })
  // A visit that was sent and corrected since waits once more, with doses of which the practice has told.
  const dayOf = (name: string, time: WallTime): string => `${time.slice(0, 10)} ${name}`
  const told = new Set((animal.Treatments ?? []).filter((one) => givenOn(one, localText())).map(({ StartDate, Treatment }) => dayOf(Treatment, StartDate)))
  const doses = medicinesIn(entries.filter((entry) => aboutWhom(entry) === own)).filter(({ name, time }) => !told.has(dayOf(name, time)))
  const given = doses.map((dose): AnimalTreatment => ({
    ID: `${dose.entry} ${dose.protocol} ${dose.step}`,
    StartDate: dose.time,
    EndDate: dose.courseDates?.at(-1) ?? null,
    Treatment: dose.name,
    Volume: String(dose.quantity || ''),
    Route: dose.Route?.Name ?? '',
    Recurrances: dose.courseDates?.length ?? 1,
    Interval: '',
    TreatmentReason: '',
    ProtocolName: '',
    Confirmed: true,
    Success: null,
    Source: '',
  }))
  return given.length ? { ...animal, Treatments: [...(animal.Treatments ?? []), ...given] } : animal
}

/** The same as if her record told of it. */
export function withNewMedicines(animal: Animal, besides?: string): Animal {
  const known = withMedicines(animal, newsOf({ UID: animal.ID, ID: animal.AnimalID }, besides))
  return known === animal ? animal : addFlatAnimalStats(known)
}

/** What an entry says of treating animals; nothing when they were only looked at. */
export const treatingOf = (entry: DataEntry): readonly Treating[] => formOf(entry)?.tells?.treating?.(entry) ?? []

/** Everything of a task that treats an animal, on whichever form it was recorded. */
export const treatingRecords = (task: Task): Treating[] =>
  task.DataEntries.toSorted((one, other) => one.DataEntryType - other.DataEntryType).flatMap(treatingOf)

/** Every dose and every procedure in an entry. */
export const applicationsIn = (entry: DataEntry): readonly Application[] =>
  formOf(entry)?.tells?.applications?.(entry) ?? treatingOf(entry).flatMap(applicationsOf)
