import { dayjs, localText, readDate, tryConvertToServerString, type WallTime } from '@/core/dates'
import { newGuid, sameId, upper } from '@/core/ids'
import { derived, load, Model } from '@/core/model'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { pick, type Named } from '@/core/values'
import type { TaskFields, TaskRecord } from '@/data/contract/tasks'
import { noRecords, type RecordCounts } from '@/data/recorded'
import { taskKey } from '@/data/taskRow'
import type { Client } from '../clients/Client'
import { TamselClient } from '../clients/current'
import type { Note } from '../notes/note'
import type { DataEntry } from './DataEntry'
import { newHerdVisit, type HerdVisit } from './herdVisit'
import { withEntries } from './homes'
import { colourOf, estimatedEnd, IncrementDisplay, type TaskState } from './state'

/** A visit to a client; in the farm edition an event on the farm. The open one also holds what was recorded on it. */
export class Task extends Model implements TaskFields, TaskState {
  UserID = session.currentUser
  ID: number | string = newGuid()
  ClientID = ''
  ClientName = ''
  HoldingID = ''
  HoldingName = ''
  Title: string = res.DataEntry
  ScheduledStartDate: WallTime = localText()
  ActualStartDate: WallTime = ''
  ActualFinishDate: WallTime = ''
  DurationType: number | string = 2
  DurationValue: number | string = 1
  FlexabilityType = ''
  FlexabilityValue = ''
  Complete = false
  IsServerCompletePending = false
  CreatedByUserID = session.currentUser
  CreatedByUserName = ''
  DateModified: WallTime = localText()
  DateCreated: WallTime | null = localText()
  OverdueDateTime: WallTime | null = null
  Unscheduled = false
  ClientAddress = ''
  Notes = ''
  Brisvo = String(this.ID)
  FarmEvent = false
  SubAccount: Named | null = null
  IsReported = false
  PrescriptionSent = false
  Type = 3
  Location = ''
  SyncDate: WallTime | null = null
  DateTimeComplete: WallTime | null = null
  ManagementGroup: unknown = null
  HoldingIDs: string[] = []
  Dirty = false

  /** False for a visit that was begun by somebody who has recorded nothing yet: it leaves no trace if nothing follows. */
  isStored = true

  // A farmer's events can repeat and remind. The practice makes the repeats and sends the reminders.
  Repeat = false
  /** Every how many units: "1" to "25". */
  RecurrenceType = ''
  /** "1" days, "2" weeks, "3" months, "4" years. */
  RecurrenceIncrement = '3'
  Expiration: WallTime = localText(dayjs().add(1, 'year').startOf('day'))
  Alert = false
  /** "1" minutes, "2" hours, "3" days. */
  AlertType = ''
  AlertIncrement = 30

  /** What was recorded, in the order in which it came. */
  DataEntries: readonly DataEntry[] = []
  /** How much lies in the task's tables beside these. */
  otherRecords: RecordCounts = noRecords()
  /** What is recorded on each animal of a herd visit. */
  HerdVisit: HerdVisit = newHerdVisit()
  lastRecorded: WallTime | null = null
  Client: Client | null = null
  /** What was delivered and is to be charged. */
  Note: Note | null = null

  readonly counts = derived((): RecordCounts => withEntries(this.otherRecords, this.DataEntries))
  readonly Colour = derived(() => colourOf(this))

  constructor(stored?: Partial<TaskRecord> | null) {
    super()
    if (!stored) {
      if (TamselClient.value) this.setClient(TamselClient.value)
      return
    }
    load(this, pick(stored, storedFields))
    // What the practice made has no ID of a device.
    this.Brisvo = stored.Brisvo ?? ''
    this.UserID = upper(this.UserID) || session.currentUser
    if (!this.HoldingIDs.length && this.HoldingID) this.HoldingIDs = [this.HoldingID]
    this.IsServerCompletePending &&= this.Complete && !this.SyncDate
  }

  /** Key of its row and of all that belongs to it. */
  getID(): string {
    return taskKey(this)
  }

  isAnyIDMatch(other: Pick<TaskFields, 'ID' | 'Brisvo'>): boolean {
    return sameId(String(this.ID), String(other.ID)) || (!!this.Brisvo && sameId(this.Brisvo, other.Brisvo))
  }

  get herd(): TaskState['herd'] {
    return this.Client && { Animals: this.Client.Animals, LastGetAnimals: this.Client.LastGetAnimals }
  }

  /** Takes over whose animals it is about. */
  setClient(client: Client): void {
    Object.assign(this, ofClient(client), { Client: client })
  }

  /** As it lies in its row. */
  _JSONify(): string {
    return JSON.stringify(this.stored())
  }

