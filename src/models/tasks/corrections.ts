import { watch } from 'vue'
import { session } from '@/core/session'
import type { TaskRecord } from '@/data/contract/tasks'
import { registerOutgoing } from '@/data/exchange'
import { drain, type Owned, type SentRow } from '@/data/outbox'
import { postEncoded } from '@/data/server'
import { read, write } from '@/data/store'
import { GlobalInfo } from '@/data/tables'
import { correctionMark } from '@/data/taskRow'
import { tasksChanged } from '@/data/tasks'
import { encoded } from './completion'
import { permissionByHand, turn } from './exchange'
import { Task } from './Task'

type Waiting = SentRow & { ID: string; Task: string }

const waitingOf = (user: string): Promise<Owned<Waiting>[]> =>
  read(
    `SELECT ID, NULL AS DateModified, Value -> 'task' AS Task, substr(ID, ?1, instr(substr(ID, ?1), ' ') - 1) AS Owner FROM GlobalInfo WHERE ID LIKE ?2 AND json_valid(Value) ORDER BY ID`,
    [correctionMark.length + 1, `${correctionMark}${user}%`],
  )

/** What was corrected or deleted on visits that colleagues have now. The practice has the records, and changes them there. */
export const corrections = registerOutgoing<Waiting>({
  operation: 'SendCorrections',
  permission: 'SyncCompleted',
  permissionByHand,
  text: 'SyncingTasks',
  turn,
  next: async (refused) => (await waitingOf(session.currentUser)).filter(({ ID }) => !refused.includes(ID)).slice(0, 1),
  async send([row]) {
    const task = new Task({ ...(JSON.parse(row!.Task) as TaskRecord), Complete: false })
    // The visit may be the user's again by now, and the office may have changed it: nothing but its records is news.
    await postEncoded('SyncAllCompleted', await encoded([task], { [task.getID()]: { DataEntries: row!.ID } }, {}, row!.ID))
  },
  accepted: async ([row]) => write([GlobalInfo.deletion(['ID'], [row!.ID])], ''),
  name: ({ Task: task }) => (JSON.parse(task) as TaskRecord).Title,
  everybodys: () => waitingOf(''),
  count: async () => (await waitingOf(session.currentUser)).length,
})

watch(tasksChanged, () => void drain(corrections))
