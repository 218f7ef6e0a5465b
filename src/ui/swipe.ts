import { ref } from 'vue'

/** The row whose action shows; one at a time. */
export const openSwipeRow = ref<string | null>(null)

export const closeSwipeRows = (): void => void (openSwipeRow.value = null)
