/*
 * Runs a store against a scripted platform and spoils the JSON of single rows in it, to show that
 * such a row disappears while its neighbours stay usable. Two registered kinds only note the date
 * they are asked from, so a null there shows that a full download was requested. The one test
 * relies on its order: clients are found out by a search, animals only by the later pause.
 */
import { beforeAll, expect, test } from 'vitest'
import { utcText } from '@/core/dates'
import { session } from '@/core/session'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { ClientCats } from '@/static/clients'
import { searchClients } from './clients'
import { download, registerIncoming } from './exchange'
import { openStore } from './opening'
import { read, write } from './store'
import { GlobalInfo } from './tables'
import { _getPermissions } from './user/permissions'
import { SettingsModel, useSettings } from './user/settings'

const phone = scriptedPlatform()
/**
 * Filled by both kinds in the order of their requests. The test empties it after the first
 * downloads, so what follows comes from the spoiled rows.
 */
const asked: [kind: string, since: string | null][] = []

/** Both kinds store nothing here: what counts is that everything is asked for again. */
const kinds = (['LastGetClientsDate', 'LastGetAnimalsDate'] as const).map((date) =>
  registerIncoming({
    operation: date,
    permission: 'GetClients',
    date,
    async fetch(since) {
      asked.push([date, since])
      return { practice: 1, time: utcText() }
    },
    store: async () => {},
  })
)

beforeAll(async () => {
  usePlatform(phone)
  Object.assign(session, { currentUser: 'VET', currentPractice: 'P' })
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  useSettings(new SettingsModel())
  await _getPermissions()
})

// B lacks the closing quote of its surname and animal 2 its closing brace; client A and animal 1
// are intact and have to survive.
test('a row with a wrong byte counts as missing: everything else works, and the practice sends it again', async () => {
  await write([
    ...['Clients', 'Animals'].map((table) => ({ sql: `DELETE FROM ${table}`, params: [] })),
    {
      sql:
        `INSERT INTO Clients (PracticeID, Search, ID, Data) VALUES ('P', char(10) || 'byrne', 'A', '{"Surname":"Byrne"}'), ('P', char(10) || 'byrne', 'B', '{"Surname":"Byrne}')`,
      params: [],
    },
    { sql: `INSERT INTO Animals (ClientID, ID, Data) VALUES ('A', '1', '{}'), ('A', '2', '{"ID":"2"')`, params: [] },
  ])
  // Has to be gone at the end, together with animal 2.
  await GlobalInfo.put(['Animals A en', 'then'])
  for (const kind of kinds) await download(kind)
  asked.length = 0

  const found = await searchClients({ text: 'byrne', category: ClientCats.All, letter: '', parts: ['', '', '', ''] })
  expect(found.lines.map(({ ID }) => ID)).toEqual(['A'])
  await expect.poll(() => asked).toEqual([['LastGetClientsDate', null]])

  // Nor does it keep anybody from saving.
  await write([{ sql: `INSERT INTO Clients (PracticeID, ID, Data) VALUES ('P', 'C', '{')`, params: [] }])
  // SQLite's `->>` fails on malformed JSON, so C's lone brace could stop this update for A too.
  await write([{ sql: "UPDATE Clients SET Surname = Data ->> 'Surname'", params: [] }])
  expect(await read('SELECT ID, Surname FROM Clients')).toEqual([{ ID: 'A', Surname: 'Byrne' }])

  // Nobody has stumbled over the animal yet.
  phone.emit('pause')
  // Looks at the last request alone, as those for clients stay in the list.
  await expect.poll(() => asked.at(-1)).toEqual(['LastGetAnimalsDate', null])
  expect([await read('SELECT ID FROM Animals'), await GlobalInfo.find(['Animals A en'])]).toEqual([[{ ID: '1' }], null])
})
