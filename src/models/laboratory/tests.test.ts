/*
 * Checks how requested tests are made from the practice's lists, kept as a group and added to a
 * case. The lists are shared state: offer fills them in one language, and a test may fill them
 * again or empty them to see which names change. What is compared is mostly the names, as the IDs
 * stay the same.
 */
import { beforeEach, expect, test } from 'vitest'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { newTest } from './case'
import { samplesOf } from './samples'
import { groupOfTests, inPresentWords, requestFor, testsIn, withTests } from './tests'

const words = { en: ['Blood', 'Metabolism', 'Calcium'], de: ['Blut', 'Stoffwechsel', 'Kalzium'] }

/**
 * Only the names differ between two calls; the IDs are what a stored group is found by.
 */
function offer([sample, category, calcium]: string[]): void {
  mapLibrary(staticData.LabTest_Samples, [{ ID: 'B', Name: sample, Categories: [{ ID: 'M', Name: category }] }])
  mapLibrary(staticData.LabTest_Categories, [{ ID: 'M', Name: category, Tests: [{ ID: 'CA', Name: calcium }, { ID: 'MG', Name: 'Magnesium' }] }])
}

// The first test ends with empty lists, and the next one needs them filled.
beforeEach(() => offer(words.en))

const calcium = () => requestFor({ ID: 'B', Name: 'Blood' }, { ID: 'M', Name: 'Metabolism' }, { ID: 'CA', Name: 'Calcium' })
const namesOf = ({ Sample, Category, Test }: ReturnType<typeof newTest>) => [Sample && Sample.Name, Category && Category.Name, Test?.Name]

test('a group of tests brings back what it was made of, in the words of today, and leaves open what nobody offers any more', () => {
  const group = groupOfTests('Mine', false, [calcium(), newTest()])
  offer(words.de)
  // The blank request is not brought back, so one line remains.
  expect(testsIn(group).map(namesOf)).toEqual([words.de])
  // Practices write their IDs in capitals, and take tests off their lists.
  expect(testsIn({ ...group, Tests: [{ Sample: 'b', Category: 'm', Test: 'mg' }, { Sample: 'B', Category: 'M', Test: 'gone' }] }).map(namesOf)).toEqual([
    ['Blut', 'Stoffwechsel', 'Magnesium'],
    ['Blut', 'Stoffwechsel', undefined],
  ])
  expect(namesOf(inPresentWords(calcium()))).toEqual(words.de)
  // With nothing on the lists, a request keeps the names it has.
  mapLibrary(staticData.LabTest_Samples, [])
  mapLibrary(staticData.LabTest_Categories, [])
  expect(namesOf(inPresentWords(calcium()))).toEqual(words.en)
})

test('the blank line of a new case makes way for the first tests, and what two groups ask for is asked for once', () => {
  const magnesium = () => requestFor({ ID: 'b', Name: 'Blood' }, { ID: 'M', Name: 'Metabolism' }, { ID: 'MG', Name: 'Magnesium' })
  const first = withTests([newTest()], [calcium(), calcium()])
  expect(first.map(namesOf)).toEqual([words.en])
  const both = withTests(first, [calcium(), magnesium()])
  expect(both.map(({ Test }) => Test?.Name)).toEqual(['Calcium', 'Magnesium'])
  // The same object, not an equal one: asking for calcium again must not replace the request that
  // is there.
  expect(both[0], 'with the laboratory that was chosen for it').toBe(first[0])
  expect(samplesOf([...both, calcium()], [], '7').map((sample) => sample.test.Test?.Name), 'an older case').toEqual(['Calcium', 'Magnesium'])
})
