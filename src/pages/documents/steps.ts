import { ref } from 'vue'
import { BrisvoErrorHandler } from '@/core/errors'

/** The buttons of a dialog about a document. Only one works at a time: a second tap must not send it twice. */
export function useSteps() {
  const open = ref(true)
  const running = ref('')

  /** The dialog closes when the step says that it is done. */
  async function run(name: string, step: () => Promise<boolean>): Promise<void> {
    if (running.value) return
    running.value = name
    try {
      if (await step()) open.value = false
    } catch (failure) {
      BrisvoErrorHandler(failure)
    } finally {
      running.value = ''
    }
  }

  return { open, running, run }
}
