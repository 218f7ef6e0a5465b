import { onScopeDispose, watch } from 'vue'
import { appRouting } from './routing'

const handlers: (() => void)[] = []

/** Takes the back button until the result is called. The handler that came last gets it. */
export function onBack(handler: () => void): () => void {
  handlers.push(handler)
  return () => {
    const index = handlers.lastIndexOf(handler)
    if (index >= 0) handlers.splice(index, 1)
  }
}

/** Never leaves the app: with nothing to close, the button does nothing. */
export const goBack = (): void => handlers.at(-1)?.()

/** Gives the back button to a dialog, a menu or a list for as long as it is open. */
export function backCloses(isOpen: () => boolean, close: () => void): void {
  let release = () => {}
  watch(isOpen, (open) => {
    release()
    release = open ? onBack(close) : () => {}
  }, { immediate: true, flush: 'sync' })
  onScopeDispose(() => release(), true)
}

/** Where the back button leads from a page; gives the same way for a button on it. */
export function useWayBack(hash: string): () => void {
  const leave = (): void => void appRouting.run(hash)
  onScopeDispose(onBack(leave))
  return leave
}
