/*
 * Mounts the real task page at phone size over a real store and reads which buttons it offers a
 * farmer. Each case clears the tasks, adds some around a fixed hour and mounts the page afresh, so
 * nothing carries over from one to the next.
 */
import { Quasar, QLayout, QPageContainer } from 'quasar'
import { expect, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import { dayjs, localText } from '@/core/dates'
import { layout } from '@/core/screen'
import { write } from '@/data/store'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp } from '../../../test/fixtures/app'
import Tasks from './Tasks.vue'

/** The filled buttons on a phone, from the top, and the others at its bottom. */
async function steps(): Promise<[main: string[], others: string[]]> {
  const root = document.body.appendChild(document.createElement('div'))
  const app = createApp(() => h(QLayout, () => h(QPageContainer, () => h(Tasks)))).use(Quasar, {})
  app.mount(root)
  // The overview appears some time after mounting; reading the buttons earlier could find none.
  await vi.waitFor(() => expect(root.querySelector('.overview')).not.toBeNull())
  const found = (selector: string) => [...root.querySelectorAll(selector)].map(({ textContent }) => textContent!.trim())
  const result: [string[], string[]] = [found('.overview .q-btn.bg-primary, .footer-bar .q-btn.bg-primary'), found('.footer-bar .q-btn--outline')]
  app.unmount()
  root.remove()
  return result
}

test('a farmer comes to enter data, whatever the day holds', async () => {
  await openApp({ isBrisvo: false, currentUser: 'FARMER' })
  useSettings(new SettingsModel())
  layout.deviceType = 'xs'
  // Only Date is faked, because the waiting in steps needs timers that run. From 14:00, -5 gives
  // 09:00 today, 20 gives 10:00 tomorrow and 2 gives 16:00 today.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 0, 6, 14, 0) })
  for (const [day, hours] of [['nothing planned', []], ['today’s event over, one tomorrow', [-5, 20]], ['one to come', [2]]] as const) {
    await write([{ sql: 'DELETE FROM Tasks', params: [] }], '')
    for (const hour of hours) await addTask(Object.assign(new Task(), { ScheduledStartDate: localText(dayjs().add(hour, 'hour')) }))
    // The day's name is passed as the message, so a failure tells which case broke.
    expect(await steps(), day).toEqual([['Enter Data'], ['Add Event']])
  }
  vi.useRealTimers()
})
