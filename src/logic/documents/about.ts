import { localText, type WallTime } from '@/core/dates'
import type { Client } from '@/models/clients/Client'
import { getCurrentClient } from '@/models/clients/current'
import { taskModel } from '@/models/tasks/current'
import type { Task } from '@/models/tasks/Task'

/** What a document is about. Whoever opens it says so: the user may be elsewhere when it is ready. */
export interface About {
  client: Client | null
  /** Stands behind the title. */
  date: WallTime
  /** Under which the practice files it. */
  ref: string | null
  /** The visit, if it is about one. */
  task: Task | null
}

export function aboutOpenTask(): About {
  const task = taskModel.value
  return { client: getCurrentClient(), date: task?.ScheduledStartDate ?? localText(), ref: task && (task.Brisvo || String(task.ID)), task }
}
