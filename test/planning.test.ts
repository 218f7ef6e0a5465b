import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { ClientRecord } from '@/data/contract/clients'
import { atHome, logIn, openDevice, openPractice, screens } from './harness'

const nameOf = ({ Forename, Surname }: ClientRecord): string => `${Forename} ${Surname}`

const findVisit = (page: Page, client: ClientRecord) =>
  page.getByRole('button').filter({ hasText: nameOf(client) }).filter({ hasText: 'Visit' }).first().waitFor()

test('a visit planned without a network is there after a restart, once with the practice, and on the next device', async () => {
  const practice = await openPractice()
  const clients = practice.held('client')
  const visited = new Set(practice.held('task').map(({ ClientID }) => ClientID))
  const client = clients.find((one) => !visited.has(one.ID) && clients.filter((other) => nameOf(other) === nameOf(one)).length === 1)!
  const visits = () => practice.held('task').filter(({ ClientID }) => ClientID === client.ID)
  const { context, page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  await page.evaluate(() => navigator.serviceWorker.ready)

  await context.setOffline(true)
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('button', { name: 'Add Task' }).first().click()
  // The dialog opens with the keyboard at the client.
  await page.getByRole('combobox', { name: 'Client' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.type(client.Surname.slice(0, 3))
  await page.getByRole('option', { name: nameOf(client) }).click()
  await page.getByLabel('Task Title').fill('Visit')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByText(/^Planned: /).waitFor()
  await page.reload()
  await atHome(page)
  await findVisit(page, client)
  expect(visits()).toEqual([])

  await context.setOffline(false)
  await expect.poll(visits).toMatchObject([{ Title: 'Visit', ClientName: nameOf(client) }])
  await expect.poll(() => page.getByText(/\d to send/).count()).toBe(0)
  const other = await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })
  await logIn(other.page)
  await findVisit(other.page, client)
  expect(visits()).toHaveLength(1)
})
