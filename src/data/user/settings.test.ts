/*
 * Runs the settings, the signature and the report languages against one user row held in memory.
 * Saving turns the model and every registered part into JSON in `row`, and `_getSettings` reads
 * that JSON back, so a round trip passes through the real serialising code. The settings, the
 * registered objects, the session and the language on screen are module state that all tests
 * share. The hook before each test therefore resets them, in an order that matters, because a new
 * `SettingsModel` copies from the session and the current language.
 */
import { readFile } from 'node:fs/promises'
import { beforeEach, expect, it, vi } from 'vitest'
import { session } from '@/core/session'
import { _setRes, res, resCode } from '@/core/texts'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { connection } from '../statements'
import { AvailableReportLanguagesSafe, getReportLanguageCodes, reportLanguages, setAvailableReportLanguages } from './reportLanguages'
import { _getSettings, registerSettings, SettingsModel, settings, surroundings, useSettings } from './settings'
import { saveServerSignature, saveSignature, signature, signing } from './signature'

/**
 * While this is undefined a read finds no row, and `_getSettings` starts from the defaults.
 */
let row: { ID: string; Data: string } | undefined

/** All that is in force. */
const now = () => ({ ...settings, ...signature, ...reportLanguages })
const stored = () => JSON.parse(row!.Data) as Record<string, unknown>
/**
 * Local time without a zone and with seven decimals: `at(8)` gives `2027-01-31T08:05:37.1230000`.
 */
const at = (hour: number) => `2027-01-31T${String(hour).padStart(2, '0')}:05:37.1230000`

beforeEach(async () => {
  usePlatform(scriptedPlatform())
  // Texts come from the real files under `public`, so translated words can be expected below. A
  // missing file answers 404 instead of rejecting.
  vi.stubGlobal('fetch', async (address: string) => {
    const text = await readFile(`public${address}`, 'utf8').catch(() => null)
    return text === null ? new Response('', { status: 404 }) : new Response(text)
  })
  Object.assign(session, { isBrisvo: true, currentUser: 'VET', firstTime: false })
  row = undefined
  connection.read = async () => (row ? [row] : [])
  // Only the first statement's first two parameters are kept, the user and the JSON; the time of
  // saving is dropped.
  connection.write = async ([statement]) => {
    const [ID, Data] = statement!.params
    row = { ID: ID as string, Data: Data as string }
  }
  // Has to precede the model, whose `Res` starts as the language on screen.
  await _setRes('en-gb')
  // Filling from an empty model also puts each registered part back to its defaults.
  useSettings(new SettingsModel())
})

const vetFields = [
  'ID',
  'UserID',
  'LastSyncDate',
  'LastGetTasksDate',
  'LastGetClientsDate',
  'LastGetAlertsDate',
  'LastSyncAlertDate',
  'LastGetCurrentAnimalsDate',
  'LastSyncTelemetryDate',
  'LastGetLibraryDate',
  'LastGetBillingLibraryDate',
  'LastGetMultiLanguageLibraryDate',
  'LastGetMultiLanguageBillingLibraryDate',
  'LastLoggedIn',
  'LastUnsyncedDate',
  'LastGetAbsencesDate',
  'LastSyncSettings',
  'LastSyncGroups',
  'LastGetAnimalsDate',
  'LastGetBranchDate',
  'LastUserDetailsDate',
  'SignatureModifiedServerDate',
  'ProductImportTime',
  'BackupExpiration',
  'AlertExpiration',
  'LabExpiration',
  'PreExpiration',
  'TasksExpiration',
  'TaskExpiration',
  'EmptyTasksExpiration',
  'AnimalTasksExpiration',
  'Signature',
  'SignatureImage',
  'SignatureUnsent',
  'Title',
  'ReportFooter',
  'DateModified',
  'ReleaseNotes',
  'Version',
  'VetQuarvelSupportEmail',
  'Theme',
  'Res',
  'ReportLanguages',
]

