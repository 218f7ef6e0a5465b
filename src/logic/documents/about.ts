import { localText, type WallTime } from '@/core/dates'
import type { Client } from '@/models/clients/Client'
import { getCurrentClient } from '@/models/clients/current'
import { taskModel } from '@/models/tasks/current'
import { visitDate } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'

/** What a document is about. Whoever opens it says so: the user may be elsewhere when it is ready. */
export interface About {
  client: Client | null
  /** Stands behind the title. */
  date: WallTime
  /** Under which the practice files it: the visit's, or that of an item of the inbox. */
  ref: string | null
  /** The visit, if it is about one. */
  task: Task | null
  /** The same as it stands by now, where somebody else may change whom it is about. */
  now?: () => Promise<About>
}

export const aboutOpenTask = (): About => aboutClient(getCurrentClient(), taskModel.value)

/** About a client, with or without a visit. */
export const aboutClient = (client: Client | null, task: Task | null): About => ({
  client,
  date: task ? visitDate(task) : localText(),
  ref: task && (task.Brisvo || String(task.ID)),
  task,
})
