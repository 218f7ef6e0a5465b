import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { demoLogins } from '../practice/settings'
import { atHome, logIn, openClient, openDevice, openPractice, openVisit, screens } from './harness'

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name })
const heading = (page: Page, name: string) => page.locator('.q-header').getByRole('heading', { name, exact: true })

test('Back closes one thing at a time, and typed work goes only when its owner says so', async () => {
  const practice = await openPractice()
  const client = practice.held('client').toSorted((one, other) => other.Animals - one.Animals)[0]!
  const { page } = await openDevice(`${practice.url}/vet/`)
  // The phone's own button. The page needs a moment to return to its place in the history.
  const back = async () => {
    await page.goBack()
    await page.waitForFunction(() => history.state > 0)
  }

  // Before anybody is logged in there is nowhere to go.
  await page.getByLabel('Username').fill('ann')
  await back()
  expect(await page.getByLabel('Username').inputValue()).toBe('ann')
  await logIn(page)

  // From screen to screen; a new one starts at its top.
  await openClient(page, client)
  const name = `${client.Forename} ${client.Surname}`
  await heading(page, name).waitFor()
  await button(page, /^Animals/).click()
  await heading(page, 'Animals').waitFor()
  await page.getByText(/^20 of \d+ animals/).waitFor()
  await page.evaluate(() => window.scrollTo(0, 900))
  await back()
  await heading(page, name).waitFor()
  expect(await page.evaluate(() => window.scrollY)).toBe(0)

  // A list over a dialog over a dialog.
  const dialogs = page.locator('.q-dialog')
  await button(page, /^Holdings/).click()
  await button(page, 'Add Holding').click()
  await page.getByLabel('Holding No.').fill('UK 1')
  await page.getByRole('combobox', { name: 'Species' }).click()
  await expect.poll(() => dialogs.count()).toBe(3)
  await back()
  await expect.poll(() => dialogs.count()).toBe(2)
  await back()
  await button(page, 'Keep editing').click()
  await expect.poll(() => dialogs.count()).toBe(2)
  expect(await page.getByLabel('Holding No.').inputValue()).toBe('UK 1')
  await button(page, 'Cancel').click()
  await button(page, 'Discard').click()
  await expect.poll(() => dialogs.count()).toBe(1)
  await back()
  await expect.poll(() => dialogs.count()).toBe(0)

  // A filled page, left through the menu, a link and Back.
  await button(page, 'Menu').click()
  await button(page, 'Settings').click()
  await button(page, 'Wi-Fi and mobile data').click()
  const none = page.getByRole('group', { name: 'Get clients', exact: true }).getByRole('button', { name: 'Never' })
  await none.click()
  // The restart of a new day waits for the form.
  const resume = () => page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await page.clock.setFixedTime(Date.now() + 25 * 3_600_000)
  await resume()
  for (const leave of [
    back,
    () => page.evaluate(() => void (location.hash = '#Clients')),
    async () => {
      await button(page, 'Menu').click()
      await button(page, /^Clients/).click()
    },
  ]) {
    await leave()
    await button(page, 'Keep editing').click()
    await dialogs.waitFor({ state: 'detached' })
    expect([await none.getAttribute('aria-pressed'), new URL(page.url()).hash]).toEqual(['true', '#Permissions'])
  }
  await back()
  await button(page, 'Discard').click()
  await button(page, 'Add Task').waitFor()
  await Promise.all([page.waitForEvent('load'), resume()])
  await atHome(page)
})

test('on a new day the cows in the parlour still wait, and the news come', async () => {
  const practice = await openPractice()
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID, { Title: 'Herd visit' })
  const { page } = await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })
  await logIn(page)
  const open = () => openVisit(page, ID)
  const openForm = async () => {
    await open()
    for (const name of ['Enter Data', 'Mobility Scoring']) await page.locator('.task-menu').getByRole('button', { name }).click()
  }
  const waiting = page.getByRole('group', { name: 'Queue' }).getByRole('button')
  const nextDay = async (days: number) => {
    const exchange = page.waitForRequest(/GetTasks/)
    await page.clock.setFixedTime(Date.now() + days * 25 * 3_600_000)
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
    await exchange
  }
  await openForm()
  for (let cow = 0; cow < 3; cow++) await page.locator('.tiles .tile').nth(cow).click()
  const cows = await waiting.allInnerTexts()
  expect(cows).toHaveLength(2)

  await page.evaluate(() => Object.assign(window, { isSame: true }))
  await nextDay(1)
  expect(await waiting.allInnerTexts()).toEqual(cows)
  expect(await page.evaluate(() => 'isSame' in window)).toBe(true)
  // Beside the calendar, the app starts anew.
  await open()
  await Promise.all([page.waitForEvent('load'), nextDay(2)])
  await atHome(page)
  // On another day the form first asks when the visit is.
  await page.clock.setFixedTime(Date.now())
  await openForm()
  await expect.poll(() => waiting.allInnerTexts()).toEqual(cows)
})
