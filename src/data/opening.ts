import { tell, toast } from '@/core/dialogs'
import { feedback, RecordError, tryAddBreadcrumb } from '@/core/errors'
import { restartAt } from '@/core/routing'
import { session } from '@/core/session'
import { format, getDefaultLanguageCode, libraryCulture, res } from '@/core/texts'
import { pause } from '@/core/values'
import { platform } from '@/platform'
import { exchangeAll } from './exchange'
import { getBaseUrl, myBase } from './server'
import { call, repair, StoreFailure, storeState, work } from './store'
import { settings as userSettings } from './user/settings'
import type { Edition, OpenSettings } from './worker/messages'

export interface Servers {
  /** The server of this build. */
  base: string
  /** The live one, to which a database from before this was written down belongs. */
  live: string
}

export type Opened =
  | 'ready'
  /** The database belongs to another server: nobody may be logged in. */
  | 'other-environment'
  /** The app starts anew by itself. */
  | 'restarting'
  /** It can't be opened; `storeState` says why. */
  | 'failed'

/** Milliseconds for a message before the page goes. */
export const toBeRead = 2000
/** Left for the next start when the user has already said that the app goes on in this window. */
const goOn = 'go on here'
let chosen: (() => void) | null = null

/**
 * Opens the edition's database, repairs it if it has to, and brings it up to date. While `storeState.phase` isn't
 * "open", the page StoreState tells the user what goes on and what to do.
 */
export async function openStore(edition: Edition, servers: Servers = { base: myBase(), live: getBaseUrl('live') }): Promise<Opened> {
  const settings: OpenSettings = {
    edition,
    ...servers,
    culture: libraryCulture(getDefaultLanguageCode(platform.language)),
    takeOver: !!sessionStorage.getItem(goOn),
  }
  sessionStorage.removeItem(goOn)
  repair.start = (report) => void recover(settings, report)
  storeState.phase = 'opening'
  for (;;) {
    try {
      const base = await call('open', settings)
      storeState.phase = 'open'
      tryAddBreadcrumb('DB Check', 'OK')
      if (base !== servers.base) return 'other-environment'
      checkWhenAway()
      void work('rewriteRows').catch((failure: unknown) => feedback(failure, 'Rewriting rows failed'))
      return 'ready'
    } catch (failure) {
      const { kind, message } = failure as StoreFailure
      if (kind === 'damaged') return recover(settings, message)
      if (kind !== 'elsewhere' && kind !== 'silent') return fail({ kind, message }, 'openDatabase call failed')
      storeState.phase = kind
      await new Promise<void>((resolve) => (chosen = resolve))
      settings.takeOver = true
      storeState.phase = 'opening'
    }
  }
}

/** The thorough check runs once, when the user looks at something else. Damage starts a repair. */
function checkWhenAway(): void {
  const done = platform.on('pause', () => {
    done()
    work('checkTables').then(repair.lost, () => {})
  })
}

/** Without their dates, the downloads bring everything that there is. What shows before the settings are loaded is missing in their row. */
repair.fetch = (dates) => {
  if (dates.length && session.currentUser && userSettings) void userSettings.clear(...dates).then(exchangeAll).catch(RecordError)
}

/** What the practice has comes again. The rest only the user can bring back. */
repair.lost = (lost) => {
  if (!lost) return
  repair.fetch(lost.dates)
  if (lost.records.length) void tell(format(res.DamagedAndNoLongerReadableFORMATO0FORMATCCheckAndEnterAgain, lost.records.join('; ')), res.OK)
}

/** The user wants the app in this window. The other one shows that it was continued here. */
export function continueHere(): void {
  if (storeState.phase !== 'taken') return chosen?.()
  // What this page remembers is older than the database.
  sessionStorage.setItem(goOn, 'yes')
  platform.reload()
}

function fail(failure: { kind: StoreFailure['kind']; message: string }, comment: string): 'failed' {
  feedback(failure.message, comment)
  storeState.failure = failure
  storeState.phase = 'failed'
  return 'failed'
}

async function recover(settings: OpenSettings, report: string): Promise<Opened> {
  if (storeState.phase === 'recovering') return 'restarting'
  feedback(report, 'PRAGMA integrity_check not ok')
  storeState.phase = 'recovering'
  storeState.percent = 0
  toast.warning(res.DatabaseCorruptTryingToRecover)
  try {
    await call('recover', settings)
  } catch (failure) {
    const { kind, message } = failure as StoreFailure
    toast.error(`${res.DatabaseWasNotAbleToBeRestoredTheFollowingErrorOccurred} ${message}`)
    return fail({ kind: kind === 'full' ? kind : 'damaged', message }, 'Recovery failed')
  }
  toast.success(res.SuccessfullyImportedDataPleaseBePatient)
  tryAddBreadcrumb('DB Check', 'Recovered')
  await pause(toBeRead)
  restartAt('#Home')
  return 'restarting'
}

/** Why what is recorded might be lost, and with it what the user can do; null when it is safe. */
export type StorageWarning = 'not installed' | 'refused' | null

/** Asks the browser to keep the data for good. To be called, and its answer shown, before anything is recorded. */
export async function storageWarning(): Promise<StorageWarning> {
  // Safari deletes a page's data after seven days without a visit, whatever it has promised.
  if (platform.device.platform === 'iOS' && !platform.storage.installed()) return 'not installed'
  return (await platform.storage.keep().catch(() => false)) ? null : 'refused'
}
