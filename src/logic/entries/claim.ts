import { onScopeDispose, watch } from 'vue'
import { toast, type ToastOffer } from '@/core/dialogs'
import { format, res } from '@/core/texts'
import { numberFor, type Chosen } from './animalSelector'

/** Says what was saved, and offers something about it until the form holds something else. Only the newest message shows. */
export function useClaim(content: () => unknown) {
  let withdraw = (): void => {}
  onScopeDispose(() => withdraw())

  function tell(text: string, offer: ToastOffer | null): void {
    withdraw()
    if (!offer) return toast.again('success', text)
    const message = new AbortController()
    const stop = watch(content, () => withdraw())
    toast.offer(text, { ...offer, until: message.signal })
    withdraw = () => {
      stop()
      message.abort()
    }
  }

  return {
    withdraw: (): void => withdraw(),
    tell,
    /** Nothing was entered for that animal alone: it may have been tapped by mistake, or be like the one before. */
    tellSkipped: (animal: Chosen, save: () => void): void => tell(format(res.NotSavedForFORMATO0FORMATC, numberFor(animal)), { label: res.Save, go: save }),
  }
}
