import { dayjs, localText, readDate, type Dayjs } from '@/core/dates'
import { tryAddBreadcrumb } from '@/core/errors'
import { session } from '@/core/session'
import { userType } from '@/data/contract/login'
import { registerLoader } from '@/data/exchange'
import { editRecord } from '@/data/fields'
import { ownsAnything } from '@/data/owned'
import { read, write } from '@/data/store'
import { Tasks } from '@/data/tables'
import { settings } from '@/data/user/settings'
import { refreshOpenTask } from './exchange'
import { completesItself } from './state'
import { tasksWereStored } from './store'
import { viewModel } from '../user/TaskManager'

const table = Tasks

/** Those of yesterday and before, with the next log-in. By the practice's clock, where nothing was recorded: a wrong one here would complete what is still planned. */
async function completePastEvents(): Promise<void> {
  await completeEvents(dayjs().subtract(1, 'day'), ownsAnything(table))
  const now = readDate(settings.LastGetTasksDate)
  if (now) await completeEvents(now.subtract(1, 'day'))
}

/** Those of today and before that hold records, when the farmer sends. What comes later that day begins a new one. */
export const completeRecordedEvents = (): Promise<void> => completeEvents(dayjs().add(1, 'day').startOf('day'), ownsAnything(table))

async function completeEvents(before: Dayjs, condition = 'TRUE'): Promise<void> {
  // A vet may have come to the farm edition by mistake.
  if (!completesItself() || viewModel.UserType !== userType.Farmer) return
  const events = await read<{ ID: string }>(
    `SELECT ID FROM Tasks WHERE TaskManagerID = ? AND Complete = 'false' AND coalesce(SyncDate, '') = '' AND Scheduled < ? AND ${condition}`,
    [session.currentUser, localText(before)],
  )
  if (!events.length) return
  const fields = { Complete: true, DateTimeComplete: localText() }
  await write(events.map(({ ID }) => editRecord(table, ID, fields, Object.keys(fields), { Complete: true })))
  for (const { ID } of events) tryAddBreadcrumb('Auto Complete Task', ID)
  await tasksWereStored()
  await refreshOpenTask()
}

registerLoader(completePastEvents)
