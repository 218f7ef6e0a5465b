/*
 * Drives the calf health form through the real app in a browser, at tablet and phone sizes, and
 * compares what ends up in the task store. Questions and toasts are replaced by recorders: `asked`
 * and `told` collect the texts, and `answer` is the choice given to the next question. The app is
 * opened once with a herd of thirty calves; each test then begins its own task, so stored entries
 * do not mix.
 */
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { dayjs, localText, short } from '@/core/dates'
import { goBack } from '@/core/back'
import { speaker } from '@/core/dialogs'
import { entryState } from '@/core/entryState'
import { appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import type { AnimalRecord } from '@/data/contract/animals'
import { updateLookup } from '@/models/clients/animals'
import type { CalfHealth } from '@/models/entries/calves/calfHealth'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import './calfHealth'

const asked: string[] = []
const told: string[] = []
let answer = 0
/**
 * Midnight of that day, so the hour at which the tests run does not matter.
 */
const ago = (days: number): string => localText(dayjs().subtract(days, 'day').startOf('day'))

// Calf n has the management number n but an animal ID ending in n − 1, as the index starts at 0.
// Calf 7 therefore shows up as "06" in the stored rows.
beforeAll(async () => {
  await openApp()
  // The comma expression notes the text, then resolves to the `answer` set at that moment.
  speaker.ask = async (text) => (asked.push(text), answer)
  speaker.toast = (_kind, text) => void told.push(text)
  updateLookup(
    Array.from(
      { length: 30 },
      (_, index) =>
        ({ ID: `a${index + 1}`, ManagementID: String(index + 1), AnimalID: `UK 1 ${700_000 + index}`, DOB: ago(70), Sex: 'Female' }) as AnimalRecord,
    ),
  )
  showScreens()
})

/**
 * Names match exactly, so "1" does not hit "12"; of several matches the first is taken.
 */
const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).first())
const type = (field: string, text: string) => userEvent.fill(page.getByRole('textbox', { name: field, exact: true }).first(), text)

/** What is stored of each calf: its weight now, the quality of its colostrum, its calvings. */
const stored = async () => (await _getTaskModel(taskModel.value!.getID()))!.DataEntries.map(({ Name, Payload }) => {
  // Payloads are stored as JSON text. The last two characters of the name are enough to tell the
  // calves apart.
  const { HW, COLOSTRUM, CALVINGS } = JSON.parse(Payload) as CalfHealth
  return [Name.slice(-2), HW.NewWeighings[0]!.Weight, COLOSTRUM.Result, CALVINGS.length]
})

async function begin(width: number, height: number): Promise<void> {
  await page.viewport(width, height)
  // The layout is set by hand to suit the new viewport before the form is opened.
  Object.assign(layout, layoutFor(width, height))
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  await appRouting.run('#CalfHealth')
}

beforeEach(() => {
  // These are shared by all tests, so a leftover date, text or answer would leak into the next
  // one.
  Object.assign(entryState, { currentDateTime: null })
  asked.length = told.length = answer = 0
})

test('on a tablet what is open is saved with the rest, unless Done leaves it out', async () => {
  await begin(1280, 800)
  await tap('Weight')
  await expect.element(page.getByText('Animal ID is Required!')).toBeVisible()
  await tap('7')
  await tap('Weight')
  await type('Weight', '82')
  await type('Birth Weight', '40')
  // Born 70 days ago at 40 kg and now 82 kg: 42 / 70 = 0.60 kg a day.
  await expect.element(page.getByText('0.60 kg')).toBeVisible()
  await tap('Next')
  // Saving is asynchronous, so the store is polled.
  await expect.poll(stored).toEqual([['06', '82', '', 0]])

  await tap('8')
  await tap('Calving')
  await tap('One day earlier')
  await tap('Save & Add Another')
  await tap('One day earlier')
  await tap('Save')
  // The second calving got the same date as the first and was refused.
  expect(told).toEqual(['No calves need weighed.', 'Date has already been added!'])
  // One more step back gives a date that is still free. The question below lists the two calvings
  // as today and yesterday.
  await tap('One day earlier')
  await tap('Save')
  await tap('Calving')
  // Saved without a date, this adds no calving: the count stays at 2.
  await tap('Save')
  await tap('Weight')
  await type('Weight', '90')
  await tap('Done')
  // The weight of 90 was still open at Done, so calf 8 has its calvings but an empty weight.
  await expect.poll(stored).toEqual([['06', '82', '', 0], ['07', '', '', 2]])
  expect([asked, told.length]).toEqual([[
    `Are you sure? Current Event has not been saved.\n8: ${[0, 1].map((days) => `Calving ${short(ago(days))}`).join(', ')}`,
  ], 2])
})

