/*
 * Mounts the real header in a phone-sized browser page and sends toasts through the connected
 * speaker to Quasar's Notify. It checks that a plain message covers no header button, and that an
 * offer survives a tap on its text but closes with its action.
 */
import { Notify, QLayout, Quasar } from 'quasar'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { createApp, h, ref } from 'vue'
import { toast } from '@/core/dialogs'
import { myHeader } from '@/core/screen'
import { _setRes } from '@/core/texts'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import HeaderEnd from '@/ui/HeaderEnd.vue'
import '@/ui/theme.css'
import AppHeader from './AppHeader.vue'
import { connectSpeaker } from './speaker'

test('a message leaves the header’s buttons free, and a tap beside "Undo" doesn’t take the offer away', async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  await page.viewport(360, 640)
  const isOpen = ref(false)
  const app = createApp(() => h(QLayout, () => [h(AppHeader), isOpen.value && h(HeaderEnd, () => h('button', { type: 'button' }, 'Edith Umberleigh'))]))
  app.use(Quasar, { plugins: { Notify } }).mount(document.body.appendChild(document.createElement('div')))
  connectSpeaker()
  myHeader('Mobility Scoring')
  isOpen.value = true

  toast.warning('Some animals were not scored, because the practice has their visit already.')
  const warning = page.getByText('Some animals')
  await expect.element(warning).toBeVisible()
  // A trial click checks that the button could be hit without pressing it. Its limit of 3 seconds
  // is below the 4 that the warning shows, so a covered button fails before the message leaves by
  // itself.
  for (const name of ['Menu', 'Edith Umberleigh']) await page.getByRole('button', { name }).click({ trial: true, timeout: 3000 })
  await warning.click()

  const undo = vi.fn()
  toast.offer('119 animals have been scored, and none of them was lame', { label: 'Undo', go: undo })
  const message = page.getByText('119 animals')
  await expect.element(message).toBeVisible()
  // An offer gets no click handler of its own, so this tap must leave "Undo" in place for the next
  // line.
  await message.click({ force: true })
  await page.getByRole('button', { name: 'Undo' }).click()
  expect(undo).toHaveBeenCalledOnce()
  await expect.element(message).not.toBeInTheDocument()
})
