import { computed, shallowRef } from 'vue'
import { readDate, type WallTime } from '@/core/dates'
import { toast } from '@/core/dialogs'
import { useProblems } from '@/core/editing'
import { sameId, upper } from '@/core/ids'
import { Draft } from '@/core/model'
import { session } from '@/core/session'
import { format, res } from '@/core/texts'
import type { Named } from '@/core/values'
import { practiceVets } from '@/data/libraries/vets'
import type { Client } from '@/models/clients/Client'
import { eventOfTask, farmEventStored, storingFarmEvent } from '@/models/farm/event'
import { aYearAfter, isOpenForChanges, referenceDate } from '@/models/tasks/state'
import { addTask, saveTask } from '@/models/tasks/store'
import { ofClient, Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { plannedFields, ValidityCheck } from '@/models/tasks/validity'
import { followAccount } from '../notes/account'
import type { NewTask, TaskDialog } from './dialogs'

/** The form over a task that is planned or changed. The task has the old values until the new ones are saved. */
export function usePlanning(dialog: TaskDialog) {
  const isNew = dialog.mode === 'add'
  const task = isNew ? newTask(dialog) : dialog.task
  const draft = new Draft(task, plannedFields)
  const { pending } = draft
  const client = shallowRef(task.Client)

  /** Those of the client, and the one that a known task is charged to. */
  const subAccounts = computed<readonly Named[]>(() => {
    const offered = client.value?.AnimalReferences ?? []
    const own = isNew ? null : task.SubAccount
    return own && !offered.some(({ ID }) => sameId(ID, own.ID)) ? [...offered, own] : offered
  })

  const { problems, isValid } = useProblems(() => ValidityCheck(pending, isNew, subAccounts.value))

  /** A new task is about this client from now on, or about none. */
  function setClient(now: Client | null): void {
    client.value = now
    Object.assign(pending, ofClient(now), { SubAccount: onlySubAccount(now) })
  }

  /** A new event that comes again for a year does so from whichever day it begins on. */
  function setStart(start: WallTime): void {
    if (isNew && start && pending.Expiration === aYearAfter(pending.ScheduledStartDate)) pending.Expiration = aYearAfter(start)
    pending.ScheduledStartDate = start
  }

  /** Its day stays the same, whether the task is due then or planned for it. */
  function setUnscheduled(on: boolean): void {
    pending.Unscheduled = on
    if (on) pending.OverdueDateTime = pending.ScheduledStartDate || pending.OverdueDateTime
    else setStart(pending.OverdueDateTime || pending.ScheduledStartDate)
  }

  /** False when something has to be corrected first. */
  async function save(): Promise<boolean> {
    if (!isValid()) return false
    const changes = draft.changes()
    if (isNew) {
      Object.assign(task, changes, { Client: client.value })
      const event = task.FarmEvent && eventOfTask(task)
      await addTask(task, event ? [storingFarmEvent(event)] : [])
      if (event) farmEventStored(event)
      tellPlanned(task)
    } else if (draft.isChanged()) {
      if (!isOpenForChanges(task)) throw new Error(res.ThePracticeAlreadyHasThisTask)
      const { SubAccount } = task
      await saveTask(task, changes)
      if ('SubAccount' in changes) await followAccount(task, SubAccount)
    }
    return true
  }

  return { isNew, draft, pending, client, subAccounts, problems, setClient, setStart, setUnscheduled, save }
}

export function newTask({ start, client, given }: NewTask): Task {
  const task = new Task()
  if (start) Object.assign(task, { ScheduledStartDate: start, Expiration: aYearAfter(start) })
  if (client) {
    task.setClient(client)
    task.SubAccount = onlySubAccount(client)
  }
  return Object.assign(task, given)
}

/** Where visits have to be charged to one, a client's only sub-account needs no choice. */
const onlySubAccount = (client: Client | null): Named | null =>
  (viewModel.SubAccountRequired && client?.AnimalReferences.length === 1 && client.AnimalReferences[0]) || null

/** The dialog may have been opened far from the calendar, and a colleague's visit shows in theirs alone. */
function tellPlanned(task: Task): void {
  const colleague = sameId(task.UserID, session.currentUser) ? null : practiceVets.value.find(({ UserID }) => sameId(UserID, task.UserID))?.FullName
  toast.success(format(res.PlannedFORMATO0FORMATC, [colleague, readDate(referenceDate(task))?.format('DD/MM/YYYY HH:mm')].filter(Boolean).join(', ')))
}

/** To whom a visit can be given: the practice's vets, and who plans it. */
export const assignableUsers = computed(() => {
  const vets = practiceVets.value.map(({ UserID, FullName }) => ({ ID: upper(UserID), Name: FullName }))
  return vets.some(({ ID }) => ID === session.currentUser) ? vets : [{ ID: session.currentUser, Name: viewModel.FullName }, ...vets]
})
