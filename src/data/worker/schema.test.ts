/*
 * Runs `applySchema` on a fresh database in memory for each test, either empty or filled
 * beforehand with tables of an older shape. The tests look at the resulting columns, the stored
 * server address and the query plans. The last one also drives the rewriting of rows, which fills
 * added columns from the records after the schema has been applied. It breaks off midway and
 * starts again, since that work has to survive a stop.
 */
import { beforeEach, expect, test } from 'vitest'
import { Alerts, Clients, Static, tables, Tasks, Users, UserSettings } from '../tables'
import { Database, loadEngine } from './database'
import type { OpenSettings } from './messages'
import { rewrites } from './rewrites'
import { applySchema, storedBase } from './schema'
import { tasks } from './jobs'

const settings: OpenSettings = { edition: 'vet', base: 'https://practice.example/', live: 'https://live.example/', culture: 'fr-fr', takeOver: false }
let database: Database

beforeEach(async () => {
  const engine = await loadEngine()
  database = new Database(new engine.oo1.DB(':memory:'))
})

const columnsOf = (table: string) => database.query<{ name: string }>(`PRAGMA table_info(${table})`).map(({ name }) => name)
const put = ({ sql, params }: { sql: string; params: readonly unknown[] }) => database.run(sql, params as string[])

/** Runs a task to its end, or as far as a crash lets it. */
function runRewrite(slices = Infinity): void {
  const task = tasks.rewriteRows(database)
  // Each step has a transaction of its own, so what was done before a stop stays. The next call
  // makes a new task, which knows only what the database holds.
  while (slices-- > 0 && !database.transaction(() => task.next()).done);
}

test('a new file has everything, and a second start changes nothing', () => {
  applySchema(database, settings)
  // The order counts too: tables have to be created in the order of `tables`.
  expect(database.query("SELECT name FROM sqlite_schema WHERE type = 'table'")).toEqual(tables.map(({ name }) => ({ name })))
  expect(tables.map(({ name }) => columnsOf(name))).toEqual(tables.map(({ columns }) => columns))
  expect(database.query("SELECT 1 FROM sqlite_schema WHERE name = 'idx_PracticeID'")).toHaveLength(1)
  expect(storedBase(database, settings.live)).toBe(settings.base)

  // The first number counts all rows changed on this connection, the second rises with each change
  // of the schema. Together they would show any write by the second start, even of the other
  // address it is given.
  const before = [database.connection.changes(true), database.query('PRAGMA schema_version')]
  applySchema(database, { ...settings, base: 'https://elsewhere.example/' })
  expect([database.connection.changes(true), database.query('PRAGMA schema_version')]).toEqual(before)
})

test('a file that has users but names no server belongs to the live one', () => {
  applySchema(database, settings)
  put(Users.insertion(['U', 'Ann', 'ann', 'hash', true]))
  // Leaves a user but no server, which is what tells this file from a new one.
  database.run("DELETE FROM GlobalInfo WHERE ID = 'BaseUrl'")
  applySchema(database, settings)
  expect(storedBase(database, settings.live)).toBe(settings.live)
})

