import { onBeforeUnmount } from 'vue'
import { onBack } from '@/core/back'
import { appRouting } from '@/core/routing'

/** Where the back button leads from a page; gives the same way for a button on it. */
export function useWayBack(hash: string): () => void {
  const leave = (): void => void appRouting.run(hash)
  onBeforeUnmount(onBack(leave))
  return leave
}
