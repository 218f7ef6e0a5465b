import { computed, shallowRef } from 'vue'
import type { WallTime } from '@/core/dates'
import { askToDelete } from '@/core/dialogs'
import { CurrentDateNotTaskDateWarning, entryState, recordingDate, setCurrentDateTime, updateCurrentDateTime } from '@/core/entryState'
import { sameId } from '@/core/ids'
import { appRouting } from '@/core/routing'
import { bookEntry, casesIn, newBookCase, type BookCase } from '@/models/caseBook/case'
import { taskModel } from '@/models/tasks/current'
import { DataEntryFormTypes } from '@/static/forms'
import { deletionQuestion } from '../cases/caseDeletion'
import { useEntriesAtOnce } from '../entries/atOnce'
import { openedFrom } from '../entries/forms'

/** The case book of the open visit, one case at a time. Whatever changes is stored at once; a new case, once there is something in it. */
export function useCaseBook(id: string | null) {
  const task = taskModel.value!
  const { entries, put, save, remove: removeEntry } = useEntriesAtOnce(task, DataEntryFormTypes.ExDxTxPx)
  const cases = computed(() => casesIn(entries.value))
  const fresh = shallowRef<BookCase | null>(null)
  const chosen = shallowRef(id ?? cases.value.at(-1)?.ID)
  const one = computed(() => fresh.value ?? cases.value.find(({ ID }) => sameId(ID, chosen.value)) ?? null)

  function open(other: string | undefined): void {
    fresh.value = null
    chosen.value = other
  }

  function begin(): void {
    setCurrentDateTime()
    fresh.value = newBookCase(cases.value.map(({ Name }) => Name))
  }
  if (!one.value) begin()

  /**
   * Resolves once it is on disk, or waits there with a message.
   * `about`: a text that was typed for one case may be told when another one is open already.
   */
  async function change(edit: (now: BookCase) => BookCase, about = one.value!): Promise<void> {
    const stored = cases.value.find(({ ID }) => ID === about.ID)
    const before = stored ?? about
    const now = edit(before)
    if (now === before) return
    if (!stored) CurrentDateNotTaskDateWarning.checkAndDisplay()
    put(bookEntry(stored ? now : { ...now, EventDate: recordingDate(false) }))
    if (one.value?.ID === now.ID) open(now.ID)
    await save()
  }

  const leave = (): Promise<void> => appRouting.run(id ? openedFrom() : '#EnterData')

  return {
    cases,
    one,
    open,
    begin,
    change,
    day: computed({
      get: () => (fresh.value ? entryState.currentDateTime : one.value!.EventDate),
      set(day: WallTime | null) {
        if (fresh.value) updateCurrentDateTime(day)
        else if (day) void change((now) => ({ ...now, EventDate: day }))
      },
    }),

    async remove(): Promise<void> {
      const entry = entries.value.find(({ ID }) => ID === one.value!.ID)
      if (entry) {
        if (!(await askToDelete(deletionQuestion(one.value!)))) return
        await removeEntry(entry)
      }
      open(cases.value.at(-1)?.ID)
      if (!one.value) await leave()
    },

    done: (): Promise<void> => appRouting.run(id ? openedFrom() : `#TaskManager/${task.getID()}`),
    cancel: leave,
  }
}
