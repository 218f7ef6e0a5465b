import { toRaw, watch } from 'vue'
import { sameDay, type WallTime } from '@/core/dates'
import { choose, tell } from '@/core/dialogs'
import { BrisvoErrorHandler } from '@/core/errors'
import { sameId } from '@/core/ids'
import { format, res } from '@/core/texts'
import { pick } from '@/core/values'
import { moveOwned } from '@/data/owned'
import { write } from '@/data/store'
import { GlobalInfo, Tasks } from '@/data/tables'
import { hostMark, type CorrectedHost } from '@/data/taskRow'
import { DataEntryFormTypes } from '@/static/forms'
import { _getClient } from '../clients/store'
import { taskModel } from './current'
import type { DataEntry } from './DataEntry'
import { inTaskTurn } from './entries'
import { anotherHerdVisit } from './herdVisit'
import { turnToHerd } from './open'
import { _getTaskModel, addTask, saveTask } from './store'
import { Task } from './Task'

const fields = ['ClientID', 'ClientName', 'ClientAddress', 'HoldingID', 'HoldingName', 'HoldingIDs', 'Client'] as const satisfies (keyof Task)[]

/** Whose animals a visit is about. */
export type Host = Pick<Task, (typeof fields)[number]>
export const hostOf = (task: Task): Host => pick(task, fields)

/** They name their animals by themselves. */
const withAnimals: readonly number[] = [DataEntryFormTypes.SyndromicSurveillance, DataEntryFormTypes.ExDxTxPx, DataEntryFormTypes.LabSamples]
const isOfHerd = ({ Known, DataEntryType }: DataEntry): boolean => Known || withAnimals.includes(DataEntryType)

/** The practice has corrected whose visit the open one is: forms choose from the right herd at once, and the user says where the former one's records belong. */
export async function followClient(task: Task, former: Host): Promise<void> {
  turnToHerd(task)
  const news = format(res.ThisVisitIsNowForFORMATO0FORMATCNotFORMATO1FORMATC, task.ClientName, former.ClientName)
  // What was being entered is stored first.
  await inTaskTurn(async () => {})
  const question = format(res.WhereDoTheRecordsOfFORMATO0FORMATCBelong, former.ClientName)
  if (!task.DataEntries.some(isOfHerd)) await tell(news, res.OK)
  else if ((await choose(`${news} ${question}`, [res.InThisVisit, res.InAVisitOfTheirOwn])) === 1) await separate(task, former)
  await write([GlobalInfo.deletion(['ID'], [hostMark + task.getID()])], '')
}

/** The practice may have corrected it while the visit was closed, or the app may have ended before anybody answered. */
async function askOnceOpen(task: Task): Promise<void> {
  const mark = await GlobalInfo.find([hostMark + task.getID()])
  if (!mark) return
  const { before, planned: day } = JSON.parse(String(mark.Value)) as CorrectedHost
  notePlanned(task, day)
  if (!sameId(before.ClientID, task.ClientID))
    await followClient(task, hostOf(Object.assign(new Task({ ...before }), { Client: await _getClient(before.ClientID) })))
}
watch(taskModel, (task) => void (task?.isStored && askOnceOpen(task).catch(BrisvoErrorHandler)))

/** For when the practice has planned visits that keep the day on which something was recorded. */
const planned = new WeakMap<Task, WallTime>()

export function notePlanned(task: Task, day: WallTime | null): void {
  if (day && !sameDay(day, task.ScheduledStartDate)) planned.set(toRaw(task), day)
}

/** Gives all that was recorded so far to a visit of its own, with its day. The one that is left is as it was planned, and nobody has been there. */
async function separate(task: Task, former: Host): Promise<void> {
  const { Title, ScheduledStartDate, ActualStartDate, ActualFinishDate } = task
  const own = Object.assign(new Task(), { Title, ScheduledStartDate, ActualStartDate, ActualFinishDate, ...former })
  await addTask(own)
  await inTaskTurn(async () => {
    await write(moveOwned(Tasks, task.getID(), own.getID()), '')
    const left = await _getTaskModel(task.getID())
    if (left)
      Object.assign(task, {
        DataEntries: left.DataEntries,
        otherRecords: left.otherRecords,
        Note: left.Note,
        HerdVisit: anotherHerdVisit({ ...task.HerdVisit, CustomGroups: [] }),
      })
  })
  await saveTask(task, { ScheduledStartDate: planned.get(toRaw(task)) ?? ScheduledStartDate, ActualStartDate: '', ActualFinishDate: '' })
}
