import type { QSelect } from 'quasar'
import { ref, type ComponentPublicInstance } from 'vue'
import { backCloses } from '@/core/back'

/** The back button closes an open list, not the dialog beneath it. What it gives is bound to the `q-select`. */
export function usePickList() {
  const open = ref(false)
  let select: QSelect | null = null
  backCloses(() => open.value, () => select?.hidePopup())
  return {
    ref: (shown: Element | ComponentPublicInstance | null) => void (select = shown as QSelect | null),
    onPopupShow: () => void (open.value = true),
    onPopupHide: () => void (open.value = false),
  }
}
