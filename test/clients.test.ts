import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { demoLogins } from '../practice/settings'
import { atHome, clientSearch, folder, follow, logIn, openDevice, openPractice, openVisit, screens } from './harness'

async function findClient(page: Page, typed: string, name: string): Promise<void> {
  await follow(page, 'Clients')
  await clientSearch(page).fill(typed)
  await page.getByRole('link', { name }).first().click()
  await page.getByRole('heading', { name: name.split(', ').reverse().join(' ') }).waitFor()
}

const save = (page: Page) => page.getByRole('button', { name: 'Save' }).click()

test('an address corrected on two devices, on one without a network, has both corrections on both', async () => {
  const practice = await openPractice()
  const [client] = practice.held('client')
  const name = `${client!.Surname}, ${client!.Forename}`
  const profile = folder()
  const { context, page } = await openDevice(`${practice.url}/vet/`, { profile })
  await logIn(page)
  await page.evaluate(() => navigator.serviceWorker.ready)

  await context.setOffline(true)
  await findClient(page, `${client!.Forename} ${client!.Surname} ${client!.Address.Line1}`, name)
  await page.getByRole('button', { name: 'Edit Details' }).click()
  await page.getByLabel('Address line 2').fill('Behind the Mill')
  await page.getByLabel('Surname').fill('<b>x</b>')
  await save(page)
  await page.getByText('Not sent yet').waitFor()
  await page.reload()
  await atHome(page)
  expect(practice.received('SyncClients')).toHaveLength(0)

  const other = await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })
  await logIn(other.page, demoLogins.vet2)
  await findClient(other.page, `${client!.Forename} ${client!.Surname} ${client!.Address.Line1}`, name)
  await other.page.getByRole('button', { name: 'Edit Details' }).click()
  await other.page.getByLabel('Address line 3').fill('Upper Valley')
  await save(other.page)
  await expect.poll(() => practice.received('SyncClients').length, { timeout: 30_000 }).toBe(1)

  await context.setOffline(false)
  await expect.poll(() => practice.received('SyncClients').length, { timeout: 30_000 }).toBe(2)
  await expect.poll(() => page.getByText(/\d to send/).count()).toBe(0)
  await findClient(page, 'x behind upper', `<b>x</b>, ${client!.Forename}`)
  // Any later correction of the other device brings the news there first.
  await other.page.getByRole('button', { name: 'Edit Details' }).click()
  await other.page.getByLabel('Email').fill('mill@farm.example')
  await save(other.page)
  await other.page.getByText('Behind the Mill, Upper Valley').waitFor()
  await expect.poll(() => practice.held('client').find(({ ID }) => ID === client!.ID)).toMatchObject({
    Surname: '<b>x</b>',
    Email: 'mill@farm.example',
    Address: { Line2: 'Behind the Mill', Line3: 'Upper Valley' },
  })
  expect(practice.received('SyncClients')).toHaveLength(3)
})

