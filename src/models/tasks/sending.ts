import type { TaskRecord } from '@/data/contract/tasks'
import { SyndromicCases, type Row, type Tasks } from '@/data/tables'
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

/** The disease cases of an open visit, which the practice may have to act upon before it is complete. */
export async function casesOf({ ID }: TaskRow): Promise<Pick<TaskRecord, 'SyndromicCases'>> {
  const rows = await SyndromicCases.load(ID)
  return { SyndromicCases: rows.reverse().map(({ ID: key, Name, Data }) => ({ ID: key, Name, Data: JSON.parse(Data) as unknown })) }
}