test('whatever a table loads, finds or deletes goes through an index and needs no sorting', () => {
  applySchema(database, settings)
  const wheres = (table: (typeof tables)[number]) => [
    `SELECT * FROM ${table.name} WHERE UPPER(${table.owner}) = UPPER(?) ORDER BY rowid DESC`,
    table.deletion(table.key, []).sql,
    table.deletion([table.owner], []).sql,
  ]
  // SQLite's plan begins with SEARCH where an index narrows the rows and with SCAN where it reads
  // them all; a temporary B-tree means sorting. The statements themselves are kept, so a failure
  // shows which ones are slow.
  const slow = tables.flatMap(wheres).filter((sql) => {
    const plan = database.query<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`).map(({ detail }) => detail).join()
    return !plan.startsWith('SEARCH') || plan.includes('TEMP B-TREE')
  })
  expect(slow).toEqual([])
})

test.each(['vet', 'farm'] as const)('an older file of the %s edition gets its columns and keeps what waits to be sent', (edition) => {
  database.run('CREATE TABLE Tasks (TaskManagerID, ID UNIQUE, Data json, DateModified, Scheduled, Complete, SyncDate, TaskID, ClientID, PRIMARY KEY (ID))')
  database.run("INSERT INTO Tasks (ID, Data) VALUES ('T', '{}')")
  database.run(
    'CREATE TABLE Alerts (TaskManagerID, ID UNIQUE, Data json, DateModified, IsAlert, IsLab, IsPre, IsOpp, IsTre, IsDoc, IsArchive, Complete, Date, Dirty, PRIMARY KEY (ID))',
  )
  // 250 alerts make two full slices of a hundred and a last one of 50. Only A3 waits to be sent.
  for (let index = 0; index < 250; index++)
    database.run('INSERT INTO Alerts (ID, Data, Dirty) VALUES (?, ?, ?)', [
      `A${index}`,
      JSON.stringify({ IsLabResult: true, ClientID: `C${index}` }),
      index === 3,
    ])
  database.run('CREATE TABLE Clients (PracticeID, ID UNIQUE, Data json, DateModified, PRIMARY KEY (ID))')
  database.run('CREATE TABLE UserSettings (ID UNIQUE, Data json, DateModified, PRIMARY KEY (ID))')
  put(UserSettings.insertion(['U', '{"LastGetClientsDate":"2027-01-01","Theme":1}', '']))
  database.run('CREATE TABLE Static (ID, Data json, DateModified, PRIMARY KEY (ID))')
  database.run("INSERT INTO Static VALUES (3, '[1]', 'then')")

  applySchema(database, { ...settings, edition })

  // Added columns may stand elsewhere than in a new file, so only the names are compared. The list
  // of the table is copied first, because sorting would reorder the one that all code shares.
  for (const table of [Tasks, Alerts, Clients, Static]) expect(columnsOf(table.name).sort()).toEqual([...table.columns].sort())
  expect(database.query('SELECT ID, Dirty FROM Tasks')).toEqual([{ ID: 'T', Dirty: 'false' }])
  // A row from before there was a culture gets the one in the settings.
  expect(database.query('SELECT * FROM Static')).toEqual([{ ID: 3, Culture: 'fr-fr', Data: '[1]', DateModified: 'then' }])
  const [user] = database.query<{ Data: string }>('SELECT Data FROM UserSettings')
  // Only the vet edition clears the date of the last fetch of clients; the other settings of the
  // user stay in both.
  expect(JSON.parse(user!.Data)).toEqual({ LastGetClientsDate: edition === 'vet' ? null : '2027-01-01', Theme: 1 })

  // Killed after the only task and the second hundred alerts: the next start goes on from there.
  runRewrite(3)
  const rewrite = rewrites.Alerts!
  let rewritten = 0
  // Counts the rows still rewritten after the stop. The third run must add none.
  rewrites.Alerts = (data, row) => (rewritten++, rewrite(data, row))
  runRewrite()
  runRewrite()
  // The object is shared with the run for the other edition, so it is put back before a failing
  // check could end the test.
  rewrites.Alerts = rewrite
  expect(rewritten).toBe(50)
  // A single distinct row means that the alerts from before and after the stop came out alike.
  expect(database.query('SELECT DISTINCT Type, IsLab, IsAlert FROM Alerts')).toEqual([{ Type: 2, IsLab: 'true', IsAlert: 'false' }])
  // The mark survives the rewriting, and the alert that carries it has something noted as edited.
  expect(database.query("SELECT ID, ClientID FROM Alerts WHERE Dirty = 'true' AND Edited <> '{}'")).toEqual([{ ID: 'A3', ClientID: 'C3' }])
})
