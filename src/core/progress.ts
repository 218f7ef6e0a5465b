import { computed, reactive } from 'vue'
import { outlets } from './errors'

const state = reactive({
  /** The named process in the header; one shows at a time. */
  text: null as string | null,
  blocks: false,
  full: false,
  codes: [] as string[],
})

/** What the header, the large spinner and the layer that takes the taps go by. */
export const progress = {
  text: computed(() => state.text),
  full: computed(() => state.full),
  blocked: computed(() => state.full || state.blocks),
}

/** Shows a process in the header and keeps taps away until the same text ends it. While one does, others wait unseen. */
export function myProcess(text: string, on: boolean): void {
  if (!on) {
    if (state.text === text) clearProcess()
  } else if (!state.text || !state.blocks) {
    state.text = text
    state.blocks = true
  }
}

export function clearProcess(): void {
  state.text = null
  state.blocks = false
}

/** Shows what is being saved while the user goes on working. */
export async function whileSaving<T>(text: string, work: Promise<T>): Promise<T> {
  const shown = !!text && !state.text
  if (shown) state.text = text
  try {
    return await work
  } finally {
    if (shown && state.text === text && !state.blocks) state.text = null
  }
}

/** A process from start to end: its text goes away also when the work fails. */
export async function during<T>(text: string, work: () => Promise<T>): Promise<T> {
  myProcess(text, true)
  try {
    return await work()
  } finally {
    myProcess(text, false)
  }
}

/** The large spinner. With a code it stays until that caller ends it; calls without one are not counted. */
export function fullScreenProgress(on: boolean, code?: string): void {
  if (on) {
    if (code && !state.codes.includes(code)) state.codes.push(code)
    state.full = true
    return
  }
  if (code) state.codes = state.codes.filter((held) => held !== code)
  if (!state.codes.length) state.full = false
}

outlets.stopProgress = () => {
  clearProcess()
  fullScreenProgress(false)
}
