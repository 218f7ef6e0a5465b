import { computed, shallowReactive } from 'vue'
import { askToDelete, choose } from '@/core/dialogs'
import { format, res } from '@/core/texts'
import { repair } from './store'

/** A record that the practice doesn't accept as it is. */
export interface Refusal {
  /** In the user's words. */
  name: string
  /** It won't be offered again. */
  giveUp: () => Promise<void>
}

const byQueue = shallowReactive(new Map<string, readonly Refusal[]>())

/** The names of all that was refused. */
export const refusals = computed(() => [...byQueue.values()].flat().map(({ name }) => name))

export const noteRefusals = (queue: string, refused: readonly Refusal[]): void => void byQueue.set(queue, [...(byQueue.get(queue) ?? []), ...refused])

/** Another run offers them again. */
export const forgetRefusals = (queue: string): void => void byQueue.delete(queue)

/** Trying again won't help: the user has to know which records it is, and what to do. Some can't be opened any more: all can be given up. */
export async function tellRefusals(): Promise<void> {
  const names = refusals.value.join(', ')
  const all = [...byQueue]
  if ((await choose(format(res.ThePracticeDoesNotAcceptFORMATO0FORMATCWhatToDo, names), [res.OK, res.GiveUp])) !== 1) return
  if (!(await askToDelete(format(res.GiveUpFORMATO0FORMATCThePracticeWillNeverGetIt, names)))) return
  for (const [queue, refused] of all) {
    for (const { giveUp } of refused) await giveUp()
    forgetRefusals(queue)
  }
  // What the practice has instead comes again.
  repair.fetch([
    'LastGetClientsDate',
    'LastGetTasksDate',
    'LastGetAlertsDate',
    'LastGetMedicineCupboardDate',
    'LastGetFeedStoreDate',
  ])
}
