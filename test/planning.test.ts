/*
 * Plans work on a device without a network and follows it to the practice and on to a second
 * device. Both tests log in and wait for the service worker while still online, then cut the
 * network, enter data and see it on the device. When the network is back, they poll the practice's
 * records until the data has arrived. A fresh device that logs in afterwards must show it too. The
 * practice's records are read through functions, so each poll sees their present state.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { ClientRecord } from '@/data/contract/clients'
import { demoLogins } from '../practice/settings'
import { atHome, logIn, openDevice, openPractice, screens } from './harness'

const nameOf = ({ Forename, Surname }: ClientRecord): string => `${Forename} ${Surname}`

/**
 * Both filters must match the same button, so a visit to another client or another task for this
 * one does not count. It waits, and fails by timeout when nothing turns up.
 */
const findVisit = (page: Page, client: ClientRecord) =>
  page.getByRole('button').filter({ hasText: nameOf(client) }).filter({ hasText: 'Visit' }).first().waitFor()

test('a visit planned without a network is there after a restart, once with the practice, and on the next device', async () => {
  const practice = await openPractice()
  const clients = practice.held('client')
  // The client must have no task yet, so that the later count of one can come from this plan
  // alone. The name must also be unique, because the option and the visit are found by name, not
  // by ID.
  const visited = new Set(practice.held('task').map(({ ClientID }) => ClientID))
  const client = clients.find((one) => !visited.has(one.ID) && clients.filter((other) => nameOf(other) === nameOf(one)).length === 1)!
  const visits = () => practice.held('task').filter(({ ClientID }) => ClientID === client.ID)
  const { context, page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  // The reload further down happens offline, so the service worker has to be active before the
  // network is cut.
  await page.evaluate(() => navigator.serviceWorker.ready)

  await context.setOffline(true)
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('button', { name: 'Add Task' }).first().click()
  // The dialog opens with the keyboard at the client.
  await page.getByRole('combobox', { name: 'Client' }).and(page.locator(':focus')).waitFor()
  // The keys go to the focused element, so they are sent after the client field is seen to have
  // the focus.
  await page.keyboard.type(client.Surname.slice(0, 3))
  await page.getByRole('option', { name: nameOf(client) }).click()
  await page.getByLabel('Task Title').fill('Visit')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByText(/^Planned: /).waitFor()
  await page.reload()
  await atHome(page)
  await findVisit(page, client)
  // The practice still has nothing, so the visit seen after the reload can only come from the
  // device's own storage.
  expect(visits()).toEqual([])

  await context.setOffline(false)
  // The expected array has one element and the lengths must agree, so a visit sent twice fails
  // here as well.
  await expect.poll(visits).toMatchObject([{ Title: 'Visit', ClientName: nameOf(client) }])
  await expect.poll(() => page.getByText(/\d to send/).count()).toBe(0)
  const other = await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })
  await logIn(other.page)
  await findVisit(other.page, client)
  // Counted again after the second device has logged in, as a late repeat would show by now.
  expect(visits()).toHaveLength(1)
})

test('a vaccination that a vet plans without a signal comes into the farmer’s calendar, and the client has the number that was typed', async () => {
  const practice = await openPractice()
  // Looked up afresh at each call, because the phone number changes during the test. It is the
  // client whose user name is the farmer's log-in, so the event will show in that farmer's
  // calendar.
  const client = () => practice.held('client').find(({ Username }) => Username === demoLogins.farmer.username)!
  const { context, page } = await openDevice(`${practice.url}/vet/`)
  const tap = (name: string) => page.getByRole('button', { name }).click()
  await logIn(page)
  await page.evaluate(() => navigator.serviceWorker.ready)
  await page.evaluate((id) => (location.hash = `#ClientActions/${id}`), client().ID)
  // The old number on the screen shows that the client's page was filled while there was still a
  // network.
  await page.getByText(client().Phone).waitFor()

  await context.setOffline(true)
  await tap('Create Farm Event')
  await tap('Vaccine')
  await page.getByLabel('Event Title').fill('Lepto booster')
  await page.getByText('Set Alert').click()
  // With the alert set, an empty phone number must stop the save. The number typed next then has
  // to reach the client's record as well as serve the event.
  await page.getByLabel('Phone').fill('')
  await tap('Save')
  await page.getByText('Phone number is Required!').waitFor()
  await page.getByLabel('Phone').fill('01632 960999')
  await tap('Save')
  // One save leaves two things waiting. The poll below expects two changes at the practice: the
  // event and the client's phone number.
  await page.getByText('2 to send').waitFor()
  await tap('Summary')
  await page.getByRole('tab', { name: 'Events' }).click()
  await page.getByText('Lepto booster').waitFor()

  await context.setOffline(false)
  // Both values are compared in one poll, so it passes only when the event and the number are
  // there together.
  await expect.poll(() => [practice.held('farmEvent').map(({ Name }) => Name), client().Phone]).toEqual([['Lepto booster'], '01632 960999'])
  const farmer = await openDevice(`${practice.url}/farm/`)
  await logIn(farmer.page, demoLogins.farmer)
  await farmer.page.locator('.task').filter({ hasText: 'Lepto booster' }).first().waitFor()
})
