import { computed, toRaw, watch, type Ref } from 'vue'
import { ask } from '@/core/dialogs'
import { RecordError } from '@/core/errors'
import { upper } from '@/core/ids'
import { isPhone } from '@/core/screen'
import { format, res } from '@/core/texts'
import { registerSettings } from '@/data/user/settings'
import type { Mobility_Form } from '@/models/entries/feet/mobility'
import type { Task } from '@/models/tasks/Task'
import { numberOf } from '../animalSelector'

/** A cow that waits for her score. */
export type Mobility_Batch = Pick<Mobility_Form, 'UID' | 'ID' | 'ManagementID'>

/** What one reads on her. */
export const wornBy = ({ ID, ManagementID }: Mobility_Batch): string => numberOf({ ManagementID, AnimalID: ID })

const { now: kept, change: keep } = registerSettings(() => ({ MobilityQueues: {} as Readonly<Record<string, readonly Mobility_Batch[]>> }))

/** A reactive cow would be another one than the one that was chosen. */
const queues = (): typeof kept.MobilityQueues => toRaw(kept.MobilityQueues)

/** Once the practice has corrected whose visit it is, no cow of the former client waits any more. */
const keyOf = ({ ClientID }: Task, visit: string): string => `${visit} ${upper(ClientID)}`

const waitingOn = (task: Task): readonly Mobility_Batch[] => queues()[keyOf(task, task.getID())] ?? []

/** The cows of a visit that wait. They still do when the app has started anew. */
export function queueOf(task: Task): Ref<readonly Mobility_Batch[]> {
  const queue = computed({
    get: () => waitingOn(task),
    set(cows) {
      const key = keyOf(task, task.getID())
      if (!cows.length && !queues()[key]) return
      // Who completes a visit may have left some standing.
      const others = Object.entries(queues()).filter(([visit]) => visit !== key).slice(-9)
      keep({ MobilityQueues: Object.fromEntries(cows.length ? [...others, [key, cows]] : others) }).catch(RecordError)
    },
  })
  // They go on with a visit that goes on under another key, since another device has completed it.
  watch(() => task.getID(), (_, former) => (queue.value = queues()[keyOf(task, former)] ?? []), { flush: 'sync' })
  return queue
}

/** In the parlour, a whole row waits. Walking by on a phone, it is only the cow that was chosen last. */
export const startsInParlour = (cows: readonly Mobility_Batch[]): boolean => !isPhone() || cows.length > 1

/** False when the user wants to score them first. */
export const mayMiss = async (cows: readonly Mobility_Batch[], step: string): Promise<boolean> =>
  !cows.length || ask(format(res.StillWithoutAScoreFORMATO0FORMATC, cows.map(wornBy).join(', ')), step, res.Cancel)

/** Before a visit is complete. */
export async function isRowScored(task: Task): Promise<boolean> {
  const cows = waitingOn(task)
  return !startsInParlour(cows) || mayMiss(cows, res.Complete)
}
