import { ref } from 'vue'
import { BrisvoErrorHandler } from '@/core/errors'

/** The steps of a dialog, one at a time. One that gives true closes it; one that fails says so and leaves everything as it is. */
export function useSteps() {
  const open = ref(true)
  const busy = ref(false)
  async function run(step: () => Promise<boolean>): Promise<void> {
    if (busy.value) return
    busy.value = true
    try {
      if (await step()) open.value = false
    } catch (failure) {
      BrisvoErrorHandler(failure)
    } finally {
      busy.value = false
    }
  }
  return { open, busy, run }
}
