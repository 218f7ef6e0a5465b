import { dayjs, isLater, localText, sameDay } from '@/core/dates'
import { toast } from '@/core/dialogs'
import { sameId } from '@/core/ids'
import { appRouting } from '@/core/routing'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { tasksBetween } from '@/data/tasks'
import type { Client } from '@/models/clients/Client'
import { taskModel } from '@/models/tasks/current'
import { openTask, setCurrentCalendarTask } from '@/models/tasks/open'
import { _DataEntryCount, referenceDate, takesRecords, visitDate } from '@/models/tasks/state'
import { Task } from '@/models/tasks/Task'
import { isBillingOffered } from '../billing/billing'
import { attachHoldings } from './dialogs'
import { openSubMenu } from './menu'
import { presentTask } from './overview'
import { isLately } from './visitDay'

let opening: Promise<void> | null = null

/**
 * Opens what can be recorded for a client: on the open task or today's, else on a new one, for which a client with
 * several holdings is asked first. Two taps in a row make one task.
 */
export const navigateToEnterData = (
  client: Client | null,
  asksForHoldings = true,
): Promise<void> => (opening ??= enterData(client, asksForHoldings).finally(() => (opening = null)))

async function enterData(client: Client | null, asksForHoldings: boolean): Promise<void> {
  if (!client) return toast.warning(res.ThisClientIsNoLongerOnThisDevice)
  if (await continueTask(client)) return openSubMenu('Enter Data')
  if (asksForHoldings && client.Holdings.length > 1) attachHoldings.value = client
  else await createDataEntry(client)
}

async function continueTask(client: Client): Promise<boolean> {
  const open = taskModel.value
  if (open && sameId(open.ClientID, client.ID) && takesRecords(open) && isMeant(open)) return true
  const today = await findTodaysTask(client)
  return !!today && !!(await openTask(today))
}

/**
 * Whether new records go on the open task. One that was only looked at keeps its own day. A vet also writes up there what was done earlier;
 * farmers do that from the event itself.
 */
function isMeant(task: Task): boolean {
  const isBegun = !task.isStored || !!task.ActualStartDate || _DataEntryCount(task) > 0
  const day = isBegun ? visitDate(task) : referenceDate(task)
  if (isLately(day)) return true
  return session.isBrisvo && (isBegun || (!task.Unscheduled && !isLater(day, localText())))
}

/** The user's task of a client to which new records belong: the present one, else another one of today. Without an appointment, it has to be due today. */
async function findTodaysTask(client: Client): Promise<string | undefined> {
  const now = dayjs()
  const around = await tasksBetween(localText(now.startOf('day').subtract(1, 'day')), localText(now.startOf('day').add(1, 'day')))
  const tasks = around.filter((task) => sameId(task.ClientID, client.ID) && takesRecords(task))
  const ofToday = tasks.filter((task) => sameDay(referenceDate(task), localText(now)))
  return (presentTask(tasks, now) ?? ofToday.find(({ Complete }) => !Complete) ?? ofToday[0])?.key
}

export async function createDataEntry(client: Client): Promise<void> {
  await beginVisit(client)
  openSubMenu('Enter Data')
}

/** A visit for one purpose alone. Two taps in a row make one. */
const createVisit = (
  client: Client,
  title: string,
  hash: string,
): Promise<void> => (opening ??= beginVisit(client, title).then(() => appRouting.run(hash)).finally(() => (opening = null)))

/** For what a client takes along without anybody having been there. */
export const createDeliveryNote = (client: Client): Promise<void> =>
  createVisit(client, res.DeliveryNote, isBillingOffered() ? '#BillingMenu' : '#DeliveryNote')

/** For samples that somebody has brought. */
export const createLabCase = (client: Client): Promise<void> => createVisit(client, res.LabSubmission, '#LabCase')

/** What a farmer samples goes on today's event, or on a new one. */
export async function openLabTests(client: Client | null): Promise<void> {
  if (!client) return toast.warning(res.ThisClientIsNoLongerOnThisDevice)
  if (await continueTask(client)) await appRouting.run('#LabCase')
  else await createVisit(client, res.LabTests, '#LabCase')
}

/** A visit that begins now, to the client's selected holdings. It is stored with its first record: who only looks leaves none behind. */
async function beginVisit(client: Client, title?: string): Promise<void> {
  const holdings = client.Holdings.filter(({ IsSelected }) => IsSelected)
  const task = new Task()
  if (title) task.Title = title
  task.setClient(client)
  task.ActualStartDate = task.ScheduledStartDate
  task.HoldingIDs = holdings.map(({ ID }) => ID)
  if (holdings.length && holdings.length < client.Holdings.length) task.ClientName += ` - ${holdings.map(({ Name }) => Name).join(', ')}`
  task.isStored = false
  setCurrentCalendarTask(task)
}
