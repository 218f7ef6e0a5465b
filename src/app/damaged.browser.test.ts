/*
 * Stores rows that no longer parse as JSON and checks what still works: the log-in, and reading a
 * finished visit back. The first test puts such a row into each table with a Data column and loads
 * the user after each one, in either edition. The second breaks the stored texts of one visit,
 * reads the task again, and then adds an entry that cannot be read.
 */
import { expect, test, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import { session } from '@/core/session'
import { read, work, write } from '@/data/store'
import {
  DataEntries,
  NewDeliveryNote,
  NewDeliveryNote_ClinicalNote,
  tables,
  TaskManagers,
  Tasks,
  Unreadable,
  Users,
  VetTechs,
  VetTechs_DataEntries,
} from '@/data/tables'
import type { User } from '@/data/user/users'
import { newNote } from '@/models/notes/note'
import { headerInsertion } from '@/models/notes/store'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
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
  // Damage adds up: a table spoilt in one round stays so in the next. The table's name is part of
  // the compared value, so a failure tells after which table the log-in broke.
  for (const table of damaged.filter(({ options }) => !options.cascade)) {
    await damage([table])
    await _loadUser(user!, null)
    expect([table.name, splash.problem, session.currentPractice]).toEqual([table.name, null, 'P'])
  }
  await work('checkTables')
  const copies = await read<{ Name: string }>(`SELECT DISTINCT Name FROM ${Unreadable.name}`)
  // As sets, because order and repeated copies do not matter, while a table too few or too many
  // does.
  expect(new Set(copies.map(({ Name }) => Name))).toEqual(new Set(damaged.map(({ name }) => name)))
})

test('what was recorded on a visit stays with it, whatever is damaged above', async () => {
  await openApp()
  const task = new Task({ ID: 7, Brisvo: 'V', Title: 'Herd {1} "A"', ClientID: 'C', Complete: true, SubAccount: { ID: '9', Name: 'B' }, Notes: 'Gate' })
  await addTask(task, [headerInsertion('V', newNote().header), VetTechs.insertion(['V', 'H', '{"ID":"H"}', ''])])
  await write([
    NewDeliveryNote_ClinicalNote.insertion(['V', null, 'N', '{"ID":"N","Note":"Lame"}', '']),
    VetTechs_DataEntries.insertion(['H', 'E', '{"ID":"E","UID":"A"}', '']),
  ])
  // "Notes":"Gate" becomes "NoGate", a name without a value, while the text around it stays whole.
  // The other two lose their opening brace, as SQLite counts characters from 1.
  const spoilt = { [Tasks.name]: `replace(Data, '"Notes":"', '"No')`, [NewDeliveryNote.name]: 'substr(Data, 2)', [VetTechs.name]: 'substr(Data, 2)' }
  await write(Object.entries(spoilt).map(([name, data]) => ({ sql: `UPDATE ${name} SET Data = ${data}`, params: [] })))
  const found = await _getTaskModel('V')
  expect(found).toMatchObject({ ID: 7, Title: 'Herd {1} "A"', ClientID: 'C', Complete: true, Notes: '', HerdVisit: { ID: 'H' } })
  expect(found!.Note!.ClinicalNotes).toMatchObject([{ Note: 'Lame' }])
  // Set after the first read, so that call 0 is about the entry below, whose text ends inside
  // Payload.
  const said = vi.spyOn(speaker, 'ask')
  await write([DataEntries.insertion(['V', 'D', '{"ID":"D","Name":"UK 1 20","Payload":"{}', ''])])
  expect((await _getTaskModel('V'))!.DataEntries).toEqual([])
  expect(said.mock.calls[0]![0]).toContain('UK 1 20, Herd {1} "A"')
  // The link is found only while the visit's own row is still in VetTechs, spoilt text and all.
  expect(await read('SELECT ID FROM VetTechs_DataEntries WHERE VetTechID IN (SELECT ID FROM VetTechs)')).toEqual([{ ID: 'E' }])
})
