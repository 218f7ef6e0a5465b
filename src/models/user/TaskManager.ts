import { dayjs, localText, utcText, type WallTime } from '@/core/dates'
import type { Error as ErrorRecord } from '@/core/errors'
import { newGuid, upper } from '@/core/ids'
import { derived, dropNames, load, Model } from '@/core/model'
import { appVersion, session } from '@/core/session'
import { pick, type Named } from '@/core/values'
import type { AlertRecord } from '@/data/contract/alerts'
import { userType, type UserDetails } from '@/data/contract/login'
import type { AbsenceRecord, FarmEventRecord, TaskRecord } from '@/data/contract/tasks'
import type { Batch } from '@/data/store'
import { TaskManagers } from '@/data/tables'
import type { ReceivedPayload } from '@/data/user/login'
import { platform } from '@/platform'
import { alertDuration } from '@/static/alerts'

/** What the app knows about the user and their practice, with the counts that the menus show. Also the envelope in which records travel. */
export class TaskManager extends Model {
  ID = newGuid()
  /** Of the app that saved the row last. */
  Version = ''
  OfficeEmails = ''
  BranchID = ''
  SubAccountRequired = false
  MapUnchargedTreatments = false
  PracticeID = ''
  UserID = ''
  Username = ''
  FullName = ''
  OfficialVetID = ''
  Device = ''
  UserType: number = userType.Vet
  /** E-mails that wait to be sent. */
  Emails = 0
  DateModified: WallTime = localText()
  PrescriptionPrefix = ''
  /** The last prescription number that was given out. */
  PrescriptionRev: number | null = null
  Tasks: TaskRecord[] = []
  Errors: ErrorRecord[] = []
  /** Tasks deleted on the device, which the practice doesn't know yet. */
  DeletedTasks: (number | string)[] = []
  /** The copies of these that the device had sent or received, by their IDs: it deletes what it knows, and nothing else. */
  DeletedCopies: Record<string, string[]> = {}
  Alerts: AlertRecord[] = []
  FarmEvents: FarmEventRecord[] = []
  Absences: AbsenceRecord[] = []
  Territories: Named[] = []
  FavouriteLocation = ''
  FavouriteLocationID = ''
  InStockSaved = false
  UnexpiredStockSaved = false
  SameProductAsBranch = false
  TaskCat = 0
  TaskOrder: 'Asc' | 'Desc' = 'Desc'
  /** What the task list is searched for, while the app runs. */
  TaskKeywords = ''
  TaskView: 'month' | 'listWeek' | 'listDay' = 'month'
  AlertType = 'ALL'
  AlertDuration: number = alertDuration.Last30
  /** Clients of the practice. */
  Clients = 0
  Animals = ''
  LastSync = 'Not Synced Yet'
  LastSaved: WallTime = localText()
  TamselAnimals = 0
  TamselGroups = 0
  /** The log-in before this one. */
  LastLoggedIn: string = localText()
  _Tasks = 0
  _UncompletedTasks = 0
  _CompletedTasks = 0
  CalendarStart: string | null = null
  CalendarEnd: string | null = null
  /** All alerts, and the incomplete ones of each kind. */
  _Alerts = { Alerts: 0, Labs: 0, AlertAlerts: 0, Opps: 0, Pres: 0, Treatments: 0, Documents: 0 }
  MenuType = 'Menu'
  SubMenuType = 'Menu'
  Hash = ''
  Res = ''
  /** False only for the user's own, which screens are bound to. */
  IsBot = true
  /** The practice expects one of farmers, and gets what is in it by itself. */
  readonly MedicineCupboard = session.isBrisvo ? undefined : { ID: newGuid(), Medicines: [], Purchases: [], DisposedMedicines: [], DeletedMedicines: [] }
  readonly UncompletedTasks = derived(() => this._UncompletedTasks)
  readonly UncompletedAlerts = derived(() => this.Alerts.filter((alert) => !alert.IsComplete).length)
  DataEntryMenuItems: object[] = []
  readonly AlertStart = derived(() => utcText(alertWindow(this.AlertDuration)[0]))
  readonly AlertEnd = derived(() => utcText(alertWindow(this.AlertDuration)[1]))
  SolutionVersion = 1

  /** Who the user is, as the practice says. */
  identify(payload: ReceivedPayload): void {
    const { BranchID, PracticeID, UserID, Username, FullName, UserType } = payload
    Object.assign(this, { BranchID, PracticeID, UserID, Username, FullName, UserType })
    if (session.isBrisvo) this.OfficialVetID = payload.OfficialVetID
    // What the user has typed since stays.
    this.OfficeEmails ||= payload.OfficeEmails ?? ''
    this.Device = JSON.stringify(platform.device)
    this.takeDetails(payload)
    this.share()
  }

  /** Everything that belongs to the practice or branch goes by these. */
  share(): void {
    session.currentPractice = upper(this.PracticeID)
    session.currentBranch = upper(this.BranchID)
  }

  /** Numbers that were given out here since count on. */
  takeDetails({ PrescriptionPrefix, PrescriptionRev, SubAccountRequired, MapUnchargedTreatments, SameProductAsBranch, Territories }: UserDetails): void {
    Object.assign(this, { PrescriptionPrefix, SubAccountRequired, MapUnchargedTreatments, SameProductAsBranch, Territories })
    this.PrescriptionRev = Math.max(this.PrescriptionRev ?? 0, PrescriptionRev)
  }

  /** Gives out the next number. If nothing is stored in the end, it is left out: no two documents may have the same. */
  generatePrescriptionNo(batch: Batch): string {
    this.PrescriptionRev = (this.PrescriptionRev ?? 0) + 1
    this.save(batch)
    return `${this.PrescriptionPrefix}-${this.PrescriptionRev}`
  }

