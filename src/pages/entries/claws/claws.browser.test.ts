/*
 * Plays hoof trimming in a real browser at the size of a phone and compares what ends up in the
 * store. Before each test the app leaves the form, gets a new task and opens the form again, so
 * records don't pass from one test to the next. Questions and errors land in one list, and a
 * shared answer says which button is pressed. Most checks poll the store, because saving goes on
 * after the tap that started it.
 */
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent, type Locator } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { speaker } from '@/core/dialogs'
import { outlets } from '@/core/errors'
import { appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import { _setRes } from '@/core/texts'
import { pause } from '@/core/values'
import type { AnimalRecord } from '@/data/contract/animals'
import { staticData } from '@/data/libraries/list'
import { _addEntryToUsersStatic } from '@/data/libraries/load'
import { _getSettings } from '@/data/user/settings'
import { trimming } from '@/logic/entries/feet/claws'
import { updateLookup } from '@/models/clients/animals'
import { marksOf, feetOf, type StoredTrimming } from '@/models/entries/feet/clawRecords'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import '../bodyCondition/bodyCondition'
import './claws'

/** What the app asks. Every question is answered with its first button, unless the test wants another. */
const asked: string[] = []
let answer = 0

beforeAll(async () => {
  await openApp()
  await _getSettings()
  // The comma notes the question first and then returns the answer as it is at that moment, so a
  // test can change it halfway.
  speaker.ask = async (text) => (asked.push(text), answer)
  speaker.toast = () => {}
  outlets.showError = (text) => void asked.push(text)
  // Sixty cows numbered 1 to 60. Cow 7 has an ID ending in 700007, which is why her records begin
  // with 07, and 905 is a number that nobody wears.
  updateLookup(
    Array.from(
      { length: 60 },
      (_, index) => ({ ID: `a${index + 1}`, ManagementID: String(index + 1), AnimalID: `UK 1 ${700_001 + index}`, Groups: [] as string[] }) as AnimalRecord,
    ),
  )
  // The tests look for a button 'Sole ulcer', so this diagnosis has to be among the user's own
  // before a form opens.
  await _addEntryToUsersStatic(staticData.Lameness_CommonDiagnosis, { ID: 'U', Name: 'Sole ulcer' })
  showScreens()
  // The app's layout and the browser's viewport are set to the same size; otherwise the app would
  // lay out for another screen than the one being tapped.
  Object.assign(layout, layoutFor(412, 915))
  await page.viewport(412, 915)
})

beforeEach(async () => {
  await _setRes('en')
  // Leaves the form before the task is exchanged, so that the last line here enters it afresh with
  // the new task.
  await appRouting.run('#nowhere')
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  // Emptied in place, since the callbacks above hold this very array.
  asked.length = 0
  answer = 0
  await appRouting.run('#Lameness')
})

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).first()

/** No faster than a thumb: a second tap at once and at the same place doesn't count. */
async function tap(...targets: (string | RegExp | Locator)[]): Promise<void> {
  // Strings and patterns are looked up only when their turn comes, so a target may be a button
  // that the tap before it has brought up.
  for (const target of targets) {
    await userEvent.click(typeof target === 'string' || target instanceof RegExp ? button(target) : target)
    await pause(260)
  }
}

/** Each cow by the end of her ID, with what was recorded on her four feet. */
const recorded = async (): Promise<string[]> => (await _getTaskModel(taskModel.value!.getID()))!.DataEntries.map(({ Name, Payload }) => {
  const marks = feetOf(JSON.parse(Payload) as StoredTrimming).map((foot) => marksOf(foot).map(({ text }) => text).join('') || '-')
  return [Name.slice(-2), ...marks].join(' ')
})

test('a lesion is found again on the picture in another language, and taken back after a question', async () => {
  await tap(/^7\s/, 'RH', 'Inner Claw Heel Bulb (6)', 'Sole ulcer', 'Score 3', 'Next Area', 'LH')
  // The lesion was put on the inner claw of RH, so the same zone of LH must not look pressed.
  await expect.element(button('Outer Claw Heel Bulb (6)')).toHaveAttribute('aria-pressed', 'false')
  await tap('Next')
  await expect.poll(recorded).toEqual(['07 - - T T3'])

  await _setRes('de-de')
  await tap(/^7\s/, /^HR/)
  const heel = 'Innenklaue: Ballen (6)'
  await expect.element(button(heel)).toHaveAttribute('aria-pressed', 'true')
  await tap(heel)
  await expect.element(button(heel)).toHaveAttribute('aria-pressed', 'false')
  await tap('Speichern')
  // The lesion is gone but the trim of the foot stays: T3 becomes T, not a dash.
  await expect.poll(recorded).toEqual(['07 - - T T'])
  // Only taking the lesion back may ask; recording it and changing the language may not.
  expect(asked).toHaveLength(1)
})

