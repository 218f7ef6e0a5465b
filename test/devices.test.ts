import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { demoLogins } from '../practice/settings'
import { logIn, openDevice, openPractice, screens } from './harness'

async function tapInMenu(page: Page, task: string | number, name: string, ...answers: string[]): Promise<void> {
  await page.evaluate((id) => void (location.hash = `#TaskActions/${id}`), task)
  await page.locator('.task-menu').getByRole('button', { name }).click()
  for (const answer of answers) await page.getByRole('alertdialog').getByRole('button', { name: answer }).click()
}

test('a tablet that missed the phone’s work deletes none of it, and files no visit twice', async () => {
  const practice = await openPractice()
  const client = practice.held('client')[0]!
  const [herd, scan] = [await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Herd visit' }), await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Scanning' })]
  const [phone, tablet] = [await openDevice(`${practice.url}/vet/`), await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })]
  for (const { page } of [phone, tablet]) await logIn(page)
  await tablet.page.evaluate(() => navigator.serviceWorker.ready)
  await tablet.context.setOffline(true)

  const visits = () => practice.held('task').filter(({ Title }) => /Herd visit|Scanning/.test(Title)).map(({ Title, Complete }) => [Title, Complete])
  for (const { ID } of [herd, scan]) await tapInMenu(phone.page, ID, 'Complete Task', 'Complete')
  await expect.poll(visits).toEqual([['Herd visit', true], ['Scanning', true]])

  await tapInMenu(tablet.page, scan.ID, 'Complete Task', 'Complete')
  await tapInMenu(tablet.page, herd.ID, 'Delete', 'Delete')
  await tablet.context.setOffline(false)
  await tablet.page.getByText('Herd visit was not deleted').waitFor()
  await tablet.page.getByText('Scanning was completed on another device').waitFor()
  expect(visits()).toEqual([['Herd visit', true], ['Scanning', true]])
})
