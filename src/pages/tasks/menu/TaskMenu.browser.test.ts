/*
 * Checks what can be done to a task during and after a visit, against a store that is opened once
 * for all the tests. The first test calls the arrival and departure functions directly and reads
 * the times back from the store. The second mounts the menu in a browser and clicks through
 * viewing, deleting and syncing. Both replace the question dialog with a spy, whose answer is the
 * index of the button, or -1 for none. The network is made to fail, so nothing here may depend on
 * a reply.
 */
import { QLayout, Quasar } from 'quasar'
import { page } from 'vitest/browser'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import { localText } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import { header } from '@/core/screen'
import { session } from '@/core/session'
import { _setRes, res } from '@/core/texts'
import { openStore } from '@/data/opening'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { setActualFinishTime, setActualStartTime, setEndDate, setStartDate } from '@/logic/tasks/arrival'
import { openSubMenu } from '@/logic/tasks/menu'
import { taskModel } from '@/models/tasks/current'
import { dataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { TaskCompleteInFlightMap } from '@/models/tasks/state'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import '@/pages/entries/bodyCondition/bodyCondition'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import '@/ui/theme.css'
import TaskMenu from './TaskMenu.vue'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // This has to stand before the store is opened, so that no request made from then on gets out.
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('offline'))
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentPractice: 'P', currentUser: 'VET', isBrisvo: true })
  useSettings(new SettingsModel())
})
// A test that fails halfway never reaches its own return to real timers, so this catches it.
afterAll(() => void vi.useRealTimers())

async function newTask(fields: Partial<Task> = {}): Promise<Task> {
  const task = Object.assign(new Task(), fields)
  await addTask(task)
  return task
}

/**
 * The day is put behind a fixed 0, so only 1 to 9 give a valid date.
 */
const on = (time: string, day = 6) => `2027-01-0${day}T${time}:00.0000000`
/**
 * Reads the task from the store again instead of looking at the object in hand, so a change that
 * was made but not saved fails.
 */
const stored = async (task: Task) => {
  const { ActualStartDate, ActualFinishDate } = (await _getTaskModel(task.getID()))!
  return [ActualStartDate, ActualFinishDate]
}

test('arrival and departure stand in their order on the day of the visit, or are refused', async () => {
  // The 20 seconds are there on purpose: the expected times are whole minutes, 14:35:00.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 0, 6, 14, 35, 20) })
  // In the first test the answer doesn't matter; that a question was asked at all is the sign of a
  // refusal.
  const asked = vi.spyOn(speaker, 'ask').mockResolvedValue(-1)
  // Each case has its name, the task before, the action, the stored arrival and departure, and
  // whether it is refused. Departing on a later day doesn't take the clock but the planned length:
  // 09:10 on the 4th ends at 10:10, and with an empty DurationValue it is refused. A departure in
  // the minute of the arrival is accepted, yet typing an arrival equal to the departure is not. A
  // task that is complete, whether synced or still pending, stays unchanged without any question.
  const cases: [does: string, before: Partial<Task>, act: (task: Task) => Promise<void>, after: string[], refused?: true][] = [
    ['arrives', {}, setStartDate, [on('14:35'), '']],
    ['arrives without an appointment', { ScheduledStartDate: on('09:00', 2), Unscheduled: true, OverdueDateTime: on('08:00', 3) }, setStartDate, [
      on('14:35'),
      '',
    ]],
    ['taps again', { ActualStartDate: on('09:10') }, setStartDate, [on('09:10'), '']],
    ['departs', { ActualStartDate: on('09:10') }, setEndDate, [on('09:10'), on('14:35')]],
    ['departs from an earlier visit', { ActualStartDate: on('09:10', 4) }, setEndDate, [on('09:10', 4), on('10:10', 4)]],
    ['departs from an earlier visit without a planned end', { ActualStartDate: on('23:30', 5), DurationValue: '' }, setEndDate, [on('23:30', 5), ''], true],
    ['departs in the minute of the arrival', { ActualStartDate: on('14:35') }, setEndDate, [on('14:35'), on('14:35')]],
    ['corrects the arrival', { ActualStartDate: on('09:10'), ActualFinishDate: on('11:00') }, (task) => setActualStartTime(task, '10:20'), [
      on('10:20'),
      on('11:00'),
    ]],
    ['arrives when departing', { ActualFinishDate: on('11:00') }, (task) => setActualStartTime(task, '11:00'), ['', on('11:00')], true],
    ['corrects the departure too far', { ActualStartDate: on('09:10'), ActualFinishDate: on('11:00') }, (task) => setActualFinishTime(task, '09:09'), [
      on('09:10'),
      on('11:00'),
    ], true],
    ['clears the arrival', { ActualStartDate: on('09:10'), ActualFinishDate: on('11:00') }, (task) => setActualStartTime(task, ''), ['', on('11:00')]],
    ['comes after the practice has it', { Complete: true, SyncDate: on('12:00') }, setStartDate, ['', '']],
    ['comes while it is on its way', { Complete: true, IsServerCompletePending: true }, setEndDate, ['', '']],
  ]
  for (const [does, before, act, after, refused = false] of cases) {
    // The case's own fields come last, so one that sets ScheduledStartDate replaces the common
    // 09:00.
    const task = await newTask({ ScheduledStartDate: on('09:00'), ...before })
    // Forgets the calls of the case before but keeps the answer -1; without it, one refusal would
    // mark all later cases as refused.
    asked.mockClear()
    await act(task)
    expect([does, await stored(task), asked.mock.calls.length > 0]).toEqual([does, after, refused])
  }

  // Twenty minutes past midnight, a visit begun at 23:30 is still going on, so its departure gets
  // the date of the 7th although the arrival has the 6th.
  vi.setSystemTime(new Date(2027, 0, 7, 0, 20))
  const late = await newTask({ ScheduledStartDate: on('22:00'), ActualStartDate: on('23:30') })
  await setEndDate(late)
  expect(await stored(late)).toEqual([on('23:30'), on('00:20', 7)])
  // Only an hour is typed, so the day has to be worked out: 23:55 on the 7th is still to come,
  // hence it means the 6th, 25 minutes after the arrival.
  await setActualFinishTime(late, '23:55')
  expect(await stored(late), 'an hour of last night, not of the coming one').toEqual([on('23:30'), on('23:55')])
  // The arrival at 00:50 is later than the clock at 00:20. The departure is then set to the
  // arrival, so the two never stand in reverse order.
  const over = await newTask({ ActualStartDate: on('00:50', 7) })
  await setEndDate(over)
  expect(await stored(over), 'the clock has gone back').toEqual([on('00:50', 7), on('00:50', 7)])
  vi.useRealTimers()
})

