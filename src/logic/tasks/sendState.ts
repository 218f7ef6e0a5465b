import { computed } from 'vue'
import { session } from '@/core/session'
import { format, res } from '@/core/texts'
import { obstacle, waiting, waitingText } from '@/data/outbox'
import type { UnfinishedTask } from '@/data/tasks'
import { completesItself } from '@/models/tasks/state'

export const nameOfTask = ({ ClientName, Title }: UnfinishedTask): string => (session.isBrisvo && ClientName) || Title

/** How much was recorded on open tasks. An event may hold nothing but answers about treatments that were due. */
export function recordedText(unfinished: readonly UnfinishedTask[]): string {
  const count = unfinished.reduce((sum, task) => sum + task.count, 0)
  return count ? format(res.FORMATO0FORMATCRecorded, count) : unfinished.length ? res.NotSentYet : ''
}

/** What the practice doesn't have yet, and when it goes: every screen says it in the same words. */
export function useSendState(unfinished: () => readonly UnfinishedTask[]) {
  const isHeld = computed(() => unfinished().length > 0)
  const recorded = computed(() => recordedText(unfinished()))
  const goes = computed(() => (completesItself() ? res.GoesToThePracticeWhenYouSendItOrADayLaterByItself : res.GoesToThePracticeOnceCompleted))
  return {
    isHeld,
    goes,
    canSend: computed(() => waiting.value > 0 || (isHeld.value && completesItself())),
    text: computed(() => waitingText.value || recorded.value),
    details: computed(() =>
      [waiting.value ? obstacle() : '', isHeld.value ? `${waitingText.value && `${recorded.value}. `}${goes.value}.` : ''].filter(Boolean)
    ),
  }
}
