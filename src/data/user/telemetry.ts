import { localText } from '@/core/dates'
import { outlets } from '@/core/errors'
import { newGuid, upper } from '@/core/ids'
import { appVersion, session } from '@/core/session'
import { layout } from '@/core/screen'
import { platform } from '@/platform'
import { read, type Batch } from '../store'
import { Breadcrumbs } from '../tables'

/** What the user did, step by step: it tells support what happened before a failure. */
export class TelemetryModel {
  /** With a batch it is written together with what it tells of. */
  addBreadcrumb(name: string, params = '', batch?: Batch): void {
    const ID = newGuid()
    const Date = localText()
    const row = [session.currentUser, upper(ID), JSON.stringify({ ID, Name: name, Params: params, Date }), Date] as const
    if (batch) return Breadcrumbs.put(row, batch)
    // A crumb that can't be stored must not be recorded as a failure: that would add a crumb.
    Breadcrumbs.put(row).catch((failure: unknown) => console.debug('Breadcrumb lost:', name, failure))
  }

  /** `keep` is the choice on the log-in form; none for an automatic log-in. */
  login(keep: boolean | null): void {
    this.addBreadcrumb('Version', appVersion())
    this.addBreadcrumb('Login', keep === null ? 'Auto Login' : `Logged In (keep me logged in: ${keep}) `)
    const { width, height } = platform.screen
    this.addBreadcrumb('Resolution', `W: ${width}, H: ${height}, ZoomRatio: ${layout.zoom}`)
  }

  logout(): void {
    this.addBreadcrumb('Logout')
  }

  exitBrisvo(): void {
    this.addBreadcrumb('Exit')
  }

  /** How much the user has on the device: what is slow or missing often follows from that. */
  async getStats(): Promise<void> {
    const [counts] = await read(
      `SELECT (SELECT COUNT(*) FROM Tasks WHERE UPPER(TaskManagerID) = ?1) AS Tasks, (SELECT COUNT(*) FROM DataEntries) AS DataEntries,
        (SELECT COUNT(*) FROM Clients) AS Clients, (SELECT COUNT(*) FROM Alerts WHERE UPPER(TaskManagerID) = ?1) AS Alerts`,
      [session.currentUser],
    )
    this.addBreadcrumb('Stats', JSON.stringify(counts))
  }
}

/** Null until a user is loaded. */
export let telemetry: TelemetryModel | null = null

export function startTelemetry(): TelemetryModel {
  const started = (telemetry = new TelemetryModel())
  outlets.breadcrumb = (name, params) => started.addBreadcrumb(name, params)
  return started
}
