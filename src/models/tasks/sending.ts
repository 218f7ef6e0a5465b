import type { TaskRecord } from '@/data/contract/tasks'
import type { Row, Tasks } from '@/data/tables'
import { countRecords } from '@/data/tasks'
import { _getClient } from '../clients/store'
import { Task } from './Task'

export type TaskRow = Row<(typeof Tasks)['columns']>

/** A task as it goes up: with its client and the number of its records, which needn't be read for it. */
export async function taskToSend({ ID, Data }: TaskRow): Promise<Task> {
  const task = new Task(JSON.parse(Data) as TaskRecord)
  const [client, counted] = await Promise.all([task.ClientID ? _getClient(task.ClientID) : null, countRecords(String(ID))])
  if (!counted) throw new Error(`There is no task ${ID}`)
  return Object.assign(task, { Client: client, otherRecords: counted.counts, lastRecorded: counted.lastRecorded })
}