it('stores what lasts, for each edition', async () => {
  await settings.save()
  expect(Object.keys(stored()).sort()).toEqual([...vetFields, 'Expiration'].sort())

  // The edition is looked up at each save, so the same model now writes the farm fields too.
  session.isBrisvo = false
  await settings.save()
  // The names must match exactly: a new stored field fails here until it is listed.
  expect(Object.keys(stored()).sort()).toEqual([
    ...vetFields,
    'Expiration',
    'LastGetMedicineCupboardDate',
    'LastSyncMedicineCupboardDate',
    'LastSyncGroupManagementDate',
    'LastGetFeedStoreDate',
    'LastSyncFeedStoreDate',
    'AutoSync',
  ].sort())
})

it('comes back as it was, and fetches the libraries anew after an upgrade', async () => {
  const look = vi.spyOn(surroundings, 'applyTheme')
  // Cut to its minute when stamped, so 09:05:37.123 comes back as 09:05:00.000, while the library
  // date below keeps its seconds.
  await settings.stamp('LastGetTasksDate', '2027-01-31T09:05:37.123Z')
  await settings.stamp('LastGetLibraryDate', '2027-01-31T09:05:37.123Z')
  await settings.stamp('LastLoggedIn', at(8))
  // Zero days must survive loading and not turn into the default of 365.
  Object.assign(settings, { Theme: 'light', Res: 'fr-fr', TasksExpiration: 0 })
  reportLanguages.ReportLanguages = ['de-de']
  signature.Signature = null
  await settings.save()

  // The earlier log-in is returned, although the row already holds the new one by then.
  expect(await _getSettings()).toBe(at(8))
  expect(now()).toMatchObject({
    LastGetTasksDate: '2027-01-31T09:05:00.000Z',
    LastGetLibraryDate: '2027-01-31T09:05:37.123Z',
    ReportLanguages: ['de-de'],
    TasksExpiration: 0,
  })
  expect([look.mock.lastCall, resCode, res.Tasks]).toEqual([['light'], 'fr-fr', 'Tâches'])
  expect(stored().LastLoggedIn).not.toBe(at(8))

  // With `firstTime` set, the constructor skips the library dates of the row; other dates stay.
  session.firstTime = true
  await _getSettings()
  expect(stored()).toMatchObject({ LastGetLibraryDate: null, LastGetTasksDate: '2027-01-31T09:05:00.000Z', Res: 'fr-fr' })
})

it('follows the language of the log-in form, whose libraries are then missing', async () => {
  settings.Res = 'fr-fr'
  await settings.stamp('LastGetLibraryDate')
  // The same language as in the row, so nothing is forgotten.
  await _getSettings('fr-fr')
  expect(settings.LastGetLibraryDate).not.toBeNull()
  await _getSettings('de-de')
  expect(stored()).toMatchObject({ Res: 'de-de', LastGetLibraryDate: null })
  expect(res.Tasks).toBe('Aufgaben')
})

it('stays in its language when there are no texts for another', async () => {
  vi.stubGlobal('fetch', async () => new Response('', { status: 503 }))
  // `setRes` assigns `Res` only after the texts have loaded, so a failure leaves both codes alone.
  await expect(settings.setRes('de-de')).rejects.toThrow()
  expect([settings.Res, resCode, res.Tasks]).toEqual(['en-gb', 'en-gb', 'Tasks'])
})

it('never loses a signature that has not reached the practice', async () => {
  // The clock was ahead when the one before was sent.
  await settings.stamp('LastSyncSettings', '2099-01-01T09:00:00.0000000')
  await saveSignature('1,2,3', 'data:image/png;drawn')
  const drawn = settings.SignatureModifiedServerDate!
  expect(surroundings.isSignaturePendingSync()).toBe(true)
  // The practice's older signature must not replace the drawn one while that is unsent.
  await saveServerSignature({ Signature: 'data:image/png;old', SignatureModified: '2098-12-01T09:00:00.0000000' })
  expect(now()).toMatchObject({ Signature: '1,2,3', SignatureImage: 'data:image/png;drawn', SignatureModifiedServerDate: drawn })

  await settings.resetSyncDates()
  expect(settings.SignatureModifiedServerDate).toBe(drawn)

  // One that was cleared has to go, too.
  await saveSignature('', '')
  const cleared = settings.SignatureModifiedServerDate
  await settings.resetSyncDates()
  expect(settings.SignatureModifiedServerDate).toBe(cleared)

  // Stands for a finished upload: from here the practice's signature is accepted and a reset
  // forgets its date.
  signature.SignatureUnsent = false
  await saveServerSignature({ Signature: 'data:image/png;new', SignatureModified: '2027-01-01T09:00:00.0000000' })
  expect(now()).toMatchObject({ Signature: '', SignatureImage: 'data:image/png;new' })
  await settings.resetSyncDates()
  expect(settings.SignatureModifiedServerDate).toBeNull()
})

