/*
 * Plays how the day of a visit is settled, in a real browser with a clock that the tests set. Each
 * test begins on Thursday 4 March 2027 with a new visit planned for Monday the 1st, and then
 * scores cows, reopens the visit or moves the clock. What was asked and said is kept in one list,
 * so a test can prove that a question came once or not at all. The dates are read back from the
 * store.
 */
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import { outlets } from '@/core/errors'
import { addRoute, appRouting } from '@/core/routing'
import type { AnimalRecord } from '@/data/contract/animals'
import { useTreatment } from '@/logic/treatments/treatmentDialog'
import { setStartDate } from '@/logic/tasks/arrival'
import { enterTaskMenu, leaveMenuTo, openSubMenu, taskMenu } from '@/logic/tasks/menu'
import { updateLookup } from '@/models/clients/animals'
import type { AnimalForm } from '@/models/entries/AnimalForm'
import { BCS_Form } from '@/models/entries/breeding/bodyCondition'
import { newCase } from '@/models/laboratory/case'
import { taskModel } from '@/models/tasks/current'
import { dataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { setCurrentCalendarTask } from '@/models/tasks/open'
import { labCaseDataTypes } from '@/models/tasks/ownTables'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { openApp, showScreens } from '../../../test/fixtures/app'
import './bodyCondition/bodyCondition'
import './laboratory/labCase'

const question = 'Planned for Monday 1 March. When is this visit?'
/**
 * The day has one digit only, so this works from the 1st to the 9th.
 */
const on = (day: number, time: string) => `2027-03-0${day}T${time}:00.0000000`
/** What the app asks and says, and the answer of the test. */
const asked: string[] = []
let answer = 0

beforeAll(async () => {
  // Only Date is replaced. Timers keep running, since polling and the app's own delays would
  // otherwise never finish.
  vi.useFakeTimers({ toFake: ['Date'] })
  await openApp()
  speaker.ask = async (text) => (asked.push(text), answer)
  speaker.toast = (_kind, text) => void asked.push(text)
  outlets.showError = (text) => void asked.push(text)
  updateLookup(
    Array.from({ length: 20 }, (_, index) => ({ ID: `a${index + 1}`, ManagementID: String(index + 1), AnimalID: `UK 1 ${700_001 + index}` }) as AnimalRecord),
  )
  showScreens()
})
afterAll(() => void vi.useRealTimers())

/** The visit planned for Monday morning. */
beforeEach(async () => {
  // The clock is set before the task is made, because the test before may have left it on another
  // day.
  vi.setSystemTime(new Date(on(4, '14:35')))
  await appRouting.run('#nowhere')
  const task = Object.assign(new Task(), { ScheduledStartDate: on(1, '09:30') })
  await addTask(task)
  setCurrentCalendarTask(task)
  asked.length = 0
})

/** A tap in the very millisecond in which its button was drawn would be meant for the one before. */
async function tap(name: string | RegExp): Promise<void> {
  // The clock stands still unless a test moves it, so without this step two taps would share one
  // millisecond.
  vi.setSystemTime(Date.now() + 1)
  await userEvent.click(page.getByRole('button', { name, exact: true }).first())
}
/**
 * Read from the store each time, so that an unsaved change in memory can't satisfy a test.
 */
const stored = async () => (await _getTaskModel(taskModel.value!.getID()))!
/**
 * A pair of the last digit of the cow's name and the month and day of her record, such as ['7',
 * '03-04']. Cows used together must differ in that digit.
 */
const days = async () => (await stored()).DataEntries.map(({ Name, Payload }) => [Name.slice(-1), (JSON.parse(Payload) as AnimalForm).EventDate.slice(5, 10)])

async function score(cow: string): Promise<void> {
  await tap(cow)
  await tap('2.75')
  await tap('Next')
}

/**
 * Leaves the form and opens the visit as it was stored, so whatever was only held in memory is
 * gone.
 */
async function restart(): Promise<void> {
  await appRouting.run('#nowhere')
  setCurrentCalendarTask(await stored())
}

test('a visit that is made on another day is asked about once, and moves there', async () => {
  // The first button is Today, so planned and actual start both move to the 4th at 14:35.
  answer = 0
  await setStartDate(taskModel.value!)
  await appRouting.run('#BCS')
  await score('7')
  await expect.poll(days).toEqual([['7', '03-04']])
  await restart()
  await appRouting.run('#BCS')
  await score('8')
  await expect.poll(days).toEqual([['7', '03-04'], ['8', '03-04']])
  const { ScheduledStartDate, ActualStartDate } = await stored()
  // The single question covers both forms and the restart between them: once the visit has a
  // start, it isn't asked again.
  expect([ScheduledStartDate, ActualStartDate, asked]).toEqual([on(4, '14:35'), on(4, '14:35'), [question]])
})

test('notes that are written up later keep the day of the visit, which each card names', async () => {
  // The second button is the planned day. The clock stays on the 4th, but the record gets the 1st.
  answer = 1
  await appRouting.run('#BCS')
  await expect.element(page.getByText('Monday 1 March')).toBeVisible()
  await score('7')
  await expect.poll(days).toEqual([['7', '03-01']])
  // Nobody has said at what hour: no withdrawal period may end too early.
  expect(useTreatment({}).record.value.EventDate).toBe(on(1, '23:59'))
  // The day chosen in the form holds for the start as well: it becomes the planned 09:30 and the
  // question doesn't return.
  await setStartDate(taskModel.value!)
  expect([(await stored()).ActualStartDate, asked]).toEqual([on(1, '09:30'), [question]])

  // Corrected after a restart, the record stays where it is, and nobody is asked.
  await restart()
  // The ID after the slash opens the stored record for correction instead of a new one.
  await appRouting.run(`#BCS/${taskModel.value!.DataEntries[0]!.ID}`)
  await expect.element(page.getByText('Monday 1 March')).toBeVisible()
  await tap('3.00')
  await tap('Save')
  await expect.poll(async () => (await stored()).DataEntries[0]!.Payload).toContain('"Score":"3.00"')
  expect([await days(), asked]).toEqual([[['7', '03-01']], [question]])
})

test('who goes back from the question changes nothing; a day to come isn’t offered', async () => {
  const offered = vi.spyOn(speaker, 'ask').mockResolvedValue(-1)
  addRoute('#EnterData', { enter: (_, context) => enterTaskMenu('Enter Data', null, context) })
  openSubMenu('Enter Data')
  await leaveMenuTo('#BCS')
  expect(taskMenu).toEqual({ open: true, page: 'Enter Data' })
  await setStartDate(taskModel.value!)
  // Two days before the planned Monday, which is now still to come.
  vi.setSystemTime(new Date('2027-02-27T10:00:00'))
  await setStartDate(taskModel.value!)
  // The menu and the first start ask on the 4th and may offer Monday; the third call comes on 27
  // February and may offer only Today.
  expect(offered.mock.calls.map(([, buttons]) => buttons)).toEqual([...Array(2).fill(['Today', 'Monday 1 March', 'Cancel']), ['Today', 'Cancel']])
  expect([location.hash, (await stored()).ActualStartDate]).toEqual(['#EnterData', ''])
  // Gives back the usual ask, which the tests below need for their list of questions.
  offered.mockRestore()
})

test('what the laboratory finds comes days later, and nobody asks when the visit is', async () => {
  const sampled = { UID: '', ID: '', Row: labCaseDataTypes.Lab, toPayload: () => JSON.stringify(newCase(on(1, '09:40'))) }
  // The sample is stored with the visit first, so the form opens on a case that already waits for
  // results.
  await changeEntries(taskModel.value!, [{ after: dataEntry(DataEntryFormTypes.LabCase, sampled) }])
  await appRouting.run('#LabCase')
  await expect.element(page.getByRole('tab', { name: /results$/i })).toBeInTheDocument()
  expect(asked).toEqual([])
})

test('past midnight records are the new day’s, and those from before keep theirs', async () => {
  // Half an hour before midnight on the planned day itself, so starting raises no question.
  vi.setSystemTime(new Date(on(1, '23:30')))
  await setStartDate(taskModel.value!)
  await appRouting.run('#BCS')
  await score('7')
  // This form was opened before midnight.
  vi.setSystemTime(new Date(on(2, '00:02')))
  // The form stays open over midnight, so the day has to be taken for each record and not once
  // when the form opens.
  await score('8')
  await expect.poll(days).toEqual([['7', '03-01'], ['8', '03-02']])
  await restart()
  // After the restart the visit still began on the 1st, yet cow 9 belongs to the 2nd, and nobody
  // is asked.
  vi.setSystemTime(new Date(on(2, '00:10')))
  await appRouting.run('#BCS')
  await score('9')
  await expect.poll(days).toEqual([['7', '03-01'], ['8', '03-02'], ['9', '03-02']])
  expect(asked).toEqual([])
})

test('a treatment that is added to a stored record goes to its day, and not back over midnight', async () => {
  vi.setSystemTime(new Date(on(1, '23:40')))
  await appRouting.run('#BCS')
  await score('7')
  await expect.poll(days).toEqual([['7', '03-01']])
  const { ID, Payload } = taskModel.value!.DataEntries[0]!
  // Sets the clock and returns the time, to the minute, that a treatment added to the stored
  // record would get.
  const added = (now: string): string => {
    vi.setSystemTime(new Date(now))
    return useTreatment({ parent: new BCS_Form(JSON.parse(Payload) as object), stored: ID, andThen: { label: '', go: () => {} } }).record.value.EventDate.slice(
      0,
      16,
    )
  }
  // Half an hour after the record of 23:40 the treatment keeps the real time, 00:10 on the 2nd.
  // Days later it goes back to the record's own 23:40 on the 1st.
  expect([on(2, '00:10'), on(4, '14:35')].map(added)).toEqual(['2027-03-02T00:10', '2027-03-01T23:40'])
})
