import { expect, test } from 'vitest'
import { session } from '@/core/session'
import { read, work, write } from '@/data/store'
import { tables, TaskManagers, Unreadable, Users } from '@/data/tables'
import type { User } from '@/data/user/users'
import { platform } from '@/platform'
import { openApp } from '../../test/fixtures/app'
import { splash } from './splash'
import { _loadUser } from './user'

const damaged = tables.filter(({ columns }) => columns.includes('Data'))
/** The user's own in every table. A text has a line break, which no JSON has. */
const valueOf = (column: string): string => (column === 'Data' || column === 'Line' ? '{"PracticeID":"P","Name":"A\nB"}' : 'USER')
const damage = (spoilt: typeof damaged) => write(spoilt.map((table) => table.insertion(table.columns.map(valueOf))))

test.each([['vet', true], ['farm', false]])('a damaged row keeps nobody out of the %s edition, whatever its table', async (_edition, isBrisvo) => {
  await openApp({ isBrisvo })
  platform.connectionType = () => 'none'
  await Users.put(['USER', 'Ann', 'ann', '', 'true'])
  await TaskManagers.put(['USER', '{"PracticeID":"P"}', ''])
  const [user] = await read<User>('SELECT * FROM Users')
  // What belongs to another record is read with that.
  await damage(damaged.filter(({ options }) => options.cascade))
  for (const table of damaged.filter(({ options }) => !options.cascade)) {
    await damage([table])
    await _loadUser(user!, null)
    expect([table.name, splash.problem, session.currentPractice]).toEqual([table.name, null, 'P'])
  }
  await work('checkTables')
  const copies = await read<{ Name: string }>(`SELECT DISTINCT Name FROM ${Unreadable.name}`)
  expect(new Set(copies.map(({ Name }) => Name))).toEqual(new Set(damaged.map(({ name }) => name)))
})
