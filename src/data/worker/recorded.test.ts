import { expect, test } from 'vitest'
import { Udder_Data, type Table } from '../tables'
import { Database, loadEngine } from './database'
import { rowsOf } from './recorded'
import { applySchema } from './schema'

test('records with a table of their own go up by their types, and come back as they were', async () => {
  const engine = await loadEngine()
  const database = new Database(new engine.oo1.DB(':memory:'))
  applySchema(database, { edition: 'vet', base: '', live: '', culture: 'en', takeOver: false })
  const udder = rowsOf(Udder_Data as unknown as Table, 'DataID', { Examinations: 0, CMTs: 2 })
  expect(udder.read(database, 'VISIT')).toBe(null)

  const sent = { Examinations: [{ DataID: 'a', Diagnosis: 'Mastitis' }], CMTs: [{ DataID: 'c', FL: '2' }, { DataID: 'b', FL: '1' }] }
  for (const visit of ['VISIT', 'OTHER']) udder.store(database, visit, sent as never, '2027-01-05T10:00')
  expect([udder.read(database, 'OTHER'), udder.read(database, 'VISIT')], 'each lies on one visit').toEqual([sent, null])
  expect(database.query('SELECT Type, ID FROM Udder_Data ORDER BY ID')).toEqual([{ Type: 0, ID: 'A' }, { Type: 2, ID: 'B' }, { Type: 2, ID: 'C' }])
})
