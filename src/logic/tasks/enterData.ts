import { toast } from '@/core/dialogs'
import { sameId } from '@/core/ids'
import { appRouting } from '@/core/routing'
import { res } from '@/core/texts'
import type { Client } from '@/models/clients/Client'
import { taskModel } from '@/models/tasks/current'
import { openTask, setCurrentCalendarTask } from '@/models/tasks/open'
import { takesRecords } from '@/models/tasks/state'
import { findTodaysTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { isBillingOffered } from '../billing/billing'
import { attachHoldings } from './dialogs'
import { openSubMenu } from './menu'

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
  if (open && sameId(open.ClientID, client.ID) && takesRecords(open)) return true
  const today = await findTodaysTask(client.ID)
  return !!today && !!(await openTask(today))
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
