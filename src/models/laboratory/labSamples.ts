import type { WallTime } from '@/core/dates'
import { sameId } from '@/core/ids'
import type { Named } from '@/core/values'
import { dataEntry, type DataEntry } from '@/models/tasks/DataEntry'
import { DataEntryFormTypes } from '@/static/forms'
import type { RequestedTest } from './case'

/** What one laboratory gets on a visit: a list of tests, and of animals. It is plain data that nobody changes in place. */
export interface LabSamples {
  EventDate: WallTime
  /** The laboratory's own number. */
  ID: string
  /** The laboratory. */
  Name: string
  CaseHistory: string
  Reason: string
  /** Of the animals that are added next. */
  SampleGroup: string
  SampleID: string
  AnimalID: string
  Samples: readonly SampleItem[]
  Animals: readonly SampledAnimal[]
}

/** What is tested on samples of one type. */
interface SampleItem extends Named {
  Tests: readonly Named[]
}

export interface SampledAnimal {
  DataID: string
  /** As it reads on the list. */
  Name: string
  /** The empty ID for an unknown one. */
  UID: string
  AnimalID: string
  SampleGroup: string
  /** On the tube. */
  SampleID: string
}

export const newLabSamples = (EventDate: WallTime): LabSamples => ({
  EventDate,
  ID: '',
  Name: '',
  CaseHistory: '',
  Reason: '',
  SampleGroup: '',
  SampleID: '',
  AnimalID: '',
  Samples: [],
  Animals: [],
})

export const labSamplesEntry = (record: LabSamples, ID: string): DataEntry =>
  dataEntry(DataEntryFormTypes.LabSamples, { UID: '', ID: record.Name, toPayload: () => JSON.stringify(record) }, ID)

/** Each test is asked for once. */
export function withSampleTest(samples: readonly SampleItem[], { Sample, Test }: RequestedTest): SampleItem[] {
  if (!Sample || !Test) return [...samples]
  const known = samples.find(({ ID }) => sameId(ID, Sample.ID)) ?? { ...Sample, Tests: [] }
  if (known.Tests.some(({ ID }) => sameId(ID, Test.ID))) return [...samples]
  const now = { ...known, Tests: [...known.Tests, Test] }
  return samples.includes(known) ? samples.map((one) => (one === known ? now : one)) : [...samples, now]
}

/** A sample for which nothing is asked any more isn't taken. */
export const withoutSampleTest = (samples: readonly SampleItem[], sample: SampleItem, test: Named): SampleItem[] =>
  samples.map((one) => (one === sample ? { ...one, Tests: one.Tests.filter((other) => other !== test) } : one)).filter(({ Tests }) => Tests.length)
