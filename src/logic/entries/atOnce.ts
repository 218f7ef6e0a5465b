import { computed, shallowRef } from 'vue'
import { BrisvoErrorHandler } from '@/core/errors'
import { guardEdits } from '@/core/leaving'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries, entriesOf, findDataEntry, type EntryChange } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'

/**
 * Entries that are stored while the user goes on. The screen goes by a tap at once; what is tapped during a save goes together with
 * the next one. What can't be saved stays on the screen, holds it open and is tried again with the next tap.
 */
export function useEntriesAtOnce(task: Task, type: number, row?: number | null) {
  /** The newest state of what isn't on disk yet. */
  const waiting = shallowRef<ReadonlyMap<string, DataEntry>>(new Map())
  /** Deleted here: what is noted late doesn't bring them back. */
  const removed = shallowRef<ReadonlySet<string>>(new Set())
  let saving: Promise<void> | null = null

  const entries = computed((before?: readonly DataEntry[]) => {
    const stored = entriesOf(task, type, row)
    const known = new Set(stored.map(({ ID }) => ID))
    const all = [...stored.map((entry) => waiting.value.get(entry.ID) ?? entry), ...[...waiting.value.values()].filter(({ ID }) => !known.has(ID))]
    const now = all.filter(({ ID }) => !removed.value.has(ID))
    // That an entry has reached the disk changes nothing on the screen.
    return before?.length === now.length && now.every((entry, place) => entry === before[place]) ? before : now
  })

  const drop = (isDropped: (entry: DataEntry) => boolean): void => void (waiting.value = new Map([...waiting.value].filter(([, entry]) => !isDropped(entry))))

  guardEdits({
    isChanged: () => waiting.value.size > 0,
    cancel: () => drop(() => true),
    settle: () => save(),
  })

  const changeFor = (after: DataEntry): EntryChange => ({ before: findDataEntry(task, after.ID), after })

  async function write(): Promise<void> {
    try {
      while (waiting.value.size) {
        const written = new Set(waiting.value.values())
        await changeEntries(task, [...written].map(changeFor))
        drop((entry) => written.has(entry))
      }
    } catch (failure) {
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
    waiting,
    save,

    /** New entries, or the newer state of some. They are stored all or none. */
    put(...newest: readonly DataEntry[]): void {
      const kept = newest.filter(({ ID }) => !removed.value.has(ID))
      waiting.value = new Map([...waiting.value, ...kept.map((entry) => [entry.ID, entry] as const)])
      void save()
    },

    /** Stores them before the user goes on. What fails is told to whoever saves, and doesn't wait. */
    async store(...newest: readonly DataEntry[]): Promise<void> {
      await save()
      await changeEntries(task, newest.map(changeFor))
      drop(({ ID }) => newest.some((entry) => entry.ID === ID))
    },

    async remove({ ID }: DataEntry): Promise<void> {
      removed.value = new Set(removed.value).add(ID)
      try {
        await save()
        drop((entry) => entry.ID === ID)
        const before = findDataEntry(task, ID)
        if (before) await changeEntries(task, [{ before }])
      } catch (failure) {
        removed.value = new Set([...removed.value].filter((one) => one !== ID))
        throw failure
      }
    },
  }
}
