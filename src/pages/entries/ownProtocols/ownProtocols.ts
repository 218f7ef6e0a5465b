/*
 * Registers a kind of udder record for own protocols, held as a protocol entry plus separate
 * entries for its steps. Its page and its record list both ask isUsed whether a protocol is
 * locked. Loading the module also starts two followers: followProtocols hears of entry changes,
 * and each newly set task is offered the stored protocols.
 */
import { h, watch } from 'vue'
import { RecordError } from '@/core/errors'
import { sameId } from '@/core/ids'
import { res } from '@/core/texts'
import { treatingRecords } from '@/logic/entries/findings'
import { taskModel } from '@/models/tasks/current'
import { findDataEntry } from '@/models/tasks/DataEntry'
import { changeEntries, followEntries, inTaskTurn } from '@/models/tasks/entries'
import { udderDataTypes } from '@/models/tasks/ownTables'
import type { Task } from '@/models/tasks/Task'
import { followProtocols, offerStoredProtocols, stepsOf, type StoredOwnProtocol } from '@/models/treatments/listedProtocols'
import { registerUdderKind } from '../udder/udder'

/** An animal of the visit is treated by it, and the delivery note tells so: then it stays as it is. */
const isUsed = (task: Task, id: string): boolean => !!task.Note && treatingRecords(task).some(({ Protocols }) => Protocols.some(({ ID }) => sameId(ID, id)))

async function remove(task: Task, id: string): Promise<void> {
  // The steps are entries of their own, so they go in the same change as their protocol; left
  // behind, they would belong to nothing. An id that is not found changes nothing.
  const before = findDataEntry(task, id)
  if (before) await changeEntries(task, [before, ...stepsOf(task.DataEntries, before)].map((entry) => ({ before: entry })))
}

registerUdderKind<StoredOwnProtocol>('prevent', {
  title: 'SetupProtocols',
  kind: {
    row: udderDataTypes.Protocol,
    code: 'PRO',
    details: ({ Name, DataID }) => `${Name} · ${res.Steps}: ${stepsOf(taskModel.value?.DataEntries ?? [], { ID: DataID }).length}`,
  },
  libraries: 'Udder',
  async page(id) {
    const locked = !!id && isUsed(taskModel.value!, id)
    const { default: OwnProtocol } = await import('./OwnProtocol.vue')
    return { default: () => h(OwnProtocol, { id, menu: '#Udder', locked }) }
  },
  records: { remove, isLocked: (task, item) => !!item && isUsed(task, item.ID) },
})

followEntries(followProtocols)
// The watch has no immediate run, so a task already set when this module loads is not offered
// anything until taskModel changes. Failures end in RecordError, as nobody awaits the promise.
watch(taskModel, (task) => task && void inTaskTurn(() => offerStoredProtocols(task)).catch(RecordError))