  /** A number that was freed on another device may be given out there again: each has a thousand of its own. */
  isOwnPrescriptionNo(number: string): boolean {
    const thousandOf = (rev: number): number => Math.floor(rev / 1000)
    return number.startsWith(`${this.PrescriptionPrefix}-`)
      && thousandOf(Number(number.slice(this.PrescriptionPrefix.length + 1))) === thousandOf(this.PrescriptionRev ?? 0)
  }

  _JSONify(): string {
    return JSON.stringify(pick(this, storedFields), dropNames(['TempReport', 'DT']))
  }

  /** What goes to the practice. */
  JSONify(): string {
    return JSON.stringify(pick(this, sentFields), dropNames(['Stack']))
  }

  save(): Promise<void>
  save(batch: Batch): void
  save(batch?: Batch): Promise<void> | void {
    this.DateModified = localText()
    const row = [session.currentUser, this._JSONify(), this.DateModified] as const
    return batch ? TaskManagers.put(row, batch) : TaskManagers.put(row)
  }
}

/** The user's own. It stays the same object from the first screen on, and is filled when a user is loaded. */
export const viewModel = new TaskManager()

/** Fills the user's own from its stored row. Gives the version that saved the row, or null for a new user. */
export async function loadTaskManager(): Promise<string | null> {
  const row = await TaskManagers.find([session.currentUser])
  const stored = row && (JSON.parse(row.Data) as Partial<TaskManager>)
  // Nothing of the user before stays.
  Object.assign(viewModel, pick(new TaskManager(), loadedFields), { UserType: defaultType(), IsBot: false })
  load(viewModel, stored && pick(stored, loadedFields))
  viewModel.share()
  const savedBy = stored ? viewModel.Version : null
  viewModel.Version = appVersion()
  return savedBy
}

export const defaultType = (): number => (session.isBrisvo ? userType.Vet : userType.Farmer)

const ownFields = [
  'ID',
  'Version',
  'OfficeEmails',
  'BranchID',
  'SubAccountRequired',
  'MapUnchargedTreatments',
  'PracticeID',
  'UserID',
  'Username',
  'FullName',
  'OfficialVetID',
  'Device',
  'UserType',
  'Emails',
  'DateModified',
  'PrescriptionPrefix',
  'PrescriptionRev',
  'DeletedTasks',
  'DeletedCopies',
  'Territories',
  'FavouriteLocation',
  'FavouriteLocationID',
  'InStockSaved',
  'UnexpiredStockSaved',
  'SameProductAsBranch',
  'TaskCat',
  'TaskOrder',
  'TaskView',
] as const satisfies (keyof TaskManager)[]

const loadedFields = [...ownFields, 'LastSync', 'LastSaved'] as const

const storedFields = [
  ...ownFields,
  'AlertDuration',
  'LastSync',
  'LastSaved',
  'LastLoggedIn',
  '_Tasks',
  '_UncompletedTasks',
  '_CompletedTasks',
  'CalendarStart',
  'CalendarEnd',
  '_Alerts',
  'MenuType',
  'SubMenuType',
  'Hash',
  'Res',
  'IsBot',
  'DataEntryMenuItems',
  'AlertStart',
  'AlertEnd',
  'SolutionVersion',
] as const satisfies (keyof TaskManager)[]

const sentFields = [
  'ID',
  'Version',
  'OfficeEmails',
  'BranchID',
  'SubAccountRequired',
  'MapUnchargedTreatments',
  'PracticeID',
  'UserID',
  'Username',
  'FullName',
  'OfficialVetID',
  'Device',
  'UserType',
  'Emails',
  'DateModified',
  'PrescriptionPrefix',
  'PrescriptionRev',
  'Tasks',
  'Errors',
  'DeletedTasks',
  'Alerts',
  'FarmEvents',
  'Territories',
  'FavouriteLocation',
  'FavouriteLocationID',
  'InStockSaved',
  'UnexpiredStockSaved',
  'SameProductAsBranch',
  'TaskOrder',
  'TaskView',
  'AlertType',
  'AlertDuration',
  'Animals',
  'TamselAnimals',
  'TamselGroups',
  'LastLoggedIn',
  '_Tasks',
  '_UncompletedTasks',
  '_CompletedTasks',
  'CalendarStart',
  'CalendarEnd',
  '_Alerts',
  'MenuType',
  'SubMenuType',
  'Hash',
  'Res',
  'IsBot',
  'MedicineCupboard',
  'UncompletedTasks',
  'UncompletedAlerts',
  'DataEntryMenuItems',
  'AlertStart',
  'AlertEnd',
  'SolutionVersion',
] as const satisfies (keyof TaskManager)[]

/** First and last moment of the days that the alert inbox shows. Worked out anew for each reading: the app may lie open over midnight. */
export function alertWindow(duration: number): [dayjs.Dayjs, dayjs.Dayjs] {
  const [start, end] = [dayjs().startOf('day'), dayjs().endOf('day')]
  switch (duration) {
    case alertDuration.Today:
      return [start, end]
    case alertDuration.Yesterday:
      return [start.subtract(1, 'day'), end.subtract(1, 'day')]
    case alertDuration.Last7:
      return [start.subtract(7, 'day'), end]
    case alertDuration.ThisMonth:
      return [start.startOf('month'), end.endOf('month')]
    case alertDuration.LastMonth:
      return [start.subtract(1, 'month').startOf('month'), end.subtract(1, 'month').endOf('month')]
    case alertDuration.Last12Months:
      return [start.subtract(12, 'month'), end]
    default:
      return [start.subtract(30, 'day'), end]
  }
}
