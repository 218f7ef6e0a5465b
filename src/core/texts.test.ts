/*
 * Checks how a locale is chosen, its texts are loaded and their placeholders filled. The language
 * on screen, the session and the scripted phone are shared by all tests here, so what one leaves
 * behind reaches the next. Tests that read texts therefore load their language first, and what is
 * stubbed or switched is put back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { locales, problemsOf } from '../../scripts/texts.mjs'
import { outlets } from './errors'
import { session } from './session'
import { _setRes, format, getAllResCodes, getDefaultLanguageCode, res, resCode, translateXlation, translateXlationWithFallback, tryGetRes } from './texts'

const phone = scriptedPlatform()
const feedback = vi.fn(async () => {})
afterEach(() => void vi.unstubAllGlobals())

beforeEach(() => {
  usePlatform(phone)
  // mockClear returns the same mock with its calls forgotten, so each test counts its reports from
  // zero.
  outlets.feedback = feedback.mockClear()
})

// Two letters give a language's first country, so nl gives Belgium. A longer code has to match a
// country exactly: fr-ca and pt-br get British texts, not those of France or Portugal.
test.each([['DE', 'de-de'], ['de-AT', 'de-at'], ['nl', 'nl-be'], ['en-us', 'en-gb'], ['fr-ca', 'en-gb'], ['pt-br', 'en-gb'], ['', 'en-gb'], [null, 'en-gb']])(
  'a device set to %j gets %s',
  (code, locale) => expect(getDefaultLanguageCode(code)).toBe(locale),
)

test('the practice’s own dictionary wins over the shipped one, a damaged one is passed over', async () => {
  await _setRes('de')
  expect([resCode, res.Saving]).toEqual(['de-de', 'Wird gespeichert'])
  // This dictionary has a single key. It is laid over the shipped texts, which is why Cancel still
  // has its German word.
  await phone.files.write('Brisvo/Resources/de-de.json', '{"Saving":"Speichere"}')
  await _setRes('de')
  expect([res.Saving, res.Cancel]).toEqual(['Speichere', 'Abbrechen'])
  // Cut off in the middle, so JSON.parse throws; that is reported once and the shipped texts are
  // loaded alone.
  await phone.files.write('Brisvo/Resources/de-de.json', '{"Saving":')
  await _setRes('de')
  expect([res.Saving, feedback.mock.calls.length]).toEqual(['Wird gespeichert', 1])
})

test('a language that can’t be had leaves the texts as they are', async () => {
  await _setRes('fr')
  vi.stubGlobal('fetch', async () => new Response('', { status: 404 }))
  await expect(_setRes('es')).rejects.toThrow()
  // Reading fails before _setRes touches resCode or res, so both are still French.
  expect([resCode, res.Cancel]).toEqual(['fr-fr', 'Annuler'])
})

test('farmers read of events where vets read of tasks and visits, in every language', async () => {
  session.isBrisvo = false
  // The edition counts only while texts are being read, so each switch needs a new _setRes.
  const told = async (code: string): Promise<string> => (await _setRes(code), `${res.SyncingTasks}, ${res.ShedsOfEarlierVisits}`)
  expect([await told('en'), await told('fr')]).toEqual(['Syncing Events, From earlier events', 'Envoi des événements, Des événements précédents'])
  session.isBrisvo = true
  expect(await told('en')).toBe('Syncing Tasks, From earlier visits')
})

test('texts sent by the practice', async () => {
  await _setRes('en')
  const days = { Type: 'KeyValue', Value: 'FORMATO0FORMATCDays', Xlations: [{ Type: 'Value', Value: '3' }] }
  expect(translateXlation(days)).toBe('3 days')
  const missing = { Type: 'KeyValue', Value: 'NoSuchKey' }
  // Without strict an unknown key gives "". The fallback variant asks strictly, and turns the
  // error into its own text.
  expect([translateXlation(missing), translateXlationWithFallback(missing, 'plain'), translateXlation(null)]).toEqual(['', 'plain', ''])
  expect([format('{0} of {1}, {0}', 3, 7), format('{0} {1}', 3), tryGetRes(''), tryGetRes('Cancel')]).toEqual(['3 of 7, 3', '3 {1}', 'Unknown', 'Cancel'])
  expect([0, 1, '1', 2].map((count) => format(res.FORMATO0FORMATCDays, count))).toEqual(['0 days', '1 day', '1 day', '2 days'])
  await _setRes('fr')
  // French keeps the singular below 2, so 0 and 1,5 take "jour" where English has "0 days".
  expect([0, 1, '1,5', 2].map((count) => format(res.FORMATO0FORMATCDays, count))).toEqual(['0 jour', '1 jour', '1,5 jour', '2 jours'])
  expect(res.AreYouSureYouWishToDeleteThisCase, 'no line begins with a question mark').toMatch(/\u00a0\?$/)
})

test('a missing translation or placeholder is found', () => {
  const all = { en: '{0} days', de: '{0} Tage', es: '{0} días', fr: '{0} jours', nl: '{0} dagen', pt: '{0} dias' }
  expect(problemsOf('FORMATO0FORMATCDays', all)).toEqual([])
  // French has lost its {0} and Portuguese its whole text, which makes two problems.
  expect(problemsOf('FORMATO0FORMATCDays', { ...all, fr: 'jours', pt: '' })).toHaveLength(2)
})

// The English countries share one "en", while other countries keep their own code. Order doesn't
// matter, so both sides are sorted.
test('the texts are made for each country that the app offers', () => expect(getAllResCodes().split(',').sort()).toEqual(locales.toSorted()))
