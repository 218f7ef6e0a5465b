/*
 * A vet's phone records one diagnosis and one treatment for animal 7 by taps and bare typing, then
 * two reports are read to see that each value landed where it belongs. The entry has to be saved,
 * which the label "1 recorded" shows, before the reports are opened.
 */
import { expect, test } from 'vitest'
import { demoLogins } from '../practice/settings'
import { logIn, openDevice, openPractice, openVisit } from './harness'

test('what one thumb types stands just so in the record, on the calendar and in the medicine book', async () => {
  const practice = await openPractice()
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID, { Title: 'Sick cow' })
  const { page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  const go = (hash: string) => app.evaluate((to) => void (location.hash = to), hash)
  const tap = (name: string) => app.getByRole('button', { name, exact: true }).first().tap()
  const field = (name: string) => app.getByLabel(name, { exact: true }).first()
  const type = async (name: string, text: string) => {
    await field(name).tap()
    await app.keyboard.type(text)
  }

  await openVisit(app, ID)
  await app.locator('.task-menu').waitFor()
  await go('#DiagnosisTreatments')
  await app.getByRole('button', { name: /^7/ }).first().tap()
  await type('Add Diagnosis', 'Mas')
  await app.getByRole('option').first().waitFor()
  // Nothing is tapped between clearing and typing, so the field has to keep the focus or "Off
  // feed" is lost.
  await tap('Clear')
  await app.keyboard.type('Off feed')
  // One tap leaves the list and is the next field's.
  await type('Product', 'penetha')
  await app.getByRole('option').first().tap()
  // No field is named here: choosing the product has to move the focus on by itself.
  await app.keyboard.type('30')
  await app.getByText('Withdrawal', { exact: true }).tap()
  await type('Milk (Hours)', '120')
  await type('Quantity', '5')
  await tap('Next')
  await app.getByLabel('1 recorded').waitFor()

  // Line breaks become single spaces because the dot in the patterns doesn't match a line break.
  const shows = async (tab: string, text: RegExp) => {
    await app.getByRole('tab', { name: tab }).tap()
    await expect.poll(async () => (await app.locator('main').innerText()).replace(/\s+/g, ' ')).toMatch(text)
  }
  for (const report of ['#DiagnosisTreatmentsReport', '#MedicineBook']) {
    await go(report)
    // 7 is the animal, 5 the quantity and 120 the milk hours typed above; the calendar puts the
    // animal in brackets.
    await shows('Treatments', /Penethamate.* 7 .*5 tube.* 120/)
    await shows('Calendar', /Penethamate.*5 tube.*\(7\)/)
  }
  await go('#DiagnosisTreatmentsReport')
  await shows('Diagnoses', /Calendar Off feed \(1\) 7 /)
})
