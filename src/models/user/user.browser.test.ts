/*
 * Runs loading, upgrading and logging in against an opened store and a scripted platform, then
 * checks the session, the view model, the stored rows and the fields sent to the practice. Tests
 * put rows in first, call the functions in the order in which their results build on each other,
 * and compare at the end. The store is opened once and isn't emptied in between, so rows of one
 * test are still there in the next.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { session } from '@/core/session'
import type { LogMeInAnswer } from '@/data/contract/login'
import { openStore } from '@/data/opening'
import { read } from '@/data/store'
import { Emails, TaskManagers, Treatments, Users, Users_Data, UserSettings } from '@/data/tables'
import { LogMeIn } from '@/data/user/login'
import { _getSettings, settings } from '@/data/user/settings'
import { _getUsersData, saveModules, passwordFits, userNamed } from '@/data/user/users'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { loadTaskManager, viewModel } from './TaskManager'
import { upgradeFrom } from './upgrade'

const phone = scriptedPlatform({ appVersion: '3.40.1' })

/**
 * The tasks date has no zone, while the other two are in UTC. The log-in test depends on that
 * difference.
 */
const dates = {
  LastGetTasksDate: '2027-01-01T08:00:00.0000000',
  LastGetClientsDate: '2027-01-01T08:00:00.000Z',
  LastGetLibraryDate: '2027-01-01T08:00:00.000Z',
}

beforeAll(async () => {
  usePlatform(phone)
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
})

// upgradeFrom sets firstTime to true and never back, so without this the case with an unchanged
// version would inherit true from the one before.
beforeEach(() => {
  session.currentUser = 'ANN'
  session.firstTime = false
})

// Versions are compared for equality, not order: as text, "v3.9.10" would sort after "v3.40.1",
// yet it must count as a change.
test.each([
  ['v3.9.10', true],
  ['v3.40.0', true],
  ['v3.40.1', false],
])('after version %s, libraries come anew, and of everything else the news', async (Version, isNew) => {
  await TaskManagers.put(['ANN', JSON.stringify({ Version, PracticeID: 'p1', OfficeEmails: 'office@example.com' }), ''])
  await UserSettings.put(['ANN', JSON.stringify({ ...dates, LastGetAbsencesDate: dates.LastGetTasksDate, Res: 'en-gb' }), ''])
  // loadTaskManager returns the version in the row, such as "v3.40.0", after it has already put
  // the running one into viewModel. Settings are read last, so that they show the effect of the
  // upgrade.
  await upgradeFrom(await loadTaskManager())
  await _getSettings()
  expect([session.firstTime, session.currentPractice, viewModel.OfficeEmails, viewModel.Version]).toEqual([isNew, 'P1', 'office@example.com', 'v3.40.1'])
  expect(settings).toMatchObject({ ...dates, LastGetAbsencesDate: dates.LastGetTasksDate, LastGetLibraryDate: isNew ? null : dates.LastGetLibraryDate })
})

test('what an older version left in lists moves into the queues, once', async () => {
  await Users_Data.put(['ANN', 0, '[{"emails":"a"},{"emails":"b"},{"emails":"c"}]', '1'])
  await Users_Data.put(['ANN', 3, '[]', '1'])
  await Users_Data.put(['ANN', 1, '[14]', '1'])
  await _getUsersData()
  // If the first run left the list in place, this one would queue the three e-mails again and make
  // six.
  await _getUsersData()
  expect((await Emails.load('ANN')).map(({ Data, DateModified }) => [JSON.parse(Data).emails, DateModified])).toEqual([['a', '1'], ['b', '1'], ['c', '1']])
  expect(await Treatments.load('ANN')).toEqual([])
  expect([session.mySolutions, session.myAccessibleSolutions], 'what is switched off, and what may be used').toEqual([[14], []])

  // Without a list the present one holds, and some practices write numbers as texts.
  await saveModules({ AccessibleSolutions: ['25'] as never })
  const known = [[14], [25]]
  expect([session.mySolutions, session.myAccessibleSolutions]).toEqual(known)
  // Loading again must not bring back the earlier empty list: what saveModules took over has to
  // outlast the session's own copy.
  await _getUsersData()
  expect([session.mySolutions, session.myAccessibleSolutions]).toEqual(known)
})

test('a log-in asks for no more than the news, in the language that was chosen, else in the user’s own', async () => {
  const asked: URLSearchParams[] = []
  const answer = {
    practice: 1,
    time: '',
    token: 'secret',
    Solutions: [],
    AccessibleSolutions: [],
    payload: { UserID: 'bob', FullName: 'Bob', Username: 'bob' },
  } as unknown as LogMeInAnswer
  const fetching = vi.spyOn(globalThis, 'fetch').mockImplementation(async (_address, options) => {
    asked.push(options!.body as URLSearchParams)
    // Each call needs a new Response, because a body can be read only once.
    return Response.json(answer)
  })
  const typed = { Username: 'Bob ', Password: 'cow & calf', Active: true, Res: 'en-gb' }
  await LogMeIn(typed, null, false)
  // Typed as "Bob " and looked up as " BOB", the user is still found: blanks around the name and
  // its case don't count.
  const user = (await userNamed(' BOB'))!
  await UserSettings.put(['BOB', JSON.stringify({ ...dates, Res: 'en-gb' }), ''])
  await LogMeIn(typed, user, true)
  // Another language than the stored "en-gb" empties the library date alone; tasks and clients
  // still ask for the news.
  await LogMeIn({ ...typed, Res: 'fr-fr' }, user, true)
  await UserSettings.put(['BOB', JSON.stringify({ ...dates, Res: 'de-de' }), ''])
  await LogMeIn({ ...typed, Res: null }, user, true)
  // With false as the last argument no dates are sent, even for a known user, but the stored
  // language still is.
  await LogMeIn({ ...typed, Res: null }, user, false)
  fetching.mockRestore()

  const sent = ['lastGetTasksDate', 'lastGetClientsDate', 'lastGetLibraryDate', 'culture'] as const
  // A date and time without a zone is read as local time, so the expected value fits wherever the
  // test runs: at UTC+1 it is 07:00 in UTC.
  const local = new Date('2027-01-01T08:00:00').toISOString()
  expect(asked.map((fields) => sent.map((name) => fields.get(name)))).toEqual([
    ['', '', '', 'en'],
    [local, dates.LastGetClientsDate, dates.LastGetLibraryDate, 'en'],
    [local, dates.LastGetClientsDate, '', 'fr-fr'],
    [local, dates.LastGetClientsDate, dates.LastGetLibraryDate, 'de-de'],
    ['', '', '', 'de-de'],
  ])
  const stored = await Users.load('BOB')
  // Five log-ins under one name must leave a single row.
  expect(stored).toHaveLength(1)
  expect([await passwordFits('cow & calf', stored[0]!.Password), await passwordFits('cow', stored[0]!.Password)]).toEqual([true, false])
  // Neither password nor token lies in the database.
  const everything = JSON.stringify(await Promise.all(['Users', 'Users_Data', 'UserSettings', 'Breadcrumbs'].map((table) => read(`SELECT * FROM ${table}`))))
  expect(everything).not.toMatch(/cow & calf|secret/)
})
