/*
 * Checks that resetting a device does not silently lose what was recorded on it. In the first test
 * two vets share a device: one's unsent scores hold up the other's reset, and each has to log in
 * to send their own. In the second test the office deletes a visit that has scores, and later the
 * stored server address is changed so that the data can no longer be sent. The dialogs must name
 * the visits concerned. In between, the app is closed and its database is read directly, to
 * compare what is really stored.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import type { Practice } from '../practice/server'
import { demoLogins, type Login } from '../practice/settings'
import { atHome, inStore, logIn, openDevice, openPractice } from './harness'

/**
 * Starts at the beginning of today, so the visit is on today's list at whatever hour the test
 * runs.
 */
const plan = (practice: Practice, { username }: Login) =>
  practice.tasks.create(username, practice.held('client')[0]!.ID, {
    Title: 'Herd visit',
    ScheduledStartDate: localText(dayjs().startOf('day')),
    DurationType: 1,
    DurationValue: 1439,
  })

const tap = (app: Page, name: string): Promise<void> => app.getByRole('button', { name, exact: true }).click()
const answer = (app: Page, name: string): Promise<void> => app.getByRole('alertdialog').last().getByRole('button', { name, exact: true }).click()

/** One cow's body condition, on a visit that stays open. */
async function score(app: Page, value: string): Promise<void> {
  // The title is matched as a part of the text, so the visit is also found after it was renamed to
  // "(Original task reassigned) Herd visit".
  await app.locator('.task').filter({ hasText: 'Herd visit' }).first().click()
  const menu = app.locator('.task-menu')
  for (const name of ['Enter Data', 'Body Condition Scoring']) await menu.getByRole('button', { name }).click()
  await app.locator('.tiles .tile').first().click()
  await tap(app, value)
  await tap(app, 'Next')
  await tap(app, 'Done')
  await menu.getByRole('button', { name: 'Back' }).click()
}

async function inSettings(app: Page, name: string): Promise<void> {
  for (const button of ['Menu', 'Settings', name]) await tap(app, button)
}

async function logOut(app: Page): Promise<void> {
  await app.getByRole('button', { name: 'Menu', exact: true }).click()
  await tap(app, 'Settings')
  await tap(app, 'Log out')
  // The wait for the load starts before the tap. The other way round, a fast reload could be over
  // before anyone listens.
  await Promise.all([app.waitForEvent('load'), answer(app, 'Log out')])
}

/**
 * Handed to `inStore`, where `page` gives access to the app's database. The payload is a JSON
 * string within JSON, so the first two steps fetch it as text and the third looks inside. IDs are
 * compared in capitals because their case may differ between the tables. An entry whose visit is
 * gone drops out of the join.
 */
const storedScores = async () =>
  (await page.read<{ Title: string; Score: string }>(
    "SELECT Tasks.Data ->> 'Title' AS Title, DataEntries.Data ->> 'Payload' ->> 'Score' AS Score FROM DataEntries JOIN Tasks ON UPPER(DataEntries.TaskID) = UPPER(Tasks.ID)",
  )).map(({ Title, Score }) => [Title, Score])

