import { computed, shallowRef } from 'vue'
import { BrisvoErrorHandler } from '@/core/errors'
import { guardEdits } from '@/core/leaving'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries, entriesOf, findDataEntry } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'

/**
 * Entries for forms that store every tap. The screen goes by a tap at once; what is tapped during a save goes together with
 * the next one. What can't be saved stays on the screen, holds it open and is tried again with the next tap.
 */
export function useEntriesAtOnce(task: Task, type: number) {
  /** The newest state of what isn't on disk yet. */
  const waiting = shallowRef<ReadonlyMap<string, DataEntry>>(new Map())
  const hasFailed = shallowRef(false)
  let saving: Promise<void> | null = null

  const entries = computed(() => {
    const stored = entriesOf(task, type)
    const known = new Set(stored.map(({ ID }) => ID))
    return [...stored.map((entry) => waiting.value.get(entry.ID) ?? entry), ...[...waiting.value.values()].filter(({ ID }) => !known.has(ID))]
  })

  const drop = (isDropped: (entry: DataEntry) => boolean): void => void (waiting.value = new Map([...waiting.value].filter(([, entry]) => !isDropped(entry))))

  guardEdits({
    isChanged: () => hasFailed.value,
    cancel() {
      hasFailed.value = false
      drop(() => true)
    },
  })

  async function write(): Promise<void> {
    hasFailed.value = false
    try {
      while (waiting.value.size) {
        const written = new Set(waiting.value.values())
        await changeEntries(task, [...written].map((after) => ({ before: findDataEntry(task, after.ID), after })))
        drop((entry) => written.has(entry))
      }
    } catch (failure) {
      hasFailed.value = true
      BrisvoErrorHandler(failure)
    } finally {
      saving = null
    }
  }

  /** Resolves once nothing is on its way to the disk any more. */
  const save = async (): Promise<void> => void (waiting.value.size && (await (saving ??= write())))

  return {
    /** Oldest first. */
    entries,
    save,

    /** A new entry, or the newer state of one. */
    put(entry: DataEntry): void {
      waiting.value = new Map(waiting.value).set(entry.ID, entry)
      void save()
    },

    async remove({ ID }: DataEntry): Promise<void> {
      await save()
      drop((entry) => entry.ID === ID)
      const before = findDataEntry(task, ID)
      if (before) await changeEntries(task, [{ before }])
    },
  }
}
