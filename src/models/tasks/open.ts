import { entryState, updateCurrentDateTime } from '@/core/entryState'
import { RecordError, tryAddBreadcrumb } from '@/core/errors'
import { emptyGuid } from '@/core/ids'
import { GetAnimalsForClientsQueue } from '../clients/animalExchange'
import { loadLookup } from '../clients/animalStore'
import { currentClient } from '../clients/current'
import { getClientData } from '../clients/herdData'
import { taskModel } from './current'
import { entriesWaiting, waitingElsewhere } from './elsewhere'
import { _getTaskModel } from './store'
import type { Task } from './Task'

/** The open task, if it is this one: what shows it must not get a second record. Otherwise from the device, or null. */
export async function findTask(id: string | number): Promise<Task | null> {
  return taskModel.value?.isAnyIDMatch({ ID: id, Brisvo: String(id) }) ? taskModel.value : _getTaskModel(id)
}

/** Opens a task: its menu, forms and reports are about it from now on. Gives null when the device doesn't have it. */
export async function openTask(id: string | number): Promise<Task | null> {
  const task = await findTask(id)
  if (task && task !== taskModel.value) setCurrentCalendarTask(task)
  // Another visit may have been deleted since.
  else if (task) void loadWaiting(task).catch(RecordError)
  return task
}

/** Makes a task that was read completely the open one. Nobody waits for the practice: the herd is read from the device, news of it come later. */
export function setCurrentCalendarTask(task: Task): void {
  taskModel.value = task
  updateCurrentDateTime(null)
  tryAddBreadcrumb('CurrentCalendarTask', task.getID())
  turnToHerd(task)
}

/** Forms choose from the animals of the task's client from now on. */
export function turnToHerd(task: Task): void {
  currentClient.value = task.Client
  waitingElsewhere.value = []
  Object.assign(entryState, { currentAnimalUID: emptyGuid(), currentAnimalID: null, currentGroup: null })
  if (task.ClientID) void loadHerd(task).catch(RecordError)
}

async function loadHerd(task: Task): Promise<void> {
  const { ClientID, HoldingIDs } = task
  await Promise.all([loadLookup(ClientID, HoldingIDs), loadWaiting(task)])
  await Promise.all([GetAnimalsForClientsQueue.add(ClientID), getClientData(ClientID)])
}

async function loadWaiting(task: Task): Promise<void> {
  const entries = await entriesWaiting(task.ClientID, task.getID())
  if (taskModel.value?.getID() === task.getID()) waitingElsewhere.value = entries
}

/** No task is open any more. */
export function closeTask(): void {
  taskModel.value = null
}