test('a thumb that slips or trembles hits what it meant, and nothing that opens below it', async () => {
  await tap(/^7\s/, 'LF')
  const [sole, apex] = ['Inner Claw Sole (4)', 'Inner Claw Apex of the Sole (5)'].map((name) => button(name).element())
  // The centre of the zone as it is drawn now. The events are dispatched by hand because a normal
  // click can't go down on one zone and come up on another.
  const at = (zone: Element) => {
    const { x, y, width, height } = zone.getBoundingClientRect()
    return { clientX: x + width / 2, clientY: y + height / 2, bubbles: true, detail: 1 }
  }
  // Down on the sole and up on the apex: the zone where the thumb came down is the one that must
  // open.
  sole!.dispatchEvent(new PointerEvent('pointerdown', at(sole!)))
  apex!.dispatchEvent(new PointerEvent('pointerup', at(apex!)))
  await expect.element(page.getByRole('heading', { name: 'LF · Inner Claw Sole (4)' })).toBeVisible()

  const ulcer = button('Sole ulcer').element()
  // Two complete taps without a pause. If the second counted, it would hit the choice again or
  // whatever had just appeared in its place.
  for (const event of ['pointerdown', 'pointerup', 'click', 'pointerdown', 'pointerup', 'click'])
    ulcer.dispatchEvent(new (event === 'click' ? MouseEvent : PointerEvent)(event, at(ulcer)))
  await expect.element(button(/^Sole ulcer/)).toHaveAttribute('aria-pressed', 'true')
  await pause(260)
  await tap('Next')
  await expect.poll(recorded).toEqual(['07 T1 - - -'])
})

test('with Default Trim on, every chosen cow is trimmed, and one on the way to her number isn’t', async () => {
  await tap(page.getByText('Default Trim'), page.getByRole('switch'), /^7\s/, /^8\s/)
  // Plain clicks without the pause of tap: 4 is itself a cow's number, and she must not be trimmed
  // while 41 is being typed.
  await userEvent.click(button('4'))
  await userEvent.click(button('1'))
  await tap('Next', 'Done')
  await expect.poll(recorded).toEqual(['07 P P P P', '08 P P P P', '41 P P P P'])
  expect(asked).toEqual([])
})

test('a morning with Default Trim, a look at another form and a restart: every cow that was tapped has her record', async () => {
  await tap(page.getByText('Default Trim'), page.getByRole('switch'))
  // Types each number digit by digit and confirms it with Next, as fast as the browser allows, so
  // saving has to keep up.
  const trim = async (from: number, to: number): Promise<void> => {
    for (let cow = from; cow <= to; cow++) {
      for (const digit of String(cow)) await userEvent.click(button(digit))
      await userEvent.click(button('Next'))
    }
  }
  await trim(11, 25)
  await appRouting.run('#BCS')
  // Cow 7 is only chosen in the other form and not scored, so she must leave no record.
  await tap(/^7\s/)
  await appRouting.run('#Lameness')
  await trim(26, 40)
  await appRouting.run('#nowhere')
  // Stands for a restart: the setting is wiped from memory and has to come back from what was
  // stored, and then the task is read from the store as well.
  trimming.now.DefaultTrimVisit = ''
  await _getSettings()
  taskModel.value = await _getTaskModel(taskModel.value!.getID())
  await appRouting.run('#Lameness')
  await trim(41, 50)
  // 11 to 25, 26 to 40 and 41 to 50 make 15 + 15 + 10 = 40 cows, each once and in the order of
  // typing.
  await expect.poll(recorded).toEqual(Array.from({ length: 40 }, (_, place) => `${place + 11} P P P P`))
}, 120_000)

test('with Default Trim on, a number that nobody wears is named, and the next digit begins another one', async () => {
  await tap(page.getByText('Default Trim'), page.getByRole('switch'), '9', '0', '5', 'Next')
  await expect.element(page.getByRole('alert')).toHaveTextContent('No animal 905: tap “Unknown ID”')
  // The digits of 905 must be gone by now, or this would become 90546.
  await tap('4', '6', 'Next')
  await expect.poll(recorded).toEqual(['46 P P P P'])
  await tap(page.getByText('Last 1 of 1 Animal'))
  await tap(page.getByRole('row').last())
  await expect.element(button('Wrong animal')).toBeVisible()
})

test('Default Trim stays on while another cow is corrected, and trims no cow once it is off', async () => {
  // Cow 7 is recorded by hand before Default Trim goes on. Opening her again must only add the
  // right front foot and not turn her marks into P, while cow 8, who is new, gets the default.
  await tap(/^7\s/, 'LF', 'Next', page.getByText('Default Trim'), page.getByRole('switch'), /^7\s/, 'RF', 'Save', /^8\s/, 'Next')
  await expect.poll(recorded).toEqual(['07 T T - -', '08 P P P P'])
  // With the switch off, cow 9 is chosen and left without a mark, so the count stays at two.
  await tap(page.getByRole('switch'), /^9\s/, 'Next', 'Done')
  expect(await recorded()).toHaveLength(2)
})

test('what one tap has marked on all feet, a second one takes back', async () => {
  const everyCow = page.getByRole('switch')
  // Front is tapped twice and cancels itself, and so does the switch, which leaves LH alone.
  await tap(/^7\s/, 'Preventative', 'LH', 'Front', 'Front', page.getByText('Default Trim'), everyCow, everyCow)
  // All on and off again leaves cow 8 without any mark, and she must have no record, like cow 9,
  // who was only looked at.
  await tap(/^8\s/, 'Preventative', 'All', 'All', /^9\s/, 'Next')
  await expect.poll(recorded).toEqual(['07 - - P -'])
})

test('a foot is emptied only after a question, unless it holds nothing but its trim', async () => {
  // The second tap on LF takes back a bare trim without asking. The third sets it again, and now
  // it gets a lesion, which makes the foot worth a question.
  await tap(/^7\s/, 'LF', /^LF/, 'LF', 'Inner Claw Sole (4)', 'Sole ulcer', 'Score 4', 'Next Area', 'Preventative')
  expect(asked).toEqual([])
  // The second button declines, so LF keeps its T4, while RF, which was empty, still becomes P.
  answer = 1
  await tap('Front')
  expect(asked).toEqual(['This will remove the Therapeutic details related to the Front Left limb'])
  await tap('Next')
  await expect.poll(recorded).toEqual(['07 T4 P - -'])
})
