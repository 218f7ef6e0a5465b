import { reactive } from 'vue'
import { dayjs, localText, minusDays, readDate, type DateText, type Dayjs, type WallTime } from '@/core/dates'
import { toast } from '@/core/dialogs'
import { RecordError, tryAddBreadcrumb } from '@/core/errors'
import { newGuid } from '@/core/ids'
import { derived, dropNames, load, Model } from '@/core/model'
import { session } from '@/core/session'
import { _setRes, res, resCode } from '@/core/texts'
import { pick } from '@/core/values'
import { UserSettings } from '../tables'

export type Theme = 'dark' | 'light'

/** What the settings reach outside themselves; set by whoever has it. */
export const surroundings = {
  applyTheme: (_theme: Theme): void => {},
  /** The user's name, which stands under a signature until they choose a title. */
  fullName: (): string => '',
  /** Takes the words for the last upload of tasks. */
  showLastSync: (_text: string): void => {},
  /** A signature that was drawn here has not reached the practice. */
  isSignaturePendingSync: (): boolean => false,
}

/**
 * What the app remembers for a user besides data: when each exchange last succeeded, how long data stays, language, look.
 * Everything else is registered by whose it is (`registerSettings`), and lies in the same row.
 */
export class SettingsModel extends Model {
  ID = newGuid()
  UserID = session.currentUser
  /** A download's date is the practice's snapshot time: it goes back to ask for what came after. */
  LastSyncDate: DateText | null = null
  LastGetTasksDate: DateText | null = null
  LastGetClientsDate: DateText | null = null
  LastGetAlertsDate: DateText | null = null
  LastSyncAlertDate: DateText | null = null
  LastGetCurrentAnimalsDate: DateText | null = null
  LastSyncTelemetryDate: DateText | null = null
  LastGetLibraryDate: DateText | null = null
  LastGetBillingLibraryDate: DateText | null = null
  LastGetMultiLanguageLibraryDate: DateText | null = null
  LastGetMultiLanguageBillingLibraryDate: DateText | null = null
  LastLoggedIn: DateText | null = null
  /** Incomplete tasks changed after this count as not sent; without it all do. */
  LastUnsyncedDate: DateText | null = null
  LastGetAbsencesDate: DateText | null = null
  LastSyncSettings: DateText | null = null
  LastSyncGroups: DateText | null = null
  LastGetAnimalsDate: DateText | null = null
  LastGetBranchDate: DateText | null = null
  LastUserDetailsDate: DateText | null = null
  /** On the practice's clock. */
  SignatureModifiedServerDate: DateText | null = null
  ProductImportTime: DateText | null = null

  // For how many days things stay on the device.
  BackupExpiration = 30
  AlertExpiration = 365
  LabExpiration = 365
  PreExpiration = 365
  /** After the day for which a task was planned. */
  TasksExpiration = 365
  /** After a completed task reached the practice. */
  TaskExpiration = 365
  /** Before and after today, for tasks without data. */
  EmptyTasksExpiration = 365
  /** Tasks this many days ahead need their client's animals on the device. */
  AnimalTasksExpiration = 3

  DateModified: DateText = localText()
  Position = 0
  MaxLength = 10
  ReleaseNotes = ''
  /** The version that the release notes are about. */
  Version = ''
  VetQuarvelSupportEmail = ''
  Theme: Theme = 'dark'
  Res = resCode
  /** Older backups are deleted. */
  readonly Expiration = derived(() => localText(dayjs().subtract(this.BackupExpiration, 'day')))

  LastGetMedicineCupboardDate: DateText | null = null
  LastSyncMedicineCupboardDate: DateText | null = null
  LastSyncGroupManagementDate: DateText | null = null
  LastGetFeedStoreDate: DateText | null = null
  LastSyncFeedStoreDate: DateText | null = null
  AutoSync = true

  /** The row as it was loaded: features that come later find their settings in it. */
  readonly #stored: StoredSettings

  constructor(stored?: object | null) {
    super()
    this.#stored = { ...stored }
    // A new version brings new libraries: forgotten dates fetch them all.
    const known = Object.entries(stored ?? {}).filter(([name]) => !(session.firstTime && (libraryDates as readonly string[]).includes(name)))
    load(this, Object.fromEntries(known))
  }

