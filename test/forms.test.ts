import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { HeatService_Form } from '@/models/entries/breedingEvents'
import type { GeneralNotes_Form } from '@/models/entries/generalNotes'
import type { Fertility_Form } from '@/models/entries/scanning'
import { feetOf, worstOn, type StoredTrimming } from '@/models/entries/trimming'
import { DataEntryFormTypes } from '@/static/forms'
import { demoLogins } from '../practice/settings'
import { complete, enteredOn, recordAndCorrect, tap, tapInMenu, type Form } from './entries'
import { logIn, openDevice, openPractice } from './harness'

async function scan(app: Page, days: string): Promise<void> {
  const field = app.getByRole('textbox', { name: 'Days Pregnant' })
  if (!(await field.isVisible())) await tap(app, 'Pregnant')
  await field.fill(String(parseInt(days)))
}

/** "LH 3": a sole ulcer. The foot may have one already. */
async function scoreClaw(app: Page, value: string): Promise<void> {
  const [foot, score] = value.split(' ')
  await app.getByRole('button', { name: new RegExp(`^${foot}`) }).first().click()
  const zone = app.getByRole('button', { name: 'Inner Claw Sole (4)', exact: true })
  const isKnown = (await zone.getAttribute('aria-pressed')) === 'true'
  await zone.click()
  if (isKnown) await app.getByRole('alertdialog').getByRole('button', { name: 'Correct' }).click()
  // Nobody taps as fast as a test.
  await app.waitForTimeout(300)
  await app.getByRole('button', { name: /^Sole ulcer/ }).click()
  await tap(app, `Score ${score}`)
}

const fill = (field: string) => (app: Page, text: string): Promise<void> => app.getByRole('textbox', { name: field }).fill(text)

const shortNames = ['LF', 'RF', 'LH', 'RH']

/** A new form joins with a line. */
const forms: readonly Form[] = [
  { name: 'Breeding Events', type: DataEntryFormTypes.HeatService, values: ['Heat', 'Service', 'Calving'], enter: tap, held: ({ Data }) => Data.map(({ Type }) => Type) } satisfies Form<HeatService_Form>,
  { name: 'General Notes', type: DataEntryFormTypes.GeneralNotes, values: ['Lame behind', 'Größe "XL" & 100 %', 'Sound again'], enter: fill('Notes'), held: ({ Notes }) => Notes } satisfies Form<GeneralNotes_Form>,
  { name: 'Hoof Trimming', type: DataEntryFormTypes.Lameness, values: ['LH 3', 'RF 1', 'LH 4'], enter: scoreClaw, held: (record) => feetOf(record).flatMap((foot, place) => (worstOn(foot) ? `${shortNames[place]} ${worstOn(foot)}` : [])).join(), reportTab: 'Hoof Trimming' } satisfies Form<StoredTrimming>,
  { name: 'Scanning & PD', type: DataEntryFormTypes.Fertility, values: ['61 Days', '75 Days', '62 Days'], enter: scan, held: ({ Days }) => `${Days} Days`, reportTab: 'Pregnant' } satisfies Form<Fertility_Form>,
]

test.each(forms)('$name: entered, corrected, reported and sent', async (form) => {
  const practice = await openPractice()
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID)
  const { page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  await app.evaluate((id) => void (location.hash = `#TaskActions/${id}`), ID)
  const entered = await recordAndCorrect(app, form)

  await tapInMenu(app, 'Reports')
  await tapInMenu(app, form.name)
  if (form.reportTab) await app.getByRole('tab', { name: form.reportTab, exact: true }).click()
  for (const [, animal] of entered) await app.getByRole('main').getByText(animal).first().waitFor()
  await tap(app, 'Cancel')
  await tapInMenu(app, 'Back')

  await complete(app)
  const held = () => practice.held('task').find((task) => task.ID === ID)!
  await expect.poll(() => enteredOn(held(), forms)).toEqual(entered)
})
