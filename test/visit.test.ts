/*
 * One visit is taken from arrival to deletion through its menu, with the network cut for the
 * arrival. A data entry is put straight into the device's store beforehand, so there is something
 * to view, correct and count. The times and the deletion are checked against what the practice
 * holds, not just against the screen.
 */
import { expect, test } from 'vitest'
import { dayjs } from '@/core/dates'
import { demoLogins } from '../practice/settings'
import { atHome, inStore, logIn, openDevice, openPractice, openVisit } from './harness'

test('all about a visit is done from its menu, with and without a network', async () => {
  const practice = await openPractice()
  const client = practice.held('client')[0]!
  const { Brisvo, ID } = await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Herd visit' })
  const { context, page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  await app.evaluate(() => navigator.serviceWorker.ready)
  // The app is left before its store is written to, and opened afresh afterwards so that it reads
  // the entry from there.
  await app.goto('about:blank')
  await inStore(context, practice, async (key) => {
    // The payload is text inside the entry, which is turned into text itself, so it is stringified
    // twice.
    const Payload = JSON.stringify({ ID: 'UK 1', EventDate: '2027-01-05T00:00:00.0000000', Score: '2.00' })
    await page.tables.DataEntries.put([
      key,
      'E1',
      JSON.stringify({ ID: 'E1', DataEntryType: 6, Payload, DateTimeStamp: '', Known: false, Name: 'UK 1', UID: '' }),
      '',
    ])
  }, Brisvo.toUpperCase())

  await app.goto(`${practice.url}/vet/`)
  await atHome(app)
  const button = (name: string | RegExp) => app.getByRole('button', { name })
  // The page under it has much of this too.
  const menu = app.locator('.task-menu')
  const held = () => practice.held('task').filter((task) => task.Brisvo === Brisvo)
  const times = () =>
    held().map(({ ActualStartDate, ActualFinishDate }) => [ActualStartDate, ActualFinishDate].map((time) => (time ? dayjs(time).format('HH:mm') : '')))
  // The pattern wants a digit after the name, so this waits until the button carries a time, and
  // returns the time alone.
  const shown = async (name: string) => (await button(new RegExp(`^${name} \\d`)).textContent())!.replace(name, '').trim()
  await openVisit(app, ID)

  await context.setOffline(true)
  await menu.getByRole('button', { name: 'Arrive' }).click()
  const arrival = await shown('Arrive')
  // Without a network the button already shows the time while the practice still has none.
  expect(times()).toEqual([['', '']])
  await context.setOffline(false)
  // The practice has to receive the time of the tap, as the button showed it, not the time of
  // sending.
  await expect.poll(times).toEqual([[arrival, '']])
  await menu.getByRole('button', { name: 'Depart' }).click()
  await expect.poll(times).toEqual([[arrival, await shown('Depart')]])

  // A correction ends where it began.
  const dialog = app.getByRole('dialog', { name: 'Body Condition Scoring' })
  // The 1 in both names is the entry put into the store above.
  await button('View Data 1').click()
  await button('Body Condition Scoring 1').click()
  await dialog.getByRole('button', { name: 'Edit' }).click()
  await button('3.25').click()
  await button('Save').click()
  await dialog.getByText('3.25').waitFor()
  await dialog.getByRole('button', { name: 'Close' }).click()
  await button('Back').click()

  const wayBack = app.getByRole('button', { name: `${client.Forename} ${client.Surname}`, exact: true })
  await wayBack.waitFor()
  await button('Delete').click()
  // The corrected score still counts as 1 entry: the edit replaced it and added none.
  await app.getByText('Are you sure you want to delete this Task? 1 data entry would also be deleted.').waitFor()
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await expect.poll(held).toEqual([])
  // The button with the client's name belongs to the visit's menu and has to go with the visit.
  await wayBack.waitFor({ state: 'detached' })
})
