import { onScopeDispose, watch } from 'vue'
import { toast, type ToastOffer } from '@/core/dialogs'

/** Says what was saved, and offers to take it over until the form holds something else. Only the newest message shows. */
export function useClaim(hasContent: () => boolean) {
  let withdraw = (): void => {}
  onScopeDispose(() => withdraw())

  return {
    withdraw: (): void => withdraw(),

    tell(text: string, offer: ToastOffer | null): void {
      withdraw()
      if (!offer) return toast.again('success', text)
      const message = new AbortController()
      const stop = watch(hasContent, () => withdraw())
      toast.offer(text, { ...offer, until: message.signal })
      withdraw = () => {
        stop()
        message.abort()
      }
    },
  }
}
