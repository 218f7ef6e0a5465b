/*
 * Checks in a browser that a treatment protocol written by a vet during one visit is offered in
 * another visit on a later day, and is gone from there once deleted. Both visits are made at the
 * practice before the log-in, and the device works through them in turn. The first half writes the
 * protocol, moves the page's clock, applies the protocol to a cow and reads the treatment hours
 * from the calendar. The second half deletes it from the first visit and looks at the list of the
 * second again. The steps share one page, so each starts on the screen that the step before has
 * left.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import { demoLogins } from '../practice/settings'
import { tap, tapInMenu } from './entries'
import { atHome, logIn, openDevice, openPractice, openVisit } from './harness'

const field = (app: Page, name: string) => app.getByRole('textbox', { name, exact: true })

async function write(app: Page): Promise<void> {
  // The name is matched by its beginning because a count follows it: after saving, the same button
  // reads "Setup Protocols 1".
  await app.getByRole('button', { name: /^Setup Protocols/ }).click()
  await field(app, 'Name').fill('Three tubes')
  await tap(app, 'Add Step')
  await app.getByLabel('Product', { exact: true }).fill('Cloxacillin 200')
  await app.getByRole('option').first().click()
  // These keys go to whatever has the focus once the product is picked, so no field may be clicked
  // in between.
  await app.keyboard.type('1')
  await field(app, 'First dose after').fill('1')
  await field(app, 'Interval').fill('12')
  await app.getByRole('group', { name: 'Interval' }).getByRole('button', { name: 'Hours' }).click()
  // The number of treatments is still empty, so this first Done must be refused with a message.
  // The second Done, after the 3, saves.
  await tap(app, 'Done')
  await app.getByText('Number of treatments is required').waitFor()
  await field(app, 'Number of treatments').fill('3')
  await tap(app, 'Done')
  await app.getByRole('button', { name: 'Setup Protocols 1' }).waitFor()
}

/**
 * Opens the protocol list for the first animal tile and returns the texts on offer. It waits for
 * one option first, so an empty list ends in a timeout and not in an empty array. The list stays
 * open, and the caller can pick from it.
 */
async function offered(app: Page): Promise<string[]> {
  await app.getByRole('main').getByRole('button', { name: /^Treatment/ }).click()
  await app.locator('.tiles .tile').first().click()
  await tap(app, 'Protocol')
  await app.getByLabel('Protocols', { exact: true }).last().click()
  await app.getByRole('option').first().waitFor()
  return app.getByRole('option').allInnerTexts()
}

test('a protocol written in the yard is there on the next visits, until it is deleted', async () => {
  // Monday of next week at 08:00, two to eight days ahead: from a Saturday it is two days, from a
  // Sunday eight, as the week of dayjs starts on Sunday by default.
  const monday = dayjs().add(1, 'week').day(1).hour(8).startOf('hour')
  const practice = await openPractice()
  const visit = (ScheduledStartDate?: string) =>
    practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID, ScheduledStartDate ? { ScheduledStartDate } : {})
  const [first, second] = [await visit(), await visit(localText(monday))]
  const { page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  const open = async ({ ID }: { ID: number | string }): Promise<void> => {
    await openVisit(app, ID)
    await tapInMenu(app, 'Enter Data')
    await tapInMenu(app, 'Udder Health Management')
  }
  await open(first!)
  await write(app)

  // Another day, with the practice's lists of that day.
  await app.clock.setSystemTime(monday.toDate())
  await app.reload()
  await atHome(app)
  await open(second!)
  expect(await offered(app)).toContain('Three tubes')
  await app.getByRole('option', { name: 'Three tubes' }).click()
  await app.getByRole('button', { name: 'Done' }).last().click()
  await app.getByText('Meat: 7 days · Milk: 72 hours').first().waitFor()
  await tap(app, 'Next')
  await app.getByLabel('1 recorded').waitFor()
  await app.evaluate(() => void (location.hash = '#DiagnosisTreatmentsReport'))
  await app.getByRole('tab', { name: 'Calendar' }).click()
  // Takes the two digits before a colon and two more digits, so "20:00" gives "20". Without a
  // match the result is an empty array, and the poll goes on.
  const days = async (): Promise<string[]> => (await app.locator('main').innerText()).match(/\d\d(?=:\d\d)/g) ?? []
  // Three treatments 12 hours apart, counted from a clock set to 08:00, fall at 08, 20 and 08.
  await expect.poll(days).toEqual(['08', '20', '08'])

  // It was used on the other visit alone, which has a copy.
  await open(first!)
  await tap(app, 'Cancel')
  await tapInMenu(app, 'Back')
  await tapInMenu(app, 'View Data')
  await tapInMenu(app, 'Udder Health Management')
  await app.getByRole('row').filter({ hasText: 'Three tubes' }).getByRole('button', { name: 'Delete' }).click()
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  // The row must be gone before the other visit opens, or the list there could be read too early.
  await app.getByRole('row').filter({ hasText: 'Three tubes' }).waitFor({ state: 'detached' })
  await open(second!)
  expect(await offered(app)).not.toContain('Three tubes')
})