test('a search shows its best hundred as they are scrolled to, and stays for the way back', async () => {
  const practice = await openPractice({ large: true })
  const { page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  await follow(page, 'Clients')
  const lines = page.locator('.client')
  const field = clientSearch(page)
  await field.pressSequentially('ash', { delay: 5 })
  const count =
    practice.held('client').filter((client) =>
      JSON.stringify([client.Forename, client.Surname, client.Address, client.Holdings.map(({ Name }) => Name)]).toLowerCase().includes('ash')
    ).length
  expect(count).toBeGreaterThan(100)
  await page.getByText(`${count} found, the best 100 are shown`).waitFor()
  await expect.poll(async () => {
    await lines.last().scrollIntoViewIfNeeded()
    return lines.count()
  }).toBe(100)
  await lines.first().getByRole('link').first().click()
  await page.getByRole('button', { name: 'Clients' }).click()
  await page.getByText(`${count} found`).waitFor()
  expect(await field.inputValue()).toBe('ash')
})

test('a new holding takes its number as its name, and a number twice is refused', async () => {
  const practice = await openPractice()
  const client = practice.held('client').find(({ Holdings }) => !Holdings.length)!
  const { page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  await findClient(page, `${client.Forename} ${client.Surname} ${client.Address.Line1}`, `${client.Surname}, ${client.Forename}`)
  await page.getByRole('button', { name: /^Holdings/ }).click()
  const add = async () => {
    await page.getByRole('button', { name: 'Add Holding' }).click()
    await page.getByLabel('Holding No.').fill('UK120034')
    await save(page)
  }
  await add()
  await page.getByRole('button', { name: /^UK120034/ }).waitFor()
  await add()
  await page.getByText('Holding No. should be unique').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.poll(() => practice.held('client').find(({ ID }) => ID === client.ID)!.Holdings.map(({ Name, Number }) => [Name, Number])).toEqual([[
    'UK120034',
    'UK120034',
  ]])
})

test('a client gets a free user name only, and logs in with the new password', async () => {
  const practice = await openPractice()
  const client = practice.held('client')[5]!
  const { page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  await findClient(page, `${client.Forename} ${client.Surname} ${client.Address.Line1}`, `${client.Surname}, ${client.Forename}`)
  await page.getByRole('button', { name: 'User Credentials' }).click()
  await page.getByLabel('Password', { exact: true }).fill('two-brown-cows-41')
  await page.getByLabel('Confirm Password').fill('two-brown-cows-41')
  await page.getByText('Strong', { exact: true }).waitFor()
  await page.getByLabel('Username').fill(demoLogins.vet2.username)
  await save(page)
  await page.getByText('Username is not available!').waitFor()
  await page.getByLabel('Username').fill('hillfarm')
  await save(page)
  await page.getByText('Username updated').waitFor()
  await expect.poll(() => practice.holdsPassword(client.ID, 'two-brown-cows-41')).toBe(true)

  const farm = await openDevice(`${practice.url}/farm/`)
  await logIn(farm.page, { username: 'hillfarm', password: 'two-brown-cows-41' })
  await follow(farm.page, 'Farm Details')
  await farm.page.getByRole('button', { name: 'Edit Details' }).click()
  await farm.page.getByLabel('Phone').fill('01632 960999')
  await save(farm.page)
  await expect.poll(() => practice.held('client').find(({ ID }) => ID === client.ID)!.Phone).toBe('01632 960999')
})

test('a bull named for a service is offered on the next one, beside those that the practice sends', async () => {
  const practice = await openPractice()
  const client = practice.held('client').find(({ Holdings }) => Holdings.some(({ Bulls }) => Bulls?.length))!
  const { ID } = await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Herd visit' })
  const { page } = await openDevice(`${practice.url}/vet/`)
  const bull = page.getByRole('combobox', { name: 'Bull Name' })
  const tap = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const serve = async (): Promise<void> => {
    await openVisit(page, ID)
    await page.locator('.task-menu').getByRole('button', { name: 'Enter Data' }).click()
    await page.locator('.task-menu').getByRole('button', { name: 'Breeding Events' }).click()
    await page.locator('.tiles .tile').first().click()
    await tap('Service')
  }
  await logIn(page)
  await serve()
  await bull.fill('Rex')
  await tap('Next')
  await page.getByLabel('1 recorded').waitFor()
  await page.reload()
  await atHome(page)

  // The office names another one, and a correction brings it here.
  client.Holdings[0]!.Bulls!.push('Max')
  client.Phone = '01632 960111'
  const open = (): Promise<void> => findClient(page, `${client.Forename} ${client.Surname} ${client.Address.Line1}`, `${client.Surname}, ${client.Forename}`)
  await open()
  await page.getByRole('button', { name: 'Edit Details' }).click()
  await page.getByLabel('Email').fill('mill@farm.example')
  await save(page)
  await expect.poll(() => practice.received('SyncClients').length).toBe(1)
  await page.getByText('Not sent yet').waitFor({ state: 'detached' })
  await page.reload()
  await atHome(page)
  await open()
  await page.getByText(client.Phone).first().waitFor()
  await serve()
  await bull.click()
  await page.getByRole('option', { name: 'Max' }).waitFor()
  expect(await page.getByRole('option').allTextContents()).toEqual([...client.Holdings.flatMap(({ Bulls }) => Bulls!), 'Rex'])
})
