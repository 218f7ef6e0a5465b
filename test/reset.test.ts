import { expect, test } from 'vitest'
import { demoLogins } from '../practice/settings'
import { atHome, logIn, openDevice, openPractice } from './harness'

test('a device is emptied only once the practice has everything, and goes on with the open visit afterwards', async () => {
  const practice = await openPractice()
  const client = practice.held('client')[0]!
  const { Brisvo, ID } = await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Herd visit' })
  const visit = () => practice.held('task').find((task) => task.Brisvo === Brisvo)!
  const { page } = await openDevice(`${practice.url}/vet/`)
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const openVisit = () => page.evaluate((id) => void (location.hash = `#TaskActions/${id}`), ID)
  await logIn(page)

  await openVisit()
  await button('Enter Data').click()
  await button('Body Condition Scoring').click()
  for (const score of ['2.75', '3.25']) {
    await page.locator('.tile:not(.recorded)').first().click()
    await button(score).click()
    await button('Next').click()
    await page.locator('.last').getByText(score).waitFor()
  }
  await button('Done').click()
  await button('Back').click()

  async function reset(): Promise<void> {
    await button('Menu').click()
    await button('Settings').click()
    await button('Reset Application').click()
    await page.getByRole('alertdialog').getByRole('button', { name: 'Reset' }).click()
  }
  practice.faults.refuse = 503
  await reset()
  await page.getByText('The practice has a problem').waitFor()
  practice.faults.refuse = 0
  await page.reload()
  await atHome(page)
  await reset()
  await page.waitForFunction(() => location.hash === '#Login')

  await logIn(page)
  await openVisit()
  await button('View Data 2').waitFor()
  await button('Complete Task').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Complete' }).click()
  await expect.poll(() => [visit().Complete, (visit().DataEntries as { Payload: string }[] | undefined)?.map(({ Payload }) => (JSON.parse(Payload) as { Score: string }).Score)]).toEqual([true, ['2.75', '3.25']])
})
