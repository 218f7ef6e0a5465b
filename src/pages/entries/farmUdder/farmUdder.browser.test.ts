/*
 * Checks in the browser how the farm's udder form moves treatments from planned to given and on to
 * their outcome. The lookup holds two cows: one with a planned treatment, one with a treatment
 * given five days ago. `begin` opens the form on a new event in a chosen screen size, and `rows`
 * reads the list as text. Both tests share the lookup and what was confirmed, so their order
 * matters.
 */
import { page, userEvent } from 'vitest/browser'
import { beforeAll, expect, test } from 'vitest'
import { dayStart, localText, long, minusDays } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import { outlets } from '@/core/errors'
import { appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import type { AnimalRecord, AnimalTreatment } from '@/data/contract/animals'
import { taskOverview, tasksBetween } from '@/data/tasks'
import { deleteTaskConfirm } from '@/logic/tasks/menu'
import { updateLookup } from '@/models/clients/animals'
import { taskModel } from '@/models/tasks/current'
import { addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { solutions } from '@/static/modules'
import '@/ui/theme.css'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import './farmUdder'

/**
 * `Confirmed` is null for a planned treatment and true for one that was given. Dates count back
 * from today, so the expected texts hold on whatever day the tests run.
 */
const given = (ID: string, days: number, Treatment: string, Confirmed: boolean | null): AnimalTreatment => {
  const StartDate = minusDays(dayStart(localText()), days)!
  return { ID, StartDate, EndDate: StartDate, Treatment, Confirmed, Success: null, Volume: '4', Route: '', ProtocolName: '' } as AnimalTreatment
}
/** As it comes from the practice, each time anew. */
const herd = () =>
  [['1', given('A', 0, 'Cefapirin', null)], ['2', given('B', 5, 'Meloxicam', true)]].map(([ID, treatment]) =>
    ({ ID, ManagementID: ID, AnimalID: `UK ${ID}`, Groups: [], Treatments: [treatment] }) as unknown as AnimalRecord
  )

const tap = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }).last())
/**
 * Reads the rendered rows, group headings included, and collapses whitespace so that markup
 * doesn't affect the comparison.
 */
const rows = () => [...document.querySelectorAll('.q-virtual-scroll__content tr')].map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim())
const before = (days: number) => long(minusDays(dayStart(localText()), days))
/**
 * Once confirmed, cow 1 stands beside cow 2 under the outcome, and the treatment group with its
 * heading is gone.
 */
const afterwards = ['Outcome (2)', `1 UK 1Cefapirin ${before(0)}`, `2 UK 2Meloxicam ${before(5)}`]
const failed: string[] = []

async function begin(width: number, height: number): Promise<Task> {
  Object.assign(layout, layoutFor(width, height))
  await page.viewport(width, height)
  // The event becomes the current one and is stored before the route opens the form on it.
  const task = (taskModel.value = Object.assign(new Task(), { ClientID: 'FARM' }))
  await addTask(task)
  await appRouting.run('#UdderFarm')
  return task
}

beforeAll(async () => {
  // The form is available only outside `isBrisvo` and with access to the udder solution, so both
  // are set here.
  await openApp({ isBrisvo: false, myAccessibleSolutions: [solutions.Udder] })
  outlets.showError = (text) => void failed.push(text)
  speaker.ask = async () => 0
  showScreens()
  updateLookup(herd())
})

test('a planned treatment that was given stands under its outcome, whatever arrives, and goes to the practice although it is no data', async () => {
  const task = await begin(1280, 800)
  const planned = ['Treatment (1)', '1 UK 1Cefapirin', 'Outcome (1)', `2 UK 2Meloxicam ${before(5)}`]
  await expect.poll(rows).toEqual(planned)
  const offers: string[] = []
  let takeBack = (): void => {}
  speaker.toast = (_kind, text, _again, offer) => {
    offers.push(text)
    // Keeps the action that the toast offers, so the test can undo the confirmation later without
    // finding the toast on the page.
    takeBack = offer!.go
  }
  const confirm = async () => {
    await userEvent.click(page.getByText('Cefapirin'))
    await tap('Confirm Treatment')
    await expect.poll(rows).toEqual(afterwards)
    // Waits until the dialog is gone, as it could cover what is tapped next.
    await expect.poll(() => document.querySelector('.q-dialog')).toBeNull()
  }
  await confirm()
  await expect.poll(() => offers.length).toBe(1)
  // The wrong cow: she is still to be treated.
  takeBack()
  await expect.poll(rows).toEqual(planned)
  await confirm()
  // The renewed lookup still says `Confirmed: null` for cow 1. The confirmation made here has to
  // outlast it.
  updateLookup(herd())
  await expect.poll(rows).toEqual(afterwards)
  const [line] = await tasksBetween('2000', '3000')
  // The confirmation doesn't count as a data entry, neither in the stored line nor in the event in
  // memory.
  expect([line!.counts._DataEntries, task.counts._DataEntries]).toEqual([0, 0])
  expect((await taskOverview()).unfinished.map(({ count }) => count)).toEqual([0])
  // Without it she would be treated once more.
  const asked: string[] = []
  speaker.ask = async (text) => (asked.push(text), 1)
  await deleteTaskConfirm(task)
  // The question before deletion does count the confirmation, as 1, although the event's own count
  // is 0.
  expect(asked).toEqual(['Are you sure you want to delete this Event? 1 data entry would also be deleted.'])
  speaker.ask = async () => 0

  await appRouting.run('#Home')
  await begin(1280, 800)
  // The next event knows it too.
  await expect.poll(rows).toEqual(afterwards)
  expect(failed).toEqual([])
})

test('where a treatment has failed, the next one of the same cow begins', async () => {
  await begin(412, 915)
  await userEvent.click(page.getByRole('button', { name: 'Treatments to check' }))
  await userEvent.click(page.getByText('Meloxicam'))
  // Answering that the treatment didn't work leads straight to a new one, with cow 2 already
  // filled in.
  await tap('No')
  await expect.element(page.getByRole('button', { name: 'Treatment', exact: true })).toHaveAttribute('aria-pressed', 'true')
  await expect.element(page.getByRole('textbox', { name: 'Animal ID/Management ID' })).toHaveValue('2')
  await tap('Treatment')
  // The first test left two outcomes to check. That of cow 2 is now answered, so the one of cow 1
  // remains.
  await expect.element(page.getByRole('button', { name: 'Treatments to check' })).toHaveTextContent('Outcome 1')
  expect(failed).toEqual([])
})
