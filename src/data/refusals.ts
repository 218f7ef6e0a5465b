import { computed, reactive } from 'vue'
import { tell } from '@/core/dialogs'
import { format, res } from '@/core/texts'

const byQueue = reactive(new Map<string, string[]>())

/** Records that the practice doesn't accept as they are, in the user's words. */
export const refusals = computed(() => [...byQueue.values()].flat())

export const noteRefusals = (queue: string, names: readonly string[]): void => void byQueue.set(queue, [...(byQueue.get(queue) ?? []), ...names])

/** Another run offers them again. */
export const forgetRefusals = (queue: string): void => void byQueue.delete(queue)

/** Trying again won't help: the user has to know which records it is, and what to do. */
export const tellRefusals = (): Promise<void> => tell(format(res.ThePracticeDoesNotAcceptFORMATO0FORMATCWhatToDo, refusals.value.join(', ')), res.OK)
