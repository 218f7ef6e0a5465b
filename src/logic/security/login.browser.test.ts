/*
 * Tests the checks of the log-in form, its guard against a double log-in and the choice of a
 * language, with texts served by a fake fetch. The language on screen and the list of toasts are
 * shared by all tests: the last one expects exactly one toast and ends in French, so its place
 * matters.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import { _setRes, res, resCode } from '@/core/texts'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { doors, LoginModel, useLanguageChoice } from './login'

const toasts: string[] = []
/**
 * By file name without ".json". A language that isn't here is answered with a 404.
 */
const dictionaries: Record<string, object> = {
  en: { Username: 'Username', Password: 'Password', FORMATO0FORMATCIsRequired: '{0} is required', TheLanguageCouldNotBeLoaded: 'Not loaded' },
  'fr-fr': { Username: 'Nom' },
}

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  speaker.toast = (_kind, text) => void toasts.push(text)
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address) => {
    const texts = dictionaries[/([\w-]+)\.json$/.exec(String(address))?.[1] ?? '']
    return texts ? Response.json(texts) : new Response('', { status: 404 })
  })
  // The messages expected below are made from these texts, so they must be loaded before the first
  // test.
  await _setRes('en-gb')
})

// An untouched form shows no problem, yet doesn't start. A name of one space counts as missing.
test.each([
  ['', '', '', '', false],
  ['ann', '', '', 'Password is required', false],
  [' ', 'secret', 'Username is required', '', false],
  ['ann', 'secret', '', '', true],
])('name "%s" and password "%s" are checked before anything starts', async (Username, Password, nameProblem, passwordProblem, starts) => {
  const logIn = vi.spyOn(doors, 'logIn')
  const form = Object.assign(new LoginModel(), { Username, Password })
  await form.login()
  expect([form.problems.Username, form.problems.Password, logIn.mock.calls.length === 1]).toEqual([nameProblem, passwordProblem, starts])
  logIn.mockRestore()
})

test('pressing Enter twice logs in once', async () => {
  // Ends only in a later timer, so the first log-in is still busy when the second begins.
  const logIn = vi.spyOn(doors, 'logIn').mockImplementation(() => new Promise((resolve) => setTimeout(resolve)))
  const form = Object.assign(new LoginModel(), { Username: 'ann', Password: 'secret' })
  await Promise.all([form.login(), form.login()])
  expect(logIn).toHaveBeenCalledTimes(1)
  // A log-in that has ended must release the form for another try.
  await form.login()
  expect(logIn).toHaveBeenCalledTimes(2)
  logIn.mockRestore()
})

test('a language without texts leaves the old one on screen', async () => {
  const changed = vi.fn()
  const language = useLanguageChoice(changed)
  // Set beforehand, as a bound field would do, to see that a failure puts it back.
  language.chosen.value = 'de-de'
  await language.choose('de-de')
  expect([language.chosen.value, resCode, res.Username, toasts, changed.mock.calls.length]).toEqual(['en-gb', 'en-gb', 'Username', ['Not loaded'], 0])
  expect(new LoginModel().Res, 'users keep their language unless one was chosen').toBeNull()
  await language.choose('fr-fr')
  expect([language.chosen.value, res.Username, changed.mock.calls.length, new LoginModel().Res]).toEqual(['fr-fr', 'Nom', 1, 'fr-fr'])
})
