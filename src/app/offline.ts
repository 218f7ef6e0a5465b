import { hasEdits } from '@/core/leaving'
import { restartAt } from '@/core/routing'
import { isWarmingUp } from '@/pages/entries/animalForm'

/** Keeps the app on the device, so that it starts without a network, and brings in a newer version at the next start. */
export async function workOffline(): Promise<void> {
  if (!import.meta.env.PROD || !navigator.serviceWorker) return
  const { waiting } = await navigator.serviceWorker.register('/sw.js')
  if (waiting) {
    navigator.serviceWorker.addEventListener('controllerchange', () => location.reload(), { once: true })
    waiting.postMessage('take over')
  }
  // The other edition may have brought in the newer version: this page's files are gone then. Without a network only what is kept here comes back.
  window.addEventListener(
    'vite:preloadError',
    () => void (isWarmingUp() || hasEdits() || !(navigator.onLine || navigator.serviceWorker.controller) || restartAt('#Home')),
  )
}
