import { localText, utcText, type UtcTime } from '@/core/dates'
import { session } from '@/core/session'
import { libraryCulture } from '@/core/texts'
import type { Download, Libraries, LoginPayload } from '../contract'
import { download, registerIncoming, registerLoader, type Incoming } from '../exchange'
import { postForBytes } from '../server'
import { work } from '../store'
import { settings, type SyncDate } from '../user/settings'
import type { StoredLibraries } from '../worker/libraries'
import { libraries, staticData, type LibraryName } from './list'
import { _getStaticData, always } from './load'
import { staleLibraries } from './lookups'
import { _getVets } from './vets'

const store = (source: ArrayBuffer | Libraries): Promise<StoredLibraries> =>
  work('storeLibraries', source, { user: session.currentUser, practice: session.currentPractice, now: localText() })

/** Stores the practice's libraries, each under its language, and tells the memory about those on screen. */
export const updateMyLibrary = async (source: Libraries): Promise<void> => follow(await store(source))

/** Screens keep the lists that they show; the next screen reads the new ones. */
async function follow({ renewed, supportEmail }: StoredLibraries): Promise<void> {
  const names = renewed[libraryCulture()] ?? []
  const isAtOnce = (name: LibraryName): boolean => !!libraries[name].atOnce
  for (const name of names) if (!isAtOnce(name)) staleLibraries.add(name)
  await _getStaticData(names.filter(isAtOnce).map((name) => staticData[name]), true)
  await _getVets()
  await settings.UpdateVetQuarvelSupportEmail(supportEmail)
  if (Object.keys(renewed).length) await settings.updateAvailableReportLanguages()
}

type Received = StoredLibraries | { fromLogin: Libraries }

interface Source {
  operation: string
  action: 'GetLibrary' | 'GetBillingLibrary'
  date: SyncDate
  cultures(): string
  fromLogin?(payload: LoginPayload): Libraries | null
}

function libraryDownload({ operation, action, date, cultures, fromLogin }: Source): Incoming<Received> {
  return registerIncoming<Received>({
    operation,
    permission: 'GetLibrary',
    text: 'UpdatingLibrary',
    date,
    every: 'day',
    fetch: (since) => fetchLibraries(action, cultures(), since),
    fromLogin: fromLogin && ((payload) => ({ fromLogin: fromLogin(payload) ?? {} })),
    store: (received) => ('fromLogin' in received ? updateMyLibrary(received.fromLogin) : follow(received)),
  })
}

/** A download goes straight from the network to the database's worker. */
async function fetchLibraries(action: Source['action'], cultures: string, since: UtcTime | null): Promise<StoredLibraries & Download> {
  const stored = cultures ? await store(await postForBytes(action, { cultures, since })) : { renewed: {}, supportEmail: '', time: null }
  return { ...stored, practice: 1, time: stored.time ?? utcText() }
}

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
    cultures: () => settings.getReportLanguageCodes(true),
  }),
)

/** True when the libraries of all report languages are on the device. */
export async function GetReportingLanguageLibraries(byHand = false): Promise<boolean> {
  const stored = []
  for (const kind of otherLanguages) stored.push(await download(kind, byHand))
  return stored.every(Boolean)
}

registerLoader(async () => {
  // Recorded already, and nothing that keeps the user from their work.
  await _getStaticData(always).catch(() => {})
  await _getVets()
})
