/*
 * Records counts of cows shed by shed in an editing session and turns them into one entry of the
 * open visit, new or corrected. The sheds live in the session's record, while the names typed for
 * the client are kept apart and change at once, whatever becomes of the record. `current` points
 * at a shed inside the record's list, so cancelling and deleting have to set it anew. Finishing
 * runs the completeness check first, then stores the entry, starts the session over and navigates
 * last.
 */
import { computed, ref, shallowRef, triggerRef } from 'vue'
import type { WallTime } from '@/core/dates'
import { ask, askToDelete, toast } from '@/core/dialogs'
import { hasProblems, useEditing } from '@/core/editing'
import { CurrentDateNotTaskDateWarning, entryState, recordingDate, setCurrentDateTime, updateCurrentDateTime } from '@/core/entryState'
import { BrisvoErrorHandler, RecordError } from '@/core/errors'
import { guardEdits } from '@/core/leaving'
import { appRouting } from '@/core/routing'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { _getClientSheds, ClientSheds } from '@/models/clients/ClientSheds'
import { StandingIndex, StandingIndexShed } from '@/models/entries/standingIndex'
import { taskModel } from '@/models/tasks/current'
import { dataEntry } from '@/models/tasks/DataEntry'
import { changeEntries, findDataEntry } from '@/models/tasks/entries'
import { DataEntryFormTypes } from '@/static/forms'
import { openedFrom } from './forms'

/** The shed names that the user has typed for this client, on earlier visits too. */
function useShedNames(client: string, loaded: () => void) {
  const sheds = shallowRef(new ClientSheds({ UserID: session.currentUser, ClientID: client }))
  // `loaded` runs after a failure too, so a client whose names couldn't be read is still asked for
  // a first one.
  void _getClientSheds(session.currentUser, client).then((known) => void (sheds.value = known)).catch(RecordError).finally(loaded)
  return {
    names: computed(() => [...sheds.value.ShedNames]),
    /** They show at once, and are stored whether or not the record is. */
    change(edit: (known: ClientSheds) => Promise<void>): void {
      void edit(sheds.value).catch(BrisvoErrorHandler)
      // A shallow ref doesn't notice a change inside its object, so this is what recomputes
      // `names`. Storing isn't awaited: an edit shows here only if it changes the list before its
      // first await.
      triggerRef(sheds)
    },
  }
}

/** Counts of the cows in one or several sheds, on their way into an entry of the open visit. */
export function useStandingIndex(id: string | null) {
  const task = taskModel.value!
  const before = id ? findDataEntry(task, id) : undefined
  if (!before) setCurrentDateTime()
  // The payload is parsed anew for each record made, so editing works on a copy and leaves the
  // stored entry alone.
  const { record, attempts, problems, isChanged, isValid, startOver } = useEditing(
    () => new StandingIndex(before && (JSON.parse(before.Payload) as object)),
    (one) => one.problems(),
  )
  const current = shallowRef<StandingIndexShed | null>(record.value.Sheds[0] ?? null)
  /** The dialog for a shed's name: a new one's, or the current one's. */
  const naming = ref<'new' | 'current' | null>(null)

  // Waits for the names, since until they arrive the list is empty for every client.
  const known = useShedNames(task.ClientID, () => {
    if (!record.value.Sheds.length && !known.names.value.length) naming.value = 'new'
  })
  // With C, A and B known and a shed B in the record, this offers A and C.
  const offered = computed(() => known.names.value.filter((name) => !record.value.Sheds.some((shed) => shed.Name === name)).toSorted())

  guardEdits({
    isChanged,
    cancel() {
      startOver()
      current.value = record.value.Sheds[0] ?? null
    },
  })

  /** What keeps a shed from having this name. */
  const nameProblem = (name: string): string => (!name ? res.Required : record.value.hasShed(name) ? res.CannotCreate2ShedsWithTheSameName : '')

  function addShed(name: string): void {
    record.value.Sheds.push(new StandingIndexShed({ Name: name }))
    // Read back from the list, so that `current` is the object which the list gives out:
    // `isComplete` and `deleteShed` compare by identity.
    current.value = record.value.Sheds.at(-1)!
    known.change((names) => names.addShedName(name))
  }

  /** False when something has to be put right first; that then shows. */
  function isComplete(): boolean {
    if (isValid()) return true
    if (problems.value.Sheds) toast.again('warning', problems.value.Sheds)
    const wrong = record.value.Sheds.filter((shed) => hasProblems(shed.problems()))
    // Somebody already looking at a wrong shed stays there. With B and C wrong, A on screen gives
    // way to B, but C remains.
    if (wrong.length && !wrong.includes(current.value!)) current.value = wrong[0]!
    return false
  }

  async function save(hash: string): Promise<void> {
    if (!before) {
      record.value.EventDate = recordingDate(false)
      CurrentDateNotTaskDateWarning.checkAndDisplay()
    }
    const after = dataEntry(DataEntryFormTypes.StandingIndex, { UID: '', ID: '', toPayload: () => JSON.stringify(record.value) }, before?.ID)
    await changeEntries(task, [{ before, after }])
    // What was saved becomes the new beginning before the page changes, so the guard has no
    // changes left to ask about.
    startOver(record.value)
    await appRouting.run(hash)
  }

  return {
    record,
    current,
    naming,
    attempts,
    problems,
    offered,
    nameProblem,
    isCorrection: !!before,
    day: computed({
      get: () => (before ? record.value.EventDate : entryState.currentDateTime),
      // A correction keeps its day when null comes in. A new record's day is shared through
      // `entryState`, and enters the record only in `save`.
      set: (day: WallTime | null) => (before ? day && (record.value.EventDate = day) : updateCurrentDateTime(day)),
    }),

    addShed,
    // The filtered list is complete before the first shed is added, so it doesn't matter that
    // `offered` shrinks meanwhile.
    addAll: (): void => offered.value.filter((name) => !nameProblem(name)).forEach(addShed),
    forget: (name: string): void => known.change((names) => names.deleteShedName(name)),

    rename(name: string): void {
      const shed = current.value!
      const was = shed.Name
      known.change((names) => names.changeShedName(name, was))
      shed.Name = name
    },

    async deleteShed(): Promise<void> {
      if (!(await askToDelete(`${current.value!.Name}\n${res.AreYouSureYouWantToDeleteThis}`))) return
      // Only the record loses the shed. Its name, if still known, is offered again.
      record.value.Sheds = record.value.Sheds.filter((shed) => shed !== current.value)
      current.value = null
    },

    async done(): Promise<void> {
      if (isComplete() && (await ask(res.AreYouSure, res.OK, res.Cancel))) await save(`#TaskManager/${task.getID()}`)
    },

    async saveCorrection(): Promise<void> {
      if (isComplete()) await save(openedFrom())
    },

    cancel: (): Promise<void> => appRouting.run(before ? openedFrom() : '#EnterData'),
  }
}
