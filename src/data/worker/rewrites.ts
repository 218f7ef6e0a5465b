import { alertColumns } from '../alertRow'
import { clientColumns } from '../clientRow'
import type { AlertRecord } from '../contract/alerts'
import type { ClientRecord } from '../contract/clients'
import type { FeedingRecord } from '../contract/farm'
import type { TaskFields } from '../contract/tasks'
import { feedingColumns } from '../feedingRow'
import type { Value } from '../statements'
import { taskColumns } from '../taskRow'

/** Gives the columns that are copied out of a record, from its stored row. The other columns stay as they are. */
export type Rewrite = (data: Record<string, Value>, row: Record<string, Value>) => Record<string, Value>

/** For the rows of a table that has gained columns. A table without an entry is rewritten once it has one. */
export const rewrites: Record<string, Rewrite> = {
  Clients: (client) => clientColumns(client as unknown as ClientRecord),
  // The mark of what still has to be sent is newer than the record.
  Tasks: (task, { Dirty }) => ({ ...taskColumns(task as Partial<TaskFields>), Dirty }),
  FeedingSchedule: (feeding) => feedingColumns(feeding as unknown as FeedingRecord),
  Alerts: (alert) => alertColumns(alert as Partial<AlertRecord>),
}