  _JSONify(): string {
    const own = { ...this, ...this.#unregistered() }
    const row = plain(own, session.isBrisvo ? [...neverStored, ...farmOnly] : neverStored)
    return JSON.stringify(Object.assign(row, ...registered.map((part) => plain(part.now, part.notStored))))
  }

  /** What isn't loaded yet keeps its settings. */
  #unregistered(): object {
    const known = [this, ...registered.map(({ now }) => now)]
    return Object.fromEntries(Object.entries(this.#stored).filter(([name]) => !known.some((record) => Object.hasOwn(record, name))))
  }

  /** Gives registered settings what the row has of them, and the usual values for the rest. */
  fill({ now, defaults }: Registered): void {
    Object.assign(now, load(defaults(this.#stored), this.#stored))
  }

  async save(): Promise<void> {
    surroundings.showLastSync(readDate(this.LastSyncDate)?.format('llll') ?? res.NotSyncedYet)
    await UserSettings.put([session.currentUser, this._JSONify(), localText()])
  }

  /** Notes when an exchange last succeeded, once everything that it brought is stored. */
  async stamp(kind: SyncDate, date: DateText = localText()): Promise<void> {
    this[kind] = kind === 'LastGetTasksDate' ? toMinute(date) : date
    if (kind === 'LastSyncDate') this.LastSyncAlertDate = date
    await this.save()
  }

  /** Forgets exchanges, so that the next ones bring everything. */
  async clear(...kinds: SyncDate[]): Promise<void> {
    forgotten++
    for (const kind of kinds) this[kind] = null
    await this.save()
  }

  clearLibrary(): Promise<void> {
    return this.clear(...libraryDates)
  }

  clearMuliLanguageLibrary(): Promise<void> {
    return this.clear(...multiLanguageDates)
  }

  /** The user asks for a fresh start of all exchanges. A signature that still waits to be sent keeps its date, or it would never go. */
  async resetSyncDates(): Promise<void> {
    const signature: SyncDate[] = surroundings.isSignaturePendingSync() ? [] : ['SignatureModifiedServerDate']
    await this.clear(...exchangeDates, 'LastGetCurrentAnimalsDate', 'LastLoggedIn', 'LastUserDetailsDate', ...signature)
    toast.success(res.LastSyncDateReset)
  }

  // ---- how long data stay

  async resetAdvanced(): Promise<void> {
    Object.assign(this, pick(new SettingsModel(), expiries))
    await this.save()
  }

  // ---- language and look

  /** Changes the texts on screen. When there are none to be had it throws, and everything stays as it was. */
  async setRes(code: string): Promise<void> {
    if (code.toLowerCase() !== resCode) await _setRes(code)
    this.Res = resCode
    tryAddBreadcrumb('Language', resCode)
  }

  async setTheme(theme: Theme): Promise<void> {
    this.Theme = theme
    surroundings.applyTheme(theme)
    await this.save()
  }

  async toggleAutoSync(): Promise<void> {
    this.AutoSync = !this.AutoSync
    await this.save()
  }

  // ---- what the practice tells

  async updateReleaseNotes(version: string, notes: string): Promise<void> {
    if (version !== this.Version) session.firstTime = true
    this.Version = version
    this.ReleaseNotes = notes
    await this.save()
  }

  async UpdateVetQuarvelSupportEmail(address: string | null | undefined): Promise<void> {
    if (!address) return
    this.VetQuarvelSupportEmail = address
    await this.save()
  }
}

export type SyncDate = Extract<keyof SettingsModel, `Last${string}` | 'SignatureModifiedServerDate'>

const multiLanguageDates = ['LastGetMultiLanguageLibraryDate', 'LastGetMultiLanguageBillingLibraryDate'] as const satisfies SyncDate[]
const libraryDates = ['LastGetLibraryDate', 'LastGetBillingLibraryDate', ...multiLanguageDates] as const satisfies SyncDate[]
const farmDates = [
  'LastGetMedicineCupboardDate',
  'LastSyncMedicineCupboardDate',
  'LastSyncGroupManagementDate',
  'LastGetFeedStoreDate',
  'LastSyncFeedStoreDate',
] as const satisfies SyncDate[]
const exchangeDates = [
  'LastSyncDate',
  'LastGetTasksDate',
  'LastGetClientsDate',
  'LastGetAlertsDate',
  'LastSyncAlertDate',
  ...libraryDates,
  'LastUnsyncedDate',
  'LastGetAbsencesDate',
  'LastSyncSettings',
  'LastSyncGroups',
  ...farmDates,
] as const satisfies SyncDate[]

const expiries = [
  'MaxLength',
  'BackupExpiration',
  'AlertExpiration',
  'LabExpiration',
  'PreExpiration',
  'TaskExpiration',
  'TasksExpiration',
  'EmptyTasksExpiration',
  'AnimalTasksExpiration',
] as const satisfies (keyof SettingsModel)[]

export type Expiry = (typeof expiries)[number]

const farmOnly: readonly string[] = [...farmDates, 'AutoSync']

/** Left out of the stored row at every depth. */
const neverStored = ['Backups', 'Position', 'CurrentBackup', 'MaxLength', 'dirtyFlag']

/** The date cut to its minute, in the form that it has. */
const toMinute = (date: DateText): DateText => date.replace(/:\d\d\.\d+/, (rest) => rest.replace(/\d/g, '0'))

/** Grows whenever exchanges are forgotten: what was under way then doesn't count as the fresh start. */
export let forgotten = 0

/** The user's settings. Set when a user is loaded, before any screen needs them. */
export let settings: SettingsModel

export function useSettings(model: SettingsModel): SettingsModel {
  settings = model
  registered.forEach((part) => model.fill(part))
  return model
}

/** By the device's clock, and by the practice's when it was last heard of. Either may be wrong. */
const clocks = (): Dayjs[] => [dayjs(), readDate(settings?.LastGetTasksDate) ?? []].flat().sort((one, other) => one.diff(other))

/** When something was put by that nobody else has. By a clock that is behind, it would be old at once. */
export const putBy = (): Dayjs => clocks().at(-1)!

/** The day before which it has expired; null before the practice has said the time. A clock that is ahead would cost what never comes again. */
export const expiredBy = (): WallTime | null => (settings.LastGetTasksDate ? minusDays(localText(clocks()[0]), settings.BackupExpiration) : null)

/** The settings of a row, registered or not. */
export type StoredSettings = Partial<Record<SyncDate | 'Res', string | null>> & { readonly [name: string]: unknown }

interface Registered {
  now: object
  defaults(stored: StoredSettings): object
  notStored: readonly string[]
}

const registered: Registered[] = []

/**
 * Settings that belong to one feature. They lie in the user's row beside everybody else's, so no two may share a name.
 * `now` stays the same object and always holds the present user's. `defaults` also gets the row, for what an older version
 * stored in another way. `notStored` names what is left out of the row, at every depth.
 */
export function registerSettings<Own extends object>(
  defaults: (stored: StoredSettings) => Own,
  notStored: readonly string[] = [],
): { now: Own; change(fields: Partial<Own>): Promise<void> } {
  const now = reactive(defaults({})) as Own
  const part = { now, defaults, notStored }
  registered.push(part)
  settings?.fill(part)
  return {
    now,
    async change(fields) {
      Object.assign(now, fields)
      await settings.save()
    },
  }
}

const plain = (record: object, dropped: readonly string[]): object => JSON.parse(JSON.stringify(record, dropNames(dropped))) as object

/** Loads the user's settings, and brings language and look on screen. `language`: chosen on the log-in form. Gives the time of the log-in before this one. */
export async function _getSettings(language?: string | null): Promise<DateText | null> {
  const row = await UserSettings.find([session.currentUser])
  const stored = row && (JSON.parse(row.Data) as { Res?: string })
  const changed = !!stored && !!language && language !== stored.Res
  const model = useSettings(new SettingsModel(changed ? { ...stored, Res: language } : stored))
  if (stored) {
    surroundings.applyTheme(model.Theme)
    await model.setRes(model.Res).catch(RecordError)
  }
  if (changed) await model.clearLibrary()
  const before = model.LastLoggedIn
  await model.stamp('LastLoggedIn')
  return before
}

/** The last exchange with the practice, of whatever kind. */
export function lastExchange(): Dayjs | null {
  const dates = Object.entries(settings).filter(([name]) => /^Last(Get|Sync)/.test(name)).map(([, date]) => readDate(date as DateText | null)?.valueOf() ?? 0)
  const last = Math.max(...dates)
  return last ? dayjs(last) : null
}
