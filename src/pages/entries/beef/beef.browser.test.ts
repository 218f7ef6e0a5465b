/*
 * Runs the beef forms in the whole app, on a tablet's and a phone's screen, and compares what the
 * store holds after each step. `begin` gives every test its own task and opens a route; `tap`,
 * `type` and `tile` then act as the user, and `stored` reads the result back. Questions, errors
 * and the lock on final documents are replaced by three shared variables, which are set back
 * before each test. Entries are saved asynchronously, so the store is mostly polled.
 */
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { goBack } from '@/core/back'
import { dayjs, localText } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import { entryState, updateCurrentDateTime } from '@/core/entryState'
import { outlets } from '@/core/errors'
import { appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import type { AnimalRecord } from '@/data/contract/animals'
import { updateLookup } from '@/models/clients/animals'
import type { BeefForm } from '@/models/entries/beef/BeefForm'
import { taskModel } from '@/models/tasks/current'
import { registerLock } from '@/models/tasks/locks'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import './beef'

const asked: string[] = []
let answer = 0
let isFinal = false

beforeAll(async () => {
  await openApp()
  // Questions are noted and answered at once with whatever `answer` holds at that moment, so a
  // test sets it before the step that asks.
  speaker.ask = async (text) => (asked.push(text), answer)
  // Errors go into the same list: an empty `asked` means that there was neither a question nor an
  // error.
  outlets.showError = (text) => void asked.push(text)
  // The lock is asked through a function, so a test can make the document final in the middle of
  // its steps.
  registerLock(() => isFinal)
  const DOB = localText(dayjs().subtract(5, 'year').startOf('day'))
  updateLookup(
    Array.from(
      { length: 30 },
      (_, index) =>
        ({
          ID: `a${index + 1}`,
          ManagementID: String(index + 1),
          AnimalID: `UK 1 ${700_001 + index}`,
          DOB,
          Sex: 'Female',
          Groups: [],
          HeightWeights: [],
        }) as unknown as AnimalRecord,
    ),
  )
  showScreens()
})

const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).first())
const type = (field: string, text: string) => userEvent.fill(page.getByRole('textbox', { name: field, exact: true }).first(), text)
/** Beside the digits. */
/** A second tap at once would be a tremble. */
async function tile(animal: number): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, 300))
  // What follows the number tells the tile of cow 7 from the digit 7, and the anchor keeps 17 from
  // matching.
  await userEvent.click(page.getByRole('button', { name: new RegExp(`^${animal} ?(UK 1|000)`) }))
}

/** Which animals have something, and how many heats. */
const stored = async () => (await _getTaskModel(taskModel.value!.getID()))!.DataEntries.map(({ Name, Payload }) => {
  const { HEAT, HW, SCAN } = JSON.parse(Payload) as BeefForm
  return [Number(Name.slice(-2)), HEAT.length, HW.Weight, SCAN.Pregnant]
})

async function begin(route: string, width: number, height: number): Promise<void> {
  await page.viewport(width, height)
  // The layout is set for the same size as the viewport before the route opens, so the screen is
  // built for it from the start.
  Object.assign(layout, layoutFor(width, height))
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  await appRouting.run(route)
}

beforeEach(() => {
  Object.assign(entryState, { currentDateTime: null, currentGroup: null })
  // Emptied in place, because the stubs write to this very array.
  asked.length = answer = 0
  isFinal = false
})

const record = () => userEvent.click(page.getByRole('tab', { name: 'Record' }))

test('on a tablet each tap on a cow saves the last one’s event, and asks for the same of her', async () => {
  await begin('#BeefFertility', 1280, 800)
  await record()
  await tile(7)
  await tap('Heat')
  await tap('Today')
  await tile(8)
  await expect.element(page.getByRole('region', { name: 'Heat' })).toBeVisible()
  // Cow 7 is saved by the tap on cow 8, without a tap on Save or Next.
  await expect.poll(stored).toEqual([[7, 1, '', null]])
  await tile(9)
  await tap('Today')
  await tap('Next')
  // Cow 8 was opened but given no day, so she leaves no entry.
  await expect.poll(stored).toEqual([[7, 1, '', null], [9, 1, '', null]])
  expect(asked).toEqual([])
})

test('on a phone a tapped cow opens the same event again, a typed number leaves the digits free', async () => {
  await begin('#BeefFertility', 412, 915)
  await record()
  await tile(5)
  await tap('Heat')
  await tap('Today')
  await tap('Save')
  await tap('Next')
  for (const digit of ['1', '2']) await tap(digit)
  await expect.element(page.getByText('UK 1 700012').first()).toBeVisible()
  // A dialog would cover the digits that the next number needs.
  expect(page.getByRole('dialog').query()).toBeNull()
  await tap('Next')
  await tile(6)
  await expect.element(page.getByRole('dialog', { name: '6 · Heat' })).toBeVisible()
  await type('Comments', 'restless')
  answer = 1
  goBack()
  // With 1 as the answer the dialog closes in spite of the typed comment, and cow 6 is missing
  // from the store below.
  await expect.poll(() => page.getByRole('dialog').query()).toBeNull()
  await tap('Next')
  await expect.poll(stored).toEqual([[5, 1, '', null]])
})

