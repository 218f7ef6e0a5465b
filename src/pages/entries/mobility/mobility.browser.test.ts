/*
 * Plays mobility scoring through the app's own routes, on a phone or a tablet, against a herd of
 * 200. Each test starts away from the page with a new stored task, opens a screen, taps, and polls
 * `stored` until the disk holds the scores expected. Messages, questions and errors all end up in
 * `said`, so comparing the whole list also shows that nothing else was said. `answer` picks the
 * reply to the next questions, and `takeBack` holds the undo last offered.
 */
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { speaker } from '@/core/dialogs'
import { entryState } from '@/core/entryState'
import { outlets } from '@/core/errors'
import { appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import { res } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { staticData } from '@/data/libraries/list'
import { _addEntryToUsersStatic } from '@/data/libraries/load'
import { write } from '@/data/store'
import { UserSettings } from '@/data/tables'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { CompleteTask } from '@/logic/tasks/completion'
import { updateLookup } from '@/models/clients/animals'
import type { Mobility_Form } from '@/models/entries/feet/mobility'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import './mobility'

/** What the app says and asks. Every question is answered with its first button, unless the test wants another. */
const said: string[] = []
let answer = 0
/** What the last message offers. */
let takeBack = (): void => {}

beforeAll(async () => {
  await openApp()
  useSettings(new SettingsModel())
  speaker.ask = async (text) => (said.push(text), answer)
  // A message without an offer leaves `takeBack` as it was, so it can belong to an earlier message
  // than the last in `said`.
  speaker.toast = (_kind, text, _again, offer) => {
    said.push(text)
    if (offer) takeBack = offer.go
  }
  outlets.showError = (text) => void said.push(text)
  // Cow 1 has the ID `a1` and the tag `UK 1 700001`, and so on up to 200. Numbers 1 to 20 are
  // bulls, the rest females; the counts in the bulk test follow from this.
  updateLookup(
    Array.from(
      { length: 200 },
      (_, index) =>
        ({
          ID: `a${index + 1}`,
          ManagementID: String(index + 1),
          AnimalID: `UK 1 ${700_001 + index}`,
          Sex: index < 20 ? 'Bull' : 'Female',
          Groups: [] as string[],
        }) as AnimalRecord,
    ),
  )
  await _addEntryToUsersStatic(staticData.Mobility_Comments, { ID: 'K1', Name: 'Swollen hock' })
  showScreens()
})

beforeEach(async () => {
  // The page of the test before is left while its own task is still current; only then does the
  // new one take its place.
  await appRouting.run('#nowhere')
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  said.length = 0
  answer = 0
})

/**
 * The layout and the viewport are both set before the route runs, so the page is built for the
 * right device from the start.
 */
async function open(device: 'phone' | 'tablet', hash = '#Mobility'): Promise<void> {
  const [width, height] = device === 'phone' ? [412, 915] : [1280, 800]
  Object.assign(layout, layoutFor(width!, height!))
  await page.viewport(width!, height!)
  await appRouting.run(hash)
}

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const tap = (name: string | RegExp) => userEvent.click(button(name).first())
/**
 * Matches from the start of the label and wants the tag behind the number. So 4 doesn't find 40,
 * and the button of a result, such as `1 2 LF`, isn't taken for an animal on offer.
 */
const offered = (cow: number) => button(new RegExp(`^${cow}\\s*UK 1 `))
const pick = (cow: number) => userEvent.click(offered(cow).first())
/**
 * Finds the element at the moment of the call, so call it anew after each step; there has to be a
 * current cow.
 */
const currentCow = () => page.elementLocator(document.querySelector('strong.big-number')!)

/** What is on disk of each result, oldest first: "7: 2 LF". */
async function stored(): Promise<string[]> {
  // Loads the task from the store, so scores that are only on the screen don't count.
  const payloads = (await _getTaskModel(taskModel.value!.getID()))!.DataEntries.map(({ Payload }) => JSON.parse(Payload) as Mobility_Form)
  // Empty parts are dropped. The score is joined to the number first, so a score of 0 is kept, as
  // in `3: 0`. A cow without a management number goes by her `ID`.
  return payloads.map(({ ManagementID, ID, Score, LF, RH, CommentNote, CommentIDs, Group }) =>
    [`${ManagementID || ID}: ${Score}`, LF && 'LF', RH && 'RH', CommentNote, ...CommentIDs, Group].filter(Boolean).join(' ')
  )
}

test('a row in the parlour is scored tap by tap, corrected and completed', async () => {
  await open('tablet')
  for (const cow of [1, 2, 3]) await pick(cow)
  // The second click must not score cow 2. `LF` then goes to cow 1, who was just scored, although
  // cow 2 is already next.
  await userEvent.dblClick(button('Score 2'))
  await tap('LF')
  await tap('Score 1')
  await expect.poll(stored).toEqual(['1: 2 LF', '2: 1'])
  await expect.element(currentCow()).toHaveTextContent('3')

  // The queue stays as it is, and the next score goes on with it.
  await tap(/^1\s*2 LF/)
  // The score and the comment both correct cow 1. The `Score 0` after them goes to cow 3, who was
  // waiting all along.
  await tap('Score 3')
  await tap('Swollen hock')
  await tap('Score 0')
  await expect.poll(stored).toEqual(['1: 3 LF K1', '2: 1', '3: 0'])

  // Nobody is left to score.
  await tap('Score 0')
  // The extra `Score 0` had no cow to go to, and the list on disk below shows no trace of it.
  // Deleting a score puts its cow back in line.
  await tap(/^2\s*1$/)
  await tap('Delete')
  expect(said).toEqual(['Delete score 1 of 2?'])
  await expect.element(currentCow()).toHaveTextContent('2')
  await expect.poll(stored).toEqual(['1: 3 LF K1', '3: 0'])
  // A foot tapped while a result is being deleted doesn't bring it back.
  await tap('Score 1')
  for (const name of ['Delete', 'RH']) {
    ;(button(name).first().element() as HTMLElement).click()
    // Clicks straight on the element and waits for just one timer, so that `RH` arrives while the
    // deletion is still under way.
    await new Promise((resolve) => setTimeout(resolve))
  }
  await expect.element(currentCow()).toHaveTextContent('2')
  // The foot went to cow 3, whose result remains, and cow 2 has not come back.
  await expect.poll(stored).toEqual(['1: 3 LF K1', '3: 0 RH'])

  await open('tablet')
  await expect.element(offered(4)).toBeVisible()
  expect([offered(1).length, offered(3).length]).toEqual([0, 0])
})

/** As a new start reads them. */
const loadSettings = async () => void useSettings(new SettingsModel(JSON.parse((await UserSettings.find(['VET']))!.Data) as object))

test('a queue outlives a correction, a search, another screen and a new start', async () => {
  await open('tablet')
  for (const cow of [1, 2, 3, 4]) await pick(cow)
  await tap('Score 2')
  await tap(/^1\s*2$/)
  // While a result is being corrected, its cow isn't in the queue, so there is nothing to remove.
  // Cows 2, 3 and 4 wait unchanged.
  await expect.element(button('Remove')).toBeDisabled()
  await expect.element(page.getByRole('group', { name: 'Queue' })).toHaveTextContent(/^2.*3.*4/)
  await tap('Cancel')
  await expect.element(currentCow()).toHaveTextContent('2')

  await userEvent.fill(page.getByLabelText('Animal ID/Management ID'), 'UK 1 700004')
  await pick(4)
  // Cow 4 was waiting already; choosing her from the search moves her ahead of 2 and 3.
  await expect.element(currentCow()).toHaveTextContent('4')
  await tap('Cancel')
  // The settings are replaced by those on disk, so the queue can only come from what was saved.
  await loadSettings()
  await open('phone')
  await expect.element(currentCow()).toHaveTextContent('4')
  // The first score goes to 4 and the second to 2, which shows that the order was kept as well.
  // Cow 3 is left.
  for (const score of ['Score 1', 'Score 3']) await tap(score)
  await expect.poll(stored).toEqual(['1: 2', '4: 1', '2: 3'])

  // The second button means staying: the page remains open with cow 3 still current.
  answer = 1
  await tap('Done')
  expect(said).toEqual(['Still without a score: 3'])
  await expect.element(currentCow()).toHaveTextContent('3')
})

test('cows still wait when their visit goes on under another key, are named before it is complete, and belong to one client', async () => {
  const visit = taskModel.value!
  await open('tablet')
  for (const cow of [1, 2]) await pick(cow)
  // The same visit gets another key, while the queue was saved under the old one. It must still be
  // found.
  Object.assign(visit, { ID: 'own', Brisvo: 'own' })
  await appRouting.run('#nowhere')
  await open('tablet')
  await expect.element(currentCow()).toHaveTextContent('1')
  await appRouting.run('#nowhere')
  answer = 1
  // The question comes on completing too, with the page closed, and the second button stops the
  // completion.
  expect([await CompleteTask(visit), said]).toEqual([false, ['Still without a score: 1, 2']])
  visit.ClientID = 'OTHER'
  await open('tablet')
  // Cow 1 is on offer again, so for another client she no longer waits.
  await expect.element(offered(1)).toBeVisible()
})

test('walking by, only the cow chosen last waits', async () => {
  await open('tablet')
  await tap('Walk By')
  await pick(5)
  await pick(6)
  // Choosing 6 sent 5 back among those on offer. Of the two scores that follow, the second finds
  // nobody waiting and stores nothing.
  await expect.element(offered(5)).toBeVisible()
  await tap('Score 1')
  await tap('Score 1')
  await expect.poll(stored).toEqual(['6: 1'])
})

test('a phone stores each cow with one tap, known or not, and notes follow', async () => {
  await open('phone')
  await userEvent.fill(page.getByLabelText('Group', { exact: true }), 'Pen 3')
  await tap('7')
  await tap('Score 2')
  // On the way to 77 stands 7, who has her score: the notes stay with the cow just scored.
  await tap('8')
  await tap('Score 1')
  // Two taps type 77, passing 7 on the way. `LF` still goes to 8, and only the score after it is
  // for 77.
  await tap('7')
  await tap('7')
  await tap('LF')
  await tap('Score 0')
  await tap('RH')
  await tap('9')
  await tap('9')
  await tap('9')
  // The herd ends at 200, so 999 is refused until `Unknown ID` is tapped. The refused 3 isn't
  // stored; the 0 after it is.
  await tap('Score 3')
  await expect.element(page.getByRole('alert')).toHaveTextContent('No animal 999: tap “Unknown ID”')
  await tap('Unknown ID')
  await tap('Score 0')
  await tap('Comments')
  await userEvent.fill(page.getByRole('dialog').getByLabelText('Comments'), 'no tag')
  await tap('Close')
  await expect.poll(stored).toEqual(['7: 2 Pen 3', '8: 1 LF Pen 3', '77: 0 RH Pen 3', '999: 0 no tag Pen 3'])

  // Whose number is typed again takes the notes, though another one was scored last.
  await tap('8')
  await tap('RH')
  await expect.poll(stored).toEqual(['7: 2 Pen 3', '8: 1 LF RH Pen 3', '77: 0 RH Pen 3', '999: 0 no tag Pen 3'])

  // From View Data.
  await open('phone', `#Mobility/${taskModel.value!.DataEntries[0]!.ID}`)
  await tap('Score 3')
  await expect.poll(() => location.hash).toBe('#ViewData')
  expect((await stored())[0]).toBe('7: 3 Pen 3')
  // With the field empty, the group used before is offered for choosing.
  await userEvent.fill(page.getByLabelText('Group', { exact: true }), '')
  await expect.element(page.getByRole('option', { name: 'Pen 3' })).toBeVisible()
})

const malesAndBulls = '00000000-0000-0000-0000-000000000005'

test('bulk scoring gives every other cow her score, once, and takes it back', async () => {
  await open('tablet', '#InternationalMobility')
  for (const cow of [1, 2, 3]) await pick(cow)
  for (const score of ['Score 5', 'Score 4', 'Score 2']) await tap(score)
  await pick(4)
  const dialog = page.getByRole('dialog')
  // It begins with the group in sight.
  entryState.currentGroup = malesAndBulls
  await tap('Bulk Score')
  // There are 20 males, and 1, 2 and 3 already have a score, which leaves 17.
  await expect.element(dialog.getByRole('button', { name: 'Score 17 animals' })).toBeVisible()
  await userEvent.click(dialog.getByRole('button', { name: 'Cancel' }))
  entryState.currentGroup = null
  // The first round scores the 200 − 3 = 197 others. In the second nobody is left, so the button
  // carries no number and only a message follows.
  for (const [round, name] of ['Score 197 animals', 'Add Scores'].entries()) {
    await tap('Bulk Score')
    await userEvent.click(dialog.getByRole('button', { name: 'Score 1', exact: true }))
    // The double click in the first round must not score twice, which would add another message.
    await (round ? userEvent.click : userEvent.dblClick)(dialog.getByRole('button', { name }))
    await expect.poll(() => said.length).toBe(round + 1)
  }
  // Here the second button lets the dialog close and drops the score chosen in it.
  answer = 1
  await userEvent.click(dialog.getByRole('button', { name: 'Cancel' }))
  await expect.poll(() => dialog.length).toBe(0)
  expect(said).toEqual(['197 animals scored: 1', 'All Animals Have Already Been Scored', res.YourChangesAreNotSavedYet])
  // The cow that waited has her score too.
  await tap('Score 3')
  const scores = await stored()
  // Cow 4 was waiting and keeps her bulk score of 1; the `Score 3` tapped afterwards reached
  // nobody.
  expect([scores.length, ...scores.slice(0, 4)]).toEqual([200, '1: 5', '2: 4', '3: 2', '4: 1'])

  // Somebody has looked at one of them since.
  await tap(/^200\s*1$/)
  await tap('Score 2')
  takeBack()
  // The undo removes 196 of the 197 scores. Cow 200 was corrected in the meantime and keeps her 2,
  // and cow 4 waits again.
  await expect.poll(stored).toEqual(['1: 5', '2: 4', '3: 2', '200: 2'])
  await expect.element(currentCow()).toHaveTextContent('4')
})

test('what could not be saved is said, stays, and goes with the next cow', async () => {
  await open('tablet')
  for (const cow of [5, 6]) await pick(cow)
  // The trigger makes SQLite abort each insert into `DataEntries`, so saving a new score fails
  // while reading still works.
  await write([{ sql: "CREATE TRIGGER broken BEFORE INSERT ON DataEntries BEGIN SELECT RAISE(ABORT, 'broken'); END", params: [] }], '')
  // The first answer keeps the page open, with all that it holds.
  ;(button('Score 2').element() as HTMLElement).click()
  await appRouting.run('#nowhere')
  expect(said.at(-1)).toBe(res.YourChangesAreNotSavedYet)
  await tap('Done')
  await expect.poll(() => said.filter((text) => text === res.YourChangesAreNotSavedYet).length).toBe(2)
  // Nothing is on disk, yet cow 6 is current: the score of cow 5 is held on the page.
  expect([await stored(), currentCow().element().textContent]).toEqual([[], '6'])

  await write([{ sql: 'DROP TRIGGER broken', params: [] }], '')
  await tap('Score 1')
  // One tap for cow 6 also stores the score of cow 5 that had failed.
  await expect.poll(stored).toEqual(['5: 2', '6: 1'])
})
