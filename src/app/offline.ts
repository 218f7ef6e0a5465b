import { toast } from '@/core/dialogs'
import { hasEdits } from '@/core/leaving'
import { restartAt } from '@/core/routing'
import { res } from '@/core/texts'
import { isWarmingUp } from '@/pages/entries/animalForm'

/** The other edition may have brought in the newer version: this page's files are gone then. */
const startAnew = (): void => void (hasEdits() || restartAt('#Home'))

/** Keeps the app on the device, so that it starts without a network, and brings in a newer version at the next start. */
export async function workOffline(): Promise<void> {
  if (!import.meta.env.PROD || !navigator.serviceWorker) return
  window.addEventListener('vite:preloadError', () => {
    if (navigator.onLine || navigator.serviceWorker.controller) return void (isWarmingUp() || startAnew())
    toast.warning(res.TheAppIsNotCompleteOnThisDeviceYet)
    // What has failed once stays so until then.
    window.addEventListener('online', startAnew, { once: true })
  })
  const { waiting } = await navigator.serviceWorker.register('/sw.js')
  if (waiting) {
    navigator.serviceWorker.addEventListener('controllerchange', () => location.reload(), { once: true })
    waiting.postMessage('take over')
  }
}
