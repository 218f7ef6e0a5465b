import { newGuid, sameId } from '@/core/ids'
import type { Named } from '@/core/values'
import type { LabPackage } from '@/data/contract/libraries'
import { labTestsJSON, sampleTypesJSON } from '@/data/libraries/lookups'
import { newTest, type RequestedTest } from './case'
import { isFor } from './samples'

// What can be asked of a laboratory: a sample type has categories, and these have tests.

const find = <Item extends Named>(
  list: readonly Item[] | undefined,
  id: string | undefined,
): Item | undefined => (id ? list?.find(({ ID }) => sameId(ID, id)) : undefined)

/** Without what else the lists know of it. */
const named = ({ ID, Name }: Named): Named => ({ ID, Name })

export const categoriesOf = (sample: Named | ''): readonly Named[] => (sample && find(sampleTypesJSON.value, sample.ID)?.Categories) || []

export const testsOf = (category: Named | ''): readonly Named[] => (category && find(labTestsJSON.value, category.ID)?.Tests) || []

export const isChosen = ({ Test }: RequestedTest): boolean => !!Test?.ID

/** What to ask for, chosen from the lists. */
export const requestFor = (sample: Named, category: Named, test: Named): RequestedTest => ({
  ...newTest(),
  Sample: named(sample),
  Category: named(category),
  Test: named(test),
})

/** A test goes by the names of the present lists. What these no longer hold keeps its own. */
export function inPresentWords(test: RequestedTest): RequestedTest {
  const sample = test.Sample && find(sampleTypesJSON.value, test.Sample.ID)
  const category = test.Category && (find(sample ? sample.Categories : [], test.Category.ID) ?? find(labTestsJSON.value, test.Category.ID))
  return {
    ...test,
    Sample: sample ? named(sample) : test.Sample,
    Category: category ? named(category) : test.Category,
    Test: (category && find(testsOf(category), test.Test?.ID)) || test.Test,
  }
}

/** The tests of a group. What the lists don't know stays open. */
export const testsIn = ({ Tests }: LabPackage): RequestedTest[] =>
  Tests.map(({ Sample, Category, Test }) => {
    const sample = find(sampleTypesJSON.value, Sample)
    const category = find(sample?.Categories, Category)
    const tests = category ? testsOf(category) : []
    const test = find(tests, Test)
    return { ...newTest(), Sample: sample ? named(sample) : '', Category: category ? named(category) : '', ...(test && { Test: named(test) }) }
  })

/** More tests after those that are there: each is asked for once, whatever groups it is in. The blank line with which a case begins makes way. */
export const withTests = (tests: readonly RequestedTest[], added: readonly RequestedTest[]): RequestedTest[] =>
  added.reduce(
    (all, test) => (isChosen(test) && all.some((one) => isFor(one, test)) ? all : [...all, test]),
    tests.length === 1 && !tests[0]!.Sample ? [] : [...tests],
  )

/** A group of its own, for the next cases. */
export const groupOfTests = (Name: string, Private: boolean, tests: readonly RequestedTest[]): LabPackage => ({
  ID: newGuid(),
  Name,
  Tests: tests.filter(isChosen).map(({ Sample, Category, Test }) => ({
    Sample: (Sample && Sample.ID) || '',
    Category: (Category && Category.ID) || '',
    Test: Test!.ID,
  })),
  Private,
})
