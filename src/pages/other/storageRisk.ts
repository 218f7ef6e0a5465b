import { ref } from 'vue'
import { storageWarning, type StorageWarning } from '@/data/opening'

/** Why the browser may delete what is recorded; null when it won't. */
export const atRisk = ref<StorageWarning>(null)
/** Whether the explanation is on screen. */
export const isExplained = ref(false)

const told = 'storage warning told'

/** Explains the risk once on a device; afterwards a line on the first screen does. */
export async function checkStorage(): Promise<void> {
  atRisk.value = await storageWarning()
  if (!atRisk.value || localStorage.getItem(told)) return
  isExplained.value = true
  localStorage.setItem(told, 'yes')
}
