/*
 * Mounts the bar on a page and plays quick taps and back presses against a save that ends only
 * when the test says so.
 */
import { Quasar } from 'quasar'
import { expect, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import { goBack } from '@/core/back'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import FooterBar from './FooterBar.vue'

test('two quick taps save one record, and the back button cancels while the page is there', async () => {
  usePlatform(scriptedPlatform())
  let saved = () => {}
  // Stays pending until `saved()` is called, so the second tap and the back button both meet a
  // running save.
  const save = vi.fn(() => new Promise<void>((resolve) => (saved = resolve)))
  const cancel = vi.fn()
  const app = createApp({ render: () => h(FooterBar, { cancel, next: { label: 'Next cow', go: save } }) }).use(Quasar)
  app.mount(document.body.appendChild(document.createElement('div')))
  const next = [...document.querySelectorAll('button')].find((button) => button.textContent === 'Next cow')!

  next.click()
  next.click()
  goBack()
  expect([save.mock.calls.length, cancel.mock.calls.length]).toEqual([1, 0])
  saved()
  await vi.waitFor(() => {
    next.click()
    expect(save).toHaveBeenCalledTimes(2)
  })
  saved()
  await vi.waitFor(() => {
    goBack()
    expect(cancel).toHaveBeenCalled()
  })
  // The retries above may have cancelled more than once; the count starts anew before the bar
  // goes.
  cancel.mockClear()
  app.unmount()
  goBack()
  expect(cancel).not.toHaveBeenCalled()
})