test('View Data deletes a record after a question, and the menu counts what is left until the practice has it', async () => {
  const task = await newTask()
  const score = (Score: string) => ({
    after: dataEntry(DataEntryFormTypes.BCS, { UID: '', ID: `UK ${Score}`, toPayload: () => JSON.stringify({ ID: `UK ${Score}`, Score }) }),
  })
  // A change with an after and no before adds a record, so the task now has three.
  await changeEntries(task, ['2.00', '3.25', '4.50'].map(score))
  taskModel.value = task
  header.visible = true
  openSubMenu()
  const place = document.body.appendChild(document.createElement('div'))
  // Both elements must be in the document before mounting, since mount looks up #app at that
  // moment.
  place.innerHTML = '<div id="header-end"></div><div id="app"></div>'
  createApp(() => h(QLayout, null, () => h(TaskMenu, { task }))).use(Quasar).mount('#app')

  // The number is part of the button's name, so finding the button already checks the count.
  await page.getByRole('button', { name: 'View Data 3' }).click()
  await page.getByRole('button', { name: 'Body Condition Scoring 3' }).click()
  // With -1 nobody confirms. The row must survive that, or the second click on the same bin would
  // find nothing.
  const asked = vi.spyOn(speaker, 'ask').mockResolvedValue(-1)
  const bin = page.getByRole('row', { name: '3.25' }).getByRole('button', { name: 'Delete' })
  await bin.click()
  await expect.poll(() => asked.mock.calls).toEqual([[`UK 3.25\n${res.Score} 3.25\n${res.AreYouSureYouWantToDeleteThis}`, ['Delete', 'Cancel'], true]])
  // 0 is the index of Delete among the two buttons offered.
  asked.mockResolvedValue(0)
  await bin.click()
  // Of each row's text only the score is kept, as in 2.00. It polls because the row goes some time
  // after the click.
  await expect.poll(() => page.getByRole('row', { name: 'UK' }).elements().map((row) => row.textContent.match(/\d\.\d\d/)![0])).toEqual(['2.00', '4.50'])
  expect((await _getTaskModel(task.getID()))!.DataEntries).toHaveLength(2)

  await page.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: 'Back' }).click()
  await expect.element(page.getByRole('button', { name: 'View Data 2' })).toBeVisible()

  // While the upload runs, there is nothing to repeat.
  const again = page.getByRole('button', { name: 'Sync Again' })
  // A completed task whose upload is pending offers to sync again, but not while its ID is in the
  // in-flight map.
  Object.assign(task, { Complete: true, IsServerCompletePending: true })
  await expect.element(again).toBeVisible()
  TaskCompleteInFlightMap.set(task.getID(), localText())
  await expect.element(again).not.toBeInTheDocument()
  // Takes the task back to open. The next step needs the changing buttons on screen first.
  TaskCompleteInFlightMap.clear()
  Object.assign(task, { Complete: false, IsServerCompletePending: false })
  await expect.element(page.getByRole('button', { name: 'View Data 2' })).toBeVisible()

  // What the practice has stays as it is.
  const changing = page.getByRole('button', { name: /^(Edit|Delete|Enter Data|View Data)/ })
  // Proves that the pattern finds four buttons now; otherwise the empty list below could come from
  // a pattern that matches nothing.
  expect(changing.elements()).toHaveLength(4)
  // SyncDate alone is enough to take the buttons away, as Complete is false here.
  task.SyncDate = on('12:00')
  await expect.poll(() => changing.elements()).toEqual([])
})
