import { sameId } from '@/core/ids'
import type { Named } from '@/core/values'
import type { Task } from '@/models/tasks/Task'
import { editNote } from './follow'

/** A visit was charged to another sub-account before. Its note goes along, unless somebody has chosen one on it. */
export const followAccount = (task: Task, before: Named | null): Promise<void> =>
  editNote(task, (note) => {
    const { SubAccount } = note.header
    const now = task.SubAccount?.ID ?? null
    if (sameId(SubAccount, now) || (SubAccount && !sameId(SubAccount, before?.ID))) return note
    return { ...note, header: { ...note.header, SubAccount: now } }
  })
