import type { DublinTime } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { libraryCulture, resCode } from '@/core/texts'
import type { LogMeInAnswer } from '../contract/login'
import { practiceTime, type Asked } from '../exchange'
import { postInParts, ServerFailure, type InParts } from '../server'
import { Users, UserSettings } from '../tables'
import type { SettingsModel } from './settings'
import { _logUserIn, refuseUser, saveToken, type User } from './users'

/** What somebody typed and chose to log in. */
export interface Credentials {
  Username: string
  Password: string
  /** Stays logged in. */
  Active: boolean
  /** The language that was chosen with it; null leaves users theirs. */
  Res: string | null
}

/** What each area stores for itself. A large practice's would stop the screen for seconds. */
const large = [
  'Clients',
  'MyAnimals',
  'Tasks',
  'Alerts',
  'Medicines',
  'DisposedMedicines',
  'DeletedMedicines',
  'Purchases',
  'MyMultiLanguageLibrary',
  'MyMultiLanguageBillingLibrary',
] as const

type Answer = InParts<LogMeInAnswer, (typeof large)[number]>
export type ReceivedPayload = Answer['payload']

export interface LoggedIn {
  user: User
  answer: Answer
  asked: Asked
}

/** Milliseconds that the practice has to let in somebody whom the device can let in itself. */
export const untilOffline = 7000

/**
 * Logs in at the practice and keeps user, token and modules. `user` is whom the device knows by that name, `fits` whether
 * the typed password is theirs: only then does the practice send no more than the news.
 */
export async function LogMeIn(typed: Credentials, user: User | null, fits: boolean, signal?: AbortSignal): Promise<LoggedIn> {
  const settings = user && (await storedSettings(user))
  const language = typed.Res ?? settings?.Res ?? resCode
  const stored = fits ? settings : null
  const asked = stored ? datesOf(stored, language) : {}
  try {
    const fields = {
      username: typed.Username.trim(),
      password: typed.Password,
      culture: libraryCulture(language),
      lastSyncDate: practiceTime(stored?.LastSyncDate),
      lastGetTasksDate: asked.LastGetTasksDate,
      lastGetClientsDate: asked.LastGetClientsDate,
      lastGetAlertsDate: asked.LastGetAlertsDate,
      lastGetLibraryDate: asked.LastGetLibraryDate,
      lastGetBillingLibraryDate: asked.LastGetBillingLibraryDate,
      signatureModified: stored?.SignatureModifiedServerDate as DublinTime | null | undefined,
    }
    const answer = await postInParts('LogMeIn', fields, large, { signal })
    const { UserID, FullName, Username } = answer.payload
    // Without it, the practice asks for the password once more at the next start.
    await saveToken(UserID, answer.token).catch(RecordError)
    await _logUserIn([UserID, FullName, Username, typed.Password, typed.Active], answer)
    return { user: (await Users.find([UserID]))!, answer, asked }
  } catch (failure) {
    if (user && failure instanceof ServerFailure && failure.refusesUser) await refuseUser(user.ID, fits)
    throw failure
  }
}

async function storedSettings(user: User): Promise<Partial<SettingsModel> | null> {
  const row = await UserSettings.find([user.ID])
  return row && (JSON.parse(row.Data) as Partial<SettingsModel>)
}

/** Libraries in another language come whole. */
function datesOf(stored: Partial<SettingsModel>, language: string): Asked {
  const sameLanguage = stored.Res === language
  return {
    LastGetTasksDate: practiceTime(stored.LastGetTasksDate),
    LastGetClientsDate: practiceTime(stored.LastGetClientsDate),
    LastGetAlertsDate: practiceTime(stored.LastGetAlertsDate),
    LastGetLibraryDate: sameLanguage ? practiceTime(stored.LastGetLibraryDate) : null,
    LastGetBillingLibraryDate: sameLanguage ? practiceTime(stored.LastGetBillingLibraryDate) : null,
  }
}
