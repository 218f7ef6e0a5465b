import type { Task } from '@/models/tasks/Task'
import { applicationsOf, type Application, type Treating } from '@/models/treatments/treating'
import { treatingRecords } from '../entries/told'

/** What a record says of treating an animal, with every dose and procedure in it: the parts of a report read them again and again. */
export interface Treated extends Treating {
  applications: readonly Application[]
}

export const treatedIn = (task: Task): Treated[] => treatingRecords(task).map((record) => ({ ...record, applications: applicationsOf(record) }))
