import { localText, utcText, type UtcTime } from '@/core/dates'
import { session } from '@/core/session'
import { libraryCulture } from '@/core/texts'
import type { Download } from '../contract/answers'
import { download, practiceTime, registerIncoming, registerLoader, type Incoming } from '../exchange'
import { postInParts } from '../server'
import { work } from '../store'
import type { ReceivedPayload } from '../user/login'
import { getReportLanguageCodes, updateAvailableReportLanguages } from '../user/reportLanguages'
import { settings, type SyncDate } from '../user/settings'
import { libraries, staticData, type LibraryName } from './list'
import { _getStaticData, always } from './load'
import { staleLibraries } from './lookups'
import { _getVets } from './vets'

/**
 * Stores the practice's libraries, each under its language. Screens keep the lists that they show; the next screen reads
 * the new ones.
 */
export async function updateMyLibrary(source: ArrayBuffer): Promise<void> {
  const { renewed, supportEmail } = await work('storeLibraries', source, { user: session.currentUser, practice: session.currentPractice, now: localText() })
  const names = renewed[libraryCulture()] ?? []
  const isAtOnce = (name: LibraryName): boolean => !!libraries[name].atOnce
  for (const name of names) if (!isAtOnce(name)) staleLibraries.add(name)
  await _getStaticData(names.filter(isAtOnce).map((name) => staticData[name]), true)
  await _getVets()
  await settings.UpdateVetQuarvelSupportEmail(supportEmail)
  // Also when nothing came: the last other language may have been switched off.
  await updateAvailableReportLanguages()
}

interface Received {
  /** As they came. */
  Libraries: ArrayBuffer
}

interface Source {
  operation: string
  action: 'GetLibrary' | 'GetBillingLibrary'
  date: SyncDate
  cultures(): string
  fromLogin?(payload: ReceivedPayload): ArrayBuffer
}

function libraryDownload({ operation, action, date, cultures, fromLogin }: Source): Incoming<Received> {
  return registerIncoming<Received>({
    operation,
    permission: 'GetLibrary',
    text: 'UpdatingLibrary',
    date,
    every: 'day',
    fetch: (since) => fetchLibraries(action, cultures(), since),
    fromLogin: fromLogin && ((payload) => ({ Libraries: fromLogin(payload) })),
    store: ({ Libraries }) => updateMyLibrary(Libraries),
  })
}

const fetchLibraries = async (action: Source['action'], cultures: string, since: UtcTime | null): Promise<Received & Download> =>
  // Without a language there is nothing to ask for.
  cultures
    ? postInParts(action, { cultures, since }, ['Libraries'])
    : { practice: 1, time: since ?? practiceTime(settings.LastGetLibraryDate) ?? utcText(), Libraries: new TextEncoder().encode('{}').buffer }

export const GetLibrary = libraryDownload({
  operation: 'GetLibrary',
  action: 'GetLibrary',
  date: 'LastGetLibraryDate',
  cultures: libraryCulture,
  fromLogin: (payload) => payload.MyMultiLanguageLibrary,
})

export const GetBillingLibrary = libraryDownload({
  operation: 'GetBillingLibrary',
  action: 'GetBillingLibrary',
  date: 'LastGetBillingLibraryDate',
  cultures: libraryCulture,
  fromLogin: (payload) => payload.MyMultiLanguageBillingLibrary,
})

/** What reports in other languages need. */
const otherLanguages = (['GetLibrary', 'GetBillingLibrary'] as const).map((action) =>
  libraryDownload({
    operation: `${action} for reports`,
    action,
    date: action === 'GetLibrary' ? 'LastGetMultiLanguageLibraryDate' : 'LastGetMultiLanguageBillingLibraryDate',
    cultures: () => getReportLanguageCodes(true),
  })
)

/** True when the libraries of all report languages are on the device. */
export async function GetReportingLanguageLibraries(byHand = false): Promise<boolean> {
  const stored = []
  for (const kind of otherLanguages) stored.push(await download(kind, byHand))
  if (!stored.every(Boolean)) return false
  // Another language may have been switched on meanwhile.
  return otherLanguages.every(({ date }) => settings[date!]) || GetReportingLanguageLibraries(byHand)
}

registerLoader(async () => {
  // Recorded already, and nothing that keeps the user from their work.
  await _getStaticData(always).catch(() => {})
  await _getVets()
})
