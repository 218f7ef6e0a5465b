import { localText, readDate, type WallTime } from '@/core/dates'
import { RecordError, tryAddBreadcrumb } from '@/core/errors'
import { newGuid, upper } from '@/core/ids'
import { derived, dropNames, Model } from '@/core/model'
import { session } from '@/core/session'
import { resCode, type TextKey } from '@/core/texts'
import { validateEmail } from '@/core/values'
import type { FarmEventRecord } from '@/data/contract/tasks'
import { download, registerOutgoing } from '@/data/exchange'
import { drain, removeSent, rowsOfAll, waitingRows } from '@/data/outbox'
import { post } from '@/data/server'
import type { Statement } from '@/data/store'
import { FarmEvents, type Row } from '@/data/tables'
import type { Client } from '../clients/Client'
import { _getClient, clientsDownload } from '../clients/store'
import { permissionByHand } from '../tasks/exchange'
import { aYearAfter, estimatedEnd, referenceDate } from '../tasks/state'
import { ofClient, Task } from '../tasks/Task'
import { repeatProblems, type RepeatField } from '../tasks/validity'
import { envelope } from '../user/envelope'

const anHourAfter = (start: WallTime): WallTime => localText(readDate(start)?.add(1, 'hour'))

/** What a vet puts into a client's calendar. It lies on the device until the practice has it. */
export class FarmEvent_Model extends Model implements FarmEventRecord {
  ID = newGuid()
  DateModified: WallTime = localText()
  Name = ''
  Description = ''
  Type = 1
  Start: WallTime = localText()
  Finish: WallTime = anHourAfter(this.Start)
  ClientID = ''
  ClientName = ''
  ClientPhone = ''
  ClientEmail = ''
  HoldingID = ''
  HoldingName = ''
  Repeat = false
  RecurrenceType = ''
  RecurrenceIncrement = '3'
  Expiration: WallTime = aYearAfter(this.Start)
  Alert = false
  AlertType = ''
  AlertIncrement = 30
  AlertClient = false
  SMSMethod = true
  EmailMethod = false
  /** Who gets a task of it, too. */
  TaskUserID = session.currentUser
  FutureTask = false
  readonly HasDate = derived(() => !!this.Start && !!this.Finish)
  readonly DateValid = derived(() => !this.HasDate || this.Start < this.Finish)

  /** The client's contacts are those on the device: whoever corrects them here corrects the client. */
  setClient(client: Client | null): void {
    const { ClientID, ClientName, HoldingID, HoldingName } = ofClient(client)
    Object.assign(this, { ClientID: upper(ClientID), ClientName, HoldingID, HoldingName, ClientPhone: client?.Phone ?? '', ClientEmail: client?.Email ?? '' })
  }

  /** An event that took an hour goes on taking one, and none ends before it has begun. What came again for a year still does. */
  setStart(start: WallTime): void {
    const tookAnHour = this.Finish === anHourAfter(this.Start)
    if (this.Expiration === aYearAfter(this.Start)) this.Expiration = aYearAfter(start)
    this.Start = start
    if (tookAnHour || !this.DateValid) this.Finish = anHourAfter(start)
  }

  setFinish(finish: WallTime): void {
    this.Finish = finish
    if (!this.DateValid) this.Finish = anHourAfter(this.Start)
  }

  /** The contacts that the client is alerted by: those alone have to be right. */
  alertsBy(method: 'SMSMethod' | 'EmailMethod'): boolean {
    return this.Alert && this.AlertClient && this[method]
  }

  _JSONify(): string {
    return JSON.stringify(this, dropNames(['TaskUserID', 'FutureTask']))
  }
}

type EventProblems = Partial<Record<'ClientID' | 'Name' | 'TaskUserID' | 'ClientPhone' | 'ClientEmail' | RepeatField, TextKey>>

/** What has to be corrected before an event can be saved. */
export const ValidityCheck = (event: FarmEvent_Model): EventProblems => ({
  ...(!event.ClientID && { ClientID: 'ClientIsRequired' }),
  ...(!event.Name.trim() && { Name: 'NameIsRequired' }),
  ...(!event.TaskUserID && { TaskUserID: 'VetIsRequired' }),
  ...(event.alertsBy('SMSMethod') && !event.ClientPhone.trim() && { ClientPhone: 'PhoneNumberIsRequired' }),
  ...(event.alertsBy('EmailMethod') && !validateEmail(event.ClientEmail.trim())
    && { ClientEmail: event.ClientEmail.trim() ? 'PleaseEnterAValidEmail' : 'EmailIsRequired' }),
  ...repeatProblems(event),
})

/** A new visit as its client's farmer sees it. */
export function eventOfTask(task: Task): FarmEvent_Model {
  const event = new FarmEvent_Model()
  event.setClient(task.Client)
  event.setStart(referenceDate(task))
  event.setFinish(estimatedEnd(task) ?? event.Finish)
  return Object.assign(event, { Name: task.Title, Description: task.Notes, HoldingID: task.HoldingID, HoldingName: task.HoldingName })
}

// ---------------------------------------------------------------- to the practice

/** Stores an event, in one transaction with what belongs to it. `farmEventStored` tells of it afterwards. */
export const storingFarmEvent = (event: FarmEvent_Model): Statement =>
  FarmEvents.insertion([session.currentUser, upper(event.ID), event._JSONify(), event.DateModified])

/** The client has the event among their own, and the practice gets it as soon as the connection allows. */
export function farmEventStored({ ClientID }: FarmEvent_Model): void {
  void _getClient(ClientID).catch(RecordError)
  void drain(farmEventQueue)
}

export const farmEventQueue = registerOutgoing<Row<typeof FarmEvents.columns>>({
  operation: 'AutoSyncFarmEvent',
  permission: 'SyncFarmEvents',
  permissionByHand,
  text: 'SyncingFarmEvents',
  ...waitingRows(FarmEvents),
  async send([row]) {
    tryAddBreadcrumb('SyncAllCompleted (FarmEvents)', row!.Data)
    const taskList = envelope({ UserID: session.currentUser, FarmEvents: [JSON.parse(row!.Data) as FarmEventRecord] })
    await post('SyncAllCompleted', { taskList, userID: session.currentUser, culture: resCode })
  },
  accepted: (rows) => removeSent(FarmEvents, rows),
  name: ({ Data }) => (JSON.parse(Data) as FarmEventRecord).Name,
  everybodys: () => rowsOfAll(FarmEvents),
  // The client's own events come from there now.
  finished: async () => void (await download(clientsDownload)),
})
