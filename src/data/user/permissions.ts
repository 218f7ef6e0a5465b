import { ask, toast } from '@/core/dialogs'
import { tryAddBreadcrumb } from '@/core/errors'
import { localText } from '@/core/dates'
import { load, Model } from '@/core/model'
import { appRouting } from '@/core/routing'
import { isAccessible, session } from '@/core/session'
import { res, type TextKey } from '@/core/texts'
import { platform, type ConnectionType } from '@/platform'
import { solutions } from '@/static/modules'
import { UserPermissions } from '../tables'

export const permissionTypes = { WIFI: 'WIFI', Data: 'DATA', All: 'ALL', None: 'NONE', DontCare: 'DONTCARE' } as const

export type PermissionValue = (typeof permissionTypes)[keyof typeof permissionTypes]

const allowed: Record<PermissionValue, readonly ConnectionType[] | 'any'> = {
  ALL: ['wifi', 'ethernet', 'unknown', 'cellular', '2g', '3g', '4g'],
  WIFI: ['wifi', 'ethernet', 'unknown'],
  DATA: ['cellular', '2g', '3g', '4g', 'unknown'],
  NONE: [],
  DONTCARE: 'any',
}

/** The default of most exchanges: a vet pays for mobile data, a farmer's few records may always go. */
const usual = (): PermissionValue => (session.isBrisvo ? 'WIFI' : 'ALL')

/** Over which connection each kind of exchange with the practice may go. */
export class PermissionsModel extends Model {
  General = usual()
  CodePush = usual()
  Telemetry = usual()
  GetSolutions: PermissionValue = 'ALL'
  SyncFarmEvents = usual()
  GetTasks: PermissionValue = 'ALL'
  SyncTasks = usual()
  Login: PermissionValue = 'ALL'
  SyncAll = usual()
  SyncCompleted = usual()
  GetClients = usual()
  SyncClients = usual()
  GetAnimals = usual()
  SyncAnimals = usual()
  GetLibrary = usual()
  GetBranch = usual()
  GetAlerts = usual()
  SyncAlerts = usual()
  SyncEmails = usual()
  SyncMedicines: PermissionValue = 'ALL'
  SyncBCMS: PermissionValue = 'ALL'
  SyncGroups: PermissionValue = 'ALL'
  SyncFeedStore: PermissionValue = 'ALL'

  constructor(stored?: object | null) {
    super()
    load(this, stored)
  }

  /** Why an exchange may not use the present connection; empty when it may. */
  obstacle(value: PermissionValue): string {
    const types = allowed[value] ?? []
    const connection = platform.connectionType()
    if (types === 'any' || types.includes(connection)) return ''
    if (connection === 'none') return res.NoSignalSavedOnThisDevice
    return value === 'WIFI' ? res.WaitsForWIFI : res.YouHaveSwitchedThisExchangeOff
  }

  /** Whether an exchange may use the present connection. A refusal is told only to who started the exchange by hand. */
  getPermission(operation: string, value: PermissionValue, byHand = false): boolean {
    const obstacle = this.obstacle(value)
    if (obstacle && byHand) {
      const connection = platform.connectionType()
      tryAddBreadcrumb('Permission Denied', `${operation}: Current Connection - ${connection}, Permitted Connection - ${value}`)
      if (connection === 'none') toast.info(obstacle)
      else void offerChange(obstacle)
    }
    return !obstacle
  }

  async save(): Promise<void> {
    const data = JSON.stringify(this)
    tryAddBreadcrumb('Permissions', data)
    await UserPermissions.put([session.currentUser, data, localText()])
  }

  /** One value for everything that the screen offers. */
  setAll(value: PermissionValue): void {
    for (const field of Object.keys(this) as PermissionField[]) if (field !== 'SyncBCMS' && field !== 'SyncGroups') this[field] = value
  }

  /** The lines of the permissions screen, sorted as the language on screen sorts them. */
  Permissions(): { Title: string; Field: PermissionField }[] {
    return lines()
      .map(([Field, key]) => ({ Title: res[key], Field }))
      .sort((one, other) => one.Title.localeCompare(other.Title))
  }
}

/** What keeps records here is the user's own choice, so the way to it lies beside the answer. */
async function offerChange(reason: string): Promise<void> {
  if (await ask(reason, res.Change, res.OK)) await appRouting.run('#Permissions')
}

export type PermissionField = Exclude<
  { [Field in keyof PermissionsModel]: PermissionsModel[Field] extends PermissionValue ? Field : never }[keyof PermissionsModel],
  undefined
>

function lines(): [PermissionField, TextKey][] {
  const vet = session.isBrisvo
  const all: [PermissionField, TextKey, boolean?][] = [
    ['Telemetry', 'UsageDiagnostics'],
    ['GetSolutions', 'Solutions'],
    ['SyncFarmEvents', 'FarmEvents'],
    ['GetTasks', vet ? 'GetTasks' : 'GetEvents'],
    ['SyncTasks', vet ? 'SyncTasks' : 'SyncEvents'],
    ['Login', 'Login'],
    ['SyncAll', 'SyncAll', vet],
    ['SyncCompleted', vet ? 'SyncCompleted' : 'SyncAll'],
    ['GetClients', vet ? 'GetClients' : 'GetDetails'],
    ['SyncClients', vet ? 'SyncClients' : 'SyncDetails'],
    ['GetAnimals', 'GetAnimals', isAccessible(solutions.Animals)],
    ['SyncAnimals', 'SyncAnimals', isAccessible(solutions.Animals)],
    ['GetLibrary', 'GetLibrary'],
    ['GetBranch', 'GetBranch'],
    ['GetAlerts', 'GetAlerts', isAccessible(solutions.Alerts)],
    ['SyncAlerts', 'SyncAlerts', isAccessible(solutions.Alerts)],
    ['SyncEmails', 'SyncEmails'],
    ['SyncMedicines', 'SyncMedicines', isAccessible(solutions.MedicineCupboard)],
    ['SyncFeedStore', 'SyncFeedStore', isAccessible(solutions.FeedStore)],
  ]
  return all.filter(([, , shown = true]) => shown).map(([field, key]) => [field, key])
}

/** The user's permissions; null until a user is loaded, which counts as a refusal of everything. */
export let permissions: PermissionsModel | null = null

export async function _getPermissions(): Promise<void> {
  const row = await UserPermissions.find([session.currentUser])
  permissions = new PermissionsModel(row && JSON.parse(row.Data))
}
