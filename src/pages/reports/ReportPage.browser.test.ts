/*
 * Mounts the report page with four condition scores, sorts and searches them as a user would, and
 * presses send. The e-mail dialog is mocked, so the document handed to it can be built here with
 * German texts while the screen stays English. Its table must show the rows in the order and
 * selection of the screen.
 */
import { QLayout, QPageContainer, Quasar } from 'quasar'
import { createApp, h } from 'vue'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { _setRes, textsOf } from '@/core/texts'
import { aboutOpenTask } from '@/logic/documents/about'
import * as email from '@/logic/documents/email'
import { reportingForms } from '@/logic/entries/forms'
import { taskModel } from '@/models/tasks/current'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import '@/pages/entries/bodyCondition/bodyCondition'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import '@/ui/theme.css'
import ReportPage from './ReportPage.vue'

vi.mock('@/logic/documents/email', () => ({ openEmailModal: vi.fn(), openExportDialog: vi.fn() }))

test('the client gets the rows as they were searched and sorted, in the client’s language', async () => {
  await page.viewport(1280, 800)
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // Only `toPayload` carries the score and stage; the page reads its rows from there.
  const score = (ID: string, Score: string, Stage: string) =>
    dataEntry(DataEntryFormTypes.BCS, { UID: '', ID, toPayload: () => JSON.stringify({ ID, Score, Stage }) })
  taskModel.value = Object.assign(new Task(), {
    DataEntries: [
      score('UK 451', '2.00', 'Stale Cow'),
      score('UK 452', '3.25', 'Stale Cow'),
      score('UK 70', '4.00', 'Stale Cow'),
      score('UK 453', '3.00', 'Far off Dry'),
    ],
  })
  document.body.appendChild(document.createElement('div')).id = 'app'
  // Quasar pages have to sit inside a layout and a page container, so both are wrapped around the
  // report.
  createApp(() => h(QLayout, null, () => h(QPageContainer, null, () => h(ReportPage, { form: reportingForms()[0]! })))).use(Quasar).mount('#app')

  await page.getByRole('button', { name: 'BCS' }).click()
  // The second click turns the order round, so the highest score comes first: 3.25 before 2.00
  // within the stale cows.
  await page.getByRole('button', { name: 'BCS' }).click()
  // Matches 451, 452 and 453 but not UK 70, which gives 3 of 4.
  await page.getByRole('searchbox').fill('45')
  await expect.element(page.getByText('3 / 4')).toBeVisible()
  await page.getByRole('button', { name: /^Send/ }).click()

  const texts = await textsOf('de')
  const sections = await vi.mocked(email.openEmailModal).mock.lastCall![0].sections({ about: aboutOpenTask(), texts, locale: 'de', notes: '' })
  const table = sections.find((section) => section.kind === 'table')!
  expect(table.title).toContain('3 von 4')
  // Group headings and cows are put into one list to check their order together. The non-breaking
  // space in the cow's number is made a plain one for the comparison.
  expect(table.lines.map((line) => line.heading ?? line.cells[1]!.text.replace('\u00a0', ' '))).toEqual([
    texts.FarOffDry,
    'UK 453',
    texts.StaleCow,
    'UK 452',
    'UK 451',
  ])

  await page.getByRole('searchbox').fill('no such cow')
  await expect.element(page.getByRole('button', { name: /^Send/ })).toBeDisabled()
})
