import { computed, ref } from 'vue'
import { BrisvoErrorHandler } from '@/core/errors'

/**
 * The steps of a dialog, one at a time: a second tap must not do it twice. One that gives true closes the dialog; one that fails
 * says so and leaves everything as it is. Where several buttons start one, its `name` tells which shows that it runs.
 */
export function useSteps() {
  const open = ref(true)
  const running = ref('')

  async function run(step: () => Promise<boolean>, name = 'step'): Promise<void> {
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

  return { open, running, busy: computed(() => !!running.value), run }
}
