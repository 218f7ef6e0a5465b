import { onBeforeUnmount } from 'vue'
import { onBack } from '@/core/back'
import { appRouting } from '@/core/routing'

/** Where the back button leads from a page; gives the same way for a button on it. The page may ask something first. */
export function useWayBack(hash: string, mayLeave = async () => true): () => void {
  const leave = (): void => void mayLeave().then((may) => (may ? appRouting.run(hash) : undefined))
  onBeforeUnmount(onBack(leave))
  return leave
}