test('what colleagues have recorded on one device outlives every way to reset it, until each has sent their own', async () => {
  const practice = await openPractice()
  const { vet, vet2 } = demoLogins
  const [, { ID }] = [await plan(practice, vet), await plan(practice, vet2)]
  const { context, page: app } = await openDevice(`${practice.url}/vet/`)
  const question = app.getByRole('alertdialog')
  await logIn(app, vet2)
  await score(app, '2.75')
  await logOut(app)

  await tap(app, 'Send a copy of all data')
  for (const button of ['OK', 'Yes']) await answer(app, button)
  // With the `s` flag the dot also matches line breaks, so the pattern can reach from the first
  // sentence to the list of visits.
  await question.getByText(/^Nobody is logged in.*• Herd visit, /s).waitFor()
  await answer(app, 'Cancel')

  await logIn(app, vet)
  await score(app, '3.25')
  await inSettings(app, 'Reset Application')
  await answer(app, 'Reset')
  // The scores of the colleague who logged out are still on the device, and the vet now logged in
  // cannot reset it over them.
  await question.getByText(/^This device can’t be reset yet.*• Herd visit, /s).waitFor()
  await answer(app, 'Send a copy of all data')
  await question.getByText(/only in the copy.*• Herd visit, /s).waitFor()
  // One copy was sent from the log-in screen and one from this dialog. Neither may count as
  // delivery, so the entries stay on the device.
  expect(practice.received('upload')).toHaveLength(2)
  await answer(app, 'Cancel')
  await app.reload()
  await atHome(app)
  await logOut(app)

  await logIn(app, vet2)
  // The office is faster than the device can hear of it, up to the last moment.
  let changes = 0
  // The number of resets so far. The hook below compares with it to tell when the coming one has
  // reached the practice.
  const before = practice.received('ResetSync').length
  practice.faults.dropAnswers = (action) => {
    // Each request for tasks prompts another change at the office, "Ring 1", "Ring 2" and so on,
    // until a new ResetSync has come in.
    if (action === 'GetTasks' && practice.received('ResetSync').length === before) void practice.tasks.change(ID, { Notes: `Ring ${++changes}` })
    return 0
  }
  await inSettings(app, 'Reset Application')
  await Promise.all([app.waitForEvent('load'), answer(app, 'Reset')])
  // The last note of the office must have survived, so the device has not written an older state
  // over it. Without a single change this would look for "Ring 0" and fail.
  expect(practice.held('task').find((task) => task.ID === ID)!.Notes).toBe(`Ring ${changes}`)
  // Both vets log in again in turn, so that the emptied device fetches the visits of both before
  // its database is read.
  await logIn(app, vet2)
  await logOut(app)
  await logIn(app, vet)
  await app.goto('about:blank')
  expect(await inStore(context, practice, storedScores, null)).toEqual([['Herd visit', '2.75'], ['Herd visit', '3.25']])
})

/**
 * Changes the server address stored on the device, so that its data belongs to a practice other
 * than the one it now opens.
 */
const giveToOtherServer = () => page.write([{ sql: "UPDATE GlobalInfo SET Value = 'https://other.example/' WHERE ID = 'BaseUrl'", params: [] }], '')

test('a reset brings back what was recorded on a visit that the office had deleted, and names what can’t be sent', async () => {
  const practice = await openPractice()
  const { ID } = await plan(practice, demoLogins.vet)
  const { context, page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  await score(app, '2.75')
  // The score is already recorded when the office deletes the visit. The later checks expect it
  // under the title of a reassigned task.
  await practice.tasks.delete(ID)
  // The practice says so only once: with this log-in.
  await logOut(app)
  await logIn(app)
  await app.evaluate(() => navigator.serviceWorker.ready)
  await inSettings(app, 'Reset Application')
  await Promise.all([app.waitForEvent('load'), answer(app, 'Reset')])
  await logIn(app)
  await score(app, '3.25')

  await context.setOffline(true)
  await inSettings(app, 'Reset Application')
  await answer(app, 'Reset')
  // Without a network the reset must stop and name the visit with the unsent score. Cancel leaves
  // the data in place, as the next look into the database confirms.
  await app.getByRole('alertdialog').getByText(/^The practice cannot be reached.*• \(Original task reassigned\) Herd visit, /s).waitFor()
  await answer(app, 'Cancel')
  await app.goto('about:blank')
  await context.setOffline(false)
  const title = '(Original task reassigned) Herd visit'
  // The score from before the deletion and the one added after the reset must both be there, under
  // the new title.
  expect(await inStore(context, practice, storedScores, null)).toEqual([[title, '2.75'], [title, '3.25']])

  await inStore(context, practice, giveToOtherServer, null)
  await app.goto(`${practice.url}/vet/`)
  // The app now offers this button on opening. As the data cannot be sent, the first "Reset" leads
  // to a warning that names the visit, and the second one clears the device.
  await tap(app, 'Clear data and reset now')
  await answer(app, 'Reset')
  await app.getByRole('alertdialog').getByText(/would be lost.*• \(Original task reassigned\) Herd visit, /s).waitFor()
  await Promise.all([app.waitForEvent('load'), answer(app, 'Reset')])
  await logIn(app)
})
