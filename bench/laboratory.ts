/*
 * Times the results and the submission form of a laboratory case with 500 results, and weighs the
 * saved form. The case is built by samples and put on a task when it is created, so the app finds
 * it filled in. The results are timed with the processor slowed to a phone's, and the form at full
 * speed. The form is previewed for the timing and then downloaded for its size.
 */
import { statSync } from 'node:fs'
import { makeLibrary } from '../practice/demo/library'
import { demoLogins } from '../practice/settings'
import { localText } from '../src/core/dates'
import type { RequestedTest } from '../src/models/laboratory/case'
import { blankResult } from '../src/models/laboratory/plate'
import { logIn, phoneRate, until, withApp } from './app'
import type { Figure } from './print'

/**
 * The first sample type and the first category serve for all tests. The library must offer two
 * laboratories, as the tests are divided between Labs[0] and Labs[1].
 */
const { Samples: [milk], Categories: [bacteriology], Labs } = makeLibrary('en', [], false, new Date()).LabTest!
const named = ({ ID, Name }: { ID: string; Name: string }) => ({ ID, Name })

/** Milk of 100 cows, each with five tests, three of which go to the first laboratory. */
function samples(): object {
  const Tests = Array.from({ length: 5 }, (_, index): RequestedTest => {
    // The remainder repeats the category's tests if it has fewer than five. Each entry still gets
    // an ID of its own, which the results refer to as TestID.
    const test = bacteriology!.Tests[index % bacteriology!.Tests.length]!
    return {
      ID: crypto.randomUUID(),
      Sample: named(milk!),
      Category: named(bacteriology!),
      Test: named(test),
      Lab: Labs[index < 3 ? 0 : 1],
      SampleID: '',
      IsChecked: true,
    }
  })
  const Results = Array.from({ length: 500 }, (_, index) => {
    // Five results in a row belong to one cow: index 7 is test 7 % 5 = 2 of cow 1 + 1 = 2. With
    // three of five tests at the first laboratory, 300 of the 500 samples are on its form.
    const { ID: TestID, Sample, Category, Test } = Tests[index % 5]!
    const cow = 1 + Math.floor(index / 5)
    return {
      DataID: crypto.randomUUID(),
      UID: `COW ${cow}`,
      ID: `UK 300123 ${70000 + cow}`,
      IsPooled: false,
      SampleID: String(index),
      Sample,
      Category,
      Test,
      TestID,
      Comment: 'Left hind',
      ...blankResult(Test),
      LabCaseDataDateModified: localText(),
    }
  })
  return {
    DataID: crypto.randomUUID(),
    EventDate: localText(),
    CaseID: '',
    Reason: '',
    History: '',
    NewPackages: [],
    Tests,
    Results,
    LabCaseDataDateModified: localText(),
  }
}

export const run = (): Promise<Figure[]> => withApp({}, async (page, practice, slowDown) => {
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID, { ScheduledStartDate: localText(), LabTest: samples() })
  await logIn(page, practice)
  await page.evaluate((id) => void (location.hash = `#TaskActions/${id}`), ID)
  await page.locator('.task-menu').getByRole('button', { name: /^Lab Submissions/ }).click()
  await page.getByRole('tab', { name: 'Results' }).waitFor()
  // Only the results are timed at this rate. It is set back to 1 before the form is opened.
  await slowDown(phoneRate)
  const results = await page.evaluate(until, { tapped: 'Results', shown: '.record' })
  await slowDown(1)
  await page.getByRole('tab', { name: 'Laboratory' }).click()
  await page.getByRole('button', { name: `${Labs[0]!.Name} Submission Form` }).click()
  await page.getByRole('button', { name: 'Preview' }).waitFor()
  const form = await page.evaluate(until, { tapped: 'Preview', shown: '.sheet canvas' })
  // The wait for the download has to begin no later than the click, or the event could pass
  // unheard. Its path resolves once the file is complete, so the size read from it is final.
  const [download] = await Promise.all([page.waitForEvent('download'), page.getByRole('button', { name: 'Save' }).last().click()])
  return [
    { name: '500 results of a laboratory, on a phone', figure: results, unit: 'ms', limit: 1000, beside: 'aim' },
    { name: 'Form for a laboratory with 300 samples', figure: form / 1000, unit: 's', limit: 3, beside: 'aim' },
    { name: 'Its size', figure: statSync(await download.path()).size / 1000, unit: 'KB', limit: 300, beside: 'aim' },
  ]
})
