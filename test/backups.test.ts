import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { demoLogins } from '../practice/settings'
import { bodyCondition, complete, enteredOn, record, tap, tapInMenu } from './entries'
import { logIn, openDevice, openPractice, openVisit } from './harness'

const answer = (app: Page, name: string): Promise<void> => app.getByRole('alertdialog').getByRole('button', { name, exact: true }).click()

test('a visit that was deleted by mistake comes back once, and the practice gets all that was recorded on it', async () => {
  const practice = await openPractice()
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID, { Title: 'Herd visit' })
  const { page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  const open = () => openVisit(app, ID)
  await open()
  await record(app, bodyCondition, bodyCondition.values)
  await open()
  await tapInMenu(app, 'Delete')
  await answer(app, 'Delete')
  await expect.poll(() => practice.held('task').some((task) => task.ID === ID)).toBe(false)

  for (const isRestored of [false, true]) {
    if (isRestored) await tapInMenu(app, 'Back')
    for (const name of ['Menu', 'Settings', 'Backups', 'View']) await tap(app, name)
    await app.getByRole('dialog').getByText('Body Condition Scoring3').waitFor()
    await app.getByRole('dialog').getByRole('button', { name: 'Restore' }).click()
    await answer(app, 'Restore')
    await app.locator('.task-menu').getByText('Herd visit').waitFor()
  }
  await complete(app)
  const visits = () =>
    practice.held('task').filter(({ Title, Complete }) => Title === 'Herd visit' && Complete).map((task) =>
      enteredOn(task, [bodyCondition]).map(([, , score]) => score)
    )
  await expect.poll(visits).toEqual([bodyCondition.values])
})