  stored(): TaskFields {
    return pick(this, storedFields) as TaskFields
  }

  /** As an open task goes to the practice: without what was recorded, and without its client's passwords. */
  sent(): TaskRecord {
    const { Holdings = [], AnimalReferences = [] } = this.Client?.sent() ?? {}
    return {
      ...this.common(),
      Holdings: Holdings.map((holding) => ({ ...holding, CTS_Password: '', CTS_ConfirmedPassword: '' })),
      AnimalReferences,
      Colour: this.Colour,
      _ActualStartDate: timeOf(this.ActualStartDate),
      _ActualFinishDate: timeOf(this.ActualFinishDate),
      ...unusedWhenOpen,
    }
  }

  /** As a completed one does. The worker adds what was recorded. */
  completed(): TaskRecord {
    const minutes = this.ActualStartDate && this.ActualFinishDate ? dayjs(this.ActualFinishDate).diff(this.ActualStartDate, 'minute') : 0
    const { FlexabilityType, FlexabilityValue } = this
    return {
      ...this.common(),
      FlexabilityType,
      FlexabilityValue,
      EstimatedDuration: estimatedEnd(this),
      Duration: `${minutes}mins`,
      IsValid: [],
      Validity: true,
      ...unusedWhenComplete,
    }
  }

  private common(): TaskRecord {
    return {
      ...(pick(this, ofBoth.filter((field) => !field.startsWith('Flexability'))) as TaskRecord),
      ...(session.isBrisvo ? {} : { ...pick(this, ofFarm), IncrementDisplay: IncrementDisplay(this) }),
      // Left out when there is none.
      SubAccount: this.SubAccount ?? undefined,
      ...Object.fromEntries(dates.map((field) => [`${field}UTC`, tryConvertToServerString(this[field]) ?? ''])),
      Basic: true,
      Micro: false,
      SyndromicCases: [],
      ClientEmail: this.Client?.Email ?? '',
      _NewDeliveryNotes: this.counts._NewDeliveryNotes,
      ...unused,
    }
  }
}

/** What a task repeats of its client, or of none. A client's only holding is the task's. */
export function ofClient(client: Client | null): Pick<Task, 'ClientID' | 'ClientName' | 'ClientAddress' | 'HoldingID' | 'HoldingName'> {
  const only = client?.Holdings.length === 1 ? client.Holdings[0] : null
  return {
    ClientID: client?.ID ?? '',
    ClientName: client?.FullName ?? '',
    ClientAddress: client?.FullAddress ?? '',
    HoldingID: only?.ID ?? '',
    HoldingName: only?.Name ?? '',
  }
}

/** What a task remembers. Everything else is worked out, or lies in tables of its own. */
const ofBoth = [
  'UserID',
  'ID',
  'ClientID',
  'ClientName',
  'HoldingID',
  'HoldingName',
  'Title',
  'ScheduledStartDate',
  'ActualStartDate',
  'ActualFinishDate',
  'DurationType',
  'DurationValue',
  'FlexabilityType',
  'FlexabilityValue',
  'Complete',
  'IsServerCompletePending',
  'CreatedByUserID',
  'CreatedByUserName',
  'DateModified',
  'DateCreated',
  'OverdueDateTime',
  'Unscheduled',
  'ClientAddress',
  'Notes',
  'Brisvo',
  'FarmEvent',
  'SubAccount',
  'IsReported',
  'PrescriptionSent',
  'Type',
  'Location',
  'SyncDate',
  'DateTimeComplete',
  'ManagementGroup',
  'HoldingIDs',
  'Dirty',
] as const satisfies (keyof Task)[]
const ofFarm = ['Repeat', 'RecurrenceType', 'RecurrenceIncrement', 'Expiration', 'Alert', 'AlertType', 'AlertIncrement'] as const satisfies (keyof Task)[]
const storedFields = [...ofBoth, ...ofFarm]

// Fields that the practice knows, and that hold nothing here. Where records belong, the worker puts them.
const unused = { Holding: null, TempReportType: '', TempReportTab: '' }
const unusedWhenOpen = { IsResyncInProgress: false, Summary: null, Groups: 0 }
const unusedWhenComplete = {
  Edit: true,
  AnimalCount: 0,
  isMobility: null,
  Billing: null,
  ExDxTxPx: null,
  VetTech: null,
  Udder: null,
  LabTest: null,
  DeliveryNotes: null,
}

const timeOf = (date: WallTime): string => readDate(date)?.format('HH:mm') ?? ''

/** These also go on the server's clock, under their name with "UTC" behind it. */
const dates = ['DateCreated', 'OverdueDateTime', 'ScheduledStartDate', 'ActualStartDate', 'ActualFinishDate', 'DateTimeComplete'] as const
