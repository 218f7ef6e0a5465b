import { shallowRef } from 'vue'
import { openTask as openVisit } from '@/core/entryState'
import { openTask as openClientTask } from '../clients/current'
import type { Task } from './Task'

/** The open task, with everything that was recorded on it; null while none is open. */
export const taskModel = shallowRef<Task | null>(null)

openVisit.now = () => taskModel.value
openClientTask.client = () => taskModel.value?.Client ?? null
