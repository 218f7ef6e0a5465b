import { computed } from 'vue'
import { dayStart, isLater, localText } from '@/core/dates'
import { sameId } from '@/core/ids'
import { compare, groupBy } from '@/core/values'
import type { Findings, Found } from '@/models/entries/findings'
import { visit } from '@/models/entries/visit'
import { taskModel } from '@/models/tasks/current'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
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

/** What was found last of each animal: in figures, one that stands on two forms is one animal. */
export function latestOfEach<One extends Found & { readonly entry?: DataEntry }>(found: readonly One[]): One[] {
  const latest = new Map<unknown, One>()
  const moment = ({ EventDate, entry }: One): string => `${dayStart(EventDate) ?? ''} ${entry?.DateTimeStamp ?? ''}`
  for (const one of found) {
    const key = isSomebody(one) ? animalKey(one) : one
    const before = latest.get(key)
    if (!before || moment(before) <= moment(one)) latest.set(key, one)
  }
  return [...latest.values()]
}

/** Of the open visit. */
const byAnimal = computed(() => groupBy(taskModel.value?.DataEntries ?? [], ({ UID, Name }) => animalKey({ UID, ID: Name })))

const entriesAbout = (animal: Chosen): readonly DataEntry[] => (isSomebody(animal) && byAnimal.value.get(animalKey(animal))) || []

visit.has = (animal, type) => entriesAbout(animal).some(({ DataEntryType }) => DataEntryType === type)
visit.tells = (animal, kind, besides) =>
  entriesAbout(animal)
    .filter(({ DataEntryType }) => DataEntryType !== besides)
    .toSorted((one, other) => compare(one.DateTimeStamp, other.DateTimeStamp))
    .flatMap((entry) => findingsIn(entry, kind))

/** The medicines that an animal has got on the visit by now, on other entries than one. */
export const medicinesGiven = (animal: Chosen, besides?: string): readonly Application[] =>
  entriesAbout(animal).filter(({ ID }) => !sameId(ID, besides)).flatMap(applicationsIn).filter(({ kind, Dispensed, time }) =>
    kind === 'product' && Dispensed !== 'ToBeDelivered' && !isLater(time, localText())
  )

/** What an entry says of treating animals; nothing when they were only looked at. */
export const treatingOf = (entry: DataEntry): readonly Treating[] => formOf(entry)?.tells?.treating?.(entry) ?? []

/** Everything of a task that treats an animal, on whichever form it was recorded. */
export const treatingRecords = (task: Task): Treating[] =>
  task.DataEntries.toSorted((one, other) => one.DataEntryType - other.DataEntryType).flatMap(treatingOf)

/** Every dose and every procedure in an entry. */
export const applicationsIn = (entry: DataEntry): readonly Application[] =>
  formOf(entry)?.tells?.applications?.(entry) ?? treatingOf(entry).flatMap(applicationsOf)
