import { appVersion } from '@/core/session'
import type { Envelope } from '@/data/contract/tasks'
import { defaultType, TaskManager } from './TaskManager'

type Lists = Pick<TaskManager, 'UserID' | 'Tasks' | 'DeletedTasks' | 'FarmEvents' | 'Errors' | 'Alerts'>

/** What records travel in: everything about the user, with only these lists filled. */
export function envelope(lists: Partial<Lists>): Envelope {
  const filled = Object.assign(new TaskManager(), { Version: appVersion(), UserType: defaultType() }, lists)
  return JSON.parse(filled.JSONify()) as Envelope
}