test('on a task the next cow gets a heat only after a question, and Done leads to the other tasks first', async () => {
  await begin('#NewBeefFertility', 1280, 800)
  await tap('Add Service Dates')
  expect(entryState.currentGroup).toMatch(/4$/)
  await tile(3)
  await tap('Heat')
  await tap('Today')
  await tap('Save')
  // With -1 the question is asked and nothing changes: cow 3 stays chosen. With 0, further down,
  // the form goes on to cow 4.
  answer = -1
  await tile(4)
  await expect.poll(() => asked).toHaveLength(1)
  await expect.element(page.getByRole('textbox', { name: /^Animal ID/ })).toHaveValue('3')
  answer = 0
  await tile(4)
  await expect.element(page.getByRole('textbox', { name: /^Animal ID/ })).toHaveValue('4')
  await tap('Done')
  await expect.element(page.getByRole('button', { name: 'Add Scans' })).toBeVisible()
  // The one heat is stored for cow 4, and there is no entry for cow 3.
  await expect.poll(stored).toEqual([[4, 1, '', null]])
  expect(entryState.currentGroup).toBeNull()
})

test('a cow that was recorded on one task is offered what the next one asks for, and everything from View Data', async () => {
  await begin('#NewBeefFertility', 412, 915)
  await tap('Add Service Dates')
  await tile(3)
  await tap('Heat')
  await tap('Today')
  await tap('Save')
  await tap('Next')
  await tap('Done')
  await tap('Add Scans')
  // The tick marks a cow that already has an entry on this task.
  await tap(/^3\s*✓/)
  const offered = () => [...document.querySelectorAll('.kinds > button')].map(({ textContent }) => textContent.trim())
  await expect.poll(offered).toEqual(['Scanning & PD', 'Body Condition Score', 'Heat'])
  // Opened by the ID of her entry, the form isn't bound to one job, and all nine kinds are
  // offered.
  await appRouting.run(`#NewBeefFertility/${taskModel.value!.DataEntries[0]!.ID}`)
  await expect.poll(offered).toHaveLength(9)
})

test('an event that the day of the record has overtaken is marked, and nothing saved before it is put right', async () => {
  await begin('#BeefFertility', 412, 915)
  await record()
  await tile(3)
  await tap('Heat')
  await tap('Today')
  await tap('Save')
  // The heat is from today. Moving the record three days back puts the event after its own
  // recording, which isn't allowed.
  updateCurrentDateTime(localText(dayjs().subtract(3, 'day')))
  await tap('Next')
  await expect.element(page.getByRole('button', { name: /^Heat/ })).toHaveTextContent("An event can't be later than its recording")
  // Next has refused: the entry is not in the store, not even in part.
  expect(await stored()).toEqual([])
  await tap(/^Heat/)
  // Zero days back is the day of the record itself, the latest that an event may have.
  await userEvent.fill(page.getByRole('textbox', { name: 'Date', exact: true }), '0')
  await tap('Save')
  await tap('Next')
  await expect.poll(stored).toEqual([[3, 1, '', null]])
})

test('a final document fixes the scan, its animal and its day, and nothing else', async () => {
  await begin('#BeefFertility', 1280, 800)
  await record()
  await tile(2)
  await tap('Scanning & PD')
  await tap('Not pregnant')
  await tap('Next')
  // False is a result, 'not pregnant', unlike the null of a cow without a scan.
  await expect.poll(stored).toEqual([[2, 0, '', false]])
  isFinal = true
  await appRouting.run(`#BeefFertility/${taskModel.value!.DataEntries[0]!.ID}`)
  await expect.element(page.getByRole('button', { name: 'Wrong animal' })).not.toBeInTheDocument()
  await expect.element(page.getByRole('textbox', { name: 'Date of recording' })).toBeDisabled()
  await tap('Scanning & PD')
  await expect.element(page.getByRole('button', { name: 'Pregnant', exact: true })).toBeDisabled()
  await tap('Close')
  await tap('Weight')
  await type('Weight', '612')
  await userEvent.click(page.getByRole('button', { name: 'Save', exact: true }).last())
  // The weight gets through although the document is final, and the scan beside it keeps its
  // value.
  await expect.poll(stored).toEqual([[2, 0, '612', false]])

  // It became final while the scan was being corrected.
  isFinal = false
  await appRouting.run(`#BeefFertility/${taskModel.value!.DataEntries[0]!.ID}`)
  await tap('Scanning & PD')
  await tap('Pregnant')
  // The lock closes only after the scan was opened and changed, so disabled buttons can't help
  // here and saving itself has to check it.
  isFinal = true
  await userEvent.click(page.getByRole('button', { name: 'Save', exact: true }).last())
  await expect.poll(() => asked).toHaveLength(1)
  // The message has come, and the scan still says false, as before the correction.
  expect(await stored()).toEqual([[2, 0, '612', false]])
})
