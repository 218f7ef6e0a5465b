import { upper } from '@/core/ids'
import { treatmentWords, type DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { taskModel } from '@/models/tasks/current'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { entriesOf } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'
import { keyify, keyifyProducts } from '@/models/treatments/names'
import type { Treating } from '@/models/treatments/treating'
import { DataEntryFormTypes } from '@/static/forms'
import { treatingOf } from '../entries/findings'

/** How many entries back the same treatment is still likely. */
const recent = 30

function distinct<T>(all: readonly T[], key: (one: T) => string): T[] {
  const first = new Map<string, T>()
  for (const one of all) if (!first.has(key(one))) first.set(key(one), one)
  return [...first.values()].slice(0, 3)
}

/** By when they were saved: a sample is treated long after it was taken. */
const newestFirst = (entries: readonly DataEntry[]): DataEntry[] =>
  entries.toReversed().toSorted((one, other) => Number(one.DateTimeStamp < other.DateTimeStamp) - Number(one.DateTimeStamp > other.DateTimeStamp))

const latest = (): Treating[] => newestFirst(taskModel.value?.DataEntries ?? []).slice(0, recent).flatMap(treatingOf)

/** What the last animals of the open task were given, the latest first: the next one mostly gets the same. */
export const treatmentsBefore = (): Treating['MultiTreatments'] =>
  distinct(
    latest().flatMap(({ MultiTreatments }) => MultiTreatments),
    ({ Product, PracticeProduct, Quantity, Route, Course, Course_Every, Course_For }) =>
      keyifyProducts(Product, PracticeProduct) + keyify(Quantity, Route?.ID, Course, Course_Every, Course_For),
  )

export const protocolsBefore = (): Treating['Protocols'] => distinct(latest().flatMap(({ Protocols }) => Protocols), ({ ID }) => upper(ID))

/** How animals were treated during a visit, in words, the latest first: it may be what the next one needs. */
export function previousTreatments(task: Task): ReadonlyMap<string, Readonly<DiagnosisTreatment>> {
  const treatments = new Map<string, Readonly<DiagnosisTreatment>>()
  for (const payload of newestFirst(entriesOf(task, DataEntryFormTypes.DiagnosisTreatments)).map((entry) => payloadOf<DiagnosisTreatment>(entry))) {
    const words = treatmentWords(payload)
    if (words && !treatments.has(words)) treatments.set(words, payload)
  }
  return treatments
}
