import { expect, test } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import { demoLogins } from '../practice/settings'
import { logIn, openDevice, openPractice, screens } from './harness'

test('a vet sees where to go next, arrives, and finds in list and calendar what the office has planned', async () => {
  const practice = await openPractice()
  const { username } = demoLogins.vet
  const [farm, other] = practice.held('client')
  const [visited, errand] = [farm!, other!].map(({ Forename, Surname }) => `${Forename} ${Surname}`)
  const today = dayjs().startOf('day')
  // All day long, so that it is next whenever this runs.
  const { Brisvo } = await practice.tasks.create(username, farm!.ID, {
    Title: 'Quarantine check',
    ScheduledStartDate: localText(today),
    DurationType: 1,
    DurationValue: 1439,
  })
  await practice.tasks.create(username, other!.ID, {
    Title: 'Quarantine papers',
    Unscheduled: true,
    OverdueDateTime: localText(today.subtract(1, 'hour')),
    ScheduledStartDate: localText(today.subtract(2, 'month')),
  })
  const { page } = await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })
  await logIn(page)

  const next = page.getByRole('region', { name: 'Next' })
  await next.getByText(visited!).waitFor()
  await next.getByRole('button', { name: 'Arrive' }).click()
  await next.getByRole('button', { name: 'Enter Data' }).waitFor()
  await expect.poll(() => practice.held('task').find((task) => task.Brisvo === Brisvo)!.ActualStartDate).toContain(today.format('YYYY-MM-DD'))
  await page.getByRole('region', { name: 'Overdue' }).getByText(errand!).waitFor()

  await page.getByRole('textbox', { name: 'Search' }).fill('quarantine')
  const calendar = page.getByRole('region', { name: 'Tasks' })
  const list = page.getByRole('region', { name: 'List' })
  const shown = async () => [
    await calendar.getByText(visited!).count(),
    await calendar.getByText(errand!).count(),
    await list.getByText(visited!).count(),
    await list.getByText(errand!).count(),
  ]
  await expect.poll(shown).toEqual([1, 0, 1, 1])
  // Two months: the next one may begin with today's week.
  for (const button of ['Later', 'Later']) await calendar.getByRole('button', { name: button }).click()
  await calendar.getByRole('heading', { name: today.add(2, 'month').format('MMMM YYYY') }).waitFor()
  await expect.poll(shown).toEqual([0, 0, 0, 1])
  for (const button of ['Earlier', 'Earlier']) await calendar.getByRole('button', { name: button }).click()
  await expect.poll(shown).toEqual([1, 0, 1, 1])
})
