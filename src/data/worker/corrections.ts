import type { CopyName } from '../contract/actions'
import type { TaskFields } from '../contract/tasks'
import { newGuid } from '@/core/ids'
import type { Tasks, Row } from '../tables'
import { copiesIn, correctionMark } from '../taskRow'
import type { TaskDatabase } from './jobs'
import { readRecorded, type Recorded } from './recorded'
import { lostRecords } from './unreadable'

/** What was corrected or deleted on a visit that a colleague has now. It waits apart from all visits, since the colleague may use this device, too. */
export interface Corrections {
  task: TaskFields
  recorded: Recorded
  copy: CopyName
}

export function leaveCorrections(database: TaskDatabase, { ID, TaskManagerID, Data, Copies }: Row<(typeof Tasks)['columns']>, now: string): void {
  const left: Corrections = {
    task: JSON.parse(Data) as TaskFields,
    recorded: readRecorded(database, String(ID)),
    copy: { name: newGuid(), follows: Object.keys(copiesIn(Copies)), lost: lostRecords(database) },
  }
  database.run('INSERT INTO GlobalInfo (ID, Value) VALUES (?, ?)', [`${correctionMark}${TaskManagerID} ${now} ${left.copy.name}`, JSON.stringify(left)])
}

export function readCorrections(database: TaskDatabase, id: string): Corrections {
  const [row] = database.query<{ Value: string }>('SELECT Value FROM GlobalInfo WHERE ID = ?', [id])
  return JSON.parse(row!.Value) as Corrections
}