test('a typed number asks once for whom the record is', async () => {
  await begin(1280, 800)
  const record = async (animal: string, weight: string) => {
    await tap(animal)
    await tap('Weight')
    await type('Weight', weight)
    await tap('Save')
  }
  await record('3', '61')
  // Typing a number raises no question yet; opening the next kind does.
  for (const digit of ['1', '2']) await tap(digit)
  expect(asked).toEqual([])
  // With −1 no choice is made: the number goes back to 3 and the record stays with that calf.
  answer = -1
  await tap('Colostrum')
  expect(asked).toEqual(['Which animal is this record for?'])
  const number = page.getByRole('textbox', { name: /^Animal ID/ })
  await expect.element(number).toHaveValue('3')
  for (const digit of ['1', '2']) await tap(digit)
  answer = 0
  await tap('Colostrum')
  await expect.element(number).toHaveValue('12')
  // Answer 0 moved the record, so 61 is stored under calf 12, whose ID ends in "11".
  await tap('Next')
  await expect.poll(stored).toEqual([['11', '61', '', 0]])

  // Who has a record needs no question.
  await record('4', '62')
  await tap(/^12/)
  await expect.poll(stored).toEqual([['11', '61', '', 0], ['03', '62', '', 0]])
  // Still the two questions from before: going from calf 4 to calf 12 asked nothing.
  expect(asked).toHaveLength(2)
})

test('on a phone typed work is dropped only after a question', async () => {
  await begin(412, 915)
  await tap('5')
  await tap('Weight')
  await type('Weight', '82')
  // For this question 0 keeps the dialog open and 1 drops the typed weight.
  answer = 0
  goBack()
  await expect.poll(() => asked).toHaveLength(1)
  await expect.element(page.getByRole('dialog')).toBeVisible()
  answer = 1
  goBack()
  await expect.poll(() => page.getByRole('dialog').query()).toBeNull()
  expect(document.querySelector('.kinds .held')).toBeNull()
  await tap('Weight')
  // The dropped 82 must not come back when the field is opened again.
  await expect.element(page.getByRole('textbox', { name: 'Weight', exact: true })).toHaveValue('')
  await type('Weight', '83')
  await tap('Save')
  await tap('Next')
  await expect.poll(stored).toEqual([['04', '83', '', 0]])
})

test('what is open goes along to the right animal', async () => {
  await begin(1280, 800)
  await tap('7')
  await tap('Weight')
  await type('Weight', '82')
  await tap('Next')
  await tap('7')
  await tap('Weight')
  await type('Weight', '83')
  await tap('Wrong animal')
  await tap(/^8\s*UK/)
  await tap('Save')
  // One row is left: the record went over to calf 8, and the 82 saved earlier for calf 7 is gone
  // with it.
  await expect.poll(stored).toEqual([['07', '83', '', 0]])
})

test('an unregistered calf gets no ID of the herd, and what was saved by mistake can be taken back', async () => {
  await begin(1280, 800)
  await userEvent.fill(page.getByRole('textbox', { name: /^Animal ID/ }), 'X9')
  await tap('Unknown ID')
  await tap('Unknown ID Details')
  // Calf 12 exists in the herd, so this number must be refused.
  await type('Management ID', '12')
  await tap('Save')
  await expect.element(page.getByText('Unknown animal ID cannot match')).toBeVisible()
  await type('Management ID', 'Y1')
  await tap('Save')
  // The calving is saved first and then removed, which is why the stored count is 0.
  for (const step of ['Calving', 'One day earlier', 'Save', 'Calving', 'Remove']) await tap(step)
  await expect.poll(() => document.querySelector('.kinds')).not.toBeNull()
  await tap('Next')
  // The name ends in the management ID given last, not in the typed "X9".
  await expect.poll(stored).toEqual([['Y1', '', '', 0]])
})