it('counts title and footer only once they are confirmed', () => {
  signing.pending.Title = 'Dr. Byrne'
  signing.cancel()
  expect([signature.Title, signing.pending.Title]).toEqual(['', ''])
  signing.pending.Title = 'Dr. Byrne'
  signing.commit()
  expect(signature.Title).toBe('Dr. Byrne')
})

it('offers reports in the chosen languages that are on the device', () => {
  // In the second row `en-gb` moves to the end of the full list, while the short list loses
  // `en-ie` as well, because all English countries share one library.
  for (
    const [chosen, current, all, others] of [
      [['de-de', 'en-ie'], 'fr-fr', 'de-de,en-ie,fr-fr,', 'de-de,en-ie,'],
      [['en-gb', 'en-ie', 'fr-ch'], 'en-gb', 'en-ie,fr-ch,en-gb,', 'fr-ch,'],
      [[], 'de-ch', 'de-ch,', ''],
    ] as const
  ) {
    reportLanguages.ReportLanguages = [...chosen]
    settings.Res = current
    expect([getReportLanguageCodes(), getReportLanguageCodes(true)]).toEqual([all, others])
  }
  const offered = () => AvailableReportLanguagesSafe.value.map(({ Code, Countries }) => [Code, ...Countries.map(({ ID }) => ID)])
  reportLanguages.ReportLanguages = ['en-ie', 'de-de']
  settings.Res = 'fr-ch'
  // Only English is both chosen and present, which leaves out the current `fr-ch`; the picker then
  // falls back to that alone.
  setAvailableReportLanguages(['en', 'fr-fr', 'nl-nl', null])
  expect(offered()).toEqual([['fr', 'fr-ch']])
  setAvailableReportLanguages(['en', 'fr-ch'])
  // Choosing `en-ie` offers all four English countries, as they share a library.
  expect(offered()).toEqual([['en', 'en-gb', 'en-ie', 'en-au', 'en-nz'], ['fr', 'fr-ch']])
})

it('keeps what nobody has registered yet, and gives it to whoever does', async () => {
  row = { ID: 'VET', Data: JSON.stringify({ Scale: { Name: 'S1' }, ScaleTone: null, Signature: '1,2', SignatureModifiedServerDate: at(9) }) }
  await _getSettings()
  // Loading also saves, through the log-in stamp, so `Scale` must outlive a rewrite before anyone
  // has registered it.
  expect(stored()).toMatchObject({ Scale: { Name: 'S1' }, Signature: '1,2', SignatureUnsent: true })

  const scale = registerSettings(() => ({ Scale: undefined as object | undefined, ScaleTone: 'high' }), ['IsOn'])
  // The null in the row gives way to the default `high`.
  expect(scale.now).toEqual({ Scale: { Name: 'S1' }, ScaleTone: 'high' })
  await scale.change({ Scale: { Name: 'S2', IsOn: true }, ScaleTone: 'low' })
  expect(stored()).toMatchObject({ Scale: { Name: 'S2' }, ScaleTone: 'low' })
  // `toMatchObject` would overlook a leftover `IsOn`, so the nested object is compared exactly.
  expect(stored().Scale).toEqual({ Name: 'S2' })

  // One that was removed doesn't come back from the row, nor does another user get it.
  await scale.change({ Scale: undefined })
  // `Scale` is still a key of the registered object, though undefined, so the old `S1` from the
  // loaded row isn't written again.
  expect(stored()).not.toHaveProperty('Scale')
  useSettings(new SettingsModel())
  expect([scale.now.ScaleTone, signature.Signature]).toEqual(['high', null])
})
