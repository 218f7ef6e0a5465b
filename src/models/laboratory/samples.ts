import type { Typed } from '@/core/values'
import { emptyGuid, newGuid, upper } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import { counted, measureOf } from '@/static/units'
import type { LabResult, Pool, RequestedTest, SampleIDMethod } from './case'
import { blankResult } from './plate'

// Samples are taken of one animal, or of several together. Each is a result from then on, which only has to be filled in.

/** Whom they are taken from. */
export interface Sampled {
  UID: string
  /** The official ID, what was typed for an unknown animal, or what a pool is called. */
  ID: string
  ManagementID: string
  pool: Pool | null
}

export const blankPool = (): Pool => ({ NumberSampled: '', AgeFrom: '', AgeFrom_Type: '', AgeTo: '', AgeTo_Type: '' })

function ageIn(age: Typed, type: string, texts: Texts): string {
  const unit = measureOf(type)
  return unit && unit !== 'Units' ? counted(age, unit, texts) : `${age} ${type}`.trimEnd()
}

/** "Pooled (12): 2 months - 6 months". Made anew wherever it is read: an older result may say less. */
export function poolName({ NumberSampled = '', AgeFrom = '', AgeFrom_Type = '', AgeTo = '', AgeTo_Type = '' }: Partial<Pool>, texts: Texts = res): string {
  const size = NumberSampled && ` (${NumberSampled})`
  const from = AgeFrom && `: ${ageIn(AgeFrom, AgeFrom_Type, texts)}`
  const to = AgeTo && ` - ${ageIn(AgeTo, AgeTo_Type, texts)}`
  return texts.Pooled + size + from + to
}

/** What stands on the tube unless something else is typed. Who has only one number is known by that. */
export function sampleIDBy(method: SampleIDMethod, { ID, ManagementID }: Pick<Sampled, 'ID' | 'ManagementID'>, next: string): string {
  const ways: Readonly<Record<SampleIDMethod, string>> = { MANUAL: '', MGTID: ManagementID || ID, ANIMALID: ID || ManagementID, SEQUENTIAL: next }
  return ways[method]
}

/** A text that is no whole number counts as 0. */
export const following = (number: string): number => (/^\s*\d+\s*$/.test(number) ? Number(number) : 0) + 1

/** One sample on the screen: a test that is asked for, or one of which the animal was sampled already. */
export interface Sample {
  /** The ID of the result, or of the requested test. */
  key: string
  test: Pick<RequestedTest, 'ID' | 'Sample' | 'Category' | 'Test'>
  result?: LabResult
  IsChecked: boolean
  SampleID: string
  Comment: string
}

type Asked = Partial<Pick<RequestedTest, 'Sample' | 'Category' | 'Test'>>
const keyOf = ({ Sample, Category, Test }: Asked): string => upper([Sample, Category, Test].map((one) => (one ? one.ID : '')).join())

/** Whether a sample, or another request, is of that test, also when that was asked for anew. */
export const isFor = (test: Asked, other: Asked): boolean => keyOf(test) === keyOf(other)

/** The form that a laboratory has doesn't tell of these samples as they are now. */
export const withoutForm = (tests: readonly RequestedTest[], changed: readonly Asked[]): RequestedTest[] =>
  tests.map((test) => (test.Submitted && changed.some((one) => isFor(test, one)) ? { ...test, Submitted: false } : test))

/** Those that were taken of whoever is on screen, and those that can be. An animal that was sampled gets no further test by itself. */
export function samplesOf(tests: readonly RequestedTest[], taken: readonly LabResult[], sampleID: string): Sample[] {
  // Older cases ask for some tests twice.
  const asked = tests.filter((test, place) => tests.findIndex((one) => isFor(one, test)) === place)
  const open = asked.filter((test) => !taken.some((result) => isFor(test, result)))
  return [
    ...taken.map((result): Sample => ({
      key: result.DataID,
      result,
      IsChecked: true,
      SampleID: result.SampleID,
      Comment: result.Comment ?? '',
      test: { ID: result.TestID ?? '', Sample: result.Sample ?? '', Category: result.Category ?? '', Test: result.Test },
    })),
    ...open.map((test): Sample => ({ key: test.ID, test, IsChecked: !taken.length && test.IsChecked, SampleID: sampleID, Comment: '' })),
  ]
}

/** The results in which the samples are kept, the newer state of those that were there. All samples of one pool share an ID. Without a note, each keeps its own. */
export function resultsFor(samples: readonly Sample[], { UID, ID, pool }: Sampled, Note: string | null): LabResult[] {
  const shared = newGuid()
  const whose = pool ? { IsPooled: true, UID: UID || shared, ID: poolName(pool), ...pool } : { IsPooled: false, UID: UID || emptyGuid(), ID, ...blankPool() }
  return samples.map(({ result, test: { ID: TestID, Sample, Category, Test }, SampleID, Comment }) => {
    if (result) return { ...result, ...whose, SampleID, Comment, Note: Note ?? result.Note }
    return {
      DataID: newGuid(),
      ...whose,
      SampleID,
      Sample: Sample || undefined,
      Category: Category || undefined,
      Test,
      TestID,
      Comment,
      Note: Note ?? '',
      ...blankResult(Test),
    }
  })
}
