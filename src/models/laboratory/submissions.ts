import { sameId } from '@/core/ids'
import { groupBy, type Named } from '@/core/values'
import type { LabCase, LabResult, RequestedTest } from './case'
import { isFor } from './samples'

/** What one laboratory is asked for. */
export interface Submission {
  lab: Named
  tests: readonly RequestedTest[]
}

const isAssigned = (test: RequestedTest): test is RequestedTest & { Lab: Named } => !!test.Test?.ID && !!test.Lab?.ID

export const submissionsOf = ({ Tests }: Pick<LabCase, 'Tests'>): Submission[] =>
  [...groupBy(Tests.filter(isAssigned), ({ Lab }) => Lab.ID.toUpperCase()).values()].map((tests) => ({ lab: tests[0]!.Lab, tests }))

/** The samples of these tests. Those of a request that was deleted go where their test is still asked for. */
export function samplesFor(results: readonly LabResult[], { Tests }: Pick<LabCase, 'Tests'>, { tests }: Pick<Submission, 'tests'>): LabResult[] {
  const requested = (result: LabResult) => Tests.find(({ ID }) => sameId(ID, result.TestID)) ?? Tests.find((test) => isFor(test, result))
  return results.filter((result) => tests.some(({ ID }) => ID === requested(result)?.ID))
}
