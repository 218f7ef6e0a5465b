import { shallowRef } from 'vue'
import { localText } from '@/core/dates'
import { toast } from '@/core/dialogs'
import { useEditing, type Problems } from '@/core/editing'
import { subscribeChanged } from '@/core/model'
import { res } from '@/core/texts'
import { lengthOf } from '@/data/farmEvents'
import { Batch, write } from '@/data/store'
import type { Client } from '@/models/clients/Client'
import { changeClient } from '@/models/clients/store'
import { FarmEvent_Model, farmEventStored, storingFarmEvent, ValidityCheck } from '@/models/farm/event'
import { addTask } from '@/models/tasks/store'
import type { Task } from '@/models/tasks/Task'
import { newTask } from './planning'

/** The form over an event that a vet puts into a client's calendar, maybe from the `visit` that is open. */
export function useFarmEvent(given: Client | null, visit: Task | null) {
  const client = shallowRef(given)
  const { record, problems, isValid, isChanged, cancel } = useEditing(begin, problemsIn)
  const event = record.value
  /** The client's contacts, as the form has them from the device. */
  let known = contactsOf(event)

  function begin(): FarmEvent_Model {
    const blank = new FarmEvent_Model()
    blank.setClient(given)
    return Object.assign(blank, visit && { HoldingID: visit.HoldingID, HoldingName: visit.HoldingName })
  }

  function setClient(now: Client | null): void {
    client.value = now
    event.setClient(now)
    known = contactsOf(event)
  }

  // Whoever wants an alert, or repeats, gets the usual ones with that tap.
  subscribeChanged(() => event.Alert, (Alert) => Object.assign(event, { AlertClient: Alert, AlertType: event.AlertType || '1' }))
  subscribeChanged(() => event.Repeat, () => (event.RecurrenceType ||= '1'))

  /** What was typed over the client's contacts corrects them. */
  const corrections = (): Partial<Pick<Client, 'Phone' | 'Email'>> => ({
    ...(event.alertsBy('SMSMethod') && event.ClientPhone !== known.ClientPhone && { Phone: event.ClientPhone }),
    ...(event.alertsBy('EmailMethod') && event.ClientEmail !== known.ClientEmail && { Email: event.ClientEmail }),
  })

  /** False when something has to be corrected first. */
  async function save(): Promise<boolean> {
    if (!isValid()) return false
    Object.assign(event, { DateModified: localText(), ClientPhone: event.ClientPhone.trim(), ClientEmail: event.ClientEmail.trim() })
    const batch = new Batch()
    batch.add(storingFarmEvent(event))
    const finish = await changeClient(client.value!, corrections(), batch)
    if (event.FutureTask) await addTask(taskOf(event, client.value!), batch.take())
    else await write(batch.take())
    finish()
    farmEventStored(event)
    toast.success(res.EventSuccessfullyAdded)
    return true
  }

  return { client, event, problems, draft: { isChanged, cancel }, setClient, save }
}

const contactsOf = ({ ClientPhone, ClientEmail }: FarmEvent_Model) => ({ ClientPhone, ClientEmail })

const problemsIn = (event: FarmEvent_Model): Problems => Object.fromEntries(Object.entries(ValidityCheck(event)).map(([field, text]) => [field, res[text]]))

/** The visit on which somebody of the practice comes for it. */
function taskOf(event: FarmEvent_Model, client: Client): Task {
  const { HoldingID, HoldingName, Name: Title, Description: Notes, Finish: OverdueDateTime, TaskUserID: UserID } = event
  const task = newTask({ mode: 'add', start: event.Start, client, given: { Title, HoldingIDs: HoldingID ? [HoldingID] : [] } })
  return Object.assign(task, { HoldingID, HoldingName, Notes, OverdueDateTime, UserID, ...lengthOf(event) })
}
